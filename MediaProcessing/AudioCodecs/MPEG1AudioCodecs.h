// The decoder and encoder for MPEG-1 audio, layers 1 and 2. A payload consists of whole frames, and the decoded
// samples have the channels and rate of those frames, whatever the packet's header says.
//
// Threads and failures: as ImAudioDecoder and ImAudioEncoder.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "MediaProcessing/AudioCodecs/UMCDecoder.h"
#include "MediaProcessing/AudioCodecs/UMCEncoder.h"
#include "Platform/Audio/AudioEngine.h"

namespace NmMediaProcessing {

// Returns false if the decoder does not accept the format. The sizes stay 0, because each frame gives its own.
[[nodiscard]] bool GetMPEG1AudioInitializationParameters(const SmAudioStreamFormat& format, SmFrameSizes& sizes);

class CmUMCWrappedMPEG1AudioDecoder : public CmUMCDecoder {
public:
    SmCodecStatus Init(const SmAudioStreamFormat&, SmFrameSizes) override { return SmCodecStatus::Success; }
    void ResetDecoder() override { mEngine.Reset(); }

protected:
    SmCodecStatus DecodeFrame(CmCodecInput& input, CmCodecOutput& output, SmRawAudioFormat& format) override;

private:
    NmPlatform::CmAudioDecodingEngine mEngine;
};

// Throws CmAudioEncoderError (Initialize) for a rate or a layer that MPEG-1 audio does not have.
NmPlatform::SmAudioEncoderSettings SetupMp3UMCEncodeParameters(const CmMPEG1AudioEncoderParameters& parameters);

class CmUMCWrappedMPEG1AudioEncoder : public CmUMCEncoder {
public:
    explicit CmUMCWrappedMPEG1AudioEncoder(const NmPlatform::SmAudioEncoderSettings& settings) : mSettings(settings) {}

protected:
    SmFrameSizes Open(const CmGenericAudioEncodeParameters& parameters) override;
    SmCodecStatus EncodeFrame(const std::uint8_t* pcm, std::size_t frames, CmCodecOutput& output) override;

private:
    const NmPlatform::SmAudioEncoderSettings mSettings;
    std::unique_ptr<NmPlatform::ImAudioEncodingEngine> mEngine;
    std::vector<std::uint8_t> mFrame;
};

}  // namespace NmMediaProcessing
