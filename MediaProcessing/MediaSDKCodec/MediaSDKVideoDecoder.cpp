/*
 * Decodes H264, H265 and JPEG chunks through a Media SDK session and delivers the wanted pictures
 * as surfaces. The session is opened first; Decode then sets up the decoder with the first chunk
 * that it does not pass over. Submit offers input to the runtime, and Complete waits for a picture
 * and delivers it from a texture or from system memory. That picture may stem from an earlier
 * chunk, so mTimes keeps a label for each number sent along as a time stamp. mProgress remembers
 * how much of a chunk is left for the next call.
 */
#include "MediaProcessing/MediaSDKCodec/MediaSDKVideoDecoder.h"

#include <algorithm>
#include <chrono>
#include <limits>
#include <utility>

#include "MediaProcessing/MediaSDKCodec/SystemMemoryFrameAllocator.h"
#include "MediaProcessing/MediaSDKCodec/TestPictures.h"
#include "MediaProcessing/MediaSDKCodec/VideoMemoryFrameAllocator.h"
#include "Primitives/Clock/Clock.h"
#include "Primitives/Error/Error.h"

namespace NmMediaProcessing {
namespace {

using NmPlatform::SmLoss;
using Runtime = NmPlatform::SmMediaSdkRuntime;
using NmTimeStamp::CmTimeStamp;

mfxU32 ToCodecId(SmDecodingCodec codec) {
    if (codec == SmDecodingCodec::H265) return MFX_CODEC_HEVC;
    if (codec == SmDecodingCodec::JPEG) return MFX_CODEC_JPEG;
    return MFX_CODEC_AVC;
}

// The stream points into the given bytes without copying them, so they must outlive its use. The
// runtime shows what it has taken by lowering DataLength.
mfxBitstream ToBitstream(std::span<const std::uint8_t> bytes) {
    mfxBitstream stream{};
    stream.Data = const_cast<mfxU8*>(bytes.data());
    stream.DataLength = stream.MaxLength = static_cast<mfxU32>(bytes.size());
    stream.DataFlag = MFX_BITSTREAM_COMPLETE_FRAME;
    return stream;
}

// With partial acceleration the runtime does some of the work in software, but it still decodes.
bool IsAccepted(mfxStatus status) { return status == MFX_ERR_NONE || status == MFX_WRN_PARTIAL_ACCELERATION; }

void CopyFrame(const mfxFrameSurface1& frame, SmColorFormat format, SmMatrixChange change, CmImage& image) {
    const mfxFrameInfo& info = frame.Info;
    // The pitch comes in two halves of 16 bits: a high half of 1 and a low half of 0 make 65536
    // bytes.
    const std::ptrdiff_t pitch = frame.Data.PitchHigh << 16 | frame.Data.PitchLow;
    const NmPixels::SmTargetPlanes planes = AllocatePlanes(image, info.CropW, info.CropH, format);
    // With a pitch of 64 and a crop at column 8, row 4, the visible picture starts at byte 4 * 64
    // + 8 = 264.
    const NmPixels::SmSource luma{frame.Data.Y + info.CropY * pitch + info.CropX, pitch, info.CropW, info.CropH};
    if (format == SmColorFormat::Gray) return NmPixels::Copy(luma, planes.y);
    // Chroma has half the rows, and its samples lie in pairs. Halving and doubling CropX makes it
    // even, so column 5 starts at byte 4 and the two components are not swapped.
    const NmPixels::SmSource pairs{frame.Data.UV + info.CropY / 2 * pitch + info.CropX / 2 * 2, pitch, planes.cb.width,
                                   planes.cb.height};
    // Changes the colours while the rows are still in the processor's cache.
    constexpr std::uint32_t stripHeight = 32;
    // Without a colour change a single step copies the whole picture. The strip height is even, so
    // each strip also starts on a whole chroma row.
    const std::uint32_t step = change == SmMatrixChange::None ? std::max<std::uint32_t>(info.CropH, 1) : stripHeight;
    const auto cut = [](const auto& rows, std::uint32_t first, std::uint32_t count) {
        auto strip = rows;
        strip.data = rows.Row(first);
        // The last strip may be shorter: 1080 rows make 33 strips of 32 and one of 24, with 12
        // chroma rows.
        strip.height = std::min(count, rows.height - first);
        return strip;
    };
    for (std::uint32_t y = 0; y < info.CropH; y += step) {
        // Rounds up so that an odd height keeps its last chroma row: 5 luma rows need 3.
        const std::uint32_t chromaStep = (step + 1) / 2;
        const NmPixels::SmTargetPlanes strip{cut(planes.y, y, step), cut(planes.cb, y / 2, chromaStep),
                                             cut(planes.cr, y / 2, chromaStep)};
        NmPixels::Copy(cut(luma, y, step), strip.y);
        NmPixels::SplitPairs(cut(pairs, y / 2, chromaStep), strip.cb, strip.cr);
        if (change != SmMatrixChange::None)
            NmPixels::ToBT601(strip, change == SmMatrixChange::FromFullRangeBT709, strip);
    }
}

}  // namespace

bool CmMediaSDKVideoDecoder::SmOutput::HasFailed() const {
    // Wanting more data or another surface is part of normal decoding. Submit repeats the call for
    // a busy device or changed parameters, so those two warnings do not get here. Any other
    // warning counts as a failure.
    return status != MFX_ERR_NONE && status != MFX_ERR_MORE_DATA && status != MFX_ERR_MORE_SURFACE;
}

CmMediaSDKVideoDecoder::CmMediaSDKVideoDecoder(const SmVideoDecoderConfiguration& configuration, SmDecodingCodec codec)
    : mConfiguration(configuration),
      mCodec(codec),
      mStream(SmDecoderKind::Intel, codec),
      mColours(CmResolutionChecker::ReadColours(codec, {})) {}

void CmMediaSDKVideoDecoder::CreateMFXVideoDecoder(const std::uint8_t* data, std::uint64_t size,
                                                   SmFallbackPolicy& fallbackPolicy) {
    if (data == nullptr) NM_THROW(NmError::CmSystemError, "Error creating Intel MFX decoder with null frame passed!");
    mDeviceText = mStream.Register(mConfiguration, {data, size}, fallbackPolicy);
    // The colours must be known before the session is set up, because they help to decide whether
    // it decodes into textures.
    mColours = CmResolutionChecker::ReadColours(mCodec, {data, size});
    CreateMFXVideoDecoderInternal();
}

bool CmMediaSDKVideoDecoder::TestDecoding() {
    // With low delay the runtime works on one picture at a time, so it need not wait for further
    // input before it gives one back. The setting stays on for later decoding.
    mConfiguration.lowDelay = true;
    CreateMFXVideoDecoderInternal();
    const std::vector<std::uint8_t> picture = GetTestPicture(mCodec);
    std::shared_ptr<CmDxSurface> surface;
    SmVideoDecodingResult status;
    return Decode(picture.data(), picture.size(), {0, CmTimeStamp(NmTimeStamp::SmStampKind::Now), true}, surface,
                  status);
}

void CmMediaSDKVideoDecoder::CreateMFXVideoDecoderInternal() {
    constexpr mfxU16 picturesInFlight = 4;
    // Replaces an earlier session, and throws if none can be opened.
    mSession.emplace(mCodec);
    const bool lowDelay = mCodec == SmDecodingCodec::JPEG || mConfiguration.lowDelay ||
                          mConfiguration.frameSelection == SmFrameSelection::KeyPictures;
    // A depth of 4 lets the runtime work on several pictures at once, at the price of a longer
    // delay before each comes out.
    mVideoParams.AsyncDepth = lowDelay ? 1 : picturesInFlight;
    // The graphics programs take all NV12 textures for BT601.
    const bool inVideoMemory =
        mConfiguration.surfaceOutput && mSession->CanDecodeIntoTextures() && mColours == SmStreamColours();
    mVideoParams.IOPattern = inVideoMemory ? MFX_IOPATTERN_OUT_VIDEO_MEMORY : MFX_IOPATTERN_OUT_SYSTEM_MEMORY;
    mVideoParams.mfx.CodecId = ToCodecId(mCodec);
}

// The bit stream is a copy, because reading the header may move it.
bool CmMediaSDKVideoDecoder::InitializeDecoding(mfxBitstream stream) {
    // The order is fixed: the header fills mVideoParams, Query adjusts them to what the hardware
    // can do, and QueryIOSurf tells from the result how many frames are needed. Frames must be
    // available before InitDecoder. After a failure mInitialised stays false, so a later chunk
    // tries again.
    mfxFrameAllocRequest request{};
    if (mSession->Call(&Runtime::DecodeHeader, &stream, &mVideoParams) != MFX_ERR_NONE ||
        !IsAccepted(mSession->Call(&Runtime::Query, &mVideoParams, &mVideoParams)) ||
        !IsAccepted(mSession->Call(&Runtime::QueryIOSurf, &mVideoParams, &request)))
        return false;

    const bool hasFrames =
        mVideoParams.IOPattern == MFX_IOPATTERN_OUT_VIDEO_MEMORY ? UseVideoMemory() : UseSystemMemory(request);
    mInitialised = hasFrames && IsAccepted(mSession->Call(&Runtime::InitDecoder, &mVideoParams));
    return mInitialised;
}

bool CmMediaSDKVideoDecoder::UseSystemMemory(mfxFrameAllocRequest request) {
    // A new allocator replaces the one from an earlier attempt, together with its frames.
    mFrameAllocator = std::make_unique<CmSystemMemoryFrameAllocator>();
    request.Type |= MFX_MEMTYPE_SYSTEM_MEMORY | MFX_MEMTYPE_FROM_DECODE;
    mfxFrameAllocResponse response{};
    // Going through the callback table turns the exceptions that Redirect catches into a status.
    return mFrameAllocator->Alloc(mFrameAllocator->pthis, &request, &response) == MFX_ERR_NONE;
}

// The session allocates the frames itself. It accepts an allocator only once, so a failed call keeps what has been set.
bool CmMediaSDKVideoDecoder::UseVideoMemory() {
    // The pool is set last, so it shows that the whole setup succeeded. If only SetDevice failed,
    // the next attempt keeps the allocator and goes on from there.
    if (mTexturePool) return true;
    if (!mFrameAllocator) {
        auto allocator = std::make_unique<CmVideoMemoryFrameAllocator>();
        // The device must be on the adapter that the session runs on, since the runtime decodes
        // into its textures.
        if (allocator->Init(NmHardwareInformation::CmDX11Information::GetInstance().CreateDeviceByDX11Index(
                mSession->GetAdapterIndex())) != MFX_ERR_NONE ||
            mSession->Call(&Runtime::SetFrameAllocator, allocator.get()) != MFX_ERR_NONE)
            return false;
        mFrameAllocator = std::move(allocator);
    }
    const DX11DeviceInfoPtr& device = static_cast<CmVideoMemoryFrameAllocator&>(*mFrameAllocator).GetDevice();
    if (mSession->Call(&Runtime::SetDevice, device->Device.get()) != MFX_ERR_NONE) return false;
    mTexturePool = CmDxSurfacePool::Create(std::make_shared<CmDxSurfaceFactory>(device));
    return true;
}

bool CmMediaSDKVideoDecoder::Decode(const std::uint8_t* data, std::uint64_t size, const SmFrameInfo& input,
                                    std::shared_ptr<CmDxSurface>& output, SmVideoDecodingResult& status) {
    // Clears what an earlier call reported. An empty chunk asks for the pictures that are still
    // waiting.
    status = {.usedImplementation = SmDecoderImplementation::HardwareIntel};
    if (data == nullptr || size == 0) return Drain(output, status);
    // The length fields of a bit stream have 32 bits.
    if (size > std::numeric_limits<mfxU32>::max()) return false;

    // If the last call left part of this chunk pending, only the rest is decoded now.
    const Bytes chunk = mProgress.Begin(data, size);
    if (input.keyFrame && mCodec != SmDecodingCodec::JPEG && NmPlatform::IsNoise(chunk)) return false;
    if (input.keyFrame && mStream.MustMove({data, size}, status)) return false;
    mKeyFrameSeen = mKeyFrameSeen || input.keyFrame;
    const bool onlyKeys = mConfiguration.frameSelection == SmFrameSelection::KeyPictures;
    // Before the first key frame, other pictures lack what they refer to. They are passed over
    // without an error, but parameter sets among them are kept for later.
    if (!input.keyFrame && (onlyKeys || !mKeyFrameSeen)) {
        KeepHeaders(chunk);
        return true;
    }
    // A JPEG picture stands alone, so it can be skipped when nobody wants output. With the other
    // codecs later pictures may refer to this one, so it is decoded anyway.
    if (mCodec == SmDecodingCodec::JPEG && !mConfiguration.postProcessingFlag) {
        status = {.frameTag = input.frameTag};
        return true;
    }
    // The frames and the kind of memory were chosen for the old size and colours, so a change asks
    // the caller for a new decoder.
    if (input.keyFrame && (mResolutionChecker.HasPictureSizeChanged(mCodec, data, size) ||
                           CmResolutionChecker::ReadColours(mCodec, {data, size}, mColours) != mColours)) {
        status.fallbackPolicy = SmFallbackPolicy::RetrySameDecoder;
        return false;
    }
    // Takes the kept parameter sets out, so that they are not sent again with the next chunk.
    const std::vector<std::uint8_t> headers = std::exchange(mHeaders, {});
    if (!mInitialised) {
        // The header can only be read if the parameter sets are there, and they may have come
        // ahead of the chunk.
        std::vector<std::uint8_t> start = headers;
        start.insert(start.end(), chunk.begin(), chunk.end());
        if (!InitializeDecoding(ToBitstream(start))) return false;
    }
    // Setting up only read the parameter sets, so the decoder still has to be given them, ahead of
    // the chunk. They hold no picture, and a request for more data is not a failure.
    if (!headers.empty()) {
        mfxBitstream stream = ToBitstream(headers);
        if (Submit(&stream).HasFailed()) return false;
    }
    if (!DecodeChunk(chunk, input, output, status)) return false;
    // When only key pictures are wanted, each is finished within its own call, as the steps below
    // do.
    if (!onlyKeys || status.inputUntouched) return true;

    // A stream with B pictures holds even its key pictures back.
    const bool succeeded = status.pictureReady || Complete(Submit(nullptr), output, status);
    // A decoder that has been drained needs a reset before it takes new input. Labels still
    // waiting belong to pictures that will not come out any more.
    mSession->Call(&Runtime::ResetDecoder, &mVideoParams);
    mTimes.Clear();
    return succeeded;
}

// Some cameras send the parameter sets in a packet of their own, which is no key frame.
void CmMediaSDKVideoDecoder::KeepHeaders(Bytes chunk) {
    constexpr std::size_t mostBytes = 1 << 16;
    if (mCodec == SmDecodingCodec::JPEG) return;
    using NmPlatform::SmCodec;
    const NmPlatform::SmCodedPicture coded =
        NmPlatform::CmPictureCutter(mCodec == SmDecodingCodec::H265 ? SmCodec::H265 : SmCodec::H264).Cut(chunk);
    // Anything without parameter sets, damaged or longer than 65536 bytes is not kept.
    if (!coded.hasParameters || coded.damaged || coded.headerSize > mostBytes) return;
    // Once decoding runs, mColours has to go on describing the stream that the decoder was opened
    // for, because Decode compares the next key frame with it.
    if (!mInitialised) mColours = CmResolutionChecker::ReadColours(mCodec, chunk, mColours);
    // With 60000 bytes kept, another 6000 would pass the limit of 65536, so the old ones are
    // dropped and only the new 6000 stay.
    if (mHeaders.size() + coded.headerSize > mostBytes) mHeaders.clear();
    mHeaders.insert(mHeaders.end(), chunk.begin(), chunk.begin() + static_cast<std::ptrdiff_t>(coded.headerSize));
}

bool CmMediaSDKVideoDecoder::DecodeChunk(Bytes chunk, const SmFrameInfo& input, std::shared_ptr<CmDxSurface>& output,
                                         SmVideoDecodingResult& status) {
    // The runtime copies the time stamp of the input to the picture made from it. Sending a number
    // instead of the time lets Complete find the right label even when pictures come out in
    // another order.
    const NmPlatform::CmPictureTimes::Id id = mTimes.Add({input.frameTag, input.time.GetTicks(), input.keyFrame});
    mfxBitstream stream = ToBitstream(chunk);
    stream.TimeStamp = static_cast<mfxU64>(id);
    const SmOutput decoded = Submit(&stream);
    // If the runtime only gave up a picture that was waiting, the chunk comes again under a new number.
    if (stream.DataLength == chunk.size()) mTimes.Drop(id, SmLoss::Plain);
    // This may deliver a picture from an earlier chunk, under its own label.
    if (!Complete(decoded, output, status)) return false;
    // A runtime that wants more data has taken all that it can use.
    mProgress.Finish(decoded.status == MFX_ERR_MORE_DATA ? 0 : stream.DataLength, status);
    return true;
}

bool CmMediaSDKVideoDecoder::Drain(std::shared_ptr<CmDxSurface>& output, SmVideoDecodingResult& status) {
    // The rest of a half-decoded chunk is given up.
    mProgress.Reset();
    if (!mInitialised) return true;
    // Each round brings out one waiting picture, and those that are not wanted are passed over.
    // With three wanted pictures waiting, three calls deliver one each. The fourth finds none and
    // resets the decoder, so that it can take input again.
    while (!status.pictureReady) {
        const SmOutput decoded = Submit(nullptr);
        const bool succeeded = Complete(decoded, output, status);
        if (succeeded && decoded.frame != nullptr) continue;
        Reset();
        return succeeded;
    }
    // Tells the caller to ask again, as more pictures may be waiting.
    status.inputPending = status.inputUntouched = true;
    return true;
}

// Calls the runtime until it has taken a coded picture or given a decoded one. Null drains.
CmMediaSDKVideoDecoder::SmOutput CmMediaSDKVideoDecoder::Submit(mfxBitstream* stream) {
    const mfxU32 offered = stream != nullptr ? stream->DataLength : 0;
    for (;;) {
        // Each round takes a frame anew, because the runtime may have locked the last one. If none
        // is free, the status counts as a failure.
        FrameHandle work;
        SmOutput decoded{.status = mFrameAllocator->GetFreeFrame(work)};
        if (decoded.status != MFX_ERR_NONE) return decoded;
        decoded.status =
            mSession->Call(&Runtime::DecodeFrameAsync, stream, &work->surface, &decoded.frame, &decoded.syncPoint);
        // Pictures that the runtime has lost will not come out, so their labels are removed.
        for (const NmPlatform::SmLostUnit& lost : mSession->Call(&Runtime::GetLostUnits))
            mTimes.Drop(lost.tag, lost.loss);
        // Without a sync point there is nothing to wait for, and so no picture to deliver.
        if (decoded.syncPoint == nullptr) decoded.frame = nullptr;

        // A request for another surface is repeated with a new one only while the input is
        // untouched and no picture came out. Otherwise the caller has to see the result first, to
        // count what was taken or to deliver the picture.
        const bool taken = stream != nullptr && stream->DataLength != offered;
        if (decoded.status == MFX_WRN_DEVICE_BUSY)
            NmThread::CmClock::Sleep(std::chrono::milliseconds(1));
        else if (decoded.status != MFX_WRN_VIDEO_PARAM_CHANGED &&
                 (decoded.status != MFX_ERR_MORE_SURFACE || taken || decoded.frame != nullptr))
            return decoded;
    }
}

// Waits for the decoded picture, if there is one, and delivers it unless it is not wanted.
bool CmMediaSDKVideoDecoder::Complete(const SmOutput& decoded, std::shared_ptr<CmDxSurface>& output,
                                      SmVideoDecodingResult& status) {
    constexpr mfxU32 waitMilliseconds = 16;
    if (decoded.status == MFX_ERR_INCOMPATIBLE_VIDEO_PARAM) status.fallbackPolicy = SmFallbackPolicy::RetrySameDecoder;
    if (decoded.HasFailed()) return false;
    // Nothing has come out yet, which is normal while the runtime collects input.
    if (decoded.frame == nullptr) return true;

    mfxStatus waited;
    // Waits in steps of 16 milliseconds for as long as the runtime reports that it is still
    // working.
    do {
        waited = mSession->Call(&Runtime::SyncOperation, decoded.syncPoint, waitMilliseconds);
    } while (waited == MFX_WRN_IN_EXECUTION);
    // The label is taken before the result of the wait is checked, so a picture that failed does
    // not leave its label behind.
    const auto label = mTimes.Take(static_cast<NmPlatform::CmPictureTimes::Id>(decoded.frame->Data.TimeStamp));
    if (waited != MFX_ERR_NONE) {
        status.fallbackPolicy = SmFallbackPolicy::RetrySameDecoder;
        return false;
    }
    // Without a label the picture has no time to be shown at, so it is dropped without an error.
    if (!label) return true;

    // This is the tag of the chunk that the picture came from, which need not be the one just
    // submitted.
    status.frameTag = static_cast<std::int32_t>(label->tag);
    // Damage may show in later pictures, so somebody has to hear of it.
    const bool isUnwanted = mSeekTarget != CmTimeStamp() && CmTimeStamp::FromTicks(label->time) < mSeekTarget &&
                            decoded.frame->Data.Corrupted == 0;
    // A default mSeekTarget means that there is none. With a target of 30, an intact picture at 20
    // is held back, while a damaged one is still delivered. Without post-processing no picture is
    // delivered.
    status.pictureReady = mConfiguration.postProcessingFlag && !isUnwanted;
    if (status.pictureReady) output = DeliverFrame(*decoded.frame, *label);
    return true;
}

std::shared_ptr<CmDxSurface> CmMediaSDKVideoDecoder::DeliverFrame(const mfxFrameSurface1& frame,
                                                                  const NmPlatform::SmUnitLabel& label) {
    mfxHDLPair handle{};
    // The status also tells where the frame lies: only a frame in video memory has a texture to
    // hand over.
    const bool inVideoMemory = mFrameAllocator->GetFrameHDL(frame.Data.MemId, &handle.first) == MFX_ERR_NONE;
    const mfxFrameInfo& info = frame.Info;
    DxSurfacePtr surface = inVideoMemory
                               ? DeliverTexture(*static_cast<const NmPlatform::ImTexture*>(handle.first), info)
                               : DeliverImage(frame);
    // A ratio of 16 to 11 gives about 1.45. Streams that leave a term at 0 count as having square
    // pixels, which also avoids a division by zero.
    const bool hasRatio = info.AspectRatioW != 0 && info.AspectRatioH != 0;
    surface->SetPixelAspectRatio(hasRatio ? static_cast<double>(info.AspectRatioW) / info.AspectRatioH : 1.0);
    surface->SetAspectFactor(surface->GetPixelAspectRatio());
    surface->SetMarkerFlag(frame.Data.Corrupted != 0);
    surface->SetTimeStamp(CmTimeStamp::FromTicks(label.time));
    surface->SetEndTime(surface->GetTimeStamp());
    surface->SetKeyFrame(label.key);
    return surface;
}

std::shared_ptr<CmDxSurface> CmMediaSDKVideoDecoder::DeliverTexture(const NmPlatform::ImTexture& texture,
                                                                    const mfxFrameInfo& info) {
    DxSurfacePtr surface;
    mTexturePool->AcquireSurface(
        surface, info.CropW, info.CropH, SmTextureFormat::NV12,
        mConfiguration.luminanceOnly ? SmSubColorFormat::BT601 : SmSubColorFormat::NotApplicable,
        SmTextureKind::ShaderResource);
    // The surface gets its own copy, because the runtime decodes later pictures into the same
    // textures.
    surface->CopyFromTexture(texture);
    // With a divisor of 4, a texture of 1920 x 1080 becomes 480 x 270. A side shorter than the
    // divisor would become 0, so it is kept at 1.
    if (const std::uint32_t divisor = mConfiguration.GetScaleDivisor(); mConfiguration.luminanceOnly || divisor != 1) {
        const SmSurfaceSize size = surface->GetTextureSize();
        mGpuTransformers.SetTargetSize({std::max(size.width / divisor, 1u), std::max(size.height / divisor, 1u)});
        mGpuTransformers.SetOutputFormat(mConfiguration.luminanceOnly ? SmTextureFormat::Gray : SmTextureFormat::BGRA);
        mGpuTransformers.Normalize(surface);
    }
    // The image size stays that of the full picture, even if the texture has been scaled down.
    surface->SetImageSize({info.CropW, info.CropH});
    return surface;
}

std::shared_ptr<CmDxSurface> CmMediaSDKVideoDecoder::DeliverImage(const mfxFrameSurface1& frame) {
    const SmColorFormat format = mConfiguration.luminanceOnly ? SmColorFormat::Gray : SmColorFormat::YCbCr420_Planar;
    const SmMatrixChange change = GetMatrixChange(mColours.usesBT709, mColours.range == SmSubColorFormat::JFIF);
    CmImage image;
    // Without scaling, the colours change during the copy. Otherwise the copy leaves them alone
    // and the scaler changes them, so that it happens only once.
    if (mConfiguration.GetScaleDivisor() == 1) {
        CopyFrame(frame, format, change, image);
    } else {
        CmImage whole;
        CopyFrame(frame, format, SmMatrixChange::None, whole);
        mScaler.ToImage(GetWriteablePlanes(whole), format, mConfiguration.GetScaleDivisor(), change, image);
    }
    image.GetAttributes().subColorFormat = mColours.range;
    return mSurfaces.MakeSurface(image, mConfiguration);
}

// Lets decoding start afresh after a jump in the stream. The parameter sets in mHeaders stay, so
// they still go ahead of the next key frame. Before the decoder is set up, the runtime has nothing
// to reset.
void CmMediaSDKVideoDecoder::Reset() {
    if (mInitialised) mSession->Call(&Runtime::ResetDecoder, &mVideoParams);
    mTimes.Clear();
    mProgress.Reset();
}

}  // namespace NmMediaProcessing
