// The database engine as one object. It owns the managers and the parts that do the work, and only forwards to them.
// README.md says how the parts fit together.
//
// The server constructs it, calls Open, adds its banks and starts the workers. It stops the workers and ends all
// sessions before Close. In between, the object is thread-safe, but each cursor and each dump serves one thread at a
// time. Operations on the same table wait for each other or fail with TableReservationError. Failures throw
// NmError::CmError.
//
// Sessions call the functions that begin with Public_, one for each request of a client. A table that such a function
// takes must be open. Close a table's cursors before the table. Names of tables and directories of banks are compared
// ignoring case.
#pragma once

#include <atomic>
#include <chrono>
#include <list>
#include <memory>
#include <string>
#include <vector>

#include "Database/Engine/Archiving/ArchiveRuns.h"
#include "Database/Engine/Archiving/TableArchiver.h"
#include "Database/Engine/BankOperations.h"
#include "Database/Engine/DumpOperations.h"
#include "Database/Engine/MissingTables.h"
#include "Database/Engine/Queries.h"
#include "Database/Engine/RecordWriter.h"
#include "Database/Engine/StickerOperations.h"
#include "Database/Engine/TableArchives.h"
#include "Database/Engine/TableChanges.h"
#include "Database/Engine/TableRepair.h"
#include "Database/Workers/ImDatabase.h"

namespace NmDatabase {

class CmDatabase final : public ImDatabase {
public:
    using CmDirectory = NmFile::CmDirectory;
    using CmReadCursorHandle = NmInterface::ImTableReadCursor*;
    using CmTimeSlice = NmTimeStamp::CmTimeSlice;
    using CmTimeSlices = std::vector<CmTimeSlice>;
    using CmTimeStamp = NmTimeStamp::CmTimeStamp;
    using DatabaseConfiguration = SmDatabaseConfiguration;

    // Creates the catalogue's directory if it is missing.
    CmDatabase(DatabaseConfiguration configuration, const SmEngineServices& services)
        : mContext(std::move(configuration), services) {}
    ~CmDatabase() override { Close(); }
    CmDatabase(const CmDatabase&) = delete;
    CmDatabase& operator=(const CmDatabase&) = delete;

    void Open();
    // Clears the archive map, stops all tables and closes the banks, which write their cache files. Throws nothing.
    void Close();
    NmThread::CmCriticalSection& GetMainLock() { return mContext.mainLock; }
    CmStickers& GetStickers() { return mContext.stickers; }
    // Loads the bank at once. The repair information can stop that.
    bool AddBank(const SmRepairInfo& repairInfo, const SmBankInfo& info) { return mBanks.AddBank(repairInfo, info); }
    // Adds the banks of the server's document. Those whose disks do not answer in time are added later.
    void AddConfiguredBanks(const std::vector<std::string>& paths,
                            std::chrono::milliseconds patience = std::chrono::minutes(1)) {
        mBanks.AddConfiguredBanks(paths, patience);
    }

    // Returns true while the disk of such a bank does not answer. Close then waits for it.
    bool IsOpeningBanks() { return mBanks.IsOpeningBanks(); }
    // Closes the banks in use, so that others can open them.
    void ReleaseBanks() { mBanks.ReleaseBanks(); }
    // The repairs run in the background until they are stopped.
    void StartRepairs() { mRepair.Start(); }
    void StopRepairs() { mRepair.Stop(); }
    // For tests: does all repairs at once.
    void RunRepairs() { mRepair.RepairAll(); }

    // --- For the workers ---

