// Decodes the audio stream packets of one stream into PCM, whatever their codec.
//
// The codec's decoder is kept for as long as the packets' format stays the same, and is reset when the sequence
// numbers show a gap.
//
// Not thread-safe. Failures: CmAudioDecoderError. The output may then hold the samples before the fault, and the next
// packet is decoded normally.
#pragma once

#include <cstdint>
#include <memory>

#include "MediaProcessing/AudioCodecs/AudioCodec.h"

namespace NmMediaProcessing {

class CmGenericAudioDecoder {
public:
    explicit CmGenericAudioDecoder(const CmGenericAudioDecodeParameters& parameters = {}) : mParameters(parameters) {}
    virtual ~CmGenericAudioDecoder() = default;

    // The input must be a CmGenericAudioStreamDataPacket. Its samples are appended to the output, which takes the
    // stream's format. An empty packet empties the output instead and makes it 8000 Hz, mono, 16 bits.
    //
    // If the parameters set a limit, the output is given that much free space, and decoding stops when its free space
    // is used up. `more` is then true, and another call with the same packet continues.
    void Decode(const CmGenericByteData& input, CmRawAudioData& output, bool& more);
    // Forgets the stream.
    void Reset();

private:
    void PrepareDecoder(const CmGenericAudioStreamDataPacket& packet);
    // Returns the limit for one call in bytes, or 0 if there is none.
    std::uint64_t GetLimit() const;

    CmGenericAudioDecodeParameters mParameters;
    SmAudioStreamFormat mFormat;
    std::uint16_t mLastSequenceNumber = 0;
    std::unique_ptr<ImAudioDecoder> mDecoder;
};

}  // namespace NmMediaProcessing
