// Reads a live table and its archives as one time line; see ImTableReadCursor.h. Hand it to the live table's
// OpenTableReadCursor.
//
// Each column borrows a cursor in the one table where it currently is. A step that runs off that table's end asks the
// archive map for the table that holds the next record. The pieces into which splits cut a running sequence are
// presented as one record.
//
// The cursor holds no lock while it asks the map or opens a table, because those take the database's main lock. So a
// split, a move or a deletion can overtake it between choosing a table and reading from it. Every operation therefore
// runs as an attempt: it is discarded and repeated if the live table was split meanwhile, or if it failed on a table or
// a record that has gone. Only a completed attempt changes the current time stamp.
#pragma once

#include <atomic>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "Database/Table/TableReadCursor.h"
#include "Database/TableRegistry/ArchiveTableBrowseSupport.h"
#include "Database/TableRegistry/OpenTableCache.h"

namespace NmDatabase {

class CmColumnWalker;

class CmArchiveTableReadCursor final : public ImServerTableReadCursor {
public:
    // The first four must outlive the cursor. `inner` comes from the live table's CreateTableReadCursor; if it is null,
    // this throws std::logic_error.
    CmArchiveTableReadCursor(const CmCertificate& certificate, ImArchiveTableBrowseSupport& archives,
                             ImTableSource& tables, CmTable& liveTable, std::unique_ptr<CmTableReadCursor> inner,
                             const SmRecordedSpan& recorded = {});
    ~CmArchiveTableReadCursor() override;
    CmArchiveTableReadCursor(const CmArchiveTableReadCursor&) = delete;
    CmArchiveTableReadCursor& operator=(const CmArchiveTableReadCursor&) = delete;

    void Open(const CmNameMap<CmTableColumn*>& columns) override;
    void Close() override;
    bool IsOpen() const override { return mOpen; }
    void Deactivate() override;

    CmTimeStamp GetCurrentTimeStamp() const override { return mCurrent; }
    NmInterface::SmCursorPlace GetPlace() const override {
        return {mCurrent, mCurrentTable.recordingPlace, mSearchedAt};
    }
    CmColumnId GetColumnId(const std::string& name) const override;
    bool MoveFirst(CmColumnId column) override;
    bool MoveLast(CmColumnId column) override;
    // These two report their failures with the code MoveNext, which clients expect.
    bool MovePrevious(CmColumnId column) override;
    bool MoveTo(CmColumnId column, CmTimeStamp time, SmMoveMode mode) override;
    bool MoveNext(CmColumnId column) override;
    CmTimeSlice GetTimeSlice(CmColumnId column) override;
    std::uint32_t GetNumberOfSubRecords(CmColumnId column) override;
    void GetRecords(std::span<const CmColumnId> columns, std::span<SmRecordRequest> requests) override;
    SmColumnKind GetColumnType(CmColumnId column) const override;
    void GetColumnNamesOfType(SmColumnKind kind, std::list<std::string>& names) const override {
        mInner->GetColumnNamesOfType(kind, names);
    }

private:
    template <class Work>
    auto WithColumn(const std::string& location, CmColumnId id, CmTableReadCursorError::SmCode code,
                    const char* message, const Work& work);
    template <class Work>
    auto RepeatAfterSplits(CmColumnWalker& column, const Work& work);
    void CheckStateIsOpenActive() const;
    void CheckColumnId(CmColumnId id) const;
    bool AfterMove(CmColumnId moved, std::optional<CmTimeStamp> time);
    bool GetRecord(CmColumnWalker& column, SmRecordRequest& request);
    bool GetSignature(CmColumnWalker& column, const CmColumnWalker* moved, SmRecordRequest& request);

    const CmCertificate& mCertificate;
    ImArchiveTableBrowseSupport& mArchives;
    CmTable& mLiveTable;
    const std::string mLiveName;
    const std::unique_ptr<CmTableReadCursor> mInner;
    NmThread::CmReadWriteLock& mBrowseLock;
    std::atomic<bool> mActive{true};
    // Only the cursor's owner touches these.
    CmOpenTableCache mCache;
    bool mOpen = false;
    const SmRecordedSpan mRecorded;
    CmTimeStamp mCurrent;
    SmTableKey mCurrentTable;                                    // Where the last move has ended.
    CmTimeStamp mSearchedAt{NmTimeStamp::SmStampKind::Maximum};  // See SmCursorPlace.
    std::optional<CmColumnId> mMovedColumn;                      // The column of the last move.
    std::vector<std::unique_ptr<CmColumnWalker>> mColumns;       // Indexed by id.
};

}  // namespace NmDatabase
