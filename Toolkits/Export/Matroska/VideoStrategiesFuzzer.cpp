// Gives the input to each strategy as its first payload, and then the input and its second half as frames. The halves
// are also pictures whose order is read.
#include <cstdlib>

#include "MediaProcessing/VideoCodecCommon/VideoParserError.h"
#include "Toolkits/Export/Matroska/VideoStrategies.h"

namespace {

using namespace NmToolkit;

void CheckFrames(const ImVideoStrategy& strategy, CmByteSpan input) {
    for (const CmByteSpan payload : {input, input.subspan(input.size() / 2)}) {
        const SmFrameBytes frame = strategy.PrepareFrame(payload, /*keyFrame=*/true);
        const std::uint8_t* end = payload.data();
        for (const CmByteSpan piece : frame.pieces) {
            if (piece.data() < end || (frame.lengthPrefixed && piece.empty())) std::abort();
            end = piece.data() + piece.size();
        }
        if (end > payload.data() + payload.size()) std::abort();
    }
}

void ReadOrder(CmByteSpan input) {
    using enum NmPlatform::SmReorderingCodec;
    for (const auto codec : {H264, H265, MPEG2, MPEG4}) {
        const auto order = NmPlatform::CmPictureOrder::Create(codec);
        (void)order->Read(input.first(input.size() / 2));
        (void)order->Read(input.subspan(input.size() / 2));
    }
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    const CmByteSpan input(data, size);
    ReadOrder(input);
    CheckFrames(CmH264Strategy(input), input);
    CheckFrames(CmMPEG4Strategy(input), input);
    CheckFrames(CmH265Strategy({}), input);
    try {
        const CmH265Strategy strategy(input);
    } catch (const NmMediaProcessing::CmVideoParserError&) {
    }
    return 0;
}
