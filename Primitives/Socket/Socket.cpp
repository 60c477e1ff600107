#include "Primitives/Socket/Socket.h"

#include <atomic>

namespace NmSocket {

// The system needs no start-up: the count only tells a missing one.
static std::atomic<int> starts{0};

void InitializeSockets() { ++starts; }

void DeinitializeSockets() {
    for (int count = starts; count > 0;)
        if (starts.compare_exchange_weak(count, count - 1)) return;
    NM_THROW(NmError::CmError, "Error deinitializing windows sockets!");
}

}  // namespace NmSocket
