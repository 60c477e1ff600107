// One stream's record with the load balancer. The stream's decoder owns it and uses it from one thread.
#pragma once

#include <cstdint>
#include <string>

#include "MediaProcessing/HardwareInformation/DecodingDevice.h"

namespace NmDecodingHardwareLoadBalancer {

enum class SmDecoderKind : std::uint32_t { None = 0, Software = 1, Intel = 2, Nvidia = 3 };

struct SmLoadBalancingInfo {
    // Set by the decoder. It may update the picture size at every key frame.
    SmDecoderKind decoderKind = SmDecoderKind::None;
    NmHardwareInformation::SmDecodingCodec codec = NmHardwareInformation::SmDecodingCodec::H264;
    std::uint64_t width = 0, height = 0;
    std::int32_t configurationValue = -1;  // The balancer does not read it.

    // Set by the balancer.
    std::string deviceId;
    std::int32_t adapterIndex = NmHardwareInformation::NoAdapter;
    bool registered = false;         // The stream is counted on a device.
    bool pinned = false;             // Its configuration names one implementation, so it is never told to move.
    std::uint32_t countedWidth = 0;  // What it added to the Intel device's total width.
};

}  // namespace NmDecodingHardwareLoadBalancer
