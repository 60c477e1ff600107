// Counts the refused logins and requests of strangers, so that a series from one address is reported only when it
// begins and when it has ended. Otherwise anybody could fill the log and the queues of the listeners.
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

namespace NmDatabase {

class CmRefusalSeries {
public:
    struct SmSeries {
        SmEventId id;
        std::string reason, address;
        std::uint64_t count;  // Without the first refusal, which has been reported.
        NmThread::CmDeadline latestEnd, end;
    };

    // A series ends when its address has been quiet for that long, or after an hour.
    explicit CmRefusalSeries(NmTimeStamp::CmTimeSpan quiet) : mQuiet(quiet) {}

    // Returns whether the refusal begins a series, and therefore has to be reported.
    bool Add(SmEventId id, std::string reason, std::string address) {
        constexpr std::size_t mostSeries = 100;  // An attacker may have countless addresses.
        const NmThread::CmScopedCriticalSectionLock lock(mLock);
        auto found = Find(id, reason, address);
        if (found == mSeries.end() && mSeries.size() >= mostSeries) {
            reason = "Clients were refused";
            address = "any address";
            found = Find(id, reason, address);
        }
        const bool begins = found == mSeries.end();
        if (begins) {
            const auto latestEnd = NmThread::CmDeadline::After(NmTimeStamp::CmTimeSpan::FromMinutes(60));
            found = mSeries.insert(found, {id, reason, address, 0, latestEnd, latestEnd});
        } else {
            ++found->count;
        }
        found->end = std::min(found->latestEnd, NmThread::CmDeadline::After(mQuiet));
        return begins;
    }

    // Returns the series that have ended since the last call and had more than one refusal.
    std::list<SmSeries> TakeEnded() {
        std::list<SmSeries> ended;
        const NmThread::CmScopedCriticalSectionLock lock(mLock);
        for (auto next = mSeries.begin(); next != mSeries.end();) {
            const auto each = next++;
            if (each->end.IsOver()) ended.splice(ended.end(), mSeries, each);
        }
        ended.remove_if([](const SmSeries& each) { return each.count == 0; });
        return ended;
    }

private:
    std::list<SmSeries>::iterator Find(SmEventId id, const std::string& reason, const std::string& address)
        NM_REQUIRES(mLock) {
        return std::ranges::find_if(mSeries, [&](const SmSeries& each) {
            return each.id == id && each.reason == reason && each.address == address && !each.end.IsOver();
        });
    }

    const NmTimeStamp::CmTimeSpan mQuiet;
    NmThread::CmCriticalSection mLock{"RefusalSeries"};
    std::list<SmSeries> mSeries NM_GUARDED_BY(mLock);
};

}  // namespace NmDatabase
