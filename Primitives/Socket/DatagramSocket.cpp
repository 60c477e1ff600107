#include "Primitives/Socket/DatagramSocket.h"

#include <fcntl.h>
#include <netinet/in.h>
#include <poll.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <limits>
#include <optional>

#include "Primitives/Socket/SocketAddress.h"
#include "Primitives/Socket/SourceFilter.h"

using NmError::CmError;
using NmError::CmSystemError;
using NmNetworkAdapter::CmNetworkAdapterInfo;

namespace NmSocket {
namespace {

SmAddressList FindAddresses(const char* host, std::uint16_t port, int flags, int family, const char* failure) {
    addrinfo hints{};
    hints.ai_flags = flags;
    hints.ai_family = family;
    hints.ai_socktype = SOCK_DGRAM;
    hints.ai_protocol = IPPROTO_UDP;
    SmAddressList found;
    if (GetAddressInfo(host, std::to_string(port).c_str(), hints, found) != 0) {
        errno = ENXIO;
        NM_THROW(CmSystemError, failure);
    }
    return found;
}

int DoOpen(const addrinfo& address, bool reuseAddress) {
    CmNewSocket made(address);
    if (made.Get() == InvalidDescriptor) NM_THROW(CmSystemError, "Error creating new UDP socket!");
    if (address.ai_family == AF_INET && !made.SetOption(SOL_SOCKET, SO_BROADCAST, 1))
        NM_THROW(CmSystemError, "Error enabling !");
    if (reuseAddress && !made.SetOption(SOL_SOCKET, SO_REUSEADDR, 1))
        NM_THROW(CmSystemError, "Error enabling mutiple sockets to use the same port number");
    // Otherwise the socket would also receive the groups that other sockets on this machine have joined.
    if (address.ai_family == AF_INET)
        made.SetOption(IPPROTO_IP, IP_MULTICAST_ALL, 0);
    else
        made.SetOption(IPPROTO_IPV6, IPV6_MULTICAST_ALL, 0);
    if (bind(made.Get(), address.ai_addr, address.ai_addrlen) != 0)
        NM_THROW(CmSystemError, "Error binding UDP socket to port!");
    return made.Release();
}

template <class Value>
void SetOption(int descriptor, int level, int option, const Value& value, const char* failure) {
    if (setsockopt(descriptor, level, option, &value, sizeof value) != 0) NM_THROW(CmSystemError, failure);
}

void JoinIPv4(int descriptor, const in_addr& group, const CmNetworkAdapterInfo* adapter) {
    ip_mreqn request{group, {INADDR_ANY}, 0};
    if (adapter != nullptr) {
        const sockaddr_storage* own = adapter->GetFirstIPv4SocketAddress();
        if (own == nullptr) {
            errno = ENODEV;
            NM_THROW(CmSystemError, "No IPv4 multicast send interface");
        }
        request.imr_address = reinterpret_cast<const sockaddr_in*>(own)->sin_addr;
        // Select the adapter by index. Another one may have the same address, since camera networks often look alike.
        request.imr_ifindex = static_cast<int>(adapter->GetIndex());
        SetOption(descriptor, IPPROTO_IP, IP_MULTICAST_IF, request, "Error setting the IPv4 multicast send interface");
    }
    SetOption(descriptor, IPPROTO_IP, IP_ADD_MEMBERSHIP, request,
              "Error requesting kernel to join IPv4 multicast group");
}

void JoinIPv6(int descriptor, const in6_addr& group, const CmNetworkAdapterInfo* adapter) {
    const ipv6_mreq request{group, adapter != nullptr ? adapter->GetIPv6ScopeId() : 0};
    if (adapter != nullptr)
        SetOption(descriptor, IPPROTO_IPV6, IPV6_MULTICAST_IF, request.ipv6mr_interface,
                  "Error setting the IPv6 multicast send interface");
    SetOption(descriptor, IPPROTO_IPV6, IPV6_ADD_MEMBERSHIP, request,
              "Error requesting kernel to join IPv6 multicast group");
}

}  // namespace

CmDatagramSocket::SmHost::SmHost(std::uint16_t port, const std::string& host, int addressFamily, bool connectTest) {
    SmAddressList list;
    try {
        list = GetHostAddressList(host, port, SOCK_DGRAM, addressFamily);
    } catch (const CmError&) {
        NM_THROW(CmError, "Error getting host by name!");
    }
    for (const addrinfo* each = list.get(); each != nullptr; each = each->ai_next) {
        const CmNewSocket test(*each);
        if (test.Get() == InvalidDescriptor) continue;
        if (each->ai_family == AF_INET && !test.SetOption(SOL_SOCKET, SO_BROADCAST, 1)) continue;
        if (connectTest && connect(test.Get(), each->ai_addr, each->ai_addrlen) != 0) continue;
        std::memcpy(&address, each->ai_addr, each->ai_addrlen);
        return;
    }
}

CmDatagramSocket::~CmDatagramSocket() { Close(); }

std::uint16_t CmDatagramSocket::Open(std::uint16_t port, const std::string& sourceHost, std::uint16_t sourcePort,
                                     bool reuseAddress, int addressFamily) {
    try {
        if (!mOpen) port = CreateDatagramSocket(port, reuseAddress, addressFamily);
        if (!mFiltered && (!sourceHost.empty() || sourcePort != 0))
            RestrictTo(RemoveAddressBrackets(sourceHost), sourcePort);
        return port;
    } catch (const CmError& cause) {
        Close();
        NM_THROW(CmSocketError, "Error opening datagram socket!", CmSocketError::Open, cause);
    }
}

std::uint16_t CmDatagramSocket::CreateDatagramSocket(std::uint16_t port, bool reuseAddress, int addressFamily) {
    const SmAddressList own =
        FindAddresses(nullptr, port, AI_PASSIVE, addressFamily, "Error getting address info for host!");
    port = mSockets.Open(own.get(), port, [=](const addrinfo& address) { return DoOpen(address, reuseAddress); });
    InitializeSockets();
    mOpen = true;
    mFiltered = false;
    mRequestedFamily = addressFamily;
    return port;
}

void CmDatagramSocket::Close() {
    if (!mOpen) return;
    mSockets.Close();
    mOpen = false;
    DeinitializeSockets();
}

// Closes the socket of an address family in which the source cannot be reached, unless it is the only one.
void CmDatagramSocket::RestrictTo(const std::string& sourceHost, std::uint16_t sourcePort) {
    std::optional<CmSystemError> failure;
    const auto sockets = mSockets.GetAll();
    for (const CmPortSockets::SmSocket& each : sockets) {
        try {
            const SmAddressList source =
                FindAddresses(sourceHost.empty() ? nullptr : sourceHost.c_str(), sourcePort, 0, each.family,
                              "Error getting address information for filtering on datagram socket");
            const CmNewSocket test(*source);
            if (connect(test.Get(), source->ai_addr, source->ai_addrlen) != 0 ||
                !AcceptOnlyFrom(each.descriptor, *source->ai_addr))
                NM_THROW(CmSystemError, "Error connecting for filtering on datagram socket");
            mFiltered = true;
        } catch (const CmSystemError& error) {
            failure.emplace(error);
            mSockets.Close(each.descriptor);
        }
    }
    if (!mFiltered && failure) throw *failure;
}

void CmDatagramSocket::JoinMulticastGroup(const std::string& group, const CmNetworkAdapterInfo* adapter) {
    try {
        if (!mOpen) NM_THROW(CmError, "Datagram socket is not open!");
        const SmAddressList found = FindAddresses(RemoveAddressBrackets(group).c_str(), 0, AI_NUMERICHOST,
                                                  mRequestedFamily, "Error getting address info for host!");
        const int descriptor = mSockets.Find(found->ai_family);
        if (descriptor == InvalidDescriptor) NM_THROW(CmError, "No socket of the multicast group's address family!");
        if (found->ai_family == AF_INET)
            JoinIPv4(descriptor, reinterpret_cast<const sockaddr_in*>(found->ai_addr)->sin_addr, adapter);
        else
            JoinIPv6(descriptor, reinterpret_cast<const sockaddr_in6*>(found->ai_addr)->sin6_addr, adapter);
    } catch (const CmError& cause) {
        NM_THROW(CmSocketError, "Error joining multicast group!", CmSocketError::JoinMulticastGroup, cause);
    }
}

void CmDatagramSocket::SetReceiveBufferSize(std::uint32_t bytes) {
    // Larger values would become negative, and the system would set the minimum size.
    const int size = static_cast<int>(std::min<std::uint32_t>(bytes, std::numeric_limits<int>::max()));
    for (const CmPortSockets::SmSocket& each : mSockets.GetAll())
        // SO_RCVBUFFORCE may exceed the system's limit, but needs privileges.
        if (setsockopt(each.descriptor, SOL_SOCKET, SO_RCVBUFFORCE, &size, sizeof size) != 0 &&
            setsockopt(each.descriptor, SOL_SOCKET, SO_RCVBUF, &size, sizeof size) != 0)
            NM_THROW(CmSocketError, "Error setting receive buffer size!", CmSocketError::SetReceiveBuffer);
}

bool CmDatagramSocket::SendDatagram(const CmDatagram& datagram, const sockaddr_storage& to) {
    try {
        if (!mOpen) NM_THROW(CmError, "Datagram socket is not open!");
        const int descriptor = mSockets.Find(to.ss_family);
        if (descriptor == InvalidDescriptor) NM_THROW(CmError, "Error sending datagram!");
        const ssize_t sent = sendto(descriptor, datagram.GetData(), datagram.GetLength(), 0,
                                    reinterpret_cast<const sockaddr*>(&to), sizeof to);
        if (sent >= 0) return true;
        const bool interrupted = errno == EINTR;
        const CmSystemError error(NM_LOCATION, "Error sending datagram!");
        mLastError = error.GetErrorCode();
        if (interrupted) return false;
        throw error;
    } catch (const CmError& cause) {
        NM_THROW(CmSocketError, "Error sending datagram!", CmSocketError::Write, cause);
    }
}

bool CmDatagramSocket::ReceiveDatagram(CmDatagram& datagram, sockaddr_storage& from) {
    try {
        if (!mOpen) NM_THROW(CmError, "Datagram socket is not open!");
        const ssize_t length = Receive(datagram, from);
        if (length >= 0 && static_cast<std::size_t>(length) <= datagram.GetCapacity()) {
            datagram.SetLength(static_cast<std::size_t>(length));
            return true;
        }
        if (length >= 0) errno = EMSGSIZE;
        const bool nothing = errno == EINTR || errno == EAGAIN;
        const CmSystemError error(NM_LOCATION, "Error receiving datagram!");
        mLastError = error.GetErrorCode();
        if (nothing) return false;
        throw error;
    } catch (const CmError& cause) {
        NM_THROW(CmSocketError, "Error receiving datagram!", CmSocketError::Read, cause);
    }
}

ssize_t CmDatagramSocket::Receive(CmDatagram& datagram, sockaddr_storage& from) const {
    const auto receive = [&](int descriptor, int flags) {
        socklen_t length = sizeof from;
        return recvfrom(descriptor, datagram.GetData(), datagram.GetCapacity(), flags | MSG_TRUNC,
                        reinterpret_cast<sockaddr*>(&from), &length);
    };
    const auto& sockets = mSockets.GetAll();
    if (sockets.size() == 1) return receive(sockets.front().descriptor, 0);

    const auto receiveFromAny = [&] {
        ssize_t length = -1;
        for (const CmPortSockets::SmSocket& each : sockets) {
            length = receive(each.descriptor, MSG_DONTWAIT);
            if (length >= 0 || errno != EAGAIN) break;
        }
        return length;
    };
    // Try to receive before waiting, which saves a system call for each datagram that is already there.
    const ssize_t length = receiveFromAny();
    if (length >= 0 || errno != EAGAIN || (fcntl(sockets.front().descriptor, F_GETFL) & O_NONBLOCK) != 0) return length;
    pollfd wanted[] = {{sockets[0].descriptor, POLLIN, 0}, {sockets[1].descriptor, POLLIN, 0}};
    if (poll(wanted, std::size(wanted), -1) < 0) return -1;
    return receiveFromAny();
}

}  // namespace NmSocket
