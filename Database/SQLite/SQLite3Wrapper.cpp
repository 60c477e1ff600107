#include "Database/SQLite/SQLite3Wrapper.h"

#include <sqlite3.h>

#include <exception>
#include <utility>

#include "Primitives/File/FileHelpersOS.h"

namespace NmDatabase::SQLite3 {
namespace {

// Only one server uses a catalogue, so its locks are free after moments. On a network disk without locks, they never
// are.
constexpr int BusyTimeoutMilliseconds = 5000;

std::string WithCode(const char* message, int resultCode) {
    return std::string(message) + " with error code: " + std::to_string(resultCode);
}

// A relative path gets a prefix, so that SQLite cannot mistake it for a URI or for ":memory:".
std::string ToSQLitePath(const std::string& path) {
    const std::string systemPath = NmFile::SystemPath(path);
    return systemPath.starts_with('/') ? systemPath : "./" + systemPath;
}

// Pragmas take no bound parameters, but they take any value as a string literal.
std::string ToLiteral(const std::string& value) {
    // Doubling the inner quotes turns O'Neil into 'O''Neil'.
    std::string literal = "'";
    for (const char character : value) literal.append(character == '\'' ? 2 : 1, character);
    return literal + "'";
}

}  // namespace

bool Error::IsFileDamaged() const { return mResultCode == SQLITE_NOTADB || mResultCode == SQLITE_CORRUPT; }

// The cases are primary result codes. With extended codes switched on, SQLITE_IOERR_READ (266)
// would no longer match SQLITE_IOERR (10). SQLITE_BUSY arrives here once the busy timeout has run
// out.
bool Error::IsFileUnusable() const {
    switch (mResultCode) {
        case SQLITE_FULL:
        case SQLITE_IOERR:
        case SQLITE_READONLY:
        case SQLITE_CANTOPEN:
        case SQLITE_BUSY:
            return true;
        default:
            return IsFileDamaged();
    }
}

// sqlite3_close refuses to close while a prepared statement exists, which is why the statements
// have to go first.
void SmClose::operator()(sqlite3* handle) const { sqlite3_close(handle); }
void SmClose::operator()(sqlite3_stmt* handle) const { sqlite3_finalize(handle); }

Connection::Connection(const SmDatabaseFile& file, SmAccessCheck check, PragmaMap pragmas)
    : mCheck(check), mPragmas(std::move(pragmas)) {
    sqlite3* handle = nullptr;
    // SQLITE_OPEN_READWRITE falls back to read-only if the system denies writing, so success does
    // not prove write access; SetUp checks that. SQLITE_OPEN_NOMUTEX leaves it to the caller to
    // keep threads apart.
    int result = sqlite3_open_v2(ToSQLitePath(file.path).c_str(), &handle,
                                 SQLITE_OPEN_READWRITE | SQLITE_OPEN_CREATE | SQLITE_OPEN_NOMUTEX, nullptr);
    mHandle.reset(handle);  // A handle must be closed even if opening failed.
    if (result != SQLITE_OK) NM_THROW(Error, "Can't open database", result);
    result = sqlite3_busy_timeout(handle, BusyTimeoutMilliseconds);
    if (result != SQLITE_OK) NM_THROW(Error, "Can't set timeout on the open database", result);
    SetUp(file, MainSchema);
}

void Connection::Attach(const SmDatabaseFile& file) {
    // Bind keeps a pointer to the text, so the path needs a variable that outlives Execute.
    const std::string path = ToSQLitePath(file.path);
    Statement attach(*this, std::string("ATTACH DATABASE ? AS ") + AttachedSchema);
    attach.Bind(1, path);
    attach.Execute();
    SetUp(file, AttachedSchema);
}

void Connection::SetUp(const SmDatabaseFile& file, const char* schema) {
    if (mCheck == SmAccessCheck::RequireWritable && IsReadOnly(schema))
        NM_THROW(TableDatabaseReadOnlyException,
                 "The database '" + file.name +
                     "' is read-only. This may happen if anti-virus has a lock on the database file while the "
                     "connection is opened.");
    ApplyPragmas(mPragmas, schema);
}

void Connection::Rollback() {
    // Autocommit is off only inside a transaction, and ROLLBACK outside one is an error. This lets
    // ~Transaction call Rollback even after a successful Commit.
    if (!sqlite3_get_autocommit(mHandle.get())) Execute("ROLLBACK");
}

std::int32_t Connection::Execute(const std::string& sql) {
    const int result = sqlite3_exec(mHandle.get(), sql.c_str(), nullptr, nullptr, nullptr);
    if (result != SQLITE_OK) NM_THROW(Error, sqlite3_errmsg(mHandle.get()), result);
    // Other statements leave the count alone: a COMMIT after an UPDATE of 3 rows returns 3.
    return Changes();
}

std::int32_t Connection::Changes() const { return sqlite3_changes(mHandle.get()); }

std::int32_t Connection::QueryInt(const std::string& sql, std::int32_t defaultValue) {
    Query query(*this, sql);
    // A row that holds NULL gives 0, not the default, as with MAX over an empty table.
    return query.Next() ? query.GetInt(0) : defaultValue;
}

StatementHandle Connection::Prepare(const std::string& sql) {
    sqlite3_stmt* handle = nullptr;
    // Only the first statement in the text is compiled; what follows it is ignored.
    const int result = sqlite3_prepare_v2(mHandle.get(), sql.c_str(), -1, &handle, nullptr);
    if (result != SQLITE_OK) NM_THROW(Error, "Unable to prepare statement: " + sql, result);
    return StatementHandle(handle);
}

bool Connection::IsReadOnly(const char* schema) const {
    // The result is -1 if the connection has no schema of that name.
    const int readOnly = sqlite3_db_readonly(mHandle.get(), schema);
    if (readOnly < 0)
        NM_THROW(TableDatabaseException, std::string("Can't determine if database '") + schema + "' is read-only");
    return readOnly == 1;
}

void Connection::ApplyPragmas(const PragmaMap& pragmas, const char* schema) {
    std::string sql;
    for (const auto& [name, value] : pragmas) {
        if (!IsValidPragmaName(name)) NM_THROW(TableDatabaseException, "Invalid pragma name '" + name.GetText() + "'");
        // The quotes keep a name that is an SQL keyword from being a syntax error.
        sql += std::string("PRAGMA ") + schema + ".\"" + name.GetText() + "\" = " + ToLiteral(value) + ";";
    }
    Execute(sql);
}

void Connection::ApplyPersistentPragmas(const PragmaMap& pragmas) {
    PragmaMap persistent = pragmas;
    std::erase_if(persistent, [](const auto& pragma) { return !IsPersistentPragma(pragma.first); });
    ApplyPragmas(persistent);
}

Transaction::~Transaction() {
    try {
        mConnection.Rollback();
    } catch (const std::exception&) {
        // The journal stays behind, and the next connection rolls it back.
    }
}

void Statement::CheckIndex(int index) const {
    const int count = sqlite3_bind_parameter_count(mHandle.get());
    if (index < 1 || index > count)
        NM_THROW(TableDatabaseException, "When binding column ordinal is : " + std::to_string(index) +
                                             " and it should be smaller or equal with: " + std::to_string(count));
}

void Statement::Bind(int index, std::int32_t value) {
    CheckIndex(index);
    const int result = sqlite3_bind_int(mHandle.get(), index, value);
    if (result != SQLITE_OK) NM_THROW(Error, WithCode("SQL bind failed", result), result);
}

void Statement::Bind(int index, const std::string& text) {
    CheckIndex(index);
    const int result = sqlite3_bind_text64(mHandle.get(), index, text.c_str(), text.size(), SQLITE_STATIC, SQLITE_UTF8);
    if (result != SQLITE_OK) NM_THROW(Error, WithCode("SQL bind failed", result), result);
}

void Statement::Execute() {
    const int result = sqlite3_step(mHandle.get());
    // Resetting even after a failure releases the statement's locks and makes it ready for new
    // values. The reset repeats an error of the step, so the step's result is tested first. A
    // statement that yields a row also throws.
    const int resetResult = sqlite3_reset(mHandle.get());
    if (result != SQLITE_DONE) NM_THROW(Error, WithCode("SQL execution failed", result), result);
    if (resetResult != SQLITE_OK) NM_THROW(Error, WithCode("SQL statement refresh failed", resetResult), resetResult);
}

bool Query::Next() {
    // After the last row, one more step would start the query again from the first, so callers
    // must stop at false.
    const int result = sqlite3_step(mHandle.get());
    if (result != SQLITE_ROW && result != SQLITE_DONE)
        NM_THROW(Error, WithCode("SQL execution failed", result), result);
    return result == SQLITE_ROW;
}

std::int32_t Query::GetInt(int column) const { return sqlite3_column_int(mHandle.get(), column); }

std::string_view Query::GetText(int column) const {
    // The text is fetched before its length, because this call may convert the value and the byte
    // count must match the converted form.
    const auto* text = reinterpret_cast<const char*>(sqlite3_column_text(mHandle.get(), column));
    if (text == nullptr) return {};
    return {text, static_cast<std::size_t>(sqlite3_column_bytes(mHandle.get(), column))};
}

}  // namespace NmDatabase::SQLite3
