// One table of the media database: up to six columns in the folder of one table bank. See README.md.
//
// A closed table is little more than its bank, and can describe itself without touching the disk. Opening it builds the
// columns. The master, commit sequence and signature columns are open as long as the table is; the others open on
// demand. The table closes when its opens are given back, its cursors are closed and KeepOpen no longer holds it.
//
// Thread-safe. One recursive lock guards the table and its cursors. It comes after the database's main lock and before
// the locks of columns, banks and dumps. The table never holds it while it opens or closes an archive cursor, since
// that takes the main lock. Functions that only forward to the bank take no table lock.
//
// Failures throw CmTableError, CmTableColumnError or a cursor's error, unless a function says otherwise.
#pragma once

#include <atomic>
#include <cstdint>
#include <list>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "Database/Catalogue/TableDatabaseWrapper.h"
#include "Database/Column/TableColumn.h"
#include "Database/Events/EventSink.h"
#include "Database/Signing/Certificate.h"
#include "Database/Storage/DatabaseStorage.h"
#include "Database/Table/NameOrder.h"
#include "Database/Table/RecordBatch.h"
#include "Database/Table/RecordingOrder.h"
#include "Database/Table/TableDump.h"
#include "Database/Table/TableReadCursor.h"
#include "Database/Table/TableWriteCursor.h"
#include "Database/TableBank/TableBank.h"
#include "Primitives/Error/Attempt.h"
#include "Primitives/Lock/CriticalSection.h"

namespace NmDatabase {

class CmPreBufferBase;
class CmTable;

enum class SmArchivingState : std::uint32_t { None = 0, Source = 1, Target = 2 };
enum class SmDumpOutcome { Discard, Finish };

enum class SmCommitKind {
    // The records wait in the columns. The commit reaches back no further than the keep time.
    LimitToKeepTime,
    // The memory pre-buffer has just written its records, or had none.
    RecordsWritten,
    NothingWritten,
};

// Whether a commit continues the running sequence, or the next one begins with the next record.
enum class SmSequence { Keep, Break };

// Where the time range of a whole table comes from.
enum class SmRangeSource {
    Columns,  // The committed records of the columns; for an archive, the range under which it was registered.
    Stored,   // The table bank's current range, which includes buffered records.
};

struct SmTableEncryption {
    encryption_algorithm_t algorithm = encryption_algorithm_t::Disabled;
    std::uint64_t sizeToEncrypt = 0;
    std::string password;
};

// Gives back one open of a column when it is destroyed: CmScopedColumn column(table, table.OpenTableColumn(name)).
class CmScopedColumn {
public:
    CmScopedColumn(CmTable& table, CmTableColumn* column) : mTable(table), mColumn(column) {}
    CmScopedColumn(CmScopedColumn&& other) noexcept : mTable(other.mTable), mColumn(other.Release()) {}
    ~CmScopedColumn();

    CmTableColumn* Get() const { return mColumn; }
    CmTableColumn* operator->() const { return mColumn; }
    CmTableColumn& operator*() const { return *mColumn; }
    // Leaves the column open, at the latest until the table closes.
    CmTableColumn* Release() { return std::exchange(mColumn, nullptr); }

private:
    CmTable& mTable;
    CmTableColumn* mColumn;
};

class CmTable final : public ImCatalogueTable, private ImColumnOwner {
public:
    using CmTimeSlice = NmTimeStamp::CmTimeSlice;
    using CmTimeSlices = std::vector<CmTimeSlice>;
    using CmTimeSpan = NmTimeStamp::CmTimeSpan;
    using CmTimeStamp = NmTimeStamp::CmTimeStamp;
    using CmColumnSummaries = CmNameMap<SmFirstAndLastRecord>;

    // The first four must outlive the table. It starts closed, with the pre-buffer that the bank has stored.
    CmTable(const SmBlockFileSettings& settings, const CmCertificate& certificate, ImEventSink& events,
            ImDumpFactory& dumps, std::shared_ptr<CmTableBank> bank);
    ~CmTable() override;
    CmTable(const CmTable&) = delete;
    CmTable& operator=(const CmTable&) = delete;

