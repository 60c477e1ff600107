#include "Primitives/Socket/PortSockets.h"

#include <netinet/in.h>
#include <sys/socket.h>

#include <cerrno>
#include <cstring>
#include <optional>

#include "Primitives/Socket/SocketAddress.h"

using NmError::CmSystemError;

namespace NmSocket {

static constexpr int MostAttempts = 1000;

CmNewSocket::CmNewSocket(const addrinfo& address)
    : mDescriptor(socket(address.ai_family, address.ai_socktype | SOCK_CLOEXEC, address.ai_protocol)) {
    // Otherwise the IPv6 socket would occupy the port for IPv4 as well.
    if (mDescriptor != InvalidDescriptor && address.ai_family == AF_INET6) SetOption(IPPROTO_IPV6, IPV6_V6ONLY, 1);
}

CmNewSocket::~CmNewSocket() {
    if (mDescriptor != InvalidDescriptor) CloseDescriptor(mDescriptor);
}

bool CmNewSocket::SetOption(int level, int option, int value) const {
    return setsockopt(mDescriptor, level, option, &value, sizeof value) == 0;
}

std::uint16_t CmPortSockets::Open(const addrinfo* addresses, std::uint16_t port, const SmOpener& opener) {
    for (int attempt = 1;; ++attempt) {
        try {
            return OpenAll(addresses, port, opener);
        } catch (const CmSystemError& error) {
            Close();
            // The system has chosen a port for the first family that is already in use for the second. Try another one.
            if (port != 0 || error.GetErrorCode() != EADDRINUSE || attempt == MostAttempts) throw;
        }
    }
}

std::uint16_t CmPortSockets::OpenAll(const addrinfo* addresses, std::uint16_t port, const SmOpener& opener) {
    std::optional<CmSystemError> missing;
    for (; addresses != nullptr; addresses = addresses->ai_next) {
        sockaddr_storage address{};
        std::memcpy(&address, addresses->ai_addr, addresses->ai_addrlen);
        reinterpret_cast<sockaddr_in&>(address).sin_port = htons(port);  // IPv6 has the port at the same position.
        addrinfo wanted = *addresses;
        wanted.ai_addr = reinterpret_cast<sockaddr*>(&address);
        mSockets.reserve(mSockets.size() + 1);  // So that the insertion below cannot fail and leak the socket.
        try {
            const SmSocket made{opener(wanted), wanted.ai_family};
            mSockets.insert(made.family == AF_INET ? mSockets.begin() : mSockets.end(), made);
            if (port != 0) continue;
            socklen_t length = sizeof address;
            if (getsockname(made.descriptor, wanted.ai_addr, &length) != 0)
                NM_THROW(CmSystemError, "Error getting socket name!");
            port = getPort(wanted.ai_addr);
        } catch (const CmSystemError& error) {
            if (error.GetErrorCode() != EAFNOSUPPORT) throw;
            missing.emplace(error);
        }
    }
    if (mSockets.empty() && missing) throw *missing;
    return port;
}

void CmPortSockets::Close() {
    while (!mSockets.empty()) Close(mSockets.back().descriptor);
}

void CmPortSockets::Close(int descriptor) {
    // If another thread is just starting a program, that has copies of all descriptors for a moment. Without the
    // shutdown, the port would still accept connections there.
    shutdown(descriptor, SHUT_RDWR);
    CloseDescriptor(descriptor);
    std::erase_if(mSockets, [=](const SmSocket& each) { return each.descriptor == descriptor; });
}

int CmPortSockets::GetDescriptor() const {
    return mSockets.size() == 1 ? mSockets.front().descriptor : InvalidDescriptor;
}

int CmPortSockets::Find(int family) const {
    for (const SmSocket& each : mSockets)
        if (each.family == family) return each.descriptor;
    return InvalidDescriptor;
}

void CmPortSockets::GetDescriptors(std::list<int>& descriptors) const {
    descriptors.clear();
    for (const SmSocket& each : mSockets) descriptors.push_back(each.descriptor);
}

}  // namespace NmSocket
