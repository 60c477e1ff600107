/*
 * Checks the parser against ffmpeg's reading of real x265 streams, and against small units written
 * by hand for the edge cases. Sps, Pps and Slice build those units from strings of bit fields,
 * which the analyzer test joins into buffers. That test feeds one analyzer step by step, so the
 * order of its steps matters.
 */
#include "MediaProcessing/VideoCodecH265/VideoParserH265.h"

#include <gmock/gmock.h>

#include <map>

#include "MediaProcessing/VideoCodecCommon/UnitsForTests.h"
#include "MediaProcessing/VideoCodecH265/VideoAnalyzerH265.h"

using namespace NmMediaProcessing;

namespace {

std::shared_ptr<CmH265VideoParserResult> Parse(std::span<const std::uint8_t> unit) {
    CmVideoParserDataSourceBufferSpan source(unit.data(), unit.size());
    return CmVideoParserH265().Parse(source);
}

// The values of the result under the names that ffmpeg prints.
std::map<std::string, std::int64_t> FieldsOf(const CmH265VideoParserResult& r) {
    // Several names share a getter, such as the SPS ID of an SPS and of a PPS. This works because
    // a traced unit brings only the names of its own type. Of the 43 reserved bits, the first is
    // bit 42 and the ninth bit 34, hence the shifts.
    std::map<std::string, std::int64_t> fields{
        {"nal_unit_type", r.GetNalUnitType()},
        {"nuh_layer_id", r.GetNuhLayerId()},
        {"first_slice_segment_in_pic_flag", r.GetDependentSliceState() == SmH265SliceState::FirstSegment},
        {"slice_pic_parameter_set_id", r.GetSlicePpsId()},
        {"sps_seq_parameter_set_id", r.GetSpsId()},
        {"pps_seq_parameter_set_id", r.GetSpsId()},
        {"vps_video_parameter_set_id", r.GetParameterSetId()},
        {"sps_video_parameter_set_id", r.GetParameterSetId()},
        {"pps_pic_parameter_set_id", r.GetParameterSetId()},
        {"vps_max_sub_layers_minus1", r.GetMaxSubLayersMinus1()},
        {"sps_max_sub_layers_minus1", r.GetMaxSubLayersMinus1()},
        {"vps_temporal_id_nesting_flag", r.GetTemporalIdNestingFlag()},
        {"sps_temporal_id_nesting_flag", r.GetTemporalIdNestingFlag()},
        {"general_profile_space", r.GetGeneralProfileSpace()},
        {"general_tier_flag", r.GetGeneralTierFlag()},
        {"general_profile_idc", r.GetGeneralProfileIdc()},
        {"general_progressive_source_flag", r.GetGeneralProgressiveSourceFlag()},
        {"general_interlaced_source_flag", r.GetGeneralInterlacedSourceFlag()},
        {"general_non_packed_constraint_flag", r.GetGeneralNonPackedConstraintFlag()},
        {"general_frame_only_constraint_flag", r.GetGeneralFrameOnlyConstraintFlag()},
        {"general_max_12bit_constraint_flag", r.GetGeneralReservedBits() >> 42},
        {"general_lower_bit_rate_constraint_flag", r.GetGeneralReservedBits() >> 34 & 1},
        {"general_inbld_flag", r.GetGeneralInbldFlag()},
        {"general_level_idc", r.GetGeneralLevelIdc()},
        {"chroma_format_idc", r.GetChromaFormatIdc()},
        {"bit_depth_luma_minus8", r.GetBitDepthLumaMinus8()},
        {"bit_depth_chroma_minus8", r.GetBitDepthChromaMinus8()},
        {"vps_max_dec_pic_buffering_minus1[" + std::to_string(r.GetMaxSubLayersMinus1()) + "]",
         r.GetMaxDecPicBuffering() - 1}};
    // Flag 0 is the first bit of the stream and thus bit 31; flag 1 is bit 30.
    for (int i = 0; i < 32; ++i)
        fields["general_profile_compatibility_flag[" + std::to_string(i) + "]"] =
            r.GetGeneralProfileCompatibilityFlags() >> (31 - i) & 1;
    return fields;
}

// An item n:v is a field of n bits with value v, and uN is an Exp-Golomb code. With two
// sub-layers, the 88 bits of the profile and the level 120 are followed by the flags 01 for a
// level alone, 2 * (8 - 1) = 14 reserved bits and the level 90. `size` holds width, height and the
// window flag with its offsets.
Bytes Sps(int layer, const std::string& size, const char* id = "u0") {
    return NalUnit("0 6:33 6:" + std::to_string(layer) + " 001 4:0 3:1 1 88:1 8:120 01 14:0 8:90 " + id + " u1 " +
                   size + " u0 u0");
}
Bytes Pps(const std::string& ids) { return NalUnit("0 6:34 6:0 001 " + ids); }
// In a key slice, the second 1 is no_output_of_prior_pics_flag and `pps` follows. Other slices
// lack that flag, so there the 1 is already the code for PPS 0.
Bytes Slice(int type, const std::string& pps = "u0") {
    return NalUnit("0 6:" + std::to_string(type) + " 6:0 001 1 1 " + pps + " 16:65535");
}

}  // namespace

