// A closed interval of time. Begin after end makes it invalid, which stands for "no interval"; the default is invalid.
// Threads: a plain value. Failures: none.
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
    // Also true for a single instant, which is valid.
    constexpr bool IsEmpty() const { return mBegin >= mEnd; }
    constexpr bool Contains(const CmTimeStamp& stamp) const { return mBegin <= stamp && stamp <= mEnd; }
    constexpr bool Overlaps(const CmTimeSlice& other) const {
        return IsValid() && other.IsValid() && mEnd >= other.mBegin && mBegin <= other.mEnd;
    }
    // The smallest slice that covers both; an invalid one adds nothing.
    CmTimeSlice Unite(const CmTimeSlice& other) const;
    // "[ begin ; end ]" in local time.
    std::string GetAsString() const;

    constexpr bool operator==(const CmTimeSlice&) const = default;
    // By begin, then end. Invalid slices come last and are equivalent to each other.
    bool operator<(const CmTimeSlice& other) const;

private:
    CmTimeStamp mBegin, mEnd;
};

}  // namespace NmTimeStamp
