#include "Toolkits/Renderer/Queues/ImageQueueRandomAccess.h"

#include <algorithm>
#include <utility>

namespace NmToolkit {

using NmMediaProcessing::SmPictureSearch;
using NmThread::CmScopedCriticalSectionLock;

CmImageQueueRandomAccess::CmImageQueueRandomAccess(std::shared_ptr<CmVideoDataProvider> provider,
                                                   const SmImageQueueSettings& settings, ImImageQueueObserver& observer)
    : CmImageQueue(settings, observer), mSharedProvider(std::move(provider)), mProvider(*mSharedProvider) {
    mProvider.GetCache().SetPlaybackRate(0);
    mProvider.SetDecoderConfiguration(GetDecoderConfiguration());
}

void CmImageQueueRandomAccess::Invalidate(std::int64_t time1, std::int64_t time2) {
    const std::int64_t begin = std::min(time1, time2), end = std::max(time1, time2);
    mProvider.Invalidate(begin, end);
    {
        const CmScopedCriticalSectionLock lock(mLock);
        const auto isAffected = [&](const SmQueuedImage& image) {
            return image.details.previousFrameTime <= end && image.details.nextFrameTime >= begin;
        };
        if (std::any_of(mImages.begin(), mImages.end(), isAffected)) {
            mImages.clear();
            mRedraw = SmRedraw::Required;
        }
    }
    Refresh(begin, end);
}

SmRecordedFrame CmImageQueueRandomAccess::FetchFrame(std::int64_t time, TimeMatch match,
                                                     std::optional<TimeMatch> otherwise) {
    const auto isBroken = [this, before = mObserver.GetBreakCount()] { return mObserver.GetBreakCount() != before; };
    SmRecordedFrame frame = mProvider.GetFrame(time, match, isBroken);
    if (frame.result == SmPictureSearch::NoMatch && otherwise) frame = mProvider.GetFrame(time, *otherwise, isBroken);

    const std::uint32_t codec = mProvider.GetDecoder().GetCodec();
    const CmScopedCriticalSectionLock lock(mLock);
    mCodec = codec;
    mStatus = frame.result == SmPictureSearch::DecodingFailed ? SmDataStatus::Ended : SmDataStatus::Data;
    if (mStatus != SmDataStatus::Ended) mEndReported = false;
    return frame;
}

CmImageQueue::SmQueuedImage CmImageQueueRandomAccess::PrepareFrame(const SmRecordedFrame& frame) {
    SmQueuedImage image = PrepareImage(frame.surface, frame.coded, mProvider.GetDecoder());
    CmImageDetails& details = image.details;
    details.surface->WaitForSyncPoint();
    MoveToRenderDevice(image);
    details.surface->WaitForSyncPoint();
    details.previousFrameTime = mProvider.FindFrameTime(details.time, TimeMatch::Before).value_or(details.time);
    details.nextFrameTime = mProvider.FindFrameTime(details.time, TimeMatch::After).value_or(details.time);
    mProvider.CheckCodecChange();
    return image;
}

}  // namespace NmToolkit
