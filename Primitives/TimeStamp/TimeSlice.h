// A closed interval of time. A slice whose start is after its end is invalid and means "no interval"; that is the
// default.
//
// This is a value type. Nothing throws.
#pragma once

#include <string>

#include "Primitives/TimeStamp/TimeStamp.h"

namespace NmTimeStamp {

class CmTimeSlice {
public:
    constexpr CmTimeSlice() : mBegin(CmTimeStamp() + CmTimeSpan::FromMilliseconds(1)) {}
    constexpr CmTimeSlice(const CmTimeStamp& begin, const CmTimeStamp& end) : mBegin(begin), mEnd(end) {}

    constexpr const CmTimeStamp& GetBegin() const { return mBegin; }
    constexpr const CmTimeStamp& GetEnd() const { return mEnd; }
    constexpr void SetBegin(const CmTimeStamp& begin) { mBegin = begin; }
    constexpr void SetEnd(const CmTimeStamp& end) { mEnd = end; }

    constexpr bool IsValid() const { return mBegin <= mEnd; }
    // Also returns true for a single instant, although that is a valid slice.
    constexpr bool IsEmpty() const { return mBegin >= mEnd; }
    constexpr bool Contains(const CmTimeStamp& stamp) const { return mBegin <= stamp && stamp <= mEnd; }
    constexpr bool Overlaps(const CmTimeSlice& other) const {
        return IsValid() && other.IsValid() && mEnd >= other.mBegin && mBegin <= other.mEnd;
    }
    // Returns the smallest slice that covers both. An invalid slice is ignored.
    CmTimeSlice Unite(const CmTimeSlice& other) const;
    // Returns "[ begin ; end ]" in local time.
    std::string GetAsString() const;

    constexpr bool operator==(const CmTimeSlice&) const = default;
    // Orders by begin and then by end. Invalid slices come last and are equivalent to each other.
    bool operator<(const CmTimeSlice& other) const;

private:
    CmTimeStamp mBegin, mEnd;
};

}  // namespace NmTimeStamp
