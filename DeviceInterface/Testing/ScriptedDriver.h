// Decides what the test drivers do, and records their calls. They are real libraries, loaded by the real loader:
//
// - "complete" has every export,
// - "event" and "waiting" have what their way of waiting needs,
// - "incomplete" lacks DeleteBuffer and SetFeatureSet,
// - "bare" has nothing but Pause.
//
// A call without a handler returns 1. Only one script may exist at a time. Thread-safe.
#pragma once

#include <functional>
#include <map>
#include <mutex>
#include <string>
#include <vector>

#include "DeviceInterface/Testing/DriverCall.h"

namespace NmTesting {

class CmScriptedDriver {
public:
    using Handler = std::function<void(SmDriverCall&)>;

    CmScriptedDriver();
    ~CmScriptedDriver();

    static std::string GetPath(const std::string& driver);
    static bool IsMapped(const std::string& driver);

    void On(const std::string& name, Handler handler);
    void Return(const std::string& name, std::int32_t result);
    void Fail(const std::string& name, SmDriverFault fault);
    // Returns the names of the exports called since the last time.
    std::vector<std::string> TakeCalls();
    void Dispatch(SmDriverCall& call);

private:
    std::mutex mMutex;
    std::map<std::string, Handler> mHandlers;
    std::vector<std::string> mCalls;
};

}  // namespace NmTesting
