/*
 * Resets parsed H.264 parameter sets and answers questions that depend on several of their fields.
 * Each Reset goes through one template, which builds a default unit, carries over the header
 * fields and the listed members, and moves the result back. The checks only read fields, so these
 * must be filled in first.
 */
#include "MediaProcessing/VideoCodecH264/ParameterSets.h"

#include <limits>
#include <utility>

#include "MediaProcessing/VideoCodecCommon/VideoParserError.h"

namespace NmMediaProcessing {
namespace {

// Replaces `unit` with a new one, but keeps the NAL header fields and the given members.
template <class Unit>
void ResetExcept(Unit& unit, auto... kept) {
    Unit fresh;
    fresh.nal_unit_type = unit.nal_unit_type;
    fresh.nal_ref_idc = unit.nal_ref_idc;
    ((fresh.*kept = std::move(unit.*kept)), ...);
    // A member that is not listed returns to its initializer, so a newly added one is reset unless
    // its Reset names it.
    unit = std::move(fresh);
}

}  // namespace

void CmParsedVideoStreamUnitH264SequenceParameterSet::Reset() {
    using Sps = CmParsedVideoStreamUnitH264SequenceParameterSet;
    ResetExcept(*this, &Sps::scalingLists4x4, &Sps::scalingLists8x8, &Sps::offset_for_ref_frame, &Sps::vui);
}

bool CmParsedVideoStreamUnitH264SequenceParameterSet::UsesHigh444Syntax() const {
    constexpr std::uint32_t withdrawnHigh444Profile = 144;
    return chroma_format_idc == SmChromaFormat::YCbCr444 && profile_idc != withdrawnHigh444Profile;
}

void CmParsedVideoStreamUnitH264SequenceParameterSetExtension::Reset() { ResetExcept(*this); }

void CmParsedVideoStreamUnitH264PictureParameterSet::Reset() {
    using Pps = CmParsedVideoStreamUnitH264PictureParameterSet;
    ResetExcept(*this, &Pps::run_length_minus1, &Pps::top_left, &Pps::bottom_right, &Pps::slice_group_id,
                &Pps::pic_scaling_list_present_flag, &Pps::scalingLists4x4, &Pps::scalingLists8x8);
}

bool CmParsedVideoStreamUnitH264PictureParameterSet::HasChangingSliceGroups() const {
    // Covers map types 3 to 5. With a single slice group the type has no meaning, hence the first
    // test.
    return num_slice_groups_minus1 != 0 && slice_group_map_type >= SmH264SliceGroupMap::BoxOut &&
           slice_group_map_type <= SmH264SliceGroupMap::Wipe;
}

void CmParsedVideoStreamUnitH264PictureParameterSet::CheckSliceGroups() const {
    constexpr std::uint32_t mostSliceGroups = 8;
    // The field is one less than the count, so 7 is the largest legal value.
    if (num_slice_groups_minus1 >= mostSliceGroups)
        NM_THROW(CmVideoParserError, "NumSliceGroupsMinus1 out of legal range", CmVideoParserErrorCode::IllegalValue);
    if (slice_group_change_rate_minus1 == std::numeric_limits<std::uint32_t>::max())
        NM_THROW(CmVideoParserError, "SliceGroupChangeRateMinus1 out of legal range",
                 CmVideoParserErrorCode::IllegalValue);
}

std::uint64_t CmParsedVideoStreamUnitH264PictureParameterSet::GetScalingListCount() const {
    // Gives 6 without the 8x8 transform and 6 + 2 = 8 with it.
    return CmH264ScalingList4x4::ListsPerMatrix + (transform_8x8_mode_flag ? CmH264ScalingList8x8::ListsPerMatrix : 0);
}

}  // namespace NmMediaProcessing
