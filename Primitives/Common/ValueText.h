// Values to and from the texts of configurations and protocols.
//
// FromString(value, text, typeName) answers false for a text that does not convert and leaves the value alone. When
// typeName is given, it always receives the name of the value's type, for error texts. Time stamps and GUIDs bring
// their own FromString in their headers.
//
// Threads: any. Failures: none are thrown.
#pragma once

#include <concepts>
#include <cstdint>
#include <string>

#include "Primitives/Common/Strings.h"

namespace NmCommon {

using bool_t = bool;

// "+7" and "007" convert; "0x10", "1e3" and " 7" do not. An unsigned type takes "-1" for its greatest value.
[[nodiscard]] bool FromString(std::int16_t& value, const std::string& text, std::string* typeName = nullptr);
[[nodiscard]] bool FromString(std::uint16_t& value, const std::string& text, std::string* typeName = nullptr);
[[nodiscard]] bool FromString(std::int32_t& value, const std::string& text, std::string* typeName = nullptr);
[[nodiscard]] bool FromString(std::uint32_t& value, const std::string& text, std::string* typeName = nullptr);
[[nodiscard]] bool FromString(std::int64_t& value, const std::string& text, std::string* typeName = nullptr);
[[nodiscard]] bool FromString(std::uint64_t& value, const std::string& text, std::string* typeName = nullptr);
// The same with white space allowed around the number.
[[nodiscard]] bool FromString(const std::string& text, std::int64_t& value);
// With a decimal point, whatever the host's locale is.
[[nodiscard]] bool FromString(double& value, const std::string& text, std::string* typeName = nullptr);
[[nodiscard]] bool FromString(float& value, const std::string& text, std::string* typeName = nullptr);
// "true" or "false" in any case.
[[nodiscard]] bool FromString(bool_t& value, const std::string& text, std::string* typeName = nullptr);
// Always converts.
bool FromString(cistring_t& value, const std::string& text, std::string* typeName = nullptr);

template <std::integral T>
std::string ToString(T value) {
    return std::to_string(value);
}
inline std::string ToString(const cistring_t& value) { return value.GetText(); }

}  // namespace NmCommon
