/*
 * Turns time stamps and time spans into text, and reads the compiler's build date back into a
 * stamp. Pattern formatting cuts the pattern into runs of equal characters and passes them to a
 * writer, which computes the calendar fields once, when it is built, and appends to a single
 * string. A time without calendar fields ends in an exception there as soon as a letter needs one
 * of them, whereas locale text returns a fixed placeholder. Span text works on milliseconds alone
 * and needs no calendar.
 */
#include "Primitives/TimeStamp/TimeText.h"

#include <langinfo.h>

#include <algorithm>
#include <array>
#include <cstdlib>
#include <cstring>
#include <ctime>
#include <cwchar>
#include <string_view>
#include <utility>

#include "Primitives/Common/TextEncoding.h"
#include "Primitives/TimeStamp/Calendar.h"
#include "Primitives/TimeStamp/ZoneRules.h"

namespace NmTimeStamp {
namespace {

// Appends the decimal digits, padded with zeros to at least `width`: 7 with width 2 gives "07",
// but 2021 with width 2 stays "2021". The digits come out lowest first, so they are buffered and
// then appended in reverse. Ten places hold the largest 32-bit value.
void AppendNumber(std::string& text, std::uint32_t value, std::size_t width) {
    char digits[10];
    std::size_t count = 0;
    // The test for count == 0 makes the loop run once for zero, which then writes "0" instead of
    // nothing.
    for (; value != 0 || count == 0; value /= 10) digits[count++] = static_cast<char>('0' + value % 10);
    if (count < width) text.append(width - count, '0');
    while (count > 0) text += digits[--count];
}

// Pattern letters that write a number. It is padded to the number of repeated letters.
struct SmNumberLetters {
    std::string_view letters;
    std::uint16_t SmSystemTime::*field;
    std::uint32_t (CmTimeStamp::*get)(bool utc) const;
    std::size_t longestRun;  // Longer runs write nothing.
};
// The largest std::size_t, so no run is ever longer.
constexpr std::size_t AnyLength = std::string::npos;
constexpr SmNumberLetters numberLetters[] = {
    {"Dd", &SmSystemTime::day, &CmTimeStamp::GetDay, 2},
    {"M", &SmSystemTime::month, &CmTimeStamp::GetMonth, 2},
    {"Yy", &SmSystemTime::year, &CmTimeStamp::GetYear, AnyLength},
    {"H", &SmSystemTime::hour, &CmTimeStamp::GetHour, AnyLength},
    {"mNn", &SmSystemTime::minute, &CmTimeStamp::GetMinute, AnyLength},
    {"Ss", &SmSystemTime::second, &CmTimeStamp::GetSecond, AnyLength},
};

// The entry of numberLetters for each character, or null.
constexpr auto entryOfLetter = [] {
    // Letters without an entry stay null, which sends Write on to its other cases. The index is
    // cast to an unsigned byte because a plain char may be negative.
    std::array<const SmNumberLetters*, 256> entries{};
    for (const SmNumberLetters& each : numberLetters)
        for (const char letter : each.letters) entries[static_cast<std::uint8_t>(letter)] = &each;
    return entries;
}();

// Writes a time. Each call handles one run of `count` equal pattern letters.
class CmPatternWriter {
public:
    CmPatternWriter(const CmTimeStamp& stamp, bool utc)
        : mStamp(stamp), mUtc(utc), mHasTime(GetCalendarTime(stamp, utc, mTime)) {
        mText.reserve(32);
    }

