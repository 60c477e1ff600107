// Follows one column through a live table and its archives, on behalf of an archive cursor.
//
// The walker borrows a column cursor in the one table where it currently is. It is "positioned" at a time while that
// cursor is usable and points at a record that contains the time; only then can it step instead of searching. A move
// returns the time at which the archive cursor is afterwards, or nothing if there is no such record.
//
// If the system's clock is set back during a recording, the next table covers times of the previous one. In an ordinary
// column, the walker then looks for the nearest record in all tables that overlap. Only MoveLast keeps to the newest
// table, because its last record is the latest one that was recorded.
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
    CmTableReadCursor& live;
    ImArchiveTableBrowseSupport& archives;
    CmOpenTableCache& cache;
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

private:
    using CmNames = std::vector<std::string>;

    // A record as one table holds it.
    struct SmPiece {
        CmTimeSlice slice;
        std::uint64_t metaData = 0;
        bool mayBeCut = false;  // It is the first or the last record of a state column.
    };

    template <class Move>
    bool MoveInTable(const Move& move);
    bool EnsurePositioned(CmTimeStamp time);
    void RequireRecord(CmTimeStamp time);
    std::string SelectTable(CmTimeStamp time, SmMoveMode mode) const;
    bool Seek(CmTimeStamp time, SmMoveMode mode);
    bool SeekInAllTables(CmTimeStamp time, SmMoveMode mode);
    std::string GetTableInRange(const CmTimeSlice& range, SmSearchFrom from, const CmNames& except) const;
    bool IsOverlapped(const CmTimeSlice& range) const;
    CmTimeSlice GetJoinedSlice() const;
    CmTimeSlice GetAdjacentSlice(CmTimeStamp begin, SmMoveMode direction) const;

    const SmTimeLine mTimeLine;
    const std::string mName;
    const SmColumnKind mKind;
    SmOpenTableCursor mHandle;
    bool mPositioned = false;
    bool mOverlapped = false;  // At the last search, another table had records from the time of this one.
    SmPiece mPiece;            // The record that the last successful move reached.
};

}  // namespace NmDatabase
