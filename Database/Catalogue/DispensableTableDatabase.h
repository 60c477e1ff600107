// Lets a bank continue without its catalogue once that can no longer be used, for example because its disk is full.
//
// A bank's folders are enough to load it, so a lost catalogue must not stop a recording on another disk. The first
// failure of a storage's file ends its use: an event says so, the bank's sync key is deleted, so that the stored rows
// are never trusted again, and from then on changes do nothing and List finds nothing. The next load of the bank starts
// with a new catalogue. Errors that say nothing about the file, such as a row that exists already, are thrown as usual.
//
// Thread-safe. No lock is held during an operation.
#pragma once

#include <map>
#include <memory>

#include "Database/Catalogue/ITableDatabase.h"
#include "Database/Events/EventSink.h"
#include "Primitives/File/Directory.h"
#include "Primitives/File/File.h"
#include "Primitives/Lock/CriticalSection.h"

namespace NmDatabase {

class DispensableTableDatabase final : public ITableDatabase {
public:
    // The directory is that of the catalogue's files. The events must outlive this object.
    DispensableTableDatabase(std::shared_ptr<ITableDatabase> catalogue, NmFile::CmDirectory directory,
                             ImEventSink& events)
        : mCatalogue(std::move(catalogue)), mDirectory(std::move(directory)), mEvents(events) {}

    // Tells in which file the bank keeps the sync key. A catalogue whose bank is unknown is never given up.
    void SetSyncKeyFile(const StorageId& storageId, const NmFile::CmFile& file);

    bool IsConfigured() const override { return mCatalogue->IsConfigured(); }
    // Returns OutOfDate if the file was given up, or if the disk refuses every change.
    VerifyResult Verify(bool checkWritable, const StorageId& storageId, const std::string& syncKey) override;
    void SetSyncKey(const StorageId& storageId, const std::string& syncKey) override;

    void Create(const StorageId& storageId, const std::string& storagePath) override;
    void Remove(const StorageId& storageId) override;
    void Recreate(const StorageId& storageId, const std::string& storagePath) override;
    void Truncate(const StorageId& storageId) override;

    void AddBulk(const StorageId& storageId, const RowGenerator& generator) override;
    void Add(const StorageId& storageId, const std::string& table, RecoveryAction state,
             const std::string& data) override;
    void Update(const StorageId& storageId, const std::string& table, RecoveryAction state,
                const std::string& data) override;
    void UpdateData(const StorageId& storageId, const std::string& table, const std::string& data) override;
    void UpdateState(const StorageId& storageId, const std::string& table, RecoveryAction state) override;
    void Delete(const StorageId& storageId, const std::string& table) override;
    void ChangeDataOwnership(const StorageId& previousStorageId, const std::string& previousTable,
                             RecoveryAction previousState, const StorageId& newStorageId, const std::string& newTable,
                             RecoveryAction newState, const std::string& data) override;
    void List(const StorageId& storageId, const RowCallback& callback) override;

    void UnregisterAllStorages() override { mCatalogue->UnregisterAllStorages(); }
    void Unregister(const StorageId& storageId) override { mCatalogue->Unregister(storageId); }
    void Register(const StorageId& storageId) override { mCatalogue->Register(storageId); }

private:
    struct SmStorage {
        NmFile::CmFile syncKeyFile;
        bool isLost = false;
    };

    bool IsLost(const StorageId& storageId) const;
    template <class Operation>
    void Change(const StorageId& storageId, const Operation& operation);
    // Call it where the error is caught. It throws if the rows could still be trusted one day.
    void GiveUp(const StorageId& storageId, const NmError::CmError& error);
    bool DoesDiskRefuseChanges() const;

    const std::shared_ptr<ITableDatabase> mCatalogue;
    const NmFile::CmDirectory mDirectory;
    ImEventSink& mEvents;
    mutable NmThread::CmCriticalSection mLock;
    std::map<StorageId, SmStorage> mStorages NM_GUARDED_BY(mLock);
};

}  // namespace NmDatabase
