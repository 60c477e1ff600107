// The records in a playback cache, and the queries that can be resolved from them without the source.
//
// Each record stores the begin times of its neighbours in the order of playing. Two records are chained if one names
// the other as its neighbour. A query succeeds only if those times prove that no other record lies in between. A long
// interval proves nothing, because a recording from before or after a wrong clock was corrected may lie in it.
//
// Times are milliseconds since 1970, and a neighbour time of 0 means that none is known. Not thread-safe.
#pragma once

#include <Ostrakit/Toolkit.h>

#include <cstdint>
#include <map>
#include <memory>
#include <optional>

#include "Primitives/Thread/Deadline.h"

namespace NmToolkit {

struct SmPlaybackCacheEntry {
    std::uint64_t itemCount = 1;  // For a group of pictures, the number of its items.
    std::uint64_t readCount = 0;
    NmThread::CmDeadline goodUntil = NmThread::CmDeadline::Never();  // Applies if a neighbour is unknown.
    // The begin times of the neighbours. Beyond a long interval, the milliseconds beside this record, from which the
    // source has to search.
    std::int64_t next = 0, previous = 0;
    std::shared_ptr<ImData> data;
};

// Returns whether a neighbour time is such a millisecond, and not that of a record.
bool IsBeside(const SmPlaybackCacheEntry& entry, std::int64_t neighbour);

// Keyed by the begin time of the data.
using CmPlaybackCacheEntries = std::map<std::int64_t, SmPlaybackCacheEntry>;

struct SmCachedMove {
    std::uint32_t status;
    std::int64_t key;
};

// Returns the result of MoveTo, or nothing if the source must be asked.
std::optional<SmCachedMove> FindCachedMove(const CmPlaybackCacheEntries& entries, std::int64_t time, MoveToMode mode);

struct SmMoveTarget {
    std::int64_t time;
    MoveToMode mode;
};
// Rewrites a move so that it reaches the same record by a begin time that the source knows.
SmMoveTarget AdjustMoveTarget(const CmPlaybackCacheEntries& entries, std::int64_t time, MoveToMode mode);

}  // namespace NmToolkit
