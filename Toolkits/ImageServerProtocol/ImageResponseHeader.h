// The values in the header block of an image response (doc/image-server-protocol.md).
//
// The functions are thread-safe. Nothing throws.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace NmImageServer {

// The strings point into the block. A number that is missing or unreadable is -1.
struct SmImageResponseHeader {
    std::uint32_t requestId;
    std::int64_t previousTime, currentTime, nextTime;
    double motionLevel;  // never negative
    std::int64_t contentLength;
    std::string_view sequenceId, motionFlags, signatures, contentType, privacyMask;
};

// A key counts wherever it first occurs, even inside another line. Its value ends at the next carriage return.
SmImageResponseHeader ParseImageResponseHeader(std::string_view block);

enum class SmContentKind { Unknown, Jpeg, GenericByteData, OctetStream, Signature, Multipart };

SmContentKind GetContentKind(std::string_view type, std::string_view subtype);

// Reads a decimal number after optional white space and ignores the text that follows it.
std::int64_t ReadLeadingInteger(std::string_view text, std::int64_t otherwise);

}  // namespace NmImageServer
