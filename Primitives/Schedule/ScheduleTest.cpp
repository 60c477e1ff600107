/*
 * Checks when a schedule read from XML next occurs, and that its XML form survives reading and
 * writing. Small builders return XML fragments, which Read wraps in a schedule element and parses,
 * and the tests compare the resulting times or error messages with fixed ones. Work that depends
 * on local time goes through InZone, which runs it in a child process, so its failures come back
 * as text and an exit code. GetNextScheduleTime takes its argument as an occurrence and steps on
 * from there, while GetNextScheduleTimeAfter has to count from the creation time; one test ties
 * the two together.
 */
#include "Primitives/Schedule/Schedule.h"

#include <gtest/gtest.h>
#include <stdlib.h>

#include <random>

#include "Primitives/Xerces/Xerces.h"

using NmSchedule::CmSchedule;
using NmTimeStamp::CmTimeSpan;
using NmTimeStamp::CmTimeStamp;
using NmXerces::CmXmlWrapper;

namespace {

const std::string daily = "<frequency type='daily'><daily every='1'/></frequency>";
const std::string every2Days = "<frequency type='daily'><daily every='2'/></frequency>";
// Only the exact value 'true' enables a weekday, so friday='no' has the same effect as no friday
// attribute.
const std::string mondayAndWednesday =
    "<frequency type='weekly'><weekly every='2' monday='true' wednesday='true' friday='no'/></frequency>";

// A month that is too short for the day uses its last day instead: with day 31, the occurrence
// after 31 January 2021 is on 28 February.
std::string OnDay(int day, int every = 1) {
    return "<frequency type='monthly'><monthly type='absoluteday' every='" + std::to_string(every) +
           "'><absoluteday day='" + std::to_string(day) + "'/></monthly></frequency>";
}
// The offset counts only the days that match: the first weekday of May 2021 is Monday the 3rd,
// because the 1st is a Saturday.
std::string OnThe(const std::string& offset, const std::string& day) {
    return "<frequency type='monthly'><monthly type='relativeday' every='1'><relativeday offset='" + offset +
           "' day='" + day + "'/></monthly></frequency>";
}
// The XML wants seconds since midnight: At(2, 30) gives (2 * 60 + 30) * 60 = 9000.
std::string At(int hour, int minute = 0) {
    return "<subday type='once'><once timeofday='" + std::to_string((hour * 60 + minute) * 60) + "'/></subday>";
}
// All three values are seconds. A start later than the end makes a window that runs past midnight:
// 22 * hour to 2 * hour lasts until 02:00 the next day, and the end itself can be an occurrence.
// An interval of 0 leaves only the start.
std::string Each(int interval, int start, int end) {
    return "<subday type='recurring'><recurring frequency='" + std::to_string(interval) + "' starttimeofday='" +
           std::to_string(start) + "' endtimeofday='" + std::to_string(end) + "'/></subday>";
}
constexpr int hour = 3600;

CmSchedule Read(const std::string& content, const std::string& created = "2021-01-01T00:00:00Z") {
    CmSchedule schedule;
    // The parsed document is a temporary that is gone after this statement, so the schedule has to
    // keep values and no pointers to nodes.
    schedule.ReadXML(*CmXmlWrapper::LoadXml("<schedule creationtime='" + created + "'>" + content + "</schedule>")
                          ->GetDocumentElement());
    return schedule;
}

CmTimeStamp Time(const std::string& text) {
    CmTimeStamp stamp;
    stamp.SetFromRFC3339String(text);
    return stamp;
}

// Runs the work in a child process in the given time zone. The work returns an error description, or "".
// A process reads its time zone only once, so the program is started again.
template <class Work>
void InZone(const std::string& zone, Work&& work) {
    // In this style the child runs the current test again from its beginning up to the matching
    // EXPECT_EXIT, so nothing before InZone in a test may depend on the time zone.
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    // Only the child calls this. TZ must be set before the work first uses local time, and exit
    // ends the child before it can go on with the rest of the test.
    const auto run = [&] {
        setenv("TZ", zone.c_str(), 1);
        const std::string fault = work();
        std::cerr << fault;
        exit(fault.empty() ? 0 : 1);
    };
    // The empty pattern matches any output, so the exit code alone decides. The text on stderr
    // appears in the failure message, followed by the zone.
    EXPECT_EXIT(run(), testing::ExitedWithCode(0), "") << zone;
}

// Joins the message of the outer error with that of its direct cause, if there is one. ReadXML
// nests some causes and puts others straight into its own message; both come out here as the same
// kind of text, so the tests needn't tell them apart. Without an error the result is empty.
std::string MessagesOf(const std::string& xml) {
    try {
        CmSchedule().ReadXML(*CmXmlWrapper::LoadXml(xml)->GetDocumentElement());
    } catch (const NmError::CmError& error) {
        const NmError::CmError* const cause = error.GetNestedError();
        return error.GetMessage() + (cause == nullptr ? "" : " " + cause->GetMessage());
    }
    return "";
}

}  // namespace

