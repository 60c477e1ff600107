// The operations of one client's session with the database. Engine/Database.h says what each of them does.
//
// Tables, cursors and dumps are addressed by identifiers that are valid only in the session that returned them. Each
// kind counts from 0 and reuses the smallest free number. Destroying the session closes whatever is still open, and
// discards unfinished imports.
//
// One thread at a time may call a session. A failure posts an event and throws an NmError::CmError, mostly one of
// ClientErrors.h, and the session stays usable. While the server stops, everything but Clone throws CmRequestError.
#pragma once

#include <cstdint>
#include <functional>
#include <list>
#include <memory>
#include <optional>
#include <set>
#include <span>
#include <string>
#include <vector>

#include "Database/ArchiveMap/ArchiveMap.h"
#include "Database/BankManager/BankManager.h"
#include "Database/Dump/Dump.h"
#include "Database/Engine/TableRequests.h"
#include "Database/Events/DatabaseEvent.h"
#include "Database/Stickers/StickerSet.h"
#include "Database/Storage/StorageManager.h"
#include "Database/Table/Table.h"
#include "Database/TableRegistry/TableManager.h"

namespace NmDatabase {

using CmTableId = std::int32_t;
using CmCursorId = std::int32_t;
using CmDumpId = std::int32_t;

// A session refuses any other number in these three.
enum class SmCreateMode : std::uint32_t {
    Open = 0,
    OpenOrCreate = 1,
    Create = 2,
    Play = UINT32_MAX,  // Only in the server's process: a missing table is an empty one.
};
enum class SmDumpAccess : std::uint32_t { Read = 0, Write = 1 };
enum class SmCursorKind : std::uint32_t {
    TableRead = 2,
    ArchiveRead = 3,     // Reads the table together with its archives.
    RecordingWrite = 4,  // Signs and keeps the sequence column.
    DirectWrite = 5,     // Only writes, which is what a copy of another table needs.
};

// The option of CloseTableDump that discards an import. Its case is ignored.
inline constexpr char DiscardDumpOption[] = ":delete";

class ImDirectRequestHandler {
public:
    using CmDirectory = NmFile::CmDirectory;
    using CmTimeSlice = NmTimeStamp::CmTimeSlice;
    using CmTimeSlices = std::vector<CmTimeSlice>;
    using CmTimeStamp = NmTimeStamp::CmTimeStamp;

    // Returns a new session on the same server, with nothing open. Thread-safe.
    virtual std::unique_ptr<ImDirectRequestHandler> Clone() const = 0;
    virtual ~ImDirectRequestHandler() = default;

    // --- Events; see Events/EventHandler.h ---

    // Ends the listening of every session of the server.
    virtual void ServerStopping() = 0;
    virtual void StartListeningForEvents(std::uint32_t maxQueuedEvents, const std::set<std::int32_t>& eventIds) = 0;
    virtual void StopListeningForEvents() = 0;
    // The wait ends with TerminateEventQueue when the server stops, or when `isAbandoned` returns true. That function
    // may be empty, and is otherwise called a few times a second.
    virtual CmDatabaseEvent GetEvent(std::uint32_t timeoutMilliseconds,
                                     const std::function<bool()>& isAbandoned = {}) = 0;

    // --- Banks and directories ---

    virtual std::vector<std::string> ListBanks() = 0;
    virtual bool Client_HasTables(const CmDirectory& bank) = 0;
    virtual bool BankHasData(const CmDirectory& bank) = 0;
    virtual void AddBank(const SmBankInfo& info) = 0;
    virtual void RemoveBank(const CmDirectory& bank, SmBankFiles files) = 0;
    virtual bool VerifyDirectoryAsBank(const CmDirectory& directory, SmProbe probe) = 0;
    virtual bool VerifyDirectoryAsNewBank(const CmDirectory& directory) = 0;
    virtual bool VerifyDirectoryExistence(const CmDirectory& directory) = 0;
    virtual void SetMasterPasswordOfBank(const CmDirectory& bank, const std::string& password) = 0;
    virtual bool IsBankMasterPasswordValid(const std::string& password, const std::string& bankPath) = 0;
    virtual void TriggerArchivingOfBank(const std::string& bankPath) = 0;
    virtual void MakeDirectory(const CmDirectory& directory) = 0;
    virtual std::list<std::string> ListDirectories(const CmDirectory& parent) = 0;
    virtual std::vector<SmBankStatus> ListBankStatus() = 0;
    virtual std::list<SmFilesystemDiskUsage> ListFilesystemDiskUsage() = 0;
    virtual SmBankDiskUsage GetDiskUsageOfBank(const std::string& bankPath) = 0;
    virtual std::string GetArchiveInfo() = 0;
    virtual std::string GetRepairInfo() = 0;
    virtual void ApplyConfiguration(const std::string& document) = 0;

