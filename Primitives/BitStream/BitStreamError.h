// The error of the bit writer and the memory streams.
#pragma once

#include "Primitives/Error/Error.h"

namespace NmBitStream {

// Codes: 0 the stream mode is not supported, 1 no output or input has been set, 2 more bits than the value has.
class CmBitStreamError : public NmError::CmCodedError<CmBitStreamError> {
    using CmCodedError::CmCodedError;
};

}  // namespace NmBitStream
