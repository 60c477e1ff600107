// Waiting for whichever comes first of several events and descriptors:
//
//     const auto ready = CmMultiWaitOS::WaitAny({stopEvent, {socket, POLLIN}}, timeout);
//
// Threads: any number may wait for the same things. Failures: NmError::CmSystemError, for a closed descriptor too.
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
        // Activity as for poll: POLLIN, POLLOUT, POLLPRI. A hang-up or an error counts as any of them.
        SmSource(int descriptor, short activity) : mDescriptor(descriptor), mActivity(activity) {}

    private:
        friend class CmMultiWaitOS;
        CmCondition* mEvent = nullptr;
        int mDescriptor = -1;
        short mActivity = POLLIN;
    };

    // The index of the first ready source in the order given; nothing on time-out. An event with automatic reset is
    // reset only when its index is returned. A negative span waits without limit, a zero span does not wait.
    // An event that is reset right after it was set may be missed here, other than by its own Wait.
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
