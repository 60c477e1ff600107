/*
 * Gathers the units that stand before the first picture of a payload and decides whether they
 * suffice to decode it. The codec family selects a function that sorts a unit by the byte after
 * its start code. One loop then walks from start code to start code, copies the sets and stops at
 * the picture.
 */
#include "MediaProcessing/StreamAnalyzer/ParameterSets.h"

#include "MediaProcessing/GenericByteData/PacketFormat.h"
#include "MediaProcessing/StreamAnalyzer/CodecTable.h"
#include "MediaProcessing/StreamAnalyzer/PictureHeaders.h"
#include "MediaProcessing/VideoCodecH264/VideoParserH264.h"
#include "MediaProcessing/VideoCodecH265/VideoParserH265.h"
#include "Primitives/BitStream/StartCode.h"

namespace NmMediaProcessing {
namespace {

using namespace NmBitStream;

// FirstSet and LastSet must both be seen for completeness. Set is copied but not required, and
// Other is skipped.
enum class SmUnitKind { Other, FirstSet, Set, LastSet, Picture };

// The type is the low five bits: 0x67 gives 7, an SPS, and 0x65 gives 5, an IDR slice.
SmUnitKind GetH264Kind(std::uint8_t header) {
    const std::uint8_t type = header & 0x1F;
    if (type == SmH264UnitType::SPS) return SmUnitKind::FirstSet;
    if (type == SmH264UnitType::PPS) return SmUnitKind::LastSet;
    return type >= SmH264UnitType::Slice && type <= SmH264UnitType::IdrSlice ? SmUnitKind::Picture : SmUnitKind::Other;
}

// The type is the six bits below the top bit: 0x42 >> 1 & 0x3F gives 33, an SPS.
SmUnitKind GetH265Kind(std::uint8_t header) {
    const std::uint8_t type = header >> 1 & 0x3F;
    if (type == SmH265UnitType::VPS) return SmUnitKind::Set;
    if (type == SmH265UnitType::SPS) return SmUnitKind::FirstSet;
    if (type == SmH265UnitType::PPS) return SmUnitKind::LastSet;
    return type < SmH265UnitType::VPS ? SmUnitKind::Picture : SmUnitKind::Other;
}

SmUnitKind GetMPEG4Kind(std::uint8_t code) {
    using Code = SmMPEG4StartCode;
    if (code == Code::Picture) return SmUnitKind::Picture;
    if (code >= Code::FirstLayer && code <= Code::LastLayer) return SmUnitKind::LastSet;
    return code == Code::GroupOfPictures ? SmUnitKind::Other : SmUnitKind::Set;
}

// Extensions that belong to a picture come after its start code, where the loop has already
// stopped, so those copied here precede the picture.
SmUnitKind GetMPEG2Kind(std::uint8_t code) {
    using Code = SmMPEG2StartCode;
    if (code == Code::Picture) return SmUnitKind::Picture;
    if (code == Code::Sequence) return SmUnitKind::LastSet;
    return code == Code::Extension ? SmUnitKind::Set : SmUnitKind::Other;
}

}  // namespace

SmParameterSets ReadParameterSets(std::uint32_t codec, std::span<const std::uint8_t> payload) {
    const std::uint32_t family = GetCodecFamily(codec);
    const auto getKind = family == SmVideoCodec::H264    ? GetH264Kind
                         : family == SmVideoCodec::H265  ? GetH265Kind
                         : family == SmVideoCodec::MPEG4 ? GetMPEG4Kind
                         : family == SmVideoCodec::MPEG2 ? GetMPEG2Kind
                                                         : nullptr;
    if (getKind == nullptr) return {.hasPicture = true, .areComplete = true, .content = {}};

    const bool isMPEG4 = family == SmVideoCodec::MPEG4;
    SmParameterSets sets;
    // MPEG-4 and MPEG-2 have no FirstSet kind, so LastSet alone decides for them.
    bool hasFirst = isMPEG4 || family == SmVideoCodec::MPEG2, hasLast = false;
    std::uint64_t at = FindStartCode(payload, 0, isMPEG4 ? SmStartCode::Either : SmStartCode::Prefix);
    // A start code without a byte after it ends the loop, which keeps the reads below in bounds.
    while (at + StartCodeLength < payload.size()) {
        // The third byte of 00 00 01 is 1; that of a short header is not. Such a picture names its
        // own source format and needs no sets.
        const bool hasShortHeader = payload[at + 2] != 1;
        if (hasShortHeader) return {.hasPicture = true, .areComplete = true, .content = {}};
        const SmUnitKind kind = getKind(payload[at + StartCodeLength]);
        if (kind == SmUnitKind::Picture) {
            sets.hasPicture = true;
            break;
        }
        // The unit ends at the next 00 00 01, so the extra zero of a four-byte start code is
        // copied with the unit before it.
        const std::uint64_t end = FindStartCode(payload, at + StartCodeLength, SmStartCode::Prefix);
        if (kind != SmUnitKind::Other) sets.content.insert(sets.content.end(), &payload[at], payload.data() + end);
        hasFirst = hasFirst || kind == SmUnitKind::FirstSet;
        hasLast = hasLast || kind == SmUnitKind::LastSet;
        at = end;
    }
    sets.areComplete = hasFirst && hasLast;
    return sets;
}

}  // namespace NmMediaProcessing
