/*
 * Checks the search against start codes placed at each possible offset, and the division into
 * units against small hand-made streams.
 */
#include "Primitives/BitStream/StartCode.h"

#include <gtest/gtest.h>

#include <vector>

using namespace NmBitStream;
using Bytes = std::vector<std::uint8_t>;

TEST(StartCode, IsFoundAtEveryOffsetOfEveryBufferSize) {
    for (std::size_t size = StartCodeLength; size < 300; ++size) {
        for (std::size_t at = 0; at + StartCodeLength <= size; ++at) {
            // Even sizes are filled with zeros, so that the code sits among other zero pairs; odd
            // sizes are filled with 0xFF, so that it is the only pair.
            Bytes bytes(size, size % 2 == 0 ? 0x00 : 0xFF);
            bytes[at] = bytes[at + 1] = 0;
            // 0x83 is the last third byte that counts as an H.263 picture, and 0x84 the first that
            // does not.
            for (const std::uint8_t third : {0x01, 0x83, 0x84}) {
                bytes[at + 2] = third;
                ASSERT_EQ(FindStartCode(bytes, 0, SmStartCode::Prefix), third == 0x01 ? at : size);
                ASSERT_EQ(FindStartCode(bytes, 0, SmStartCode::H263Picture), third == 0x83 ? at : size);
                ASSERT_EQ(FindStartCode(bytes, at, SmStartCode::Either), third != 0x84 ? at : size);
                ASSERT_EQ(FindStartCode(bytes, at + 1, SmStartCode::Either), size);
            }
        }
    }
}

TEST(StartCode, DelimitsAnnexBUnits) {
    // In the third case, the next 00 00 01 is at 6. Its start code takes the zero at 5, and the
    // zero at 4 stays in the first unit, which gives size 5.
    const struct {
        const char* name;
        Bytes bytes;
        std::uint64_t offset, size;
    } cases[] = {{"LongThenShortCode", {0, 0, 0, 1, 7, 0, 0, 1, 8}, 0, 5},
                 {"JunkInFront", {9, 9, 0, 0, 1, 7}, 2, 4},
                 {"ExtraZeroStaysWithThePrecedingUnit", {0, 0, 1, 7, 0, 0, 0, 0, 1, 8}, 0, 5},
                 {"StartCodeAlone", {0, 0, 1}, 0, 3},
                 {"NoStartCode", {0, 0, 2, 0, 0}, 0, 0}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        const SmAnnexBUnit unit = FindAnnexBUnit(c.bytes, 0);
        EXPECT_EQ(unit.offset, c.offset);
        EXPECT_EQ(unit.size, c.size);
    }
}
