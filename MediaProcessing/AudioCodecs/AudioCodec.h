// The interfaces through which the generic audio decoder and encoder use a codec.
//
// Threads: one at a time for each object. Failures: CmAudioDecoderError and CmAudioEncoderError. A codec can be used
// again after a failure.
#pragma once

#include <cstdint>
#include <span>

#include "MediaProcessing/Error/MediaProcessingError.h"
#include "MediaProcessing/GenericByteData/GenericByteDataSinglePacket.h"
#include "MediaProcessing/RawAudio/AudioParameters.h"
#include "MediaProcessing/RawAudio/RawAudioData.h"

namespace NmMediaProcessing {

// The format that a packet's header announces. All zero means no format.
struct SmAudioStreamFormat {
    std::uint32_t codec = SmAudioCodec::None;
    std::uint16_t codecParameter = 0;
    std::uint64_t channels = 0;
    std::uint64_t samplingRate = 0;
    std::uint64_t bitsPerSample = 0;  // In the decoded samples.

    SmRawAudioFormat GetRawFormat() const { return {channels, samplingRate, bitsPerSample}; }
    bool operator==(const SmAudioStreamFormat&) const = default;
};

class ImAudioDecoder {
public:
    virtual ~ImAudioDecoder() = default;
    // Appends decoded samples to the output and gives it their format. Returns true if part of the payload is left
    // because the output's free space ran out; the next call with the same packet continues there.
    virtual bool GetFrame(const CmGenericAudioStreamDataPacket& packet, CmRawAudioData& output) = 0;
    // Returns true if the last call of GetFrame left part of this packet undecoded.
    virtual bool IsPending(const CmGenericAudioStreamDataPacket& packet) const = 0;
    // Forgets the preceding audio and keeps the format.
    virtual void ResetDecoder() = 0;
};

struct SmEncodedAudio {
    std::span<const std::uint8_t> payload;  // Valid until the next call. It is empty if there is no output yet.
    std::uint64_t sampleCount = 0;          // The samples that the payload represents.
    bool more = false;                      // The input is not used up.
};

class ImAudioEncoder {
public:
    virtual ~ImAudioEncoder() = default;
    // Encodes and consumes samples from the front of the input, which must have the format of the parameters.
    virtual SmEncodedAudio GetFrame(CmRawAudioData& input, const CmGenericAudioEncodeParameters& parameters) = 0;
    // Returns the number of bytes below which GetFrame throws NotEnoughData.
    virtual std::uint64_t GetSmallestInput() const = 0;
};

}  // namespace NmMediaProcessing
