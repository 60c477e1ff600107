// What every operation of this module throws; what failed beneath it is nested.
//
//  0 the parser: malformed or oversized input, no stream
//  1 sending a request line      5 sending headers      9 sending a chunk
//  2 receiving a request line    6 receiving headers   10 receiving a chunk
//  3 sending a status line       7 sending a body      12 receiving a chunked body
//  4 receiving a status line     8 receiving a body    18 moving to the next part of a multipart body
//                                                      20 receiving or skipping the data of such a part
#pragma once

#include "Primitives/Error/Error.h"

namespace NmHTTP {

class CmHTTPError : public NmError::CmCodedError<CmHTTPError> {
    using CmCodedError::CmCodedError;
};

}  // namespace NmHTTP