    // --- Life cycle, in Table.cpp ---

    // Opens are counted. The first repairs the special columns if needed. A deactivated table opens without columns.
    void Open();
    void Open(SmRepairInfo& repairInfo);
    // The last close signs the pending hashes and drops buffered records. It throws nothing.
    void Close();
    bool IsOpen() const;
    // Holds an open table open until it has no buffered records left. An archive is "buffering" while this is set.
    void KeepOpen(bool keep);
    bool IsKeptOpen() const;

    // Releases every file for good and makes the bank read-only. Cursors fail from then on, but must still be closed.
    // Afterwards the table bank's column banks may be destroyed, even while the table is open.
    void Deactivate();
    // Only the write cursor fails from then on.
    void DeactivateWriter();
    void DeactivateAndStopDumps();
    // These two also call DeactivateAndStopDumps. The first makes the table bank forget its storage bank.
    void Detach();
    void ReleaseAndDeactivate();
    bool IsActive() const { return mActive; }
    // Comes before every change of the table. It throws CmTableError::NotActive if the table is inactive or is only
    // played.
    void ThrowIfNotActive() const;
    // The table shows what a folder holds whose repair waits for room on the disk. Call it before the table is
    // registered.
    void PlayOnly() { mPlayedOnly = true; }
    bool IsPlayedOnly() const { return mPlayedOnly; }

    NmThread::CmCriticalSection& GetLock() const { return mLock; }
    const CmCertificate& GetSigningCertificate() const { return mCertificate; }
    CmDatabaseEvent MakeEvent(SmEventId id, SmSeverity severity, const std::string& message) const {
        return mBank->CreateEvent(id, severity, message);
    }
    void PostEvent(SmEventId id, SmSeverity severity, const std::string& message, const std::string& subject = {}) {
        mEvents.PostEvent(mBank->CreateColumnEvent(subject, id, severity, message));
    }

    // --- Repair, in Table.cpp ---

    // Needs a closed table.
    bool NeedsRepair() const;
    // Returns true if an open column refuses to work. Opening that column again repairs it.
    bool HasFatalError() const;
    // Opens the table and every column, which repairs them, and brings the banks' cached values up to date.
    void RefreshColumnBanks(SmRepairInfo& repairInfo);
    // Brings the cached first and last records of an open table up to date.
    void RefreshColumnRecordCache();

    // --- Columns, in TableColumns.cpp. A closed table has none. None can be added or deleted while cursors exist. ---

    // Pair each of these four with CloseTableColumn, before the table closes. They repair a column's fatal error.
    CmTableColumn* OpenTableColumn(const std::string& name);
    CmTableColumn* OpenTableColumn(const std::string& name, SmRepairInfo& repairInfo);
    CmTableColumn* CreateAndOpenTableColumn(const std::string& name);
    CmTableColumn* CreateTableColumnExclusively(const std::string& name);
    void CloseTableColumn(CmTableColumn* column);
    // Both create the missing columns. The first also opens and closes the existing ones. The second works while
    // somebody reads the table.
    void CreateTableColumns(const CmNameSet& names);
    void CreateMissingTableColumns(const CmNameSet& names);
    bool HasTableColumns(const CmNameSet& names) const;
    // Deletes the folder at once. If the column is open, its object stays, deactivated, until it is closed.
    void DeleteTableColumn(const std::string& name, SmReplacement removal = SmReplacement::Durable);
    std::list<std::string> GetColumnNames() const;
    SmColumnKind GetColumnType(const std::string& name) const;
    // Returns an empty string if there is none.
    std::string GetSignatureColumnName() const;

    // --- Cursors, in TableCursors.cpp. The table owns them. ---

