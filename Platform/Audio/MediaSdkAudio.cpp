/*
 * Maps the Media SDK's audio calls for AAC onto the audio engine, translating between its records
 * and the engine's settings and spans. Decoding needs InitDecoder first and encoding needs
 * InitEncoder; the two halves share no state. A decoded frame moves the start of the stream's data
 * forward, while an encoded frame is appended at its end.
 */
#include "Platform/Audio/MediaSdkAudio.h"

#include <algorithm>

namespace NmPlatform {
namespace {

constexpr mfxU16 BitsPerSample = 16;
// Four blocks of eight channels, at the doubled rate of high-efficiency AAC.
constexpr mfxU32 LargestDecodedFrame = 4 * 8 * 2 * GetSamplesPerFrame(SmAudioCoding::AAC) * BitsPerSample / 8;

std::span<const std::uint8_t> GetBytes(const mfxBitstream& stream) {
    return {stream.Data + stream.DataOffset, stream.DataLength};
}

// The bit rate is passed on unchecked because the engine takes it as an upper limit.
std::optional<SmAudioEncoderSettings> GetEncoderSettings(const mfxAudioParam& parameters) {
    const mfxAudioInfoMFX& info = parameters.mfx;
    if (info.CodecId != MFX_CODEC_AAC || info.CodecProfile != MFX_PROFILE_AAC_LC ||
        info.OutputFormat != MFX_AUDIO_AAC_ADTS || info.BitPerSample != BitsPerSample ||
        !IsEncodable(SmAudioCoding::AAC, info.NumChannel, info.SampleFrequency))
        return std::nullopt;
    return SmAudioEncoderSettings{SmAudioCoding::AAC, info.NumChannel, info.SampleFrequency, info.Bitrate};
}

}  // namespace

mfxStatus CmMediaSdkAudioSession::DecodeHeader(const mfxBitstream& stream, mfxAudioParam& parameters) {
    if (stream.DataLength < ADTSHeaderSize) return MFX_ERR_MORE_DATA;
    SmAudioFrameHeader header;
    // Cut is accepted here: after the length check it can only mean that the rest of the frame is
    // missing, and the header is already filled in.
    if (ReadADTSHeader(GetBytes(stream), header) == SmFrameState::Invalid) return MFX_ERR_UNSUPPORTED;
    parameters.mfx.NumChannel = static_cast<mfxU16>(header.channels);
    parameters.mfx.SampleFrequency = header.samplingRate;
    parameters.mfx.BitPerSample = BitsPerSample;
    return MFX_ERR_NONE;
}

mfxStatus CmMediaSdkAudioSession::QueryDecoderIOSize(const mfxAudioParam& parameters, mfxAudioAllocRequest& sizes) {
    if (parameters.mfx.CodecId != MFX_CODEC_AAC) return MFX_ERR_UNSUPPORTED;
    // Both sizes are upper bounds, so the channels and the rate in the parameters play no part.
    sizes.SuggestedInputSize = LargestADTSFrame;
    sizes.SuggestedOutputSize = LargestDecodedFrame;
    return MFX_ERR_NONE;
}

mfxStatus CmMediaSdkAudioSession::InitDecoder(const mfxAudioParam& parameters) {
    if (parameters.mfx.CodecId != MFX_CODEC_AAC) return MFX_ERR_UNSUPPORTED;
    // Replaces an earlier decoder together with its history. No format is passed on, because each
    // frame brings its own header.
    mDecoder.emplace();
    return MFX_ERR_NONE;
}

mfxStatus CmMediaSdkAudioSession::ResetDecoder() {
    if (!mDecoder) return MFX_ERR_NOT_INITIALIZED;
    mDecoder->Reset();
    return MFX_ERR_NONE;
}

mfxStatus CmMediaSdkAudioSession::DecodeFrame(mfxBitstream& stream, mfxAudioFrame& frame) {
    if (!mDecoder) return MFX_ERR_NOT_INITIALIZED;
    SmAudioFrameHeader header;
    const SmFrameState state = ReadADTSHeader(GetBytes(stream), header);
    if (state == SmFrameState::Cut) return MFX_ERR_MORE_DATA;
    SmDecodedAudio decoded;
    // Decode needs a whole frame, so Cut must be ruled out before this. After a failure here the
    // stream has not moved, and the next call meets the same bytes unless the caller skips them.
    if (state == SmFrameState::Invalid || !mDecoder->Decode(header, GetBytes(stream).data(), decoded))
        return MFX_ERR_UNKNOWN;
    // The decoder has already taken the frame, so it counts as consumed even if the output buffer
    // turns out to be too small.
    stream.DataOffset += header.size;
    stream.DataLength -= header.size;
    if (decoded.pcm.size() > frame.MaxLength) return MFX_ERR_NOT_ENOUGH_BUFFER;

    std::copy(decoded.pcm.begin(), decoded.pcm.end(), frame.Data);
    frame.DataLength = static_cast<mfxU32>(decoded.pcm.size());
    frame.NumChannels = static_cast<mfxU16>(decoded.channels);
    frame.SampleFrequency = decoded.samplingRate;
    frame.BitPerSample = BitsPerSample;
    return MFX_ERR_NONE;
}

mfxStatus CmMediaSdkAudioSession::QueryEncoderIOSize(const mfxAudioParam& parameters, mfxAudioAllocRequest& sizes) {
    const auto settings = GetEncoderSettings(parameters);
    if (!settings) return MFX_ERR_INVALID_AUDIO_PARAM;
    sizes.SuggestedInputSize = settings->GetPcmFrameSize();
    sizes.SuggestedOutputSize = LargestADTSFrame;
    return MFX_ERR_NONE;
}

mfxStatus CmMediaSdkAudioSession::InitEncoder(const mfxAudioParam& parameters) {
    const auto settings = GetEncoderSettings(parameters);
    if (!settings) return MFX_ERR_INVALID_AUDIO_PARAM;
    // If opening fails, the previous encoder is gone too, whereas refused parameters leave it in
    // place.
    mEncoder = ImAudioEncodingEngine::Open(*settings);
    mEncoderInputSize = settings->GetPcmFrameSize();
    return mEncoder ? MFX_ERR_NONE : MFX_ERR_UNSUPPORTED;
}

mfxStatus CmMediaSdkAudioSession::EncodeFrame(const mfxAudioFrame& frame, mfxBitstream& stream) {
    if (!mEncoder) return MFX_ERR_NOT_INITIALIZED;
    // For stereo this is 1024 * 2 * 2 = 4096 bytes.
    if (frame.DataLength != mEncoderInputSize) return MFX_ERR_UNDEFINED_BEHAVIOR;
    if (!mEncoder->Encode(frame.Data, mCoded)) return MFX_ERR_UNKNOWN;
    if (mCoded.empty()) return MFX_ERR_MORE_DATA;
    // New bytes go behind the unread ones. The space before DataOffset is not reclaimed here.
    const std::size_t end = std::size_t{stream.DataOffset} + stream.DataLength;
    if (end + mCoded.size() > stream.MaxLength) return MFX_ERR_NOT_ENOUGH_BUFFER;
    std::copy(mCoded.begin(), mCoded.end(), stream.Data + end);
    stream.DataLength += static_cast<mfxU32>(mCoded.size());
    return MFX_ERR_NONE;
}

}  // namespace NmPlatform
