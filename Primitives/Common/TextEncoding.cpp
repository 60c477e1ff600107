#include "Primitives/Common/TextEncoding.h"

#include <unicode/uchar.h>

#include <algorithm>
#include <bit>
#include <charconv>
#include <cstring>
#include <string_view>

namespace NmCommon {
namespace {

constexpr char32_t Replacement = 0xFFFD;

// Eight characters at a time, the first in the lowest byte.
static_assert(std::endian::native == std::endian::little);
constexpr std::uint64_t HighBits = 0x8080808080808080u;

std::uint64_t Load8(const char* text) {
    std::uint64_t bytes;
    std::memcpy(&bytes, text, sizeof bytes);
    return bytes;
}

// The next code point of a text that is not at its end. An ill-formed sequence gives one replacement character for
// its longest beginning that could have become well-formed (Unicode, chapter 3, "maximal subpart").
char32_t NextCodePoint(const char*& at, const char* end) {
    const auto lead = static_cast<std::uint8_t>(*at++);
    if (lead < 0x80) return lead;
    if (lead < 0xC2 || lead > 0xF4) return Replacement;
    const int following = lead < 0xE0 ? 1 : lead < 0xF0 ? 2 : 3;
    char32_t point = lead & (0x3F >> following);
    std::uint8_t lowest = 0x80, highest = 0xBF;  // of the first following byte: no surrogates, no overlong forms
    if (lead == 0xE0) lowest = 0xA0;
    if (lead == 0xED) highest = 0x9F;
    if (lead == 0xF0) lowest = 0x90;
    if (lead == 0xF4) highest = 0x8F;
    for (int i = 0; i < following; ++i) {
        const auto byte = at == end ? std::uint8_t{0} : static_cast<std::uint8_t>(*at);
        if (byte < lowest || byte > highest) return Replacement;
        point = point << 6 | (byte & 0x3F);
        ++at;
        lowest = 0x80;
        highest = 0xBF;
    }
    return point;
}

// The next code point of UTF-16 units; half a pair gives the replacement character.
char32_t NextCodePoint(const char16_t*& at, const char16_t* end) {
    const char16_t unit = *at++;
    if (unit < 0xD800 || unit > 0xDFFF) return unit;
    if (unit > 0xDBFF || at == end || *at < 0xDC00 || *at > 0xDFFF) return Replacement;
    return 0x10000 + ((unit - 0xD800) << 10) + (*at++ - 0xDC00);
}

char32_t NextCodePoint(const wchar_t*& at, const wchar_t*) {
    const auto point = static_cast<char32_t>(*at++);
    return point > 0x10FFFF || (point >= 0xD800 && point <= 0xDFFF) ? Replacement : point;
}

char* Append(char* out, char32_t point) {
    if (point < 0x80) {
        *out++ = static_cast<char>(point);
    } else if (point < 0x800) {
        *out++ = static_cast<char>(0xC0 | point >> 6);
        *out++ = static_cast<char>(0x80 | (point & 0x3F));
    } else {
        if (point < 0x10000) {
            *out++ = static_cast<char>(0xE0 | point >> 12);
        } else {
            *out++ = static_cast<char>(0xF0 | point >> 18);
            *out++ = static_cast<char>(0x80 | (point >> 12 & 0x3F));
        }
        *out++ = static_cast<char>(0x80 | (point >> 6 & 0x3F));
        *out++ = static_cast<char>(0x80 | (point & 0x3F));
    }
    return out;
}

wchar_t* Append(wchar_t* out, char32_t point) {
    *out++ = static_cast<wchar_t>(point);
    return out;
}

char16_t* Append(char16_t* out, char32_t point) {
    if (point >= 0x10000) {
        *out++ = static_cast<char16_t>(0xD7C0 + (point >> 10));
        point = 0xDC00 + (point & 0x3FF);
    }
    *out++ = static_cast<char16_t>(point);
    return out;
}

// No UTF-8 text has more code points or UTF-16 units than bytes.
template <class Text>
Text FromUtf8(const std::string& text) {
    Text result(text.size(), 0);
    auto* out = result.data();
    const char* at = text.data();
    const char* const end = at + text.size();
    while (at != end) {
        const auto lead = static_cast<std::uint8_t>(*at);
        if (end - at >= 8 && lead < 0x80) {
            // Copy all eight, keep those before the first that is not ASCII.
            const std::uint64_t high = Load8(at) & HighBits;
            for (int i = 0; i < 8; ++i) out[i] = static_cast<typename Text::value_type>(at[i]);
            const int kept = high == 0 ? 8 : std::countr_zero(high) / 8;
            out += kept;
            at += kept;
        } else if (end - at >= 2 && lead >= 0xC2 && lead <= 0xDF && (at[1] & 0xC0) == 0x80) {
            *out++ = static_cast<typename Text::value_type>((lead & 0x1F) << 6 | (at[1] & 0x3F));
            at += 2;
        } else {
            out = Append(out, NextCodePoint(at, end));
        }
    }
    result.resize(static_cast<std::size_t>(out - result.data()));
    return result;
}

template <std::size_t BytesPerUnit, class Text>
std::string ToUtf8(const Text& text) {
    std::string result(text.size() * BytesPerUnit, 0);
    char* out = result.data();
    const auto* at = text.data();
    const auto* const end = at + text.size();
    while (at != end) out = Append(out, NextCodePoint(at, end));
    result.resize(static_cast<std::size_t>(out - result.data()));
    return result;
}

// Eight ASCII characters with their capital letters made small.
constexpr std::uint64_t FoldAscii8(std::uint64_t bytes) {
    constexpr std::uint64_t each = 0x0101010101010101u;
    const std::uint64_t fromA = bytes + each * (0x80 - 'A'), beyondZ = bytes + each * (0x7F - 'Z');
    return bytes | ((fromA ^ beyondZ) & HighBits) >> 2;
}

// Answers the number of UTF-16 units.
std::size_t CountUnits(const std::string& text) {
    std::size_t units = 0;
    const char* at = text.data();
    const char* const end = at + text.size();
    while (at != end) units += NextCodePoint(at, end) >= 0x10000 ? 2 : 1;
    return units;
}

template <class Value>
int Order(const Value& a, const Value& b) {
    return a < b ? -1 : b < a ? 1 : 0;
}

int CompareBeyondAscii(const std::string& a, const std::string& b) {
    if (const int byLength = Order(CountUnits(a), CountUnits(b))) return byLength;
    const char *atA = a.data(), *atB = b.data();
    const char *const endA = atA + a.size(), *const endB = atB + b.size();
    while (atA != endA && atB != endB) {
        const UChar32 foldedA = u_foldCase(static_cast<UChar32>(NextCodePoint(atA, endA)), U_FOLD_CASE_DEFAULT);
        const UChar32 foldedB = u_foldCase(static_cast<UChar32>(NextCodePoint(atB, endB)), U_FOLD_CASE_DEFAULT);
        if (const int byCharacter = Order(foldedA, foldedB)) return byCharacter;
    }
    return Order(atA != endA, atB != endB);
}

constexpr std::string_view blanks = " \t\n\v\f\r";

}  // namespace

std::wstring Utf8ToWide(const std::string& text) { return FromUtf8<std::wstring>(text); }
std::string WideToUtf8(const std::wstring& text) { return ToUtf8<4>(text); }
std::string WideCStringToUtf8(const wchar_t* text) { return ToUtf8<4>(std::wstring_view(text)); }
std::u16string Utf8ToUtf16(const std::string& text) { return FromUtf8<std::u16string>(text); }
std::string Utf16ToUtf8(const std::u16string& text) { return ToUtf8<3>(text); }
std::string Utf8ToAnsi(const std::string& text) { return WideToUtf8(Utf8ToWide(text)); }
std::string AnsiToUtf8(const std::string& text) { return WideToUtf8(Utf8ToWide(text)); }
std::wstring AnsiToWide(const std::string& text) { return Utf8ToWide(text); }

int CompareStringsNoCase(const std::string& a, const std::string& b) {
    // ASCII texts are compared eight characters at a time; the order is the one that the general way gives them.
    std::uint64_t everything = 0, firstA = 0, firstB = 0;
    const auto look = [&](std::uint64_t partA, std::uint64_t partB) {
        everything |= partA | partB;
        if (firstA != firstB) return;
        firstA = FoldAscii8(partA & ~HighBits);
        firstB = FoldAscii8(partB & ~HighBits);
    };
    const std::size_t common = std::min(a.size(), b.size());
    std::size_t at = 0;
    for (; at + 8 <= common; at += 8) look(Load8(a.data() + at), Load8(b.data() + at));
    if (at < common && common >= 8) {  // the last eight once more: what was looked at before is equal or decided
        look(Load8(a.data() + common - 8), Load8(b.data() + common - 8));
        at = common;
    }
    for (; at < common; ++at) look(static_cast<std::uint8_t>(a[at]), static_cast<std::uint8_t>(b[at]));
    const std::string& longer = a.size() > b.size() ? a : b;
    for (; at < longer.size(); ++at) everything |= static_cast<std::uint8_t>(longer[at]);
    if ((everything & HighBits) != 0) return CompareBeyondAscii(a, b);
    if (const int byLength = Order(a.size(), b.size())) return byLength;
    return Order(__builtin_bswap64(firstA), __builtin_bswap64(firstB));  // the first character decides
}

int CompareNoCase(const std::string& a, const std::string& b) { return CompareStringsNoCase(a, b); }

std::string ToString(std::int64_t value) { return std::to_string(value); }

bool FromString(const std::string& text, std::int64_t& value) {
    const std::size_t first = text.find_first_not_of(blanks);
    if (first == std::string::npos) return false;
    const char* begin = text.data() + first;
    const char* const end = text.data() + text.find_last_not_of(blanks) + 1;
    if (*begin == '+' && end - begin > 1 && begin[1] != '-') ++begin;
    std::int64_t number = 0;
    const auto [stopped, error] = std::from_chars(begin, end, number);
    if (error != std::errc() || stopped != end) return false;
    value = number;
    return true;
}

}  // namespace NmCommon
