/*
 * Checks the H.264 parser against two references: ffmpeg's trace of the headers for encoded clips,
 * and hand-written units with known values or outcomes. ParseAll cuts a stream into units and
 * feeds them to one parser, so parameter sets from earlier units serve later ones. Parsed units
 * are judged through their text form, which FieldsOf turns into names and values and
 * ExpectRoundTrip loads back for comparison. Normalize first brings ffmpeg's trace to the same
 * names and values. The last tests pin the text form itself: its layout, its independence of the
 * locale and its handling of false counts.
 */
#include "MediaProcessing/VideoCodecH264/VideoParserH264.h"

#include <gmock/gmock.h>

#include <map>
#include <set>
#include <sstream>

#include "MediaProcessing/VideoCodecH264/H264ForTests.h"
#include "MediaProcessing/VideoCodecH264/ParameterSets.h"
#include "MediaProcessing/VideoCodecH264/SEIMessages.h"
#include "Primitives/BitStream/StartCode.h"
#include "Testing/Errors.h"
#include "Testing/HostLocale.h"

using namespace NmMediaProcessing;
using namespace NmMediaProcessing::NmH264;
using NmBitStream::FindAnnexBUnit;
using NmBitStream::SmAnnexBUnit;
using Level = SmH264CheckLevel;
using Code = CmVideoParserErrorCode;

