// Builds audio stream packets byte by byte, and runs whole streams through the generic decoder and encoder.
#pragma once

#include <span>

#include "MediaProcessing/GenericAudio/GenericAudioTranscoder.h"
#include "MediaProcessing/GenericByteData/PacketsForTests.h"
#include "MediaProcessing/RawAudio/TonesForTests.h"

namespace NmMediaProcessing {

// The payload must not be empty. The header may hold values that the setters would refuse.
inline CmGenericAudioStreamDataPacket MakePacket(const SmAudioStreamFormat& format,
                                                 std::span<const std::uint8_t> payload, std::uint16_t number = 0) {
    const Bytes bytes = Join({{2, SmPacketType::AudioStream},
                              {4, SmPacketLength::AudioHeader + payload.size()},
                              {2, format.codec},
                              {2, number},
                              {2, 0},
                              {8, 0},
                              {4, 0},
                              {1, format.channels},
                              {1, format.bitsPerSample},
                              {4, format.samplingRate},
                              {2, format.codecParameter},
                              {8, 0},
                              {2, 0}},
                             Bytes(payload.begin(), payload.end()));
    const CmGenericAudioStreamDataPacket view(bytes.data(), bytes.size());
    return CmGenericAudioStreamDataPacket(view);
}

inline Bytes GetPayload(const CmGenericByteData& packet) {
    return {packet.GetPayload(), packet.GetPayload() + packet.GetPayloadLength()};
}

inline CmRawAudioData Decode(CmGenericAudioDecoder& decoder, const CmGenericByteData& packet) {
    CmRawAudioData output;
    bool more = false;
    decoder.Decode(packet, output, more);
    return output;
}

inline Samples DecodeAll(const SmAudioStreamFormat& format, const Bytes& payload) {
    CmGenericAudioDecoder decoder;
    return ToSamples(Decode(decoder, MakePacket(format, payload)));
}

inline Bytes EncodeAll(const CmGenericAudioEncodeParameters& parameters, const Samples& samples) {
    CmRawAudioData input = MakeBlock(samples, parameters.GetSamplingRate(), parameters.GetChannels());
    CmGenericAudioStreamDataPacket packet(/*releaseOnDestruction=*/true);
    bool more = false;
    CmGenericAudioEncoder(parameters).Encode(&input, packet, more);
    return GetPayload(packet);
}

}  // namespace NmMediaProcessing
