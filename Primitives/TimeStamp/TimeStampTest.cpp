/*
 * Tests points in time, spans and slices, together with the calendar and zone functions beneath
 * them. A static initializer sets TZ to Danish time before main runs, and the expected local times
 * depend on it. The process keeps the zone that it has read first, so tests of other machine zones
 * run in a child process that starts afresh. Expected instants are mostly built by Utc from RFC
 * 3339 text, so an error in the parser can make tests fail that are about something else.
 */
#include "Primitives/TimeStamp/TimeStamp.h"

#include <gmock/gmock.h>

#include <cstdlib>
#include <thread>
#include <type_traits>
#include <vector>

#include "Primitives/TimeStamp/PerformanceClock.h"
#include "Primitives/TimeStamp/TimeSlice.h"
#include "Primitives/TimeStamp/TimeText.h"
#include "Primitives/TimeStamp/TimeZone.h"
#include "Testing/Errors.h"

using namespace NmTimeStamp;
using NmTesting::CodeOf;
using testing::StrEq;
using testing::ThrowsMessage;

// The tests run in Danish time, which is one hour ahead of UTC, and two hours in summer.
static const int zoneIsSet = setenv("TZ", "Europe/Copenhagen", 1);

// Throws on a text that cannot be parsed, which fails the calling test.
static CmTimeStamp Utc(const char* text) {
    CmTimeStamp stamp;
    stamp.SetFromRFC3339String(text);
    return stamp;
}

// A stamp and a span are each just one 64-bit count and can be copied as bytes. A virtual function
// or another data member would break this.
static_assert(sizeof(CmTimeStamp) == 8 && std::is_trivially_copyable_v<CmTimeStamp>);
static_assert(sizeof(CmTimeSpan) == 8 && std::is_trivially_copyable_v<CmTimeSpan>);

TEST(TimeStamp, TakesEveryMillisecondThatItCanHold) {
    // The list needs elements of a single type, and the outer two do not fit into an int, hence
    // 0L.
    for (const std::int64_t milliseconds : {-11644473600000, 0L, 1833029933770955})
        EXPECT_EQ(CmTimeStamp(milliseconds).GetAsMilliseconds(), milliseconds);
    EXPECT_EQ(CmTimeStamp(std::int64_t{-11644473600000}).GetTicks(), 0u);
    // One millisecond beyond either end must be refused, not wrapped.
    EXPECT_EQ(CodeOf<CmTimeError>([] { CmTimeStamp(std::int64_t{-11644473600001}); }), CmTimeError::OutOfRange);
    EXPECT_EQ(CodeOf<CmTimeError>([] { CmTimeStamp(std::int64_t{1833029933770956}); }), CmTimeError::OutOfRange);
}

TEST(TimeStamp, SpecialKinds) {
    const CmTimeStamp least(SmStampKind::Minimum), most(SmStampKind::Maximum);
    EXPECT_EQ(least.GetYear(true), 1601u);
    // The first of January 1601 was a Monday.
    EXPECT_EQ(least.GetWeekDay(true), 1u);
    EXPECT_GT(most, Utc("9999-12-31T23:59:59Z"));
    // The largest stamp lies beyond the range of the calendar. Each getter reports this with its
    // own code, while GetAsString below writes dashes and does not throw.
    EXPECT_EQ(CodeOf<CmTimeError>([&] { most.GetYear(true); }), CmTimeError::GetYear);
    EXPECT_EQ(CodeOf<CmTimeError>([&] { most.GetHour(false); }), CmTimeError::GetHour);
    EXPECT_EQ(CodeOf<CmTimeError>([&] { most.GetOffset(); }), CmTimeError::GetOffset);
    EXPECT_EQ(CodeOf<CmTimeError>([&] { most.GetAsRFC3339String(true); }), CmTimeError::GetAsString);
    EXPECT_EQ(most.GetAsString(), "--/--/-- --:--:--");
    CmTimeStamp stamp = least;
    // 7 is not a kind, so the stamp must stay as it is.
    stamp.SetSpecial(7);
    EXPECT_EQ(stamp, least);
    const CmTimeStamp built(SmStampKind::BuildTime), now(SmStampKind::Now);
    EXPECT_GT(built, Utc("2021-01-01T00:00:00Z"));
    // The compiler writes its local time without a zone, so the build time can seem to be in the
    // future if the build machine uses another zone. One day of margin covers that.
    EXPECT_LT(built, now + CmTimeSpan::FromDays(1));
    // The compiler pads a day below 10 with a blank, hence the two blanks. The text is taken as
    // local time, which is two hours ahead in July.
    EXPECT_EQ(ReadBuildTime("Jul  7 2021", "10:36:59"), Utc("2021-07-07T08:36:59Z"));
}

