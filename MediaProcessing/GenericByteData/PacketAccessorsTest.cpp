// The header fields of every packet class.
#include <gmock/gmock.h>

#include "MediaProcessing/GenericByteData/GenericByteDataBlock.h"
#include "MediaProcessing/GenericByteData/GenericByteDataMultiPacket.h"
#include "MediaProcessing/GenericByteData/GenericByteDataSinglePacket.h"
#include "MediaProcessing/GenericByteData/PacketsForTests.h"

using namespace NmMediaProcessing;
using NmTimeStamp::CmTimeSpan;
using NmTimeStamp::CmTimeStamp;

namespace {

// Cuts where the packet's own class places the payload, so a wrong header length shows up along
// with wrong fields. The packet must hold a buffer.
template <class Packet>
Bytes Header(const Packet& packet) {
    return Bytes(packet.GetData(), packet.GetPayload());
}

}  // namespace

// Sets each field through its accessor and then compares the raw header, so a setter and getter
// that share a wrong offset cannot hide it.
TEST(VideoBlock, FieldsStandWhereTheFormatSays) {
    CmGenericVideoByteDataBlock block(true);
    ASSERT_TRUE(block.Allocate(7) && block.SetDataType(10));
    EXPECT_TRUE(block.SetPictureWidth(640) && block.SetPictureHeight(480) && block.SetHeaderWord2(3));
    EXPECT_TRUE(block.SetNumberOfImages(25) && block.SetBeginTimeStamp(CmTimeStamp(0x0102030405)));
    EXPECT_TRUE(block.SetEndTimeStamp(CmTimeStamp(-1)) && block.SetEndTimeStampExclusive(false));
    EXPECT_TRUE(block.SetInterlacing(true, false, 7) && block.SetOrientationFlags(true, false, true));
    // The flags 0x5D2 are 0x002 for an end that is the last image, 0x010 for interlaced, 0x0C0 for
    // the field mode, and 0x100 + 0x400 for vertical flip and quarter turn. Of the field mode 7
    // only the lower two bits are kept, giving 3, so it cannot spill into the orientation bits.
    EXPECT_EQ(Header(block), Join({{2, 10},
                                   {2, 0},
                                   {4, 0x5D2},
                                   {4, 7},
                                   {8, 0x0102030405},
                                   {8, UINT64_MAX},
                                   {2, 640},
                                   {2, 480},
                                   {2, 3},
                                   {2, 25}}));
    EXPECT_EQ(block.GetBeginTimeStamp(), CmTimeStamp(0x0102030405));
    // Times before 1970 are stored wrapped around, so -1 becomes UINT64_MAX and must read back as
    // -1.
    EXPECT_EQ(block.GetEndTimeStamp(), CmTimeStamp(-1));
    EXPECT_FALSE(block.IsEndTimeStampExclusive());
    // A block has four header words, with indexes 0 to 3. Index 4 would already lie in the
    // payload, so it reads as 0 and cannot be set.
    EXPECT_EQ(block.GetHeaderWord(4), 0);
    EXPECT_FALSE(block.SetHeaderWord(4, 1));
    EXPECT_TRUE(block.IsH264());
}

