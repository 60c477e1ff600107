/*
 * Reads H.265 units bit by bit and links slices to their SPS. CmH265UnitReader does the reading
 * for both the parser and the unit lists: it passes over a start code, reads the two header bytes
 * and then branches on the unit type. The fields must be read strictly in stream order, because
 * each one begins where the last one ended. CmH265ParameterSets keeps the results by ID, so that a
 * slice leads through its PPS to an SPS.
 */
#include "MediaProcessing/VideoCodecH265/VideoParserH265.h"

#include <algorithm>

#include "MediaProcessing/VideoCodecCommon/ChromaFormat.h"
#include "MediaProcessing/VideoCodecCommon/ReaderUtility.h"
#include "Primitives/BitStream/StartCode.h"

namespace NmMediaProcessing {
namespace {

using namespace NmBitStream;

constexpr std::uint64_t HeaderLength = 2;
// Also the least size for a unit given without a start code.
constexpr std::uint64_t SmallestUnit = StartCodeLength + HeaderLength;

}  // namespace

// Reads one unit into a result.
class CmH265UnitReader : private CmReaderUtility {
public:
    explicit CmH265UnitReader(CmH265VideoParserResult& result) : mResult(result) {}

    // H.265 section 7.3.1.
    void Read(ImVideoParserDataSource& source) {
        // Units that are too short or have a bad header return early and stay invalid; they do not
        // throw.
        if (source.GetSize() < SmallestUnit) return;
        SetWorkData(source);
        const bool hasStartCode = SkipStartCode();
        if (GetBitsBeforeLimit() < std::int64_t{8 * HeaderLength}) return;
        if (ReadBit()) return;  // forbidden_zero_bit
        const auto type = mResult.mNalUnitType = static_cast<std::uint8_t>(ReadBits(6));
        mResult.mNuhLayerId = ReadBits(6);
        SkipBits(3);  // nuh_temporal_id_plus1
        // IsKeyPicture works on the type stored just above. Units of types without a branch here,
        // such as delimiters, are valid with their header alone.
        if (type <= SmH265UnitType::LastNonKeySlice || mResult.IsKeyPicture())
            ReadSliceSegmentHeader();
        else if (type == SmH265UnitType::VPS)
            ReadVideoParameterSet();
        else if (type == SmH265UnitType::SPS)
            ReadSequenceParameterSet();
        else if (type == SmH265UnitType::PPS)
            ReadPictureParameterSet();
        // Set last, so that a payload read that throws leaves the result invalid.
        mResult.mIsValid = true;
        if (hasStartCode) return;
        // resize fills with zeros, so the prefix becomes 0 0 0 1 for parameter sets and 0 0 1 for
        // others.
        mResult.mStartCodePrefix.resize(mResult.IsParameterSet() ? StartCodeLength + 1 : StartCodeLength);
        mResult.mStartCodePrefix.back() = 1;
    }

private:
    // Leaves the reader unchanged if there is no start code, because a NAL header can begin with a zero byte too.
    bool SkipStartCode() {
        CmReaderUtility ahead = *this;
        // Drops zero bytes until the next 24 bits are 0 0 1. It gives up at another byte, or once
        // dropping one more would leave no room for a start code and a header. For 0 1 C0 7 7 7 7
        // it drops the 0, meets the 1 and fails, and the caller reads the header from the 0.
        while (ahead.PeekBits(24) != 1)
            if (ahead.GetBitsBeforeLimit() <= std::int64_t{8 * SmallestUnit} || ahead.ReadBits(8) != 0) return false;
        ahead.SkipBits(24);
        CmReaderUtility::operator=(ahead);
        return true;
    }

    // H.265 section 7.3.6.1.
    void ReadSliceSegmentHeader() {
        mResult.mDependentSliceState = ReadBit() ? SmH265SliceState::FirstSegment : SmH265SliceState::LaterSegment;
        if (mResult.IsKeyPicture()) SkipBits(1);  // no_output_of_prior_pics_flag
        mResult.mSlicePpsId = ReadUE();
    }

