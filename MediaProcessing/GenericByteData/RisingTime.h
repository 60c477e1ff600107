// The rule for times that do not rise within a group of pictures.
//
// Indexes, players and films tell pictures apart by their times, but cameras repeat times, set their clocks back, or
// stamp pictures in the order in which they are shown. No picture is lost for that. Whoever puts a group together or
// reads one applies this rule to each picture after the first, in stored order, so that both get the same times.
#pragma once

#include "Primitives/TimeStamp/TimeStamp.h"

namespace NmMediaProcessing {

// Returns the time of a picture that is stored after one with the time `previous`: its own time if that is later, or
// else the next free millisecond.
constexpr NmTimeStamp::CmTimeStamp GetRisingTime(const NmTimeStamp::CmTimeStamp& time,
                                                 const NmTimeStamp::CmTimeStamp& previous) {
    return time > previous ? time : previous + NmTimeStamp::CmTimeSpan::FromMilliseconds(1);
}

}  // namespace NmMediaProcessing