    // --- Tables by name ---

    virtual bool TableExists(const std::string& name, SmArchives archives) = 0;
    virtual bool TableHasData(const std::string& name) = 0;
    virtual std::list<std::string> ListTableNames(const CmDirectory& bank, SmArchives archives) = 0;
    // The options are SmSelectTables bits.
    virtual void DeleteTable(const std::string& name, std::uint16_t options) = 0;
    // With a password, the algorithm must be "AES", "DES", "disabled" or empty. A size of 0 encrypts whole records.
    virtual void EncryptTable(const std::string& name, const std::string& password, const std::string& algorithm,
                              std::uint64_t sizeToEncrypt) = 0;
    virtual void MoveTableToOtherBank(const std::string& name, const CmDirectory& target, const std::string& password,
                                      const std::string& algorithm, std::uint64_t sizeToEncrypt,
                                      SmSignTable signing) = 0;
    virtual void MoveAllTablesToOtherBank(const CmDirectory& source, const CmDirectory& target) = 0;
    virtual void SignTable(const std::string& name, SmSignTable signing) = 0;
    virtual void MakeTableArchiveOfOtherTable(const std::string& name, const std::string& liveName) = 0;
    virtual std::string CreateLocalArchiveOfTable(const std::string& name, const std::string& archiveName,
                                                  SmEmptyTest emptyTest) = 0;
    virtual std::list<SmTableDiskUsage> GetDiskUsageOfTable(const std::string& name) = 0;
    virtual SmTableConfiguration GetConfigurationOfTable(const std::string& name) = 0;
    virtual CmTimeStamp GetEarliestMediaTime(const std::string& name) = 0;

    // --- Stickers ---

    virtual void SetStickers(const CmStickerList& stickers) = 0;
    virtual void CreateSticker(const std::string& name, const SmSticker& sticker) = 0;
    virtual void UpdateSticker(const std::string& name, const SmSticker& sticker) = 0;
    virtual void DeleteSticker(const std::string& name, const std::string& stickerId) = 0;
    virtual std::int64_t GetStickerSize(const std::string& name, const std::string& stickerId) = 0;

    // --- Open tables ---

    // SmCreateMode::Open and Play use only the name.
    virtual CmTableId OpenTable(SmCreateMode mode, const SmCreateTable& table) = 0;
    // Also closes the cursors that were opened on this identifier, and fails as CloseCursor does.
    virtual void CloseTable(CmTableId table) = 0;
    virtual std::string GetDescriptionOfTable(CmTableId table) = 0;
    virtual std::string GetArchiveSourceOfTable(CmTableId table) = 0;
    virtual std::string GetMetaDataOfTable(CmTableId table, const std::string& key) = 0;
    virtual void SetMetaDataOfTable(CmTableId table, const std::string& key, const std::string& value) = 0;
    virtual CmDataFiles GetDataFilesOfTable(CmTableId table, const CmTimeSlice& slice) = 0;
    virtual void ClearBufferOfTable(CmTableId table, SmClearBuffer clear) = 0;
    virtual void BeginBufferingRecordsOfTable(CmTableId table) = 0;
    // A CmTableWriteCursorError is not wrapped.
    virtual void CommitRecordsOfTable(CmTableId table, CmTimeStamp from) = 0;
    virtual void BreakSequenceOfTable(CmTableId table, CmTimeStamp from) = 0;

    // --- Columns ---

