// Base64 with the standard alphabet and padding (RFC 4648, section 4), without line breaks.
//
// Decoding skips white space and line ends. Texts may hold passwords and keys, so no error shows them.
//
// Threads: any. Failures: Decode throws NmError::CmError for a text that is not Base64.
#pragma once

#include <cstdint>
#include <string>

namespace NmCommon {

class CmBase64 {
public:
    virtual ~CmBase64() = default;

    static std::string Encode(const std::string& data);
    static std::string Decode(const std::string& text);

    // Both answer a buffer that the caller frees with delete[]; a zero byte follows what it holds.
    static char* DoEncode(const std::uint8_t* data, std::uint32_t length);
    // length: the characters of the text, then the bytes decoded.
    static std::uint8_t* DoDecode(const char* text, std::uint32_t& length);
};

}  // namespace NmCommon
