/*
 * Keeps a short queue of decoded pictures ahead of a clock, and hands each out when it is due.
 * DecodeStep does the work in small portions and returns how long to wait: PlanFetch chooses the
 * next picture from the clock and the newest queued image, Fetch decodes it, and Put queues it for
 * TakeNextImage. When decoding falls behind, the plan skips ahead, guided by the measured decoding
 * speed. SetSpeed and Synchronize change the clock and may empty the queue; Synchronize works with
 * the speed that was set last. Clock, images and shown picture are shared under mLock.
 */
#include "Toolkits/Renderer/Queues/ImageQueuePlayback.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace NmToolkit {
namespace {

using NmMediaProcessing::SmPictureSearch;
using NmThread::CmScopedCriticalSectionLock;

// In milliseconds.
constexpr std::int64_t LeastDecodeAhead = 50;
constexpr std::int64_t ShortWait = 10, WaitAfterFailure = 100, WaitAtEnd = 1000;
constexpr std::int64_t PrefetchTrial = 2000;
constexpr std::int64_t LeastMeasuredTime = 50, MostMeasuredTime = 1000;
// The first is scaled by the speed: at fourfold speed, a difference below 80 ms of media time is
// tolerated.
constexpr std::int64_t ToleratedClockError = 20, LongestCorrection = 1000;

}  // namespace

CmImageQueuePlayback::CmImageQueuePlayback(std::shared_ptr<CmVideoDataProvider> provider,
                                           const SmImageQueueSettings& settings, ImImageQueueObserver& observer)
    : CmImageQueueRandomAccess(std::move(provider), settings, observer) {}

bool CmImageQueuePlayback::TakeNextImage(CmImageDetails& image) {
    if (!mDirection && !mShowFrontAtOnce) return false;
    if (mImages.empty()) {
        ReportUnderflow();
        if (mStatus != SmDataStatus::Ended || std::exchange(mEndReported, true)) return false;
        image = MakeBlank(ImageStatus::EndOfData, mClock.GetTime());
        MarkAsShown({image});
    } else {
        const bool isDue = mDirection && DropExpired(mClock.GetTime(), *mDirection);
        // An image that is shown early is copied and stays in the queue, so PlanFetch still goes
        // on from its time.
        if (!isDue && !mShowFrontAtOnce) return false;
        image = mImages.front().details;
        MarkAsShown(mImages.front());
        if (isDue) {
            mImages.pop_front();
            ReportQueueSize();
        }
    }
    mShownTime = image.time;
    mShownStatus = image.status;
    mShowFrontAtOnce = false;
    return true;
}

std::int64_t CmImageQueuePlayback::GetClockTime() {
    const CmScopedCriticalSectionLock lock(mLock);
    return mClock.GetTime();
}

std::int64_t CmImageQueuePlayback::GetPosition() {
    const CmScopedCriticalSectionLock lock(mLock);
    // Next to a gap or at an end, the clock may be far from the picture, so the clock counts
    // there.
    return mShownTime && mShownStatus == ImageStatus::Ordinary ? *mShownTime : mClock.GetTime();
}

void CmImageQueuePlayback::SetSpeed(double speed) {
    mSpeed = std::isfinite(speed) ? speed : 0;
    {
        const CmScopedCriticalSectionLock lock(mLock);
        mClock.SetSpeed(mSpeed);
        // A redraw while the playback stood may have left a picture of another place. Others are ordered for the other
        // direction.
        if ((!mDirection && mSpeed != 0) || IsBeyond(0, GetSpan())) mImages.clear();
        mDirection.reset();
        if (mSpeed != 0) mDirection = mSpeed > 0 ? SmDirection::Forward : SmDirection::Backward;
    }
    if (mSpeed < 0) mProvider.ExpectToGoBack();
    if (!mIsPrefetching) return;
    // The trial starts anew after a standstill, as the time spent standing says nothing about
    // prefetching.
    if (mProvider.GetCache().GetPlaybackRate() == 0) mPrefetchStart = GetSteadyTime();
    mProvider.GetCache().SetPlaybackRate(mSpeed);
}

