// Finds the machine's NVIDIA cards, once in a process, and creates a CUDA context for each.
//
// A card's ID is its PCI bus ID. Thread-safe. Only the first Initialize does anything, even if it fails; it throws
// NmError::CmIntegrityError, and the list then stays as far as it was built.
#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "MediaProcessing/HardwareInformation/DecodingDevice.h"

namespace NmHardwareInformation {

class CmNvidiaInitialization {
public:
    static void Initialize();

    static std::uint32_t GetNumberOfDevices();
    // Both return null if there is no such card. The position is one in the order of the IDs.
    static std::shared_ptr<SmNvidiaHardwareDevice> GetHardwareDeviceById(const std::string& id);
    static std::shared_ptr<SmNvidiaHardwareDevice> GetHardwareDeviceByIndex(std::int32_t position, std::string& id);
};

}  // namespace NmHardwareInformation
