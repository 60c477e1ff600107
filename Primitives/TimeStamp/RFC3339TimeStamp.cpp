/*
 * Converts between RFC 3339 text and separate fields. Parse moves a reader over the text, one part
 * of the grammar per call, and copies the collected fields to the object only after the last
 * check. The reader needs no length checks, because the null character behind the text matches
 * neither a digit nor a wanted letter. GetAsString writes the fields as they are, without checking
 * ranges.
 */
#include "Primitives/TimeStamp/RFC3339TimeStamp.h"

#include "Primitives/Error/Error.h"

namespace NmTimeStamp {
namespace {

bool IsDigit(char letter) { return letter >= '0' && letter <= '9'; }

// Returns false if one of the next `count` characters is not a digit. The string must end with a null character.
bool ReadDigits(std::uint32_t count, const char*& position, std::int32_t& value) {
    value = 0;
    for (; count > 0; --count) {
        if (!IsDigit(*position)) return false;
        value = value * 10 + (*position++ - '0');
    }
    return true;
}

// Reads a string from left to right.
class CmReader {
public:
    explicit CmReader(const std::string& text) : mAt(text.c_str()), mEnd(mAt + text.size()) {}

    bool Number(std::uint32_t digits, std::int32_t& value) { return ReadDigits(digits, mAt, value); }
    // Moves on only after a match, so Parse can try '-' and then '+' at the same place.
    bool Letter(char wanted, char orElse) {
        if (*mAt != wanted && *mAt != orElse) return false;
        ++mAt;
        return true;
    }
    bool Letter(char wanted) { return Letter(wanted, wanted); }
    // Reads one or more digits and ignores all after the third.
    bool Fraction(std::int32_t& milliseconds) {
        if (!IsDigit(*mAt)) return false;
        milliseconds = 0;
        // The weights are 100, 10, 1 and then 0, so "5" gives 500 and "9999" gives 900 + 90 + 9 +
        // 0 = 999.
        for (std::int32_t weight = 100; IsDigit(*mAt); weight /= 10) milliseconds += weight * (*mAt++ - '0');
        return true;
    }
    // Compares positions, because a null character can also lie inside the string.
    bool IsAtEnd() const { return mAt == mEnd; }

private:
    // mEnd is initialized from mAt, so mAt must be declared first.
    const char* mAt;
    const char* const mEnd;
};

}  // namespace

bool CmRFC3339TimeStamp::Parse(const std::string& text) {
    CmRFC3339TimeStamp read;
    CmReader from(text);
    *this = CmRFC3339TimeStamp();
    if (!from.Number(4, read.mYear) || !from.Letter('-') || !from.Number(2, read.mMonth) || !from.Letter('-') ||
        !from.Number(2, read.mDay) || !from.Letter('T', 't') || !from.Number(2, read.mHour) || !from.Letter(':') ||
        !from.Number(2, read.mMinute) || !from.Letter(':') || !from.Number(2, read.mSecond))
        return false;
    // CmTimeStamp::Set refuses second 60, which a leap second has.
    if (read.mSecond > 59) read.mSecond = 59;
    if (from.Letter('.') && !from.Fraction(read.mFraction)) return false;
    if (from.Letter('Z', 'z')) {
        if (!from.IsAtEnd()) return false;
    } else {
        if (from.Letter('-'))
            read.mSign = -1;
        else if (!from.Letter('+'))
            return false;
        if (!from.Number(2, read.mOffsetHours) || !from.Letter(':') || !from.Number(2, read.mOffsetMinutes))
            return false;
    }
    *this = read;
    return true;
}

std::string CmRFC3339TimeStamp::GetAsString(bool withFraction) const {
    char text[128];  // Large enough for nine fields of any value.
    char* at = text;
    const auto write = [&at](char before, std::int32_t value, int width) {
        if (before != 0) *at++ = before;
        char digits[11];
        int count = 0;
        // Negates as unsigned, because -INT32_MIN does not fit into a signed 32-bit integer.
        std::uint32_t left = value < 0 ? 0u - static_cast<std::uint32_t>(value) : static_cast<std::uint32_t>(value);
        // Collects the digits from the lowest up. The year 7 with width 4 gives 7, 0, 0, 0, which
        // is then copied backwards as 0007.
        for (; left != 0 || count < width; left /= 10) digits[count++] = static_cast<char>('0' + left % 10);
        if (value < 0) *at++ = '-';
        while (count > 0) *at++ = digits[--count];
    };
    write(0, mYear, 4);
    write('-', mMonth, 2);
    write('-', mDay, 2);
    write('T', mHour, 2);
    write(':', mMinute, 2);
    write(':', mSecond, 2);
    if (withFraction) {
        std::int32_t fraction = mFraction;
        int width = 3;
        // Drops trailing zeros: 120 becomes 12 with width 2, while 7 keeps width 3 and is written
        // as 007. Zero must not enter the loop, which would then never end; it is written as 000.
        for (; fraction > 0 && fraction % 10 == 0; fraction /= 10) --width;
        write('.', fraction, width);
    }
    if (mOffsetHours == 0 && mOffsetMinutes == 0) {
        *at++ = 'Z';
    } else {
        write(mSign < 0 ? '-' : '+', mOffsetHours, 2);
        write(':', mOffsetMinutes, 2);
    }
    return std::string(text, at);
}

// After a throw, the position is at the character that failed, behind the digits already read.
std::int32_t ReadInt(std::uint32_t count, const char*& position) {
    std::int32_t value;
    if (!ReadDigits(count, position, value)) NM_THROW(NmError::CmError, "Invalid digit ");
    return value;
}

}  // namespace NmTimeStamp
