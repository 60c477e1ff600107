#include "MediaProcessing/VideoCodecH264/Parser/VideoParserH264StateHolder.h"

#include <tuple>

namespace NmMediaProcessing {
namespace {

using Code = CmVideoParserErrorCode;
using Start = SmH264UnitStartState;
using Type = SmH264UnitType;

bool IsSamePicture(const SmH264SliceHeader& current, const SmH264SliceHeader& previous) {
    const auto identity = [](const SmH264SliceHeader& h) {
        return std::tie(h.pic_parameter_set_id, h.frame_num, h.field_pic_flag, h.bottom_field_flag, h.idr_pic_id,
                        h.pic_order_cnt_lsb, h.delta_pic_order_cnt_bottom, h.delta_pic_order_cnt, h.sp_for_switch_flag,
                        h.slice_group_change_cycle);
    };
    return identity(current) == identity(previous);
}

}  // namespace

bool CmVideoParserH264StateHolder::AcceptUnitType(std::uint32_t unitType) {
    const bool isRepeated = unitType == mStream.lastSeenUnitType;
    mStream.lastSeenUnitType = unitType;
    return !isRepeated || unitType != Type::AccessUnitDelimiter;
}

auto CmVideoParserH264StateHolder::GetActiveSPS() const -> const Sps& {
    if (mStream.activeSpsId >= mSps.size())
        NM_THROW(CmVideoParserError, "Attempt to get SPS with ID out of legal range", Code::IllegalValue);
    if (!mSps[mStream.activeSpsId])
        NM_THROW(CmVideoParserError, "Attempt to get SPS with ID that is not known by the parser", Code::IllegalValue);
    return *mSps[mStream.activeSpsId];
}

auto CmVideoParserH264StateHolder::GetActivePPS() const -> const Pps& {
    if (mStream.activePpsId >= mPps.size())
        NM_THROW(CmVideoParserError, "Attempt to get PPS with ID out of legal range", Code::IllegalValue);
    if (!mPps[mStream.activePpsId])
        NM_THROW(CmVideoParserError, "Attempt to get PPS with ID that is not known by the parser", Code::IllegalValue);
    return *mPps[mStream.activePpsId];
}

bool CmVideoParserH264StateHolder::SetActiveSPS(std::uint32_t id, std::uint32_t unitType) {
    if (id >= mSps.size()) {
        if (mCheckLevel == SmH264CheckLevel::Tolerant) return false;
        NM_THROW(CmVideoParserError, "Attempt to set SPS with ID out of legal range", Code::IllegalValue);
    }
    if (unitType != Type::IdrSlice && unitType != Type::SEI && HasActiveSPS()) return false;
    mStream.activeSpsId = id;
    return true;
}

bool CmVideoParserH264StateHolder::SetActivePPS(std::uint32_t id, std::uint32_t unitType) {
    if (id >= mPps.size())
        NM_THROW(CmVideoParserError, "Attempt to get PPS with ID out of legal range", Code::IllegalValue);
    if (!mPps[id]) {
        if (mCheckLevel == SmH264CheckLevel::Tolerant) return false;
        NM_THROW(CmVideoParserError,
                 "Attempt to set a PPS active that doesnt exists. Either the read value is bad or a PPS has been lost",
                 Code::IllegalValue);
    }
    // This also applies to the active PPS, which may have been replaced by one that refers to another SPS.
    const std::uint32_t spsId = mPps[id]->seq_parameter_set_id;
    if (spsId != mStream.activeSpsId && !SetActiveSPS(spsId, unitType)) return false;
    mStream.activePpsId = id;
    return true;
}

bool CmVideoParserH264StateHolder::SetSLWPInState(const CmParsedVideoStreamUnitH264SliceLayerWithoutPartitioning& slice,
                                                  Result& result) {
    const SmH264SliceHeader& header = slice.sliceHeader;
    const bool isIdr = slice.nal_unit_type == Type::IdrSlice;
    const bool continuesPicture = FollowsSlice() && ContinuesPicture(header, slice.nal_ref_idc);
    if (!continuesPicture && !isIdr && mCheckLevel == SmH264CheckLevel::Strict && header.field_pic_flag &&
        mStream.previousSlice.field_pic_flag && header.bottom_field_flag == mStream.previousSlice.bottom_field_flag)
        NM_THROW(CmVideoParserError,
                 "The H.264 NAL-unit parser does not support two consecutive fields with the same parity. This could "
                 "occur as a result of packet loss or due to picture reordering",
                 Code::UnsupportedFeature);
    mStream.previousSlice = header;
    result.hasPicture = true;
    const bool continues = continuesPicture || FollowsOpeningParameterSet() || FollowsSEIOrDelimiter();
    if (!PlaceAndCheckStartCode(slice.nal_unit_type, continues, result)) return false;
    result.isKeyPicture = isIdr;
    mStream.lastNalRefIdc = slice.nal_ref_idc;
    return true;
}

bool CmVideoParserH264StateHolder::SetSDPAInState(const CmParsedVideoStreamUnitH264SliceDataPartitionA& partition,
                                                  Result& result) {
    const bool continues = FollowsSEIOrDelimiter() || (mStream.lastPlacedUnitType == Type::PartitionA &&
                                                       ContinuesPicture(partition.sliceHeader, partition.nal_ref_idc));
    mStream.previousSlice = partition.sliceHeader;
    result.hasPicture = true;
    return PlaceAndCheckStartCode(Type::PartitionA, continues, result);
}

bool CmVideoParserH264StateHolder::SetSDPBCInState(std::uint32_t unitType, Result& result) {
    result.hasPicture = true;
    result.unitStartState = Start::ContinuesAccessUnit;
    Remember(unitType, result);
    return true;
}

bool CmVideoParserH264StateHolder::SetSPSInState(const Sps& sps, Result& result) {
    if (!PlaceParameterSet(result)) return false;
    if (sps.seq_parameter_set_id >= mSps.size())
        NM_THROW(CmVideoParserError, "SPS-ID out of legal range", Code::IllegalValue);
    mSps[sps.seq_parameter_set_id] = std::make_unique<Sps>(sps);
    Remember(Type::SPS, result);
    return true;
}

bool CmVideoParserH264StateHolder::SetPPSInState(const Pps& pps, Result& result) {
    if (!PlaceParameterSet(result)) return false;
    if (pps.pic_parameter_set_id >= mPps.size())
        NM_THROW(CmVideoParserError, "PicParameterSetId out of legal range", Code::IllegalValue);
    mPps[pps.pic_parameter_set_id] = std::make_unique<Pps>(pps);
    Remember(Type::PPS, result);
    return true;
}

bool CmVideoParserH264StateHolder::SetAUDInState(Result& result) {
    if (FollowsSEIOrDelimiter()) {
        if (mCheckLevel == SmH264CheckLevel::Tolerant) return false;
        NM_THROW(CmVideoParserError, "No primary coded picture in previous access unit", Code::IllegalUnitOrder);
    }
    // Some cameras send their parameter sets before the delimiter.
    return PlaceAndCheckStartCode(Type::AccessUnitDelimiter, FollowsOpeningParameterSet(), result);
}

bool CmVideoParserH264StateHolder::SetSEIInState(Result& result) {
    return PlaceAndCheckStartCode(Type::SEI, FollowsSEIOrDelimiter() || FollowsOpeningParameterSet(), result);
}

bool CmVideoParserH264StateHolder::SetEOSeqInState(Result& result) {
    return PlaceEnd(Type::EndOfSequence, FollowsSlice(), result);
}

bool CmVideoParserH264StateHolder::SetEOStreamInState(Result& result) {
    return PlaceEnd(Type::EndOfStream, !FollowsSEIOrDelimiter(), result);
}

// These units are not remembered, so the next unit is placed as if they were not there.
bool CmVideoParserH264StateHolder::SetOtherInState(std::uint32_t unitType, Result& result) const {
    const bool precedesPicture = unitType >= Type::Prefix && unitType <= Type::LastBeforePicture;
    const bool isUndecided =
        mStream.lastStartState == Start::MayBeginAccessUnit || (precedesPicture && mStream.lastHadPicture);
    result.unitStartState = isUndecided ? Start::MayBeginAccessUnit : Start::ContinuesAccessUnit;
    return true;
}

bool CmVideoParserH264StateHolder::FollowsSlice() const {
    return mStream.lastPlacedUnitType == Type::Slice || mStream.lastPlacedUnitType == Type::IdrSlice;
}

bool CmVideoParserH264StateHolder::FollowsSEIOrDelimiter() const {
    return mStream.lastPlacedUnitType == Type::SEI || mStream.lastPlacedUnitType == Type::AccessUnitDelimiter;
}

// True after a parameter set that is known to belong to an access unit whose picture is still to come.
bool CmVideoParserH264StateHolder::FollowsOpeningParameterSet() const {
    return (mStream.lastPlacedUnitType == Type::SPS || mStream.lastPlacedUnitType == Type::PPS) &&
           mStream.lastStartState != Start::MayBeginAccessUnit;
}

bool CmVideoParserH264StateHolder::ContinuesPicture(const SmH264SliceHeader& header, std::uint32_t nalRefIdc) const {
    if (header.redundant_pic_cnt != 0) return true;
    const bool hasSameReferenceUse =
        mStream.lastNalRefIdc == SmH264Unset::Field || (mStream.lastNalRefIdc == 0) == (nalRefIdc == 0);
    return hasSameReferenceUse && IsSamePicture(header, mStream.previousSlice);
}

// Parameter sets and the first unit of an access unit need a four-byte start code (H.264 section B.1.2).
bool CmVideoParserH264StateHolder::AcceptStartCode(Result& result) const {
    if (mStream.longStartCode) return true;
    if (mCheckLevel != SmH264CheckLevel::Tolerant) return false;
    result.toleratedDeviation = true;
    return true;
}

bool CmVideoParserH264StateHolder::PlaceParameterSet(Result& result) const {
    result.isParameterSet = true;
    if (mStream.lastStartState == Start::NothingPlaced)
        result.unitStartState = Start::BeginsAccessUnit;
    else if (FollowsSEIOrDelimiter() || FollowsOpeningParameterSet())
        result.unitStartState = Start::ContinuesAccessUnit;
    else
        result.unitStartState = Start::MayBeginAccessUnit;
    return AcceptStartCode(result);
}

bool CmVideoParserH264StateHolder::PlaceAndCheckStartCode(std::uint32_t unitType, bool continuesAccessUnit,
                                                          Result& result) {
    result.unitStartState = continuesAccessUnit ? Start::ContinuesAccessUnit : Start::BeginsAccessUnit;
    const bool isFirstUnit = !continuesAccessUnit && mStream.lastStartState != Start::MayBeginAccessUnit;
    if (isFirstUnit && !AcceptStartCode(result)) return false;
    Remember(unitType, result);
    return true;
}

bool CmVideoParserH264StateHolder::PlaceEnd(std::uint32_t unitType, bool isLegal, Result& result) {
    if (!isLegal)
        NM_THROW(CmVideoParserError,
                 "End of sequence at illegal position, or no primary coded picture in previous access unit",
                 Code::IllegalUnitOrder);
    result.unitStartState = Start::ContinuesAccessUnit;
    Remember(unitType, result);
    return true;
}

void CmVideoParserH264StateHolder::Remember(std::uint32_t unitType, const Result& result) {
    mStream.lastPlacedUnitType = unitType;
    mStream.lastStartState = result.unitStartState;
    mStream.lastHadPicture = result.hasPicture;
}

}  // namespace NmMediaProcessing
