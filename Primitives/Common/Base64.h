// Base64 with the standard alphabet and padding (RFC 4648, section 4), without line breaks.
//
// Decoding skips whitespace and line breaks. The input may contain passwords or keys, so error messages never quote it.
//
// Thread-safe. Decode throws NmError::CmError if the string is not valid Base64.
#pragma once

#include <cstdint>
#include <string>

namespace NmCommon {

class CmBase64 {
public:
    virtual ~CmBase64() = default;

    static std::string Encode(const std::string& data);
    static std::string Decode(const std::string& text);

    // Both return a null-terminated buffer that the caller must free with delete[].
    static char* DoEncode(const std::uint8_t* data, std::uint32_t length);
    // On entry, length is the number of characters. On return, it is the number of decoded bytes.
    static std::uint8_t* DoDecode(const char* text, std::uint32_t& length);
};

}  // namespace NmCommon
