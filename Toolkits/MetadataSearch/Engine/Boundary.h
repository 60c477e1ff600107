// Conversions between our strings and those of the search-engine interface, and the guard for calls across it.
#pragma once

#include <Ostrakit/SearchEngine.h>

#include <cstddef>
#include <cstdint>
#include <stdexcept>
#include <string_view>

namespace NmToolkit {

// The result refers to the argument's bytes. Its pointer is never null, and an empty result points at a NUL, because
// the XML services read a string of length 0 up to its NUL.
inline taviString_t ToPlugInString(std::string_view text) {
    return {static_cast<std::uint32_t>(text.size()), text.empty() ? "" : text.data()};
}

inline taviString_t ToPlugInString(const std::uint8_t* bytes, std::size_t size) {
    return ToPlugInString({reinterpret_cast<const char*>(bytes), size});
}

// Null counts as an empty string. Throws std::invalid_argument if there is a length but no data.
inline std::string_view FromPlugInString(const taviString_t* text) {
    if (!text || text->length == 0) return {};
    if (!text->data) throw std::invalid_argument("The plug-in passed a string without data!");
    return {text->data, text->length};
}

// Runs a call in either direction. An exception must not cross the interface, so it counts as a result of false.
template <class Call>
bool FalseIfThrows(Call&& call) noexcept {
    try {
        return call();
    } catch (...) {
        return false;
    }
}

}  // namespace NmToolkit
