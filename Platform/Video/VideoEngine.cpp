// One step of the engine: CmPictureCutter finds the next coded picture, Submit decides whether libavcodec gets it, and
// Send hands it over under a number from CmPictureTimes. libavcodec carries that number as the frame's pts. All frames
// that it gives back are queued, and each call of Decode returns the first of the queue.
//
// libavcodec does not say that a packet gave no picture, and with reordering the absence of output proves nothing. The
// engine therefore watches the allocation of frames: a packet for which no frame is allocated is lost.
//
// CmPictureLosses completes each picture before libavcodec gets the next packet. With frame threads that is impossible.
#include "Platform/Video/VideoEngine.h"

#include <algorithm>
#include <atomic>
#include <climits>
#include <deque>
#include <new>
#include <optional>
#include <utility>

#include "Platform/Video/LibavFrames.h"
#include "Platform/Video/PictureLosses.h"
#include "Platform/Video/ReorderingGuess.h"
#include "Primitives/Lock/CriticalSection.h"
#include "Primitives/Thread/Signals.h"

namespace NmPlatform {
namespace {

using Bytes = std::span<const std::uint8_t>;
using Id = CmPictureTimes::Id;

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

class CmLibavEngine final : public CmVideoEngine {
public:
    CmLibavEngine(SmCodec codec, const SmEngineOptions& options)
        : mCodec(codec),
          mOptions(options),
          mCutter(codec),
          mLosses(codec, options),
          mReordering(codec == SmCodec::H264 && !HoldsNothingBack()) {}
    // Closing the decoder ends its threads, which use the other members.
    ~CmLibavEngine() override { mContext.reset(); }

    bool OpenDecoder(AVCodecID id);
    SmDecoded Decode(SmUnit* unit, SmPicture& picture) override;
    const std::vector<SmLostUnit>& GetLostUnits() const override { return mLost; }
    Bytes GetParameterSets() const override { return mParameterSets; }
    void SetParameterSets(Bytes sets) override;
    void Reset() override;

private:
    // Parameter sets are small. More than this without a picture is noise.
    static constexpr std::size_t MaximumKeptHeaders = 1 << 16;

    struct SmSent {
        Id id;
        std::int64_t tag;
        bool hasFrame = false;
    };
    struct SmReady {
        Owned<AVFrame> frame;
        SmPicture picture;
    };

    static int AllocateFrame(AVCodecContext* context, AVFrame* frame, int flags);
    static int DecodeSlice(AVCodecContext* context, int (*work)(AVCodecContext*, void*), void* arguments, int* results,
                           int count, int size);

    // Those that return SmDecoded return NeedMore unless they fail. Pictures go to mReady.
    SmDecoded Submit(const SmCodedPicture& coded, SmUnit& unit);
    SmDecoded FollowFormat(const SmCodedPicture& coded, SmUnit& unit);
    void FollowAnnouncedKey(const SmCodedPicture& coded, bool isKey);
    // Returns nothing if libavcodec should get the picture.
    std::optional<SmLoss> FindReasonToSkip(const SmCodedPicture& coded, bool isKey) const;
    SmDecoded PrepareMpeg4(const SmCodedPicture& coded, bool isKey);
    void PrepareGroup();
    SmDecoded Send(const SmCodedPicture& coded, const SmUnit& unit);
    bool NeedsOtherHeaders(const SmCodedPicture& coded, Bytes bytes) const;
    void KeepHeaders(Bytes headers);
    // Returns whether the same sets have come before.
    bool KeepParameterSets(Bytes headers);
    void Reopen();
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
    Owned<AVFrame> mDelivered;  // Backs the planes of the picture returned last.
    std::vector<SmLostUnit> mLost;

    CmPictureLosses mLosses;      // Not with frame threads.
    bool mHasOwnHeaders = false;  // A unit that had only headers has come since the last picture.
    bool mLacksHeaders = false;   // Those of the current group were lost.

