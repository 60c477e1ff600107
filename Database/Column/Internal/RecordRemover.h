// Removes records from a column, in two steps.
//
// The constructor only reads. It finds the records that go, derives the new edges of blocks and runs from the records
// that stay, and checks the indexes against the block files wherever bytes will be cut. Execute then cuts each affected
// block file once and rewrites each affected secondary table once.
//
// Hold the column's lock from the constructor to Execute. Contradictions throw NmError::CmIntegrityError.
#pragma once

#include <cstddef>
#include <cstdint>
#include <map>
#include <optional>
#include <span>
#include <vector>

#include "Database/Column/Internal/ColumnData.h"
#include "Database/Column/TableColumn.h"

namespace NmDatabase {

// Whether the indexes have just been repaired in full.
enum class SmIndexTrust { Unknown, Repaired };

class CmRecordRemover {
public:
    using CmTimeSlice = NmTimeStamp::CmTimeSlice;

    // A record goes if it lies inside one of the slices. They are in time order and at most touch each other.
    CmRecordRemover(CmColumnData& data, std::span<const CmTimeSlice> slices, const SmRemoval& removal,
                    SmIndexTrust trust);

    bool RemovesRecords() const { return mRemovedRecords != 0; }
    bool ChangesAnything() const NM_REQUIRES(ColumnLock) { return RemovesRecords() || FindRestamp().has_value(); }
    // Needs the indexes open for writing, and no other open file.
    void Execute() NM_REQUIRES(ColumnLock);

private:
    // Removed records that are neighbours in their block file.
    struct SmGap {
        SmSecondaryEntry first;
        SmSecondaryEntry last;
        std::uint32_t removedBytes = 0;  // In this gap and all earlier ones of the block.
    };
    struct SmBlockPlan {
        std::vector<SmGap> gaps;
        CmTimeSlice kept;
        std::uint32_t endOffset = 0;
    };
    struct SmRunPlan {
        std::uint64_t removed = 0;
        bool losesFirst = false;
        bool losesLast = false;
        // Among the records that were visited.
        CmTimeSlice firstKept;
        CmTimeSlice lastKept;
    };
    struct SmRestamp {
        SmColumnEnd end;
        CmTimeSlice slice;
    };

    bool IsSelected(const SmColumnSlice& run) const { return run.committed ? mRemoval.committed : mRemoval.buffered; }
    bool Goes(const CmTimeSlice& record, const SmColumnSlice& run) const;
    void VisitTables(const CmTimeSlice& span) NM_REQUIRES(ColumnLock);
    void VisitRestOfBlock(SmColumnEnd end, std::uint32_t block) NM_REQUIRES(ColumnLock);
    void Visit(const SmSecondaryEntry& record) NM_REQUIRES(ColumnLock);
    void CheckPlans() NM_REQUIRES(ColumnLock);
    bool HidesRecords(std::uint32_t number, const SmBlockPlan& block) const;
    std::optional<SmRestamp> FindRestamp() const NM_REQUIRES(ColumnLock);

    void CutBlocks();
    // Returns the number of records removed.
    std::uint32_t RewriteTable(std::size_t primaryIndex);
    void UpdateRuns() NM_REQUIRES(ColumnLock);

    CmColumnData& mData;
    CmColumnFiles& mFiles;
    const std::span<const CmTimeSlice> mSlices;
    const SmRemoval mRemoval;
    const SmIndexTrust mTrust;
    // The primary entries that were visited.
    std::size_t mTablesBegin = 0;
    std::size_t mTablesEnd = 0;
    std::map<std::uint32_t, SmBlockPlan> mBlocks;
    std::map<std::size_t, SmRunPlan> mRuns;
    std::uint64_t mRemovedRecords = 0;
};

}  // namespace NmDatabase
