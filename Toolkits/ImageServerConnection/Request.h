// A method call that waits to be written.
#pragma once

#include <cstdint>
#include <string>

namespace NmImageServer {

// Whether later requests wait until this one has been answered.
enum class SmHold { None, UntilAnswered };

struct CmRequest {
    std::string text = {};
    std::uint32_t id = 0;
    SmHold hold = SmHold::None;
    // Unless it is empty, the request takes the place of a queued one with the same key.
    std::string replacementKey = {};

    // The queue uses this to find the request to replace.
    bool operator==(const CmRequest& other) const {
        return !replacementKey.empty() && replacementKey == other.replacementKey;
    }
};

}  // namespace NmImageServer
