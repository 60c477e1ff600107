/*
 * Works out how many surfaces a decoder needs for a stream from the parameter sets in its key
 * frame. GetDecodeSurfaceCount walks through the Annex B units until a reader for the codec finds
 * a reference count, then caps it and adds LeastDecodeSurfaces. JPEG gets that least number
 * without reading any data.
 */
#include "MediaProcessing/NvidiaSDKCodec/DecodeSurfaceCount.h"

#include <algorithm>

#include "MediaProcessing/VideoCodecH264/ParameterSets.h"
#include "MediaProcessing/VideoCodecH264/VideoParserH264.h"
#include "MediaProcessing/VideoCodecH265/VideoParserH265.h"
#include "Primitives/BitStream/StartCode.h"

namespace NmMediaProcessing {
namespace {

using NmBitStream::FindAnnexBUnit;
using NmBitStream::SmAnnexBUnit;
using NmHardwareInformation::SmDecodingCodec;

constexpr std::uint32_t MostReferences = 16;

std::optional<std::uint32_t> ReadH264References(ImVideoParserDataSource& unit) {
    CmVideoParserH264 parser;
    // The cast below needs the parsed unit, which the result has to keep. Units other than a
    // sequence parameter set give no count.
    parser.SetOptions({.keepParsedUnit = true});
    SmH264VideoParserResult result;
    if (!parser.Parse(unit, result)) return std::nullopt;
    const auto* set = dynamic_cast<const CmParsedVideoStreamUnitH264SequenceParameterSet*>(result.parsedUnit.get());
    return set != nullptr ? std::optional(set->num_ref_frames) : std::nullopt;
}

std::optional<std::uint32_t> ReadH265References(ImVideoParserDataSource& unit) {
    const auto result = CmVideoParserH265().Parse(unit);
    const bool found = result->IsValid() && result->GetNalUnitType() == SmH265UnitType::VPS;
    return found ? std::optional(result->GetMaxDecPicBuffering()) : std::nullopt;
}

}  // namespace

std::optional<std::uint32_t> GetDecodeSurfaceCount(SmDecodingCodec codec, std::span<const std::uint8_t> keyFrame) {
    if (codec == SmDecodingCodec::JPEG) return LeastDecodeSurfaces;
    // Each search starts behind the last unit, and a size of 0 ends the walk.
    for (SmAnnexBUnit unit = FindAnnexBUnit(keyFrame, 0); unit.size != 0;
         unit = FindAnnexBUnit(keyFrame, unit.offset + unit.size)) {
        CmVideoParserDataSourceBufferSpan source(keyFrame.data() + unit.offset, unit.size);
        try {
            // Codecs other than H264 are read as H.265 here. A count of 4 gives 4 +
            // LeastDecodeSurfaces, and 20 is cut to 16 first.
            if (const auto references =
                    codec == SmDecodingCodec::H264 ? ReadH264References(source) : ReadH265References(source))
                return std::min(*references, MostReferences) + LeastDecodeSurfaces;
        } catch (const CmVideoParserError&) {
            // A later unit may still tell.
        }
    }
    return std::nullopt;
}

}  // namespace NmMediaProcessing
