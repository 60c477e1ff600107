// Sequence and picture parameter sets (H.264 sections 7.3.2.1, 7.3.2.2 and E.1).
//
// Lists grow as their entries are read, so a false count in the stream ends at the read limit.
#include <algorithm>
#include <array>

#include "MediaProcessing/VideoCodecCommon/VideoAnalyzer.h"
#include "MediaProcessing/VideoCodecH264/Parser/VideoParserH264Implementation.h"

namespace NmMediaProcessing {
namespace {

// Reads sequence parameter sets, their extension and picture parameter sets from the bit stream
// into the parsed units. The elements have no markers between them, so the order of the reads is
// the format itself, and flags read early decide which later reads take place. A sequence
// parameter set passes through the high profile fields, the picture order fields and an optional
// VUI with its HRD parameters before its picture size is derived. A picture parameter set consults
// the parser state for its sequence parameter set, but only to learn how many scaling lists
// follow.
constexpr std::int64_t MacroblockSize = 16;
constexpr std::uint32_t ExtendedSampleAspectRatio = 255;

bool HasHighProfileFields(std::uint32_t profile) {
    // The binary search needs this list in ascending order, so a new profile has to be inserted at
    // its sorted place. A profile missing here makes the parser skip ParseHighProfileFields and
    // take those bits for the elements that follow them.
    constexpr std::array<std::uint32_t, 14> profiles{44, 83, 86, 100, 110, 118, 122, 128, 134, 135, 138, 139, 144, 244};
    return std::binary_search(profiles.begin(), profiles.end(), profile);
}

void DeriveSize(CmParsedVideoStreamUnitH264SequenceParameterSet& sps) {
    sps.pictureSizeInMapUnits = (sps.pic_width_in_mbs_minus1 + 1) * (sps.pic_height_in_map_units_minus1 + 1);
    // With field coding a map unit covers two macroblock rows of the frame, so both the coded
    // height and the vertical cropping count double.
    const std::int64_t fields = sps.frame_mbs_only_flag ? 1 : 2;
    // Crop offsets are counted in chroma samples and are scaled to luma samples here. The sum is
    // made in 64 bits because two large 32-bit offsets would wrap around.
    const std::int64_t croppedColumns = SmChromaFormat::SubWidthC(sps.chroma_format_idc) *
                                        (std::int64_t{sps.frame_crop_left_offset} + sps.frame_crop_right_offset);
    const std::int64_t croppedRows = SmChromaFormat::SubHeightC(sps.chroma_format_idc) *
                                     (std::int64_t{sps.frame_crop_top_offset} + sps.frame_crop_bottom_offset);
    const std::int64_t width = MacroblockSize * (std::int64_t{sps.pic_width_in_mbs_minus1} + 1) - croppedColumns;
    // For 4:2:0 video with 68 map unit rows, frame coding and a bottom offset of 4, this gives 1 *
    // (16 * 68 - 2 * 4) = 1080. With field coding, 34 rows and an offset of 2, it gives 2 * (16 *
    // 34 - 2 * 2) = 1080 as well.
    const std::int64_t height =
        fields * (MacroblockSize * (std::int64_t{sps.pic_height_in_map_units_minus1} + 1) - croppedRows);
    // Cropping more than the picture holds makes a side negative, and the cast turns that into a
    // huge unsigned number for the check to judge. A rejected size raises no error: width and
    // height just keep the values they had.
    if (!SmVideoAnalysisResult{static_cast<std::uint64_t>(width), static_cast<std::uint64_t>(height)}.HasValidSize())
        return;
    sps.width = static_cast<std::uint32_t>(width);
    sps.height = static_cast<std::uint32_t>(height);
}

}  // namespace

void CmVideoParserH264Implementation::ParseScalingList(CmH264ScalingList& list) {
    // Entries are coded as differences from the previous one, starting from 8. A first difference
    // of 8 stores 16. If the second is -16, nextScale becomes 0, nothing more is read, and 16
    // fills the rest of the list.
    std::int64_t lastScale = 8, nextScale = 8;
    for (std::uint64_t j = 0; j < list.GetSize(); ++j) {
        if (nextScale != 0) {
            nextScale = (lastScale + ReadSE() + 256) % 256;
            // Only a zero at the very first entry selects the default matrix. The flag then stays
            // set, because a zero nextScale keeps this branch from running again, and the list
            // itself is filled with 8.
            list.SetUseDefaultScalingMatrixFlag(j == 0 && nextScale == 0);
        }
        if (nextScale != 0) lastScale = nextScale;
        list.SetValue(static_cast<std::uint32_t>(lastScale), j);
    }
}

// Reads one flag, and the list that it announces, for each entry of `present`.
template <class ParameterSet, class Flags>
void CmVideoParserH264Implementation::ParseScalingMatrix(ParameterSet& set, Flags& present, bool hasChroma8x8Lists) {
    // `present` covers the 4x4 lists first and then the 8x8 lists, so its size decides how many
    // flags are read. With six small lists, entry 7 belongs to scalingLists8x8[1]. The caller must
    // have sized `present` before the call.
    constexpr std::uint64_t smallLists = CmH264ScalingList4x4::ListsPerMatrix;
    set.scalingLists4x4.resize(smallLists);
    set.scalingLists8x8.resize(CmH264ScalingList8x8::ListsPerMatrix);
    for (std::size_t i = 0; i < present.size(); ++i) {
        present[i] = ReadBit();
        // A list that is not announced takes no bits beyond its flag and is left as the resize
        // above provides it.
        if (!present[i]) continue;
        if (i < smallLists)
            ParseScalingList(set.scalingLists4x4[i]);
        else
            ParseScalingList(set.scalingLists8x8[i - smallLists]);
    }
    if (!hasChroma8x8Lists) return;
    // The four further 8x8 lists of the High 4:4:4 syntax are not kept, but they must still be
    // read, since the next element starts right behind them.
    CmH264ScalingList8x8 dropped;
    for (int i = 0; i < 4; ++i)
        if (ReadBit()) ParseScalingList(dropped);
}

void CmVideoParserH264Implementation::ParseSequenceParametersSetRBSP(Sps& sps, Result& result) {
    sps.profile_idc = ReadBits(8);
    sps.constraint_set0_flag = ReadBit();
    sps.constraint_set1_flag = ReadBit();
    sps.constraint_set2_flag = ReadBit();
    sps.constraint_set3_flag = ReadBit();
    sps.reserved_zero_4bits = ReadBits(4);
    sps.level_idc = ReadBits(8);
    // The limit is inclusive, so the largest accepted ID is IdCount - 1.
    sps.seq_parameter_set_id = ReadCheckedUE(Sps::IdCount - 1, "SPS-ID");
    if (HasHighProfileFields(sps.profile_idc)) ParseHighProfileFields(sps);
    sps.log2_max_frame_num_minus4 = ReadCheckedUE(12, "Log2MaxFrameNumMinus4");
    ParsePictureOrderFields(sps);
    sps.num_ref_frames = ReadUE();
    sps.gaps_in_frame_num_value_allowed_flag = ReadBit();
    sps.pic_width_in_mbs_minus1 = ReadUE();
    sps.pic_height_in_map_units_minus1 = ReadUE();
    sps.frame_mbs_only_flag = ReadBit();
    // The flag is in the stream only if field coding is possible. Reading it unconditionally would
    // shift all later elements by one bit.
    if (!sps.frame_mbs_only_flag) sps.mb_adaptive_frame_field_flag = ReadBit();
    sps.direct_8x8_inference_flag = ReadBit();
    // Field coding requires direct 8x8 inference.
    if (!sps.direct_8x8_inference_flag) CheckRange(sps.frame_mbs_only_flag, 1, 1, "FrameMbsOnlyFlag");
    sps.frame_cropping_flag = ReadBit();
    if (sps.frame_cropping_flag) {
        sps.frame_crop_left_offset = ReadUE();
        sps.frame_crop_right_offset = ReadUE();
        sps.frame_crop_top_offset = ReadUE();
        sps.frame_crop_bottom_offset = ReadUE();
    }
    sps.vui_parameters_present_flag = ReadBit();
    // Nothing may be read from the set after the VUI, because ParseFinalVui can return with the
    // reader stopped in the middle of a VUI that was cut short.
    if (sps.vui_parameters_present_flag) ParseFinalVui(sps, result);
    DeriveSize(sps);
}

// Some cameras cut the VUI short. It is then ignored, because decoding needs only what precedes it.
void CmVideoParserH264Implementation::ParseFinalVui(Sps& sps, Result& result) {
    try {
        ParseVideoUsabilityInformation(sps.vui);
    } catch (const CmVideoParserError& error) {
        // Only a unit that ends too early is forgiven, and only at the tolerant level. Illegal
        // values inside the VUI are still passed on to the caller.
        if (mOptions.checkLevel != SmH264CheckLevel::Tolerant ||
            error.GetErrorCode() != CmVideoParserErrorCode::UnitTooShort)
            throw;
        // Fields read before the break are discarded together with the flag, so that later users,
        // such as the SEI messages, never see half a VUI.
        sps.vui_parameters_present_flag = false;
        sps.vui = {};
        result.toleratedDeviation = true;
    }
}

void CmVideoParserH264Implementation::ParseHighProfileFields(Sps& sps) {
    sps.chroma_format_idc = ReadUE();
    // Only 4:4:4 streams carry this bit. For other formats the flag keeps its initial value.
    if (sps.chroma_format_idc == SmChromaFormat::YCbCr444) sps.separate_colour_plane_flag = ReadBit();
    sps.bit_depth_luma_minus8 = ReadCheckedUE(4, "BitDepthLumaMinus8");
    sps.bit_depth_chroma_minus8 = ReadCheckedUE(4, "BitDepthChromaMinus8");
    sps.qpprime_y_zero_transform_bypass_flag = ReadBit();
    sps.seq_scaling_matrix_present_flag = ReadBit();
    // UsesHigh444Syntax is asked after the profile and chroma format have been read, and tells
    // whether four more 8x8 lists follow.
    if (sps.seq_scaling_matrix_present_flag)
        ParseScalingMatrix(sps, sps.seq_scaling_list_present_flag, sps.UsesHigh444Syntax());
}

void CmVideoParserH264Implementation::ParsePictureOrderFields(Sps& sps) {
    sps.pic_order_cnt_type = ReadCheckedUE(2, "PicOrderCntType");
    // Type 2 has no elements of its own, so neither branch handles it.
    if (sps.pic_order_cnt_type == 0) {
        sps.log2_max_pic_order_cnt_lsb_minus4 = ReadCheckedUE(12, "Log2MaxPicOrderCntLsbMinus4");
    } else if (sps.pic_order_cnt_type == 1) {
        sps.delta_pic_order_always_zero_flag = ReadBit();
        sps.offset_for_non_ref_pic = ReadSE();
        sps.offset_for_top_to_bottom_field = ReadSE();
        sps.num_ref_frames_in_pic_order_cnt_cycle = ReadCheckedUE(255, "NumRefFramesInPicOrderCntCycle");
        // The cycle length may be 0, in which case no offsets follow. The range check above caps
        // the list at 255 entries.
        for (std::uint32_t i = 0; i < sps.num_ref_frames_in_pic_order_cnt_cycle; ++i)
            sps.offset_for_ref_frame.push_back(ReadSE());
    }
}

void CmVideoParserH264Implementation::ParseSequenceParametersSetExtensionRBSP(
    CmParsedVideoStreamUnitH264SequenceParameterSetExtension& extension) {
    extension.seq_parameter_set_id = ReadCheckedUE(Sps::IdCount - 1, "SeqParameterSetId");
    extension.aux_format_idc = ReadUE();
    if (extension.aux_format_idc != 0) {
        extension.bit_depth_aux_minus8 = ReadCheckedUE(4, "BitDepthAuxMinus8");
        extension.alpha_incr_flag = ReadBit();
        // Alpha values are one bit wider than the auxiliary samples: a bit_depth_aux_minus8 of 0
        // means 8-bit samples and 9-bit alpha values, and 4 means 13 bits.
        const std::uint64_t width = std::uint64_t{extension.bit_depth_aux_minus8} + 9;
        extension.alpha_opaque_value = ReadBits(width);
        extension.alpha_transparent_value = ReadBits(width);
    }
    extension.additional_extension_flag = ReadBit();
}

void CmVideoParserH264Implementation::ParseVideoUsabilityInformation(SmH264VuiParameters& vui) {
    vui.aspect_ratio_info_present_flag = ReadBit();
    if (vui.aspect_ratio_info_present_flag) vui.aspect_ratio_idc = ReadBits(8);
    // This test stands outside the presence check and relies on the initial value of
    // aspect_ratio_idc differing from 255. The explicit width and height follow only for that
    // value.
    if (vui.aspect_ratio_idc == ExtendedSampleAspectRatio) {
        vui.sar_width = ReadBits(16);
        vui.sar_height = ReadBits(16);
    }
    vui.overscan_info_present_flag = ReadBit();
    if (vui.overscan_info_present_flag) vui.overscan_appropriate_flag = ReadBit();
    vui.video_signal_type_present_flag = ReadBit();
    if (vui.video_signal_type_present_flag) {
        vui.video_format = ReadBits(3);
        vui.video_full_range_flag = ReadBit();
        vui.colour_description_present_flag = ReadBit();
    }
    // The flag is read only within the video signal block. Without that block it keeps its initial
    // false, and the three colour codes are not read.
    if (vui.colour_description_present_flag) {
        vui.colour_primaries = ReadBits(8);
        vui.transfer_characteristics = ReadBits(8);
        vui.matrix_coefficients = ReadBits(8);
    }
    vui.chroma_loc_info_present_flag = ReadBit();
    if (vui.chroma_loc_info_present_flag) {
        vui.chroma_sample_loc_type_top_field = ReadUE();
        vui.chroma_sample_loc_type_bottom_field = ReadUE();
    }
    vui.timing_info_present_flag = ReadBit();
    if (vui.timing_info_present_flag) {
        vui.num_units_in_tick = ReadBits(32);
        vui.time_scale = ReadBits(32);
        vui.fixed_frame_rate_flag = ReadBit();
    }
    vui.nal_hrd_parameters_present_flag = ReadBit();
    if (vui.nal_hrd_parameters_present_flag) ParseHRDParameters(vui.nalHrd);
    vui.vcl_hrd_parameters_present_flag = ReadBit();
    if (vui.vcl_hrd_parameters_present_flag) ParseHRDParameters(vui.vclHrd);
    // This bit is shared by both HRD blocks. It is read once, after the second, and only if at
    // least one of them is present.
    if (vui.nal_hrd_parameters_present_flag || vui.vcl_hrd_parameters_present_flag) vui.low_delay_hrd_flag = ReadBit();
    vui.pic_struct_present_flag = ReadBit();
    vui.bitstream_restriction_flag = ReadBit();
    // The remaining elements exist only with this flag, so the early return leaves them at their
    // initial values.
    if (!vui.bitstream_restriction_flag) return;
    vui.motion_vectors_over_pic_boundaries_flag = ReadBit();
    vui.max_bytes_per_pic_denom = ReadCheckedUE(16, "MaxBytesPerPicDenom");
    vui.max_bits_per_mb_denom = ReadCheckedUE(16, "MaxBitsPerMbDenom");
    vui.log2_max_mv_length_horizontal = ReadCheckedUE(16, "Log2MaxMvLengthHorizontal");
    vui.log2_max_mv_length_vertical = ReadCheckedUE(16, "Log2MaxMvLengthVertical");
    vui.num_reorder_frames = ReadUE();
    vui.max_dec_frame_buffering = ReadUE();
}

void CmVideoParserH264Implementation::ParseHRDParameters(SmH264HrdParameters& hrd) {
    hrd.cpb_cnt_minus1 = ReadCheckedUE(31, "CpbCntMinus1");
    hrd.bit_rate_scale = ReadBits(4);
    hrd.cpb_size_scale = ReadBits(4);
    // The count is stored minus one, so 0 still means one entry. The three lists grow together and
    // share their index.
    for (std::uint64_t i = 0; i <= hrd.cpb_cnt_minus1; ++i) {
        hrd.bit_rate_value_minus1.push_back(ReadUE());
        hrd.cpb_size_value_minus1.push_back(ReadUE());
        hrd.cbr_flag.push_back(ReadBit());
    }
    // The three lengths stored minus one stand for widths of 1 to 32 bits. time_offset_length is
    // the width itself, from 0 to 31, and 0 means that clock timestamps carry no offset.
    hrd.initial_cpb_removal_delay_length_minus1 = ReadBits(5);
    hrd.cpb_removal_delay_length_minus1 = ReadBits(5);
    hrd.dpb_output_delay_length_minus1 = ReadBits(5);
    hrd.time_offset_length = ReadBits(5);
}

void CmVideoParserH264Implementation::ParsePictureParametersSetRBSP(Pps& pps) {
    pps.pic_parameter_set_id = ReadCheckedUE(Pps::IdCount - 1, "PicParameterSetId");
    pps.seq_parameter_set_id = ReadCheckedUE(Sps::IdCount - 1, "SeqParameterSetId");
    pps.entropy_coding_mode_flag = ReadBit();
    pps.pic_order_present_flag = ReadBit();
    pps.num_slice_groups_minus1 = ReadUE();
    if (pps.num_slice_groups_minus1 != 0) ParseSliceGroups(pps);
    pps.num_ref_idx_l0_active_minus1 = ReadCheckedUE(31, "NumRefIdxL0ActiveMinus1");
    pps.num_ref_idx_l1_active_minus1 = ReadCheckedUE(31, "NumRefIdxL1ActiveMinus1");
    pps.weighted_pred_flag = ReadBit();
    pps.weighted_bipred_idc = ReadBits(2);
    // Two bits can also hold 3, which is not a legal value, hence the separate range check.
    CheckRange(pps.weighted_bipred_idc, 0, 2, "WeightedBipredIdc");
    pps.pic_init_qp_minus26 = ReadSE();
    pps.pic_init_qs_minus26 = ReadCheckedSE(-26, 25, "PicInitQsMinus26");
    pps.chroma_qp_index_offset = ReadCheckedSE(-12, 12, "ChromaQpIndexOffset");
    pps.deblocking_filter_control_present_flag = ReadBit();
    pps.constrained_intra_pred_flag = ReadBit();
    pps.redundant_pic_cnt_present_flag = ReadBit();

    // The optional tail holds at least two flags and one Exp-Golomb code, whose shortest form is a
    // single bit. With fewer than three bits left the tail is absent, and its fields keep their
    // initial values.
    constexpr std::int64_t shortestExtension = 3;
    if (GetBitsBeforeLimit() < shortestExtension) return;
    pps.transform_8x8_mode_flag = ReadBit();
    pps.pic_scaling_matrix_present_flag = ReadBit();
    if (pps.pic_scaling_matrix_present_flag) {
        // The set may refer to an SPS that has not been seen, so the result can be null. It then
        // counts as one without the High 4:4:4 syntax, and no extra lists are read.
        const Sps* const sps = mState.FindSPS(pps.seq_parameter_set_id);
        // The number of lists depends on transform_8x8_mode_flag, so this has to come after that
        // flag is read and before ParseScalingMatrix walks the vector.
        pps.pic_scaling_list_present_flag.resize(pps.GetScalingListCount());
        ParseScalingMatrix(pps, pps.pic_scaling_list_present_flag,
                           pps.transform_8x8_mode_flag && sps != nullptr && sps->UsesHigh444Syntax());
    }
    pps.second_chroma_qp_index_offset = ReadCheckedSE(-12, 12, "SecondChromaQpIndexOffset");
}

void CmVideoParserH264Implementation::ParseSliceGroups(Pps& pps) {
    // The group count comes from the stream unchecked, so it is examined here before it controls
    // the loops below.
    pps.CheckSliceGroups();
    const std::uint32_t groups = pps.num_slice_groups_minus1 + 1;
    pps.slice_group_map_type = ReadCheckedUE(SmH264SliceGroupMap::Explicit, "SliceGroupMapType");
    if (pps.slice_group_map_type == SmH264SliceGroupMap::Interleaved) {
        for (std::uint32_t i = 0; i < groups; ++i) pps.run_length_minus1.push_back(ReadUE());
    } else if (pps.slice_group_map_type == SmH264SliceGroupMap::Foreground) {
        // The last group is the background and has no rectangle.
        for (std::uint32_t i = 0; i + 1 < groups; ++i) {
            pps.top_left.push_back(ReadUE());
            pps.bottom_right.push_back(ReadUE());
        }
    } else if (pps.HasChangingSliceGroups()) {
        pps.slice_group_change_direction_flag = ReadBit();
        pps.slice_group_change_rate_minus1 = ReadUE();
        // The check is repeated because the map type and the change rate were not yet known at the
        // first call.
        pps.CheckSliceGroups();
    } else if (pps.slice_group_map_type == SmH264SliceGroupMap::Explicit) {
        pps.pic_size_in_map_units_minus1 = ReadUE();
        // The 64-bit counter matters: a 32-bit one could never exceed the largest 32-bit size, and
        // the loop condition would stay true. Each ID takes just enough bits for the group count,
        // for example 2 bits for 3 groups.
        for (std::uint64_t i = 0; i <= pps.pic_size_in_map_units_minus1; ++i)
            pps.slice_group_id.push_back(ReadBits(CeilLog2(groups)));
    }
}

}  // namespace NmMediaProcessing
