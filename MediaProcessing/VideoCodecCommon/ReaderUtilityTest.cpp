/*
 * Tests the bit reader and the data source that joins separate spans into one run of bytes. Most
 * reader cases go through SmReader, which owns its bytes and feeds them in one by one. They cover
 * emulation prevention, peeking, Exp-Golomb codes and the read limit, with failures compared by
 * error code.
 */
#include "MediaProcessing/VideoCodecCommon/ReaderUtility.h"

#include <gtest/gtest.h>

#include <vector>

#include "Testing/Errors.h"

using namespace NmMediaProcessing;
using NmTesting::CodeOf;

namespace {

using Bytes = std::vector<std::uint8_t>;

// Gives the reader one span per byte, so that every read crosses spans.
struct SmReader : CmReaderUtility {
    explicit SmReader(Bytes given) : bytes(std::move(given)) {
        for (const std::uint8_t& byte : bytes) source.AddSpan(&byte, 1);
        // The reader keeps a pointer to the member source, so a copy of this struct would still
        // read from the original's source.
        SetWorkData(source);
    }
    Bytes bytes;
    CmVideoParserDataSourceBufferSpan source;
};

}  // namespace

TEST(VideoParserDataSource, JoinsSpans) {
    const std::uint8_t first[] = {1, 2, 3}, second[] = {4, 5, 6, 7, 8};
    CmVideoParserDataSourceBufferSpan source(first, 3);
    source.AddSpan(nullptr, 0);
    source.AddSpan(second, 5);
    EXPECT_EQ(source.GetSize(), 8u);
    // Positions 3 and 2 lie on either side of the join, and going backwards shows that access need
    // not be sequential.
    for (const std::uint8_t position : {3, 2, 7, 0}) EXPECT_EQ(source.GetByte(position), position + 1);
    EXPECT_EQ(CodeOf<CmVideoParserError>([&] { source.GetByte(8); }), CmVideoParserErrorCode::EndOfData);
    source.Clear();
    EXPECT_EQ(CodeOf<CmVideoParserError>([&] { source.GetByte(0); }), CmVideoParserErrorCode::EndOfData);
}

TEST(ReaderUtility, SkipsEmulationPreventionBytes) {
    const struct {
        const char* name;
        Bytes bytes;
        std::uint32_t value;
    } cases[] = {{"AfterTwoZeros", {0, 0, 3, 1, 2}, 0x00000102},
                 {"NotAfterOneZero", {0, 3, 1, 2}, 0x00030102},
                 {"OnlyTheFirstOfTwo", {0, 0, 3, 3, 2}, 0x00000302},
                 {"ZeroRunRestarts", {0, 0, 3, 0, 0, 3, 1}, 0}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        SmReader reader(c.bytes);
        EXPECT_EQ(reader.PeekBits(32), c.value);
        // The split at 3 bits makes the second read start inside a byte. Both reads together must
        // match the peek, which left the position alone.
        EXPECT_EQ(reader.ReadBits(3), c.value >> 29);
        EXPECT_EQ(reader.ReadBits(29), c.value & 0x1FFFFFFF);
    }
}

TEST(ReaderUtility, PeekDoesNotExtendTheZeroRun) {
    SmReader reader({6, 0, 3, 0x80});
    reader.SkipBits(8);
    // The peek loads the zero byte on a copy. If that zero were counted in the reader as well, the
    // read below would count it twice, drop the 03 and return 0x80.
    EXPECT_EQ(reader.PeekBits(8), 0u);
    EXPECT_EQ(reader.ReadBits(16), 3u);
}

TEST(ReaderUtility, ReadsExpGolombCodes) {
    // The bits split into 1, 010, 011 and 00100, the last one crossing into the second byte. As
    // ue(v) they are 0 to 3, as se(v) 0, 1, -1 and 2.
    const Bytes codes{0b1'010'011'0, 0b0100'0000, 0, 0x80};
    SmReader ue(codes), se(codes);
    for (const std::uint32_t value : {0, 1, 2, 3}) EXPECT_EQ(ue.ReadUE(), value);
    for (const std::int32_t value : {0, 1, -1, 2}) EXPECT_EQ(se.ReadSE(), value);
    EXPECT_EQ(SmReader({0, 0, 0, 0, 0x80, 0, 0, 2, 0x80}).ReadUE(), 5u);
    EXPECT_EQ(CodeOf<CmVideoParserError>([] {
                  // Four zero bytes and the top bit of 0x40 make 33 leading zeros, one more than
                  // allowed.
                  SmReader({0, 0, 0, 0, 0x40, 0, 0, 0, 0}).ReadUE();
              }),
              CmVideoParserErrorCode::GolombCodeTooLong);
}

TEST(ReaderUtility, StopsAtTheReadLimit) {
    EXPECT_EQ(CodeOf<CmVideoParserError>([] { SmReader({1, 2, 3}); }), CmVideoParserErrorCode::UnitTooShort);
    SmReader reader({1, 2, 3, 0x80});
    // The stop bit is the top bit of the fourth byte, at index 24, so the last payload bit is 23
    // and 24 bits are readable.
    ASSERT_EQ(reader.FindLastSetBit(reader.GetLastBitIndex()), 23u);
    reader.SetReadLimit(23);
    EXPECT_EQ(CodeOf<CmVideoParserError>([&] { reader.RequireBits(25); }), CmVideoParserErrorCode::UnitTooShort);
    // The width is checked before anything is read, so the 24-bit read below still starts at the
    // first bit.
    EXPECT_EQ(CodeOf<CmVideoParserError>([&] { reader.ReadBits(33); }), CmVideoParserErrorCode::IllegalValue);
    EXPECT_EQ(reader.ReadBits(24), 0x010203u);
    EXPECT_EQ(reader.GetBitsBeforeLimit(), 0);
    EXPECT_EQ(CodeOf<CmVideoParserError>([&] { reader.ReadBit(); }), CmVideoParserErrorCode::UnitTooShort);
}
