/*
 * Walks through the ADTS frames of a packet, decodes each and appends its samples to the output.
 * The engine is created from the first packet's header and kept for later packets.
 */
#include "MediaProcessing/AudioCodecAAC/AACDecoder.h"

#include <algorithm>

namespace NmMediaProcessing {

using NmPlatform::SmFrameState;

static constexpr std::uint64_t BitsPerSample = 16;

void CmAACDecoder::Initialize(std::span<const std::uint8_t> bytes) {
    NmPlatform::SmAudioFrameHeader header;
    // A frame that is cut off passes here, since only its header is needed.
    if (bytes.size() < NmPlatform::ADTSHeaderSize || ReadADTSHeader(bytes, header) == SmFrameState::Invalid)
        NM_THROW(CmAudioDecoderError, "Intel Media SDK failed to decode header.", CmAudioDecoderError::Initialize);
    mFormat = {std::max<std::uint64_t>(header.channels, 1), header.samplingRate, BitsPerSample};
    mEngine.emplace();
}

void CmAACDecoder::ResetDecoder() {
    if (mEngine) mEngine->Reset();
}

bool CmAACDecoder::GetFrame(const CmGenericAudioStreamDataPacket& packet, CmRawAudioData& output) {
    std::span<const std::uint8_t> bytes(packet.GetPayload(), packet.GetPayloadLength());
    if (!mEngine) Initialize(bytes);

    for (std::uint64_t produced = 0; !bytes.empty();) {
        NmPlatform::SmAudioFrameHeader header;
        const SmFrameState state = ReadADTSHeader(bytes, header);
        // A cut frame ends the packet. If nothing was decoded before it, the output still gets the
        // latest known format.
        if (state == SmFrameState::Cut) {
            ResetDecoder();
            if (output.IsEmpty()) output.SetFormat(mFormat);
            break;
        }
        NmPlatform::SmDecodedAudio decoded;
        const bool isDecoded = state == SmFrameState::Whole && mEngine->Decode(header, bytes.data(), decoded);
        const SmRawAudioFormat format{decoded.channels, decoded.samplingRate, BitsPerSample};
        // The output has one format, so it may change between packets but not within one: stereo
        // after mono in the same packet is an error.
        if (!isDecoded || (produced != 0 && format != mFormat) || produced >= LargestOutput)
            NM_THROW(CmAudioDecoderError, "Intel Media SDK failed to decode a frame.", CmAudioDecoderError::Decode);
        bytes = bytes.subspan(header.size);
        mFormat = format;
        output.Append(decoded.pcm.data(), decoded.pcm.size());
        output.SetFormat(format);
        produced += decoded.pcm.size();
    }
    return false;
}

}  // namespace NmMediaProcessing