TEST(TimeStamp, CalendarFieldsSurviveEveryDay) {
    // Covers two 400-year cycles of the calendar, with a step that reaches every day of the year.
    CmTimeStamp stamp(SmStampKind::Minimum);
    SmSystemTime before;
    // 800 years have 292194 days, so these 292800 steps go a little beyond them.
    for (int day = 0; day < 800 * 366; ++day, stamp += CmTimeSpan::FromDays(1)) {
        SmSystemTime time;
        std::uint64_t ticks = 0;
        // The assertions end the test at the first wrong day; otherwise one mistake could be
        // reported thousands of times.
        ASSERT_TRUE(TicksToSystemTime(stamp.GetTicks(), time) && SystemTimeToTicks(time, ticks));
        ASSERT_EQ(ticks, stamp.GetTicks());
        // A day either follows its predecessor within the month or is the first after the last day
        // of a month. On the very first day there is no predecessor, so only the day number is
        // checked.
        const bool nextDay = time.day == before.day + 1 && time.month == before.month;
        ASSERT_TRUE(nextDay ||
                    (time.day == 1 && (day == 0 || before.day == GetDaysInMonth(before.year, before.month))));
        // Day 0 is a Monday and gives 1. Day 6 is the first Sunday and gives 7 % 7 = 0.
        ASSERT_EQ(time.dayOfWeek, (day + 1) % 7);
        before = time;
    }
}

struct SmFieldsCase {
    const char* name;
    // In the order in which Set takes them, from the year to the millisecond.
    std::uint16_t fields[7];
    bool ok;
};
class CmTimeFields : public testing::TestWithParam<SmFieldsCase> {};

TEST_P(CmTimeFields, MustFormADate) {
    const auto& f = GetParam().fields;
    CmTimeStamp stamp;
    const auto set = [&] { stamp.Set(f[0], f[1], f[2], f[3], f[4], f[5], f[6], true); };
    // CodeOf gives no value if nothing was thrown. 10 is CmTimeError::Set.
    EXPECT_EQ(CodeOf<CmTimeError>(set), GetParam().ok ? std::nullopt : std::optional(10u));
    // A refused date must leave the default stamp. For the same reason, no accepted case may be
    // the start of 1970.
    EXPECT_EQ(stamp == CmTimeStamp(), !GetParam().ok);
}
// 2000 is a leap year because 400 divides it, and 1900 is not one. Second 60 is refused here,
// although the RFC 3339 parser accepts it and stores 59.
INSTANTIATE_TEST_SUITE_P(, CmTimeFields,
                         testing::Values(SmFieldsCase{"Last", {30827, 12, 31, 23, 59, 59, 999}, true},
                                         SmFieldsCase{"TooLate", {30828, 1, 1, 0, 0, 0, 0}, false},
                                         SmFieldsCase{"TooEarly", {1600, 12, 31, 0, 0, 0, 0}, false},
                                         SmFieldsCase{"LeapDay", {2000, 2, 29, 0, 0, 0, 0}, true},
                                         SmFieldsCase{"NoLeapDay", {1900, 2, 29, 0, 0, 0, 0}, false},
                                         SmFieldsCase{"Month13", {2021, 13, 1, 0, 0, 0, 0}, false},
                                         SmFieldsCase{"Day0", {2021, 1, 0, 0, 0, 0, 0}, false},
                                         SmFieldsCase{"Hour24", {2021, 1, 1, 24, 0, 0, 0}, false},
                                         SmFieldsCase{"Second60", {2021, 1, 1, 0, 0, 60, 0}, false}),
                         [](const auto& info) { return std::string(info.param.name); });

struct SmLocalCase {
    const char* name;
    const char* zone;
    std::uint16_t month, day, hour, minute;
    const char* utc;
};
class CmLocalTime : public testing::TestWithParam<SmLocalCase> {};

