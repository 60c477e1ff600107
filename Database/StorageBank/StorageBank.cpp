/*
 * Opens and closes a bank directory, counts its used space and stores its sync key. Both ways of
 * opening claim the folder and reset the state before they load or save the configuration. OpenNew
 * then writes a fresh one, while OpenExisting reads it, has the loader call back into the bank
 * with the tables, and repairs the file last. mOpen is set once the new configuration is saved or
 * the tables are loaded, and decides whether Close has tables to drop and a cache file to write.
 * Space changes skip the lock and go to the state shared with the table banks.
 */
#include "Database/StorageBank/StorageBank.h"

#include <algorithm>
#include <exception>
#include <utility>

#include "Database/Bank/BankConfigurationHelper.h"
#include "Database/Bank/BankFiles.h"
#include "Database/Errors/DatabaseError.h"
#include "Database/Formats/XmlCacheConfigHandler.h"
#include "Database/StorageBank/ConfigurationLoader.h"
#include "Primitives/Common/Fips.h"
#include "Primitives/File/FileHelpers.h"

using NmError::CmError;
using NmError::CmIntegrityError;
using NmError::CmIntegrityErrorCode;
using NmFile::CmDirectory;
using NmFile::CmFile;
using NmThread::CmScopedCriticalSectionLock;

