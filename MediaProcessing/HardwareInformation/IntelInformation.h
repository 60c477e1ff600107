// The Intel graphics as a decoding device: its capabilities and the streams placed on it.
//
// H.265 is offered even without hardware, because the same decoder also runs in software.
//
// Not thread-safe: the load balancer calls it under its lock.
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <vector>

#include "MediaProcessing/HardwareInformation/DecodingDevice.h"

namespace NmHardwareInformation {

// Returns whether a hardware decoder can be created. An NmError::CmError counts as false.
using IntelProbe = std::function<bool()>;

class CmIntelInformation {
public:
    // An empty probe means that there is no hardware.
    void Initialize(const IntelProbe& probe);

    // Returns false, and fills nothing, if the device cannot decode the request.
    bool GetSuitableDevice(const SmDecodingRequest& request, std::string& id, SmIntelDeviceLoad& load) const;
    bool IsHardwareAvailable() const { return mHardwareAvailable; }

    void IncreaseTotalWidth(std::uint32_t width) { mDevice.Load.TotalWidth += width; }
    // Throws NmError::CmIntegrityError if the width exceeds the total.
    void DecreaseTotalWidth(std::uint32_t width);
    // A change of -1 removes a decoder; any other value adds one.
    void ChangeDecoderCount(std::int32_t change) { mDevice.Load.DecoderCount += change == -1 ? -1 : 1; }

    std::string GetName() const { return mDevice.Name; }
    std::string GetId() const { return mDevice.Id; }
    std::vector<SmCodecCapability> GetSupportedCodecs() const { return mDevice.SupportedCodecs; }
    const SmIntelDecodingDevice& GetDevice() const { return mDevice; }

private:
    SmIntelDecodingDevice mDevice;
    bool mHardwareAvailable = false;
};

}  // namespace NmHardwareInformation
