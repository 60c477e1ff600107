// One step of the engine: CmPictureCutter finds the next coded picture, Submit decides whether libavcodec gets it, and
// Send hands it over under a number from CmPictureTimes. libavcodec carries that number as the frame's pts. All frames
// that it gives back are queued, and each call of Decode returns the first of the queue.
//
// libavcodec does not say that a packet gave no picture, and with reordering the absence of output proves nothing. The
// engine therefore watches the allocation of frames: a packet for which no frame is allocated is lost.
#include "Platform/Video/VideoEngine.h"

#include <algorithm>
#include <atomic>
#include <climits>
#include <cstring>
#include <deque>
#include <new>
#include <optional>
#include <utility>

#include "Platform/Video/PictureDamage.h"
#include "Primitives/Lock/CriticalSection.h"
#include "Primitives/Thread/Signals.h"

extern "C" {
#include <libavcodec/avcodec.h>
}

namespace NmPlatform {
namespace {

using Bytes = std::span<const std::uint8_t>;
using Id = CmPictureTimes::Id;

struct SmFree {
    void operator()(AVCodecContext* context) const { avcodec_free_context(&context); }
    void operator()(AVFrame* frame) const { av_frame_free(&frame); }
    void operator()(AVPacket* packet) const { av_packet_free(&packet); }
};
template <class T>
using Owned = std::unique_ptr<T, SmFree>;

template <class T>
Owned<T> Own(T* allocated) {
    if (allocated == nullptr) throw std::bad_alloc();
    return Owned<T>(allocated);
}

AVCodecID ToCodecId(SmCodec codec) {
    switch (codec) {
        case SmCodec::H263:
            return AV_CODEC_ID_H263;
        case SmCodec::H264:
            return AV_CODEC_ID_H264;
        case SmCodec::H265:
            return AV_CODEC_ID_HEVC;
        case SmCodec::MPEG4:
            return AV_CODEC_ID_MPEG4;
        case SmCodec::MxPEG:
            return AV_CODEC_ID_MXPEG;
    }
    return AV_CODEC_ID_NONE;
}

std::optional<SmChroma> ToChroma(int format) {
    switch (format) {
        case AV_PIX_FMT_GRAY8:
        case AV_PIX_FMT_GRAY10:
            return SmChroma::Gray;
        case AV_PIX_FMT_YUV420P:
        case AV_PIX_FMT_YUVJ420P:
        case AV_PIX_FMT_YUV420P10:
            return SmChroma::Planar420;
        case AV_PIX_FMT_YUV422P:
        case AV_PIX_FMT_YUVJ422P:
        case AV_PIX_FMT_YUV422P10:
            return SmChroma::Planar422;
        case AV_PIX_FMT_YUV444P:
        case AV_PIX_FMT_YUVJ444P:
        case AV_PIX_FMT_YUV444P10:
            return SmChroma::Planar444;
        default:
            return std::nullopt;
    }
}

bool HasTenBits(int format) {
    return format == AV_PIX_FMT_GRAY10 || format == AV_PIX_FMT_YUV420P10 || format == AV_PIX_FMT_YUV422P10 ||
           format == AV_PIX_FMT_YUV444P10;
}

SmPicture Describe(const AVFrame& frame, SmChroma chroma, const SmUnitLabel& label) {
    SmPicture picture;
    picture.chroma = chroma;
    const auto width = static_cast<std::uint32_t>(frame.width), height = static_cast<std::uint32_t>(frame.height);
    picture.planes.y = {frame.data[0], frame.linesize[0], width, height};
    if (chroma != SmChroma::Gray) {
        const std::uint32_t chromaWidth = chroma == SmChroma::Planar444 ? width : (width + 1) / 2;
        const std::uint32_t chromaHeight = chroma == SmChroma::Planar420 ? (height + 1) / 2 : height;
        picture.planes.cb = {frame.data[1], frame.linesize[1], chromaWidth, chromaHeight};
        picture.planes.cr = {frame.data[2], frame.linesize[2], chromaWidth, chromaHeight};
    }
    if (frame.sample_aspect_ratio.num > 0 && frame.sample_aspect_ratio.den > 0) {
        picture.aspectWidth = static_cast<std::uint32_t>(frame.sample_aspect_ratio.num);
        picture.aspectHeight = static_cast<std::uint32_t>(frame.sample_aspect_ratio.den);
    }
    if (frame.interlaced_frame != 0)
        picture.fieldOrder = frame.top_field_first != 0 ? SmFieldOrder::TopFirst : SmFieldOrder::BottomFirst;
    picture.intra = frame.pict_type == AV_PICTURE_TYPE_I;
    picture.damaged = frame.decode_error_flags != 0;
    picture.label = label;
    return picture;
}

Owned<AVFrame> RoundToEightBits(const AVFrame& frame, SmChroma chroma) {
    constexpr AVPixelFormat formats[] = {AV_PIX_FMT_GRAY8, AV_PIX_FMT_YUV420P, AV_PIX_FMT_YUV422P, AV_PIX_FMT_YUV444P};
    Owned<AVFrame> rounded = Own(av_frame_alloc());
    rounded->format = formats[static_cast<int>(chroma)];
    rounded->width = frame.width;
    rounded->height = frame.height;
    if (av_frame_get_buffer(rounded.get(), 0) < 0 || av_frame_copy_props(rounded.get(), &frame) < 0)
        throw std::bad_alloc();
    const NmPixels::SmSourcePlanes planes = Describe(frame, chroma, {}).planes;
    const NmPixels::SmSource sources[] = {planes.y, planes.cb, planes.cr};
    for (int plane = 0; plane < 3; ++plane) {
        for (std::uint32_t y = 0; y < sources[plane].height; ++y) {
            const auto* const source = reinterpret_cast<const std::uint16_t*>(sources[plane].Row(y));
            std::uint8_t* const target =
                rounded->data[plane] + static_cast<std::ptrdiff_t>(y) * rounded->linesize[plane];
            for (std::uint32_t x = 0; x < sources[plane].width; ++x)
                target[x] = static_cast<std::uint8_t>(std::min((source[x] + 2) >> 2, 255));
        }
    }
    return rounded;
}

// Copies the picture from that row of its luminance on.
void CopyPicture(const AVFrame& source, const AVFrame& target, std::uint32_t firstRow = 0) {
    if (source.format != target.format || source.width > target.width || source.height > target.height) return;
    const NmPixels::SmSourcePlanes planes = Describe(source, *ToChroma(source.format), {}).planes;
    const NmPixels::SmSource sources[] = {planes.y, planes.cb, planes.cr};
    for (int i = 0; i < 3; ++i) {
        const std::uint32_t first = sources[i].height == planes.y.height ? firstRow : firstRow / 2;
        if (first >= sources[i].height) continue;
        NmPixels::Copy({sources[i].Row(first), sources[i].step, sources[i].width, sources[i].height - first},
                       {target.data[i] + static_cast<std::ptrdiff_t>(first) * target.linesize[i], target.linesize[i],
                        sources[i].width, sources[i].height - first});
    }
}

void PaintGray(AVFrame& frame) {
    constexpr int middleOfEightBits = 0x80, highByteOfTenBits = 0x02;
    for (int plane = 0; plane < 3; ++plane)
        if (const AVBufferRef* const memory = frame.buf[plane])
            std::memset(memory->data, HasTenBits(frame.format) ? highByteOfTenBits : middleOfEightBits, memory->size);
}

// Counts the pixels of a frame for as long as anything refers to its memory. Returns false without memory.
bool CountPixels(AVFrame& frame, std::atomic<std::int64_t>& held) {
    struct SmCounted {
        std::atomic<std::int64_t>& held;
        std::int64_t pixels;
    };
    const auto release = [](void* counted, std::uint8_t*) {
        const std::unique_ptr<SmCounted> last(static_cast<SmCounted*>(counted));
        last->held -= last->pixels;
    };
    AVBufferRef*& unused = frame.buf[AV_NUM_DATA_POINTERS - 1];
    std::unique_ptr<SmCounted> counted(new (std::nothrow) SmCounted{held, std::int64_t{frame.width} * frame.height});
    if (!counted || unused != nullptr) return false;
    unused = av_buffer_create(nullptr, 0, release, counted.get(), 0);
    if (unused == nullptr) return false;
    held += counted.release()->pixels;
    return true;
}

// Otherwise libavcodec 59 makes the sender of each packet wait for a frame thread and allocate the frame for it, and
// releases frames late. Later versions have no such switch and always behave this way.
void AllowCallbacksOnAllThreads([[maybe_unused]] AVCodecContext& context) {
#if LIBAVCODEC_VERSION_MAJOR < 60
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wdeprecated-declarations"
    context.thread_safe_callbacks = 1;
#pragma GCC diagnostic pop
#endif
}

// The number of the packet for which this thread has allocated a frame last. It then decodes the slices of that frame.
thread_local Id decodingId = 0;

class CmLibavEngine final : public CmVideoEngine {
public:
    CmLibavEngine(SmCodec codec, const SmEngineOptions& options)
        : mCodec(codec),
          mOptions(options),
          mCutter(codec),
          mMayReorder(codec == SmCodec::H264 && !HoldsNothingBack()) {}
    // Closing the decoder ends its threads, which use the other members.
    ~CmLibavEngine() override { mContext.reset(); }

