#include "Primitives/Socket/Socket.h"

#include <atomic>

namespace NmSocket {

// Linux needs no initialization. The counter only detects callers that forgot it.
static std::atomic<int> starts{0};

void InitializeSockets() { ++starts; }

void DeinitializeSockets() {
    for (int count = starts; count > 0;)
        if (starts.compare_exchange_weak(count, count - 1)) return;
    NM_THROW(NmError::CmError, "Error deinitializing windows sockets!");
}

}  // namespace NmSocket
