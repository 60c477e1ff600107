// The order in which the tables of one camera are played, alone or together with those of another one.
//
// Tables that follow each other without a gap are one recording. Recordings are played whole, in the order of their
// start times, and the live one last.
//
// A cursor keeps the order that it found at its last search, so that it doesn't miss a new recording whose clock was
// set back. Recordings that are newer than the search are late: they are played after the others, in the order in which
// they were recorded.
//
// Not thread-safe. Nothing throws.
#pragma once

#include <cstddef>
#include <vector>

#include "Database/ArchiveMap/ArchiveTable.h"

namespace NmDatabase {

// Until a move to another bank is complete there are two copies of an archive, and they stay if the system is killed
// then. Otherwise, only archives of earlier versions have the same place.
inline bool AreCopies(const SmRecordedTable& a, const SmRecordedTable& b) {
    return a.recordingPlace == b.recordingPlace && a.slice.GetBegin() == b.slice.GetBegin();
}

class CmPlayingOrder {
public:
    using CmTimeSlice = NmTimeStamp::CmTimeSlice;
    using CmTimeStamp = NmTimeStamp::CmTimeStamp;

    // Call this for each archive, in the order in which they were recorded. Returns its place among them, which is also
    // that of a copy.
    SmPlayingPlace Add(const SmRecordedTable& archive);
    // Call this when all archives are known. See SmCursorPlace::searchedAt. The slice is invalid if the live table has
    // no records.
    void SetLive(CmTimeStamp recordingPlace, const CmTimeSlice& slice, CmTimeStamp searchedAt);

    // These return where a table is played. The argument is what Add has returned.
    SmPlayingPlace GetPlace(SmPlayingPlace place) const;
    SmPlayingPlace GetPlaceOfLive() const { return GetPlace({mArchives, mLive}); }
    // Equal for two cursors with the same order.
    std::pair<std::size_t, std::size_t> GetLate() const { return {mFirstLate, mLive}; }
    bool IsCovered(std::size_t recording, CmTimeStamp time) const;

private:
    struct SmRecording {
        CmTimeStamp recordingPlace;  // That of its first table.
        CmTimeSlice slice;
        std::size_t rank;  // In the order of their start times.
    };

    std::size_t CountRecordedBy(CmTimeStamp recordingPlace) const;
    // Late recordings are played after all others. The live one is always late.
    bool IsLate(std::size_t recording) const { return mFirstLate <= recording && recording <= mLive; }

    std::vector<SmRecording> mRecordings;  // In the order in which they were recorded, without the live table.
    std::vector<std::size_t> mEarlier;     // Those of them that begin before an older one.
    CmTimeStamp mLatestBegin{NmTimeStamp::SmStampKind::Minimum};
    std::size_t mArchives = 0;
    SmRecordedTable mLast;  // Of the archives.
    bool mIsRanked = false;
    CmTimeSlice mLiveSlice;
    // The recordings from the first late one to the live one are late.
    std::size_t mFirstLate = 0, mLive = 0;
};

}  // namespace NmDatabase
