// The first byte selects the target. It is followed by packets, each with a 16-bit length in front. A packet may only
// fail with the transcoder's own error, and a good packet must decode after all of them.
#include <cstdlib>

#include "MediaProcessing/GenericAudio/PacketsForTests.h"
#include "Primitives/BitStream/ByteReader.h"

using namespace NmMediaProcessing;

namespace {

// Returns the number of bytes that were produced.
std::uint64_t Transcode(CmGenericAudioTranscoder& transcoder, const CmGenericByteData& input) {
    CmGenericAudioStreamDataPacket output(/*releaseOnDestruction=*/true);
    std::uint64_t produced = 0;
    for (bool more = true; more; produced += output.GetPayloadLength()) transcoder.Transcode(input, output, more);
    return produced;
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    static const CmCodecEncoderParameters targets[] = {
        {SmAudioCodec::PCM, 0, 1, 8000, 16},
        {SmAudioCodec::PCM, 0, 2, 16000, 8, 0, NmTimeStamp::CmTimeSpan::FromMilliseconds(40)},
        {SmAudioCodec::G711, 2, 1, 8000, 16, 500},
        {SmAudioCodec::G726, 4, 1, 8000, 16}};
    static const auto good = MakePacket(
        {SmAudioCodec::MPEG4AAC, 0, 1, 16000, 16},
        EncodeAll(CmCodecEncoderParameters(SmAudioCodec::MPEG4AAC, 0, 1, 16000, 16), MakeTone(440, 16000, 2048, 9000)));

    NmBitStream::CmBigEndianReader reader(data, size);
    std::uint8_t target;
    if (!reader.Read(target)) return 0;
    CmGenericAudioTranscoder transcoder(targets[target % std::size(targets)]);
    std::uint16_t length;
    for (std::span<const std::uint8_t> bytes; reader.Read(length) && reader.ReadBytes(length, bytes);) {
        try {
            Transcode(transcoder, CmGenericAudioStreamDataPacket(bytes.data(), bytes.size()));
        } catch (const CmAudioTranscoderError&) {
        }
    }
    if (Transcode(transcoder, good) == 0) std::abort();
    return 0;
}
