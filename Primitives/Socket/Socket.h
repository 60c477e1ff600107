// The interface and error class of all sockets, and the initialization of the socket layer.
//
// The functions are thread-safe and throw NmError::CmError. The socket classes throw CmSocketError, whose code names
// the failed operation and whose nested error is the cause.
#pragma once

#include <list>
#include <string>

#include "Primitives/Error/Error.h"

namespace NmSocket {

constexpr int InvalidDescriptor = -1;

// What a peer must do to keep its connection (see CmStreamSocketConnection::SetPeerTimeout).
enum class SmPeerMust {
    Answer,  // Its system must acknowledge packets. The program may leave data unread for any time.
    Read,    // It must also read what it is sent.
};

class ImSocket {
public:
    virtual ~ImSocket() = default;
    // Returns the descriptor if exactly one is open, and InvalidDescriptor otherwise. Use GetDescriptors if there may
    // be two.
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
        SetReceiveTimeout = 20,  // Also setting the peer timeout.
        SetSendTimeout = 21,
        Tls = 22,
        SetNoDelay = 23,
    };
    using CmCodedError::CmCodedError;
};

// Returns one line for people: the error's message, and that of its innermost cause.
std::string GetSummary(const CmSocketError& error);

// These calls are counted. Every socket object calls the first when it opens and the second when it closes.
void InitializeSockets();
void DeinitializeSockets();

// Ignores errors. It may block for the socket's linger time.
void CloseDescriptor(int descriptor);

}  // namespace NmSocket
