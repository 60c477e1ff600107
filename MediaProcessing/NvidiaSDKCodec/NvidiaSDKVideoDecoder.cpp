/*
 * Feeds coded chunks to the card's parser and hands the finished pictures back one per call. The
 * parser's callbacks fill mDecodedPictures while Parse or EndStream runs, and DeliverPicture
 * empties it. Since a callback cannot throw, it reports a failure through mHealthy, which Parse,
 * EndStream and Fail turn into the result of the call, and which decides whether the decoder may
 * return to the pool. CreateNvidiaDecoder must come before Decode, because it chooses the card and
 * creates mOutput.
 */
#include "MediaProcessing/NvidiaSDKCodec/NvidiaSDKVideoDecoder.h"

#include <new>
#include <utility>

#include "MediaProcessing/NvidiaSDKCodec/DecodeSurfaceCount.h"
#include "MediaProcessing/NvidiaSDKCodec/NvidiaContextManager.h"
#include "MediaProcessing/NvidiaSDKCodec/NvidiaDecoderPool.h"
#include "Primitives/Error/Error.h"
#include "Primitives/Thread/DebugLine.h"

namespace NmMediaProcessing {
namespace {

using NmPlatform::SmNvdecCodec;
using NmPlatform::SmNvdecDecoder;
using NmThread::WriteDebugLine;
using NmTimeStamp::CmTimeStamp;

// Any codec other than H264 and H265 counts as JPEG, so a new one needs a branch of its own.
SmNvdecCodec ToDriverCodec(SmDecodingCodec codec) {
    if (codec == SmDecodingCodec::H264) return SmNvdecCodec::H264;
    return codec == SmDecodingCodec::H265 ? SmNvdecCodec::HEVC : SmNvdecCodec::JPEG;
}

// Divides the display ratio by the ratio of the picture size. At 720x576 and 16:9 that is (16 *
// 576) / (9 * 720) = 1.42; at 1920x1080 both products are 17280, which gives 1. A missing ratio
// also counts as square pixels.
double GetPixelAspectRatio(const NmPlatform::SmNvdecFormat& format) {
    const std::int64_t x = format.aspectX * format.height, y = format.aspectY * format.width;
    return x == y || x <= 0 || y <= 0 ? 1.0 : static_cast<double>(x) / static_cast<double>(y);
}

}  // namespace

// WantsKeyFramesOnly reads mConfiguration, so that member must stay declared before
// mKeyFramesOnly. For JPEG the cutter is set up like H264, but DecodeChunk does not use it.
CmNvidiaSDKVideoDecoder::CmNvidiaSDKVideoDecoder(const SmVideoDecoderConfiguration& configuration,
                                                 SmDecodingCodec codec)
    : mConfiguration(configuration),
      mCodec(codec),
      mKeyFramesOnly(WantsKeyFramesOnly()),
      mStream(SmDecoderKind::Nvidia, codec),
      mCutter(codec == SmDecodingCodec::H265 ? NmPlatform::SmCodec::H265 : NmPlatform::SmCodec::H264) {}

// Takes no decoder from the pool yet. That happens in OnSequence, when the parser has reported the
// picture size.
void CmNvidiaSDKVideoDecoder::CreateNvidiaDecoder(SmFallbackPolicy& fallbackPolicy, const std::uint8_t* data,
                                                  std::uint64_t size) {
    if (data == nullptr) NM_THROW(NmError::CmSystemError, "Error creating Nvidia decoder with null frame passed!");
    // Must come first: GetDeviceId and the adapter index are read from the record of this
    // registration.
    mDeviceName = mStream.Register(mConfiguration, {data, size}, fallbackPolicy);
    const std::int32_t adapterIndex = mStream.GetRecord().adapterIndex;
    if (adapterIndex == NmHardwareInformation::NoAdapter)
        NmThread::WriteDebugDetail("Non DX compliant Nvidia GPU detected: " + GetDeviceId() +
                                   " DX sharing will not be used.");
    const CmNvidiaContextChecker context(GetDeviceId());
    // The output keeps this range for good. FitsParser therefore turns down a later key frame with
    // another one.
    mSubColorFormat = CmResolutionChecker::ReadSubColorFormat(mCodec, {data, size});
    // The output refers to this object's own copy of the configuration, so a later
    // SetConfiguration reaches it too.
    mOutput.emplace(mConfiguration, adapterIndex, mSubColorFormat);
}

// Null data means the end of the input and drains the pictures that are still held. An unhealthy
// object fails before it touches the card.
bool CmNvidiaSDKVideoDecoder::Decode(const std::uint8_t* data, std::uint64_t size, const SmFrameInfo& input,
                                     DxSurfacePtr& output, SmVideoDecodingResult& status) {
    status = {.usedImplementation = SmDecoderImplementation::HardwareNvidia};
    if (!mHealthy) return Fail(status);
    const CmNvidiaContextChecker context(GetDeviceId());
    return data != nullptr ? DecodeChunk({data, size}, input, output, status) : Drain(output, status);
}

bool CmNvidiaSDKVideoDecoder::DecodeChunk(Bytes whole, const SmFrameInfo& input, DxSurfacePtr& output,
                                          SmVideoDecodingResult& status) {
    const Bytes chunk = mProgress.Begin(whole.data(), whole.size());
    // A deferred reset takes place here, before the key frame is marked as seen. In the other
    // order the reset would clear the mark, and the pictures after this one would be skipped.
    if (input.keyFrame && mResetPending) ResetDecodingState();
    if (input.keyFrame && mStream.MustMove(whole, status)) return false;
    mKeyFrameSeen = mKeyFrameSeen || input.keyFrame;
    // Skipped data counts as a success without a picture. Before the first key frame, the other
    // pictures have no reference to build on.
    if (chunk.empty() || (!input.keyFrame && (WantsKeyFramesOnly() || !mKeyFrameSeen))) return true;
    // A JPEG picture stands alone, so an unwanted one need not be decoded. With the other codecs,
    // later pictures may refer to it, and DeliverPicture discards it only after decoding.
    if (mCodec == SmDecodingCodec::JPEG && !mConfiguration.postProcessingFlag) {
        status = {.frameTag = input.frameTag};
        return true;
    }
    // The parser, the decoder and the output are fixed to one format. The policy asks the caller
    // to try again with a new object.
    if (input.keyFrame && !FitsParser(whole)) {
        status.fallbackPolicy = SmFallbackPolicy::RetrySameDecoder;
        return false;
    }
    // A picture that still waits goes first, so that the list cannot grow.
    if (DeliverPicture(output, status)) {
        // Nothing of the chunk has been used in this call, so all of it is reported as left over.
        mProgress.Finish(chunk.size(), status);
        return true;
    }

    // A JPEG chunk is one picture. For the others, only the first coded picture is taken.
    const std::size_t taken = mCodec == SmDecodingCodec::JPEG ? chunk.size() : mCutter.Cut(chunk).size;
    // A stream with B pictures holds even its key pictures back.
    if (!Parse(chunk.first(taken), input) || (WantsKeyFramesOnly() && !EndStream())) return Fail(status);
    // Having no picture yet is no failure, since the parser may hold pictures back for reordering.
    DeliverPicture(output, status);
    // If 3000 of 5000 bytes were taken, 2000 remain for the next call.
    mProgress.Finish(chunk.size() - taken, status);
    return true;
}

// The first call flushes the parser, and later ones find nothing to flush and only deliver. With
// three wanted pictures, three calls deliver with inputPending set, and the fourth clears it,
// which tells the caller to stop.
bool CmNvidiaSDKVideoDecoder::Drain(DxSurfacePtr& output, SmVideoDecodingResult& status) {
    mProgress.Reset();
    if (mResetPending) ResetDecodingState();
    if (!EndStream()) return Fail(status);
    status.inputPending = status.inputUntouched = DeliverPicture(output, status);
    return true;
}

// Returns false if the stream has changed its size or its range, or needs more decode surfaces than the parser has.
bool CmNvidiaSDKVideoDecoder::FitsParser(Bytes keyFrame) {
    if (mResolutionChecker.HasPictureSizeChanged(mCodec, keyFrame.data(), keyFrame.size()) ||
        CmResolutionChecker::ReadSubColorFormat(mCodec, keyFrame, mSubColorFormat) != mSubColorFormat)
        return false;
    const auto needed = mKeyFramesOnly ? LeastDecodeSurfaces : GetDecodeSurfaceCount(mCodec, keyFrame);
    // The first key frame fixes the number. If it needs 6, a later one with 4 passes, and one with
    // 8 does not. An unknown need gives the default here and passes later.
    if (mDecodeSurfaces == 0) mDecodeSurfaces = needed.value_or(DefaultDecodeSurfaces);
    return needed.value_or(0) <= mDecodeSurfaces;
}

bool CmNvidiaSDKVideoDecoder::Parse(Bytes picture, const SmFrameInfo& input) {
    // The parser is created with the first picture, because only then has FitsParser set
    // mDecodeSurfaces.
    if (!mParser) {
        NmPlatform::SmNvdecParser parser{};
        mHealthy = Nvdec().CreateParser(ToDriverCodec(mCodec), mDecodeSurfaces, *this, parser) == SmCudaStatus::Success;
        if (!mHealthy) return false;
        mParser.Reset(parser);
    }
    const NmPlatform::CmPictureTimes::Id id = mTimes.Add({input.frameTag, input.time.GetTicks(), input.keyFrame});
    // Set before the call, so that even a failed Parse leads to a flush later.
    mParserHoldsPictures = true;
    // The callbacks run inside this call. The parser can report success although one of them has
    // failed, so mHealthy decides.
    if (Nvdec().Parse(mParser.Get(), picture, id) == SmCudaStatus::Success) return mHealthy;
    mTimes.Drop(id, NmPlatform::SmLoss::Plain);
    return false;
}

// Does nothing if no picture was parsed since the last flush, which also covers the case that
// there is no parser yet.
bool CmNvidiaSDKVideoDecoder::EndStream() {
    if (!std::exchange(mParserHoldsPictures, false)) return true;
    if (Nvdec().EndStream(mParser.Get()) != SmCudaStatus::Success) mHealthy = false;
    // Must follow the flush, because OnDisplay still looks up the labels during it.
    mTimes.Clear();
    return mHealthy;
}

// Chooses the policy for a failed call, and returns false. Data that the parser has refused gives no policy.
bool CmNvidiaSDKVideoDecoder::Fail(SmVideoDecodingResult& status) {
    // The flag is taken back here, so that one refusal is reported to the balancer once.
    if (std::exchange(mCreationFailed, false)) {
        auto& balancer = NmDecodingHardwareLoadBalancer::CmDecodingHardwareLoadBalancer::GetInstance();
        balancer.ReportFailure(GetDeviceId(), mCodec);
        // No policy is set for a blacklisted card, since trying the same decoder again would meet
        // the same refusal.
        if (balancer.IsBlacklisted(GetDeviceId(), mCodec)) return false;
    }
    if (!mHealthy) status.fallbackPolicy = SmFallbackPolicy::RetrySameDecoder;
    return false;
}

// Drops unwanted pictures until one can be delivered. Without postProcessingFlag it empties the
// list and returns false.
bool CmNvidiaSDKVideoDecoder::DeliverPicture(DxSurfacePtr& output, SmVideoDecodingResult& status) {
    while (!mDecodedPictures.empty()) {
        const NvidiaSurfacePtr surface = std::move(mDecodedPictures.front());
        // The picture leaves the list before delivery, so if Deliver throws, the next call goes on
        // with the following picture.
        mDecodedPictures.pop_front();
        // A default target means no seek. With a target of 1000 ms, a picture at 960 ms is dropped
        // and one at 1000 ms is delivered.
        const bool beforeTarget = mSeekTarget != CmTimeStamp() && surface->GetTimeStamp() < mSeekTarget;
        if (beforeTarget || !mConfiguration.postProcessingFlag) continue;
        output = mOutput->Deliver(surface);
        status.frameTag = static_cast<std::int32_t>(surface->GetFrameTag());
        status.pictureReady = true;
        return true;
    }
    return false;
}

void CmNvidiaSDKVideoDecoder::Reset() {
    mProgress.Reset();
    // Stays set if the reset is deferred or the binding throws. DecodeChunk or Drain then makes up
    // for it.
    mResetPending = true;
    // With deferReset, the next key frame resets the decoder.
    if (mConfiguration.deferReset) return;
    mKeyFrameSeen = false;  // If binding fails, the next key frame completes the reset.
    const CmNvidiaContextChecker context(GetDeviceId());
    ResetDecodingState();
}

void CmNvidiaSDKVideoDecoder::ResetDecodingState() {
    mTimes.Clear();  // The pictures that the parser now displays are unknown, and therefore not copied.
    mDecodedPictures.clear();
    mKeyFrameSeen = mResetPending = false;
    // If the parser holds nothing or can be flushed, it is kept along with the decoder. Otherwise
    // both are given up, and the next key frame sets the number of surfaces anew.
    if (!std::exchange(mParserHoldsPictures, false) || Nvdec().EndStream(mParser.Get()) == SmCudaStatus::Success)
        return;
    ReleaseDecoder();
    mParser.Reset();
    mDecodeSurfaces = 0;
}

void CmNvidiaSDKVideoDecoder::ReleaseDecoder() noexcept {
    using Fate = CmNvidiaDecoderPool::SmFate;
    // The handle is cleared on release, so the destructor may call this again after a reset
    // without returning a decoder twice.
    if (mDecoder == SmNvdecDecoder::None) return;
    CmNvidiaDecoderPool::GetInstance().ReleaseDecoder(GetDeviceId(), std::exchange(mDecoder, SmNvdecDecoder::None),
                                                      mHealthy ? Fate::Keep : Fate::Destroy);
}

// No exception may cross the parser. Any failure in a callback makes the object unhealthy.
template <class Work>
bool CmNvidiaSDKVideoDecoder::RunCallback(Work&& work) noexcept {
    try {
        // After one failure no further work is done, and later callbacks fail at once.
        mHealthy = mHealthy && work();
    } catch (const NmError::CmError& error) {
        WriteDebugLine(error.GetDescription());
        mHealthy = false;
    } catch (const std::bad_alloc&) {
        mHealthy = false;
    }
    return mHealthy;
}

bool CmNvidiaSDKVideoDecoder::OnSequence(const NmPlatform::SmNvdecFormat& format) noexcept {
    // Not part of the size check: a new ratio applies to the pictures listed from now on and needs
    // no new decoder.
    mPixelAspectRatio = GetPixelAspectRatio(format);
    return RunCallback([&] {
        // A repeated sequence of the same size changes nothing. Another size makes the object
        // unhealthy, because the decoder was acquired for the first one.
        if (mDecoder == SmNvdecDecoder::None) return AcquireDecoder(format);
        return mPictureSize == SmSurfaceSize{format.width, format.height};
    });
}

bool CmNvidiaSDKVideoDecoder::AcquireDecoder(const NmPlatform::SmNvdecFormat& format) {
    mPictureSize = {format.width, format.height};
    const SmCudaStatus status = CmNvidiaDecoderPool::GetInstance().AcquireDecoder(
        GetDeviceId(),
        {.codec = format.codec,
         .chroma = format.chroma,
         .width = format.width,
         .height = format.height,
         .decodeSurfaces = mDecodeSurfaces,
         .intraOnly = mKeyFramesOnly && mCodec != SmDecodingCodec::JPEG},
        mDecoder);
    if (status == SmCudaStatus::Success) return true;
    // Lack of memory may pass, so it is not held against the card. Any other status makes Fail
    // report it to the balancer.
    mCreationFailed = status != SmCudaStatus::OutOfMemory;
    WriteDebugLine("cudaCreateDecoder failed, error code = " + ToText(status) +
                   ", error description = " + DescribeCudaStatus(status));
    return false;
}

bool CmNvidiaSDKVideoDecoder::OnDecode(const NmPlatform::SmNvdecPicture& picture) noexcept {
    if (mDecoder == SmNvdecDecoder::None) return false;
    const SmCudaStatus status = Nvdec().DecodePicture(mDecoder, picture);
    // Only an invalid handle ends the use of this object. After another error the callback returns
    // false, but the object stays healthy.
    if (status == SmCudaStatus::InvalidHandle) mHealthy = false;
    return status == SmCudaStatus::Success;
}

bool CmNvidiaSDKVideoDecoder::OnDisplay(std::uint32_t surface, std::int64_t timeStamp) noexcept {
    const std::optional<NmPlatform::SmUnitLabel> label = mTimes.Take(timeStamp);
    // The label is missing after a reset. Such a picture, or one whose time reads as 0 ms, is
    // skipped without a failure and without being copied.
    if (!label || CmTimeStamp::FromTicks(label->time).GetAsMilliseconds() == 0) return true;
    return RunCallback([&] { return ListPicture(surface, *label); });
}

// After a failure the picture may stay mapped. The decoder is then destroyed, which releases it.
bool CmNvidiaSDKVideoDecoder::ListPicture(std::uint32_t surface, const NmPlatform::SmUnitLabel& label) {
    SmCardRows mapped;
    // Waits for the card's default stream, so that the mapped picture is complete before it is
    // copied.
    if (Nvdec().MapPicture(mDecoder, surface, mapped) != SmCudaStatus::Success ||
        Cuda().SynchronizeStream(SmCudaStream::Default) != SmCudaStatus::Success)
        return false;
    NvidiaSurfacePtr picture = mOutput->CreateOutputSurface(mapped, mPictureSize);
    // The picture is listed only after unmapping has succeeded, so a failure here delivers
    // nothing.
    if (Nvdec().UnmapPicture(mDecoder) != SmCudaStatus::Success) return false;

    picture->SetTimeStamp(CmTimeStamp::FromTicks(label.time));
    // The label has no duration, so the picture ends when it starts.
    picture->SetEndTime(picture->GetTimeStamp());
    picture->SetKeyFrame(label.key);
    picture->SetFrameTag(static_cast<std::uint64_t>(label.tag));
    picture->SetAspectFactor(mPixelAspectRatio);
    picture->SetPixelAspectRatio(mPixelAspectRatio);
    mDecodedPictures.push_back(std::move(picture));
    return true;
}

}  // namespace NmMediaProcessing
