// Plays a recording against a clock at any speed, forwards or backwards.
//
// Each step decodes one picture, until the queue reaches the latency ahead of the clock. If decoding falls behind, the
// next step continues at the clock's time, so pictures are dropped but the playback is never late. If the next key
// frame is due before the picture at the clock's time could be decoded, the playback continues there. The clock also
// runs through gaps in the recording, which keeps cameras in step; the picture before the gap stays on the screen.
//
// After a jump, the picture that was valid at that time is shown at once. Before the first picture, that is a blank.
//
// Threads and failures: as CmImageQueue.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>

#include "Toolkits/Renderer/Common/Timer.h"
#include "Toolkits/Renderer/Queues/ImageQueueRandomAccess.h"

namespace NmToolkit {

class CmImageQueuePlayback final : public CmImageQueueRandomAccess {
public:
    CmImageQueuePlayback(std::shared_ptr<CmVideoDataProvider> provider, const SmImageQueueSettings& settings,
                         ImImageQueueObserver& observer);

    // Returns how long the caller may wait before the next step.
    std::int64_t DecodeStep();
    // At speed 0 the playback stands, and only redraws produce images. A speed that is not finite counts as 0.
    void SetSpeed(double speed);
    // Sets the clock as if the playback had been at `position` `delay` milliseconds ago. Small differences are ignored.
    void Synchronize(std::int64_t position, std::int64_t delay);
    // The time of the shown picture, or that of the clock after a jump, at the ends of the recording and in gaps.
    std::int64_t GetPosition();

private:
    bool TakeNextImage(CmImageDetails& image) NM_REQUIRES(mLock) override;
    struct SmFetch {
        std::int64_t position;
        TimeMatch match;
        std::optional<TimeMatch> otherwise = std::nullopt;
        bool isRestart = true;    // It does not continue from the newest image.
        bool isKeyFrame = false;  // It does not need the pictures before it.
    };
    enum class SmShow {
        WhenDue,
        AtOnce,
        UnlessPassed,  // At once, unless a picture that comes later is on the screen by now.
    };

    void Refresh(std::int64_t, std::int64_t) override { mRedraw = SmRedraw::Required; }
    SmFetch PlanFetch(std::int64_t now);
    // Returns the next key frame if it is due before the picture at `now` could be decoded.
    std::optional<std::int64_t> FindSoonerKeyFrame(std::int64_t now, std::int64_t newest);
    // Returns where the clock will be when a picture that is not at hand has been decoded.
    std::int64_t PredictClock(std::int64_t now);
    void MeasureDecoding(const SmFetch& fetch, std::int64_t pictureTime, std::int64_t duration);
    void ControlPrefetching(const SmFetch& fetch);
    std::int64_t Fetch(const SmFetch& fetch);
    std::int64_t DecodeAhead();
    // Returns the status of the new image.
    std::uint32_t Put(const SmRecordedFrame& frame, std::int64_t position, SmShow show);
    std::uint32_t Classify(const CmImageDetails& image, std::int64_t position);
    // Shows the picture that was valid at that time. Returns false if it cannot be decoded.
    bool ShowAt(std::int64_t time, SmShow show = SmShow::AtOnce);
    void JumpOverGap();
    bool IsFull();
    std::int64_t GetClockTime();
    // Returns whether `time` comes after `other` in the playing direction.
    bool IsBeyond(std::int64_t time, std::int64_t other) const {
        return mSpeed > 0 ? time > other : mSpeed < 0 && time < other;
    }

    double mSpeed = 0;
    bool mHasJumped = true;  // And has shown nothing since.
    bool mIsPrefetching = true;
    std::int64_t mPrefetchStart = GetSteadyTime();
    std::optional<std::uint32_t> mTagOfLastStep;
    // How much video was decoded lately, and how long that took, in milliseconds.
    std::int64_t mDecodedVideo = 0, mDecodingTime = 0;
    std::int64_t mDecodedUpTo = 0;
    std::int64_t mLastPass = 0;  // How long the last backward pass through a group took, in milliseconds.

    CmTimer mClock NM_GUARDED_BY(mLock);
    std::optional<SmDirection> mDirection NM_GUARDED_BY(mLock);  // The sign of mSpeed, for the render thread.
    bool mShowFrontAtOnce NM_GUARDED_BY(mLock) = false;
    std::optional<std::int64_t> mShownTime NM_GUARDED_BY(mLock);
    std::uint32_t mShownStatus NM_GUARDED_BY(mLock) = ImageStatus::NoPictureYet;
};

}  // namespace NmToolkit
