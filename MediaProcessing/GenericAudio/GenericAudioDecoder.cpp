/*
 * Decoding runs in two stages: PrepareDecoder creates, keeps or resets the codec's decoder, then
 * GetFrame appends PCM to the output. The decoder, the stream format and the last sequence number
 * outlive a call, because a codec may carry state from one packet to the next. GetLimit reads the
 * format that PrepareDecoder stores, so it has to run second.
 */
#include "MediaProcessing/GenericAudio/GenericAudioDecoder.h"

#include <algorithm>

#include "MediaProcessing/GenericAudio/AudioCodecFactories.h"

namespace NmMediaProcessing {
namespace {

constexpr std::uint64_t StepSize = 65536;
constexpr SmRawAudioFormat FormatOfEmptyPacket{1, 8000, 16};

}  // namespace

void CmGenericAudioDecoder::Decode(const CmGenericByteData& input, CmRawAudioData& output, bool& more) {
    more = false;
    const auto* const packet = dynamic_cast<const CmGenericAudioStreamDataPacket*>(&input);
    if (packet == nullptr)
        NM_THROW(CmAudioDecoderError,
                 "Error down casting given generic byte data to an generic audio stream data packet!",
                 CmAudioDecoderError::InvalidInput);
    if (packet->IsEmpty()) {
        output.SetFormat(FormatOfEmptyPacket);
        output.Clear();
        return;
    }

    PrepareDecoder(*packet);
    if (const std::uint64_t limit = GetLimit(); limit != 0) {
        output.EnsureFreeSpace(limit);
        more = mDecoder->GetFrame(*packet, output);
        return;
    }
    const std::uint64_t sizeBefore = output.GetSize();
    do {
        // Only bytes added by this packet count, not audio that the caller already had in the
        // output.
        if (output.GetSize() - sizeBefore > MostBytesOfOnePacket)
            NM_THROW(CmAudioDecoderError, "The packet holds too much audio!", CmAudioDecoderError::Decode);
        output.EnsureFreeSpace(StepSize);
    } while (mDecoder->GetFrame(*packet, output));
}

void CmGenericAudioDecoder::Reset() {
    mDecoder.reset();
    mFormat = {};
    mLastSequenceNumber = 0;
}

void CmGenericAudioDecoder::PrepareDecoder(const CmGenericAudioStreamDataPacket& packet) {
    const SmAudioStreamFormat format{packet.GetCodec(), packet.GetCodecParameter(), packet.GetNumberOfChannels(),
                                     packet.GetSampleRate(), packet.GetBitsPerSample()};
    const std::uint16_t number = packet.GetSequenceNumber();
    if (!mDecoder || format != mFormat) {
        // The decoder is dropped first and the format stored last, so if creation throws, the next
        // packet starts afresh.
        Reset();
        mDecoder = CmAudioDecoderFactory::CreateDecoder(format);
        mFormat = format;
    } else {
        // The cast makes the number wrap: 65535 + 1 is 65536 as an int and becomes 0.
        const bool follows = number == static_cast<std::uint16_t>(mLastSequenceNumber + 1);
        const bool unnumbered = number == 0 && mLastSequenceNumber == 0;
        // The rest of a pending packet carries an unchanged number, and a reset would lose its
        // position.
        if (!follows && !unnumbered && !mDecoder->IsPending(packet)) mDecoder->ResetDecoder();
    }
    mLastSequenceNumber = number;
}

std::uint64_t CmGenericAudioDecoder::GetLimit() const {
    const std::int64_t milliseconds = mParameters.GetOutputDuration().GetMilliseconds();
    if (milliseconds <= 0) return 0;
    const std::uint64_t bitRate = mFormat.bitsPerSample * mFormat.channels * mFormat.samplingRate;
    // Dividing by 8000 turns bits into bytes and milliseconds into seconds: 100 ms of 8000 Hz,
    // mono, 16 bits is 100 * 128000 / 8000 = 1600 bytes.
    return std::min(static_cast<std::uint64_t>(milliseconds) * bitRate / 8000, mParameters.GetMaximumOutputSize());
}

}  // namespace NmMediaProcessing
