/*
 * Checks trimming, caseless searching, the caseless map key and the removal of secrets, mostly at
 * the edges: blank or empty input, overlapping matches, and characters that only look like a case
 * pair.
 */
#include "Primitives/Common/Strings.h"

#include <gtest/gtest.h>

#include <map>

using namespace NmCommon;

TEST(Strings, TrimsBlanksAtTheEnds) {
    EXPECT_EQ(TrimCopy(" \t a b\v\f\r\n"), "a b");
    EXPECT_EQ(TrimLeftCopy(" a "), "a ");
    EXPECT_EQ(TrimRightCopy(" a "), " a");
    for (const char* text : {"", " \t\t "}) {
        EXPECT_EQ(TrimCopy(text), "");
        EXPECT_EQ(TrimLeftCopy(text), "");
        EXPECT_EQ(TrimRightCopy(text), "");
    }
    EXPECT_EQ(TrimCopy("\xC3\xA0"), "\xC3\xA0");  // The second byte is a space in some 8-bit encodings.
}

TEST(Strings, SearchesWithoutCase) {
    EXPECT_TRUE(EqualsNoCase("Content-Length", "content-length"));
    // These differ by 0x20, just like the two cases of a letter, but are not letters.
    EXPECT_FALSE(EqualsNoCase("[", "{"));
    EXPECT_TRUE(EndsWithNoCase("image.JPG", ".jpg"));
    EXPECT_FALSE(EndsWithNoCase("jpg", ".jpg"));
    constexpr std::size_t none = std::string::npos;
    // Both ends of each match are checked. In "aaa" the pattern "aa" matches at 0 and 1, and the
    // later, overlapping match counts.
    struct {
        const char *text, *pattern;
        std::size_t start, end;
    } cases[] = {{"xABxab", "ab", 4, 6},   {"xABxab", "XaB", 3, 6},   {"aaa", "aa", 1, 3}, {"abc", "b", 1, 2},
                 {"abc", "d", none, none}, {"ab", "abc", none, none}, {"abc", "", 3, 3},   {"", "", none, none}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.pattern);
        EXPECT_EQ(FindLastNoCase(c.text, c.pattern, true), c.start);
        EXPECT_EQ(FindLastNoCase(c.text, c.pattern, false), c.end);
    }
}

TEST(CaseInsensitiveString, FindsItsKeyInAnyCase) {
    const std::map<cistring_t, int> map{{"Bank", 1}, {"a", 2}};
    EXPECT_EQ(map.at("bANK"), 1);
    // Plain byte order would put "Bank" first, since 'B' is 0x42 and 'a' is 0x61.
    EXPECT_EQ(map.begin()->first.GetText(), "a");
    EXPECT_TRUE(cistring_t("Yes") == "yes" && cistring_t("Yes") != std::string("no") && cistring_t() == "");
}

TEST(Strings, CutsOutSecrets) {
    EXPECT_EQ(CutOut("Camera is offline", {"", "secret"}), "Camera is offline");
    // Were "guard" replaced first, "GUARD1" would become "***1" and reveal its last character.
    EXPECT_EQ(CutOut("guard: GUARD1 is wrong, guard1!", {"guard", "guard1"}), "***: *** is wrong, ***!");
}
