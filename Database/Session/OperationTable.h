// One row for each operation of a session: its name, and how it reports a failure.
//
// Clients receive these texts, so their wording is fixed, misspellings included. After a failure, the placeholders are
// replaced with the fields of SmCall: {name}, {other}, {path}, {time}, {id} (of the cursor or dump) and {table} (the
// name of the open table).
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string_view>

#include "Database/Events/EventId.h"
#include "Database/Operations/ClientErrors.h"

namespace NmDatabase {

// The event's message is the prefix followed by the description of the error.
struct SmFailureEvent {
    std::optional<SmEventId> id{};  // Without one, no event is posted.
    const char* prefix = "";
};
// The prefix comes from DescribeRequestFailure.
inline constexpr const char* StandardPrefix = nullptr;

// The client error that is thrown around the cause. The type of the code selects the class.
struct SmFailureError {
    constexpr SmFailureError() = default;
    constexpr SmFailureError(CmClientConnectionError::SmCode code, const char* message)
        : SmFailureError(SmClientErrorKind::Connection, code, message) {}
    constexpr SmFailureError(CmClientTableError::SmCode code, const char* message)
        : SmFailureError(SmClientErrorKind::Table, code, message) {}
    constexpr SmFailureError(CmClientTableReadCursorError::SmCode code, const char* message)
        : SmFailureError(SmClientErrorKind::TableReadCursor, code, message) {}
    constexpr SmFailureError(CmClientTableWriteCursorError::SmCode code, const char* message)
        : SmFailureError(SmClientErrorKind::TableWriteCursor, code, message) {}
    constexpr SmFailureError(CmClientTableDumpReaderError::SmCode code, const char* message)
        : SmFailureError(SmClientErrorKind::TableDumpReader, code, message) {}
    constexpr SmFailureError(CmClientTableDumpWriterError::SmCode code, const char* message)
        : SmFailureError(SmClientErrorKind::TableDumpWriter, code, message) {}