namespace NmDatabase {
namespace {

constexpr char AlreadyOpen[] = "An already open bank cannot be opened!";

// Makes the directory's name durable, and those of the parents that were created with it.
void SyncAncestors(const CmDirectory& directory) {
    // The direct parent holds the directory's own name, so a failure to sync it is passed on. For
    // /a/b/bank, a failed sync of /a/b makes OpenNew fail, but one of /a only ends the loop.
    CmDirectory parent(directory.GetParentPath());
    parent.Sync();
    try {
        while (!parent.GetParentPath().empty()) (parent = CmDirectory(parent.GetParentPath())).Sync();
    } catch (const CmError&) {
        // A parent can belong to a file system that does not support syncing, such as that of an automounter.
    }
}

}  // namespace

CmStorageBank::CmStorageBank(std::shared_ptr<ImStorage> storage, const CmDirectory& directory, const std::string& name,
                             SmDisplayNames displayNames, SmBankAccess access, ImEventSink& events)
    : mStorage(std::move(storage)),
      mShared(std::make_shared<SmSharedBankState>(directory, name, displayNames, access == SmBankAccess::ReadWrite,
                                                  events)),
      mWritable(access == SmBankAccess::ReadWrite) {
    if (!mStorage) NM_THROW(CmIntegrityError, "Storage is undefined", CmIntegrityErrorCode::InvalidState);
    SetSettings({});
    mShared->bank = this;
}

CmStorageBank::~CmStorageBank() {
    const CmScopedCriticalSectionLock lock(mLock);
    try {
        // If writing the cache file throws, Close has not yet cleared mOpen, so the second call
        // still drops the tables and releases the folder.
        Close(SmWriteCacheFile::Yes);
    } catch (const std::exception&) {
        Close(SmWriteCacheFile::No);  // Only the cache file needs memory.
    }
    // Table banks can hold the shared state for longer than the bank exists, so it must not keep
    // this pointer.
    mShared->bank = nullptr;
}

void CmStorageBank::Post(SmEventId id, SmSeverity severity, const std::string& message) const {
    mShared->events.PostEvent(CreateEvent(id, severity, message));
}

// --- The directory ---

bool CmStorageBank::RefersToSameLocation(const CmDirectory& directory, const char* probeName) const {
    // A different path can lead to the same folder. A probe file that shows up here reveals that,
    // and a null name skips this test.
    return IsAtDirectory(directory) || (probeName != nullptr && mStorage->FileExists(GetDirectory(), probeName)) ||
           OverlapsDirectory(directory);
}

bool CmStorageBank::HasBankContents() const {
    if (!mStorage->DirectoryExists(GetDirectory())) return false;
    // A crash before the bank existed can leave an empty file from CheckWritable, or half a temporary file from
    // OpenNew.
    for (const char* const name : {ConfigFileName, ConfigCopyFileName, CacheFileName, SyncKeyFileName})
        if (GetSizeIfPresent(CmFile(GetPath(), name)) != 0) return true;
    if (mStorage->FileExists(GetDirectory(), TemporaryConfigFileName) &&
        IsLoadableXmlFile(GetDirectory(), TemporaryConfigFileName))
        return true;
    // A directory other than LostAndFoundName counts as contents, because it may be a table
    // folder. Plain files with unknown names do not.
    return !NmFile::CmFileHelpers::Enumerate(GetPath(), /*recursive=*/false,
                                             [](const std::string&, const std::string& name, std::uint64_t,
                                                bool isDirectory) { return !isDirectory || name == LostAndFoundName; });
}

void CmStorageBank::EnsureParentDirectory() { CmDatabaseStorage::EnsureParentDirectoryExists(GetDirectory()); }

void CmStorageBank::CheckWritable() {
    if (mStorage->DirectoryExists(GetDirectory())) ClaimFolder();
    const std::vector<std::string> names{ConfigFileName, TemporaryConfigFileName, CacheFileName, SyncKeyFileName};
    for (const std::string& name : names) RemoveSpecialFile(CmFile(GetPath(), name));
    CmDatabaseStorage::CheckFilesWritable(GetDirectory(), names);
}

void CmStorageBank::ClaimFolder() {
    if (mShared->folder.IsRemembered()) return;
    // A read-only bank does not try to own the folder. Where locking is not supported, a writable
    // bank gets by with a warning, so that it can still be used there.
    if (mWritable && mShared->folder.Own() == CmBankFolder::SmOwnership::NotSupported)
        Post(
            SmEventId::BankLoadingProgress, SmSeverity::Warning,
            "The bank '" + GetPath() +
                "' cannot be locked, because its file system does not support that or is full. Make sure that no other "
                "server writes to it.");
    mShared->folder.Remember();
}

// --- Opening and closing ---

void CmStorageBank::Reset(const std::string& masterPassword) {
    mTables.Clear();
    mTablesSkipped = false;
    mShared->usedSpace = 0;
    mShared->cache.Reset(mWritable);
    SetSettings({});
    // Replacing the whole object also drops the reserved selectors, and makes the bank password
    // equal to the master password again.
    mPasswords = CmPasswordManager(masterPassword);
    mFipsState = tablepasswordsfipsstate_t::Undetermined;
    mConfigurationLoaded = false;
    mRestoredFromCopy.clear();
}

LoadResult CmStorageBank::OpenNew(const std::string& password) {
    const CmScopedCriticalSectionLock lock(mLock);
    try {
        if (mOpen) NM_THROW(CmError, AlreadyOpen);
        mStorage->CreateDirectoryIfMissing(GetDirectory(), SmRecursion::Recursive);
        // A disk that was away for a moment makes an existing bank look like a missing one.
        if (mWritable && GetSizeIfPresent(CmFile(GetPath(), ConfigFileName)) != 0)
            NM_THROW(CmDatabaseError, "The directory '" + GetPath() + "' already holds a bank!");
        ClaimFolder();
        if (mWritable) SyncAncestors(GetDirectory());
        Reset(OrDefaultBankPassword(password));
        mFipsState = tablepasswordsfipsstate_t::Compliant;
        // A new bank has no stored passwords that a save could lose, so the flag may be set before
        // the first save. mOpen waits until that save has succeeded.
        mConfigurationLoaded = true;
        SaveConfiguration(GetSettings(), mPasswords);
    } catch (const CmError& cause) {
        NM_THROW(CmError, "Error creating bank!", cause);
    }
    mOpen = true;
    return {SmLoadSource::NewBank, {}, {}};
}

LoadResult CmStorageBank::OpenExisting(const std::string& password, ITableDatabase& catalogue,
                                       SmRepairInfo* repairInfo) {
    const CmScopedCriticalSectionLock lock(mLock);
    if (mOpen) NM_THROW(CmError, AlreadyOpen);
    ClaimFolder();
    try {
        LoadConfiguration(ChooseMasterPassword(password, GetDirectory()));
        CheckFipsCompliance();
    } catch (const CmError& error) {
        Post(SmEventId::LoadBankConfigurationFailed, SmSeverity::Error,
             "Unable to load CONFIG.XML from " + GetPath() + "." + error.GetDescription());
        // The error goes on unchanged, so the caller can tell its type. Failures while the tables
        // load are wrapped instead.
        throw;
    }
    try {
        return LoadTables(catalogue, repairInfo);
    } catch (const CmError& cause) {
        mTables.Clear();
        NM_THROW(CmError, "Error opening bank!", cause);
    }
}

void CmStorageBank::LoadConfiguration(const std::string& masterPassword) {
    Reset(masterPassword);
    const SmBankConfigurationWithCopy found = LoadBankConfigurationWithCopy(GetDirectory(), masterPassword);
    const SmLoadedBankConfiguration& loaded = found.loaded;
    mPasswords.Load(loaded.configuration.passwordEncryption, loaded.configuration.passwords);
    if (!found.problem.empty()) {
        mRestoredFromCopy = "It cannot be used.\n\n" + found.problem;
    } else if (found.copy) {
        // The configuration is usable here, but its copy may know more passwords. If the file has
        // selectors 0 and 1 and the copy has 0, 1 and 2, only 2 is added. Where both have a
        // selector, the file wins.
        CmPasswordManager kept(masterPassword);
        kept.Load(found.copy->configuration.passwordEncryption, found.copy->configuration.passwords);
        if (const std::size_t added = mPasswords.AddMissing(kept); added != 0)
            mRestoredFromCopy = "It is an old version that lacks " + std::to_string(added) + " passwords.";
    }
    SetSettings(loaded.configuration);
    mFipsState = loaded.configuration.tablePasswordsFipsState;
    mPasswordSelection = loaded.passwordSelection;
    // Sets the count to the size of the configuration alone. It has to happen before the tables
    // load, or it would overwrite the space that they report.
    mShared->usedSpace = found.fileSize;
    mConfigurationLoaded = true;
}

LoadResult CmStorageBank::LoadTables(ITableDatabase& catalogue, SmRepairInfo* repairInfo) {
    if (!mRestoredFromCopy.empty())
        Post(SmEventId::BankLoadingProgress, SmSeverity::Warning,
             "The bank '" + GetPath() + "' is opened with the help of '" + ConfigCopyFileName +
                 "', because something is wrong with its '" + ConfigFileName + "'. " + mRestoredFromCopy);
    if (mWritable) RemoveLeftovers();
    LoadResult result = StorageBankLoader(*this, *this, *mStorage, catalogue, mShared->events).Load(repairInfo);
    // A stopped load is no error: the result is returned with mOpen still false, so the caller
    // must look at its source.
    if (result.source == SmLoadSource::Stopped) {
        mTables.Clear();
        return result;
    }
    if (mFipsState == tablepasswordsfipsstate_t::Undetermined) mFipsState = tablepasswordsfipsstate_t::Compliant;
    // The first check ran before the tables were loaded and lets Undetermined pass. This one
    // covers a state that became NotCompliant since then.
    CheckFipsCompliance();
    mOpen = true;
    // This comes last, because saving the configuration deletes the cache file.
    if (mWritable) RestoreConfiguration();
    return result;
}

void CmStorageBank::RemoveLeftovers() {
    mStorage->RecoverTemporaryFile(GetDirectory(), ConfigFileName, TemporaryConfigFileName);
    // A process that was killed may have replaced the configuration without syncing its name. The passwords that were
    // just read must be durable before their selectors are handed out.
    mSaveFailed = false;
    try {
        GetDirectory().Sync();
    } catch (const CmError&) {
        mSaveFailed = true;
    }
    try {
        for (const char* const name : ObsoleteFileNames) mStorage->DeleteFileIfExists(GetDirectory(), name);
    } catch (const CmError&) {
        // The files are no longer read, so they do no harm.
    }
}

void CmStorageBank::RestoreConfiguration() {
    // A copy that is out of date would accept an earlier master password.
    if (mRestoredFromCopy.empty()) return BankConfigurationHelper::KeepConfigCopy(GetDirectory());
    try {
        SaveConfiguration(GetSettings(), mPasswords);
    } catch (const CmError&) {
        // The copy remains for the next opening.
    }
}

void CmStorageBank::CheckFipsCompliance() const {
    if (mFipsState == tablepasswordsfipsstate_t::NotCompliant && NmCommon::IsFipsModeEnabled())
        NM_THROW(CryptographicError,
                 "Opening a storage that is not guaranteed to only contain FIPS compliant encrypted data is not "
                 "allowed when FIPS is enabled.");
}

void CmStorageBank::Close(SmWriteCacheFile writeCacheFile) {
    const CmScopedCriticalSectionLock lock(mLock);
    if (mOpen) {
        // Has to come before the tables are cleared, because the cache file describes them.
        if (writeCacheFile == SmWriteCacheFile::Yes) FlushCacheFile();
        // The cache state stays writable: a column that is closed late must still delete the file.
        mWritable = false;
        mTables.Clear();
        mOpen = false;
    }
    // Also needed for a bank that is not open, since CheckWritable and a failed opening may have
    // claimed the folder.
    mShared->folder.Release();
}

// --- The sync key ---

std::string CmStorageBank::ReadStorageSyncKey() const {
    try {
        if (!mStorage->FileExists(GetDirectory(), SyncKeyFileName)) return {};
        return CmDatabaseStorage::ReadFile(CmFile(GetPath(), SyncKeyFileName));
    } catch (const CmError&) {
        return {};  // The catalogue is then filled again.
    }
}

void CmStorageBank::WriteStorageSyncKey(const std::string& key) {
    // ReadStorageSyncKey returns an empty string for a missing or unreadable key, so an empty key
    // could not be told apart from none.
    if (key.empty())
        NM_THROW(CmIntegrityError, "Attempt to write empty storage sync key.", CmIntegrityErrorCode::OutOfRange);
    const CmScopedCriticalSectionLock lock(mLock);
    if (!mWritable) return;
    mShared->folder.CheckInPlace();
    const CmFile file(GetPath(), SyncKeyFileName);
    RemoveSpecialFile(file);
    // Must be read before the file is overwritten. The difference may wrap, but the sum comes out
    // right: with 100 bytes used, replacing a key of 40 bytes by one of 36 adds 2^64 - 4 and gives
    // 96.
    const std::uint64_t oldSize = GetSizeIfPresent(file);
    // A key that is cut short matches no catalogue, so writing in place is safe.
    if (mTablesSkipped)
        mStorage->DeleteFileIfExists(GetDirectory(), SyncKeyFileName);
    else
        mShared->usedSpace += CmDatabaseStorage::WriteFile(file, key) - oldSize;
    GetDirectory().Sync();
}

// --- Space ---

void CmStorageBank::NoteChange() {
    if (mWritable) mShared->cache.NoteChange();
}

void CmStorageBank::AllocateSpace(std::uint64_t bytes) {
    if (bytes == 0) return;
    mShared->usedSpace += bytes;
    NoteChange();
}

void CmStorageBank::ReleaseSpace(std::uint64_t bytes) {
    if (bytes == 0) return;
    // May wrap: releasing 10 bytes when 4 are counted leaves 2^64 - 6, which GetUsedSpace reports
    // as 0. A later allocation of 6 brings the counter back to 0.
    mShared->usedSpace -= bytes;
    NoteChange();
}

std::uint64_t CmStorageBank::GetAvailableDiskSpace() const {
    return CmDatabaseStorage::GetAvailableSpace(GetDirectory());
}

std::uint64_t CmStorageBank::GetFreeSpace() const {
    const std::uint64_t available = GetAvailableDiskSpace(), limit = GetMaximumSize();
    if (limit == 0) return available;
    // The inner minimum keeps the subtraction from wrapping when the bank is over its limit. With
    // a limit of 100 and 130 used, 100 - 100 leaves 0. With 30 used and 50 available on the disk,
    // the result is 50 and not 70.
    return std::min(available, limit - std::min(limit, GetUsedSpace()));
}

}  // namespace NmDatabase
