// One client's session: it translates the client's identifiers into the engine's objects, and the engine's failures
// into events and client errors. See Operations/DirectRequestHandler.h for the contract.
//
// Every operation passes through Run (Call.h), which holds the session's lock for the whole call. One thread at a time
// calls the operations, so only Close ever waits for that lock. Close may come from any thread. Afterwards the session
// refuses every operation and no longer touches its services, so it may outlive them.
#pragma once

#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "Database/Events/EventHandler.h"
#include "Database/Operations/DirectRequestHandler.h"
#include "Database/Session/OpenObjects.h"
#include "Database/Session/SessionServices.h"
#include "Primitives/Lock/CriticalSection.h"

namespace NmDatabase {

struct SmCall;
struct SmCallSite;

class CmServerClient final : public ImDirectRequestHandler {
public:
    // The clone of a closed session is closed too.
    explicit CmServerClient(const SmSessionServices& services, bool isClosed = false)
        : mServices(services), mDatabase(services.database), mEventHandler(services.events), mClosed(isClosed) {}
    ~CmServerClient() override { Close(); }
    CmServerClient(const CmServerClient&) = delete;
    CmServerClient& operator=(const CmServerClient&) = delete;

    // Waits for a call that is under way, and closes everything that the client has left open. Unfinished imports are
    // discarded. Failures are posted as events.
    void Close();

    std::unique_ptr<ImDirectRequestHandler> Clone() const override;

    // --- Events ---

    void ServerStopping() override;
    void StartListeningForEvents(std::uint32_t maxQueuedEvents, const std::set<std::int32_t>& eventIds) override;
    void StopListeningForEvents() override;
    CmDatabaseEvent GetEvent(std::uint32_t timeoutMilliseconds, const std::function<bool()>& isAbandoned = {}) override;

    // --- Banks and directories ---

    std::vector<std::string> ListBanks() override;
    bool Client_HasTables(const CmDirectory& bank) override;
    bool BankHasData(const CmDirectory& bank) override;
    void AddBank(const SmBankInfo& info) override;
    void RemoveBank(const CmDirectory& bank, SmBankFiles files) override;
    bool VerifyDirectoryAsBank(const CmDirectory& directory, SmProbe probe) override;
    bool VerifyDirectoryAsNewBank(const CmDirectory& directory) override;
    bool VerifyDirectoryExistence(const CmDirectory& directory) override;
    void SetMasterPasswordOfBank(const CmDirectory& bank, const std::string& password) override;
    bool IsBankMasterPasswordValid(const std::string& password, const std::string& bankPath) override;
    void TriggerArchivingOfBank(const std::string& bankPath) override;
    void MakeDirectory(const CmDirectory& directory) override;
    std::list<std::string> ListDirectories(const CmDirectory& parent) override;
    std::vector<SmBankStatus> ListBankStatus() override;
    std::list<SmFilesystemDiskUsage> ListFilesystemDiskUsage() override;
    SmBankDiskUsage GetDiskUsageOfBank(const std::string& bankPath) override;
    std::string GetArchiveInfo() override;
    std::string GetRepairInfo() override;
    void ApplyConfiguration(const std::string& document) override;

    // --- Tables by name ---

    bool TableExists(const std::string& name, SmArchives archives) override;
    bool TableHasData(const std::string& name) override;
    std::list<std::string> ListTableNames(const CmDirectory& bank, SmArchives archives) override;
    void DeleteTable(const std::string& name, std::uint16_t options) override;
    void EncryptTable(const std::string& name, const std::string& password, const std::string& algorithm,
                      std::uint64_t sizeToEncrypt) override;
    void MoveTableToOtherBank(const std::string& name, const CmDirectory& target, const std::string& password,
                              const std::string& algorithm, std::uint64_t sizeToEncrypt, SmSignTable signing) override;
    void MoveAllTablesToOtherBank(const CmDirectory& source, const CmDirectory& target) override;
    void SignTable(const std::string& name, SmSignTable signing) override;
    void MakeTableArchiveOfOtherTable(const std::string& name, const std::string& liveName) override;
    std::string CreateLocalArchiveOfTable(const std::string& name, const std::string& archiveName,
                                          SmEmptyTest emptyTest) override;
    std::list<SmTableDiskUsage> GetDiskUsageOfTable(const std::string& name) override;
    SmTableConfiguration GetConfigurationOfTable(const std::string& name) override;
    CmTimeStamp GetEarliestMediaTime(const std::string& name) override;

    // --- Stickers ---

    void SetStickers(const CmStickerList& stickers) override;
    void CreateSticker(const std::string& name, const SmSticker& sticker) override;
    void UpdateSticker(const std::string& name, const SmSticker& sticker) override;
    void DeleteSticker(const std::string& name, const std::string& stickerId) override;
    std::int64_t GetStickerSize(const std::string& name, const std::string& stickerId) override;

    // --- Open tables ---