    std::vector<std::uint8_t> mHeaders;  // Headers that came without a picture, to be sent with the next one.
    std::optional<SmStreamFormat> mFormat;
    Id mLatestKey = 0;           // The packet that began the current group.
    bool mStarted = false;       // A key picture has been sent.
    bool mSkipsLeading = false;  // Leading pictures refer to some before the one with which decoding began.
    bool mKeyAnnounced = false;  // A unit had the key flag but no picture, and no picture has come since.
    bool mRecovered = false;     // A picture without missing references has come out since.

    CmReorderingGuess mReordering;             // Only for H.264.
    std::vector<std::uint8_t> mParameterSets;  // Some cameras send them only once, but a new decoder needs them.

    // Shared with AllocateFrame, which libavcodec may call on its own threads.
    NmThread::CmCriticalSection mSection{"CmLibavEngine"};
    std::deque<SmSent> mSent NM_GUARDED_BY(mSection);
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
    context->thread_type = HoldsNothingBack() || mLosses.HasHidden() ? 0 : FF_THREAD_FRAME;
    // Threads that decode the rows of one H.265 picture wait for each other forever if a row ends early.
    if (mCodec != SmCodec::H265) context->thread_type |= FF_THREAD_SLICE;
    // Enqueue decides about pictures with missing references. Without UNALIGNED, cropping at the left edge is inexact.
    context->flags |= AV_CODEC_FLAG_OUTPUT_CORRUPT | AV_CODEC_FLAG_UNALIGNED;
    if (mOptions.selection == SmPictureSelection::Reference) context->skip_frame = AVDISCARD_NONREF;
    if (mReordering.MayReorder()) context->strict_std_compliance = FF_COMPLIANCE_STRICT;
    {
        const NmThread::CmBlockedSignals blocked;  // The decoder starts its threads here.
        if (avcodec_open2(context.get(), decoder, nullptr) < 0) return false;
    }
    mUsesFrameThreads = (context->active_thread_type & FF_THREAD_FRAME) != 0;
    if (mCodec == SmCodec::H265 && !mUsesFrameThreads) context->execute = DecodeSlice;
    if (!mUsesFrameThreads) context->error_concealment = 0;  // It would hide what is missing.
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
    const bool isH265 = engine.mCodec == SmCodec::H265;
    // The frame's memory may hold a picture from before a reset. Other codecs fill what is missing themselves.
    if (result >= 0 && isH265 && engine.UsesFrameThreads()) PaintBlack(*frame);