    void OpenMonitoredBanks(SmRepairInfo& repairInfo, SmLateBanks late = SmLateBanks::WaitFor) override {
        mBanks.OpenMonitoredBanks(repairInfo, late);
    }
    bool CheckDiskUsage(SmLateBanks late = SmLateBanks::WaitFor) override {
        mWriter.SignPausedRecordings(late);
        return mRuns.CheckDiskUsage(late);
    }
    NmTimeStamp::CmTimeSpan RunScheduledArchiving() override { return mRuns.RunScheduledArchiving(); }
    void ArchiveTable(ImArchiveProgressCallback& progress, const SmArchiveRequest& request) override {
        mTableArchiver.ArchiveTable(progress, request);
    }
    void DeleteArchiveTable(const SmArchiveTableDeletion& request) override {
        mTableArchiver.DeleteArchiveTable(request);
    }
    void OnArchivingBegun(const CmDirectory& source, const CmDirectory& destination) override;
    void OnArchivingCompleted(const CmDirectory& source, const CmDirectory& destination) override;

    // --- Banks ---

    // Loads the bank, or leaves that to the availability monitor if the description says so.
    void Public_AddBank(const SmBankInfo& info);
    // Refuses to delete the files while stickers lock any of them, or have not been set.
    void Public_RemoveBank(const CmDirectory& directory, SmBankFiles files) {
        mBanks.RemoveBank(Locate(directory), files);
    }
    // Call it after a failure. Banks that cannot be reached are taken out of use until they return.
    void Public_CheckBankAvailability() { mBanks.CheckBankAvailability(); }
    std::vector<std::string> Public_ListBanks() { return mContext.banks.ListBankPaths(); }
    std::vector<SmBankStatus> Public_ListBankStatus() { return mQueries.ListBankStatus(); }
    // These three return false or an empty string if there is no such bank.
    bool Public_HasTables(const CmDirectory& directory) {
        return mContext.tables.HasTablesInDirectory(Locate(directory));
    }
    bool Public_BankHasData(const CmDirectory& directory) { return mQueries.BankHasData(Locate(directory)); }
    std::string Public_GetStorageIdOfBank(const CmDirectory& directory) {
        return mContext.banks.GetBankName(Locate(directory));
    }
    SmBankDiskUsage Public_GetBankDiskUsage(const CmDirectory& directory) {
        return mQueries.GetBankDiskUsage(Locate(directory));
    }
    std::list<SmFilesystemDiskUsage> Public_ListFilesystemDiskUsage() { return mQueries.BuildFilesystemDiskUsage(); }
    void Public_SetMasterPasswordOfBank(const CmDirectory& directory, const std::string& password);
    bool Public_IsBankMasterPasswordValid(const CmDirectory& directory, const std::string& password) {
        return CmStorageBank::CheckMasterPassword(password, Locate(directory));
    }
    // Queues the archiving into this bank that its schedule would start.
    void Public_TriggerArchivingOfBank(const CmDirectory& directory) {
        mRuns.TriggerArchivingOfBank(Locate(directory));
    }
    // Removes the source's limits, moves its live tables at once, and queues its archives.
    void Public_MoveAllTablesToOtherBank(const CmDirectory& source, const CmDirectory& destination) {
        mRuns.MoveAllTablesToOtherBank(Locate(source), Locate(destination));
    }
    // Returns the progress of the archive pools as XML in UTF-16.
    std::string Public_GetArchiveInfo() {
        return mContext.taskManager.GetArchiveInfo(
            [this](const CmDirectory& bank) { return mContext.banks.GetBankName(bank); });
    }
    // Returns a "repair_info" document in UTF-16.
    std::string Public_GetRepairInfo() { return mRepair.GetRepairInfo(); }
    // Takes a database document (doc/database-documents.md). `missing` applies to tables too. A failure does not undo
    // the earlier elements.
    void Public_ApplyConfiguration(const std::string& document, SmMissingBank missing);

    // --- Directories on the server ---

    bool Public_VerifyDirectoryAsBank(const CmDirectory& directory, SmProbe probe) {
        return mContext.storages.VerifyDirectoryAsBank(directory, probe);
    }
    bool Public_VerifyDirectoryAsNewBank(const CmDirectory& directory);
    bool Public_VerifyDirectoryExistence(const CmDirectory& directory);
    void Public_MakeDirectory(const CmDirectory& directory);
    std::list<CmDirectory> Public_ListDirectories(const CmDirectory& directory) {
        return CmDatabaseStorage::ListDirectories(directory);
    }

    // --- Tables by name ---

