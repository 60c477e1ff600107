/*
 * Lists the Ethernet adapters that are up and running, with their addresses. The system's list has
 * a separate entry for each address, so ReadAdapters takes each suitable link-layer entry as an
 * adapter and goes through the whole list again for the IP addresses that bear its name. The alias
 * and the signs of a wireless device come from the adapter's own folder below systemFolder.
 */
#include "Primitives/Socket/NetworkAdapter.h"

#include <ifaddrs.h>
#include <net/if.h>
#include <net/if_arp.h>
#include <netinet/in.h>
#include <netpacket/packet.h>

#include <algorithm>
#include <bit>
#include <cerrno>
#include <filesystem>
#include <fstream>
#include <memory>
#include <string_view>

#include "Primitives/Error/Error.h"

namespace NmNetworkAdapter {
namespace {

// Returns the adapter's name without the label of the address, as in "eth0:1".
std::string_view NameOf(const ifaddrs& entry) {
    const std::string_view name = entry.ifa_name;
    return name.substr(0, name.find(':'));
}

// Wireless devices can also report the Ethernet type, so the folders tell them apart; a folder
// that cannot be examined counts as absent. The null test must come first, as the next ones read
// the address.
bool IsActiveWire(const ifaddrs& entry, const std::filesystem::path& folder) {
    std::error_code ignored;
    return entry.ifa_addr != nullptr && entry.ifa_addr->sa_family == AF_PACKET &&
           reinterpret_cast<const sockaddr_ll*>(entry.ifa_addr)->sll_hatype == ARPHRD_ETHER &&
           (entry.ifa_flags & IFF_UP) != 0 && (entry.ifa_flags & IFF_RUNNING) != 0 &&
           !std::filesystem::exists(folder / "wireless", ignored) &&
           !std::filesystem::exists(folder / "phy80211", ignored);
}

// Counts the set bits, for which the byte order does not matter: a mask of ff ff ff 00 gives 24.
// The address must not be null and must be IPv4 or IPv6, since anything but AF_INET is read as
// IPv6.
unsigned PrefixLengthOf(const ifaddrs& entry) {
    if (entry.ifa_netmask == nullptr) return 0;
    if (entry.ifa_addr->sa_family == AF_INET)
        return static_cast<unsigned>(
            std::popcount(reinterpret_cast<const sockaddr_in*>(entry.ifa_netmask)->sin_addr.s_addr));
    unsigned length = 0;
    for (const std::uint8_t byte : reinterpret_cast<const sockaddr_in6*>(entry.ifa_netmask)->sin6_addr.s6_addr)
        length += static_cast<unsigned>(std::popcount(byte));
    return length;
}

}  // namespace

std::vector<CmNetworkAdapterInfo> CmNetworkAdapterInfoOS::EnumerateAdapters() {
    ifaddrs* first = nullptr;
    if (getifaddrs(&first) != 0)
        NM_THROW(NmError::CmError, "GetAdaptersAddresses failed with error code " + std::to_string(errno));
    // Frees the list even when ReadAdapters throws.
    const std::unique_ptr<ifaddrs, decltype(&freeifaddrs)> list(first, freeifaddrs);
    return ReadAdapters(first, "/sys/class/net");
}

std::vector<CmNetworkAdapterInfo> CmNetworkAdapterInfoOS::ReadAdapters(const ifaddrs* list,
                                                                       const std::string& systemFolder) {
    std::vector<CmNetworkAdapterInfo> adapters;
    for (const ifaddrs* each = list; each != nullptr; each = each->ifa_next) {
        const std::filesystem::path folder = std::filesystem::path(systemFolder) / each->ifa_name;
        if (!IsActiveWire(*each, folder)) continue;
        const auto& link = *reinterpret_cast<const sockaddr_ll*>(each->ifa_addr);
        // The reference is valid until the next emplace_back, so only within this round.
        CmNetworkAdapterInfo& adapter = adapters.emplace_back();
        adapter.mIndex = static_cast<std::uint32_t>(link.sll_ifindex);
        adapter.mName = each->ifa_name;
        std::ifstream alias(folder / "ifalias");
        // The file may be missing or its first line empty.
        if (!std::getline(alias, adapter.mDescription) || adapter.mDescription.empty())
            adapter.mDescription = adapter.mName;
        adapter.mPhysicalAddress.assign(link.sll_addr,
                                        link.sll_addr + std::min<std::size_t>(link.sll_halen, sizeof link.sll_addr));

        std::vector<unsigned> prefixLengths;
        for (const ifaddrs* other = list; other != nullptr; other = other->ifa_next) {
            if (other->ifa_addr == nullptr || NameOf(*other) != adapter.mName) continue;
            if (other->ifa_addr->sa_family != AF_INET && other->ifa_addr->sa_family != AF_INET6) continue;
            adapter.AddAddress(*other->ifa_addr);
            // Added in step with AddAddress, one length for each address and in the same order. An
            // adapter without addresses stays in the result, with an empty list.
            prefixLengths.push_back(PrefixLengthOf(*other));
        }
        adapter.SetNetmasks(prefixLengths);
    }
    return adapters;
}

}  // namespace NmNetworkAdapter
