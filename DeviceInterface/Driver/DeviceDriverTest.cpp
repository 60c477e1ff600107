#include "DeviceInterface/Driver/DeviceDriver.h"

#include <gtest/gtest.h>

#include <tuple>

#include "DeviceInterface/Testing/ScriptedDriver.h"
#include "Testing/Errors.h"

namespace {

using namespace NmDeviceInterface;
using namespace NmTesting;
using Calls = std::vector<std::string>;
using Code = CmDeviceDriverErrorCode;

std::unique_ptr<ImDeviceDriver> Create(const std::string& name) {
    return ImDeviceDriver::CreateInstance(CmScriptedDriver::GetPath(name));
}

template <class Argument>
Argument MakeArgument(std::uintptr_t& seed) {
    ++seed;
    if constexpr (std::is_pointer_v<Argument>)
        return reinterpret_cast<Argument>(0xABCD'0000'0000'0000 + 8 * seed);
    else if constexpr (std::is_integral_v<Argument>)
        return static_cast<Argument>(~seed);
    else
        return 12.5 + static_cast<double>(seed);
}

// Calls an operation with arguments that all differ, and returns them.
template <class Operation, class Result, class... Arguments>
std::vector<std::uint64_t> CallWithDistinctArguments(Operation operation, Result (*)(Arguments...)) {
    [[maybe_unused]] std::uintptr_t seed = 0;
    const std::tuple<Arguments...> arguments{MakeArgument<Arguments>(seed)...};
    std::apply(operation, arguments);
    return std::apply([](auto... each) { return std::vector<std::uint64_t>{ToDriverArgument(each)...}; }, arguments);
}

TEST(DeviceDriver, EachOperationReachesTheExportOfItsNameWithItsArguments) {
    CmScriptedDriver script;
    const auto driver = Create("complete");
    driver->Load();
    std::vector<std::uint64_t> received;
    const auto check = [&](const char* name, const std::function<std::vector<std::uint64_t>()>& call) {
        script.TakeCalls();
        script.On(name, [&](SmDriverCall& c) { received.assign(c.arguments.begin(), c.arguments.end()); });
        const std::vector<std::uint64_t> sent = call();
        EXPECT_EQ(script.TakeCalls(), Calls{name});
        EXPECT_EQ(received, sent) << name;
    };
#define CHECK_EXPORT(id, Name)                                                                               \
    check(#Name, [&] {                                                                                       \
        return CallWithDistinctArguments([&](auto... each) { driver->Name(each...); }, decltype(&::Name){}); \
    });
    NM_DRIVER_EXPORTS(CHECK_EXPORT)

    for (const std::uint32_t id : {2u, 86u, 137u, 0xFFFFFFFFu})
        EXPECT_FALSE(driver->IsFunctionSupported(SmExport{id})) << id;
}

TEST(DeviceDriver, CallsAreRefusedUnlessItIsLoadedAndHasTheExport) {
    CmScriptedDriver script;
    const auto driver = Create("bare");
    const auto pause = [&] { return driver->Pause(nullptr, 0, 0, 0); };
    EXPECT_EQ(CodeOf<CmDeviceDriverError>(pause), Code::NotLoaded);
    driver->Load();
    EXPECT_EQ(pause(), 1);
    try {
        driver->PreUnload();
        FAIL();
    } catch (const CmDeviceDriverError& error) {
        EXPECT_EQ(error.GetErrorCode(), Code::ExportNotSupported);
        EXPECT_EQ(error.GetMessage(), "PreUnload is not supported by the bare device driver!");
        EXPECT_TRUE(error.GetLocation().starts_with("NmDeviceInterface::CmDeviceDriverDll::PreUnload (line "));
    }
    driver->Unload();
    EXPECT_EQ(CodeOf<CmDeviceDriverError>(pause), Code::NotLoaded);
    EXPECT_TRUE(driver->IsFunctionSupported(SmExport::Pause));
    EXPECT_EQ(script.TakeCalls(), Calls{"Pause"});
}

TEST(DeviceDriver, EveryInitializeHasOneTerminate) {
    CmScriptedDriver script;
    const auto driver = Create("event");
    driver->Load();
    driver->Load();
    driver->Unload();
    EXPECT_EQ(CodeOf<CmDeviceDriverError>([&] { driver->Unload(); }), Code::Unload);
    EXPECT_EQ(script.TakeCalls(), (Calls{"Initialize", "Terminate", "Initialize", "Terminate"}));
}

TEST(DeviceDriver, AnExceptionOfTheDriverIsReportedAndGivesZero) {
    CmScriptedDriver script;
    const auto driver = Create("complete");
    driver->Load();
    script.Fail("OpenXmlEventParser", SmDriverFault::ThrowsOwnClass);
    script.Fail("Terminate", SmDriverFault::ThrowsInt);
    testing::internal::CaptureStderr();
    EXPECT_EQ(driver->OpenXmlEventParser(""), 0);
    driver->Unload();
    EXPECT_EQ(testing::internal::GetCapturedStderr(),
              "A fatal device driver error occurred in complete: boom\n"
              "A fatal device driver error occurred in complete\n");
    EXPECT_FALSE(CmScriptedDriver::IsMapped("complete"));
}

}  // namespace
