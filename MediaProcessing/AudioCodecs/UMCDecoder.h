// The base of the decoders that work frame by frame. It feeds a packet's payload to DecodeFrame, over several calls if
// the output is too small, and turns statuses into errors. The samples are decoded straight into the output block.
//
// Threads and failures: as ImAudioDecoder.
#pragma once

#include <cstdint>
#include <optional>

#include "MediaProcessing/AudioCodecs/AudioCodec.h"
#include "MediaProcessing/AudioCodecs/CodecStatus.h"

namespace NmMediaProcessing {

class CmUMCDecoder : public ImAudioDecoder {
public:
    // The format must have passed the codec's Get...InitializationParameters, which also computes the sizes.
    [[nodiscard]] virtual SmCodecStatus Init(const SmAudioStreamFormat& format, SmFrameSizes sizes) = 0;

    bool GetFrame(const CmGenericAudioStreamDataPacket& packet, CmRawAudioData& output) final;
    bool IsPending(const CmGenericAudioStreamDataPacket& packet) const final;

protected:
    // Decodes at least one frame, and as many as fit. `format` receives the format of the samples. If it is set
    // already, it is that of the packet's earlier frames, and a frame of another format is a failure.
    virtual SmCodecStatus DecodeFrame(CmCodecInput& input, CmCodecOutput& output, SmRawAudioFormat& format) = 0;

private:
    // Buffers are reused, so the address alone does not identify a packet.
    struct SmPacketIdentity {
        explicit SmPacketIdentity(const CmGenericAudioStreamDataPacket& packet);
        bool operator==(const SmPacketIdentity&) const = default;

        const std::uint8_t* payload;
        std::uint64_t length;
        std::uint16_t sequenceNumber;
        NmTimeStamp::CmTimeStamp time;
    };
    struct SmPending {
        SmPacketIdentity packet;
        std::uint64_t consumed;
        SmRawAudioFormat format;
    };

    std::optional<SmPending> mPending;
};

}  // namespace NmMediaProcessing
