// Simulated NVIDIA cards for tests. They really decode, with the video engine.
//
//     CmTestNvidia& nvidia = CmTestNvidia::Install({{.busId = "0000:01:00.0"}});
//     nvidia.Calls().Fail("CreateDecoder", SmCudaStatus::Unknown);
//
// They are as strict as a driver. A call without its card's context, a handle of another card, too few decode surfaces,
// a picture that is mapped twice, a wrong pitch and an access outside an allocation all fail. Work on a stream is done
// only when the stream is synchronized, so a missing synchronization gives wrong pixels.
//
// Every function of the three interfaces is counted under its own name and can be made to fail. A function that
// releases something does so even if it is told to fail. Thread-safe.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "Platform/Nvidia/NvidiaDrivers.h"
#include "Platform/Testing/CallScript.h"

namespace NmPlatform {

struct SmTestCardLoad {
    std::uint32_t decoder = 0;     // In percent.
    std::vector<double> gpu = {};  // The samples of the last second, in percent.
    std::uint64_t usedMemory = 0;  // In MiB.
};

struct SmTestCard {
    std::string busId;
    std::string name = "Test card";
    SmAdapterLuid luid = {};  // The card's graphics adapter.
    std::int32_t computeMajor = 6;
    std::uint32_t longestSide = 4096;
    std::uint64_t memory = 4096;  // In MiB.
    bool registersTextures = true;
    SmTestCardLoad load = {};
};

class CmTestNvidia {
public:
    // Once in a process, before the library first looks for cards.
    static CmTestNvidia& Install(std::vector<SmTestCard> cards);

    CmCallScript& Calls();
    void SetLoad(std::size_t card, const SmTestCardLoad& load);

    // Names what has not been released, including contexts on the calling thread. Decoders are counted apart, because
    // the library pools them.
    std::string DescribeWhatIsAlive();
    std::size_t GetDecoderCount();
};

}  // namespace NmPlatform
