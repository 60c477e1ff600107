#include "Database/StorageBank/ConfigurationLoader.h"

#include <algorithm>
#include <bit>
#include <utility>

#include "Database/Bank/BankFiles.h"
#include "Database/Bank/ConfigurationSerializer.h"
#include "Database/Encryption/EncryptionHelper.h"
#include "Database/Errors/DatabaseError.h"
#include "Database/Formats/XmlCacheConfigHandler.h"
#include "Database/Storage/DatabaseStorage.h"

using NmFile::CmFile;

namespace NmDatabase {
namespace {

SmLoadedBankConfiguration FromV12(SmBankConfiguration configuration, const std::string& masterPassword) {
    // A file without this state was written before tables could use AES. If it has more than the bank's own password,
    // there are tables that were encrypted with DES.
    if (configuration.tablePasswordsFipsState == tablepasswordsfipsstate_t::Undetermined)
        configuration.tablePasswordsFipsState = configuration.passwords.size() < 2
                                                    ? tablepasswordsfipsstate_t::Compliant
                                                    : tablepasswordsfipsstate_t::NotCompliant;
    for (const auto& stored : configuration.passwords)
        if (!CmEncryptionHelper::CanDecrypt(configuration.passwordEncryption, masterPassword, stored.second))
            NM_THROW(CryptographicError, "Unable to decrypt the bank passwords with the given master password");
    return {std::move(configuration), password_selection_t::PasswordA};
}

SmLoadedBankConfiguration FromV11(const SmBankConfigurationV11& old, const std::string& masterPassword) {
    CmEncryptionHelper::CheckDesAllowed();
    const std::string& cookie = old.passwordSelection == password_selection_t::PasswordA ? old.cookieA : old.cookieB;
    if (!CmEncryptionHelper::CanDecrypt(old.cookieEncryption, masterPassword, cookie))
        NM_THROW(CryptographicError, "Unable to decrypt the bank cookie with the given master password");
    SmLoadedBankConfiguration loaded;
    static_cast<SmBankSettings&>(loaded.configuration) = old;
    loaded.passwordSelection = old.passwordSelection;
    return loaded;
}

// Returns true if a file that refuses the password is damaged or older than its copy, which accepts it. Otherwise the
// password has been changed by an earlier version of this program, which knows no copy.
bool IsCopyBetter(const CmFile& file, const CmFile& copy) {
    const std::string text = CmDatabaseStorage::ReadFile(file), copied = CmDatabaseStorage::ReadFile(copy);
    int changedBits = 0;
    for (std::size_t i = 0; text.size() == copied.size() && i != text.size(); ++i)
        changedBits += std::popcount(static_cast<unsigned char>(text[i] ^ copied[i]));
    if (changedBits == 1) return true;
    // A bank never forgets a table's password, so the newer file has more of them.
    const auto kept = CmCacheFileWriter::ReadVersionedStorageBankConfigFile(copy).v12.passwords;
    const auto found = CmCacheFileWriter::ReadVersionedStorageBankConfigFile(file).v12.passwords;
    return std::any_of(kept.begin(), kept.end(), [&](const auto& each) { return !found.contains(each.first); });
}

}  // namespace

CmFile FindBankConfigurationFile(const NmFile::CmDirectory& bankDirectory) {
    const CmFile finished(bankDirectory.GetPath(), ConfigFileName);
    if (finished.IsRegular() && IsLoadableXmlFile(bankDirectory, ConfigFileName)) return finished;
    const CmFile temporary(bankDirectory.GetPath(), TemporaryConfigFileName);
    if (temporary.IsRegular()) return temporary;
    if (!finished.IsRegular()) NM_THROW(CmDatabaseError, "Unable to find bank config file");
    return finished;  // Reading it fails with the reason, which may be missing rights.
}

SmLoadedBankConfiguration LoadBankConfiguration(const CmFile& file, const std::string& masterPassword) {
    SmVersionedBankConfiguration read = CmCacheFileWriter::ReadVersionedStorageBankConfigFile(file);
    return read.version == BankConfigurationVersion::V12 ? FromV12(std::move(read.v12), masterPassword)
                                                         : FromV11(read.v11, masterPassword);
}

SmBankConfigurationWithCopy LoadBankConfigurationWithCopy(const NmFile::CmDirectory& bankDirectory,
                                                          const std::string& masterPassword) {
    SmBankConfigurationWithCopy result;
    const CmFile copy(bankDirectory.GetPath(), ConfigCopyFileName);
    try {
        if (copy.IsRegular()) result.copy = LoadBankConfiguration(copy, masterPassword);
    } catch (const NmError::CmError&) {
        // It is only needed if the file itself is not what it should be.
    }
    try {
        const CmFile file = FindBankConfigurationFile(bankDirectory);
        result.loaded = LoadBankConfiguration(file, masterPassword);
        result.fileSize = file.GetSize();
    } catch (const NmError::CmError& error) {
        const bool refusesPassword = dynamic_cast<const CryptographicError*>(&error) != nullptr;
        if (!result.copy || (refusesPassword && !IsCopyBetter(FindBankConfigurationFile(bankDirectory), copy))) throw;
        result.problem = error.GetDescription();
        result.loaded = *result.copy;
    }
    return result;
}

}  // namespace NmDatabase
