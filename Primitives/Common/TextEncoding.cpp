#include "Primitives/Common/TextEncoding.h"

#include <unicode/uchar.h>
#ifdef __SSE2__
#include <emmintrin.h>
#endif

#include <bit>
#include <cstring>
#include <string_view>

namespace NmCommon {
namespace {

constexpr char32_t Replacement = 0xFFFD;

// Texts are read eight characters at a time, with the first character in the lowest byte.
static_assert(std::endian::native == std::endian::little);
constexpr std::uint64_t HighBits = 0x8080808080808080u;

template <class T>
T Load(const char* text) {
    T bytes;
    std::memcpy(&bytes, text, sizeof bytes);
    return bytes;
}

template <class Value>
int Order(const Value& a, const Value& b) {
    return a < b ? -1 : b < a ? 1 : 0;
}

// Reads the next code point of UTF-8. `at` must not be at the end. An ill-formed sequence gives one replacement
// character for each "maximal subpart" (Unicode, chapter 3).
char32_t NextCodePoint(const char*& at, const char* end) {
    const auto lead = static_cast<std::uint8_t>(*at++);
    if (lead < 0x80) return lead;
    if (lead < 0xC2 || lead > 0xF4) return Replacement;
    const int following = lead < 0xE0 ? 1 : lead < 0xF0 ? 2 : 3;
    char32_t point = lead & (0x3F >> following);
    // The second byte's limits exclude surrogates and overlong forms.
    std::uint8_t lowest = 0x80, highest = 0xBF;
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

// Reads the next code point of UTF-16. An unpaired surrogate gives the replacement character.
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

// Decodes four characters of two bytes each, which most letters of Greek, Cyrillic, Hebrew and Arabic are. Returns
// false if the next eight bytes are anything else.
template <class Unit>
bool TakeFourPairs(const char* at, Unit* out) {
    const std::uint64_t bytes = Load<std::uint64_t>(at);
    if ((bytes & 0xC0E0C0E0C0E0C0E0u) != 0x80C080C080C080C0u) return false;
    const std::uint64_t units = (bytes & 0x001F001F001F001Fu) << 6 | (bytes >> 8 & 0x003F003F003F003Fu);
    constexpr std::uint64_t highest = 0x8000800080008000u;  // Used to refuse units below 0x80, which would be overlong.
    if (((units + (highest - 0x0080008000800080u)) & highest) != highest) return false;
    for (int i = 0; i < 4; ++i) out[i] = static_cast<Unit>(units >> 16 * i & 0xFFFF);
    return true;
}

// The result never has more units than the text has bytes.
template <class Text>
Text FromUtf8(const std::string& text) {
    Text result(text.size(), 0);
    auto* out = result.data();
    const char* at = text.data();
    const char* const end = at + text.size();
    while (at != end) {
        const auto lead = static_cast<std::uint8_t>(*at);
        if (end - at >= 8) {
            if (lead < 0x80) {
                // Copy all eight, but only keep those before the first non-ASCII character.
                const std::uint64_t high = Load<std::uint64_t>(at) & HighBits;
                for (int i = 0; i < 8; ++i) out[i] = static_cast<typename Text::value_type>(at[i]);
                const int kept = high == 0 ? 8 : std::countr_zero(high) / 8;
                out += kept;
                at += kept;
                continue;
            }
            if (TakeFourPairs(at, out)) {
                out += 4;
                at += 8;
                continue;
            }
        }
        if (end - at >= 2 && lead >= 0xC2 && lead <= 0xDF && (at[1] & 0xC0) == 0x80) {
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
    // Most texts consist of runs of characters that need the same number of bytes.
    while (at != end) {
        auto point = static_cast<char32_t>(*at);
        if (point < 0x80) {
            for (; end - at >= 4 && static_cast<char32_t>(at[0] | at[1] | at[2] | at[3]) < 0x80; at += 4, out += 4)
                for (int i = 0; i < 4; ++i) out[i] = static_cast<char>(at[i]);
            while (at != end && static_cast<char32_t>(*at) < 0x80) *out++ = static_cast<char>(*at++);
        } else if (point < 0x800) {
            do {
                const auto pair = static_cast<std::uint16_t>(0x80C0 | point >> 6 | (point & 0x3F) << 8);
                std::memcpy(out, &pair, 2);
                out += 2;
                point = ++at != end ? static_cast<char32_t>(*at) : 0;
            } while (point - 0x80 < 0x800 - 0x80);
        } else {
            out = Append(out, NextCodePoint(at, end));
        }
    }
    result.resize(static_cast<std::size_t>(out - result.data()));
    return result;
}

// Sixteen characters, with the first in the lowest byte.
using Block = std::int8_t __attribute__((vector_size(16)));

constexpr Block Each(int character) { return Block{} + static_cast<std::int8_t>(character); }

// Returns one bit for each character, which is set if the character is negative.
std::uint32_t GetSigns(Block block) {
#ifdef __SSE2__
    return static_cast<std::uint32_t>(_mm_movemask_epi8(std::bit_cast<__m128i>(block)));
#else
    std::uint32_t signs = 0;
    for (int i = 0; i < 16; ++i) signs |= std::uint32_t{block[i] < 0} << i;
    return signs;
#endif
}

// Loads a text of less than sixteen characters and pads it with zeros.
inline Block LoadUpTo15(std::string_view text) {
    using Halves = std::uint64_t __attribute__((vector_size(16)));
    const std::size_t size = text.size();
    const char *const first = text.data(), *const end = first + size;
    // Two loads cover the text. They may overlap, since both have the same characters there.
    if (size > 8)
        return std::bit_cast<Block>(
            Halves{Load<std::uint64_t>(first), Load<std::uint64_t>(end - 8) >> 8 * (16 - size)});
    if (size >= 4) {
        const std::uint64_t tail = Load<std::uint32_t>(end - 4);
        return std::bit_cast<Block>(Halves{Load<std::uint32_t>(first) | tail << 8 * (size - 4), 0});
    }
    std::uint64_t letters = 0;
    for (std::size_t i = 0; i < size; ++i) letters |= std::uint64_t{static_cast<std::uint8_t>(first[i])} << 8 * i;
    return std::bit_cast<Block>(Halves{letters, 0});
}

// Returns one bit for each character, which is set if the characters differ by more than the case of an ASCII letter.
std::uint32_t FindDifferent(Block a, Block b) {
    const Block lower = a | Each(0x20);
    const Block caseBit = (lower > Each('a' - 1)) & (lower < Each('z' + 1)) & Each(0x20);
    return GetSigns(((a ^ b) | caseBit) == caseBit) ^ 0xFFFF;
}

bool IsAscii(std::string_view text) {
    Block everything{};
    for (; text.size() >= 16; text.remove_prefix(16)) everything |= Load<Block>(text.data());
    return GetSigns(everything | LoadUpTo15(text)) == 0;
}

int CompareLetters(char a, char b) {
    const auto fold = [](char letter) { return letter >= 'A' && letter <= 'Z' ? letter + ('a' - 'A') : letter; };
    return Order(fold(a), fold(b));
}

// Compares two texts of the same length, at most 32 characters. The result is only right if both are ASCII. The
// function adds their characters to `everything`, so that the caller can check that afterwards.
[[gnu::always_inline]] inline int CompareUpTo32(std::string_view a, std::string_view b, Block& everything) {
    const auto compare = [&everything](Block blockA, Block blockB) {
        everything |= blockA | blockB;
        return FindDifferent(blockA, blockB);
    };
    std::uint32_t different;
    if (a.size() >= 16) {
        const std::size_t last = a.size() - 16;  // The two blocks may overlap.
        different = compare(Load<Block>(a.data()), Load<Block>(b.data())) |
                    compare(Load<Block>(a.data() + last), Load<Block>(b.data() + last)) << last;
    } else {
        different = compare(LoadUpTo15(a), LoadUpTo15(b));
    }
    if (different == 0) return 0;
    const auto at = static_cast<std::size_t>(std::countr_zero(different));
    return CompareLetters(a[at], b[at]);
}

// Returns the length of a UTF-8 text in UTF-16 units.
std::size_t CountUnits(std::string_view text) {
    std::size_t units = 0;
    const char* at = text.data();
    const char* const end = at + text.size();
    while (at != end) units += NextCodePoint(at, end) >= 0x10000 ? 2 : 1;
    return units;
}

int CompareBeyondAscii(std::string_view a, std::string_view b) {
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

[[gnu::noinline]] int CompareAnyLength(std::string_view a, std::string_view b) {
    if (!IsAscii(a) || !IsAscii(b)) return CompareBeyondAscii(a, b);
    int order = Order(a.size(), b.size());
    Block everything{};
    for (std::size_t at = 0; order == 0 && at < a.size(); at += 32)
        order = CompareUpTo32(a.substr(at, 32), b.substr(at, 32), everything);
    return order;
}

}  // namespace

std::wstring Utf8ToWide(const std::string& text) { return FromUtf8<std::wstring>(text); }
std::string WideToUtf8(const std::wstring& text) { return ToUtf8<4>(text); }
std::string WideCStringToUtf8(const wchar_t* text) { return ToUtf8<4>(std::wstring_view(text)); }
std::u16string Utf8ToUtf16(const std::string& text) { return FromUtf8<std::u16string>(text); }
std::string Utf16ToUtf8(std::u16string_view text) { return ToUtf8<3>(text); }
std::string Utf8ToAnsi(const std::string& text) { return WideToUtf8(Utf8ToWide(text)); }
std::string AnsiToUtf8(const std::string& text) { return WideToUtf8(Utf8ToWide(text)); }
std::wstring AnsiToWide(const std::string& text) { return Utf8ToWide(text); }

int CompareStringsNoCase(std::string_view a, std::string_view b) {
    // A fast path for short ASCII texts, which nearly all map keys are. CompareAnyLength orders them in the same way.
    if (a.size() == b.size() && a.size() <= 32) {
        Block everything{};
        const int order = CompareUpTo32(a, b, everything);
        if (GetSigns(everything) == 0) return order;
    }
    return CompareAnyLength(a, b);
}

int CompareNoCase(std::string_view a, std::string_view b) { return CompareStringsNoCase(a, b); }

}  // namespace NmCommon
