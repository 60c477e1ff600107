/*
 * Tests the codec table with generated clips and a few handmade streams. The parameterised test
 * takes each case through the analyzer and the splitter, first with real pictures and then with
 * input that must be refused. The remaining tests cover one boundary between MPEG-4 pictures and
 * the errors for codecs without a parser.
 */
#include "MediaProcessing/StreamAnalyzer/CodecTable.h"

#include <gmock/gmock.h>

#include "MediaProcessing/StreamAnalyzer/PacketsForTests.h"
#include "Primitives/Error/Error.h"

using namespace NmMediaProcessing;
using Codec = SmVideoCodec;

namespace {

// Returns the pictures that the splitter finds before it finishes or refuses.
std::vector<Bytes> Split(ImVideoSequenceSplitter& splitter, const Bytes& stream) {
    std::vector<Bytes> pictures;
    // Starts with moreData set so that the loop is entered. The same object goes back into each
    // call, which lets the splitter continue after the previous unit.
    SmSequenceSplitResult unit{.moreData = true};
    while (unit.moreData && splitter.Split(stream.data(), stream.size(), unit) && unit.length != 0) {
        EXPECT_EQ(unit.index, pictures.size());
        EXPECT_EQ(unit.sequenceStart, pictures.empty());
        pictures.emplace_back(stream.data() + unit.offset, stream.data() + unit.offset + unit.length);
    }
    return pictures;
}

struct SmCodecCase {
    const char* name;
    // The value given to the table, while `encoder` is the one that the clip is made with. They
    // differ for variants: MPEG4ShortHeader is tested with an H.263 clip.
    std::uint32_t codec;
    std::uint32_t encoder;
    int width, height;
    std::vector<std::string> arguments;
};
// GoogleTest finds this by its name and prints the case by name instead of as raw bytes.
void PrintTo(const SmCodecCase& c, std::ostream* out) { *out << c.name; }
class CmCodecs : public testing::TestWithParam<SmCodecCase> {};

}  // namespace

TEST_P(CmCodecs, FindTheSizeAndThePictures) {
    const SmCodecCase& c = GetParam();
    // Three pictures give a key picture and two that follow it. JPEG needs only one, because its
    // splitter takes the whole buffer as a single picture.
    const std::vector<Bytes> pictures =
        c.codec == Codec::MxPEG ? MakeMxPEGFrames()
                                : PayloadsOf(NmTesting::MakeVideoClip({.codec = c.encoder,
                                                                       .width = c.width,
                                                                       .height = c.height,
                                                                       .pictures = c.codec == Codec::JPEG ? 1 : 3,
                                                                       .arguments = c.arguments}));
    SmVideoAnalysisResult size;
    EXPECT_TRUE(CreateVideoAnalyzer(c.codec)->Analyze(pictures[0].data(), pictures[0].size(), size));
    EXPECT_EQ(size, (SmVideoAnalysisResult{std::uint64_t(c.width), std::uint64_t(c.height)}));
    // Forty equal bytes contain no start code. `size` still holds the result from above, so the
    // checks also show that a failed analysis clears it.
    const Bytes junk(40, 7);
    EXPECT_FALSE(CreateVideoAnalyzer(c.codec)->Analyze(junk.data(), junk.size(), size));
    EXPECT_EQ(size, SmVideoAnalysisResult());

    // One splitter serves all the calls below, which shows that a new result object starts a new
    // search.
    const auto splitter = CreateVideoSequenceSplitter(c.codec);
    const Bytes group = Concatenate(pictures);
    EXPECT_EQ(Split(*splitter, group), pictures);
    // The JPEG splitter accepts any buffer, and there are no second and third pictures to join.
    if (c.codec == Codec::JPEG) return;
    // The stream holds six pictures, but only the first three may come back.
    EXPECT_EQ(Split(*splitter, group + group), pictures) << "a second key picture ends the sequence";
    // Without a key picture at the front no sequence can begin.
    EXPECT_THAT(Split(*splitter, pictures[1] + pictures[2]), testing::IsEmpty());
    EXPECT_THAT(Split(*splitter, junk), testing::IsEmpty());
}

