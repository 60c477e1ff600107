/*
 * Checks how packets are collected into blocks that hold a group of pictures. The cases list
 * packets made by the small helpers, and Feed passes them one by one to a tracker, or to a
 * collector through the tracker's interface. RetrieveAll drains the finished blocks into text, so
 * an expected string such as 3@100-220) shows the count, the begin, the end and the kind of end at
 * once. Further tests cover refusals with their error codes, the limits, the tracker's flags, and
 * the converter, whose result is compared byte by byte.
 */
#include "MediaProcessing/StreamCollector/VideoStreamCollector.h"

#include <gmock/gmock.h>

#include "MediaProcessing/StreamAnalyzer/PacketsForTests.h"
#include "MediaProcessing/VideoCodecH264/H264ForTests.h"
#include "Testing/Errors.h"

using namespace NmMediaProcessing;
using NmTimeStamp::CmTimeSpan;
using NmTimeStamp::CmTimeStamp;
using Code = SmVideoStreamCollectorErrorCode;

namespace {

// Must stay shorter than 100 bytes, because a case below fills a limit of 100 with the difference.
const Bytes KeyPayload = NmH264::Sps() + NmH264::Pps() + NmH264::Idr();
// Has no packet header. The converter test expects a width of 5 and a height of 3 to be read from
// these bytes.
const Bytes BareJPEG{0xFF, 0xD8, 0xFF, 0xC0, 0, 8, 8, 0, 3, 0, 5, 1};

// Picture takes the time of the key frame that a picture depends on, and then its own time. In a
// key frame both are equal.
Bytes Key(std::uint64_t time, std::uint64_t number) { return Picture(time, time, number, 0, KeyPayload); }
Bytes Group(std::uint64_t begin, std::uint64_t end, std::uint64_t images = 2, const Bytes& payload = {9}) {
    return Block(SmPacketType::H264Block, 0, begin, end, images, payload);
}

bool Feed(CmVideoGOPTracker& tracker, const Bytes& packet) {
    return tracker.HandleData(CmGenericByteData(packet.data(), packet.size()));
}

// Describes each block as "images@begin-end", with ")" after an exclusive end and "]" after an inclusive one.
std::string RetrieveAll(CmVideoStreamCollector& collector) {
    std::string text;
    // Ends because each retrieval removes a block. The oldest comes first.
    while (collector.GetBlockCount() > 0) {
        const auto block = collector.RetrieveBlock();
        text += std::to_string(block->GetNumberOfImages()) + "@" +
                std::to_string(block->GetBeginTimeStamp().GetAsMilliseconds()) + "-" +
                std::to_string(block->GetEndTimeStamp().GetAsMilliseconds()) +
                (block->IsEndTimeStampExclusive() ? ")" : "]");
    }
    return text;
}

}  // namespace

// The end of a block depends on what follows. If the next key frame continues the numbering, its
// time is the exclusive end: 220). After a gap in the numbers, or before a ready block, the group
// ends 1 ms after its last picture: 140 gives 141). A single picture with nothing after it, or the
// option endAtLastFrame, gives the picture's own time as an inclusive end.
TEST(VideoStreamCollector, ClosesGroups) {
    const Bytes key = Key(100, 1), second = Picture(100, 140, 2);
    const struct {
        const char* name;
        SmVideoCollectorOptions options;
        std::vector<Bytes> packets;
        // In WithTimesThatDoNotRise, a picture that is not later than the one before it counts as
        // 1 ms later: 220, 140, 180 become 220, 221, 222, hence the end at 222.
        const char* blocks;
    } cases[] = {{"AtTheNextKeyFrame", {}, {key, second, Picture(100, 180, 3), Key(220, 4)}, "3@100-220)1@220-220]"},
                 {"AtTheLastFrame", {.endAtLastFrame = true}, {key, second, Key(220, 3)}, "2@100-140]1@220-220]"},
                 {"AfterTheLastFrameIfNumbersSkip",
                  {},
                  {key, second, Key(220, 9), Picture(220, 260, 10)},
                  "2@100-141)2@220-261)"},
                 {"WithTimesThatDoNotRise",
                  {.endAtLastFrame = true},
                  {key, Picture(100, 220, 2), Picture(100, 140, 3), Picture(100, 180, 4), Key(260, 5)},
                  "4@100-222]1@260-260]"},
                 {"OnlyKeyFrames", {.keyFramesOnly = true}, {key, second, Key(220, 3)}, "1@100-100]1@220-220]"},
                 {"AtABlock", {}, {MultiPacket(1, key), second, Group(200, 300)}, "2@100-141)2@200-300)"}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        CmVideoStreamCollector collector;
        collector.SetOptions(c.options);
        // The second pass must give the same blocks, which shows that Reset leaves nothing of the
        // first behind. Reset also runs after the last pass, so the collector is empty when
        // RetrieveBlock has to throw.
        for (int pass = 0; pass < 2; ++pass, collector.Reset()) {
            for (const Bytes& packet : c.packets) EXPECT_TRUE(Feed(collector, packet));
            collector.Flush();
            EXPECT_EQ(RetrieveAll(collector), c.blocks);
        }
        EXPECT_THROW(collector.RetrieveBlock(), NmError::CmIntegrityError);
    }
}

