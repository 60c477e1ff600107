#include "DeviceInterface/Driver/DriverEvents.h"

#include "DeviceInterface/Driver/DeviceDriver.h"
#include "Primitives/Thread/Condition.h"

struct OstrakitEvent {
    NmThread::CmCondition condition;
};

namespace NmDeviceInterface {
namespace {

OstrakitEvent* Open(const char* name) noexcept {
    if (name == nullptr) return nullptr;
    try {
        return new OstrakitEvent{{/*initiallySet=*/false, /*autoReset=*/false, name}};
    } catch (const std::exception&) {
        return nullptr;
    }
}

void Set(OstrakitEvent* event) noexcept {
    if (event != nullptr) event->condition.Set();
}

void Reset(OstrakitEvent* event) noexcept {
    if (event != nullptr) event->condition.Reset();
}

void Close(OstrakitEvent* event) noexcept { delete event; }

}  // namespace

constinit const OstrakitEventFunctions DriverEventFunctions{Open, Set, Reset, Close};

}  // namespace NmDeviceInterface
