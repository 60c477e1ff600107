// The archives of one live table in the order of their begin, and the searches by time over them.
//
// Archives may overlap, so their ends are not sorted. Each slot therefore carries the greatest end up to that slot,
// which lets every search start by bisection. The searches return null if no archive qualifies.
//
// What takes a walk over all archives is kept: their playing order, and an index for each column that needs one. A
// change drops both, and the next search that needs one makes it again.
//
// Not thread-safe, not even for searches. The timeline borrows the archives. Nothing throws.
#pragma once

#include <cstddef>
#include <cstdint>
#include <list>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "Database/ArchiveMap/ArchiveColumnIndex.h"
#include "Database/ArchiveMap/ArchiveTable.h"
#include "Database/TableRegistry/ArchiveTableBrowseSupport.h"

namespace NmDatabase {

class CmArchiveTimeline {
public:
    using CmTimeSlice = NmTimeStamp::CmTimeSlice;
    using CmTimeStamp = NmTimeStamp::CmTimeStamp;
    using CmArchives = std::vector<SmArchiveTable*>;

    // The archive's slice must be valid. It is placed after those with the same begin.
    void Add(SmArchiveTable& archive);
    void Remove(const SmArchiveTable& archive);
    const CmArchives& GetAll() const { return mArchives; }
    // Returns null for the first one.
    const SmArchiveTable* GetPrevious(const SmArchiveTable& archive) const;
    CmArchives GetOverlapping(const CmTimeSlice& slice) const;

    // --- Searches among the archives in which the column holds data ---

    const SmArchiveTable* FindFirst(std::string_view column) const;
    const SmArchiveTable* FindLast(std::string_view column) const;
    // With `skipContinuations`, these two pass over an archive that only continues its neighbour's record.
    const SmArchiveTable* FindNext(std::string_view column, bool skipContinuations, CmTimeStamp time) const;
    const SmArchiveTable* FindPrevious(std::string_view column, bool skipContinuations, CmTimeStamp time) const;
    const SmArchiveTable* FindAtOrBefore(std::string_view column, CmTimeStamp time) const;
    const SmArchiveTable* FindAtOrAfter(std::string_view column, CmTimeStamp time) const;
    // Also returns null if the live table's first record is nearer. At equal distance the later table wins.
    const SmArchiveTable* FindNearest(std::string_view column, CmTimeStamp time, const CmTimeSlice& liveRecord) const;
    // Returns the first or the last one in which a record may begin in the range, apart from those named and
    // their copies.
    const SmArchiveTable* FindInRange(std::string_view column, const CmTimeSlice& range, SmSearchFrom from,
                                      const std::vector<std::string>& except) const;
    // Joins the pieces into which splits have cut the record that has the meta data and contains the time. The last two
    // arguments describe the live table's first record. Returns an invalid slice if there is no such record.
    CmTimeSlice JoinRecord(std::string_view column, CmTimeStamp time, std::uint64_t metaData,
                           const CmTimeSlice& liveRecord, std::uint64_t liveMetaData) const;

    // Returns true if one archive was copied from the other. Until a move to another bank is complete there are both,
    // and they stay if the system is killed then. Thinning drops pictures, but never the first one, and no sequences.
    static bool AreCopies(const SmArchiveTable& a, const SmArchiveTable& b);

    // See ImArchiveTableBrowseSupport. A null `archive` stands for the live table.
    SmPlayedTable FindEndOfPlayingOrder(std::string_view column, SmPlayDirection direction,
                                        const SmLivePlace& live) const;
    SmPlayedTable FindNeighbourInPlayingOrder(std::string_view column, const SmArchiveTable* archive,
                                              SmPlayDirection direction, const SmLivePlace& live) const;

    // --- The archives that meet a range, with a neighbour at each end of the range that no archive covers ---

    // If the range meets no archive, the result is empty.
    CmArchives GetAroundOverlap(const CmTimeSlice& range) const;
    // This one takes the archives' slices, and also returns the neighbours of a range that meets none.
    static std::vector<CmTimeSlice> SelectSlicesAround(const std::vector<CmTimeSlice>& slices,
                                                       const CmTimeSlice& range);

private:
    using CmPositions = CmArchiveColumnIndex::CmPositions;

    bool IsNamed(const SmArchiveTable& archive, const std::vector<std::string>& names) const;
    // Returns the number of archives that begin at or before the time.
    std::size_t CountBegunBy(CmTimeStamp time) const;
    // Returns the index of the first archive that ends at or after the time.
    std::size_t FindFirstReaching(CmTimeStamp time) const;
    // Returns the number of archives if this one is missing.
    std::size_t FindPosition(const SmArchiveTable& archive) const;
    // These look from the index on, and before the index.
    template <class Predicate>
    std::size_t SearchForward(std::size_t from, std::string_view column, const Predicate& matches) const;
    template <class Predicate>
    std::size_t SearchForward(const CmPositions& positions, std::size_t from, std::string_view column,
                              const Predicate& matches) const;
    template <class Predicate>
    std::size_t SearchBackward(std::size_t before, std::string_view column, const Predicate& matches) const;
    template <class Predicate>
    std::size_t SearchBackward(const CmPositions& positions, std::size_t before, std::string_view column,
                               const Predicate& matches) const;
    const SmArchiveTable* At(std::size_t index) const { return index < mArchives.size() ? mArchives[index] : nullptr; }
    void OnChange(std::size_t from);
    const CmArchiveColumnIndex& GetIndex(std::string_view column) const;

    // Where a sequence begins or ends, with its meta data. Both are the same on either side of a split.
    using CmSequencePoint = std::pair<CmTimeStamp, std::uint64_t>;
    // What one write cursor has recorded: a run of archives of which each continues the sequence of the one before it.
    struct SmRecording {
        CmTimeSlice slice;
        CmTimeStamp recordingTime;  // Of the first archive.
    };
    struct SmPlayedArchive {
        const SmArchiveTable* archive = nullptr;
        std::size_t number = 0;     // In the order of begin, without the copies.
        std::size_t recorded = 0;   // In the order in which they were recorded.
        std::size_t recording = 0;  // The number of its recording.
    };

    void RequirePlayingOrder(const SmLivePlace& live) const;
    // The live table is treated as an archive that was recorded last. `live` receives the number of its recording.
    std::vector<SmRecording> FindRecordings(const SmLivePlace& place, std::size_t& live) const;
    static std::vector<std::size_t> RankRecordings(const std::vector<SmRecording>& recordings);
    SmPlayedTable FindPlayed(std::string_view column, std::size_t position, SmPlayDirection direction,
                             const SmPlayedTable& live) const;
    SmPlayedTable FindRecordedAfter(std::string_view column, const SmPlayedArchive& played,
                                    const SmPlayedTable& live) const;

    CmArchives mArchives;
    std::vector<CmTimeStamp> mGreatestEnds;
    // These are empty until they are needed after a change.
    mutable std::vector<SmPlayedArchive> mPlayingOrder;  // Of copies, it has only the fullest one.
    mutable std::vector<std::size_t> mPlayingPlaces;     // For each archive, the place in mPlayingOrder.
    mutable std::size_t mAfterLive = 0;  // The place of the archive that is played after the live table.
    // For which the order was made.
    mutable CmSequencePoint mLiveBegin;
    mutable CmTimeStamp mLiveEnd;
    mutable std::list<CmArchiveColumnIndex> mIndexes;
};

}  // namespace NmDatabase