TEST_P(CmLocalTime, ChangesToUtc) {
    const SmLocalCase& c = GetParam();
    absl::TimeZone zone;
    ASSERT_TRUE(FindZone(c.zone, zone));
    std::uint64_t local = 0, utc = 0;
    // The year is the same for the whole table, and the seconds and milliseconds are left out. The
    // day of the week is given as 0 whatever the date is, since the conversion does not need the
    // right one.
    ASSERT_TRUE(SystemTimeToTicks({2024, c.month, 0, c.day, c.hour, c.minute}, local) && LocalToUtc(zone, local, utc));
    EXPECT_EQ(CmTimeStamp::FromTicks(utc), Utc(c.utc)) << CmTimeStamp::FromTicks(utc).GetAsRFC3339String(false);
}
// On 31 March the clock jumps from 2:00 to 3:00, so 2:30 does not exist; at the summer offset of
// two hours it is 00:30 UTC. On 27 October 2:30 occurs twice, and the same offset picks the first
// of the two. At 3:00 that day the offset is one hour again. Sydney is eleven hours ahead in
// January. RecentRule needs zone data in which Egypt has summer time in 2024.
INSTANTIATE_TEST_SUITE_P(
    , CmLocalTime,
    testing::Values(SmLocalCase{"Winter", "Europe/Copenhagen", 1, 1, 12, 0, "2024-01-01T11:00:00Z"},
                    SmLocalCase{"SkippedHourIsDaylightTime", "Europe/Copenhagen", 3, 31, 2, 30, "2024-03-31T00:30:00Z"},
                    SmLocalCase{"RepeatedHourIsDaylightTime", "Europe/Copenhagen", 10, 27, 2, 30,
                                "2024-10-27T00:30:00Z"},
                    SmLocalCase{"AfterTheRepeatedHour", "Europe/Copenhagen", 10, 27, 3, 0, "2024-10-27T02:00:00Z"},
                    SmLocalCase{"SouthernSummer", "AUS Eastern Standard Time", 1, 1, 12, 0, "2024-01-01T01:00:00Z"},
                    SmLocalCase{"RecentRule", "Egypt Standard Time", 7, 1, 12, 0, "2024-07-01T09:00:00Z"}),
    [](const auto& info) { return std::string(info.param.name); });

TEST(TimeStamp, LocalFieldsFollowTheMachinesZone) {
    const CmTimeStamp summer(2021, 9, 17, 12, 36, 59, 123, false);
    EXPECT_EQ(summer, Utc("2021-09-17T10:36:59.123Z"));
    EXPECT_EQ(summer.GetHour(false), 12u);
    EXPECT_EQ(summer.GetOffset(), CmTimeSpan::FromMinutes(120));
    // Times right before and after a clock change, in both orders.
    const CmTimeStamp change = Utc("2024-10-27T01:00:00Z");
    // The last value goes back over the change, so an offset remembered from one side must not be
    // used on the other.
    for (const int second : {-1, 0, -1})
        EXPECT_EQ((change + CmTimeSpan::FromSeconds(second)).GetOffset(),
                  CmTimeSpan::FromMinutes(second < 0 ? 120 : 60));
    // The rules also apply after the end of the zone data.
    EXPECT_EQ(Utc("4000-07-01T00:00:00Z").GetHour(false), 2u);
    EXPECT_EQ(Utc("4000-01-01T00:00:00Z").GetHour(false), 1u);
}

// A process reads its time zone only once, so each case starts the program again.
TEST(MachineZoneDeathTest, IsWhatTheEnvironmentTells) {
    // The default style only forks, and the child would inherit a zone that the parent has already
    // read.
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    constexpr const char* winter = "2050-01-05T12:00:00Z";
    constexpr const char* summer = "2050-07-05T12:00:00Z";
    // The numbers are minutes ahead of UTC in January and in July, so New Zealand has its larger
    // offset first. The strings with digits are POSIX rules, which count westwards: -3:30 means
    // 210 minutes ahead. A rule that names a summer time without its dates must still have one,
    // and an unknown name counts as UTC.
    struct {
        const char* zone;
        int winter, summer;
    } cases[] = {{"Asia/Tokyo", 540, 540},
                 {"", 0, 0},
                 {"No Such Time", 0, 0},
                 {"<+0330>-3:30", 210, 210},
                 {"CET-1CEST,M3.5.0,M10.5.0/3", 60, 120},
                 {"CET-1CEST", 60, 120},
                 {"NZST-12NZDT,M9.5.0,M4.1.0/3", 780, 720}};
    for (const auto& c : cases) {
        const auto offsetsAreRight = [&] {
            // Must come before the first conversion to local time. The static initializer has run
            // again in the child and has set Danish time.
            setenv("TZ", c.zone, 1);
            return Utc(winter).GetOffset() == CmTimeSpan::FromMinutes(c.winter) &&
                   Utc(summer).GetOffset() == CmTimeSpan::FromMinutes(c.summer);
        };
        // The exit code carries the result, because a failed expectation inside the child would
        // not be counted by the parent.
        EXPECT_EXIT(exit(offsetsAreRight() ? 0 : 1), testing::ExitedWithCode(0), "") << c.zone;
    }
}

