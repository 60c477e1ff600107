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

class CmSocketError : public NmError::CmCodedError<CmSocketError> {
public:
    enum SmCode : std::uint32_t {
        Cancelled = 0,
        Disconnected = 1,  // The peer closed the connection.
        Open = 2,
        Close = 3,
        Listen = 4,
        Connect = 5,  // Also too many connections.
        SignalCancel = 6,
        SetMode = 7,  // Also setting a source filter.
        SetReceiveBuffer = 8,
        SetSendBuffer = 9,
        SetLinger = 10,
        Wait = 11,
        Read = 12,
        Write = 13,
        GetAddressName = 14,
        JoinMulticastGroup = 17,
        SetReceiveTimeout = 20,
        SetSendTimeout = 21,
        Tls = 22,
        SetNoDelay = 23,
    };
    using CmCodedError::CmCodedError;
};

// Counted: every socket object that opens calls the first once and, when it closes, the second once.
void InitializeSockets();
void DeinitializeSockets();

// Failures of the system are ignored. May take as long as the socket lingers.
void CloseDescriptor(int descriptor);

}  // namespace NmSocket