TEST(VideoParserH265, ParsesStreamsAsFfmpegReadsThem) {
    const std::pair<const char*, const char*> encodings[] = {
        {"yuv420p", "temporal-layers=1:open-gop=1:scaling-list=default"},
        {"yuv420p10le", "interlace=tff:slices=2:wpp=1"},
        {"yuv422p", "hrd=1:vbv-bufsize=100:vbv-maxrate=100:aud=1"},
        {"yuv444p12le", "weightp=1"}};
    for (const auto& [format, parameters] : encodings) {
        SCOPED_TRACE(format);
        // Neither 100 nor 130 is a multiple of 8, as coded sizes must be, so each SPS needs a
        // conformance window and the size check below covers cropping.
        const std::string stream = NmTesting::JoinPayloads(
            NmTesting::MakeVideoClip({.codec = SmVideoCodec::H265,
                                      .width = 100,
                                      .height = 130,
                                      .pictures = 8,
                                      .bPictures = 2,
                                      .arguments = {"-pix_fmt", format, "-x265-params",
                                                    std::string("log-level=none:pools=1:info=0:") + parameters}}));
        const Bytes bytes(stream.begin(), stream.end());
        const auto units = FindH265NalUnits(bytes.data(), bytes.size());
        const auto traced = TraceHeaders(stream, "hevc");
        // Units and traces are compared by index, so differing counts must stop the test.
        ASSERT_EQ(units.size(), traced.size());
        int compared = 0;
        for (std::size_t i = 0; i < units.size(); ++i) {
            // The units come without start codes, so the parser has to supply the prefix that is
            // checked below.
            const auto result = Parse({&bytes[units[i].offset], units[i].length});
            if (units[i].length < 5) continue;  // Without its start code, a delimiter is too short for the parser.
            ASSERT_TRUE(result->IsValid());
            EXPECT_EQ(units[i].type, result->GetNalUnitType());
            EXPECT_EQ(result->GetStartCodePrefix(), result->IsParameterSet() ? Bytes({0, 0, 0, 1}) : Bytes({0, 0, 1}));
            const auto fields = FieldsOf(*result);
            for (const SmTracedField& field : traced[i]) {
                if (!fields.contains(field.name)) continue;
                EXPECT_EQ(fields.at(field.name), field.value) << field.name;
                ++compared;
            }
        }
        // Names that are not in the map are passed over, so a minimum count shows that enough
        // fields were really compared.
        EXPECT_GT(compared, 120);
        SmVideoAnalysisResult size;
        EXPECT_TRUE(CmVideoAnalyzerH265().Analyze(bytes.data(), bytes.size(), size));
        EXPECT_EQ(size, (SmVideoAnalysisResult{100, 130}));
    }
}

TEST(VideoParserH265, ReadsOnlyCompleteHeaders) {
    // Four bytes, one fewer than a start code and a header need.
    EXPECT_FALSE(Parse(Bytes{0, 0, 1, 0x40})->IsValid());
    // 0xC0 sets forbidden_zero_bit.
    EXPECT_FALSE(Parse(Bytes{0, 0, 1, 0xC0, 1, 0x80})->IsValid());
    EXPECT_EQ(Parse(Bytes{0, 1, 0xC0, 7, 7, 7, 7})->GetNalUnitType(),
              0);  // The first byte is not part of a start code.
    // An extra zero before the start code is skipped, and no prefix is offered.
    EXPECT_TRUE(Parse(Bytes{0} + Slice(1))->GetStartCodePrefix().empty());
    // This SPS ends inside its profile fields.
    EXPECT_THROW(Parse(NalUnit("0 6:33 6:0 001 8:1")), CmVideoParserError);

    // The first unit has only one header byte and is left out. The second has a four-byte start
    // code at 4, so its header is at 8; 0x48 holds type 36 and 0x4A type 37.
    const Bytes stream{0, 0, 1, 0x48, 0, 0, 0, 1, 0x48, 1, 0, 0, 1, 0x4A, 1};
    EXPECT_THAT(FindH265NalUnits(stream.data(), stream.size()),
                testing::ElementsAre(SmH265NalUnit{8, 2, 36}, SmH265NalUnit{13, 2, 37}));
}

TEST(VideoAnalyzerH265, RemembersTheSizeOfTheLastKeyPicture) {
    constexpr int trailing = 1, idr = 19, cra = 21;
    // Each step builds on the parameter sets and the size left by those before. NonKeyPicture
    // replaces SPS 0 but keeps the old size, and SpsSentBefore uses the SPS and PPS 1 that
    // UnusedSpsBehind stored. In Damaged, the SPS runs out of bits before it can replace the
    // stored one.
    const struct {
        const char* name;
        Bytes data;
        SmVideoAnalysisResult size;
    } steps[] = {{"KeyPictureWithoutSps", Slice(idr), {}},
                 {"Cropped", Sps(0, "u1920 u1088 1 u0 u0 u0 u4") + Slice(idr), {1920, 1080}},
                 {"NonKeyPicture", Sps(0, "u64 u64 0") + Slice(trailing), {1920, 1080}},
                 {"KeyPictureThatIsNoIdr", Sps(0, "u640 u480 0") + Slice(cra), {640, 480}},
                 {"Damaged", Sps(0, "u64") + Slice(idr), {640, 480}},
                 {"OtherLayer", Sps(1, "u64 u64 0") + Slice(idr), {640, 480}},
                 {"UnusedSpsBehind", Sps(0, "u64 u64 0", "u1") + Pps("u1 u1") + Slice(idr), {640, 480}},
                 {"SpsSentBefore", Slice(idr, "u1"), {64, 64}},
                 {"CroppedAway", Sps(0, "u64 u64 1 u33 u0 u0 u0") + Slice(idr), {}},
                 {"TooWide", Sps(0, "u65536 u64 0") + Slice(idr), {}}};
    CmVideoAnalyzerH265 analyzer;
    for (const auto& step : steps) {
        // Starts with a non-empty size to show that Analyze overwrites it even when it returns
        // false.
        SmVideoAnalysisResult size{1, 1};
        EXPECT_EQ(analyzer.Analyze(step.data.data(), step.data.size(), size), step.size.width != 0) << step.name;
        EXPECT_EQ(size, step.size) << step.name;
    }
}
