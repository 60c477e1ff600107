// The base of the encoders that work frame by frame. It decides how many whole frames go into a packet, and turns
// statuses into errors. The input is not consumed if a call fails.
//
// Threads and failures: as ImAudioEncoder.
#pragma once

#include <cstdint>
#include <vector>

#include "MediaProcessing/AudioCodecs/AudioCodec.h"
#include "MediaProcessing/AudioCodecs/CodecStatus.h"

namespace NmMediaProcessing {

class CmUMCEncoder : public ImAudioEncoder {
public:
    [[nodiscard]] SmCodecStatus Init(const CmGenericAudioEncodeParameters& parameters);

    SmEncodedAudio GetFrame(CmRawAudioData& input, const CmGenericAudioEncodeParameters& parameters) final;
    std::uint64_t GetSmallestInput() const final { return mSizes.pcm; }

protected:
    // Starts the codec and returns its frame sizes, which are 0 if it refuses the parameters.
    virtual SmFrameSizes Open(const CmGenericAudioEncodeParameters& parameters) = 0;
    // Encodes that many frames and advances the output, which has room for them.
    virtual SmCodecStatus EncodeFrame(const std::uint8_t* pcm, std::size_t frames, CmCodecOutput& output) = 0;

private:
    SmFrameSizes mSizes;
    std::vector<std::uint8_t> mPayload;
};

}  // namespace NmMediaProcessing
