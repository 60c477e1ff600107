// Listening to trace events.
//
// Threads: any. A sink runs on the thread that wrote the event, on several at once if they write at once, and gets no
// events for what it does itself. Failures: what a sink throws is dropped.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <vector>

#include "Primitives/Lock/Trace.h"

namespace NmTrace {

// The payload is the fields one after the other, each text with its terminating NUL.
using EventSink = std::function<void(const SmEventDescriptor& event, const std::vector<std::uint8_t>& payload)>;

// Listens to one provider from construction to destruction. No sink call outlasts the destructor, which therefore
// must not run inside the sink.
class CmSession {
public:
    struct SmState;

    // Level 0 takes every level. A keyword passes when it shares a bit with matchAny and holds all of matchAll.
    CmSession(const SmProviderId& provider, std::uint8_t level, std::uint64_t matchAny, std::uint64_t matchAll,
              EventSink sink);
    ~CmSession();
    CmSession(const CmSession&) = delete;
    CmSession& operator=(const CmSession&) = delete;

private:
    std::unique_ptr<SmState> mState;
};

}  // namespace NmTrace