    // Returns a cursor that is not open, for use inside an archive cursor.
    std::unique_ptr<CmTableReadCursor> CreateTableReadCursor() const;
    // Opens the given cursor, or else a new one, on all columns. After a failure the cursor is destroyed.
    ImServerTableReadCursor* OpenTableReadCursor(std::unique_ptr<ImServerTableReadCursor> cursor = nullptr);
    // Closes and destroys the cursor. Returns false if it is not one of this table's.
    bool CloseTableReadCursor(const NmInterface::ImTableReadCursor* cursor);

    // All writers get the same handle, and the first one decides about signing (see TableWriteCursor.h).
    CmTableWriteCursor* OpenWriteCursor() { return OpenWriteCursor(SmSigning::Disabled); }
    CmTableWriteCursor* OpenWriteCursorWithSigning() { return OpenWriteCursor(SmSigning::Enabled); }
    // The last close drops buffered records and stores the rest durably. If a column could not be stored, the cursor
    // is closed anyway and the column's fatal error is thrown.
    void CloseWriteCursor(CmTableWriteCursor* handle);
    // Does not wait for the table's lock.
    bool HasWriteCursor() const { return mWriterCount != 0; }
    std::uint64_t GetNumberOfWriters() const { return mWriterCount; }
    std::string GetColumnIdOfWriteCursor(CmTableWriteCursor* handle, const std::string& name) const;
    // Passes the batch through the pre-buffer. A wrong handle throws NmError::CmIntegrityError.
    void AddRecords(CmTableWriteCursor* handle, CmColumnNames names, CmRecordsToWrite records,
                    SmTrim trim = SmTrim::No);
    // Bypasses the pre-buffer.
    void AddRecordsToWriteCursor(CmTableWriteCursor* handle, CmColumnNames names, CmRecordsToWrite records,
                                 SmCommit commit = SmCommit::UnlessBuffering);
    // Throws if the batch would be refused for its handle, its sizes or its names.
    void CheckBatch(CmTableWriteCursor* handle, CmColumnNames names, CmRecordsToWrite records) const;

    // --- Buffering and signing, in TableBuffering.cpp ---

    // Ends the running sequences, and holds new records back until the next commit.
    void BeginBufferingRecords();
    bool IsBuffering() const;
    // Keeps the buffered records from `from` on, and ends buffering. Returns true if there were any.
    bool CommitPreBuffer(CmTimeStamp from, SmSequence sequence = SmSequence::Keep);
    // Drops the buffered records and ends buffering, if the table is buffering.
    void EndBuffering();
    // Does so if nobody writes. Otherwise the next recorder would wait for an event, because a player has kept the
    // table open.
    void EndBufferingWithoutWriter();
    // Drops the buffered records. Buffering continues. Returns true if archives may have buffered records too.
    bool ClearPreBuffer(SmClearBuffer clear);

    // These work on the buffered records in the columns only. The pre-buffers and the archive map use them.
    void BeginBufferingOfOpenColumns();
    bool HasBufferedRecords() const;
    bool CommitRecords(CmTimeStamp from, SmCommitKind kind = SmCommitKind::LimitToKeepTime);
    void ClearBuffer(SmClearBuffer clear);
    // Removes those that are older than the keep time, unless that is zero.
    void RemoveOutdatedBufferedRecords();
    void RemoveOutdatedBufferedRecordsTS(CmTimeStamp cutoff);
    // Also ends KeepOpen. Returns true if it had to remove records from the open table.
    bool DiscardBufferedRecords();
    void SetBufferTimeSpan(CmTimeSpan span);

    pre_buffer_mode_t GetPrebufferMode() const;
    CmTimeSpan GetBufferKeepTime() const;
    // Changes the pre-buffer in use, not the stored settings. A new mode drops the buffered records. Returns true if
    // anything changed. After a failure the table has no pre-buffer.
    bool SetPrebufferConfiguration(pre_buffer_mode_t mode, CmTimeSpan keepTime);

