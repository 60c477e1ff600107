// A read cursor that shows two tables of one camera as one time line. See README.md for the rules.
//
// Only the media column and the sequence column can be merged. The cursor has no position until the first successful
// move, unless it replaces another one. The tables' cursors are borrowed, and nobody else may move them.
//
// A move asks CmPrecedence for the record: each table offers one, clipped by the other, and the nearer one wins. The
// position is that table and the clipped slice. GetRecords also stores the slices of the neighbours, so that the usual
// next step within one table needs no search. Looking at the neighbours or at the other column is itself done with
// moves, after which the position is restored.
//
// Thread-safe: every call holds one lock. Failures throw CmClientTableReadCursorError with the code of the operation.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "Database/Merge/Precedence.h"
#include "Database/TableRegistry/ArchiveTableBrowseSupport.h"
#include "Primitives/Lock/CriticalSection.h"

namespace NmDatabase {

class CmMergeTableReadCursor final : public NmInterface::ImTableReadCursor {
public:
    // The cursors are in order of precedence. Throws std::logic_error unless there are two. See SmRecordedSpan for
    // `start`.
    explicit CmMergeTableReadCursor(std::vector<ImTableReadCursor*> cursors,
                                    const std::optional<NmInterface::SmCursorPlace>& start = {});

    CmTimeStamp GetCurrentTimeStamp() const override;
    NmInterface::SmCursorPlace GetPlace() const override;
    CmColumnId GetColumnId(const std::string& name) const override;
    bool MoveFirst(CmColumnId column) override;
    bool MoveLast(CmColumnId column) override;
    bool MovePrevious(CmColumnId column) override;
    bool MoveNext(CmColumnId column) override;
    bool MoveTo(CmColumnId column, CmTimeStamp time, SmMoveMode mode) override;
    CmTimeSlice GetTimeSlice(CmColumnId column) override;
    std::uint32_t GetNumberOfSubRecords(CmColumnId column) override;
    void GetRecords(std::span<const CmColumnId> columns, std::span<SmRecordRequest> requests) override;
    SmColumnKind GetColumnType(CmColumnId column) const override;
    void GetColumnNamesOfType(SmColumnKind kind, std::list<std::string>& names) const override;

private:
    struct SmColumn {
        std::string name;
        SmMergedColumn role;
        std::vector<CmColumnId> tableIds;  // The column's id in each table's cursor.
    };
    // A merged record and, where they are known and belong to the same table, its neighbours.
    struct SmWindow {
        CmTimeSlice previous, current, next;
    };
    // A move fills the window of its column and empties the other one.
    struct SmPosition {
        std::optional<std::size_t> table;
        SmWindow media, sequence;

        SmWindow& operator[](SmMergedColumn column) { return column == SmMergedColumn::Media ? media : sequence; }
    };

    // Does the work with the lock. Work that uses the guarded members begins with mLock.AssertHeld.
    template <class Work>
    auto Run(const std::string& location, std::uint32_t code, const char* message, const Work& work) const;

    const SmColumn& GetColumn(CmColumnId column) const NM_REQUIRES(mLock);
    const SmColumn& GetColumn(SmMergedColumn role) const NM_REQUIRES(mLock);
    ImTableReadCursor& GetCurrentCursor(std::uint32_t errorCode) const NM_REQUIRES(mLock);
    CmPrecedence& GetPrecedence() NM_REQUIRES(mLock);

    CmTimeSlice FindTimeSlice(SmMergedColumn column) NM_REQUIRES(mLock);
    void FitRecord(SmMergedColumn column, const CmTimeSlice& slice, CmRecord& record) NM_REQUIRES(mLock);
    bool IsAloneSince(const CmTimeSlice& previous, CmTimeStamp time) NM_REQUIRES(mLock);
    bool IsAloneUntil(const CmTimeSlice& next, CmTimeStamp time) NM_REQUIRES(mLock);
    void FindNeighbour(SmMergedColumn column, CmTimeStamp time, SmMoveMode mode, const SmPosition& start,
                       CmTimeSlice& reported, CmTimeSlice& remembered) NM_REQUIRES(mLock);

    // These are in MergeMoves.cpp.
    bool Move(SmMergedColumn column, CmTimeStamp time, SmMoveMode mode) NM_REQUIRES(mLock);
    bool TryCachedMove(SmMergedColumn column, CmTimeStamp time, SmMoveMode mode) NM_REQUIRES(mLock);
    bool StandOn(SmMergedColumn column, const SmMergedRecord& record) NM_REQUIRES(mLock);
    bool SyncCurrentCursor() NM_REQUIRES(mLock);

    const std::vector<ImTableReadCursor*> mCursors;
    const std::optional<NmInterface::SmCursorPlace> mStart;
    mutable NmThread::CmCriticalSection mLock;  // Run takes it.
    // Indexed by merged column id, and filled on demand.
    mutable std::vector<SmColumn> mColumns NM_GUARDED_BY(mLock);
    std::optional<CmPrecedence> mPrecedence NM_GUARDED_BY(mLock);  // Made by the first move.
    SmPosition mPosition NM_GUARDED_BY(mLock);
};

}  // namespace NmDatabase
