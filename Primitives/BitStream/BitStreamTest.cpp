/*
 * Checks the bit writer and the memory streams against exact bytes and error codes. The writer's
 * tests send bits through a write buffer into a vector, so they see only bytes that are already
 * full. The stream tests copy data in parts from a read buffer to a write buffer, then provoke
 * each refusal.
 */
#include <gtest/gtest.h>

#include "Primitives/BitStream/BitWriter.h"
#include "Primitives/BitStream/MemoryStreams.h"
#include "Testing/Errors.h"

using namespace NmBitStream;
using NmTesting::CodeOf;
using Bytes = std::vector<std::uint8_t>;

TEST(BitWriter, WritesWholeBytesMostSignificantBitFirst) {
    Bytes bytes;
    CmWriteBuffer buffer(&bytes);
    CmBitWriter writer(&buffer);
    writer.Write(std::uint8_t{0xFD}, 3);  // Only the lowest three bits, 101, are written.
    writer.Write(std::uint8_t{7}, 0);
    EXPECT_EQ(bytes, Bytes{});
    // The pending 101 followed by 00001 gives 10100001, which is 0xA1.
    writer.Write(std::uint16_t{1}, 5);
    EXPECT_EQ(bytes, Bytes{0xA1});
    writer.Write(std::uint8_t{1}, 7);
    // Seven pending bits and 32 new ones make 39: four bytes go out and seven bits, 0000001, stay
    // pending.
    writer.Write(std::uint32_t{0x80000001}, 32);
    EXPECT_EQ(bytes, (Bytes{0xA1, 0x03, 0x00, 0x00, 0x00}));
    writer.Write(std::uint8_t{1}, 1);
    EXPECT_EQ(bytes, (Bytes{0xA1, 0x03, 0x00, 0x00, 0x00, 0x03}));
}

TEST(BitWriter, RefusesWhatItCannotWrite) {
    Bytes bytes;
    CmWriteBuffer buffer(&bytes);
    CmBitWriter writer(&buffer), nowhere(nullptr);
    EXPECT_EQ(CodeOf<CmBitStreamError>([&] { writer.Write(std::uint8_t{1}, 9); }), CmBitStreamError::TooManyBits);
    EXPECT_EQ(CodeOf<CmBitStreamError>([&] { nowhere.Write(std::uint8_t{1}, 0); }), CmBitStreamError::NoData);
    // The refused call must leave no pending bits, or this byte would come out shifted.
    writer.Write(std::uint8_t{0x42}, 8);
    EXPECT_EQ(bytes, Bytes{0x42});
}

TEST(MemoryStreams, ReadToTheEndAndAppend) {
    const Bytes data{0, 1, 2, 3, 4, 5, 6, 7, 8, 9};
    CmReadBuffer input(data.data(), data.size());
    Bytes copy;
    CmWriteBuffer output(&copy);
    // Ten bytes arrive as 4, 4 and 2; the end is reported as 0, not as an error.
    for (const std::size_t expected : {4, 4, 2, 0}) {
        std::uint8_t part[4];
        ASSERT_EQ(input.Read(part, 4), expected);
        EXPECT_EQ(output.Write(part, expected, 1), expected);
    }
    EXPECT_EQ(copy, data);

    CmReadBuffer whole(data.data(), data.size());
    std::uint8_t part[16];
    EXPECT_EQ(whole.Read(part, 1), 1u);
    EXPECT_EQ(whole.Read(part, SIZE_MAX), 9u);  // The sum of position and count must not overflow.
}

TEST(MemoryStreams, RefuseOtherModesAndMissingMemory) {
    std::uint8_t byte = 0;
    Bytes bytes;
    EXPECT_EQ(CodeOf<CmBitStreamError>([&] { CmWriteBuffer(&bytes).Write(&byte, 1, 2); }),
              CmBitStreamError::UnsupportedMode);
    // The write buffer reports missing memory before a wrong mode; the read buffer below does the
    // reverse.
    EXPECT_EQ(CodeOf<CmBitStreamError>([&] { CmWriteBuffer(nullptr).Write(&byte, 1, 2); }), CmBitStreamError::NoData);
    EXPECT_EQ(CodeOf<CmBitStreamError>([&] { CmReadBuffer(nullptr, 0).Read(&byte, 1, 2); }),
              CmBitStreamError::UnsupportedMode);
    EXPECT_EQ(CodeOf<CmBitStreamError>([&] { CmReadBuffer(nullptr, 0).Read(&byte, 1); }), CmBitStreamError::NoData);
    EXPECT_TRUE(bytes.empty());
}
