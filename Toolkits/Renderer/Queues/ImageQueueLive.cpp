/*
 * Decodes a live stream and hands out its pictures at the pace of a clock that follows the
 * camera's time stamps. Packets come in through PutData, or wait in mPutOff for DecodePutOff, and
 * the decoder returns pictures to OnSurface. From there a picture passes through mSkipped,
 * mPending, mCopied and mImages, where TakeNextImage finds it for the render thread. mPending and
 * mCopied move on only when the graphics device has reached a sync point, so OnSurface and OnIdle
 * both call ProcessStaging to check again.
 */
#include "Toolkits/Renderer/Queues/ImageQueueLive.h"

#include <algorithm>
#include <utility>

#include "MediaProcessing/GenericByteData/GenericByteDataHelpers.h"
#include "MediaProcessing/GenericByteData/GenericByteDataSinglePacket.h"
#include "Toolkits/Framework/Properties/ItemNotes.h"

namespace NmToolkit {
namespace {

using namespace NmMediaProcessing;
using NmThread::CmScopedCriticalSectionLock;

// The clock loses 100 ms per second against the stream, so a latency of 500 ms builds up in about
// 5 s without a stop.
constexpr double BufferingSpeed = 0.9;
constexpr std::size_t StagingCapacity = 4;
// Decoding a key frame takes as long as several of the pictures after it, so leaving out fewer would save nothing.
constexpr std::size_t LeastLeftOut = 12;
// A camera may never send another key frame.
constexpr std::size_t MostPutOff = 10'000;
constexpr std::uint64_t MostBytesPutOff = 64 << 20;

}  // namespace

// Travels through the decoder with its packet, so that OnSurface learns where the packet is kept
// and whether to show the picture.
struct CmImageQueueLive::SmLiveNotes : SmCodedNotes {
    using SmCodedNotes::SmCodedNotes;