TEST(MachineZoneDeathTest, TheSmallestStampHasATextEverywhere) {
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    for (const char* zone : {"Europe/London", "America/Los_Angeles", "Asia/Tokyo"}) {
        // In Los Angeles, the local time of tick 0 would lie before 1601, where ticks cannot go.
        // Whatever is written must still be read back as the same instant.
        const auto survives = [&] {
            setenv("TZ", zone, 1);
            const CmTimeStamp least(SmStampKind::Minimum);
            return Utc(least.GetAsRFC3339String(true).c_str()) == least;
        };
        EXPECT_EXIT(exit(survives() ? 0 : 1), testing::ExitedWithCode(0), "") << zone;
    }
}

TEST(TimeStamp, NamedZones) {
    const CmTimeStamp stamp = Utc("2021-03-04T05:06:07.089Z");
    // For a name that is not known, the functions use the machine's zone, so those rows expect
    // Danish winter time: 06:06 and 60 minutes. Paths, directories and names with a prefix must
    // count as unknown, even if a zone file could be found that way. Newfoundland is 210 minutes
    // behind, which turns 05:06 into 01:36.
    struct {
        const char* zone;
        std::uint32_t hour, minute;
        std::int64_t minutes;
        bool known;
    } cases[] = {{"Newfoundland Standard Time", 1, 36, -210, true},
                 {"Asia/Kathmandu", 10, 51, 345, true},
                 {"E. South America Standard Time", 2, 6, -180, true},
                 {"UTC", 5, 6, 0, true},
                 {"local", 6, 6, 60, false},
                 {"", 6, 6, 60, false},
                 {"No Such Time", 6, 6, 60, false},
                 {"../zoneinfo/UTC", 6, 6, 60, false},
                 {"/usr/share/zoneinfo/UTC", 6, 6, 60, false},
                 {"file:UTC", 6, 6, 60, false},
                 {"Europe", 6, 6, 60, false}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.zone);
        EXPECT_EQ(CmTimeStampOS::GetHour(stamp, c.zone), c.hour);
        EXPECT_EQ(CmTimeStampOS::GetMinute(stamp, c.zone), c.minute);
        // The offset is in milliseconds, and the table has minutes.
        EXPECT_EQ(CmTimeStampOS::GetOffset(stamp, c.zone), c.minutes * 60000);
        EXPECT_EQ(CmTimeStampOS::IsKnownTimeZone(c.zone), c.known);
    }
    // The second stamp is five hours before the largest signed tick count. It can be converted in
    // UTC, but the nine hours of Tokyo carry its local time four hours past that limit. This is
    // another failure than that of the first stamp, which is itself too late, and has another
    // message.
    const CmTimeStamp most(SmStampKind::Maximum), late = CmTimeStamp::FromTicks(INT64_MAX) - CmTimeSpan(0, 5);
    EXPECT_EQ(CodeOf<CmTimeError>([&] { CmTimeStampOS::GetYear(most, "UTC"); }), CmTimeError::GetYear);
    EXPECT_THAT([&] { CmTimeStampOS::GetYear(most, "UTC"); },
                ThrowsMessage<CmTimeError>(StrEq("Error converting time stamp!")));
    EXPECT_THAT([&] { CmTimeStampOS::GetYear(late, "Asia/Tokyo"); },
                ThrowsMessage<CmTimeError>(StrEq("Error getting time zone specific system time!")));
    EXPECT_EQ(CmTimeStampOS::GetAsString(most, "UTC"), "--/--/-- --:--:--");
}