TEST(VideoStreamPacket, FieldsStandWhereTheFormatSays) {
    CmGenericVideoStreamDataPacket video(true);
    EXPECT_FALSE(video.SetCodec(10));  // Nothing is held yet.
    ASSERT_TRUE(video.Allocate(7));
    // Joined by ||, the setters all run as long as each one refuses. Codec 15 lies in the gap
    // between 14 and 128, and orientation codes end at 15.
    EXPECT_FALSE(video.SetCodec(0) || video.SetCodec(15) || video.SetOrientation(16));
    EXPECT_TRUE(video.SetCodec(128) && video.SetSequenceNumber(0) && video.SetKeyFrame(true));
    EXPECT_TRUE(video.SetBeginTimeStamp(CmTimeStamp(1000)) && video.SetEndTimeStamp(CmTimeStamp(2000)));
    EXPECT_TRUE(video.SetInterlacing(true, true, 2) && video.SetOrientation(5));
    // The flags 0x3B1 are 0x001 for the key frame, 0x010 + 0x020 for interlaced with the top field
    // first, 0x080 for field mode 2 and 0x300 for both flips. The length is 32 + 7 = 39.
    EXPECT_EQ(Header(video), Join({{2, 0x10}, {4, 39}, {2, 128}, {2, 0}, {2, 0x3B1}, {8, 1000}, {8, 2000}, {4, 0}}));

    std::uint32_t code = 0, fieldMode = 0;
    bool interlaced = false, topFieldFirst = false;
    EXPECT_TRUE(video.GetOrientation(code) && video.GetInterlacing(interlaced, topFieldFirst, fieldMode));
    // Code 5 is half a turn, which equals both flips. The header stores only the flips, so it
    // reads back as code 3.
    EXPECT_EQ(code, 3u);
    EXPECT_TRUE(interlaced && topFieldFirst && fieldMode == 2);
    // Sequence numbers have 16 bits, so the one before 0 is 65535.
    EXPECT_EQ(video.GetPreviousSequenceNumber(), 65535);
    EXPECT_EQ(video.GetCodec(), 128u);
    // The setter refuses codec 15, so the packet is built from raw bytes. The getter must report
    // an unknown codec as 0 instead of passing it on.
    const Bytes unknownCodec = VideoPacket(15, 0, 0);
    EXPECT_EQ(CmGenericVideoStreamDataPacket(unknownCodec.data(), unknownCodec.size()).GetCodec(), 0u);
}

TEST(AudioStreamPacket, FieldsStandWhereTheFormatSays) {
    CmGenericAudioStreamDataPacket audio(true);
    ASSERT_TRUE(audio.Allocate(7));
    // Codec 13 lies in the gap between 12 and 16. 256 channels would become 0 in the one-byte
    // field, and the rate 0x100000002 would be cut to 2 in 32 bits, so ranges must be checked
    // before narrowing.
    EXPECT_FALSE(audio.SetCodec(13) || audio.SetNumberOfSamples(1) || audio.SetNumberOfChannels(256) ||
                 audio.SetBitsPerSample(0) || audio.SetSampleRate(1) || audio.SetSampleRate(0x100000002));
    EXPECT_TRUE(audio.SetCodec(18) && audio.SetSequenceNumber(5) && audio.SetTimeStamp(CmTimeStamp(3000)));
    EXPECT_TRUE(audio.SetNumberOfSamples(1024) && audio.SetNumberOfChannels(2) && audio.SetBitsPerSample(16));
    EXPECT_TRUE(audio.SetSampleRate(44100) && audio.SetCodecParameter(9));
    // The header has 42 bytes, so the length is 42 + 7 = 49. Channels and bits per sample take one
    // byte each, which leaves the sample rate at offset 26.
    EXPECT_EQ(Header(audio), Join({{2, 0x20},
                                   {4, 49},
                                   {2, 18},
                                   {2, 5},
                                   {2, 0},
                                   {8, 3000},
                                   {4, 1024},
                                   {1, 2},
                                   {1, 16},
                                   {4, 44100},
                                   {2, 9},
                                   {8, 0},
                                   {2, 0}}));
    EXPECT_EQ(audio.GetSampleRate(), 44100u);
    // 1024 / 44100 seconds are about 232199.55 ticks of 100 nanoseconds. The result is rounded to
    // 232200, not cut to 232199.
    EXPECT_EQ(audio.GetDuration(), CmTimeSpan::FromTicks(232200));
}

TEST(MetaDataStreamPacket, FieldsStandWhereTheFormatSays) {
    CmGenericMetaDataStreamPacket metaData;
    metaData.SetReleaseOnDestruction(true);
    ASSERT_TRUE(metaData.Allocate(7));
    // The valid kinds are 1 to 4, so these are the nearest values on either side.
    EXPECT_FALSE(metaData.SetMetadataKind(0) || metaData.SetMetadataKind(5));
    EXPECT_TRUE(metaData.SetMetadataKind(4) && metaData.SetSequenceNumber(6) && metaData.SetTimeStamp(CmTimeStamp(9)));
    EXPECT_EQ(Header(metaData), Join({{2, 0x30}, {4, 39}, {2, 4}, {2, 6}, {2, 0}, {8, 9}, {8, 0}, {4, 0}}));
}

