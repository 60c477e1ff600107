// The chunked transfer coding, as single chunks for open-ended streams and as whole bodies.
//
// Threads: not thread-safe. Failures: CmHTTPError (SendChunk, ReceiveChunk, ReceiveChunkedBody).
#pragma once

#include <cstddef>
#include <cstdint>
#include <list>

#include "Primitives/Common/Streams.h"
#include "Primitives/HTTP/HTTPBuffer.h"

namespace NmHTTP {

// A chunk of length 0 is the last one and ends with its size line. Use CmHTTPMessageHeaders to read or write the
// trailer that follows it, even if that is only an empty line.
class CmHTTPChunk : public CmHTTPBuffer {
public:
    // After a failure, the length is the number of bytes received.
    void Receive(CmHTTPParser& parser);
    void Send(NmCommon::ImOutputStream& stream) const;
    // An owned buffer must come from new[].
    void SetData(std::size_t length, std::size_t capacity, std::uint8_t* data, bool takeOwnership);
};

class CmHTTPChunkedMessageBody {
public:
    void Receive(CmHTTPParser& parser);

    // The list includes the final chunk of length 0. Callers may take ownership of the chunks' buffers.
    const std::list<CmHTTPChunk>& GetChunks() const { return mChunks; }
    std::list<CmHTTPChunk>& GetChunks() { return mChunks; }
    const std::list<SmMessageHeader>& GetTrailerHeaders() const { return mTrailerHeaders; }

private:
    std::list<CmHTTPChunk> mChunks;
    std::list<SmMessageHeader> mTrailerHeaders;
};

}  // namespace NmHTTP
