// The records that a playback cache holds, and what can be told from them alone.
//
// Each record knows the begin times of the one before and the one after it in the recording. A question is answered
// only when these prove that no other record lies between; two records are chained when the one names the other.
//
// Times are milliseconds since 1970; a neighbour of 0 is none that is known. Threads: one at a time.
#pragma once

#include <Ostrakit/Toolkit.h>

#include <cstdint>
#include <map>
#include <memory>
#include <optional>

#include "Primitives/Thread/Deadline.h"

namespace NmToolkit {

struct SmPlaybackCacheEntry {
    std::uint64_t itemCount = 1;  // of a group of pictures the number of its items
    std::uint64_t readCount = 0;
    NmThread::CmDeadline goodUntil = NmThread::CmDeadline::Never();  // if a neighbour is not known
    std::int64_t next = 0, previous = 0;                             // begin times of the neighbours
    std::shared_ptr<ImData> data;
};

// By the begin time of the data.
using CmPlaybackCacheEntries = std::map<std::int64_t, SmPlaybackCacheEntry>;

struct SmCachedMove {
    std::uint32_t status;
    std::int64_t key;
};

// What MoveTo does; nothing when the source must be asked.
std::optional<SmCachedMove> FindCachedMove(const CmPlaybackCacheEntries& entries, std::int64_t time, MoveToMode mode);
// The begin time of an item in a group of pictures, or of a neighbouring record.
std::optional<std::int64_t> FindCachedItem(const CmPlaybackCacheEntries& entries, std::int64_t time, MoveToMode mode);

struct SmMoveTarget {
    std::int64_t time;
    MoveToMode mode;
};
// The same record, named so that the source finds it by a begin time it knows.
SmMoveTarget AdjustMoveTarget(const CmPlaybackCacheEntries& entries, std::int64_t time, MoveToMode mode);

struct SmFrameInterval {
    std::int64_t milliseconds;
    bool isTypical;  // of the whole recording around, not of this very frame: good for a while
};
SmFrameInterval FindFrameInterval(const CmPlaybackCacheEntries& entries, std::int64_t at);

}  // namespace NmToolkit
