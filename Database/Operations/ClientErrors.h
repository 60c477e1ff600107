// The errors of the database's client and of the server's sessions. Both throw the same classes, so a caller sees one
// family whichever layer failed.
//
//     NM_THROW(CmClientTableError, "Error deleting table!", CmClientTableError::Delete, cause);
//
// The kind says which sort of object failed, and the code which of its operations. Neither is part of the description.
// An error is a plain value.
#pragma once

#include <cstdint>
#include <string>

#include "Primitives/Error/Error.h"

namespace NmDatabase {

enum class SmClientErrorKind : std::uint32_t {
    TableReadCursor = 1,
    TableWriteCursor = 2,
    Table = 3,
    TableDumpReader = 4,
    TableDumpWriter = 5,
    Connection = 6,
    Client = 9,
};

class CmClientError : public NmError::CmError {
public:
    CmClientError(const std::string& location, const std::string& message, SmClientErrorKind kind)
        : CmError(location, message), mKind(kind) {}
    CmClientError(const std::string& location, const std::string& message, SmClientErrorKind kind, const CmError& cause)
        : CmError(location, message, cause), mKind(kind) {}

    CmError* Clone() const override { return new CmClientError(*this); }
    SmClientErrorKind GetErrorKind() const { return mKind; }

private:
    SmClientErrorKind mKind;
};

// Deriving from Codes makes its enumerators available as members of the error class.
template <SmClientErrorKind Kind, class Codes>
class CmCodedClientError : public CmClientError, public Codes {
public:
    using SmCode = typename Codes::SmCode;

    CmCodedClientError(const std::string& location, const std::string& message, SmCode code)
        : CmClientError(location, message, Kind), mCode(code) {}
    CmCodedClientError(const std::string& location, const std::string& message, SmCode code, const CmError& cause)
        : CmClientError(location, message, Kind, cause), mCode(code) {}

    CmError* Clone() const override { return new CmCodedClientError(*this); }
    SmCode GetErrorCode() const { return mCode; }

private:
    SmCode mCode;
};

struct SmClientTableReadCursorCodes {
    enum SmCode : std::uint32_t {
        Open = 0,
        GetCurrentTimeStamp = 1,
        GetColumnId = 2,
        MoveFirst = 3,
        MoveLast = 4,
        MovePrevious = 5,
        MoveNext = 6,
        MoveTo = 7,
        GetTimeSlice = 8,
        GetNumberOfSubRecords = 9,
        GetRecords = 10,
        GetColumnType = 11,
        GetColumnNames = 11,
        GetMergedColumnNames = 12,
        GetTimeSliceInSession = 13,
    };
};
using CmClientTableReadCursorError =
    CmCodedClientError<SmClientErrorKind::TableReadCursor, SmClientTableReadCursorCodes>;

struct SmClientTableWriteCursorCodes {
    enum SmCode : std::uint32_t {
        Open = 0,
        GetColumnId = 1,
        AddRecords = 2,
        Close = 3,  // The cursor is closed, but its last records may not have been stored.
    };
};
using CmClientTableWriteCursorError =
    CmCodedClientError<SmClientErrorKind::TableWriteCursor, SmClientTableWriteCursorCodes>;

struct SmClientTableCodes {
    enum SmCode : std::uint32_t {
        Open = 0,
        Delete = 1,
        ListTableNames = 3,
        GetDescriptionOfTable = 4,
        GetDiskUsage = 5,
        GetArchiveSource = 6,
        GetMetaData = 7,
        SetMetaData = 8,
        BeginBuffering = 10,
        CommitRecords = 11,
        Move = 14,
        Encrypt = 15,
        Sign = 16,
        MakeArchive = 17,
        GetTimeRanges = 18,
        GetColumnTimeRanges = 19,
        HasTables = 20,
        CreateLocalArchive = 21,
        ClearBuffer = 22,
        GetDataFiles = 23,
        HasData = 25,
        Exists = 25,
        BreakSequence = 26,
        CreateColumn = 27,
        GetColumnType = 28,
        ListColumnNames = 30,
        GetEarliestMediaTime = 31,
    };
};
using CmClientTableError = CmCodedClientError<SmClientErrorKind::Table, SmClientTableCodes>;

struct SmClientTableDumpReaderCodes {
    enum SmCode : std::uint32_t { GetNumberOfChunks = 1, GetNextChunk = 2 };
};
using CmClientTableDumpReaderError =
    CmCodedClientError<SmClientErrorKind::TableDumpReader, SmClientTableDumpReaderCodes>;

struct SmClientTableDumpWriterCodes {
    enum SmCode : std::uint32_t {
        PutNextChunk = 1,
        Commit = 2,  // The writer is closed, but the table has not been imported.
    };
};
using CmClientTableDumpWriterError =
    CmCodedClientError<SmClientErrorKind::TableDumpWriter, SmClientTableDumpWriterCodes>;

struct SmClientConnectionCodes {
    enum SmCode : std::uint32_t {
        Invalid = 0,
        Connect = 2,
        StartListening = 6,
        GetEvent = 8,
        ListBanks = 12,
        AddBank = 13,
        RemoveBank = 14,
        GetDiskUsageOfBank = 15,
        GetArchiveInfo = 16,
        ApplyConfiguration = 18,
        VerifyDirectoryAsBank = 20,
        ListDirectories = 21,
        SetMasterPassword = 22,
        GetRepairInfo = 23,
        TriggerArchiving = 24,
        MakeDirectory = 25,
        ListFilesystemDiskUsage = 26,
        VerifyDirectoryExistence = 27,
        ListBankStatus = 28,
        GetConfigurationOfTable = 29,
        OpenSticker = 29,
        SetStickers = 30,
        DeleteSticker = 31,
        GetStickerSize = 32,
        BankHasData = 33,
        AlreadyListening = 33,
        TableExists = 40,
        CheckMasterPassword = 42,
    };
};
using CmClientConnectionError = CmCodedClientError<SmClientErrorKind::Connection, SmClientConnectionCodes>;

}  // namespace NmDatabase
