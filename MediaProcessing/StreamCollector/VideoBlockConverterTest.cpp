/*
 * Runs a table of items through one converter and compares the bytes of the resulting packets with
 * the expected ones. The converter and the packet list are shared by all cases, so leftovers from
 * an earlier item or codec would show up in a later case.
 */
#include "MediaProcessing/StreamCollector/VideoBlockConverter.h"

#include <gmock/gmock.h>

#include "MediaProcessing/StreamAnalyzer/PacketsForTests.h"
#include "MediaProcessing/VideoCodecH264/H264ForTests.h"

using namespace NmMediaProcessing;
using namespace NmMediaProcessing::NmH264;

TEST(VideoBlockConverter, MakesOnePacketForEachFrame) {
    constexpr std::uint64_t h264 = SmPacketType::H264Block, turned = SmPacketFlags::QuarterTurn;
    // The shift binds tighter than the bitwise or, so `fields` is `frames` plus field mode 2.
    constexpr std::uint64_t frames = SmPacketFlags::Interlaced, fields = frames | 2 << SmPacketFlags::FieldModeShift;
    const Bytes key = Sps() + Pps() + Idr(), keyFields = Sps() + Pps() + Idr(TopField) + Slice(0, BottomField);
    const Bytes three = key + Slice(1) + Slice(2), jpeg{0xFF, 0xD8, 1, 2, 3, 4};
    // Expected times divide the block's span evenly: 100 to 220 with three images gives steps of
    // 40, hence 100, 140 and 180. Numbering starts at 65535 in each case, so the second and third
    // pictures also check the wrap to 0 and 1.
    const struct {
        const char* name;
        Bytes item;
        std::vector<Bytes> packets;  // None if the item is refused.
        SmPictures pictures = SmPictures::All;
    } cases[] = {
        {"ThreeFrames",
         Block(h264, turned, 100, 220, 3, three),
         {Picture(100, 100, 65535, turned, key), Picture(100, 140, 0, turned, Slice(1)),
          Picture(100, 180, 1, turned, Slice(2))}},
        {"OnlyTheFirst", Block(h264, 0, 100, 220, 3, three), {Picture(100, 100, 65535, 0, key)}, SmPictures::OnlyFirst},
        {"MoreThanTheHeaderSays",
         Block(h264, 0, 100, 180, 2, three),
         {Picture(100, 100, 65535, 0, key), Picture(100, 140, 0, 0, Slice(1)), Picture(100, 141, 1, 0, Slice(2))}},
        {"SecondKeyPicture",
         Block(h264, 0, 100, 220, 3, key + Slice(1) + key),
         {Picture(100, 100, 65535, 0, key), Picture(100, 140, 0, 0, Slice(1))}},
        {"FieldPairThenLoneFieldThenFrame",
         Block(h264, fields, 100, 220, 3, keyFields + Slice(1, TopField) + Slice(2)),
         {Picture(100, 100, 65535, fields, keyFields), Picture(100, 140, 0, fields, Slice(1, TopField)),
          Picture(100, 180, 1, frames, Slice(2))}},
        {"FieldsThatTheHeaderDenies", Block(h264, 0, 100, 180, 2, key + Slice(1, TopField)), {}},
        {"NoKeyPicture", Block(h264, 0, 100, 180, 2, Slice(1) + Slice(2)), {}},
        {"OneH265Picture",
         Block(SmPacketType::H265Block, 0, 100, 100, 1),
         {Picture(100, 100, 65535, 0, {9}, SmVideoCodec::H265)}},
        {"PacketKeepsItsNumber",
         MultiPacket(1, Picture(5, 5, 8, 0, {7}, SmVideoCodec::MPEG4ASP)),
         {Picture(5, 5, 8, 0, {7}, SmVideoCodec::MPEG4)}},
        {"NonKeyPacket", Picture(5, 6, 8), {}},
        {"BareJPEG", jpeg, {Picture(77, 77, 65535, 0, jpeg, SmVideoCodec::JPEG)}}};
    CmVideoBlockConverter converter;
    CmVideoBlockConverter::Packets packets;
    // Only the bare JPEG image is expected to carry this time; the other items bring their own.
    const NmTimeStamp::CmTimeStamp time(std::int64_t{77});
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        EXPECT_EQ(converter.Convert(c.item.data(), c.item.size(), &time, packets, c.pictures, 65535),
                  !c.packets.empty());
        std::vector<Bytes> made;
        // Also runs after a refusal, where the list has to be empty to match the case.
        for (const auto& packet : packets)
            made.emplace_back(packet->GetData(), packet->GetData() + packet->GetLength());
        EXPECT_EQ(made, c.packets);
    }
    EXPECT_THROW((void)converter.Convert(nullptr, 0, &time, packets), NmError::CmIntegrityError);
    // The last case left a packet in the list, so this shows that Convert clears it before it
    // throws.
    EXPECT_TRUE(packets.empty());
}
