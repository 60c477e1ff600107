// Receives trace events.
//
// Thread-safe. A sink runs on the thread that wrote the event, so it may run on several threads at once. It receives no
// events for its own actions, and exceptions that it throws are ignored.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <vector>

#include "Primitives/Lock/Trace.h"

namespace NmTrace {

// The payload is the concatenation of the fields. Each string includes its terminating NUL.
using EventSink = std::function<void(const SmEventDescriptor& event, const std::vector<std::uint8_t>& payload)>;

// Listens to one provider for its lifetime. The destructor waits for running sink calls, so the sink must not destroy
// the session.
class CmSession {
public:
    struct SmState;

    // Level 0 accepts every level. A keyword matches if it shares a bit with matchAny and has all bits of matchAll.
    CmSession(const SmProviderId& provider, std::uint8_t level, std::uint64_t matchAny, std::uint64_t matchAll,
              EventSink sink);
    ~CmSession();
    CmSession(const CmSession&) = delete;
    CmSession& operator=(const CmSession&) = delete;

private:
    std::unique_ptr<SmState> mState;
};

}  // namespace NmTrace
