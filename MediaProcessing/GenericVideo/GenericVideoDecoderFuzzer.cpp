// Feeds packets of every codec to the sequential decoder and reads every picture that comes out.
//
// The input is one byte of settings and then records of a kind byte, a 16-bit length and that many bytes of payload.
// The low three bits of the kind choose the codec, or a flush or a reset; bit 3 is the key flag.
#include <cstdint>

#include "MediaProcessing/GenericByteData/PacketsForTests.h"
#include "MediaProcessing/GenericVideo/SequentialVideoDecoder.h"
#include "Primitives/BitStream/ByteReader.h"

extern "C" {
#include <libavutil/mem.h>
}

using namespace NmMediaProcessing;

namespace {

class CmReader : public ImImageConsumer {
    void OnImage(const CmImage& image) override {
        for (std::uint64_t i = 0; i < image.Allocator().GetPlaneCount(); ++i) {
            const auto& plane = image.Allocator().GetPlane(i);
            mLast = *plane.GetPixelAddress(plane.width - 1, plane.height - 1);
        }
    }

    volatile std::uint8_t mLast = 0;
};

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    constexpr std::uint32_t codecs[] = {SmVideoCodec::H264, SmVideoCodec::H265,  SmVideoCodec::MPEG4,
                                        SmVideoCodec::H263, SmVideoCodec::MxPEG, SmVideoCodec::JPEG};
    constexpr unsigned flush = 6, reset = 7;
    // Pictures up to the supported size are legal but slow, and would use up the time of the search.
    av_max_alloc(4 << 20);

    NmBitStream::CmBigEndianReader input(data, size);
    std::uint8_t settings;
    if (!input.Read(settings)) return 0;
    CmReader reader;
    CmSequentialVideoDecoder decoder({.frameSelection = static_cast<SmFrameSelection>(settings % 3),
                                      .luminanceOnly = (settings & 8) != 0,
                                      .scaleDivisor = static_cast<std::uint32_t>(settings >> 4)},
                                     &reader);
    std::uint8_t kind;
    std::uint16_t length;
    for (std::span<const std::uint8_t> payload; input.Read(kind, length) && input.ReadBytes(length, payload);) {
        try {
            const unsigned choice = kind % 8;
            if (choice == flush) {
                decoder.Flush();
            } else if (choice == reset) {
                decoder.Reset();
            } else {
                const Bytes packet = VideoPacket(codecs[choice], 0, kind >> 3 & 1, {payload.begin(), payload.end()});
                decoder.Decode(CmGenericByteData(packet.data(), packet.size()));
            }
        } catch (const NmError::CmError&) {
            decoder.Reset();
        }
    }
    return 0;
}