    // Characters that match no case write nothing. A separator such as '-' therefore has to be
    // quoted in the pattern, while ':' does not.
    void Write(char letter, std::size_t count) {
        if (const SmNumberLetters* number = entryOfLetter[static_cast<std::uint8_t>(letter)]) {
            // The run length is a minimum width: "yy" still writes 2021 in full, and "MMM" writes
            // nothing because it exceeds the longest run of 2.
            if (count <= number->longestRun) AppendNumber(mText, Get(number->field, number->get), count);
        } else if (letter == 'h') {
            const std::uint32_t hour = GetHour();
            // Hours 13 to 23 become 1 to 11; 0 and 12 are written unchanged.
            AppendNumber(mText, hour > 12 ? hour - 12 : hour, count);
        } else if (letter == 'f') {
            mText += GetFraction(count);
        } else if (letter == 'F') {
            const std::string fraction = GetFraction(count);
            // Drops trailing zeros, so 120 ms with "FFF" gives "12". If all digits are zero, the
            // search returns npos, adding 1 wraps to 0, and nothing is written.
            mText += fraction.substr(0, fraction.find_last_not_of('0') + 1);
        } else if (letter == 'T' || letter == 't') {
            mText += GetHour() < 12 ? 'A' : 'P';
            if (count > 1) mText += 'M';
        } else if (letter == 'Z') {
            // The run length is ignored, so "Z" and "ZZZ" write the same offset.
            WriteOffset();
        } else if (letter == ':' || letter == '\\') {
            mText.append(count, letter);
        }
    }
    void WriteLiteral(char letter) { mText += letter; }
    // Moves the text out, so this must be the last call on a writer.
    std::string Take() { return std::move(mText); }

private:
    // If the time has no calendar fields, calls the getter, which throws the right error.
    std::uint32_t Get(std::uint16_t SmSystemTime::*field, std::uint32_t (CmTimeStamp::*get)(bool) const) const {
        return mHasTime ? mTime.*field : (mStamp.*get)(mUtc);
    }
    std::uint32_t GetHour() const { return Get(&SmSystemTime::hour, &CmTimeStamp::GetHour); }
    // Returns the first digits of the fractional second.
    std::string GetFraction(std::size_t digits) const {
        // The milliseconds are padded to three digits first, because their leading zeros carry
        // value: 45 ms is "045". Cutting to 2 digits gives "04" without rounding, and extending to
        // 5 gives "04500".
        std::string fraction;
        AppendNumber(fraction, Get(&SmSystemTime::milliseconds, &CmTimeStamp::GetMillisecond), 3);
        fraction.resize(digits, '0');
        return fraction;
    }
    void WriteOffset() {
        const auto minutes = static_cast<std::int32_t>(mUtc ? 0 : mStamp.GetOffset().GetMinutes());
        // The sign is written apart from the size, because the hours alone would lose it: -30
        // minutes must give "-00:30", and -210 gives "-03:30".
        const auto size = static_cast<std::uint32_t>(std::abs(minutes));
        mText += minutes < 0 ? '-' : '+';
        AppendNumber(mText, size / 60, 2);
        mText += ':';
        AppendNumber(mText, size % 60, 2);
    }

