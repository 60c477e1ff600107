/*
 * Keeps the table catalogue in SQLite, with one row per table in Tables and a few settings in
 * Properties. Row operations get a connection for the storage, run one statement and insist that
 * exactly one row changed. Work that must succeed or fail as a whole, such as filling a catalogue
 * or moving data between two storages, runs in an explicit transaction. Create writes the schema
 * version and storage path but no sync key, so Verify cannot report a new catalogue as valid until
 * SetSyncKey has run.
 */
#include "Database/Catalogue/TableDatabase.h"

#include <algorithm>

#include "Database/Storage/DatabaseStorage.h"

using NmCommon::EqualsNoCase;

namespace NmDatabase {
namespace {

using namespace SQLite3;
using RecoveryAction = ITableDatabase::RecoveryAction;
using StorageId = ITableDatabase::StorageId;

// The schema. doc/database-catalogue.md describes it.
constexpr char CreateTables[] =
    "CREATE TABLE Tables (Name TEXT NOT NULL UNIQUE COLLATE NOCASE,State INTEGER NOT NULL,Data TEXT NOT NULL,  "
    "PRIMARY KEY(Name)) WITHOUT ROWID; "
    "CREATE TABLE Properties (Name TEXT NOT NULL UNIQUE COLLATE NOCASE,Value TEXT NOT NULL,  "
    "PRIMARY KEY(Name)) WITHOUT ROWID; ";
// SQLite keeps table names as they were written in CREATE TABLE, so the comparison has to ignore
// case for 'TABLES' to match Tables.
constexpr char CountTables[] =
    "SELECT COUNT(*) FROM sqlite_master WHERE name COLLATE NOCASE IN ('TABLES', 'PROPERTIES') AND type='table'";
// Must equal the number of names listed in CountTables. A file that has only Properties counts 1,
// and Verify then reports TablesMissing.
constexpr int NumberOfTables = 2;
constexpr char SchemaVersionProperty[] = "schemaversion";
constexpr char StoragePathProperty[] = "storagepath";
constexpr char SyncKeyProperty[] = "synckey";
constexpr char SchemaVersion[] = "1";

// Names no schema, so it inserts into the main file. Callers must bind name, state and data in
// this order.
constexpr char InsertRow[] = "INSERT INTO Tables (Name, State, Data) VALUES(?, ?, ?)";

// Binds the values from left to right. SQLite numbers its parameters from 1, hence the increment
// before each use, and the argument order must match the question marks in the SQL.
template <class... Values>
void BindAndExecute(Statement& statement, const Values&... values) {
    int index = 0;
    (statement.Bind(++index, values), ...);
    statement.Execute();
}

// The number goes into the file and List casts it back, so renumbering the enumerators would
// change the meaning of existing catalogues.
std::int32_t ToNumber(RecoveryAction state) { return static_cast<std::int32_t>(state); }

// One storage's file within a connection.
struct SmStorageFile {
    // Runs one statement and throws unless it changed exactly one row. As Name is unique, an
    // UPDATE or DELETE that fails this check normally named a table without a row. Within a
    // transaction the exception also skips the commit, which ChangeDataOwnership relies on.
    template <class... Values>
    void ChangeOneRow(const char* operation, const std::string& sql, const Values&... values) const {
        Statement statement(connection, sql);
        BindAndExecute(statement, values...);
        if (connection.Changes() != 1)
            NM_THROW(CmDatabaseError,
                     std::string("NmDatabase::TableDatabase::") + operation +
                         " execution failed, too many rows or no rows were affected in storageID:" + id.GetText());
    }