TEST(ZoneRules, AgreeWithTheZoneTheyAreOf) {
    // Summer time in the north, twice in the south, where it spans the turn of the year, and none
    // at all.
    for (const char* name : {"Europe/Copenhagen", "America/Santiago", "Australia/Sydney", "Asia/Tokyo"}) {
        SCOPED_TRACE(name);
        SmTimeZoneInfo zone;
        CmTimeStampOS::GetTimeZoneInfo(Utc("2024-06-01T00:00:00Z"), name, zone);
        // Leaves out the first and last days, so that the local date stays in 2024 in each of
        // these zones. The rules were taken for that year only.
        for (CmTimeStamp utc = Utc("2024-01-02T00:00:00Z"); utc < Utc("2024-12-30T00:00:00Z");
             utc += CmTimeSpan::FromMinutes(30)) {
            std::uint64_t local = 0;
            ASSERT_TRUE(UtcToLocalFileTime(utc, local, &zone));
            ASSERT_EQ((CmTimeStamp::FromTicks(local) - utc).GetMilliseconds(), CmTimeStampOS::GetOffset(utc, name))
                << utc.GetAsRFC3339String(false);
        }
    }
}

TEST(ZoneRules, LocalTimeToUtc) {
    // A bias is what must be added to local time to get UTC, so its sign is opposite to that of an
    // offset: -60 is one hour ahead, and in summer both parts add up to -120. In the dates, the
    // year 0 means every year, and the day counts the week days of the month: the last Sunday of
    // October at 3:00.
    SmTimeZoneInfo zone{
        .bias = -60, .daylightBias = -60, .standardDate = {0, 10, 0, 5, 3}, .daylightDate = {0, 3, 0, 5, 2}};
    // Gives the hour in UTC at half past the given hour in 2021, or -1 if the conversion is
    // refused.
    const auto utcHourOf = [&zone](std::uint16_t month, std::uint16_t day, std::uint16_t hour) {
        SmSystemTime utc;
        return LocalSystemTimeToUtc(&zone, {2021, month, 0, day, hour, 30}, utc) ? int{utc.hour} : -1;
    };
    EXPECT_EQ(utcHourOf(1, 1, 12), 11);
    EXPECT_EQ(utcHourOf(3, 28, 2), 0);   // Skipped, so it counts as daylight saving time.
    EXPECT_EQ(utcHourOf(10, 31, 2), 0);  // Repeated, so it counts as daylight saving time.
    // An hour later than the line above in local time but two hours later in UTC, because standard
    // time has begun.
    EXPECT_EQ(utcHourOf(10, 31, 3), 2);
    // 2021 has no such day.
    EXPECT_EQ(utcHourOf(2, 29, 3), -1);
    // The day of a rule can be 1 to 5 here. The same local time as in the first check must now
    // fail because of the rule.
    zone.standardDate.day = 6;
    EXPECT_EQ(utcHourOf(1, 1, 12), -1);
}

TEST(ZoneRules, TheFifthWeekDayIsTheLast) {
    const SmSystemTime lastSunday{0, 2, 0, 5, 3}, secondSunday{0, 2, 0, 2, 3}, thirteenth{0, 2, 7, 13, 3};
    const SmSystemTime time{2020, 2, 6, 22, 3};  // A Saturday. The Sundays are 2, 9, 16 and 23.
    // There is no fifth Sunday in this month, so the rule means the 23rd, and the 22nd is before
    // it.
    EXPECT_EQ(CompareTransitionDate(time, lastSunday), -1);
    // The hour is equal as well, so this is exactly the moment of the change.
    EXPECT_EQ(CompareTransitionDate({2020, 2, 0, 23, 3}, lastSunday), 0);
    EXPECT_EQ(CompareTransitionDate(time, secondSunday), 1);
    EXPECT_EQ(CompareTransitionDate(time, thirteenth), 1);
    // The month decides first, although 26 is greater than the day of the rule.
    EXPECT_EQ(CompareTransitionDate({2020, 1, 0, 26, 3}, secondSunday), -1);
}

TEST(TimeStamp, LocaleText) {
    // The expected form is that of the "C" locale, with which a C++ program starts.
    const CmTimeStamp stamp = Utc("2021-09-17T10:36:59Z");
    EXPECT_EQ(stamp.GetAsString(), "09/17/21 12:36:59");
    EXPECT_EQ(CmTimeStampOS::GetAsString(stamp, "UTC"), "09/17/21 10:36:59");
}

