// A request could not be transferred, or the server has refused it. A plain value.
#pragma once

#include <cstdint>

#include "Primitives/Error/Error.h"

namespace NmDatabase {

class CmRequestError : public NmError::CmCodedError<CmRequestError> {
public:
    enum SmCode : std::uint32_t {
        Malformed = 0,  // Also for a packet that exceeds a limit.
        Send = 1,
        ServerStopping = 1,
        Receive = 2,
    };
    using CmCodedError::CmCodedError;
};

}  // namespace NmDatabase
