// Decodes AAC in ADTS frames. One call decodes all frames of a packet and grows the output as needed. The samples have
// 16 bits and the channels and rate of the frames, whatever the packet's header says. A frame that is cut off is
// dropped without an error.
//
// Threads and failures: as ImAudioDecoder.
#pragma once

#include <cstdint>
#include <optional>
#include <span>

#include "MediaProcessing/AudioCodecs/AudioCodec.h"
#include "Platform/Audio/AudioEngine.h"

namespace NmMediaProcessing {

class CmAACDecoder : public ImAudioDecoder {
public:
    // A frame of a few bytes can yield tens of kilobytes, so a packet that yields more than this is refused. The limit
    // is almost a minute and a half of 48 kHz stereo.
    static constexpr std::uint64_t LargestOutput = 16 << 20;

    bool GetFrame(const CmGenericAudioStreamDataPacket& packet, CmRawAudioData& output) override;
    bool IsPending(const CmGenericAudioStreamDataPacket&) const override { return false; }
    void ResetDecoder() override;

private:
    void Initialize(std::span<const std::uint8_t> bytes);

    std::optional<NmPlatform::CmAudioDecodingEngine> mEngine;
    SmRawAudioFormat mFormat;  // The latest frame's.
};

}  // namespace NmMediaProcessing
