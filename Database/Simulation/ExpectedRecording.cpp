#include "Database/Simulation/ExpectedRecording.h"

#include <algorithm>

namespace NmSimulation {
namespace {

// The earlier of both times counts, so a camera whose clock is ahead can't keep its recordings for longer.
bool IsOlderThan(CmTimeSpan age, const SmExpectedRecord& record, CmTimeStamp now) {
    return std::min(record.arrival, record.time.GetEnd()) <= now - age;
}

}  // namespace

std::string CmExpectedRecording::Compare(const std::vector<int>& played, CmTimeStamp now, SmVisible visible) {
    std::vector<int> counts(records.size());
    for (const int number : played) ++counts[static_cast<std::size_t>(number)];

    std::string broken;
    int count = 0;
    CmTimeStamp lastPlayed;
    for (std::size_t i = 0; i < records.size(); ++i) {
        SmExpectedRecord& record = records[i];
        // Limits and stickers apply to whole tables, so what lies beside a limit may be kept or deleted.
        const CmTimeSlice table(record.time.GetBegin() - SplitLength, record.time.GetEnd() + SplitLength);
        const bool mayBeThinned = isThinned && IsOlderThan(ThinningAge - SplitDelay, record, now) &&
                                  record.time.GetBegin() < lastPlayed + ThinningStep;
        const bool mayBeDeleted =
            (IsOlderThan(MaxAge - SplitDelay, record, now) || mayBeThinned) && !IsLocked(record.time);
        const bool mustBeDeleted = record.arrival < now - MaxAge - SplitLength * 2 && !IsLocked(table);

        const char* fault = nullptr;
        if (counts[i] > 1) fault = " is played twice";
        if (counts[i] != 0 && record.fate == SmFate::Deleted) fault = " was deleted and is back";
        if (counts[i] != 0) lastPlayed = record.time.GetBegin();
        if (record.fate == SmFate::Waiting) {
            if (counts[i] != 0) fault = " is played before an event";
        } else if (visible == SmVisible::All && record.fate != SmFate::Unneeded) {
            if (counts[i] != 0 && mustBeDeleted) fault = " is kept beyond its limit";
            if (counts[i] == 0 && record.fate == SmFate::Kept && !mayBeDeleted) fault = " is missing";
            record.fate = counts[i] != 0 ? SmFate::Kept : SmFate::Deleted;
        }
        if (fault != nullptr && ++count == 1)
            broken = "Record " + std::to_string(i) + " of " + record.time.GetAsString() + fault;
    }
    if (count > 1) broken += ", and there are " + std::to_string(count - 1) + " more like that";
    return broken;
}

void CmExpectedRecording::AddSticker(const std::string& id, const CmTimeSlice& time, CmTimeStamp now) {
    const CmTimeSpan limit = (isThinned ? ThinningAge : MaxAge) - SplitDelay;
    for (SmExpectedRecord& record : records)
        if (record.fate == SmFate::Kept && IsOlderThan(limit, record, now) && !IsLocked(record.time))
            record.fate = SmFate::Unknown;
    stickers[id] = time;
}

bool CmExpectedRecording::IsLocked(const CmTimeSlice& time) const {
    return std::any_of(stickers.begin(), stickers.end(), [&](const auto& each) { return each.second.Overlaps(time); });
}

}  // namespace NmSimulation
