// The entry point to the drivers of NVIDIA cards. Thread-safe.
#pragma once

#include "Platform/Nvidia/CudaDriver.h"
#include "Platform/Nvidia/NvdecDriver.h"
#include "Platform/Nvidia/NvidiaCards.h"

namespace NmPlatform {

struct SmNvidiaDrivers {
    ImNvidiaCards& cards;
    ImCudaDriver& cuda;
    ImNvdecDriver& nvdec;
};

// Returns null unless a test has installed drivers.
const SmNvidiaDrivers* GetNvidiaDrivers();

// For Platform/Testing. Call it before the library first looks for cards; the drivers must live until the process ends.
void InstallNvidiaDrivers(const SmNvidiaDrivers& drivers);

}  // namespace NmPlatform
