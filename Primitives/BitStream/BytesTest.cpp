/*
 * Checks that the byte readers and writers agree on byte order and leave everything as it was when
 * a call does not fit. One helper sends the same numbers through appender, writer and reader for
 * both orders.
 */
#include <gtest/gtest.h>

#include <limits>

#include "Primitives/BitStream/ByteReader.h"
#include "Primitives/BitStream/ByteWriter.h"

namespace {

using namespace NmBitStream;
using Bytes = std::vector<std::uint8_t>;

template <std::endian Order>
void ExpectBytes(const Bytes& expected) {
    // The types fix the widths: 1 + 2 + 4 + 8 = 15 bytes, exactly the size of the writer's buffer.
    const std::tuple numbers{std::uint8_t{1}, std::int16_t{-2}, std::uint32_t{0x03040506}, std::uint64_t{0x0708}};
    Bytes appended, written(expected.size());
    std::apply([&](auto... each) { CmByteAppender<Order>(appended).Write(each...); }, numbers);
    EXPECT_TRUE(std::apply([&](auto... each) { return CmByteWriter<Order>(written).Write(each...); }, numbers));
    EXPECT_EQ(appended, expected);
    EXPECT_EQ(written, expected);

    std::remove_const_t<decltype(numbers)> read;
    EXPECT_TRUE(std::apply([&](auto&... each) { return CmByteReader<Order>(expected).Read(each...); }, read));
    EXPECT_EQ(read, numbers);
}

TEST(Bytes, KeepTheirOrder) {
    ExpectBytes<std::endian::big>({1, 0xFF, 0xFE, 3, 4, 5, 6, 0, 0, 0, 0, 0, 0, 7, 8});
    ExpectBytes<std::endian::little>({1, 0xFE, 0xFF, 6, 5, 4, 3, 8, 7, 0, 0, 0, 0, 0, 0});
}

TEST(Bytes, ACallThatDoesNotFitChangesNothing) {
    Bytes buffer{1, 'a', 'b'};
    CmBigEndianWriter writer(buffer);
    // The first number alone would fit in the three bytes, so this shows that the total is checked
    // before anything is stored.
    EXPECT_FALSE(writer.Write(std::uint16_t{9}, std::uint16_t{9}));
    EXPECT_FALSE(writer.WriteBytes("four", 4));
    EXPECT_EQ(buffer, (Bytes{1, 'a', 'b'}));

    CmBigEndianReader reader(buffer);
    std::uint16_t first = 0, second = 0;
    std::string_view string;
    EXPECT_FALSE(reader.Read(first, second));
    EXPECT_EQ(first, 0);
    EXPECT_FALSE(reader.Seek(4));
    ASSERT_TRUE(reader.Skip(1));
    // Added to position 1, this size would wrap to 0 and seem to fit.
    EXPECT_FALSE(reader.Skip(std::numeric_limits<std::uint64_t>::max()));
    EXPECT_FALSE(reader.ReadString(3, string));
    ASSERT_TRUE(reader.ReadString(2, string));
    EXPECT_EQ(string, "ab");
    EXPECT_TRUE(reader.IsAtEnd());
}

}  // namespace
