// Makes the kernel drop all datagrams to a UDP socket except those from one source.
#pragma once

#include <sys/socket.h>

namespace NmSocket {

// The source must be in the socket's address family, and port 0 matches any port. Datagrams that are already queued are
// dropped too. Returns false and sets errno on failure.
bool AcceptOnlyFrom(int descriptor, const sockaddr& source);

}  // namespace NmSocket
