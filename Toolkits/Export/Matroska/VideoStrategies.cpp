/*
 * Turns the payloads of a video stream into Matroska private data and frame contents. Each
 * constructor here builds the private data once from the first payload, and PrepareFrame then
 * works on one payload at a time without changing the strategy. H.264 and H.265 use the same
 * splitting into NAL units for both, so the record and the frames agree on where a unit ends.
 * MPEG-4 instead looks for the first picture and treats what is before it as headers. Frame pieces
 * are views, so a payload must outlive the frame made from it.
 */
#include "Toolkits/Export/Matroska/VideoStrategies.h"

#include <map>
#include <memory>
#include <optional>
#include <utility>

#include "MediaProcessing/VideoCodecH265/VideoParserH265.h"
#include "Primitives/BitStream/ByteWriter.h"
#include "Primitives/BitStream/StartCode.h"

namespace NmToolkit {
namespace {

using namespace NmMediaProcessing;
using namespace NmBitStream;
using std::uint16_t, std::uint8_t;

using CmNalUnits = std::vector<CmByteSpan>;

// A value of 3 announces length prefixes of 3 + 1 = 4 bytes. It has to match the prefixes that are
// written for frames with lengthPrefixed set.
constexpr uint8_t ConfigurationVersion = 1, LengthSizeMinusOne = 3;
constexpr uint8_t H264TypeMask = 0x1F, H264SPS = 7, H264PPS = 8;                // H.264 table 7-1.
constexpr uint8_t H265TypeMask = 0x3F, H265PrefixSEI = 39, H265SuffixSEI = 40;  // H.265 table 7-1.
constexpr uint8_t VOPStartCode = 0xB6;                                          // ISO/IEC 14496-2 table 6-3.

bool FitsInto16Bits(std::size_t number) { return std::in_range<uint16_t>(number); }

// The caller must have checked the size with FitsInto16Bits. A unit of 65537 bytes would get the
// length 1, and a reader would lose its place in the record.
void AppendNalUnit(CmBigEndianAppender& record, CmByteSpan unit) {
    record.Write(static_cast<uint16_t>(unit.size()));
    record.WriteBytes(unit.data(), unit.size());
}

// Returns the units without their start codes. Zero bytes at the end of a unit are padding, or the beginning of a
// longer start code. They must not be written: with some lengths of the next unit, they would look like a start code.
CmNalUnits SplitNalUnits(CmByteSpan payload, std::size_t headerLength) {
    CmNalUnits units;
    // Bytes before the first start code belong to no unit and are dropped. After the last start
    // code, the search yields the payload's size, so the last unit reaches to the end.
    for (std::uint64_t code = FindStartCode(payload, 0, SmStartCode::Prefix); code < payload.size();) {
        const std::uint64_t offset = code + StartCodeLength;
        code = FindStartCode(payload, offset, SmStartCode::Prefix);
        std::uint64_t end = code;
        while (end > offset && payload[end - 1] == 0) --end;
        // Callers read the header of each unit without a check of their own, so shorter units must
        // not get through.
        if (end - offset >= headerLength) units.push_back(payload.subspan(offset, end - offset));
    }
    return units;
}

// A NAL unit header has one byte in H.264 and two in H.265.
CmNalUnits SplitH264NalUnits(CmByteSpan payload) { return SplitNalUnits(payload, 1); }
CmNalUnits SplitH265NalUnits(CmByteSpan payload) { return SplitNalUnits(payload, 2); }

// AVCDecoderConfigurationRecord (ISO/IEC 14496-15, 5.3.3.1), without the extension for the high profiles.
std::vector<uint8_t> BuildAVCConfigurationRecord(CmByteSpan payload) {
    // If the payload has several parameter sets of a type, the last one is used.
    CmByteSpan sps, pps;
    for (const CmByteSpan unit : SplitH264NalUnits(payload)) {
        if ((unit[0] & H264TypeMask) == H264SPS) sps = unit;
        if ((unit[0] & H264TypeMask) == H264PPS) pps = unit;
    }
    // The bytes 1 to 3 of the SPS are read below, so it needs at least four.
    if (sps.size() <= 3 || pps.empty() || !FitsInto16Bits(sps.size()) || !FitsInto16Bits(pps.size())) return {};

    std::vector<uint8_t> bytes;
    CmBigEndianAppender record(bytes);
    const uint8_t profile = sps[1], constraints = sps[2], level = sps[3], count = 1;
    // The reserved upper bits are ones: FC | 3 = FF here, and E0 | 1 = E1 for the count of SPS.
    // The count of PPS has a whole byte.
    record.Write(ConfigurationVersion, profile, constraints, level, uint8_t{0xFC | LengthSizeMinusOne});
    record.Write(uint8_t{0xE0 | count});
    AppendNalUnit(record, sps);
    record.Write(count);
    AppendNalUnit(record, pps);
    return bytes;
}

// The fields of HEVCDecoderConfigurationRecord before its arrays. Reserved bits are ones.
void AppendHEVCFields(CmBigEndianAppender& record, const CmH265VideoParserResult& vps,
                      const CmH265VideoParserResult& sps) {
    // Shifts and ORs yield at least an int, while the record's layout depends on the type of each
    // argument, so each value is cast to the width of its field.
    const auto byte = [](auto value) { return static_cast<uint8_t>(value); };
    record.Write(ConfigurationVersion,
                 byte(vps.GetGeneralProfileSpace() << 6 | vps.GetGeneralTierFlag() << 5 | vps.GetGeneralProfileIdc()),
                 vps.GetGeneralProfileCompatibilityFlags());

    // These are 48 bits: four flags at the top, 43 reserved bits and the inbld flag. With only the
    // progressive and the frame-only flag set, the flags are 1001, so the two writes give 9000 and
    // 00000000.
    std::uint64_t constraints = vps.GetGeneralProgressiveSourceFlag() << 3 | vps.GetGeneralInterlacedSourceFlag() << 2 |
                                vps.GetGeneralNonPackedConstraintFlag() << 1 | vps.GetGeneralFrameOnlyConstraintFlag();
    constraints = constraints << 44 | vps.GetGeneralReservedBits() << 1 | vps.GetGeneralInbldFlag();
    record.Write(static_cast<uint16_t>(constraints >> 32), static_cast<std::uint32_t>(constraints),
                 vps.GetGeneralLevelIdc());

    // Both are reserved ones above a value of 0, which stands for unknown.
    constexpr uint16_t unknownSegmentation = 0xF000, unknownFrameRate = 0;
    constexpr uint8_t unknownParallelism = 0xFC;
    // For 4:2:0 video with 8 bits, the three bytes are FD, F8 and F8. One temporal layer with
    // nesting gives 1 << 3 | 1 << 2 | 3 = 0F in the last byte.
    record.Write(
        unknownSegmentation, unknownParallelism, byte(0xFC | sps.GetChromaFormatIdc()),
        byte(0xF8 | sps.GetBitDepthLumaMinus8()), byte(0xF8 | sps.GetBitDepthChromaMinus8()), unknownFrameRate,
        byte((sps.GetMaxSubLayersMinus1() + 1) << 3 | sps.GetTemporalIdNestingFlag() << 2 | LengthSizeMinusOne));
}

// HEVCDecoderConfigurationRecord (ISO/IEC 14496-15, 8.3.3.1).
std::vector<uint8_t> BuildHEVCConfigurationRecord(CmByteSpan payload) {
    // The parser gets the unit with its start code. Stepping back is valid only because
    // SplitNalUnits returns units that directly follow a start code in the same payload.
    const auto parse = [](CmByteSpan unit) {
        CmVideoParserDataSourceBufferSpan source(unit.data() - StartCodeLength, StartCodeLength + unit.size());
        return CmVideoParserH265().Parse(source);
    };
    std::shared_ptr<CmH265VideoParserResult> vps, sps;
    // The map sorts the arrays by type, so VPS, SPS and PPS come before SEI in whatever order the
    // payload has them.
    std::map<uint8_t, CmNalUnits> arrays;
    for (const CmByteSpan unit : SplitH265NalUnits(payload)) {
        // The type is in bits 1 to 6 of the first byte: 44 >> 1 = 34 is a PPS.
        const uint8_t type = unit[0] >> 1 & H265TypeMask;
        const bool isParameterSet = type >= SmH265UnitType::VPS && type <= SmH265UnitType::PPS;
        if (!isParameterSet && type != H265PrefixSEI && type != H265SuffixSEI) continue;
        // The first frame contains all units too, so it does no harm to leave out what the record cannot hold.
        if (!FitsInto16Bits(unit.size()) || !FitsInto16Bits(arrays[type].size() + 1)) continue;
        arrays[type].push_back(unit);
        if (type == SmH265UnitType::VPS) vps = parse(unit);
        if (type == SmH265UnitType::SPS) sps = parse(unit);
    }
    if (!vps || !sps) return {};

    std::vector<uint8_t> bytes;
    CmBigEndianAppender record(bytes);
    AppendHEVCFields(record, *vps, *sps);
    // No array is empty: a unit that is too long is refused before arrays[type] could create an
    // entry for it.
    record.Write(static_cast<uint8_t>(arrays.size()));
    for (const auto& [type, units] : arrays) {
        // The top bit of the type byte stays 0, which says that units of this type may also be in
        // the frames.
        record.Write(type, static_cast<uint16_t>(units.size()));
        for (const CmByteSpan unit : units) AppendNalUnit(record, unit);
    }
    return bytes;
}

struct SmMPEG4Picture {
    std::size_t offset;
    bool hasShortHeader;
};

// Finds the first vop_start_code or short_video_start_marker that is followed by at least one more byte.
std::optional<SmMPEG4Picture> FindMPEG4Picture(CmByteSpan payload) {
    for (std::size_t from = 0;;) {
        const std::size_t offset = FindStartCode(payload, from, SmStartCode::Either);
        // This also ends a search without a hit, and keeps the reads below inside the payload.
        if (offset + StartCodeLength + 1 >= payload.size()) return std::nullopt;
        // An ordinary start code has 01 as its third byte. The short marker has 80 to 83 there.
        const bool hasShortHeader = payload[offset + StartCodeLength - 1] != 1;
        if (hasShortHeader || payload[offset + StartCodeLength] == VOPStartCode) return {{offset, hasShortHeader}};
        from = offset + StartCodeLength;
    }
}

// Returns the number of bytes before the first VOP, or 0 if there is none.
std::size_t GetMPEG4HeaderLength(CmByteSpan payload) {
    const auto picture = FindMPEG4Picture(payload);
    // A VOP at the very beginning yields 0 too, which means that there are no headers to cut.
    return picture && !picture->hasShortHeader ? picture->offset : 0;
}

std::vector<uint8_t> BuildMPEG4CodecPrivate(CmByteSpan payload) {
    const CmByteSpan headers = payload.first(GetMPEG4HeaderLength(payload));
    return {headers.begin(), headers.end()};
}

}  // namespace

CmH265Strategy::CmH265Strategy(CmByteSpan firstPayload) : mCodecPrivate(BuildHEVCConfigurationRecord(firstPayload)) {}

SmFrameBytes CmH265Strategy::PrepareFrame(CmByteSpan payload, bool /*keyFrame*/) const {
    return {.pieces = SplitH265NalUnits(payload), .lengthPrefixed = true};
}

CmH264Strategy::CmH264Strategy(CmByteSpan firstPayload) : mCodecPrivate(BuildAVCConfigurationRecord(firstPayload)) {}

SmFrameBytes CmH264Strategy::PrepareFrame(CmByteSpan payload, bool /*keyFrame*/) const {
    return {.pieces = SplitH264NalUnits(payload), .lengthPrefixed = true};
}

CmMPEG4Strategy::CmMPEG4Strategy(CmByteSpan firstPayload) : mCodecPrivate(BuildMPEG4CodecPrivate(firstPayload)) {}

bool CmMPEG4Strategy::HasShortVideoHeader(CmByteSpan payload) {
    const auto picture = FindMPEG4Picture(payload);
    return picture && picture->hasShortHeader;
}

SmFrameBytes CmMPEG4Strategy::PrepareFrame(CmByteSpan payload, bool keyFrame) const {
    // Only the lengths are compared. With private data of 5 bytes, a key frame whose VOP is at
    // offset 5 loses those bytes, and one with the VOP at 6 stays whole. If both lengths are 0,
    // nothing is cut.
    const bool repeatsHeaders = keyFrame && GetMPEG4HeaderLength(payload) == mCodecPrivate.size();
    return {{payload.subspan(repeatsHeaders ? mCodecPrivate.size() : 0)}};
}

}  // namespace NmToolkit