    const CmTimeStamp mStamp;
    const bool mUtc;
    // Must stay declared before mHasTime. Members are initialized in the order of declaration, and
    // the initializer of mHasTime fills this one.
    SmSystemTime mTime;
    const bool mHasTime;
    std::string mText;
};

}  // namespace

std::string CmTimeStamp::GetAsFormattedString(const std::string& pattern, bool utc) const {
    CmPatternWriter writer(*this, utc);
    bool quoted = false;
    for (std::size_t at = 0, end; at < pattern.size(); at = end) {
        const char letter = pattern[at];
        if (letter == '\'') {
            quoted = !quoted;
            end = at + 1;
            continue;
        }
        // At the end of the pattern the search returns npos, which is clamped so that the run
        // length stays right. "HH:mm" splits into runs of 2, 1 and 2 and gives "09:05" at five
        // past nine.
        end = std::min(pattern.find_first_not_of(letter, at), pattern.size());
        if (quoted)
            writer.WriteLiteral(letter);
        else
            writer.Write(letter, end - at);
    }
    return writer.Take();
}

std::string CmTimeSpan::GetAsString() const {
    struct SmUnit {
        const char* name;
        std::int64_t milliseconds;
    };
    constexpr SmUnit units[] = {
        {"day", 86400000}, {"hour", 3600000}, {"minute", 60000}, {"second", 1000}, {"millisecond", 1}};
    // `last` holds the newest part back until another one follows, because only the final part is
    // joined with " and ". 90061000 ms gives "1 day, 1 hour, 1 minute and 1 second".
    std::string text, last;
    std::int64_t left = GetMilliseconds();
    for (const SmUnit& unit : units) {
        const std::int64_t count = left / unit.milliseconds;
        // Division truncates toward zero, so in a negative span each part keeps the minus sign:
        // -61000 ms gives "-1 minute and -1 second".
        left %= unit.milliseconds;
        if (count == 0) continue;
        if (!last.empty()) text += (text.empty() ? "" : ", ") + last;
        last = std::to_string(count) + " " + unit.name + (count == 1 || count == -1 ? "" : "s");
    }
    if (last.empty()) return "0 milliseconds";
    return text.empty() ? last : text + " and " + last;
}

bool GetCalendarTime(const CmTimeStamp& stamp, bool utc, SmSystemTime& time) {
    std::uint64_t ticks = stamp.GetTicks();
    // For UTC the conversion is skipped and the stamp's own ticks are used; otherwise it replaces
    // them with local ticks.
    return (utc || UtcToLocalFileTime(stamp, ticks, nullptr)) && TicksToSystemTime(ticks, time);
}

std::string MakeLocaleText(std::uint64_t utcTicks, const absl::TimeZone& zone) {
    std::uint64_t local = 0;
    SmSystemTime time;
    if (!UtcToLocal(zone, utcTicks, local) || !TicksToSystemTime(local, time)) return "--/--/-- --:--:--";
    std::tm fields{};
    fields.tm_year = time.year - 1900;
    fields.tm_mon = time.month - 1;
    fields.tm_mday = time.day;
    fields.tm_wday = time.dayOfWeek;
    // tm_yday counts from 0, so it is the length of the earlier months plus day - 1: 1 March 2021
    // gives 31 + 28 + 0 = 59.
    for (std::uint32_t month = 1; month < time.month; ++month) fields.tm_yday += GetDaysInMonth(time.year, month);
    fields.tm_yday += time.day - 1;
    fields.tm_hour = time.hour;
    fields.tm_min = time.minute;
    fields.tm_sec = time.second;
    // The zone is asked at the UTC instant, not at the local time, which can occur twice when
    // clocks go back.
    const auto offset = zone.At(absl::FromUnixSeconds(CmTimeStamp::FromTicks(utcTicks).GetAsMilliseconds() / 1000));
    fields.tm_isdst = offset.is_dst;
    fields.tm_gmtoff = offset.offset;
    fields.tm_zone = offset.zone_abbr;
    // If the host has set no locale, use the short form instead of English names.
    const bool noLocale = std::strcmp(nl_langinfo(D_T_FMT), "%a %b %e %H:%M:%S %Y") == 0;
    // Use wide characters, because the encoding of narrow strings depends on the locale.
    std::array<wchar_t, 256> text;
    const std::size_t length =
        std::wcsftime(text.data(), text.size(), noLocale ? L"%m/%d/%y %H:%M:%S" : L"%c", &fields);
    return NmCommon::WideToUtf8(std::wstring(text.data(), length));
}

CmTimeStamp ReadBuildTime(const char* date, const char* time) {
    constexpr std::string_view months = "JanFebMarAprMayJunJulAugSepOctNovDec";
    // Each name takes three characters, so "Sep" is found at 24 and gives 24 / 3 + 1 = 9.
    const auto month = static_cast<std::uint16_t>(months.find(std::string_view(date, 3)) / 3 + 1);
    // atoi skips leading blanks and stops at the first character that is no digit. This reads the
    // padded day in "Sep  7 2021" as 7 and the hour in "10:36:59" as 10.
    const auto number = [](const char* text) { return static_cast<std::uint16_t>(std::atoi(text)); };
    return CmTimeStamp(number(date + 7), month, number(date + 4), number(time), number(time + 3), number(time + 6), 0,
                       false);
}

}  // namespace NmTimeStamp
