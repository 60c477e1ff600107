/*
 * Checks the video and audio views and GetRisingTime on packets built in memory. The parameterized
 * suite covers packets that strict video reading must refuse, each read a second time leniently.
 * The other tests compare fields and payload addresses with the source bytes, which also proves
 * that nothing is copied.
 */
#include "MediaProcessing/GenericByteData/GenericByteDataHelpers.h"

#include <gmock/gmock.h>

#include "MediaProcessing/GenericByteData/PacketsForTests.h"
#include "MediaProcessing/GenericByteData/RisingTime.h"

using namespace NmMediaProcessing;
using NmTimeStamp::CmTimeStamp;

namespace {

// The description points into the bytes, which must outlive it.
CmRawVideoByteDataAccess Video(const Bytes& bytes, bool lenient = false, const CmTimeStamp* time = nullptr) {
    // The CmGenericByteData is gone when this returns. That does no harm, because the view points
    // to the caller's bytes and not to this object.
    return CmRawVideoByteDataAccess(CmGenericByteData(bytes.data(), bytes.size()), lenient, time);
}

CmRawAudioByteDataAccess Audio(const Bytes& bytes) {
    return CmRawAudioByteDataAccess(CmGenericByteData(bytes.data(), bytes.size()), nullptr);
}

// A packet that strict reading must refuse. validWhenLenient is false where there is no video to
// be found at all, and true where only a check on the content fails.
struct SmRefusalCase {
    const char* name;
    Bytes bytes;
    bool validWhenLenient;
};
// GoogleTest finds this by argument-dependent lookup and prints the name instead of the packet's
// bytes.
void PrintTo(const SmRefusalCase& c, std::ostream* out) { *out << c.name; }
class CmStrictVideoAccess : public testing::TestWithParam<SmRefusalCase> {};

}  // namespace

// The key frame is checked as well, because a reader may set that flag before a later check
// refuses the packet.
TEST_P(CmStrictVideoAccess, RefusesAndTellsNoKeyFrame) {
    const SmRefusalCase& c = GetParam();
    const CmRawVideoByteDataAccess strict = Video(c.bytes), lenient = Video(c.bytes, true);
    EXPECT_FALSE(strict.IsValid() || strict.IsKeyFrame());
    EXPECT_EQ(lenient.IsValid(), c.validWhenLenient);
}
// The lambda makes the case name part of the test name, so names must be unique and contain only
// letters and digits.
INSTANTIATE_TEST_SUITE_P(, CmStrictVideoAccess,
                         testing::Values(SmRefusalCase{"Nothing", {}, false},
                                         SmRefusalCase{"JPEGThatIsNoKeyFrame", VideoPacket(1, 1, 0), true},
                                         SmRefusalCase{"JPEGBlockOfTwoImages", Block(1, 0, 1000, 2000, 2), true},
                                         SmRefusalCase{"BlockWithoutImages", Block(10, 0, 1000, 1000, 0), true},
                                         SmRefusalCase{"Audio", AudioPacket(2, 8000), false},
                                         SmRefusalCase{"MultiPacketWithoutVideo", MultiPacket(1, AudioPacket(2, 8000)),
                                                       false},
                                         SmRefusalCase{"UnknownType", Join({{2, 14}, {4, 0}}, Bytes(40)), false}),
                         [](const auto& info) { return std::string(info.param.name); });

// Bit 0 of the flags 0x4B0 is clear, so this is no key frame. The other bits must come out as
// orientation 4, field mode 2, interlaced and top field first.
TEST(RawVideoAccess, DescribesAVideoStreamPacket) {
    const Bytes bytes = VideoPacket(10, 77, 0x4B0, {1, 2});
    const CmRawVideoByteDataAccess video = Video(bytes);
    ASSERT_TRUE(video.IsValid());
    EXPECT_EQ(video.payload, bytes.data() + 32);
    EXPECT_EQ(video.payloadLength, 2u);
    EXPECT_EQ(video.codec, 10u);
    EXPECT_EQ(video.sequenceNumber, 77);
    EXPECT_EQ(video.firstTimeStamp, CmTimeStamp(2000));
    EXPECT_EQ(video.orientationCode, 4u);
    EXPECT_TRUE(video.interlaced && video.IsTopFieldFirst() && video.fieldMode == 2 && video.numberOfImages == 1);
    EXPECT_FALSE(video.IsKeyFrame());
}

