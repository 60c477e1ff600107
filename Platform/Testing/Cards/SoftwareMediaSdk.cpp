/*
 * Implements a table of C-style decoding calls on top of the library's own decoders. The free
 * functions check their arguments in WithSession, turn the opaque handle back into a CmSession and
 * forward to it. A caller creates a session, lets DecodeHeader fill in the frame's format, passes
 * that to InitDecoder and then calls DecodeFrameAsync for each coded picture. H.264 and H.265 go
 * through a CmVideoEngine, JPEG through a decoder inside the session, and both paths end in
 * WriteFrame. Errors leave the session as a status.
 */
#include "Platform/Testing/Cards/SoftwareMediaSdk.h"

#include <memory>
#include <new>
#include <optional>
#include <utility>
#include <vector>

#include "Platform/Video/JpegDecoder.h"
#include "Platform/Video/VideoEngine.h"

namespace NmPlatform {
namespace {

using Bytes = std::span<const std::uint8_t>;

constexpr mfxU16 FrameAlignment = 16;

// Rounds up to the next multiple of 16: 1080 becomes 1088, while 1920 stays as it is.
mfxU16 AlignFrameSide(std::uint64_t size) {
    return static_cast<mfxU16>((size + FrameAlignment - 1) / FrameAlignment * FrameAlignment);
}

Bytes GetBytes(const mfxBitstream& stream) { return {stream.Data + stream.DataOffset, stream.DataLength}; }

// Moves the start and shortens the rest by the same amount, so the end of the data stays in place.
// The size must not exceed DataLength, or the unsigned length wraps around.
void Consume(mfxBitstream& stream, std::size_t size) {
    stream.DataOffset += static_cast<mfxU32>(size);
    stream.DataLength -= static_cast<mfxU32>(size);
}

// Every codec but HEVC becomes H.264, so callers must sort out JPEG first.
SmCodec ToCodec(mfxU32 codecId) { return codecId == MFX_CODEC_HEVC ? SmCodec::H265 : SmCodec::H264; }

// Compares with the allocated size, not with the crop. Frames made for 1920x1080 are 1088 rows
// high, so a stream of 1920x1088 still fits them.
bool Fits(const SmStreamFormat& format, const mfxFrameInfo& frame) {
    return format.chroma == SmChroma::Planar420 && format.width <= frame.Width && format.height <= frame.Height;
}

mfxStatus CheckParameters(const mfxVideoParam& parameters) {
    const mfxInfoMFX& info = parameters.mfx;
    const bool knownCodec =
        info.CodecId == MFX_CODEC_AVC || info.CodecId == MFX_CODEC_HEVC || info.CodecId == MFX_CODEC_JPEG;
    const bool supported = knownCodec && info.FrameInfo.FourCC == MFX_FOURCC_NV12 &&
                           info.FrameInfo.ChromaFormat == MFX_CHROMAFORMAT_YUV420 &&
                           parameters.IOPattern == MFX_IOPATTERN_OUT_SYSTEM_MEMORY;
    return supported ? MFX_ERR_NONE : MFX_ERR_UNSUPPORTED;
}

// The size is checked before the first byte is written, so a frame that is too small stays
// untouched.
mfxStatus WriteFrame(const SmPicture& picture, mfxFrameSurface1& frame) {
    const NmPixels::SmSourcePlanes& planes = picture.planes;
    if (!Fits({planes.y.width, planes.y.height, picture.chroma}, frame.Info)) return MFX_ERR_INCOMPATIBLE_VIDEO_PARAM;
    // The SDK splits the pitch into two 16-bit halves: a high half of 1 and a low half of 0 mean
    // 65536 bytes.
    const std::ptrdiff_t pitch = frame.Data.PitchHigh << 16 | frame.Data.PitchLow;
    NmPixels::Copy(planes.y, {frame.Data.Y, pitch, planes.y.width, planes.y.height});
    NmPixels::JoinPairs(planes.cb, planes.cr, {frame.Data.UV, pitch, planes.cb.width, planes.cb.height});
    // The crop tells the caller which part of the aligned frame holds the picture.
    frame.Info.CropX = frame.Info.CropY = 0;
    frame.Info.CropW = static_cast<mfxU16>(planes.y.width);
    frame.Info.CropH = static_cast<mfxU16>(planes.y.height);
    frame.Info.AspectRatioW = static_cast<mfxU16>(picture.aspectWidth);
    frame.Info.AspectRatioH = static_cast<mfxU16>(picture.aspectHeight);
    // A damaged picture still counts as success, so callers have to look at this field to notice
    // it.
    frame.Data.Corrupted = picture.damaged ? MFX_CORRUPTION_MAJOR : 0;
    frame.Data.TimeStamp = static_cast<mfxU64>(picture.label.tag);
    return MFX_ERR_NONE;
}

class CmSession {
public:
    // The caller must have set CodecId, because it selects the reader. The stream is only read,
    // not consumed, so the same bytes can go to DecodeFrame afterwards.
    mfxStatus DecodeHeader(const mfxBitstream& stream, mfxVideoParam& parameters) {
        const std::optional<SmStreamFormat> format = ReadFormat(parameters.mfx.CodecId, GetBytes(stream));
        if (!format) return MFX_ERR_MORE_DATA;
        if (!format->IsSupported()) return MFX_ERR_UNSUPPORTED;
        mfxFrameInfo& info = parameters.mfx.FrameInfo;
        info = {};
        info.FourCC = MFX_FOURCC_NV12;
        // CheckParameters compares this number with MFX_CHROMAFORMAT_YUV420, so the cast relies on
        // SmChroma using the SDK's values.
        info.ChromaFormat = static_cast<mfxU16>(format->chroma);
        info.Width = AlignFrameSide(format->width);
        info.Height = AlignFrameSide(format->height);
        info.CropW = static_cast<mfxU16>(format->width);
        info.CropH = static_cast<mfxU16>(format->height);
        return MFX_ERR_NONE;
    }

