// What all callers of the NVIDIA drivers share: access to the drivers, error texts, retries and owned handles.
//
// Thread-safe. Everything here requires that NmPlatform::GetNvidiaDrivers returns drivers.
#pragma once

#include <functional>
#include <string>
#include <utility>

#include "Platform/Nvidia/NvidiaDrivers.h"

namespace NmMediaProcessing {

using NmPlatform::SmCardRows;
using NmPlatform::SmCudaStatus;
using NmPlatform::SmCudaStream;
using NmPlatform::SmNvmlStatus;

inline NmPlatform::ImNvidiaCards& Nvml() { return NmPlatform::GetNvidiaDrivers()->cards; }
inline NmPlatform::ImCudaDriver& Cuda() { return NmPlatform::GetNvidiaDrivers()->cuda; }
inline NmPlatform::ImNvdecDriver& Nvdec() { return NmPlatform::GetNvidiaDrivers()->nvdec; }

std::string ToText(SmCudaStatus status);
// The driver's description of the status.
std::string DescribeCudaStatus(SmCudaStatus status);
// These return "Error: ", the status, its description and the message.
std::string GetCudaDriverErrorText(const std::string& message, SmCudaStatus status);
std::string GetNvmlErrorText(const std::string& message, SmNvmlStatus status);

// These throw NmError::CmIntegrityError (OutOfRange) with the text above unless the status is Success.
void RequireSuccess(SmCudaStatus status, const std::string& location, const char* message);
void RequireSuccess(SmNvmlStatus status, const std::string& location, const char* message);

// Repeats the call for about a second while the card is out of memory. The name appears in the debug output.
SmCudaStatus RetryWhileOutOfMemory(const char* name, const std::function<SmCudaStatus()>& call);
// Writes a debug line that begins with the ID of the thread.
void WriteThreadLine(const std::string& text);

// Owns a driver's handle, whose value-initialized form means none.
template <class Handle, void (*Release)(Handle)>
class CmOwnedHandle {
public:
    CmOwnedHandle() = default;
    CmOwnedHandle(const CmOwnedHandle&) = delete;
    CmOwnedHandle& operator=(const CmOwnedHandle&) = delete;
    ~CmOwnedHandle() { Reset(); }

    void Reset(Handle handle = {}) {
        if (const Handle previous = std::exchange(mHandle, handle); previous != Handle{}) Release(previous);
    }
    Handle Get() const { return mHandle; }
    explicit operator bool() const { return mHandle != Handle{}; }

private:
    Handle mHandle{};
};

}  // namespace NmMediaProcessing
