// The headers of a message, in the order received or added. Names may occur more than once; look-ups ignore case and
// answer the first. Who serves others must refuse messages whose framing headers contradict each other.
//
// Threads: one at a time per object. Failures: CmHTTPError codes 5 (Send) and 6 (Receive).
#pragma once

#include <cstdint>
#include <list>
#include <string>

#include "Primitives/Common/Streams.h"
#include "Primitives/HTTP/HTTPParser.h"

namespace NmHTTP {

// Replaces the list by the headers read, up to and including the empty line. Throws code 0.
void ReceiveHeaderBlock(CmHTTPParser& parser, std::list<SmMessageHeader>& headers);

class CmHTTPMessageHeaders {
public:
    // Both include the empty line that ends the headers. After a failure what was read so far is there.
    void Receive(CmHTTPParser& parser);
    void Send(NmCommon::ImOutputStream& stream) const;

    void Add(const std::string& name, const std::string& value);
    const std::list<SmMessageHeader>& GetHeaders() const { return mHeaders; }
    // The value; null when there is no such header.
    const std::string* Find(const std::string& name) const;
    // Empty when there is no such header.
    std::string GetValue(const std::string& name) const;
    // The number that "Content-Length" begins with, held within the range of 32 bits with sign; 0 without one.
    std::int64_t GetContentLength() const;

private:
    std::list<SmMessageHeader> mHeaders;
};

}  // namespace NmHTTP
