/*
 * Decides whether a stream is fetched from the current server, from another port of it or from
 * another host. SelectRedirection goes through the offered entries in order. It looks up the host
 * of each URL and compares the addresses found with those of the local adapters, bit by bit under
 * the netmask. The first entry that fits changes the caller's server address and ends the search.
 * The first entry of the offer also serves as the fallback when a redirection is required.
 */
#include "Toolkits/MobileServerClient/Redirection.h"

#include <arpa/inet.h>

#include <algorithm>
#include <array>
#include <charconv>
#include <memory>
#include <optional>

#include "Primitives/Common/Strings.h"
#include "Primitives/HTTP/URL.h"
#include "Primitives/Socket/HostLookup.h"
#include "Toolkits/MobileServerProtocol/ProtocolFormat.h"

namespace NmMobileServerCommunication {
namespace {

using NmNetworkAdapter::SmAdapterAddress;
using AddressBytes = std::array<std::uint8_t, 16>;

std::vector<SmAdapterAddress> GetLocalAddresses(const SmClientOptions& options) {
    // Addresses given in the options replace the real adapters entirely, even if the list is
    // empty.
    if (options.localAddresses) return *options.localAddresses;
    std::vector<SmAdapterAddress> addresses;
    for (const auto& adapter : NmNetworkAdapter::CmNetworkAdapterInfo::EnumerateAdapters())
        for (const SmAdapterAddress& address : adapter.GetAddresses()) addresses.push_back(address);
    return addresses;
}

// An IPv4 address is padded with zeros.
std::optional<AddressBytes> ToBytes(int family, const std::string& text) {
    AddressBytes bytes{};
    // inet_pton accepts no zone, so a suffix such as "%eth0" is cut off first. Without a percent
    // sign, find returns npos and the whole text is used.
    if (inet_pton(family, text.substr(0, text.find('%')).c_str(), bytes.data()) != 1) return std::nullopt;
    return bytes;
}

bool IsInSameNetwork(int family, const std::string& candidate, const SmAdapterAddress& local) {
    if (family != local.GetFamily()) return false;
    // Settles equality first, so an address of our own matches even if its netmask cannot be
    // parsed.
    if (candidate == local.GetAddress()) return true;
    const auto a = ToBytes(family, candidate), b = ToBytes(family, local.GetAddress());
    const auto mask = ToBytes(family, local.GetNetmask());
    if (!a || !b || !mask) return false;
    // Bits that differ count only where the mask is set. With a mask byte of 240, 35 and 44 match:
    // they differ by 15, and 15 & 240 is 0. 35 and 51 differ by 16, which the mask keeps. The
    // padding of an IPv4 address is zero on both sides and changes nothing.
    for (std::size_t i = 0; i < mask->size(); ++i)
        if ((((*a)[i] ^ (*b)[i]) & (*mask)[i]) != 0) return false;
    return true;
}

// Returns the first address of the host that is in one of our networks.
std::optional<std::string> FindNearAddress(const SmServerAddress& server, const std::vector<SmAdapterAddress>& locals,
                                           const NmThread::CmDeadline& deadline, const CmCanceller& canceller) {
    std::shared_ptr<const addrinfo> addresses;
    // All calls wait for the same lookup.
    constexpr auto longestWait = NmTimeStamp::CmTimeSpan::FromMilliseconds(100);
    // The lookup is awaited in slices of at most 100 milliseconds, so that a cancellation is
    // noticed between them. A deadline in 250 milliseconds gives slices of about 100, 100 and 50.
    while (!addresses && !deadline.IsOver()) {
        canceller.ThrowIfCancelled();
        try {
            NmSocket::CmSocketCancelObject nobody;
            addresses =
                NmSocket::LookUpHost(server.host, std::min(deadline, NmThread::CmDeadline::After(longestWait)), nobody);
        } catch (const NmError::CmError&) {
            return std::nullopt;  // Servers also offer names that only other networks know.
        }
    }
    // If time ran out, there are no addresses and the loop does not start. Otherwise the order of
    // the host's addresses decides, not that of ours. An IPv6 result gets brackets, as a port will
    // follow the host.
    for (const addrinfo* each = addresses.get(); each != nullptr; each = each->ai_next) {
        const std::string text = NmSocket::ConvertAddressToString(each->ai_addr, each->ai_addrlen);
        for (const SmAdapterAddress& local : locals)
            if (IsInSameNetwork(each->ai_family, text, local))
                return each->ai_family == AF_INET6 ? "[" + text + "]" : text;
    }
    return std::nullopt;
}

bool IsPrivateServerAddress(const std::string& ip) {
    return ip.starts_with("10.") || ip.starts_with("172.16.") || ip.starts_with("192.168.") || ip == "127.0.0.1";
}

// Leaves the port unchanged on failure.
bool ParsePort(const std::string& text, std::uint16_t& port) {
    if (!text.starts_with(':')) return false;
    std::uint16_t number = 0;
    const char* const end = text.data() + text.size();
    const auto result = std::from_chars(text.data() + 1, end, number);
    // The whole rest must be a number of 16 bits: ":8081" gives 8081, while ":", ":80x" and
    // ":70000" fail.
    if (result.ec != std::errc() || result.ptr != end) return false;
    port = number;
    return true;
}

// The destination's scheme is ignored: a secure stream stays secure.
SmStreamStatus Redirect(SmServerAddress& server, const std::string& host, std::uint16_t port) {
    server.host = host;
    server.port = port;
    return SmStreamStatus::Redirected;
}

}  // namespace

bool ParseServerAddress(const std::string& text, SmServerAddress& address) {
    NmHTTP::SmURL url;
    // Parsed into a local object first, so that a failure leaves the caller's address untouched.
    if (!NmHTTP::ParseURL(text, url) || url.host.empty()) return false;
    address.host = url.hostKind == NmHTTP::SmURL::IPv6 ? "[" + url.host + "]" : url.host;
    // A port of zero means that the URL names none.
    address.port = url.port != 0 ? url.port : DefaultPort;
    address.isSecure = NmCommon::EqualsNoCase(url.scheme, "https");
    return true;
}

SmStreamStatus SelectRedirection(const SmRedirectionOffer& offer, const SmClientOptions& options,
                                 const NmThread::CmDeadline& deadline, SmServerAddress& server) {
    if (offer.videoChannels.empty()) return SmStreamStatus::Ready;
    // Read once, so that all entries are compared with the same set of networks.
    const std::vector<SmAdapterAddress> locals = GetLocalAddresses(options);
    SmServerAddress url;
    for (const std::string& text : offer.videoChannels) {
        // Checked for each entry, as one slow lookup can use up the time for all that follow.
        if (deadline.IsOver()) NM_THROW(NmError::CmError, "Timed out while choosing a destination!");
        // A URL outside our networks is passed over. If ":8081" comes next and the server's own
        // address is private, only the port changes, and the result is MovedToPort.
        if (ParseServerAddress(text, url)) {
            // A certificate names the host, not its address.
            if (const auto near = FindNearAddress(url, locals, deadline, *options.canceller))
                return Redirect(server, server.isSecure ? url.host : *near, url.port);
        } else if (IsPrivateServerAddress(offer.serverIP) && ParsePort(text, server.port)) {
            return SmStreamStatus::MovedToPort;
        }
    }
    // Nothing fits, but the server can deliver the stream itself, so its address stays as it is.
    if (!offer.isRequired) return SmStreamStatus::Ready;
    // The host is taken as written, without a lookup, because its network no longer matters.
    if (ParseServerAddress(offer.videoChannels.front(), url)) return Redirect(server, url.host, url.port);
    // Here a port is accepted without a look at the server's address. If the entry is no port
    // either, nothing changes and the result is Ready.
    return ParsePort(offer.videoChannels.front(), server.port) ? SmStreamStatus::MovedToPort : SmStreamStatus::Ready;
}

}  // namespace NmMobileServerCommunication
