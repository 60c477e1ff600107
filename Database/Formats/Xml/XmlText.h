// Which bytes XML 1.0 can carry in a UTF-8 file, and how they are escaped.
#pragma once

#include <cstddef>
#include <string>
#include <string_view>

namespace NmDatabase::NmXml {

// Returns the length of the character at the start of `text`, which must not be empty. Returns 0 for broken UTF-8 and
// for the characters that production 2 (Char) of XML 1.0 excludes.
std::size_t GetCharacterLength(std::string_view text);

// Replaces each byte that XML cannot carry by a blank.
std::string BlankForbiddenBytes(std::string text);

// Returns the predefined entity for one of the five special characters, and an empty string for any other.
constexpr std::string_view GetEntity(char character) {
    switch (character) {
        case '"':
            return "&quot;";
        case '&':
            return "&amp;";
        case '\'':
            return "&apos;";
        case '<':
            return "&lt;";
        case '>':
            return "&gt;";
        default:
            return {};
    }
}

}  // namespace NmDatabase::NmXml
