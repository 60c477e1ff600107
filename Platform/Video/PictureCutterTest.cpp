// Streams that an encoder can make are tested through the decoders. These are the forms that no encoder at hand writes.
#include "Platform/Video/PictureCutter.h"

#include <gmock/gmock.h>

#include <bit>
#include <bitset>
#include <string>
#include <vector>

#include "Platform/Video/PictureOrder.h"
#include "Platform/Video/VideoEngine.h"

namespace NmPlatform {
namespace {

// Exponential Golomb code: value + 1 in binary, after one zero fewer than it has digits. For 4
// that is 101 behind two zeros, "00101", and for 0 just "1".
std::string Golomb(std::uint32_t value) {
    const int width = static_cast<int>(std::bit_width(value + 1));
    std::string bits(static_cast<std::size_t>(width) - 1, '0');
    for (int bit = width - 1; bit >= 0; --bit) bits += ((value + 1) >> bit & 1) != 0 ? '1' : '0';
    return bits;
}

// Adds the stop bit and seven zeros, and the loop drops what does not fill a byte. Five bits thus
// become one byte, eight become two. No emulation prevention bytes are inserted, so the bits must
// not form a start code.
std::string Unit(char type, std::string bits) {
    bits += "10000000";
    std::string unit{0, 0, 1, type};
    for (std::size_t i = 0; i + 8 <= bits.size(); i += 8)
        unit += static_cast<char>(std::stoi(bits.substr(i, 8), nullptr, 2));
    return unit;
}

// Main profile with fields allowed and four bits of frame number.
std::string SequenceSet(std::uint32_t columns = 11, std::uint32_t references = 1, std::uint32_t id = 0) {
    // With the defaults, 11 columns of 16 pixels are 176 wide. The last 0 allows fields, so the 4
    // + 1 rows count pairs of macroblocks: 5 * 2 * 16 = 160 high. Golomb(2) is the order type for
    // which slices carry no count.
    return Unit(0x67, "010011010000000000011110" + Golomb(id) + Golomb(0) + Golomb(2) + Golomb(references) + "0" +
                          Golomb(columns - 1) + Golomb(4) + "0");
}
// Its own id, then the id of the sequence set that it refers to.
const std::string PictureSet = Unit(0x68, Golomb(0) + Golomb(0));
// Constants are initialised from top to bottom, so PictureSet must stand above this.
const std::string Headers = SequenceSet() + PictureSet;
const std::string Sei = Unit(0x06, "00000101");

// `structure` is field_pic_flag and bottom_field_flag.
std::string Slice(const std::string& frameNumber, const std::string& structure, std::uint32_t firstBlock = 0) {
    // First macroblock, slice type P and picture set 0. The frame number needs exactly the four
    // bits that SequenceSet announces.
    return Unit(0x41, Golomb(firstBlock) + Golomb(0) + Golomb(0) + frameNumber + structure);
}
const std::string Frame = Slice("0001", "0"), Top = Slice("0001", "10"), Bottom = Slice("0001", "11");

// Each call has a new cutter, so no parameter sets remain from an earlier one.
SmCodedPicture Cut(const std::string& bytes) {
    return CmPictureCutter(SmCodec::H264).Cut({reinterpret_cast<const std::uint8_t*>(bytes.data()), bytes.size()});
}

struct SmCutCase {
    const char* name;
    std::string picture, rest;
};
void PrintTo(const SmCutCase& c, std::ostream* out) { *out << c.name; }
class CmH264Cut : public testing::TestWithParam<SmCutCase> {};

// Parameter sets ahead of the first slice belong to the picture, so its size includes them.
TEST_P(CmH264Cut, EndsWhereTheNextPictureBegins) {
    EXPECT_EQ(Cut(Headers + GetParam().picture + GetParam().rest).size, Headers.size() + GetParam().picture.size());
}

// Two fields are one picture if they have opposite parity and the same frame number, in either
// order. A slice that starts at block 5 continues its frame, even behind another picture set.
INSTANTIATE_TEST_SUITE_P(
    , CmH264Cut,
    testing::Values(SmCutCase{"BothFieldsTogether", Top + Sei + Bottom, Sei + Top + Bottom},
                    SmCutCase{"BottomFieldFirst", Bottom + Top, Bottom}, SmCutCase{"SameParityIsNoPair", Top, Top},
                    SmCutCase{"OtherFrameNumberIsNoPair", Top, Slice("0010", "11")},
                    SmCutCase{"FieldThenFrame", Top, Frame},
                    SmCutCase{"PictureSetBetweenSlices", Frame + PictureSet + Slice("0001", "0", 5), Frame},
                    SmCutCase{"TrailingSequenceSetIsCheckedByItself", Frame, SequenceSet()}),
    [](const auto& info) { return std::string(info.param.name); });

TEST(PictureCutter, ReportsFormatsThatMustNotReachTheDecoder) {
    EXPECT_EQ(Cut(Headers + Frame).format, (SmStreamFormat{.width = 176, .height = 160, .references = 1}));
    // Both sequence sets have id 0. The valid one that follows must not hide the one that is too
    // large.
    EXPECT_FALSE(Cut(SequenceSet(2048) + Headers + Frame).format->IsSupported());
    // Three bytes of start code, one of type and four of content. These end just behind the number
    // of references, so the width is missing.
    EXPECT_TRUE(Cut(SequenceSet().substr(0, 8) + Frame).damaged);
    // 1900 x 10 macroblocks, of which the decoder keeps 16 or 41 pictures.
    EXPECT_TRUE(Cut(SequenceSet(1900, 16) + Frame).format->IsSupported());
    // The size is the same as above, so the number of references alone decides.
    EXPECT_FALSE(Cut(SequenceSet(1900, 41) + Frame).format->IsSupported());
}

TEST(PictureCutter, ThePictureChoosesItsSequenceSet) {
    const std::string tooLarge = SequenceSet(2048, 1, 2), larger = SequenceSet(22, 1, 1);
    // One cutter for all steps, because they test what it remembers. Their order matters.
    CmPictureCutter cutter(SmCodec::H264);
    const auto widthOf = [&](const std::string& bytes) {
        return cutter.Cut({reinterpret_cast<const std::uint8_t*>(bytes.data()), bytes.size()}).format->width;
    };
    // The picture set names sequence set 0, so the two later ones do not count: 11 * 16 = 176.
    EXPECT_EQ(widthOf(SequenceSet() + larger + tooLarge + PictureSet + Frame), 176u);
    EXPECT_EQ(widthOf(Frame), 176u);
    // Replaces picture set 0 by one that names sequence set 1, known from the first call: 22 * 16
    // = 352.
    EXPECT_EQ(widthOf(Unit(0x68, Golomb(0) + Golomb(1)) + Frame), 352u);
    EXPECT_EQ(widthOf(Unit(0x68, Golomb(0) + Golomb(2)) + Frame), 32768u);
}

// Some encoders reorder P pictures. A count that falls by more than a decoder can hold has begun again.
TEST(PictureOrder, FollowsReorderedPPictures) {
    // Unlike SequenceSet, this chooses order type 0, where each slice carries its count. The
    // Golomb(4) behind it makes that 4 + 4 = 8 bits long, as the bitset below expects.
    const std::string sets = Unit(0x67, "010011010000000000011110" + Golomb(0) + Golomb(0) + Golomb(0) + Golomb(4) +
                                            Golomb(4) + "0" + Golomb(10) + Golomb(4) + "1100") +
                             Unit(0x68, Golomb(0) + Golomb(0) + "00" + Golomb(0) + Golomb(0) + Golomb(0) + "000111000");
    const auto order = CmPictureOrder::Create(SmReorderingCodec::H264);
    const auto read = [&](const std::string& unit) {
        return order->Read({reinterpret_cast<const std::uint8_t*>(unit.data()), unit.size()}).value();
    };
    const auto slice = [](std::uint8_t count) {
        return Unit(0x41, Golomb(0) + Golomb(5) + Golomb(0) + "0001" + std::bitset<8>(count).to_string() + "00000000");
    };
    EXPECT_EQ(read(sets + Unit(0x65, Golomb(0) + Golomb(7) + Golomb(0) + "0000" + Golomb(0) + "0000000000000000")), 0);
    // 6 comes after 8, but only 2 lower, so it is a reordered picture and keeps its count.
    for (const std::uint8_t count : {2, 4, 8, 6, 60}) EXPECT_EQ(read(slice(count)), count);
    // 2 is 58 below 60, more than the 16 * 2 = 32 that reordering can explain. The reader adds 60
    // + 1 - 2 = 59 from here on and returns 61.
    EXPECT_GT(read(slice(2)), 60);
}

TEST(PictureCutter, RefusesPicturesOfCountlessUnits) {
    const auto repeat = [](const std::string& unit, int count) {
        std::string units;
        while (count-- > 0) units += unit;
        return units;
    };
    const std::string empty{0, 0, 1};
    EXPECT_FALSE(Cut(Headers + Frame + repeat(empty, 9000) + Frame).damaged);
    // Bare start codes and further slices of the same picture both count towards the limit, which
    // lies between 9000 and 11000.
    for (const std::string& unit : {empty, Slice("0001", "0", 5)}) {
        const std::string bytes = Headers + Frame + repeat(unit, 11000);
        EXPECT_TRUE(Cut(bytes).damaged);
        // The cut takes all bytes, so the rest is not tried again as another picture.
        EXPECT_EQ(Cut(bytes).size, bytes.size());
        EXPECT_TRUE(Cut(repeat(unit, 11000) + Headers + Frame).damaged);
    }
}

TEST(PictureCutter, DamagedHeadersDoNotMakeTheDecoderPrint) {
    const struct {
        const char* name;
        SmCodec codec;
        std::string hex;
    } cases[] = {
        {"H264ScalingListInAnUnknownProfile", SmCodec::H264,
         "000000016700000aacd9496c0440000003004000000c83c48965800000000168ebe3cbffdd3002c000000165888400"},
        {"H265VideoSetCutShort", SmCodec::H265,
         "0000000140010c01ffff0160000142010101600000030090000003000003003ca020810596566924caf016808000000300014401c172"
         "b422400000014e0181010f800000012801af1d80c2f9897f5a0a32d30bff"},
        {"H263ZeroClockDivisor", SmCodec::H263, "000080021ca8010010008000ffffffff"},
        {"H263ReservedSourceFormat", SmCodec::H263, "00008002180001ffffffffff"},
        {"H263HeaderRunsIntoTheNextPicture", SmCodec::H263, "000080021ca821000081e084801a05e8e0c06003"},
        {"Mpeg4StartCodesOverlap", SmCodec::MPEG4, "0000010000012000c48d8800cd0104041443000001b610604d8460780fcfc182"},
        {"Mpeg4ObjectHeaderCutShort", SmCodec::MPEG4,
         "000001b5890000012000c48d8800cd0104041443000001b610604d8460780fcfc182"},
        {"Mpeg4FirstPictureNotCoded", SmCodec::MPEG4,
         "000001000000012000c48d8800cd0104041443000001b6104f000001b651e02300ff"}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        std::vector<std::uint8_t> bytes;
        for (std::size_t i = 0; i < c.hex.size(); i += 2)
            bytes.push_back(static_cast<std::uint8_t>(std::stoi(c.hex.substr(i, 2), nullptr, 16)));
        // A new engine for each case, so that no headers carry over.
        const auto engine = CmVideoEngine::Open(c.codec, {});
        SmPicture picture;
        bool refused = false;
        testing::internal::CaptureStderr();
        // Decode must shorten the unit, or this would not end. One refused picture is enough.
        for (SmUnit unit{bytes, {}}; !unit.bytes.empty();)
            refused |= engine->Decode(&unit, picture) == SmDecoded::Damaged;
        // This also ends the capture, which must happen before the next case starts one.
        EXPECT_EQ(testing::internal::GetCapturedStderr(), "");
        EXPECT_TRUE(refused);
    }
}

}  // namespace
}  // namespace NmPlatform
