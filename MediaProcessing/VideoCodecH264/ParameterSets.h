// Parsed H.264 sequence and picture parameter sets. The conventions of ParsedUnits.h apply.
//
// Initial values are those that the standard infers for an absent element, where it gives one. Reset restores the
// scalar members; lists, the VUI and the NAL header fields keep their values.
#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "MediaProcessing/VideoCodecCommon/ChromaFormat.h"
#include "MediaProcessing/VideoCodecH264/ParsedUnits.h"

namespace NmMediaProcessing {

// The values are in bitstream order. Default and fall-back matrices are never filled in.
class CmH264ScalingList {
public:
    virtual ~CmH264ScalingList() = default;

    void SetUseDefaultScalingMatrixFlag(bool useDefault) { useDefaultScalingMatrixFlag = useDefault; }
    bool GetUseDefaultScalingMatrixFlag() const { return useDefaultScalingMatrixFlag; }
    // The index is checked: at() throws std::out_of_range instead of growing the list, whose size
    // the derived class sets.
    void SetValue(std::uint32_t value, std::uint64_t index) { scalingList.at(index) = value; }
    std::uint32_t GetValue(std::uint64_t index) const { return scalingList.at(index); }
    std::uint64_t GetSize() const { return scalingList.size(); }

    std::vector<std::uint32_t> scalingList;
    bool useDefaultScalingMatrixFlag;

protected:
    CmH264ScalingList(std::uint64_t size, bool useDefault)
        : scalingList(size), useDefaultScalingMatrixFlag(useDefault) {}
};

class CmH264ScalingList4x4 final : public CmH264ScalingList {
public:
    static constexpr std::uint64_t ListsPerMatrix = 6;
    // Holds 16 values that start at zero. A new list has the default-matrix flag set, whereas a
    // new 8x8 list has it clear.
    CmH264ScalingList4x4() : CmH264ScalingList(16, true) {}
};

class CmH264ScalingList8x8 final : public CmH264ScalingList {
public:
    static constexpr std::uint64_t ListsPerMatrix = 2;  // The four chroma lists of 4:4:4 streams are not kept.
    CmH264ScalingList8x8() : CmH264ScalingList(64, false) {}
};

// H.264 section E.1.2.
struct SmH264HrdParameters {
    bool operator==(const SmH264HrdParameters&) const = default;

    // One less than the number of entries in each of the three lists below, so 0 stands for one
    // entry.
    std::uint32_t cpb_cnt_minus1 = 0;
    // The rate in bits per second is (bit_rate_value_minus1 + 1) << (6 + bit_rate_scale). A value
    // of 15624 with scale 0 gives 15625 * 64 = 1000000. The buffer size works alike, but with a
    // base shift of 4.
    std::uint32_t bit_rate_scale = 0;
    std::uint32_t cpb_size_scale = 0;
    std::vector<std::uint32_t> bit_rate_value_minus1;
    std::vector<std::uint32_t> cpb_size_value_minus1;
    std::vector<bool> cbr_flag;
    // These three are field widths in bits, less one, so 23 means 24 bits. time_offset_length is
    // the width itself. Timing messages cannot be read correctly with the wrong widths.
    std::uint32_t initial_cpb_removal_delay_length_minus1 = 23;
    std::uint32_t cpb_removal_delay_length_minus1 = 23;
    std::uint32_t dpb_output_delay_length_minus1 = 23;
    std::uint32_t time_offset_length = 24;
};

// H.264 section E.1.1.
struct SmH264VuiParameters {
    bool operator==(const SmH264VuiParameters&) const = default;

