// Looks up the addresses of a TCP server by its host name.
//
// The system's lookup blocks while a name server is silent, often for 10 seconds or more, and nothing can end it. So it
// runs on a thread of its own. A caller that gives up leaves that thread to finish alone.
//
// Thread-safe.
#pragma once

#include <cstdint>
#include <string>

#include "Primitives/Socket/SocketAddress.h"
#include "Primitives/Socket/SocketCancelObject.h"
#include "Primitives/Thread/Deadline.h"

namespace NmSocket {

// Returns null if the deadline passes or the call is cancelled. Throws NmError::CmError if there is no such host.
SmAddressList LookUpHost(const std::string& host, std::uint16_t port, const NmThread::CmDeadline& deadline,
                         CmSocketCancelObject& cancel);

}  // namespace NmSocket
