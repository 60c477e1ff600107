/*
 * Checks how packet objects attach to, allocate, copy and hand over a byte buffer, and which
 * lengths and pointers they then report. Bytes built by Join, Block or VideoPacket serve as input
 * or as the expected result. Comparing addresses tells attached memory from a copy, while
 * comparing contents checks the header that was written. Attached bytes stay with the test and
 * must outlive the object, whereas an allocated buffer is freed by its object only if the release
 * flag is set. The last test shares two objects between threads.
 */
#include "MediaProcessing/GenericByteData/GenericByteData.h"

#include <gmock/gmock.h>

#include <atomic>
#include <memory>
#include <thread>

#include "MediaProcessing/GenericByteData/GenericByteDataBlock.h"
#include "MediaProcessing/GenericByteData/GenericByteDataMultiPacket.h"
#include "MediaProcessing/GenericByteData/GenericByteDataSinglePacket.h"
#include "MediaProcessing/GenericByteData/PacketsForTests.h"

using namespace NmMediaProcessing;

namespace {

Bytes Whole(const CmGenericByteData& packet) { return Bytes(packet.GetData(), packet.GetData() + packet.GetLength()); }

struct SmAttachCase {
    const char* name;
    Bytes bytes;
    std::uint64_t header, payload;  // Both are 0 if the packet is refused.
};
// GoogleTest finds this overload through the argument's namespace and prints the name instead of
// dumping the bytes.
void PrintTo(const SmAttachCase& c, std::ostream* out) { *out << c.name; }
class CmAttach : public testing::TestWithParam<SmAttachCase> {};

}  // namespace

// A payload of 0 marks a refused packet, which must report null pointers and length 0. Otherwise
// the data pointer must equal the input address, which proves that attaching copies nothing.
TEST_P(CmAttach, SplitsByTheHeader) {
    const SmAttachCase& c = GetParam();
    const CmGenericByteData packet(c.bytes.data(), c.bytes.size());
    EXPECT_EQ(packet.GetPayloadLength(), c.payload);
    EXPECT_EQ(packet.GetLength(), c.header + c.payload);
    EXPECT_EQ(packet.GetData(), c.payload == 0 ? nullptr : c.bytes.data());
    EXPECT_EQ(packet.GetPayload(), c.payload == 0 ? nullptr : c.bytes.data() + c.header);
}
// A stream length counts its 6 header bytes, so 8 leaves 2 payload bytes and the spare third is
// ignored; 6 leaves none and is refused. A block length counts the payload alone, after 36 bytes
// plus the extension: 36 + 2 gives 38. For the greatest length, 36 + 0xFFFFFFFF would wrap to 35
// in 32 bits and seem to fit the 72 bytes, so the sum needs 64 bits.
INSTANTIATE_TEST_SUITE_P(
    , CmAttach,
    testing::Values(
        SmAttachCase{"FiveBytes", {0, 0x40, 0, 0, 0}, 0, 0},
        SmAttachCase{"Stream", Join({{2, 0x40}, {4, 8}}, {1, 2, 3}), 6, 2},
        SmAttachCase{"StreamWithoutPayload", Join({{2, 0x40}, {4, 6}}, {1, 2}), 0, 0},
        SmAttachCase{"StreamLongerThanTheBuffer", Join({{2, 0x40}, {4, 10}}, {1, 2, 3}), 0, 0},
        SmAttachCase{"StreamOfLength0TakesTheBuffer", Join({{2, 0x40}, {4, 0}}, {1, 2, 3}), 6, 3},
        SmAttachCase{"StreamOfLength0WithoutPayload", Join({{2, 0x40}, {4, 0}}), 0, 0},
        SmAttachCase{"PlainJPEG", Join({{2, 0xFFD8}, {4, 1}}, Bytes(34)), 0, 40},
        SmAttachCase{"Block", Block(10, 0, 0, 0, 1, {1, 2, 3}) + Bytes{4}, 36, 3},
        SmAttachCase{"BlockWithExtension", Join({{2, 15}, {2, 2}, {4, 0}, {4, 3}, {8, 0}, {8, 0}, {8, 0}}, Bytes(6)),
                     38, 3},
        SmAttachCase{"ExtensionLongerThanTheBuffer", Join({{2, 15}, {2, 0xFFFF}, {4, 0}, {4, 3}}, Bytes(60)), 0, 0},
        SmAttachCase{"BlockOfGreatestLength", Join({{2, 1}, {2, 0}, {4, 0}, {4, 0xFFFFFFFF}}, Bytes(60)), 0, 0},
        SmAttachCase{"BlockCutInItsHeader", Join({{2, 1}, {2, 0}, {4, 0}, {4, 1}}, Bytes(18)), 0, 0},
        SmAttachCase{"UnknownTypeIsTakenToo", Join({{2, 14}, {4, 7}}, {1}), 6, 1}),
    [](const auto& info) { return std::string(info.param.name); });

