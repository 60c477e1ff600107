// What all sockets share: their interface, their error and the start-up of the socket layer.
//
// Threads: the functions may be called from any. Failures: the functions throw NmError::CmError, the socket classes
// CmSocketError, whose code tells which operation failed; what failed beneath it is nested.
#pragma once

#include <list>

#include "Primitives/Error/Error.h"

namespace NmSocket {

constexpr int InvalidDescriptor = -1;

class ImSocket {
public:
    virtual ~ImSocket() = default;
    // The one open descriptor; InvalidDescriptor when there is none, and when there are two: then ask GetDescriptors.
    virtual int GetDescriptor() const = 0;
    virtual void GetDescriptors(std::list<int>& descriptors) const = 0;
};

// Codes: 0 cancelled, 1 closed by the peer, 2 opening, 3 closing, 4 listening, 5 connecting or too many connections,
// 6 signalling a cancel, 7 mode or source filter, 8 receive buffer, 9 send buffer, 10 linger, 11 waiting, 12 reading,
// 13 writing, 14 names of addresses, 17 multicast group, 20 receive time-out, 21 send time-out, 22 TLS, 23 no-delay.
class CmSocketError : public NmError::CmCodedError<CmSocketError> {
    using CmCodedError::CmCodedError;
};

// Counted: every socket object that opens calls the first once and, when it closes, the second once.
void InitializeSockets();
void DeinitializeSockets();

// Failures of the system are ignored. May take as long as the socket lingers.
void CloseDescriptor(int descriptor);

}  // namespace NmSocket
