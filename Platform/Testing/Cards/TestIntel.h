// Simulated Intel graphics for tests: hardware sessions of the Media SDK that really decode, into system memory or into
// the textures of the caller's allocator.
//
// Like a real session, it keeps a frame locked after it has delivered it, and refuses video memory unless it has been
// given an allocator and a device. Every function of SmMediaSdkRuntime is counted under its own name and can be made to
// fail; the two that close something do so even then. Thread-safe.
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