// A refusal also closes the open group. The blocks are therefore there without a Flush, and the
// pictures accepted earlier are not lost.
TEST(VideoStreamCollector, ExplainsRefusalsAndRecovers) {
    const Bytes key = Key(100, 1), second = Picture(100, 140, 2),
                turned = Picture(100, 180, 3, SmPacketFlags::QuarterTurn);
    const struct {
        std::vector<Bytes> packets;
        std::uint32_t code;
        const char* text;
        const char* blocks;
    } cases[] = {
        {{second}, Code::DataRefused, "Cannot add non-synchronization frame at this point", ""},
        {{key, second, Picture(170, 180, 3)},
         Code::DataRefused,
         "Skipping rest of synchronization sequence due to synchronization point loss",
         "2@100-170)"},
        {{key, second, turned}, Code::DataRefused, "Invalid video stream attributes detected", "2@100-141)"},
        {{key, turned, Picture(100, 220, 4)},
         Code::DataRefused,
         "A GOP must start with a packet with the sync flag set",
         "1@100-100]"},
        {{Picture(100, 100, 1)}, Code::DataRefused, "Invalid video stream size analysis result", ""},
        {{AudioPacket(160, 8000)}, Code::DataRefused, "Error extracting video data from Generic Byte Data", ""},
        {{Bytes{0xFF, 0xD8, 1, 2, 3, 4}}, Code::DataRefused, "Error extracting video data from Generic Byte Data", ""},
        {{key, second, Key(120, 3)}, Code::TimeWarp, "Skipping frame due to time warp", "2@100-141)"},
        {{key, second, Group(120, 200)}, Code::TimeWarp, "Skipping block due to time warp", "2@100-141)"},
        {{key, second, Picture(100, 180, 3), Picture(100, 220, 4)},
         Code::FrameLimit,
         "Maximum GOP frame count exceeded",
         "3@100-181)"},
        {{key, Picture(100, 140, 2, 0, Bytes(100 - KeyPayload.size())), Picture(100, 180, 3)},
         Code::ByteLimit,
         "Maximum GOP byte size exceeded",
         "2@100-141)"},
        {{key, Picture(100, 600, 2), Picture(100, 601, 3)},
         Code::TimeSpanLimit,
         "Maximum GOP time span exceeded",
         "2@100-601)"},
        {{Group(100, 200, 4)}, Code::FrameLimit, "Maximum GOP frame count exceeded", ""},
        {{Group(100, 200, 3, Bytes(101))}, Code::ByteLimit, "Maximum GOP byte size exceeded", ""},
        {{Group(100, 601)}, Code::TimeSpanLimit, "Maximum GOP time span exceeded", ""}};
    const Bytes laterKey = Key(1000, 0);
    for (const auto& c : cases) {
        SCOPED_TRACE(c.text);
        // The limits are inclusive: 100 bytes fit, and so does a group from 100 to 600, but a
        // picture at 601 makes 501 ms. Ready blocks are held to the same limits, so 4 images, 101
        // bytes or 501 ms are refused.
        CmVideoStreamCollector collector({3, 100, CmTimeSpan::FromMilliseconds(500)});
        bool accepted = true;
        // Overwritten by each packet, so the checks are about the last one. After the turned
        // picture, which is refused itself, the next one fails for lack of a key frame.
        for (const Bytes& packet : c.packets) accepted = Feed(collector, packet);
        ASSERT_FALSE(accepted);
        EXPECT_EQ(collector.GetLastError()->GetErrorCode(), c.code);
        EXPECT_STREQ(collector.GetLastError()->what(), c.text);
        EXPECT_EQ(RetrieveAll(collector), c.blocks);

        // A refusal must not block what follows: the next key frame is accepted and clears the
        // error.
        EXPECT_TRUE(Feed(collector, laterKey));
        EXPECT_EQ(collector.GetLastError(), nullptr);
        collector.Flush();
        // The queue was emptied above, so this is the new block. Its length shows that no byte of
        // a refused packet got into it.
        EXPECT_EQ(collector.RetrieveBlock()->GetPayloadLength(), KeyPayload.size());
    }
}

