// The base of the live, pause and playback queues, which hold a source's finished images until they are due.
//
// Threads: the source's thread owns the queue and everything that makes images. Other threads may call only
// GetNextImage, GetShownPicture and IsLive. The lock guards the finished images and what decides which one is due; it
// is never held while decoding or during a call into the source. The observer may be called with the lock held.
//
// The render thread serves all queues, so it never waits for one of them, and leaves the freeing of images, which may
// have large groups of packets, to the source's thread.
// Failures: errors of the source, the decoder and the graphics device pass to the source's thread.
#pragma once

#include <cstdint>
#include <deque>
#include <memory>
#include <vector>

#include "MediaProcessing/DxSurface/DxSurfacePool.h"
#include "MediaProcessing/VideoCodecCommon/VideoDecoderConfiguration.h"
#include "Primitives/Lock/CriticalSection.h"
#include "Toolkits/Framework/Live/HeldMasks.h"
#include "Toolkits/Renderer/Common/DiagnosticsLogger.h"
#include "Toolkits/Renderer/Common/ImageDetails.h"
#include "Toolkits/Renderer/Queues/DigitalZoomController.h"
#include "Toolkits/Renderer/Queues/DxSurfaceTransformer.h"
#include "Toolkits/Renderer/Queues/GOPBuffer.h"

namespace NmMediaProcessing {
class CmGenericVideoDecoder;
}

namespace NmToolkit {

class ImImageQueueObserver {
public:
    virtual ~ImImageQueueObserver() = default;
    // The queue writes its statistics here.
    virtual CmDiagnosticsLogger& GetDiagnostics() = 0;
    // A picture was drawn through the zoom controller, or could not be.
    virtual void OnDigitalZoomApplied(bool isApplied) = 0;
    // Rises when the source is stopped or gets another task. A queue then gives up the packet that it is decoding.
    virtual std::uint64_t GetBreakCount() const = 0;
    // Returns whether a request waits that makes the current one pointless.
    virtual bool HasNewerRequest() const { return false; }
};

// What a new queue inherits from its source renderer.
struct SmImageQueueSettings {
    SmImageRenderingParameters parameters;
    std::uint32_t synchronizationTag = 0;
    std::shared_ptr<CmDigitalZoomController> zoomController = {};
};

// A step's request to sleep until a command or a change of the view arrives. Other results are milliseconds.
inline constexpr std::int64_t WaitUntilWoken = -1;

// Returns the size at which a video is drawn into the window. Square pixels are never enlarged.
SmPixelSize ComputeTargetSize(SmPixelSize video, bool hasSquarePixels, const SmImageRenderingParameters& parameters);

class CmImageQueue {
public:
    virtual ~CmImageQueue() = default;

    virtual bool IsLive() const = 0;
    // Returns false if no new image is due, or if the source's thread is using the images just now. The caller must
    // have released the previous image.
    [[nodiscard]] bool GetNextImage(CmImageDetails& image);
    // The result has no group while a blank is shown.
    SmCodedPicture GetShownPicture();
    // For a queue that replaces another one: the picture of that stays on the screen until this queue has its first.
    void SetShownPicture(SmCodedPicture picture);

    // How many milliseconds of video the host wants to buffer.
    std::int64_t GetLatency() const;

    // Returns false if nothing has changed.
    bool UpdateRenderingParameters(const SmImageRenderingParameters& parameters);
    void SetImageSynchronizationTag(std::uint32_t tag);
    void SetDigitalZoomController(std::shared_ptr<CmDigitalZoomController> controller);
    void OnDigitalZoomChanged() { RequireRedraw(); }
    // Makes the next step draw a recorded picture again.
    void RequireRedraw() { mRedraw = SmRedraw::Required; }
    // Reports that the recording has changed between two times, which may be given in either order.
    virtual void Invalidate(std::int64_t, std::int64_t) {}
    // An update has changed the masks of what the source delivered before. See HeldMasks.h.
    virtual void UpdateMasks(const SmHeldMasks& then, const SmHeldMasks& now);
    // Discards the images and replaces the decoder.
    void Clear();

protected:
    using DxSurfacePtr = NmMediaProcessing::DxSurfacePtr;

