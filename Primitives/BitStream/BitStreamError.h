// The error of the bit writer and the memory streams.
#pragma once

#include "Primitives/Error/Error.h"

namespace NmBitStream {

class CmBitStreamError : public NmError::CmCodedError<CmBitStreamError> {
public:
    enum SmCode : std::uint32_t {
        UnsupportedMode = 0,
        NoData = 1,       // No input or output has been set.
        TooManyBits = 2,  // More bits were requested than the value has.
    };
    using CmCodedError::CmCodedError;
};

}  // namespace NmBitStream
