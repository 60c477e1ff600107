/*
 * Resolves host names to address lists and formats socket addresses as text. GetAddressInfo
 * returns the resolver's error code, for callers to whom a failure is an ordinary result.
 * GetHostAddressList passes that code to CheckLookup, which turns it into an exception.
 */
#include "Primitives/Socket/SocketAddress.h"

#include <arpa/inet.h>
#include <netinet/in.h>

#include <cerrno>

#include "Primitives/Common/TextEncoding.h"
#include "Primitives/Socket/Socket.h"

namespace NmSocket {

int GetAddressInfo(const char* node, const char* service, const addrinfo& hints, SmAddressList& result) {
    addrinfo* found = nullptr;
    const int error = getaddrinfo(node, service, &hints, &found);
    // On failure found has no defined value, so the result is set to null instead. That also makes
    // the next condition return the error.
    result.reset(error == 0 ? found : nullptr);
    if (result == nullptr || hints.ai_family != AF_UNSPEC || node == nullptr ||
        NmCommon::CompareStringsNoCase(node, "localhost") != 0)
        return error;

    // Use the numeric addresses. If the hosts file lacks a name, the resolver would ask a name server, which can take
    // seconds.
    addrinfo* last = result.get();
    // Appends behind the resolver's own addresses, which are therefore tried first by a caller
    // that goes in order. An address that the resolver has already returned appears twice. A
    // loopback address that cannot be converted is skipped.
    for (const char* loopback : {"127.0.0.1", "::1"}) {
        while (last->ai_next != nullptr) last = last->ai_next;
        if (getaddrinfo(loopback, service, &hints, &found) == 0) last->ai_next = found;
    }
    return 0;
}

void CheckLookup(int result) {
    if (result == 0) return;
    const NmError::CmError cause(NM_LOCATION, gai_strerror(result));
    NM_THROW(NmError::CmError, "Error getting host address list from host name and port number!", cause);
}

SmAddressList GetHostAddressList(const std::string& host, std::uint16_t port, int socketType, int addressFamily) {
    addrinfo hints{};
    hints.ai_family = addressFamily;
    hints.ai_socktype = socketType;
    SmAddressList list;
    // The temporary strings live until the end of this statement, so their pointers stay valid
    // during the lookup.
    CheckLookup(GetAddressInfo(RemoveAddressBrackets(host).c_str(), std::to_string(port).c_str(), hints, list));
    return list;
}

std::string ConvertAddressToString(const sockaddr* address, socklen_t length) {
    char text[INET6_ADDRSTRLEN];
    const void* number = nullptr;
    std::uint32_t scope = 0;
    // The length is checked before the cast, so a truncated address ends in the error below.
    if (address->sa_family == AF_INET && length >= sizeof(sockaddr_in)) {
        number = &reinterpret_cast<const sockaddr_in*>(address)->sin_addr;
    } else if (address->sa_family == AF_INET6 && length >= sizeof(sockaddr_in6)) {
        number = &reinterpret_cast<const sockaddr_in6*>(address)->sin6_addr;
        scope = reinterpret_cast<const sockaddr_in6*>(address)->sin6_scope_id;
    }
    if (number == nullptr || inet_ntop(address->sa_family, number, text, sizeof text) == nullptr) {
        // Set before the cause is created, which is given no error code of its own.
        errno = EAFNOSUPPORT;
        const NmError::CmSystemError cause(NM_LOCATION, "");
        NM_THROW(CmSocketError, "Error converting ip address to string!", CmSocketError::GetAddressName, cause);
    }
    // Scope 3 gives a text such as "fe80::1%3". IPv4 addresses always have scope 0 here and get no
    // suffix.
    return scope == 0 ? text : std::string(text) + '%' + std::to_string(scope);
}

std::string RemoveAddressBrackets(const std::string& text) {
    // The size is checked first because front and back need a non-empty string. "[::1]" becomes
    // "::1", while a lone "[" is returned unchanged.
    const bool bracketed = text.size() >= 2 && text.front() == '[' && text.back() == ']';
    return bracketed ? text.substr(1, text.size() - 2) : text;
}

std::uint16_t getPort(const sockaddr* address) {
    if (address == nullptr) NM_THROW(NmError::CmError, "Error getting port number in use by socket file descriptor!");
    // IPv6 addresses have the port at the same position.
    return ntohs(reinterpret_cast<const sockaddr_in*>(address)->sin_port);
}

std::string GetLocalHostName(int) { return "localhost"; }

}  // namespace NmSocket