    bool aspect_ratio_info_present_flag = false;
    // The value 255 means that sar_width and sar_height give the ratio explicitly; other values
    // leave them unsent.
    std::uint32_t aspect_ratio_idc = 0;
    std::uint32_t sar_width = 0;
    std::uint32_t sar_height = 0;
    bool overscan_info_present_flag = false;
    bool overscan_appropriate_flag = false;
    bool video_signal_type_present_flag = false;
    std::uint32_t video_format = 5;
    bool video_full_range_flag = false;
    bool colour_description_present_flag = false;
    std::uint32_t colour_primaries = 2;
    std::uint32_t transfer_characteristics = 2;
    std::uint32_t matrix_coefficients = 2;
    bool chroma_loc_info_present_flag = false;
    std::uint32_t chroma_sample_loc_type_top_field = 0;
    std::uint32_t chroma_sample_loc_type_bottom_field = 0;
    bool timing_info_present_flag = false;
    // The usual frame rate is time_scale / (2 * num_units_in_tick), so 50 and 1 give 25 frames per
    // second. The initial 0 cannot be a divisor; test timing_info_present_flag first.
    std::uint32_t num_units_in_tick = 0;
    std::uint32_t time_scale = 1;
    bool fixed_frame_rate_flag = false;
    bool nal_hrd_parameters_present_flag = false;
    SmH264HrdParameters nalHrd;
    bool vcl_hrd_parameters_present_flag = false;
    SmH264HrdParameters vclHrd;
    bool low_delay_hrd_flag = false;
    bool pic_struct_present_flag = false;
    bool bitstream_restriction_flag = false;
    bool motion_vectors_over_pic_boundaries_flag = true;
    std::uint32_t max_bytes_per_pic_denom = 2;
    std::uint32_t max_bits_per_mb_denom = 1;
    // An exponent in quarter-sample units: 16 allows 65536 quarters, or 16384 luma samples.
    std::uint32_t log2_max_mv_length_horizontal = 16;
    std::uint32_t log2_max_mv_length_vertical = 16;
    // Zero is also what a stream without restrictions leaves here, so read it together with
    // bitstream_restriction_flag.
    std::uint32_t num_reorder_frames = 0;
    std::uint32_t max_dec_frame_buffering = 0;
};

// H.264 section 7.3.2.1.1.
class CmParsedVideoStreamUnitH264SequenceParameterSet final : public CmParsedVideoStreamUnitH264 {
public:
    static constexpr std::uint32_t IdCount = 32;

    void Reset() override;
    void Dump(std::ostream& text) const override;
    void Load(std::istream& text) override;

    // True for 4:4:4 streams, except those of the withdrawn profile 144, which has neither scaling lists for 8x8
    // chroma blocks nor separate colour planes.
    bool UsesHigh444Syntax() const;

    std::uint32_t profile_idc = 0;
    bool constraint_set0_flag = false;
    bool constraint_set1_flag = false;
    bool constraint_set2_flag = false;
    bool constraint_set3_flag = false;
    std::uint32_t reserved_zero_4bits = 0;
    std::uint32_t level_idc = 0;
    // Has its own initial marker because 0 is a valid id; legal ids run from 0 to IdCount - 1.
    std::uint32_t seq_parameter_set_id = SmH264Unset::ParameterSetId;
    std::uint32_t chroma_format_idc = SmChromaFormat::YCbCr420;
    bool separate_colour_plane_flag = false;
    // The depth is this value plus 8, so 2 means 10-bit luma.
    std::uint32_t bit_depth_luma_minus8 = 0;
    std::uint32_t bit_depth_chroma_minus8 = 0;
    bool qpprime_y_zero_transform_bypass_flag = false;
    bool seq_scaling_matrix_present_flag = false;
    // The first six entries belong to the 4x4 lists and the last two to the 8x8 lists. Reset
    // clears these flags but keeps the lists, so old list contents do not show that a list was
    // sent.
    std::array<bool, 8> seq_scaling_list_present_flag{};
    std::vector<CmH264ScalingList4x4> scalingLists4x4;
    std::vector<CmH264ScalingList8x8> scalingLists8x8;
    // frame_num has this many bits plus 4. With 0 it is 4 bits wide and wraps from 15 to 0.
    std::uint32_t log2_max_frame_num_minus4 = 0;
    std::uint32_t pic_order_cnt_type = 0;
    std::uint32_t log2_max_pic_order_cnt_lsb_minus4 = 0;
    bool delta_pic_order_always_zero_flag = false;
    std::int32_t offset_for_non_ref_pic = 0;
    std::int32_t offset_for_top_to_bottom_field = 0;
    std::uint32_t num_ref_frames_in_pic_order_cnt_cycle = 0;
    // Holds one entry per frame of the cycle. Reset sets the count to 0 but leaves the entries, so
    // go by num_ref_frames_in_pic_order_cnt_cycle.
    std::vector<std::int32_t> offset_for_ref_frame;
    std::uint32_t num_ref_frames = 0;
    bool gaps_in_frame_num_value_allowed_flag = false;
    // Counts macroblocks of 16 luma samples, so 119 gives 120 * 16 = 1920.
    std::uint32_t pic_width_in_mbs_minus1 = 0;
    // A map unit spans two macroblock rows when frame_mbs_only_flag is false. Then 33 gives 34 * 2
    // * 16 = 1088 rows; with the flag set it gives 544.
    std::uint32_t pic_height_in_map_units_minus1 = 0;
    bool frame_mbs_only_flag = false;
    bool mb_adaptive_frame_field_flag = false;
    bool direct_8x8_inference_flag = false;
    bool frame_cropping_flag = false;
    // Offsets count crop units, not samples. In 4:2:0 a unit is 2 columns wide and 2 rows high, or
    // 4 rows if fields are allowed. A bottom offset of 2 then removes 8 rows, turning 1088 into
    // 1080.
    std::uint32_t frame_crop_left_offset = 0;
    std::uint32_t frame_crop_right_offset = 0;
    std::uint32_t frame_crop_top_offset = 0;
    std::uint32_t frame_crop_bottom_offset = 0;
    bool vui_parameters_present_flag = false;
    SmH264VuiParameters vui;