    // A second call needs CloseDecoder first. mInfo marks the session as initialized and is set
    // last, so a failed call leaves it uninitialized and can be repeated.
    mfxStatus Init(const mfxVideoParam& parameters) {
        if (mInfo) return MFX_ERR_UNDEFINED_BEHAVIOR;
        if (CheckParameters(parameters) != MFX_ERR_NONE) return MFX_ERR_INVALID_VIDEO_PARAM;
        // JPEG gets no engine. DecodeFrame later picks its path by whether mEngine is null.
        if (parameters.mfx.CodecId != MFX_CODEC_JPEG) {
            mEngine = CmVideoEngine::Open(ToCodec(parameters.mfx.CodecId), {.threads = parameters.mfx.NumThread,
                                                                            .lowDelay = parameters.AsyncDepth == 1});
            if (!mEngine) return MFX_ERR_UNSUPPORTED;
        }
        mInfo = parameters.mfx;
        return MFX_ERR_NONE;
    }

    // Keeps mInfo, so decoding can go on without another Init. For JPEG there is nothing to reset.
    mfxStatus Reset() {
        if (mEngine) mEngine->Reset();
        return mInfo ? MFX_ERR_NONE : MFX_ERR_NOT_INITIALIZED;
    }

    mfxStatus CloseDecoder() {
        mEngine.reset();
        // The exchange clears mInfo and tells whether it was set, so closing twice reports
        // MFX_ERR_NOT_INITIALIZED.
        return std::exchange(mInfo, std::nullopt) ? MFX_ERR_NONE : MFX_ERR_NOT_INITIALIZED;
    }

