/*
 * Collects PCM input of any length into frames of a fixed size and encodes each full one. What is
 * left over waits in mFrame for the next call.
 */
#include "MediaProcessing/AudioCodecAAC/AACEncoder.h"

#include <algorithm>

namespace NmMediaProcessing {

using NmPlatform::SmAudioCoding;

CmAACEncoder::CmAACEncoder(const CmGenericAudioEncodeParameters& parameters, CmOpenEngine open)
    : mOpen(open),
      mSettings{SmAudioCoding::AAC, parameters.GetChannels(), parameters.GetSamplingRate(), parameters.GetBitRate()} {
    constexpr std::uint32_t bitsPerSample = 16;
    if (parameters.GetBitsPerSample() == bitsPerSample &&
        NmPlatform::IsEncodable(SmAudioCoding::AAC, mSettings.channels, mSettings.samplingRate))
        mEngine = mOpen(mSettings);
    // Unsupported parameters and an engine that fails to open both end here.
    if (!mEngine) NM_THROW(CmAudioEncoderError, "Error initializing audio encoder!", CmAudioEncoderError::Initialize);
}

SmEncodedAudio CmAACEncoder::GetFrame(CmRawAudioData& input, const CmGenericAudioEncodeParameters& parameters) {
    const std::uint64_t frameSize = mSettings.GetPcmFrameSize();
    mPayload.clear();
    std::uint64_t frames = 0;
    while (!input.IsEmpty()) {
        // If a frame has 4096 bytes and 3000 are waiting, an input of 5000 gives 1096 to complete
        // it, and the other 3904 wait.
        const std::uint64_t size = std::min(input.GetSize(), frameSize - mFrame.size());
        mFrame.insert(mFrame.end(), input.GetData(), input.GetData() + size);
        input.SkipBytes(size);
        if (mFrame.size() == frameSize && EncodeFrame(parameters.GetCodec())) ++frames;
    }
    return {.payload = mPayload, .sampleCount = frames * NmPlatform::GetSamplesPerFrame(SmAudioCoding::AAC)};
}

bool CmAACEncoder::EncodeFrame(std::uint32_t codec) {
    const bool isEncoded = mEngine && mEngine->Encode(mFrame.data(), mCoded);
    // Cleared before the check, so a frame that fails is dropped and not encoded again.
    mFrame.clear();
    if (!isEncoded) {
        mEngine = mOpen(mSettings);  // If this fails, so does the next frame, which then tries again.
        NM_THROW(CmAudioEncoderError, "Error encoding frame!", CmAudioEncoderError::Encode);
    }
    // The engine may take a frame without giving output yet. Such a frame is not counted in
    // sampleCount.
    if (mCoded.empty()) return false;
    if (codec == SmAudioCodec::MPEG2AAC) NmPlatform::MarkADTSFrameAsMPEG2(mCoded);
    mPayload.insert(mPayload.end(), mCoded.begin(), mCoded.end());
    return true;
}

}  // namespace NmMediaProcessing