    // Signs what is still unsigned of the committed records. A recording's end calls it: the begin of buffering, and
    // the close of a cursor or of the table. It throws nothing.
    void CommitSignature();
    // Does so if a writer is open and nothing has been recorded for a while.
    void CommitSignatureInPause();
    // If the process that wrote this open table was killed, its chain of signatures has no end. This returns the link
    // with which another table can continue the chain, or else an empty string.
    std::string GetOpenChainLink() const;
    // Does nothing if this table has been signed or split since it was made.
    void ContinueChain(const std::string& link);
    CmHashLists GetPendingHashLists() const;
    // These do not save the configuration.
    void EnableSigning();
    void DisableSigning() { mBank->SetSigningAlgorithm(signing_algorithm_t::None); }

    // --- Removal and time ranges, in TableRanges.cpp ---

    // Spares the master records that contain either end, and in the other columns what lies beside them. Returns true
    // if it removed a record.
    bool RemoveRecordsInTimeSlice(const CmTimeSlice& slice, const SmRemoval& removal);
    bool RemoveRecordsBefore(CmTimeStamp time);
    void RemoveAllRecords();
    // After a split, the table can hold nothing but the begins of sequences that were running. They would reach to the
    // next record, or keep out an earlier one.
    void RemoveInheritedSequences();

    // The slices are invalid if the column is empty, missing or broken.
    SmFirstAndLastRecord FindOuterRecords(const std::string& column);
    // An empty column name stands for the whole table. Returns std::nullopt if there are no records, and for a column
    // that is missing or fails.
    std::optional<CmTimeSlice> FindRange(const std::string& column, SmRangeSource source);

    // If the table is open and has a master column, these two look at that column alone.
    CmTimeSlice GetTimeSlice() const;
    // Returns true if there are committed records. It returns false for a closed table.
    bool HasData() const;
    // The start of a sequence that a split has left does not count.
    bool IsEmptyOfRecords(SmEmptyTest test) const;
    // Returns true for a monitored live table whose first record arrived longer than `age` ago.
    bool HasOldData(CmTimeSpan age) const;
    void GetDataFiles(const CmTimeSlice& slice, CmDataFiles& files) const;
    // The first asks the banks and also works on a closed table. The second reads the files.
    CmColumnSummaries GetColumnSummaries() const;
    CmColumnSummaries ComputeColumnSummaries();

    // --- Archiving and dumps, in TableRewrite.cpp. Refusals are plain NmError::CmError. ---

    // Any state but None excludes other archiving and dumps.
    void SetArchivingState(SmArchivingState state);
    SmArchivingState GetArchivingState() const;
    void EnsureNotArchivingOrDumping() const;
    // Throws while the folder is being rewritten.
    void EnsureNoDumpWriter() const;
    // Replaces the folder of this closed table by a durable copy of the source's. The sink, or deactivating either
    // table, cancels the copy. After a failure the folder is still marked as temporary.
    void ArchiveFrom(CmTable& source, ImProgressSink& progress, password_selection_t selector,
                     const std::string& encryptedPassword);

    std::shared_ptr<ImDumpReader> OpenDumpReader(const std::string& key, const std::string& value);
    void CloseDumpReader(const ImDumpReader* reader);
    // Makes the open dump reader's further chunks fail. Call it before the folder's files are replaced.
    void StopDumpReader();
    // Empties the folder of this closed table and marks it as temporary.
    std::shared_ptr<ImDumpWriter> OpenDumpWriter();
    // Returns false if that is not the table's writer. Otherwise the writer is closed, even if finishing throws.
    bool CloseDumpWriter(password_selection_t selector, const std::string& encryptedPassword,
                         const std::string& password, const ImDumpWriter* writer, SmDumpOutcome outcome);

    // Exchanges the counts of two table banks, but not those of their columns. CmTableSplit does both.
    void ExchangeStorageWith(CmTable& other);
    // Counts the calls of ExchangeStorageWith. It waits for a split in progress, so equal values before and after a
    // read prove that no record moved to an archive in between.
    std::uint64_t GetSplitCount() const;
    // Whether a sticker overlaps this archive. The table only keeps the flag, and takes no lock for it.
    void SetLocked(bool locked) { mLocked = locked; }
    bool IsLocked() const { return mLocked; }

