// Slice headers (H.264 section 7.3.3). The slice data that follows them is never read.
#include "MediaProcessing/VideoCodecH264/Parser/VideoParserH264Implementation.h"

namespace NmMediaProcessing {
namespace {

// Each kind has two values of slice_type, five apart (H.264 table 7-6).
enum class SmSliceKind : std::uint32_t { P, B, I, SP, SI, Unknown };
constexpr std::uint32_t LargestSliceType = 9;

SmSliceKind KindOf(const SmH264SliceHeader& header) {
    return header.slice_type <= LargestSliceType ? static_cast<SmSliceKind>(header.slice_type % 5)
                                                 : SmSliceKind::Unknown;
}

bool IsIntra(SmSliceKind kind) { return kind == SmSliceKind::I || kind == SmSliceKind::SI; }
bool UsesOnlyList0(SmSliceKind kind) { return kind == SmSliceKind::P || kind == SmSliceKind::SP; }

bool HasColourPlanes(const CmParsedVideoStreamUnitH264SequenceParameterSet& sps) {
    return sps.separate_colour_plane_flag && sps.UsesHigh444Syntax();
}

}  // namespace

bool CmVideoParserH264Implementation::ParseSliceHeader(SmH264SliceHeader& header, Result& result) {
    header.first_mb_in_slice = ReadUE();
    header.slice_type = ReadUE();
    if (IsOutOfRange(header.slice_type, 0, LargestSliceType)) return false;
    const SmSliceKind kind = KindOf(header);
    header.pic_parameter_set_id = ReadUE();
    if (IsOutOfRange(header.pic_parameter_set_id, 0, Pps::IdCount - 1)) return false;
    if (!mState.SetActivePPS(header.pic_parameter_set_id, mUnitType)) return false;
    const Sps& sps = mState.GetActiveSPS();
    const Pps& pps = mState.GetActivePPS();

    if (HasColourPlanes(sps)) SkipBits(2);  // colour_plane_id
    header.frame_num = ReadBits(std::uint64_t{sps.log2_max_frame_num_minus4} + 4);
    result.pictureStructure = ParsePictureStructure(header, sps);
    if (mUnitType == SmH264UnitType::IdrSlice) {
        header.idr_pic_id = ReadUE();
        if (IsOutOfRange(header.idr_pic_id, 0, 65535)) return false;
    }
    ParsePictureOrderCount(header, sps, pps);
    if (pps.redundant_pic_cnt_present_flag) header.redundant_pic_cnt = ReadUE();
    if (kind == SmSliceKind::B) header.direct_spatial_mv_pred_flag = ReadBit();
    if ((UsesOnlyList0(kind) || kind == SmSliceKind::B) && !ParseReferenceCounts(header)) return false;
    ParseRefPicListReordering(header);
    constexpr std::uint32_t explicitWeights = 1;
    if ((pps.weighted_pred_flag && UsesOnlyList0(kind)) ||
        (pps.weighted_bipred_idc == explicitWeights && kind == SmSliceKind::B))
        ParsePredWeightTable(header, sps, pps);
    if (mNalRefIdc != 0) ParseDecRefPicMarking();
    if (pps.entropy_coding_mode_flag && !IsIntra(kind)) header.cabac_init_idc = ReadUE();
    header.slice_qp_delta = ReadSE();
    if (kind == SmSliceKind::SP) header.sp_for_switch_flag = ReadBit();
    if (kind == SmSliceKind::SP || kind == SmSliceKind::SI) header.slice_qs_delta = ReadSE();
    if (pps.deblocking_filter_control_present_flag && !ParseDeblockingControl(header)) return false;
    if (pps.HasChangingSliceGroups()) {
        const std::uint64_t rate = std::uint64_t{pps.slice_group_change_rate_minus1} + 1;
        header.slice_group_change_cycle = ReadBits(CeilLog2(sps.pictureSizeInMapUnits / rate + 1));
    }
    return true;
}

SmH264PictureStructure CmVideoParserH264Implementation::ParsePictureStructure(SmH264SliceHeader& header,
                                                                              const Sps& sps) {
    if (sps.frame_mbs_only_flag) return SmH264PictureStructure::ProgressiveFrame;
    header.field_pic_flag = ReadBit();
    if (!header.field_pic_flag) return SmH264PictureStructure::Frame;
    header.bottom_field_flag = ReadBit();
    return header.bottom_field_flag ? SmH264PictureStructure::BottomField : SmH264PictureStructure::TopField;
}

void CmVideoParserH264Implementation::ParsePictureOrderCount(SmH264SliceHeader& header, const Sps& sps,
                                                             const Pps& pps) {
    const bool hasBottomDelta = pps.pic_order_present_flag && !header.field_pic_flag;
    if (sps.pic_order_cnt_type == 0) {
        header.pic_order_cnt_lsb = ReadBits(std::uint64_t{sps.log2_max_pic_order_cnt_lsb_minus4} + 4);
        if (hasBottomDelta) header.delta_pic_order_cnt_bottom = ReadSE();
    } else if (sps.pic_order_cnt_type == 1 && !sps.delta_pic_order_always_zero_flag) {
        header.delta_pic_order_cnt[0] = ReadSE();
        if (hasBottomDelta) header.delta_pic_order_cnt[1] = ReadSE();
    }
}

bool CmVideoParserH264Implementation::ParseReferenceCounts(SmH264SliceHeader& header) {
    header.num_ref_idx_active_override_flag = ReadBit();
    if (!header.num_ref_idx_active_override_flag) return true;
    header.num_ref_idx_l0_active_minus1 = ReadUE();
    if (KindOf(header) == SmSliceKind::B) header.num_ref_idx_l1_active_minus1 = ReadUE();
    return !IsOutOfRange(header.num_ref_idx_l0_active_minus1, 0, 31) &&
           !IsOutOfRange(header.num_ref_idx_l1_active_minus1, 0, 31);
}

void CmVideoParserH264Implementation::ParseRefPicListReordering(SmH264SliceHeader& header) {
    const auto skipCommands = [this] {
        constexpr std::uint32_t endOfCommands = 3;  // The commands below it have one argument.
        for (std::uint32_t command; (command = ReadUE()) != endOfCommands;)
            if (command < endOfCommands) ReadUE();
    };
    if (!IsIntra(KindOf(header))) header.ref_pic_list_reordering_flag_l0 = ReadBit();
    if (header.ref_pic_list_reordering_flag_l0) skipCommands();
    if (KindOf(header) == SmSliceKind::B) header.ref_pic_list_reordering_flag_l1 = ReadBit();
    if (header.ref_pic_list_reordering_flag_l1) skipCommands();
}

void CmVideoParserH264Implementation::ParsePredWeightTable(const SmH264SliceHeader& header, const Sps& sps,
                                                           const Pps& pps) {
    const bool hasChroma = sps.chroma_format_idc != SmChromaFormat::Monochrome && !HasColourPlanes(sps);
    const auto skipWeightsAndOffsets = [this](int planes) {
        for (int i = 0; i < 2 * planes; ++i) ReadSE();
    };
    const auto skipList = [&](std::uint32_t lastIndex) {
        for (std::uint64_t i = 0; i <= lastIndex; ++i) {
            if (ReadBit()) skipWeightsAndOffsets(1);
            if (hasChroma && ReadBit()) skipWeightsAndOffsets(2);
        }
    };
    ReadUE();                 // luma_log2_weight_denom
    if (hasChroma) ReadUE();  // chroma_log2_weight_denom
    const bool overrides = header.num_ref_idx_active_override_flag;
    skipList(overrides ? header.num_ref_idx_l0_active_minus1 : pps.num_ref_idx_l0_active_minus1);
    if (KindOf(header) == SmSliceKind::B)
        skipList(overrides ? header.num_ref_idx_l1_active_minus1 : pps.num_ref_idx_l1_active_minus1);
}

void CmVideoParserH264Implementation::ParseDecRefPicMarking() {
    if (mUnitType == SmH264UnitType::IdrSlice) {
        SkipBits(2);  // no_output_of_prior_pics_flag, long_term_reference_flag
        return;
    }
    if (!ReadBit()) return;  // adaptive_ref_pic_marking_mode_flag
    // The number of arguments of each memory_management_control_operation; operation 0 ends the list.
    constexpr std::array<int, 7> arguments{0, 1, 1, 2, 1, 0, 1};
    for (std::uint32_t operation; (operation = ReadUE()) != 0;)
        for (int i = 0; operation < arguments.size() && i < arguments[operation]; ++i) ReadUE();
}

bool CmVideoParserH264Implementation::ParseDeblockingControl(SmH264SliceHeader& header) {
    constexpr std::uint32_t filterDisabled = 1;
    header.disable_deblocking_filter_idc = ReadUE();
    if (IsOutOfRange(header.disable_deblocking_filter_idc, 0, 2)) return false;
    if (header.disable_deblocking_filter_idc == filterDisabled) return true;
    header.slice_alpha_c0_offset_div2 = ReadSE();
    header.slice_beta_offset_div2 = ReadSE();
    return !IsOutOfRange(header.slice_alpha_c0_offset_div2, -6, 6) &&
           !IsOutOfRange(header.slice_beta_offset_div2, -6, 6);
}

}  // namespace NmMediaProcessing
