// Hands live data from a connection's thread to the host's, and never holds up the connection.
//
// When the host falls behind, older video goes as soon as a key frame makes it worthless, so that what is left can be
// decoded; audio, status and events stay unless they alone exceed the limit. So the limit is soft between key frames.
// 1000 entries is hard: beyond that only the newest stays, whatever it is.
//
// Threads: any number push and wait. Failures: those of the data that is pushed; an integrity error for a wait with a
// negative time-out.
#pragma once

#include <Ostrakit/Data.h>

#include <atomic>
#include <cstdint>
#include <deque>
#include <typeinfo>

#include "Primitives/CountedPtr/CountedPtr.h"
#include "Primitives/Lock/CriticalSection.h"
#include "Primitives/Thread/Condition.h"
#include "Primitives/TimeStamp/TimeSpan.h"

namespace NmToolkit {

class CmLiveDataQueue {
public:
    using CmSharedData = NmCountedPtr::CmCountedPtrTSFast<ImData>;

    explicit CmLiveDataQueue(std::uint64_t limit) : mLimit(limit) {}

    void Push(CmSharedData data);  // never null
    // False when the time has passed or a break came; a break that comes while nobody waits ends the next wait.
    [[nodiscard]] bool WaitForData(CmSharedData& data, const NmTimeStamp::CmTimeSpan& timeout);
    void Break();
    void ClearBreak();
    void Clear();

private:
    enum class SmKind { Other, Video, VideoKeyFrame };
    struct SmEntry {
        SmKind kind;
        CmSharedData data;
    };

    SmKind KindOf(const ImData& data, bool& hasMediaBytes);
    static SmKind KindOf(const void* bytes, std::uint64_t size);
    void Trim() NM_REQUIRES(mSection);
    bool TakeBreak() NM_REQUIRES(mSection);

    static constexpr std::uint64_t HardLimit = 1000;

    const std::uint64_t mLimit;
    // The class of the latest single packet. The next is nearly always of the same, which saves three dynamic casts.
    std::atomic<const std::type_info*> mPacketType{nullptr};
    NmThread::CmCriticalSection mSection{"CmLiveDataQueue"};
    NmThread::CmCondition mDataArrived{false, true};  // lets one waiter look; who leaves something passes it on
    std::uint32_t mWaiting NM_GUARDED_BY(mSection) = 0;
    std::deque<SmEntry> mEntries NM_GUARDED_BY(mSection);
    bool mBreak NM_GUARDED_BY(mSection) = false;
    // Until media flows there are no key frames to wait for, and the oldest entries go.
    bool mMediaSeen NM_GUARDED_BY(mSection) = false;
};

}  // namespace NmToolkit