    bool OpenDecoder(AVCodecID id);
    SmDecoded Decode(SmUnit* unit, SmPicture& picture) override;
    const std::vector<SmLostUnit>& GetLostUnits() const override { return mLost; }
    void Reset() override;

private:
    // Parameter sets are small. More than this without a picture is noise.
    static constexpr std::size_t MaximumKeptHeaders = 1 << 16;

    struct SmSent {
        Id id;
        SmLostUnit ifLost;
        bool randomAccess, leading, fields;  // As the picture's own header says.
        bool hasFrame = false;
    };
    struct SmReady {
        Owned<AVFrame> frame;
        SmPicture picture;
    };

    static int AllocateFrame(AVCodecContext* context, AVFrame* frame, int flags);
    static void CountRows(AVCodecContext* context, const AVFrame* frame, int* offsets, int y, int structure, int rows);
    static int DecodeSlice(AVCodecContext* context, int (*work)(AVCodecContext*, void*), void* arguments, int* results,
                           int count, int size);
    static int DecodeSliceRows(AVCodecContext* context, int (*work)(AVCodecContext*, void*, int, int), void* arguments,
                               int* results, int count);

    // Both return NeedMore unless they fail; pictures go to mReady.
    SmDecoded Submit(const SmCodedPicture& coded, Bytes bytes, SmUnitLabel label);
    SmDecoded Send(const SmCodedPicture& coded, Bytes bytes, const SmUnitLabel& label);
    void PaintMissingReferences();
    void PaintMissingBlocks();
    void KeepHeaders(Bytes headers);
    void KeepParameterSets(Bytes headers);
    void AdaptToReordering();
    bool ReceiveFrames();
    void DropUnitsWithoutFrame();
    void Enqueue(Owned<AVFrame> frame);
    void Drain();
    void Restart();
    bool UsesFrameThreads() const { return mUsesFrameThreads; }
    bool HoldsNothingBack() const { return mOptions.lowDelay || mOptions.selection == SmPictureSelection::Key; }

