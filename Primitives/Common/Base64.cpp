#include "Primitives/Common/Base64.h"

#include <array>
#include <cstring>
#include <memory>

#include "Primitives/Error/Error.h"

namespace NmCommon {
namespace {

constexpr char Alphabet[] = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";

// The two characters that encode each value of 12 bits.
constexpr auto Pairs = [] {
    std::array<std::array<char, 2>, 4096> pairs{};
    for (std::size_t bits = 0; bits < pairs.size(); ++bits) pairs[bits] = {Alphabet[bits >> 6], Alphabet[bits & 63]};
    return pairs;
}();

// The 6-bit value of each character, or one of these constants for a character that has none.
constexpr std::uint8_t Blank = 0x40, Padding = 0x80, NoBase64 = 0xC0;
constexpr auto Values = [] {
    std::array<std::uint8_t, 256> values{};
    values.fill(NoBase64);
    for (std::uint8_t i = 0; i < 64; ++i) values[static_cast<std::uint8_t>(Alphabet[i])] = i;
    for (const char blank : {' ', '\t', '\r', '\n', '\v', '\f'}) values[static_cast<std::uint8_t>(blank)] = Blank;
    values['='] = Padding;
    return values;
}();

constexpr std::size_t EncodedSize(std::size_t length) { return (length + 2) / 3 * 4; }

void EncodeInto(char* out, const std::uint8_t* data, std::size_t length) {
    for (; length >= 3; length -= 3, data += 3, out += 4) {
        const std::uint32_t bits = data[0] << 16 | data[1] << 8 | data[2];
        std::memcpy(out, Pairs[bits >> 12].data(), 2);
        std::memcpy(out + 2, Pairs[bits & 4095].data(), 2);
    }
    if (length == 0) return;
    const std::uint32_t bits = data[0] << 16 | (length > 1 ? data[1] << 8 : 0);
    std::memcpy(out, Pairs[bits >> 12].data(), 2);
    out[2] = length > 1 ? Alphabet[bits >> 6 & 63] : '=';
    out[3] = '=';
}

// Decodes groups of four characters until one contains white space or padding. Each group writes a fourth byte, which
// the next group overwrites, so the last group is left to the caller.
void DecodeGroups(std::uint8_t*& out, const std::uint8_t*& at, const std::uint8_t* end) {
    for (; end - at >= 8; at += 4, out += 3) {
        const std::uint32_t a = Values[at[0]], b = Values[at[1]], c = Values[at[2]], d = Values[at[3]];
        if ((a | b | c | d) >= 64) return;
        const std::uint32_t bytes = __builtin_bswap32(a << 26 | b << 20 | c << 14 | d << 8);
        std::memcpy(out, &bytes, 4);
    }
}

// Returns the number of decoded bytes, or -1 if the text is not Base64. The padding at the end may be missing.
std::ptrdiff_t DecodeInto(std::uint8_t* out, const char* text, std::size_t length) {
    const std::uint8_t* const start = out;
    const auto* at = reinterpret_cast<const std::uint8_t*>(text);
    const std::uint8_t* const end = at + length;
    std::uint32_t bits = 0;
    int characters = 0, paddings = 0;  // In the current group of four.
    while (at != end) {
        if (characters == 0 && paddings == 0) DecodeGroups(out, at, end);
        const std::uint8_t value = Values[*at++];
        if (value == Blank) continue;
        if (value == Padding) {
            if (++paddings + characters > 4 || characters < 2) return -1;
            continue;
        }
        if (value == NoBase64 || paddings > 0) return -1;
        bits = bits << 6 | value;
        if (++characters == 4) {
            *out++ = static_cast<std::uint8_t>(bits >> 16);
            *out++ = static_cast<std::uint8_t>(bits >> 8);
            *out++ = static_cast<std::uint8_t>(bits);
            characters = 0;
        }
    }
    if (characters == 1 || (paddings > 0 && paddings + characters != 4)) return -1;
    if (characters >= 2) *out++ = static_cast<std::uint8_t>(bits >> (6 * characters - 8));
    if (characters == 3) *out++ = static_cast<std::uint8_t>(bits >> 2);
    return out - start;
}

constexpr std::size_t DecodedSizeAtMost(std::size_t length) { return (length + 3) / 4 * 3; }

std::size_t DecodeOrThrow(std::uint8_t* out, const char* text, std::size_t length) {
    const std::ptrdiff_t decoded = DecodeInto(out, text, length);
    // 13 is the error code for invalid data that callers expect in this message.
    if (decoded < 0) NM_THROW(NmError::CmError, "Error 13 while decoding string :");
    return static_cast<std::size_t>(decoded);
}

}  // namespace

std::string CmBase64::Encode(const std::string& data) {
    std::string text(EncodedSize(data.size()), 0);
    EncodeInto(text.data(), reinterpret_cast<const std::uint8_t*>(data.data()), data.size());
    return text;
}

std::string CmBase64::Decode(const std::string& text) {
    std::string data(DecodedSizeAtMost(text.size()), 0);
    data.resize(DecodeOrThrow(reinterpret_cast<std::uint8_t*>(data.data()), text.data(), text.size()));
    return data;
}

char* CmBase64::DoEncode(const std::uint8_t* data, std::uint32_t length) {
    char* const text = new char[EncodedSize(length) + 1];
    EncodeInto(text, data, length);
    text[EncodedSize(length)] = 0;
    return text;
}

std::uint8_t* CmBase64::DoDecode(const char* text, std::uint32_t& length) {
    std::unique_ptr<std::uint8_t[]> data(new std::uint8_t[DecodedSizeAtMost(length) + 1]);
    length = static_cast<std::uint32_t>(DecodeOrThrow(data.get(), text, length));
    data[length] = 0;
    return data.release();
}

}  // namespace NmCommon
