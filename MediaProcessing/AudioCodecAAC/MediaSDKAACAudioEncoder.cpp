/*
 * Turns PCM into AAC through an Intel Media SDK encoder that is reached only by way of the
 * wrapper. The parameter record is built first, and the constructor uses it to learn the buffer
 * sizes and start the encoder. GetFrame collects input in mFrame, and EncodeFrame adds each coded
 * frame to mPayload. The caller receives a view of mPayload, not a copy, which the next call
 * overwrites.
 */
#include "MediaProcessing/AudioCodecAAC/MediaSDKAACAudioEncoder.h"

#include <algorithm>
#include <utility>

namespace NmMediaProcessing {

mfxAudioParam SetupAACEncodeParameters(const CmGenericAudioEncodeParameters& parameters) {
    // A value that does not fit must stay invalid instead of wrapping to a valid one.
    const auto narrow = [](std::uint32_t value) {
        // For example, 65537 channels become 65535, where a plain cast would give 1 and pass for
        // mono.
        return static_cast<mfxU16>(std::min<std::uint32_t>(value, UINT16_MAX));
    };
    mfxAudioParam record{};
    record.mfx.CodecId = MFX_CODEC_AAC;
    record.mfx.CodecProfile = MFX_PROFILE_AAC_LC;
    record.mfx.Bitrate = parameters.GetBitRate();
    record.mfx.SampleFrequency = parameters.GetSamplingRate();
    record.mfx.NumChannel = narrow(parameters.GetChannels());
    record.mfx.BitPerSample = narrow(parameters.GetBitsPerSample());
    record.mfx.OutputFormat = MFX_AUDIO_AAC_ADTS;
    record.mfx.StereoMode = parameters.GetChannels() == 1 ? MFX_AUDIO_AAC_MONO : MFX_AUDIO_AAC_JOINT_STEREO;
    return record;
}

CmMediaSDKAACEncoder::CmMediaSDKAACEncoder(std::shared_ptr<CmMediaSDKAudioEncoderWrapper> wrapper,
                                           const mfxAudioParam& parameters)
    : mWrapper(std::move(wrapper)), mParameters(parameters) {
    // The sizes must be known before any frame is gathered. If either step fails, the constructor
    // throws and the destructor does not run, so CloseEncoder is not called for an encoder that
    // never started.
    if (mWrapper->QueryIOSize(mParameters, mSizes) != MFX_ERR_NONE ||
        mWrapper->InitEncoder(mParameters) != MFX_ERR_NONE)
        NM_THROW(CmAudioEncoderError, "Error initializing audio encoder!", CmAudioEncoderError::Initialize);
}

SmEncodedAudio CmMediaSDKAACEncoder::GetFrame(CmRawAudioData& input, const CmGenericAudioEncodeParameters& parameters) {
    mPayload.clear();
    std::uint64_t frames = 0;
    while (!input.IsEmpty()) {
        // Takes what the current frame lacks, or less if the input is short. With a frame size of
        // 2048, 2000 bytes held and 100 in the input, this takes 48, and the next round starts a
        // new frame with the other 52.
        const std::uint64_t size = std::min(input.GetSize(), mSizes.SuggestedInputSize - mFrame.size());
        mFrame.insert(mFrame.end(), input.GetData(), input.GetData() + size);
        // The bytes leave the input before they are encoded, so after an exception the next call
        // goes on behind the failed frame.
        input.SkipBytes(size);
        // A frame that yields no output yet is not counted, which keeps sampleCount in step with
        // the payload.
        if (mFrame.size() == mSizes.SuggestedInputSize && EncodeFrame(parameters.GetCodec())) ++frames;
    }
    return {.payload = mPayload,
            .sampleCount = frames * NmPlatform::GetSamplesPerFrame(NmPlatform::SmAudioCoding::AAC)};
}

bool CmMediaSDKAACEncoder::EncodeFrame(std::uint32_t codec) {
    mfxAudioFrame frame{};
    frame.Data = mFrame.data();
    frame.DataLength = frame.MaxLength = mSizes.SuggestedInputSize;
    const std::size_t offset = mPayload.size();
    // Makes room for the largest frame. This may move the buffer, so the pointer for the stream is
    // taken only afterwards; the surplus is cut off after encoding.
    mPayload.resize(offset + mSizes.SuggestedOutputSize);
    mfxBitstream stream{};
    stream.Data = mPayload.data() + offset;
    stream.MaxLength = mSizes.SuggestedOutputSize;

    const mfxStatus status = mWrapper->EncodeFrame(frame, stream);
    // Must happen on every outcome. A full frame left here would make GetFrame take zero bytes and
    // submit the same frame again.
    mFrame.clear();
    mPayload.resize(offset + stream.DataLength);
    if (status == MFX_ERR_MORE_DATA) return false;
    if (status != MFX_ERR_NONE) {
        mWrapper->CloseEncoder();
        mWrapper->InitEncoder(mParameters);  // If this fails, so does the next frame, which then tries again.
        NM_THROW(CmAudioEncoderError, "Error encoding frame!", CmAudioEncoderError::Encode);
    }
    // The span starts at this frame, so headers that were already marked are left alone.
    if (codec == SmAudioCodec::MPEG2AAC) NmPlatform::MarkADTSFrameAsMPEG2(std::span(mPayload).subspan(offset));
    return true;
}

}  // namespace NmMediaProcessing
