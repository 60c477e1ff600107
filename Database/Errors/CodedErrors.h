// The database errors that carry an operation code besides their kind. The code is not part of the description.
//
//     NM_THROW(CmBlockError, "Error opening block!", CmBlockError::Open, cause);
//     catch (const CmBlockError& error) { if (error.GetErrorCode() == CmBlockError::Open) ... }
//
// A code named after an operation means that the operation failed; the others name the state that prevented it. The
// classes are unrelated to each other: a handler for CmWriteCursorError does not catch CmWriteCursorNoDiskSpaceError.
#pragma once

#include <cstdint>
#include <string>

#include "Database/Errors/DatabaseError.h"

namespace NmDatabase {

// Deriving from Codes makes its enumerators available as members of the error class.
template <SmErrorKind Kind, class Codes>
class CmCodedDatabaseError : public CmDatabaseError, public Codes {
public:
    using SmCode = typename Codes::SmCode;

    // The kind comes from the template argument, so whoever throws gives only the code: a
    // CmTableError has SmErrorKind::Table whatever its code is.
    CmCodedDatabaseError(const std::string& location, const std::string& message, SmCode code)
        : CmDatabaseError(location, message, Kind), mCode(code) {}
    // The cause goes to the base class and keeps its own code. A CmTableError::Open around a
    // CmBlockError::Scan therefore answers both questions, each at its own level of the chain.
    CmCodedDatabaseError(const std::string& location, const std::string& message, SmCode code, const CmError& cause)
        : CmDatabaseError(location, message, Kind, cause), mCode(code) {}

