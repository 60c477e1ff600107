/*
 * Checks Base64 and MD5 against published vectors, and then the cases that these leave out:
 * blanks, malformed text, zero bytes, input in pieces and the reuse of a digest object.
 */
#include <gtest/gtest.h>

#include <cstring>
#include <memory>

#include "Primitives/Common/Base64.h"
#include "Primitives/Common/Fips.h"
#include "Primitives/Common/MD5.h"
#include "Primitives/Error/Error.h"

using namespace NmCommon;

TEST(Base64, TestVectorsOfTheStandard) {
    const std::pair<const char*, const char*> vectors[] = {{"", ""},
                                                           {"f", "Zg=="},
                                                           {"fo", "Zm8="},
                                                           {"foo", "Zm9v"},
                                                           {"foob", "Zm9vYg=="},
                                                           {"fooba", "Zm9vYmE="},
                                                           {"foobar", "Zm9vYmFy"}};
    // Each vector passes through both the string functions and the ones that return raw buffers,
    // whose arrays the unique_ptrs free with delete[].
    for (const auto& [data, text] : vectors) {
        EXPECT_EQ(CmBase64::Encode(data), text);
        EXPECT_EQ(CmBase64::Decode(text), data);
        auto length = static_cast<std::uint32_t>(std::strlen(data));
        const std::unique_ptr<char[]> encoded(CmBase64::DoEncode(reinterpret_cast<const std::uint8_t*>(data), length));
        EXPECT_STREQ(encoded.get(), text);
        // DoDecode replaces the character count with the byte count, so the variable is set again
        // before the call and checked after it.
        length = static_cast<std::uint32_t>(std::strlen(text));
        const std::unique_ptr<std::uint8_t[]> decoded(CmBase64::DoDecode(text, length));
        EXPECT_EQ(length, std::strlen(data));
        EXPECT_STREQ(reinterpret_cast<const char*>(decoded.get()), data);
    }
    // The explicit length keeps the zero bytes, at which a plain C string would end.
    const std::string zeros("a\0\0b\xFF", 5);
    EXPECT_EQ(CmBase64::Decode(CmBase64::Encode(zeros)), zeros);
}

// A null `data` means that the text must be refused.
struct SmDecodeCase {
    const char* name;
    const char* text;
    const char* data;
};
class CmBase64Text : public testing::TestWithParam<SmDecodeCase> {};

TEST_P(CmBase64Text, IsDecodedOrRefusedWithoutShowingIt) {
    const SmDecodeCase& c = GetParam();
    if (c.data != nullptr) {
        EXPECT_EQ(CmBase64::Decode(c.text), c.data);
        return;
    }
    // Comparing the whole message also proves that it does not quote the input.
    try {
        CmBase64::Decode(c.text);
        // Reached only if Decode accepts the text.
        ADD_FAILURE();
    } catch (const NmError::CmError& error) {
        EXPECT_STREQ(error.what(), "Error 13 while decoding string :");
    }
}
// Refusals depend on the last group of four. "Zm9vY" leaves one character, whose 6 bits do not
// fill a byte. "Zg=" has two characters and one padding, which make three instead of four, while
// "Zm8==" makes five. Padding that is missing altogether is accepted, as in "Zm9vYg".
INSTANTIATE_TEST_SUITE_P(
    , CmBase64Text,
    testing::Values(SmDecodeCase{"BlanksAnywhere", " Zm\r\n9vYm\tE = \n", "fooba"},
                    SmDecodeCase{"NoPadding", "Zm9vYg", "foob"}, SmDecodeCase{"OddCharacter", "Zm9v*mFy", nullptr},
                    SmDecodeCase{"BeyondAscii", "Zm9v\xC3mFy", nullptr},
                    SmDecodeCase{"OneCharacterLeft", "Zm9vY", nullptr}, SmDecodeCase{"PaddingAlone", "Zm9v=", nullptr},
                    SmDecodeCase{"PaddingAfterOne", "Zm9vY===", nullptr},
                    SmDecodeCase{"HalfThePadding", "Zg=", nullptr}, SmDecodeCase{"TooMuchPadding", "Zm8==", nullptr},
                    SmDecodeCase{"TextBehindPadding", "Zg==Zm9v", nullptr}),
    [](const auto& info) { return std::string(info.param.name); });

// Hashes the text in pieces of `step` bytes; the last piece may be shorter.
static std::string Digest(const std::string& text, std::uint32_t step) {
    CmMD5 md5;
    for (std::size_t at = 0; at < text.size(); at += step) {
        const auto count = static_cast<std::uint32_t>(std::min<std::size_t>(step, text.size() - at));
        md5.Update(reinterpret_cast<const std::uint8_t*>(text.data()) + at, count);
    }
    return md5.GetHexDigest();
}

TEST(MD5, TestSuiteOfTheStandard) {
    // In FIPS mode, Update throws, and so does each digest.
    if (IsFipsModeEnabled()) GTEST_SKIP() << "the machine is in FIPS mode";
    const std::string digits = "12345678901234567890123456789012345678901234567890123456789012345678901234567890";
    // Steps of 1 and 7 fill blocks bit by bit, and 7 also makes pieces straddle a block boundary.
    // 64 delivers whole blocks, and 1000 passes each text in one call.
    for (const std::uint32_t step : {1u, 7u, 64u, 1000u}) {
        EXPECT_EQ(Digest("", step), "d41d8cd98f00b204e9800998ecf8427e");
        EXPECT_EQ(Digest("abc", step), "900150983cd24fb0d6963f7d28e17f72");
        EXPECT_EQ(Digest(digits, step), "57edf4a22be3c955ac49da2e2107b67a");
        EXPECT_EQ(Digest(std::string(1000, 'a'), step), "cabe45dcc9ae5b66ba86600cca6b8ba8");
    }
    CmMD5 md5;
    const std::string first = md5.GetHexDigest();
    // Producing a digest clears the state to zeros, not to the initial values, so a second digest
    // differs until Reset is called.
    EXPECT_NE(md5.GetHexDigest(), first);
    md5.Reset();
    EXPECT_EQ(md5.GetHexDigest(), first);
}