TEST(PerformanceClock, FlattensSmallStepsBackOnly) {
    constexpr std::uint64_t second = 10000000, start = 100 * second;
    CmPerformanceClock clock;
    EXPECT_EQ(clock.Refine(start), start);
    // 0.05 s back is within the limit of 0.1 s, so the previous result is repeated.
    EXPECT_EQ(clock.Refine(start - second / 20), start);
    EXPECT_EQ(clock.Refine(start + 1), start + 1);
    // A whole second back is passed through and becomes the new reference, from which the next
    // call goes forward again.
    EXPECT_EQ(clock.Refine(start - second), start - second);
    EXPECT_EQ(clock.Refine(start), start);
}

TEST(TimeStamp, ManyThreadsAskAtOnce) {
    std::vector<std::thread> threads;
    for (int i = 0; i < 4; ++i)
        threads.emplace_back([] {
            CmTimeStamp last(SmStampKind::Now);
            for (int n = 0; n < 1000; ++n) {
                const CmTimeStamp now(SmStampKind::Now);
                // The threads share the clock, and a result must not be earlier than one that the
                // same thread had before. Setting the system's clock back by more than 0.1 s
                // during the test would break this.
                EXPECT_GE(now, last);
                last = now;
                // Changing the zone on each turn makes the threads look up both of them at the
                // same time.
                EXPECT_EQ(CmTimeStampOS::GetOffset(now, n % 2 ? "UTC" : "Tokyo Standard Time"),
                          n % 2 ? 0 : 9 * 3600000);
                EXPECT_GT(now.GetOffset(), CmTimeSpan());
            }
        });
    // A thread that is still joinable when it is destroyed ends the program.
    for (std::thread& thread : threads) thread.join();
}

TEST(TimeSpan, UnitsAreCutTowardZero) {
    // This is -1.5 s. Rounding down would give -2 s instead of -1 s.
    const CmTimeSpan span = CmTimeSpan::FromTicks(-15000000);
    EXPECT_EQ(span.GetSeconds(), -1);
    EXPECT_EQ(span.GetMilliseconds(), -1500);
    EXPECT_EQ(CmTimeSpan(0, 47).GetDays(), 1);
    EXPECT_EQ((CmTimeSpan::FromTicks(3) * 0.5).GetTicks(), 1);
    EXPECT_EQ((CmTimeSpan::FromTicks(3) * -0.5).GetTicks(), -1);
    // This length in milliseconds, 86486400000, does not fit into 32 bits.
    EXPECT_EQ(CmTimeSpan::FromDays(1001).GetDays(), 1001);
}

TEST(TimeSpan, ProductsThatAreTooLongKeepTheirSign) {
    // As a double, INT64_MAX is rounded up to 2^63, which is out of range. So even a factor of 1
    // takes the path that saturates.
    EXPECT_EQ((CmTimeSpan::FromTicks(INT64_MAX) * 1.0).GetTicks(), INT64_MAX);
    // The quotient is infinite and keeps its sign. In the last check 0 / 0 is NaN, which has no
    // sign to keep and gives 0.
    EXPECT_EQ((CmTimeSpan::FromDays(1) / 0.0).GetTicks(), INT64_MAX);
    EXPECT_EQ((CmTimeSpan::FromDays(1) * -1e30).GetTicks(), INT64_MIN);
    EXPECT_EQ((CmTimeSpan() / 0.0).GetTicks(), 0);
}

TEST(TimeSpan, Text) {
    EXPECT_EQ(CmTimeSpan(1, 2, 3).GetAsString(), "1 day, 2 hours and 3 minutes");
    EXPECT_EQ(CmTimeSpan::FromSeconds(90).GetAsString(), "1 minute and 30 seconds");
    // Each unit has its own sign.
    EXPECT_EQ(CmTimeSpan(-1, -2).GetAsString(), "-1 day and -2 hours");
    // Units that are zero are left out. If nothing remains, as for the half millisecond below, the
    // text still names a unit.
    EXPECT_EQ(CmTimeSpan(2, 0, 0, 1, 1).GetAsString(), "2 days, 1 second and 1 millisecond");
    EXPECT_EQ(CmTimeSpan::FromTicks(5000).GetAsString(), "0 milliseconds");
}

struct SmPatternCase {
    const char* name;
    const char* pattern;
    const char* time;
    const char* expected;
};
class CmTimePattern : public testing::TestWithParam<SmPatternCase> {};

