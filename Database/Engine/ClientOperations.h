// The operations that the server's sessions ask of the database, one for each client request.
//
// An operation that takes a table needs it open. Close a table's cursors before the table. Names of tables and
// directories of banks are compared ignoring case.
//
// Thread-safe; each cursor and each dump serves one thread at a time. Operations on the same table wait for each other
// or fail with TableReservationError. Failures throw NmError::CmError.
#pragma once

#include <cstdint>
#include <list>
#include <memory>
#include <string>
#include <vector>

#include "Database/ArchiveMap/ArchiveMap.h"
#include "Database/BankManager/BankManager.h"
#include "Database/Dump/Dump.h"
#include "Database/Engine/TableRequests.h"
#include "Database/Storage/StorageManager.h"
#include "Database/Table/Table.h"
#include "Database/TableRegistry/TableManager.h"

namespace NmDatabase {

class ImClientOperations {
public:
    using CmDirectory = NmFile::CmDirectory;
    using CmReadCursorHandle = NmInterface::ImTableReadCursor*;
    using CmTablePtr = std::shared_ptr<CmTable>;
    using CmTimeSlice = NmTimeStamp::CmTimeSlice;
    using CmTimeSlices = std::vector<CmTimeSlice>;
    using CmTimeStamp = NmTimeStamp::CmTimeStamp;

    virtual ~ImClientOperations() = default;

    // --- Banks ---

    // Loads the bank, or leaves that to the availability monitor if the description says so.
    virtual void Public_AddBank(const SmBankInfo& info) = 0;
    // Refuses to delete the files while stickers lock any of them, or have not been set.
    virtual void Public_RemoveBank(const CmDirectory& directory, SmBankFiles files) = 0;
    // Call it after a failure. Banks that cannot be reached are taken out of use until they return.
    virtual void Public_CheckBankAvailability() = 0;
    virtual std::vector<std::string> Public_ListBanks() = 0;
    virtual std::vector<SmBankStatus> Public_ListBankStatus() = 0;
    // These three return false or an empty string if there is no such bank.
    virtual bool Public_HasTables(const CmDirectory& directory) = 0;
    virtual bool Public_BankHasData(const CmDirectory& directory) = 0;
    virtual std::string Public_GetStorageIdOfBank(const CmDirectory& directory) = 0;
    virtual SmBankDiskUsage Public_GetBankDiskUsage(const CmDirectory& directory) = 0;
    virtual std::list<SmFilesystemDiskUsage> Public_ListFilesystemDiskUsage() = 0;
    virtual void Public_SetMasterPasswordOfBank(const CmDirectory& directory, const std::string& password) = 0;
    virtual bool Public_IsBankMasterPasswordValid(const CmDirectory& directory, const std::string& password) = 0;
    // Returns a "repair_info" document in UTF-16.
    virtual std::string Public_GetRepairInfo() = 0;
    // Queues the archiving into this bank that its schedule would start.
    virtual void Public_TriggerArchivingOfBank(const CmDirectory& directory) = 0;
    // Removes the source's limits, moves its live tables at once, and queues its archives.
    virtual void Public_MoveAllTablesToOtherBank(const CmDirectory& source, const CmDirectory& destination) = 0;
    // Returns the progress of the archive pools as XML in UTF-16.
    virtual std::string Public_GetArchiveInfo() = 0;
    // Takes a database document (doc/database-documents.md). `missing` applies to tables too. A failure does not undo
    // the earlier elements.
    virtual void Public_ApplyConfiguration(const std::string& document, SmMissingBank missing) = 0;

    // --- Directories on the server ---

    virtual bool Public_VerifyDirectoryAsBank(const CmDirectory& directory, SmProbe probe) = 0;
    virtual bool Public_VerifyDirectoryAsNewBank(const CmDirectory& directory) = 0;
    virtual bool Public_VerifyDirectoryExistence(const CmDirectory& directory) = 0;
    virtual void Public_MakeDirectory(const CmDirectory& directory) = 0;
    virtual std::list<CmDirectory> Public_ListDirectories(const CmDirectory& directory) = 0;