// A typed class can be attached to bytes of another kind. Its getters must then return neutral
// values and its setters must write nothing, because the same offsets hold other fields there.
TEST(TypedAccessors, AnswerNothingForAnotherKindOfPacket) {
    Bytes bytes = AudioPacket(1024, 44100);
    const Bytes before = bytes;
    CmGenericVideoStreamDataPacket video(bytes.data(), bytes.size());
    EXPECT_EQ(video.GetSequenceNumber(), 0);
    // The answer is 0, not 65535: the wrap below 0 must not be applied when there is no sequence
    // number to read.
    EXPECT_EQ(video.GetPreviousSequenceNumber(), 0);
    EXPECT_EQ(video.GetEndTimeStamp(), CmTimeStamp());
    EXPECT_FALSE(video.SetKeyFrame(true) || video.SetEndTimeStamp(CmTimeStamp(1)));
    EXPECT_EQ(bytes, before);

    // The 40 bytes would have room for a block header, and its zero flags would mean an exclusive
    // end. A plain JPEG has no such header, so image data must not be read as flags or times.
    const Bytes jpeg = Join({{2, 0xFFD8}}, Bytes(38));
    const CmGenericVideoByteDataBlock block(jpeg.data(), jpeg.size());
    EXPECT_TRUE(block.HasBlockType() && block.IsJPEG());
    EXPECT_FALSE(block.IsEndTimeStampExclusive() || block.HasValidTiming());
}

// A stamp counts ticks since 1601 in 64 bits, 10000 per millisecond. The first case, plus the
// 11644473600000 ms from 1601 to 1970, is exactly UINT64_MAX / 10000, and one more is out of
// range. At the other end, -11644473600000 is 1601 itself, and one less wraps to a huge number
// that fails the same check.
TEST(TypedAccessors, TimesThatNoStampCanHoldReadAs1970) {
    struct {
        std::uint64_t milliseconds;
        CmTimeStamp time;
    } cases[] = {{1833029933770955, CmTimeStamp(1833029933770955)},
                 {1833029933770956, CmTimeStamp()},
                 {0x7FFFFFFFFFFFFFFF, CmTimeStamp()},
                 {UINT64_MAX, CmTimeStamp(-1)},
                 {static_cast<std::uint64_t>(-11644473600000), CmTimeStamp(-11644473600000)},
                 {static_cast<std::uint64_t>(-11644473600001), CmTimeStamp()}};
    for (const auto& c : cases) {
        const Bytes bytes = Block(10, 0, c.milliseconds, 0, 1);
        EXPECT_EQ(CmGenericByteDataBlock(bytes.data(), bytes.size()).GetBeginTimeStamp(), c.time) << c.milliseconds;
    }
}

// Validity and times are expected separately, because a block whose timing is not valid can still
// give times for its images.
struct SmTimingCase {
    const char* name;
    Bytes bytes;
    bool valid;
    std::vector<std::int64_t> times;
};
void PrintTo(const SmTimingCase& c, std::ostream* out) { *out << c.name; }
class CmBlockTiming : public testing::TestWithParam<SmTimingCase> {};

