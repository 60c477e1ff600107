/*
 * Converts between coded audio frames and interleaved little-endian 16-bit PCM, using libavcodec
 * except for encoding MPEG Layer 1. The decoder opens a context to suit the frame header, sends
 * one frame, and gathers all blocks that come out in one buffer. A failure discards the context,
 * so the next frame starts with a new one. The encoder is configured once by its factory, and then
 * takes one frame of PCM per call. Both directions reuse the frame and packet that are stored
 * beside the context.
 */
#include "Platform/Audio/AudioEngine.h"

extern "C" {
#include <libavcodec/avcodec.h>
#include <libavutil/channel_layout.h>
#include <libavutil/opt.h>
}

#include <algorithm>
#include <bit>
#include <new>

#include "Platform/Audio/Layer1Encoder.h"
#include "Primitives/BitStream/ByteOrder.h"

namespace NmPlatform {

// Owns a libavcodec context with the frame and the packet that are reused for every call.
class CmAudioCodecContext {
public:
    explicit CmAudioCodecContext(const AVCodec& codec)
        : context(avcodec_alloc_context3(&codec)), frame(av_frame_alloc()), packet(av_packet_alloc()) {
        // The destructor does not run for an object whose constructor throws, so whatever was
        // allocated is freed here.
        if (context == nullptr || frame == nullptr || packet == nullptr) {
            Free();
            throw std::bad_alloc();
        }
        // This silences the context without replacing a log callback that the host may have set.
        context->log_level_offset = 2 * AV_LOG_TRACE;
    }
    ~CmAudioCodecContext() { Free(); }
    CmAudioCodecContext(const CmAudioCodecContext&) = delete;
    CmAudioCodecContext& operator=(const CmAudioCodecContext&) = delete;

    AVCodecContext* context;
    AVFrame* frame;
    AVPacket* packet;

private:
    // Each of these calls accepts a pointer to null, so this also works after only some of the
    // allocations succeeded.
    void Free() {
        av_packet_free(&packet);
        av_frame_free(&frame);
        avcodec_free_context(&context);
    }
};

namespace {

constexpr std::size_t SampleSize = sizeof(std::int16_t);
// Maps 16-bit samples to the range from -1 to just below 1: -32768 becomes -1.0 and 16384 becomes
// 0.5.
constexpr float FullScale = 32768;

// Any coding other than AAC and Layer 1 is treated as Layer 2.
AVCodecID GetCodecId(SmAudioCoding coding) {
    if (coding == SmAudioCoding::AAC) return AV_CODEC_ID_AAC;
    return coding == SmAudioCoding::MPEGLayer1 ? AV_CODEC_ID_MP1 : AV_CODEC_ID_MP2;
}

// The 16-bit sample is in the low half of these results. The high half has no meaning.
std::uint32_t ToSampleBits(std::int16_t value) { return static_cast<std::uint32_t>(value); }

std::uint32_t ToSampleBits(float value) {
    // Adding 1.5 * 2^23 leaves the rounded integer in the low bits. Unlike lrintf, this can be vectorized.
    constexpr float shifter = 12582912.0f;
    // The clamp has to come first: 1.0 scales to 32768, whose low 16 bits would read as -32768,
    // but is limited to 32767. For 0.5 the sum is 12599296, whose bits are 0x4B404000, and the low
    // half 0x4000 is 16384.
    return std::bit_cast<std::uint32_t>(std::clamp<float>(value * FullScale, INT16_MIN, INT16_MAX) + shifter);
}

template <class Sample>
void Interleave(const AVFrame& frame, std::uint8_t* pcm) {
    const auto channels = static_cast<std::size_t>(frame.ch_layout.nb_channels);
    const auto count = static_cast<std::size_t>(frame.nb_samples);
    const auto plane = [&](std::size_t channel) {
        return reinterpret_cast<const Sample*>(frame.extended_data[channel]);
    };
    if (channels == 2) {  // The compiler can vectorize this loop, but not the general one.
        const Sample *const left = plane(0), *const right = plane(1);
        // Each store writes a pair, with the left sample in the low half and so first in memory.
        // The mask keeps the meaningless high bits of the left sample out of the right one; the
        // shift pushes those of the right sample out.
        for (std::size_t i = 0; i < count; ++i)
            NmBitStream::Store<std::endian::little>(pcm + i * 2 * SampleSize,
                                                    (ToSampleBits(left[i]) & 0xFFFF) | ToSampleBits(right[i]) << 16);
        return;
    }
    for (std::size_t channel = 0; channel < channels; ++channel) {
        const Sample* const samples = plane(channel);
        for (std::size_t i = 0; i < count; ++i)
            NmBitStream::Store<std::endian::little>(pcm + (i * channels + channel) * SampleSize,
                                                    static_cast<std::uint16_t>(ToSampleBits(samples[i])));
    }
}

// These are the layouts that an ADTS header can name.
std::uint64_t GetChannelMask(std::uint32_t channels) {
    // The index is the count less one, so there must be at least one channel. More than six
    // channels give 7.1.
    constexpr std::uint64_t masks[] = {AV_CH_LAYOUT_MONO,    AV_CH_LAYOUT_STEREO,       AV_CH_LAYOUT_SURROUND,
                                       AV_CH_LAYOUT_4POINT0, AV_CH_LAYOUT_5POINT0_BACK, AV_CH_LAYOUT_5POINT1_BACK};
    return channels <= std::size(masks) ? masks[channels - 1] : AV_CH_LAYOUT_7POINT1;
}

// Encode relies on the context and frame that Open prepares, so Open must have returned true
// before.
class CmLibraryEncoder : public ImAudioEncodingEngine {
public:
    CmLibraryEncoder(const AVCodec& codec, const SmAudioEncoderSettings& settings)
        : mSettings(settings), mCodec(codec) {}

