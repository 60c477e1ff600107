// Passes live data from a connection's thread to the host's thread, without ever blocking the connection.
//
// If the host falls behind, older video is dropped when the next key frame arrives, so the remaining video can always
// be decoded. Audio, status and events are kept unless they exceed the limit by themselves. The limit is therefore soft
// between key frames. There is also a hard limit of 1000 entries and 256 MB, beyond which only the newest entry is
// kept.
//
// Thread-safe. Failures: those of the data that is pushed, and CmIntegrityError for a negative timeout.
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

    // A group of pictures from an honest camera has far less than this number of bytes.
    static constexpr std::uint64_t DefaultHardSize = 256 << 20;

    explicit CmLiveDataQueue(std::uint64_t limit, std::uint64_t hardSize = DefaultHardSize)
        : mLimit(limit), mHardSize(hardSize) {}

    void Push(CmSharedData data);  // The data must not be null.
    // Returns false on timeout or after a break. A break that arrives while no thread is waiting ends the next wait.
    [[nodiscard]] bool WaitForData(CmSharedData& data, const NmTimeStamp::CmTimeSpan& timeout);
    void Break();
    void ClearBreak();
    void Clear();

private:
    enum class SmKind { Other, Video, VideoKeyFrame };
    struct SmEntry {
        SmKind kind;
        std::uint64_t size;  // In bytes.
        CmSharedData data;
    };

    SmKind KindOf(const ImData& data, bool& hasMediaBytes, std::uint64_t& size);
    static SmKind KindOf(const void* bytes, std::uint64_t size);
    void Trim() NM_REQUIRES(mSection);
    void KeepNewest() NM_REQUIRES(mSection);
    void DropOldest() NM_REQUIRES(mSection);
    bool TakeBreak() NM_REQUIRES(mSection);

    static constexpr std::uint64_t HardLimit = 1000;

    const std::uint64_t mLimit, mHardSize;
    // The class of the latest single packet. The next one nearly always has the same class, which saves three dynamic
    // casts.
    std::atomic<const std::type_info*> mPacketType{nullptr};
    NmThread::CmCriticalSection mSection{"CmLiveDataQueue"};
    NmThread::CmCondition mDataArrived{false, true};  // Wakes one waiter, which sets it again if data remains.
    std::uint32_t mWaiting NM_GUARDED_BY(mSection) = 0;
    std::deque<SmEntry> mEntries NM_GUARDED_BY(mSection);
    std::uint64_t mSize NM_GUARDED_BY(mSection) = 0;  // Of all entries.
    bool mBreak NM_GUARDED_BY(mSection) = false;
    // Until media arrives there are no key frames to wait for, so the oldest entries are dropped.
    bool mMediaSeen NM_GUARDED_BY(mSection) = false;
};

}  // namespace NmToolkit