    // H.265 section 7.3.2.1.
    void ReadVideoParameterSet() {
        mResult.mParameterSetId = ReadBits(4);
        SkipBits(2 + 6);  // The two base layer flags and vps_max_layers_minus1.
        const std::uint32_t lastSubLayer = mResult.mMaxSubLayersMinus1 = ReadBits(3);
        mResult.mTemporalIdNestingFlag = ReadBit();
        SkipBits(16);  // vps_reserved_0xffff_16bits
        ReadProfileTierLevel();
        const bool describesEverySubLayer = ReadBit();
        // Without the flag, only one set of values is sent, for the highest sub-layer. With
        // lastSubLayer 2, the loop runs three times if the flag is set and once if not.
        for (std::uint32_t i = describesEverySubLayer ? 0 : lastSubLayer; i <= lastSubLayer; ++i) {
            mResult.mMaxDecPicBuffering = std::max(mResult.mMaxDecPicBuffering, ReadUE() + 1);
            ReadUE();  // vps_max_num_reorder_pics
            ReadUE();  // vps_max_latency_increase_plus1
        }
    }

    // H.265 section 7.3.2.3.1.
    void ReadPictureParameterSet() {
        mResult.mParameterSetId = ReadUE();
        mResult.mSpsId = ReadUE();
    }

    // H.265 sections 7.3.2.2.1 and F.7.3.2.2.1.
    void ReadSequenceParameterSet() {
        constexpr std::uint32_t multiLayerMarker = 7;
        mResult.mParameterSetId = ReadBits(4);
        mResult.mMaxSubLayersMinus1 = ReadBits(3);
        // Outside the base layer, a 7 here marks a short form that has neither profile nor size,
        // so those fields keep their initial values.
        if (mResult.mNuhLayerId != 0 && mResult.mMaxSubLayersMinus1 == multiLayerMarker) {
            mResult.mSpsId = ReadUE();
            if (ReadBit()) SkipBits(8);  // update_rep_format_flag, sps_rep_format_idx
            return;
        }
        mResult.mTemporalIdNestingFlag = ReadBit();
        ReadProfileTierLevel();
        mResult.mSpsId = ReadUE();
        const std::uint32_t chroma = mResult.mChromaFormatIdc = ReadUE();
        if (chroma == SmChromaFormat::YCbCr444) SkipBits(1);  // separate_colour_plane_flag
        // Signed and wider than the fields, so that an oversized window gives a negative size
        // instead of wrapping around.
        std::int64_t width = ReadUE();
        std::int64_t height = ReadUE();
        if (ReadBit()) {  // conformance_window_flag
            // The offsets count chroma samples, in the order left, right, top, bottom. In 4:2:0, a
            // height of 1088 with a bottom offset of 4 becomes 1088 - 2 * 4 = 1080.
            for (int side = 0; side < 2; ++side) width -= SmChromaFormat::SubWidthC(chroma) * ReadUE();
            for (int side = 0; side < 2; ++side) height -= SmChromaFormat::SubHeightC(chroma) * ReadUE();
        }
        // Both sizes are set or neither. A width of 64 less 2 * 33 is -2, so the height stays zero
        // too.
        if (width > 0 && height > 0) {
            mResult.mWidth = static_cast<std::uint32_t>(width);
            mResult.mHeight = static_cast<std::uint32_t>(height);
        }
        mResult.mBitDepthLumaMinus8 = ReadUE();
        mResult.mBitDepthChromaMinus8 = ReadUE();
    }

