// Hands live data from a connection's thread to the host's. It never holds up the connection and never shows the host a
// picture that cannot be decoded: when the host falls behind, older video goes as soon as a key frame makes it
// worthless, while audio, status and events stay. So the limit is soft between key frames; 1000 entries is hard.
//
// Threads: one pushes, any number wait. Failures: those of the data that is pushed.
#pragma once

#include <Ostrakit/Data.h>

#include <cstdint>
#include <deque>
#include <typeinfo>

#include "Primitives/CountedPtr/CountedPtr.h"
#include "Primitives/Thread/Condition.h"
#include "Primitives/Thread/CriticalSection.h"
#include "Primitives/TimeStamp/TimeSpan.h"

namespace NmToolkit {

class CmLiveDataQueue {
public:
    using CmSharedData = NmCountedPtr::CmCountedPtrTSFast<ImData>;

    explicit CmLiveDataQueue(std::uint64_t limit) : mLimit(limit) {}

    void Push(CmSharedData data);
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

    enum class SmShape { Other, Media, Vector };

    SmShape ShapeOf(const ImData& data);
    SmKind KindOf(const ImData& data, bool& hasMediaBytes);
    static SmKind KindOf(const void* bytes, std::uint64_t size);
    void Trim() NM_REQUIRES(mSection);
    bool TakeBreak() NM_REQUIRES(mSection);

    static constexpr std::uint64_t HardLimit = 1000;

    const std::uint64_t mLimit;
    // Of the thread that pushes: a stream's packets are nearly always of one class.
    const std::type_info* mLastType = nullptr;
    SmShape mLastShape = SmShape::Other;
    NmThread::CmCriticalSection mSection{"CmLiveDataQueue"};
    NmThread::CmCondition mDataArrived{false, true};  // lets one waiter look; who leaves something passes it on
    std::uint32_t mWaiting NM_GUARDED_BY(mSection) = 0;
    std::deque<SmEntry> mEntries NM_GUARDED_BY(mSection);
    bool mBreak NM_GUARDED_BY(mSection) = false;
    // Until media flows there are no key frames to wait for, and the oldest entries go.
    bool mMediaSeen NM_GUARDED_BY(mSection) = false;
};

}  // namespace NmToolkit