    enum class SmDataStatus { NoData, Data, Ended };
    // Whether the shown picture must be made again. A playback that is running ignores Wanted, because its next
    // pictures will show the change.
    enum class SmRedraw { No, Wanted, Required };
    enum class SmDirection { Forward, Backward };

    struct SmQueuedImage {
        std::int64_t GetDueTime() const { return details.time - lead; }

        CmImageDetails details;
        SmCodedPicture coded = {};
        std::int64_t lead = 0;  // How much earlier than at its own time the image is due.
    };

    CmImageQueue(const SmImageQueueSettings& settings, ImImageQueueObserver& observer);

    [[nodiscard]] virtual bool TakeNextImage(CmImageDetails& image) NM_REQUIRES(mLock) = 0;
    virtual void ResetDecoder() = 0;
    // Called after the parameters or the zoom controller have changed.
    virtual void ReconfigureDecoder(const SmImageRenderingParameters& previous) = 0;
    // Discards every picture that has been made but not handed out.
    virtual void DiscardImages();

    NmMediaProcessing::SmVideoDecoderConfiguration GetDecoderConfiguration() const;
    // Scales, masks and dewarps a picture. The status and the neighbours' times are left to the caller.
    SmQueuedImage PrepareImage(const DxSurfacePtr& decoded, SmCodedPicture coded,
                               const NmMediaProcessing::CmGenericVideoDecoder& decoder);
    // Copies the image's surface if it was decoded on another adapter than the one that drives the displays.
    void MoveToRenderDevice(SmQueuedImage& image);
    CmImageDetails MakeBlank(std::uint32_t status, std::int64_t time) const NM_REQUIRES(mLock);

    // Drops the due images except the latest, which stays at the front. Returns false if none is due.
    bool DropExpired(std::int64_t time, SmDirection direction) NM_REQUIRES(mLock);
    // The time from when the image at `first` is due to when the newest one is, which is negative if the times fall.
    std::int64_t GetSpan(std::size_t first = 0) const NM_REQUIRES(mLock);
    // Limits the queue if the times of its images do not advance.
    std::size_t GetCapacity() const;
    // Makes the image the one that snapshots show. With its surface, the render thread does not hold the last
    // reference.
    void MarkAsShown(SmQueuedImage image) NM_REQUIRES(mLock);
    // Frees the images that were shown or dropped. The source's thread calls this once for each picture.
    void FreeUsedImages();

    void ReportOverflow(std::size_t images);
    void ReportUnderflow() { mObserver.GetDiagnostics().IncreaseValue(DiagnosticsKeys::Underflows, 1); }
    void ReportQueueSize() NM_REQUIRES(mLock) { mObserver.GetDiagnostics().AddQueueSize(std::ssize(mImages)); }

    ImImageQueueObserver& mObserver;
    SmImageRenderingParameters mParameters;
    std::shared_ptr<CmDigitalZoomController> mZoomController;
    SmRedraw mRedraw = SmRedraw::Wanted;

    NmThread::CmCriticalSection mLock{"CmImageQueue"};
    std::deque<SmQueuedImage> mImages NM_GUARDED_BY(mLock);  // The next one to draw is at the front.
    SmDataStatus mStatus NM_GUARDED_BY(mLock) = SmDataStatus::NoData;
    bool mEndReported NM_GUARDED_BY(mLock) = false;
    std::uint32_t mSynchronizationTag NM_GUARDED_BY(mLock);
    std::uint32_t mCodec NM_GUARDED_BY(mLock) = 0;  // The decoder's, for the blanks that the render thread makes.

private:
    CmDxSurfaceTransformer mTransformer;
    std::shared_ptr<NmMediaProcessing::CmDxSurfacePool> mRenderPool;  // Created on first use.
    SmQueuedImage mShown NM_GUARDED_BY(mLock);
    std::vector<SmQueuedImage> mUsed NM_GUARDED_BY(mLock);
};

}  // namespace NmToolkit
