// The sockets that are bound to one port, one for each address family.
//
// Threads: not thread-safe. Failures: whatever the opener throws.
#pragma once

#include <netdb.h>

#include <cstdint>
#include <functional>
#include <list>
#include <utility>
#include <vector>

#include "Primitives/Socket/Socket.h"

namespace NmSocket {

// Owns a socket while it is being set up, and closes it unless it is released.
class CmNewSocket {
public:
    // The socket is close-on-exec, and an IPv6 socket is IPv6-only. It is invalid if the system call fails.
    explicit CmNewSocket(const addrinfo& address);
    ~CmNewSocket();
    CmNewSocket(const CmNewSocket&) = delete;
    CmNewSocket& operator=(const CmNewSocket&) = delete;

    int Get() const { return mDescriptor; }
    int Release() { return std::exchange(mDescriptor, InvalidDescriptor); }
    bool SetOption(int level, int option, int value) const;

private:
    int mDescriptor;
};

class CmPortSockets {
public:
    struct SmSocket {
        int descriptor;
        int family;
    };
    // Creates a socket of the address's type and binds it to the address.
    using SmOpener = std::function<int(const addrinfo& address)>;

    CmPortSockets() = default;
    ~CmPortSockets() { Close(); }
    CmPortSockets(const CmPortSockets&) = delete;
    CmPortSockets& operator=(const CmPortSockets&) = delete;

    // Returns the port. If port is 0, one is chosen that is free in all families. A family that the host does not
    // support is skipped, provided that another one works.
    std::uint16_t Open(const addrinfo* addresses, std::uint16_t port, const SmOpener& opener);
    void Close();
    void Close(int descriptor);

    // Returns the descriptor if there is exactly one, and InvalidDescriptor otherwise.
    int GetDescriptor() const;
    void GetDescriptors(std::list<int>& descriptors) const;
    // Returns the descriptor of that family, or InvalidDescriptor.
    int Find(int family) const;
    // The IPv4 socket comes first.
    const std::vector<SmSocket>& GetAll() const { return mSockets; }

private:
    std::uint16_t OpenAll(const addrinfo* addresses, std::uint16_t port, const SmOpener& opener);

    std::vector<SmSocket> mSockets;
};

}  // namespace NmSocket
