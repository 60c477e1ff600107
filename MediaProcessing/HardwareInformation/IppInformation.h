// The processor as a decoding device: it takes H.264 and JPEG of any size.
//
// Not thread-safe: the load balancer calls it under its lock.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "MediaProcessing/HardwareInformation/CpuUtilizationRetriever.h"
#include "MediaProcessing/HardwareInformation/DecodingDevice.h"

namespace NmHardwareInformation {

class CmIppInformation {
public:
    explicit CmIppInformation(const ImCpuUtilization& cpu) : mCpu(cpu) {}

    void Initialize();

    // Returns false, and fills nothing, if the device cannot decode the request.
    bool GetSuitableDevice(const SmDecodingRequest& request, std::string& id, SmIppDeviceLoad& load) const;
    // A change of -1 removes a decoder; any other value adds one.
    void ChangeDecoderCount(std::int32_t change) { mDevice.Load.DecoderCount += change == -1 ? -1 : 1; }

    std::string GetId() const { return mDevice.Id; }
    std::vector<SmCodecCapability> GetSupportedCodecs() const { return mDevice.SupportedCodecs; }

private:
    const ImCpuUtilization& mCpu;
    SmIppDecodingDevice mDevice;
};

}  // namespace NmHardwareInformation
