// An encoder for MPEG-1 audio layer 1, which libavcodec lacks. It has no psychoacoustic model; it spends its bits
// where the quantization noise is highest. Callers use ImAudioEncodingEngine::Open.
#pragma once

#include <memory>

#include "Platform/Audio/AudioEngine.h"

namespace NmPlatform {

// The format must be encodable, and the bit rate must come from ChooseBitRate. Returns null if libavcodec has no
// layer 1 decoder, from which the encoder derives its filter.
std::unique_ptr<ImAudioEncodingEngine> OpenLayer1Encoder(const SmAudioEncoderSettings& settings);

}  // namespace NmPlatform
