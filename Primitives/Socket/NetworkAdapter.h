// The host's wired network adapters that are up, with their addresses.
//
// Loopback and wireless adapters are left out. Address texts have no port; an IPv6 scope follows as "%3".
//
// Threads: plain values. Failures: EnumerateAdapters throws NmError::CmError; conversions answer false.
#pragma once

#include <sys/socket.h>

#include <cstdint>
#include <string>
#include <vector>

struct ifaddrs;

namespace NmNetworkAdapter {

// The numeric text of an IPv4 or IPv6 address. False leaves the text as it was.
bool ConvertAddressToString(const sockaddr_storage& address, std::string& text);
// False when the text is no numeric address of that family.
bool ConvertStringToAddress(const std::string& text, int family, sockaddr_storage& address);

struct SmAdapterAddress {
    SmAdapterAddress() = default;
    explicit SmAdapterAddress(const sockaddr_storage& address);

    int GetFamily() const { return mFamily; }  // AF_INET or AF_INET6
    std::string GetAddress() const { return mAddress; }
    std::string GetNetmask() const { return mNetmask; }  // empty when unknown
    void SetNetmask(const std::string& netmask) { mNetmask = netmask; }
    bool ToSocketAddress(int family, sockaddr_storage& address) const;

private:
    int mFamily = AF_UNSPEC;
    std::string mAddress;
    std::string mNetmask;
};

// The mask with so many leading one bits, in the form of the entry's family.
void SetNetmaskFromPrefix(SmAdapterAddress& entry, unsigned length);
// The address that reaches all hosts of the entry's IPv4 network; an empty one when its texts are no such addresses.
SmAdapterAddress GetBroadcastAddress(const SmAdapterAddress& entry);

class CmNetworkAdapterInfo;

class CmNetworkAdapterInfoOS {
public:
    virtual ~CmNetworkAdapterInfoOS() = default;

    static std::vector<CmNetworkAdapterInfo> EnumerateAdapters();
    // The same out of a list as getifaddrs makes it, and a folder as /sys/class/net.
    static std::vector<CmNetworkAdapterInfo> ReadAdapters(const ifaddrs* list, const std::string& systemFolder);

    std::uint32_t GetIndex() const { return mIndex; }
    std::uint32_t GetType() const { return 6; }  // Ethernet
    std::string GetName() const { return mName; }
    std::string GetDescription() const { return mDescription; }
    std::vector<std::uint8_t> GetPhysicalAddress() const { return mPhysicalAddress; }
    std::vector<SmAdapterAddress> GetAddresses() const { return mAddresses; }
    // The same addresses in the same order.
    const std::vector<sockaddr_storage>& GetSocketAddresses() const { return mSocketAddresses; }
    // One for each IPv4 address.
    std::vector<SmAdapterAddress> GetBroadcastAddresses() const { return mBroadcastAddresses; }

    // Null when the adapter has no IPv4 address.
    const sockaddr_storage* GetFirstIPv4SocketAddress() const;
    // The scope in which its IPv6 addresses are valid; 0 when it has none.
    std::uint32_t GetIPv6ScopeId() const;

private:
    void AddAddress(const sockaddr& address);
    void SetNetmasks(const std::vector<unsigned>& prefixLengths);

    std::uint32_t mIndex = 0;
    std::string mName;
    std::string mDescription;
    std::vector<std::uint8_t> mPhysicalAddress;
    std::vector<SmAdapterAddress> mAddresses;
    std::vector<sockaddr_storage> mSocketAddresses;
    std::vector<SmAdapterAddress> mBroadcastAddresses;
};

class CmNetworkAdapterInfo : public CmNetworkAdapterInfoOS {};

}  // namespace NmNetworkAdapter