    bool Open() {
        AVCodecContext& context = *mCodec.context;
        AVFrame& frame = *mCodec.frame;
        // These are the layouts that FillFrame writes: planar float for AAC, and interleaved
        // 16-bit integers otherwise.
        context.sample_fmt = IsAAC() ? AV_SAMPLE_FMT_FLTP : AV_SAMPLE_FMT_S16;
        context.sample_rate = static_cast<int>(mSettings.samplingRate);
        // One tick is one sample, so Encode can advance the timestamp by the number of samples in
        // a frame.
        context.time_base = {1, context.sample_rate};
        context.bit_rate = mSettings.bitRate;
        context.flags |= AV_CODEC_FLAG_BITEXACT;  // Keeps the library's name and version out of the stream.
        av_channel_layout_from_mask(&context.ch_layout, GetChannelMask(mSettings.channels));
        // MPEG-2 AAC has no noise substitution, so without it the frames are valid for both versions.
        if (IsAAC() && av_opt_set_int(context.priv_data, "aac_pns", 0, 0) < 0) return false;
        if (avcodec_open2(&context, nullptr, nullptr) < 0) return false;

        // The format, sample count and channel layout must be set before av_frame_get_buffer,
        // which computes the size of the buffer from them.
        frame.format = context.sample_fmt;
        frame.nb_samples = static_cast<int>(GetSamplesPerFrame(mSettings.coding));
        frame.pts = 0;
        return av_channel_layout_copy(&frame.ch_layout, &context.ch_layout) >= 0 && av_frame_get_buffer(&frame, 0) >= 0;
    }

