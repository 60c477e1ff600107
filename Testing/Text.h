// Builds the inputs and expected values of tests from readable text.
#pragma once

#include <cctype>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace NmTesting {

// Replaces the first occurrence. Throws std::out_of_range if there is none, so a test cannot miss its target unnoticed.
inline std::string Replace(std::string text, const std::string& from, const std::string& to) {
    return text.replace(text.find(from), from.size(), to);
}

// Replaces every occurrence, if there is any.
inline std::string ReplaceAll(std::string text, const std::string& from, const std::string& to) {
    for (auto at = text.find(from); at != std::string::npos; at = text.find(from, at + to.size()))
        text.replace(at, from.size(), to);
    return text;
}

// Converts pairs of hexadecimal digits to bytes, and copies what is between single quotes. Whitespace is skipped.
inline std::string FromHex(std::string_view text) {
    std::string bytes;
    for (std::size_t i = 0; i < text.size(); ++i) {
        if (text[i] == '\'') {
            while (text.at(++i) != '\'') bytes += text[i];
        } else if (!std::isspace(static_cast<unsigned char>(text[i]))) {
            bytes += static_cast<char>(std::stoi(std::string(text.substr(i++, 2)), nullptr, 16));
        }
    }
    return bytes;
}

inline std::vector<std::uint8_t> BytesFromHex(std::string_view text) {
    const std::string bytes = FromHex(text);
    return {bytes.begin(), bytes.end()};
}

}  // namespace NmTesting
