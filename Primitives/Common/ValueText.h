// Converts values to and from the strings used in configurations and protocols.
//
// FromString(value, text, typeName) returns false and leaves the value unchanged if the string cannot be converted. If
// typeName is not null, it always receives the name of the value's type, for use in error messages. The overloads for
// time stamps and GUIDs are in their own headers.
//
// Thread-safe. Nothing throws.
#pragma once

#include <concepts>
#include <cstdint>
#include <string>

#include "Primitives/Common/Strings.h"

namespace NmCommon {

using bool_t = bool;

// "+7" and "007" are accepted; "0x10", "1e3" and " 7" are not. For an unsigned type, "-1" is the largest value.
[[nodiscard]] bool FromString(std::int16_t& value, const std::string& text, std::string* typeName = nullptr);
[[nodiscard]] bool FromString(std::uint16_t& value, const std::string& text, std::string* typeName = nullptr);
[[nodiscard]] bool FromString(std::int32_t& value, const std::string& text, std::string* typeName = nullptr);
[[nodiscard]] bool FromString(std::uint32_t& value, const std::string& text, std::string* typeName = nullptr);
[[nodiscard]] bool FromString(std::int64_t& value, const std::string& text, std::string* typeName = nullptr);
[[nodiscard]] bool FromString(std::uint64_t& value, const std::string& text, std::string* typeName = nullptr);
// This overload allows whitespace around the number.
[[nodiscard]] bool FromString(const std::string& text, std::int64_t& value);
// The decimal separator is a point, regardless of the host's locale.
[[nodiscard]] bool FromString(double& value, const std::string& text, std::string* typeName = nullptr);
[[nodiscard]] bool FromString(float& value, const std::string& text, std::string* typeName = nullptr);
// Accepts "true" and "false", ignoring case.
[[nodiscard]] bool FromString(bool_t& value, const std::string& text, std::string* typeName = nullptr);
// Always succeeds.
bool FromString(cistring_t& value, const std::string& text, std::string* typeName = nullptr);

template <std::integral T>
std::string ToString(T value) {
    return std::to_string(value);
}
inline std::string ToString(const cistring_t& value) { return value.GetText(); }

}  // namespace NmCommon