    virtual std::list<std::string> ListColumnNames(CmTableId table) = 0;
    virtual void CreateTableColumn(CmTableId table, SmCreateColumn mode, const std::string& column) = 0;
    virtual SmColumnKind GetTypeOfColumn(CmTableId table, const std::string& column) = 0;
    // See CmTableArchives::GetTimeRangesOfColumn for the result of these three.
    virtual bool GetTimeRangesOfColumn(CmTableId table, const std::string& column, SmRangeSource source,
                                       CmTimeSlices& ranges) = 0;
    virtual bool GetTimeRangesOfColumnInTimeRange(CmTableId table, const std::string& column, SmRangeSource source,
                                                  const CmTimeSlice& range, CmTimeSlices& ranges) = 0;
    virtual bool GetTimeRangesOfColumnExt(CmTableId table, const std::string& column, CmTimeSlices& ranges,
                                          CmTimeSlices& innerRanges) = 0;
    // Returns the table and its archives with media, in the order in which they were recorded. Returns nothing while
    // one of them waits for its repair after a crash.
    virtual std::optional<std::vector<SmRecordedTable>> GetRecordedTables(CmTableId table) = 0;
    // Returns another number when GetRecordedTables has other tables to return. It costs little.
    virtual std::uint64_t GetRevisionOfTable(CmTableId table) = 0;

    // --- Cursors; see Table/ImTableReadCursor.h ---

    // A cursor of the kind ArchiveRead sees only the tables that were recorded in the given time.
    virtual CmCursorId OpenCursor(SmCursorKind kind, CmTableId table, const SmRecordedSpan& recorded = {}) = 0;
    // The cursor is gone even if this throws. CmClientTableWriteCursorError means that records may have been lost.
    virtual void CloseCursor(CmCursorId cursor) = 0;
    virtual CmTimeStamp GetCurrentTimeStampOfTableReadCursor(CmCursorId cursor) = 0;
    virtual NmInterface::SmCursorPlace GetPlaceOfTableReadCursor(CmCursorId cursor) = 0;
    virtual CmColumnId GetColumnIdOfTableReadCursor(CmCursorId cursor, const std::string& column) = 0;
    virtual SmColumnKind GetColumnTypeByIdOfTableReadCursor(CmCursorId cursor, CmColumnId column) = 0;
    virtual std::list<std::string> GetColumnNamesByTypeOfTheTableReadCursor(CmCursorId cursor, SmColumnKind kind) = 0;
    virtual bool MoveFirst(CmCursorId cursor, CmColumnId column) = 0;
    virtual bool MoveLast(CmCursorId cursor, CmColumnId column) = 0;
    virtual bool MovePrevious(CmCursorId cursor, CmColumnId column) = 0;
    virtual bool MoveNext(CmCursorId cursor, CmColumnId column) = 0;
    virtual bool MoveTo(CmCursorId cursor, CmColumnId column, CmTimeStamp time, SmMoveMode mode) = 0;
    virtual CmTimeSlice GetTimeSliceOfCursor(CmCursorId cursor, CmColumnId column) = 0;
    virtual std::uint32_t GetNumberOfSubRecordsOfCursor(CmCursorId cursor, CmColumnId column) = 0;
    virtual void GetRecords(CmCursorId cursor, std::span<const CmColumnId> columns,
                            std::span<SmRecordRequest> requests) = 0;
    // A write cursor numbers its columns in the order in which they are first asked for.
    virtual CmColumnId GetColumnIdOfTableWriteCursor(CmCursorId cursor, const std::string& column) = 0;
    virtual void AddRecords(CmCursorId cursor, CmRecordsToWrite records, std::span<const CmColumnId> columns) = 0;

    // --- Dumps ---

    // While a session holds a writer, its own operations that would wait for that table fail at once.
    virtual CmDumpId OpenTableDump(SmDumpAccess access, const std::string& name) = 0;
    // For a writer, the option is DiscardDumpOption, or the archive source of the imported table, or empty. The dump is
    // gone even if this throws. CmClientTableDumpWriterError means that an import that was to be kept has failed.
    virtual void CloseTableDump(CmDumpId dump, const std::string& option) = 0;
    virtual std::uint64_t GetNumberOfChunksInTableDump(CmDumpId dump) = 0;
    // Returns null after the last chunk.
    virtual std::unique_ptr<CmChunk> GetNextChunkOfTableDump(CmDumpId dump) = 0;
    virtual void PutNextChunkOfTableDump(CmDumpId dump, const CmChunk& chunk) = 0;
};

}  // namespace NmDatabase
