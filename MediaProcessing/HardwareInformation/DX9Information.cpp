/*
 * Lists the displays for Direct3D 9, creates presenting devices on them, and follows session
 * events that affect drawing. Construction enumerates first and then registers the listener, which
 * from then on only sets flags. Populating the list puts those flags back to their starting state,
 * so a refresh is also what ends a pending reset. A device name can be turned into an index, which
 * in turn selects the record from which a device is created.
 */
#include "MediaProcessing/HardwareInformation/DX9Information.h"

#include "MediaProcessing/HardwareInformation/Report.h"
#include "Primitives/Error/Error.h"
#include "Primitives/Thread/DebugLine.h"

namespace NmHardwareInformation {

using NmError::CmError;
using NmError::CmIntegrityError;
using NmError::CmIntegrityErrorCode;
using NmPlatform::SmGraphicsStatus;
using NmPlatform::SmSessionEvent;
using NmThread::CmScopedCriticalSectionLock;

namespace {

std::string ToHexadecimal(const std::array<std::uint8_t, 8>& bytes) {
    constexpr char Digits[] = "0123456789ABCDEF";
    std::string text;
    // The high half of a byte comes first: 175 gives 10 and 15, which is written as AF. Eight
    // bytes always make 16 characters.
    for (const std::uint8_t byte : bytes) text += {Digits[byte / 16], Digits[byte % 16]};
    return text;
}

void AddDisplay(CmReport& report, const SmDX9DeviceInfo& record) {
    const NmPlatform::SmDisplayIdentifier& display = record.Identifier;
    // The 64-bit version is split into its lower and upper 32 bits. The value 42949672965, which
    // is 10 * 2^32 + 5, gives low 5 and high 10.
    const auto versionLow = static_cast<std::uint32_t>(display.driverVersion);
    const auto versionHigh = static_cast<std::int32_t>(display.driverVersion >> 32);
    report.AddLine("+------------- Adapter ----------------------");
    report.AddLine(" Index: ", record.Index);
    report.AddLine(" D3D9Ex object: ", record.Display.get());
    report.AddLine(" Dummy window HWND: 0");
    report.AddLine("++------------ Adapter Description -----------");
    report.AddLine("++ Name: ", display.deviceName);
    report.AddLine("++ Description: ", display.description);
    report.AddLine("++ DeviceId: ", display.deviceId);
    report.AddLine("++ VendorId: ", display.vendorId);
    report.AddLine("++ SubSysId: ", display.subSysId);
    report.AddLine("++ DeviceIdentifier data1: ", display.deviceIdentifier.data1);
    report.AddLine("++ DeviceIdentifier data2: ", display.deviceIdentifier.data2);
    report.AddLine("++ DeviceIdentifier data3: ", display.deviceIdentifier.data3);
    report.AddLine("++ DeviceIdentifier data4: ", ToHexadecimal(display.deviceIdentifier.data4));
    report.AddLine("++ Driver: ", display.driver);
    report.AddLine("++ DriverVersion low: ", versionLow);
    report.AddLine("++ DriverVersion hugh: ", versionHigh);
    report.AddLine("++ DriverVersion quad: ", display.driverVersion);
    report.AddLine("++ DriverVersion u.low: ", versionLow);
    report.AddLine("++ DriverVersion u.high: ", versionHigh);
    report.AddLine("++ Revision: ", display.revision);
    report.AddLine("++ WHQLLevel: ", display.certificationLevel);
}

}  // namespace

CmDX9Information& CmDX9Information::GetInstance() {
    // If the constructor throws, the next call tries again.
    static auto* const instance = new CmDX9Information;
    return *instance;
}

CmDX9Information::CmDX9Information() {
    PopulateDX9Adapters();
    // This comes last, so that the platform never keeps a listener of an object whose construction failed.
    const SmGraphicsStatus status =
        NmPlatform::GetGraphics().SetSessionListener([this](SmSessionEvent event) { OnSessionEvent(event); });
    if (Failed(status))
        NM_THROW(CmError, "Error creating dummy window needed for initializing a Direct3D9 device!",
                 CmError(NM_LOCATION, GetStatusText(status)));
}

// Lock, RemoteDisconnect, Unlock leaves mSessionUnlocked false and sets mResetRequired; only
// PopulateDX9Adapters makes the session count as unlocked again. A plain Lock and Unlock needs no
// reset.
void CmDX9Information::OnSessionEvent(SmSessionEvent event) {
    switch (event) {
        case SmSessionEvent::RemoteConnect:
            mResetRequired = true;
            break;
        case SmSessionEvent::RemoteDisconnect:
            mRemoteDisconnected = true;
            break;
        case SmSessionEvent::Lock:
            mSessionUnlocked = false;
            break;
        case SmSessionEvent::Unlock:
            // After a remote session the displays have changed, so drawing resumes only after the reset.
            (mRemoteDisconnected ? mResetRequired : mSessionUnlocked) = true;
            break;
    }
}

void CmDX9Information::PopulateDX9Adapters() {
    // The flags are put back before the enumeration, so an event that arrives during it is not
    // wiped out afterwards.
    mResetRequired = false;
    mSessionUnlocked = true;
    mRemoteDisconnected = false;
    const CmScopedCriticalSectionLock lock(mLock);
    std::vector<NmPlatform::DisplayPtr> displays;
    // With a filled list the platform is not asked and displays stays empty. The loop then adds
    // nothing, and the call only puts the flags back and writes the report.
    if (mAdapters.empty() && Failed(NmPlatform::GetGraphics().GetDisplays(displays)))
        NM_THROW(CmError, "Error creating Direct3D9Ex object!");
    for (const NmPlatform::DisplayPtr& display : displays) {
        SmDX9DeviceInfo record;
        // Taken before the record is appended, so Index equals the position in the list.
        // CreateDeviceByAdapterId relies on this when it uses the index as a subscript.
        record.Index = static_cast<std::int32_t>(mAdapters.size());
        record.Display = display;
        if (Failed(display->GetIdentifier(record.Identifier)))
            NM_THROW(CmIntegrityError,
                     "Could not get description for adapter with index: " + std::to_string(record.Index),
                     CmIntegrityErrorCode::InvalidState);
        mAdapters.push_back(std::move(record));
    }
    NmThread::WriteDebugDetail(GetReport());
}

void CmDX9Information::RefreshAdapters() {
    const CmScopedCriticalSectionLock lock(mLock);
    // Without this the populate call would keep the old records. The lock is held over both steps
    // and taken again inside, so it must be re-entrant.
    mAdapters.clear();
    PopulateDX9Adapters();
}

DX9DeviceInfoPtr CmDX9Information::CreateDeviceByAdapterId(std::int32_t index) const {
    const CmScopedCriticalSectionLock lock(mLock);
    // The sign is tested first, since a negative index would pass the upper bound.
    if (index < 0 || index >= std::ssize(mAdapters))
        NM_THROW(CmIntegrityError, "Device with DX9 index: " + std::to_string(index) + " not found in the list.",
                 CmIntegrityErrorCode::OutOfRange);
    // The presenter is stored in a copy, so the record in the list is left unchanged and each call
    // creates a presenter of its own.
    auto record = std::make_shared<SmDX9DeviceInfo>(mAdapters[index]);
    const SmGraphicsStatus status = record->Display->CreatePresenter(record->Device);
    if (Failed(status))
        NM_THROW(CmError, "Error creating Direct3D device!", CmError(NM_LOCATION, GetStatusText(status)));
    return record;
}

std::int32_t CmDX9Information::GetDeviceIndexByName(const std::string& name) const {
    const CmScopedCriticalSectionLock lock(mLock);
    // Needs an exact match of the device name, including case. If two records had the same name,
    // the first would be returned.
    for (const SmDX9DeviceInfo& record : mAdapters)
        if (record.Identifier.deviceName == name) return record.Index;
    NM_THROW(CmIntegrityError, "Device with DX9 name: " + name + " not found in the list.",
             CmIntegrityErrorCode::OutOfRange);
}

std::string CmDX9Information::GetReport() const {
    // PopulateDX9Adapters calls this with the lock already held, while other callers come without
    // it.
    const CmScopedCriticalSectionLock lock(mLock);
    CmReport report;
    report.AddLine("----- Dx9 DEVICE INFORMATION -----");
    for (const SmDX9DeviceInfo& record : mAdapters) AddDisplay(report, record);
    return report.Finish();
}

}  // namespace NmHardwareInformation
