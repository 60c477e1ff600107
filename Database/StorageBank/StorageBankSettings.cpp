// The operations of CmStorageBank on its settings and passwords.
#include "Database/StorageBank/StorageBank.h"

#include <algorithm>
#include <tuple>
#include <utility>

#include "Database/Bank/BankFiles.h"
#include "Database/Bank/ConfigurationSerializer.h"
#include "Database/Bank/KeyFile.h"
#include "Database/Encryption/EncryptionHelper.h"
#include "Database/Errors/DatabaseError.h"
#include "Database/StorageBank/ConfigurationLoader.h"

using NmError::CmError;
using NmFile::CmFile;
using NmThread::CmScopedCriticalSectionLock;
using NmTimeStamp::CmTimeStamp;
using NmTimeStamp::SmStampKind;

namespace NmDatabase {
namespace {

struct SmDecrypted {
    std::string cipherText;
    std::string password;
};

SmDecrypted DecryptOldPassword(const std::string& bankPassword, const std::string& first, const std::string& second) {
    if (first.empty() && second.empty())
        NM_THROW(CmDatabaseError, "Password conversion called with two blank passwords");
    for (const std::string& candidate : {first, second}) {
        if (candidate.empty()) continue;
        try {
            return {candidate, CmEncryptionHelper::DecryptText(encryption_algorithm_t::Des, bankPassword, candidate)};
        } catch (const CmError&) {
            // This one is protected with an earlier bank password.
        }
    }
    CmEncryptionHelper::CheckDesAllowed();
    NM_THROW(CmDatabaseError, "None of the passwords passed can unlock the table password");
}

// Tells whether a save that failed has replaced the file anyway. No two saves have the same cipher texts.
bool HoldsPasswords(const CmFile& file, const SmBankConfiguration& saved) {
    try {
        return file.IsRegular() &&
               CmCacheFileWriter::ReadVersionedStorageBankConfigFile(file).v12.passwords == saved.passwords;
    } catch (const CmError&) {
        return false;
    }
}

}  // namespace

void CmStorageBank::SaveConfiguration(const SmBankSettings& settings, const CmPasswordManager& passwords) {
    if (!mWritable) {
        SetSettings(settings);
        mPasswords = passwords;
        return;
    }
    if (!mConfigurationLoaded && HasBankContents())
        NM_THROW(CmDatabaseError, "The configuration of a bank cannot be saved before it has been loaded!");
    const SmBankConfiguration configuration{settings, GetName(), passwords.GetStoredPasswords(),
                                            encryption_algorithm_t::Aes, mFipsState};
    BeginChange();
    try {
        BankConfigurationHelper::WriteConfiguration(
            GetDirectory(), mShared->displayNames, settings.description, *this, [&](const CmFile& file) {
                CreateKeyFile(file, CmFile(GetPath(), ConfigFileName));
                CmCacheFileWriter::WriteStorageBankConfiguration(file, configuration);
            });
    } catch (const CmError&) {
        mSaveFailed = true;
        if (HoldsPasswords(CmFile(GetPath(), ConfigFileName), configuration)) {
            SetSettings(settings);
            mPasswords = passwords;
        }
        throw;
    }
    SetSettings(settings);
    mPasswords = passwords;
    mSaveFailed = false;
    mConfigurationLoaded = true;
}

// --- Passwords ---

bool CmStorageBank::CheckMasterPassword(const std::string& masterPassword, const CmDirectory& bankDirectory) {
    try {
        LoadBankConfigurationWithCopy(bankDirectory, ChooseMasterPassword(masterPassword, bankDirectory));
    } catch (const CmDatabaseError&) {
        return false;
    }
    return true;
}

// A bank that comes from another site, such as an export, does not have this site's default password.
std::string CmStorageBank::ChooseMasterPassword(const std::string& password, const CmDirectory& bankDirectory) {
    if (!password.empty() || GetDefaultBankPassword() == BuiltInBankPassword) return OrDefaultBankPassword(password);
    const auto opens = [&](const std::string& candidate) {
        try {
            LoadBankConfigurationWithCopy(bankDirectory, candidate);
            return true;
        } catch (const CmError&) {
            return false;
        }
    };
    const bool usesBuiltIn = !opens(GetDefaultBankPassword()) && opens(BuiltInBankPassword);
    return usesBuiltIn ? BuiltInBankPassword : GetDefaultBankPassword();
}

std::string CmStorageBank::GetMasterPassword() const {
    const CmScopedCriticalSectionLock lock(mLock);
    return mPasswords.GetMasterPassword();
}

void CmStorageBank::ChangeMasterPassword(const std::string& password) {
    const CmScopedCriticalSectionLock lock(mLock);
    try {
        // After a power cut, the copy must not accept the old password beside a file that holds the new one.
        if (mWritable && mStorage->DeleteFileIfExists(GetDirectory(), ConfigCopyFileName)) GetDirectory().Sync();
        CmPasswordManager changed = mPasswords;
        changed.SetMasterPassword(OrDefaultBankPassword(password));
        SaveConfiguration(GetSettings(), changed);
    } catch (const CmError& cause) {
        NM_THROW(CmError, "Error setting/changing master password", cause);
    }
}

std::uint32_t CmStorageBank::AddPassword(const std::string& password) {
    const CmScopedCriticalSectionLock lock(mLock);
    CmPasswordManager changed = mPasswords;
    const CmPasswordManager::SmAdded added = changed.AddPassword(password);
    if (added.isNew || mSaveFailed) SaveConfiguration(GetSettings(), changed);
    return added.selector;
}

SmConvertedPassword CmStorageBank::ConvertTablePassword(const std::string& passwordA, const std::string& passwordB) {
    const CmScopedCriticalSectionLock lock(mLock);
    mFipsState = tablepasswordsfipsstate_t::NotCompliant;
    const std::string& bankPassword = mPasswords.GetBankPassword();
    SmDecrypted decrypted = mPasswordSelection == password_selection_t::PasswordA
                                ? DecryptOldPassword(bankPassword, passwordA, passwordB)
                                : DecryptOldPassword(bankPassword, passwordB, passwordA);
    return {AddPassword(decrypted.password), std::move(decrypted.cipherText)};
}

// --- Settings ---

void CmStorageBank::ApplyConfiguration(const SmBankConfigurationUpdate& update) {
    const CmScopedCriticalSectionLock lock(mLock);
    // Retention must not delete recordings by a limit whose change was reported as failed.
    const SmBankSettings previous = GetSettings();
    SmBankSettings changed = previous;
    update.description.CopyTo(changed.description);
    update.maxSize.CopyTo(changed.maxSize);
    update.maxTime.CopyTo(changed.maxTime);
    update.archiveSkipTime.CopyTo(changed.archiveSkipTime);
    update.archiveLink.CopyTo(changed.archiveLink);
    changed.archiveLink.source = GetDirectory();
    // Some clients send the same settings again and again.
    const auto getLimits = [](const SmBankSettings& each) {
        return std::tie(each.maxSize, each.maxTime, each.archiveLink);
    };
    if (getLimits(changed) != getLimits(previous)) ++changed.revision;

    CmTimeStamp nextArchiveTime = mNextArchiveTime;
    if (update.archiveSchedule.CopyTo(changed.archiveSchedule) && changed.archiveSchedule.IsDefined()) {
        const NmSchedule::CmSchedule& schedule = changed.archiveSchedule;
        const bool hasRun = changed.lastSuccessfulArchiveRun != CmTimeStamp(SmStampKind::Minimum);
        const CmTimeStamp now(SmStampKind::Now);
        // The clock may have been ahead during the last run.
        const CmTimeStamp base = hasRun ? std::min(changed.lastSuccessfulArchiveRun, now) : schedule.GetCreationTime();
        nextArchiveTime = std::max(schedule.GetNextScheduleTimeAfter(base), now);
    }
    SaveConfiguration(changed, mPasswords);
    mNextArchiveTime = nextArchiveTime;
}

void CmStorageBank::SetLastSuccessfulArchiveRun(CmTimeStamp time) {
    const CmScopedCriticalSectionLock lock(mLock);
    try {
        // The run has taken place, so the time is kept even if it cannot be saved.
        SmBankSettings changed = GetSettings();
        changed.lastSuccessfulArchiveRun = time;
        SetSettings(changed);
        SaveConfiguration(changed, mPasswords);
    } catch (const CmError& cause) {
        NM_THROW(CmError, "Error setting last successful archive run of bank!", cause);
    }
}

SmBankSettings CmStorageBank::GetSettings() const {
    const CmScopedCriticalSectionLock lock(mSettingsLock);
    return mSettings;
}

void CmStorageBank::SetSettings(SmBankSettings settings) {
    settings.archiveLink.source = GetDirectory();
    const CmScopedCriticalSectionLock lock(mSettingsLock);
    mSettings = std::move(settings);
}

}  // namespace NmDatabase
