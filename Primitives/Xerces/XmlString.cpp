/*
 * Converts text between UTF-8 and UTF-16, with a shortcut for pure ASCII. Both directions copy the
 * text unit by unit while OR-ing the units into one value. If that stays below 0x80 the copy is
 * the answer; otherwise it is discarded and the whole text is converted properly.
 */
#include "Primitives/Xerces/XmlString.h"

#include <unicode/ustring.h>

#include "Primitives/Common/TextEncoding.h"

namespace NmXerces {
namespace {

std::u16string ToUtf16(std::string_view text) {
    std::u16string result(text.size(), 0);  // UTF-8 never has fewer bytes than UTF-16 has units.
    char16_t all = 0;
    for (std::size_t i = 0; i < text.size(); ++i) all |= result[i] = static_cast<unsigned char>(text[i]);
    if (all < 0x80) return result;
    UErrorCode error = U_ZERO_ERROR;
    std::int32_t length = 0;
    u_strFromUTF8(result.data(), static_cast<std::int32_t>(result.size()), &length, text.data(),
                  static_cast<std::int32_t>(text.size()), &error);
    if (U_FAILURE(error)) return u"???";
    // "é" is the bytes C3 A9, so the buffer starts with two units and shrinks to one here.
    result.resize(static_cast<std::size_t>(length));
    return result;
}

}  // namespace

CmXmlString::CmXmlString(const std::string& utf8) : mUtf8(utf8), mOwned(ToUtf16(utf8)) {}
CmXmlString::CmXmlString(const char* utf8) : CmXmlString(std::string(utf8)) {}
// For null, mBorrowed stays null, so GetXmlCh() falls back to the empty mOwned.
CmXmlString::CmXmlString(const XMLCh* text) : mUtf8(ToUtf8(text)), mBorrowed(text) {}

std::string ToUtf8(const XMLCh* text) { return text == nullptr ? "" : ToUtf8(std::u16string_view(text)); }

std::string ToUtf8(std::u16string_view text) {
    std::string result(text.size(), 0);
    char16_t all = 0;
    for (std::size_t i = 0; i < text.size(); ++i) {
        all |= text[i];
        result[i] = static_cast<char>(text[i]);
    }
    return all < 0x80 ? result : NmCommon::Utf16ToUtf8(text);
}

}  // namespace NmXerces
