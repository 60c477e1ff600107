// The rule for times that do not rise within a group of pictures.
//
// Indexes, players and films tell pictures apart by their times, but cameras repeat times, set their clocks back, or
// stamp pictures in the order in which they are shown. No picture may be lost because of that. Code that builds or
// reads a group applies this rule to each picture after the first, in stored order, so that writers and readers get the
// same times.
#pragma once

#include <algorithm>
#include <cstdint>

#include "Primitives/TimeStamp/TimeStamp.h"

namespace NmMediaProcessing {

// Returns the time of a picture that is stored after one with the time `previous`: its own time if that is later, or
// else the next free millisecond.
constexpr NmTimeStamp::CmTimeStamp GetRisingTime(const NmTimeStamp::CmTimeStamp& time,
                                                 const NmTimeStamp::CmTimeStamp& previous) {
    return time > previous ? time : previous + NmTimeStamp::CmTimeSpan::FromMilliseconds(1);
}

// Returns when a picture was shown, in milliseconds, if a camera stamps pictures with that time and this rule has moved
// them. Such a run of `count` pictures consists of one that was stored with its own time, `last`, and the B pictures
// that are shown before it. `index` counts them in the order in which they are shown, and `previous` is the time of the
// picture shown before them. There may be a gap in the recording before the run.
constexpr std::int64_t GetShownTime(std::int64_t previous, std::int64_t last, std::int64_t index, std::int64_t count) {
    constexpr std::int64_t longestInterval = 500;
    return last - std::min(last - previous, count * longestInterval) * (count - 1 - index) / count;
}

}  // namespace NmMediaProcessing
