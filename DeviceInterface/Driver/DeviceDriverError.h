// The error for everything that goes wrong between this library and a camera driver.
#pragma once

#include <cstdint>

#include "Primitives/Error/Error.h"

namespace NmDeviceInterface {

struct CmDeviceDriverErrorCode {
    enum : std::uint32_t {
        Load = 0,
        Unload = 1,
        NotLoaded = 3,
        ExportNotSupported = 4,
        UnsupportedInterface = 5,  // The driver offers neither way of waiting for data.
        MissingEvent = 6,          // A block was requested while no stream was open.
    };
};
using CmDeviceDriverError = NmError::CmGenericError<CmDeviceDriverErrorCode, NmError::CmError>;

}  // namespace NmDeviceInterface
