#include "Database/ArchiveMap/ArchiveTimeline.h"

#include <algorithm>
#include <iterator>
#include <tuple>

using NmTimeStamp::CmTimeSlice;
using NmTimeStamp::CmTimeStamp;

namespace NmDatabase {
namespace {

// Costs little if the elements are in order already, as they nearly always are.
template <class Elements, class Less>
void SortIfNeeded(Elements& elements, const Less& less) {
    if (!std::is_sorted(elements.begin(), elements.end(), less))
        std::stable_sort(elements.begin(), elements.end(), less);
}

// Until a move to another bank is complete there are two copies of an archive, and they stay if the system is killed
// then. No two archives of a camera have the same age otherwise.
bool AreCopies(const SmArchiveTable* a, const SmArchiveTable* b) {
    return a->recordingTime == b->recordingTime && a->slice.GetBegin() == b->slice.GetBegin();
}

// Returns true if there is no gap between a table and the one that was recorded next.
bool IsContinued(const CmTimeSlice& table, const CmTimeSlice& next) {
    return next.GetBegin() <= table.GetEnd() + LongestInterval && table.GetEnd() <= next.GetBegin() + LongestInterval;
}

}  // namespace

void CmArchiveTimeline::Add(SmArchiveTable& archive) {
    const std::size_t index = CountBegunBy(archive.slice.GetBegin());
    mArchives.insert(mArchives.begin() + static_cast<std::ptrdiff_t>(index), &archive);
    mGreatestEnds.insert(mGreatestEnds.begin() + static_cast<std::ptrdiff_t>(index), archive.slice.GetEnd());
    OnChange(index);
}

void CmArchiveTimeline::Remove(const SmArchiveTable& archive) {
    const std::size_t index = FindPosition(archive);
    if (index == mArchives.size()) return;
    mArchives.erase(mArchives.begin() + static_cast<std::ptrdiff_t>(index));
    mGreatestEnds.erase(mGreatestEnds.begin() + static_cast<std::ptrdiff_t>(index));
    OnChange(index);
}

const SmArchiveTable* CmArchiveTimeline::GetPrevious(const SmArchiveTable& archive) const {
    const std::size_t index = FindPosition(archive);
    return index == 0 ? nullptr : mArchives[index - 1];
}

// Call this after an archive has been added or removed at the index.
void CmArchiveTimeline::OnChange(std::size_t from) {
    ++mRevision;
    mPlayed.clear();
    mColumns.clear();
    for (std::size_t i = from; i < mArchives.size(); ++i) {
        const CmTimeStamp end = mArchives[i]->slice.GetEnd();
        const CmTimeStamp greatest = i == 0 ? end : std::max(mGreatestEnds[i - 1], end);
        if (i != from && mGreatestEnds[i] == greatest) break;  // So the rest has not changed either.
        mGreatestEnds[i] = greatest;
    }
}

std::size_t CmArchiveTimeline::CountBegunBy(CmTimeStamp time) const {
    const auto end = std::partition_point(mArchives.begin(), mArchives.end(), [time](const SmArchiveTable* each) {
        return each->slice.GetBegin() <= time;
    });
    return static_cast<std::size_t>(end - mArchives.begin());
}

std::size_t CmArchiveTimeline::FindFirstReaching(CmTimeStamp time) const {
    return static_cast<std::size_t>(std::lower_bound(mGreatestEnds.begin(), mGreatestEnds.end(), time) -
                                    mGreatestEnds.begin());
}

std::size_t CmArchiveTimeline::FindPosition(const SmArchiveTable& archive) const {
    for (std::size_t i = CountBegunBy(archive.slice.GetBegin()); i-- > 0;) {
        if (mArchives[i] == &archive) return i;
        if (mArchives[i]->slice.GetBegin() != archive.slice.GetBegin()) break;
    }
    return mArchives.size();
}

CmArchiveTimeline::CmArchives CmArchiveTimeline::GetOverlapping(const CmTimeSlice& slice) const {
    CmArchives result;
    for (std::size_t i = FindFirstReaching(slice.GetBegin()), end = CountBegunBy(slice.GetEnd()); i < end; ++i)
        if (mArchives[i]->slice.Overlaps(slice)) result.push_back(mArchives[i]);
    return result;
}

// --- Playing ---

const CmColumnTimeline& CmArchiveTimeline::Browse(const SmBrowsedColumn& column) {
    mLiveSlice = column.liveSlice;
    mLiveAge = column.liveAge;
    if (mPlayed.empty() || mLivePlace.recording != FindRecordingOfLive()) OrderForPlaying();
    mFirstLate = FindFirstLate(column.searchedAt);
    std::list<CmColumnTimeline>& columns = mColumns[mFirstLate];
    auto found = std::find_if(columns.begin(), columns.end(), [&](const auto& each) { return each.IsOf(column); });
    if (found == columns.end()) found = columns.emplace(found, GetPlayed(), column);
    found->SetLive(column, GetPlaceOfLive());
    return *found;
}

bool CmArchiveTimeline::IsCovered(std::size_t recording, CmTimeStamp time) const {
    const CmTimeSlice archived = recording < mRecordings.size() ? mRecordings[recording].slice : CmTimeSlice();
    return (recording == mLivePlace.recording ? archived.Unite(mLiveSlice) : archived).Contains(time);
}

// After a split, an empty live table continues with the recording before it, until its first record says otherwise.
std::size_t CmArchiveTimeline::FindRecordingOfLive() const {
    // Archives that came from another camera can be newer than the live table.
    const auto next = std::ranges::upper_bound(mRecordings, mLiveAge, {}, &SmRecording::age);
    if (next == mRecordings.begin()) return mRecordings.size();
    const auto last = std::prev(next);
    const bool continues = mLiveSlice.IsValid() ? IsContinued(last->slice, mLiveSlice) : next == mRecordings.end();
    return static_cast<std::size_t>((continues ? last : mRecordings.end()) - mRecordings.begin());
}

// Returns the same for all searches since which no recording has moved.
std::size_t CmArchiveTimeline::FindFirstLate(CmTimeStamp searchedAt) const {
    if (searchedAt >= mLiveAge) return NoRecording;
    const auto next = std::ranges::upper_bound(mRecordings, searchedAt, {}, &SmRecording::age);
    const auto wasLive = static_cast<std::size_t>(std::max(next - mRecordings.begin(), std::ptrdiff_t{1}) - 1);
    const auto moved = std::ranges::lower_bound(mEarlier, wasLive);
    return moved == mEarlier.end() || *moved >= mLivePlace.recording ? NoRecording : *moved;
}

SmTablePlace CmArchiveTimeline::GetPlace(SmTablePlace place) const {
    const bool isLate = mFirstLate <= place.recording && place.recording <= mLivePlace.recording;
    if (isLate) place.number += (place.recording + 1) * (mPlayed.size() + 1);
    return place;
}

std::vector<SmPlacedArchive> CmArchiveTimeline::GetPlayed() const {
    std::vector<SmPlacedArchive> played;
    for (const SmArchiveTable* const archive : mPlayed) played.push_back({archive, GetPlace(*archive)});
    SortIfNeeded(played, [](const auto& a, const auto& b) { return a.place.number < b.place.number; });
    return played;
}

CmArchiveTimeline::CmArchives CmArchiveTimeline::GetRecorded() const {
    CmArchives recorded = mArchives;
    SortIfNeeded(recorded, [](const SmArchiveTable* a, const SmArchiveTable* b) {
        // A backup can end earlier, and other copies have been thinned.
        return std::tuple(a->recordingTime, a->slice.GetBegin(), b->slice.GetEnd(), b->size) <
               std::tuple(b->recordingTime, b->slice.GetBegin(), a->slice.GetEnd(), a->size);
    });
    return recorded;
}

void CmArchiveTimeline::OrderForPlaying() {
    const CmArchives recorded = GetRecorded();
    mPlayed = recorded;
    mPlayed.erase(std::unique(mPlayed.begin(), mPlayed.end(), AreCopies), mPlayed.end());
    mRecordings.clear();
    mEarlier.clear();
    mColumns.clear();
    CmTimeStamp latest(NmTimeStamp::SmStampKind::Minimum);
    for (SmArchiveTable* const archive : mPlayed) {
        const CmTimeSlice slice = archive->GetMediaSlice();
        if (mRecordings.empty() || !IsContinued(mRecordings.back().slice, slice)) {
            if (slice.GetBegin() < latest) mEarlier.push_back(mRecordings.size());
            latest = std::max(latest, slice.GetBegin());
            mRecordings.push_back({archive->recordingTime, slice});
        }
        mRecordings.back().slice.SetEnd(slice.GetEnd());
        archive->place.recording = mRecordings.size() - 1;
    }
    mLivePlace = {mPlayed.size(), FindRecordingOfLive()};

    const auto rank = [this](const SmArchiveTable* archive) {
        const std::size_t recording = archive->place.recording;
        return std::tuple(recording == mLivePlace.recording, mRecordings[recording].slice.GetBegin(), recording);
    };
    SortIfNeeded(mPlayed, [&](const SmArchiveTable* a, const SmArchiveTable* b) { return rank(a) < rank(b); });
    for (std::size_t i = 0; i < mPlayed.size(); ++i) mPlayed[i]->place.number = i;
    for (std::size_t i = 1; i < recorded.size(); ++i)
        if (AreCopies(recorded[i - 1], recorded[i])) recorded[i]->place = recorded[i - 1]->place;
}

}  // namespace NmDatabase
