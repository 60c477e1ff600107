/*
 * Checks CmStreamAnalyzer through four kinds of traits: order of the sequence, changes of
 * attributes, header fields and picture size. AnalyzeAll feeds a list of packets to one fresh
 * analyzer, so the earlier packets merely build up the state against which the last one is judged.
 * A test thus describes a situation as a short history and compares the outcome of its final
 * packet. An empty optional means that Analyze returned false, while unusable input shows up as
 * CmIntegrityError.
 */
#include "MediaProcessing/StreamAnalyzer/StreamAnalyzer.h"

#include <gtest/gtest.h>

#include "MediaProcessing/StreamAnalyzer/PacketsForTests.h"
#include "Testing/Errors.h"

using namespace NmMediaProcessing;
using Flags = SmPacketFlags;

namespace {

const Bytes BareJPEG{0xFF, 0xD8, 1, 2, 3, 4};

Bytes Audio(std::int64_t time, std::uint16_t number) {
    Bytes bytes = AudioPacket(160, 8000);
    CmGenericAudioStreamDataPacket packet(bytes.data(), bytes.size());
    packet.SetTimeStamp(NmTimeStamp::CmTimeStamp(time));
    packet.SetSequenceNumber(number);
    return bytes;
}

Bytes Group(std::uint64_t begin, std::uint64_t end, std::uint64_t flags = 0) {
    return Block(SmPacketType::H264Block, flags, begin, end, 2);
}

// Returns the result for the last packet.
template <class Traits>
std::optional<typename Traits::Result> AnalyzeAll(const std::vector<Bytes>& packets) {
    CmStreamAnalyzer<Traits> analyzer;
    typename Traits::Result result;
    bool isKnown = false;
    // Each call overwrites the answer of the one before, so a false for an earlier packet goes
    // unnoticed if the last one succeeds.
    for (const Bytes& packet : packets) isKnown = analyzer.Analyze(packet.data(), packet.size(), result);
    return isKnown ? std::optional(result) : std::nullopt;
}

}  // namespace

TEST(StreamAnalyzer, JudgesTheSequence) {
    using enum SmSequenceState;
    const Bytes key = Picture(100, 100, 1);
    // Picture takes the time of its group, its own time and its number; equal times make it a key
    // frame, as in `key`. ButNotFromGroupToGroup shows that a new group is compared with the
    // latest time so far, not with the last packet: 200 comes after 140 but before 220, hence
    // TimeWarp.
    const struct {
        const char* name;
        std::vector<Bytes> packets;
        SmSequenceState state;
    } cases[] = {
        {"FirstPacketAt1970", {Picture(0, 0, 1)}, InOrder},
        {"NumbersWrap", {Picture(100, 100, 65535), MultiPacket(1, Picture(100, 140, 0))}, InOrder},
        {"NumberSkipped", {key, Picture(100, 140, 3)}, NumberGap},
        {"StreamWithoutNumbers", {Picture(100, 100, 0), Picture(200, 200, 0), Picture(200, 240, 0)}, NumberGap},
        {"KeyFrameOfTheSameTime", {key, Picture(100, 100, 2)}, TimeWarp},
        {"TimesFallWithinAGroup", {key, Picture(100, 220, 2), Picture(100, 140, 3), Picture(100, 60, 4)}, InOrder},
        {"ButNotFromGroupToGroup", {key, Picture(100, 220, 2), Picture(100, 140, 3), Picture(200, 200, 4)}, TimeWarp},
        {"KeyFrameWithTwoTimes", {Picture(100, 140, 1, Flags::VideoKeyFrame)}, InOrder},
        {"EarlierGroup", {key, Picture(50, 140, 2)}, TimeWarp},
        {"LaterGroup", {key, Picture(120, 140, 2)}, KeyFrameLost},
        {"BlockAtExclusiveEnd", {Group(100, 200), Group(200, 300)}, InOrder},
        {"BlockAtInclusiveEnd", {Group(100, 200, Flags::BlockEndIsLastImage), Group(200, 300)}, TimeWarp},
        {"BlockWithInvalidTiming", {Group(100, 100)}, TimeWarp},
        {"Audio", {Audio(100, 7), Audio(120, 8)}, InOrder},
        {"AudioNumberSkipped", {Audio(100, 7), Audio(120, 9)}, NumberGap},
        {"AudioFirstInMultiPacket", {Audio(100, 7), MultiPacket(2, key + Audio(100, 8))}, TimeWarp},
        {"BareJPEG", {BareJPEG}, LegacyData}};
    // `value()` throws if the last packet gave no result, so such a case fails instead of being
    // compared.
    for (const auto& c : cases)
        EXPECT_EQ(AnalyzeAll<SmByteDataSequenceAnalysisTraits>(c.packets).value().state, c.state) << c.name;
}

