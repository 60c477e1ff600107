// The functions through which drivers reach named events. A handle is a named NmThread::CmCondition, so it shares its
// state with the library's own object of that name. They are thread-safe and never throw.
#pragma once

struct OstrakitEventFunctions;

namespace NmDeviceInterface {

extern const OstrakitEventFunctions DriverEventFunctions;

}  // namespace NmDeviceInterface
