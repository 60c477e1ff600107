/*
 * Turns step and seek commands into images for the render thread. A command aims the playback
 * cache or works out a time, Fetch decodes the picture there, and ShowFrame or ShowBlank passes
 * the result through Put into mImages, from where TakeNextImage takes it. The place is kept as
 * three times, the requested one, that of the shown picture and that of a failed decoding, and
 * GetPosition chooses between them. Images, tag and placeholder are shared with the render thread
 * under mLock.
 */
#include "Toolkits/Renderer/Queues/ImageQueuePause.h"

#include <utility>

#include "Toolkits/Renderer/Common/Timer.h"

namespace NmToolkit {

using NmMediaProcessing::SmPictureSearch;
using NmThread::CmScopedCriticalSectionLock;

CmImageQueuePause::CmImageQueuePause(std::shared_ptr<CmVideoDataProvider> provider,
                                     const SmImageQueueSettings& settings, ImImageQueueObserver& observer,
                                     std::int64_t position, SmFollows follows)
    : CmImageQueueRandomAccess(std::move(provider), settings, observer),
      mRequestedTime(position),
      mOwesPlaceholder(follows == SmFollows::Live),
      mBlankTime(position) {}

bool CmImageQueuePause::TakeNextImage(CmImageDetails& image) {
    if (!mImages.empty()) {
        image = std::move(mImages.front().details);
        MarkAsShown({{}, std::move(mImages.front().coded)});
        mImages.clear();
        return true;
    }
    const bool hasEnded = mStatus == SmDataStatus::Ended;
    // After the end, the exchange lets the first call through and stops later ones until ShowFrame
    // clears mEndReported for a new tag. Otherwise a blank is given once, if one is owed.
    if (hasEnded ? std::exchange(mEndReported, true) : !mOwesPlaceholder) return false;
    mOwesPlaceholder = false;
    image = MakeBlank(hasEnded ? ImageStatus::EndOfData : ImageStatus::NoPictureYet, mBlankTime);
    MarkAsShown({image});
    return true;
}

// A failure comes first, so that the next step starts beyond it. If MoveTo(1500) shows the picture
// of 1480, this is 1500, and MoveNext looks after 1500.
std::int64_t CmImageQueuePause::GetPosition() const {
    if (mFailedTime) return *mFailedTime;
    return mIsAtRequestedTime ? mRequestedTime : mShownTime.value_or(mRequestedTime);
}

void CmImageQueuePause::MoveFirst() {
    if (mProvider.GetCache().MoveFirst() == StatusSuccess)
        ShowCurrentRecord();
    else if (HasNewTag())
        ShowBlank(ImageStatus::LiveOrBlank);
}

void CmImageQueuePause::MoveLast() {
    if (mProvider.GetCache().MoveLast() != StatusSuccess) {
        if (HasNewTag()) ShowBlank(ImageStatus::LiveOrBlank);
        return;
    }
    const auto record = mProvider.GetCurrentTimes();
    if (!record) return;
    mProvider.ExpectToGoBack();
    // A record can span many pictures, so the search runs backward from its end.
    ShowStep(Fetch(record->end, TimeMatch::AtOrBefore));
}

void CmImageQueuePause::MoveNext() { ShowStep(FetchStep(GetPosition(), TimeMatch::After, TimeMatch::AtOrBefore)); }

// Starts from the picture's own time: with 1480 shown for a request of 1500, a search before 1500
// would find 1480 again. If 1900 is shown as the last picture for a request of 2000, the first
// step shows 1900 as an ordinary one, and the second leaves it.
void CmImageQueuePause::MovePrevious() {
    const bool isOnPicture = mShownTime && mShownStatus == ImageStatus::Ordinary;
    const std::int64_t position = mFailedTime.value_or(isOnPicture ? *mShownTime : mRequestedTime);
    ShowStep(FetchStep(position, TimeMatch::Before, TimeMatch::AtOrAfter));
}

SmRecordedFrame CmImageQueuePause::Fetch(std::int64_t time, TimeMatch match, std::optional<TimeMatch> otherwise) {
    SmRecordedFrame frame = FetchFrame(time, match, otherwise);
    mFailedTime.reset();
    if (frame.result == SmPictureSearch::DecodingFailed) mFailedTime = time;
    return frame;
}

// Say 100 is shown, and 140 and 180 cannot be decoded. The fetch after 100 fails, mFailedTime
// becomes 140, the fetch after 140 fails, mFailedTime becomes 180, and the fetch after 180 gives
// 220 and clears it. Without a 220 it stays at 180, so a later step starts there. The limit bounds
// the time that one command can take.
SmRecordedFrame CmImageQueuePause::FetchStep(std::int64_t time, TimeMatch match, TimeMatch otherwise) {
    constexpr int mostSkipped = 1000;
    SmRecordedFrame frame = Fetch(time, match, otherwise);
    for (int skipped = 0; mFailedTime && skipped < mostSkipped; ++skipped) {
        const std::optional<std::int64_t> failedTime = mProvider.FindFrameTime(*mFailedTime, match);
        if (!failedTime) break;
        mFailedTime = failedTime;
        if (!mProvider.FindFrameTime(*failedTime, match)) break;  // Nothing follows, so the failure is shown.
        frame = Fetch(*failedTime, match);
    }
    return frame;
}

void CmImageQueuePause::MoveNextSequence() {
    ImPlaybackCache& cache = mProvider.GetCache();
    if (cache.MoveTo(GetPosition(), MoveToMode::TimeOrBefore) != StatusSuccess) return MoveFirst();
    if (mShownStatus == ImageStatus::Last || cache.MoveNextSequence() != StatusSuccess) return MoveLast();
    ShowCurrentRecord();
}

// From within a record, the step goes to the sequence before it. From a gap, the cache is first
// set to the record after the gap, so that the step reaches the sequence just before the gap and
// does not pass over it.
void CmImageQueuePause::MovePreviousSequence() {
    ImPlaybackCache& cache = mProvider.GetCache();
    const std::int64_t position = GetPosition();
    // Most sources would leave a record that merely covers the position, so ask for its own time.
    const bool isAfterRecord = cache.MoveTo(position, MoveToMode::TimeOrBefore) == StatusSuccess;
    const auto record = isAfterRecord ? mProvider.GetCurrentTimes() : std::nullopt;
    const bool isInRecord = record && position <= record->end;
    if (!isInRecord && cache.MoveTo(position, MoveToMode::TimeOrAfter) != StatusSuccess) {
        if (mIsAtRequestedTime) return MoveLast();
        MovePrevious();
    }
    if (mShownStatus == ImageStatus::First) return MoveFirst();
    if (cache.MovePreviousSequence() == StatusSuccess)
        ShowCurrentRecord();
    else if (HasNewTag())
        MoveTo(GetPosition());
}

void CmImageQueuePause::MoveTo(std::int64_t time) {
    mIsAtRequestedTime = true;
    if (time != 0) {
        mRequestedTime = LimitMediaTime(time);
        const CmScopedCriticalSectionLock lock(mLock);
        mBlankTime = mRequestedTime;
    }
    const SmRecordedFrame frame = Fetch(mRequestedTime, TimeMatch::AtOrBefore, TimeMatch::AtOrAfter);
    if (frame.result == SmPictureSearch::NoMatch) return ShowBlank(ImageStatus::LiveOrBlank);
    ShowFrame(frame, frame ? Classify(frame.coded.time, mRequestedTime) : ImageStatus::EndOfData);
}

// MoveTo prefers a picture at or before the request, so a later one means that there is none
// before it. A request that hits the last picture exactly gives Ordinary, not Last.
std::uint32_t CmImageQueuePause::Classify(std::int64_t frameTime, std::int64_t requestedTime) {
    if (requestedTime < frameTime) return ImageStatus::First;
    if (requestedTime == frameTime) return ImageStatus::Ordinary;
    if (!mProvider.FindFrameTime(frameTime, TimeMatch::After)) return ImageStatus::Last;
    const bool hasPrevious = mProvider.FindFrameTime(frameTime, TimeMatch::Before).has_value();
    return hasPrevious && mProvider.HasGapAt(requestedTime) ? ImageStatus::NextToGap : ImageStatus::Ordinary;
}

void CmImageQueuePause::ShowCurrentRecord() {
    if (const auto record = mProvider.GetCurrentTimes()) ShowStep(Fetch(record->begin, TimeMatch::AtOrAfter));
}

bool CmImageQueuePause::ShowStep(const SmRecordedFrame& frame) {
    if (frame.result == SmPictureSearch::NoMatch && HasNewTag()) ShowBlank(ImageStatus::LiveOrBlank);
    if (!ShowFrame(frame)) return false;
    mIsAtRequestedTime = false;
    return true;
}

bool CmImageQueuePause::ShowFrame(const SmRecordedFrame& frame, std::uint32_t status) {
    if (frame.result == SmPictureSearch::DecodingFailed) {
        // The render thread hands out the end-of-data image, and there is nothing left to draw again.
        mShowsPicture = false;
        mRedraw = SmRedraw::No;
        const CmScopedCriticalSectionLock lock(mLock);
        // Repeated failures under one tag thus give a single end-of-data image.
        if (mShownTag != mSynchronizationTag) mEndReported = false;
        mShownTag = mSynchronizationTag;
    }
    if (!frame) return false;
    // The same picture with the same status need not be prepared again, unless the host waits for
    // a new tag, a blank has replaced it or a redraw is pending.
    if (!HasNewTag() && mShowsPicture && mRedraw == SmRedraw::No && frame.coded.time == mShownTime &&
        status == mShownStatus)
        return true;
    SmQueuedImage image = PrepareFrame(frame);
    image.details.status = status;
    mShownTime = image.details.time;
    Put(std::move(image));
    return true;
}

// Leaves mShownTime alone, so that steps and redraws still know the place of the last picture.
void CmImageQueuePause::ShowBlank(std::uint32_t status) {
    if (mZoomController) mObserver.OnDigitalZoomApplied(true);
    mProvider.Reset();
    SmQueuedImage blank;
    {
        const CmScopedCriticalSectionLock lock(mLock);
        blank.details = MakeBlank(status, GetTimeOfDay());
    }
    Put(std::move(blank));
}

bool CmImageQueuePause::HasNewTag() {
    const CmScopedCriticalSectionLock lock(mLock);
    return mShownTag != mSynchronizationTag;
}

void CmImageQueuePause::Put(SmQueuedImage image) {
    // Taken from the image, not from mSynchronizationTag: if the host sets another tag while the
    // image is being prepared, HasNewTag still notices it.
    mShownTag = image.details.synchronizationTag;
    mShownStatus = image.details.status;
    mShowsPicture = image.details.surface != nullptr;
    mRedraw = SmRedraw::No;

    FreeUsedImages();
    const CmScopedCriticalSectionLock lock(mLock);
    mOwesPlaceholder = false;
    mImages.clear();
    mImages.push_back(std::move(image));
}

void CmImageQueuePause::Step() {
    if (mRedraw != SmRedraw::No) Redraw();
}

void CmImageQueuePause::Redraw() {
    if (!mShownTime) return ShowBlank(mShownStatus);
    // The request is repeated, not the picture, so that its status is worked out again.
    if (mIsAtRequestedTime) return MoveTo(0);
    const SmRecordedFrame frame = Fetch(*mShownTime, TimeMatch::AtOrAfter);
    // If the picture has been deleted, the old one must not stay on the screen: it may lack a mask.
    if (frame.result == SmPictureSearch::NoMatch) return ShowBlank(ImageStatus::LiveOrBlank);
    ShowFrame(frame);
}

// With 1480 shown for a request of 1500, a change around 1495 may bring a closer picture, and one
// around 1480 may alter the shown one, so both times count. Required keeps ShowFrame from taking
// its short cut.
void CmImageQueuePause::Refresh(std::int64_t begin, std::int64_t end) {
    const auto isInRange = [&](std::int64_t time) { return begin <= time && time <= end; };
    if (!isInRange(GetPosition()) && !(mShownTime && isInRange(*mShownTime))) return;
    mRedraw = SmRedraw::Required;
    MoveTo(GetPosition());
}

}  // namespace NmToolkit