// At double speed, a clock that is 30 ms off is left alone, as the limit is 40, and one that is
// 500 ms off is set but keeps the images. Beyond 2000 ms they are dropped. Slow playback keeps the
// limit of 1000 ms for that. At speed 0 the clock is set and the queue emptied regardless of the
// distance.
void CmImageQueuePlayback::Synchronize(std::int64_t position, std::int64_t delay) {
    const CmScopedCriticalSectionLock lock(mLock);
    const std::int64_t target = AdvanceMediaTime(position, delay, mSpeed);
    const auto jump = static_cast<double>(std::abs(target - mClock.GetTime()));
    if (mImages.empty() || jump >= std::abs(mSpeed) * ToleratedClockError) {
        mClock.Set(target, mSpeed);
        if (mSpeed == 0 || jump > std::max(std::abs(mSpeed), 1.0) * LongestCorrection) mImages.clear();
    }
    mHasJumped = mImages.empty();
    if (mHasJumped && mSpeed != 0) mShownTime.reset();  // A redraw must not return to the earlier place.
}

std::int64_t CmImageQueuePlayback::DecodeStep() {
    FreeUsedImages();
    const std::int64_t now = GetClockTime();
    // After a jump, the picture at the clock is shown without waiting to become due. If it cannot
    // be decoded, the step goes on with an ordinary fetch.
    if (mHasJumped && mSpeed != 0) {
        const bool isShown = ShowAt(now);
        mHasJumped = false;
        if (isShown) return 0;
    }
    const SmFetch fetch = PlanFetch(now);
    ControlPrefetching(fetch);
    std::int64_t wait = IsFull() ? DecodeAhead() : Fetch(fetch);

    std::uint32_t tag, shownStatus;
    {
        const CmScopedCriticalSectionLock lock(mLock);
        tag = mSynchronizationTag;
        shownStatus = mShownStatus;
    }
    // A new tag announces a new request, which makes a redraw pointless.
    if (mRedraw == SmRedraw::Required || (mRedraw == SmRedraw::Wanted && mSpeed == 0 && tag == mTagOfLastStep)) {
        std::int64_t shownTime = now;
        {
            const CmScopedCriticalSectionLock lock(mLock);
            shownTime = mShownTime.value_or(now);
        }
        ShowAt(shownTime);
        wait = 0;
    }
    mRedraw = SmRedraw::No;
    mTagOfLastStep = tag;

    // Once the picture next to the gap is shown, its status ends this condition, so the jump is
    // not repeated at each step.
    if (shownStatus == ImageStatus::Ordinary && mProvider.HasGapAt(now)) JumpOverGap();
    return wait;
}

CmImageQueuePlayback::SmFetch CmImageQueuePlayback::PlanFetch(std::int64_t now) {
    const bool isForward = mSpeed >= 0;
    std::optional<std::int64_t> newest;
    // A picture can be due before its own time. Playing forward, it is found by that time and so may be fetched late.
    bool isLate = false;
    {
        const CmScopedCriticalSectionLock lock(mLock);
        if (!mImages.empty()) {
            newest = mImages.back().details.time;
            isLate = IsBeyond(now, isForward ? *newest : mImages.back().GetDueTime());
        }
        // With the clock at 500 and images at 400, 440 and 480, the first two are dropped. The
        // last stays as the point to go on from, and as something to show.
        if (isLate) {
            ReportOverflow(mImages.size() - 1);
            mImages.erase(mImages.begin(), mImages.end() - 1);
        }
    }
    const TimeMatch ahead = isForward ? TimeMatch::AtOrAfter : TimeMatch::AtOrBefore;
    const TimeMatch behind = isForward ? TimeMatch::AtOrBefore : TimeMatch::AtOrAfter;
    const TimeMatch following = isForward ? TimeMatch::After : TimeMatch::Before;

    // Within a gap, the picture before it is preferred, and elsewhere the one that the clock
    // reaches next.
    if (!newest) return mProvider.HasGapAt(now) ? SmFetch{now, behind, ahead} : SmFetch{now, ahead, behind};
    if (!isLate) return {.position = *newest, .match = following, .isRestart = false};
    // The queue is late. Skip to the clock, unless the following picture is still to come.
    const std::optional<std::int64_t> next = mProvider.FindFrameTime(*newest, following);
    // With the clock at 500 and the newest image at 480, a next picture at 520 is still in time,
    // so nothing is skipped.
    if (next && IsBeyond(isForward ? *next : mProvider.FindDueTime(*next), now)) return {*next, behind};
    if (const auto key = FindSoonerKeyFrame(now, *newest))
        return {.position = *key, .match = behind, .isKeyFrame = true};
    return {PredictClock(now), behind};
}

