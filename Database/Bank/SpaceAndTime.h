// How many bytes a table or column uses, and which time range its records cover. A plain value; nothing throws.
//
// The byte count is unsigned and wraps: releasing more than was allocated is undone by a later allocation. The range
// has no holes. Without a range, its start and end have no meaning.
#pragma once

#include <algorithm>
#include <cstdint>

#include "Primitives/TimeStamp/TimeSlice.h"

namespace NmDatabase {

// Receives the bytes that files take and give back.
class IFileSpace {
public:
    virtual ~IFileSpace() = default;
    virtual void AllocateSpace(std::uint64_t bytes) = 0;
    virtual void ReleaseSpace(std::uint64_t bytes) = 0;

    // Reports the difference between two sizes of a file.
    void ReportResize(std::uint64_t oldSize, std::uint64_t newSize) {
        if (newSize > oldSize) AllocateSpace(newSize - oldSize);
        if (newSize < oldSize) ReleaseSpace(oldSize - newSize);
    }
};

class CmSpaceAndTime {
public:
    using CmTimeSlice = NmTimeStamp::CmTimeSlice;
    using CmTimeSpan = NmTimeStamp::CmTimeSpan;
    using CmTimeStamp = NmTimeStamp::CmTimeStamp;

    void AddAllocated(std::uint64_t bytes) { mUsed += bytes; }
    void AddReleased(std::uint64_t bytes) { mUsed -= bytes; }
    void SetSize(std::uint64_t bytes) { mUsed = bytes; }
    std::uint64_t GetUsed() const { return mUsed; }

    bool HasTimeRange() const { return mHasTimeRange; }
    bool IsEmpty() const { return !mHasTimeRange; }
    CmTimeStamp GetBegin() const { return mBegin; }
    CmTimeStamp GetEnd() const { return mEnd; }
    CmTimeSlice GetRange() const { return {mBegin, mEnd}; }
    CmTimeSpan GetDuration() const { return mHasTimeRange ? mEnd - mBegin : CmTimeSpan(); }

    void SetRange(const CmTimeSlice& slice) {
        mHasTimeRange = true;
        mBegin = slice.GetBegin();
        mEnd = slice.GetEnd();
    }
    void Extend(const CmTimeSlice& slice) {
        if (!mHasTimeRange) return SetRange(slice);
        mBegin = std::min(mBegin, slice.GetBegin());
        mEnd = std::max(mEnd, slice.GetEnd());
    }
    // Shortens the range at each end that the slice covers. A range that shrinks to a single instant becomes empty.
    void Cut(const CmTimeSlice& slice) {
        if (slice.GetBegin() <= mBegin && slice.GetEnd() > mBegin) mBegin = slice.GetEnd();
        if (slice.GetBegin() < mEnd && slice.GetEnd() >= mEnd) mEnd = slice.GetBegin();
        if (mBegin >= mEnd) ClearRange();
    }
    // Leaves the start after the end, so that GetRange returns an invalid slice.
    void ClearRange() {
        mHasTimeRange = false;
        mEnd = CmTimeStamp::FromTicks(0);
        mBegin = mEnd + CmTimeSpan::FromSeconds(1);
    }
    void Clear() {
        ClearRange();
        mUsed = 0;
    }

private:
    std::uint64_t mUsed = 0;
    CmTimeStamp mBegin;
    CmTimeStamp mEnd;
    bool mHasTimeRange = false;
};

}  // namespace NmDatabase
