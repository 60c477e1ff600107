// A failure of the database server's life cycle. A plain value.
#pragma once

#include <cstdint>

#include "Primitives/Error/Error.h"

namespace NmDatabase {

class CmServerError : public NmError::CmCodedError<CmServerError> {
public:
    enum SmCode : std::uint32_t { Configuration = 0, Start = 1, Stop = 2, WrongState = 3 };
    using CmCodedError::CmCodedError;
};

}  // namespace NmDatabase
