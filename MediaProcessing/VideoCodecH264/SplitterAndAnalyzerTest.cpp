/*
 * Checks how the splitter cuts a stream into access units and which picture size the analyzer
 * reports. The streams are put together from small builders, where a text such as "8:5" stands for
 * a bit width and a value. Both table tests send their rows through a single object, so the order
 * of the rows matters: a row also shows what the object kept or dropped from the rows before it.
 * Expected offsets and return values are computed from the tables instead of being listed.
 */
#include <gmock/gmock.h>

#include "MediaProcessing/VideoCodecH264/H264ForTests.h"
#include "MediaProcessing/VideoCodecH264/VideoAnalyzerH264.h"
#include "MediaProcessing/VideoCodecH264/VideoSequenceSplitterH264.h"
#include "Testing/Errors.h"

using namespace NmMediaProcessing;
using namespace NmMediaProcessing::NmH264;

TEST(VideoSequenceSplitterH264, CutsAtAccessUnits) {
    const Bytes sets = Sps() + Pps(), key = sets + Idr();
    // The SEI message announces 200 payload bytes but only 128 bits, or 16 bytes, follow. The
    // other unit has the header byte 24, which is NAL unit type 24 with a reference value of 0.
    const Bytes cutSei = Sei("8:5 8:200 128:1"), foreign = NalUnit("8:24 8:7");
    const struct {
        const char* name;
        std::vector<Bytes> accessUnits;
        // An empty list means that the first call must fail. Two fields of a frame share an index,
        // so the five access units of FieldPairs expect 0, 0, 1, 2, 2.
        std::vector<std::uint64_t> indices;  // If there are fewer than access units, the next one is refused.
    } cases[] = {
        {"SeveralSlices", {key + Idr(), Slice(1) + Slice(1), Slice(2)}, {0, 1, 2}},
        {"SetsBelongToTheNextPicture", {key, sets + Sei() + Slice(1), Pps() + Slice(2)}, {0, 1, 2}},
        {"SetsBeforeTheDelimiter", {sets + Delimiter() + Idr(), Delimiter() + Slice(1) + EndOfSequence()}, {0, 1}},
        {"FillerBetweenSlices", {key + Filler() + Idr() + Filler(), Slice(1)}, {0, 1}},
        {"PrefixUnits", {sets + Prefix() + Idr() + Prefix() + Idr(), Prefix() + Slice(1)}, {0, 1}},
        {"Extensions", {Sps() + SpsExtension() + Pps() + Idr(), Sps() + SpsExtension() + Pps() + Slice(1)}, {0, 1}},
        {"SeiCutShort", {cutSei + key, cutSei + Slice(1), Delimiter() + cutSei + Slice(2), Slice(3)}, {0, 1, 2, 3}},
        {"UnitsOfTheCamera", {key, foreign + Slice(1) + foreign + Slice(1), foreign + Slice(2)}, {0, 1, 2}},
        {"DamagedSets", {key + NalUnit("8:104 u0 u32") + Slice(1)}, {}},
        {"FieldPairs",
         {sets + Idr(TopField), Slice(0, BottomField), Slice(1), Slice(2, TopField), Slice(2, BottomField)},
         {0, 0, 1, 2, 2}},
        {"JunkInFront", {Bytes{7, 7} + key}, {0}},
        {"SecondKeyPicture", {key, Slice(1), sets + Idr(Frame, 1)}, {0, 1}},
        {"RecoveryPoint", {sets + Slice(1), Slice(2), sets + Slice(3)}, {0, 1, 2}},
        {"NoKeyPicture", {Slice(1)}, {}},
        {"NoPicture", {sets}, {}},
        {"BeginsInsideAnAccessUnit", {Filler() + key}, {}}};
    CmVideoSequenceSplitterH264 splitter;
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        Bytes stream;
        for (const Bytes& unit : c.accessUnits) stream = stream + unit;
        std::uint64_t offset = 0;
        // The step adds the size of the access unit just checked before moving on: sizes 40 and 12
        // give offsets 0 and 40.
        for (std::size_t i = 0; i < c.accessUnits.size(); offset += c.accessUnits[i++].size()) {
            SmSequenceSplitResult result;
            ASSERT_EQ(splitter.Split(stream.data(), stream.size(), result), i < c.indices.size());
            if (i == c.indices.size()) break;
            // The first flag is expected for the first access unit alone, the second while more
            // data follows. Passing the result's own unitFlag leaves that field unchecked.
            EXPECT_EQ(result, (SmSequenceSplitResult{i == 0, i + 1 < c.accessUnits.size(), offset,
                                                     c.accessUnits[i].size(), c.indices[i], result.unitFlag}));
        }
    }
}

TEST(VideoSequenceSplitterH264, ResetsAfterInvalidArguments) {
    using Code = NmError::CmIntegrityErrorCode;
    const Bytes stream = Sps() + Pps() + Idr() + Slice(1), noUnits(9, 7);
    CmVideoSequenceSplitterH264 splitter;
    SmSequenceSplitResult result;
    const auto split = [&](std::uint64_t size) {
        return NmTesting::CodeOf<NmError::CmIntegrityError>([&] { splitter.Split(stream.data(), size, result); });
    };
    EXPECT_EQ(split(0), Code::OutOfRange);
    EXPECT_EQ(split(stream.size()), std::nullopt);
    // Within a sequence the size may not change, not even by one byte.
    EXPECT_EQ(split(stream.size() - 1), Code::InvalidInput);
    // This call follows a failed one and brings another buffer, so it passes only if the failure
    // ended the old sequence.
    EXPECT_TRUE(splitter.Split(noUnits.data(), noUnits.size(), result));
    EXPECT_EQ(result, SmSequenceSplitResult());
}

TEST(VideoAnalyzerH264, RemembersTheSizeOfTheLastKeyPicture) {
    const struct {
        const char* name;
        Bytes data;
        // An empty size means that Analyze must fail. SetsOnTheirOwn still expects 1080 lines,
        // since a new SPS counts only once a picture uses it.
        SmVideoAnalysisResult size;
    } steps[] = {{"NoSets", Slice(1), {}},
                 {"RecoveryPoint", Sps("0") + Pps() + Slice(1), {1920, 1088}},
                 {"Cropped", Bytes{7} + Sps() + Pps() + Idr(), {1920, 1080}},
                 {"NonKeyPicture", Slice(1), {1920, 1080}},
                 {"Damaged", NalUnit("8:103 8:77"), {1920, 1080}},
                 {"SetsOnTheirOwn", Sps("0"), {1920, 1080}},
                 {"KeyPictureAfterThem", Idr(), {1920, 1088}},
                 {"DamagedSei", Sps() + Pps() + Sei("8:5 8:1 8:0") + Idr(), {1920, 1080}},
                 {"MisplacedEndOfSequence", EndOfSequence() + Sps("0") + Pps() + Idr(), {1920, 1088}},
                 {"CroppedAway", Sps("1 u961 u0 u0 u0") + Idr(), {}},
                 {"CroppingThatWrapsAround", Sps("1 u2147483648 u0 u0 u0") + Idr(), {}}};
    CmVideoAnalyzerH264 analyzer;
    for (const auto& step : steps) {
        // The start value is neither empty nor a real size, so a failing call has to clear it.
        SmVideoAnalysisResult size{1, 1};
        EXPECT_EQ(analyzer.Analyze(step.data.data(), step.data.size(), size), step.size.width != 0) << step.name;
        EXPECT_EQ(size, step.size) << step.name;
    }
}
