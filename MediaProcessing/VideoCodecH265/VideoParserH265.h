// Parses the header of an H.265 NAL unit and the first fields of parameter sets and slice segments: enough for the
// picture size, the profile and the decoder configuration records of container formats.
//
// The parser is stateless and thread-safe. A unit that ends inside one of these fields throws CmVideoParserError.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <vector>

#include "MediaProcessing/VideoCodecCommon/VideoParser.h"
#include "MediaProcessing/VideoCodecCommon/VideoParserDataSource.h"
#include "MediaProcessing/VideoCodecCommon/VideoParserError.h"

namespace NmMediaProcessing {

// Values of nal_unit_type (H.265 table 7-1).
struct SmH265UnitType {
    enum : std::uint8_t {
        LastNonKeySlice = 9,
        FirstKeySlice = 16,
        IdrWithLeadingPictures = 19,
        IdrWithoutLeadingPictures = 20,
        LastKeySlice = 21,
        VPS = 32,
        SPS = 33,
        PPS = 34,
        Unknown = 0xFF  // The header was not read.
    };
};

enum class SmH265SliceState : std::uint32_t { FirstSegment = 0, LaterSegment = 1, NotASlice = 2 };

// Fields that the unit does not have keep their initial values.
class CmH265VideoParserResult {
public:
    static constexpr std::uint32_t NoId = 0xFFFFFFFF;

    bool IsVcl() const { return mNalUnitType < SmH265UnitType::VPS; }
    bool IsParameterSet() const { return mNalUnitType >= SmH265UnitType::VPS && mNalUnitType <= SmH265UnitType::PPS; }
    bool IsIdr() const {
        return mNalUnitType == SmH265UnitType::IdrWithLeadingPictures ||
               mNalUnitType == SmH265UnitType::IdrWithoutLeadingPictures;
    }
    // True for all pictures at which decoding can start: IDR, CRA and BLA.
    bool IsKeyPicture() const {
        return mNalUnitType >= SmH265UnitType::FirstKeySlice && mNalUnitType <= SmH265UnitType::LastKeySlice;
    }

    std::uint8_t GetNalUnitType() const { return mNalUnitType; }
    std::uint32_t GetNuhLayerId() const { return mNuhLayerId; }
    SmH265SliceState GetDependentSliceState() const { return mDependentSliceState; }
    // True if the header and the payload were read.
    bool IsValid() const { return mIsValid; }
    // The ID of a VPS or a PPS. An SPS reports the ID of its VPS.
    std::uint32_t GetParameterSetId() const { return mParameterSetId; }
    std::uint32_t GetSlicePpsId() const { return mSlicePpsId; }
    // The ID of an SPS itself, or of the SPS to which a PPS refers.
    std::uint32_t GetSpsId() const { return mSpsId; }
    std::uint32_t GetMaxSubLayersMinus1() const { return mMaxSubLayersMinus1; }
    bool GetTemporalIdNestingFlag() const { return mTemporalIdNestingFlag; }
    std::uint32_t GetGeneralProfileSpace() const { return mGeneralProfileSpace; }
    bool GetGeneralTierFlag() const { return mGeneralTierFlag; }
    std::uint32_t GetGeneralProfileIdc() const { return mGeneralProfileIdc; }
    // In this field and in GetGeneralReservedBits, the first bit of the stream is the most significant.
    std::uint32_t GetGeneralProfileCompatibilityFlags() const { return mGeneralProfileCompatibilityFlags; }
    bool GetGeneralProgressiveSourceFlag() const { return mGeneralProgressiveSourceFlag; }
    bool GetGeneralInterlacedSourceFlag() const { return mGeneralInterlacedSourceFlag; }
    bool GetGeneralNonPackedConstraintFlag() const { return mGeneralNonPackedConstraintFlag; }
    bool GetGeneralFrameOnlyConstraintFlag() const { return mGeneralFrameOnlyConstraintFlag; }
    // The 43 constraint and reserved bits.
    std::uint64_t GetGeneralReservedBits() const { return mGeneralReservedBits; }
    bool GetGeneralInbldFlag() const { return mGeneralInbldFlag; }
    std::uint8_t GetGeneralLevelIdc() const { return mGeneralLevelIdc; }
    std::uint32_t GetChromaFormatIdc() const { return mChromaFormatIdc; }
    std::uint32_t GetBitDepthLumaMinus8() const { return mBitDepthLumaMinus8; }
    std::uint32_t GetBitDepthChromaMinus8() const { return mBitDepthChromaMinus8; }
    // The size inside the conformance window; zero if the window is empty.
    std::uint32_t GetWidth() const { return mWidth; }
    std::uint32_t GetHeight() const { return mHeight; }
    // One more than the largest vps_max_dec_pic_buffering_minus1.
    std::uint32_t GetMaxDecPicBuffering() const { return mMaxDecPicBuffering; }
    // The start code to put before a unit that was given without one; otherwise empty.
    const std::vector<std::uint8_t>& GetStartCodePrefix() const { return mStartCodePrefix; }

private:
    friend class CmH265UnitReader;

