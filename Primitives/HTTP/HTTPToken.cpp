/*
 * Extracts the numbers from a token's text with std::from_chars, which reports bad input without
 * throwing.
 */
#include "Primitives/HTTP/HTTPToken.h"

#include <charconv>

namespace NmHTTP {

void SmHTTPVersion::Set(const std::string& newText) {
    text = newText;
    // On bad input, std::from_chars leaves the number unchanged, so an old one would survive
    // without this.
    majorVersion = minorVersion = 0;
    const char* const end = text.data() + text.size();
    const auto [point, error] = std::from_chars(text.data() + text.find('/') + 1, end, majorVersion);
    if (error == std::errc() && point != end) std::from_chars(point + 1, end, minorVersion);
}

void SmStatusCode::Set(const std::string& newText) {
    text = newText;
    statusCode = 0;
    std::from_chars(text.data(), text.data() + text.size(), statusCode);
}

}  // namespace NmHTTP
