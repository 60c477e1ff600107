// The archives of one live table in the order of their start times, and in that in which they are played.
//
// Archives may overlap, so their ends are not sorted. Each slot therefore carries the greatest end up to that slot,
// which lets every search start by bisection.
//
// The playing order and a timeline for each browsed column are cached, because making them takes a walk over all
// archives. Adding or removing an archive clears the cache.
//
// Not thread-safe, not even for searches. The timeline borrows the archives, and sets their places. Nothing throws.
#pragma once

#include <cstddef>
#include <cstdint>
#include <list>
#include <map>
#include <vector>

#include "Database/ArchiveMap/ArchiveTable.h"
#include "Database/ArchiveMap/ColumnTimeline.h"
#include "Database/ArchiveMap/PlayingOrder.h"

namespace NmDatabase {

class CmArchiveTimeline {
public:
    using CmTimeSlice = NmTimeStamp::CmTimeSlice;
    using CmTimeStamp = NmTimeStamp::CmTimeStamp;
    using CmArchives = std::vector<SmArchiveTable*>;

    // The archive's slice must be valid. It is placed after those with the same start.
    void Add(SmArchiveTable& archive);
    void Remove(const SmArchiveTable& archive);
    const CmArchives& GetAll() const { return mArchives; }
    // Rises whenever an archive is added or removed.
    std::uint64_t GetRevision() const { return mRevision; }
    // Returns null for the first one.
    const SmArchiveTable* GetPrevious(const SmArchiveTable& archive) const;
    CmArchives GetOverlapping(const CmTimeSlice& slice) const;

    // Returns the archives in the order in which they were recorded. Of copies, the fullest one comes first.
    CmArchives GetRecorded() const;

    // --- Playing ---

    const CmColumnTimeline& Browse(const SmBrowsedColumn& column);
    // These are for the cursor whose column was browsed last.
    SmPlayingPlace GetPlace(const SmArchiveTable& archive) const { return mOrder.GetPlace(archive.place); }
    SmPlayingPlace GetPlaceOfLive() const { return mOrder.GetPlaceOfLive(); }
    bool IsCovered(std::size_t recording, CmTimeStamp time) const { return mOrder.IsCovered(recording, time); }

private:
    // Returns the number of archives that begin at or before the time.
    std::size_t CountBegunBy(CmTimeStamp time) const;
    // Returns the index of the first archive that ends at or after the time.
    std::size_t FindFirstReaching(CmTimeStamp time) const;
    // Returns the number of archives if this one is missing.
    std::size_t FindPosition(const SmArchiveTable& archive) const;
    void OnChange(std::size_t from);
    void OrderForPlaying();
    std::vector<SmPlacedArchive> GetPlayed() const;

    CmArchives mArchives;
    std::vector<CmTimeStamp> mGreatestEnds;
    std::uint64_t mRevision = 0;
    // These are empty until they are needed after a change.
    CmArchives mPlayed;  // In the order of recording, without copies.
    CmPlayingOrder mOrder;
    std::map<std::pair<std::size_t, std::size_t>, std::list<CmColumnTimeline>> mColumns;  // For each order.
};

}  // namespace NmDatabase