    const NmThread::CmScopedCriticalSectionLock lock(engine.mSection);
    if (!supported || !fits) engine.mRefused = frame->pts;
    const auto sent = std::ranges::find(engine.mSent, frame->pts, &SmSent::id);
    if (result < 0 || sent == engine.mSent.end()) return result;
    sent->hasFrame = true;
    if (engine.UsesFrameThreads() || engine.mLosses.AddFrame(*frame, *context)) return result;
    av_frame_unref(frame);
    return AVERROR(ENOMEM);
}

// libavcodec calls this to decode one slice of an H.265 picture.
int CmLibavEngine::DecodeSlice(AVCodecContext* context, int (*work)(AVCodecContext*, void*), void* arguments,
                               int* results, int count, int size) {
    auto& engine = *static_cast<CmLibavEngine*>(context->opaque);
    engine.mLosses.BeginSlice();
    const int result = avcodec_default_execute(context, work, arguments, results, count, size);
    engine.mLosses.EndSlice({results, static_cast<std::size_t>(count)});
    return result;
}

// A camera can send its parameter sets only once, and they can be lost. If libavcodec then decodes pictures with those
// of a smaller size, it finds no error, but needs only the first part of the data.
bool CmLibavEngine::NeedsOtherHeaders(const SmCodedPicture& coded, Bytes bytes) const {
    const bool hasSizeInPicture = mCodec == SmCodec::H263 || mCodec == SmCodec::MxPEG || coded.shortHeader;
    if (hasSizeInPicture || coded.hasParameters || mHasOwnHeaders || mParameterSets.empty()) return false;
    constexpr std::uint8_t largestFillerByte = 3;  // H.264 and H.265 fill slices up with 00 00 03.
    Bytes data = bytes.first(coded.dataEnd);
    while (data.size() > coded.headerSize && data.back() <= largestFillerByte) data = data.first(data.size() - 1);
    std::vector<std::uint8_t> half = mParameterSets;
    data = data.first((coded.headerSize + data.size()) / 2);
    half.insert(half.end(), data.begin(), data.end());
    CmLibavEngine probe(mCodec, {});
    SmUnit unit{half, {.key = true}};
    SmPicture picture;
    if (probe.OpenDecoder(mContext->codec_id)) probe.Decode(&unit, picture);
    // Half of the data also seems to be enough if the last block of H.265 takes up the rest, as where only a corner is
    // not black. Then the other half changes the picture.
    return probe.mLosses.HasCompleteKey() &&
           !(mCodec == SmCodec::H265 && mLosses.IsCompleteAndNotLatestOf(probe.mLosses));
}

bool CmLibavEngine::KeepParameterSets(Bytes headers) {
    if (headers.size() > MaximumKeptHeaders) return false;
    if (mCodec == SmCodec::MPEG4) mParameterSets.clear();  // There is only one sequence header at a time.
    // Most cameras repeat their sets. The latest ones are kept last, because they replace earlier ones.
    const auto known = std::search(mParameterSets.begin(), mParameterSets.end(), headers.begin(), headers.end());
    const bool isKnown = known != mParameterSets.end();
    if (isKnown) mParameterSets.erase(known, known + static_cast<std::ptrdiff_t>(headers.size()));
    if (mParameterSets.size() + headers.size() > MaximumKeptHeaders) mParameterSets.clear();
    mParameterSets.insert(mParameterSets.end(), headers.begin(), headers.end());
    return isKnown;
}

void CmLibavEngine::SetParameterSets(Bytes sets) {
    mFormat = mCutter.Cut(sets).format;
    mParameterSets.assign(sets.begin(), sets.end());
    mHeaders = mParameterSets;
}

// The options of a decoder apply only to a new one.
void CmLibavEngine::Reopen() {
    Drain();
    if (OpenDecoder(mContext->codec_id)) mHeaders = mParameterSets;
}

SmDecoded CmLibavEngine::Decode(SmUnit* unit, SmPicture& picture) {
    mDelivered.reset();
    mLost.clear();
    if (mReady.empty() && unit == nullptr) {
        Drain();
    } else if (mReady.empty()) {
        const SmCodedPicture coded = mCutter.Cut(unit->bytes);
        SmUnit first = *unit;
        first.bytes = unit->bytes.first(coded.size);
        unit->bytes = unit->bytes.subspan(coded.size);
        const SmDecoded result = Submit(coded, first);
        // A picture that cannot be decoded costs no other picture, unless a group begins with it.
        if (result == SmDecoded::Damaged && !first.label.key && mStarted && !UsesFrameThreads()) {
            mLosses.NoteLoss();
        } else if (result != SmDecoded::NeedMore) {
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
    mLosses.DropLatest();
}

SmDecoded CmLibavEngine::Submit(const SmCodedPicture& coded, SmUnit& unit) {
    const auto skip = [&](SmDecoded result, SmLoss loss = SmLoss::Plain) {
        mLost.push_back({unit.label.tag, loss});
        return result;
    };
    if (const SmDecoded result = FollowFormat(coded, unit); result != SmDecoded::NeedMore) return skip(result);
    const bool isKey = unit.label.key;
    FollowAnnouncedKey(coded, isKey);

    const Bytes headers = unit.bytes.first(coded.headerSize);
    const bool repeatsHeaders = coded.hasParameters && KeepParameterSets(headers);
    // With reordering, pictures that are still held back would come out among those of the new group.
    const bool mayLackKey = mCodec == SmCodec::H265 && repeatsHeaders && mStarted && mContext->has_b_frames == 0;
    if (unit.followsLoss && !isKey) mLosses.NoteLoss();
    if (const std::optional<SmLoss> loss = FindReasonToSkip(coded, isKey)) {
        if (coded.hasParameters) KeepHeaders(headers);
        if (loss == SmLoss::Leading) mTimes.Drop(mTimes.Add(unit.label), SmLoss::Leading);
        return skip(SmDecoded::NeedMore, *loss);
    }
    if (mCodec == SmCodec::MPEG4)
        if (const SmDecoded result = PrepareMpeg4(coded, isKey); result != SmDecoded::NeedMore) return skip(result);
    if (unit.bytes.size() > INT_MAX - MaximumKeptHeaders) return skip(SmDecoded::Unsupported);
    // Without arithmetic coding, the decoder finds its way again behind a gap in the data, but not its place. And if
    // the parameter sets came with an earlier picture, later ones may be lost.
    mLosses.BeginPacket(unit.hidden, coded.usesCabac && (coded.hasParameters || mHasOwnHeaders));
    if (isKey) PrepareGroup();

    const SmDecoded result = Send(coded, unit);
    // A stream with B pictures holds even its key pictures back.
    if (mOptions.selection == SmPictureSelection::Key) Drain();
    // libavcodec refuses a key picture of H.265 without its first slice. The picture before it then takes its place.
    return isKey && mayLackKey && result == SmDecoded::Damaged ? SmDecoded::NeedMore : result;
}

// Also decides whether the unit begins a group.
SmDecoded CmLibavEngine::FollowFormat(const SmCodedPicture& coded, SmUnit& unit) {
    SmUnitLabel& label = unit.label;
    const bool isNoise = label.key && !coded.hasPicture && mCodec != SmCodec::MxPEG && IsNoise(unit.bytes);
    if (coded.damaged || isNoise) return SmDecoded::Damaged;
    // Pictures of H.264 and H.265 choose among several sequence headers, so those headers decide nothing alone.
    const bool choosesHeaders = mCodec == SmCodec::H264 || mCodec == SmCodec::H265;
    label.key = coded.key || (label.key && choosesHeaders);
    if (!coded.format || (!coded.hasPicture && choosesHeaders)) return SmDecoded::NeedMore;
    const bool waitsForKey = coded.hasPicture && !label.key && !mStarted;
    if (!coded.format->IsSupported() && !waitsForKey) return SmDecoded::Unsupported;
    // Some decoders drop the pictures that they hold when the size changes.
    if (mFormat != coded.format && (label.key || !coded.hasPicture)) Drain();
    mFormat = coded.format;
    return SmDecoded::NeedMore;
}

// If the picture of a key unit was lost, the decoder would build those that follow on earlier ones.
void CmLibavEngine::FollowAnnouncedKey(const SmCodedPicture& coded, bool isKey) {
    const bool keyMissing = std::exchange(mKeyAnnounced, !coded.hasPicture && (isKey || mKeyAnnounced));
    if (keyMissing && coded.hasPicture && !isKey) Drain();
}

std::optional<SmLoss> CmLibavEngine::FindReasonToSkip(const SmCodedPicture& coded, bool isKey) const {
    if (!coded.hasPicture) return SmLoss::Plain;
    if (isKey) return std::nullopt;
    const bool isLeftOut = mOptions.selection == SmPictureSelection::Key ||
                           (mOptions.selection == SmPictureSelection::Reference && !coded.isReference);
    if (!mStarted || isLeftOut) return SmLoss::Plain;
    return coded.leading && mSkipsLeading ? std::optional(SmLoss::Leading) : std::nullopt;
}

SmDecoded CmLibavEngine::PrepareMpeg4(const SmCodedPicture& coded, bool isKey) {
    if (isKey) {
        // Without a size libavcodec would complain on standard error.
        if (!coded.shortHeader && !mFormat) return SmDecoded::Damaged;
        // The MPEG-4 decoder refuses short headers, which are H.263.
        const AVCodecID needed = coded.shortHeader ? AV_CODEC_ID_H263 : AV_CODEC_ID_MPEG4;
        if (needed != mContext->codec_id) {
            Drain();
            if (!OpenDecoder(needed)) return SmDecoded::Unsupported;
        }
    }
    // libavcodec forgets the size if the first picture is damaged or not coded, and then complains on standard error.
    const bool hasSize = coded.shortHeader || coded.format || !mHeaders.empty() || mContext->coded_width != 0;
    return hasSize || UsesFrameThreads() ? SmDecoded::NeedMore : SmDecoded::Damaged;
}

// Opens a new decoder if this group needs another one.
void CmLibavEngine::PrepareGroup() {
    if (mLosses.HasHidden() && UsesFrameThreads()) Reopen();
    if (mCodec == SmCodec::H264 && !HoldsNothingBack() && mReordering.Update(mContext->has_b_frames != 0)) Reopen();
}

void CmLibavEngine::KeepHeaders(Bytes headers) {
    if (headers.size() > MaximumKeptHeaders) return;
    if (mHeaders.size() + headers.size() > MaximumKeptHeaders) mHeaders.clear();
    mHeaders.insert(mHeaders.end(), headers.begin(), headers.end());
    mHasOwnHeaders = true;
}

SmDecoded CmLibavEngine::Send(const SmCodedPicture& coded, const SmUnit& unit) {
    Bytes bytes = unit.bytes;
    SmUnitLabel label = unit.label;
    label.isInvalid = coded.hasZeros;
    // If the data of a slice with arithmetic coding is cut short, libavcodec reads zeros and decodes blocks from them
    // up to the end of the picture. These bytes mean "end of the slice" instead, so that CmPictureLosses finds
    // the missing blocks. After the real end of a slice they are ignored. Zeros at the end of the data belong to no
    // slice, and may stand for lost data.
    constexpr std::size_t endOfSliceBytes = 4096;
    while (coded.usesCabac && !bytes.empty() && bytes.back() == 0) bytes = bytes.first(bytes.size() - 1);
    std::vector<std::uint8_t> joined = std::exchange(mHeaders, {});
    if (!joined.empty() || coded.usesCabac) {
        joined.reserve(joined.size() + bytes.size() + endOfSliceBytes);
        joined.insert(joined.end(), bytes.begin(), bytes.end());
        if (coded.usesCabac) joined.insert(joined.end(), endOfSliceBytes, 0xFF);
        bytes = joined;
    }
    // libavcodec copies a packet that has no buffer of its own, and adds the padding that it needs.
    mPacket->data = const_cast<std::uint8_t*>(bytes.data());
    mPacket->size = static_cast<int>(bytes.size());
    mPacket->pts = mTimes.Add(label);
    {
        const NmThread::CmScopedCriticalSectionLock lock(mSection);
        mSent.push_back({mPacket->pts, label.tag});
    }
    // In MPEG-4 each B picture counts as leading, but only those right behind the key picture refer to earlier ones.
    mSkipsLeading = label.key ? !mStarted : mSkipsLeading && mCodec != SmCodec::MPEG4;
    mStarted = true;
    if (label.key) mLatestKey = mPacket->pts;
    const bool accepted = avcodec_send_packet(mContext.get(), mPacket.get()) >= 0;
    if (!UsesFrameThreads()) {
        if (label.key) mLacksHeaders = unit.followsLoss || NeedsOtherHeaders(coded, unit.bytes);
        mLosses.Complete(mPacket->pts, label.key, coded.hasZeros || mLacksHeaders);
    }
    mHasOwnHeaders = false;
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
        const bool mayGetFrame = UsesFrameThreads() && mSent.size() < mostInFlight;
        if (mayGetFrame && std::ranges::none_of(mSent, &SmSent::hasFrame)) break;
        const SmSent& sent = mSent.front();
        if (!sent.hasFrame) {
            mTimes.Drop(sent.id, SmLoss::Plain);
            mLost.push_back({sent.tag, SmLoss::Plain});
        }
        mSent.pop_front();
    }
}

void CmLibavEngine::Enqueue(Owned<AVFrame> frame) {
    if (mContext->has_b_frames == 0) mTimes.DropBefore(frame->pts);
    mReordering.NoteShown(frame->pts);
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
    // With frame threads, libavcodec conceals what is missing.
    const bool isConcealed = UsesFrameThreads() && (frame->decode_error_flags != 0 || label->isInvalid);
    picture.damaged = isConcealed || mLosses.IsInIncompleteGroup(id);
    picture.erasesHidden = !UsesFrameThreads();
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
    mStarted = mSkipsLeading = mRecovered = mKeyAnnounced = false;
    mTimes.Clear();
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
