// The database engine as one object. It owns the managers and the parts that do the work, and only forwards to them.
// README.md says how the parts fit together.
//
// The server constructs it, calls Open, adds its banks and starts the workers. It stops the workers and ends all
// sessions before Close. In between, the object is thread-safe. Failures throw NmError::CmError.
#pragma once

#include <chrono>

#include "Database/Engine/Archiving/ArchiveRuns.h"
#include "Database/Engine/Archiving/TableArchiver.h"
#include "Database/Engine/BankOperations.h"
#include "Database/Engine/ClientOperations.h"
#include "Database/Engine/DumpOperations.h"
#include "Database/Engine/Queries.h"
#include "Database/Engine/RecordWriter.h"
#include "Database/Engine/StickerOperations.h"
#include "Database/Engine/TableArchives.h"
#include "Database/Engine/TableChanges.h"
#include "Database/Engine/TableRepair.h"
#include "Database/Workers/Monitors.h"
#include "Database/Workers/RepairThread.h"

namespace NmDatabase {

// Everything that sessions and workers ask of the database. Each role is declared beside its caller.
class ImDatabase : public ImClientOperations,
                   public ImBackgroundRepair,
                   public ImMonitoredBanks,
                   public ImDiskUsageCheck,
                   public ImScheduledArchiving,
                   public ImTableArchiving,
                   public ImArchiveDeletion {};

class CmDatabase final : public ImDatabase {
public:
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
    // Loads the bank at once. The repair information can stop that.
    SmAddBankResult AddBank(SmRepairInfo& repairInfo, const SmBankInfo& info) {
        return mBanks.AddBank(repairInfo, info);
    }
    // Adds the banks of the server's document. Those whose disks do not answer in time are added later.
    void AddConfiguredBanks(const std::vector<std::string>& paths,
                            std::chrono::milliseconds patience = std::chrono::minutes(1)) {
        mBanks.AddConfiguredBanks(paths, patience);
    }

    // --- For the workers ---

    void OpenMonitoredBanks(SmRepairInfo& repairInfo, SmLateBanks late = SmLateBanks::WaitFor) override {
        mBanks.OpenMonitoredBanks(repairInfo, late);
    }
    void RepairTable(const CmDirectory& directory, SmRepairInfo& repairInfo) override {
        mRepair.RepairTable(directory, repairInfo);
    }
    void PostponeRepairs(const CmDirectoriesByParent& directories) override { mRepair.PostponeRepairs(directories); }
    void OnBackgroundRepairBegun() override;
    void OnBackgroundRepairSucceeded() override;
    bool CheckDiskUsage(SmLateBanks late = SmLateBanks::WaitFor) override { return mRuns.CheckDiskUsage(late); }
    NmTimeStamp::CmTimeSpan RunScheduledArchiving() override { return mRuns.RunScheduledArchiving(); }
    void ArchiveTable(ImArchiveProgressCallback& progress, const SmArchiveRequest& request) override {
        mTableArchiver.ArchiveTable(progress, request);
    }
    void DeleteArchiveTable(const SmArchiveTableDeletion& request) override {
        mTableArchiver.DeleteArchiveTable(request);
    }
    void OnArchivingBegun(const CmDirectory& source, const CmDirectory& destination) override;
    void OnArchivingCompleted(const CmDirectory& source, const CmDirectory& destination) override;

    // --- ImClientOperations ---

    void Public_AddBank(const SmBankInfo& info) override;
    void Public_RemoveBank(const CmDirectory& directory, SmBankFiles files) override {
        mBanks.RemoveBank(Locate(directory), files);
    }
    void Public_CheckBankAvailability() override { mBanks.CheckBankAvailability(); }
    std::vector<std::string> Public_ListBanks() override { return mContext.banks.ListBankPaths(); }
    std::vector<SmBankStatus> Public_ListBankStatus() override { return mContext.banks.GetBankStatusList(); }
    bool Public_HasTables(const CmDirectory& directory) override {
        return mContext.tables.HasTablesInDirectory(Locate(directory));
    }
    bool Public_BankHasData(const CmDirectory& directory) override { return mQueries.BankHasData(Locate(directory)); }
    std::string Public_GetStorageIdOfBank(const CmDirectory& directory) override {
        return mContext.banks.GetBankName(Locate(directory));
    }
    SmBankDiskUsage Public_GetBankDiskUsage(const CmDirectory& directory) override {
        return mQueries.GetBankDiskUsage(Locate(directory));
    }
    std::list<SmFilesystemDiskUsage> Public_ListFilesystemDiskUsage() override {
        return mQueries.BuildFilesystemDiskUsage();
    }
    void Public_SetMasterPasswordOfBank(const CmDirectory& directory, const std::string& password) override;
    bool Public_IsBankMasterPasswordValid(const CmDirectory& directory, const std::string& password) override {
        return CmStorageBank::CheckMasterPassword(password, Locate(directory));
    }
    void Public_TriggerArchivingOfBank(const CmDirectory& directory) override {
        mRuns.TriggerArchivingOfBank(Locate(directory));
    }
    void Public_MoveAllTablesToOtherBank(const CmDirectory& source, const CmDirectory& destination) override {
        mRuns.MoveAllTablesToOtherBank(Locate(source), Locate(destination));
    }
    std::string Public_GetArchiveInfo() override {
        return mContext.taskManager.GetArchiveInfo(
            [this](const CmDirectory& bank) { return mContext.banks.GetBankName(bank); });
    }
    std::string Public_GetRepairInfo() override { return mRepair.GetRepairInfo(); }
    void Public_ApplyConfiguration(const std::string& document, SmMissingBank missing) override;

