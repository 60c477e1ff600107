// The process-wide list of displays, the place where presenters are created, and the state of the user's session.
//
// A renderer polls IsResetRequired and IsSessionUnlocked. When a reset is required it rebuilds its devices, starting
// with RefreshAdapters. Presenters that were handed out stay valid after a refresh.
//
// Threads: all calls are thread-safe. Failures: NmError::CmIntegrityError if a display does not exist or cannot be
// described, NmError::CmError if the platform fails otherwise.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "Platform/Graphics/Graphics.h"
#include "Primitives/Lock/CriticalSection.h"

namespace NmHardwareInformation {

// A display and, in the records that CreateDeviceByAdapterId returns, a presenter on it.
struct SmDX9DeviceInfo {
    std::int32_t Index = -1;
    NmPlatform::DisplayPtr Display;
    NmPlatform::PresenterPtr Device;
    NmPlatform::SmDisplayIdentifier Identifier;
};

using DX9DeviceInfoPtr = std::shared_ptr<SmDX9DeviceInfo>;

class CmDX9Information {
public:
    static CmDX9Information& GetInstance();

    // Resets the session flags, enumerates the displays if the list is empty, and writes a report to the debug output.
    void PopulateDX9Adapters();
    void RefreshAdapters();

    // Each call creates a new presenter.
    DX9DeviceInfoPtr CreateDeviceByAdapterId(std::int32_t index) const;
    // The name is that of an adapter's output, and is case-sensitive.
    std::int32_t GetDeviceIndexByName(const std::string& name) const;

    bool IsResetRequired() const { return mResetRequired; }
    bool IsSessionUnlocked() const { return mSessionUnlocked; }

    std::string GetReport() const;

private:
    CmDX9Information();

    void OnSessionEvent(NmPlatform::SmSessionEvent event);

    mutable NmThread::CmCriticalSection mLock{"DX9 adapters"};
    std::vector<SmDX9DeviceInfo> mAdapters NM_GUARDED_BY(mLock);
    std::atomic<bool> mResetRequired{false}, mSessionUnlocked{true}, mRemoteDisconnected{false};
};

}  // namespace NmHardwareInformation