TEST(StreamAnalyzer, RefusesMixedAndMissingInput) {
    using Code = NmError::CmIntegrityErrorCode;
    const auto codeOf = [](const std::vector<Bytes>& packets) {
        return NmTesting::CodeOf<NmError::CmIntegrityError>(
            [&] { AnalyzeAll<SmByteDataSequenceAnalysisTraits>(packets); });
    };
    // Audio and video must not share one analyzer, in either order and also when the video comes
    // as a block.
    EXPECT_EQ(codeOf({Audio(1, 1), Picture(2, 2, 2)}), Code::Unexpected);
    EXPECT_EQ(codeOf({Group(1, 2), Audio(3, 1)}), Code::Unexpected);
    EXPECT_EQ(codeOf({Bytes()}), Code::InvalidInput);
    // Unlike the empty buffer above, a packet that ends too early is no error: Analyze returns
    // false and the optional stays empty.
    const Bytes cutInsideItsHeader{0, 0x10, 0, 0, 0, 8, 0, 10};
    EXPECT_FALSE(AnalyzeAll<SmByteDataSequenceAnalysisTraits>({cutInsideItsHeader}));
}

TEST(StreamAnalyzer, NoticesChangedAttributes) {
    using enum SmAttributesState;
    // The shift binds tighter than the `|`, so `fields` is the interlaced flag plus a field mode
    // of 2.
    constexpr std::uint64_t interlaced = Flags::Interlaced, fields = interlaced | 2 << Flags::FieldModeShift;
    // The history is a key frame of time 100 with the given flags, followed by the packet to be
    // judged.
    const auto analyze = [](std::uint64_t keyFlags, const Bytes& next) {
        return AnalyzeAll<SmVideoStreamAttributesAnalysisTraits>({Picture(100, 100, 1, keyFlags), next});
    };
    EXPECT_EQ(analyze(0, Picture(100, 140, 2, Flags::QuarterTurn))->state, ChangedOnNonKeyFrame);
    EXPECT_EQ(analyze(0, Picture(100, 140, 2, 0, {7}, SmVideoCodec::H265))->state, ChangedOnNonKeyFrame);
    // With both times at 140 this is a key frame, which may bring new attributes; the same flag on
    // a picture of group 100 counts as a change above.
    EXPECT_EQ(analyze(0, Picture(140, 140, 2, Flags::QuarterTurn))->state, Unchanged);
    EXPECT_EQ(analyze(0, Picture(120, 140, 2, Flags::QuarterTurn))->state, Unchanged) << "its key frame was lost";
    // Being a key frame does not help here: TopFieldFirst comes without Interlaced.
    EXPECT_EQ(analyze(0, Picture(140, 140, 2, Flags::TopFieldFirst))->state, Inconsistent);
    // Group 50 lies before the known group 100, so there is no result at all.
    EXPECT_FALSE(analyze(0, Picture(50, 60, 2)));
    // The second picture says that it is interlaced but not how. The result is still Unchanged and
    // keeps the field mode of the key frame.
    const auto merged = analyze(fields, Picture(100, 140, 2, interlaced));
    EXPECT_EQ(merged->state, Unchanged);
    EXPECT_EQ(merged->fieldMode, SmFieldMode::InterleavedFields);
}

TEST(StreamAnalyzer, ReadsHeaders) {
    const auto read = [](const std::vector<Bytes>& packets) {
        const auto r = AnalyzeAll<SmByteDataHeaderAnalysisTraits>(packets).value();
        return std::tuple(r.timeStamp.GetAsMilliseconds(), r.mediaKind, r.frameKind, r.sequenceNumber, r.valid);
    };
    using Media = SmHeaderMediaKind;
    using Frame = SmHeaderFrameKind;
    // A multi-packet yields the values of its last member: 140 and 9 come from the picture, not 5
    // and 6 from the audio.
    EXPECT_EQ(read({MultiPacket(2, Audio(5, 6) + Picture(100, 140, 9))}),
              std::tuple(140, Media::Video, Frame::NonKey, 9, false));
    EXPECT_EQ(read({Audio(5, 6)}), std::tuple(5, Media::Audio, Frame::Key, 6, true));
    EXPECT_EQ(read({Group(100, 200)}), std::tuple(100, Media::Video, Frame::Key, 1, true));
    // A bare JPEG has no packet header to read. Its time is 0, and its number 2 follows the 1 of
    // the block before it.
    EXPECT_EQ(read({Group(100, 200), BareJPEG}), std::tuple(0, Media::Video, Frame::SingleImageBlock, 2, true));
}

TEST(StreamAnalyzer, FollowsACodecChangeForTheSize) {
    const Bytes subQcif{0, 0, 0x80, 0x02, 0x04, 0x04, 0x55};
    const Bytes jpeg{0xFF, 0xD8, 0xFF, 0xC2, 0, 8, 8, 0, 3, 0, 5, 1};
    const Bytes h263 = Picture(1, 1, 1, 0, subQcif, SmVideoCodec::H263);
    using Traits = SmVideoSizeKeyFrameAnalysisTraits;
    // Both orders are checked, because the size must come from the codec of the last packet and
    // not from the one that the analyzer met first.
    EXPECT_EQ(AnalyzeAll<Traits>({jpeg, h263}), (SmVideoAnalysisResult{128, 96}));
    EXPECT_EQ(AnalyzeAll<Traits>({h263, jpeg}), (SmVideoAnalysisResult{5, 3}));
    // Audio yields no size, even though one was found just before.
    EXPECT_FALSE(AnalyzeAll<Traits>({h263, Audio(1, 1)}));
}
