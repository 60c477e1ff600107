/*
 * Checks that the text, field and binary forms describe the same value, that refused texts change
 * nothing, and that generated values differ and carry their version and variant.
 */
#include "Primitives/GUID/GUID.h"

#include <gtest/gtest.h>

using NmGUID::CmGUID;

constexpr const char* Text = "00112233-4455-6677-8899-AABBCCDDEEFF";

TEST(GUID, TextPartsAndBinaryFormAgree) {
    const std::uint8_t data4[8] = {0x88, 0x99, 0xAA, 0xBB, 0xCC, 0xDD, 0xEE, 0xFF};
    const CmGUID guid(0x00112233, 0x4455, 0x6677, data4);
    EXPECT_EQ(guid.GetAsString(), Text);
    // The 7 is there to show that GetAsBinary appends and does not overwrite.
    std::vector<std::uint8_t> binary{7};
    guid.GetAsBinary(binary);
    EXPECT_EQ(binary, (std::vector<std::uint8_t>{7, 0x33, 0x22, 0x11, 0x00, 0x55, 0x44, 0x77, 0x66, 0x88, 0x99, 0xAA,
                                                 0xBB, 0xCC, 0xDD, 0xEE, 0xFF}));
    CmGUID read;
    EXPECT_EQ(read.GetAsString(), "00000000-0000-0000-0000-000000000000");
    EXPECT_LT(read, guid);
    EXPECT_TRUE(read.SetFromString("00112233-4455-6677-8899-aabbccddeeff"));
    EXPECT_EQ(read, guid);
}

TEST(GUID, OtherTextsLeaveItAlone) {
    CmGUID guid;
    ASSERT_TRUE(guid.SetFromString(Text));
    // The fourth text has the right length but a digit where the first hyphen belongs. The last
    // one fails only at its final digit, after fifteen good bytes.
    for (const std::string text : {"", "{00112233-4455-6677-8899-AABBCCDDEEFF}", "00112233-4455-6677-8899-AABBCCDDEEF",
                                   "0011223344-55-6677-8899-AABBCCDDEEFF", "00112233-4455-6677-8899-AABBCCDDEEFG"}) {
        EXPECT_FALSE(NmCommon::FromString(guid, text)) << text;
        EXPECT_EQ(NmCommon::ToString(guid), Text);
    }
}

TEST(GUID, NewOnesAreRandomAndSaySo) {
    CmGUID a, b;
    a.GenerateNew();
    b.GenerateNew();
    EXPECT_NE(a, b);
    EXPECT_EQ(a.GetAsString()[14], '4');
    // Character 19 is the first digit of byte 8, whose top bits are 10.
    EXPECT_NE(std::string("89AB").find(a.GetAsString()[19]), std::string::npos);
}
