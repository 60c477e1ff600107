// What code around the performance primitives shares: their statuses as errors, their one-time set-up, and the rounding
// mode of the processor.
//
// Threads: any; a rounding guard belongs to the thread that made it. Failures: as each function says.
#pragma once

#include <cstdint>
#include <string>

#include "Primitives/Error/Error.h"

// What a primitive answers: 0 for success, below 0 an error, above 0 a warning.
using IppStatus = std::int32_t;

namespace NmIPP {

// The text, ": " and the status in words.
std::string FormatIPPStatus(const char* text, IppStatus status);

// The integrity error, code 2, with the status beside it. A clone is an integrity error without the status.
class CmIPPError : public NmError::CmIntegrityError {
public:
    CmIPPError(const std::string& location, const std::string& message, IppStatus status)
        : CmGenericError(location, message, NmError::CmIntegrityErrorCode::OutOfRange), mStatus(status) {}
    IppStatus GetStatus() const { return mStatus; }

private:
    IppStatus mStatus;
};

// Returns for success. Throws std::bad_alloc where memory ran out, else a CmIPPError, for warnings too.
void ThrowIPPStatus(IppStatus status);

}  // namespace NmIPP

// Finds out what the processor can do, once in the process, while the library loads.
class CmAutoInitializeIPP {
public:
    // Does nothing but the first time. Throws the integrity error, code 0, for a processor that is not supported.
    CmAutoInitializeIPP();
    static void EnsureInitialized();
    static bool InitializeIPP();
};

// Sets the rounding mode until it is destroyed. Sources that compute under a guard are compiled with -frounding-math,
// or the compiler moves their arithmetic out of it.
class FpuRoundingModeGuard {
public:
    enum SmRounding : std::uint32_t { ToNearest = 0, Down = 1, Up = 2, TowardZero = 3 };

    // A value that is not one of SmRounding leaves the mode unchanged.
    explicit FpuRoundingModeGuard(std::uint32_t rounding);
    ~FpuRoundingModeGuard();
    FpuRoundingModeGuard(const FpuRoundingModeGuard&) = delete;
    FpuRoundingModeGuard& operator=(const FpuRoundingModeGuard&) = delete;

private:
    int mSaved;
};