    // A stream can ask for more reordering than its header announces. No stream within the limits comes near this.
    std::int64_t GetMostPixels() const {
        constexpr std::int64_t macroblock = 16 * 16, largestPictureOfAnyLevel = 139264 * macroblock;
        return 2 * std::int64_t{MostReferenceMacroblocks} * macroblock + mThreadCount * largestPictureOfAnyLevel;
    }

    const SmCodec mCodec;
    const SmEngineOptions mOptions;
    std::atomic<std::int64_t> mHeldPixels = 0;  // In all frames that exist. It must outlive them.
    CmPictureCutter mCutter;
    CmPictureTimes mTimes;
    Owned<AVCodecContext> mContext;
    // The context's values, for its threads. They may still run while it is closed and mContext is null.
    bool mUsesFrameThreads = false;
    std::atomic<int> mThreadCount = 1;
    Owned<AVPacket> mPacket = Own(av_packet_alloc());
    std::deque<SmReady> mReady;
    Owned<AVFrame> mDelivered;  // Backs the planes of the picture returned last. H.265 keeps it to conceal losses.
    std::vector<SmLostUnit> mLost;

    // Only for H.265.
    decltype(AVCodecContext::execute) mExecute = avcodec_default_execute;  // What DecodeSlice has replaced.
    decltype(AVCodecContext::execute2) mExecute2 = avcodec_default_execute2;
    Owned<AVFrame> mDecoding;                        // The picture that is being decoded, except by frame threads.
    std::vector<Owned<AVFrame>> mMissingReferences;  // That picture's.

