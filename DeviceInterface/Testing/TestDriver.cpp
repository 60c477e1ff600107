// A real driver library that passes every call to the test program. EXPORT_SET chooses what it exports.
#define OSTRAKIT_DRIVER_ALL_EXPORTS
#include <Ostrakit/DeviceDriver.h>

#include <array>
#include <exception>

#include "DeviceInterface/Driver/Exports.h"
#include "DeviceInterface/Testing/DriverCall.h"

namespace {

using namespace NmTesting;

// Its code and type information disappear when the driver is unloaded.
struct SmOwnError : std::exception {
    const char* what() const noexcept override { return "boom"; }
};

template <const char* Name, class Function>
struct SmForwarder;
template <const char* Name, class Result, class... Arguments>
struct SmForwarder<Name, Result(Arguments...)> {
    static Result Call(Arguments... arguments) {
        const std::array<std::uint64_t, sizeof...(Arguments)> values{ToDriverArgument(arguments)...};
        SmDriverCall call{Name, values};
        OnTestDriverCall(call);
        if (call.fault == SmDriverFault::ThrowsOwnClass) throw SmOwnError();
        if (call.fault == SmDriverFault::ThrowsInt) throw 1;
        return static_cast<Result>(call.result);
    }
};

}  // namespace

// An indirect function gives each export the prototype of the public header without repeating its parameters.
#define EXPORT(id, Name)                                                                                   \
    static constexpr char NameOf##Name[] = #Name;                                                          \
    extern "C" decltype(&Name) Resolve##Name() { return SmForwarder<NameOf##Name, decltype(Name)>::Call; } \
    extern "C" decltype(Name) Name __attribute__((ifunc("Resolve" #Name)));

// clang-format off
#define SET_incomplete(X) X(, Initialize) X(, Terminate) X(, GetInfo) X(, GetXml) X(, SetXmlParams) \
    X(, OpenMediaStream) X(, CloseMediaStream) X(, GetMediaDataBlock)
#define SET_event(X) SET_incomplete(X) X(, SetFeatureSet) X(, DeleteBuffer)
#define SET_waiting(X) SET_event(X) X(, GetMediaDataBlock2) X(, CancelMediaStream)
#define SET_complete(X) NM_DRIVER_EXPORTS(X)
#define SET_bare(X) X(, Pause)
// clang-format on

EXPORT_SET(EXPORT)