TEST_P(CmTimePattern, WritesLocalTime) {
    const SmPatternCase& c = GetParam();
    EXPECT_EQ(Utc(c.time).GetAsFormattedString(c.pattern, false), c.expected);
}
INSTANTIATE_TEST_SUITE_P(
    , CmTimePattern,
    testing::Values(SmPatternCase{"AsTheLogDoes", "YYYY'-'MM'-'DD' 'HH':'mm':'SS'.'fffZ", "2021-09-17T10:06:59.023Z",
                                  "2021-09-17 12:06:59.023+02:00"},
                    SmPatternCase{"Unpadded", "D M y", "2021-09-07T10:00:00Z", "792021"},
                    SmPatternCase{"LongDaysAndMonthsWriteNothing", "DDDMMMH", "2021-09-07T01:00:00Z", "3"},
                    SmPatternCase{"TwelveHoursAtMidnight", "hh tt", "2021-01-01T23:30:00Z", "00AM"},
                    SmPatternCase{"TwelveHoursAfterNoon", "hh t", "2021-01-01T12:30:00Z", "01P"},
                    SmPatternCase{"Noon", "h TT", "2021-01-01T11:00:00Z", "12PM"},
                    SmPatternCase{"FractionIsCut", "f", "2021-01-01T11:00:00.999Z", "9"},
                    SmPatternCase{"LongFraction", "fffff", "2021-01-01T11:00:00.070Z", "07000"},
                    SmPatternCase{"ShortestFraction", "FFF", "2021-01-01T11:00:00.070Z", "07"},
                    SmPatternCase{"NoFraction", "FFF", "2021-01-01T11:00:00Z", ""},
                    SmPatternCase{"LiteralRunsAreWrittenOnce", "'--DD'::\\\\-/ 1", "2021-01-01T11:00:00Z", "-D::\\\\"},
                    SmPatternCase{"EmptyLiteral", "HH''HH", "2021-01-01T11:00:00Z", "1212"}),
    [](const auto& info) { return std::string(info.param.name); });

TEST(TimeStamp, PatternInUtc) {
    EXPECT_EQ(Utc("2021-09-17T10:36:59Z").GetAsFormattedString("HHZ", true), "10+00:00");
    // An invalid time is reported with the code of the field that the pattern asks for.
    EXPECT_EQ(CodeOf<CmTimeError>([] { (void)CmTimeStamp(SmStampKind::Maximum).GetAsFormattedString("HH", true); }),
              CmTimeError::GetHour);
}

TEST(TimeSlice, KnowsWhatItCovers) {
    const auto at = [](int second) { return CmTimeStamp() + CmTimeSpan::FromSeconds(second); };
    // The end of the second slice is the start of the third. Both ends belong to a slice, so these
    // two overlap in one instant.
    const CmTimeSlice none, early(at(1), at(3)), late(at(3), at(5)), instant(at(9), at(9));
    EXPECT_TRUE(!none.IsValid() && none.IsEmpty());
    EXPECT_TRUE(instant.IsValid() && instant.IsEmpty() && instant.Contains(at(9)) && !instant.Contains(at(8)));
    EXPECT_TRUE(early.Overlaps(late) && late.Overlaps(early) && !early.Overlaps(instant) && !early.Overlaps(none));
    // The result also covers the gap between the two, from 3 to 9.
    EXPECT_EQ(early.Unite(instant), CmTimeSlice(at(1), at(9)));
    EXPECT_EQ(none.Unite(early), early);
    EXPECT_EQ(early.Unite(none), early);
    EXPECT_EQ(none.GetAsString(), "[ invalid time slice ]");
    // The stamps are one and three seconds after the start of 1970, which is one o'clock in
    // Denmark.
    EXPECT_EQ(early.GetAsString(), "[ 01/01/70 01:00:01 ; 01/01/70 01:00:03 ]");
    // Stands in strictly ascending order, so the loops also check that no slice is less than
    // itself. The first two begin together and differ only in their ends.
    const CmTimeSlice sorted[] = {CmTimeSlice(at(1), at(2)), early, late, none};
    for (int i = 0; i < 4; ++i)
        for (int j = 0; j < 4; ++j) EXPECT_EQ(sorted[i] < sorted[j], i < j);
    // Both are invalid, so their different ends must not count.
    EXPECT_FALSE(none < CmTimeSlice(at(5), at(1)));
}
