// The pieces that the parser cuts a message into: each keeps its text as received, and what the text means.
//
// Threads: plain values. Failures: none.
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
    // Sets the numbers too, as far as the text has any.
    void Set(const std::string& newText);

    std::uint32_t majorVersion = 0, minorVersion = 0;
};

struct SmStatusCode : SmToken {
    // Sets the number too; 0 for a text that is none.
    void Set(const std::string& newText);

    std::uint32_t statusCode = 0;
};

// The text is "name: value", with each run of white space within the value written as one space.
struct SmMessageHeader : SmToken {
    std::string name, value;
};

struct SmChunkSize : SmToken {
    std::uint64_t chunkSize = 0;
};

}  // namespace NmHTTP
