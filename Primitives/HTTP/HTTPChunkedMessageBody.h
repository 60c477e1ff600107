// The chunked transfer coding: single chunks, for streams that go on, and whole bodies.
//
// Threads: one at a time per object. Failures: CmHTTPError codes 9 (sending a chunk), 10 (receiving one) and 12
// (receiving a body).
#pragma once

#include <cstddef>
#include <cstdint>
#include <list>

#include "Primitives/Common/Streams.h"
#include "Primitives/HTTP/HTTPBuffer.h"

namespace NmHTTP {

// The chunk of length 0 is the last one. It ends with its size line: the headers that follow it, or the empty line in
// their place, are read and written as CmHTTPMessageHeaders.
class CmHTTPChunk : public CmHTTPBuffer {
public:
    // After a failure the chunk is as long as what arrived.
    void Receive(CmHTTPParser& parser);
    void Send(NmCommon::ImOutputStream& stream) const;
    // An owned buffer must come from new[].
    void SetData(std::size_t length, std::size_t capacity, std::uint8_t* data, bool takeOwnership);
};

class CmHTTPChunkedMessageBody {
public:
    void Receive(CmHTTPParser& parser);

    // The last one, of length 0, included. Buffers may be taken out of them.
    const std::list<CmHTTPChunk>& GetChunks() const { return mChunks; }
    std::list<CmHTTPChunk>& GetChunks() { return mChunks; }
    const std::list<SmMessageHeader>& GetTrailerHeaders() const { return mTrailerHeaders; }

private:
    std::list<CmHTTPChunk> mChunks;
    std::list<SmMessageHeader> mTrailerHeaders;
};

}  // namespace NmHTTP