namespace {

// Returns one result per unit, in stream order. An error thrown by Parse leaves this function and
// discards the results so far, so callers that expect errors must catch them around the whole
// call.
std::vector<SmH264VideoParserResult> ParseAll(const Bytes& stream, Level level = Level::Tolerant) {
    CmVideoParserH264 parser;
    // In order: the check level, keepParsedUnit, extractUserData and computePictureSize. Without
    // keepParsedUnit the tests would have no unit to dump.
    parser.SetOptions({level, true, true, true});
    std::vector<SmH264VideoParserResult> results;
    // Each search starts where the previous unit ended, and a unit of size zero means that none is
    // left.
    for (SmAnnexBUnit unit; (unit = FindAnnexBUnit(stream, unit.offset + unit.size)).size != 0;) {
        CmVideoParserDataSourceBufferSpan source(stream.data() + unit.offset, unit.size);
        // Parse needs a fresh result for every unit, and emplace_back supplies it.
        const bool accepted = parser.Parse(source, results.emplace_back());
        EXPECT_EQ(accepted, results.back().isParsed);
    }
    return results;
}

std::string TextOf(const ImParsedVideoStreamUnit& unit) {
    std::ostringstream text;
    unit.Dump(text);
    return text.str();
}

// Loads the unit's text into a new unit if it has one of the given classes.
template <class... Units>
int ExpectRoundTripAs(const ImParsedVideoStreamUnit& unit) {
    // Returns 1 if `unit` is a `Unit` or derives from it, and 0 otherwise. The argument is a
    // default unit that serves as the target of the load.
    const auto attempt = [&]<class Unit>(Unit loaded) {
        if (dynamic_cast<const Unit*>(&unit) == nullptr) return 0;
        std::istringstream text(TextOf(unit));
        std::string word;
        // Load starts after the unit header, so the header is consumed here: the heading, which is
        // one word because it has no spaces, then two pairs of label and number.
        text >> word >> word >> loaded.nal_unit_type >> word >> loaded.nal_ref_idc;
        loaded.Load(text);
        // Another word can be read only if Load left part of the text behind, for example a field
        // that is written but not read.
        EXPECT_FALSE(text >> word) << "unread: " << word;
        EXPECT_TRUE(loaded.Equals(unit));
        // Guards the check above: an Equals that returned true for everything would fail here.
        EXPECT_FALSE(Unit().Equals(unit));
        return 1;
    };
    // Tries every listed class and adds up the matches.
    return (attempt(Units()) + ...);
}

void ExpectRoundTrip(const ImParsedVideoStreamUnit& unit) {
    // Exactly one class has to match. A sum of 0 would mean that the unit was not checked at all,
    // and a larger sum that a listed class derives from another one.
    EXPECT_EQ(
        (ExpectRoundTripAs<
            CmParsedVideoStreamUnitH264SequenceParameterSet, CmParsedVideoStreamUnitH264PictureParameterSet,
            CmParsedVideoStreamUnitH264SequenceParameterSetExtension,
            CmParsedVideoStreamUnitH264SliceLayerWithoutPartitioning, CmParsedVideoStreamUnitH264SliceDataPartitionA,
            CmParsedVideoStreamUnitH264SliceDataPartitionB, CmParsedVideoStreamUnitH264SliceDataPartitionC,
            CmParsedVideoStreamUnitH264SupplementalEnhancementInformation,
            CmParsedVideoStreamUnitH264AccessUnitDelimiter, CmParsedVideoStreamUnitH264FillerData>(unit)),
        1);
}

// The fields of the text form, named as ffmpeg names them.
std::map<std::string, std::set<std::int64_t>> FieldsOf(const ImParsedVideoStreamUnit& unit) {
    // Maps the names in our text, without their prefix, to those in ffmpeg's trace. A name missing
    // here is looked up unchanged, and if ffmpeg spells it differently the field silently drops
    // out of the comparison.
    static const std::map<std::string, std::string> renamed{
        {"num_ref_frames", "max_num_ref_frames"},
        {"gaps_in_frame_num_value_allowed_flag", "gaps_in_frame_num_allowed_flag"},
        {"num_reorder_frames", "max_num_reorder_frames"},
        {"pic_order_present_flag", "bottom_field_pic_order_in_frame_present_flag"},
        {"ref_pic_list_reordering_flag_l0", "ref_pic_list_modification_flag_l0"},
        {"ref_pic_list_reordering_flag_l1", "ref_pic_list_modification_flag_l1"}};
    // A name can occur several times in one unit, as when an SEI unit has several messages, so all
    // its values are collected.
    std::map<std::string, std::set<std::int64_t>> fields;
    std::istringstream lines(TextOf(unit));
    for (std::string line; std::getline(lines, line);) {
        // Drops the "m_" prefix. Headings lose two characters as well, but have no number after
        // their first word and are skipped below.
        std::istringstream words(line.substr(2));
        std::string name;
        std::int64_t first, second;
        if (!(words >> name >> first)) continue;
        if (renamed.contains(name)) name = renamed.at(name);
        // Two numbers are an index and a value: "m_offset_for_ref_frame 1 -4" puts -4 under
        // "offset_for_ref_frame[1]". A single number is the value itself.
        if (words >> second)
            fields[name + "[" + std::to_string(first) + "]"].insert(second);
        else
            fields[name].insert(first);
    }
    return fields;
}

// Turns the coded differences of scaling lists into values, and gives a few fields the names that we use.
void Normalize(std::vector<SmTracedField>& fields) {
    // Carries the previous scale from one difference to the next, so the fields must be in stream
    // order.
    std::int64_t scale = 8;
    for (SmTracedField& field : fields) {
        if (field.name.starts_with("delta_scale[")) {
            // Every list starts again from 8. Differences of -2 and 3 give (8 - 2 + 256) % 256 = 6
            // and then (6 + 3 + 256) % 256 = 9. A result of zero stands for no new scale, so the
            // previous value is recorded instead.
            const std::int64_t last = field.name == "delta_scale[0]" ? 8 : scale;
            scale = (last + field.value + 256) % 256;
            field = {"scalingList" + field.name.substr(field.name.find('[')), scale != 0 ? scale : last};
        }
        // Turns "num_ref_idx_l0_default_active_minus1" into "num_ref_idx_l0_active_minus1", the
        // name that our text uses for the defaults too.
        if (field.name.starts_with("num_ref_idx") && field.name.find("_default") != std::string::npos)
            field.name.erase(field.name.find("_default"), 8);
    }
}

struct SmStreamCase {
    const char* name;
    std::vector<std::string> arguments;
    std::vector<std::string> expectedFields;  // They prove that the encoder used the feature.
};
// GoogleTest finds this by argument-dependent lookup, so it has to stay in the namespace of
// SmStreamCase. Failures then show the name of the case.
void PrintTo(const SmStreamCase& c, std::ostream* out) { *out << c.name; }
class CmH264Streams : public testing::TestWithParam<SmStreamCase> {};

}  // namespace

