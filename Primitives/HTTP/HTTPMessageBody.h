// A message body of known length. When it is reused, it keeps its buffer if that is large enough.
//
// Threads: not thread-safe. Failures: CmHTTPError (SendBody, ReceiveBody).
#pragma once

#include <cstddef>
#include <cstdint>

#include "Primitives/Common/Streams.h"
#include "Primitives/HTTP/HTTPBuffer.h"

namespace NmHTTP {

class CmHTTPMessageBody : public CmHTTPBuffer {
public:
    // Receives exactly length bytes. After a failure, the length is the number of bytes received.
    void Receive(CmHTTPParser& parser, std::size_t length);
    // Flushes the stream first. An error from that flush propagates unchanged.
    void Send(NmCommon::ImOutputStream& stream) const;
    // An owned buffer must come from new[]. Returns true if the body does not own the buffer.
    bool SetData(std::size_t length, std::size_t capacity, std::uint8_t* data, bool takeOwnership);
};

}  // namespace NmHTTP
