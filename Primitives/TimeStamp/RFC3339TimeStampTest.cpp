/*
 * Checks the parser and writer of the separate fields, and then the way through CmTimeStamp, which
 * adds range checks and the time zone. The expected local times are Danish, so TZ must name that
 * zone before the first conversion in the process; a static initializer in TimeStampTest.cpp sets
 * it. The names in the tables become parts of test names, so within a table they must be unique
 * and consist of letters, digits and underscores.
 */
#include "Primitives/TimeStamp/RFC3339TimeStamp.h"

#include <gtest/gtest.h>

#include "Primitives/TimeStamp/TimeStamp.h"

using namespace NmTimeStamp;

struct SmParseCase {
    const char* name;
    const char* text;
    bool ok;
    int second;
    int fraction;
    // The signed offset as a whole, with the hours included.
    int offsetMinutes;
};
class CmRFC3339Parse : public testing::TestWithParam<SmParseCase> {};

TEST_P(CmRFC3339Parse, KeepsTheGrammar) {
    const SmParseCase& c = GetParam();
    CmRFC3339TimeStamp stamp;
    ASSERT_EQ(stamp.Parse(c.text), c.ok);
    // The accepted texts in the table are from 2021. A refused text must leave the default fields,
    // so its year is 0.
    EXPECT_EQ(stamp.GetYear(), c.ok ? 2021 : 0);
    EXPECT_EQ(stamp.GetSecond(), c.second);
    EXPECT_EQ(stamp.GetFraction(), c.fraction);
    // For +02:30 this is 1 * (2 * 60 + 30) = 150.
    EXPECT_EQ(stamp.GetSign() * (stamp.GetOffsetHours() * 60 + stamp.GetOffsetMinutes()), c.offsetMinutes);
}
INSTANTIATE_TEST_SUITE_P(
    , CmRFC3339Parse,
    testing::Values(SmParseCase{"Shortest", "2021-09-17T10:36:59Z", true, 59, 0, 0},
                    SmParseCase{"SmallLetters", "2021-09-17t10:36:59z", true, 59, 0, 0},
                    SmParseCase{"LeapSecondBecomes59", "2021-12-31T23:59:60Z", true, 59, 0, 0},
                    SmParseCase{"FractionIsCutNotRounded", "2021-09-17T10:36:59.9999Z", true, 59, 999, 0},
                    SmParseCase{"OneDigitOfFraction", "2021-09-17T10:36:09.5+02:30", true, 9, 500, 150},
                    SmParseCase{"TextBehindAnOffset", "2021-09-17T10:36:09-02:00abc", true, 9, 0, -120},
                    SmParseCase{"TextBehindZ", "2021-09-17T10:36:59Za", false, 0, 0, 0},
                    SmParseCase{"Blank", "2021-09-17 10:36:59Z", false, 0, 0, 0},
                    SmParseCase{"NoOffset", "2021-09-17T10:36:59", false, 0, 0, 0},
                    SmParseCase{"CutOffset", "2021-09-17T10:36:59+02:", false, 0, 0, 0},
                    SmParseCase{"PointWithoutDigits", "2021-09-17T10:36:59.Z", false, 0, 0, 0},
                    SmParseCase{"PointAtTheEnd", "2021-09-17T10:36:59.", false, 0, 0, 0},
                    SmParseCase{"LetterAmongDigits", "2021-09-17T10:3x:59Z", false, 0, 0, 0},
                    SmParseCase{"Empty", "", false, 0, 0, 0}),
    [](const auto& info) { return std::string(info.param.name); });

struct SmTextCase {
    const char* name;
    const char* text;
    const char* written;
};
class CmRFC3339Text : public testing::TestWithParam<SmTextCase> {};

TEST_P(CmRFC3339Text, IsWrittenInLocalTime) {
    CmTimeStamp stamp;
    stamp.SetFromRFC3339String(GetParam().text);
    EXPECT_EQ(stamp.GetAsRFC3339String(true), GetParam().written);
    // The written text has another offset than the original but must lead back to the same tick.
    CmTimeStamp again;
    again.SetFromRFC3339String(GetParam().written);
    EXPECT_EQ(again, stamp);
}
// In the case Winter, 10:36 at -01:00 is 11:36 UTC and so 12:36 in Denmark. LastYearStays4Digits
// would be in the year 10000 in local time, so UTC is expected. In SmallestStamp, the offset has
// no place for seconds, so the local time must be ahead by whole minutes for the text to lead back
// to tick 0.
INSTANTIATE_TEST_SUITE_P(
    , CmRFC3339Text,
    testing::Values(SmTextCase{"Summer", "2021-09-17T10:36:59.123Z", "2021-09-17T12:36:59.123+02:00"},
                    SmTextCase{"Winter", "2021-01-17T10:36:59.12-01:00", "2021-01-17T12:36:59.12+01:00"},
                    SmTextCase{"LeadingZeros", "2021-01-17T10:36:59.007Z", "2021-01-17T11:36:59.007+01:00"},
                    SmTextCase{"NoFraction", "2021-01-17T10:36:59Z", "2021-01-17T11:36:59.000+01:00"},
                    SmTextCase{"LastYearStays4Digits", "9999-12-31T23:59:59Z", "9999-12-31T23:59:59.000Z"},
                    SmTextCase{"SmallestStamp", "1601-01-01T00:00:00Z", "1601-01-01T00:50:00.000+00:50"}),
    [](const auto& info) { return std::string(info.param.name); });

TEST(RFC3339, RefusedTextsLeaveTheStampAlone) {
    // Code 12 is ParseRFC3339 and 10 is Set: the month 13 and the 29th of February 2021 fit the
    // grammar and fail only in the range check. The last text is one hour before 1601, where the
    // ticks would wrap.
    const std::pair<const char*, std::uint32_t> cases[] = {{"nonsense", 12},
                                                           {"2021-13-01T00:00:00Z", 10},
                                                           {"2021-02-29T00:00:00Z", 10},
                                                           {"1601-01-01T00:00:00+01:00", 12}};
    for (const auto& [text, code] : cases) {
        CmTimeStamp stamp;
        try {
            stamp.SetFromRFC3339String(text);
            ADD_FAILURE() << text;
        } catch (const CmTimeError& error) {
            EXPECT_EQ(error.GetErrorCode(), code) << text;
        }
        // The type name is expected although the conversion fails.
        std::string typeName;
        EXPECT_FALSE(NmCommon::FromString(stamp, text, &typeName));
        EXPECT_EQ(typeName, "NmTimeStamp::CmTimeStamp");
        EXPECT_EQ(stamp, CmTimeStamp());
    }
}

TEST(RFC3339, ZeroOffsetIsZWhateverItsSign) {
    CmRFC3339TimeStamp stamp;
    stamp.SetYear(7);
    // Only the sign is kept, so this stores -1. It shows up as soon as the offset is not zero,
    // even with zero hours.
    stamp.SetSign(-5);
    EXPECT_EQ(stamp.GetAsString(false), "0007-00-00T00:00:00Z");
    stamp.SetOffsetMinutes(5);
    EXPECT_EQ(stamp.GetAsString(false), "0007-00-00T00:00:00-00:05");
}
