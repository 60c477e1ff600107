// Looks up the addresses of a TCP server by its host name.
//
// The system's lookup blocks while a name server is silent, often for 10 seconds or more, and nothing can end it. So it
// runs on a thread of its own, and all callers that ask for the same name meanwhile wait for that thread. A caller that
// gives up leaves it to finish alone.
//
// Thread-safe.
#pragma once

#include <memory>
#include <string>

#include "Primitives/Socket/SocketAddress.h"
#include "Primitives/Socket/SocketCancelObject.h"
#include "Primitives/Thread/Deadline.h"

namespace NmSocket {

// Returns a list linked through ai_next, whose ports are 0. It is null if the deadline passes or the call is cancelled.
// Throws NmError::CmError if there is no such host.
std::shared_ptr<const addrinfo> LookUpHost(const std::string& host, const NmThread::CmDeadline& deadline,
                                           CmSocketCancelObject& cancel);

}  // namespace NmSocket
