// Encodes PCM into the audio stream packets of one stream, with the codec that the parameters name.
//
// The format follows the input. Packets are numbered from 0, and their times count the samples from 1970-01-01 on;
// both continue when the format changes.
//
// Not thread-safe. Failures: CmAudioEncoderError. The code NotEnoughData only means that the input is still too short.
#pragma once

#include <cstdint>
#include <memory>

#include "MediaProcessing/AudioCodecs/AudioCodec.h"

namespace NmMediaProcessing {

class CmGenericAudioEncoder {
public:
    explicit CmGenericAudioEncoder(const CmGenericAudioEncodeParameters& parameters)
        : mParameters(parameters.Clone()) {}
    virtual ~CmGenericAudioEncoder() = default;

    // Consumes samples from the front of the input and replaces the output, which must be a
    // CmGenericAudioStreamDataPacket. If the codec has no output yet, the packet is not touched. `more` is true if the
    // input is not used up.
    void Encode(CmRawAudioData* input, CmGenericByteData& output, bool& more);
    // Returns false if Encode would throw NotEnoughData.
    bool HasEnoughData(const CmRawAudioData& input);
    // Drops what the codec holds, and restarts the numbers and times.
    void Reset();

private:
    void InitializeSpecificEncoder(const CmRawAudioData& input);
    void WritePacket(const SmEncodedAudio& encoded, CmGenericAudioStreamDataPacket& packet);
    NmTimeStamp::CmTimeStamp GetNextTimeStamp() const;

    const std::unique_ptr<CmGenericAudioEncodeParameters> mParameters;
    std::unique_ptr<ImAudioEncoder> mEncoder;
    std::uint16_t mSequenceNumber = 0;
    // The time is computed from the samples since the last change of rate, so that no rounding errors add up.
    NmTimeStamp::CmTimeStamp mTimeBase;
    std::uint64_t mSampleCount = 0;
};

}  // namespace NmMediaProcessing
