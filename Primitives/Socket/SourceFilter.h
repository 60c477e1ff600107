// Lets the system drop what others than one source send to a UDP socket.
#pragma once

#include <sys/socket.h>

namespace NmSocket {

// The source is an address of the socket's family; port 0 stands for all of its ports. False, with errno set, when the
// system refuses. What had arrived before is dropped too.
bool AcceptOnlyFrom(int descriptor, const sockaddr& source);

}  // namespace NmSocket