// The same 35 bytes give 35 - 6 = 29 for the single packet class, but 35 - 32 = 3 for the class
// that knows the video header.
TEST(GenericByteData, HeaderLengthFollowsTheClassThatLooks) {
    const Bytes bytes = VideoPacket(10, 1, 1, {1, 2, 3});
    EXPECT_EQ(CmGenericByteDataSinglePacket(bytes.data(), bytes.size()).GetPayloadLength(), 29u);
    EXPECT_EQ(CmGenericVideoStreamDataPacket(bytes.data(), bytes.size()).GetPayloadLength(), 3u);
}

// Without a buffer the type tests still answer, so only IsEmpty tells this state from a real multi
// packet.
TEST(GenericByteData, EmptyObjectLooksLikeAMultiPacket) {
    const CmGenericByteData empty;
    EXPECT_TRUE(empty.IsEmpty() && empty.IsMultiPacket() && empty.HasValidDataType());
    EXPECT_FALSE(empty.IsBlock() || empty.IsSinglePacket() || empty.IsPlainJPEG());
    EXPECT_EQ(empty.GetPayload(), nullptr);
    void* data;
    std::uint64_t length;
    EXPECT_FALSE(CmGenericByteDataMultiPacket(nullptr, 0).FindVideoPacket(data, length));
}

TEST(GenericByteData, AllocatesWithTheHeaderOfTheClass) {
    CmGenericVideoStreamDataPacket video(true);
    ASSERT_TRUE(video.Allocate(100));
    // The stream length includes the header: 32 + 100 = 132. The remaining 26 header bytes must be
    // zero.
    EXPECT_EQ(Bytes(video.GetData(), video.GetPayload()), Join({{2, 0x10}, {4, 132}}, Bytes(26)));

    CmGenericVideoByteDataBlock block(true);
    ASSERT_TRUE(block.Allocate(100));
    EXPECT_EQ(Bytes(block.GetData(), block.GetPayload()), Join({{2, 1}, {2, 0}, {4, 0}, {4, 100}}, Bytes(24)));
    // The extension of the previous packet must not make the new header longer.
    const Bytes extended = Join({{2, 1}, {2, 4}, {4, 0}, {4, 1}}, Bytes(29));
    CmGenericByteDataBlock again(extended.data(), extended.size());
    // The object was attached to foreign memory, so the flag is needed for the buffer from
    // Allocate to be freed.
    again.SetReleaseOnDestruction(true);
    ASSERT_TRUE(again.Allocate(5));
    // 36 + 5 = 41; keeping the 4 extension bytes would give 45.
    EXPECT_EQ(again.GetLength(), 41u);

    EXPECT_FALSE(CmGenericByteData(true).Allocate(100));
    EXPECT_FALSE(CmGenericByteDataSinglePacket(true).Allocate(100));
}

// With the 32 header bytes, the second size comes to 0x100000000, one more than the length field
// holds, and the third wraps to 28 in 64 bits. A refusal must come before the old buffer is given
// up.
TEST(GenericByteData, RefusedAllocationChangesNothing) {
    CmGenericVideoStreamDataPacket video(true);
    ASSERT_TRUE(video.Allocate(1));
    const std::uint8_t* const data = video.GetData();
    EXPECT_FALSE(video.Allocate(0));
    EXPECT_FALSE(video.Allocate(0xFFFFFFFF - 31));  // The length field would wrap.
    EXPECT_FALSE(video.Allocate(UINT64_MAX - 3));   // The buffer size would wrap.
    EXPECT_EQ(video.GetData(), data);
    EXPECT_EQ(video.GetLength(), 33u);
}