// Asks for image after image until the block refuses. The test ends only because an index at or
// past the number of images gives false.
TEST_P(CmBlockTiming, SpreadsTheImages) {
    const SmTimingCase& c = GetParam();
    const CmGenericVideoByteDataBlock block(c.bytes.data(), c.bytes.size());
    EXPECT_EQ(block.HasValidTiming(), c.valid);
    std::vector<std::int64_t> times;
    CmTimeStamp time;
    while (block.GetTimeStampForImage(times.size(), time)) times.push_back(time.GetAsMilliseconds());
    EXPECT_EQ(times, c.times);
}
// With an exclusive end, 4 images share 1000 ms in steps of 250. With flag 2 the last image lies
// at the end, so there are 3 steps of 333.33 ms, and the times come out rounded up as 1334 and
// 1667. A single image with that flag has 0 steps, which must not become a divisor. A single image
// that lasts, several at one time and several JPEG images are not valid but still get times,
// whereas an end before the begin gives none.
INSTANTIATE_TEST_SUITE_P(
    , CmBlockTiming,
    testing::Values(SmTimingCase{"ExclusiveEnd", Block(10, 0, 1000, 2000, 4), true, {1000, 1250, 1500, 1750}},
                    SmTimingCase{"EndIsTheLastImage", Block(10, 2, 1000, 2000, 4), true, {1000, 1334, 1667, 2000}},
                    SmTimingCase{"OneImage", Block(10, 2, 1000, 1000, 1), true, {1000}},
                    SmTimingCase{"OneImageThatLasts", Block(10, 0, 1000, 2000, 1), false, {1000}},
                    SmTimingCase{"SeveralAtOnce", Block(10, 0, 1000, 1000, 2), false, {1000, 1000}},
                    SmTimingCase{"SeveralJPEG", Block(1, 0, 1000, 2000, 2), false, {1000, 1500}},
                    SmTimingCase{"EndBeforeBegin", Block(10, 0, 2000, 1000, 2), false, {}},
                    SmTimingCase{"NoImages", Block(10, 0, 1000, 1000, 0), false, {}}),
    [](const auto& info) { return std::string(info.param.name); });

// Multiplying a step that was already rounded would miss the end: with 4 images, 3 * 333 gives
// 1999. Many counts are tried because most do not divide 1000 ms evenly.
TEST(VideoBlock, LastImageLiesExactlyAtTheEnd) {
    for (std::uint64_t images = 2; images < 500; ++images) {
        const Bytes bytes = Block(10, 2, 1000, 2000, images);
        CmTimeStamp last;
        ASSERT_TRUE(CmGenericVideoByteDataBlock(bytes.data(), bytes.size()).GetTimeStampForImage(images - 1, last));
        EXPECT_EQ(last.GetAsMilliseconds(), 2000) << images;
    }
}

TEST(MultiPacket, FindsPacketsByTypeAndIndex) {
    const Bytes first = VideoPacket(10, 1, 1), second = AudioPacket(2, 8000), third = VideoPacket(10, 2, 0);
    const Bytes bytes = MultiPacket(4, Block(10, 0, 0, 0, 1) + first + second + third);
    const CmGenericByteDataMultiPacket multi(bytes.data(), bytes.size());
    void* data;
    std::uint64_t length;
    // The index counts only packets of the requested type, so 1 means the second video packet,
    // although it is the fourth packet inside.
    ASSERT_TRUE(multi.FindPacket(0x10, 1, data, length));
    // The result points into the buffer of the multi packet and is not a copy, so it is valid only
    // as long as that buffer.
    EXPECT_EQ(data, bytes.data() + bytes.size() - third.size());
    EXPECT_EQ(length, third.size());
    ASSERT_TRUE(multi.FindAudioPacket(data, length));
    EXPECT_EQ(length, second.size());
    EXPECT_FALSE(multi.FindPacket(0x10, 2, data, length) || multi.FindMetadataPacket(data, length));
    EXPECT_FALSE(multi.FindPacket(10, 0, data, length));  // Blocks are skipped.
    // A failed search clears the pointer left by the successful one before it.
    EXPECT_EQ(data, nullptr);
}

TEST(MultiPacket, StopsAtADamagedPacketAndAtTheCount) {
    Bytes longer = AudioPacket(2, 8000);
    // Bytes 2 to 5 hold the big-endian length, so this makes the packet claim at least 256 bytes,
    // more than the buffer has left.
    longer[4] = 1;
    const Bytes video = VideoPacket(10, 1, 1);
    void* data;
    std::uint64_t length;
    const Bytes damaged = MultiPacket(3, video + longer + Join({{2, 0x30}, {4, 33}}, Bytes(27)));
    // The metadata packet after the damaged one is intact, but its start can only be derived from
    // the wrong length, so the search has to stop.
    EXPECT_FALSE(CmGenericByteDataMultiPacket(damaged.data(), damaged.size()).FindMetadataPacket(data, length));
    // The audio packet is in the buffer, but the count of 1 ends the search before it.
    const Bytes uncounted = MultiPacket(1, video + AudioPacket(2, 8000));
    EXPECT_FALSE(CmGenericByteDataMultiPacket(uncounted.data(), uncounted.size()).FindAudioPacket(data, length));
    // A length of 0 means that the packet reaches to the end of the buffer: 6 + 50 = 56.
    const Bytes toTheEnd = MultiPacket(2, Join({{2, 0x20}, {4, 0}}, Bytes(50)));
    ASSERT_TRUE(CmGenericByteDataMultiPacket(toTheEnd.data(), toTheEnd.size()).FindAudioPacket(data, length));
    EXPECT_EQ(length, 56u);
}

