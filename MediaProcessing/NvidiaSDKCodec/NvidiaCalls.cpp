/*
 * Turns the status codes of the CUDA and NVML drivers into texts and exceptions, and repeats CUDA
 * calls that run out of card memory. The RequireSuccess overloads build their message with the
 * text functions, which ask the driver for a description. Callers that handle a failure themselves
 * can use the texts without the exception.
 */
#include "MediaProcessing/NvidiaSDKCodec/NvidiaCalls.h"

#include "Primitives/Error/Error.h"
#include "Primitives/Thread/DebugLine.h"
#include "Primitives/Thread/Thread.h"

namespace NmMediaProcessing {

using NmError::CmIntegrityError;
using NmError::CmIntegrityErrorCode;

std::string ToText(SmCudaStatus status) { return std::to_string(static_cast<std::int32_t>(status)); }

// The driver may have no text for a code; the fixed sentence then keeps the message complete.
std::string DescribeCudaStatus(SmCudaStatus status) {
    return Cuda().GetErrorText(status).value_or("CUDA error code not recognized.");
}

std::string GetCudaDriverErrorText(const std::string& message, SmCudaStatus status) {
    return "Error: " + ToText(status) + " " + DescribeCudaStatus(status) + " " + message;
}

std::string GetNvmlErrorText(const std::string& message, SmNvmlStatus status) {
    return "Error: " + std::to_string(static_cast<std::int32_t>(status)) + " " + Nvml().GetErrorText(status) + " " +
           message;
}

void RequireSuccess(SmCudaStatus status, const std::string& location, const char* message) {
    if (status != SmCudaStatus::Success)
        throw CmIntegrityError(location, GetCudaDriverErrorText(message, status), CmIntegrityErrorCode::OutOfRange);
}

void RequireSuccess(SmNvmlStatus status, const std::string& location, const char* message) {
    if (status != SmNvmlStatus::Success)
        throw CmIntegrityError(location, GetNvmlErrorText(message, status), CmIntegrityErrorCode::OutOfRange);
}

// Makes up to 20 calls with a pause of 50 ms after each that reports OutOfMemory, so the pauses
// add up to at most 1000 ms. Any other status, success or failure, is returned at once. The
// calling thread sleeps here, so a lock it holds stays held.
SmCudaStatus RetryWhileOutOfMemory(const char* name, const std::function<SmCudaStatus()>& call) {
    constexpr int attempts = 20;
    constexpr std::uint32_t pauseMilliseconds = 50;
    for (int attempt = 0; attempt < attempts; ++attempt) {
        if (const SmCudaStatus status = call(); status != SmCudaStatus::OutOfMemory) return status;
        WriteThreadLine(std::string(name) + " failed with memory allocation, retry in " +
                        std::to_string(pauseMilliseconds) + " ms. retry count: " + std::to_string(attempt));
        NmThread::CmThread::Sleep(pauseMilliseconds);
    }
    return SmCudaStatus::OutOfMemory;
}

void WriteThreadLine(const std::string& text) {
    NmThread::WriteDebugLine("TID: " + std::to_string(NmThread::CmThread::GetCurrentThreadId()) + " " + text);
}

}  // namespace NmMediaProcessing
