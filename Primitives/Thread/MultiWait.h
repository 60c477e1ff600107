// Waits for the first of several events and descriptors:
//
//     const auto ready = CmMultiWaitOS::WaitAny({stopEvent, {socket, POLLIN}}, timeout);
//
// Any number of threads may wait for the same sources. Failures: NmError::CmSystemError, also for a closed descriptor.
#pragma once

#include <poll.h>

#include <cstddef>
#include <initializer_list>
#include <optional>
#include <span>

#include "Primitives/Thread/Condition.h"
#include "Primitives/Thread/Deadline.h"

namespace NmThread {

class CmMultiWaitOS {
public:
    class SmSource {
    public:
        SmSource(CmCondition& event) : mEvent(&event) {}
        // The activity is a combination of POLLIN, POLLOUT and POLLPRI. A hang-up or an error satisfies any of them.
        SmSource(int descriptor, short activity) : mDescriptor(descriptor), mActivity(activity) {}

    private:
        friend class CmMultiWaitOS;
        CmCondition* mEvent = nullptr;
        int mDescriptor = -1;
        short mActivity = POLLIN;
    };

    // Returns the index of the first ready source, or nothing on timeout. An auto-reset event is reset only if its
    // index is returned. A negative span means no limit, and a zero span does not block. Unlike CmCondition::Wait, this
    // may miss an event that is reset right after it was set.
    static std::optional<std::size_t> WaitAny(std::span<const SmSource> sources, const CmDeadline& deadline);
    static std::optional<std::size_t> WaitAny(std::initializer_list<SmSource> sources,
                                              const NmTimeStamp::CmTimeSpan& timeout) {
        return WaitAny(std::span(sources.begin(), sources.size()), CmDeadline::After(timeout));
    }
    static std::optional<std::size_t> WaitAny(std::initializer_list<SmSource> sources, const CmDeadline& deadline) {
        return WaitAny(std::span(sources.begin(), sources.size()), deadline);
    }
};

}  // namespace NmThread