    std::vector<std::uint8_t> mHeaders;  // Headers that came without a picture, to be sent with the next one.
    std::optional<SmStreamFormat> mFormat;
    Id mLatestKey = 0;  // The packet that began the current group.
    Id mNextLeading = 0;
    CmPictureDamage mDamage;
    bool mStarted = false;       // A key picture has been sent.
    bool mKeyAnnounced = false;  // A unit had the key flag but no picture, and no picture has come since.
    bool mRecovered = false;     // A picture without missing references has come out since.

    // Only for H.264. Many streams do not announce how far their pictures are reordered. libavcodec then learns it from
    // the pictures, and loses some meanwhile. It can also hold back as many pictures as the level allows.
    bool mMayReorder;
    Id mLastShown = 0;      // The packet whose picture came out last.
    int mShownInOrder = 0;  // Pictures that came out in the order of their packets, since the decoder was opened.
    bool mIsReordered = false;
    std::vector<std::uint8_t> mParameterSets;  // Some cameras send them only once, but a new decoder needs them.

    // Shared with AllocateFrame, which libavcodec may call on its own threads.
    NmThread::CmCriticalSection mSection{"CmLibavEngine"};
    std::deque<SmSent> mSent NM_GUARDED_BY(mSection);
    // Since the latest random access picture, in H.265.
    bool mLeadingReferencesMissing NM_GUARDED_BY(mSection) = false;
    std::optional<Id> mRefused NM_GUARDED_BY(mSection);  // The latest packet whose format is not supported.
};

bool CmLibavEngine::OpenDecoder(AVCodecID id) {
    const AVCodec* const decoder = avcodec_find_decoder(id);
    if (decoder == nullptr) return false;
    Owned<AVCodecContext> context = Own(avcodec_alloc_context3(decoder));
    // Silences this decoder alone. The process-wide log level belongs to the host program.
    context->log_level_offset = 2 * AV_LOG_TRACE;
    context->opaque = this;
    context->get_buffer2 = AllocateFrame;
    AllowCallbacksOnAllThreads(*context);
    context->thread_count = mOptions.threads;
    context->thread_type = HoldsNothingBack() ? FF_THREAD_SLICE : FF_THREAD_SLICE | FF_THREAD_FRAME;
    // Enqueue decides about pictures with missing references. Without UNALIGNED, cropping at the left edge is inexact.
    context->flags |= AV_CODEC_FLAG_OUTPUT_CORRUPT | AV_CODEC_FLAG_UNALIGNED;
    if (mOptions.selection == SmPictureSelection::Reference) context->skip_frame = AVDISCARD_NONREF;
    if (mMayReorder) context->strict_std_compliance = FF_COMPLIANCE_STRICT;
    if (mCodec == SmCodec::H264) context->draw_horiz_band = CountRows;
    if (mCodec == SmCodec::H265) {
        constexpr std::size_t mostReferences = 16;
        mMissingReferences.reserve(mostReferences);
        // Frame threads take over the functions that are set now. Slice threads replace them by their own.
        context->execute = DecodeSlice;
        context->execute2 = DecodeSliceRows;
    }
    {
        const NmThread::CmBlockedSignals blocked;  // The decoder starts its threads here.
        if (avcodec_open2(context.get(), decoder, nullptr) < 0) return false;
    }
    if (mCodec == SmCodec::H265 && context->execute != DecodeSlice) {
        mExecute = std::exchange(context->execute, DecodeSlice);
        mExecute2 = std::exchange(context->execute2, DecodeSliceRows);
    }
    mUsesFrameThreads = (context->active_thread_type & FF_THREAD_FRAME) != 0;
    mThreadCount = context->thread_count;
    mContext = std::move(context);
    return true;
}

int CmLibavEngine::AllocateFrame(AVCodecContext* context, AVFrame* frame, int flags) {
    auto& engine = *static_cast<CmLibavEngine*>(context->opaque);
    const bool supported = ToChroma(frame->format) && IsSupportedPictureSize(static_cast<std::uint64_t>(frame->width),
                                                                             static_cast<std::uint64_t>(frame->height));
    const bool fits = engine.mHeldPixels < engine.GetMostPixels();
    int result = supported && fits ? avcodec_default_get_buffer2(context, frame, flags) : AVERROR(ENOSYS);
    if (result >= 0 && !CountPixels(*frame, engine.mHeldPixels)) {
        av_frame_unref(frame);
        result = AVERROR(ENOMEM);
    }
    const NmThread::CmScopedCriticalSectionLock lock(engine.mSection);
    if (!supported || !fits) engine.mRefused = frame->pts;
    const auto sent = std::ranges::find(engine.mSent, frame->pts, &SmSent::id);
    if (result < 0 || sent == engine.mSent.end()) return result;
    // After its own frame, an H.265 picture gets one for each reference that is missing. No exception may pass through
    // libavcodec, so the list must not grow beyond its capacity.
    auto& missing = engine.mMissingReferences;
    const bool own = !std::exchange(sent->hasFrame, true);
    // Where filtering is switched on or off between two slices, the rows at the edge are counted by none of them.
    constexpr int mostUncountedRows = 20;
    if (engine.mCodec == SmCodec::H264 && own && !sent->fields)
        engine.mDamage.ExpectParts(frame->pts, context->height - mostUncountedRows);
    if (engine.mCodec != SmCodec::H265) return result;
    if (own) {
        decodingId = frame->pts;
        if (sent->randomAccess) engine.mLeadingReferencesMissing = false;
        if (sent->leading && engine.mLeadingReferencesMissing) engine.mDamage.NoteDamage(frame->pts);
        if (engine.UsesFrameThreads()) return result;
        engine.mDecoding.reset(av_frame_clone(frame));
        if (!engine.mDelivered) PaintGray(*frame);  // Its memory may hold a picture from before a reset.
        return result;
    }
    // A random access picture refers to no other. It only names the references of the leading pictures that follow it.
    // Reference pictures also name those that were left out on purpose, without referring to them.
    if (sent->randomAccess)
        engine.mLeadingReferencesMissing = true;
    else if (engine.mOptions.selection != SmPictureSelection::Reference)
        engine.mDamage.NoteDamage(frame->pts);
    if (missing.size() < missing.capacity() && !engine.UsesFrameThreads()) missing.emplace_back(av_frame_clone(frame));
    return result;
}

// libavcodec calls this for each row of macroblocks that it has decoded in H.264. It marks the frame itself only later,
// and not at all if threads decode several pictures at once and hold some back.
void CmLibavEngine::CountRows(AVCodecContext* context, const AVFrame* frame, int*, int, int, int rows) {
    static_cast<CmLibavEngine*>(context->opaque)->mDamage.AddParts(frame->pts, std::max(rows, 0));
}

// libavcodec calls this to decode one slice of an H.265 picture.
int CmLibavEngine::DecodeSlice(AVCodecContext* context, int (*work)(AVCodecContext*, void*), void* arguments,
                               int* results, int count, int size) {
    auto& engine = *static_cast<CmLibavEngine*>(context->opaque);
    engine.PaintMissingReferences();
    const int result = engine.mExecute(context, work, arguments, results, count, size);
    engine.mDamage.NoteSlice(decodingId, {results, static_cast<std::size_t>(count)});
    return result;
}

// The same for a slice whose rows are decoded by several threads.
int CmLibavEngine::DecodeSliceRows(AVCodecContext* context, int (*work)(AVCodecContext*, void*, int, int),
                                   void* arguments, int* results, int count) {
    auto& engine = *static_cast<CmLibavEngine*>(context->opaque);
    engine.PaintMissingReferences();
    const int result = engine.mExecute2(context, work, arguments, results, count);
    engine.mDamage.NoteSlice(decodingId, {results, static_cast<std::size_t>(count)});
    return result;
}

// libavcodec has painted them gray, which would spread over all pictures up to the next key picture.
void CmLibavEngine::PaintMissingReferences() {
    for (const Owned<AVFrame>& reference : mMissingReferences)
        if (reference && mDelivered) CopyPicture(*mDelivered, *reference);
    mMissingReferences.clear();
}

// Where the data of an H.265 picture ended too early, libavcodec leaves what the frame's memory held before.
void CmLibavEngine::PaintMissingBlocks() {
    const Owned<AVFrame> frame = std::exchange(mDecoding, nullptr);
    if (!frame || !mDelivered || !mFormat) return;
    const int decoded = mDamage.GetDecodedParts(frame->pts);
    if (decoded < mFormat->GetBlockCount())
        CopyPicture(*mDelivered, *frame,
                    static_cast<std::uint32_t>(decoded) / mFormat->GetBlocksPerRow() * mFormat->blockSize);
}

void CmLibavEngine::KeepParameterSets(Bytes headers) {
    if (headers.size() > MaximumKeptHeaders) return;
    // Most cameras repeat their sets. The latest ones are kept last, because they replace earlier ones.
    const auto known = std::search(mParameterSets.begin(), mParameterSets.end(), headers.begin(), headers.end());
    if (known != mParameterSets.end()) mParameterSets.erase(known, known + static_cast<std::ptrdiff_t>(headers.size()));
    if (mParameterSets.size() + headers.size() > MaximumKeptHeaders) mParameterSets.clear();
    mParameterSets.insert(mParameterSets.end(), headers.begin(), headers.end());
}

// Called before a key picture. Most streams have no B pictures, and then nothing must be held back.
void CmLibavEngine::AdaptToReordering() {
    constexpr int enoughPictures = 8;
    const bool mayReorder = mIsReordered || (mMayReorder && mShownInOrder < enoughPictures);
    if (mayReorder == mMayReorder || (mMayReorder && mContext->has_b_frames == 0)) return;
    Drain();
    mMayReorder = mayReorder;
    if (OpenDecoder(mContext->codec_id)) mHeaders = mParameterSets;
}

SmDecoded CmLibavEngine::Decode(SmUnit* unit, SmPicture& picture) {
    if (mCodec != SmCodec::H265) mDelivered.reset();
    mLost.clear();
    if (mReady.empty() && unit == nullptr) {
        Drain();
    } else if (mReady.empty()) {
        const SmCodedPicture coded = mCutter.Cut(unit->bytes);
        const Bytes bytes = unit->bytes.first(coded.size);
        unit->bytes = unit->bytes.subspan(coded.size);
        const SmDecoded result = Submit(coded, bytes, unit->label);
        if (result != SmDecoded::NeedMore) {
            Drain();
            return result;
        }
    }
    if (mReady.empty()) return SmDecoded::NeedMore;
    mDelivered = std::move(mReady.front().frame);
    picture = mReady.front().picture;
    mReady.pop_front();
    return SmDecoded::Picture;
}

void CmLibavEngine::Reset() {
    Restart();
    mReady.clear();
    mDelivered.reset();
}

SmDecoded CmLibavEngine::Submit(const SmCodedPicture& coded, Bytes bytes, SmUnitLabel label) {
    const auto skip = [&](SmDecoded result) {
        mLost.push_back({label.tag, SmLoss::Plain});
        return result;
    };
    const bool isNoise = label.key && !coded.hasPicture && mCodec != SmCodec::MxPEG && IsNoise(bytes);
    if (coded.damaged || isNoise) return skip(SmDecoded::Damaged);
    // Pictures of H.264 and H.265 choose among several sequence headers, so those headers decide nothing alone.
    const bool choosesHeaders = mCodec == SmCodec::H264 || mCodec == SmCodec::H265;
    label.key = coded.key || (label.key && choosesHeaders);
    if (coded.format && (coded.hasPicture || !choosesHeaders)) {
        const bool waitsForKey = coded.hasPicture && !label.key && !mStarted;
        if (!coded.format->IsSupported() && !waitsForKey) return skip(SmDecoded::Unsupported);
        // Some decoders drop the pictures that they hold when the size changes.
        if (mFormat != coded.format && (label.key || !coded.hasPicture)) Drain();
        mFormat = coded.format;
    }
    // If the picture of a key unit was lost, the decoder would build those that follow on earlier ones.
    const bool keyMissing = std::exchange(mKeyAnnounced, !coded.hasPicture && (label.key || mKeyAnnounced));
    if (keyMissing && coded.hasPicture && !label.key) Drain();

    if (mCodec == SmCodec::H264 && coded.hasParameters) KeepParameterSets(bytes.first(coded.headerSize));
    const bool onlyKeys = mOptions.selection == SmPictureSelection::Key;
    const bool isLeftOut = onlyKeys || (mOptions.selection == SmPictureSelection::Reference && !coded.isReference);
    if (!coded.hasPicture || (!label.key && (!mStarted || isLeftOut))) {
        if (coded.hasParameters) KeepHeaders(bytes.first(coded.headerSize));
        return skip(SmDecoded::NeedMore);
    }
    if (mCodec == SmCodec::MPEG4 && label.key) {
        // Without a size libavcodec would complain on standard error.
        if (!coded.shortHeader && !mFormat) return skip(SmDecoded::Damaged);
        // The MPEG-4 decoder refuses short headers, which are H.263.
        const AVCodecID needed = coded.shortHeader ? AV_CODEC_ID_H263 : AV_CODEC_ID_MPEG4;
        if (needed != mContext->codec_id) {
            Drain();
            if (!OpenDecoder(needed)) return skip(SmDecoded::Unsupported);
        }
    }
    // libavcodec forgets the size if the first picture is damaged or not coded, and then complains on standard error.
    if (mCodec == SmCodec::MPEG4 && !coded.shortHeader && !coded.format && mHeaders.empty() && !UsesFrameThreads() &&
        mContext->coded_width == 0)
        return skip(SmDecoded::Damaged);
    if (bytes.size() > INT_MAX - MaximumKeptHeaders) return skip(SmDecoded::Unsupported);
    if (mCodec == SmCodec::H264 && label.key && !HoldsNothingBack()) AdaptToReordering();

    const SmDecoded result = Send(coded, bytes, label);
    // A stream with B pictures holds even its key pictures back.
    if (onlyKeys) Drain();
    return result;
}

void CmLibavEngine::KeepHeaders(Bytes headers) {
    if (headers.size() > MaximumKeptHeaders) return;
    if (mHeaders.size() + headers.size() > MaximumKeptHeaders) mHeaders.clear();
    mHeaders.insert(mHeaders.end(), headers.begin(), headers.end());
}

SmDecoded CmLibavEngine::Send(const SmCodedPicture& coded, Bytes bytes, const SmUnitLabel& label) {
    // If the data of an H.265 slice is cut short, libavcodec reads zeros and decodes blocks from them up to the end of
    // the picture. These bytes mean "end of the slice" instead, so that the missing blocks show in mDamage. After the
    // real end of a slice they are ignored. Zeros at the end of the data belong to no slice, and may stand for lost
    // data.
    constexpr std::size_t endOfSliceBytes = 4096;
    while (mCodec == SmCodec::H265 && !bytes.empty() && bytes.back() == 0) bytes = bytes.first(bytes.size() - 1);
    std::vector<std::uint8_t> joined = std::exchange(mHeaders, {});
    if (!joined.empty() || mCodec == SmCodec::H265) {
        joined.reserve(joined.size() + bytes.size() + endOfSliceBytes);
        joined.insert(joined.end(), bytes.begin(), bytes.end());
        if (mCodec == SmCodec::H265) joined.insert(joined.end(), endOfSliceBytes, 0xFF);
        bytes = joined;
    }
    // libavcodec copies a packet that has no buffer of its own, and adds the padding that it needs.
    mPacket->data = const_cast<std::uint8_t*>(bytes.data());
    mPacket->size = static_cast<int>(bytes.size());
    mPacket->pts = mTimes.Add(label);
    {
        const NmThread::CmScopedCriticalSectionLock lock(mSection);
        const SmLoss ifLost = coded.leading && !mRecovered ? SmLoss::Leading : SmLoss::Plain;
        mSent.push_back({mPacket->pts, {label.tag, ifLost}, coded.key, coded.leading, coded.hasFields});
    }
    mDamage.AddPicture(mPacket->pts);
    if (coded.hasZeros) mDamage.NoteDamage(mPacket->pts);
    if (mCodec == SmCodec::H265 && mFormat) mDamage.ExpectParts(mPacket->pts, mFormat->GetBlockCount());
    mStarted = true;
    if (label.key) mLatestKey = mPacket->pts;
    const bool accepted = avcodec_send_packet(mContext.get(), mPacket.get()) >= 0;
    PaintMissingBlocks();
    const bool received = ReceiveFrames();
    // Damage can make an MPEG-4 key picture say that it is not coded. libavcodec takes that for no error, and builds
    // the pictures that follow on those before it.
    const bool isKeyMissing = mCodec == SmCodec::MPEG4 && label.key && !mLost.empty();

    const NmThread::CmScopedCriticalSectionLock lock(mSection);
    // A frame thread can report its refusal late, and that must not fail the next group.
    if (std::exchange(mRefused, std::nullopt) >= mLatestKey) return SmDecoded::Unsupported;
    // With frame threads, an error belongs to an earlier packet. This packet may begin an undamaged group.
    return (accepted && received && !isKeyMissing) || UsesFrameThreads() ? SmDecoded::NeedMore : SmDecoded::Damaged;
}

// Queues all frames that are ready. Returns false if libavcodec reports an error instead.
bool CmLibavEngine::ReceiveFrames() {
    for (;;) {
        Owned<AVFrame> frame = Own(av_frame_alloc());
        const int result = avcodec_receive_frame(mContext.get(), frame.get());
        DropUnitsWithoutFrame();
        if (result < 0) return result == AVERROR(EAGAIN) || result == AVERROR_EOF;
        Enqueue(std::move(frame));
    }
}

void CmLibavEngine::DropUnitsWithoutFrame() {
    // A frame thread may not have allocated the frame of its packet yet. That is ruled out if a later packet has a
    // frame, or if more packets are waiting than there can be threads.
    constexpr std::size_t mostInFlight = 128;
    const NmThread::CmScopedCriticalSectionLock lock(mSection);
    while (!mSent.empty()) {
        // A leading picture right behind the first key picture refers to missing ones, so it never gets a frame.
        const bool isLeading = mSent.front().ifLost.loss == SmLoss::Leading && mSent.front().id == mNextLeading;
        const bool mayGetFrame = UsesFrameThreads() && mSent.size() < mostInFlight && !isLeading;
        if (mayGetFrame && std::ranges::none_of(mSent, &SmSent::hasFrame)) break;
        mNextLeading = isLeading || mSent.front().id == mLatestKey ? mSent.front().id + 1 : 0;
        const SmSent& sent = mSent.front();
        if (!sent.hasFrame) {
            mTimes.Drop(sent.id, sent.ifLost.loss);
            mLost.push_back(sent.ifLost);
            // See Send. Frame threads may already have decoded what follows.
            if (mCodec == SmCodec::MPEG4 && sent.randomAccess) mDamage.NoteDamage(sent.id);
        }
        mSent.pop_front();
    }
}

void CmLibavEngine::Enqueue(Owned<AVFrame> frame) {
    if (mContext->has_b_frames == 0) mTimes.DropBefore(frame->pts);
    if (frame->pts < mLastShown)
        mIsReordered = true;
    else
        ++mShownInOrder;
    mLastShown = frame->pts;
    const std::optional<SmUnitLabel> label = mTimes.Take(frame->pts);
    const std::optional<SmChroma> chroma = ToChroma(frame->format);
    if (!label || !chroma) return;
    // The H.264 decoder marks pictures as corrupt if they refer to pictures before the start of decoding. Take has
    // already removed their time.
    mRecovered = mRecovered || (frame->flags & AV_FRAME_FLAG_CORRUPT) == 0 || frame->pict_type == AV_PICTURE_TYPE_I;
    if (!mRecovered) {
        mLost.push_back({label->tag, SmLoss::Leading});
        return;
    }
    const Id id = frame->pts;
    if (HasTenBits(frame->format)) frame = RoundToEightBits(*frame, *chroma);
    SmPicture picture = Describe(*frame, *chroma, *label);
    if (picture.damaged) mDamage.NoteDamage(id);
    // The second field of a key picture may refer to the first.
    picture.damaged = mDamage.ShowsDamage(id, picture.intra || label->key);
    // The H.264 decoder's own value is that of an earlier sequence header if the last one does not tell.
    picture.fullRange = mFormat && mFormat->fullRange;
    picture.usesBT709 = mFormat && mFormat->usesBT709;
    mReady.push_back({std::move(frame), picture});
}

void CmLibavEngine::Drain() {
    if (!mStarted) return;
    avcodec_send_packet(mContext.get(), nullptr);
    // Each frame thread can report one error between the pictures.
    int errorsLeft = mContext->thread_count;
    while (!ReceiveFrames() && errorsLeft > 0) --errorsLeft;
    Restart();
}

void CmLibavEngine::Restart() {
    if (mStarted) avcodec_flush_buffers(mContext.get());
    mStarted = mRecovered = mKeyAnnounced = false;
    mTimes.Clear();
    mDamage.Clear();
    mMissingReferences.clear();
    const NmThread::CmScopedCriticalSectionLock lock(mSection);
    mSent.clear();
    mRefused.reset();
}

}  // namespace

std::unique_ptr<CmVideoEngine> CmVideoEngine::Open(SmCodec codec, const SmEngineOptions& options) {
    constexpr int mostThreads = 32;
    SmEngineOptions bounded = options;
    bounded.threads = std::min(options.threads, mostThreads);
    auto engine = std::make_unique<CmLibavEngine>(codec, bounded);
    if (!engine->OpenDecoder(ToCodecId(codec))) return nullptr;
    return engine;
}

}  // namespace NmPlatform
