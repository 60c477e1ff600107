// What all parts of a message share when they are sent.
//
// Threads: any. Failures: CmHTTPError code 0, which each part nests in its own; errors of the stream pass unchanged.
#pragma once

#include <cstddef>
#include <string>

#include "Primitives/Common/Streams.h"

namespace NmHTTP {

// Writes all, however little the stream takes at a time.
void SendAll(NmCommon::ImOutputStream& stream, const void* data, std::size_t size);
inline void SendAll(NmCommon::ImOutputStream& stream, const std::string& text) {
    SendAll(stream, text.data(), text.size());
}

// Texts from outside must not add lines to the message: these refuse a text with a line end or a zero octet. A header's
// value may be folded: its line ends must be followed by white space.
void CheckLineText(const std::string& text);
void CheckFoldedText(const std::string& text);

}  // namespace NmHTTP
