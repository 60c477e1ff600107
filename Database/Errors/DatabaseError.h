// The base class of the database's errors, and the error classes that carry no operation code.
//
// Every database error has a kind that says which area failed. The kind is not part of the description. Every class
// clones as itself, so NmError::FindCause finds it anywhere in a chain. The classes with a code are in CodedErrors.h.
//
//     NM_THROW(CmDatabaseError, "Error adding bank!", SmErrorKind::AddBank, cause);
//     NM_THROW(CmDatabaseError, "Something else failed!", cause);  // SmErrorKind::General
//
// An error is a plain value. Nothing here fails except for lack of memory.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "Primitives/Error/Error.h"

namespace NmDatabase {

enum class SmErrorKind : std::uint32_t {
    General = 0,
    Storage = 1,
    AlreadyOpen = 2,
    AddBank = 3,
    AddTableDirectory = 4,
    RemoveBank = 6,
    VerifyDirectoryAsBank = 7,
    VerifyDirectoryExists = 8,
    GetBankDiskUsage = 10,
    ApplyConfiguration = 13,
    ListDirectories = 14,
    SetMasterPassword = 15,
    UpdateLastArchiveRun = 16,
    TriggerArchiving = 17,
    Table = 19,
    TableReadCursor = 20,
    TableWriteCursor = 21,
    TableColumn = 22,
    ReadCursor = 23,
    WriteCursor = 24,
    CompoundTable = 25,
    PrimaryTable = 26,
    SecondaryTable = 27,
    Block = 28,
    DumpReader = 29,
    DumpWriter = 30,
    MakeDirectory = 31,
    MakeTableAnArchive = 32,
    MoveAllTables = 33,
    GetArchiveInformation = 34,
    GetEarliestMediaTime = 36,
};

class CmDatabaseError : public NmError::CmError {
public:
    CmDatabaseError(const std::string& location, const std::string& message, SmErrorKind kind = SmErrorKind::General)
        : CmError(location, message), mKind(kind) {}
    CmDatabaseError(const std::string& location, const std::string& message, SmErrorKind kind, const CmError& cause)
        : CmError(location, message, cause), mKind(kind) {}
    CmDatabaseError(const std::string& location, const std::string& message, const CmError& cause)
        : CmDatabaseError(location, message, SmErrorKind::General, cause) {}

    CmError* Clone() const override { return new CmDatabaseError(*this); }
    SmErrorKind GetErrorKind() const { return mKind; }

private:
    SmErrorKind mKind;
};

// A file operation of the storage layer failed.
class StorageError : public CmDatabaseError {
public:
    StorageError(const std::string& location, const std::string& message, const CmError& cause)
        : CmDatabaseError(location, message, SmErrorKind::Storage, cause) {}
    CmError* Clone() const override { return new StorageError(*this); }
};

// A cipher failed, or FIPS mode forbids the algorithm.
class CryptographicError : public CmDatabaseError {
public:
    CryptographicError(const std::string& location, const std::string& message) : CmDatabaseError(location, message) {}
    CmError* Clone() const override { return new CryptographicError(*this); }
};

// A table could not be reserved for an operation.
class TableReservationError : public CmDatabaseError {
public:
    TableReservationError(const std::string& location, const std::string& message)
        : CmDatabaseError(location, message) {}
    CmError* Clone() const override { return new TableReservationError(*this); }
};

// The SQLite table catalogue failed.
class TableDatabaseException : public CmDatabaseError {
public:
    TableDatabaseException(const std::string& location, const std::string& message)
        : CmDatabaseError(location, message) {}
    CmError* Clone() const override { return new TableDatabaseException(*this); }
};

// The catalogue's file cannot be written.
class TableDatabaseReadOnlyException : public TableDatabaseException {
public:
    using TableDatabaseException::TableDatabaseException;
    CmError* Clone() const override { return new TableDatabaseReadOnlyException(*this); }
};

// Pass NM_LOCATION as the location of these three.
[[noreturn]] void ThrowTableDatabaseException(const std::string& location, const std::string& message);
// Appends " with error code: " and the SQLite result code to the message.
[[noreturn]] void ThrowTableDatabaseExceptionWithCode(const std::string& location, const std::string& message,
                                                      int code);
[[noreturn]] void ThrowTableDatabaseReadOnlyException(const std::string& location, const std::string& message);

// Returns the error's description, followed by " in " and the context if the context is not empty.
std::string DescribeError(const NmError::CmError& error, std::string_view context = {});

}  // namespace NmDatabase
