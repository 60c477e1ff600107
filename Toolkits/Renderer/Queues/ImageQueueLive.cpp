#include "Toolkits/Renderer/Queues/ImageQueueLive.h"

#include <Ostrakit/PropertyKeys.h>

#include <algorithm>
#include <utility>

#include "MediaProcessing/GenericByteData/GenericByteDataHelpers.h"
#include "MediaProcessing/GenericByteData/GenericByteDataSinglePacket.h"
#include "Toolkits/Framework/Properties/Properties.h"

namespace NmToolkit {
namespace {

using namespace NmMediaProcessing;
using NmThread::CmScopedCriticalSectionLock;

constexpr double BufferingSpeed = 0.9;
constexpr std::size_t StagingCapacity = 4;
// Decoding a key frame takes as long as several of the pictures after it, so leaving out fewer would save nothing.
constexpr std::size_t LeastLeftOut = 12;

// Works for data and for property sets. A preamble was sent before the stream started.
template <class Item>
bool IsPreamble(const Item& item) {
    const auto* const preamble = dynamic_cast<const ImBooleanProperty*>(item.GetProperty(PropertyKeys::LivePreamble));
    return preamble != nullptr && preamble->GetValue();
}

}  // namespace

CmImageQueueLive::CmImageQueueLive(const SmImageQueueSettings& settings, ImImageQueueObserver& observer)
    : CmImageQueue(settings, observer), mDecoder(new CmSequentialVideoDecoder(GetDecoderConfiguration(), this)) {}

void CmImageQueueLive::DiscardImages() {
    mSkipped.reset();
    mPending.clear();
    mCopied.clear();
    CmImageQueue::DiscardImages();
}

void CmImageQueueLive::ResetDecoder() {
    mDecoder.reset(new CmSequentialVideoDecoder(GetDecoderConfiguration(), this));
    DiscardImages();
    mPutOff.clear();
    mMasks.Clear();
    mHasDecodedPicture = false;
    mHeldKeyFrame = nullptr;
    mLastAcceptedTime.reset();

    const CmScopedCriticalSectionLock lock(mLock);
    mIsClockSet = false;
    mOwesPlaceholder = true;
    SetBuffering(false);
    ReportQueueSize();
}

void CmImageQueueLive::ReconfigureDecoder(const SmImageRenderingParameters& previous) {
    if (mParameters.latency > previous.latency) {
        const CmScopedCriticalSectionLock lock(mLock);
        SetBuffering(true);
    }
    const SmVideoDecoderConfiguration configuration = GetDecoderConfiguration();
    const SmVideoDecoderConfiguration& current = mDecoder->GetConfiguration();
    const bool isResized =
        configuration.targetWidth != current.targetWidth || configuration.targetHeight != current.targetHeight;
    if (mParameters.decodingHardware != previous.decodingHardware ||
        mParameters.numberOfThreads != previous.numberOfThreads || (isResized && mDecoder->IsNvdecDecoder()))
        ResetDecoder();
    else
        mDecoder->SetConfiguration(configuration);
}

void CmImageQueueLive::SetBuffering(bool isBuffering) {
    mIsBuffering = isBuffering;
    mClock.SetSpeed(isBuffering ? BufferingSpeed : 1);
}

void CmImageQueueLive::Invalidate(std::int64_t, std::int64_t) {
    mMayHaveNewMask = true;
    mOldMasks = mPutOff.size();
}

void CmImageQueueLive::PutOff(std::shared_ptr<const ImData> data) {
    const SmStreamPacketHeader header(data->GetDataPointer(), data->GetDataSize());
    if (!header.IsVideo()) return;
    if (header.keyFrame && mPutOff.size() >= LeastLeftOut) {
        mObserver.GetDiagnostics().IncreaseValue(DiagnosticsKeys::LostFrames, std::ssize(mPutOff));
        mHasLeftOutPackets = true;
        mPutOff.clear();
        mOldMasks = 0;
    }
    mPutOff.push_back(std::move(data));
}

bool CmImageQueueLive::DecodePutOff() {
    if (mPutOff.empty()) return false;
    // The first pictures of an open group would refer to what was left out.
    if (std::exchange(mHasLeftOutPackets, false)) RestartDecoder();
    const std::shared_ptr<const ImData> data = std::move(mPutOff.front());
    mPutOff.pop_front();
    const bool hasOldMask = mOldMasks != 0;
    if (hasOldMask) --mOldMasks;
    Feed(data, hasOldMask ? SmShow::No : SmShow::Yes);
    return true;
}

void CmImageQueueLive::Feed(std::shared_ptr<const ImData> data, SmShow show) {
    mBreaksBefore = mObserver.GetBreakCount();
    if (mMaximumFrameRate == ImRendererToolkit::LiveOff) return;
    const CmGenericVideoStreamDataPacket packet(data->GetDataPointer(), data->GetDataSize(), SmAttach::OneThread);
    if (!packet.IsVideoPacket()) return;
    mHeldKeyFrame = nullptr;
    mPacketCodec = packet.GetCodec();
    const bool isKeyFrame = packet.IsKeyFrame();
    const std::int64_t time = packet.GetEndTimeStamp().GetAsMilliseconds();
    mObserver.GetDiagnostics().AddFrame(isKeyFrame, data->GetDataSize(), time);

    CmPropertySet properties;
    const ImPrivacyMaskProperty* const mask = GetPrivacyMaskProperty(*data);
    if (mask != nullptr) properties.SetProperty(PropertyKeys::PrivacyMask, mask->Clone());
    const bool isHidden = show == SmShow::No || IsPreamble(*data);
    if (isHidden) properties.SetProperty(PropertyKeys::LivePreamble, new CmBooleanProperty(true));
    CmSharedMaskGrid grid = SharePrivacyMaskGrid(mask);
    if (show == SmShow::Yes && std::exchange(mMayHaveNewMask, false) && mask != nullptr &&
        !IsSamePrivacyMaskGrid(grid, mNewestMask)) {
        mMasks.ReplaceMasks(*mask);
        DiscardImages();
    }
    mNewestMask = std::move(grid);
    if (!mGroups.Add(data, isKeyFrame, packet.GetBeginTimeStamp().GetAsMilliseconds(), time)) return;

    mMasks.Add(time, std::move(properties));
    if (Decode(packet) && isKeyFrame && !isHidden && !mHasDecodedPicture) mHeldKeyFrame = std::move(data);
}

// Flushing makes the decoder deliver the picture, but the packet must then be fed again for those that depend on it.
void CmImageQueueLive::ShowHeldKeyFrame() {
    const std::shared_ptr<const ImData> data = std::exchange(mHeldKeyFrame, nullptr);
    mBreaksBefore = mObserver.GetBreakCount();
    if (!data || !Decode(CmGenericByteData())) return;
    const CmGenericVideoStreamDataPacket packet(data->GetDataPointer(), data->GetDataSize(), SmAttach::OneThread);
    CmPropertySet properties;
    properties.SetProperty(PropertyKeys::LivePreamble, new CmBooleanProperty(true));
    mMasks.Add(packet.GetEndTimeStamp().GetAsMilliseconds(), std::move(properties));
    Decode(packet);
}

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

void CmImageQueueLive::RestartDecoder() {
    mDecoder->Reset();
    mDecoder->SetConsumer(this);
    mMasks.Clear();
    mHasDecodedPicture = false;
}

void CmImageQueueLive::OnDecodingFailed() {
    RestartDecoder();
    mHasFailed = true;
    const CmScopedCriticalSectionLock lock(mLock);
    mStatus = SmDataStatus::Ended;
    mCodec = mPacketCodec;
}

void CmImageQueueLive::OnSurface(const DxSurfacePtr& surface) {
    // A packet can hold thousands of pictures. Without a consumer, the decoder gives up the rest.
    if (IsBroken()) return mDecoder->SetConsumer(nullptr);
    const std::int64_t time = surface->GetTimeStamp().GetAsMilliseconds();
    const std::int64_t packetTime = surface->GetPacketTime().GetAsMilliseconds();
    const std::optional<CmPropertySet> properties = mMasks.Take(packetTime, time);
    SmCodedPicture coded = mGroups.Take(packetTime, time);
    mHasDecodedPicture = true;
    if ((properties && IsPreamble(*properties)) || !SuitsFrameRate(time)) return;

    if (mSkipped) ReportOverflow(1);
    mSkipped.reset();
    if (properties) {
        coded.mask = GetDrawableMask(GetPrivacyMaskProperty(*properties));
        mSkipped = {surface, std::move(coded)};
        if (AdvanceClock(time)) PrepareSkipped();
    } else {
        ReportOverflow(1);  // A picture whose mask is unknown must not be shown.
    }
    ProcessStaging();
}

bool CmImageQueueLive::SuitsFrameRate(std::int64_t time) const {
    // An earlier time means that the camera's clock was set back.
    if (mMaximumFrameRate <= 0 || !mLastAcceptedTime || time < *mLastAcceptedTime) return true;
    return time - *mLastAcceptedTime >= std::max(1000 / mMaximumFrameRate, 1);
}

bool CmImageQueueLive::AdvanceClock(std::int64_t time) {
    const CmScopedCriticalSectionLock lock(mLock);
    mStatus = SmDataStatus::Data;
    mEndReported = false;
    if (mIsClockSet && !mIsBuffering && time - GetLatency() > mClock.GetTime()) mClock.Set(time - GetLatency());
    return mImages.empty() || time > mClock.GetTime();
}

void CmImageQueueLive::PrepareSkipped() {
    const SmDecodedPicture picture = *std::exchange(mSkipped, std::nullopt);
    FreeUsedImages();  // The new image takes over the memory of one that was shown, which may still be in the cache.
    if (mPending.size() == StagingCapacity) return ReportOverflow(1);
    mPending.push_back(PrepareImage(picture.surface, picture.coded, *mDecoder));
    mLastAcceptedTime = picture.coded.time;
}

void CmImageQueueLive::OnIdle() {
    FreeUsedImages();
    ShowHeldKeyFrame();
    try {
        if (mSkipped) PrepareSkipped();
    } catch (const std::exception&) {
        OnDecodingFailed();
    }
    ProcessStaging();
}

void CmImageQueueLive::ProcessStaging() {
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
    const std::int64_t time = image.details.time, latency = GetLatency();
    image.details.status = ImageStatus::LiveOrBlank;

    const CmScopedCriticalSectionLock lock(mLock);
    if (!mImages.empty()) {
        mImages.back().details.nextFrameTime = time;
        image.details.previousFrameTime = mImages.back().details.time;
    }
    mCodec = image.details.codec;
    mOwesPlaceholder = false;
    mImages.push_back(std::move(image));
    if ((!mIsBuffering && GetSpan(1) > latency + latency / 4) || mImages.size() > GetCapacity()) {
        mImages.pop_front();
        ReportOverflow(1);
    } else {
        ReportQueueSize();
    }

    if (!std::exchange(mIsClockSet, true)) {
        mClock.Set(time);
        SetBuffering(latency > 0);
    }
    if (mIsBuffering && GetSpan() >= latency) SetBuffering(false);
}

bool CmImageQueueLive::TakeNextImage(CmImageDetails& image) {
    if (mImages.empty()) {
        ReportUnderflow();
        const bool hasEnded = mStatus == SmDataStatus::Ended;
        if (hasEnded ? std::exchange(mEndReported, true) : !mOwesPlaceholder) return false;
        mOwesPlaceholder = false;
        image = MakeBlank(hasEnded ? ImageStatus::EndOfData : ImageStatus::NoPictureYet, 0);
        MarkAsShown({image});
        return true;
    }

    if (!DropExpired(mClock.GetTime(), SmDirection::Forward)) return false;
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
