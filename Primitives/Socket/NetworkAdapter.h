// Lists the host's wired network adapters that are up, with their addresses.
//
// Loopback and wireless adapters are omitted. Address strings have no port, and an IPv6 scope is appended as in "%3".
//
// These are value types. EnumerateAdapters throws NmError::CmError; the conversions return false on failure.
#pragma once

#include <sys/socket.h>

#include <cstdint>
#include <string>
#include <vector>

struct ifaddrs;

namespace NmNetworkAdapter {

// Formats an IPv4 or IPv6 address numerically. On failure, returns false and leaves the string unchanged.
bool ConvertAddressToString(const sockaddr_storage& address, std::string& text);
// Returns false if the string is not a numeric address of that family.
bool ConvertStringToAddress(const std::string& text, int family, sockaddr_storage& address);

struct SmAdapterAddress {
    SmAdapterAddress() = default;
    explicit SmAdapterAddress(const sockaddr_storage& address);

    int GetFamily() const { return mFamily; }  // AF_INET or AF_INET6
    std::string GetAddress() const { return mAddress; }
    std::string GetNetmask() const { return mNetmask; }  // Empty if unknown.
    void SetNetmask(const std::string& netmask) { mNetmask = netmask; }
    bool ToSocketAddress(int family, sockaddr_storage& address) const;

private:
    int mFamily = AF_UNSPEC;
    std::string mAddress;
    std::string mNetmask;
};

// Sets the entry's netmask to `length` leading one bits, in the notation of its family.
void SetNetmaskFromPrefix(SmAdapterAddress& entry, unsigned length);
// Returns the broadcast address of the entry's IPv4 network, or an empty address if the entry is not valid IPv4.
SmAdapterAddress GetBroadcastAddress(const SmAdapterAddress& entry);

class CmNetworkAdapterInfo;

class CmNetworkAdapterInfoOS {
public:
    virtual ~CmNetworkAdapterInfoOS() = default;

    static std::vector<CmNetworkAdapterInfo> EnumerateAdapters();
    // Reads the adapters from a list in the format of getifaddrs and a directory in the layout of /sys/class/net.
    static std::vector<CmNetworkAdapterInfo> ReadAdapters(const ifaddrs* list, const std::string& systemFolder);

    std::uint32_t GetIndex() const { return mIndex; }
    std::uint32_t GetType() const { return 6; }  // Ethernet
    std::string GetName() const { return mName; }
    std::string GetDescription() const { return mDescription; }
    std::vector<std::uint8_t> GetPhysicalAddress() const { return mPhysicalAddress; }
    std::vector<SmAdapterAddress> GetAddresses() const { return mAddresses; }
    // Returns the same addresses as socket addresses, in the same order.
    const std::vector<sockaddr_storage>& GetSocketAddresses() const { return mSocketAddresses; }
    // Returns one broadcast address for each IPv4 address.
    std::vector<SmAdapterAddress> GetBroadcastAddresses() const { return mBroadcastAddresses; }

    // Returns null if the adapter has no IPv4 address.
    const sockaddr_storage* GetFirstIPv4SocketAddress() const;
    // Returns the scope of the adapter's IPv6 addresses, or 0 if it has none.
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
