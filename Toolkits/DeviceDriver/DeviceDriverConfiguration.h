// The settings of the device-driver source. See doc/toolkits/device-driver.md.
#pragma once

#include <cstdint>
#include <string>

#include "DeviceInterface/Object/DeviceDriverObject.h"

namespace NmToolkit {

struct SmDeviceDriverConfiguration {
    // Throws ImInvalidArgumentError for a missing setting or an unknown media type, and ImConfigurationError otherwise.
    static SmDeviceDriverConfiguration Read(const std::string& description);

    std::string driverFile;
    std::string deviceAddress;
    std::uint16_t httpPort = 80;
    std::uint16_t ftpPort = 21;
    std::string userName, password;
    NmDeviceInterface::SmStreamId stream;
    std::string streamIndexUpdateKey;
    std::string featureSet = "100000111101111110110";
    std::string invalidationUpdateKey, invalidationValue;
};

}  // namespace NmToolkit
