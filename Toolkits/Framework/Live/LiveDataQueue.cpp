#include "Toolkits/Framework/Live/LiveDataQueue.h"

#include <utility>

#include "MediaProcessing/GenericByteData/GenericByteDataMultiPacket.h"
#include "MediaProcessing/GenericByteData/GenericByteDataSinglePacket.h"
#include "Primitives/Thread/Deadline.h"

namespace NmToolkit {

using namespace NmMediaProcessing;

// Of a vector the first element is asked: for its own bytes it would have to copy the whole group of pictures.
CmLiveDataQueue::SmKind CmLiveDataQueue::KindOf(const ImData& data, bool& hasMediaBytes) {
    const auto* media = dynamic_cast<const ImMediaData*>(&data);
    if (media == nullptr || dynamic_cast<const ImImage*>(media) != nullptr) return SmKind::Other;
    if (const auto* vector = dynamic_cast<const ImMediaDataVector*>(media)) {
        const auto elements = vector->GetMediaDataVector();
        const SmKind kind = elements.empty() ? SmKind::Other : KindOf(*elements.front(), hasMediaBytes);
        hasMediaBytes = kind != SmKind::Other;  // only video has a joined form
        return kind;
    }
    const std::uint64_t size = media->GetDataSize();
    if (size == 0) return SmKind::Other;
    hasMediaBytes = true;
    const void* bytes = media->GetDataPointer();
    CmGenericByteData packet(bytes, size, SmAttach::OneThread);
    if (packet.IsBlock()) return SmKind::VideoKeyFrame;  // a block begins with one
    void* video = nullptr;
    std::uint64_t videoSize = 0;
    if (packet.IsMultiPacket()) {
        if (!CmGenericByteDataMultiPacket(bytes, size, SmAttach::OneThread).FindVideoPacket(video, videoSize))
            return SmKind::Other;
    } else if (packet.GetDataType() == SmPacketType::VideoStream) {
        video = const_cast<void*>(bytes);
        videoSize = size;
    } else {
        return SmKind::Other;
    }
    const bool isKeyFrame = CmGenericVideoStreamDataPacket(video, videoSize, SmAttach::OneThread).IsKeyFrame();
    return isKeyFrame ? SmKind::VideoKeyFrame : SmKind::Video;
}

void CmLiveDataQueue::Push(const CmSharedData& data) {
    bool hasMediaBytes = false;
    const SmKind kind = KindOf(*data, hasMediaBytes);
    const NmThread::CmScopedMutexLock lock(mMutex);
    mMediaSeen = mMediaSeen || hasMediaBytes;
    mEntries.push_back({kind, data});
    Trim();
    mDataArrived.Signal();
}

void CmLiveDataQueue::Trim() {
    const auto newest = std::prev(mEntries.end());
    if (mEntries.size() > mLimit) {
        if (!mMediaSeen) {
            while (mEntries.size() > mLimit) mEntries.pop_front();
        } else if (newest->kind == SmKind::VideoKeyFrame) {
            for (auto entry = mEntries.begin(); entry != newest;)
                entry = entry->kind != SmKind::Other ? mEntries.erase(entry) : std::next(entry);
            if (mEntries.size() - 1 > mLimit) mEntries.erase(mEntries.begin(), newest);
        }
    }
    if (mEntries.size() > HardLimit) mEntries.erase(mEntries.begin(), std::prev(mEntries.end()));
}

bool CmLiveDataQueue::TakeBreak() { return std::exchange(mBreak, false); }

bool CmLiveDataQueue::WaitForData(CmSharedData& data, const NmTimeStamp::CmTimeSpan& timeout) {
    const NmThread::CmScopedMutexLock lock(mMutex);
    if (TakeBreak()) return false;
    if (mEntries.empty()) {
        const auto deadline = NmThread::CmDeadline::Within(timeout);
        while (mEntries.empty()) {
            const bool inTime = mDataArrived.WaitUntil(mMutex, deadline);
            if (TakeBreak()) return false;
            if (!inTime && mEntries.empty()) return false;
        }
    }
    data = std::move(mEntries.front().data);
    mEntries.pop_front();
    return true;
}

void CmLiveDataQueue::Break() {
    const NmThread::CmScopedMutexLock lock(mMutex);
    mBreak = true;
    mDataArrived.Broadcast();
}

void CmLiveDataQueue::ClearBreak() {
    const NmThread::CmScopedMutexLock lock(mMutex);
    mBreak = false;
}

void CmLiveDataQueue::Clear() {
    const NmThread::CmScopedMutexLock lock(mMutex);
    mEntries.clear();
    mMediaSeen = false;
}

}  // namespace NmToolkit