// One call of GetNextScheduleTime: "after" is taken as the previous occurrence and "next" is the
// exact text expected. The name becomes part of the test's name, so it must be unique and may hold
// only letters and digits.
struct SmNextCase {
    const char* name;
    const char* zone;
    std::string schedule;
    const char* after;
    const char* next;
};
// GoogleTest finds this overload by its name and uses it to describe the parameter; otherwise it
// would print the raw bytes of the struct.
void PrintTo(const SmNextCase& c, std::ostream* out) { *out << c.zone << " after " << c.after; }
class CmNextDeathTest : public testing::TestWithParam<SmNextCase> {};

TEST_P(CmNextDeathTest, IsFound) {
    const SmNextCase& c = GetParam();
    InZone(c.zone, [&]() -> std::string {
        const std::string next = Read(c.schedule).GetNextScheduleTime(Time(c.after)).GetAsRFC3339String(false);
        // Comparing text rather than instants also checks the offset, so a right instant shown
        // with the wrong summer time offset fails.
        return next == c.next ? "" : next + " in place of " + c.next;
    });
}
// Some cases need a calendar. 15 September 2021 is a Wednesday, so the two-week rhythm leads to
// Monday the 27th. Europe/London skips 01:00 to 02:00 on 29 March 2020, which swallows the end of
// the window from 00:50:57 to 01:12:59, and that day has no occurrence. In Havana 00:30 comes
// twice on 7 November 2021, and the first one, at -04:00, counts. Pacific/Apia had no 30 December
// 2011, so the 31st follows the 29th.
INSTANTIATE_TEST_SUITE_P(
    , CmNextDeathTest,
    testing::Values(
        SmNextCase{"LaterThisDay", "UTC", every2Days + At(10), "2021-09-17T09:00:00Z", "2021-09-17T10:00:00Z"},
        SmNextCase{"TwoDaysOn", "UTC", every2Days + At(10), "2021-09-17T11:00:00Z", "2021-09-19T10:00:00Z"},
        SmNextCase{"SameWeek", "UTC", mondayAndWednesday + At(10), "2021-09-14T12:00:00Z", "2021-09-15T10:00:00Z"},
        SmNextCase{"SecondWeekOn", "UTC", mondayAndWednesday + At(10), "2021-09-15T10:00:00Z", "2021-09-27T10:00:00Z"},
        SmNextCase{"MonthWithoutTheDay", "UTC", OnDay(31) + At(10), "2021-01-31T10:00:00Z", "2021-02-28T10:00:00Z"},
        SmNextCase{"LaterThisMonth", "UTC", OnDay(20, 3) + At(10), "2021-01-05T10:00:00Z", "2021-01-20T10:00:00Z"},
        SmNextCase{"ThreeMonthsOn", "UTC", OnDay(20, 3) + At(10), "2021-11-20T10:00:00Z", "2022-02-20T10:00:00Z"},
        SmNextCase{"LastWeekendDay", "UTC", OnThe("last", "weekendday") + At(0), "2021-09-30T12:00:00Z",
                   "2021-10-31T00:00:00Z"},
        SmNextCase{"SecondDay", "UTC", OnThe("second", "day") + At(0), "2021-09-30T12:00:00Z", "2021-10-02T00:00:00Z"},
        SmNextCase{"FirstWeekday", "UTC", OnThe("first", "weekday") + At(0), "2021-04-30T12:00:00Z",
                   "2021-05-03T00:00:00Z"},
        SmNextCase{"RelativeDayOfThisMonthIsPassedOver", "UTC", OnThe("last", "day") + At(0), "2021-09-01T00:00:00Z",
                   "2021-10-31T00:00:00Z"},
        SmNextCase{"WindowFromTheDayBefore", "UTC", daily + Each(hour, 22 * hour, 2 * hour), "2021-09-17T01:30:00Z",
                   "2021-09-17T02:00:00Z"},
        SmNextCase{"WindowIsOver", "UTC", daily + Each(hour, 22 * hour, 2 * hour), "2021-09-17T02:30:00Z",
                   "2021-09-17T22:00:00Z"},
        SmNextCase{"WithoutIntervalOnlyTheStart", "UTC", daily + Each(0, hour, 3 * hour), "2021-09-17T01:00:00Z",
                   "2021-09-18T01:00:00Z"},
        SmNextCase{"SkippedHour", "Europe/Copenhagen", daily + At(2, 30), "2021-03-27T12:00:00Z",
                   "2021-03-28T03:00:00+02:00"},
        SmNextCase{"LaterOnTheShortDay", "Europe/Copenhagen", daily + At(10), "2021-03-27T12:00:00Z",
                   "2021-03-28T10:00:00+02:00"},
        SmNextCase{"LaterOnTheLongDay", "Europe/Copenhagen", daily + At(10), "2021-10-30T12:00:00Z",
                   "2021-10-31T10:00:00+01:00"},
        SmNextCase{"WindowLostInTheClockChange", "Europe/London", daily + Each(hour, 3057, 4379),
                   "2020-03-28T07:00:00Z", "2020-03-30T00:50:57+01:00"},
        // Clocks change at midnight here.
        SmNextCase{"DayWithoutMidnight", "America/Havana", daily + At(10), "2021-03-13T20:00:00Z",
                   "2021-03-14T10:00:00-04:00"},
        SmNextCase{"SkippedMidnight", "America/Havana", daily + At(0), "2021-03-13T20:00:00Z",
                   "2021-03-14T01:00:00-04:00"},
        SmNextCase{"AfterTheSkippedMidnight", "Africa/Cairo", every2Days + At(0, 30), "2024-04-25T12:00:00Z",
                   "2024-04-27T00:30:00+03:00"},
        SmNextCase{"MidnightTwice", "America/Havana", daily + At(0, 30), "2021-11-06T20:00:00Z",
                   "2021-11-07T00:30:00-04:00"},
        SmNextCase{"DayThatNeverWas", "Pacific/Apia", daily + At(10), "2011-12-30T00:00:00Z",
                   "2011-12-31T10:00:00+14:00"}),
    [](const auto& info) { return std::string(info.param.name); });

