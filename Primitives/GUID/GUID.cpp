/*
 * Converts a 128-bit identifier between its fields, its text and its binary form, and orders such
 * values. Generated and parsed values both pass through sixteen bytes in text order, which
 * SetTextBytes packs into the fields. GetAsString unpacks them in that same order, so the two must
 * change together. GetAsBinary reverses the bytes of the three integer fields, so its output does
 * not fit SetTextBytes.
 */
#include "Primitives/GUID/GUID.h"

#include <algorithm>
#include <tuple>

namespace NmGUID {
namespace {

// Returns true if the text form has a hyphen before this byte.
bool HasHyphenBefore(std::size_t byte) { return byte == 4 || byte == 6 || byte == 8 || byte == 10; }

// Returns -1 for anything but a hexadecimal digit, so callers must test the sign before they
// combine digits. For example, 'b' gives 11.
int ValueOfDigit(char digit) {
    if (digit >= '0' && digit <= '9') return digit - '0';
    if (digit >= 'A' && digit <= 'F') return digit - 'A' + 10;
    if (digit >= 'a' && digit <= 'f') return digit - 'a' + 10;
    return -1;
}

}  // namespace

CmGUID::CmGUID(std::uint32_t data1, std::uint16_t data2, std::uint16_t data3, const std::uint8_t data4[8])
    : mData1(data1), mData2(data2), mData3(data3) {
    std::copy_n(data4, 8, mData4);
}

void CmGUID::SetTextBytes(const std::uint8_t bytes[16]) {
    // The first byte needs the cast: promoted to a signed int, a byte of 0x80 or more would be
    // shifted into the sign bit.
    mData1 = std::uint32_t{bytes[0]} << 24 | bytes[1] << 16 | bytes[2] << 8 | bytes[3];
    mData2 = static_cast<std::uint16_t>(bytes[4] << 8 | bytes[5]);
    mData3 = static_cast<std::uint16_t>(bytes[6] << 8 | bytes[7]);
    std::copy_n(bytes + 8, 8, mData4);
}

void CmGUID::GenerateNew() {
    std::uint8_t bytes[16];
    Generate(bytes);
    bytes[6] = static_cast<std::uint8_t>((bytes[6] & 0x0F) | 0x40);  // Version 4, random (RFC 9562, section 5.4).
    // The top two bits become 10, so the digit after the third hyphen is 8, 9, A or B: 0xFF turns
    // into 0xBF.
    bytes[8] = static_cast<std::uint8_t>((bytes[8] & 0x3F) | 0x80);
    SetTextBytes(bytes);
}

std::string CmGUID::GetAsString() const {
    constexpr char digits[] = "0123456789ABCDEF";
    std::uint8_t bytes[16] = {static_cast<std::uint8_t>(mData1 >> 24), static_cast<std::uint8_t>(mData1 >> 16),
                              static_cast<std::uint8_t>(mData1 >> 8),  static_cast<std::uint8_t>(mData1),
                              static_cast<std::uint8_t>(mData2 >> 8),  static_cast<std::uint8_t>(mData2),
                              static_cast<std::uint8_t>(mData3 >> 8),  static_cast<std::uint8_t>(mData3)};
    std::copy_n(mData4, 8, bytes + 8);
    std::string text;
    text.reserve(36);
    for (std::size_t i = 0; i < 16; ++i) {
        if (HasHyphenBefore(i)) text += '-';
        text += digits[bytes[i] >> 4];
        text += digits[bytes[i] & 15];
    }
    return text;
}

bool CmGUID::SetFromString(const std::string& text) {
    if (text.size() != 36) return false;
    std::uint8_t bytes[16];
    const char* at = text.data();
    for (std::size_t i = 0; i < 16; ++i, at += 2) {
        // The increment steps over the hyphen. As 36 characters are 32 digits and 4 hyphens, at[1]
        // stays inside the text.
        if (HasHyphenBefore(i) && *at++ != '-') return false;
        const int high = ValueOfDigit(at[0]), low = ValueOfDigit(at[1]);
        if (high < 0 || low < 0) return false;
        bytes[i] = static_cast<std::uint8_t>(high << 4 | low);
    }
    // Reached only after all bytes were read, so a failure halfway cannot touch the fields.
    SetTextBytes(bytes);
    return true;
}

void CmGUID::GetAsBinary(std::vector<std::uint8_t>& out) const {
    for (int shift = 0; shift < 32; shift += 8) out.push_back(static_cast<std::uint8_t>(mData1 >> shift));
    for (const std::uint16_t part : {mData2, mData3}) {
        out.push_back(static_cast<std::uint8_t>(part));
        out.push_back(static_cast<std::uint8_t>(part >> 8));
    }
    out.insert(out.end(), std::begin(mData4), std::end(mData4));
}

// Comparing the fields as numbers and then the last bytes in order sorts values just like their
// strings.
std::strong_ordering operator<=>(const CmGUID& a, const CmGUID& b) {
    const auto fields = [](const CmGUID& guid) { return std::tie(guid.mData1, guid.mData2, guid.mData3); };
    if (const auto order = fields(a) <=> fields(b); order != 0) return order;
    return std::lexicographical_compare_three_way(std::begin(a.mData4), std::end(a.mData4), std::begin(b.mData4),
                                                  std::end(b.mData4));
}

bool FromString(CmGUID& value, const std::string& text, std::string* typeName) {
    // The name is set even if the text is then refused.
    if (typeName != nullptr) *typeName = "NmGUID::CmGUID";
    return value.SetFromString(text);
}

}  // namespace NmGUID
