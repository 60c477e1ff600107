/*
 * Passes each call of a test driver to the one living script, which records its name and then runs
 * the handler set for it. The constructor registers the script and the destructor removes it, so
 * it must outlive the drivers that call it.
 */
#include "DeviceInterface/Testing/ScriptedDriver.h"

#include <utility>

#include "Testing/TemporaryFolder.h"

namespace NmTesting {
namespace {

CmScriptedDriver* current = nullptr;

}  // namespace

CmScriptedDriver::CmScriptedDriver() { current = this; }

CmScriptedDriver::~CmScriptedDriver() { current = nullptr; }

std::string CmScriptedDriver::GetPath(const std::string& driver) {
    // The libraries are found relative to the running program, whatever the working directory.
    const std::filesystem::path module = std::filesystem::read_symlink("/proc/self/exe").parent_path();
    return module.parent_path().parent_path() / "DeviceInterface/Testing" / (driver + ".so");
}

bool CmScriptedDriver::IsMapped(const std::string& driver) {
    return ReadText("/proc/self/maps").find(GetPath(driver)) != std::string::npos;
}

void CmScriptedDriver::On(const std::string& name, Handler handler) {
    const std::lock_guard lock(mMutex);
    mHandlers[name] = std::move(handler);
}

void CmScriptedDriver::Return(const std::string& name, std::int32_t result) {
    On(name, [result](SmDriverCall& call) { call.result = result; });
}

void CmScriptedDriver::Fail(const std::string& name, SmDriverFault fault) {
    On(name, [fault](SmDriverCall& call) { call.fault = fault; });
}

std::vector<std::string> CmScriptedDriver::TakeCalls() {
    const std::lock_guard lock(mMutex);
    return std::exchange(mCalls, {});
}

void CmScriptedDriver::Dispatch(SmDriverCall& call) {
    Handler handler;
    {
        const std::lock_guard lock(mMutex);
        mCalls.push_back(call.name);
        // Copied so that it runs without the lock and may itself use the script. A name without a
        // handler yields an empty one, which leaves the result at 1.
        handler = mHandlers[call.name];
    }
    if (handler) handler(call);
}

}  // namespace NmTesting

void OnTestDriverCall(NmTesting::SmDriverCall& call) { NmTesting::current->Dispatch(call); }
