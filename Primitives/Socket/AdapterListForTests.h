// Builds a list of network adapters in the system's format, for tests.
#pragma once

#include <ifaddrs.h>
#include <net/if.h>
#include <net/if_arp.h>
#include <netpacket/packet.h>

#include <cstring>
#include <list>
#include <string>
#include <vector>

#include "Primitives/Socket/NetworkAdapter.h"

namespace NmNetworkAdapter {

// Each call adds one entry to a linked list like that of getifaddrs, where a link and each of its
// addresses are separate entries with the same name.
class CmAdapterList {
public:
    void AddLink(const std::string& name, int index, unsigned short type = ARPHRD_ETHER,
                 unsigned flags = IFF_UP | IFF_RUNNING) {
        SmEntry& entry = Add(name, flags);
        auto& link = reinterpret_cast<sockaddr_ll&>(entry.address);
        // The stated address length is 20, although sll_addr holds 8 bytes; the bytes after them
        // are zeros of the larger sockaddr_storage.
        link = {AF_PACKET, 0, index, type, 0, 20, {1, 2, 3, 4, 5, 6, 7, 8}};
    }
    void AddAddress(const std::string& name, const std::string& address, const std::string& mask) {
        SmEntry& entry = Add(name, 0);
        // A colon occurs only in IPv6 addresses, and the mask must be of the same family.
        const int family = address.find(':') != address.npos ? AF_INET6 : AF_INET;
        ConvertStringToAddress(address, family, entry.address);
        ConvertStringToAddress(mask, family, entry.mask);
    }
    // Needs at least one entry, because front() of an empty list is undefined.
    std::vector<CmNetworkAdapterInfo> Read(const std::string& systemFolder = "/nowhere") const {
        return CmNetworkAdapterInfoOS::ReadAdapters(&mEntries.front().item, systemFolder);
    }

private:
    struct SmEntry {
        ifaddrs item{};
        std::string name;
        sockaddr_storage address{}, mask{};
    };

    SmEntry& Add(const std::string& name, unsigned flags) {
        ifaddrs* const last = mEntries.empty() ? nullptr : &mEntries.back().item;
        SmEntry& entry = mEntries.emplace_back();
        if (last != nullptr) last->ifa_next = &entry.item;
        entry.name = name;
        // Points into the entry's own string, so the name must be assigned first.
        entry.item.ifa_name = entry.name.data();
        entry.item.ifa_flags = flags;
        entry.item.ifa_addr = reinterpret_cast<sockaddr*>(&entry.address);
        entry.item.ifa_netmask = reinterpret_cast<sockaddr*>(&entry.mask);
        return entry;
    }

    // The entries point to each other and into themselves, so they must not move; a std::list
    // keeps them in place as it grows.
    std::list<SmEntry> mEntries;
};

}  // namespace NmNetworkAdapter
