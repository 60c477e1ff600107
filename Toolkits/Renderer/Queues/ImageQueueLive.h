// Decodes a live stream and plays it out against a clock that trails the camera by the latency.
//
// The clock starts at the first picture. While the queue holds less than the latency, it runs at 90 % so that a buffer
// builds up. A picture that is further ahead than the latency moves the clock. A picture that is due while another one
// waits for the render thread is skipped before any work is spent on it, unless it is the last one for now. If the
// camera's clock is set back, this clock goes on, and the buffer stays as it is.
//
// If packets cannot be decoded or drawn, there is one end-of-data image, and decoding resumes at a key frame. It also
// does after packets that were dropped on the way. Packets from before the start of the stream (Live_Preamble) are
// decoded for those that follow, but not shown.
//
// Threads: as CmImageQueue. Failures: PutData throws ImInvalidArgumentError for a mask property of another type.
#pragma once

#include <cstdint>
#include <deque>
#include <memory>
#include <optional>

#include "MediaProcessing/GenericVideo/SequentialVideoDecoder.h"
#include "Toolkits/Renderer/Common/Timer.h"
#include "Toolkits/Renderer/Queues/ImageQueue.h"

namespace NmToolkit {

class CmImageQueueLive final : public CmImageQueue, private NmMediaProcessing::ImSurfaceConsumer {
public:
    CmImageQueueLive(const SmImageQueueSettings& settings, ImImageQueueObserver& observer);

    bool IsLive() const override { return true; }

    // Anything but a video packet is ignored.
    void PutData(std::shared_ptr<const ImData> data);
    // While the window has no size, nothing is shown, and packets are only put off.
    bool IsHidden() const;
    // A source that has fallen behind puts off what is waiting, and then decodes it packet by packet. A key frame makes
    // the packets before it superfluous, unless they are few. Of what came while the window was hidden, only the last
    // picture is shown.
    void PutOff(std::shared_ptr<const ImData> data);
    // Returns false if nothing has been put off.
    bool DecodePutOff();
    // Call this when the source has no more data for now. It shows the latest picture if that was skipped.
    void OnIdle();
    // With 0 nothing is decoded. A negative rate means no limit.
    void SetMaximumFrameRate(int rate) { mMaximumFrameRate = rate; }
    void UpdateMasks(const SmHeldMasks& then, const SmHeldMasks& now) override;

private:
    bool TakeNextImage(CmImageDetails& image) NM_REQUIRES(mLock) override;
    struct SmDecodedPicture {
        DxSurfacePtr surface;
        SmCodedPicture coded;
    };
    struct SmLiveNotes;

    void ResetDecoder() override;
    void ReconfigureDecoder(const SmImageRenderingParameters& previous) override;
    void DiscardImages() override;
    void OnSurface(const DxSurfacePtr& surface) override;
    void OnDecodingFailed() override;

    bool IsBroken() const { return mObserver.GetBreakCount() != mBreaksBefore; }
    // Returns false if the packet could not be decoded.
    bool Decode(const NmMediaProcessing::CmGenericByteData& packet);
    void Put(const std::shared_ptr<const ImData>& data, bool isHidden);
    void RestartDecoder();
    void ShowHeldKeyFrame();
    // The shortest interval between two pictures, or 0.
    std::int64_t GetFrameInterval() const;
    bool SuitsFrameRate(std::int64_t time) const;
    void AdvanceSchedule(std::int64_t time);
    // Returns false if the picture should be skipped.
    bool AdvanceClock(std::int64_t time);
    void PrepareSkipped();
    // Queues the pictures that the graphics device has finished in the meantime.
    void ProcessStaging();
    void Enqueue(SmQueuedImage image);
    void SetBuffering(bool isBuffering) NM_REQUIRES(mLock);

    std::unique_ptr<NmMediaProcessing::CmSequentialVideoDecoder> mDecoder;
    CmGOPBuffer mGroups;
    int mMaximumFrameRate = ImRendererToolkit::UnlimitedFrameRate;
    std::deque<std::shared_ptr<const ImData>> mPutOff;
    std::uint64_t mPutOffBytes = 0;
    bool mShowsOnlyLast = false;      // Of the packets that were put off.
    bool mHasLeftOutPackets = false;  // Before the first of them.
    bool mHasDecodedPicture = false;  // Since the decoder was started.
    // The decoder's first packet, while it has no other and holds the picture until more packets come.
    std::shared_ptr<SmLiveNotes> mHeldKeyFrame;
    bool mHasFailed = false;          // The latest call of Decode.
    std::uint64_t mBreaksBefore = 0;  // As the current packet began.
    std::uint32_t mPacketCodec = NmMediaProcessing::SmVideoCodec::None;
    // The frame rate is limited by a schedule, because the times of real cameras jitter.
    std::optional<std::int64_t> mNextTime;
    std::int64_t mLastTime = 0;
    std::int64_t mClockShift = 0;              // From the camera's clock to mClock, since the camera's was set back.
    std::optional<SmDecodedPicture> mSkipped;  // The latest picture, unless it has been prepared.
    // Pictures that the graphics device is still preparing, and still copying to the render device.
    std::deque<SmQueuedImage> mPending, mCopied;

    CmTimer mClock NM_GUARDED_BY(mLock);
    bool mIsClockSet NM_GUARDED_BY(mLock) = false;
    bool mIsBuffering NM_GUARDED_BY(mLock) = false;
    bool mOwesPlaceholder NM_GUARDED_BY(mLock) = true;  // Until there is a picture, or the placeholder has been taken.
    std::optional<SmPixelSize> mShownSize NM_GUARDED_BY(mLock);
};

}  // namespace NmToolkit
