/*
 * Parses text into numbers, booleans and caseless strings. Each overload with a type name reports
 * that name first, even if parsing then fails, and leaves the value untouched on failure. The
 * integer overloads share one template, and float goes through the double reader.
 */
#include "Primitives/Common/ValueText.h"

#include <charconv>
#include <limits>
#include <type_traits>

namespace NmCommon {
namespace {

void SetName(std::string* typeName, const char* name) {
    if (typeName != nullptr) *typeName = name;
}

// Reads the sign itself and the digits as an unsigned magnitude, so the lowest signed value needs
// no special case. Since from_chars takes no sign for unsigned types, "+-5" and "--5" fail.
template <class T>
bool ReadInteger(T& value, const std::string& text) {
    using Magnitude = std::make_unsigned_t<T>;
    const char* begin = text.data();
    const char* const end = begin + text.size();
    const bool negative = begin != end && *begin == '-';
    if (negative || (begin != end && *begin == '+')) ++begin;
    Magnitude magnitude = 0;
    const auto [stopped, error] = std::from_chars(begin, end, magnitude);
    // Empty text, a lone sign, overflow and trailing characters, blanks included, all end here.
    if (error != std::errc() || stopped != end) return false;
    // The negative range reaches one further: for 16 bits "-32768" passes and "32768" fails.
    if (std::is_signed_v<T> && magnitude > Magnitude{std::numeric_limits<T>::max()} + Magnitude{negative}) return false;
    // Unsigned types accept a minus and wrap, so "-1" read into 16 bits gives 65535.
    value = static_cast<T>(negative ? 0 - magnitude : magnitude);
    return true;
}

bool ReadReal(double& value, const std::string& text) {
    const char* begin = text.data();
    const char* const end = begin + text.size();
    // from_chars refuses a leading plus, so one is skipped. In "+-5" it stays, which makes the
    // text fail.
    if (end - begin > 1 && *begin == '+' && begin[1] != '-') ++begin;
    double number = 0;
    const auto [stopped, error] = std::from_chars(begin, end, number);
    if (error != std::errc() || stopped != end) return false;
    value = number;
    return true;
}

}  // namespace

bool FromString(std::int16_t& value, const std::string& text, std::string* typeName) {
    SetName(typeName, "short");
    return ReadInteger(value, text);
}
bool FromString(std::uint16_t& value, const std::string& text, std::string* typeName) {
    SetName(typeName, "unsigned short");
    return ReadInteger(value, text);
}
bool FromString(std::int32_t& value, const std::string& text, std::string* typeName) {
    SetName(typeName, "int");
    return ReadInteger(value, text);
}
bool FromString(std::uint32_t& value, const std::string& text, std::string* typeName) {
    SetName(typeName, "unsigned int");
    return ReadInteger(value, text);
}
bool FromString(std::int64_t& value, const std::string& text, std::string* typeName) {
    SetName(typeName, "long");
    return ReadInteger(value, text);
}
bool FromString(std::uint64_t& value, const std::string& text, std::string* typeName) {
    SetName(typeName, "unsigned long");
    return ReadInteger(value, text);
}
// The reversed arguments select this overload, the only one here that trims: " 42 " gives 42.
bool FromString(const std::string& text, std::int64_t& value) { return ReadInteger(value, TrimCopy(text)); }

bool FromString(double& value, const std::string& text, std::string* typeName) {
    SetName(typeName, "double");
    return ReadReal(value, text);
}

bool FromString(float& value, const std::string& text, std::string* typeName) {
    SetName(typeName, "float");
    constexpr double most = std::numeric_limits<float>::max();
    double number = 0;
    // "1e39" fits a double but not a float. The check must precede the cast, whose result would be
    // undefined for such a number.
    if (!ReadReal(number, text) || number > most || number < -most) return false;
    value = static_cast<float>(number);
    return true;
}

bool FromString(bool_t& value, const std::string& text, std::string* typeName) {
    SetName(typeName, "bool/NmCommon::bool_t");
    const bool isTrue = CompareStringsNoCase(text, "true") == 0;
    // Only the two words count, in any case; "1" or " true" fails.
    if (!isTrue && CompareStringsNoCase(text, "false") != 0) return false;
    value = isTrue;
    return true;
}

bool FromString(cistring_t& value, const std::string& text, std::string* typeName) {
    SetName(typeName, "NmCommon::cistring_t");
    value = text;
    return true;
}

}  // namespace NmCommon
