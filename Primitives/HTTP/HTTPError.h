// The error that every operation of this module throws. The underlying failure is its nested error.
#pragma once

#include "Primitives/Error/Error.h"

namespace NmHTTP {

class CmHTTPError : public NmError::CmCodedError<CmHTTPError> {
public:
    enum SmCode : std::uint32_t {
        Parse = 0,  // The input is malformed or too large, or there is no stream.
        SendRequestLine = 1,
        ReceiveRequestLine = 2,
        SendStatusLine = 3,
        ReceiveStatusLine = 4,
        SendHeaders = 5,
        ReceiveHeaders = 6,
        SendBody = 7,
        ReceiveBody = 8,
        SendChunk = 9,
        ReceiveChunk = 10,
        ReceiveChunkedBody = 12,
        NextBodyPart = 18,
        ReceiveBodyPart = 20,  // Also skipping the data of a part.
    };
    using CmCodedError::CmCodedError;
};

}  // namespace NmHTTP