// Compares unit by unit. A traced field that our text lacks is skipped, so the counts at the end
// make sure that enough was compared.
TEST_P(CmH264Streams, ParseAsFfmpegReadsThem) {
    const std::string stream = NmTesting::JoinPayloads(NmTesting::MakeVideoClip({.width = 100,
                                                                                 .height = 72,
                                                                                 .pictures = 12,
                                                                                 .groupLength = 8,
                                                                                 .bPictures = 2,
                                                                                 .filters = "fade=in:0:12",
                                                                                 .arguments = GetParam().arguments}));
    const auto results = ParseAll(Bytes(stream.begin(), stream.end()));
    auto traced = TraceHeaders(stream, "h264");
    // Results and trace are paired by index, so a difference in length would make every later
    // comparison meaningless and ends the test.
    ASSERT_EQ(results.size(), traced.size());

    std::set<std::string> compared, seen;
    int pictures = 0;
    for (std::size_t i = 0; i < results.size(); ++i) {
        SCOPED_TRACE(i);
        ASSERT_TRUE(results[i].isParsed);
        const auto fields = FieldsOf(*results[i].parsedUnit);
        Normalize(traced[i]);
        // Set while the trace is inside a scaling list whose present flag our text does not have.
        // Its entries share names such as "scalingList[3]" with the other lists, and would
        // otherwise be compared with values of the wrong list.
        bool isDroppedList = false;
        for (const SmTracedField& field : traced[i]) {
            seen.insert(field.name);
            const auto ours = fields.find(field.name);
            if (field.name.find("scaling_list_present_flag") != std::string::npos) isDroppedList = ours == fields.end();
            if (ours == fields.end() || (isDroppedList && field.name.starts_with("scalingList"))) continue;
            // Only membership is checked, because the values of repeated fields are pooled under
            // one name.
            EXPECT_THAT(ours->second, testing::Contains(field.value)) << field.name;
            compared.insert(field.name);
        }
        ExpectRoundTrip(*results[i].parsedUnit);
        // Counts access units rather than slices: with three slices per picture the total must
        // still be 12.
        pictures += results[i].unitStartState == SmH264UnitStartState::BeginsAccessUnit;
        if (!results[i].hasPicture) continue;
        // Neither side is a multiple of 16, so the coded picture is at least 112 by 80 and only
        // correct cropping gives 100 by 72.
        EXPECT_EQ(results[i].pictureSize->width, 100u);
        EXPECT_EQ(results[i].pictureSize->height, 72u);
    }
    EXPECT_EQ(pictures, 12);
    EXPECT_GT(compared.size(), 60u);
    EXPECT_THAT(seen, testing::IsSupersetOf(GetParam().expectedFields));
}

