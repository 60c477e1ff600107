/*
 * Binds by pushing a card's context onto the calling thread's stack of CUDA contexts, and unbinds
 * by popping it. The guard looks at the current context first and pushes if it is not the wanted
 * one; its destructor pops through the manager. Guards on one thread must therefore end in the
 * reverse order of their construction, as local objects do.
 */
#include "MediaProcessing/NvidiaSDKCodec/NvidiaContextManager.h"

#include "MediaProcessing/NvidiaSDKCodec/NvidiaCalls.h"
#include "MediaProcessing/NvidiaSDKCodec/NvidiaInitialization.h"
#include "Primitives/Error/Error.h"

namespace NmMediaProcessing {

using NmHardwareInformation::CmNvidiaInitialization;

CmNvidiaContextManager::CmNvidiaContextManager() { CmNvidiaInitialization::Initialize(); }

CmNvidiaContextManager& CmNvidiaContextManager::GetInstance() {
    static CmNvidiaContextManager instance;
    return instance;
}

void CmNvidiaContextManager::BindThreadToContextOfSpecificDevice(const std::string& deviceId) const {
    const auto card = CmNvidiaInitialization::GetHardwareDeviceById(deviceId);
    if (!card)
        NM_THROW(NmError::CmIntegrityError,
                 "Device ID: " + deviceId +
                     " - Error binding thread to context of device! The specified device could not be found.",
                 NmError::CmIntegrityErrorCode::OutOfRange);
    RequireSuccess(Cuda().PushContext(card->CudaContext), NM_LOCATION,
                   "CUDA - Error binding thread to context of device! ");
}

void CmNvidiaContextManager::UnbindThreadFromContextOfSpecificDevice(const std::string& deviceId) const {
    const auto card = CmNvidiaInitialization::GetHardwareDeviceById(deviceId);
    if (!card) return;
    // If the driver cannot tell which context is current, trust the caller: otherwise the context would stay for good.
    void* current = nullptr;
    if (Cuda().GetCurrentContext(current) != SmCudaStatus::Success || current == card->CudaContext) Cuda().PopContext();
}

CmNvidiaContextChecker::CmNvidiaContextChecker(const std::string& deviceId) {
    if (deviceId.empty()) return;
    // Fetched before the first driver call below, because its constructor initializes the drivers.
    const CmNvidiaContextManager& manager = CmNvidiaContextManager::GetInstance();
    void* current = nullptr;
    if (const SmCudaStatus status = Cuda().GetCurrentContext(current); status != SmCudaStatus::Success)
        NM_THROW(NmError::CmSystemError,
                 GetCudaDriverErrorText("Error could not get current context to bind to current thread", status));
    const auto card = CmNvidiaInitialization::GetHardwareDeviceById(deviceId);
    // Nothing is pushed, so mBoundDevice stays empty and the destructor leaves the context to
    // whoever bound it. An unknown card gets past this line and makes the binding throw.
    if (card && card->CudaContext == current) return;
    // If the binding throws, the constructor has not finished and the destructor does not run, so
    // no context is popped that was not pushed.
    mBoundDevice = deviceId;
    manager.BindThreadToContextOfSpecificDevice(deviceId);
}

CmNvidiaContextChecker::~CmNvidiaContextChecker() {
    if (!mBoundDevice.empty())
        CmNvidiaContextManager::GetInstance().UnbindThreadFromContextOfSpecificDevice(mBoundDevice);
}

}  // namespace NmMediaProcessing