    // A null stream asks for the pictures that the engine still holds. The checks up front return
    // before any byte is consumed, so the caller can repeat the call with the same stream.
    mfxStatus DecodeFrame(mfxBitstream* stream, mfxFrameSurface1& frame) {
        // Lost units belong to the latest call. Without this, a call that returns early would
        // report those of the call before.
        mLost = {};
        if (!mInfo) return MFX_ERR_NOT_INITIALIZED;
        if (frame.Data.Y == nullptr || frame.Data.UV == nullptr) return MFX_ERR_NULL_PTR;
        if (frame.Data.Locked != 0) return MFX_ERR_MORE_SURFACE;
        if (stream != nullptr) {
            const std::optional<SmStreamFormat> format = ReadFormat(mInfo->CodecId, GetBytes(*stream));
            // Data without a readable format passes, since not every coded picture carries one. A
            // misfit is found before the engine sees the data.
            if (format && !Fits(*format, mInfo->FrameInfo)) return MFX_ERR_INCOMPATIBLE_VIDEO_PARAM;
        }
        if (mEngine) return DecodeVideo(stream, frame);
        // JPEG holds no pictures back, so draining ends at once.
        return stream != nullptr ? DecodeJpeg(*stream, frame) : MFX_ERR_MORE_DATA;
    }

    // JPEG sessions and closed ones get an empty span.
    std::span<const SmLostUnit> GetLostUnits() const { return mEngine ? mLost : std::span<const SmLostUnit>(); }

private:
    std::optional<SmStreamFormat> ReadFormat(mfxU32 codecId, Bytes bytes) {
        // The cutter is new for each call, so the result depends on these bytes alone and not on
        // earlier pictures.
        if (codecId != MFX_CODEC_JPEG) return CmPictureCutter(ToCodec(codecId)).Cut(bytes).format;
        const std::optional<SmJpegHeader> header = mJpeg.ReadHeader(bytes);
        if (!header) return std::nullopt;
        return SmStreamFormat{header->width, header->height, header->chroma};
    }

    mfxStatus DecodeVideo(mfxBitstream* stream, mfxFrameSurface1& frame) {
        SmUnit unit;
        if (stream != nullptr) unit = {GetBytes(*stream), {.tag = static_cast<std::int64_t>(stream->TimeStamp)}};
        SmPicture picture;
        // The engine takes the unit by pointer and leaves in it the bytes that it has not used.
        const SmDecoded result = mEngine->Decode(stream != nullptr ? &unit : nullptr, picture);
        mLost = mEngine->GetLostUnits();
        // If 1000 bytes went in and 400 are left, 600 are consumed. This comes before the switch,
        // so bytes that the engine took are also gone when decoding fails.
        if (stream != nullptr) Consume(*stream, stream->DataLength - unit.bytes.size());
        switch (result) {
            case SmDecoded::Picture:
                return WriteFrame(picture, frame);
            case SmDecoded::NeedMore:
                // With bytes left over, the caller has to call again with the same stream. With
                // none left it must bring new data, or, after a null stream, the engine is
                // drained.
                return unit.bytes.empty() ? MFX_ERR_MORE_DATA : MFX_ERR_MORE_SURFACE;
            case SmDecoded::Unsupported:
                return MFX_ERR_UNSUPPORTED;
            case SmDecoded::Damaged:
                break;
        }
        return MFX_ERR_UNDEFINED_BEHAVIOR;
    }