// The lambda makes each case name part of a test name, so the names must be unique and consist of
// letters and digits.
INSTANTIATE_TEST_SUITE_P(
    , CmH264Streams,
    testing::Values(
        SmStreamCase{
            "BaselineWithSlices", {"-profile:v", "baseline", "-x264-params", "slices=3:aud=1"}, {"primary_pic_type"}},
        SmStreamCase{"MainWithWeights",
                     {"-profile:v", "main", "-x264-params", "weightp=2:ref=4:b-pyramid=normal:deblock=-2,3"},
                     {"luma_weight_l0[0]", "memory_management_control_operation"}},
        SmStreamCase{"HighWithScalingLists",
                     {"-x264-params", "cqm4=6,9,12,15,9,12,15,18,12,15,18,21,15,18,21,24"},
                     {"scalingList[15]"}},
        SmStreamCase{
            "High10WithFullVui",
            {"-pix_fmt", "yuv420p10le", "-aspect", "7:3", "-x264-params",
             "overscan=show:videoformat=pal:colorprim=bt709:transfer=bt709:colormatrix=bt709:chromaloc=1"},
            {"sar_width", "overscan_appropriate_flag", "colour_primaries", "chroma_sample_loc_type_top_field"}},
        SmStreamCase{"High422", {"-pix_fmt", "yuv422p"}, {"chroma_format_idc"}},
        SmStreamCase{"High444WithScalingLists",
                     {"-pix_fmt", "yuv444p", "-x264-params", "cqm=jvt:weightp=2"},
                     {"separate_colour_plane_flag"}},
        SmStreamCase{"Gray", {"-pix_fmt", "gray", "-x264-params", "weightp=2"}, {"luma_log2_weight_denom"}},
        SmStreamCase{"Hrd",
                     {"-b:v", "300k", "-x264-params", "nal-hrd=cbr:vbv-maxrate=300:vbv-bufsize=100:pic-struct=1"},
                     {"cbr_flag[0]", "initial_cpb_removal_delay[0]", "dpb_output_delay"}},
        SmStreamCase{
            "Interlaced", {"-flags", "+ildct", "-x264-params", "tff=1"}, {"pic_struct", "delta_pic_order_cnt_bottom"}},
        SmStreamCase{"OpenGop", {"-x264-params", "open-gop=1"}, {"recovery_frame_cnt"}}),
    [](const auto& info) { return std::string(info.param.name); });

TEST(VideoParserH264, ReadsWhatNoEncoderAtHandWrites) {
    const Bytes start = Sps() + Pps() + Idr();
    // In the order of the VUI syntax, the ninth flag is pic_struct_present_flag. Without it a
    // picture timing message carries no clock timestamps, and NegativeTimeOffset would have no
    // time offset to read.
    const Bytes timedSps = Sps("0", "1 0 0 0 0 0 0 0 1 0");
    // The low five bits of the header byte are the unit type: 66 & 31 = 2 is partition A, and 67
    // and 68 below are B and C.
    const Bytes partitions = NalUnit("8:66 u0 u5 u0 4:1 0 0 0 0 s0 u7");
    // Some expected values are derived. An SEI payload type adds up its bytes, so 255 and 45 give
    // 300. A time offset is signed and 24 bits wide here, so 16777214 is 2^24 - 2 and reads as -2.
    const struct {
        const char* name;
        Bytes stream;
        const char* text;  // A line of the last unit.
    } cases[] = {
        {"InterleavedGroups", Pps("u1 u0 u4 u9"), "m_run_length_minus1 1 9\n"},
        {"ForegroundGroups", Pps("u1 u2 u4 u9"), "m_bottom_right 0 9\n"},
        {"ExplicitGroups", Pps("u2 u6 u2 00 01 10"), "m_slice_group_id 2 2\n"},
        {"ChangingGroups", Sps() + Pps("u1 u4 0 u1019") + Idr(), "m_slice_group_change_cycle 7\n"},
        {"PictureOrderCycle", NalUnit("8:103 8:66 8:0 8:30 u0 u0 u1 0 s1 s2 u2 s3 s-4 u1 0 u9 u9 1 1 0 0"),
         "m_offset_for_ref_frame 1 -4\n"},
        {"Extension", SpsExtension(), "m_alpha_transparent_value 3\n"},
        {"LastFieldReference", start + Slice(1, TopField, "1 u31"), "m_num_ref_idx_l0_active_minus1 31\n"},
        {"PartitionA", start + partitions, "m_slice_id 7\n"},
        {"PartitionB", start + partitions + NalUnit("8:67 u7"), "m_slice_id 7\n"},
        {"PartitionC", start + partitions + NalUnit("8:68 u7"), "m_slice_id 7\n"},
        {"LongPayloadType", Sei("8:255 8:45 8:1 8:7"), "m_payloadType 300\n"},
        {"BytesAfterTheKnownFields", Sei("8:6 8:3 u0 1 0 00 100 16:4660 8:255 8:45 8:1 8:7"), "m_payloadType 300\n"},
        {"SizeThreeAfterTypeZero", Sps() + Sei("8:0 8:3 u0 1000000"), "m_payloadSize 3\n"},
        {"NegativeTimeOffset", timedSps + Pps() + Idr() + Sei("8:1 8:7 4:0 1 2:0 0 5:0 000 8:9 1 6:30 0 24:16777214"),
         "m_time_offset 0 -2\n"}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        const auto results = ParseAll(c.stream);
        ASSERT_TRUE(results.back().isParsed);
        EXPECT_THAT(TextOf(*results.back().parsedUnit), testing::HasSubstr(c.text));
        ExpectRoundTrip(*results.back().parsedUnit);
    }
}

