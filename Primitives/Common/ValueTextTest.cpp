#include "Primitives/Common/ValueText.h"

#include <gtest/gtest.h>

#include <boost/lexical_cast.hpp>

#include "Primitives/Common/Result.h"

using namespace NmCommon;

// The converters accept the same texts as boost::lexical_cast.
template <class T>
class CmIntegerText : public testing::Test {};
using CmIntegers =
    testing::Types<std::int16_t, std::uint16_t, std::int32_t, std::uint32_t, std::int64_t, std::uint64_t>;
TYPED_TEST_SUITE(CmIntegerText, CmIntegers);

TYPED_TEST(CmIntegerText, ConvertsAsTheLexicalCast) {
    for (const char* text : {"0",
                             "-0",
                             "+7",
                             "007",
                             "-1",
                             "-65535",
                             "65535",
                             "65536",
                             "-32768",
                             "32767",
                             "32768",
                             "-32769",
                             "2147483647",
                             "2147483648",
                             "-2147483648",
                             "-2147483649",
                             "4294967295",
                             "4294967296",
                             "-4294967295",
                             "9223372036854775807",
                             "9223372036854775808",
                             "-9223372036854775808",
                             "-9223372036854775809",
                             "18446744073709551615",
                             "18446744073709551616",
                             "",
                             "-",
                             "+",
                             "+-1",
                             " 7",
                             "7 ",
                             "0x10",
                             "1e3",
                             "7a",
                             "1,000"}) {
        SCOPED_TRACE(text);
        TypeParam expected = 42, value = 42;
        const bool converts = boost::conversion::try_lexical_convert(std::string(text), expected);
        EXPECT_EQ(FromString(value, text), converts);
        EXPECT_EQ(value, converts ? expected : 42);
    }
}

TEST(ValueText, RealNumbers) {
    double value = 42;
    float narrow = 42;
    for (const char* text : {"", "+", "1,5", " 1", "1 ", "1e", "0x1p3", "+-1"}) {
        EXPECT_FALSE(FromString(value, text)) << text;
        EXPECT_EQ(value, 42);
    }
    EXPECT_TRUE(FromString(value, "+1.5e3") && value == 1500);
    EXPECT_TRUE(FromString(value, "1e39") && value == 1e39);
    EXPECT_FALSE(FromString(narrow, "1e39"));
    EXPECT_FALSE(FromString(narrow, "-inf"));
    EXPECT_EQ(narrow, 42);
    EXPECT_TRUE(FromString(narrow, "-3.5") && narrow == -3.5f);
}

template <class T>
static std::string NameOf() {
    T value{};
    std::string name;
    (void)FromString(value, "", &name);
    return name;
}

TEST(ValueText, NamesItsTypes) {
    EXPECT_EQ(NameOf<int>() + "," + NameOf<short>() + "," + NameOf<unsigned short>() + "," + NameOf<unsigned int>(),
              "int,short,unsigned short,unsigned int");
    EXPECT_EQ(NameOf<bool>(), "bool/NmCommon::bool_t");
    EXPECT_EQ(NameOf<cistring_t>(), "NmCommon::cistring_t");
}

TEST(ValueText, Booleans) {
    bool value = false;
    EXPECT_TRUE(FromString(value, "TRUE") && value);
    EXPECT_FALSE(FromString(value, "yes"));
    EXPECT_TRUE(value);
    EXPECT_TRUE(FromString(value, "False") && !value);
}

struct SmNumberCase {
    const char* name;
    const char* text;
    bool ok;
    std::int64_t value;
};
class CmPaddedNumberText : public testing::TestWithParam<SmNumberCase> {};

TEST_P(CmPaddedNumberText, IsReadWhole) {
    const SmNumberCase& c = GetParam();
    std::int64_t value = 7;
    EXPECT_EQ(FromString(c.text, value), c.ok);
    EXPECT_EQ(value, c.ok ? c.value : 7);
}
INSTANTIATE_TEST_SUITE_P(, CmPaddedNumberText,
                         testing::Values(SmNumberCase{"Plain", "42", true, 42},
                                         SmNumberCase{"BlanksAround", " \t-42\n", true, -42},
                                         SmNumberCase{"Plus", "+42", true, 42},
                                         SmNumberCase{"Smallest", "-9223372036854775808", true, INT64_MIN},
                                         SmNumberCase{"Tail", "42x", false, 0}, SmNumberCase{"Two", "4 2", false, 0},
                                         SmNumberCase{"Empty", "", false, 0}, SmNumberCase{"Blank", " ", false, 0},
                                         SmNumberCase{"TwoSigns", "+-4", false, 0},
                                         SmNumberCase{"TooGreat", "9223372036854775808", false, 0}),
                         [](const auto& info) { return std::string(info.param.name); });

TEST(ValueText, WritesTheWholeNumber) { EXPECT_EQ(ToString(INT64_MIN), "-9223372036854775808"); }

TEST(Result, HandsOutItsValueOnlyAfterSuccess) {
    const CmResult<std::string> good(std::string("value")), bad = CmResult<std::string>::Failure(7);
    EXPECT_EQ(static_cast<const std::string&>(good), "value");
    EXPECT_EQ(good.GetResultCode(), 0x49d3e64173f46fccu);
    EXPECT_EQ(bad.GetResultCode(), 7u);
    EXPECT_EQ(bad.GetMessage(), "Unspecified error.\n");
    EXPECT_THROW((void)static_cast<const std::string&>(bad), NmError::CmIntegrityError);
}