    // Both references are borrowed. Where a caller builds this from *OpenForWriting(...), the
    // temporary pointer keeps the connection alive until the end of that full statement, so the
    // object must not be stored for later.
    Connection& connection;
    const StorageId& id;
    // Prefix for the table name in SQL. Only ChangeDataOwnership sets another value, to reach the
    // second file of its connection.
    std::string schema = MainSchema;
};

void UpdateInternal(const SmStorageFile& file, const std::string& table, RecoveryAction state,
                    const std::string& data) {
    file.ChangeOneRow(__func__, "UPDATE " + file.schema + ".Tables SET State=?, Data=? WHERE Name=?", ToNumber(state),
                      data, table);
}

void UpdateStateInternal(const SmStorageFile& file, const std::string& table, RecoveryAction state) {
    file.ChangeOneRow(__func__, "UPDATE " + file.schema + ".Tables SET State=? WHERE Name=?", ToNumber(state), table);
}

void SetProperty(const SmStorageFile& file, const std::string& name, const std::string& value) {
    // SQLite does not count the row that REPLACE removes, so overwriting a property still reports
    // one change and passes the check.
    file.ChangeOneRow(__func__, "INSERT OR REPLACE INTO Properties (Name, Value) VALUES(?, ?)", name, value);
}

bool HasProperty(Connection& connection, const char* name, const std::string& value) {
    // The name is pasted into the SQL instead of being bound, so pass only constants without
    // quotes, as isCurrent does.
    Query query(connection, std::string("SELECT Value FROM Properties WHERE Name = '") + name + "'");
    return query.Next() && EqualsNoCase(query.GetText(0), value);
}

PragmaMap WithoutPersistentPragmas(PragmaMap pragmas) {
    std::erase_if(pragmas, [](const auto& pragma) { return IsPersistentPragma(pragma.first); });
    return pragmas;
}

bool IsIntact(Connection& connection) {
    Query check(connection, "PRAGMA quick_check(1)");
    // The argument 1 stops the check at the first problem. An intact file gives a single row with
    // the text "ok".
    return check.Next() && check.GetText(0) == "ok";
}

// Returns the result of `check`, or false if it fails for a reason other than a damaged file.
template <class Check>
bool Passes(Check&& check) {
    try {
        return check();
    } catch (const Error& error) {
        // Damage must reach Verify, which turns it into TablesMissing. Swallowing it here would
        // make it look like a lack of access or an outdated key.
        if (error.IsFileDamaged()) throw;
    } catch (const NmError::CmError&) {
    }
    return false;
}

// The database goes before its journal. If only the first deletion happens, a stray journal
// remains, whereas a database that lost the journal of an interrupted transaction could be left
// half written.
void DeleteFiles(const NmFile::CmFile& file) {
    CmDatabaseStorage::DeleteFileIfExists(file.GetDirectoryPath(), file.GetName());
    CmDatabaseStorage::DeleteFileIfExists(file.GetDirectoryPath(), file.GetName() + "-journal");
}

}  // namespace

// The full set stays in mPragmas for Verify and Create, while connections get the set without the
// persistent ones.
TableDatabase::TableDatabase(const std::string& directory, const PragmaMap& pragmas)
    : mPragmas(pragmas), mConnections(directory, WithoutPersistentPragmas(pragmas)) {}

ConnectionManager::ConnectionPtr TableDatabase::OpenForWriting(const StorageId& storageId) {
    return mConnections.GetConnection(storageId, SmAccessCheck::RequireWritable);
}

ITableDatabase::VerifyResult TableDatabase::Verify(bool checkWritable, const StorageId& storageId,
                                                   const std::string& syncKey) {
    // Both tests come before any connection is opened. Create relies on CreateConnection to make
    // the file, so opening first would turn a missing file into an empty one.
    if (!AreValidPragmas(mPragmas)) return VerifyResult::InvalidPragmas;
    if (!CmDatabaseStorage::FileExists(NmFile::CmFile(mConnections.GetDatabasePath(storageId))))
        return VerifyResult::FileMissing;
    try {
        return VerifyFile(checkWritable, storageId, syncKey);
    } catch (const Error& error) {
        if (!error.IsFileDamaged()) throw;
        return VerifyResult::TablesMissing;
    }
}

ITableDatabase::VerifyResult TableDatabase::VerifyFile(bool checkWritable, const StorageId& storageId,
                                                       const std::string& syncKey) {
    // Declared outside the lambdas because open assigns it and the later checks use it. They may
    // only run once open has passed.
    ConnectionManager::ConnectionPtr connection;
    const auto open = [&] {
        return (connection = mConnections.CreateConnection(storageId, SmAccessCheck::None)) != nullptr;
    };
    const auto isWritable = [&] {
        if (connection->IsReadOnly(MainSchema)) return false;
        connection->Execute("PRAGMA user_version = 0");  // This also shows whether the journal can be created.
        return true;
    };
    // An empty sync key never counts as current, so the result is then OutOfDate at best.
    const auto isCurrent = [&] {
        return !syncKey.empty() && HasProperty(*connection, SyncKeyProperty, syncKey) &&
               HasProperty(*connection, SchemaVersionProperty, SchemaVersion);
    };

    if (!Passes(open)) return VerifyResult::NoAccess;
    if (!FindUnknownPragma(mPragmas).empty()) return VerifyResult::InvalidPragmas;
    if (connection->QueryInt(CountTables, 0) != NumberOfTables) return VerifyResult::TablesMissing;
    if (checkWritable && !Passes(isWritable)) return VerifyResult::NoAccess;
    // A matching key and schema version skip the integrity check, which reads through the file and
    // is paid for only when the catalogue is outdated.
    if (Passes(isCurrent)) return VerifyResult::Valid;
    // The caller truncates an outdated catalogue, which would fail at every start if one of its pages were damaged.
    return IsIntact(*connection) ? VerifyResult::OutOfDate : VerifyResult::TablesMissing;
}

void TableDatabase::SetSyncKey(const StorageId& storageId, const std::string& syncKey) {
    SetProperty({*OpenForWriting(storageId), storageId}, SyncKeyProperty, syncKey);
}

void TableDatabase::Create(const StorageId& storageId, const std::string& storagePath) {
    const auto connection = mConnections.CreateConnection(storageId, SmAccessCheck::None);
    if (!FindUnknownPragma(mPragmas).empty())
        NM_THROW(CmDatabaseError,
                 "CreateInternal failed, pragmas specified in the config are not supported by Sqlite.");
    // These come before the tables because SQLite fixes settings such as the page size once the
    // first table is written.
    connection->ApplyPersistentPragmas(mPragmas);

    // Without the commit below, neither the tables nor the properties remain, so a failure cannot
    // leave a schema without its version.
    Transaction transaction(*connection);
    connection->Execute(CreateTables);
    SetProperty({*connection, storageId}, SchemaVersionProperty, SchemaVersion);
    SetProperty({*connection, storageId}, StoragePathProperty, storagePath);
    transaction.Commit();
    // SQLite refuses VACUUM inside a transaction, so it has to follow the commit.
    connection->Vacuum();
}

// Unregisters the storage before its files go. Recreate, in contrast, leaves the registration
// alone.
void TableDatabase::Remove(const StorageId& storageId) {
    const std::string path = mConnections.GetDatabasePath(storageId);
    Unregister(storageId);
    DeleteFiles(path);
}

// Deletion and creation are separate steps: if Create throws, the old catalogue is already gone.
void TableDatabase::Recreate(const StorageId& storageId, const std::string& storagePath) {
    DeleteFiles(mConnections.GetDatabasePath(storageId));
    Create(storageId, storagePath);
}

void TableDatabase::Truncate(const StorageId& storageId) {
    // Removes the rows but keeps Properties, including the sync key. It bypasses ChangeOneRow
    // because any number of rows, even none, is fine.
    mConnections.CreateConnection(storageId, SmAccessCheck::RequireWritable)->Execute("DELETE FROM Tables");
}

// Pulls rows from the generator until it returns nullopt and inserts them with one prepared
// statement. A repeated name, such as "Sales" after "SALES", breaks the NOCASE uniqueness and
// undoes the whole batch.
void TableDatabase::AddBulk(const StorageId& storageId, const RowGenerator& generator) {
    const auto connection = OpenForWriting(storageId);
    try {
        Transaction transaction(*connection);
        Statement insert(*connection, InsertRow);
        while (const std::optional<TableData> row = generator())
            BindAndExecute(insert, row->name, ToNumber(row->state), row->data);
        transaction.Commit();
    } catch (const NmError::CmError& error) {
        // Unwinding has already destroyed the transaction here. A CmError thrown by the generator
        // ends up here too and becomes the cause.
        NM_THROW(CmDatabaseError, "AddBulk failed, the transaction has been rolled back.", error);
    }
}

void TableDatabase::Add(const StorageId& storageId, const std::string& table, RecoveryAction state,
                        const std::string& data) {
    SmStorageFile{*OpenForWriting(storageId), storageId}.ChangeOneRow(__func__, InsertRow, table, ToNumber(state),
                                                                      data);
}

void TableDatabase::Update(const StorageId& storageId, const std::string& table, RecoveryAction state,
                           const std::string& data) {
    // Never inserts: a table without a row makes this throw.
    UpdateInternal({*OpenForWriting(storageId), storageId}, table, state, data);
}

void TableDatabase::UpdateData(const StorageId& storageId, const std::string& table, const std::string& data) {
    const auto connection = OpenForWriting(storageId);
    // Leaves State as it is, just as UpdateState leaves Data.
    SmStorageFile{*connection, storageId}.ChangeOneRow(__func__, "UPDATE Tables SET Data=? WHERE Name=?", data, table);
}

void TableDatabase::UpdateState(const StorageId& storageId, const std::string& table, RecoveryAction state) {
    UpdateStateInternal({*OpenForWriting(storageId), storageId}, table, state);
}

void TableDatabase::Delete(const StorageId& storageId, const std::string& table) {
    const auto connection = OpenForWriting(storageId);
    SmStorageFile{*connection, storageId}.ChangeOneRow(__func__, "DELETE FROM Tables WHERE Name=?", table);
}

void TableDatabase::ChangeDataOwnership(const StorageId& previousStorageId, const std::string& previousTable,
                                        RecoveryAction previousState, const StorageId& newStorageId,
                                        const std::string& newTable, RecoveryAction newState, const std::string& data) {
    // The lower id is always the main file, which is locked first. Otherwise a move from A to B and one from B to A
    // would each hold the lock that the other waits for.
    const StorageId& first = std::min(previousStorageId, newStorageId);
    const StorageId& second = std::max(previousStorageId, newStorageId);
    // Within one storage there is nothing to attach, and both updates go to the main file.
    const auto connection = first == second
                                ? OpenForWriting(first)
                                : mConnections.GetConnectionWithAttached(first, second, SmAccessCheck::RequireWritable);
    // Maps an id to its schema. For a move from B to A, first is A, so the new row is in the main
    // file and the previous row in the attached one.
    const auto fileOf = [&](const StorageId& id) {
        return SmStorageFile{*connection, id, id == first ? MainSchema : AttachedSchema};
    };

    // Covers both files. If either row is missing, its update throws before the commit and neither
    // change is kept.
    Transaction transaction(*connection);
    UpdateStateInternal(fileOf(previousStorageId), previousTable, previousState);
    UpdateInternal(fileOf(newStorageId), newTable, newState, data);
    transaction.Commit();
}

void TableDatabase::List(const StorageId& storageId, const RowCallback& callback) {
    const auto connection = mConnections.GetConnection(storageId, SmAccessCheck::None);
    TableData row;
    // The query has no ORDER BY, so callbacks must not depend on the order. One row object is
    // refilled for each result, and a callback that returns false ends the listing early.
    for (Query query(*connection, "SELECT Name, State, Data FROM Tables"); query.Next();) {
        row.name = query.GetText(0);
        row.state = static_cast<RecoveryAction>(query.GetInt(1));
        row.data = query.GetText(2);
        if (!callback(row)) break;
    }
}

}  // namespace NmDatabase
