// Creates the codec for a stream. doc/packets.md lists the codecs and their parameters.
//
// Thread-safe. Failures: CmAudioDecoderError and CmAudioEncoderError, both with the code Initialize.
#pragma once

#include <memory>

#include "MediaProcessing/AudioCodecs/AudioCodec.h"

namespace NmMediaProcessing {

class CmAudioDecoderFactory {
public:
    static std::unique_ptr<ImAudioDecoder> CreateDecoder(const SmAudioStreamFormat& format);
};

class CmAudioEncoderFactory {
public:
    static std::unique_ptr<ImAudioEncoder> CreateEncoder(const CmGenericAudioEncodeParameters& parameters);
};

}  // namespace NmMediaProcessing
