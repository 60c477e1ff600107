/*
 * Turns decoded pictures into scaled and masked images and keeps them until the derived queue
 * finds them due. On the source's thread, PrepareImage and MoveToRenderDevice make an image, which
 * the derived queue puts into mImages. GetNextImage lets the render thread take one through
 * TakeNextImage, for which DropExpired and MarkAsShown do the bookkeeping. What these two remove
 * goes to mUsed, and FreeUsedImages releases it later on the source's thread. New parameters are
 * stored before ReconfigureDecoder runs, since the decoder's configuration is computed from them.
 */
#include "Toolkits/Renderer/Queues/ImageQueue.h"

#include <algorithm>
#include <utility>

#include "MediaProcessing/DxSurface/DxSurfaceFactory.h"
#include "MediaProcessing/GenericVideo/GenericVideoDecoder.h"
#include "MediaProcessing/HardwareInformation/DX11Information.h"

namespace NmToolkit {
namespace {

using namespace NmMediaProcessing;
using NmHardwareInformation::CmDX11Information;
using NmThread::CmScopedCriticalSectionLock;

// The value of SmVideoDecoderConfiguration::outputColor that makes the NVIDIA decoder deliver BGRA.
constexpr std::uint32_t NvidiaOutputColor = 3;

// The maximum is applied first, then an odd side grows by one: 1079 becomes 1080, and zero stays
// zero.
std::int32_t RoundUpToEven(std::int32_t side) {
    side = std::min(side, MaximumPictureSide);
    return side + side % 2;
}

SmDecoderImplementation ToImplementation(std::uint32_t decodingHardware) {
    using Hardware = ImRendererToolkit::DecodingHardware;
    switch (decodingHardware) {
        case Hardware::Software:
            return SmDecoderImplementation::Ipp;
        case Hardware::Intel:
            return SmDecoderImplementation::OnlyIntel;
        case Hardware::Nvidia:
            return SmDecoderImplementation::OnlyNvidia;
        case Hardware::Automatic:
            return SmDecoderImplementation::AutoNvidia;
        default:
            return SmDecoderImplementation::None;
    }
}

std::uint32_t ToHardwareKind(SmDecoderImplementation implementation) {
    using Kind = ImRendererToolkit::DecodingHardwareKind;
    if (implementation == SmDecoderImplementation::HardwareNvidia) return Kind::Nvidia;
    return implementation == SmDecoderImplementation::HardwareIntel ? Kind::Intel : Kind::Other;
}

}  // namespace

// Video without a size gives 100x100, a negative window side gives the video's own size, and a
// window side of zero gives 256x256 as the frame to fit into. The video's size is checked first,
// because the ratio below divides by its height.
SmPixelSize ComputeTargetSize(SmPixelSize video, bool hasSquarePixels, const SmImageRenderingParameters& parameters) {
    constexpr SmPixelSize withoutVideo{100, 100}, withoutWindow{256, 256};
    const SmPixelSize window = GetWindowSize(parameters);
    if (video.width == 0 || video.height == 0) return withoutVideo;
    if (window.width < 0 || window.height < 0) return video;

    SmPixelSize target = withoutWindow;
    if (window.width != 0 && window.height != 0) target = {RoundUpToEven(window.width), RoundUpToEven(window.height)};
    if (parameters.keepAspectRatio) {
        const auto toSide = [](double side) {
            return RoundUpToEven(std::max(static_cast<std::int32_t>(side + 0.5), 1));
        };
        // The side that would leave bars is shortened. For 1920x1080 in a window of 800x600, the
        // window's ratio 1.33 is below 1.78, so the height becomes 800 / 1.78 = 450. In 1000x400
        // the width becomes 711 and is rounded up to 712.
        const double ratio = static_cast<double>(video.width) / video.height;
        if (static_cast<double>(target.width) / target.height > ratio)
            target.width = toSide(target.height * ratio);
        else
            target.height = toSide(target.width / ratio);
    }
    // Areas are compared, in 64 bits so that the products cannot overflow. A 640x360 video in an
    // 800x600 window has a target of 800x450, which is larger, so with square pixels it stays at
    // 640x360.
    const bool isEnlarged = std::int64_t{target.width} * target.height > std::int64_t{video.width} * video.height;
    return hasSquarePixels && isEnlarged ? video : target;
}

CmImageQueue::CmImageQueue(const SmImageQueueSettings& settings, ImImageQueueObserver& observer)
    : mObserver(observer),
      mParameters(settings.parameters),
      mZoomController(settings.zoomController),
      mSynchronizationTag(settings.synchronizationTag),
      mTransformer(settings.parameters) {}

// The analysis cannot follow an attempt to lock.
bool CmImageQueue::GetNextImage(CmImageDetails& image) NM_NO_LOCK_CHECK {
    NmThread::CmCriticalSectionLock lock(mLock, /*lockNow=*/false);
    return lock.TryLock() && TakeNextImage(image);
}

SmCodedPicture CmImageQueue::GetShownPicture() {
    const CmScopedCriticalSectionLock lock(mLock);
    return mShown.coded;
}

void CmImageQueue::SetShownPicture(SmCodedPicture picture) {
    const CmScopedCriticalSectionLock lock(mLock);
    mShown.coded = std::move(picture);
}

bool CmImageQueue::UpdateRenderingParameters(const SmImageRenderingParameters& parameters) {
    if (parameters == mParameters) return false;
    const SmImageRenderingParameters previous = std::exchange(mParameters, parameters);
    mTransformer.SetParameters(parameters);
    // The maximum keeps a Required that was set earlier from being weakened to Wanted.
    mRedraw = std::max(mRedraw, SmRedraw::Wanted);
    // Images made while the masks were lifted show what must now be covered, so they are thrown
    // away, and even a running playback has to draw again.
    if (previous.removableMasksLifted && !parameters.removableMasksLifted) {
        DiscardImages();
        mRedraw = SmRedraw::Required;
    }
    ReconfigureDecoder(previous);
    return true;
}

void CmImageQueue::SetImageSynchronizationTag(std::uint32_t tag) {
    const CmScopedCriticalSectionLock lock(mLock);
    mSynchronizationTag = tag;
}

void CmImageQueue::SetDigitalZoomController(std::shared_ptr<CmDigitalZoomController> controller) {
    mZoomController = std::move(controller);
    mRedraw = SmRedraw::Required;
    // Whether there is a controller decides if the decoder may scale to the window. Passing the
    // current parameters as the previous ones leaves that as the only possible difference.
    ReconfigureDecoder(mParameters);
}

void CmImageQueue::DiscardImages() {
    std::deque<SmQueuedImage> discarded;  // Freed after the lock is released.
    const CmScopedCriticalSectionLock lock(mLock);
    mImages.swap(discarded);
}

void CmImageQueue::UpdateMasks(const SmHeldMasks& then, const SmHeldMasks& now) {
    {
        const CmScopedCriticalSectionLock lock(mLock);
        // Clearing comes first, as it would otherwise wipe the new mask. Without its group, the
        // old picture can no longer be decoded for a snapshot.
        if (then.redraws != now.redraws) mShown.coded = {};
        if (then.mask != now.mask) mShown.coded.mask = GetDrawableMask(AsPrivacyMaskProperty(now.mask.get()));
    }
    DiscardImages();
    RequireRedraw();
}

void CmImageQueue::Clear() {
    DiscardImages();
    {
        const CmScopedCriticalSectionLock lock(mLock);
        mStatus = SmDataStatus::NoData;
        mEndReported = false;
    }
    mRenderPool.reset();
    mRedraw = std::max(mRedraw, SmRedraw::Wanted);
    ResetDecoder();
}

SmVideoDecoderConfiguration CmImageQueue::GetDecoderConfiguration() const {
    SmVideoDecoderConfiguration configuration;
    configuration.decoderImplementation = ToImplementation(mParameters.decodingHardware);
    configuration.numberOfThreads = mParameters.numberOfThreads;
    configuration.lowDelay = IsLive();
    configuration.deferReset = true;
    configuration.outputColor = NvidiaOutputColor;
    configuration.displayAdapter = CmDX11Information::GetInstance().GetDeviceIndexWithMostDisplaysAttached();
    // The dewarper magnifies a part of the picture, so it needs all pixels.
    if (!mZoomController && mParameters.windowWidth >= 0 && mParameters.windowHeight >= 0) {
        configuration.targetWidth = RoundUpToEven(mParameters.windowWidth);
        configuration.targetHeight = RoundUpToEven(mParameters.windowHeight);
    }
    return configuration;
}

CmImageQueue::SmQueuedImage CmImageQueue::PrepareImage(const DxSurfacePtr& decoded, SmCodedPicture coded,
                                                       const CmGenericVideoDecoder& decoder) {
    SmQueuedImage image{{}, std::move(coded)};
    CmImageDetails& details = image.details;
    details.imageSize = CmDxSurfaceTransformer::GetUprightDisplaySize(decoded);
    if (mZoomController) {
        // The mask refers to the camera's picture, so it is drawn first.
        details.surface = mTransformer.Transform(decoded, std::nullopt, image.coded.mask);
        const SmPixelSize window = GetWindowSize(mParameters);
        const bool hasWindow = window.width > 0 && window.height > 0;
        mObserver.OnDigitalZoomApplied(
            mZoomController->Prepare(details.surface, hasWindow ? window : details.GetTextureSize()));
    } else {
        const SmPixelSize size = ComputeTargetSize(details.imageSize, decoded->GetAspectFactor() == 1, mParameters);
        details.surface = mTransformer.Transform(decoded, size, image.coded.mask);
    }

    details.time = details.previousFrameTime = details.nextFrameTime = decoded->GetTimeStamp().GetAsMilliseconds();
    details.isLive = IsLive();
    const CmSharedMaskGrid& mask = image.coded.mask;
    details.hasLiftedMask = mParameters.removableMasksLifted && mask && !mask->IsEmpty(/*excludeRemovable=*/false);
    details.codec = decoder.GetCodec();
    details.decodingHardwareKind = ToHardwareKind(decoder.GetUsedImplementation());
    std::string hardwareName, hardwarePci;
    decoder.GetImplementationDetails(hardwareName, hardwarePci);
    if (!hardwareName.empty()) mObserver.GetDiagnostics().SetDecoderHardware(hardwareName, hardwarePci);
    // Only the tag needs the lock. Taking it earlier would make GetNextImage fail while the
    // picture is being scaled.
    const CmScopedCriticalSectionLock lock(mLock);
    details.synchronizationTag = mSynchronizationTag;
    return image;
}

void CmImageQueue::MoveToRenderDevice(SmQueuedImage& image) {
    if (!mRenderPool) {
        mRenderPool = CmDxSurfacePool::Create(std::make_shared<CmDxSurfaceFactory>(
            CmDX11Information::GetInstance().CreateDeviceWithMostDisplaysAttached()));
        mRenderPool->SetTrimInterval({});  // For resized windows, as in CmDxTransformationHelper.
    }
    DxSurfacePtr moved;
    mRenderPool->CopyToDevice(moved, image.details.surface, /*allowAnyFormat=*/false);
    image.details.surface = std::move(moved);
}

CmImageDetails CmImageQueue::MakeBlank(std::uint32_t status, std::int64_t time) const {
    CmImageDetails blank = CmImageDetails::MakeBlank(status, mSynchronizationTag, time);
    blank.isLive = IsLive();
    blank.codec = mCodec;
    return blank;
}

// Counts the due images at the front and passes all but the last of them to mUsed. Forward at time
// 100 with due times 40, 80 and 120, two are due: 40 is dropped and 80 stays. Backward the times
// fall, and an image is due while the time is below its due time: at 60 with 120, 80 and 40, the
// first two are due.
bool CmImageQueue::DropExpired(std::int64_t time, SmDirection direction) {
    std::size_t due = 0;
    while (due < mImages.size() && (time >= mImages[due].GetDueTime()) == (direction == SmDirection::Forward)) ++due;
    if (due == 0) return false;
    for (std::size_t i = 1; i < due; ++i) {
        mUsed.push_back(std::move(mImages.front()));
        mImages.pop_front();
    }
    ReportOverflow(due - 1);
    return true;
}

// Due times of 0, 40 and 80 give 80 from the first image and 40 from the second. An index past the
// end gives 0, as does an empty queue.
std::int64_t CmImageQueue::GetSpan(std::size_t first) const {
    return first < mImages.size() ? mImages.back().GetDueTime() - mImages[first].GetDueTime() : 0;
}

std::int64_t CmImageQueue::GetLatency() const {
    constexpr std::int64_t oneDay = 86'400'000;
    return std::clamp<std::int64_t>(mParameters.latency, 0, oneDay);
}

// Allows one image for every 4 ms of latency plus 8: 8 images without latency, 258 at 1000 ms, and
// the limit of 1000 from 3968 ms on.
std::size_t CmImageQueue::GetCapacity() const {
    constexpr std::int64_t shortestFrame = 4, least = 8, most = 1000;
    return static_cast<std::size_t>(std::min(least + GetLatency() / shortestFrame, most));
}

// The image shown before moves to mUsed instead of being destroyed here, because the render thread
// comes through here when it takes an image.
void CmImageQueue::MarkAsShown(SmQueuedImage image) { mUsed.push_back(std::exchange(mShown, std::move(image))); }

void CmImageQueue::FreeUsedImages() {
    std::vector<SmQueuedImage> used;  // Freed after the lock is released.
    DxSurfacePtr shown;
    const CmScopedCriticalSectionLock lock(mLock);
    mUsed.swap(used);
    // A count of one means that the render thread has given its copy back. Only the surface is
    // released; the coded part stays in mShown for snapshots.
    if (mShown.details.surface.use_count() == 1) shown.swap(mShown.details.surface);
}

void CmImageQueue::ReportOverflow(std::size_t images) {
    if (images != 0)
        mObserver.GetDiagnostics().IncreaseValue(DiagnosticsKeys::Overflows, static_cast<std::int64_t>(images));
}

}  // namespace NmToolkit
