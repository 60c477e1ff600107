// The sockets that listen on one port: one for each address family.
//
// Threads: one at a time. Failures: what the opener throws.
#pragma once

#include <netdb.h>

#include <cstdint>
#include <functional>
#include <list>
#include <utility>
#include <vector>

#include "Primitives/Socket/Socket.h"

namespace NmSocket {

// A socket in the making: closed at the end unless released.
class CmNewSocket {
public:
    // Not inherited by other programs, and for IPv6 alone where that is its family. Invalid when the system refuses.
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
    // Makes a socket of the address's kind, bound to the address.
    using SmOpener = std::function<int(const addrinfo& address)>;

    CmPortSockets() = default;
    ~CmPortSockets() { Close(); }
    CmPortSockets(const CmPortSockets&) = delete;
    CmPortSockets& operator=(const CmPortSockets&) = delete;

    // Answers the port; for 0 it is one that is free for all families. Families that the host lacks are passed over
    // as long as there is another.
    std::uint16_t Open(const addrinfo* addresses, std::uint16_t port, const SmOpener& opener);
    void Close();
    void Close(int descriptor);

    // The only descriptor; InvalidDescriptor when there are none or two.
    int GetDescriptor() const;
    void GetDescriptors(std::list<int>& descriptors) const;
    // The descriptor of that family, or InvalidDescriptor.
    int Find(int family) const;
    // IPv4 first.
    const std::vector<SmSocket>& GetAll() const { return mSockets; }

private:
    std::uint16_t OpenAll(const addrinfo* addresses, std::uint16_t port, const SmOpener& opener);

    std::vector<SmSocket> mSockets;
};

}  // namespace NmSocket