TEST(GenericByteData, SetPayloadFillsTheFront) {
    CmGenericVideoStreamDataPacket video(true);
    const Bytes bytes = {1, 2, 3};
    EXPECT_FALSE(video.SetPayload(bytes.data(), 3));
    ASSERT_TRUE(video.Allocate(3));
    EXPECT_FALSE(video.SetPayload(bytes.data(), 4));
    // A source inside the packet's own buffer is refused, even though its length fits.
    EXPECT_FALSE(video.SetPayload(video.GetData(), 3));
    EXPECT_TRUE(video.SetPayload(bytes.data(), 3));
    EXPECT_EQ(Whole(video), Join({{2, 0x10}, {4, 35}}, Bytes(26) + bytes));
}

TEST(GenericByteData, SetDataTypeKeepsToTheClass) {
    CmGenericVideoStreamDataPacket video(true);
    ASSERT_TRUE(video.Allocate(10));
    EXPECT_FALSE(video.SetDataType(0x20));
    // This object shares the buffer of video, so the new type is written there. It sees 42 - 6 =
    // 36 payload bytes.
    CmGenericByteDataSinglePacket single(video.GetData(), video.GetLength());
    EXPECT_TRUE(single.SetDataType(0x20));
    EXPECT_TRUE(single.IsAudioPacket());
    EXPECT_EQ(single.GetPayloadLength(), 36u);

    CmGenericVideoByteDataBlock block(true);
    ASSERT_TRUE(block.Allocate(10) && block.SetDataType(10));
    EXPECT_EQ(Bytes(block.GetData(), block.GetData() + 12), Join({{2, 10}, {2, 0}, {4, 0}, {4, 10}}));
    // A plain JPEG has no block header, so a block cannot be turned into one by its type alone.
    EXPECT_FALSE(block.SetDataType(0xFFD8));
}

TEST(GenericByteData, CopiesAreDeepAndOwned) {
    Bytes bytes = VideoPacket(10, 1, 1);
    const CmGenericByteData attached(bytes.data(), bytes.size());
    EXPECT_FALSE(attached.IsBufferOwner() || attached.GetReleaseOnDestruction());
    CmGenericByteData copy(attached);
    EXPECT_TRUE(copy.IsBufferOwner() && copy.GetReleaseOnDestruction());
    EXPECT_NE(copy.GetData(), attached.GetData());
    EXPECT_EQ(Whole(copy), bytes);

    // Self-assignment must not free the old buffer before its bytes are copied.
    copy = *&copy;
    EXPECT_EQ(Whole(copy), bytes);
    copy = CmGenericByteData();
    EXPECT_TRUE(copy.IsEmpty());
}

TEST(GenericByteData, BufferCanChangeHands) {
    std::unique_ptr<std::uint8_t[]> left;
    {
        // With false, the destructor leaves the buffer alone, so the unique_ptr becomes its sole
        // owner. With true, it would be freed twice.
        CmGenericVideoStreamDataPacket producer(false);
        ASSERT_TRUE(producer.Allocate(10));
        left.reset(producer.GetData());
    }
    const std::uint8_t* const bytes = left.get();
    // The leak checker detects buffers that are not freed.
    const CmGenericByteData taken(std::move(left), 42), none(std::make_unique<std::uint8_t[]>(5), 5);
    EXPECT_EQ(taken.GetData(), bytes);
    EXPECT_TRUE(none.IsEmpty());
    EXPECT_TRUE(taken.IsBufferOwner() && taken.GetReleaseOnDestruction());
}

// Opposite assignments would deadlock if each locked its target first and then waited for its
// source. Both objects always hold a video packet, so any other type seen by the reader is a
// half-finished state.
TEST(GenericByteData, ThreadsMayAssignInBothDirectionsWhileOthersRead) {
    const Bytes bytes = VideoPacket(10, 1, 1);
    CmGenericByteData a(bytes.data(), bytes.size()), b(bytes.data(), bytes.size());
    const auto repeat = [](auto work) {
        return std::thread([work] {
            for (int i = 0; i < 2000; ++i) work();
        });
    };
    std::atomic<int> wrong = 0;
    std::thread threads[] = {repeat([&] { a = b; }), repeat([&] { b = a; }),
                             repeat([&] { wrong += a.GetDataType() != 0x10 || !b.IsSinglePacket(); })};
    // The threads refer to local variables, so they must be joined before the count is read and
    // the test returns.
    for (std::thread& thread : threads) thread.join();
    EXPECT_EQ(wrong, 0);
}
