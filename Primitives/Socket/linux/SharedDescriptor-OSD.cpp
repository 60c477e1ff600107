#include "Primitives/Socket/SharedDescriptor.h"

#include <linux/sockios.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/ioctl.h>
#include <sys/socket.h>
#include <sys/time.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>

using NmThread::CmDeadline;
using NmTimeStamp::CmTimeSpan;

namespace NmSocket {
namespace {

// Returns the number of bytes that the peer has not acknowledged. The end of the stream counts as one.
int GetUndelivered(int descriptor) {
    int bytes = 0;
    ioctl(descriptor, SIOCOUTQ, &bytes);
    return bytes;
}

// Waits until the peer has received everything. SO_LINGER is not enough: if data arrives after close(), the kernel
// resets the connection and drops what it has not delivered, and over TLS the peer may send data at any time. So this
// function waits before the socket is closed, and discards what arrives.
void Linger(int descriptor) {
    linger limit{};
    socklen_t length = sizeof limit;
    if (getsockopt(descriptor, SOL_SOCKET, SO_LINGER, &limit, &length) != 0 || !limit.l_onoff || limit.l_linger == 0)
        return;
    shutdown(descriptor, SHUT_WR);
    const CmDeadline deadline = CmDeadline::After(CmTimeSpan::FromSeconds(limit.l_linger));
    while (GetUndelivered(descriptor) > 1 && !deadline.IsOver()) {
        pollfd input{descriptor, POLLIN, 0};
        char dropped[4096];
        // There is no event for a delivery, so look again every few milliseconds. Once the peer has closed its side, no
        // more data can arrive, and the kernel does the rest.
        if (poll(&input, 1, 5) > 0 && recv(descriptor, dropped, sizeof dropped, MSG_DONTWAIT) <= 0) return;
    }
    limit.l_onoff = 0;
    setsockopt(descriptor, SOL_SOCKET, SO_LINGER, &limit, sizeof limit);
}

}  // namespace

// close() may block while the socket lingers, even in non-blocking mode.
void CloseDescriptor(int descriptor) { close(descriptor); }

void CmSharedDescriptor::Close() {
    if (mDescriptor == InvalidDescriptor) return;
    const std::uint32_t before = mUses.fetch_or(ClosedBit);
    const bool first = (before & ClosedBit) == 0;
    // The shutdown ends all calls that are in progress.
    if (before == 0) Linger(mDescriptor);
    if (first) shutdown(mDescriptor, SHUT_RDWR);
    for (std::uint32_t uses = mUses; uses != ClosedBit; uses = mUses) mUses.wait(uses);
    if (first) CloseDescriptor(mDescriptor);
}

void CmSharedDescriptor::SetMode(std::uint32_t mode) {
    const CmUse use(*this);
    int nonBlocking = mode == NmCommon::ImStreamTypes::NonBlocking;
    if (ioctl(use.Get(), FIONBIO, &nonBlocking) != 0)
        NM_THROW(NmError::CmSystemError, "Error setting i/o mode of socket!");
    mMode.store(mode, std::memory_order_relaxed);
}

short WaitForDescriptor(int descriptor, short activity, const CmDeadline& deadline) {
    for (const NmThread::CmTimedWait wait(deadline);;) {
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
    // A socket only becomes writable when a third of its buffer is free, which can take long with a slow peer. So look
    // at the number of delivered bytes as well.
    const CmTimeSpan look = timeout / 8;
    CmDeadline deadline = CmDeadline::After(timeout);
    int before = GetUndelivered(descriptor);
    while (WaitForDescriptor(descriptor, POLLOUT, CmDeadline::After(look)) == 0) {
        const int now = GetUndelivered(descriptor);
        if (now < before) deadline = CmDeadline::After(timeout);
        if (deadline.IsOver()) return false;
        before = now;
    }
    return true;
}

bool SetPeerTimeout(int descriptor, CmTimeSpan timeout, SmPeerMust must) {
    // The probes start after a quarter of the time. Several of them must get lost before the connection ends.
    const int total = static_cast<int>(std::clamp<std::int64_t>(timeout.GetSeconds(), 2, 24 * 60 * 60));
    const int idle = std::max(total / 4, 1), interval = std::max(total / 8, 1), probes = (total - idle) / interval;
    // No probe is sent while data is unacknowledged, so that case needs a limit of its own. The system also applies it
    // to a peer that has no room for more data.
    const int unacknowledged = must == SmPeerMust::Read ? total * 1000 : 0, on = 1;
    const auto set = [&](int level, int option, const int& value) {
        return setsockopt(descriptor, level, option, &value, sizeof value) == 0;
    };
    return set(IPPROTO_TCP, TCP_KEEPIDLE, idle) && set(IPPROTO_TCP, TCP_KEEPINTVL, interval) &&
           set(IPPROTO_TCP, TCP_KEEPCNT, probes) && set(IPPROTO_TCP, TCP_USER_TIMEOUT, unacknowledged) &&
           set(SOL_SOCKET, SO_KEEPALIVE, on);
}

}  // namespace NmSocket
