#include "DeviceInterface/Driver/DeviceDriver.h"

#include <array>

#include "DeviceInterface/Driver/DriverEvents.h"
#include "Primitives/Common/TextEncoding.h"
#include "Primitives/Error/Print.h"
#include "Primitives/Library/Library.h"

namespace NmDeviceInterface {
namespace {

// Indexed by export id. Unused ids have no name.
constexpr auto ExportNames = [] {
    std::array<const char*, ExportIdCount> names{};
#define NM_EXPORT_NAME(id, Name) names[id] = #Name;
    NM_DRIVER_EXPORTS(NM_EXPORT_NAME)
#undef NM_EXPORT_NAME
    return names;
}();

}  // namespace

class CmDeviceDriverDll final : public ImDeviceDriver {
public:
    explicit CmDeviceDriverDll(const NmFile::CmFile& file) : mFile(file) {}

    void Load() override;
    void Unload() override;
    bool IsFunctionSupported(SmExport id) const override {
        return ToIndex(id) < mEntries.size() && mEntries[ToIndex(id)] != nullptr;
    }
    std::string GetName() const override { return mLibrary.GetName(); }

private:
    static std::size_t ToIndex(SmExport id) { return static_cast<std::size_t>(id); }
    void* GetEntry(SmExport id) const override {
        if (!mLoaded || mEntries[ToIndex(id)] == nullptr) RefuseCall(ExportNames[ToIndex(id)]);
        return mEntries[ToIndex(id)];
    }
    [[noreturn]] void RefuseCall(const std::string& name) const;
    void ResolveExports();
    bool InitializeDriver() const;

    std::array<void*, ExportIdCount> mEntries{};  // They may be called only while mLoaded is true.
    const NmFile::CmFile mFile;
    bool mLoaded = false;
    NmLibrary::CmLibrary mLibrary{/*unloadAtDestruction=*/true};
};

void CmDeviceDriverDll::Load() {
    if (mLoaded) Unload();
    try {
        mLibrary.Load(mFile);
    } catch (const NmError::CmError& error) {
        NM_THROW(CmDeviceDriverError, "Error loading the '" + mFile.GetPath() + "' device driver!",
                 CmDeviceDriverErrorCode::Load, error);
    }
    try {
        ResolveExports();
        if (!InitializeDriver()) NM_THROW(NmError::CmError, "Failed to initialize device driver!");
        mLoaded = true;
    } catch (const NmError::CmError& error) {
        mLibrary.Unload();
        NM_THROW(CmDeviceDriverError, "Error loading the " + GetName() + " device driver!",
                 CmDeviceDriverErrorCode::Load, error);
    }
}

void CmDeviceDriverDll::Unload() {
    try {
        if (IsFunctionSupported(SmExport::Terminate)) Terminate();
        mLibrary.Unload();
        mLoaded = false;
    } catch (const NmError::CmError& error) {
        NM_THROW(CmDeviceDriverError, "Error unloading the " + GetName() + " device driver!",
                 CmDeviceDriverErrorCode::Unload, error);
    }
}

void CmDeviceDriverDll::RefuseCall(const std::string& name) const {
    // The error names the export's operation as its location, not this function.
    const std::string location =
        "NmDeviceInterface::CmDeviceDriverDll::" + name + " (line " __FILE__ ", " + std::to_string(__LINE__) + ")";
    if (!mLoaded) throw CmDeviceDriverError(location, "Device driver not loaded!", CmDeviceDriverErrorCode::NotLoaded);
    throw CmDeviceDriverError(location, name + " is not supported by the " + GetName() + " device driver!",
                              CmDeviceDriverErrorCode::ExportNotSupported);
}

void CmDeviceDriverDll::ResolveExports() {
    for (std::size_t id = 0; id < mEntries.size(); ++id)
        if (ExportNames[id] != nullptr) mEntries[id] = mLibrary.LookupFunctionPointer(ExportNames[id]);
}

bool CmDeviceDriverDll::InitializeDriver() const {
    using SetEventFunctions = void(const OstrakitEventFunctions*);
    const auto setEventFunctions =
        reinterpret_cast<SetEventFunctions*>(mLibrary.LookupFunctionPointer("OstrakitSetEventFunctions"));
    const auto initialize = reinterpret_cast<decltype(&::Initialize)>(mEntries[ToIndex(SmExport::Initialize)]);
    bool initialized = false;
    Contain([&] {
        if (setEventFunctions != nullptr) setEventFunctions(&DriverEventFunctions);
        initialized = initialize == nullptr || initialize();
    });
    return initialized;
}

std::unique_ptr<ImDeviceDriver> ImDeviceDriver::CreateInstance(const NmFile::CmFile& file) {
    return std::make_unique<CmDeviceDriverDll>(file);
}

void ImDeviceDriver::ReportFailure(const char* reason) const {
    std::string line = "A fatal device driver error occurred in " + GetName();
    if (reason != nullptr) line.append(": ").append(reason);
    NmError::PrintToError(NmCommon::Utf8ToAnsi(line));
}

}  // namespace NmDeviceInterface