    // The whole stream counts as one image. It is consumed before decoding, so a broken image is
    // skipped and not met again by the next call.
    mfxStatus DecodeJpeg(mfxBitstream& stream, mfxFrameSurface1& frame) {
        const Bytes bytes = GetBytes(stream);
        Consume(stream, bytes.size());
        const std::optional<SmJpegHeader> header = mJpeg.ReadHeader(bytes);
        if (!header) return MFX_ERR_UNDEFINED_BEHAVIOR;
        const NmPixels::SmSize size = CmJpegDecoder::GetPlaneSize(*header, SmJpegScale::Full);
        // One plane of luma and two of a quarter of its size. For planes of 1920x1088 the area is
        // 2088960 bytes, the buffer has 3133440, Cb starts at 2088960 and Cr at 2611200.
        // DecodeFrame has already refused other chroma formats, so this layout holds.
        const std::size_t area = std::size_t{size.width} * size.height;
        mJpegPlanes.resize(area * 3 / 2);
        // The luma plane has the padded width as its step but the image's own size, from which
        // WriteFrame sets the crop.
        const NmPixels::SmTargetPlanes planes{
            {&mJpegPlanes[0], size.width, header->width, header->height},
            {&mJpegPlanes[area], size.width / 2, size.width / 2, size.height / 2},
            {&mJpegPlanes[area + area / 4], size.width / 2, size.width / 2, size.height / 2}};
        const SmJpegDecoded result = mJpeg.Decode(bytes, *header, SmJpegScale::Full, planes);
        if (result == SmJpegDecoded::Failed) return MFX_ERR_UNDEFINED_BEHAVIOR;
        SmPicture picture;
        // A damaged image is still delivered, with its flag set; only a failed one gives no
        // picture.
        picture.damaged = result == SmJpegDecoded::Damaged;
        picture.planes = planes;
        picture.label.tag = static_cast<std::int64_t>(stream.TimeStamp);
        return WriteFrame(picture, frame);
    }

