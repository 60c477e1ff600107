// The error that the bit reader and the H.264 and H.265 parsers throw for data that they cannot read.
#pragma once

#include <cstdint>

#include "MediaProcessing/Error/MediaProcessingError.h"

namespace NmMediaProcessing {

struct CmVideoParserErrorCode {
    enum : std::uint32_t {
        IllegalValue = 1,  // A field is out of range, or refers to an unknown parameter set.
        UnitTooShort = 3,  // Also used for a missing start code.
        GolombCodeTooLong = 4,
        IllegalUnitOrder = 5,
        EndOfData = 6,  // The data source has no byte at the requested position.
        UnsupportedFeature = 7
    };
};
using CmVideoParserError = NmError::CmGenericError<CmVideoParserErrorCode, CmMediaProcessingError>;

}  // namespace NmMediaProcessing
