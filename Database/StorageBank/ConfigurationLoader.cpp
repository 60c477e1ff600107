#include "Database/StorageBank/ConfigurationLoader.h"

#include <utility>

#include "Database/Bank/BankFiles.h"
#include "Database/Bank/ConfigurationSerializer.h"
#include "Database/Encryption/EncryptionHelper.h"
#include "Database/Errors/DatabaseError.h"
#include "Database/Formats/XmlCacheConfigHandler.h"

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
    } catch (const CryptographicError&) {
        throw;  // The copy may be older, and would then accept a password that has been replaced.
    } catch (const NmError::CmError& error) {
        if (!result.copy) throw;
        result.problem = error.GetDescription();
        result.loaded = *result.copy;
    }
    return result;
}

}  // namespace NmDatabase
