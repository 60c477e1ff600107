// Resolves host names and formats addresses.
//
// Thread-safe. Failures: NmError::CmError, or CmSocketError where stated.
#pragma once

#include <netdb.h>
#include <sys/socket.h>

#include <cstdint>
#include <memory>
#include <string>

namespace NmSocket {

struct SmFreeAddresses {
    void operator()(addrinfo* first) const { freeaddrinfo(first); }
};
// A list linked through ai_next. It is null if there are no addresses.
using SmAddressList = std::unique_ptr<addrinfo, SmFreeAddresses>;

// Works like getaddrinfo and returns its result. For "localhost" without a family, the system's result is followed by
// the IPv4 and IPv6 loopback addresses, so a server on either one is found.
int GetAddressInfo(const char* node, const char* service, const addrinfo& hints, SmAddressList& result);
// Throws NmError::CmError with the reason if a result of getaddrinfo is not 0.
void CheckLookup(int result);
SmAddressList GetHostAddressList(const std::string& host, std::uint16_t port, int socketType, int addressFamily);

// Formats the address numerically, without port or brackets. An IPv6 scope is appended as in "%3". Throws CmSocketError
// (GetAddressName).
std::string ConvertAddressToString(const sockaddr* address, socklen_t length);
// Turns "[::1]" into "::1" and leaves other strings unchanged. Every host argument in this module may have brackets.
std::string RemoveAddressBrackets(const std::string& text);
std::uint16_t getPort(const sockaddr* address);
std::string GetLocalHostName(int addressFamily);

}  // namespace NmSocket
