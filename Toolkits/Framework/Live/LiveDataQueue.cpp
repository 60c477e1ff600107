#include "Toolkits/Framework/Live/LiveDataQueue.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "MediaProcessing/GenericByteData/GenericByteDataHelpers.h"
#include "MediaProcessing/GenericByteData/GenericByteDataMultiPacket.h"
#include "Primitives/Thread/Deadline.h"

namespace NmToolkit {

using namespace NmMediaProcessing;

// A vector is judged by its first element, because getting its own bytes would copy the whole group of pictures.
CmLiveDataQueue::SmKind CmLiveDataQueue::KindOf(const ImData& data, bool& hasMediaBytes, std::uint64_t& size) {
    if (&typeid(data) != mPacketType.load(std::memory_order_relaxed)) {
        if (const auto* vector = dynamic_cast<const ImMediaDataVector*>(&data)) {
            const auto elements = vector->GetMediaDataVector();
            const SmKind kind = elements.empty() ? SmKind::Other : KindOf(*elements.front(), hasMediaBytes, size);
            hasMediaBytes = kind != SmKind::Other;  // Only video has a joined form.
            size = 0;
            for (const ImMediaData* element : elements) size += element->GetDataSize();
            return kind;
        }
        // A status throws if it is asked for its size.
        if (!dynamic_cast<const ImMediaData*>(&data) || dynamic_cast<const ImImage*>(&data)) return SmKind::Other;
        mPacketType.store(&typeid(data), std::memory_order_relaxed);
    }
    size = data.GetDataSize();
    if (size == 0) return SmKind::Other;
    hasMediaBytes = true;
    return KindOf(data.GetDataPointer(), size);
}

CmLiveDataQueue::SmKind CmLiveDataQueue::KindOf(const void* bytes, std::uint64_t size) {
    const SmStreamPacketHeader header(bytes, size);
    if (header.IsValid())
        return header.keyFrame ? SmKind::VideoKeyFrame : header.IsVideo() ? SmKind::Video : SmKind::Other;
    const CmGenericByteDataMultiPacket packet(bytes, size, SmAttach::OneThread);
    if (packet.IsBlock()) return SmKind::VideoKeyFrame;  // A block begins with one.
    void* video = nullptr;
    std::uint64_t videoSize = 0;
    return packet.FindVideoPacket(video, videoSize) ? KindOf(video, videoSize) : SmKind::Other;
}

void CmLiveDataQueue::Push(CmSharedData data) {
    bool hasMediaBytes = false;
    std::uint64_t size = 0;
    const SmKind kind = KindOf(*data, hasMediaBytes, size);
    const NmThread::CmScopedCriticalSectionLock lock(mSection);
    mMediaSeen = mMediaSeen || hasMediaBytes;
    mEntries.push_back({kind, size, std::move(data)});
    mSize += size;
    Trim();
    if (mWaiting > 0) mDataArrived.Set();
}

void CmLiveDataQueue::Trim() {
    if (mEntries.size() > mLimit) {
        if (!mMediaSeen) {
            while (mEntries.size() > mLimit) DropOldest();
        } else if (mEntries.back().kind == SmKind::VideoKeyFrame) {
            const auto newest = std::prev(mEntries.end());
            const auto isOld = [&](const SmEntry& entry) NM_REQUIRES(mSection) {
                if (entry.kind == SmKind::Other) return false;
                mSize -= entry.size;
                return true;
            };
            mEntries.erase(std::remove_if(mEntries.begin(), newest, isOld), newest);
            if (mEntries.size() - 1 > mLimit) KeepNewest();
        }
    }
    if (mEntries.size() > HardLimit || mSize > mHardSize) KeepNewest();
}

void CmLiveDataQueue::KeepNewest() {
    while (mEntries.size() > 1) DropOldest();
}

void CmLiveDataQueue::DropOldest() {
    mSize -= mEntries.front().size;
    mEntries.pop_front();
}

bool CmLiveDataQueue::TakeBreak() { return std::exchange(mBreak, false); }

bool CmLiveDataQueue::WaitForData(CmSharedData& data, const NmTimeStamp::CmTimeSpan& timeout) {
    CmSharedData replaced;  // Destroyed after the lock is released, so that Push does not wait for it.
    const NmThread::CmScopedCriticalSectionLock lock(mSection);
    if (TakeBreak()) return false;
    if (mEntries.empty()) {
        const auto deadline = NmThread::CmDeadline::Within(timeout);
        ++mWaiting;
        bool isOver = false, isBroken = false;
        while (mEntries.empty() && !isOver && !isBroken) {
            isOver = deadline.IsOver();
            if (!isOver) {
                const NmThread::CmScopedCriticalSectionLock unlock(mSection, NmThread::SmInverse::Unlock);
                mDataArrived.WaitUntil(deadline);
            }
            isBroken = TakeBreak();
        }
        --mWaiting;
        // The event wakes one thread, even if several entries have arrived.
        if (mWaiting > 0 && (isBroken ? !mEntries.empty() : mEntries.size() > 1)) mDataArrived.Set();
        if (isBroken || mEntries.empty()) return false;
    }
    replaced = std::exchange(data, std::move(mEntries.front().data));
    DropOldest();
    return true;
}

void CmLiveDataQueue::Break() {
    const NmThread::CmScopedCriticalSectionLock lock(mSection);
    mBreak = true;
    if (mWaiting > 0) mDataArrived.Set();
}

void CmLiveDataQueue::ClearBreak() {
    const NmThread::CmScopedCriticalSectionLock lock(mSection);
    mBreak = false;
}

void CmLiveDataQueue::Clear() {
    std::deque<SmEntry> cleared;  // Destroyed after the lock is released.
    const NmThread::CmScopedCriticalSectionLock lock(mSection);
    mEntries.swap(cleared);
    mSize = 0;
    mMediaSeen = false;
}

}  // namespace NmToolkit