// The definition: starting from the creation time, each occurrence gives the next one.
TEST(ScheduleDeathTest, FollowsEachOccurrenceFromTheCreationTime) {
    // UTC has no clock changes, Santiago changes at midnight, and Lord Howe shifts by only half an
    // hour.
    for (const char* zone : {"UTC", "Europe/London", "America/Santiago", "Australia/Lord_Howe"})
        InZone(zone, []() -> std::string {
            // Must be the same time as the creation time given to Read below, since both ways of
            // counting have to start at the same point.
            const CmTimeStamp created = Time("2021-01-30T01:30:00Z");
            // The fixed seed repeats the same steps in every run, so a reported failure can be
            // reproduced.
            std::mt19937 random(7);
            for (const std::string& frequency :
                 {daily, every2Days, mondayAndWednesday, OnDay(31), OnDay(12, 5), OnThe("third", "friday")})
                for (const std::string& subday :
                     {At(0), At(3, 30), Each(7 * hour, hour, 23 * hour), Each(5000, 20 * hour, 5 * hour),
                      Each(0, 5 * hour, 6 * hour), Each(hour, 3057, 4379)}) {
                    const CmSchedule schedule = Read(frequency + subday, "2021-01-30T01:30:00Z");
                    CmTimeStamp expected = schedule.GetNextScheduleTime(created);
                    for (CmTimeStamp after = created; after < created + CmTimeSpan(800);
                         after += CmTimeSpan(0, 0, static_cast<int>(random() % 20000))) {
                        while (expected <= after) expected = schedule.GetNextScheduleTime(expected);
                        // The result must be strictly later than "after", even when "after" is
                        // itself an occurrence.
                        if (schedule.GetNextScheduleTimeAfter(after) != expected)
                            return frequency + subday + " after " + after.GetAsRFC3339String(true);
                    }
                }
            return "";
        });
}

