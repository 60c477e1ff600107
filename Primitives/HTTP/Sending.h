// Helpers for sending the parts of a message.
//
// Thread-safe. Failures: CmHTTPError (Parse), which the caller nests in its own error. Errors of the stream propagate
// unchanged.
#pragma once

#include <cstddef>
#include <string>

#include "Primitives/Common/Streams.h"

namespace NmHTTP {

// Writes all of the data, continuing after short writes.
void SendAll(NmCommon::ImOutputStream& stream, const void* data, std::size_t size);
inline void SendAll(NmCommon::ImOutputStream& stream, const std::string& text) {
    SendAll(stream, text.data(), text.size());
}

// These prevent header injection by rejecting strings that contain a line break or a NUL. A header value may be folded,
// so it may contain line breaks that are followed by whitespace.
void CheckLineText(const std::string& text);
void CheckFoldedText(const std::string& text);

}  // namespace NmHTTP