// The last unit decides the outcome, unless an earlier one throws. Units before it only set up the
// state that the case needs.
TEST(VideoParserH264, JudgesUnitsByCheckLevel) {
    // Other values are error codes.
    constexpr std::uint32_t accepted = 100, tolerated = 101, refused = 102;
    const Bytes start = Sps() + Pps() + Idr();
    // Removes the first byte of the start code and leaves the rest of the unit as it was.
    const auto shortened = [](const Bytes& unit) { return Bytes(unit.begin() + 1, unit.end()); };
    const struct {
        const char* name;
        Bytes stream;
        // Indexed by the value of the check level: Tolerant, Strict, NoRangeChecks. The last level
        // lets PictureOrderType3 pass, but still rejects SPS id 32, which is one beyond the
        // largest id of 31.
        std::array<std::uint32_t, 3> outcomes;
    } cases[] = {{"SpsIdBeyondTheTable", NalUnit("8:103 8:66 8:0 8:30 u32 u0 u2 u1 0 u9 u9 1 1 0 0"), {1, 1, 1}},
                 {"PictureOrderType3", NalUnit("8:103 8:66 8:0 8:30 u0 u0 u3 u1 0 u9 u9 1 1 0 0"), {1, 1, accepted}},
                 {"HugeOrderCycle", NalUnit("8:103 8:66 8:0 8:30 u0 u0 u1 0 s0 s0 u2000000000"), {1, 1, 3}},
                 {"HugeGroupMap", Pps("u1 u6 u2147483647"), {3, 3, 3}},
                 {"NineSliceGroups", Pps("u8 u1"), {1, 1, 1}},
                 {"ChangeRateOfZero", Pps("u1 u4 0 32:0 1 32:4294967295"), {1, 1, 1}},
                 {"FieldWiderThan32Bits", NalUnit("8:109 u0 u1 u24 0 66:0 0"), {1, 1, 1}},
                 {"VuiCutShort", Sps("0", "1 0 0 0 0 0 0 0 0 1"), {tolerated, 3, 3}},
                 {"UnknownPps", Sps() + Idr(), {refused, 1, 1}},
                 {"RecoveryPoint", Sps() + Pps() + Slice(1), {accepted, accepted, accepted}},
                 {"TooManyReferences", start + Slice(1, Frame, "1 u32"), {refused, refused, accepted}},
                 {"ShortStartCode", start + shortened(Slice(1)), {tolerated, refused, refused}},
                 {"RepeatedParity", start + Slice(1, BottomField) + Slice(2, BottomField), {accepted, 7, accepted}},
                 {"TopFieldAfterFrame", start + Slice(1, TopField), {accepted, accepted, accepted}},
                 {"TwoDelimiters", Delimiter() + Delimiter(), {refused, refused, refused}},
                 {"DelimiterAfterSei", Sei() + Delimiter(), {refused, 5, 5}},
                 {"EndWithoutPicture", Sps() + Pps() + EndOfSequence(), {5, 5, 5}},
                 {"UnknownSei", Sei("8:4 8:1 8:7"), {tolerated, 1, tolerated}},
                 {"TimingBeforeFirstSlice", Sps() + Sei("8:1 8:1 8:4"), {tolerated, 1, 1}},
                 {"TimingWithoutVui", start + Sei("8:1 8:1 8:4"), {1, 1, 1}},
                 {"UserDataWithoutUuid", Sei("8:5 8:15 128:1"), {1, 1, 1}},
                 {"UserDataBeyondTheUnit", Sei("8:5 8:200 128:1"), {3, 3, 3}},
                 {"UnitType24", NalUnit("8:24"), {refused, refused, refused}}};
    for (const auto& c : cases) {
        for (const Level level : {Level::Tolerant, Level::Strict, Level::NoRangeChecks}) {
            std::uint32_t outcome = 0;
            // If ParseAll throws, `outcome` stays 0 and the error code is compared instead.
            // Refusal is tested before tolerance, so a refused unit counts as refused even if it
            // also deviates.
            const auto code = NmTesting::CodeOf<CmVideoParserError>([&] {
                const auto results = ParseAll(c.stream, level);
                outcome = !results.back().isParsed ? refused : results.back().toleratedDeviation ? tolerated : accepted;
            });
            const auto index = static_cast<std::size_t>(level);
            EXPECT_EQ(code.value_or(outcome), c.outcomes[index]) << c.name << " at level " << index;
        }
    }
}