    CmTableId OpenTable(SmCreateMode mode, const SmCreateTable& table) override;
    void CloseTable(CmTableId table) override;
    std::string GetDescriptionOfTable(CmTableId table) override;
    std::string GetArchiveSourceOfTable(CmTableId table) override;
    std::string GetMetaDataOfTable(CmTableId table, const std::string& key) override;
    void SetMetaDataOfTable(CmTableId table, const std::string& key, const std::string& value) override;
    CmDataFiles GetDataFilesOfTable(CmTableId table, const CmTimeSlice& slice) override;
    void ClearBufferOfTable(CmTableId table, SmClearBuffer clear) override;
    void BeginBufferingRecordsOfTable(CmTableId table) override;
    void CommitRecordsOfTable(CmTableId table, CmTimeStamp from) override;
    void BreakSequenceOfTable(CmTableId table, CmTimeStamp from) override;

    // --- Columns ---

    std::list<std::string> ListColumnNames(CmTableId table) override;
    void CreateTableColumn(CmTableId table, SmCreateColumn mode, const std::string& column) override;
    SmColumnKind GetTypeOfColumn(CmTableId table, const std::string& column) override;
    bool GetTimeRangesOfColumn(CmTableId table, const std::string& column, SmRangeSource source,
                               CmTimeSlices& ranges) override;
    bool GetTimeRangesOfColumnInTimeRange(CmTableId table, const std::string& column, SmRangeSource source,
                                          const CmTimeSlice& range, CmTimeSlices& ranges) override;
    bool GetTimeRangesOfColumnExt(CmTableId table, const std::string& column, CmTimeSlices& ranges,
                                  CmTimeSlices& innerRanges) override;
    std::optional<std::vector<SmRecordedTable>> GetRecordedTables(CmTableId table) override;
    std::uint64_t GetRevisionOfTable(CmTableId table) override;

    // --- Cursors ---

    CmCursorId OpenCursor(SmCursorKind kind, CmTableId table, const SmRecordedSpan& recorded = {}) override;
    void CloseCursor(CmCursorId cursor) override;
    CmTimeStamp GetCurrentTimeStampOfTableReadCursor(CmCursorId cursor) override;
    NmInterface::SmCursorPlace GetPlaceOfTableReadCursor(CmCursorId cursor) override;
    CmColumnId GetColumnIdOfTableReadCursor(CmCursorId cursor, const std::string& column) override;
    SmColumnKind GetColumnTypeByIdOfTableReadCursor(CmCursorId cursor, CmColumnId column) override;
    std::list<std::string> GetColumnNamesByTypeOfTheTableReadCursor(CmCursorId cursor, SmColumnKind kind) override;
    bool MoveFirst(CmCursorId cursor, CmColumnId column) override;
    bool MoveLast(CmCursorId cursor, CmColumnId column) override;
    bool MovePrevious(CmCursorId cursor, CmColumnId column) override;
    bool MoveNext(CmCursorId cursor, CmColumnId column) override;
    bool MoveTo(CmCursorId cursor, CmColumnId column, CmTimeStamp time, SmMoveMode mode) override;
    CmTimeSlice GetTimeSliceOfCursor(CmCursorId cursor, CmColumnId column) override;
    std::uint32_t GetNumberOfSubRecordsOfCursor(CmCursorId cursor, CmColumnId column) override;
    void GetRecords(CmCursorId cursor, std::span<const CmColumnId> columns,
                    std::span<SmRecordRequest> requests) override;
    CmColumnId GetColumnIdOfTableWriteCursor(CmCursorId cursor, const std::string& column) override;
    void AddRecords(CmCursorId cursor, CmRecordsToWrite records, std::span<const CmColumnId> columns) override;

    // --- Dumps ---

    CmDumpId OpenTableDump(SmDumpAccess access, const std::string& name) override;
    void CloseTableDump(CmDumpId dump, const std::string& option) override;
    std::uint64_t GetNumberOfChunksInTableDump(CmDumpId dump) override;
    std::unique_ptr<CmChunk> GetNextChunkOfTableDump(CmDumpId dump) override;
    void PutNextChunkOfTableDump(CmDumpId dump, const CmChunk& chunk) override;

private:
    class CmCallScope;

    // Returns what `work` returns. The work takes the SmCall or nothing.
    template <class Work>
    auto Run(const SmCallSite& site, SmCall call, const Work& work);
    // Must be called from the handler that caught `cause`.
    [[noreturn]] void Fail(const SmCallSite& site, const SmCall& call, const NmError::CmError& cause);
    void PostFailureEvent(const SmCallSite& site, const SmCall& call, const NmError::CmError& cause);

    // Opens the table again if it was moved, or if its disk was away, since the client opened it.
    CmTable& FindTableToRecord(SmCall& call);
    // Lets the cursor go on in the table that has the name now, if the session's one was taken out of use.
    void FollowTable(SmOpenCursor& cursor, std::shared_ptr<CmTable>& open);
    // These look up the call's cursor, and note its table in the call if they succeed.
    NmInterface::ImTableReadCursor& FindTableReadCursor(SmCall& call);
    NmInterface::ImTableReadCursor& FindTableReadCursorForQuery(SmCall& call);
    void CloseCursorEntry(const SmOpenCursor& cursor);

    const SmSessionServices mServices;
    CmDatabase& mDatabase;
    CmEventHandler mEventHandler;
    mutable NmThread::CmCriticalSection mLock;
    bool mClosed NM_GUARDED_BY(mLock);
    SmOpenObjects mOpen NM_GUARDED_BY(mLock);  // Operations reach it through their SmCall.
};

}  // namespace NmDatabase
