// Simulated Intel graphics for tests: hardware sessions of the Media SDK that really decode, into system memory or into
// the textures of the caller's allocator.
//
// It is as strict as a real session. A coded picture keeps the frame that it was submitted with, and comes out later if
// the stream has B pictures. Its pixels are there only after SyncOperation, and the frame stays locked as a reference
// for the next one. Video memory needs an allocator and a device, which can be set once. Every function of
// SmMediaSdkRuntime is counted under its own name and can be made to fail; the two that close something do so even
// then. Thread-safe.
#pragma once

#include <cstdint>

#include "Platform/Testing/CallScript.h"

namespace NmPlatform {

class CmTestIntel {
public:
    // Takes the place of the dispatcher for the rest of the process. The adapter is one of the first four.
    static CmTestIntel& Install(std::int32_t adapter);

    CmCallScript& Calls();
    std::int64_t GetSessionCount() const;
};

}  // namespace NmPlatform