// Only the first of the two video packets has the key frame flag, so IsKeyFrame also shows which
// one was picked.
TEST(RawVideoAccess, DescribesTheFirstVideoInAMultiPacket) {
    const Bytes bytes = MultiPacket(3, AudioPacket(2, 8000) + VideoPacket(10, 77, 1) + VideoPacket(10, 78, 0));
    const CmRawVideoByteDataAccess video = Video(bytes);
    ASSERT_TRUE(video.IsValid() && video.IsKeyFrame());
    // 16 bytes of multi packet header, 43 of the whole audio packet and 32 of video header precede
    // the payload.
    EXPECT_EQ(video.payload, bytes.data() + 16 + 43 + 32);
    EXPECT_EQ(video.packet, bytes.data());
    EXPECT_EQ(video.packetLength, bytes.size());
    EXPECT_EQ(video.sequenceNumber, -1);
}

// Four images share the span from 1000 to 2000, so each lasts 250 and image 1 starts at 1250.
// Index 4 is the first one out of range.
TEST(RawVideoAccess, TellsTheTimeOfEachImageOfABlock) {
    const Bytes bytes = Block(10, 0, 1000, 2000, 4);
    const CmRawVideoByteDataAccess video = Video(bytes);
    ASSERT_TRUE(video.IsValid() && video.IsKeyFrame());
    CmTimeStamp time;
    EXPECT_TRUE(video.GetTimeStampForImage(1, time));
    EXPECT_EQ(time, CmTimeStamp(1250));
    try {
        (void)video.GetTimeStampForImage(4, time);
        // Reached only if nothing was thrown. The try block is written out because the error code
        // and the text are both checked.
        ADD_FAILURE();
    } catch (const NmError::CmIntegrityError& error) {
        EXPECT_EQ(error.GetErrorCode(), NmError::CmIntegrityErrorCode::OutOfRange);
        EXPECT_STREQ(error.what(), "Invalid image index");
    }
}

TEST(RawVideoAccess, TakesTheTimeOfABareJPEGFromTheCaller) {
    // 2 marker bytes and 1998 zero bytes make 2000, all of them payload.
    const Bytes bytes = Join({{2, 0xFFD8}}, Bytes(1998));
    const CmTimeStamp given(5000), before(NmTimeStamp::SmStampKind::Now);
    const CmRawVideoByteDataAccess video = Video(bytes, false, &given);
    ASSERT_TRUE(video.IsValid() && video.IsKeyFrame());
    EXPECT_EQ(video.payloadLength, 2000u);
    EXPECT_EQ(video.codec, 1u);
    EXPECT_EQ(video.firstTimeStamp, given);
    // Without a given time the view reads the clock. `before` was taken earlier, so the result
    // cannot be less.
    EXPECT_GE(Video(bytes).firstTimeStamp, before);
    EXPECT_TRUE(Audio(bytes).IsValid());
    EXPECT_EQ(Audio(bytes).codec, 0u);
}

// The audio packet has one payload byte and comes last in both buffers, so the payload must be the
// last byte of each.
TEST(RawAudioAccess, DescribesAudioAloneAndInAMultiPacket) {
    const Bytes alone = AudioPacket(1024, 44100), multi = MultiPacket(2, VideoPacket(10, 1, 1) + alone);
    for (const Bytes* bytes : {&alone, &multi}) {
        const CmRawAudioByteDataAccess audio = Audio(*bytes);
        ASSERT_TRUE(audio.IsValid());
        EXPECT_EQ(audio.payload, &bytes->back());
        EXPECT_EQ(audio.payloadLength, 1u);
        EXPECT_EQ(audio.packet, bytes->data());
        EXPECT_EQ(audio.codec, 1u);
        EXPECT_EQ(audio.GetTimeStamp(), CmTimeStamp(3000));
        EXPECT_TRUE(audio.numberOfChannels == 2 && audio.sampleRate == 44100 && audio.bitsPerSample == 16);
    }
    // Neither a video stream packet nor a block counts as audio, even though a bare JPEG does.
    EXPECT_FALSE(Audio(VideoPacket(10, 1, 1)).IsValid() || Audio(Block(1, 0, 0, 0, 1)).IsValid());
}

TEST(RisingTime, MovesPicturesInDecodingOrderToTheNextFreeMilliseconds) {
    std::vector<std::int64_t> times{0, 120, 40, 80, 160, 160};
    // Each result is written back and becomes the previous time of the next step. So 40 after 120
    // gives 121, 80 after 121 gives 122, 160 is already later and stays, and the second 160
    // becomes 161.
    for (std::size_t i = 1; i < times.size(); ++i)
        times[i] = GetRisingTime(CmTimeStamp(times[i]), CmTimeStamp(times[i - 1])).GetAsMilliseconds();
    EXPECT_THAT(times, testing::ElementsAre(0, 120, 121, 122, 160, 161));
}
