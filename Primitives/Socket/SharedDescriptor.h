// One connected descriptor, shared by the copies of its connection, and the waits for a single descriptor.
//
// A call that works on the descriptor holds a CmUse meanwhile. Close wakes such calls, waits until they have left and
// closes only then: the number cannot be given to another socket under their feet.
//
// Threads: any. Failures: NmError::CmSystemError from waits.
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
    // Where the socket lingers and no call is in progress, first waits for the peer to have what was written.
    void Close();

    std::uint32_t GetMode() const { return mMode.load(std::memory_order_relaxed); }
    // Throws NmError::CmSystemError; the mode is then as before.
    void SetMode(std::uint32_t mode);
    // For waits outside the system's own calls; negative when there is no limit.
    NmTimeStamp::CmTimeSpan GetReceiveTimeout() const { return NmTimeStamp::CmTimeSpan::FromMilliseconds(mTimeout); }
    void SetReceiveTimeout(std::int64_t milliseconds) { mTimeout = milliseconds > 0 ? milliseconds : -1; }

private:
    static constexpr std::uint32_t ClosedBit = 0x80000000;

    void Leave() {
        if (mUses.fetch_sub(1) == (ClosedBit | 1)) mUses.notify_all();
    }

    const int mDescriptor;
    std::atomic<std::uint32_t> mUses{0};  // and ClosedBit
    std::atomic<std::uint32_t> mMode{NmCommon::ImStreamTypes::Blocking};
    std::atomic<std::int64_t> mTimeout{-1};
};

// The activity that occurred, as poll tells it; 0 on time-out.
short WaitForDescriptor(int descriptor, short activity, const NmThread::CmDeadline& deadline);
// The socket's own limit for a write that waits; negative when there is none.
NmTimeStamp::CmTimeSpan GetSendTimeout(int descriptor);
// Waits until the socket takes more bytes. False when the peer took none for the time given.
bool WaitForProgress(int descriptor, NmTimeStamp::CmTimeSpan timeout);

}  // namespace NmSocket