    bool Public_VerifyDirectoryAsBank(const CmDirectory& directory, SmProbe probe) override {
        return mContext.storages.VerifyDirectoryAsBank(directory, probe);
    }
    bool Public_VerifyDirectoryAsNewBank(const CmDirectory& directory) override;
    bool Public_VerifyDirectoryExistence(const CmDirectory& directory) override;
    void Public_MakeDirectory(const CmDirectory& directory) override;
    std::list<CmDirectory> Public_ListDirectories(const CmDirectory& directory) override {
        return CmDatabaseStorage::ListDirectories(directory);
    }

    CmTablePtr Public_CreateTable(const SmCreateTable& request) override;
    CmTablePtr Public_CreateTableExclusively(const SmCreateTable& request) override;
    CmTablePtr Public_OpenTable(const std::string& name) override { return mContext.tables.OpenTable(name); }
    void Public_CloseTable(const CmTablePtr& table) override { mContext.tables.CloseTable(table); }
    void Public_DeleteTable(const std::string& name, std::uint16_t options) override {
        mLifeCycle.DeleteTables(name, options);
    }
    bool Public_TableExists(const std::string& name, SmArchives archives) override {
        return mContext.tables.TableExists(name, archives);
    }
    std::list<std::string> Public_ListTableNames(const CmDirectory& directory, SmArchives archives) override {
        return mContext.tables.GetTableNamesInDirectory(Locate(directory), archives);
    }
    SmTableConfiguration Public_GetConfigurationOfTable(const std::string& name) override {
        return mQueries.GetConfigurationOfTable(name);
    }
    bool Public_TableHasData(const std::string& name) override { return mQueries.TableHasData(name); }
    CmTimeStamp Public_GetEarliestMediaTime(const std::string& name) override {
        return mQueries.GetEarliestMediaTime(name);
    }
    std::list<SmTableDiskUsage> Public_GetDiskUsageOfTable(const std::string& name) override {
        return mQueries.GetDiskUsageOfTable(name);
    }

    std::string Public_CreateLocalArchiveOfTable(const std::string& name, const std::string& archiveName,
                                                 SmEmptyTest emptyTest) override;
    std::string Public_EncryptTable(const std::string& name, const SmEncryptionRequest& request) override {
        return mChanges.EncryptTable(name, request);
    }
    void Public_SignTable(const std::string& name, SmSignTable signing) override { mChanges.SignTable(name, signing); }
    void Public_MoveTableToOtherBank(const std::string& name, const CmDirectory& target,
                                     const SmEncryptionRequest& encryption, SmSignTable signing) override;
    void Public_MakeTableArchiveOfOtherTable(const std::string& name, const std::string& liveName) override {
        mChanges.MakeTableArchiveOfOtherTable(name, liveName);
    }

    std::string Public_GetNameOfTable(const CmTable& table) override { return table.GetName(); }
    std::string Public_GetDescriptionOfTable(const CmTable& table) override { return table.GetDescription(); }
    std::string Public_GetArchiveSourceOfTable(const CmTable& table) override { return table.GetArchiveSource(); }
    std::string Public_GetMetaDataOfTable(const CmTable& table, const std::string& key) override {
        return table.GetMetaDataValue(key);
    }
    void Public_SetMetaDataOfTable(CmTable& table, const std::string& key, const std::string& value) override {
        mChanges.SetMetaDataOfTable(table, key, value);
    }
    void Public_CreateTableColumn(CmTable& table, const std::string& column, SmCreateColumn mode) override {
        mLifeCycle.CreateTableColumn(table, column, mode);
    }
    std::list<std::string> Public_ListColumnNames(const CmTable& table) override { return table.GetColumnNames(); }
    SmColumnKind Public_GetTypeOfColumn(const CmTable& table, const std::string& column) override {
        return table.GetColumnType(column);
    }
    CmDataFiles Public_GetDataFilesOfTable(const CmTable& table, const CmTimeSlice& slice) override {
        return mQueries.GetDataFilesOfTable(table, slice);
    }
    bool Public_GetTimeRangesOfColumn(CmTable& table, const std::string& column, SmRangeSource source,
                                      CmTimeSlices& ranges) override {
        return table.GetTimeRangesOfColumn(mArchives, column, source, ranges);
    }
    bool Public_GetTimeRangesOfColumnInTimeRange(CmTable& table, const std::string& column, SmRangeSource source,
                                                 const CmTimeSlice& range, CmTimeSlices& ranges) override {
        return table.GetTimeRangesOfColumnInTimeRange(mArchives, column, source, range, ranges);
    }
    bool Public_GetTimeRangesOfColumnExt(CmTable& table, const std::string& column, CmTimeSlices& ranges,
                                         CmTimeSlices& innerRanges) override {
        return table.GetTimeRangesOfColumnExt(mArchives, column, ranges, innerRanges);
    }

