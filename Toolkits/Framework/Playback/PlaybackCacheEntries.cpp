#include "Toolkits/Framework/Playback/PlaybackCacheEntries.h"

#include <algorithm>
#include <iterator>
#include <vector>

namespace NmToolkit {
namespace {

using Entry = SmPlaybackCacheEntry;
using Answer = std::optional<SmCachedMove>;

// Returns the begin times of the items in a group of pictures, and nothing for a single item.
std::vector<std::int64_t> ItemTimes(const Entry& entry) {
    std::vector<std::int64_t> times;
    if (const auto* vector = dynamic_cast<const ImMediaDataVector*>(entry.data.get()))
        for (const ImMediaData* item : vector->GetMediaDataVector()) times.push_back(item->GetBeginTimeStamp());
    return times;
}

Answer Found(std::int64_t key) { return SmCachedMove{StatusSuccess, key}; }
// There is no such record. The position moves to the last one in that direction.
Answer None(std::int64_t key) { return SmCachedMove{StatusNone, key}; }

// There is one function for each mode. It returns the result of the move if this record's times prove it.
Answer AtOrAfter(const Entry& entry, std::int64_t begin, std::int64_t end, std::int64_t time) {
    if (time > end && entry.next == 0) return None(begin);
    if (time <= end && entry.previous == 0) return Found(begin);
    if (entry.previous != 0 && time == entry.previous) return Found(entry.previous);
    if (begin <= time && time <= end) return Found(begin);
    if (entry.next != 0 && time > end && time <= entry.next) return Found(entry.next);
    return std::nullopt;
}

Answer After(const Entry& entry, std::int64_t begin, std::int64_t, std::int64_t time) {
    if (time < begin) return entry.previous == 0 || time >= entry.previous ? Found(begin) : std::nullopt;
    if (entry.next == 0) return None(begin);
    return time < entry.next ? Found(entry.next) : std::nullopt;
}

Answer AtOrBefore(const Entry& entry, std::int64_t begin, std::int64_t, std::int64_t time) {
    if (time < begin) {
        if (entry.previous == 0) return None(begin);
        return time >= entry.previous ? Found(entry.previous) : std::nullopt;
    }
    if (entry.next == 0 || time < entry.next) return Found(begin);
    return time == entry.next ? Found(entry.next) : std::nullopt;
}

Answer Before(const Entry& entry, std::int64_t begin, std::int64_t end, std::int64_t time) {
    if (time <= end && entry.previous == 0) return None(begin);
    if (time > end && entry.next == 0) return Found(begin);
    if (begin <= time && time <= end) return Found(entry.previous);
    return time > end && time <= entry.next ? Found(begin) : std::nullopt;
}

Answer Nearest(const CmPlaybackCacheEntries& entries, std::int64_t time) {
    const auto& [firstKey, first] = *entries.begin();
    const auto& [lastKey, last] = *entries.rbegin();
    if (first.previous == 0 && time <= firstKey) return Found(firstKey);
    if (last.next == 0 && time >= lastKey) return Found(lastKey);
    if (time < firstKey || time >= last.next) return std::nullopt;
    const auto after = entries.upper_bound(time), before = std::prev(after);
    const std::int64_t end = before->second.data->GetEndTimeStamp();
    if (time <= end) return Found(before->first);
    // The time is between two records. They give the result only if there is no third one between them.
    if (after == entries.end() || before->second.next != after->first) return std::nullopt;
    return Found(time - end <= after->first - time ? before->first : after->first);
}

// These return the duration of a record's first and last frame, or 0 if it is unknown.
std::int64_t ForwardInterval(const Entry& entry) {
    const auto items = ItemTimes(entry);
    if (items.size() >= 2) return items[1] - items[0];
    return entry.next != 0 ? entry.next - entry.data->GetBeginTimeStamp() : 0;
}
std::int64_t BackwardInterval(const Entry& entry) {
    const auto items = ItemTimes(entry);
    if (items.size() >= 2) return items[items.size() - 1] - items[items.size() - 2];
    return entry.previous != 0 ? entry.data->GetBeginTimeStamp() - entry.previous : 0;
}

// Remembers the previous begin time while the records are visited in order, unless records are missing in between.
class CmChainedWalk {
public:
    void Enter(const Entry& entry) {
        if (entry.previous != mLastKey) mTime.reset();
    }
    void Leave(std::int64_t key) { mLastKey = key; }
    void SetTime(std::int64_t time) { mTime = time; }
    const std::optional<std::int64_t>& GetTime() const { return mTime; }

private:
    std::optional<std::int64_t> mTime;
    std::int64_t mLastKey = 0;
};

enum class SmGap { Ordinary, Missing, Unknown };

// Nothing was recorded in a gap that is at least twice as long as the frames on both sides of it.
SmGap ClassifyGap(const CmPlaybackCacheEntries& entries, std::int64_t at) {
    CmChainedWalk walk;
    const Entry* before = nullptr;
    for (const auto& [key, entry] : entries) {
        walk.Enter(entry);
        const auto items = ItemTimes(entry);
        if (!items.empty() && key <= at && at <= items.back()) return SmGap::Ordinary;
        if (const auto time = walk.GetTime(); time && *time <= at && at <= key && (!items.empty() || key > *time)) {
            const double half = static_cast<double>(key - *time) / 2;
            std::int64_t after = 0;
            if (!items.empty())
                after = ForwardInterval(entry);
            else if (entry.next != 0)
                after = entry.next - entry.data->GetEndTimeStamp();
            const bool isMissing =
                static_cast<double>(BackwardInterval(*before)) <= half && static_cast<double>(after) <= half;
            return isMissing ? SmGap::Missing : SmGap::Ordinary;
        }
        walk.SetTime(key);
        walk.Leave(key);
        before = &entry;
    }
    return SmGap::Unknown;
}

std::int64_t Typical(std::vector<std::int64_t> intervals, std::int64_t alternative) {
    if (intervals.size() < 2) return 0;
    std::sort(intervals.begin(), intervals.end());
    if (alternative != 0 && intervals.size() >= 10 && alternative < intervals.back()) return alternative;
    return intervals[intervals.size() / 2];
}

template <class Iterator, class Condition>
std::optional<std::int64_t> FirstItem(Iterator begin, Iterator end, Condition condition) {
    const auto found = std::find_if(begin, end, condition);
    return found != end ? std::optional(*found) : std::nullopt;
}

using ItemAnswer = std::optional<std::int64_t>;

ItemAnswer ItemBefore(const CmPlaybackCacheEntries& entries, std::int64_t time, bool orAt) {
    for (auto at = entries.rbegin(); at != entries.rend(); ++at) {
        const Entry& entry = at->second;
        const auto items = ItemTimes(entry);
        if (items.empty()) continue;
        const std::int64_t begin = entry.data->GetBeginTimeStamp(), next = entry.next;
        if (orAt) {
            // Only the newest group can give the result. If it does not contain the time, the source must be asked.
            const bool holds = begin <= time && (next == 0 ? time <= entry.data->GetEndTimeStamp() : time < next);
            if (!holds) return std::nullopt;
            if (const auto item = FirstItem(items.rbegin(), items.rend(), [&](auto each) { return each <= time; }))
                return item;
        } else {
            if (next != 0 && time == next) return items.back();
            if (begin < time && (next == 0 || time <= next))
                if (const auto item = FirstItem(items.rbegin(), items.rend(), [&](auto each) { return each < time; }))
                    return item;
        }
    }
    return std::nullopt;
}

ItemAnswer ItemAfter(const CmPlaybackCacheEntries& entries, std::int64_t time, bool orAt) {
    for (const auto& [key, entry] : entries) {
        const auto items = ItemTimes(entry);
        if (items.empty()) continue;
        const std::int64_t begin = entry.data->GetBeginTimeStamp(), end = entry.data->GetEndTimeStamp();
        const std::int64_t next = entry.next;
        if (orAt) {
            if (entry.previous != 0 && time == entry.previous) return entry.previous;
            if (begin <= time && time <= end) {
                if (const auto item = FirstItem(items.begin(), items.end(), [&](auto each) { return each >= time; }))
                    return item;
            } else if (time > end && next != 0 && time <= next) {
                return next;
            }
        } else if (begin <= time && (next == 0 || time < next)) {
            if (const auto item = FirstItem(items.begin(), items.end(), [&](auto each) { return each > time; }))
                return item;
            if (next != 0) return next;
        }
    }
    return std::nullopt;
}

}  // namespace

std::optional<SmCachedMove> FindCachedMove(const CmPlaybackCacheEntries& entries, std::int64_t time, MoveToMode mode) {
    if (entries.empty()) return std::nullopt;
    Answer (*rule)(const Entry&, std::int64_t, std::int64_t, std::int64_t) = nullptr;
    switch (mode) {
        case MoveToMode::Time:
            return Nearest(entries, time);
        case MoveToMode::TimeBefore:
            rule = Before;
            break;
        case MoveToMode::TimeOrBefore:
            rule = AtOrBefore;
            break;
        case MoveToMode::TimeAfter:
            rule = After;
            break;
        case MoveToMode::TimeOrAfter:
            rule = AtOrAfter;
            break;
        default:
            return std::nullopt;
    }
    for (const auto& [key, entry] : entries)
        if (const Answer answer = rule(entry, entry.data->GetBeginTimeStamp(), entry.data->GetEndTimeStamp(), time))
            return answer;
    return std::nullopt;
}

std::optional<std::int64_t> FindCachedItem(const CmPlaybackCacheEntries& entries, std::int64_t time, MoveToMode mode) {
    switch (mode) {
        case MoveToMode::TimeBefore:
            return ItemBefore(entries, time, false);
        case MoveToMode::TimeOrBefore:
            return ItemBefore(entries, time, true);
        case MoveToMode::TimeAfter:
            return ItemAfter(entries, time, false);
        case MoveToMode::TimeOrAfter:
            return ItemAfter(entries, time, true);
        default:
            return std::nullopt;
    }
}

SmMoveTarget AdjustMoveTarget(const CmPlaybackCacheEntries& entries, std::int64_t time, MoveToMode mode) {
    for (const auto& [key, entry] : entries) {
        if (mode == MoveToMode::TimeBefore) {
            // A record that covers the time does not count as before it.
            if (entry.previous < time && time <= std::max(key, entry.data->GetEndTimeStamp()))
                return {entry.previous, MoveToMode::TimeOrBefore};
            if (key < time && time <= entry.next) return {key, MoveToMode::TimeOrBefore};
        } else if (mode == MoveToMode::TimeAfter) {
            if (entry.previous <= time && time < key) return {key, MoveToMode::TimeOrAfter};
            if (key <= time && time < entry.next) return {entry.next, MoveToMode::TimeOrAfter};
        }
    }
    return {time, mode};
}

SmFrameInterval FindFrameInterval(const CmPlaybackCacheEntries& entries, std::int64_t at) {
    const SmGap gap = ClassifyGap(entries, at);
    std::vector<std::int64_t> intervals;
    std::int64_t alternative = 0;
    CmChainedWalk walk;
    for (const auto& [key, entry] : entries) {
        walk.Enter(entry);
        auto items = ItemTimes(entry);
        const bool isGroup = !items.empty();
        if (!isGroup) items.push_back(key);
        for (std::size_t i = 0; i < items.size(); ++i) {
            if (const auto time = walk.GetTime(); time && items[i] > *time) {
                const std::int64_t interval = items[i] - *time;
                if (*time <= at && at < items[i]) {
                    if (gap == SmGap::Ordinary || i > 0) return {interval, false};
                    if (gap == SmGap::Unknown) alternative = interval;
                }
                intervals.push_back(interval);
            }
            walk.SetTime(items[i]);
        }
        walk.Leave(key);
    }
    return {Typical(std::move(intervals), alternative), true};
}

}  // namespace NmToolkit
