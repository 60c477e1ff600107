// The archives of one live table in the order of their start times, and in that in which they are played.
//
// Archives may overlap, so their ends are not sorted. Each slot therefore carries the greatest end up to that slot,
// which lets every search start by bisection.
//
// What takes a walk over all archives is kept: their playing order, and a timeline for each column that is browsed. A
// change drops both, and the next question makes them again.
//
// Not thread-safe, not even for searches. The timeline borrows the archives, and sets their places. Nothing throws.
#pragma once

#include <cstddef>
#include <cstdint>
#include <list>
#include <optional>
#include <vector>

#include "Database/ArchiveMap/ArchiveTable.h"
#include "Database/ArchiveMap/ColumnTimeline.h"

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

    // Afterwards, the archives' places are right.
    const CmColumnTimeline& Browse(const SmBrowsedColumn& column);
    // Only after Browse, for the same live table.
    const SmTablePlace& GetPlaceOfLive() const { return mLivePlace; }
    bool IsCovered(std::size_t recording, CmTimeStamp time) const;

private:
    struct SmRecording {
        CmTimeStamp age;  // That of its first table.
        CmTimeSlice slice;
    };

    // Returns the number of archives that begin at or before the time.
    std::size_t CountBegunBy(CmTimeStamp time) const;
    // Returns the index of the first archive that ends at or after the time.
    std::size_t FindFirstReaching(CmTimeStamp time) const;
    // Returns the number of archives if this one is missing.
    std::size_t FindPosition(const SmArchiveTable& archive) const;
    void OnChange(std::size_t from);
    std::size_t FindRecordingOfLive() const;
    void OrderForPlaying();

    CmArchives mArchives;
    std::vector<CmTimeStamp> mGreatestEnds;
    std::uint64_t mRevision = 0;
    // These are empty until they are needed after a change.
    CmArchives mPlayed;                    // In playing order, without copies.
    std::vector<SmRecording> mRecordings;  // In the order in which they were recorded, without the live table.
    std::list<CmColumnTimeline> mColumns;
    // These describe the live table at the last question.
    CmTimeSlice mLiveSlice;
    CmTimeStamp mLiveAge;
    std::optional<CmTimeStamp> mFormerLive;  // See SmRecordedSpan.
    SmTablePlace mLivePlace;
};

}  // namespace NmDatabase
