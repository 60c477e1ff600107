#include <array>
#include <cerrno>
#include <limits>
#include <vector>

#include "Primitives/Error/Error.h"
#include "Primitives/Thread/MultiWait.h"

namespace NmThread {

std::optional<std::size_t> CmMultiWaitOS::WaitAny(std::span<const SmSource> sources, const CmDeadline& deadline) {
    std::array<pollfd, 8> few;
    std::vector<pollfd> many(sources.size() > few.size() ? sources.size() : 0);
    pollfd* const entries = many.empty() ? few.data() : many.data();
    for (std::size_t i = 0; i < sources.size(); ++i) {
        const SmSource& source = sources[i];
        const int descriptor = source.mEvent != nullptr ? source.mEvent->GetDescriptor() : source.mDescriptor;
        // poll() ignores negative descriptors, so waiting for a closed socket would never end. It reports this value as
        // invalid.
        entries[i] = {descriptor >= 0 ? descriptor : std::numeric_limits<int>::max(), source.mActivity, 0};
    }
    for (const CmTimedWait wait(deadline);;) {
        const int ready = poll(entries, sources.size(), deadline.GetPollTimeout());
        if (ready < 0 && errno != EINTR) NM_THROW(NmError::CmSystemError, "Error waiting for several objects!");
        for (std::size_t i = 0; ready > 0 && i < sources.size(); ++i) {
            if (entries[i].revents & POLLNVAL) {
                errno = EBADF;
                NM_THROW(NmError::CmSystemError, "Error waiting for several objects!");
            }
            // Another thread may have consumed the event in the meantime.
            if (entries[i].revents != 0 && (sources[i].mEvent == nullptr || sources[i].mEvent->IsSet())) return i;
        }
        if (deadline.IsOver()) return std::nullopt;
    }
}

}  // namespace NmThread