    // --- Settings, in TableSettings.cpp ---

    // Takes the description, group, meta data, pre-buffer settings and column names from `information`, saves the
    // configuration and creates the columns.
    void Initialize(const SmTableBankCacheInformation& information, password_selection_t selector,
                    const std::string& encryptedPassword, SmSigning signing, const SmTableEncryption& encryption);
    // Copies the meta data and the pre-buffer, encryption and signing settings, and saves the configuration.
    void CopyConfigurationFrom(const CmTable& source, const std::string& archiveSource);
    // Returns true if anything changed.
    bool ApplyConfiguration(const SmTableConfigurationUpdate& update);
    bool GetPruneDataDuringArchiving() const { return mBank->GetMetaDataValue(PruneKey) != "false"; }
    bool GetMonitorLiveTableForOldData() const { return mBank->GetMetaDataValue(MonitorKey) == "true"; }
    // Also saves the configuration.
    void SetArchiveSource(const std::string& name);
    SmTableEncryption GetEncryption() const;
    bool EncryptionDiffers(const SmTableEncryption& encryption) const;

    // --- The table bank; see TableBank.h ---

    const std::shared_ptr<CmTableBank>& GetTableBank() const { return mBank; }
    std::string GetName() const override { return mBank->GetName(); }
    NmCommon::cistring_t GetStorageId() const override { return mBank->GetStorageId(); }
    void GetCacheInformation(SmTableBankCacheInformation& information) const override {
        information = mBank->GetCacheInformation();
    }
    std::string GetPath() const { return mBank->GetPath(); }
    NmFile::CmDirectory GetDirectory() const { return mBank->GetDirectory(); }
    std::string GetParentPath() const { return mBank->GetParentPath(); }
    ImStorageBank* GetStorageBank() const { return mBank->GetStorageBank(); }
    std::string GetStorageBankName() const { return mBank->GetStorageId(); }

    SmTableConfiguration GetConfiguration() const { return mBank->GetConfiguration(); }
    std::string GetDescription() const { return mBank->GetDescription(); }
    std::string GetMetaDataValue(const std::string& key) const { return mBank->GetMetaDataValue(key); }
    bool SetMetaDataValue(const std::string& key, const std::string& value) {
        return mBank->SetMetaDataValue(key, value);
    }
    std::string GetArchiveSource() const { return mBank->GetArchiveSource(); }
    bool IsLiveTable() const override { return mBank->HasNoArchiveSource(); }
    signing_algorithm_t GetSigningAlgorithm() const { return mBank->GetSigningAlgorithm(); }

    void SetEncryption(password_selection_t selector, const std::string& encryptedPassword,
                       const SmTableEncryption& encryption) {
        mBank->SetEncryption(selector, encryptedPassword, encryption.password, encryption.algorithm,
                             encryption.sizeToEncrypt);
    }

    // These include buffered records. GetSize waits for a running operation of the table.
    std::uint64_t GetSize() const;
    std::uint64_t GetSizeUnlocked() const { return mBank->GetUsedSpace(); }
    // Returns the part of the size that is only preallocated for further records. It waits as GetSize does.
    std::uint64_t GetUnusedSize() const;
    bool IsEmpty() const { return mBank->IsEmpty(); }
    CmTimeSlice GetStoredTimeSlice() const { return mBank->GetTimeRange(); }
    CmTimeStamp GetFirstTimeStamp() const { return mBank->GetBeginTime(); }
    CmTimeStamp GetLastTimeStamp() const { return mBank->GetEndTime(); }
    CmTimeSpan GetDuration() const { return mBank->GetDataDuration(); }

    // --- When the table was recorded; see RecordingOrder.h ---

