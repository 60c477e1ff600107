// One camera driver library, with an operation for each function that it may export.
//
// An operation has the name, arguments and result of its export (see <Ostrakit/DeviceDriver.h>) and converts nothing.
// An exception that leaves the driver is reported on the standard error stream, and the result is then 0 or false.
//
// Operations may run concurrently, but not together with Load or Unload. Failures: CmDeviceDriverError.
#pragma once

#define OSTRAKIT_DRIVER_TYPES_ONLY
#include <Ostrakit/DeviceDriver.h>

#include <exception>
#include <memory>
#include <optional>
#include <string>
#include <type_traits>

#include "DeviceInterface/Driver/DeviceDriverError.h"
#include "DeviceInterface/Driver/Exports.h"
#include "Primitives/File/File.h"

namespace NmDeviceInterface {

class ImDeviceDriver {
public:
    // Does not look at the file yet.
    static std::unique_ptr<ImDeviceDriver> CreateInstance(const NmFile::CmFile& file);
    // Frees the module without calling Terminate, so call Unload first.
    virtual ~ImDeviceDriver() = default;

    // Loads the file, resolves its exports and calls Initialize. A driver that is already loaded is unloaded first.
    virtual void Load() = 0;
    // Calls Terminate and frees the module.
    virtual void Unload() = 0;
    // Returns whether the last Load found the export, also after Unload.
    virtual bool IsFunctionSupported(SmExport id) const = 0;
    // Throws the error that a call would throw if the driver lacks the export.
    void RequireFunction(SmExport id) const { GetEntry(id); }
    // Returns the file's name without folder and extension. It is empty before the first Load.
    virtual std::string GetName() const = 0;

#define NM_EXPORT_OPERATION(id, Name)                                \
    template <class... Arguments>                                    \
    auto Name(Arguments... arguments) const {                        \
        return Call<decltype(::Name)>(SmExport::Name, arguments...); \
    }
    NM_DRIVER_EXPORTS(NM_EXPORT_OPERATION)
#undef NM_EXPORT_OPERATION

    // Returns nothing if the driver threw. For GetInfo the usual result of 0 would mean success.
    std::optional<std::int32_t> TryGetInfo(const char* address, const char* password, char* first, char* second) const {
        const auto entry = reinterpret_cast<decltype(&::GetInfo)>(GetEntry(SmExport::GetInfo));
        std::optional<std::int32_t> result;
        Contain([&] { result = entry(address, password, first, second); });
        return result;
    }

protected:
    // Throws if the driver is not loaded or lacks the export.
    virtual void* GetEntry(SmExport id) const = 0;

    // The exception's type and code may lie in the driver's module, so it must be gone before the module is freed.
    template <class Work>
    void Contain(Work&& work) const {
        try {
            work();
        } catch (const std::exception& error) {
            ReportFailure(error.what());
        } catch (...) {
            ReportFailure(nullptr);
        }
    }

private:
    template <class Function, class... Arguments>
    auto Call(SmExport id, Arguments... arguments) const {
        const auto entry = reinterpret_cast<Function*>(GetEntry(id));
        using Result = decltype(entry(arguments...));
        if constexpr (std::is_void_v<Result>) {
            Contain([&] { entry(arguments...); });
        } else {
            Result result{};
            Contain([&] { result = entry(arguments...); });
            return result;
        }
    }
    void ReportFailure(const char* reason) const;
};

}  // namespace NmDeviceInterface
