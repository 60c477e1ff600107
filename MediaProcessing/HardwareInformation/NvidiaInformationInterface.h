// What the load balancer needs to know about the NVIDIA cards. The module of the NVIDIA decoder implements it.
//
// Threads: the balancer calls it under its own lock; an implementation guards what its sampling thread writes.
#pragma once

#include <chrono>
#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "MediaProcessing/HardwareInformation/DecodingDevice.h"

namespace NmHardwareInformation {

class ImNvidiaInformation {
public:
    virtual ~ImNvidiaInformation() = default;

    // Sets the time over which utilisation is averaged.
    virtual void SetSamplingWindow(std::chrono::milliseconds window) = 0;
    // Finds the cards and starts sampling. The calls below are made only if IsAvailable returns true afterwards.
    virtual void Start() = 0;
    virtual bool IsAvailable() const = 0;

    virtual std::vector<std::string> GetDeviceIds() const = 0;
    // Returns null for an unknown id.
    virtual std::shared_ptr<SmNvidiaDecodingDevice> GetDevice(const std::string& id) const = 0;
    // Returns "Unknown" for an unknown id.
    virtual std::string GetDeviceName(const std::string& id) const = 0;
    // In MiB.
    virtual std::uint32_t GetMemoryTotal(const std::string& id) const = 0;
    // Returns the current load of every card that can decode the request, by id.
    virtual std::map<std::string, SmNvidiaDeviceLoad> GetSuitableDevices(const SmDecodingRequest& request) const = 0;
    // A change of -1 removes a decoder; any other value adds one.
    virtual void ChangeDecoderCount(const std::string& id, std::int32_t change) = 0;
};

}  // namespace NmHardwareInformation