TEST(PacketFormat, CodecsMapToBlockTypesAndBack) {
    // Indexed by codec; entry 0 is only a filler. Codec 11 shares type 4 with codec 4, so codecs
    // 12 to 14 map to the types 11 to 13.
    const std::uint32_t blockTypes[] = {0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 4, 11, 12, 13};
    for (std::uint32_t codec = 1; codec <= 14; ++codec) {
        std::uint32_t type = 0, back = 0;
        ASSERT_TRUE(ConvertCodecToBlockType(codec, type) && ConvertBlockTypeToCodec(type, back));
        EXPECT_EQ(type, blockTypes[codec]);
        EXPECT_EQ(back, codec == 11 ? 4 : codec);
    }
    std::uint32_t value = 0;
    EXPECT_TRUE(ConvertCodecToBlockType(128, value) && value == 15);
    EXPECT_TRUE(ConvertBlockTypeToCodec(15, value) && value == 128);
    // Plain JPEG and block type 1 both give codec 1, so this direction cannot be reversed.
    EXPECT_TRUE(ConvertBlockTypeToCodec(0xFFD8, value) && value == 1);
    EXPECT_FALSE(ConvertCodecToBlockType(0, value) || ConvertCodecToBlockType(15, value) ||
                 ConvertBlockTypeToCodec(14, value) || ConvertBlockTypeToCodec(0, value));
}

TEST(PacketFormat, OrientationCodesHaveOneShortForm) {
    // Vertical flip, horizontal mirror, quarter turn for each code; and the code that the three read back as.
    const char* const flags[] = {"000", "100", "010", "110", "001", "110", "111", "101",
                                 "010", "011", "011", "100", "101", "111", "000", "001"};
    // Code 6 is three quarter turns without a flip. Half a turn counts as both flips, so its flags
    // are 111, and they read back as 4 + 3 * 3 = 13, one quarter turn with both flips.
    const std::uint32_t back[] = {0, 1, 2, 3, 4, 3, 13, 7, 2, 10, 10, 1, 7, 13, 0, 4};
    for (std::uint32_t code = 0; code < 16; ++code) {
        bool vertical, horizontal, turn;
        ASSERT_TRUE(ConvertOrientationCode(code, vertical, horizontal, turn));
        // Adding a bool to a character gives an int, hence the casts. Comparing strings shows all
        // three flags when a case fails.
        EXPECT_EQ((std::string{char('0' + vertical), char('0' + horizontal), char('0' + turn)}), flags[code]) << code;
        EXPECT_EQ(ConvertOrientationFlags(vertical, horizontal, turn), back[code]) << code;
    }
}

// Modes 0 and 2 both interleave the lines of the two fields, so they merge to 2, while equal modes
// stay as they are. Modes 1 and 3 merge only with themselves. The start value 9 is no field mode,
// so an unwritten result would be noticed.
TEST(PacketFormat, FieldModesMergeWhenTheyMeanTheSame) {
    std::uint32_t merged = 9;
    EXPECT_TRUE(MergeFieldMode(0, 2, merged) && merged == 2);
    EXPECT_TRUE(MergeFieldMode(1, 1, merged) && merged == 1);
    EXPECT_TRUE(MergeFieldMode(0, 0, merged) && merged == 0);
    EXPECT_FALSE(MergeFieldMode(1, 3, merged) || MergeFieldMode(3, 2, merged) || MergeFieldMode(0, 3, merged));
}
