/*
 * Enumerates the graphics adapters with their outputs into a list of shared records, and creates
 * devices from copies of those records. Index lookups, the choice by number of outputs and the
 * report all read that list under one lock. The lock is taken again by nested calls, such as a
 * refresh that populates and then reports, so it has to be re-entrant.
 */
#include "MediaProcessing/HardwareInformation/DX11Information.h"

#include <algorithm>
#include <sstream>

#include "MediaProcessing/HardwareInformation/Report.h"
#include "Primitives/Error/Error.h"
#include "Primitives/Thread/DebugLine.h"

namespace NmHardwareInformation {

using NmError::CmIntegrityError;
using NmError::CmIntegrityErrorCode;
using NmPlatform::SmGraphicsStatus;
using NmThread::CmScopedCriticalSectionLock;

namespace {

// Returns null if the number is past the last output.
std::shared_ptr<NmPlatform::ImOutput> EnumerateOutput(NmPlatform::ImAdapter& adapter, std::uint32_t number) {
    std::shared_ptr<NmPlatform::ImOutput> output;
    const SmGraphicsStatus status = adapter.GetOutput(number, output);
    if (status == SmGraphicsStatus::Ok) return output;
    // These two statuses are the ordinary end of the outputs. Another failure is written to the
    // debug output but ends the enumeration in the same way, so the outputs found so far are kept.
    if (status != SmGraphicsStatus::NotFound && status != SmGraphicsStatus::NotCurrentlyAvailable)
        NmThread::WriteDebugLine("EnumOutputs() returned " + std::to_string(static_cast<std::int32_t>(status)));
    return nullptr;
}

// Returns null if the adapter cannot be described.
DX11DeviceInfoPtr DescribeAdapter(const NmPlatform::AdapterPtr& adapter, std::int32_t index) {
    auto record = std::make_shared<SmDX11DeviceInfo>();
    record->Index = index;
    record->Adapter = adapter;
    // Outputs are numbered from 0 until EnumerateOutput returns null. An output that cannot be
    // described throws and so stops the whole enumeration, whereas an adapter that cannot be
    // described is merely left out by the caller.
    for (std::uint32_t number = 0; const auto output = EnumerateOutput(*adapter, number); ++number)
        if (Failed(output->GetDescription(record->Outputs.emplace_back())))
            NM_THROW(CmIntegrityError,
                     "Could not get output descriptor for adapter with index: " + std::to_string(number),
                     CmIntegrityErrorCode::InvalidState);
    return Failed(adapter->GetDescription(record->Description)) ? nullptr : record;
}

// Fills in the Device of the record it is given, so callers pass a copy and not a record of the
// list.
void CreateDX11DeviceAndContext(SmDX11DeviceInfo& record) {
    const SmGraphicsStatus status = record.Adapter->CreateDevice(record.Device);
    if (!Failed(status)) return;
    std::ostringstream message;
    message << "Failed to create DX11 device on adapter: " << record.Adapter.get()
            << " Description: " << record.Description.description << " Index: " << record.Index
            << " Flags: 0 Driver: 0";
    // The status is not an argument of the exception; it travels as the system error code and must
    // therefore be set before the throw.
    NmError::SetSystemErrorCode(static_cast<std::uint32_t>(status));
    NM_THROW(NmError::CmSystemError, message.str());
}

void AddAdapter(CmReport& report, const SmDX11DeviceInfo& record) {
    const NmPlatform::SmAdapterDescription& adapter = record.Description;
    report.AddLine("+------------- Adapter ----------------------");
    report.AddLine(" Index: ", record.Index);
    report.AddLine(" Adapter: ", record.Adapter.get());
    report.AddLine("++------------ Adapter Description -----------");
    report.AddLine("++ DeviceId: ", adapter.deviceId);
    report.AddLine("++ VendorId: ", adapter.vendorId);
    report.AddLine("++ SubSysId: ", adapter.subSysId);
    report.AddLine("++ AdapterLuid.HighPart: ", adapter.luid.highPart);
    report.AddLine("++ AdapterLuid.LowPart: ", adapter.luid.lowPart);
    report.AddLine("++ Description: ", adapter.description);
    report.AddLine("++ Flags: ", adapter.flags);
    report.AddLine("++ Revision: ", adapter.revision);
    // Shifting by 20 bits converts bytes to whole megabytes, rounding down: 4294967296 bytes are
    // shown as 4096 MB.
    report.AddLine("++ DedicatedVideoMemory: ", adapter.dedicatedVideoMemory >> 20, " MB");
    report.AddLine("++ DedicatedSystemMemory: ", adapter.dedicatedSystemMemory >> 20, " MB");
    report.AddLine("++ SharedSystemMemory: ", adapter.sharedSystemMemory >> 20, " MB");
    for (const NmPlatform::SmOutputDescription& output : record.Outputs) {
        report.AddLine("+++------------ Adapter Output Description -----------");
        report.AddLine("+++ DeviceName: ", output.deviceName);
        report.AddLine("+++ AttachedToDesktop: ", output.attachedToDesktop);
        report.AddLine("+++ top: ", output.desktopCoordinates.top);
        report.AddLine("+++ left: ", output.desktopCoordinates.left);
        report.AddLine("+++ bottom: ", output.desktopCoordinates.bottom);
        report.AddLine("+++ right: ", output.desktopCoordinates.right);
        report.AddLine("+++ Rotation: ", output.rotation);
        report.AddLine("+++ Monitor(handle): ", output.monitor);
    }
}

}  // namespace

CmDX11Information& CmDX11Information::GetInstance() {
    // If the constructor throws, the next call tries again.
    static auto* const instance = new CmDX11Information;
    return *instance;
}

void CmDX11Information::PopulateDX11Adapters() {
    const CmScopedCriticalSectionLock lock(mLock);
    std::vector<NmPlatform::AdapterPtr> adapters;
    // A failed enumeration does not throw here. The list stays empty, the next call tries again,
    // and callers that need an adapter throw instead.
    if (mAdapters.empty() && !Failed(NmPlatform::GetGraphics().GetAdapters(adapters))) {
        std::int32_t index = 0;
        // The index advances even when the adapter is skipped. If the second of three cannot be
        // described, the list holds two records with Index 0 and 2.
        for (const NmPlatform::AdapterPtr& adapter : adapters)
            if (auto record = DescribeAdapter(adapter, index++)) mAdapters.push_back(std::move(record));
    }
    NmThread::WriteDebugDetail(GetReport());
}

void CmDX11Information::RefreshAdapters() {
    const CmScopedCriticalSectionLock lock(mLock);
    // The list must be emptied first, because PopulateDX11Adapters enumerates only into an empty
    // one. Holding the lock across both steps keeps other threads from seeing the empty list in
    // between. The shared default device is not touched.
    mAdapters.clear();
    PopulateDX11Adapters();
}

std::vector<DX11DeviceInfoPtr> CmDX11Information::GetAllAdapters() const {
    const CmScopedCriticalSectionLock lock(mLock);
    if (mAdapters.empty())
        NM_THROW(CmIntegrityError, "No DX11 devices were detected.", CmIntegrityErrorCode::OutOfRange);
    // Copies the pointers, not the records: the caller's vector survives a refresh but shares its
    // records with the list.
    return mAdapters;
}

// Compares Index instead of using it as a position, since gaps make the two differ. With records 0
// and 2, a search for 1 returns null and 2 finds the second record.
DX11DeviceInfoPtr CmDX11Information::FindAdapter(std::int32_t index) const {
    const CmScopedCriticalSectionLock lock(mLock);
    for (const DX11DeviceInfoPtr& record : mAdapters)
        if (record->Index == index) return record;
    return nullptr;
}

DX11DeviceInfoPtr CmDX11Information::CreateDeviceByDX11Index(std::int32_t index) const {
    // FindAdapter releases its lock on return, and the shared pointer keeps the record alive if a
    // refresh empties the list meanwhile.
    const DX11DeviceInfoPtr adapter = FindAdapter(index);
    if (!adapter)
        NM_THROW(CmIntegrityError, "Device with DX11 index: " + std::to_string(index) + " not found in the list.",
                 CmIntegrityErrorCode::OutOfRange);
    // The device goes into a copy, so the enumerated record stays without one and can serve
    // further calls. The copy shares the adapter and the DeviceLock pointer with it.
    auto record = std::make_shared<SmDX11DeviceInfo>(*adapter);
    CreateDX11DeviceAndContext(*record);
    return record;
}

DX11DeviceInfoPtr CmDX11Information::CreateDeviceWithMostDisplaysAttached() const {
    return CreateDeviceByDX11Index(GetDeviceIndexWithMostDisplaysAttached());
}

DX11DeviceInfoPtr CmDX11Information::GetSharedDefaultDevice() {
    const CmScopedCriticalSectionLock lock(mLock);
    // Creation under the lock keeps two threads from each making a default device. If it throws,
    // the pointer stays null and the next call tries again.
    if (!mDefaultDevice) mDefaultDevice = CreateDeviceByDX11Index(0);
    return mDefaultDevice;
}

std::int32_t CmDX11Information::GetDeviceIndexWithMostDisplaysAttached() const {
    const CmScopedCriticalSectionLock lock(mLock);
    if (mAdapters.empty()) NM_THROW(CmIntegrityError, "No DX11 devices detected.", CmIntegrityErrorCode::OutOfRange);
    // std::max_element returns the first of equal maxima: with 1, 2 and 2 outputs the second
    // record wins. Its Index is returned, not its position, because that is what
    // CreateDeviceByDX11Index looks for.
    const auto hasFewerOutputs = [](const auto& a, const auto& b) { return a->Outputs.size() < b->Outputs.size(); };
    return (*std::max_element(mAdapters.begin(), mAdapters.end(), hasFewerOutputs))->Index;
}

std::string CmDX11Information::GetDeviceFirstOutputNameByIndex(std::int32_t position) const {
    const CmScopedCriticalSectionLock lock(mLock);
    if (position < 0 || position >= std::ssize(mAdapters))
        NM_THROW(CmIntegrityError, "Device with index: " + std::to_string(position) + " not found in the list.",
                 CmIntegrityErrorCode::OutOfRange);
    // An adapter without outputs is in the list too, and front() on an empty vector would be
    // undefined.
    if (mAdapters[position]->Outputs.empty())
        NM_THROW(CmIntegrityError,
                 "Device output name for index: " + std::to_string(position) + " not found in the list.",
                 CmIntegrityErrorCode::OutOfRange);
    return mAdapters[position]->Outputs.front().deviceName;
}

std::string CmDX11Information::GetReport() const {
    const CmScopedCriticalSectionLock lock(mLock);
    CmReport report;
    report.AddLine("----- Dx11 DEVICE INFORMATION -----");
    for (const DX11DeviceInfoPtr& record : mAdapters) AddAdapter(report, *record);
    return report.Finish();
}

}  // namespace NmHardwareInformation