    // Pair each of these four with Public_CloseTable, which also ends buffering if nobody writes. A client that has not
    // begun it leaves that to the recorder, which may be opening a new cursor. The first opens the table if it exists
    // in that bank.
    CmTablePtr Public_CreateTable(const SmCreateTable& request);
    CmTablePtr Public_CreateTableExclusively(const SmCreateTable& request);
    CmTablePtr Public_OpenTable(const std::string& name) {
        mBanks.FollowBanks(name);
        return mContext.tables.OpenTable(name);
    }
    // A missing table is played as an empty one.
    CmTablePtr Public_OpenTableToPlay(const std::string& name) {
        mBanks.FollowBanks(name);
        return mMissingTables.OpenTableToPlay(name);
    }
    void Public_CloseTable(const CmTablePtr& table, bool endsBuffering = true) {
        if (endsBuffering) Attempt([&] { table->EndBufferingWithoutWriter(); });
        mContext.tables.CloseTable(table);
    }
    // The options are SmSelectTables bits. It refuses to delete a live table whose archives would stay.
    void Public_DeleteTable(const std::string& name, std::uint16_t options) {
        mBanks.FollowCamerasOf(name);
        mLifeCycle.DeleteTables(name, options);
    }
    bool Public_TableExists(const std::string& name, SmArchives archives) {
        return mContext.tables.TableExists(name, archives);
    }
    // An empty directory stands for all banks.
    std::list<std::string> Public_ListTableNames(const CmDirectory& directory, SmArchives archives) {
        return mContext.tables.GetTableNamesInDirectory(Locate(directory), archives);
    }
    SmTableConfiguration Public_GetConfigurationOfTable(const std::string& name) {
        return mQueries.GetConfigurationOfTable(name);
    }
    // These three include the archives. The first two throw if a missing bank could change the answer.
    bool Public_TableHasData(const std::string& name) { return mQueries.TableHasData(name); }
    CmTimeStamp Public_GetEarliestMediaTime(const std::string& name) { return mQueries.GetEarliestMediaTime(name); }
    std::list<SmTableDiskUsage> Public_GetDiskUsageOfTable(const std::string& name) {
        return mQueries.GetDiskUsageOfTable(name);
    }

    // --- Changing a live table. Its existing records become a local archive with the old settings. ---

    // These two return the name of the archive, or an empty string if none was needed.
    std::string Public_CreateLocalArchiveOfTable(const std::string& name, const std::string& archiveName,
                                                 SmEmptyTest emptyTest);
    std::string Public_EncryptTable(const std::string& name, const SmEncryptionRequest& request) {
        return mChanges.EncryptTable(name, request);
    }
    void Public_SignTable(const std::string& name, SmSignTable signing) { mChanges.SignTable(name, signing); }
    // Callers that have the table open must open it again afterwards.
    void Public_MoveTableToOtherBank(const std::string& name, const CmDirectory& target,
                                     const SmEncryptionRequest& encryption, SmSignTable signing);
    // Hands the table and its archives to the other table.
    void Public_MakeTableArchiveOfOtherTable(const std::string& name, const std::string& liveName) {
        mBanks.FollowCamerasOf(name);
        mChanges.MakeTableArchiveOfOtherTable(name, liveName);
    }

    // --- Open tables ---

