#include "Primitives/IPP/IPP.h"

#include <hwy/targets.h>

#include <atomic>
#include <cfenv>
#include <new>

namespace NmIPP {
namespace {

constexpr IppStatus NoMemory = -4, AllocationFailed = -9;

struct SmStatusText {
    IppStatus status;
    const char* text;
};
constexpr SmStatusText statusTexts[] = {
    {0, "No error"},
    {NoMemory, "Not enough memory for the operation"},
    {-6, "Wrong size of the data or the region"},
    {-8, "Null pointer"},
    {AllocationFailed, "Memory allocation failed"},
    {-14, "Wrong step from row to row"},
    {-21, "Wrong axis to mirror about"},
    {-22, "Unknown way to interpolate"},
    {-50, "Wrong type of alpha composition"},
};

const char* TextOf(IppStatus status) {
    for (const SmStatusText& each : statusTexts)
        if (each.status == status) return each.text;
    return status > 0 ? "Unknown warning" : "Unknown error";
}

}  // namespace

std::string FormatIPPStatus(const char* text, IppStatus status) { return std::string(text) + ": " + TextOf(status); }

void ThrowIPPStatus(IppStatus status) {
    if (status == 0) return;
    if (status == NoMemory || status == AllocationFailed) throw std::bad_alloc();
    NM_THROW(CmIPPError, FormatIPPStatus("Integrated Performance Primitives (IPP) error", status), status);
}

}  // namespace NmIPP

static constinit std::atomic<bool> initialised{false};
static const CmAutoInitializeIPP initialiseAtLoad;

CmAutoInitializeIPP::CmAutoInitializeIPP() {
    // A failed attempt is not repeated.
    if (!initialised.exchange(true) && !InitializeIPP())
        NM_THROW(NmError::CmIntegrityError, "Error detecting CPU type or detected type not supported!",
                 NmError::CmIntegrityErrorCode::Unexpected);
}

void CmAutoInitializeIPP::EnsureInitialized() {
    if (!initialised) CmAutoInitializeIPP();  // Many decoding threads call this, so avoid the write.
}

// The pixel kernels detect the processor themselves. This only checks the instruction set that the whole library is
// compiled for.
bool CmAutoInitializeIPP::InitializeIPP() { return (hwy::SupportedTargets() & HWY_STATIC_TARGET) != 0; }

FpuRoundingModeGuard::FpuRoundingModeGuard(std::uint32_t rounding) : mSaved(std::fegetround()) {
    constexpr int modes[] = {FE_TONEAREST, FE_DOWNWARD, FE_UPWARD, FE_TOWARDZERO};
    if (rounding < std::size(modes)) std::fesetround(modes[rounding]);
}

FpuRoundingModeGuard::~FpuRoundingModeGuard() { std::fesetround(mSaved); }
