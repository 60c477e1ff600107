/*
 * Checks that conversions keep well-formed text and replace ill-formed parts, and that the
 * caseless order holds on each of its code paths. Tables of named cases cover single rules; the
 * last test compares the short ASCII path with the general one over many lengths.
 */
#include "Primitives/Common/TextEncoding.h"

#include <gtest/gtest.h>

using namespace NmCommon;

TEST(TextEncoding, KeepsWellFormedTexts) {
    // The explicit length keeps the zero character, at which a plain literal would end. The rest
    // needs one to four bytes per character.
    const std::string text = std::string("a\0", 2) + "ß€\U0001D11E, long enough for eight ASCII characters and an é";
    EXPECT_EQ(WideToUtf8(Utf8ToWide(text)), text);
    EXPECT_EQ(Utf16ToUtf8(Utf8ToUtf16(text)), text);
    EXPECT_EQ(Utf8ToWide("\U0001D11E").size(), 1u);
    EXPECT_EQ(Utf8ToUtf16("\U0001D11E"), u"\U0001D11E");
    EXPECT_EQ(WideCStringToUtf8(L"ß"), "ß");
    EXPECT_TRUE(Utf8ToWide("").empty() && WideToUtf8(L"").empty());
}

// GoogleTest appends the name to the test's name, so it must be unique within the table and free
// of spaces.
struct SmIllFormedCase {
    const char* name;
    const char* text;
    const char* expected;
};
class CmIllFormed : public testing::TestWithParam<SmIllFormedCase> {};

TEST_P(CmIllFormed, BecomesReplacementCharacters) {
    EXPECT_EQ(WideToUtf8(Utf8ToWide(GetParam().text)), GetParam().expected);
}
// A sequence that breaks off after valid bytes gives one replacement: E2 82 at the end is one. A
// byte that cannot follow its lead is read again as a new start, so ED A0 80 gives three and F4 90
// 80 80 gives four.
INSTANTIATE_TEST_SUITE_P(, CmIllFormed,
                         testing::Values(SmIllFormedCase{"LoneContinuation", "a\x80z", "a\uFFFDz"},
                                         SmIllFormedCase{"Overlong", "\xC0\xAF", "\uFFFD\uFFFD"},
                                         SmIllFormedCase{"Surrogate", "\xED\xA0\x80", "\uFFFD\uFFFD\uFFFD"},
                                         SmIllFormedCase{"CutOff", "a\xE2\x82", "a\uFFFD"},
                                         SmIllFormedCase{"CutOffBeforeText", "\xF0\x9F\x98x", "\uFFFDx"},
                                         SmIllFormedCase{"BeyondUnicode", "\xF4\x90\x80\x80",
                                                         "\uFFFD\uFFFD\uFFFD\uFFFD"}),
                         [](const auto& info) { return std::string(info.param.name); });

TEST(TextEncoding, HalfAPairBecomesAReplacementCharacter) {
    EXPECT_EQ(Utf16ToUtf8(std::u16string{u'a', char16_t{0xD834}}), "a\uFFFD");
    EXPECT_EQ(WideToUtf8(std::wstring{wchar_t{0xD834}, wchar_t{0x110000}}), "\uFFFD\uFFFD");
}

struct SmOrderCase {
    const char* name;
    const char* a;
    const char* b;
    int order;
};
class CmNoCaseOrder : public testing::TestWithParam<SmOrderCase> {};

TEST_P(CmNoCaseOrder, GoesByLengthThenByFoldedText) {
    const SmOrderCase& c = GetParam();
    EXPECT_EQ(CompareStringsNoCase(c.a, c.b), c.order);
    // Swapping the arguments must flip the sign, which also covers the second function.
    EXPECT_EQ(CompareNoCase(c.b, c.a), -c.order);
}
// Both "é" and "zz" take two bytes, but "é" is one UTF-16 unit and so comes first. '_' (0x5F)
// sorts before 'B' because letters fold to lower case, here 0x62; folding to upper case (0x42)
// would reverse that.
INSTANTIATE_TEST_SUITE_P(
    , CmNoCaseOrder,
    testing::Values(SmOrderCase{"Equal", "abc", "ABC", 0}, SmOrderCase{"ShorterFirst", "b", "AA", -1},
                    SmOrderCase{"Letters", "abd", "ABC", 1}, SmOrderCase{"BeyondAscii", "ÄRGER", "ärger", 0},
                    SmOrderCase{"UnitsNotBytes", "é", "zz", -1}, SmOrderCase{"PairsCountTwice", "\U0001D11E", "z", 1},
                    SmOrderCase{"MixedKeepsTheAsciiOrder", "a_é", "aBé", -1},
                    SmOrderCase{"AsciiOrder", "a_c", "aBc", -1}),
    [](const auto& info) { return std::string(info.param.name); });

// The fast path must give the same order as the general one, for any length and any position of the difference.
TEST(TextEncoding, AsciiOrderIsTheGeneralOrder) {
    // The same suffix on both sides leaves the order alone but forces the path for text beyond
    // ASCII.
    const std::string beyond = "é";
    for (std::size_t size = 0; size < 70; ++size)
        for (std::size_t at = 0; at < size; ++at)
            for (const char* pair : {"aB", "Ba", "_a", "zZ", "[Z", "@A", "\x7F!"}) {
                // The filler differs only in case, so it must never decide the order.
                std::string a(size, 'x'), b(size, 'X');
                a[at] = pair[0];
                b[at] = pair[1];
                if (at + 1 < size) a[at + 1] = 'y';  // Only the first difference counts.
                ASSERT_EQ(CompareStringsNoCase(a, b), CompareStringsNoCase(a + beyond, b + beyond)) << a << " " << b;
            }
}
