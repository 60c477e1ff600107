// The engine's view of the table catalogue. It takes tables instead of rows, and it logs every failure.
//
// An NmError::CmError from the catalogue or from a table is logged with the name of the operation, and then thrown as a
// CmDatabaseError with that text and the original error as its cause. The catalogue stays usable: after a full disk,
// for example, the same call succeeds once there is room. Thread-safe; the wrapper holds no lock.
#pragma once

#include <list>
#include <map>
#include <memory>
#include <string>

#include "Database/Catalogue/ITableDatabase.h"
#include "Database/Configuration/DatabaseConfiguration.h"
#include "Primitives/File/Directory.h"

namespace NmDatabase {

class ILogger;

// What the catalogue needs to know about an open table.
class ImCatalogueTable {
public:
    virtual ~ImCatalogueTable() = default;
    virtual std::string GetName() const = 0;
    // The id of the table's storage bank.
    virtual NmCommon::cistring_t GetStorageId() const = 0;
    virtual void GetCacheInformation(SmTableBankCacheInformation& information) const = 0;
};

class TableDatabaseWrapper {
public:
    using RecoveryAction = ITableDatabase::RecoveryAction;
    using StorageId = ITableDatabase::StorageId;

    // The logger must outlive the wrapper.
    TableDatabaseWrapper(ILogger& logger, std::shared_ptr<ITableDatabase> catalogue);

    bool IsConfigured() const { return mCatalogue->IsConfigured(); }
    std::shared_ptr<ITableDatabase> GetTableDatabase() const { return mCatalogue; }
    ILogger& GetLogger() const { return mLogger; }
    // Returns the table's description as the catalogue stores it.
    static std::string GetTableData(const ImCatalogueTable& table);

    void Create(const StorageId& storageId, const std::string& storagePath);
    void Recreate(const StorageId& storageId, const std::string& storagePath);
    void Truncate(const StorageId& storageId);
    void Remove(const StorageId& storageId);
    void SetSyncKey(const StorageId& storageId, const std::string& syncKey);
    void Register(const StorageId& storageId);
    void Unregister(const StorageId& storageId);
    void UnregisterAllStorages();

    // Fills an empty catalogue in one transaction: a row for each loaded table under its key in the map, and a row with
    // the action RepairInBackground for each directory that waits for repair.
    void PopulateTableDatabase(const StorageId& storageId, const std::map<std::string, const ImCatalogueTable*>& tables,
                               const std::list<NmFile::CmDirectory>& directoriesToRepair);

    // Adds a row without data.
    void Add(const StorageId& storageId, const std::string& tableName, RecoveryAction state);
    void RemoveFromTableDatabase(const StorageId& storageId, const std::string& tableName);
    void UpdateTableDatabase(const ImCatalogueTable& table, RecoveryAction state);
    void UpdateTableDatabaseData(const ImCatalogueTable& table);
    void UpdateTableDatabaseState(const ImCatalogueTable& table, RecoveryAction state);
    // Records that `table` now holds the data of a table of another bank. In one transaction the previous table gets
    // the action Delete, and `table` gets None and its current description.
    void UpdateTableDatabaseChangeDataOwnership(const StorageId& previousStorageId,
                                                const std::string& previousTableName, const ImCatalogueTable& table);

private:
    template <class Operation>
    void Run(const char* label, Operation&& operation);

    ILogger& mLogger;
    const std::shared_ptr<ITableDatabase> mCatalogue;
};

}  // namespace NmDatabase