// Finds a key frame that the clock would pass before the decoder catches up. Say the clock is at
// 10000 at normal speed, the newest image at 8000, its key frame earlier, and 1000 ms of video
// took 500 ms to decode. The missing 2000 ms then take 1000 ms, by when the clock is at 11000, so
// a key frame at 10500 is sooner. Backward, the candidate is the key frame before the clock.
std::optional<std::int64_t> CmImageQueuePlayback::FindSoonerKeyFrame(std::int64_t now, std::int64_t newest) {
    if (mDecodingTime < LeastMeasuredTime || mSpeed == 0) return std::nullopt;
    const std::optional<std::int64_t> key = mProvider.FindKeyFrameTime(now, TimeMatch::AtOrBefore);
    if (!key) return std::nullopt;
    const std::int64_t start = mSpeed > 0 ? std::max(*key, newest) : *key;
    const double decodingSpeed = static_cast<double>(mDecodedVideo) / static_cast<double>(mDecodingTime);
    const double timeToDecode = static_cast<double>(now - start) / std::max(decodingSpeed, 0.001);
    const std::int64_t decoded = AdvanceMediaTime(now, static_cast<std::int64_t>(timeToDecode), mSpeed);
    const std::optional<std::int64_t> next = mSpeed > 0 ? mProvider.FindKeyFrameAfter(now, decoded) : key;
    return next && IsBeyond(decoded, *next) ? next : std::nullopt;
}

// Backward, a picture that is not decoded yet may cost a whole pass. After a last pass of 300 ms,
// the target at normal speed is therefore 300 ms further back.
std::int64_t CmImageQueuePlayback::PredictClock(std::int64_t now) {
    if (mSpeed >= 0) return now;
    const std::optional<std::int64_t> picture = mProvider.FindFrameTime(now, TimeMatch::AtOrAfter);
    return picture && mProvider.IsDecoded(*picture) ? now : AdvanceMediaTime(now, mLastPass, mSpeed);
}

void CmImageQueuePlayback::MeasureDecoding(const SmFetch& fetch, std::int64_t pictureTime, std::int64_t duration) {
    if (mSpeed < 0 && duration > ShortWait) mLastPass = duration;
    if (mSpeed < 0 && !fetch.isRestart) return;  // Some of these pictures are decoded together with many others.
    std::int64_t begin = std::exchange(mDecodedUpTo, pictureTime);
    if (fetch.isRestart) {
        const std::int64_t key = mProvider.FindKeyFrameTime(pictureTime, TimeMatch::AtOrBefore).value_or(pictureTime);
        // The decoder goes on from where it was or starts at the key frame, whichever is later.
        // Decoded up to 1000, with a key frame at 2000 and the picture at 3000, it did 1000 ms of
        // video. A fetched key frame restarted it, so the earlier place does not count.
        begin = begin < pictureTime && !fetch.isKeyFrame ? std::max(begin, key) : key;
    }
    if (begin == pictureTime) return;  // Key frames take much longer than other pictures.
    mDecodedVideo += std::abs(pictureTime - begin);
    mDecodingTime += duration;
    if (mDecodingTime <= MostMeasuredTime) return;
    // Halving both keeps the ratio but lets newer measurements weigh more.
    mDecodedVideo /= 2;
    mDecodingTime /= 2;
}

// Prefetching reads every record, which only slows a playback that has to skip them.
void CmImageQueuePlayback::ControlPrefetching(const SmFetch& fetch) {
    ImPlaybackCache& cache = mProvider.GetCache();
    if (mIsPrefetching) {
        // Prefetching ends if pictures still have to be skipped after the trial.
        if (!fetch.isRestart || cache.GetPlaybackRate() == 0 || GetSteadyTime() - mPrefetchStart <= PrefetchTrial)
            return;
    } else {
        const CmScopedCriticalSectionLock lock(mLock);
        // More than one queued image shows that decoding keeps up, so prefetching may start.
        if (mImages.size() <= 1) return;
    }
    mIsPrefetching = !mIsPrefetching;
    mPrefetchStart = GetSteadyTime();
    cache.SetPlaybackRate(mIsPrefetching ? mSpeed : 0);
}

bool CmImageQueuePlayback::IsFull() {
    const CmScopedCriticalSectionLock lock(mLock);
    // Without latency, pictures 40 ms apart fill the queue with the third: two span 40 ms, three
    // span 80.
    return std::abs(GetSpan()) >= std::max(LeastDecodeAhead, GetLatency()) || mImages.size() >= GetCapacity();
}