TEST(VideoParserH264, ExtractsTheFirstUserData) {
    // Two messages of type 5. The first has 18 bytes: a UUID of 16 bytes with the value 1, then 2
    // and 3. The second has a different UUID and payload, which must not replace or extend the
    // first.
    const auto results = ParseAll(Sei("8:5 8:18 128:1 8:2 8:3  8:5 8:17 128:4 8:5"));
    EXPECT_TRUE(results.back().hasUserData);
    EXPECT_EQ(results.back().userData, Bytes(15) + Bytes({1, 2, 3}));
}

// Compares the literal text because a round trip cannot notice a changed label or heading: the
// reader discards both.
TEST(TextFormH264, HasTheDocumentedLayout) {
    EXPECT_EQ(TextOf(*ParseAll(Delimiter()).back().parsedUnit),
              "========NAL=Unit=Header=Content==============\n"
              "m_nal_unit_type 9\n"
              "m_nal_ref_idc 0\n"
              "========Access=Unit=Delimiter=Content=======\n"
              "m_primary_pic_type 5\n");
}

TEST(TextFormH264, IsTheSameInAnyLocale) {
    // Has to outlive both checks, so that writing and reading happen under the changed locale.
    const NmTesting::CmHostLocale locale;
    CmParsedVideoStreamUnitH264SequenceParameterSet unit;
    // Seven digits, so a locale that groups digits would put separators into the number.
    unit.offset_for_non_ref_pic = -1234567;
    EXPECT_THAT(TextOf(unit), testing::HasSubstr(" -1234567\n"));
    EXPECT_EQ(ExpectRoundTripAs<CmParsedVideoStreamUnitH264SequenceParameterSet>(unit), 1);
}

// Load skips labels and headings unread, so "=" and single letters can stand in for them here.
TEST(TextFormH264, LoadDoesNotTrustCounts) {
    const auto codeOf = [](auto unit, const char* text) {
        std::istringstream stream(text);
        return NmTesting::CodeOf<CmVideoParserError>([&] { unit.Load(stream); });
    };
    using PictureSet = CmParsedVideoStreamUnitH264PictureParameterSet;
    // Announces four billion entries but holds one, "id 0 1". The list grows only as entries are
    // read, so the load fails at the second entry instead of allocating for the count.
    EXPECT_EQ(codeOf(PictureSet(), "= a 0 b 0 c 0 d 0 groups 1 type 6 e 0 f 0 units 4000000000 id 0 1"),
              Code::UnitTooShort);
    // The coded number is one less than the number of groups, so 8 means nine groups where H.264
    // allows eight at most.
    EXPECT_EQ(codeOf(PictureSet(), "= a 0 b 0 c 0 d 0 groups 8 type 0"), Code::IllegalValue);
    // The count needs more than 32 bits and no message follows it. The reader reports a number too
    // large for its type and the end of the text with the same code.
    EXPECT_EQ(codeOf(CmParsedVideoStreamUnitH264SupplementalEnhancementInformation(), "= count 99999999999"),
              Code::UnitTooShort);
}