    // H.265 section 7.3.3.
    void ReadProfileTierLevel() {
        mResult.mGeneralProfileSpace = ReadBits(2);
        mResult.mGeneralTierFlag = ReadBit();
        mResult.mGeneralProfileIdc = ReadBits(5);
        mResult.mGeneralProfileCompatibilityFlags = ReadBits(32);
        mResult.mGeneralProgressiveSourceFlag = ReadBit();
        mResult.mGeneralInterlacedSourceFlag = ReadBit();
        mResult.mGeneralNonPackedConstraintFlag = ReadBit();
        mResult.mGeneralFrameOnlyConstraintFlag = ReadBit();
        // The 43 bits come in two reads: the first 32 go to bits 42 to 11, the rest to bits 10 to
        // 0.
        mResult.mGeneralReservedBits = std::uint64_t{ReadBits(32)} << 11;
        mResult.mGeneralReservedBits |= ReadBits(11);
        mResult.mGeneralInbldFlag = ReadBit();
        mResult.mGeneralLevelIdc = static_cast<std::uint8_t>(ReadBits(8));

        // The caller must have read this count before, as it decides how many bits follow.
        const std::uint32_t subLayers = mResult.mMaxSubLayersMinus1;
        if (subLayers == 0) return;
        constexpr std::uint64_t profileBits = 88, levelBits = 8;
        // The flags of all sub-layers come before their data, so the lengths are summed up and
        // skipped at once. For two sub-layers, of which one has a profile and both have a level,
        // that is 12 + 88 + 2 * 8 = 116 bits.
        std::uint64_t skipped = 2 * (8 - subLayers);  // reserved_zero_2bits
        for (std::uint32_t i = 0; i < subLayers; ++i) {
            if (ReadBit()) skipped += profileBits;
            if (ReadBit()) skipped += levelBits;
        }
        SkipBits(skipped);
    }

    CmH265VideoParserResult& mResult;
};

std::shared_ptr<CmH265VideoParserResult> CmVideoParserH265::Parse(ImVideoParserDataSource& source) {
    auto result = std::make_shared<CmH265VideoParserResult>();
    CmH265UnitReader(*result).Read(source);
    return result;
}

void CmH265ParameterSets::Add(const std::shared_ptr<const CmH265VideoParserResult>& unit) {
    const std::uint32_t spsId = unit->GetSpsId();
    // Units other than SPS and PPS carry NoId here, so this one check drops them together with IDs
    // out of range.
    if (spsId >= mSequenceSets.size()) return;
    if (unit->GetNalUnitType() == SmH265UnitType::SPS)
        mSequenceSets[spsId] = unit;
    else if (unit->GetParameterSetId() < mSpsIdOfPictureSet.size())
        mSpsIdOfPictureSet[unit->GetParameterSetId()] = spsId;
}

std::shared_ptr<const CmH265VideoParserResult> CmH265ParameterSets::FindSps(
    const CmH265VideoParserResult& slice) const {
    const std::uint32_t ppsId = slice.GetSlicePpsId();
    // A PPS is kept only as the ID of its SPS, so an SPS sent again under that ID takes effect
    // without a new PPS. Entries that no PPS has set lead to SPS 0.
    return ppsId < mSpsIdOfPictureSet.size() ? mSequenceSets[mSpsIdOfPictureSet[ppsId]] : nullptr;
}

std::vector<SmH265NalUnit> FindH265NalUnitsWithStartCodes(const std::uint8_t* data, std::uint64_t size) {
    std::vector<SmH265NalUnit> units;
    if (data == nullptr) return units;
    for (SmAnnexBUnit unit; (unit = FindAnnexBUnit({data, size}, unit.offset + unit.size)).size != 0;) {
        // The search still moves on, because the next one starts from the end of this unit.
        if (unit.size < SmallestUnit) continue;
        CmVideoParserDataSourceBufferSpan source(data + unit.offset, unit.size);
        CmH265VideoParserResult result;
        CmH265UnitReader(result).Read(source);
        units.push_back({unit.offset, unit.size, result.GetNalUnitType()});
    }
    return units;
}

std::vector<SmH265NalUnit> FindH265NalUnits(const std::uint8_t* data, std::uint64_t size) {
    std::vector<SmH265NalUnit> units = FindH265NalUnitsWithStartCodes(data, size);
    for (SmH265NalUnit& unit : units) {
        // The third byte is 1 in a three-byte start code and 0 in a four-byte one. A unit at 4
        // with length 6 and four such bytes becomes 8 with length 2.
        const std::uint64_t startCodeLength = data[unit.offset + 2] != 0 ? StartCodeLength : StartCodeLength + 1;
        unit.offset += startCodeLength;
        unit.length -= startCodeLength;
    }
    return units;
}

}  // namespace NmMediaProcessing
