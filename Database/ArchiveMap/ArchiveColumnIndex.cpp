/*
 * Condenses the archives of a timeline into short lists for one column, in a single pass made by
 * the constructor. The pass notes positions and collects the records at the edges of each archive,
 * which are then sorted and joined. FindRecord relies on that order for its binary search.
 */
#include "Database/ArchiveMap/ArchiveColumnIndex.h"

#include <algorithm>
#include <tuple>

using NmTimeStamp::CmTimeSlice;
using NmTimeStamp::CmTimeStamp;

namespace NmDatabase {
namespace {

// Returns true if both have a piece of the same record and the given archive has nothing else.
bool IsOnlyPiece(const SmArchiveColumnRange& range, const SmArchiveColumnRange& earlier,
                 const SmArchiveColumnRange& later) {
    return range.firstMetaData == range.lastMetaData && earlier.lastMetaData == later.firstMetaData &&
           earlier.last.GetEnd() == later.first.GetBegin();
}

}  // namespace

CmArchiveColumnIndex::CmArchiveColumnIndex(const std::vector<SmArchiveTable*>& archives, std::string_view column)
    : mColumn(column) {
    const SmArchiveColumnRange* previous = nullptr;
    for (std::uint32_t position = 0; position < archives.size(); ++position) {
        const SmArchiveColumnRange* const range = archives[position]->FindColumn(column);
        if (range == nullptr) continue;
        // The previous holder is still the last entry of mEnds, because each holder is first added
        // there. If archive 1 has only the middle of a record that runs from 0 to 2, and those two
        // hold other records too, mBegins and mEnds become 0 and 2.
        if (previous != nullptr && IsOnlyPiece(*previous, *previous, *range)) mEnds.pop_back();
        if (previous == nullptr || !IsOnlyPiece(*range, *previous, *range)) mBegins.push_back(position);
        mEnds.push_back(position);
        mHolders.push_back(position);
        AddPieces(*range);
        previous = range;
    }
    JoinPieces();
}

// Only the first and the last record of an archive can be pieces of one that other archives have too. If both have the
// same meta data, they are the same record.
void CmArchiveColumnIndex::AddPieces(const SmArchiveColumnRange& range) {
    if (range.firstMetaData == range.lastMetaData) {
        mRecords.push_back({range.firstMetaData, range.GetRange()});
    } else {
        mRecords.push_back({range.firstMetaData, range.first});
        mRecords.push_back({range.lastMetaData, range.last});
    }
}

void CmArchiveColumnIndex::JoinPieces() {
    std::sort(mRecords.begin(), mRecords.end(), [](const SmRecord& a, const SmRecord& b) {
        return std::tuple(a.metaData, a.slice.GetBegin()) < std::tuple(b.metaData, b.slice.GetBegin());
    });
    // Compacts in place: count never passes the piece being read. Pieces 10 to 20, 20 to 30 and 40
    // to 50 with equal meta data become 10 to 30 and 40 to 50.
    std::size_t count = 0;
    for (const SmRecord& piece : mRecords) {
        SmRecord* const last = count != 0 ? &mRecords[count - 1] : nullptr;
        if (last != nullptr && last->metaData == piece.metaData && piece.slice.GetBegin() <= last->slice.GetEnd())
            last->slice = last->slice.Unite(piece.slice);
        else
            mRecords[count++] = piece;
    }
    mRecords.resize(count);
    mRecords.shrink_to_fit();
}

CmTimeSlice CmArchiveColumnIndex::FindRecord(std::uint64_t metaData, CmTimeStamp time) const {
    const auto end = std::partition_point(mRecords.begin(), mRecords.end(), [&](const SmRecord& each) {
        return std::tuple(each.metaData, each.slice.GetBegin()) <= std::tuple(metaData, time);
    });
    // Only the last record that begins at or before the time can match, as joined records with
    // equal meta data lie apart.
    if (end == mRecords.begin() || end[-1].metaData != metaData || !end[-1].slice.Contains(time)) return {};
    return end[-1].slice;
}

}  // namespace NmDatabase