    // Call this before records are written or committed. If the table is empty, or has only buffered records, it gets a
    // new place after the highest one so far, which is saved.
    void NoteArrival(CmTimeStamp highestPlace = {});
    // An empty live table has a place just after that of the archive that was split from it. Without a stored place, as
    // in archives of earlier versions, this is the end of the data.
    CmTimeStamp GetRecordingPlace() const;
    // This does not save the configuration.
    void SetRecordingPlace(CmTimeStamp place);
    // Stores what GetRecordingPlace returns, also for a table that had no stored place, and the bank that it is in.
    void StoreRecordingPlace() { SetRecordingPlace(GetRecordingPlace()); }
    // Returns true if the place was stored in another bank, of which this one is a copy.
    bool IsFromBackup() const;
    // Returns what the clock said when the first record arrived.
    CmTimeStamp GetNotedArrival() const;
    // The same, for a comparison with the clock. Returns nothing if the first record arrived before the clock was set
    // back: that is earlier than every known time, as it is for std::optional.
    std::optional<CmTimeStamp> FindNotedArrival() const;
    // Returns true if the first record arrived longer ago than that.
    bool IsOlderThan(CmTimeSpan age) const;

    // SaveStatus also stores the columns' sizes and times, so it is for finished archives only.
    void SaveConfiguration() { mBank->SaveConfiguration(); }
    void SaveStatus() { mBank->SaveConfigurationWithCache(); }

private:
    // A cursor and the opens of its columns, which are given back after the cursor is destroyed.
    template <class Cursor>
    struct SmOpenCursor {
        std::vector<CmScopedColumn> columns;
        std::unique_ptr<Cursor> cursor;
    };
    using CmReadCursors = std::list<SmOpenCursor<ImServerTableReadCursor>>;
    struct SmDeletedColumn {
        std::unique_ptr<CmColumnBank> bank;
        std::unique_ptr<CmTableColumn> column;
    };

    std::string GetTableName() const override { return GetName(); }
    CmTimeStamp GetReferenceTime() const override { return GetLastTimeStamp(); }
    signing_algorithm_t GetHashingAlgorithm() const override { return GetSigningAlgorithm(); }
    void PostColumnEvent(const std::string& column, SmEventId id, SmSeverity severity,
                         const std::string& message) override {
        PostEvent(id, severity, message, column);
    }

    void BuildColumns(SmRepairInfo& repairInfo) NM_REQUIRES(mLock);
    void CheckCommitSequence() NM_REQUIRES(mLock);
    void CloseIfUnused() NM_REQUIRES(mLock);
    void CloseAll() NM_REQUIRES(mLock);
    void ReleaseKeptOpenIfIdle() NM_REQUIRES(mLock);

    CmTableColumn& GetColumn(const std::string& name) const NM_REQUIRES(mLock);
    CmTableColumn& AddColumnObject(CmColumnBank& bank) NM_REQUIRES(mLock);
    CmTableColumn** FindSpecialSlot(SmColumnKind kind) NM_REQUIRES(mLock);
    void OpenIfSpecial(CmTableColumn& column, SmRepairInfo& repairInfo) NM_REQUIRES(mLock);
    CmNameMap<CmTableColumn*> OpenAllColumns(std::vector<CmScopedColumn>& opens) NM_REQUIRES(mLock);
    bool IsBufferable(const CmTableColumn& column) const NM_REQUIRES(mLock);
    bool HasCursors() const NM_REQUIRES(mLock) { return !mReadCursors.empty() || mWriter.cursor; }
    void ValidateNoCursorsOpen() const NM_REQUIRES(mLock);
    CmTableColumn* AddTableColumn(const std::string& name) NM_REQUIRES(mLock);

    CmTableWriteCursor* OpenWriteCursor(SmSigning signing);
    CmTableWriteCursor& HandleToInternal(const CmTableWriteCursor* handle) const NM_REQUIRES(mLock);
    CmTimeSlice GetWriteStartSlice() const NM_REQUIRES(mLock);

