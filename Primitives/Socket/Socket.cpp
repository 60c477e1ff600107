#include "Primitives/Socket/Socket.h"

#include <algorithm>
#include <atomic>

namespace NmSocket {

// Linux needs no initialization. The counter only detects callers that forgot it.
static std::atomic<int> starts{0};

std::string GetSummary(const CmSocketError& error) {
    const NmError::CmError* cause = error.GetNestedError();
    if (cause == nullptr) return error.GetMessage();
    while (cause->GetNestedError() != nullptr) cause = cause->GetNestedError();
    const std::string reason = cause->GetMessage();
    // The message of a system error may consist only of a separator and the system's text.
    return error.GetMessage() + " " + reason.substr(std::min(reason.find_first_not_of(" :"), reason.size()));
}

void InitializeSockets() { ++starts; }

void DeinitializeSockets() {
    for (int count = starts; count > 0;)
        if (starts.compare_exchange_weak(count, count - 1)) return;
    NM_THROW(NmError::CmError, "Error deinitializing windows sockets!");
}

}  // namespace NmSocket
