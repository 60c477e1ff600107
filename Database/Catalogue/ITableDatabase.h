// The table catalogue: one row for each table of a storage bank, so that the bank can be loaded without scanning its
// directories, and so that an operation that a crash interrupted is found at the next load.
//
// One catalogue serves all banks, each under its storage id. Verify, Create, Recreate and Truncate work on any storage;
// the other operations need it to be registered. Storage ids and table names are compared without regard to case.
//
// Thread-safe. Failures throw CmDatabaseError. A change is durable when its call returns.
#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <stdexcept>
#include <string>

#include "Primitives/Common/Strings.h"

namespace NmDatabase {

class ITableDatabase {
public:
    // What the next load must do for the table. An operation stores its action before it touches the table's files,
    // and None when it has finished. The numbers are stored.
    enum class RecoveryAction : std::int32_t {
        None = 0,
        Delete = 1,
        Repair = 2,
        RepairInBackground = 3,
        Recreate = 4,
        ResolveTemporary = 5,
        RestoreConfiguration = 6,
    };

    enum class VerifyResult : std::uint32_t {
        Valid = 0,
        FileMissing = 1,
        TablesMissing = 2,  // Also a file that is not a database or is damaged.
        OutOfDate = 3,      // The sync key or the schema version differs.
        NoAccess = 4,       // The file cannot be opened, or cannot be written although that was asked for.
        InvalidPragmas = 5,
    };

    struct TableData {
        bool operator==(const TableData&) const = default;

        std::string name;
        // It comes from a file, so it may be none of the named values.
        RecoveryAction state = RecoveryAction::None;
        // The text of CmXmlCacheConfigHandler::WriteTableCacheInformation, or empty.
        std::string data;
    };

    using StorageId = NmCommon::cistring_t;
    // Returns the next row, or nothing at the end.
    using RowGenerator = std::function<std::optional<TableData>()>;
    // Returns false to stop the listing. It may overwrite the row.
    using RowCallback = std::function<bool(TableData& row)>;

    virtual ~ITableDatabase() = default;

    virtual bool IsConfigured() const = 0;
    virtual VerifyResult Verify(bool checkWritable, const StorageId& storageId, const std::string& syncKey) = 0;
    virtual void SetSyncKey(const StorageId& storageId, const std::string& syncKey) = 0;

    virtual void Create(const StorageId& storageId, const std::string& storagePath) = 0;
    // Unregisters the storage and deletes its file.
    virtual void Remove(const StorageId& storageId) = 0;
    // Deletes the file and creates an empty one. A registration stays.
    virtual void Recreate(const StorageId& storageId, const std::string& storagePath) = 0;
    // Deletes all rows. The sync key stays.
    virtual void Truncate(const StorageId& storageId) = 0;

    // Adds all rows or none.
    virtual void AddBulk(const StorageId& storageId, const RowGenerator& generator) = 0;
    // Fails if the table has a row.
    virtual void Add(const StorageId& storageId, const std::string& table, RecoveryAction state,
                     const std::string& data) = 0;
    // These four fail if the table has no row.
    virtual void Update(const StorageId& storageId, const std::string& table, RecoveryAction state,
                        const std::string& data) = 0;
    virtual void UpdateData(const StorageId& storageId, const std::string& table, const std::string& data) = 0;
    virtual void UpdateState(const StorageId& storageId, const std::string& table, RecoveryAction state) = 0;
    virtual void Delete(const StorageId& storageId, const std::string& table) = 0;
    // Updates the state of the previous owner's row and the whole row of the new owner in one transaction.
    virtual void ChangeDataOwnership(const StorageId& previousStorageId, const std::string& previousTable,
                                     RecoveryAction previousState, const StorageId& newStorageId,
                                     const std::string& newTable, RecoveryAction newState, const std::string& data) = 0;
    // Lists the rows in the order of their names. The file is locked for reading meanwhile, so the callback must not
    // change this storage's catalogue.
    virtual void List(const StorageId& storageId, const RowCallback& callback) = 0;

    // Unregistering waits for the operations that are running on the storage.
    virtual void UnregisterAllStorages() = 0;
    virtual void Unregister(const StorageId& storageId) = 0;
    virtual void Register(const StorageId& storageId) = 0;
};

// The catalogue of a server that has none configured: it stores nothing and lists nothing.
class VoidTableDatabase : public ITableDatabase {
public:
    bool IsConfigured() const override { return false; }
    VerifyResult Verify(bool, const StorageId&, const std::string&) override {
        throw std::logic_error("Do not call Verify() when database is not configured.");
    }
    void SetSyncKey(const StorageId&, const std::string&) override {}
    void Create(const StorageId&, const std::string&) override {}
    void Remove(const StorageId&) override {}
    void Recreate(const StorageId&, const std::string&) override {}
    void Truncate(const StorageId&) override {}
    void AddBulk(const StorageId&, const RowGenerator&) override {}
    void Add(const StorageId&, const std::string&, RecoveryAction, const std::string&) override {}
    void Update(const StorageId&, const std::string&, RecoveryAction, const std::string&) override {}
    void UpdateData(const StorageId&, const std::string&, const std::string&) override {}
    void UpdateState(const StorageId&, const std::string&, RecoveryAction) override {}
    void Delete(const StorageId&, const std::string&) override {}
    void ChangeDataOwnership(const StorageId&, const std::string&, RecoveryAction, const StorageId&, const std::string&,
                             RecoveryAction, const std::string&) override {}
    void List(const StorageId&, const RowCallback&) override {}
    void UnregisterAllStorages() override {}
    void Unregister(const StorageId&) override {}
    void Register(const StorageId&) override {}
};

}  // namespace NmDatabase
