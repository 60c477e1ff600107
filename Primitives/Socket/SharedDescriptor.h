// A connected descriptor that the copies of a connection share, and functions for a single descriptor.
//
// Each call holds a CmUse while it uses the descriptor. Close wakes those calls and waits for them to return before it
// closes, so the descriptor number cannot be reused while a call is still using it.
//
// Thread-safe. The waits throw NmError::CmSystemError.
#pragma once

#include <poll.h>

#include <atomic>
#include <cstdint>

#include "Primitives/Common/Streams.h"
#include "Primitives/Socket/Socket.h"
#include "Primitives/Thread/Deadline.h"
#include "Primitives/TimeStamp/TimeSpan.h"

namespace NmSocket {

class CmSharedDescriptor {
public:
    class CmUse {
    public:
        explicit CmUse(CmSharedDescriptor& shared)
            : mShared(shared), mClosed((shared.mUses.fetch_add(1) & ClosedBit) != 0) {}
        ~CmUse() { mShared.Leave(); }
        CmUse(const CmUse&) = delete;
        CmUse& operator=(const CmUse&) = delete;
        int Get() const { return mClosed ? InvalidDescriptor : mShared.mDescriptor; }

    private:
        CmSharedDescriptor& mShared;
        const bool mClosed;
    };

    explicit CmSharedDescriptor(int descriptor) : mDescriptor(descriptor) {}
    ~CmSharedDescriptor() { Close(); }
    CmSharedDescriptor(const CmSharedDescriptor&) = delete;
    CmSharedDescriptor& operator=(const CmSharedDescriptor&) = delete;

    int Get() const { return (mUses.load() & ClosedBit) != 0 ? InvalidDescriptor : mDescriptor; }
    // If the socket lingers and no call is in progress, this first waits until the peer has received the written data.
    void Close();

    std::uint32_t GetMode() const { return mMode.load(std::memory_order_relaxed); }
    // Throws NmError::CmSystemError on failure, and leaves the mode unchanged.
    void SetMode(std::uint32_t mode);
    // Returns the timeout for waits that the library does itself. A negative value means no limit.
    NmTimeStamp::CmTimeSpan GetReceiveTimeout() const { return NmTimeStamp::CmTimeSpan::FromMilliseconds(mTimeout); }
    void SetReceiveTimeout(std::int64_t milliseconds) { mTimeout = milliseconds > 0 ? milliseconds : -1; }

private:
    static constexpr std::uint32_t ClosedBit = 0x80000000;

    void Leave() {
        if (mUses.fetch_sub(1) == (ClosedBit | 1)) mUses.notify_all();
    }

    const int mDescriptor;
    std::atomic<std::uint32_t> mUses{0};  // The number of uses, combined with ClosedBit.
    std::atomic<std::uint32_t> mMode{NmCommon::ImStreamTypes::Blocking};
    std::atomic<std::int64_t> mTimeout{-1};
};

// Returns the events that occurred, as poll reports them, or 0 on timeout.
short WaitForDescriptor(int descriptor, short activity, const NmThread::CmDeadline& deadline);
// Returns the socket's send timeout, or a negative value if it has none.
NmTimeStamp::CmTimeSpan GetSendTimeout(int descriptor);
// Waits until the socket accepts more data. Returns false if the peer reads nothing for the whole timeout.
bool WaitForProgress(int descriptor, NmTimeStamp::CmTimeSpan timeout);
// Applies to all TCP connections that set no other. A peer that vanished must not hold what it has locked for long, but
// a short interruption of the network is no reason to end a session.
constexpr NmTimeStamp::CmTimeSpan DefaultPeerTimeout = NmTimeStamp::CmTimeSpan::FromMinutes(2);
// See CmStreamSocketConnection::SetPeerTimeout. The connections that a listening socket accepts inherit its setting.
// Returns false on failure.
bool SetPeerTimeout(int descriptor, NmTimeStamp::CmTimeSpan timeout, SmPeerMust must);

}  // namespace NmSocket
