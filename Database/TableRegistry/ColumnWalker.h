// Follows one column through a live table and its archives, on behalf of an archive cursor.
//
// The walker borrows a column cursor in the one table where it currently is. It is "positioned" at a time while that
// cursor is usable and points at a record that contains the time; only then can it step instead of searching. A move
// returns the time at which the archive cursor is afterwards, or nothing if there is no such record.
//
// A step goes through the tables in playing order. A search by time stays in the recording where the cursor is, if that
// covers the time; otherwise the nearest record of all tables wins. ArchiveTableBrowseSupport.h says what a recording
// is.
//
// It holds a column's lock only around calls of that column, never while it asks the archive map or the cache.
// Not thread-safe. Errors of the tables pass through, also those caused by a concurrent split or deletion.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "Database/Table/Table.h"
#include "Database/Table/TableReadCursor.h"
#include "Database/TableRegistry/ArchiveTableBrowseSupport.h"
#include "Database/TableRegistry/OpenTableCache.h"

namespace NmDatabase {

// What the walkers of one archive cursor share.
struct SmTimeLine {
    const std::string& liveName;
    const CmTable& liveTable;
    CmTableReadCursor& live;
    ImArchiveTableBrowseSupport& archives;
    CmOpenTableCache& cache;
    SmRecordedSpan recorded;
    const NmTimeStamp::CmTimeStamp& currentTime;
    const SmTableKey& currentTable;              // Where the last complete move has ended. Without a name at first.
    const NmTimeStamp::CmTimeStamp& searchedAt;  // See SmCursorPlace.
    // Empty if the live table has none.
    std::string sequenceColumn = {}, mediaColumn = {};
};

class CmColumnWalker {
public:
    using CmTimeSlice = NmTimeStamp::CmTimeSlice;
    using CmTimeStamp = NmTimeStamp::CmTimeStamp;
    using CmMoveResult = std::optional<CmTimeStamp>;

    CmColumnWalker(const SmTimeLine& timeLine, std::string name, SmColumnKind kind);
    ~CmColumnWalker();
    CmColumnWalker(const CmColumnWalker&) = delete;
    CmColumnWalker& operator=(const CmColumnWalker&) = delete;

    const std::string& GetName() const { return mName; }
    SmColumnKind GetKind() const { return mKind; }
    // The table where the walker currently is. All members are null at first.
    const SmOpenTableCursor& GetHandle() const { return mHandle; }
    SmTableKey GetTable() const { return {mHandle.table->GetName(), mRecordingPlace}; }
    void SwitchTable(const SmTableKey& table);
    // Throws CmTableError::DoesNotExist if another process has moved or deleted the current table.
    void CheckTableExists() const;
    void Unposition() { mPositioned = false; }
    // For a move along another column: stays positioned only if a search for the time would find the same record.
    void UnpositionUnlessAt(CmTimeStamp time);
    // Call this when a move is complete. The walker then finds back to the record, also if a split has moved it.
    // The arguments receive what SmTimeLine says of them.
    void KeepPlace(SmTableKey& currentTable, CmTimeStamp& searchedAt);

    // From the beginning forward, or from the end backward.
    CmMoveResult Start(SmPlayDirection direction);
    CmMoveResult MoveTo(CmTimeStamp time, SmMoveMode mode);
    // The direction is Before or After.
    CmMoveResult Step(CmTimeStamp current, SmMoveMode direction);

    // These first go to the record nearest to the time. The first two throw if no table has a record.
    CmTimeSlice GetTimeSlice(CmTimeStamp time);
    std::uint32_t GetNumberOfSubRecords(CmTimeStamp time);
    // Returns false, and leaves the request alone, if that record does not contain the time.
    bool GetRecord(CmTimeStamp time, SmRecordRequest& request);
    // The same, but for the record that `other` has in its current table. If that does not contain the time, this
    // returns false.
    bool GetRecordBeside(const CmColumnWalker& other, CmTimeStamp time, SmRecordRequest& request);
    // Returns the records in the current table of `other` that overlap the given one, which can be null.
    std::vector<CmTimeSlice> FindOverlapping(const CmColumnWalker& other, const CmRecord* record);
    // Goes to the record nearest to the time. Returns false if no table has a record.
    bool EnsurePositioned(CmTimeStamp time);

private:
    // A record as one table holds it.
    struct SmPiece {
        CmTimeSlice slice;
        CmTimeStamp recordingPlace;  // The table's.
        bool mayBeCut = false;       // It is the first or the last record of a state column.
    };

    // For a question to the archive map. It is the same object each time, with what the live table holds now.
    const SmBrowsedColumn& Describe();
    template <class Move>
    bool MoveInTable(const Move& move);
    // Also returns false if the record does not contain the time.
    template <class Move>
    bool MoveToRecordAt(CmTimeStamp time, const Move& move);
    // Reads the slice again, because the record may have grown or gone.
    bool IsStillAt(CmTimeStamp time);
    bool SeekInCurrentTable(CmTimeStamp time, SmMoveMode mode);
    bool Seek(CmTimeStamp time, SmMoveMode mode);
    bool SeekAmong(const std::vector<SmPlayedTable>& tables, CmTimeStamp time, SmMoveMode mode);
    bool GoBeside(CmTimeStamp time);
    bool GoToTableOf(const CmColumnWalker& other);
    bool IsBeingRecorded(CmTimeStamp time) const;
    bool ReturnToPlace();
    CmMoveResult StepBeside(CmTimeStamp current, SmMoveMode direction);
    CmMoveResult GoOn(SmPlayDirection direction);
    CmMoveResult Enter(SmPlayedTable table, SmPlayDirection direction);
    void GoToBegin();

    void RequireRecord(CmTimeStamp time);
    bool ReadCurrentRecord(CmTimeStamp time, SmRecordRequest& request);
    SmWholeRecord FindWholeRecord();
    CmTimeSlice GetAdjacentSlice(SmMoveMode direction);

    const SmTimeLine mTimeLine;
    const std::string mName;
    const SmColumnKind mKind;
    SmBrowsedColumn mColumn;
    SmOpenTableCursor mHandle;
    CmTimeStamp mRecordingPlace;  // The current table's.
    bool mPositioned = false;
    SmPiece mPiece;  // The record that the last successful move reached.
    SmPiece mPlace;  // The record at which the last complete move ended.
};

}  // namespace NmDatabase
