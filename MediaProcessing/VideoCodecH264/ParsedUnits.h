// The base of all parsed H.264 NAL units, the slice units and the units with little or no content. Parameter sets are
// in ParameterSets.h and SEI messages in SEIMessages.h.
//
// Members carry the names of the syntax elements in ITU-T H.264. An element that the stream omits keeps its initial
// value. The text form is described in doc/h264-text-form.md.
//
// Not thread-safe. Load throws CmVideoParserError for text that is cut short or damaged.
#pragma once

#include <array>
#include <cstdint>
#include <iosfwd>

namespace NmMediaProcessing {

// The values of nal_unit_type (H.264 table 7-1).
struct SmH264UnitType {
    enum : std::uint32_t {
        Unspecified = 0,
        Slice = 1,
        PartitionA = 2,
        PartitionB = 3,
        PartitionC = 4,
        IdrSlice = 5,
        SEI = 6,
        SPS = 7,
        PPS = 8,
        AccessUnitDelimiter = 9,
        EndOfSequence = 10,
        EndOfStream = 11,
        FillerData = 12,
        SPSExtension = 13,
        Prefix = 14,
        LastBeforePicture = 18,  // The types from Prefix up to this one precede the picture that they belong to.
        AuxiliarySlice = 19,
        LastReserved = 23
    };
};

// Initial values that no valid stream can contain.
struct SmH264Unset {
    static constexpr std::uint32_t Field = 9999;
    static constexpr std::uint32_t ParameterSetId = 1000;
    static constexpr std::uint32_t IdrPicId = 99999;
};

class ImParsedVideoStreamUnit {
public:
    virtual ~ImParsedVideoStreamUnit() = default;

    virtual void Reset() = 0;
    virtual bool Equals(const ImParsedVideoStreamUnit& other) const = 0;
    virtual void Dump(std::ostream& text) const = 0;
    // Reads the unit's own block. The caller skips the NAL header block that Dump writes before it.
    virtual void Load(std::istream& text) = 0;
};

class CmParsedVideoStreamUnitH264 : public ImParsedVideoStreamUnit {
public:
    // Clears the two header fields. Classes that override Reset leave them unchanged.
    void Reset() override { nal_unit_type = nal_ref_idc = SmH264Unset::Field; }
    // Two units are equal if they have the same class and the same text form.
    bool Equals(const ImParsedVideoStreamUnit& other) const override;
    void Dump(std::ostream& text) const override;
    void Load(std::istream&) override {}

    std::uint32_t nal_unit_type = SmH264Unset::Field;
    std::uint32_t nal_ref_idc = SmH264Unset::Field;
};

// A unit whose block consists of its heading alone.
class CmParsedVideoStreamUnitH264WithoutContent : public CmParsedVideoStreamUnitH264 {
public:
    void Reset() override {}
    void Dump(std::ostream& text) const override;
    void Load(std::istream& text) override;

private:
    virtual const char* GetHeading() const = 0;
};

class CmParsedVideoStreamUnitH264Unspecified final : public CmParsedVideoStreamUnitH264WithoutContent {
    const char* GetHeading() const override;
};
class CmParsedVideoStreamUnitH264EndOfSequence final : public CmParsedVideoStreamUnitH264WithoutContent {
    const char* GetHeading() const override;
};
class CmParsedVideoStreamUnitH264EndOfStream final : public CmParsedVideoStreamUnitH264WithoutContent {
    const char* GetHeading() const override;
};
class CmParsedVideoStreamUnitH264FillerData final : public CmParsedVideoStreamUnitH264WithoutContent {
    const char* GetHeading() const override;
};
class CmParsedVideoStreamUnitH264Reserved final : public CmParsedVideoStreamUnitH264WithoutContent {
    const char* GetHeading() const override;
};

class CmParsedVideoStreamUnitH264AccessUnitDelimiter final : public CmParsedVideoStreamUnitH264 {
public:
    void Reset() override { primary_pic_type = 0; }
    void Dump(std::ostream& text) const override;
    void Load(std::istream& text) override;

    std::uint64_t primary_pic_type = 0;
};

// H.264 section 7.3.3. Reordering commands, prediction weights and marking operations are not kept.
struct SmH264SliceHeader {
    bool operator==(const SmH264SliceHeader&) const = default;

    std::uint32_t first_mb_in_slice = 0;
    std::uint32_t slice_type = 0;
    std::uint32_t pic_parameter_set_id = SmH264Unset::ParameterSetId;
    std::uint32_t frame_num = 0;
    bool field_pic_flag = false;
    bool bottom_field_flag = false;
    std::uint32_t idr_pic_id = SmH264Unset::IdrPicId;
    std::uint32_t pic_order_cnt_lsb = 0;
    std::int32_t delta_pic_order_cnt_bottom = 0;
    std::array<std::int32_t, 2> delta_pic_order_cnt{};
    std::uint32_t redundant_pic_cnt = 0;
    bool direct_spatial_mv_pred_flag = false;
    bool num_ref_idx_active_override_flag = false;
    std::uint32_t num_ref_idx_l0_active_minus1 = 0;
    std::uint32_t num_ref_idx_l1_active_minus1 = 0;
    std::uint32_t cabac_init_idc = 0;
    std::int32_t slice_qp_delta = 0;
    bool sp_for_switch_flag = false;
    std::int32_t slice_qs_delta = 0;
    std::uint32_t disable_deblocking_filter_idc = 0;
    std::int32_t slice_alpha_c0_offset_div2 = 0;
    std::int32_t slice_beta_offset_div2 = 0;
    std::uint32_t slice_group_change_cycle = 0;
    bool ref_pic_list_reordering_flag_l0 = false;
    bool ref_pic_list_reordering_flag_l1 = false;
};

class CmParsedVideoStreamUnitH264SliceLayerWithoutPartitioning final : public CmParsedVideoStreamUnitH264 {
public:
    void Dump(std::ostream& text) const override;
    void Load(std::istream& text) override;

    SmH264SliceHeader sliceHeader;
};

class CmParsedVideoStreamUnitH264SliceDataPartitionA final : public CmParsedVideoStreamUnitH264 {
public:
    void Dump(std::ostream& text) const override;
    void Load(std::istream& text) override;

    SmH264SliceHeader sliceHeader;
    std::uint32_t slice_id = 0;
};

class CmParsedVideoStreamUnitH264SliceDataPartitionB final : public CmParsedVideoStreamUnitH264 {
public:
    void Dump(std::ostream& text) const override;
    void Load(std::istream& text) override;

    std::uint32_t slice_id = 0;
    std::uint32_t redundant_pic_cnt = 0;  // Not part of the text form, and therefore ignored by Equals.
};

class CmParsedVideoStreamUnitH264SliceDataPartitionC final : public CmParsedVideoStreamUnitH264 {
public:
    void Dump(std::ostream& text) const override;
    void Load(std::istream& text) override;

    std::uint32_t slice_id = 0;
    std::uint32_t redundant_pic_cnt = 0;
};

}  // namespace NmMediaProcessing
