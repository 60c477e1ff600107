/*
 * Converts addresses between socket and text form, and derives netmasks and broadcast addresses
 * from prefix lengths. AddAddress stores each address in both forms at the same index of two
 * vectors. SetNetmasks comes after all addresses have been added, since an address may take its
 * prefix length from a later one.
 */
#include "Primitives/Socket/NetworkAdapter.h"

#include <netinet/in.h>

#include <algorithm>
#include <cstring>
#include <span>

#include "Primitives/Socket/Socket.h"
#include "Primitives/Socket/SocketAddress.h"

namespace NmNetworkAdapter {
namespace {

// Returns the address in network byte order. It is empty for families other than IPv4 and IPv6.
std::span<std::uint8_t> BytesOf(sockaddr_storage& address) {
    if (address.ss_family == AF_INET)
        return {reinterpret_cast<std::uint8_t*>(&reinterpret_cast<sockaddr_in&>(address).sin_addr), 4};
    if (address.ss_family == AF_INET6) return reinterpret_cast<sockaddr_in6&>(address).sin6_addr.s6_addr;
    return {};
}

}  // namespace

bool ConvertAddressToString(const sockaddr_storage& address, std::string& text) {
    try {
        // The assignment happens only once the conversion has returned, so an exception leaves the
        // text as it was.
        text = NmSocket::ConvertAddressToString(reinterpret_cast<const sockaddr*>(&address), sizeof address);
        return true;
    } catch (const NmSocket::CmSocketError&) {
        return false;
    }
}

bool ConvertStringToAddress(const std::string& text, int family, sockaddr_storage& address) {
    addrinfo hints{};
    hints.ai_flags = AI_NUMERICHOST;
    hints.ai_family = family;
    NmSocket::SmAddressList found;
    if (family == AF_UNSPEC || NmSocket::GetAddressInfo(text.c_str(), nullptr, hints, found) != 0) return false;
    // An IPv4 address fills only the start of the storage. Clearing it first removes what an
    // earlier, longer address left behind. A failed lookup returns before this and changes
    // nothing.
    address = {};
    std::memcpy(&address, found->ai_addr, found->ai_addrlen);
    return true;
}

// If the conversion fails, the text stays empty but the family is still recorded.
SmAdapterAddress::SmAdapterAddress(const sockaddr_storage& address) : mFamily(address.ss_family) {
    ConvertAddressToString(address, mAddress);
}

bool SmAdapterAddress::ToSocketAddress(int family, sockaddr_storage& address) const {
    return ConvertStringToAddress(mAddress, family, address);
}

void SetNetmaskFromPrefix(SmAdapterAddress& entry, unsigned length) {
    sockaddr_storage mask{};
    mask.ss_family = static_cast<sa_family_t>(entry.GetFamily());
    // Each byte takes up to 8 of the remaining bits. A length of 20 gives 8, 8, 4 and 0 bits, and
    // 0xFF00 >> 4 is 0x0FF0, whose low byte is 0xF0, so the mask is 255.255.240.0. A length beyond
    // the address sets all bits.
    for (std::uint8_t& byte : BytesOf(mask)) {
        const unsigned bits = std::min(length, 8u);
        byte = static_cast<std::uint8_t>(0xFF00 >> bits);
        length -= bits;
    }
    std::string text;
    if (ConvertAddressToString(mask, text)) entry.SetNetmask(text);
}

SmAdapterAddress GetBroadcastAddress(const SmAdapterAddress& entry) {
    sockaddr_storage address{}, mask{};
    if (!entry.ToSocketAddress(AF_INET, address) || !ConvertStringToAddress(entry.GetNetmask(), AF_INET, mask))
        return SmAdapterAddress(sockaddr_storage{});
    std::transform(BytesOf(address).begin(), BytesOf(address).end(), BytesOf(mask).begin(), BytesOf(address).begin(),
                   [](std::uint8_t a, std::uint8_t m) { return static_cast<std::uint8_t>(a | ~m); });
    return SmAdapterAddress(address);
}

void CmNetworkAdapterInfoOS::AddAddress(const sockaddr& address) {
    sockaddr_storage copy{};
    // Copies only the size of the actual type, as the source may be shorter than sockaddr_storage.
    // Every family but AF_INET is copied as IPv6, so callers must pass no third one.
    std::memcpy(&copy, &address, address.sa_family == AF_INET ? sizeof(sockaddr_in) : sizeof(sockaddr_in6));
    mSocketAddresses.push_back(copy);
    mAddresses.emplace_back(copy);
}

// A prefix length of 0 or of the whole address says nothing about the adapter's network. Such an address gets the
// prefix length of the first address that has a usable one.
void CmNetworkAdapterInfoOS::SetNetmasks(const std::vector<unsigned>& prefixLengths) {
    // There must be one prefix length for each address, in the same order. The index is not
    // checked.
    const auto isUsable = [&](std::size_t i) {
        return prefixLengths[i] != 0 && prefixLengths[i] != (mAddresses[i].GetFamily() == AF_INET ? 32 : 128);
    };
    for (std::size_t i = 0; i < mAddresses.size(); ++i) {
        std::size_t source = i;
        // Stops as soon as the source is usable, so an address with a usable length keeps its own.
        // With IPv4 lengths 32, 24 and 12, the first address gets 24. If none is usable, it keeps
        // its own length.
        for (std::size_t other = 0; !isUsable(source) && other < mAddresses.size(); ++other)
            if (mAddresses[other].GetFamily() == mAddresses[i].GetFamily() && isUsable(other)) source = other;
        SetNetmaskFromPrefix(mAddresses[i], prefixLengths[source]);
        // Needs the netmask set just above. Each call appends to the list.
        if (mAddresses[i].GetFamily() == AF_INET) mBroadcastAddresses.push_back(GetBroadcastAddress(mAddresses[i]));
    }
}

const sockaddr_storage* CmNetworkAdapterInfoOS::GetFirstIPv4SocketAddress() const {
    // The result points into mSocketAddresses, so it is valid only until that vector changes or
    // the adapter is destroyed.
    const auto found = std::find_if(mSocketAddresses.begin(), mSocketAddresses.end(),
                                    [](const sockaddr_storage& each) { return each.ss_family == AF_INET; });
    return found != mSocketAddresses.end() ? &*found : nullptr;
}

std::uint32_t CmNetworkAdapterInfoOS::GetIPv6ScopeId() const {
    const bool any = std::any_of(mSocketAddresses.begin(), mSocketAddresses.end(),
                                 [](const sockaddr_storage& each) { return each.ss_family == AF_INET6; });
    return any ? mIndex : 0;
}

}  // namespace NmNetworkAdapter
