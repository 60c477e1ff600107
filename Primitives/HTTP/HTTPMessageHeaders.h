// The headers of a message, in the order in which they were received or added. A name may occur more than once; lookups
// ignore case and return the first match. A server must itself reject messages with contradictory framing headers.
//
// Threads: not thread-safe. Failures: CmHTTPError (SendHeaders, ReceiveHeaders).
#pragma once

#include <cstdint>
#include <list>
#include <string>

#include "Primitives/Common/Streams.h"
#include "Primitives/HTTP/HTTPParser.h"

namespace NmHTTP {

// Reads headers up to and including the empty line, and replaces the list with them. Throws CmHTTPError (Parse).
void ReceiveHeaderBlock(CmHTTPParser& parser, std::list<SmMessageHeader>& headers);

class CmHTTPMessageHeaders {
public:
    // Receive and Send both include the empty line that ends the headers. If Receive fails, the headers read so far are
    // kept.
    void Receive(CmHTTPParser& parser);
    void Send(NmCommon::ImOutputStream& stream) const;

    void Add(const std::string& name, const std::string& value);
    const std::list<SmMessageHeader>& GetHeaders() const { return mHeaders; }
    // Returns the value, or null if there is no such header.
    const std::string* Find(const std::string& name) const;
    // Returns an empty string if there is no such header.
    std::string GetValue(const std::string& name) const;
    // Returns the number at the start of "Content-Length", clamped to the signed 32-bit range, or 0 if there is none.
    std::int64_t GetContentLength() const;

private:
    std::list<SmMessageHeader> mHeaders;
};

}  // namespace NmHTTP