    // --- Tables by name ---

    // Pair each of these three with Public_CloseTable. The first opens the table if it exists in that bank.
    virtual CmTablePtr Public_CreateTable(const SmCreateTable& request) = 0;
    virtual CmTablePtr Public_CreateTableExclusively(const SmCreateTable& request) = 0;
    virtual CmTablePtr Public_OpenTable(const std::string& name) = 0;
    virtual void Public_CloseTable(const CmTablePtr& table) = 0;
    // The options are SmSelectTables bits. It refuses to delete a live table whose archives would stay.
    virtual void Public_DeleteTable(const std::string& name, std::uint16_t options) = 0;
    virtual bool Public_TableExists(const std::string& name, SmArchives archives) = 0;
    // An empty directory stands for all banks.
    virtual std::list<std::string> Public_ListTableNames(const CmDirectory& directory, SmArchives archives) = 0;
    virtual SmTableConfiguration Public_GetConfigurationOfTable(const std::string& name) = 0;
    // These three include the archives. The first two throw if a missing bank could change the answer.
    virtual bool Public_TableHasData(const std::string& name) = 0;
    virtual CmTimeStamp Public_GetEarliestMediaTime(const std::string& name) = 0;
    virtual std::list<SmTableDiskUsage> Public_GetDiskUsageOfTable(const std::string& name) = 0;

    // --- Changing a live table. Its records so far become a local archive with the old settings. ---

    // These two return the name of the archive, or an empty string if none was needed.
    virtual std::string Public_CreateLocalArchiveOfTable(const std::string& name, const std::string& archiveName,
                                                         SmEmptyTest emptyTest) = 0;
    virtual std::string Public_EncryptTable(const std::string& name, const SmEncryptionRequest& request) = 0;
    virtual void Public_SignTable(const std::string& name, SmSignTable signing) = 0;
    // Whoever has the table open must open it again afterwards.
    virtual void Public_MoveTableToOtherBank(const std::string& name, const CmDirectory& target,
                                             const SmEncryptionRequest& encryption, SmSignTable signing) = 0;
    // Hands the table and its archives to the other table.
    virtual void Public_MakeTableArchiveOfOtherTable(const std::string& name, const std::string& liveName) = 0;

    // --- Open tables ---

    virtual std::string Public_GetNameOfTable(const CmTable& table) = 0;
    virtual std::string Public_GetDescriptionOfTable(const CmTable& table) = 0;
    virtual std::string Public_GetArchiveSourceOfTable(const CmTable& table) = 0;
    virtual std::string Public_GetMetaDataOfTable(const CmTable& table, const std::string& key) = 0;
    // An empty value erases the key. With an empty key as well, it erases all entries.
    virtual void Public_SetMetaDataOfTable(CmTable& table, const std::string& key, const std::string& value) = 0;
    virtual void Public_CreateTableColumn(CmTable& table, const std::string& column, SmCreateColumn mode) = 0;
    virtual std::list<std::string> Public_ListColumnNames(const CmTable& table) = 0;
    virtual SmColumnKind Public_GetTypeOfColumn(const CmTable& table, const std::string& column) = 0;
    // These four include the archives; see CmTable::GetTimeRangesOfColumn.
    virtual CmDataFiles Public_GetDataFilesOfTable(const CmTable& table, const CmTimeSlice& slice) = 0;
    virtual bool Public_GetTimeRangesOfColumn(CmTable& table, const std::string& column, SmRangeSource source,
                                              CmTimeSlices& ranges) = 0;
    virtual bool Public_GetTimeRangesOfColumnInTimeRange(CmTable& table, const std::string& column,
                                                         SmRangeSource source, const CmTimeSlice& range,
                                                         CmTimeSlices& ranges) = 0;
    virtual bool Public_GetTimeRangesOfColumnExt(CmTable& table, const std::string& column, CmTimeSlices& ranges,
                                                 CmTimeSlices& innerRanges) = 0;