    CmTimeStamp LimitToKeepTime(CmTimeStamp from) const NM_REQUIRES(mLock);

    void OpenForRewrite() NM_REQUIRES(mLock);
    void FinishRewrite(password_selection_t selector, const std::string& encryptedPassword, const std::string& password)
        NM_REQUIRES(mLock);

    const SmBlockFileSettings& mSettings;
    const CmCertificate& mCertificate;
    ImEventSink& mEvents;
    ImDumpFactory& mDumps;
    const std::shared_ptr<CmTableBank> mBank;
    bool mPlayedOnly = false;
    std::atomic<bool> mActive{true};  // Only cleared with the lock held.
    std::atomic<bool> mLocked{false};

    mutable NmThread::CmCriticalSection mLock{"Database::Table"};
    bool mOpen NM_GUARDED_BY(mLock) = false;
    std::uint64_t mOpenCount NM_GUARDED_BY(mLock) = 0;
    bool mKeptOpen NM_GUARDED_BY(mLock) = false;
    CmNameMap<std::unique_ptr<CmTableColumn>> mColumns NM_GUARDED_BY(mLock);
    SmSpecialColumns mSpecial NM_GUARDED_BY(mLock);
    std::list<SmDeletedColumn> mDeletedColumns NM_GUARDED_BY(mLock);

    CmReadCursors mReadCursors NM_GUARDED_BY(mLock);
    SmOpenCursor<CmTableWriteCursor> mWriter NM_GUARDED_BY(mLock);
    std::atomic<std::uint64_t> mWriterCount{0};  // Changes with the lock held.

    bool mBuffering NM_GUARDED_BY(mLock) = false;
    pre_buffer_mode_t mPrebufferMode NM_GUARDED_BY(mLock) = pre_buffer_mode_t::Disabled;
    std::unique_ptr<CmPreBufferBase> mPrebuffer NM_GUARDED_BY(mLock);  // Never null.

    SmArchivingState mArchivingState NM_GUARDED_BY(mLock) = SmArchivingState::None;
    std::shared_ptr<ImDumpReader> mDumpReader NM_GUARDED_BY(mLock);
    std::shared_ptr<ImDumpWriter> mDumpWriter NM_GUARDED_BY(mLock);
    std::uint64_t mSplitCount NM_GUARDED_BY(mLock) = 0;
    std::string mInheritedChainLink NM_GUARDED_BY(mLock);  // For the next opening.
};

// Keeps a table open for a scope.
class CmScopedTableOpen {
public:
    explicit CmScopedTableOpen(CmTable& table) : mTable(table) { table.Open(); }
    CmScopedTableOpen(CmTable& table, SmRepairInfo& repairInfo) : mTable(table) { table.Open(repairInfo); }
    ~CmScopedTableOpen() {
        NmError::Attempt([this] { mTable.Close(); });
    }
    CmScopedTableOpen(const CmScopedTableOpen&) = delete;
    CmScopedTableOpen& operator=(const CmScopedTableOpen&) = delete;

private:
    CmTable& mTable;
};

// Gives back one open of the write cursor. Call Close to learn whether the records were stored; the destructor is for
// the way out after another error, and throws nothing.
class CmScopedTableWriteCursor {
public:
    CmScopedTableWriteCursor(CmTable& table, CmTableWriteCursor* handle) : mTable(table), mHandle(handle) {}
    ~CmScopedTableWriteCursor();
    CmScopedTableWriteCursor(const CmScopedTableWriteCursor&) = delete;
    CmScopedTableWriteCursor& operator=(const CmScopedTableWriteCursor&) = delete;

    CmTableWriteCursor* Get() const { return mHandle; }
    void Close() {
        if (mHandle != nullptr) mTable.CloseWriteCursor(std::exchange(mHandle, nullptr));
    }

private:
    CmTable& mTable;
    CmTableWriteCursor* mHandle;
};

}  // namespace NmDatabase
