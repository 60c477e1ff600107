// The last stage of a search, which joins runs of touching slices into the results that the host receives.
//
// A result is a CmSearchData with the times of its run, an object id and the property "TriggerTime". Results are
// appended to the caller's list in the order of their begin times.
//
// Not thread-safe. Failures: std::bad_alloc, and CmTimeError for a time that no CmTimeStamp can hold.
#pragma once

#include <Ostrakit/Data.h>

#include <cstddef>
#include <cstdint>
#include <deque>
#include <memory>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "Toolkits/MetadataSearch/Results/DataSlicer.h"

namespace NmToolkit {

using CmDataList = std::vector<std::unique_ptr<ImData>>;

// A run is a chain of slices, whatever they hold. Its middle slice gives the trigger time and the object ids.
class CmDataSequencerNotTracked : public ImSliceConsumer {
public:
    explicit CmDataSequencerNotTracked(CmDataList& results) : mResults(results) {}

    void Add(CmSlicedData& slice) override;
    void Finish() override;

private:
    struct SmCandidate {
        std::int64_t begin;
        std::string objectId;
    };

    CmDataList& mResults;
    std::int64_t mSequenceBegin = 0, mSequenceEnd = 0;
    std::size_t mSliceCount = 0;          // 0 if no run is open.
    std::deque<SmCandidate> mSecondHalf;  // The middle slice of the open run and those after it.
};

// A run is one object in a chain of slices. The trigger time is its middle. A run that has ended is held back while an
// earlier one is open.
class CmDataSequencerTracked : public ImSliceConsumer {
public:
    explicit CmDataSequencerTracked(CmDataList& results) : mResults(results) {}

    void Add(CmSlicedData& slice) override;
    void Finish() override;

private:
    struct SmRun {
        std::int64_t begin, end;
        std::string objectId;
        std::uint64_t lastSlice;  // The number of the last slice that held the object.
    };

    void EmitFirstRun();

    CmDataList& mResults;
    std::uint64_t mSliceNumber = 0;
    std::deque<SmRun> mRuns;  // Those not emitted yet, in the order in which they began.
    // The latest of mRuns for each object. A key refers to the id in its run.
    std::unordered_map<std::string_view, SmRun*> mLatestRuns;
};

}  // namespace NmToolkit
