#include "Database/Simulation/ExpectedRecording.h"

#include <algorithm>
#include <iterator>
#include <set>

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

    // Thinning follows the records' times, and a clock that is set for a moment changes the order of their numbers.
    std::set<CmTimeStamp> keptTimes{CmTimeStamp::FromTicks(0)};
    for (const int number : played) keptTimes.insert(records[static_cast<std::size_t>(number)].time.GetBegin());
    // What a thinned table has kept may have been deleted for its age since.
    for (const SmExpectedRecord& record : records)
        if (IsOlderThan(GetDeletionAge(), record, now)) keptTimes.insert(record.time.GetBegin());

    std::string broken;
    int count = 0;
    for (std::size_t i = 0; i < records.size(); ++i) {
        SmExpectedRecord& record = records[i];
        // Limits and stickers apply to whole tables, so what lies beside a limit may be kept or deleted. A split that a
        // disk refuses is tried again later.
        const CmTimeSpan length = hasPoorDisks ? SplitLength * 2 : SplitLength + SplitDelay;
        const CmTimeSlice table(record.time.GetBegin() - length, record.time.GetEnd() + length);
        const bool mayBeThinned =
            isThinned && IsOlderThan(GetThinningAge(), record, now) &&
            record.time.GetBegin() < *std::prev(keptTimes.upper_bound(record.time.GetBegin())) + ThinningStep;
        const bool mayBeDeleted =
            (IsOlderThan(GetDeletionAge(), record, now) || mayBeThinned) && !IsLocked(record.time);
        const bool mayBeLocked =
            IsLocked(table) || std::any_of(possibleStickers.begin(), possibleStickers.end(),
                                           [&](const CmTimeSlice& each) { return each.Overlaps(table); });
        // After the server's clock was wrong, a camera whose clock is ahead can look like a server that was behind.
        const CmTimeStamp latest = wasServerWrong ? std::max(record.arrival, record.time.GetEnd()) : record.arrival;
        // If a disk refuses the split where a camera's clock jumps ahead, the whole table counts as a day long.
        const CmTimeSpan longest = hasPoorDisks ? CmTimeSpan::FromDays(1) : SplitLength * 2;
        const bool mustBeDeleted = latest < now - MaxAge - longest && !mayBeLocked;

        const char* fault = nullptr;
        if (counts[i] > 1 && !record.isCopied) fault = " is played twice";
        if (counts[i] != 0 && record.fate == SmFate::Deleted) fault = " was deleted and is back";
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

std::string CmExpectedRecording::CompareExport(const std::vector<int>& exported, const CmTimeSlice& span,
                                               CmTimeStamp now, SmVisible visible) const {
    std::vector<int> counts(records.size());
    for (const int number : exported) ++counts[static_cast<std::size_t>(number)];
    for (std::size_t i = 0; i < records.size(); ++i) {
        const SmExpectedRecord& record = records[i];
        const bool isInside = span.GetBegin() <= record.time.GetBegin() && record.time.GetBegin() <= span.GetEnd();
        const char* fault = nullptr;
        if (counts[i] > 1 && !record.isCopied) fault = " is exported twice";
        if (counts[i] != 0 && record.fate == SmFate::Deleted) fault = " was deleted and is exported";
        // An export begins with the picture that is shown at its begin.
        if (counts[i] != 0 && !record.time.Overlaps(span)) fault = " is exported, but does not lie in the span";
        if (counts[i] == 0 && isInside && visible == SmVisible::All && MustExist(record, now)) fault = " is missing";
        if (fault != nullptr) return "Record " + std::to_string(i) + " of " + record.time.GetAsString() + fault;
    }
    return {};
}

bool CmExpectedRecording::MustExist(const SmExpectedRecord& record, CmTimeStamp now) const {
    const CmTimeSpan limit = isThinned ? GetThinningAge() : GetDeletionAge();
    return record.fate == SmFate::Kept && (!IsOlderThan(limit, record, now) || IsLocked(record.time));
}

void CmExpectedRecording::DoubtOldRecords(CmTimeStamp now) {
    for (SmExpectedRecord& record : records)
        if (record.fate == SmFate::Kept && !MustExist(record, now)) record.fate = SmFate::Unknown;
}

void CmExpectedRecording::AddSticker(const std::string& id, const CmTimeSlice& time, CmTimeStamp now) {
    DoubtOldRecords(now);
    stickers[id] = time;
}

bool CmExpectedRecording::IsLocked(const CmTimeSlice& time) const {
    return std::any_of(stickers.begin(), stickers.end(), [&](const auto& each) { return each.second.Overlaps(time); });
}

}  // namespace NmSimulation
