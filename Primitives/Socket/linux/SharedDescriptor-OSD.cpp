#include "Primitives/Socket/SharedDescriptor.h"

#include <linux/sockios.h>
#include <sys/ioctl.h>
#include <sys/socket.h>
#include <sys/time.h>
#include <unistd.h>

#include <cerrno>

using NmThread::CmDeadline;
using NmTimeStamp::CmTimeSpan;

namespace NmSocket {

// A close waits for lingering data here whatever the descriptor's mode.
void CloseDescriptor(int descriptor) { close(descriptor); }

void CmSharedDescriptor::Close() {
    if (mDescriptor == InvalidDescriptor) return;
    const bool first = (mUses.fetch_or(ClosedBit) & ClosedBit) == 0;
    if (first) shutdown(mDescriptor, SHUT_RDWR);
    for (std::uint32_t uses = mUses; uses != ClosedBit; uses = mUses) mUses.wait(uses);
    if (first) CloseDescriptor(mDescriptor);
}

void CmSharedDescriptor::SetMode(std::uint32_t mode) {
    const CmUse use(*this);
    int nonBlocking = mode == 2;
    if (ioctl(use.Get(), FIONBIO, &nonBlocking) != 0)
        NM_THROW(NmError::CmSystemError, "Error setting i/o mode of socket!");
    mMode.store(mode, std::memory_order_relaxed);
}

short WaitForDescriptor(int descriptor, short activity, const CmDeadline& deadline) {
    for (;;) {
        pollfd wanted{descriptor, activity, 0};
        const int ready = poll(&wanted, 1, deadline.GetPollTimeout());
        if (ready > 0) return wanted.revents;
        if (ready < 0 && errno != EINTR)
            NM_THROW(NmError::CmSystemError, "Error waiting for socket file descriptors to change status!");
        if (deadline.IsOver()) return 0;
    }
}

CmTimeSpan GetSendTimeout(int descriptor) {
    timeval limit{};
    socklen_t length = sizeof limit;
    if (getsockopt(descriptor, SOL_SOCKET, SO_SNDTIMEO, &limit, &length) != 0 ||
        (limit.tv_sec == 0 && limit.tv_usec == 0))
        return CmTimeSpan::FromMilliseconds(-1);
    return CmTimeSpan::FromMilliseconds(limit.tv_sec * 1000 + limit.tv_usec / 1000);
}

bool WaitForProgress(int descriptor, CmTimeSpan timeout) {
    // A socket becomes writable only when a third of its buffer is free, which a slow peer may take long to reach.
    const auto unsent = [descriptor] {
        int bytes = 0;
        ioctl(descriptor, SIOCOUTQ, &bytes);
        return bytes;
    };
    int before = unsent();
    while (WaitForDescriptor(descriptor, POLLOUT, CmDeadline::After(timeout)) == 0) {
        const int now = unsent();
        if (now >= before) return false;
        before = now;
    }
    return true;
}

}  // namespace NmSocket