std::int64_t CmImageQueuePlayback::Fetch(const SmFetch& fetch) {
    if (mSpeed == 0 && !fetch.isRestart) return WaitUntilWoken;
    if (fetch.isKeyFrame) mProvider.RestartDecoder();
    const std::int64_t start = GetSteadyTime();
    const SmRecordedFrame frame = FetchFrame(fetch.position, fetch.match, fetch.otherwise);
    if (frame) {
        const std::uint32_t status = Put(frame, fetch.position, SmShow::WhenDue);
        MeasureDecoding(fetch, frame.coded.time, GetSteadyTime() - start);
        if (mSpeed == 0) return WaitUntilWoken;
        return status == (mSpeed > 0 ? ImageStatus::Last : ImageStatus::First) ? WaitAtEnd : 0;
    }
    const CmScopedCriticalSectionLock lock(mLock);
    // A picture is still waiting, so nothing needs replacing, and the fetch is soon tried again.
    if (!mImages.empty() && mImages.back().details.surface) return ShortWait;
    // TakeNextImage reports that with a blank of its own.
    if (frame.result == SmPictureSearch::DecodingFailed) return WaitAfterFailure;
    // The picture of the previous mode must not stay on the screen.
    mImages = {{MakeBlank(ImageStatus::LiveOrBlank, mClock.GetTime())}};
    return WaitAtEnd;
}

std::int64_t CmImageQueuePlayback::DecodeAhead() {
    // The slice is short so that DecodeStep soon looks at the clock and queue again.
    const std::int64_t end = GetSteadyTime() + ShortWait;
    return mProvider.DecodeAhead([end] { return GetSteadyTime() >= end; }) ? 0 : ShortWait;
}

std::uint32_t CmImageQueuePlayback::Put(const SmRecordedFrame& frame, std::int64_t position, SmShow show) {
    SmQueuedImage image = PrepareFrame(frame);
    const std::uint32_t status = image.details.status = Classify(image.details, position);
    const std::int64_t time = image.details.time;
    // Neighbours 1 ms apart would follow each other too closely, so such a picture gets a lead:
    // with a time of 1000 and a due time of 980, it is 20.
    if (image.details.previousFrameTime == time - 1 || image.details.nextFrameTime == time + 1)
        image.lead = time - mProvider.FindDueTime(time);
    mObserver.GetDiagnostics().AddFrame(frame.surface->IsKeyFrame(), 0, image.details.time);

    const CmScopedCriticalSectionLock lock(mLock);
    if (show == SmShow::UnlessPassed && mShownTime && IsBeyond(*mShownTime, time)) return status;
    if (show != SmShow::WhenDue) mShowFrontAtOnce = true;
    // Keeps the queue in playing order. If it ends at 480 and a picture of 480 or 440 arrives
    // during forward playback, that picture replaces the queue.
    if (show != SmShow::WhenDue || (!mImages.empty() && !IsBeyond(image.details.time, mImages.back().details.time)))
        mImages.clear();
    mImages.push_back(std::move(image));
    ReportQueueSize();
    return status;
}

// A neighbour time equal to the picture's own means that there is no neighbour. Backward playback
// that starts beyond the last picture reports Last until the clock has reached it.
std::uint32_t CmImageQueuePlayback::Classify(const CmImageDetails& image, std::int64_t position) {
    const std::int64_t now = GetClockTime();
    if (image.nextFrameTime == image.time && (mSpeed > 0 || now > image.time)) return ImageStatus::Last;
    if (image.previousFrameTime == image.time && (mSpeed < 0 || now < image.time)) return ImageStatus::First;
    return position != image.time && mProvider.HasGapAt(position) ? ImageStatus::NextToGap : ImageStatus::Ordinary;
}

// Returns false only if decoding failed, and then the queue stays as it was.
bool CmImageQueuePlayback::ShowAt(std::int64_t time, SmShow show) {
    // Playing backward, the clock never reaches a picture that comes later.
    const SmRecordedFrame frame =
        FetchFrame(time, TimeMatch::AtOrBefore, mSpeed < 0 ? std::optional(TimeMatch::AtOrAfter) : std::nullopt);
    if (frame) {
        Put(frame, time, show);
    } else if (frame.result == SmPictureSearch::NoMatch) {
        const CmScopedCriticalSectionLock lock(mLock);
        mImages = {{MakeBlank(ImageStatus::LiveOrBlank, time)}};
        mShowFrontAtOnce = true;
    }
    return frame.result != SmPictureSearch::DecodingFailed;
}

void CmImageQueuePlayback::JumpOverGap() {
    {
        const CmScopedCriticalSectionLock lock(mLock);
        if (!mImages.empty() && mImages.front().details.status == ImageStatus::NextToGap) return;
    }
    // The render thread may have shown a later picture since the check, and UnlessPassed keeps
    // this one from going back behind it.
    ShowAt(GetClockTime(), SmShow::UnlessPassed);
}

}  // namespace NmToolkit