    // The PCM must hold a whole frame of samples for every channel. The coded bytes are meaningful
    // only if the result is true.
    bool Encode(const std::uint8_t* pcm, std::vector<std::uint8_t>& coded) override {
        coded.clear();
        // The encoder may still hold a reference to the buffer of the previous frame. In that case
        // this gives the frame a new one, so that filling it cannot change samples still in use.
        if (av_frame_make_writable(mCodec.frame) < 0) return false;
        FillFrame(pcm);
        if (avcodec_send_frame(mCodec.context, mCodec.frame) < 0) return false;
        mCodec.frame->pts += mCodec.frame->nb_samples;

        const int status = avcodec_receive_packet(mCodec.context, mCodec.packet);
        // EAGAIN means that the encoder took the samples but has no packet to give yet. This is a
        // success with empty output, which the caller must expect.
        if (status < 0) return status == AVERROR(EAGAIN);
        // Leaves room for the ADTS header, which is written last, when the vector has its final
        // size.
        coded.resize(IsAAC() ? ADTSHeaderSize : 0);
        coded.insert(coded.end(), mCodec.packet->data, mCodec.packet->data + mCodec.packet->size);
        if (!IsAAC()) return true;
        // The frame length in an ADTS header has 13 bits, so a longer frame could not be
        // described.
        if (coded.size() > LargestADTSFrame) return false;
        WriteADTSHeader(mSettings.channels, mSettings.samplingRate, coded);
        return true;
    }

private:
    bool IsAAC() const { return mSettings.coding == SmAudioCoding::AAC; }

    void FillFrame(const std::uint8_t* pcm) {
        const std::size_t channels = mSettings.channels, count = GetSamplesPerFrame(mSettings.coding);
        const auto load = [pcm](std::size_t index) {
            return NmBitStream::Load<std::endian::little, std::int16_t>(pcm + index * SampleSize);
        };
        if (!IsAAC()) {
            auto* const samples = reinterpret_cast<std::int16_t*>(mCodec.frame->data[0]);
            for (std::size_t i = 0; i < count * channels; ++i) samples[i] = load(i);
            return;
        }
        // Splits the interleaved samples into one plane per channel. In stereo, sample 3 of
        // channel 1 is read from index 3 * 2 + 1 = 7.
        for (std::size_t channel = 0; channel < channels; ++channel) {
            auto* const samples = reinterpret_cast<float*>(mCodec.frame->extended_data[channel]);
            for (std::size_t i = 0; i < count; ++i) samples[i] = load(i * channels + channel) / FullScale;
        }
    }