// If an occurrence looks like one of another day, repeated calls would shift all later ones.
TEST(ScheduleDeathTest, KeepsItsRhythmWhereWindowsTouch) {
    InZone("Europe/Copenhagen", []() -> std::string {
        const auto next = [](const std::string& subday, const char* after) {
            return Read(every2Days + subday, "2021-03-26T12:00:00Z").GetNextScheduleTimeAfter(Time(after));
        };
        // The window of the 26th ends at midnight, which is already the 27th. Two days on from the
        // 26th is the 28th; if midnight counted as an occurrence of the 27th, the answer would be
        // the 29th.
        if (next(Each(hour, 8 * hour, 24 * hour), "2021-03-27T00:00:00+01:00") != Time("2021-03-28T08:00:00+02:00"))
            return "a window that ends at midnight";
        // The clock jumps from 02:00 to 03:00 on the 28th, so 03:00 could pass for the end of a
        // window begun on the 27th. It is the start of the window of the 28th, and the next
        // occurrence is an hour later.
        if (next(Each(hour, 3 * hour, 2 * hour), "2021-03-28T03:00:00+02:00") != Time("2021-03-28T04:00:00+02:00"))
            return "a window that ends in the skipped hour";
        return "";
    });
}

TEST(Schedule, WithoutOccurrencesIsAnError) {
    const CmTimeStamp now = Time("2021-09-17T09:00:00Z");
    // Gives an empty string if nothing is thrown, which matches none of the expected messages.
    const auto messageOf = [&](const CmSchedule& schedule) {
        try {
            schedule.GetNextScheduleTimeAfter(now);
        } catch (const NmError::CmError& error) {
            return error.GetMessage();
        }
        return std::string();
    };
    EXPECT_FALSE(CmSchedule().IsDefined());
    EXPECT_EQ(messageOf(CmSchedule()), "Error generating next schedule time, frequency type unsupported!");
    // Reading accepts a weekly section without weekdays; the error comes only when a time is asked
    // for.
    EXPECT_EQ(messageOf(Read("<frequency type='weekly'><weekly every='1'/></frequency>" + At(1))),
              "Error generating next schedule time, no weekdays are enabled for weekly schedule!");
    // These all fit in 32 bits, so reading accepts them too, and the calculation has to report
    // them without looping or overflowing.
    for (const char* every : {"0", "-1", "2147483647", "-2147483648"})
        EXPECT_EQ(
            messageOf(Read("<frequency type='daily'><daily every='" + std::string(every) + "'/></frequency>" + At(1))),
            "Error generating next schedule time!")
            << every;
    EXPECT_EQ(messageOf(Read(OnDay(1, 2147483647) + At(1))), "Error generating next schedule time!");
}

TEST(ScheduleXml, IsWrittenAsRead) {
    for (const std::string& content : {every2Days + At(10), mondayAndWednesday + Each(1, 2, 3), OnDay(31) + At(0),
                                       OnThe("last", "weekendday") + At(0)}) {
        // The old schedule stands between two other elements, to show that writing replaces its
        // content and leaves its neighbours alone.
        const auto first = CmXmlWrapper::LoadXml("<bank><x/><schedule><old/></schedule><y/></bank>");
        // This document has no schedule yet, so here WriteXML has to add the element.
        const auto second = CmXmlWrapper::CreateDocument("bank");
        Read(content).WriteXML(*first->GetDocumentElement());
        CmSchedule again;
        again.ReadXML(*first->SelectSingleNode("schedule"));
        again.WriteXML(*second->GetDocumentElement());
        EXPECT_EQ(second->SelectSingleNode("schedule")->ToString("UTF-8"),
                  first->SelectSingleNode("schedule")->ToString("UTF-8"));
        // Still x, schedule and y: a second schedule element would make it four.
        EXPECT_EQ(first->GetDocumentElement()->GetChildNodes().size(), 3u);
        EXPECT_EQ(again.GetCreationTime(), Time("2021-01-01T00:00:00Z"));
        EXPECT_FALSE(first->SelectSingleNode("//old"));
    }
    const auto document = CmXmlWrapper::CreateDocument("bank");
    // Weekdays that are off are left out, so friday='no' is not written back.
    Read(mondayAndWednesday + At(1)).WriteXML(*document->GetDocumentElement());
    EXPECT_EQ(document->SelectSingleNode("schedule/frequency")->ToString("UTF-8"),
              R"(<frequency type="weekly"><weekly every="2" monday="true" wednesday="true"/></frequency>)");
    // The path "/" selects the document node, which is no element and so can't take a schedule.
    EXPECT_THROW(CmSchedule().WriteXML(*document->SelectSingleNode("/")), NmError::CmIntegrityError);
}