    // Copies the whole object, so the code survives along with the class when the error is cloned.
    CmError* Clone() const override { return new CmCodedDatabaseError(*this); }
    // A code has a meaning only together with its class: 5 is BeingDumped in CmTableError but Open
    // in CmTableReadCursorError. Compare it with enumerators of the same class.
    SmCode GetErrorCode() const { return mCode; }

private:
    SmCode mCode;
};

// Each number is written out, so adding or removing a code does not shift the others. The gaps,
// such as 1 and 8, are unused. The enumeration is unscoped inside a struct: its names reach the
// error class by inheritance, and every set can have its own Open.
struct SmTableCodes {
    enum SmCode : std::uint32_t {
        EmptyDirectoryName = 0,
        NotClosed = 2,
        AlreadyExists = 3,
        DoesNotExist = 4,
        BeingDumped = 5,
        Open = 6,
        Delete = 7,
        GetSize = 9,
        GetDataFiles = 10,
        BufferRecords = 11,
        CommitRecords = 12,
        RemoveRecords = 13,
        OpenDumpReader = 16,
        OpenDumpWriter = 17,
        CreateLocalArchive = 18,
        Move = 19,
        Encrypt = 20,
        Sign = 21,
        ClearBuffer = 22,
        BanksUnavailable = 23,
        GetConfiguration = 24,
        NotActive = 25,
    };
};
using CmTableError = CmCodedDatabaseError<SmErrorKind::Table, SmTableCodes>;

// The codes up to ColumnRemoved name states that prevented a call; from Open on they name the
// operation that failed.
struct SmTableReadCursorCodes {
    enum SmCode : std::uint32_t {
        Deactivated = 0,
        NotOpen = 1,
        AlreadyOpen = 2,
        ColumnDoesNotExist = 3,
        ColumnRemoved = 4,
        Open = 5,
        GetColumnId = 8,
        MoveFirst = 10,
        MoveLast = 11,
        MovePrevious = 12,
        MoveNext = 13,
        MoveTo = 14,
        GetTimeSlice = 15,
        GetNumberOfSubRecords = 16,
        GetRecords = 17,
        GetColumnType = 18,
    };
};
using CmTableReadCursorError = CmCodedDatabaseError<SmErrorKind::TableReadCursor, SmTableReadCursorCodes>;

// Codes 0 to 5 and 8 agree with those of the table read cursor, but the two enumerations are
// separate types.
struct SmTableWriteCursorCodes {
    enum SmCode : std::uint32_t {
        Deactivated = 0,
        NotOpen = 1,
        AlreadyOpen = 2,
        ColumnDoesNotExist = 3,
        ColumnRemoved = 4,
        Open = 5,
        GetColumnId = 8,
        AddRecords = 9,
    };
};
using CmTableWriteCursorError = CmCodedDatabaseError<SmErrorKind::TableWriteCursor, SmTableWriteCursorCodes>;

// The same name can have another number elsewhere: PendingFatalError is 1 here, 4 for a read
// cursor and 6 for a write cursor.
struct SmTableColumnCodes {
    enum SmCode : std::uint32_t {
        Deactivated = 0,
        PendingFatalError = 1,
        NotClosed = 3,
        AlreadyExists = 4,
        MissingOrInUse = 5,
        Repair = 9,
        Open = 10,
        Delete = 11,
        GetNumberOfRecords = 13,
        GetCommittedTimeSlice = 14,
        GetDataFiles = 15,
        BufferRecords = 16,
        CommitRecords = 17,
        ExpandTimeSlice = 18,
        RemoveRecords = 19,
        HandleFatalError = 21,
        OpenCompoundTable = 23,
        ClearBuffer = 25,
    };
};
using CmTableColumnError = CmCodedDatabaseError<SmErrorKind::TableColumn, SmTableColumnCodes>;

// NotOpen is 2 here but 1 for a table read cursor, so numbers cannot be carried over between the
// two cursor classes.
struct SmReadCursorCodes {
    enum SmCode : std::uint32_t {
        Deactivated = 0,
        NoRecord = 1,
        NotOpen = 2,
        PendingFatalError = 4,
        Open = 5,
        GetTimeSlice = 6,
        GetMetaData = 8,
        GetNumberOfSubRecords = 9,
        MoveFirst = 10,
        MoveLast = 11,
        MovePrevious = 12,
        MoveNext = 13,
        MoveTo = 14,
        GetRecord = 15,
    };
};
using CmReadCursorError = CmCodedDatabaseError<SmErrorKind::ReadCursor, SmReadCursorCodes>;

// NotOpen agrees with the read cursor, but Open is 7 here and 5 there.
struct SmWriteCursorCodes {
    enum SmCode : std::uint32_t {
        Deactivated = 0,
        NotOpen = 2,
        NotWritable = 3,
        InvalidTimeSlice = 5,
        PendingFatalError = 6,
        Open = 7,
        Flush = 8,
        AddRecord = 9,
        ExtendRecord = 10,
    };
};
using CmWriteCursorError = CmCodedDatabaseError<SmErrorKind::WriteCursor, SmWriteCursorCodes>;

// A set with one code gives the lack of disk space a type of its own, which a handler can catch
// without looking at the code. The kind is still WriteCursor, so the kind alone does not tell it
// from a CmWriteCursorError.
struct SmWriteCursorNoDiskSpaceCodes {
    enum SmCode : std::uint32_t {
        NoDiskSpace = 0,
    };
};
using CmWriteCursorNoDiskSpaceError = CmCodedDatabaseError<SmErrorKind::WriteCursor, SmWriteCursorNoDiskSpaceCodes>;

// Serves two error classes. They differ only in their kind, which is enough to make them distinct
// types: a handler for one does not catch the other.
struct SmIndexCodes {
    enum SmCode : std::uint32_t {
        Delete = 0,
        Verify = 1,
        Open = 2,
    };
};
using CmCompoundTableError = CmCodedDatabaseError<SmErrorKind::CompoundTable, SmIndexCodes>;
using CmSecondaryTableError = CmCodedDatabaseError<SmErrorKind::SecondaryTable, SmIndexCodes>;

// Has the three codes of SmIndexCodes with the same numbers, and Empty in addition.
struct SmPrimaryTableCodes {
    enum SmCode : std::uint32_t {
        Delete = 0,
        Verify = 1,
        Open = 2,
        Empty = 3,
    };
};
using CmPrimaryTableError = CmCodedDatabaseError<SmErrorKind::PrimaryTable, SmPrimaryTableCodes>;

// IsAboutDamagedRecord looks for the error class of this set and accepts it with any of these
// codes.
struct SmBlockCodes {
    enum SmCode : std::uint32_t {
        Delete = 0,
        Scan = 3,
        Open = 4,
        GetRecord = 5,
        AddRecord = 6,
        RemoveRecords = 7,
        ShrinkFirstRecord = 8,
        AdjustTimeSlice = 9,
    };
};
using CmBlockError = CmCodedDatabaseError<SmErrorKind::Block, SmBlockCodes>;

// Returns whether a record could not be read because it is damaged. Other errors say nothing about the record, such as
// a lack of memory.
bool IsAboutDamagedRecord(const NmError::CmError& error);

// Shared by the reader and the writer, whose error classes are kept apart by the kind.
struct SmDumpCodes {
    enum SmCode : std::uint32_t {
        Deactivated = 0,
        NotOpen = 1,
        AlreadyOpen = 2,
        Open = 3,
        TransferChunk = 4,
    };
};
using CmDumpReaderError = CmCodedDatabaseError<SmErrorKind::DumpReader, SmDumpCodes>;
using CmDumpWriterError = CmCodedDatabaseError<SmErrorKind::DumpWriter, SmDumpCodes>;

}  // namespace NmDatabase