    const SmAudioEncoderSettings mSettings;
    CmAudioCodecContext mCodec;
};

}  // namespace

// Defined here, where CmAudioCodecContext is a complete type, as destroying mContext requires.
CmAudioDecodingEngine::CmAudioDecodingEngine() = default;
CmAudioDecodingEngine::~CmAudioDecodingEngine() = default;

void CmAudioDecodingEngine::Reset() {
    // Drops what the decoder has buffered but keeps it open for the same format. Before the first
    // frame there is nothing to flush.
    if (mContext) avcodec_flush_buffers(mContext->context);
}

bool CmAudioDecodingEngine::Open(const SmAudioFrameHeader& header) {
    // The frame size is not compared, so frames of varying length share a context. A change of
    // coding, channels or rate replaces it, and the decoder's history with it.
    if (mContext && header.coding == mOpenedFor.coding && header.channels == mOpenedFor.channels &&
        header.samplingRate == mOpenedFor.samplingRate)
        return true;
    const AVCodec* const codec = avcodec_find_decoder(GetCodecId(header.coding));
    if (codec == nullptr) return false;
    mContext = std::make_unique<CmAudioCodecContext>(*codec);
    // Noted before the codec is opened. If opening fails, Decode discards the context, so the
    // check above cannot take it for a usable one.
    mOpenedFor = header;
    // Some AAC encoders write their name into the first frame, and libavcodec then drops that frame as a start-up
    // delay.
    mContext->context->flags2 |= AV_CODEC_FLAG2_SKIP_MANUAL;
    return avcodec_open2(mContext->context, nullptr, nullptr) >= 0;
}

bool CmAudioDecodingEngine::Decode(const SmAudioFrameHeader& header, const std::uint8_t* bytes,
                                   SmDecodedAudio& decoded) {
    if (Open(header) && DecodeWithOpenContext(bytes, header.size, decoded)) return true;
    mContext.reset();  // A flush would keep the configuration that a damaged frame may have set.
    return false;
}

bool CmAudioDecodingEngine::DecodeWithOpenContext(const std::uint8_t* bytes, std::uint32_t size,
                                                  SmDecodedAudio& decoded) {
    // The packet does not own its bytes, so libavcodec makes the padded copy that its decoders need.
    mContext->packet->data = const_cast<std::uint8_t*>(bytes);
    mContext->packet->size = static_cast<int>(size);
    if (avcodec_send_packet(mContext->context, mContext->packet) < 0) return false;

    // An ADTS frame holds at most four raw data blocks, each of which comes out as a frame of its
    // own.
    constexpr int mostBlocksInADTSFrame = 4;
    const AVFrame& frame = *mContext->frame;
    std::size_t length = 0;
    for (int block = 0;; ++block) {
        const int status = avcodec_receive_frame(mContext->context, mContext->frame);
        // Leaving the loop only here, on success, means the decoder is drained and can accept the
        // next packet. After four blocks this test must come before the limit below, or a full
        // frame would fail.
        if (status == AVERROR(EAGAIN)) break;
        if (status < 0 || block == mostBlocksInADTSFrame) return false;
        const auto channels = static_cast<std::uint32_t>(frame.ch_layout.nb_channels);
        const auto rate = static_cast<std::uint32_t>(frame.sample_rate);
        // All blocks share one description in the result, so a change of format between them
        // cannot be expressed.
        if (block > 0 && (channels != decoded.channels || rate != decoded.samplingRate)) return false;
        decoded.channels = channels;
        decoded.samplingRate = rate;

        // Each block goes behind the previous ones: with 1024 stereo samples per block, the second
        // starts at byte 1024 * 2 * 2 = 4096.
        const std::size_t offset = length;
        length += static_cast<std::size_t>(frame.nb_samples) * channels * SampleSize;
        // The buffer only grows, and resizing keeps the earlier blocks. It may move the memory, so
        // the address is taken afterwards.
        if (mPcm.size() < length) mPcm.resize(length);
        if (frame.format == AV_SAMPLE_FMT_FLTP)
            Interleave<float>(frame, mPcm.data() + offset);
        else if (frame.format == AV_SAMPLE_FMT_S16P)
            Interleave<std::int16_t>(frame, mPcm.data() + offset);
        else
            return false;
    }
    // Uses the counted length, because mPcm may be larger from an earlier frame.
    decoded.pcm = {mPcm.data(), length};
    // A packet that yields no samples counts as a failure, so Decode then discards the context as
    // well.
    return length != 0;
}

std::unique_ptr<ImAudioEncodingEngine> ImAudioEncodingEngine::Open(SmAudioEncoderSettings settings) {
    if (!IsEncodable(settings.coding, settings.channels, settings.samplingRate)) return nullptr;
    // The settings are a copy, so the chosen rate replaces the requested one for both kinds of
    // encoder without affecting the caller.
    settings.bitRate = ChooseBitRate(settings.coding, settings.channels, settings.samplingRate, settings.bitRate);
    if (settings.coding == SmAudioCoding::MPEGLayer1) return OpenLayer1Encoder(settings);

    // By name, because a build of the library may have other encoders for the same codecs.
    const AVCodec* const codec = avcodec_find_encoder_by_name(settings.coding == SmAudioCoding::AAC ? "aac" : "mp2");
    if (codec == nullptr) return nullptr;
    auto encoder = std::make_unique<CmLibraryEncoder>(*codec, settings);
    // An encoder that fails to open is destroyed here, so a returned one is ready for Encode.
    if (!encoder->Open()) return nullptr;
    return encoder;
}

}  // namespace NmPlatform
