/*
 * Joins slices that touch in time into runs and turns each run into one search result. Both
 * sequencers compare the begin of a new slice with the end of the run so far, and append to the
 * result list that they hold by reference. Finish has to follow the last slice, because it emits
 * the runs that are still open.
 */
#include "Toolkits/MetadataSearch/Results/DataSequencers.h"

#include <Ostrakit/PropertyKeys.h>

#include <utility>

#include "Toolkits/Framework/Data/SearchData.h"
#include "Toolkits/Framework/Properties/Properties.h"

namespace NmToolkit {
namespace {

using NmTimeStamp::CmTimeStamp;

std::unique_ptr<ImData> CreateSearchData(std::int64_t begin, std::int64_t end, const std::string& objectId,
                                         std::int64_t triggerTime) {
    auto properties = std::make_unique<CmPropertySet>();
    properties->SetProperty(PropertyKeys::TriggerTime, new CmUTCTimeProperty(triggerTime));
    return std::make_unique<CmSearchData>(CmTimeStamp(begin), CmTimeStamp(end), objectId, nullptr,
                                          std::move(properties));
}

}  // namespace

void CmDataSequencerNotTracked::Add(CmSlicedData& slice) {
    if (slice.begin != mSequenceEnd) Finish();
    if (mSliceCount == 0) mSequenceBegin = slice.begin;
    mSequenceEnd = slice.end;
    mSecondHalf.push_back({slice.begin, slice.GetObjectId()});
    // Dropping the front at every second slice keeps slice n / 2 there, counted from 0. After 4
    // slices the front is the third one, and after 5 it still is.
    if (++mSliceCount % 2 == 0) mSecondHalf.pop_front();
}

void CmDataSequencerNotTracked::Finish() {
    if (mSliceCount == 0) return;
    const SmCandidate& middle = mSecondHalf.front();
    mResults.push_back(CreateSearchData(mSequenceBegin, mSequenceEnd, middle.objectId, middle.begin));
    mSliceCount = 0;
    mSecondHalf.clear();
}

void CmDataSequencerTracked::Add(CmSlicedData& slice) {
    ++mSliceNumber;
    for (const SmObjectSpan* part : slice.parts) {
        if (const auto latest = mLatestRuns.find(part->objectId); latest != mLatestRuns.end()) {
            SmRun& run = *latest->second;
            if (run.lastSlice == mSliceNumber) continue;  // The object has several parts in this slice.
            // Consecutive numbers alone prove nothing about time, as there can be a gap between
            // two slices that arrive one after the other.
            if (run.lastSlice + 1 == mSliceNumber && run.end == slice.begin) {
                run.end = slice.end;
                run.lastSlice = mSliceNumber;
                continue;
            }
            // The entry has to go first, because emplace would leave an existing key as it is.
            mLatestRuns.erase(latest);
        }
        // Adding or removing at the ends of a deque leaves references to its other elements valid,
        // so mLatestRuns can keep pointers.
        mRuns.push_back({slice.begin, slice.end, part->objectId, mSliceNumber});
        mLatestRuns.emplace(mRuns.back().objectId, &mRuns.back());
    }
    while (!mRuns.empty() && mRuns.front().lastSlice != mSliceNumber) EmitFirstRun();
}

void CmDataSequencerTracked::Finish() {
    while (!mRuns.empty()) EmitFirstRun();
}

void CmDataSequencerTracked::EmitFirstRun() {
    const SmRun& run = mRuns.front();
    // Halving before adding cannot overflow, but truncates each half: 3 and 9 give 1 + 4 = 5.
    mResults.push_back(CreateSearchData(run.begin, run.end, run.objectId, run.begin / 2 + run.end / 2));
    // If the object has returned since, the entry belongs to its later run and must stay. The key
    // refers to the id in this run, so the entry goes before the run does.
    if (const auto latest = mLatestRuns.find(run.objectId); latest != mLatestRuns.end() && latest->second == &run)
        mLatestRuns.erase(latest);
    mRuns.pop_front();
}

}  // namespace NmToolkit
