/*
 * Resolves moves from the cached records alone, or declines so that the source is asked.
 * FindCachedMove picks one rule by mode and tries it on each record near the time, in order of
 * begin time, until a record's own times and its neighbours' begin times prove the result. Mode
 * Time is different: Nearest looks at the two cached records on either side of the time.
 * AdjustMoveTarget helps with moves that stay unproven and turns a strict search into an inclusive
 * one from a begin time. The functions keep no state and do not change the entries.
 */
#include "Toolkits/Framework/Playback/PlaybackCacheEntries.h"

#include <algorithm>
#include <iterator>

#include "Toolkits/Framework/Playback/RecordSearch.h"

namespace NmToolkit {
namespace {

using Entry = SmPlaybackCacheEntry;
using Answer = std::optional<SmCachedMove>;

Answer Found(std::int64_t key) { return SmCachedMove{StatusSuccess, key}; }
// There is no such record. The position moves to the last one in that direction.
Answer None(std::int64_t key) { return SmCachedMove{StatusNone, key}; }

bool IsNear(const Entry& entry, std::int64_t time) {
    return entry.data->GetBeginTimeStamp() - LongestProvenInterval <= time &&
           time <= entry.data->GetEndTimeStamp() + LongestProvenInterval;
}

// There is one function for each mode. It returns the result of the move if this record's times prove it.
Answer AtOrAfter(const Entry& entry, std::int64_t begin, std::int64_t end, std::int64_t time) {
    if (time > end && entry.next == 0) return None(begin);
    if (time <= end && entry.previous == 0) return Found(begin);
    // A time between the previous begin and this one stays open, since the previous record's end
    // is unknown and it may cover the time. Only an exact hit on its begin is proof.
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
    // With a record from 100 to 110, a known previous one and a next one at 200, the times 100 to
    // 110 give the previous record and 111 to 200 give this one. A time before 100 stays open,
    // because the end of the previous record is unknown.
    if (begin <= time && time <= end) return Found(entry.previous);
    return time > end && time <= entry.next ? Found(begin) : std::nullopt;
}

Answer Nearest(const CmPlaybackCacheEntries& entries, std::int64_t time) {
    const auto after = entries.upper_bound(time);
    if (after == entries.begin())
        return after->second.previous == 0 && IsNear(after->second, time) ? Found(after->first) : std::nullopt;
    const auto& [key, before] = *std::prev(after);
    const std::int64_t end = before.data->GetEndTimeStamp();
    if (time <= end || (before.next == 0 && IsNear(before, time))) return Found(key);
    // The time is between two records. They give the result only if there is no third one between them.
    if (after == entries.end() || before.next != after->first) return std::nullopt;
    // A tie goes to the earlier record: with an end of 110 and a next begin of 200, 155 gives the
    // earlier one (45 <= 45) and 156 the later one (46 > 44).
    return Found(time - end <= after->first - time ? key : after->first);
}

}  // namespace

bool IsBeside(const Entry& entry, std::int64_t neighbour) {
    return neighbour == entry.data->GetBeginTimeStamp() - 1 || neighbour == entry.data->GetEndTimeStamp() + 1;
}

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
    for (const auto& [key, entry] : entries) {
        // Without this, a record with no next one would claim to be the last for times far beyond
        // it.
        if (!IsNear(entry, time)) continue;
        const Answer answer = rule(entry, key, entry.data->GetEndTimeStamp(), time);
        // A neighbour beyond a long interval is a placeholder and not a record's key, so such an
        // answer is dropped and the next record is tried.
        if (answer && !IsBeside(entry, answer->key)) return answer;
    }
    return std::nullopt;
}

// For a record from 100 to 110 with neighbours at 50 and 200, TimeBefore 105 becomes TimeOrBefore
// 50, and TimeAfter 150 becomes TimeOrAfter 200. Other modes, and times that no near record can
// place, come back unchanged.
SmMoveTarget AdjustMoveTarget(const CmPlaybackCacheEntries& entries, std::int64_t time, MoveToMode mode) {
    for (const auto& [key, entry] : entries) {
        if (!IsNear(entry, time)) continue;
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

}  // namespace NmToolkit
