// The second stage of a search, which finds the times at which all of its properties held at once.
//
// The slicer cuts the merged spans of all queries into slices, during each of which the same spans are valid. The
// filter removes the objects that lack a property from each slice. Each stage passes its slices straight to the next,
// so a slice is only a view of the slicer's spans.
//
// Not thread-safe. Failures: std::bad_alloc, and those of the next stage.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "Toolkits/MetadataSearch/Results/DataTransformers.h"

namespace NmToolkit {

struct CmSlicedData {
    // Returns the distinct object ids of the parts, in their order and separated by ", ".
    std::string GetObjectId() const;

    std::int64_t begin = 0, end = 0;         // They are equal for the slice of an instant.
    std::vector<const SmObjectSpan*> parts;  // Ordered by end time, then begin time, then arrival.
};

class ImSliceConsumer {
public:
    virtual ~ImSliceConsumer() = default;
    // Slices come in the order of time and are valid only during the call. The consumer may remove parts.
    virtual void Add(CmSlicedData& slice) = 0;
    // Called after the last slice.
    virtual void Finish() = 0;
};

class CmDataSlicer {
public:
    explicit CmDataSlicer(ImSliceConsumer& next) : mNext(next) {}

    // Passes on the slices that end before the span begins. Spans should come in the order of their begin times. A late
    // one loses the time that has already been sliced.
    void Add(SmObjectSpan span);
    void Finish();

private:
    void SliceUntil(std::int64_t time);

    ImSliceConsumer& mNext;
    std::optional<std::int64_t> mSliceStart;    // No slice can begin before this. The first span sets it.
    std::vector<SmObjectSpan> mPendingObjects;  // The spans that are valid at mSlice.begin, in the order of parts.
    CmSlicedData mSlice;
};

// An object stays in a slice if it has every property. Spans without an object id count for all objects, and stay only
// if they have every property themselves. Empty slices are dropped.
class CmDataFilter : public ImSliceConsumer {
public:
    CmDataFilter(std::size_t propertyCount, ImSliceConsumer& next) : mPropertyCount(propertyCount), mNext(next) {}

    void Add(CmSlicedData& slice) override;
    void Finish() override { mNext.Finish(); }

private:
    void FilterSlice(CmSlicedData& slice);

    const std::size_t mPropertyCount;
    ImSliceConsumer& mNext;
    // These are members only so that their memory is reused.
    std::vector<std::size_t> mObjectOfPart;
    std::vector<bool> mHasProperty;  // One row of mPropertyCount flags for each object.
};

}  // namespace NmToolkit
