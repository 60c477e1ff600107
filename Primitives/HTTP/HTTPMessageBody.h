// A message body of known length. Used again, it keeps a buffer that is large enough.
//
// Threads: one at a time per object. Failures: CmHTTPError codes 7 (Send) and 8 (Receive).
#pragma once

#include <cstddef>
#include <cstdint>

#include "Primitives/Common/Streams.h"
#include "Primitives/HTTP/HTTPBuffer.h"

namespace NmHTTP {

class CmHTTPMessageBody : public CmHTTPBuffer {
public:
    // Exactly length octets. After a failure the body is as long as what arrived.
    void Receive(CmHTTPParser& parser, std::size_t length);
    // Flushes the stream first, whose error then passes unchanged.
    void Send(NmCommon::ImOutputStream& stream) const;
    // An owned buffer must come from new[]. True when the body does not own it.
    bool SetData(std::size_t length, std::size_t capacity, std::uint8_t* data, bool takeOwnership);
};

}  // namespace NmHTTP