    std::optional<mfxInfoMFX> mInfo;         // Set between Init and CloseDecoder.
    std::unique_ptr<CmVideoEngine> mEngine;  // Null for JPEG.
    std::span<const SmLostUnit> mLost;
    CmJpegDecoder mJpeg;
    // Kept between calls, so that images of the same size reuse the memory.
    std::vector<std::uint8_t> mJpegPlanes;
};

// Checks the handle and the pointers that a call needs, and keeps exceptions from crossing the C interface.
template <class Call, class... Required>
mfxStatus WithSession(mfxSession handle, Call call, const Required*... required) {
    // The handle comes first: a null handle is reported even if pointers are null too.
    if (handle == nullptr) return MFX_ERR_INVALID_HANDLE;
    // Without required pointers the fold is false and the check passes.
    if ((!required || ...)) return MFX_ERR_NULL_PTR;
    try {
        return call(*reinterpret_cast<CmSession*>(handle));
    } catch (const std::bad_alloc&) {
        return MFX_ERR_MEMORY_ALLOC;
    }
}

// For calls that need nothing of the session.
template <class... Required>
mfxStatus CheckArguments(mfxSession handle, const Required*... required) {
    return WithSession(
        handle, [](CmSession&) { return MFX_ERR_NONE; }, required...);
}

// There is no session yet, so this cannot go through WithSession and checks its pointer itself.
mfxStatus InitEx(mfxInitParam, mfxSession* session) {
    if (session == nullptr) return MFX_ERR_NULL_PTR;
    *session = reinterpret_cast<mfxSession>(new (std::nothrow) CmSession);
    return *session != nullptr ? MFX_ERR_NONE : MFX_ERR_MEMORY_ALLOC;
}

mfxStatus Close(mfxSession session) {
    // The handle is checked before it is deleted. A null handle gives an error, and deleting it
    // does nothing.
    const mfxStatus status = CheckArguments(session);
    delete reinterpret_cast<CmSession*>(session);
    return status;
}

mfxStatus QueryVersion(mfxSession session, mfxVersion* version) {
    // Written before the session is checked, so the version is filled in even for a null handle.
    if (version != nullptr) *version = {{MFX_VERSION_MINOR, MFX_VERSION_MAJOR}};
    return CheckArguments(session, version);
}

mfxStatus QueryImplementation(mfxSession session, mfxIMPL* implementation) {
    if (implementation != nullptr) *implementation = MFX_IMPL_SOFTWARE;
    return CheckArguments(session, implementation);
}

// H.265 is built in, so there is nothing to load.
mfxStatus LoadPlugin(mfxSession session, const mfxPluginUID* plugin, mfxU32) { return CheckArguments(session, plugin); }
mfxStatus UnloadPlugin(mfxSession session, const mfxPluginUID* plugin) { return CheckArguments(session, plugin); }

// There is nothing to wait for. A null point, as DecodeFrameAsync returns it without a picture, is
// an error.
mfxStatus SyncOperation(mfxSession session, mfxSyncPoint point, mfxU32) { return CheckArguments(session, point); }

mfxStatus DecodeHeader(mfxSession session, mfxBitstream* stream, mfxVideoParam* parameters) {
    // The pointers are dereferenced inside the lambda, which WithSession runs only after it has
    // found them not null.
    const auto call = [&](CmSession& self) { return self.DecodeHeader(*stream, *parameters); };
    return WithSession(session, call, stream, parameters);
}

mfxStatus Query(mfxSession session, mfxVideoParam* in, mfxVideoParam* out) {
    // The output is a plain copy, made even if the parameters turn out to be unsupported. Nothing
    // is adjusted to a nearby supported value.
    const auto call = [&](CmSession&) { return CheckParameters(*out = *in); };
    return WithSession(session, call, in, out);
}

mfxStatus QueryIOSurf(mfxSession session, mfxVideoParam* parameters, mfxFrameAllocRequest* request) {
    const auto call = [&](CmSession&) {
        request->Info = parameters->mfx.FrameInfo;
        request->Type = MFX_MEMTYPE_SYSTEM_MEMORY | MFX_MEMTYPE_FROM_DECODE | MFX_MEMTYPE_EXTERNAL_FRAME;
        request->NumFrameMin = request->NumFrameSuggested = 1;  // The engine keeps its own reference pictures.
        return CheckParameters(*parameters);
    };
    return WithSession(session, call, parameters, request);
}

mfxStatus InitDecoder(mfxSession session, mfxVideoParam* parameters) {
    const auto call = [&](CmSession& self) { return self.Init(*parameters); };
    return WithSession(session, call, parameters);
}

// The new parameters are ignored; the decoder keeps those from InitDecoder.
mfxStatus ResetDecoder(mfxSession session, mfxVideoParam*) {
    return WithSession(session, [](CmSession& self) { return self.Reset(); });
}

mfxStatus CloseDecoder(mfxSession session) {
    return WithSession(session, [](CmSession& self) { return self.CloseDecoder(); });
}

mfxStatus DecodeFrameAsync(mfxSession session, mfxBitstream* stream, mfxFrameSurface1* work, mfxFrameSurface1** output,
                           mfxSyncPoint* point) {
    const auto call = [&](CmSession& self) {
        // The stream is left out of the required pointers because null is how a caller drains the
        // decoder. The work frame also serves as the sync point, which is therefore null whenever
        // there is no picture.
        const mfxStatus status = self.DecodeFrame(stream, *work);
        *output = status == MFX_ERR_NONE ? work : nullptr;
        *point = reinterpret_cast<mfxSyncPoint>(*output);
        return status;
    };
    return WithSession(session, call, work, output, point);
}

std::span<const SmLostUnit> GetLostUnits(mfxSession session) {
    // Unlike the other calls this one checks nothing, so the session must be valid.
    return reinterpret_cast<CmSession*>(session)->GetLostUnits();
}

}  // namespace

const SmMediaSdkRuntime& GetSoftwareMediaSdk() {
    // The entries are matched by position and must keep the order of the members of
    // SmMediaSdkRuntime.
    static constexpr SmMediaSdkRuntime runtime{
        InitEx,       Close, QueryVersion, QueryImplementation, LoadPlugin,   UnloadPlugin, SyncOperation,
        DecodeHeader, Query, QueryIOSurf,  InitDecoder,         ResetDecoder, CloseDecoder, DecodeFrameAsync,
        GetLostUnits};
    return runtime;
}

}  // namespace NmPlatform
