#include "Database/ArchiveMap/PlayingOrder.h"

#include <algorithm>
#include <numeric>

#include "Primitives/TimeStamp/Recordings.h"

using NmTimeStamp::CmTimeSlice;
using NmTimeStamp::CmTimeStamp;

namespace NmDatabase {
namespace {

// Returns true if there is no gap between a table and the one that was recorded next.
bool IsContinued(const CmTimeSlice& table, const CmTimeSlice& next) {
    return next.GetBegin() <= table.GetEnd() + NmTimeStamp::LongestRecordInterval &&
           table.GetEnd() <= next.GetBegin() + NmTimeStamp::LongestRecordInterval;
}

}  // namespace

SmPlayingPlace CmPlayingOrder::Add(const SmRecordedTable& archive) {
    if (mArchives == 0 || !AreCopies(mLast, archive)) {
        if (mArchives == 0 || !IsContinued(mRecordings.back().slice, archive.slice)) {
            const CmTimeStamp begin = archive.slice.GetBegin();
            if (begin < mLatestBegin) mEarlier.push_back(mRecordings.size());
            mLatestBegin = std::max(mLatestBegin, begin);
            mRecordings.push_back({archive.recordingPlace, archive.slice, 0});
            mIsRanked = false;
        }
        mRecordings.back().slice.SetEnd(archive.slice.GetEnd());
        mLast = archive;
        ++mArchives;
    }
    return {mArchives - 1, mRecordings.size() - 1};
}

std::size_t CmPlayingOrder::CountRecordedBy(CmTimeStamp recordingPlace) const {
    const auto next = std::ranges::upper_bound(mRecordings, recordingPlace, {}, &SmRecording::recordingPlace);
    return static_cast<std::size_t>(next - mRecordings.begin());
}

void CmPlayingOrder::SetLive(CmTimeStamp recordingPlace, const CmTimeSlice& slice, CmTimeStamp searchedAt) {
    if (!std::exchange(mIsRanked, true)) {
        std::vector<std::size_t> order(mRecordings.size());
        std::iota(order.begin(), order.end(), 0);
        if (!mEarlier.empty())
            std::ranges::stable_sort(order, {},
                                     [this](std::size_t each) { return mRecordings[each].slice.GetBegin(); });
        for (std::size_t rank = 0; rank < order.size(); ++rank) mRecordings[order[rank]].rank = rank;
    }
    // After a split, an empty live table continues with the recording before it, until its first record says otherwise.
    // Archives that came from another camera can be newer than the live table.
    mLiveSlice = slice;
    const std::size_t older = CountRecordedBy(recordingPlace);
    const bool continues = older != 0 && (slice.IsValid() ? IsContinued(mRecordings[older - 1].slice, slice)
                                                          : older == mRecordings.size());
    mFirstLate = mLive = continues ? older - 1 : mRecordings.size();
    if (searchedAt >= recordingPlace) return;
    // Recordings that are newer than the search come last. Their start times give the same order, up to the first one
    // that begins before an older recording. So only this one and its successors need to be marked as late.
    const std::size_t wasLive = std::max<std::size_t>(CountRecordedBy(searchedAt), 1) - 1;
    const auto moved = std::ranges::lower_bound(mEarlier, wasLive);
    if (moved != mEarlier.end()) mFirstLate = std::min(mFirstLate, *moved);
}

SmPlayingPlace CmPlayingOrder::GetPlace(SmPlayingPlace place) const {
    const std::size_t rank =
        IsLate(place.recording) ? mRecordings.size() + place.recording : mRecordings[place.recording].rank;
    return {rank * (mArchives + 1) + place.number, place.recording};
}

bool CmPlayingOrder::IsCovered(std::size_t recording, CmTimeStamp time) const {
    const CmTimeSlice archived = recording < mRecordings.size() ? mRecordings[recording].slice : CmTimeSlice();
    return (recording == mLive ? archived.Unite(mLiveSlice) : archived).Contains(time);
}

}  // namespace NmDatabase
