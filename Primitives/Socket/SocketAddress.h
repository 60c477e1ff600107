// Host names to addresses, and addresses to texts.
//
// Threads: any. Failures: NmError::CmError, CmSocketError where stated.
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
// Linked through ai_next; null when there are none.
using SmAddressList = std::unique_ptr<addrinfo, SmFreeAddresses>;

// As getaddrinfo, and with its result. "localhost" without a family yields the system's own answer, then the IPv4 and
// then the IPv6 loopback addresses, so that a server on either is found.
int GetAddressInfo(const char* node, const char* service, const addrinfo& hints, SmAddressList& result);
SmAddressList GetHostAddressList(const std::string& host, std::uint16_t port, int socketType, int addressFamily);

// The numeric text without port and brackets; an IPv6 scope follows as "%3". Throws CmSocketError 14.
std::string ConvertAddressToString(const sockaddr* address, socklen_t length);
// "[::1]" becomes "::1"; anything else stays. All hosts given to this module may have brackets.
std::string RemoveAddressBrackets(const std::string& text);
std::uint16_t getPort(const sockaddr* address);
std::string GetLocalHostName(int addressFamily);

}  // namespace NmSocket
