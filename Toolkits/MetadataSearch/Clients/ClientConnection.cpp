/*
 * Connects to a search server and moves bytes over a non-blocking socket. Reading and sending try
 * the socket first and poll when nothing moved, so a ready socket costs no extra wait. Polls made
 * through Wait also cover the break event, which lets another thread's Set end a blocked call with
 * a break error. The connection attempt is stopped through a separate cancel object, which Set and
 * Reset change along with the event.
 */
#include "Toolkits/MetadataSearch/Clients/ClientConnection.h"

#include <poll.h>

#include <optional>

#include "Primitives/Thread/MultiWait.h"
#include "Toolkits/Framework/Errors/ToolkitErrors.h"
#include "Toolkits/MetadataSearch/Wire/Protocol.h"

namespace NmToolkit {
namespace {

using NmError::CmError;
using NmThread::CmDeadline;
using NmThread::CmMultiWaitOS;
using NmTimeStamp::CmTimeSpan;

constexpr char TimedOut[] = "Connection to server timed out!";

}  // namespace

CmTimeSpan ToTimeout(std::int64_t milliseconds) {
    constexpr std::int64_t ShortestWithoutLimit = 0xFFFFFFFF;  // As in CmDeadline.
    // For example, 4294967294 passes unchanged, while 4294967295, about 49.7 days, becomes -1.
    return CmTimeSpan::FromMilliseconds(milliseconds < 0 || milliseconds >= ShortestWithoutLimit ? -1 : milliseconds);
}

void CmBreakSignal::Set() {
    const NmThread::CmScopedCriticalSectionLock lock(mSection);
    mEvent.Set();
    mConnectCancel.Cancel(/*throwOnCancel=*/false);
}

bool CmBreakSignal::Reset() {
    const NmThread::CmScopedCriticalSectionLock lock(mSection);
    const bool wasSet = mEvent.IsSet();
    mEvent.Reset();
    mConnectCancel.HandleCancelSignal();
    return wasSet;
}

void CmBreakSignal::ThrowIfSet() {
    if (IsSet()) throw CmBreakError<ImBreakError::Requested>();
}

CmClientConnection::CmClientConnection(const SmServerAddress& server, std::int64_t timeout, CmBreakSignal& breakSignal,
                                       NmSocket::SmPeerMust serverMust)
    : mBreak(breakSignal) {
    mBreak.ThrowIfSet();
    mClient.Open();
    mSocket = mClient.Connect(server.port, server.host, ToTimeout(timeout), &mBreak.GetConnectCancel());
    // A null socket means either a break or a timeout. The event stays set after the attempt has
    // consumed the cancel object, so it tells the two apart.
    if (!mSocket) {
        mBreak.ThrowIfSet();
        NM_THROW(CmError, TimedOut);
    }
    mSocket->SetSendBufferSize(NmSearchWire::ClientSendBufferSize);
    mSocket->SetReceiveBufferSize(NmSearchWire::BufferSize);
    mSocket->SetTCPNoDelay(true);
    mSocket->SetPeerTimeout(CmTimeSpan::FromMinutes(1), serverMust);
    // Closing must not wait for a server that has stopped reading. The system still sends what is buffered.
    mSocket->SetLingerValue(false, {});
}

std::size_t CmClientConnection::Read(void* buffer, std::size_t count, std::uint32_t) {
    for (;;) {
        // A server that never pauses must not escape the break and the deadline, so they are checked before each read.
        mBreak.ThrowIfSet();
        if (mDeadline.IsOver()) NM_THROW(CmError, TimedOut);
        if (const std::size_t received = mSocket->Read(buffer, count, NonBlocking)) return received;
        // The result can be ignored: after a timeout, the next pass finds the deadline over and
        // throws.
        Wait(POLLIN, mDeadline);
    }
}

void CmClientConnection::Send(std::string_view bytes) {
    while (!bytes.empty())
        if (!SendSome(bytes) && !Wait(POLLOUT, mDeadline)) NM_THROW(CmError, TimedOut);
}

void CmClientConnection::SendStream(std::string_view bytes, NmThread::CmCondition& stopping, CmTimeSpan patience) {
    // A socket counts as writable only when much of its buffer is free, so smaller progress shows only by trying.
    constexpr auto RetryInterval = CmTimeSpan::FromMilliseconds(100);
    // Runs from the first try that moved nothing after `stopping` was set, and any progress clears
    // it. With a patience of two seconds, a server that takes a few bytes each second is not given
    // up.
    std::optional<CmDeadline> giveUp;
    while (!bytes.empty()) {
        if (SendSome(bytes)) {
            giveUp.reset();
        } else if (!stopping.IsSet()) {
            CmMultiWaitOS::WaitAny({{mSocket->GetDescriptor(), POLLOUT}, stopping}, CmDeadline::Never());
        } else {
            if (!giveUp) giveUp = CmDeadline::After(patience);
            if (giveUp->IsOver()) NM_THROW(CmError, TimedOut);
            // Unlike the wait above, this one also ends with an error on Break.
            Wait(POLLOUT, CmDeadline::After(RetryInterval));
        }
    }
}

bool CmClientConnection::SendSome(std::string_view& bytes) {
    const std::size_t sent = mSocket->Write(bytes.data(), bytes.size(), NonBlocking);
    bytes.remove_prefix(sent);
    return sent > 0;
}

bool CmClientConnection::Wait(short activity, const CmDeadline& deadline) {
    const auto ready = CmMultiWaitOS::WaitAny({mBreak.GetEvent(), {mSocket->GetDescriptor(), activity}}, deadline);
    // Checked before the result is used, so a break wins even if the socket became ready as well.
    mBreak.ThrowIfSet();
    return ready.has_value();
}

}  // namespace NmToolkit
