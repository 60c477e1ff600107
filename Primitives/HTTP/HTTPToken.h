// The tokens that the parser produces. Each keeps the string as it was received, along with its parsed value.
//
// These are value types. Nothing throws.
#pragma once

#include <cstdint>
#include <string>

namespace NmHTTP {

struct SmToken {
    virtual ~SmToken() = default;
    operator const std::string&() const { return text; }

    std::string text;
};

struct SmHTTPVersion : SmToken {
    // Also sets the version numbers that the string contains.
    void Set(const std::string& newText);

    std::uint32_t majorVersion = 0, minorVersion = 0;
};

struct SmStatusCode : SmToken {
    // Also sets the number, which is 0 if the string is not a number.
    void Set(const std::string& newText);

    std::uint32_t statusCode = 0;
};

// The text is "name: value", with each run of whitespace in the value replaced by one space.
struct SmMessageHeader : SmToken {
    std::string name, value;
};

struct SmChunkSize : SmToken {
    std::uint64_t chunkSize = 0;
};

}  // namespace NmHTTP
