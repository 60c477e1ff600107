// One call of FeedData: FeedPacket makes sure that the decoder suits the packet, DescribeNextPicture gives the next
// picture of the packet its tag and time, DecodeWithFallback feeds it and replaces the decoder until one takes it, and
// Enqueue completes the picture that comes out from what the tracker remembers under its tag.
#include "MediaProcessing/GenericVideo/GenericVideoDecoder.h"

#include <utility>

#include "MediaProcessing/DxSurface/DxSurface.h"
#include "Primitives/Error/Error.h"
#include "Primitives/Thread/DebugLine.h"
#include "Primitives/TimeStamp/Recordings.h"

namespace NmMediaProcessing {
namespace {

using Implementation = SmDecoderImplementation;
using NmTimeStamp::CmTimeSpan, NmTimeStamp::CmTimeStamp;

// Returns the implementation to try after `current`, or `current` if it is the last one. The first call passes the
// configured value itself.
Implementation GetNextImplementation(Implementation configured, Implementation current) {
    using enum SmDecoderImplementation;
    if (configured != AutoNvidia && configured != OnlyIntel && configured != OnlyNvidia) return current;
    switch (current) {
        case AutoNvidia:
        case OnlyNvidia:
            return HardwareNvidia;
        case OnlyIntel:
            return HardwareIntel;
        case HardwareNvidia:
            return configured == AutoNvidia ? HardwareIntel : Ipp;
        case HardwareIntel:
            return Ipp;
        case Ipp:
            return SoftwareIntel;
        default:
            return current;
    }
}

}  // namespace

bool CmGenericVideoDecoder::DecodeImage(const CmGenericByteData& packet, CmImage& output, bool& inputPending,
                                        bool& pictureTaken) {
    SetSurfaceOutput(false);
    DxSurfacePtr surface;
    if (!CmGenericVideoDecoder::DecodeSurface(packet, surface, inputPending, pictureTaken)) return false;
    if (pictureTaken) {
        CmImage image;
        surface->GetImage(image, true);
        output = image;
    }
    return true;
}

bool CmGenericVideoDecoder::DecodeSurface(const CmGenericByteData& packet, DxSurfacePtr& output, bool& inputPending,
                                          bool& pictureTaken) {
    pictureTaken = false;
    if (!FeedData(packet, inputPending)) return false;
    if (mQueue.empty()) return true;
    output = std::move(mQueue.front());
    mQueue.pop_front();
    pictureTaken = true;
    mPacketTime = output->GetPacketTime();
    mMask = output->GetMask();
    mNotes = output->GetNotes();
    if (packet.IsEmpty() && !mQueue.empty()) inputPending = true;
    return true;
}

bool CmGenericVideoDecoder::FeedData(const CmGenericByteData& packet, bool& inputPending) {
    inputPending = false;
    const bool flush = packet.IsEmpty();
    SmStep step = flush ? DrainOne() : FeedPacket(CmRawVideoByteDataAccess(packet, false, nullptr), packet);
    inputPending = step.succeeded && step.status.inputPending;
    if (flush) mInputPending = false;
    mUsedImplementation = step.status.usedImplementation;
    if (!step.HasPicture()) {
        if (!mInputPending || !HasTakenEnough()) return step.succeeded;
        DropRestOfPacket();
        return inputPending = false;
    }

    mDecodedWithEffective = true;
    mKeyFramesInVain = 0;
    mIsReported = false;
    if (!step.surface) return false;
    Enqueue(step);
    // A block has only one key picture, so the rest of it is of no interest.
    const bool hasKeyPicture =
        !step.status.inputUntouched && mConfiguration.frameSelection == SmFrameSelection::KeyPictures;
    if (mInputPending && (hasKeyPicture || HasTakenEnough())) {
        DropRestOfPacket();
        inputPending = false;
    }
    return true;
}

void CmGenericVideoDecoder::WatchKeyFrame(const CmRawVideoByteDataAccess& packet) {
    // A decoder may hold back several pictures that are all key frames.
    constexpr int enough = 3;
    constexpr auto longestDelay = NmTimeStamp::CmTimeSpan::FromSeconds(1);
    if (mKeyFramesInVain++ == 0) mFirstInVain = packet.firstTimeStamp;
    if (mKeyFramesInVain < enough || packet.firstTimeStamp < mFirstInVain + longestDelay) return;
    mKeyFramesInVain = enough;
    if (std::exchange(mIsReported, true)) return;
    NmThread::WriteDebugLine("Video of codec " + std::to_string(packet.codec) +
                             " cannot be decoded. See the codecs and the parameter sets in doc/packets.md.");
}

CmGenericVideoDecoder::SmStep CmGenericVideoDecoder::FeedPacket(const CmRawVideoByteDataAccess& packet,
                                                                const CmGenericByteData& bytes) {
    // Cleared until the call has succeeded, so that the packet after an error is not taken for a repeat.
    bool repeated = std::exchange(mInputPending, false) && packet.payloadLength == mPayloadLength;
    if (!packet.IsValid())
        NM_THROW(NmError::CmIntegrityError, "Invalid source data for decoding",
                 NmError::CmIntegrityErrorCode::OutOfRange);
    if (packet.IsKeyFrame()) mKeyTime = packet.keyTimeStamp;
    if (packet.IsKeyFrame() && !repeated) WatchKeyFrame(packet);
    mHasFailed = true;  // Until the decoder has taken the packet.
    // A time of 0 means that it is unknown.
    const bool isOrphan = mKeyTime != packet.keyTimeStamp && packet.keyTimeStamp != CmTimeStamp(0);
    if (isOrphan && !FindsKeyFrames()) {
        DrainAll();  // Afterwards the decoder waits for the next key frame, and shows no picture that refers to these.
        return {.status = {.usedImplementation = mUsedImplementation}};
    }
    mPayloadLength = packet.payloadLength;

    if (!mDecoder || (mImplementationChanged && !repeated)) {
        mEffectiveImplementation = mConfiguration.decoderImplementation;
        SelectNextImplementation(SmStart::Configured);
        UpdateDecoder(packet.codec);
        mImplementationChanged = false;
    } else if (mDecoder.NeedsCodecUpdate(packet.codec, mEffectiveImplementation)) {
        // First return the pictures that the old decoder still holds, one per call. The caller repeats the packet.
        if (SmStep step = DrainOne(); step.HasPicture()) {
            step.status.inputPending = step.status.inputUntouched = true;
            return step;
        }
        SelectNextImplementation(SmStart::Configured);
        UpdateDecoder(packet.codec);
        repeated = false;
    }

    // The first pictures of an open group would refer to those that are missing.
    const bool beginsGroup = !repeated && packet.IsKeyFrame() && !FindsKeyFrames();
    const bool isAfterPause = packet.firstTimeStamp > mInputTime + NmTimeStamp::LongestPictureInterval;
    if (beginsGroup && (isAfterPause || mMasks.IsGapBefore(packet))) DrainAll();
    // If all pictures are so far apart, as where only key frames are decoded, the camera was not silent. One of them
    // can be lost.
    constexpr double longestSilence = 3;  // In intervals.
    const CmTimeSpan interval = mInputTime == CmTimeStamp() ? CmTimeSpan() : packet.firstTimeStamp - mInputTime;
    if (beginsGroup && isAfterPause && interval >= mInterval * longestSilence) mDecoder->Reset();
    if (!repeated) mInterval = interval;
    if (!repeated) mImageIndex = mEstimatedFromIndex = mPixels = 0;
    SmFrameInfo input = DescribeNextPicture(packet);
    mInputTime = input.time;
    input.frameTag = repeated ? mTracker.AddRepeat() : mTracker.Add(packet, mMasks.Add(packet, bytes.GetNotes()));
    if (const SmDecodedFrameInfo* const info = mTracker.Find(input.frameTag))
        mMasks.PrepareDecoding(*info, !repeated, input);
    SmStep step = DecodeWithFallback(packet, input);
    mHasFailed = !step.succeeded;
    if (!step.succeeded) mMasks.NoteDamage();
    if (!step.succeeded && packet.IsKeyFrame()) DrainAll();  // Afterwards the decoder waits for the next key frame.
    if (!step.status.inputUntouched) ++mImageIndex;
    mInputPending = step.succeeded && step.status.inputPending;
    return step;
}

// Pictures for which the packet has no time follow the last known one at intervals of a millisecond.
SmFrameInfo CmGenericVideoDecoder::DescribeNextPicture(const CmRawVideoByteDataAccess& packet) {
    SmFrameInfo input{.time = packet.firstTimeStamp, .keyFrame = packet.IsKeyFrame() && mImageIndex == 0};
    if (mImageIndex == 0) return input;
    if (mImageIndex < packet.numberOfImages) {
        if (packet.GetTimeStampForImage(mImageIndex, input.time)) return input;
        mEstimatedFromIndex = 1;
        mEstimatedBaseTime = packet.firstTimeStamp;
    } else if (mImageIndex == packet.numberOfImages) {
        mEstimatedFromIndex = mImageIndex;
        if (!packet.GetTimeStampForImage(mImageIndex - 1, mEstimatedBaseTime))
            mEstimatedBaseTime = packet.firstTimeStamp;
    }
    input.time = mEstimatedBaseTime + NmTimeStamp::CmTimeSpan::FromMilliseconds(
                                          static_cast<std::int64_t>(mImageIndex - mEstimatedFromIndex + 1));
    return input;
}

CmGenericVideoDecoder::SmStep CmGenericVideoDecoder::DecodeWithFallback(const CmRawVideoByteDataAccess& packet,
                                                                        const SmFrameInfo& input) {
    int retriesLeft = 5;  // Two of the policies could otherwise repeat forever.
    for (;;) {
        SmStep step;
        step.succeeded = mDecoder->Decode(packet.payload, packet.payloadLength, input, step.surface, step.status);
        if (step.succeeded) return step;

        SmFallbackPolicy policy = step.status.fallbackPolicy;
        if ((policy == SmFallbackPolicy::RetrySameDecoder || policy == SmFallbackPolicy::GoBackToOriginal) &&
            retriesLeft-- <= 0)
            policy = SmFallbackPolicy::Fallthrough;
        if (policy != SmFallbackPolicy::None) mDecodedWithEffective = false;
        if (policy != SmFallbackPolicy::RetrySameDecoder &&
            !SelectNextImplementation(policy == SmFallbackPolicy::GoBackToOriginal ? SmStart::Configured
                                                                                   : SmStart::Current))
            return step;

        DrainAll();
        mDecoder.Recreate(packet.codec, mEffectiveImplementation);
        mDecoder->SetConfiguration(mConfiguration);
        // The new decoder would start at the beginning of the block and deliver its first pictures again, with later
        // times.
        if (mImageIndex != 0) return step;
    }
}

// Returns false if there is no further implementation to try.
bool CmGenericVideoDecoder::SelectNextImplementation(SmStart start) {
    const Implementation configured = mConfiguration.decoderImplementation;
    // If this implementation has already delivered pictures, the data is bad and not the decoder.
    if (start == SmStart::Current && configured == Implementation::AutoNvidia && mDecodedWithEffective) return false;
    const Implementation from = start == SmStart::Configured ? configured : mEffectiveImplementation;
    const Implementation next = GetNextImplementation(configured, from);
    if (next == from) return false;
    mEffectiveImplementation = next;
    mDecodedWithEffective = false;
    return true;
}

void CmGenericVideoDecoder::UpdateDecoder(std::uint32_t codec) {
    mDecoder.Update(codec, mEffectiveImplementation);
    mDecoder->SetConfiguration(mConfiguration);
}

CmGenericVideoDecoder::SmStep CmGenericVideoDecoder::DrainOne() {
    SmStep step;
    if (!mDecoder) return step;
    do {  // Pictures before the seek target are not ready.
        step.succeeded = mDecoder->Decode(nullptr, 0, {SmFrameInfo::FlushTag, {}, false}, step.surface, step.status);
    } while (step.succeeded && step.status.inputPending && !step.status.pictureReady);
    return step;
}

void CmGenericVideoDecoder::DrainAll() {
    for (SmStep step = DrainOne(); step.HasPicture() && step.surface; step = DrainOne()) Enqueue(step);
}

void CmGenericVideoDecoder::Enqueue(SmStep& step) {
    CmDxSurface& surface = *step.surface;
    CmStandardImageAttributes attributes;
    attributes.isKeyFrame = surface.IsKeyFrame();
    attributes.interlacing = surface.GetInterlacingFormat();
    attributes.orientation = surface.GetOrientation();
    const bool known = mTracker.Lookup(step.status.frameTag, attributes);
    const CmTimeStamp time = surface.GetTimeStamp();
    surface.SetOrientation(attributes.orientation);
    surface.SetInterlacingFormat(attributes.interlacing);
    const SmSurfaceSize size = surface.GetImageSize();
    mPixels +=
        std::uint64_t{size.width} * size.height * mConfiguration.GetScaleDivisor() * mConfiguration.GetScaleDivisor();
    const SmDecodedFrameInfo* const info = mTracker.Find(step.status.frameTag);
    surface.SetPacketTime(info != nullptr ? info->packetTime : time);
    mMasks.Describe(info != nullptr ? info->packetNumber : 0, surface);
    // Until here, the flag only marks damage.
    if (!known || (mEstimatedFromIndex != 0 && time > mEstimatedBaseTime)) surface.SetMarkerFlag(true);
    mQueue.push_back(std::move(step.surface));
}

void CmGenericVideoDecoder::ReplaceMasks(const CmSharedMaskGrid& mask) {
    mMasks.Replace(mask);
    for (const DxSurfacePtr& surface : mQueue) surface->SetMask(mask);
}

void CmGenericVideoDecoder::DropRestOfPacket() {
    mDecoder->Reset();
    mTracker.Reset();
    mInputPending = false;
}

void CmGenericVideoDecoder::Reset() {
    if (!mHasFailed) mKeyFramesInVain = 0;  // The caller may have wanted no more pictures.
    mTracker.Reset();
    mQueue.clear();
    mKeyTime.reset();
    mInputPending = false;
    mImageIndex = mEstimatedFromIndex = 0;
    mEstimatedBaseTime = mPacketTime = CmTimeStamp();
    if (mDecoder) mDecoder->Reset();
}

void CmGenericVideoDecoder::SetConfiguration(const SmVideoDecoderConfiguration& configuration) {
    if (configuration == mConfiguration) return;
    if (configuration.decoderImplementation != mConfiguration.decoderImplementation) mImplementationChanged = true;
    mConfiguration = configuration;
    if (configuration.frameSelection == SmFrameSelection::KeyPictures) mConfiguration.lowDelay = true;
    if (mDecoder) mDecoder->SetConfiguration(configuration);
}

void CmGenericVideoDecoder::SetSeekTarget(const CmTimeStamp& time) {
    if (mDecoder) mDecoder->SetSeekTarget(time);
}

bool CmGenericVideoDecoder::IsNvdecDecoder() const { return mDecoder && mDecoder->IsNvdecDecoder(); }

void CmGenericVideoDecoder::GetImplementationDetails(std::string& first, std::string& second) const {
    if (mDecoder) mDecoder->GetImplementationDetails(first, second);
}

}  // namespace NmMediaProcessing