    // --- Reading ---

    virtual CmReadCursorHandle Public_OpenTableReadCursor(CmTable& table) = 0;
    // Reads the table and its archives as one time line.
    virtual CmReadCursorHandle Public_OpenArchiveTableReadCursor(CmTable& table) = 0;
    virtual void Public_CloseTableReadCursor(CmTable& table, CmReadCursorHandle cursor) = 0;

    // --- Writing. After a failed write, close the cursor and open it again. ---

    // Splits the table first, and signs if the table asks for it.
    virtual CmTableWriteCursor* Public_OpenTableWriteCursor(CmTable& table) = 0;
    // Only writes: it neither splits nor signs, and does not mark the table for repair after a crash.
    virtual CmTableWriteCursor* Public_OpenDirectTableWriteCursor(CmTable& table) = 0;
    // The cursor is closed even if this throws.
    virtual void Public_CloseTableWriteCursor(CmTable& table, CmTableWriteCursor* cursor) = 0;
    virtual std::string Public_GetColumnIdOfTableWriteCursor(const CmTable& table, CmTableWriteCursor* cursor,
                                                             const std::string& column) = 0;
    // Throws CmWriteCursorNoDiskSpaceError, and writes nothing, if a periodic check finds the disk nearly full.
    virtual void Public_AddRecords(SmWriteCheckState& state, CmTable& table, CmTableWriteCursor* cursor,
                                   CmColumnNames columns, CmRecordsToWrite records) = 0;
    virtual void Public_BeginBufferingRecordsOfTable(CmTable& table) = 0;
    virtual bool Public_CommitRecordsOfTable(CmTable& table, CmTimeStamp from) = 0;
    virtual bool Public_BreakSequenceOfTable(CmTable& table, CmTimeStamp from) = 0;
    virtual void Public_ClearBufferOfTable(CmTable& table, SmClearBuffer clear) = 0;

    // --- Dumps ---

    virtual std::shared_ptr<CmDumpReader> Public_OpenTableDumpReader(const std::string& name) = 0;
    virtual std::uint64_t Public_GetNumberOfChunksInTableDump(const CmDumpReader& reader) = 0;
    // Returns false after the last chunk.
    virtual bool Public_GetNextChunkOfTableDump(CmDumpReader& reader, CmChunk& chunk) = 0;
    virtual void Public_CloseTableDumpReader(const std::string& name, const CmDumpReader* reader) = 0;
    // Empties the table, which must exist and be closed. Its name stays reserved until the writer is closed.
    virtual std::shared_ptr<CmDumpWriter> Public_OpenTableDumpWriter(const std::string& name) = 0;
    virtual void Public_PutNextChunkOfTableDump(CmDumpWriter& writer, const CmChunk& chunk) = 0;
    // Discarding deletes the table, and so does a commit that fails. An empty archive source keeps the dump's.
    virtual void Public_CloseTableDumpWriter(const std::string& name, const CmDumpWriter* writer, SmImport outcome,
                                             const std::string& archiveSource) = 0;
    // For a session that ends with its writer open. Half a table is never committed, so this discards.
    virtual void Public_CloseTableDumpWriterOnly(const std::string& name, const CmDumpWriter* writer) = 0;

    // --- Stickers. Nothing is archived or deleted until they have been set, once after each start. ---

    virtual void Public_SetStickers(const CmStickerList& stickers) = 0;
    virtual void Public_CreateSticker(const std::string& name, const SmSticker& sticker) = 0;
    virtual void Public_UpdateSticker(const std::string& name, const SmSticker& sticker) = 0;
    virtual void Public_DeleteSticker(const std::string& name, const std::string& id) = 0;
    // Returns the bytes of the archives that the sticker overlaps.
    virtual std::int64_t Public_GetStickerSize(const std::string& name, const std::string& id) = 0;
};

}  // namespace NmDatabase
