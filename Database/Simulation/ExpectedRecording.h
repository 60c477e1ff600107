// A plain list of what one camera has sent, and what clients may expect of it. The simulation compares it with what the
// database plays.
#pragma once

#include <string>
#include <vector>

#include "Primitives/TimeStamp/TimeSlice.h"

namespace NmSimulation {

using NmTimeStamp::CmTimeSlice;
using NmTimeStamp::CmTimeSpan;
using NmTimeStamp::CmTimeStamp;

enum class SmFate {
    Unknown,  // A write or a deletion was interrupted. What the next comparison finds is final.
    Kept,     // It was acknowledged, so it must be played until it may be deleted.
    Deleted,  // It must never be played again.
};

struct SmExpectedRecord {
    CmTimeSlice time;     // By the camera's clock.
    CmTimeStamp arrival;  // By the server's clock.
    SmFate fate = SmFate::Unknown;
};

struct SmRetention {
    CmTimeStamp mayDeleteBefore;   // Records that arrived earlier are past their limit.
    CmTimeStamp mustDeleteBefore;  // A limit deletes whole tables, so it may take a little longer.
};

class CmExpectedRecording {
public:
    // A record's number is its index in this list.
    std::vector<SmExpectedRecord> records;

    // Takes the numbers in the order in which they were played. Returns the first difference, or an empty string.
    std::string Compare(const std::vector<int>& played, const SmRetention& retention);
};

}  // namespace NmSimulation