    std::string Public_GetNameOfTable(const CmTable& table) { return table.GetName(); }
    std::string Public_GetDescriptionOfTable(const CmTable& table) { return table.GetDescription(); }
    std::string Public_GetArchiveSourceOfTable(const CmTable& table) { return table.GetArchiveSource(); }
    std::string Public_GetMetaDataOfTable(const CmTable& table, const std::string& key) {
        return table.GetMetaDataValue(key);
    }
    // An empty value erases the key. With an empty key as well, it erases all entries.
    void Public_SetMetaDataOfTable(CmTable& table, const std::string& key, const std::string& value) {
        mChanges.SetMetaDataOfTable(table, key, value);
    }
    void Public_CreateTableColumn(CmTable& table, const std::string& column, SmCreateColumn mode) {
        mLifeCycle.CreateTableColumn(table, column, mode);
    }
    std::list<std::string> Public_ListColumnNames(const CmTable& table) { return table.GetColumnNames(); }
    SmColumnKind Public_GetTypeOfColumn(const CmTable& table, const std::string& column) {
        return table.GetColumnType(column);
    }
    // These four include the archives; see CmTableArchives::GetTimeRangesOfColumn.
    CmDataFiles Public_GetDataFilesOfTable(const CmTable& table, const CmTimeSlice& slice) {
        return mQueries.GetDataFilesOfTable(table, slice);
    }
    bool Public_GetTimeRangesOfColumn(CmTable& table, const std::string& column, SmRangeSource source,
                                      CmTimeSlices& ranges) {
        return mArchives.GetTimeRangesOfColumn(table, column, source, ranges);
    }
    bool Public_GetTimeRangesOfColumnInTimeRange(CmTable& table, const std::string& column, SmRangeSource source,
                                                 const CmTimeSlice& range, CmTimeSlices& ranges) {
        return mArchives.GetTimeRangesOfColumnInTimeRange(table, column, source, range, ranges);
    }
    bool Public_GetTimeRangesOfColumnExt(CmTable& table, const std::string& column, CmTimeSlices& ranges,
                                         CmTimeSlices& innerRanges) {
        return mArchives.GetTimeRangesOfColumnExt(table, column, ranges, innerRanges);
    }
    std::optional<std::vector<SmRecordedTable>> Public_GetRecordedTables(CmTable& table) {
        if (!mContext.waitingTables.FindRepairs(table.GetName()).empty()) return std::nullopt;
        return mArchives.GetRecordedTables(table);
    }
    std::uint64_t Public_GetRevisionOfTable(CmTable& table) { return mArchives.GetRevision(table); }

    // --- Reading ---

    CmReadCursorHandle Public_OpenTableReadCursor(CmTable& table) { return table.OpenTableReadCursor(); }
    // Reads the table and its archives as one time line.
    CmReadCursorHandle Public_OpenArchiveTableReadCursor(CmTable& table, const SmRecordedSpan& recorded = {});
    void Public_CloseTableReadCursor(CmTable& table, CmReadCursorHandle cursor) { table.CloseTableReadCursor(cursor); }

    // --- Writing. After a failed write, close the cursor and open it again. ---

    // Splits the table first, and signs if the table asks for it.
    CmTableWriteCursor* Public_OpenTableWriteCursor(CmTable& table) { return mWriter.OpenTableWriteCursor(table); }
    // Only writes: it neither splits nor signs, and does not mark the table for repair after a crash.
    CmTableWriteCursor* Public_OpenDirectTableWriteCursor(CmTable& table) { return table.OpenWriteCursor(); }
    // The cursor is closed even if this throws.
    void Public_CloseTableWriteCursor(CmTable& table, CmTableWriteCursor* cursor) {
        mWriter.CloseTableWriteCursor(table, cursor);
    }
    std::string Public_GetColumnIdOfTableWriteCursor(const CmTable& table, CmTableWriteCursor* cursor,
                                                     const std::string& column) {
        return table.GetColumnIdOfWriteCursor(cursor, column);
    }
    // Throws CmWriteCursorNoDiskSpaceError, and writes nothing, if a periodic check finds the disk nearly full.
    void Public_AddRecords(SmWriteCheckState& state, CmTable& table, CmTableWriteCursor* cursor, CmColumnNames columns,
                           CmRecordsToWrite records) {
        mWriter.AddRecords(state, table, cursor, columns, records);
    }
    // These two and Public_ClearBufferOfTable are for recording on events, which Table/README.md explains.
    void Public_BeginBufferingRecordsOfTable(CmTable& table) { table.BeginBufferingRecords(); }
    bool Public_CommitRecordsOfTable(CmTable& table, CmTimeStamp from) { return mArchives.CommitRecords(table, from); }
    // The next record begins a new sequence.
    bool Public_BreakSequenceOfTable(CmTable& table, CmTimeStamp from) {
        return mArchives.BeginBufferingAndCommitRecords(table, from);
    }
    void Public_ClearBufferOfTable(CmTable& table, SmClearBuffer clear) { mArchives.ClearBuffer(table, clear); }

