// Dump, Load and Equals of all parsed units (see doc/h264-text-form.md).
//
// Each block has one Describe function that lists its fields. Dump runs it with a CmTextWriter on a constant object,
// Load runs it with a CmTextReader, and Equals compares what Dump writes, so the three cannot disagree.
#include <concepts>
#include <sstream>
#include <type_traits>
#include <typeinfo>

#include "MediaProcessing/VideoCodecH264/ParameterSets.h"
#include "MediaProcessing/VideoCodecH264/SEIMessages.h"
#include "MediaProcessing/VideoCodecH264/TextStreams.h"

// These macros derive a field's label from its name. They use the parameters `form` and `block`.
#define FIELD(name) form.Value("m_" #name, block.name)
// The count is passed apart from the vector because a reader learns it from the text:
// LIST(top_left, 2) becomes form.List("m_top_left", block.top_left, 2).
#define LIST(name, count) form.List("m_" #name, block.name, count)
// Also needs a loop variable named i. The label holds just the field's name, and the index goes to
// Element separately.
#define TIMESTAMP_FIELD(name) form.Element("m_" #name, i, block.clockTimestamps[i].name)

namespace NmMediaProcessing {
namespace {

// Ignores const, so that one Describe accepts the constant object of Dump and the mutable one of
// Load. The match is exact otherwise: a derived class does not pass as its base.
template <class T, class Block>
concept Is = std::same_as<std::remove_const_t<T>, Block>;

// The order of the lines is the text format. Moving, adding or renaming a field changes what Dump
// writes and what Load expects. No field here depends on another, so fields that the slice did not
// carry appear with the values they have in the object.
void Describe(auto form, Is<SmH264SliceHeader> auto& block) {
    form.Heading("========Slice=Header=Content=================");
    FIELD(first_mb_in_slice);
    FIELD(slice_type);
    FIELD(pic_parameter_set_id);
    FIELD(frame_num);
    FIELD(field_pic_flag);
    FIELD(bottom_field_flag);
    FIELD(idr_pic_id);
    FIELD(pic_order_cnt_lsb);
    FIELD(delta_pic_order_cnt_bottom);
    // The index becomes part of the label, which reads m_delta_pic_order_cnt[0].
    FIELD(delta_pic_order_cnt[0]);
    FIELD(delta_pic_order_cnt[1]);
    FIELD(redundant_pic_cnt);
    FIELD(direct_spatial_mv_pred_flag);
    FIELD(num_ref_idx_active_override_flag);
    FIELD(num_ref_idx_l0_active_minus1);
    FIELD(num_ref_idx_l1_active_minus1);
    FIELD(cabac_init_idc);
    FIELD(slice_qp_delta);
    FIELD(sp_for_switch_flag);
    FIELD(slice_qs_delta);
    FIELD(disable_deblocking_filter_idc);
    FIELD(slice_alpha_c0_offset_div2);
    FIELD(slice_beta_offset_div2);
    FIELD(slice_group_change_cycle);
    FIELD(ref_pic_list_reordering_flag_l0);
    FIELD(ref_pic_list_reordering_flag_l1);
}

void Describe(auto form, Is<CmParsedVideoStreamUnitH264SliceLayerWithoutPartitioning> auto& block) {
    form.Heading("========Slice=Layer=Without=Part.=Content====");
    // The slice header brings its own heading, so the text has two headings in a row here.
    Describe(form, block.sliceHeader);
}

void Describe(auto form, Is<CmParsedVideoStreamUnitH264SliceDataPartitionA> auto& block) {
    form.Heading("========Slice=Data=Partition=A=Content======");
    FIELD(slice_id);
    Describe(form, block.sliceHeader);
}

void Describe(auto form, Is<CmParsedVideoStreamUnitH264SliceDataPartitionB> auto& block) {
    form.Heading("========Slice=Data=Partition=B=Content======");
    FIELD(slice_id);
}

void Describe(auto form, Is<CmParsedVideoStreamUnitH264SliceDataPartitionC> auto& block) {
    form.Heading("========Slice=Data=Partition=C=Content======");
    FIELD(slice_id);
    FIELD(redundant_pic_cnt);
}

void Describe(auto form, Is<CmParsedVideoStreamUnitH264AccessUnitDelimiter> auto& block) {
    form.Heading("========Access=Unit=Delimiter=Content=======");
    FIELD(primary_pic_type);
}

template <class List>
void DescribeScalingLists(auto form, const char* heading, List& lists, auto isPresent) {
    // The matrix gets its full number of lists before any is read, so an index keeps its meaning
    // when lists in between are absent.
    form.Resize(lists, List::value_type::ListsPerMatrix);
    for (std::size_t i = 0; i < lists.size(); ++i) {
        // An absent list leaves no trace in the text, not even a heading. A reader therefore has
        // to know the presence flags before it gets here.
        if (!isPresent(i)) continue;
        // The name is required by the macros, which look for a variable called block.
        auto& block = lists[i];
        form.Heading(heading);
        LIST(scalingList, block.GetSize());
        FIELD(useDefaultScalingMatrixFlag);
    }
}

// `isPresent` takes the index of a list in the matrix, where the 8x8 lists follow the 4x4 lists.
void DescribeScalingMatrix(auto form, auto& set, auto isPresent) {
    DescribeScalingLists(form, "========Scaling=List=4x4=Content=============", set.scalingLists4x4, isPresent);
    // The shift turns a position among the 8x8 lists into one in the whole matrix. With the six
    // 4x4 lists of H.264, the first 8x8 list is asked for as index 6.
    DescribeScalingLists(form, "========Scaling=List=8x8=Content=============", set.scalingLists8x8,
                         [&](std::size_t i) { return isPresent(CmH264ScalingList4x4::ListsPerMatrix + i); });
}

void Describe(auto form, Is<SmH264HrdParameters> auto& block) {
    form.Heading("========HRD=Parameters=Content================");
    FIELD(cpb_cnt_minus1);
    FIELD(bit_rate_scale);
    FIELD(cpb_size_scale);
    // Must come after the field is described, because Load has only then filled it in. Widening
    // before the addition keeps the largest 32-bit value, 4294967295, from wrapping to a count of
    // 0. A value of 1 gives two entries in each of the three lists.
    const std::uint64_t count = std::uint64_t{block.cpb_cnt_minus1} + 1;
    LIST(bit_rate_value_minus1, count);
    LIST(cpb_size_value_minus1, count);
    LIST(cbr_flag, count);
    FIELD(initial_cpb_removal_delay_length_minus1);
    FIELD(cpb_removal_delay_length_minus1);
    FIELD(dpb_output_delay_length_minus1);
    FIELD(time_offset_length);
}

void Describe(auto form, Is<SmH264VuiParameters> auto& block) {
    form.Heading("========VUI=Content==========================");
    FIELD(aspect_ratio_info_present_flag);
    FIELD(aspect_ratio_idc);
    FIELD(sar_width);
    FIELD(sar_height);
    FIELD(overscan_info_present_flag);
    FIELD(overscan_appropriate_flag);
    FIELD(video_signal_type_present_flag);
    FIELD(video_format);
    FIELD(video_full_range_flag);
    FIELD(colour_description_present_flag);
    FIELD(colour_primaries);
    FIELD(transfer_characteristics);
    FIELD(matrix_coefficients);
    FIELD(chroma_loc_info_present_flag);
    FIELD(chroma_sample_loc_type_top_field);
    FIELD(chroma_sample_loc_type_bottom_field);
    FIELD(timing_info_present_flag);
    FIELD(num_units_in_tick);
    FIELD(time_scale);
    FIELD(fixed_frame_rate_flag);
    FIELD(nal_hrd_parameters_present_flag);
    FIELD(vcl_hrd_parameters_present_flag);
    FIELD(low_delay_hrd_flag);
    FIELD(pic_struct_present_flag);
    FIELD(bitstream_restriction_flag);
    FIELD(motion_vectors_over_pic_boundaries_flag);
    FIELD(max_bytes_per_pic_denom);
    FIELD(max_bits_per_mb_denom);
    FIELD(log2_max_mv_length_horizontal);
    FIELD(log2_max_mv_length_vertical);
    FIELD(num_reorder_frames);
    FIELD(max_dec_frame_buffering);
    // Both flags were described above, so a reader already knows which blocks follow. The two
    // blocks look the same in the text; with both present, the NAL block comes first.
    if (block.nal_hrd_parameters_present_flag) Describe(form, block.nalHrd);
    if (block.vcl_hrd_parameters_present_flag) Describe(form, block.vclHrd);
}

void Describe(auto form, Is<CmParsedVideoStreamUnitH264SequenceParameterSet> auto& block) {
    form.Heading("========Sequence=Parameter=set=Content=======");
    FIELD(profile_idc);
    FIELD(constraint_set0_flag);
    FIELD(constraint_set1_flag);
    FIELD(constraint_set2_flag);
    FIELD(constraint_set3_flag);
    FIELD(reserved_zero_4bits);
    FIELD(level_idc);
    FIELD(seq_parameter_set_id);
    FIELD(chroma_format_idc);
    FIELD(separate_colour_plane_flag);
    FIELD(bit_depth_luma_minus8);
    FIELD(bit_depth_chroma_minus8);
    FIELD(qpprime_y_zero_transform_bypass_flag);
    FIELD(seq_scaling_matrix_present_flag);
    // The flags have a fixed number of entries, so unlike a LIST they need no count from the text.
    form.Array("m_seq_scaling_list_present_flag", block.seq_scaling_list_present_flag);
    FIELD(log2_max_frame_num_minus4);
    FIELD(pic_order_cnt_type);
    FIELD(log2_max_pic_order_cnt_lsb_minus4);
    FIELD(delta_pic_order_always_zero_flag);
    FIELD(offset_for_non_ref_pic);
    FIELD(offset_for_top_to_bottom_field);
    FIELD(num_ref_frames_in_pic_order_cnt_cycle);
    // The length comes from the field on the line before, which a reader has just set. The two
    // lines cannot be swapped.
    LIST(offset_for_ref_frame, block.num_ref_frames_in_pic_order_cnt_cycle);
    FIELD(num_ref_frames);
    FIELD(gaps_in_frame_num_value_allowed_flag);
    FIELD(pic_width_in_mbs_minus1);
    FIELD(pic_height_in_map_units_minus1);
    FIELD(frame_mbs_only_flag);
    FIELD(mb_adaptive_frame_field_flag);
    FIELD(direct_8x8_inference_flag);
    FIELD(frame_cropping_flag);
    FIELD(frame_crop_left_offset);
    FIELD(frame_crop_right_offset);
    FIELD(frame_crop_top_offset);
    FIELD(frame_crop_bottom_offset);
    FIELD(vui_parameters_present_flag);
    // All lists are described once the matrix is present, including those whose own flag in
    // seq_scaling_list_present_flag is false. A PPS differs: it leaves out the lists that are not
    // flagged.
    if (block.seq_scaling_matrix_present_flag) DescribeScalingMatrix(form, block, [](std::size_t) { return true; });
    if (block.vui_parameters_present_flag) Describe(form, block.vui);
}

void Describe(auto form, Is<CmParsedVideoStreamUnitH264SequenceParameterSetExtension> auto& block) {
    form.Heading("========Seq.=Param.=Set=Ext.=Content========");
    FIELD(seq_parameter_set_id);
    FIELD(aux_format_idc);
    FIELD(bit_depth_aux_minus8);
    FIELD(alpha_incr_flag);
    FIELD(alpha_opaque_value);
    FIELD(alpha_transparent_value);
    FIELD(additional_extension_flag);
}

void Describe(auto form, Is<CmParsedVideoStreamUnitH264PictureParameterSet> auto& block) {
    form.Heading("========Picture=Parameter=set=Content========");
    FIELD(pic_parameter_set_id);
    FIELD(seq_parameter_set_id);
    FIELD(entropy_coding_mode_flag);
    FIELD(pic_order_present_flag);
    FIELD(num_slice_groups_minus1);
    FIELD(slice_group_map_type);
    // Runs for a reader only, after the group count and map type are known and before they decide
    // the length of a list. A writer works on a constant object, and its instantiation drops the
    // call at compile time.
    if constexpr (Is<decltype(form), CmTextReader>) block.CheckSliceGroups();
    // Held in 64 bits so that adding 1 below cannot wrap.
    const std::uint64_t groupsMinus1 = block.num_slice_groups_minus1;
    // With a single slice group these maps have no lists, whatever the type says.
    const auto hasMap = [&](std::uint32_t type) { return groupsMinus1 != 0 && block.slice_group_map_type == type; };
    // Interleaved maps have one run for each group, while foreground maps have one rectangle fewer
    // than there are groups, as the last group is the background. A num_slice_groups_minus1 of 2
    // gives three run lengths but two corners in each of the lists below.
    if (hasMap(SmH264SliceGroupMap::Interleaved)) LIST(run_length_minus1, groupsMinus1 + 1);
    if (hasMap(SmH264SliceGroupMap::Foreground)) {
        LIST(top_left, groupsMinus1);
        LIST(bottom_right, groupsMinus1);
    }
    FIELD(slice_group_change_direction_flag);
    FIELD(slice_group_change_rate_minus1);
    FIELD(pic_size_in_map_units_minus1);
    // Repeated because the picture size has been read since the first call, and it sets the length
    // of the next list: a value of 99 means 100 entries.
    if constexpr (Is<decltype(form), CmTextReader>) block.CheckSliceGroups();
    if (block.slice_group_map_type == SmH264SliceGroupMap::Explicit)
        LIST(slice_group_id, std::uint64_t{block.pic_size_in_map_units_minus1} + 1);
    FIELD(num_ref_idx_l0_active_minus1);
    FIELD(num_ref_idx_l1_active_minus1);
    FIELD(weighted_pred_flag);
    FIELD(weighted_bipred_idc);
    FIELD(pic_init_qp_minus26);
    FIELD(pic_init_qs_minus26);
    FIELD(chroma_qp_index_offset);
    FIELD(deblocking_filter_control_present_flag);
    FIELD(constrained_intra_pred_flag);
    FIELD(redundant_pic_cnt_present_flag);
    FIELD(transform_8x8_mode_flag);
    FIELD(pic_scaling_matrix_present_flag);
    FIELD(second_chroma_qp_index_offset);
    // Leaves the function, so a field that does not belong to the scaling matrix has to be
    // described above this line.
    if (!block.pic_scaling_matrix_present_flag) return;
    LIST(pic_scaling_list_present_flag, block.GetScalingListCount());
    const std::vector<bool>& present = block.pic_scaling_list_present_flag;
    // The matrix asks about each of its lists, but there may be fewer flags than lists. A list
    // without a flag counts as absent: with six flags, no 8x8 list is described.
    DescribeScalingMatrix(form, block, [&](std::size_t i) { return i < present.size() && present[i]; });
}

// Kept apart from the Describe functions of the messages because Load has to know the type before
// it can create the object that reads the rest.
void DescribeMessageHeader(auto form, auto& block) {
    form.Heading("========SEI=Msg=Content====================");
    FIELD(payloadType);
    FIELD(payloadSize);
}

void Describe(auto form, Is<CmH264SEIMessageBufferingPeriod> auto& block) {
    form.Heading("========SEI=Msg=Buffering=Period=Content=======");
    FIELD(seq_parameter_set_id);
    // Dump writes this starting value. Load replaces it with the number in the text, so it cannot
    // be const. Both lists then take the same length: a 2 in the text gives two delays and two
    // offsets.
    std::uint64_t count = block.initial_cpb_removal_delay.size();
    form.Value("m_initial_cpb_removal_delay.size()", count);
    LIST(initial_cpb_removal_delay, count);
    LIST(initial_cpb_removal_delay_offset, count);
}

// Shared with the Load function of the SEI unit, which looks for this heading to tell whether the
// message has a block. The two uses must stay identical.
constexpr const char* PicTimingHeading = "========SEI=Msg=Pic=Timing=Content==========";

void Describe(auto form, Is<CmH264SEIMessagePicTiming> auto& block) {
    form.Heading(PicTimingHeading);
    FIELD(cpb_removal_delay);
    FIELD(dpb_output_delay);
    FIELD(pic_struct);
    FIELD(CpbDpbDelaysPresentFlag);
    FIELD(pic_struct_present_flag);
    // Without pic_struct there are no timestamps, and the text ends here. Fields added below
    // appear only when the flag is set.
    if (!block.pic_struct_present_flag) return;
    // The count follows from the pic_struct described above: 3 gives two timestamps, 5 gives
    // three, and values from 9 on give none.
    LIST(clock_timestamp_flag, block.GetClockTimestampCount());
    form.Resize(block.clockTimestamps, block.GetClockTimestampCount());
    // Checks both sizes because Dump may meet an object whose vectors differ in length, such as
    // one whose Load stopped between the two lines above.
    for (std::size_t i = 0; i < block.clock_timestamp_flag.size() && i < block.clockTimestamps.size(); ++i) {
        // Skipped timestamps keep their place. With the flags 1, 0, 1, the text has fields for the
        // indices 0 and 2.
        if (!block.clock_timestamp_flag[i]) continue;
        TIMESTAMP_FIELD(ct_type);
        TIMESTAMP_FIELD(nuit_field_based_flag);
        TIMESTAMP_FIELD(counting_type);
        TIMESTAMP_FIELD(full_timestamp_flag);
        TIMESTAMP_FIELD(discontinuity_flag);
        TIMESTAMP_FIELD(cnt_dropped_flag);
        TIMESTAMP_FIELD(n_frames);
        TIMESTAMP_FIELD(seconds_value);
        TIMESTAMP_FIELD(minutes_value);
        TIMESTAMP_FIELD(hours_value);
        TIMESTAMP_FIELD(seconds_flag);
        TIMESTAMP_FIELD(minutes_flag);
        TIMESTAMP_FIELD(hours_flag);
        TIMESTAMP_FIELD(time_offset);
    }
}

void Describe(auto form, Is<CmH264SEIMessageUserDataUnregistered> auto& block) {
    form.Heading("========SEI=User=Data=Unreg.=Content=====");
    // The UUID has a fixed size of 16 bytes, so only the payload after it needs a count.
    form.Array("m_uuid_iso_iec_11578", block.uuid_iso_iec_11578);
    std::uint64_t count = block.user_data_payload_byte.size();
    form.Value("m_user_data_payload_byte.size()", count);
    LIST(user_data_payload_byte, count);
}

void Describe(auto form, Is<CmH264SEIMessageRecoveryPoint> auto& block) {
    form.Heading("========SEI=User=Data=Recovery=Point=====");
    FIELD(recovery_frame_cnt);
    FIELD(exact_match_flag);
    FIELD(broken_link_flag);
    FIELD(changing_slice_group_idc);
}

// Returns the number of messages that follow.
std::uint64_t DescribeSEIHeader(auto form, std::uint64_t count) {
    form.Heading("========Sup.=Enhanc.=Info.=Content==========");
    // A writer outputs the count it was given. A reader overwrites the parameter, so the argument
    // passed by Load has no meaning.
    form.Value("m_SEI_messages.size()", count);
    return count;
}

std::unique_ptr<CmH264SupplementalEnhancementInformationMessage> CreateMessage(std::uint32_t payloadType) {
    switch (payloadType) {
        case SmH264SEIType::BufferingPeriod:
            return std::make_unique<CmH264SEIMessageBufferingPeriod>();
        case SmH264SEIType::PicTiming:
            return std::make_unique<CmH264SEIMessagePicTiming>();
        case SmH264SEIType::UserDataUnregistered:
            return std::make_unique<CmH264SEIMessageUserDataUnregistered>();
        case SmH264SEIType::RecoveryPoint:
            return std::make_unique<CmH264SEIMessageRecoveryPoint>();
        default:
            // Other types are kept as a type and a size without content.
            return std::make_unique<CmH264SupplementalEnhancementInformationMessage>();
    }
}

void DumpUnit(std::ostream& text, const auto& unit) {
    // The qualified name avoids the virtual call. A plain Dump would reach the override of the
    // unit, which calls this function again without end.
    unit.CmParsedVideoStreamUnitH264::Dump(text);
    Describe(CmTextWriter(text), unit);
}

void DumpMessage(std::ostream& text, const auto& message) {
    // The header is written here but not read by the Load of a message; the Load of the SEI unit
    // has consumed it by then.
    DescribeMessageHeader(CmTextWriter(text), message);
    Describe(CmTextWriter(text), message);
}

template <class T>
bool HaveSameClassAndText(const T& first, const T& second) {
    // For these polymorphic classes typeid gives the class of the object itself, not that of the
    // reference. Objects of different classes are unequal without a look at their text.
    if (typeid(first) != typeid(second)) return false;
    std::ostringstream firstText, secondText;
    // Dump is virtual, so the fields of the derived class are compared as well. A field that no
    // Describe function lists has no influence on the result.
    first.Dump(firstText);
    second.Dump(secondText);
    return firstText.view() == secondText.view();
}

}  // namespace

bool CmParsedVideoStreamUnitH264::Equals(const ImParsedVideoStreamUnit& other) const {
    // The template argument has to be given, because the two arguments have different static types
    // and deduction would fail.
    return HaveSameClassAndText<ImParsedVideoStreamUnit>(*this, other);
}

// Load functions do not read these two fields back. They start at the unit's own heading, so a
// loaded unit keeps the nal_unit_type and nal_ref_idc it had before.
void CmParsedVideoStreamUnitH264::Dump(std::ostream& text) const {
    CmTextWriter form(text);
    form.Heading("========NAL=Unit=Header=Content==============");
    form.Value("m_nal_unit_type", nal_unit_type);
    form.Value("m_nal_ref_idc", nal_ref_idc);
}

void CmParsedVideoStreamUnitH264WithoutContent::Dump(std::ostream& text) const {
    CmParsedVideoStreamUnitH264::Dump(text);
    // The heading is the entire content, and the derived class supplies it through a virtual
    // function.
    CmTextWriter(text).Heading(GetHeading());
}
void CmParsedVideoStreamUnitH264WithoutContent::Load(std::istream& text) { CmTextReader(text).Heading(GetHeading()); }

const char* CmParsedVideoStreamUnitH264Unspecified::GetHeading() const {
    return "========Unspecified=Content=================";
}
const char* CmParsedVideoStreamUnitH264EndOfSequence::GetHeading() const {
    return "========End=Of=Sequence=Content=============";
}
const char* CmParsedVideoStreamUnitH264EndOfStream::GetHeading() const {
    return "========End=Of=Stream=Content===============";
}
const char* CmParsedVideoStreamUnitH264FillerData::GetHeading() const {
    return "========Filler=Data=Content=================";
}
const char* CmParsedVideoStreamUnitH264Reserved::GetHeading() const {
    return "========Reserved=Content====================";
}

void CmParsedVideoStreamUnitH264AccessUnitDelimiter::Dump(std::ostream& text) const { DumpUnit(text, *this); }
void CmParsedVideoStreamUnitH264AccessUnitDelimiter::Load(std::istream& text) { Describe(CmTextReader(text), *this); }

void CmParsedVideoStreamUnitH264SliceLayerWithoutPartitioning::Dump(std::ostream& text) const { DumpUnit(text, *this); }
void CmParsedVideoStreamUnitH264SliceLayerWithoutPartitioning::Load(std::istream& text) {
    Describe(CmTextReader(text), *this);
}

void CmParsedVideoStreamUnitH264SliceDataPartitionA::Dump(std::ostream& text) const { DumpUnit(text, *this); }
void CmParsedVideoStreamUnitH264SliceDataPartitionA::Load(std::istream& text) { Describe(CmTextReader(text), *this); }

void CmParsedVideoStreamUnitH264SliceDataPartitionB::Dump(std::ostream& text) const { DumpUnit(text, *this); }
void CmParsedVideoStreamUnitH264SliceDataPartitionB::Load(std::istream& text) { Describe(CmTextReader(text), *this); }

void CmParsedVideoStreamUnitH264SliceDataPartitionC::Dump(std::ostream& text) const { DumpUnit(text, *this); }
void CmParsedVideoStreamUnitH264SliceDataPartitionC::Load(std::istream& text) { Describe(CmTextReader(text), *this); }

void CmParsedVideoStreamUnitH264SequenceParameterSet::Dump(std::ostream& text) const { DumpUnit(text, *this); }
void CmParsedVideoStreamUnitH264SequenceParameterSet::Load(std::istream& text) { Describe(CmTextReader(text), *this); }

void CmParsedVideoStreamUnitH264SequenceParameterSetExtension::Dump(std::ostream& text) const { DumpUnit(text, *this); }
void CmParsedVideoStreamUnitH264SequenceParameterSetExtension::Load(std::istream& text) {
    Describe(CmTextReader(text), *this);
}

void CmParsedVideoStreamUnitH264PictureParameterSet::Dump(std::ostream& text) const { DumpUnit(text, *this); }
void CmParsedVideoStreamUnitH264PictureParameterSet::Load(std::istream& text) { Describe(CmTextReader(text), *this); }

void CmParsedVideoStreamUnitH264SupplementalEnhancementInformation::Dump(std::ostream& text) const {
    // DumpUnit does not fit here, since the messages have different classes and are written
    // through their own virtual Dump.
    CmParsedVideoStreamUnitH264::Dump(text);
    DescribeSEIHeader(CmTextWriter(text), messages.size());
    for (const auto& message : messages) message->Dump(text);
}

void CmParsedVideoStreamUnitH264SupplementalEnhancementInformation::Load(std::istream& text) {
    // Old messages go first, so after an error the unit holds just the messages that were read
    // completely from this text.
    messages.clear();
    // The count is read once, before the first pass. A count of 0 leaves the list empty.
    for (std::uint64_t left = DescribeSEIHeader(CmTextReader(text), 0); left > 0; --left) {
        CmH264SupplementalEnhancementInformationMessage header;
        // A temporary base object takes the type and size, which decide the class of the real
        // message.
        DescribeMessageHeader(CmTextReader(text), header);
        // A picture timing message that the parser skipped has no block of its own.
        const bool wasSkipped =
            header.payloadType == SmH264SEIType::PicTiming && !CmTextReader(text).IsAt(PicTimingHeading);
        // A skipped picture timing message becomes a base object, just as a message of an unknown
        // type does. Creating the derived class instead would make Load look for a heading that is
        // not in the text.
        auto message = wasSkipped ? std::make_unique<CmH264SupplementalEnhancementInformationMessage>()
                                  : CreateMessage(header.payloadType);
        // The new object starts with a type and size of 0, and its own Load does not set them.
        message->payloadType = header.payloadType;
        message->payloadSize = header.payloadSize;
        // Does nothing for a base object, so the next pass continues at the header of the
        // following message.
        message->Load(text);
        // Comes after Load, so a message that fails to load is destroyed and does not enter the
        // list.
        messages.push_back(std::move(message));
    }
}

bool CmH264SupplementalEnhancementInformationMessage::Equals(
    const CmH264SupplementalEnhancementInformationMessage& other) const {
    return HaveSameClassAndText(*this, other);
}

void CmH264SupplementalEnhancementInformationMessage::Dump(std::ostream& text) const {
    // Writes no payload, because the base class stores none. Two skipped messages of the same type
    // and size are therefore equal, even if their bytes in the stream differed.
    DescribeMessageHeader(CmTextWriter(text), *this);
}

void CmH264SEIMessageBufferingPeriod::Dump(std::ostream& text) const { DumpMessage(text, *this); }
void CmH264SEIMessageBufferingPeriod::Load(std::istream& text) { Describe(CmTextReader(text), *this); }

void CmH264SEIMessagePicTiming::Dump(std::ostream& text) const { DumpMessage(text, *this); }
void CmH264SEIMessagePicTiming::Load(std::istream& text) { Describe(CmTextReader(text), *this); }

void CmH264SEIMessageUserDataUnregistered::Dump(std::ostream& text) const { DumpMessage(text, *this); }
void CmH264SEIMessageUserDataUnregistered::Load(std::istream& text) { Describe(CmTextReader(text), *this); }

void CmH264SEIMessageRecoveryPoint::Dump(std::ostream& text) const { DumpMessage(text, *this); }
void CmH264SEIMessageRecoveryPoint::Load(std::istream& text) { Describe(CmTextReader(text), *this); }

}  // namespace NmMediaProcessing
