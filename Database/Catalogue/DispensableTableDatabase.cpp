/*
 * Forwards operations to the wrapped catalogue and turns the failure of a storage's file into a
 * lost flag for that storage. Apart from Remove, operations that change a single storage run
 * through Change, which skips a lost storage and hands file failures to GiveUp. GiveUp deletes the
 * sync key file, sets the flag and posts the event; Verify clears the flag again when the storage
 * is next loaded. mLock guards just the map, so the flag can change between two steps and is
 * checked anew where that matters.
 */
#include "Database/Catalogue/DispensableTableDatabase.h"

#include <cerrno>

#include "Database/SQLite/SQLite3Wrapper.h"
#include "Database/Storage/DatabaseStorage.h"

using NmError::CmError;
using NmThread::CmScopedCriticalSectionLock;

namespace NmDatabase {
namespace {

// Rights are a matter of the configuration, so a lack of them is not counted.
bool IsDiskAtFault(const CmError& error) {
    // Searches the causes of the error, so a system error wrapped in a catalogue error is found
    // too. ENOSPC counts as a fault of the disk, EACCES does not.
    const auto* const system = NmError::FindCause<NmError::CmSystemError>(error);
    return system != nullptr && system->GetErrorCode() != EACCES && system->GetErrorCode() != EPERM;
}

// The read-only exception has to be in this list, because Verify throws it itself to report a disk
// that refuses changes.
bool IsFileLost(const CmError& error) {
    const auto* const failure = NmError::FindCause<SQLite3::Error>(error);
    return (failure != nullptr && failure->IsFileUnusable()) || IsDiskAtFault(error) ||
           NmError::FindCause<TableDatabaseReadOnlyException>(error) != nullptr;
}

}  // namespace

// Sets or replaces the file and leaves the lost flag of a known storage as it is.
void DispensableTableDatabase::SetSyncKeyFile(const StorageId& storageId, const NmFile::CmFile& file) {
    const CmScopedCriticalSectionLock lock(mLock);
    mStorages[storageId].syncKeyFile = file;
}

// Uses find so that a mere question adds no entry. A storage without an entry counts as not lost.
bool DispensableTableDatabase::IsLost(const StorageId& storageId) const {
    const CmScopedCriticalSectionLock lock(mLock);
    const auto found = mStorages.find(storageId);
    return found != mStorages.end() && found->second.isLost;
}

// The check and the operation are not one atomic step: two threads can both pass the check and
// both fail, which GiveUp allows for. After a file failure that was absorbed, the call returns as
// if it had succeeded.
template <class Operation>
void DispensableTableDatabase::Change(const StorageId& storageId, const Operation& operation) {
    if (IsLost(storageId)) return;
    try {
        operation();
    } catch (const CmError& error) {
        if (!IsFileLost(error)) throw;
        GiveUp(storageId, error);
    }
}

void DispensableTableDatabase::GiveUp(const StorageId& storageId, const CmError& error) {
    NmFile::CmFile keyFile;
    {
        const CmScopedCriticalSectionLock lock(mLock);
        const auto found = mStorages.find(storageId);
        // Rethrows the error that the caller's catch block is handling. Without a known key file
        // the old key cannot be deleted, so the failure must not be hidden.
        if (found == mStorages.end()) throw;
        if (found->second.isLost) return;
        keyFile = found->second.syncKeyFile;
    }
    const NmFile::CmDirectory bank(keyFile.GetDirectoryPath());
    // The key goes before the flag is set. If the deletion throws, the storage is not marked as
    // lost and the caller gets the exception. Syncing the directory makes the deletion survive a
    // crash.
    if (CmDatabaseStorage::DeleteFileIfExists(bank, keyFile.GetName())) bank.Sync();
    {
        const CmScopedCriticalSectionLock lock(mLock);
        // Of several threads that fail at once, the one that finds the flag unset goes on, so the
        // event is not posted twice.
        if (std::exchange(mStorages[storageId].isLost, true)) return;
    }
    mEvents.PostEvent({SmEventId::CatalogueNotInUse, SmSeverity::Warning,
                       "The catalogue of bank '" + bank.GetPath() + "' in '" + mDirectory.GetPath() +
                           "' cannot be used. The bank goes on without it until it is opened again.\n\n" +
                           error.GetDescription(),
                       bank, storageId.GetText()});
}

// Tests the disk with a small file of its own. A refusal for lack of rights yields false, because
// IsDiskAtFault leaves those codes out.
bool DispensableTableDatabase::DoesDiskRefuseChanges() const {
    const NmFile::CmFile probe(mDirectory.GetPath(), "write_probe.txt");
    bool refuses = false;
    try {
        CmDatabaseStorage::WriteFile(probe, "x");
    } catch (const CmError& error) {
        refuses = IsDiskAtFault(error);
    }
    try {
        CmDatabaseStorage::DeleteFileIfExists(mDirectory, probe.GetName());
    } catch (const CmError&) {
        // The next probe overwrites it.
    }
    return refuses;
}

ITableDatabase::VerifyResult DispensableTableDatabase::Verify(bool checkWritable, const StorageId& storageId,
                                                              const std::string& syncKey) {
    // The flag must be cleared before Change runs, or Change would skip the check. Its old value
    // is kept because it decides which key is used.
    bool wasLost = false;
    {
        const CmScopedCriticalSectionLock lock(mLock);
        if (const auto found = mStorages.find(storageId); found != mStorages.end())
            wasLost = std::exchange(found->second.isLost, false);
    }
    VerifyResult result = VerifyResult::OutOfDate;
    Change(storageId, [&] {
        // After a loss the caller's key is withheld, so that it cannot validate rows that missed
        // the changes since then.
        result = mCatalogue->Verify(checkWritable, storageId, wasLost ? std::string() : syncKey);
        // NoAccess can mean missing rights or a disk that takes no writes, and the probe tells
        // them apart. The exception is caught by the surrounding Change, which leads to GiveUp if
        // the bank is known.
        if (result == VerifyResult::NoAccess && DoesDiskRefuseChanges())
            NM_THROW(TableDatabaseReadOnlyException, "The disk of the catalogue is full or cannot be written.");
    });
    return IsLost(storageId) ? VerifyResult::OutOfDate : result;
}

void DispensableTableDatabase::SetSyncKey(const StorageId& storageId, const std::string& syncKey) {
    Change(storageId, [&] { mCatalogue->SetSyncKey(storageId, syncKey); });
}

void DispensableTableDatabase::Create(const StorageId& storageId, const std::string& storagePath) {
    Change(storageId, [&] { mCatalogue->Create(storageId, storagePath); });
}

// Forgets the flag and the key file as well, so SetSyncKeyFile is needed again before a later
// failure can be absorbed. The wrapped Remove runs even for a lost storage, and its errors reach
// the caller.
void DispensableTableDatabase::Remove(const StorageId& storageId) {
    {
        const CmScopedCriticalSectionLock lock(mLock);
        mStorages.erase(storageId);
    }
    mCatalogue->Remove(storageId);
}

void DispensableTableDatabase::Recreate(const StorageId& storageId, const std::string& storagePath) {
    Change(storageId, [&] { mCatalogue->Recreate(storageId, storagePath); });
}

void DispensableTableDatabase::Truncate(const StorageId& storageId) {
    Change(storageId, [&] { mCatalogue->Truncate(storageId); });
}

// For a lost storage the generator is never called.
void DispensableTableDatabase::AddBulk(const StorageId& storageId, const RowGenerator& generator) {
    Change(storageId, [&] { mCatalogue->AddBulk(storageId, generator); });
}

void DispensableTableDatabase::Add(const StorageId& storageId, const std::string& table, RecoveryAction state,
                                   const std::string& data) {
    Change(storageId, [&] { mCatalogue->Add(storageId, table, state, data); });
}

void DispensableTableDatabase::Update(const StorageId& storageId, const std::string& table, RecoveryAction state,
                                      const std::string& data) {
    Change(storageId, [&] { mCatalogue->Update(storageId, table, state, data); });
}

void DispensableTableDatabase::UpdateData(const StorageId& storageId, const std::string& table,
                                          const std::string& data) {
    Change(storageId, [&] { mCatalogue->UpdateData(storageId, table, data); });
}

void DispensableTableDatabase::UpdateState(const StorageId& storageId, const std::string& table, RecoveryAction state) {
    Change(storageId, [&] { mCatalogue->UpdateState(storageId, table, state); });
}

void DispensableTableDatabase::Delete(const StorageId& storageId, const std::string& table) {
    Change(storageId, [&] { mCatalogue->Delete(storageId, table); });
}

void DispensableTableDatabase::ChangeDataOwnership(const StorageId& previousStorageId, const std::string& previousTable,
                                                   RecoveryAction previousState, const StorageId& newStorageId,
                                                   const std::string& newTable, RecoveryAction newState,
                                                   const std::string& data) {
    // With one side lost, the other half is still carried out as a single update. If both are
    // lost, Change skips that update too.
    if (IsLost(previousStorageId)) return Update(newStorageId, newTable, newState, data);
    if (IsLost(newStorageId)) return UpdateState(previousStorageId, previousTable, previousState);
    try {
        mCatalogue->ChangeDataOwnership(previousStorageId, previousTable, previousState, newStorageId, newTable,
                                        newState, data);
    } catch (const CmError& error) {
        if (!IsFileLost(error)) throw;
        // Either file may be the one that failed.
        GiveUp(previousStorageId, error);
        // If both ids are the same, this second call finds the flag set and returns at once.
        GiveUp(newStorageId, error);
    }
}

// Does not go through Change: an error while listing reaches the caller and does not mark the
// storage as lost.
void DispensableTableDatabase::List(const StorageId& storageId, const RowCallback& callback) {
    if (!IsLost(storageId)) mCatalogue->List(storageId, callback);
}

}  // namespace NmDatabase
