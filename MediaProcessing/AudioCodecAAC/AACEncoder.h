// Encodes 16-bit audio as low-complexity AAC in ADTS frames.
//
// Each call consumes its whole input, keeps an incomplete frame for the next call, and returns all frames that became
// ready. The limits of the encode parameters do not apply. The output lags one frame behind, and there is no flush.
//
// Threads and failures: as ImAudioEncoder. If a frame fails, the output of that call is lost and the encoder restarts.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "MediaProcessing/AudioCodecs/AudioCodec.h"
#include "Platform/Audio/AudioEngine.h"

namespace NmMediaProcessing {

class CmAACEncoder : public ImAudioEncoder {
public:
    // Tests pass engines that fail.
    using CmOpenEngine = decltype(&NmPlatform::ImAudioEncodingEngine::Open);

    // Throws CmAudioEncoderError (Initialize) if the encoder cannot start.
    explicit CmAACEncoder(const CmGenericAudioEncodeParameters& parameters,
                          CmOpenEngine open = NmPlatform::ImAudioEncodingEngine::Open);

    SmEncodedAudio GetFrame(CmRawAudioData& input, const CmGenericAudioEncodeParameters& parameters) override;
    std::uint64_t GetSmallestInput() const override { return 0; }

private:
    // Encodes mFrame and appends the result to mPayload. Returns false if there is no output yet.
    bool EncodeFrame(std::uint32_t codec);

    const CmOpenEngine mOpen;
    const NmPlatform::SmAudioEncoderSettings mSettings;
    std::unique_ptr<NmPlatform::ImAudioEncodingEngine> mEngine;
    std::vector<std::uint8_t> mFrame;  // The input frame that is being filled.
    std::vector<std::uint8_t> mCoded, mPayload;
};

}  // namespace NmMediaProcessing
