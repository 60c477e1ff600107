/*
 * Turns a time in a recording into an image for the queue. A derived queue calls FetchFrame, which
 * searches the provider and records codec and status, and then hands a frame with a picture to
 * PrepareFrame, which completes it for rendering. The search runs without mLock; the lock is taken
 * afterwards for the state that the render thread shares. Invalidate goes the other way and
 * discards what a changed recording has made wrong.
 */
#include "Toolkits/Renderer/Queues/ImageQueueRandomAccess.h"

#include <algorithm>
#include <utility>

#include "Toolkits/Renderer/Common/Timer.h"

namespace NmToolkit {

using NmMediaProcessing::SmPictureSearch;
using NmThread::CmScopedCriticalSectionLock;

// The parameter has been moved from, so mProvider must be bound through mSharedProvider, which is
// declared first and therefore initialised first.
CmImageQueueRandomAccess::CmImageQueueRandomAccess(std::shared_ptr<CmVideoDataProvider> provider,
                                                   const SmImageQueueSettings& settings, ImImageQueueObserver& observer)
    : CmImageQueue(settings, observer), mSharedProvider(std::move(provider)), mProvider(*mSharedProvider) {
    mProvider.GetCache().SetPlaybackRate(0);
    mProvider.SetDecoderConfiguration(GetDecoderConfiguration());
    // The provider may come from the queue that this one replaces, so rate, configuration and this
    // callback are set anew.
    mProvider.SetInterruption([this] { return IsOutdated(); });
}

void CmImageQueueRandomAccess::Invalidate(std::int64_t time1, std::int64_t time2) {
    const std::int64_t begin = std::min(time1, time2), end = std::max(time1, time2);
    mProvider.Invalidate(begin, end);
    {
        const CmScopedCriticalSectionLock lock(mLock);
        const auto isAffected = [&](const SmQueuedImage& image) {
            // The neighbours count too: with neighbours at 100 and 180, an image at 140 is
            // affected by a change from 150 to 160, because its next time may no longer hold. One
            // such image empties the whole queue.
            return image.details.previousFrameTime <= end && image.details.nextFrameTime >= begin;
        };
        if (std::any_of(mImages.begin(), mImages.end(), isAffected)) {
            mImages.clear();
            mRedraw = SmRedraw::Required;
        }
    }
    Refresh(begin, end);
}

bool CmImageQueueRandomAccess::IsOutdated() {
    if (mMustAnswer || !mObserver.HasNewerRequest()) return false;
    // Keeps the time of the first refusal, not of the latest.
    if (!mGivenUpSince) mGivenUpSince = GetSteadyTime();
    return true;
}

SmRecordedFrame CmImageQueueRandomAccess::FetchFrame(std::int64_t time, TimeMatch match,
                                                     std::optional<TimeMatch> otherwise) {
    constexpr std::int64_t longestWithoutAnswer = 1000;
    mMustAnswer = mGivenUpSince && GetSteadyTime() - *mGivenUpSince >= longestWithoutAnswer;
    // The count is taken before the search, so a break requested during it ends it even when
    // mMustAnswer is set.
    const auto isInterrupted = [this, before = mObserver.GetBreakCount()] {
        return mObserver.GetBreakCount() != before || IsOutdated();
    };
    SmRecordedFrame frame = mProvider.GetFrame(time, match, isInterrupted);
    if (frame.result == SmPictureSearch::NoMatch && otherwise)
        frame = mProvider.GetFrame(time, *otherwise, isInterrupted);
    if (!frame) mGivenUpSince.reset();

    const std::uint32_t codec = mProvider.GetDecoder().GetCodec();
    const CmScopedCriticalSectionLock lock(mLock);
    mCodec = codec;
    // Finding nothing is no failure; the status stays Data.
    mStatus = frame.result == SmPictureSearch::DecodingFailed ? SmDataStatus::Ended : SmDataStatus::Data;
    if (mStatus != SmDataStatus::Ended) mEndReported = false;
    return frame;
}

CmImageQueue::SmQueuedImage CmImageQueueRandomAccess::PrepareFrame(const SmRecordedFrame& frame) {
    SmQueuedImage image = PrepareImage(frame.surface, frame.coded, mProvider.GetDecoder());
    CmImageDetails& details = image.details;
    // The group of packets must not live as long as the surface, which the host's thread may free.
    if (details.surface != frame.surface) details.surface->SetNotes(nullptr);
    details.surface->WaitForSyncPoint();
    MoveToRenderDevice(image);
    details.surface->WaitForSyncPoint();
    // Without a neighbour, the picture's own time stands in.
    details.previousFrameTime = mProvider.FindFrameTime(details.time, TimeMatch::Before).value_or(details.time);
    details.nextFrameTime = mProvider.FindFrameTime(details.time, TimeMatch::After).value_or(details.time);
    mProvider.CheckCodecChange();
    mGivenUpSince.reset();
    return image;
}

}  // namespace NmToolkit
