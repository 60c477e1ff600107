// Follows one column through a live table and its archives, on behalf of an archive cursor.
//
// The walker borrows a column cursor in the one table where it currently is. It is "positioned" at a time while that
// cursor is usable and points at a record that contains the time; only then can it step instead of searching. A move
// returns the time at which the archive cursor is afterwards, or nothing if there is no such record.
//
// If a clock is set back during a recording, the next table covers times of the previous one. A search by time then
// stays in the current table if that was recording at the time, and otherwise looks for the nearest record in all
// tables that overlap. A step through an ordinary column stays in its table to the end, and goes on in the next one in
// playing order. MoveFirst goes to the begin of that order, and MoveLast to what was recorded last.
//
// Cameras and recorders also repeat the last group of pictures after a reconnection, so that a table begins with a copy
// of the end of the one before it. Only the longer copy is played.
//
// It holds a column's lock only around calls of that column, never while it asks the archive map or the cache.
// Not thread-safe. Errors of the tables pass through, also those caused by a concurrent split or deletion.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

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
    std::string sequenceColumn;  // Empty if the live table has none.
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
    void SwitchTable(const std::string& table);
    void Unposition() { mPositioned = false; }
    // For a move along another column: stays positioned only if a search for the time would find the same record.
    void UnpositionUnlessAt(CmTimeStamp time);
    // Call this when a move is complete. The walker then finds back to the record, also if a split has moved it.
    void KeepPlace() { mPlace = mPiece.slice; }

    CmMoveResult MoveFirst();
    CmMoveResult MoveLast();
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
    // Goes to the record nearest to the time. Returns false if no table has a record.
    bool EnsurePositioned(CmTimeStamp time);

private:
    using CmNames = std::vector<std::string>;

    // A record as one table holds it.
    struct SmPiece {
        CmTimeSlice slice;
        std::uint64_t metaData = 0;
        bool mayBeCut = false;  // It is the first or the last record of a state column.
    };

    // The records of the current table that are played. Those outside are shorter copies of records in other tables.
    struct SmPlayedPart {
        std::optional<CmTimeStamp> earlierCopyEnd;  // Records that end by then are left out.
        std::optional<CmTimeStamp> laterCopyBegin;  // Records that begin from then on are left out.
        std::string earlierCopy, laterCopy;         // The tables that have them.
    };

    template <class Move>
    bool MoveInTable(const Move& move);
    void RequireRecord(CmTimeStamp time);
    bool ReadCurrentRecord(CmTimeStamp time, SmRecordRequest& request);
    std::string SelectTable(CmTimeStamp time, SmMoveMode mode) const;
    bool Seek(CmTimeStamp time, SmMoveMode mode);
    bool SeekInAllTables(CmTimeStamp time, SmMoveMode mode);
    bool SeekInCurrentRecording(CmTimeStamp time, SmMoveMode mode);
    bool SeekInCurrentTable(CmTimeStamp time, SmMoveMode mode);
    std::string GetTableInRange(const CmTimeSlice& range, SmSearchFrom from, const CmNames& except) const;
    bool IsOverlapped(const CmTimeSlice& range) const;
    CmTimeSlice GetJoinedSlice() const;
    CmTimeSlice GetAdjacentSlice(CmTimeStamp begin, SmMoveMode direction);

    bool ReturnToPlace();
    CmMoveResult Play(CmTimeStamp current, SmPlayDirection direction);
    CmMoveResult EnterTable(std::optional<SmPlayedTable> table, CmTimeStamp current, SmPlayDirection direction);
    std::optional<SmPlayedTable> GetNeighbour(const std::string& table, SmPlayDirection direction) const;
    bool IsLatest(const std::string& table) const;
    bool IsPlayed(const CmTimeSlice& record);
    bool LeaveShorterCopy(CmTimeStamp time, SmMoveMode mode);
    bool IsRecordedTwice() const;
    SmPlayedPart FindPlayedPart() const;
    bool IsRepeated(const SmPlayedTable& earlier, const SmPlayedTable& later) const;
    bool HaveSamePicture(const SmPlayedTable& first, const SmPlayedTable& second, CmTimeStamp time) const;

    const SmTimeLine mTimeLine;
    const std::string mName;
    const SmColumnKind mKind;
    SmOpenTableCursor mHandle;
    bool mPositioned = false;
    SmPiece mPiece;                           // The record that the last successful move reached.
    CmTimeSlice mPlace;                       // The record at which the last complete move ended.
    std::optional<SmPlayedPart> mPlayedPart;  // Of the current table, once it is needed.
    bool mFollows = false;                    // The walker has reached the end of all that was recorded.
};

}  // namespace NmDatabase