// Many sizes are deliberately no multiple of 16. H.264 codes 180 lines as 192, so the analyzer has
// to subtract the cropping to find the right height. The function at the end supplies the test
// names, which must be unique and free of spaces and punctuation.
INSTANTIATE_TEST_SUITE_P(
    , CmCodecs,
    testing::Values(SmCodecCase{"H264Cropped", Codec::H264, Codec::H264, 320, 180, {}},
                    SmCodecCase{
                        "H264Interlaced", Codec::H264, Codec::H264, 320, 180, {"-flags", "+ildct", "-slices", "2"}},
                    SmCodecCase{"H265Cropped", Codec::H265, Codec::H265, 322, 180, {}},
                    SmCodecCase{"H265WithSlicesAndDelimiters",
                                Codec::H265,
                                Codec::H265,
                                320,
                                180,
                                {"-x265-params", "log-level=none:slices=3:aud=1:hash=1:repeat-headers=1"}},
                    SmCodecCase{"MPEG4", Codec::MPEG4SP, Codec::MPEG4, 322, 180, {"-aspect", "7:3"}},
                    SmCodecCase{"MPEG4WithResyncMarkers",
                                Codec::MPEG4ASP,
                                Codec::MPEG4,
                                322,
                                180,
                                {"-ps", "100", "-flags", "+qpel", "-bf", "1"}},
                    SmCodecCase{"MPEG4ShortHeader", Codec::MPEG4ShortHeader, Codec::H263, 128, 96, {}},
                    SmCodecCase{"H263", Codec::H263, Codec::H263, 352, 288, {"-ps", "100"}},
                    SmCodecCase{"H263PlusStandardSize", Codec::H263PlusPlus, Codec::H263, 176, 144, {"-c:v", "h263p"}},
                    SmCodecCase{"H263PlusCustomSize", Codec::H263PlusPlus, Codec::H263, 324, 180, {"-c:v", "h263p"}},
                    SmCodecCase{"JPEG", Codec::JPEG, Codec::JPEG, 322, 182, {}},
                    SmCodecCase{"MxPEG", Codec::MxPEG, Codec::JPEG, 32, 16, {}}),
    [](const auto& info) { return std::string(info.param.name); });

// The joined stream has 24 bytes and must be cut at offset 14, so that the user data goes to the
// second picture and is not left at the end of the first.
TEST(CodecTable, EndsAnMPEG4PictureBeforeUserData) {
    const std::vector<Bytes> pictures{{0, 0, 1, 0xB0, 1, 0, 0, 1, 0xB6, 0x10, 0, 0, 1, 0xB1},
                                      {0, 0, 1, 0xB2, 7, 0, 0, 1, 0xB6, 0x50}};
    EXPECT_EQ(Split(*CreateVideoSequenceSplitter(Codec::MPEG4), Concatenate(pictures)), pictures);
}

TEST(CodecTable, NamesWhatItDoesNotHave) {
    // The first three codecs have no row and give code 1. H263PlusPlus has one but lacks a parser,
    // which gives code 3 and a message with the name of the family.
    const std::tuple<std::uint32_t, std::uint32_t, const char*> cases[] = {
        {Codec::None, 1, "Unknown codec type"},
        {Codec::MPEG2, 1, "Codec type not supported"},
        {Codec::JPEG2000, 1, "Codec type JPEG2000 not supported"},
        {Codec::H263PlusPlus, 3, "No parser for H.263 implemented"}};
    for (const auto& [codec, code, text] : cases) {
        try {
            CreateVideoParser(codec);
            // Reached only if nothing was thrown.
            ADD_FAILURE() << text;
        } catch (const NmError::CmIntegrityError& error) {
            EXPECT_EQ(error.GetErrorCode(), code);
            EXPECT_STREQ(error.what(), text);
        }
    }
}
