// Shows one recorded picture, and moves through the recording on command. It holds at most one image, which is due at
// once. Single steps pass over pictures that cannot be decoded. The first move after a new synchronization tag always
// gives an image, because the host may wait for its tag.
//
// Threads and failures: as CmImageQueue. A move that throws has changed nothing and can be repeated.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>

#include "Toolkits/Renderer/Queues/ImageQueueRandomAccess.h"

namespace NmToolkit {

class CmImageQueuePause final : public CmImageQueueRandomAccess {
public:
    // After live video, a blank replaces the last live picture until the first move has found its own.
    enum class SmFollows { Live, Other };

    CmImageQueuePause(std::shared_ptr<CmVideoDataProvider> provider, const SmImageQueueSettings& settings,
                      ImImageQueueObserver& observer, std::int64_t position, SmFollows follows);

    void MoveFirst();
    void MoveLast();
    void MoveNext();
    void MovePrevious();
    void MoveNextSequence();
    void MovePreviousSequence();
    // A time of 0 repeats the last request.
    void MoveTo(std::int64_t time);
    // The time that the next step starts from. After MoveTo it may lie between two pictures.
    std::int64_t GetPosition() const;

    // Draws the picture again if the parameters or the view have changed.
    void Step();

private:
    bool TakeNextImage(CmImageDetails& image) NM_REQUIRES(mLock) override;
    void Refresh(std::int64_t begin, std::int64_t end) override;
    void Redraw();
    void ShowCurrentRecord();
    // Like FetchFrame, and notes where a picture could not be decoded.
    SmRecordedFrame Fetch(std::int64_t time, TimeMatch match, std::optional<TimeMatch> otherwise = std::nullopt);
    // Fetches the next picture that can be decoded in the direction of the match, which is After or Before.
    SmRecordedFrame FetchStep(std::int64_t time, TimeMatch match, TimeMatch otherwise);
    // These two return false if there is no picture to show.
    bool ShowFrame(const SmRecordedFrame& frame, std::uint32_t status = ImageStatus::Ordinary);
    bool ShowStep(const SmRecordedFrame& frame);
    void ShowBlank(std::uint32_t status);
    void Put(SmQueuedImage image);
    // Returns whether the host has set another tag since the last image.
    bool HasNewTag();
    std::uint32_t Classify(std::int64_t frameTime, std::int64_t requestedTime);

    std::int64_t mRequestedTime;
    bool mIsAtRequestedTime = false;          // The last move was MoveTo.
    std::optional<std::int64_t> mFailedTime;  // Where the last move found a picture that cannot be decoded.
    std::optional<std::int64_t> mShownTime;
    std::uint32_t mShownStatus = ImageStatus::NoPictureYet;
    std::optional<std::uint32_t> mShownTag;
    bool mShowsPicture = false;  // No blank has replaced the picture of mShownTime.

    bool mOwesPlaceholder NM_GUARDED_BY(mLock);
    std::int64_t mBlankTime NM_GUARDED_BY(mLock);  // A copy of mRequestedTime for the render thread.
};

}  // namespace NmToolkit
