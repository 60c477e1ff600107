// Support for code that calls the performance primitives: their status codes as errors, their one-time initialization,
// and the floating-point rounding mode.
//
// Thread-safe. A rounding guard affects only the thread that created it.
#pragma once

#include <cstdint>
#include <string>

#include "Primitives/Error/Error.h"

// The result of a primitive: 0 is success, a negative value is an error, and a positive value is a warning.
using IppStatus = std::int32_t;

namespace NmIPP {

// Returns the text, followed by ": " and a description of the status.
std::string FormatIPPStatus(const char* text, IppStatus status);

// A CmIntegrityError (OutOfRange) that also carries the status. Clone returns a plain CmIntegrityError.
class CmIPPError : public NmError::CmIntegrityError {
public:
    CmIPPError(const std::string& location, const std::string& message, IppStatus status)
        : CmGenericError(location, message, NmError::CmIntegrityErrorCode::OutOfRange), mStatus(status) {}
    IppStatus GetStatus() const { return mStatus; }

private:
    IppStatus mStatus;
};

// Does nothing for success. Throws std::bad_alloc if memory ran out, and CmIPPError for any other error or warning.
void ThrowIPPStatus(IppStatus status);

}  // namespace NmIPP

// Detects the processor's features once, when the library is loaded.
class CmAutoInitializeIPP {
public:
    // Only the first call has an effect. Throws CmIntegrityError (Unexpected) if the processor is not supported.
    CmAutoInitializeIPP();
    static void EnsureInitialized();
    static bool InitializeIPP();
};

// Sets the rounding mode for its lifetime. Compile code that uses it with -frounding-math, or the compiler may move
// arithmetic out of the guarded scope.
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