    // The parser derives these. They are not part of the text form. The size is in luma samples after cropping, and
    // zero unless both dimensions are between 1 and 65535.
    std::uint32_t pictureSizeInMapUnits = 0;
    std::uint32_t width = 0;
    std::uint32_t height = 0;
};

// H.264 section 7.3.2.1.2.
class CmParsedVideoStreamUnitH264SequenceParameterSetExtension final : public CmParsedVideoStreamUnitH264 {
public:
    void Reset() override;
    void Dump(std::ostream& text) const override;
    void Load(std::istream& text) override;

    std::uint32_t seq_parameter_set_id = 0;
    std::uint32_t aux_format_idc = 0;
    // Also sets the width of the two alpha values, which is this plus 9 bits. With 0 they take 9
    // bits and reach 511.
    std::uint32_t bit_depth_aux_minus8 = 0;
    bool alpha_incr_flag = false;
    std::uint32_t alpha_opaque_value = 0;
    std::uint32_t alpha_transparent_value = 0;
    bool additional_extension_flag = false;
};

// The values of slice_group_map_type.
struct SmH264SliceGroupMap {
    // The order gives the numbers used in the stream, 0 to 6. HasChangingSliceGroups also relies
    // on BoxOut, RasterScan and Wipe being adjacent.
    enum : std::uint32_t { Interleaved, Dispersed, Foreground, BoxOut, RasterScan, Wipe, Explicit };
};

// H.264 section 7.3.2.2.
class CmParsedVideoStreamUnitH264PictureParameterSet final : public CmParsedVideoStreamUnitH264 {
public:
    static constexpr std::uint32_t IdCount = 256;

    void Reset() override;
    void Dump(std::ostream& text) const override;
    void Load(std::istream& text) override;

    bool HasChangingSliceGroups() const;
    // Throws CmVideoParserError for more than eight slice groups, and for a change rate that wraps around to zero.
    void CheckSliceGroups() const;
    // The number of entries in pic_scaling_list_present_flag if there is a scaling matrix.
    std::uint64_t GetScalingListCount() const;

    std::uint32_t pic_parameter_set_id = SmH264Unset::ParameterSetId;
    // Links to the sequence parameter set, which is needed to interpret the pictures that use this
    // set.
    std::uint32_t seq_parameter_set_id = SmH264Unset::Field;
    bool entropy_coding_mode_flag = false;
    bool pic_order_present_flag = false;
    std::uint32_t num_slice_groups_minus1 = 0;
    std::uint32_t slice_group_map_type = 0;
    std::vector<std::uint32_t> run_length_minus1;
    // For the Foreground type, each pair of corners bounds one slice group, in map units. The last
    // group has no pair because it takes what remains.
    std::vector<std::uint32_t> top_left;
    std::vector<std::uint32_t> bottom_right;
    bool slice_group_change_direction_flag = false;
    std::uint32_t slice_group_change_rate_minus1 = 0;
    std::uint32_t pic_size_in_map_units_minus1 = 0;
    // For the Explicit type, one group number per map unit, hence pic_size_in_map_units_minus1 + 1
    // entries.
    std::vector<std::uint32_t> slice_group_id;
    // The default for slices that do not override the count; 0 means one active reference.
    std::uint32_t num_ref_idx_l0_active_minus1 = 0;
    std::uint32_t num_ref_idx_l1_active_minus1 = 0;
    bool weighted_pred_flag = false;
    std::uint32_t weighted_bipred_idc = 0;
    // Relative to 26, so 0 starts from a quantizer of 26 before the slice's own delta.
    std::int32_t pic_init_qp_minus26 = 0;
    std::int32_t pic_init_qs_minus26 = 0;
    std::int32_t chroma_qp_index_offset = 0;
    bool deblocking_filter_control_present_flag = false;
    bool constrained_intra_pred_flag = false;
    bool redundant_pic_cnt_present_flag = false;
    bool transform_8x8_mode_flag = false;
    bool pic_scaling_matrix_present_flag = false;
    // Ordered with the six 4x4 lists first, then the 8x8 lists if transform_8x8_mode_flag is set.
    // It survives Reset, so test pic_scaling_matrix_present_flag before using it.
    std::vector<bool> pic_scaling_list_present_flag;
    std::vector<CmH264ScalingList4x4> scalingLists4x4;
    std::vector<CmH264ScalingList8x8> scalingLists8x8;
    std::int32_t second_chroma_qp_index_offset = 0;
};

}  // namespace NmMediaProcessing
