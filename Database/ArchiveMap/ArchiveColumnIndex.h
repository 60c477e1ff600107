// What a timeline remembers about one column of its archives, so that it need not walk over all of them for an answer:
// the archives in which the column holds data, and the records of a state column in one piece.
//
// Splits cut a running record of a state column into pieces, one for each archive. All of them have the same meta data,
// and each begins where the one before it ends.
//
// The index describes the archives that its constructor was given, in their order. It is then constant.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "Database/ArchiveMap/ArchiveTable.h"

namespace NmDatabase {

class CmArchiveColumnIndex {
public:
    using CmTimeSlice = NmTimeStamp::CmTimeSlice;
    using CmTimeStamp = NmTimeStamp::CmTimeStamp;
    // Positions in the timeline, in ascending order.
    using CmPositions = std::vector<std::uint32_t>;

    CmArchiveColumnIndex(const std::vector<SmArchiveTable*>& archives, std::string_view column);

    const std::string& GetColumn() const { return mColumn; }
    const CmPositions& GetHolders() const { return mHolders; }
    // These leave out the holders that have nothing but a piece of a record, and whose neighbour has the one before it
    // or after it.
    const CmPositions& GetBegins() const { return mBegins; }
    const CmPositions& GetEnds() const { return mEnds; }

    // Returns the whole record that has the meta data and contains the time or ends there, or an invalid slice if there
    // is none.
    CmTimeSlice FindRecord(std::uint64_t metaData, CmTimeStamp time) const;

private:
    struct SmRecord {
        std::uint64_t metaData;
        CmTimeSlice slice;
    };

    void AddPieces(const SmArchiveColumnRange& range);
    void JoinPieces();

    const std::string mColumn;
    CmPositions mHolders, mBegins, mEnds;
    std::vector<SmRecord> mRecords;  // Sorted by their meta data and begin.
};

}  // namespace NmDatabase
