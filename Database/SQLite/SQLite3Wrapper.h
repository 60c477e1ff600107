// A thin wrapper over SQLite: connections, transactions and prepared statements.
//
// A connection and its statements are used by one thread at a time, and the statements must be destroyed first. A
// locked file is waited for up to ten minutes. Failures throw TableDatabaseException, and leave the connection usable.
//
// Never open a database file by other means while a connection to it exists: closing any descriptor of a file releases
// all locks that the process holds on it.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "Database/Errors/DatabaseError.h"
#include "Database/SQLite/Pragmas.h"

struct sqlite3;
struct sqlite3_stmt;

namespace NmDatabase::SQLite3 {

// A call into SQLite failed.
class Error : public TableDatabaseException {
public:
    Error(const std::string& location, const std::string& message, int resultCode)
        : TableDatabaseException(location, message), mResultCode(resultCode) {}
    CmError* Clone() const override { return new Error(*this); }

    int GetResultCode() const { return mResultCode; }
    // Returns true if the file is not a database or is malformed, as opposed to being inaccessible.
    bool IsFileDamaged() const;
    // Returns true if the file is damaged, or if its disk is full, broken or read-only.
    bool IsFileUnusable() const;

private:
    int mResultCode;
};

// With RequireWritable, opening or attaching a read-only file throws TableDatabaseReadOnlyException.
enum class SmAccessCheck { None, RequireWritable };

// The schema names of a connection's files. They are fixed so that no outside name has to enter a statement.
inline constexpr char MainSchema[] = "main";
inline constexpr char AttachedSchema[] = "attached";

struct SmDatabaseFile {
    std::string path;
    std::string name;  // for error messages
};

struct SmClose {
    void operator()(sqlite3* handle) const;
    void operator()(sqlite3_stmt* handle) const;
};
using StatementHandle = std::unique_ptr<sqlite3_stmt, SmClose>;

class Connection {
public:
    // Opens the file as MainSchema and creates it if it is missing. The pragmas also apply to an attached file.
    Connection(const SmDatabaseFile& file, SmAccessCheck check, PragmaMap pragmas);
    // Attaches a second file as AttachedSchema.
    void Attach(const SmDatabaseFile& file);

    // Takes the write locks at once, first of the main file and then of the attached one. Prefer a Transaction.
    void BeginTransaction() { Execute("BEGIN IMMEDIATE TRANSACTION"); }
    void Commit() { Execute("COMMIT"); }
    // Does nothing if SQLite has already rolled back, as it may after a full disk.
    void Rollback();
    void Vacuum() { Execute("VACUUM"); }

    // Runs any number of statements and returns Changes().
    std::int32_t Execute(const std::string& sql);
    // Returns the number of rows that the last INSERT, UPDATE or DELETE changed.
    std::int32_t Changes() const;
    // Returns the first column of the first row, or the default if there is no row.
    std::int32_t QueryInt(const std::string& sql, std::int32_t defaultValue);
    StatementHandle Prepare(const std::string& sql);
    bool IsReadOnly(const char* schema) const;

    void ApplyPragmas(const PragmaMap& pragmas, const char* schema = MainSchema);
    // Applies only the persistent ones. On a file that is not empty they take effect with the next Vacuum.
    void ApplyPersistentPragmas(const PragmaMap& pragmas);

private:
    void SetUp(const SmDatabaseFile& file, const char* schema);

    std::unique_ptr<sqlite3, SmClose> mHandle;
    const SmAccessCheck mCheck;
    const PragmaMap mPragmas;
};

// Rolls back unless Commit has succeeded.
class Transaction {
public:
    explicit Transaction(Connection& connection) : mConnection(connection) { connection.BeginTransaction(); }
    ~Transaction();
    Transaction(const Transaction&) = delete;
    Transaction& operator=(const Transaction&) = delete;

    void Commit() { mConnection.Commit(); }

private:
    Connection& mConnection;
};

// A prepared statement that returns no rows. It can be executed repeatedly and keeps its parameters.
class Statement {
public:
    Statement(Connection& connection, const std::string& sql) : mHandle(connection.Prepare(sql)) {}

    // The first parameter has the index 1.
    void Bind(int index, std::int32_t value);
    // The text is not copied, so it must stay unchanged until Execute returns.
    void Bind(int index, const std::string& text);
    void Bind(int index, std::string&&) = delete;
    void Execute();

private:
    void CheckIndex(int index) const;

    StatementHandle mHandle;
};

// A prepared statement that returns rows.
class Query {
public:
    Query(Connection& connection, const std::string& sql) : mHandle(connection.Prepare(sql)) {}

    // Returns false only after the last row; a damaged page throws.
    [[nodiscard]] bool Next();
    // The first column has the index 0.
    std::int32_t GetInt(int column) const;
    // The result is valid until the next call of Next. NULL gives an empty string.
    std::string_view GetText(int column) const;

private:
    StatementHandle mHandle;
};

}  // namespace NmDatabase::SQLite3
