#include "Database/Formats/Xml/XmlText.h"

#include <unicode/utf8.h>

#include <algorithm>
#include <cstdint>

namespace NmDatabase::NmXml {

std::size_t GetCharacterLength(std::string_view text) {
    const auto* bytes = reinterpret_cast<const std::uint8_t*>(text.data());
    const auto available = static_cast<std::int32_t>(std::min<std::size_t>(text.size(), U8_MAX_LENGTH));
    std::int32_t length = 0;
    UChar32 character = 0;
    U8_NEXT(bytes, length, available, character);  // The result is negative for broken UTF-8 and for surrogates.
    const bool allowed = character >= ' ' ? character != 0xFFFE && character != 0xFFFF
                                          : character == '\t' || character == '\n' || character == '\r';
    return allowed ? static_cast<std::size_t>(length) : 0;
}

std::string BlankForbiddenBytes(std::string text) {
    for (std::size_t at = 0; at < text.size();) {
        const std::size_t length = GetCharacterLength(std::string_view(text).substr(at));
        if (length == 0) text[at] = ' ';
        at += std::max<std::size_t>(length, 1);
    }
    return text;
}

}  // namespace NmDatabase::NmXml