    std::optional<SmClientErrorKind> kind;  // Without one, the cause is rethrown.
    std::uint32_t code = 0;
    const char* message = "";

private:
    constexpr SmFailureError(SmClientErrorKind errorKind, std::uint32_t errorCode, const char* text)
        : kind(errorKind), code(errorCode), message(text) {}
};

// What an event that the session posts itself says besides its message.
enum class SmEventFields { None, Directory, DirectoryAndBankId, TableName };

struct SmSessionOperation {
    const char* name;  // As in traces, counters and error locations.
    SmFailureError error{};
    SmFailureEvent event{};
    SmFailureEvent tableEvent{};  // Replaces `event` once the open table has been found, and describes that table.
    SmEventFields fields = SmEventFields::None;
    bool checksBanks = true;  // The failure may mean that a disk has gone.
    bool passesWriteCursorError = false;
};

inline constexpr SmSessionOperation SessionOperations[] = {
    // Events.
    {.name = "NmDatabase::CmServerClient::ServerStopping", .checksBanks = false},
    {.name = "NmDatabase::CmServerClient::StartListeningForEvents", .checksBanks = false},
    {.name = "NmDatabase::CmServerClient::StopListeningForEvents", .checksBanks = false},
    {.name = "NmDatabase::CmServerClient::GetEvent", .checksBanks = false},

    // Banks and directories.
    {.name = "NmDatabase::CmServerClient::ListBanks",
     .error = {CmClientConnectionError::ListBanks, "Error listing banks in database!"},
     .event = {SmEventId::ListBanksFailed, StandardPrefix}},
    {.name = "NmDatabase::CmServerClient::Client_HasTables",
     .error = {CmClientTableError::HasTables, "Error determining whether bank contains tables!"},
     .event = {SmEventId::BankHasTablesFailed, StandardPrefix}},
    {.name = "NmDatabase::CmServerClient::BankHasData",
     .error = {CmClientConnectionError::BankHasData, "Error determining whether bank contains any data!"},
     .event = {SmEventId::BankHasDataFailed, ""}},
    {.name = "NmDatabase::CmServerClient::AddBank",
     .error = {CmClientConnectionError::AddBank, "Error adding bank '{path}' to database!"},
     .event = {SmEventId::AddBankFailed, "Adding bank '{path}' to database failed!\n\n"},
     .fields = SmEventFields::Directory,
     .checksBanks = false},
    {.name = "NmDatabase::CmServerClient::RemoveBank",
     .error = {CmClientConnectionError::RemoveBank, "Error removing bank '{path}' from database!"},
     .event = {SmEventId::RemoveBankFailed, "Removing bank '{path}' from database failed!\n\n"},
     .fields = SmEventFields::DirectoryAndBankId},
    {.name = "NmDatabase::CmServerClient::VerifyDirectoryAsBank",
     .error = {CmClientConnectionError::VerifyDirectoryAsBank, "Error verifing directory '{path}' as bank!"},
     .event = {SmEventId::VerifyDirectoryAsBankFailed, "Verifying directory '{path}' as bank failed!\n\n"},
     .fields = SmEventFields::Directory},
    {.name = "NmDatabase::CmServerClient::VerifyDirectoryAsNewBank",
     .error = {CmClientConnectionError::VerifyDirectoryAsBank, "Error verifing directory '{path}' as bank!"},
     .event = {SmEventId::VerifyDirectoryAsBankFailed, "Verifying directory '{path}' as bank failed!\n\n"},
     .fields = SmEventFields::Directory},
    {.name = "NmDatabase::CmServerClient::VerifyDirectoryExistence",
     .error = {CmClientConnectionError::VerifyDirectoryExistence, "Error verifing if directory '{path}' exists!"},
     .event = {SmEventId::VerifyDirectoryExistsFailed, "Verifying if directory '{path}' exists failed!\n\n"},
     .fields = SmEventFields::Directory},
    {.name = "NmDatabase::CmServerClient::SetMasterPasswordOfBank",
     .error = {CmClientConnectionError::SetMasterPassword, "Error setting master password of bank '{path}'!"},
     .event = {SmEventId::SetMasterPasswordFailed, "Setting master password of bank '{path}'failed!\n\n"},
     .fields = SmEventFields::Directory},
    {.name = "NmDatabase::CmServerClient::IsBankMasterPasswordValid",
     .error = {CmClientConnectionError::CheckMasterPassword, "Checking bank master password failed"},
     .event = {SmEventId::CheckMasterPasswordFailed, "Checking bank master password failed"},
     .checksBanks = false},
    {.name = "NmDatabase::CmServerClient::TriggerArchivingOfBank",
     .error = {CmClientConnectionError::TriggerArchiving, "Error triggering archiving of bank '{path}'!"},
     .event = {SmEventId::TriggerArchivingFailed, "Triggering archiving of bank failed!\n\n"},
     .fields = SmEventFields::DirectoryAndBankId},
    {.name = "NmDatabase::CmServerClient::MakeDirectory",
     .error = {CmClientConnectionError::MakeDirectory, "Error making directory!"},
     .event = {SmEventId::MakeDirectoryFailed, "Making directory '{path}' failed!\n\n"},
     .checksBanks = false},
    {.name = "NmDatabase::CmServerClient::ListDirectories",
     .error = {CmClientConnectionError::ListDirectories, "Error listing directories!"},
     .event = {SmEventId::ListDirectoriesFailed, "Listing directories visible to database failed!\n\n"}},
    {.name = "NmDatabase::CmServerClient::ListBankStatus",
     .error = {CmClientConnectionError::ListBankStatus, "Error listing bank status of database!"},
     .event = {SmEventId::ListBankStatusFailed, "Listing status database banks failed!\n\n"},
     .checksBanks = false},
    {.name = "NmDatabase::CmServerClient::ListFilesystemDiskUsage",
     .error = {CmClientConnectionError::ListFilesystemDiskUsage, "Error listing filesystem disk usage of database!"},
     .event = {SmEventId::ListDiskUsageFailed, "Listing filesystem disk usage of database failed!\n\n"}},
    {.name = "NmDatabase::CmServerClient::GetDiskUsageOfBank",
     .error = {CmClientConnectionError::GetDiskUsageOfBank, "Error getting disk usage of bank '{path}'!"},
     .event = {SmEventId::GetBankDiskUsageFailed, "Getting disk usage of bank failed!\n\n"},
     .fields = SmEventFields::Directory},
    {.name = "NmDatabase::CmServerClient::GetArchiveInfo",
     .error = {CmClientConnectionError::GetArchiveInfo, "Error getting archive info of database!"},
     .event = {SmEventId::GetArchiveInformationFailed, "Getting archive info of database failed!\n\n"}},
    {.name = "NmDatabase::CmServerClient::GetRepairInfo",
     .error = {CmClientConnectionError::GetRepairInfo, "Error getting repair info of database!"},
     .event = {SmEventId::GetRepairInformationFailed, "Getting repair info of database failed!\n\n"}},
    {.name = "NmDatabase::CmServerClient::ApplyConfiguration",
     .error = {CmClientConnectionError::ApplyConfiguration, "Error applying configuration of database!"},
     .event = {SmEventId::ApplyConfigurationFailed, "Applying configuration of database failed!\n\n"}},

    // Tables by name.
    {.name = "NmDatabase::CmServerClient::TableExists",
     .error = {CmClientConnectionError::TableExists, "Error determining whether table exists!"},
     .event = {SmEventId::TableExistsFailed, "Checking whether table exists failed!\n\n"}},
    {.name = "NmDatabase::CmServerClient::TableHasData",
     .error = {CmClientTableError::HasData, "Error determining whether table '{name}' has any data!"},
     .event = {SmEventId::TableHasDataFailed, "Checking whether bank has at least one table failed!\n\n"}},
    {.name = "NmDatabase::CmServerClient::ListTableNames",
     .error = {CmClientTableError::ListTableNames, "Error listing table names!"},
     .event = {SmEventId::ListTableNamesFailed, "Listing table names of database failed!\n\n"}},
    {.name = "NmDatabase::CmServerClient::DeleteTable",
     .error = {CmClientTableError::Delete, "Error deleting table '{name}'!"},
     .event = {SmEventId::DeleteTableFailed, "Deleting table '{name}' failed!\n\n"}},
    {.name = "NmDatabase::CmServerClient::EncryptTable",
     .error = {CmClientTableError::Encrypt, "Error encrypting table '{name}'!"},
     .event = {SmEventId::EncryptTableFailed, "Encrypting table '{name}' failed!\n\n"}},
    {.name = "NmDatabase::CmServerClient::MoveTableToOtherBank",
     .error = {CmClientTableError::Move, "Error moving table '{name}' to bank '{path}'!"},
     .event = {SmEventId::MoveTableFailed, "Moving table '{name}' to bank '{path}'failed!\n\n"}},
    {.name = "NmDatabase::CmServerClient::MoveAllTablesToOtherBank",
     .error = {CmClientTableError::Move, "Error moving all tables of bank '{path}' to bank '{other}'!"},
     .event = {SmEventId::MoveAllTablesFailed, "Moving all tables from bank '{path}' to bank '{other}'failed!\n\n"}},
    {.name = "NmDatabase::CmServerClient::SignTable",
     .error = {CmClientTableError::Sign, "Error disabling signing for table '{name}'!"},
     .event = {SmEventId::SignTableFailed, "Setting signing for table '{name}' failed!\n\n"}},
    {.name = "NmDatabase::CmServerClient::MakeTableArchiveOfOtherTable",
     .error = {CmClientTableError::MakeArchive, "Error make table '{name}' an archive of '{other}'!"},
     .event = {SmEventId::MakeTableAnArchiveFailed, "Making table '{name}' archive of '{other}'failed!\n\n"}},
    {.name = "NmDatabase::CmServerClient::CreateLocalArchiveOfTable",
     .error = {CmClientTableError::CreateLocalArchive,
               "Error creating local archive of table '{name}' with name '{other}'!"},
     .event = {SmEventId::CreateLocalArchiveFailed,
               "Error making local archive of table '{name}' with name '{other}'!\n\n"}},
    {.name = "NmDatabase::CmServerClient::GetDiskUsageOfTable",
     .error = {CmClientTableError::GetDiskUsage, "Error getting disk usage of table!"},
     .event = {SmEventId::GetTableDiskUsageFailed, StandardPrefix},
     .fields = SmEventFields::TableName},
    {.name = "NmDatabase::CmServerClient::GetConfigurationOfTable",
     .error = {CmClientConnectionError::GetConfigurationOfTable, "Error getting configuration of table '{name} '!"},
     .checksBanks = false},
    {.name = "NmDatabase::CmServerClient::GetEarliestMediaTime",
     .error = {CmClientTableError::GetEarliestMediaTime, "Error getting earliest media time of table!"},
     .event = {SmEventId::GetEarliestMediaTimeFailed, "Getting earliest media time of table failed!\n\n"},
     .checksBanks = false},

    // Stickers.
    {.name = "NmDatabase::CmServerClient::SetStickers",
     .error = {CmClientConnectionError::SetStickers, "Error setting stickers!"},
     .checksBanks = false},
    {.name = "NmDatabase::CmServerClient::CreateSticker",
     .error = {CmClientConnectionError::OpenSticker, "Error creating sticker!"},
     .checksBanks = false},
    {.name = "NmDatabase::CmServerClient::UpdateSticker",
     .error = {CmClientConnectionError::OpenSticker, "Error updating sticker!"},
     .checksBanks = false},
    {.name = "NmDatabase::CmServerClient::DeleteSticker",
     .error = {CmClientConnectionError::DeleteSticker, "Error deleting sticker '{other}'!"},
     .checksBanks = false},
    {.name = "NmDatabase::CmServerClient::GetStickerSize",
     .error = {CmClientConnectionError::GetStickerSize, "Error getting size of sticker '{other}"},
     .checksBanks = false},

    // Open tables.
    {.name = "NmDatabase::CmServerClient::OpenTable",
     .error = {CmClientTableError::Open, "Error opening table '{name}'!"},
     .event = {SmEventId::OpenTableFailed, "Opening / creating table '{name}' failed!\n\n"}},
    {.name = "NmDatabase::CmServerClient::CloseTable",
     .event = {SmEventId::CloseTableFailed, "Closing table failed!\n\n"},
     .tableEvent = {SmEventId::CloseTableFailed, "Closing table '{table}' failed!\n\n"}},
    {.name = "NmDatabase::CmServerClient::GetDescriptionOfTable",
     .error = {CmClientTableError::GetDescriptionOfTable, "Error getting description of table!"},
     .event = {SmEventId::GetTableDescriptionFailed, "Getting description of table failed!\n\n"},
     .tableEvent = {SmEventId::GetTableDescriptionFailed, "Getting description of table '{table}' failed!\n\n"}},
    {.name = "NmDatabase::CmServerClient::GetArchiveSourceOfTable",
     .error = {CmClientTableError::GetArchiveSource, "Error getting archive source of table!"},
     .event = {SmEventId::GetArchiveSourceFailed, "Getting archive source of table failed!\n\n"},
     .tableEvent = {SmEventId::GetArchiveSourceFailed, "Getting archive source of table '{table}' failed!\n\n"}},
    {.name = "NmDatabase::CmServerClient::GetMetaDataOfTable",
     .error = {CmClientTableError::GetMetaData, "Getting meta data of table failed!"},
     .event = {SmEventId::GetTableMetaDataFailed, StandardPrefix},
     .fields = SmEventFields::TableName},
    {.name = "NmDatabase::CmServerClient::SetMetaDataOfTable",
     .error = {CmClientTableError::SetMetaData, "Setting meta data of table failed!"},
     .event = {SmEventId::SetTableMetaDataFailed, StandardPrefix},
     .fields = SmEventFields::TableName},
    {.name = "NmDatabase::CmServerClient::GetDataFilesOfTable",
     .error = {CmClientTableError::GetDataFiles, "Error getting data files of table!"},
     .event = {SmEventId::GetDataFilesFailed, "Getting data files of table failed!\n\n"},
     .tableEvent = {SmEventId::GetDataFilesFailed, "Getting data files of table '{table}' failed!\n\n"}},
    {.name = "NmDatabase::CmServerClient::ClearBufferOfTable",
     .error = {CmClientTableError::ClearBuffer, "Error clearing buffer of table!"},
     .event = {SmEventId::ClearBufferFailed, StandardPrefix},
     .fields = SmEventFields::TableName},
    {.name = "NmDatabase::CmServerClient::BeginBufferingRecordsOfTable",
     .error = {CmClientTableError::BeginBuffering, "Error buffering records of table!"},
     .event = {SmEventId::BeginBufferingFailed, StandardPrefix},
     .fields = SmEventFields::TableName},
    {.name = "NmDatabase::CmServerClient::CommitRecordsOfTable",
     .error = {CmClientTableError::CommitRecords, "Error committing records of table!"},
     .event = {SmEventId::CommitRecordsFailed, StandardPrefix},
     .fields = SmEventFields::TableName,
     .passesWriteCursorError = true},
    {.name = "NmDatabase::CmServerClient::BreakSequenceOfTable",
     .error = {CmClientTableError::BreakSequence, "Error break sequence of table!"},
     .event = {SmEventId::BreakSequenceFailed, StandardPrefix},
     .fields = SmEventFields::TableName},

    // Columns.
    {.name = "NmDatabase::CmServerClient::ListColumnNames",
     .error = {CmClientTableError::ListColumnNames, "Error listing column names!"},
     .event = {SmEventId::ListColumnNamesFailed, "Listing column names of table failed!\n\n"},
     .tableEvent = {SmEventId::ListColumnNamesFailed, "Listing column names of table '{table}' failed!\n\n"}},
    {.name = "NmDatabase::CmServerClient::CreateTableColumn",
     .error = {CmClientTableError::CreateColumn, "Error opening column '{name}'!"},
     .event = {SmEventId::OpenColumnFailed, "Opening / creating column '{name}' of table failed!\n\n"},
     .tableEvent = {SmEventId::OpenColumnFailed, "Opening / creating column '{name}' of table '{table}' failed!\n\n"}},
    {.name = "NmDatabase::CmServerClient::GetTypeOfColumn",
     .event = {SmEventId::GetColumnTypeFailed, "Getting type of column failed!\n\n"},
     .tableEvent = {SmEventId::GetColumnTypeFailed, "Getting type of column '{name}' of table '{table}' failed!\n\n"}},
    {.name = "NmDatabase::CmServerClient::GetTimeRangesOfColumn",
     .error = {CmClientTableError::GetColumnTimeRanges, "Error getting time ranges!"},
     .event = {SmEventId::GetTimeRangesFailed, "Getting time ranges of table column failed!\n\n"},
     .tableEvent = {SmEventId::GetTimeRangesFailed,
                    "Getting time ranges of table column '{name}' on table '{table}' failed!\n\n"}},
    {.name = "NmDatabase::CmServerClient::GetTimeRangesOfColumnInTimeRange",
     .error = {CmClientTableError::GetColumnTimeRanges, "Error getting time ranges in time range!"},
     .event = {SmEventId::GetTimeRangesFailed, "Getting time ranges of table column failed!\n\n"},
     .tableEvent = {SmEventId::GetTimeRangesFailed,
                    "Getting time ranges of table column '{name}' on table '{table}' failed!\n\n"}},
    {.name = "NmDatabase::CmServerClient::GetTimeRangesOfColumnExt",
     .error = {CmClientTableError::GetColumnTimeRanges, "Error getting time ranges ext!"},
     .event = {SmEventId::GetTimeRangesFailed, "Getting time ranges of table column failed!\n\n"},
     .tableEvent = {SmEventId::GetTimeRangesFailed,
                    "Getting time ranges of table column '{name}' on table '{table}' failed!\n\n"}},

    {.name = "NmDatabase::CmServerClient::GetRecordedTables",
     .error = {CmClientTableError::GetTimeRanges, "Error getting the recorded tables!"},
     .event = {SmEventId::GetTimeRangesFailed, "Getting the recorded tables failed!\n\n"}},
    {.name = "NmDatabase::CmServerClient::GetRevisionOfTable",
     .error = {CmClientTableError::GetTimeRanges, "Error getting the revision of the recorded tables!"},
     .event = {SmEventId::GetTimeRangesFailed, "Getting the revision of the recorded tables failed!\n\n"}},

    // Cursors. The event of OpenCursor depends on the kind of cursor.
    {.name = "NmDatabase::CmServerClient::OpenCursor"},
    {.name = "NmDatabase::CmServerClient::CloseCursor",
     .event = {SmEventId::CloseCursorFailed, "Closing cursor ({id}) failed!\n\n"},
     .tableEvent = {SmEventId::CloseTableCursorFailed, "Closing table read / write cursor ({id}) failed!\n\n"}},
    {.name = "NmDatabase::CmServerClient::GetCurrentTimeStampOfTableReadCursor",
     .event = {SmEventId::GetCursorTimeStampFailed,
               "Getting current time stamp of table read cursor ({id}) failed!\n\n"},
     .tableEvent = {SmEventId::GetCursorTimeStampFailed,
                    "Getting current time stamp of table read cursor ({id}) failed!\n\n"}},
    {.name = "NmDatabase::CmServerClient::GetPlaceOfTableReadCursor"},
    {.name = "NmDatabase::CmServerClient::GetColumnIdOfTableReadCursor",
     .event = {SmEventId::GetReadCursorColumnFailed,
               "Getting column id of table read cursor ({id}) for column '{name}' failed!\n\n"},
     .tableEvent = {SmEventId::GetReadCursorColumnFailed,
                    "Getting column id of table read cursor ({id}) for column '{name}' failed!\n\n"}},
    {.name = "NmDatabase::CmServerClient::GetColumnTypeByIdOfTableReadCursor",
     .event = {SmEventId::GetReadCursorColumnFailed, "Getting column id of table read cursor ({id}) failed!\n\n"},
     .tableEvent = {SmEventId::GetReadCursorColumnFailed, "Getting column id of table read cursor ({id}) failed!\n\n"}},
    {.name = "NmDatabase::CmServerClient::GetColumnNamesByTypeOfTheTableReadCursor",
     .event = {SmEventId::GetReadCursorColumnFailed, "Getting column id of table read cursor ({id}) failed!\n\n"},
     .tableEvent = {SmEventId::GetReadCursorColumnFailed, "Getting column id of table read cursor ({id}) failed!\n\n"}},
    {.name = "NmDatabase::CmServerClient::MoveFirst",
     .error = {CmClientTableReadCursorError::MoveFirst, "Error moving to first record of column!"},
     .event = {SmEventId::MoveFirstFailed, "Moving cursor ({id}) to first record failed!\n\n"},
     .tableEvent = {SmEventId::TableCursorMoveFirstFailed,
                    "Moving table read cursor ({id}) to first record failed!\n\n"}},
    {.name = "NmDatabase::CmServerClient::MoveLast",
     .error = {CmClientTableReadCursorError::MoveLast, "Error moving to last record of column!"},
     .event = {SmEventId::MoveLastFailed, "Moving cursor ({id}) to last record failed!\n\n"},
     .tableEvent = {SmEventId::TableCursorMoveLastFailed,
                    "Moving table read cursor ({id}) to last record of table '{table}' failed!\n\n"}},
    {.name = "NmDatabase::CmServerClient::MovePrevious",
     .error = {CmClientTableReadCursorError::MovePrevious, "Error moving to previous record of column!"},
     .event = {SmEventId::MovePreviousFailed, "Moving cursor ({id}) to previous record failed!\n\n"},
     .tableEvent = {SmEventId::TableCursorMovePreviousFailed,
                    "Moving table read cursor ({id}) to previous record of table '{table}' failed!\n\n"}},
    {.name = "NmDatabase::CmServerClient::MoveNext",
     .error = {CmClientTableReadCursorError::MoveNext, "Error moving to next record of column!"},
     .event = {SmEventId::MoveNextFailed, "Moving cursor ({id}) to next record failed!\n\n"},
     .tableEvent = {SmEventId::TableCursorMoveNextFailed,
                    "Moving table read cursor ({id}) to next record of table '{table}' failed!\n\n"}},
    {.name = "NmDatabase::CmServerClient::MoveTo",
     .error = {CmClientTableReadCursorError::MoveTo, "Error moving to to record of column!"},
     .event = {SmEventId::MoveToFailed, "Moving cursor ({id}) to time stamp {time} failed!\n\n"},
     .tableEvent = {SmEventId::TableCursorMoveToFailed,
                    "Moving table read cursor ({id}) to time stamp {time} of table '{table}' failed!\n\n"}},
    {.name = "NmDatabase::CmServerClient::GetTimeSliceOfCursor",
     .error = {CmClientTableReadCursorError::GetTimeSliceInSession, "Error getting time slice!"},
     .event = {SmEventId::GetTimeSliceFailed, "Getting time slice of read cursor ({id}) failed!\n\n"},
     .tableEvent = {SmEventId::TableCursorGetTimeSliceFailed,
                    "Getting time slice of table read cursor ({id}) of table '{table}' failed!\n\n"}},
    {.name = "NmDatabase::CmServerClient::GetNumberOfSubRecordsOfCursor",
     .event = {SmEventId::GetNumberOfSubRecordsFailed,
               "Getting number of sub records of read cursor ({id}) failed!\n\n"},
     .tableEvent = {SmEventId::TableCursorGetNumberOfSubRecordsFailed,
                    "Getting number of sub records of table read cursor ({id}) of table '{table}' failed!\n\n"}},
    {.name = "NmDatabase::CmServerClient::GetRecords",
     .error = {CmClientTableReadCursorError::GetRecords, "Error getting records!"},
     .event = {SmEventId::GetRecordsFailed, "Getting records of table read cursor ({id}) failed!\n\n"},
     .tableEvent = {SmEventId::GetRecordsFailed,
                    "Getting records of table read cursor ({id}) of table '{table}' failed!\n\n"}},
    {.name = "NmDatabase::CmServerClient::GetColumnIdOfTableWriteCursor",
     .event = {SmEventId::GetWriteCursorColumnFailed,
               "Getting column id of table write cursor ({id}) for column '{name}' failed!\n\n"},
     .tableEvent = {SmEventId::GetWriteCursorColumnFailed,
                    "Getting column id of table write cursor ({id}) for column '{name}' failed!\n\n"}},
    {.name = "NmDatabase::CmServerClient::AddRecords",
     .error = {CmClientTableWriteCursorError::AddRecords, "Error adding records to table write cursor!"},
     .event = {SmEventId::AddRecordsFailed, "Adding record to table write cursor ({id}) failed!\n\n"},
     .tableEvent = {SmEventId::AddRecordsFailed,
                    "Adding record to table write cursor ({id}) of table '{table}' failed!\n\n"}},

    // Dumps. The event of OpenTableDump depends on the access.
    {.name = "NmDatabase::CmServerClient::OpenTableDump"},
    {.name = "NmDatabase::CmServerClient::CloseTableDump",
     .event = {SmEventId::CloseDumpFailed, "Closing dump ({id}) failed!\n\n"}},
    {.name = "NmDatabase::CmServerClient::GetNumberOfChunksInTableDump",
     .error = {CmClientTableDumpReaderError::GetNumberOfChunks, "Error getting number of chunks in table dump!"},
     .event = {SmEventId::GetNumberOfChunksFailed, "Getting number of chunks in table dump failed!\n\n"}},
    {.name = "NmDatabase::CmServerClient::GetNextChunkOfTableDump",
     .error = {CmClientTableDumpReaderError::GetNextChunk, "Error getting next chunk of table dump!"},
     .event = {SmEventId::GetNextChunkFailed, "Getting next chunk of table dump failed!\n\n"}},
    {.name = "NmDatabase::CmServerClient::PutNextChunkOfTableDump",
     .error = {CmClientTableDumpWriterError::PutNextChunk, "Error putting next chunk of table dump!"},
     .event = {SmEventId::PutNextChunkFailed, "Putting next chunk of table dump failed!\n\n"}},
};

// Returns the row of the member function with that name. In a constant expression, an unknown name does not compile.
constexpr std::size_t FindSessionOperation(std::string_view function) {
    constexpr std::size_t qualifier = std::string_view("NmDatabase::CmServerClient::").size();
    std::size_t row = 0;
    while (std::string_view(SessionOperations[row].name + qualifier) != function) ++row;
    return row;
}

}  // namespace NmDatabase