TEST(VideoGOPLimiter, StopsWhereABlockHeaderIsFull) {
    CmVideoGOPLimiter limiter{CmVideoBlockGOPLimits()};
    // The block header has 2 bytes for the number of images, as the converter test spells out, so
    // 65535 is the most it can hold.
    for (int i = 0; i < 65535; ++i) ASSERT_TRUE(limiter.UpdateAndCheckLimits(1, CmTimeStamp()));
    EXPECT_FALSE(limiter.UpdateAndCheckLimits(1, CmTimeStamp()));
    limiter.ResetCounts();
    EXPECT_TRUE(limiter.UpdateAndCheckLimits(1, CmTimeStamp()));
    // Added to the 1 before it, this would wrap to 0 in 64 bits and seem to fit.
    EXPECT_FALSE(limiter.UpdateAndCheckLimits(UINT64_MAX, CmTimeStamp()));
    EXPECT_FALSE(limiter.UpdateAndCheckLimits(1, CmTimeStamp(NmTimeStamp::SmStampKind::Maximum)));
    EXPECT_THROW(CmDynamicVideoGOPLimits(1, 1, CmTimeSpan::FromTicks(-1)), NmError::CmIntegrityError);
}

// The packets are temporaries, so the address sanitizer would see a pointer that is kept and used.
TEST(VideoGOPTracker, CountsWithoutLookingAtPayloads) {
    // The byte limit is exactly the size of the bare JPEG, so the same data with one more byte
    // exceeds it.
    CmVideoGOPTracker tracker({1000, BareJPEG.size(), CmTimeSpan::FromSeconds(10)});
    const auto feed = [&](const Bytes& packet) {
        tracker.ClearFlags();
        const bool accepted = Feed(tracker, packet);
        return std::tuple(accepted, tracker.WasGroupClosed(), tracker.WasBlockTaken(), tracker.GetFrameCount());
    };
    // A bare JPEG and a ready block are complete in themselves. They are taken at once and leave
    // no open group, hence the count of 0.
    EXPECT_EQ(feed(BareJPEG), std::tuple(true, false, true, 0u));
    EXPECT_EQ(feed(Picture(100, 100, 1)), std::tuple(true, false, false, 1u));
    EXPECT_EQ(feed(Picture(100, 140, 2)), std::tuple(true, false, false, 2u));
    // One call both closes and opens: the key frame at 180 ends the group of two and is the first
    // picture of the next.
    EXPECT_EQ(feed(Picture(180, 180, 3)), std::tuple(true, true, false, 1u));
    EXPECT_EQ(feed(Group(200, 300)), std::tuple(true, true, true, 0u));
    tracker.Reset();
    EXPECT_EQ(feed(BareJPEG + Bytes{0}), std::tuple(false, false, false, 0u));
    EXPECT_EQ(tracker.GetLastError()->GetErrorCode(), Code::ByteLimit);
}

TEST(VideoStreamConverter, MakesExactlyOneBlock) {
    const auto convert = [](const std::vector<Bytes>& packets) {
        std::vector<CmVideoStreamConverter::Item> items;
        for (const Bytes& packet : packets) items.emplace_back(packet.data(), packet.size());
        // The time 77 is for data that carries none. The bare JPEG gets it as begin and end, while
        // the pictures keep 100 and 140.
        const auto block =
            CmVideoStreamConverter().Convert(items, CmTimeStamp(std::int64_t{77}), {.endAtLastFrame = true});
        return block ? Bytes(block->GetData(), block->GetData() + block->GetLength()) : Bytes();
    };
    // Spells out the expected block as pairs of field width in bytes and value:
    // 2+2+4+4+8+8+2+2+2+2 = 36 bytes before the payload.
    const auto header = [](std::uint64_t type, std::uint64_t flags, std::uint64_t begin, std::uint64_t end,
                           std::uint64_t width, std::uint64_t height, std::uint64_t images, const Bytes& payload) {
        // Follows from endAtLastFrame, which convert passes for all cases.
        flags |= SmPacketFlags::BlockEndIsLastImage;
        return Join({{2, type},
                     {2, 0},
                     {4, flags},
                     {4, payload.size()},
                     {8, begin},
                     {8, end},
                     {2, width},
                     {2, height},
                     {2, 3},
                     {2, images}},
                    payload);
    };
    constexpr std::uint64_t flags =
        SmPacketFlags::QuarterTurn | SmPacketFlags::Interlaced | SmPacketFlags::TopFieldFirst;
    EXPECT_EQ(convert({Picture(100, 100, 1, flags, KeyPayload), Picture(100, 140, 2, flags, {8, 9})}),
              header(SmPacketType::H264Block, flags, 100, 140, 1920, 1080, 2, KeyPayload + Bytes{8, 9}));
    EXPECT_EQ(convert({BareJPEG}), header(SmPacketType::JPEGBlock, 0, 77, 77, 5, 3, 1, BareJPEG));
    // No block comes from no packets, from an empty packet among others, or from two key frames,
    // which would need two blocks.
    EXPECT_EQ(convert({}), Bytes());
    EXPECT_EQ(convert({Key(100, 1), {}}), Bytes());
    EXPECT_EQ(convert({Key(100, 1), Key(140, 2)}), Bytes());
}
