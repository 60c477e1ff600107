/*
 * Drives a frame decoder over a packet that may need several output blocks. GetFrame decodes what
 * fits, and if input is left it remembers the packet and the position, so that a call with the
 * same packet resumes there.
 */
#include "MediaProcessing/AudioCodecs/UMCDecoder.h"

namespace NmMediaProcessing {

CmUMCDecoder::SmPacketIdentity::SmPacketIdentity(const CmGenericAudioStreamDataPacket& packet)
    : payload(packet.GetPayload()),
      length(packet.GetPayloadLength()),
      sequenceNumber(packet.GetSequenceNumber()),
      time(packet.GetTimeStamp()) {}

bool CmUMCDecoder::IsPending(const CmGenericAudioStreamDataPacket& packet) const {
    return mPending && mPending->packet == SmPacketIdentity(packet);
}

bool CmUMCDecoder::GetFrame(const CmGenericAudioStreamDataPacket& packet, CmRawAudioData& output) {
    const CmCodecInput payload(packet.GetPayload(), packet.GetPayloadLength());
    CmCodecInput input = payload;
    SmRawAudioFormat format;
    if (IsPending(packet)) {
        input = payload.subspan(mPending->consumed);
        format = mPending->format;
    }
    // The position is dropped before decoding, so after a failure the same packet starts again
    // from its first byte.
    mPending.reset();

    CmCodecOutput room(output.GetData() + output.GetSize(), output.GetFreeSpace());
    const SmCodecStatus status = DecodeFrame(input, room, format);
    if (status == SmCodecStatus::NotEnoughData)
        NM_THROW(CmAudioDecoderError, "Error decoding frame (not enough input / output data)!",
                 CmAudioDecoderError::NotEnoughData);
    if (status != SmCodecStatus::Success)
        NM_THROW(CmAudioDecoderError, "Error decoding frame!", CmAudioDecoderError::Decode);

    // DecodeFrame has shrunk the room by what it wrote, so the difference is the number of new
    // bytes. They follow the samples that the block already held.
    output.SetSize(output.GetSize() + output.GetFreeSpace() - room.size());
    output.SetFormat(format);
    if (!input.empty()) mPending = SmPending{SmPacketIdentity(packet), payload.size() - input.size(), format};
    return mPending.has_value();
}

}  // namespace NmMediaProcessing
