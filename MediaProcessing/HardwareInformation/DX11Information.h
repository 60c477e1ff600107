// The process-wide list of graphics adapters, and the place where devices are created.
//
// The adapters are enumerated on first use and again by RefreshAdapters. Records and devices that were handed out stay
// valid after a refresh.
//
// Threads: all calls are thread-safe. Failures: NmError::CmIntegrityError if an adapter or output does not exist,
// NmError::CmSystemError if a device cannot be created.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "Platform/Graphics/Graphics.h"
#include "Primitives/Lock/CriticalSection.h"

namespace NmHardwareInformation {

// An adapter and, in the records that device creation returns, a device on it.
struct SmDX11DeviceInfo {
    NmPlatform::SmAdapterDescription Description;
    NmPlatform::AdapterPtr Adapter;
    NmPlatform::GraphicsDevicePtr Device;
    // Shared by all devices that were created from one enumerated record.
    std::shared_ptr<NmThread::CmCriticalSection> DeviceLock = std::make_shared<NmThread::CmCriticalSection>("Device");
    std::vector<NmPlatform::SmOutputDescription> Outputs;
    // The position in the platform's enumeration. Adapters that cannot be described leave gaps.
    std::int32_t Index = -1;
};

using DX11DeviceInfoPtr = std::shared_ptr<SmDX11DeviceInfo>;

class CmDX11Information {
public:
    static CmDX11Information& GetInstance();

    // Enumerates the adapters if the list is empty, and writes a report of them to the debug output.
    void PopulateDX11Adapters();
    void RefreshAdapters();
    // Throws if there is no adapter.
    std::vector<DX11DeviceInfoPtr> GetAllAdapters() const;

    // Each call creates a new device.
    DX11DeviceInfoPtr CreateDeviceByDX11Index(std::int32_t index) const;
    DX11DeviceInfoPtr CreateDeviceWithMostDisplaysAttached() const;
    // Returns the same device on adapter 0 for the life of the process.
    DX11DeviceInfoPtr GetSharedDefaultDevice();

    // The first one of several adapters with equally many outputs.
    std::int32_t GetDeviceIndexWithMostDisplaysAttached() const;
    // The argument is a position in the list, which differs from Index after a gap.
    std::string GetDeviceFirstOutputNameByIndex(std::int32_t position) const;

    std::string GetReport() const;

private:
    CmDX11Information() { PopulateDX11Adapters(); }

    DX11DeviceInfoPtr FindAdapter(std::int32_t index) const;

    mutable NmThread::CmCriticalSection mLock{"DX11 adapters"};
    std::vector<DX11DeviceInfoPtr> mAdapters NM_GUARDED_BY(mLock);
    DX11DeviceInfoPtr mDefaultDevice NM_GUARDED_BY(mLock);
};

}  // namespace NmHardwareInformation
