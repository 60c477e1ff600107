// Counts what repeats itself, so that a series is reported only when it begins and when it has ended. Otherwise a full
// disk would fill the log, and so could any stranger.
//
// Thread-safe.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <list>
#include <string>

#include "Database/Events/EventId.h"
#include "Primitives/Lock/CriticalSection.h"
#include "Primitives/Thread/Deadline.h"
#include "Primitives/TimeStamp/TimeStamp.h"

namespace NmDatabase {

class CmEventSeries {
public:
    struct SmSeries {
        SmEventId id;
        std::string reason, source;
        std::uint64_t count = 0;  // Without the first time, which has been reported.
        NmTimeStamp::CmTimeStamp latest{};
        NmThread::CmDeadline latestEnd = NmThread::CmDeadline::Never(), end = latestEnd;
    };
    struct SmLimits {
        NmTimeStamp::CmTimeSpan quiet;    // A series ends when nothing has happened for that long,
        NmTimeStamp::CmTimeSpan longest;  // and after that long in any case. A negative span stands for never.
        std::size_t most;                 // What exceeds this number of series is counted in one that has these two:
        const char* otherReason;
        const char* otherSource;
    };

    explicit CmEventSeries(const SmLimits& limits) : mLimits(limits) {}

    // Returns whether this begins a series, and therefore has to be reported.
    bool Add(SmEventId id, std::string reason, std::string source) {
        const NmThread::CmScopedCriticalSectionLock lock(mLock);
        std::erase_if(mSeries, [](const SmSeries& each) { return each.count == 0 && each.end.IsOver(); });
        auto found = Find(id, reason, source);
        if (found == mSeries.end() && mSeries.size() >= mLimits.most) {
            reason = mLimits.otherReason;
            source = mLimits.otherSource;
            found = Find(id, reason, source);
        }
        const bool begins = found == mSeries.end();
        if (begins)
            found = mSeries.insert(found, {.id = id,
                                           .reason = std::move(reason),
                                           .source = std::move(source),
                                           .latestEnd = NmThread::CmDeadline::After(mLimits.longest)});
        else
            ++found->count;
        found->latest = NmTimeStamp::CmTimeStamp(NmTimeStamp::SmStampKind::Now);
        found->end = std::min(found->latestEnd, NmThread::CmDeadline::After(mLimits.quiet));
        return begins;
    }

    // Returns the series that have ended since the last call and had more than one event.
    std::list<SmSeries> TakeEnded() {
        return Take([](const SmSeries& each) { return each.end.IsOver(); });
    }
    std::list<SmSeries> TakeAll() {
        return Take([](const SmSeries&) { return true; });
    }
    bool IsEmpty() const {
        const NmThread::CmScopedCriticalSectionLock lock(mLock);
        return mSeries.empty();
    }

private:
    std::list<SmSeries>::iterator Find(SmEventId id, const std::string& reason, const std::string& source)
        NM_REQUIRES(mLock) {
        return std::ranges::find_if(mSeries, [&](const SmSeries& each) {
            return each.id == id && each.reason == reason && each.source == source && !each.end.IsOver();
        });
    }
    template <class Predicate>
    std::list<SmSeries> Take(const Predicate& isWanted) {
        std::list<SmSeries> taken;
        const NmThread::CmScopedCriticalSectionLock lock(mLock);
        for (auto next = mSeries.begin(); next != mSeries.end();) {
            const auto each = next++;
            if (isWanted(*each)) taken.splice(taken.end(), mSeries, each);
        }
        taken.remove_if([](const SmSeries& each) { return each.count == 0; });
        return taken;
    }

    const SmLimits mLimits;
    mutable NmThread::CmCriticalSection mLock{"EventSeries"};
    std::list<SmSeries> mSeries NM_GUARDED_BY(mLock);
};

}  // namespace NmDatabase
