// Passes live items from a connection's thread to the host's thread, without ever blocking the connection.
//
// If the host falls behind, older video is dropped when the next key frame arrives, so the remaining video can always
// be decoded. Audio, status and events are kept unless they exceed the limit by themselves. The limit is therefore soft
// between key frames. There is also a hard limit of 1000 entries and 256 MB, beyond which only the newest entry is
// kept.
//
// Thread-safe. Failures: std::bad_alloc, and CmIntegrityError for a negative timeout.
#pragma once

#include <algorithm>
#include <cstdint>
#include <deque>
#include <iterator>
#include <utility>

#include "Primitives/Lock/CriticalSection.h"
#include "Primitives/Thread/Condition.h"
#include "Primitives/Thread/Deadline.h"
#include "Toolkits/Framework/Data/MediaDataByteBuffer.h"

namespace NmToolkit {

enum class SmLiveItemKind { Other, Video, VideoKeyFrame };

SmLiveItemKind GetLiveItemKind(const void* packet, std::uint64_t size);

// An item owns what it holds, such as a std::unique_ptr.
template <class Item>
class CmLiveDataQueue {
public:
    // A group of pictures from an honest camera has far less than this number of bytes.
    static constexpr std::uint64_t DefaultHardSize = 256 << 20;

    explicit CmLiveDataQueue(std::uint64_t limit, std::uint64_t hardSize = DefaultHardSize)
        : mLimit(limit), mHardSize(hardSize) {}

    // The packet is that of the item, and null if the item is no media.
    void Push(Item item, const CmSharedByteBuffer& packet) {
        const std::uint64_t size = packet ? packet->GetSize() : 0;
        const SmLiveItemKind kind = size != 0 ? GetLiveItemKind(packet->GetData(), size) : SmLiveItemKind::Other;
        const NmThread::CmScopedCriticalSectionLock lock(mSection);
        mMediaSeen = mMediaSeen || size != 0;
        mEntries.push_back({kind, size, std::move(item)});
        mSize += size;
        Trim();
        if (mWaiting > 0) mItemArrived.Set();
    }

    // Returns false on timeout or after a break. A break that arrives while no thread is waiting ends the next wait.
    [[nodiscard]] bool WaitForItem(Item& item, const NmTimeStamp::CmTimeSpan& timeout) {
        Item replaced{};  // Destroyed after the lock is released, so that Push does not wait for it.
        const NmThread::CmScopedCriticalSectionLock lock(mSection);
        if (TakeBreak() || (mEntries.empty() && !AwaitEntry(timeout))) return false;
        replaced = std::exchange(item, std::move(mEntries.front().item));
        DropOldest();
        return true;
    }

    void Break() {
        const NmThread::CmScopedCriticalSectionLock lock(mSection);
        mBreak = true;
        if (mWaiting > 0) mItemArrived.Set();
    }

    void ClearBreak() {
        const NmThread::CmScopedCriticalSectionLock lock(mSection);
        mBreak = false;
    }

    void Clear() {
        std::deque<SmEntry> cleared;  // Destroyed after the lock is released.
        const NmThread::CmScopedCriticalSectionLock lock(mSection);
        mEntries.swap(cleared);
        mSize = 0;
        mMediaSeen = false;
    }

private:
    struct SmEntry {
        SmLiveItemKind kind;
        std::uint64_t size;  // In bytes.
        Item item;
    };

    void Trim() NM_REQUIRES(mSection) {
        if (mEntries.size() > mLimit) {
            if (!mMediaSeen) {
                while (mEntries.size() > mLimit) DropOldest();
            } else if (mEntries.back().kind == SmLiveItemKind::VideoKeyFrame) {
                const auto newest = std::prev(mEntries.end());
                const auto isOld = [&](const SmEntry& entry) NM_REQUIRES(mSection) {
                    if (entry.kind == SmLiveItemKind::Other) return false;
                    mSize -= entry.size;
                    return true;
                };
                mEntries.erase(std::remove_if(mEntries.begin(), newest, isOld), newest);
                if (mEntries.size() - 1 > mLimit) KeepNewest();
            }
        }
        if (mEntries.size() > HardLimit || mSize > mHardSize) KeepNewest();
    }
    void KeepNewest() NM_REQUIRES(mSection) {
        while (mEntries.size() > 1) DropOldest();
    }
    void DropOldest() NM_REQUIRES(mSection) {
        mSize -= mEntries.front().size;
        mEntries.pop_front();
    }

    bool TakeBreak() NM_REQUIRES(mSection) { return std::exchange(mBreak, false); }
    // Returns false on timeout or after a break.
    bool AwaitEntry(const NmTimeStamp::CmTimeSpan& timeout) NM_REQUIRES(mSection) {
        const auto deadline = NmThread::CmDeadline::Within(timeout);
        ++mWaiting;
        bool isOver = false, isBroken = false;
        while (mEntries.empty() && !isOver && !isBroken) {
            isOver = deadline.IsOver();
            if (!isOver) {
                const NmThread::CmScopedCriticalSectionLock unlock(mSection, NmThread::SmInverse::Unlock);
                mItemArrived.WaitUntil(deadline);
            }
            isBroken = TakeBreak();
        }
        --mWaiting;
        // The event wakes one thread, even if several entries have arrived.
        if (mWaiting > 0 && (isBroken ? !mEntries.empty() : mEntries.size() > 1)) mItemArrived.Set();
        return !isBroken && !mEntries.empty();
    }

    static constexpr std::uint64_t HardLimit = 1000;

    const std::uint64_t mLimit, mHardSize;
    NmThread::CmCriticalSection mSection{"CmLiveDataQueue"};
    NmThread::CmCondition mItemArrived{false, true};  // Wakes one waiter, which sets it again if items remain.
    std::uint32_t mWaiting NM_GUARDED_BY(mSection) = 0;
    std::deque<SmEntry> mEntries NM_GUARDED_BY(mSection);
    std::uint64_t mSize NM_GUARDED_BY(mSection) = 0;  // All entries'.
    bool mBreak NM_GUARDED_BY(mSection) = false;
    // Until media arrives there are no key frames to wait for, so the oldest entries are dropped.
    bool mMediaSeen NM_GUARDED_BY(mSection) = false;
};

}  // namespace NmToolkit
