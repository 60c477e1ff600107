// The table catalogue in SQLite: one file for each storage bank, all in one directory. See doc/database-catalogue.md.
//
// Each operation opens its own connection and is one transaction, so SQLite's file locks are all the locking there is.
// ITableDatabase.h describes the operations.
#pragma once

#include <string>

#include "Database/Catalogue/ITableDatabase.h"
#include "Database/SQLite/ConnectionManager.h"

namespace NmDatabase {

class TableDatabase : public ITableDatabase {
public:
    // The directory must exist. The pragmas are checked by Verify, not here.
    TableDatabase(const std::string& directory, const PragmaMap& pragmas);

    bool IsConfigured() const override { return true; }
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

    void UnregisterAllStorages() override { mConnections.UnregisterAllStorages(); }
    void Unregister(const StorageId& storageId) override { mConnections.UnregisterStorage(storageId); }
    void Register(const StorageId& storageId) override { mConnections.RegisterStorage(storageId); }

private:
    ConnectionManager::ConnectionPtr OpenForWriting(const StorageId& storageId);
    VerifyResult VerifyFile(bool checkWritable, const StorageId& storageId, const std::string& syncKey);

    const PragmaMap mPragmas;
    ConnectionManager mConnections;
};

}  // namespace NmDatabase