    // --- Dumps ---

    std::shared_ptr<CmDumpReader> Public_OpenTableDumpReader(const std::string& name) {
        return mDumps.OpenTableDumpReader(name);
    }
    std::uint64_t Public_GetNumberOfChunksInTableDump(const CmDumpReader& reader) { return reader.GetNumberOfChunks(); }
    // Returns false after the last chunk.
    bool Public_GetNextChunkOfTableDump(CmDumpReader& reader, CmChunk& chunk) { return reader.GetNextChunk(chunk); }
    void Public_CloseTableDumpReader(const std::string& name, const CmDumpReader* reader) {
        mDumps.CloseTableDumpReader(name, reader);
    }
    // Empties the table, which must exist and be closed. Its name stays reserved until the writer is closed.
    std::shared_ptr<CmDumpWriter> Public_OpenTableDumpWriter(const std::string& name) {
        return mDumps.OpenTableDumpWriter(name);
    }
    void Public_PutNextChunkOfTableDump(CmDumpWriter& writer, const CmChunk& chunk) { writer.PutNextChunk(chunk); }
    // Discarding deletes the table, and so does a commit that fails. An empty archive source keeps the dump's.
    void Public_CloseTableDumpWriter(const std::string& name, const CmDumpWriter* writer, SmImport outcome,
                                     const std::string& archiveSource) {
        mDumps.CloseTableDumpWriter(name, writer, outcome, archiveSource);
    }
    // For a session that ends with its writer open. Half a table is never committed, so this discards.
    void Public_CloseTableDumpWriterOnly(const std::string& name, const CmDumpWriter* writer) {
        mDumps.CloseTableDumpWriter(name, writer, SmImport::Discard, {});
    }

    // --- Stickers. Nothing is archived or deleted until they have been set, once after each start. ---

    void Public_SetStickers(const CmStickerList& stickers) { mStickers.SetStickers(stickers); }
    void Public_CreateSticker(const std::string& name, const SmSticker& sticker) {
        mStickers.CreateSticker(name, sticker);
    }
    void Public_UpdateSticker(const std::string& name, const SmSticker& sticker) {
        mStickers.UpdateSticker(name, sticker);
    }
    void Public_DeleteSticker(const std::string& name, const std::string& id) { mStickers.DeleteSticker(name, id); }
    // Returns the bytes of the archives that the sticker overlaps.
    std::int64_t Public_GetStickerSize(const std::string& name, const std::string& id) {
        return mStickers.GetStickerSize(name, id);
    }

private:
    // For every path that comes from a client.
    CmDirectory Locate(const CmDirectory& given) const { return mContext.banks.Locate(given); }
    SmCreateTable LocateBank(SmCreateTable request) const;

    CmEngineContext mContext;
    CmTableLifeCycle mLifeCycle{mContext};
    CmTableArchives mArchives{mContext.archiveMap, mLifeCycle};
    CmTableSplitter mSplitter{mContext, mLifeCycle};
    CmTableChanges mChanges{mContext, mLifeCycle, mSplitter};
    CmRecordWriter mWriter{mContext, mLifeCycle, mSplitter};
    CmStickerOperations mStickers{mContext, mSplitter};
    CmDumpOperations mDumps{mContext, mLifeCycle};
    CmTableRepair mRepair{mContext};
    CmBankOperations mBanks{mContext, mLifeCycle, mChanges, mRepair};
    CmArchiveRuns mRuns{mContext, mSplitter, mChanges, mBanks};
    CmTableArchiver mTableArchiver{mContext, mLifeCycle, mChanges, mBanks, mRuns.GetRetention()};
    CmQueries mQueries{mContext};
    CmMissingTables mMissingTables{mContext};
    std::atomic<bool> mOpen{false};
};

}  // namespace NmDatabase
