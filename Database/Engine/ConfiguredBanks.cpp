#include "Database/Engine/ConfiguredBanks.h"

#include <filesystem>
#include <sstream>

#include "Database/Bank/BankFiles.h"
#include "Database/Bank/ConfigurationSerializer.h"
#include "Database/Encryption/ConfigurationPassphrase.h"
#include "Database/Encryption/EncryptionHelper.h"
#include "Database/StorageBank/StorageBank.h"
#include "Primitives/Error/Attempt.h"
#include "Primitives/File/FileHelpers.h"

using NmError::Attempt;
using NmError::CmError;
using NmFile::CmDirectory;
using NmFile::CmFile;

namespace NmDatabase {

std::string ReadIdOfBank(const CmDirectory& bankDirectory) {
    for (const char* const name : {ConfigFileName, ConfigCopyFileName}) {
        try {
            const CmFile file(bankDirectory.GetPath(), name);
            if (file.IsRegular()) return CmCacheFileWriter::ReadVersionedStorageBankConfigFile(file).v12.id;
        } catch (const CmError&) {
            // Opening the bank reports it.
        }
    }
    return {};
}

CmMasterPasswordFile::CmMasterPasswordFile(const std::string& catalogueFolder, const std::string& bankPath,
                                           const std::string& bankId)
    : mFile(catalogueFolder.empty() ? bankPath : catalogueFolder, bankId + "_password.txt") {}

std::vector<std::string> CmMasterPasswordFile::ReadLines() const {
    std::vector<std::string> lines;
    if (!mFile.IsRegular()) return lines;
    std::istringstream text(CmDatabaseStorage::ReadFile(mFile));
    for (std::string line; std::getline(text, line);) lines.push_back(line);
    return lines;
}

bool CmMasterPasswordFile::Holds(const std::string& password) const {
    const std::vector<std::string> lines = ReadLines();
    return lines.size() == 1 && CmEncryptionHelper::DecryptConfiguredPassword(lines.front()) == password;
}

std::string CmMasterPasswordFile::FindPassword(const CmDirectory& bankDirectory) const {
    // The default password comes last. It may open an old version of the bank's configuration that somebody has put
    // back, and the bank would then replace the current copy, which has all passwords of its tables.
    for (const std::string& line : ReadLines()) {
        std::string password = CmEncryptionHelper::DecryptConfiguredPassword(line);
        if (password.empty())
            Attempt([&] { password = CmEncryptionHelper::DecryptHexEncodedAES(DefaultConfigurationPassphrase, line); });
        if (CmStorageBank::CheckMasterPassword(password, bankDirectory)) return password;
    }
    return {};
}

void CmMasterPasswordFile::Save(const std::vector<std::string>& passwords) const {
    std::string text;
    for (const std::string& password : passwords)
        if (!password.empty()) text += CmEncryptionHelper::EncryptConfiguredPassword(password) + '\n';
    RemoveSpecialFile(mFile);
    // The file is for its owner only. Replacing its content keeps the permissions.
    if (!mFile.IsRegular()) mFile.Touch();
    using std::filesystem::perms;
    std::filesystem::permissions(NmFile::SystemPath(mFile.GetPath()), perms::owner_read | perms::owner_write);
    NmFile::CmFileHelpers::SaveFile(mFile, text);
}

}  // namespace NmDatabase