    CmReadCursorHandle Public_OpenTableReadCursor(CmTable& table) override { return table.OpenTableReadCursor(); }
    CmReadCursorHandle Public_OpenArchiveTableReadCursor(CmTable& table) override;
    void Public_CloseTableReadCursor(CmTable& table, CmReadCursorHandle cursor) override {
        table.CloseTableReadCursor(cursor);
    }

    CmTableWriteCursor* Public_OpenTableWriteCursor(CmTable& table) override {
        return mWriter.OpenTableWriteCursor(table);
    }
    CmTableWriteCursor* Public_OpenDirectTableWriteCursor(CmTable& table) override { return table.OpenWriteCursor(); }
    void Public_CloseTableWriteCursor(CmTable& table, CmTableWriteCursor* cursor) override {
        mWriter.CloseTableWriteCursor(table, cursor);
    }
    std::string Public_GetColumnIdOfTableWriteCursor(const CmTable& table, CmTableWriteCursor* cursor,
                                                     const std::string& column) override {
        return table.GetColumnIdOfWriteCursor(cursor, column);
    }
    void Public_AddRecords(SmWriteCheckState& state, CmTable& table, CmTableWriteCursor* cursor, CmColumnNames columns,
                           CmRecordsToWrite records) override {
        mWriter.AddRecords(state, table, cursor, columns, records);
    }
    void Public_BeginBufferingRecordsOfTable(CmTable& table) override { table.BeginBufferingRecords(); }
    bool Public_CommitRecordsOfTable(CmTable& table, CmTimeStamp from) override {
        return table.CommitRecords2(mArchives, from);
    }
    bool Public_BreakSequenceOfTable(CmTable& table, CmTimeStamp from) override {
        return table.BeginBufferingAndCommitRecords(mArchives, from);
    }
    void Public_ClearBufferOfTable(CmTable& table, SmClearBuffer clear) override {
        table.ClearBuffer2(mArchives, clear);
    }

    std::shared_ptr<CmDumpReader> Public_OpenTableDumpReader(const std::string& name) override {
        return mDumps.OpenTableDumpReader(name);
    }
    std::uint64_t Public_GetNumberOfChunksInTableDump(const CmDumpReader& reader) override {
        return reader.GetNumberOfChunks();
    }
    bool Public_GetNextChunkOfTableDump(CmDumpReader& reader, CmChunk& chunk) override {
        return reader.GetNextChunk(chunk);
    }
    void Public_CloseTableDumpReader(const std::string& name, const CmDumpReader* reader) override {
        mDumps.CloseTableDumpReader(name, reader);
    }
    std::shared_ptr<CmDumpWriter> Public_OpenTableDumpWriter(const std::string& name) override {
        return mDumps.OpenTableDumpWriter(name);
    }
    void Public_PutNextChunkOfTableDump(CmDumpWriter& writer, const CmChunk& chunk) override {
        writer.PutNextChunk(chunk);
    }
    void Public_CloseTableDumpWriter(const std::string& name, const CmDumpWriter* writer, SmImport outcome,
                                     const std::string& archiveSource) override {
        mDumps.CloseTableDumpWriter(name, writer, outcome, archiveSource);
    }
    void Public_CloseTableDumpWriterOnly(const std::string& name, const CmDumpWriter* writer) override {
        mDumps.CloseTableDumpWriter(name, writer, SmImport::Discard, {});
    }

    void Public_SetStickers(const CmStickerList& stickers) override { mStickers.SetStickers(stickers); }
    void Public_CreateSticker(const std::string& name, const SmSticker& sticker) override {
        mStickers.CreateSticker(name, sticker);
    }
    void Public_UpdateSticker(const std::string& name, const SmSticker& sticker) override {
        mStickers.UpdateSticker(name, sticker);
    }
    void Public_DeleteSticker(const std::string& name, const std::string& id) override {
        mStickers.DeleteSticker(name, id);
    }
    std::int64_t Public_GetStickerSize(const std::string& name, const std::string& id) override {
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
    CmBankOperations mBanks{mContext, mLifeCycle};
    CmTableRepair mRepair{mContext};
    CmTableArchiver mTableArchiver{mContext, mLifeCycle, mChanges, mBanks};
    CmArchiveRuns mRuns{mContext, mSplitter, mChanges, mBanks};
    CmQueries mQueries{mContext};
    std::atomic<bool> mOpen{false};
};

}  // namespace NmDatabase