// The message is only the cause; the test puts the common text of ReadXML in front of it.
struct SmFaultCase {
    const char* name;
    std::string content;
    const char* message;
};
class CmFault : public testing::TestWithParam<SmFaultCase> {};

TEST_P(CmFault, IsReported) {
    EXPECT_EQ(MessagesOf("<schedule creationtime='2021-01-01T00:00:00Z'>" + GetParam().content + "</schedule>"),
              std::string("Error reading 'schedule' node! ") + GetParam().message);
}
// Words are case-sensitive, so 'Daily' is refused. The number 4294967297 is 2^32 + 1, which would
// turn into a valid 1 if it were cut to 32 bits, and '2x' must not be read as 2.
INSTANTIATE_TEST_SUITE_P(
    , CmFault,
    testing::Values(
        SmFaultCase{"Empty", "", "Node 'frequency' not found!"},
        SmFaultCase{"NoSubday", daily, "Node 'subday' not found!"},
        SmFaultCase{"NoType", "<frequency/>", "'frequency' 'type' attribute not found!"},
        SmFaultCase{"OtherType", "<frequency type='Daily'/>",
                    "'frequency' 'type' attribute must be 'daily'/'weekly'/'monthly'!"},
        SmFaultCase{"OtherSection", "<frequency type='weekly'><daily every='1'/></frequency>",
                    "'frequence' type was weekly but 'weekly' section was not found!"},
        SmFaultCase{"MonthlySection", "<frequency type='monthly'><monthly type='absoluteday' every='1'/></frequency>",
                    "'monthly' 'type' was absoluteday but 'absoluteday' section was not found!"},
        SmFaultCase{
            "RelativeDay", OnThe("first", "noday"),
            "'monthly' 'relativeday' 'day' attribute must be 'monday'/'tuesday'/'wednesday'/'thursday'/'friday'/"
            "'saturday'/'sunday'/'day'/'weekday'/'weekendday'!"},
        SmFaultCase{"SubdaySection", daily + "<subday type='once'/>",
                    "'subday' 'type' was once but 'once' section was not found!"},
        SmFaultCase{"SubdayAttribute", daily + "<subday type='recurring'><recurring frequency='1'/></subday>",
                    "'subday' 'recurring' 'starttimeofday' attribute not found!"},
        SmFaultCase{"NoNumber", "<frequency type='daily'><daily every='2x'/></frequency>",
                    "Error reading number: '2x'!"},
        SmFaultCase{"TooLong", "<frequency type='daily'><daily every='4294967297'/></frequency>",
                    "Error reading number: '4294967297'!"}),
    [](const auto& info) { return std::string(info.param.name); });

TEST(ScheduleXml, NeedsItsElementAndTime) {
    EXPECT_EQ(MessagesOf("<other/>"), "Error reading 'schedule' node! Input node is not a 'schedule' element!");
    EXPECT_EQ(MessagesOf("<schedule/>"),
              "Error reading 'schedule' node! 'schedule' 'creationtime' attribute not found!");
    // Only the beginning is compared, because the rest comes from the time parser.
    EXPECT_TRUE(MessagesOf("<schedule creationtime='now'/>").starts_with("Error reading 'schedule' node! "));
}