    std::uint8_t mNalUnitType = SmH265UnitType::Unknown;
    std::uint32_t mNuhLayerId = 0;
    SmH265SliceState mDependentSliceState = SmH265SliceState::NotASlice;
    bool mIsValid = false;
    std::uint32_t mParameterSetId = NoId;
    std::uint32_t mSlicePpsId = NoId;
    std::uint32_t mSpsId = NoId;
    std::uint32_t mMaxSubLayersMinus1 = 0;
    bool mTemporalIdNestingFlag = false;
    std::uint32_t mGeneralProfileSpace = 0;
    bool mGeneralTierFlag = false;
    std::uint32_t mGeneralProfileIdc = 0;
    std::uint32_t mGeneralProfileCompatibilityFlags = 0;
    bool mGeneralProgressiveSourceFlag = false;
    bool mGeneralInterlacedSourceFlag = false;
    bool mGeneralNonPackedConstraintFlag = false;
    bool mGeneralFrameOnlyConstraintFlag = false;
    std::uint64_t mGeneralReservedBits = 0;
    bool mGeneralInbldFlag = false;
    std::uint8_t mGeneralLevelIdc = 0;
    std::uint32_t mChromaFormatIdc = 0;
    std::uint32_t mBitDepthLumaMinus8 = 0;
    std::uint32_t mBitDepthChromaMinus8 = 0;
    std::uint32_t mWidth = 0;
    std::uint32_t mHeight = 0;
    std::uint32_t mMaxDecPicBuffering = 0;
    std::vector<std::uint8_t> mStartCodePrefix;
};

class ImH265VideoParser : public ImVideoParser {
public:
    // `source` holds one unit, with or without its start code. The result is never null; check IsValid.
    virtual std::shared_ptr<CmH265VideoParserResult> Parse(ImVideoParserDataSource& source) = 0;
};

class CmVideoParserH265 final : public ImH265VideoParser {
public:
    std::shared_ptr<CmH265VideoParserResult> Parse(ImVideoParserDataSource& source) override;
};

// Remembers parameter sets, because a key picture may come with several and uses only those that it names.
class CmH265ParameterSets {
public:
    // Takes the units of the base layer in the order of the stream. Those that are no parameter sets are ignored.
    void Add(const std::shared_ptr<const CmH265VideoParserResult>& unit);
    // Returns null if the SPS of the picture is unknown.
    std::shared_ptr<const CmH265VideoParserResult> FindSps(const CmH265VideoParserResult& slice) const;

private:
    std::array<std::shared_ptr<const CmH265VideoParserResult>, 16> mSequenceSets;
    std::array<std::uint32_t, 64> mSpsIdOfPictureSet{};
};

struct SmH265NalUnit {
    bool operator==(const SmH265NalUnit&) const = default;

    std::uint64_t offset = 0;
    std::uint64_t length = 0;
    std::uint8_t type = SmH265UnitType::Unknown;
};

// These list the units of an Annex B buffer. They leave out units that are too short to hold a header.
std::vector<SmH265NalUnit> FindH265NalUnitsWithStartCodes(const std::uint8_t* data, std::uint64_t size);
std::vector<SmH265NalUnit> FindH265NalUnits(const std::uint8_t* data, std::uint64_t size);

}  // namespace NmMediaProcessing