    bool isHidden = IsPreamble();  // The picture is decoded only for those that follow.
};

CmImageQueueLive::CmImageQueueLive(const SmImageQueueSettings& settings, ImImageQueueObserver& observer)
    : CmImageQueue(settings, observer), mDecoder(new CmSequentialVideoDecoder(GetDecoderConfiguration(), this)) {}

void CmImageQueueLive::DiscardImages() {
    mSkipped.reset();
    mPending.clear();
    mCopied.clear();
    CmImageQueue::DiscardImages();
    // The next picture is shown at once, and the buffer builds up again.
    const CmScopedCriticalSectionLock lock(mLock);
    mIsClockSet = false;
    SetBuffering(false);
}

void CmImageQueueLive::ResetDecoder() {
    mDecoder.reset(new CmSequentialVideoDecoder(GetDecoderConfiguration(), this));
    DiscardImages();
    mPutOff.clear();
    mHasDecodedPicture = false;
    mHeldKeyFrame = nullptr;
    mNextTime.reset();

    const CmScopedCriticalSectionLock lock(mLock);
    mOwesPlaceholder = true;
    ReportQueueSize();
}

void CmImageQueueLive::ReconfigureDecoder(const SmImageRenderingParameters& previous) {
    if (mParameters.latency > previous.latency) {
        const CmScopedCriticalSectionLock lock(mLock);
        SetBuffering(true);
    }
    if (mParameters.decodingHardware != previous.decodingHardware ||
        mParameters.numberOfThreads != previous.numberOfThreads)
        return ResetDecoder();
    // A hidden window would configure a target size of zero. Keeping the old size spares a reset
    // when the window comes back unchanged.
    if (IsHidden()) return;
    const SmVideoDecoderConfiguration configuration = GetDecoderConfiguration();
    const SmVideoDecoderConfiguration& current = mDecoder->GetConfiguration();
    const bool isResized =
        configuration.targetWidth != current.targetWidth || configuration.targetHeight != current.targetHeight;
    if (isResized && mDecoder->IsNvdecDecoder())
        ResetDecoder();
    else
        mDecoder->SetConfiguration(configuration);
}

void CmImageQueueLive::SetBuffering(bool isBuffering) {
    mIsBuffering = isBuffering;
    mClock.SetSpeed(isBuffering ? BufferingSpeed : 1);
}

void CmImageQueueLive::UpdateMasks(const SmHeldMasks& then, const SmHeldMasks& now) {
    CmImageQueue::UpdateMasks(then, now);
    if (then.mask != now.mask) mDecoder->ReplaceMasks(GetDrawableMask(AsPrivacyMaskProperty(now.mask.get())));
    for (auto& data : mPutOff) data = UpdateMask(std::unique_ptr<ImData>(data->Clone()), then, now);
    std::erase(mPutOff, nullptr);
}

bool CmImageQueueLive::IsHidden() const {
    const SmPixelSize window = GetWindowSize(mParameters);
    return window.width == 0 || window.height == 0;
}

void CmImageQueueLive::PutOff(std::shared_ptr<const ImData> data) {
    const SmStreamPacketHeader header(data->GetDataPointer(), data->GetDataSize());
    if (!header.IsVideo()) return;
    if (mPutOff.empty()) {
        mPutOffBytes = 0;
        mShowsOnlyLast = false;
    }
    // A key frame makes the packets before it dispensable: with 12 waiting they are dropped and
    // the list starts with the key frame, with 11 they stay. At a limit the list is dropped
    // whatever packet comes.
    const bool isTooMuch = mPutOff.size() >= MostPutOff || mPutOffBytes >= MostBytesPutOff;
    if (isTooMuch || (header.keyFrame && mPutOff.size() >= LeastLeftOut)) {
        mObserver.GetDiagnostics().IncreaseValue(DiagnosticsKeys::LostFrames, std::ssize(mPutOff));
        mHasLeftOutPackets = true;
        mPutOff.clear();
        mPutOffBytes = 0;
    }
    mPutOffBytes += data->GetDataSize();
    mPutOff.push_back(std::move(data));
    mShowsOnlyLast = mShowsOnlyLast || IsHidden();
}

bool CmImageQueueLive::DecodePutOff() {
    if (mPutOff.empty()) return false;
    // The first pictures of an open group would refer to what was left out.
    if (std::exchange(mHasLeftOutPackets, false)) RestartDecoder();
    const std::shared_ptr<const ImData> data = std::move(mPutOff.front());
    mPutOff.pop_front();
    // The packet is already off the list, so the test asks whether others follow. Of three packets
    // that waited for a hidden window, two are decoded without being shown and the third is shown.
    Put(data, mShowsOnlyLast && !mPutOff.empty());
    return true;
}

void CmImageQueueLive::PutData(std::shared_ptr<const ImData> data) { Put(data, /*isHidden=*/false); }

void CmImageQueueLive::Put(const std::shared_ptr<const ImData>& data, bool isHidden) {
    mBreaksBefore = mObserver.GetBreakCount();
    if (mMaximumFrameRate == ImRendererToolkit::LiveOff) return;
    CmGenericVideoStreamDataPacket packet(data->GetDataPointer(), data->GetDataSize(), SmAttach::OneThread);
    if (!packet.IsVideoPacket()) return;
    mHeldKeyFrame = nullptr;
    mPacketCodec = packet.GetCodec();
    const bool isKeyFrame = packet.IsKeyFrame();
    const std::int64_t time = packet.GetEndTimeStamp().GetAsMilliseconds();
    mObserver.GetDiagnostics().AddFrame(isKeyFrame, data->GetDataSize(), time);

    const auto item = std::make_shared<const SmItemNotes>(data, *data);
    auto place = mGroups.Add(item, packet);
    if (!place) return;
    const auto notes = std::make_shared<SmLiveNotes>(*item, std::move(*place));
    notes->isHidden = notes->isHidden || isHidden;
    packet.SetNotes(notes);
    // What was dropped on the way is not decoded over. The decoder waits for the next key frame.
    if (notes->followsLoss && !isKeyFrame) RestartDecoder();
    // The first key frame went in, but no picture has come out yet. It is remembered so that
    // OnIdle can flush it out, unless another packet comes before.
    if (Decode(packet) && isKeyFrame && !notes->isHidden && !mHasDecodedPicture) mHeldKeyFrame = notes;
}

// Flushing makes the decoder deliver the picture, but the packet must then be fed again for those that depend on it.
void CmImageQueueLive::ShowHeldKeyFrame() {
    const std::shared_ptr<SmLiveNotes> notes = std::exchange(mHeldKeyFrame, nullptr);
    mBreaksBefore = mObserver.GetBreakCount();
    if (!notes || !Decode(CmGenericByteData())) return;
    const auto hidden = std::make_shared<SmLiveNotes>(*notes);
    // The second pass only gives the decoder its reference picture back, so it must not queue the
    // same image twice.
    hidden->isHidden = true;
    const ImData& data = *notes->item;
    CmGenericVideoStreamDataPacket packet(data.GetDataPointer(), data.GetDataSize(), SmAttach::OneThread);
    packet.SetNotes(hidden);
    Decode(packet);
}

// Returns false after a failure, or if a break came before the start. A break during decoding
// returns true.
bool CmImageQueueLive::Decode(const CmGenericByteData& packet) {
    if (IsBroken()) return false;
    mHasFailed = false;
    try {
        mDecoder->Decode(packet);
        if (IsBroken()) RestartDecoder();
    } catch (const std::exception&) {  // The codec is not supported, or the picture or its mask cannot be drawn.
        OnDecodingFailed();
    }
    return !mHasFailed;
}

// Unlike ResetDecoder, this keeps the decoder object and the finished images. The consumer is set
// again because OnSurface removes it after a break.
void CmImageQueueLive::RestartDecoder() {
    mDecoder->Reset();
    mDecoder->SetConsumer(this);
    mHasDecodedPicture = false;
}

void CmImageQueueLive::OnDecodingFailed() {
    RestartDecoder();
    mHasFailed = true;
    const CmScopedCriticalSectionLock lock(mLock);
    // Images still in the queue are shown first; TakeNextImage reports the end when they run out.
    mStatus = SmDataStatus::Ended;
    mCodec = mPacketCodec;
}

void CmImageQueueLive::OnSurface(const DxSurfacePtr& surface) {
    // A packet can hold thousands of pictures. Without a consumer, the decoder gives up the rest.
    if (IsBroken()) return mDecoder->SetConsumer(nullptr);
    const std::int64_t time = surface->GetTimeStamp().GetAsMilliseconds();
    const auto notes = std::dynamic_pointer_cast<const SmLiveNotes>(surface->GetNotes());
    surface->SetNotes(nullptr);  // The group of packets must not live as long as the surface.
    mHasDecodedPicture = true;
    if (!notes || notes->isHidden || !SuitsFrameRate(time)) return;

    if (mSkipped) ReportOverflow(1);
    mSkipped = {surface, notes->coded};
    mSkipped->coded.time = time;
    mSkipped->coded.mask = surface->GetMask();
    // A late picture stays in mSkipped while others are queued. The next one replaces it and
    // counts it as an overflow, or OnIdle prepares it after all.
    if (AdvanceClock(time)) PrepareSkipped();
    ProcessStaging();
}

// A limit of 25 gives 40 ms. Without a limit the result is 0, and SuitsFrameRate then accepts
// every time.
std::int64_t CmImageQueueLive::GetFrameInterval() const {
    return mMaximumFrameRate > 0 ? std::max(1000 / mMaximumFrameRate, 1) : 0;
}

bool CmImageQueueLive::SuitsFrameRate(std::int64_t time) const {
    // A much earlier time means that the camera's clock was set back.
    return !mNextTime || time >= *mNextTime || time < *mNextTime - GetFrameInterval();
}

// Counts from the planned time and not from the actual one, so that the average rate holds. At an
// interval of 100, pictures at 0 and 120 set the next time to 100 and then 200, not 220.
void CmImageQueueLive::AdvanceSchedule(std::int64_t time) {
    // The schedule starts again after a pause, or if the camera's clock has changed.
    constexpr int longestDelay = 2;
    const std::int64_t interval = GetFrameInterval();
    const bool isOnSchedule = mNextTime && time >= *mNextTime && time - *mNextTime < longestDelay * interval;
    mNextTime = (isOnSchedule ? *mNextTime : time) + interval;
}

bool CmImageQueueLive::AdvanceClock(std::int64_t time) {
    const CmScopedCriticalSectionLock lock(mLock);
    mStatus = SmDataStatus::Data;
    mEndReported = false;
    // If the camera's clock was set back, the shift makes the picture due one latency from now.
    // With the clock at 5000, a latency of 200 and a time of 100, the shift is 5100 and the
    // picture is due at 5200.
    if (time < std::exchange(mLastTime, time)) mClockShift = mClock.GetTime() + GetLatency() - time;
    const std::int64_t due = time + mClockShift;
    // A picture due more than one latency ahead pulls the clock forward, so that the delay does
    // not grow. At a latency of 200, one due at 5500 sets a clock at 5000 to 5300.
    if (mIsClockSet && !mIsBuffering && due - GetLatency() > mClock.GetTime()) mClock.Set(due - GetLatency());
    return mImages.empty() || due > mClock.GetTime();
}

void CmImageQueueLive::PrepareSkipped() {
    const SmDecodedPicture picture = *std::exchange(mSkipped, std::nullopt);
    FreeUsedImages();  // The new image takes over the memory of one that was shown, which may still be in the cache.
    if (mPending.size() == StagingCapacity) return ReportOverflow(1);
    mPending.push_back(PrepareImage(picture.surface, picture.coded, *mDecoder));
    // GetDueTime subtracts the lead, so the image is due at its time plus mClockShift, as in
    // AdvanceClock.
    mPending.back().lead = -mClockShift;
    AdvanceSchedule(picture.coded.time);
}

void CmImageQueueLive::OnIdle() {
    FreeUsedImages();
    // The flush may put a picture into mSkipped, so it comes before the check below.
    ShowHeldKeyFrame();
    try {
        if (mSkipped) PrepareSkipped();
    } catch (const std::exception&) {
        OnDecodingFailed();
    }
    ProcessStaging();
}

void CmImageQueueLive::ProcessStaging() {
    // Stops at the first picture that is not finished, even if later ones are, which keeps them in
    // order.
    while (!mPending.empty() && mPending.front().details.surface->IsSyncPointReached()) {
        SmQueuedImage image = std::move(mPending.front());
        mPending.pop_front();
        if (mCopied.size() == StagingCapacity) {
            ReportOverflow(1);
            continue;
        }
        MoveToRenderDevice(image);
        mCopied.push_back(std::move(image));
    }
    for (; !mCopied.empty() && mCopied.front().details.surface->IsSyncPointReached(); mCopied.pop_front())
        Enqueue(std::move(mCopied.front()));
}

void CmImageQueueLive::Enqueue(SmQueuedImage image) {
    const std::int64_t time = image.details.time, due = image.GetDueTime(), latency = GetLatency();
    image.details.status = ImageStatus::LiveOrBlank;

    const CmScopedCriticalSectionLock lock(mLock);
    if (!mImages.empty()) {
        mImages.back().details.nextFrameTime = time;
        image.details.previousFrameTime = mImages.back().details.time;
    }
    mCodec = image.details.codec;
    mOwesPlaceholder = false;
    mImages.push_back(std::move(image));
    // The span is measured from the second image, which shows what would remain without the first.
    // At a latency of 400, the oldest goes if the rest still span more than 500. While the buffer
    // fills, only the capacity counts.
    if ((!mIsBuffering && GetSpan(1) > latency + latency / 4) || mImages.size() > GetCapacity()) {
        mImages.pop_front();
        ReportOverflow(1);
    } else {
        ReportQueueSize();
    }

    // The first image after a discard sets the clock to its own due time, so it is shown at once.
    if (!std::exchange(mIsClockSet, true)) {
        mClock.Set(due);
        SetBuffering(latency > 0);
    }
    if (mIsBuffering && GetSpan() >= latency) SetBuffering(false);
}

bool CmImageQueueLive::TakeNextImage(CmImageDetails& image) {
    if (mImages.empty()) {
        ReportUnderflow();
        const bool hasEnded = mStatus == SmDataStatus::Ended;
        // The end is reported once until data comes again, and the placeholder is given once after
        // a reset.
        if (hasEnded ? std::exchange(mEndReported, true) : !mOwesPlaceholder) return false;
        mOwesPlaceholder = false;
        image = MakeBlank(hasEnded ? ImageStatus::EndOfData : ImageStatus::NoPictureYet, 0);
        MarkAsShown({image});
        return true;
    }

    if (!DropExpired(mClock.GetTime(), SmDirection::Forward)) return false;
    // Copied before the move, so that both the render thread and mShown hold the surface.
    image = mImages.front().details;
    MarkAsShown(std::move(mImages.front()));
    mImages.pop_front();
    ReportQueueSize();
    // A change of resolution usually comes with a pause in the stream, which has used up the buffer.
    if (mShownSize && *mShownSize != image.imageSize) SetBuffering(true);
    mShownSize = image.imageSize;
    return true;
}

}  // namespace NmToolkit
