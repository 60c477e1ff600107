#include "MediaProcessing/VideoCodecH264/Parser/VideoParserH264Implementation.h"

#include <string>
#include <utility>

namespace NmMediaProcessing {

using Type = SmH264UnitType;

void CmVideoParserH264Implementation::SetOptions(const SmH264ParserOptions& options) {
    mOptions = options;
    mState.SetOptions(options);
}

bool CmVideoParserH264Implementation::ParseNALUnit(ImVideoParserDataSource& source, Result& result) {
    result.parsedUnit.reset();
    result.isParsed = false;
    SetWorkData(source);
    if (!ParseNALAnnexBData()) return false;
    ReadBit();  // forbidden_zero_bit
    mNalRefIdc = ReadBits(2);
    mUnitType = ReadBits(5);
    if (!mState.AcceptUnitType(mUnitType)) return false;
    if (mUnitType != Type::EndOfSequence && mUnitType != Type::EndOfStream)
        SetReadLimit(FindLastSetBit(GetLastBitIndex()));
    result.isParsed = ParseContent(result);
    return result.isParsed;
}

// Skips leading zero bytes and the start code.
bool CmVideoParserH264Implementation::ParseNALAnnexBData() {
    std::uint64_t zeros = 0;
    std::uint32_t byte = 0;
    while ((byte = ReadBits(8)) == 0) ++zeros;
    if (zeros < 2 || byte != 1) {
        if (mOptions.checkLevel == SmH264CheckLevel::Tolerant) return false;
        NM_THROW(CmVideoParserError, "Annex B not correct or not present", CmVideoParserErrorCode::UnitTooShort);
    }
    mState.SetLongStartCode(zeros > 2);
    return true;
}

template <class Unit>
bool CmVideoParserH264Implementation::ParseAs(Result& result) {
    Unit unit;
    unit.nal_unit_type = mUnitType;
    unit.nal_ref_idc = mNalRefIdc;
    if (!ParseAndPlace(unit, result)) return false;
    if (mOptions.keepParsedUnit) result.parsedUnit = std::make_unique<Unit>(std::move(unit));
    return true;
}

bool CmVideoParserH264Implementation::ParseContent(Result& result) {
    switch (mUnitType) {
        case Type::Unspecified:
            return ParseAs<CmParsedVideoStreamUnitH264Unspecified>(result);
        case Type::Slice:
        case Type::IdrSlice:
        case Type::AuxiliarySlice:
            return ParseAs<CmParsedVideoStreamUnitH264SliceLayerWithoutPartitioning>(result);
        case Type::PartitionA:
            return ParseAs<CmParsedVideoStreamUnitH264SliceDataPartitionA>(result);
        case Type::PartitionB:
            return ParseAs<CmParsedVideoStreamUnitH264SliceDataPartitionB>(result);
        case Type::PartitionC:
            return ParseAs<CmParsedVideoStreamUnitH264SliceDataPartitionC>(result);
        case Type::SEI:
            return ParseAs<CmParsedVideoStreamUnitH264SupplementalEnhancementInformation>(result);
        case Type::SPS:
            return ParseAs<Sps>(result);
        case Type::PPS:
            return ParseAs<Pps>(result);
        case Type::AccessUnitDelimiter:
            return ParseAs<CmParsedVideoStreamUnitH264AccessUnitDelimiter>(result);
        case Type::EndOfSequence:
            return ParseAs<CmParsedVideoStreamUnitH264EndOfSequence>(result);
        case Type::EndOfStream:
            return ParseAs<CmParsedVideoStreamUnitH264EndOfStream>(result);
        case Type::FillerData:
            return ParseAs<CmParsedVideoStreamUnitH264FillerData>(result);
        case Type::SPSExtension:
            return ParseAs<CmParsedVideoStreamUnitH264SequenceParameterSetExtension>(result);
        default:
            return mUnitType <= Type::LastReserved && ParseAs<CmParsedVideoStreamUnitH264Reserved>(result);
    }
}

bool CmVideoParserH264Implementation::ParseAndPlace(CmParsedVideoStreamUnitH264SliceLayerWithoutPartitioning& slice,
                                                    Result& result) {
    if (!ParseSliceHeader(slice.sliceHeader, result)) return false;
    if (mUnitType == Type::AuxiliarySlice) return mState.SetOtherInState(mUnitType, result);
    result.referencedParameterSetId = static_cast<std::int32_t>(slice.sliceHeader.pic_parameter_set_id);
    result.unitLevel = SmH264UnitLevel::Slice;
    if (!mState.SetSLWPInState(slice, result)) return false;
    if (mOptions.computePictureSize) {
        const Sps& sps = mState.GetActiveSPS();
        result.pictureSize = SmH264PictureSize{sps.width, sps.height};
    }
    return true;
}

bool CmVideoParserH264Implementation::ParseAndPlace(CmParsedVideoStreamUnitH264SliceDataPartitionA& partition,
                                                    Result& result) {
    if (!ParseSliceHeader(partition.sliceHeader, result)) return false;
    partition.slice_id = ReadUE();
    result.referencedParameterSetId = static_cast<std::int32_t>(partition.sliceHeader.pic_parameter_set_id);
    result.unitLevel = SmH264UnitLevel::Slice;
    return mState.SetSDPAInState(partition, result);
}

bool CmVideoParserH264Implementation::ParseAndPlace(CmParsedVideoStreamUnitH264SliceDataPartitionB& partition,
                                                    Result& result) {
    partition.slice_id = ReadUE();
    if (mState.GetActivePPS().redundant_pic_cnt_present_flag) partition.redundant_pic_cnt = ReadUE();
    return mState.SetSDPBCInState(mUnitType, result);
}

bool CmVideoParserH264Implementation::ParseAndPlace(CmParsedVideoStreamUnitH264SliceDataPartitionC& partition,
                                                    Result& result) {
    partition.slice_id = ReadUE();
    if (mState.GetActivePPS().redundant_pic_cnt_present_flag) partition.redundant_pic_cnt = ReadUE();
    return mState.SetSDPBCInState(mUnitType, result);
}

bool CmVideoParserH264Implementation::ParseAndPlace(CmParsedVideoStreamUnitH264SupplementalEnhancementInformation& sei,
                                                    Result& result) {
    return ParseSEIRBSP(sei, result) && mState.SetSEIInState(result);
}

bool CmVideoParserH264Implementation::ParseAndPlace(Sps& sps, Result& result) {
    ParseSequenceParametersSetRBSP(sps, result);
    result.parameterSetId = static_cast<std::int32_t>(sps.seq_parameter_set_id);
    result.parameterSetKind = SmH264ParameterSetKind::Sequence;
    result.unitLevel = SmH264UnitLevel::Sequence;
    return mState.SetSPSInState(sps, result);
}

bool CmVideoParserH264Implementation::ParseAndPlace(Pps& pps, Result& result) {
    ParsePictureParametersSetRBSP(pps);
    result.parameterSetId = static_cast<std::int32_t>(pps.pic_parameter_set_id);
    result.parameterSetKind = SmH264ParameterSetKind::Picture;
    result.referencedParameterSetId = static_cast<std::int32_t>(pps.seq_parameter_set_id);
    result.unitLevel = SmH264UnitLevel::Picture;
    return mState.SetPPSInState(pps, result);
}

bool CmVideoParserH264Implementation::ParseAndPlace(CmParsedVideoStreamUnitH264SequenceParameterSetExtension& extension,
                                                    Result& result) {
    ParseSequenceParametersSetExtensionRBSP(extension);
    result.referencedParameterSetId = static_cast<std::int32_t>(extension.seq_parameter_set_id);
    return mState.SetOtherInState(mUnitType, result);
}

bool CmVideoParserH264Implementation::ParseAndPlace(CmParsedVideoStreamUnitH264AccessUnitDelimiter& delimiter,
                                                    Result& result) {
    delimiter.primary_pic_type = ReadBits(3);
    return mState.SetAUDInState(result);
}

bool CmVideoParserH264Implementation::ParseAndPlace(CmParsedVideoStreamUnitH264WithoutContent&, Result& result) {
    if (mUnitType == Type::EndOfSequence) return mState.SetEOSeqInState(result);
    if (mUnitType == Type::EndOfStream) return mState.SetEOStreamInState(result);
    return mState.SetOtherInState(mUnitType, result);
}

void CmVideoParserH264Implementation::CheckRange(std::int64_t value, std::int64_t smallest, std::int64_t largest,
                                                 const char* name) const {
    if (IsOutOfRange(value, smallest, largest))
        NM_THROW(CmVideoParserError, std::string(name) + " out of legal range", CmVideoParserErrorCode::IllegalValue);
}

std::uint32_t CmVideoParserH264Implementation::ReadCheckedUE(std::uint32_t largest, const char* name) {
    const std::uint32_t value = ReadUE();
    CheckRange(value, 0, largest, name);
    return value;
}

std::int32_t CmVideoParserH264Implementation::ReadCheckedSE(std::int32_t smallest, std::int32_t largest,
                                                            const char* name) {
    const std::int32_t value = ReadSE();
    CheckRange(value, smallest, largest, name);
    return value;
}

}  // namespace NmMediaProcessing
