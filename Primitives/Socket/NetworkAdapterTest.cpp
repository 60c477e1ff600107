/*
 * Tests which links are listed, how netmasks and broadcast addresses are derived, and how address
 * texts convert. Most adapter tests build a list with CmAdapterList and read it back, so they do
 * not depend on the host's network. One test reads the real adapters and compares them with what
 * the system reports.
 */
#include "Primitives/Socket/NetworkAdapter.h"

#include <gmock/gmock.h>

#include <filesystem>

#include "Primitives/Socket/AdapterListForTests.h"
#include "Testing/TemporaryFolder.h"

using namespace NmNetworkAdapter;
using testing::ElementsAre;

namespace {

// An entry without a netmask ends in a space, which the expected broadcast addresses below
// include.
std::string Texts(const SmAdapterAddress& each) { return each.GetAddress() + " " + each.GetNetmask(); }

std::vector<std::string> Texts(const std::vector<SmAdapterAddress>& addresses) {
    std::vector<std::string> texts;
    for (const SmAdapterAddress& each : addresses) texts.push_back(Texts(each));
    return texts;
}

}  // namespace

TEST(NetworkAdapter, ListsWiresThatAreUp) {
    const NmTesting::CmTemporaryFolder system;
    // Apart from name and index, wlan0 is added just like eth1. This folder marks it as wireless.
    std::filesystem::create_directories(system / "wlan0/phy80211");
    std::filesystem::create_directories(system / "eth1");
    // The line break must not become part of the description. eth2 has no alias, so its name is
    // expected instead.
    NmTesting::WriteText(system / "eth1/ifalias", "Cameras\n");
    CmAdapterList list;
    list.AddLink("lo", 1, ARPHRD_LOOPBACK);
    list.AddLink("wlan0", 2);
    list.AddLink("eth0", 3, ARPHRD_ETHER, IFF_UP);  // No cable.
    list.AddLink("eth1", 4);
    list.AddLink("eth2", 5);
    const auto adapters = list.Read(system.GetPath());
    ASSERT_EQ(adapters.size(), 2u);
    EXPECT_EQ(adapters[0].GetIndex(), 4u);
    EXPECT_EQ(adapters[0].GetDescription(), "Cameras");
    EXPECT_EQ(adapters[1].GetDescription(), "eth2");
    EXPECT_THAT(adapters[0].GetPhysicalAddress(), ElementsAre(1, 2, 3, 4, 5, 6, 7, 8));
    // No address was added, so the scope is 0 although the index is 4.
    EXPECT_EQ(adapters[0].GetFirstIPv4SocketAddress(), nullptr);
    EXPECT_EQ(adapters[0].GetIPv6ScopeId(), 0u);
}

TEST(NetworkAdapter, AddressesHaveTheMaskOfTheirNetwork) {
    CmAdapterList list;
    list.AddLink("eth0", 3);
    list.AddLink("eth1", 4);
    list.AddAddress("eth0", "192.168.1.11", "255.255.255.255");
    // An address with the label "eth0:1" must be counted among those of eth0.
    list.AddAddress("eth0:1", "192.168.1.10", "255.255.255.0");
    list.AddAddress("eth0", "10.2.3.4", "255.240.0.0");
    list.AddAddress("eth0", "fd00::10", "ffff:ffff:ffff:fff0::");
    list.AddAddress("eth1", "10.9.9.9", "255.255.255.255");
    const auto adapters = list.Read();
    EXPECT_THAT(Texts(adapters.at(0).GetAddresses()),
                ElementsAre("192.168.1.11 255.255.255.0", "192.168.1.10 255.255.255.0", "10.2.3.4 255.240.0.0",
                            "fd00::10 ffff:ffff:ffff:fff0::"));
    // Four addresses give three entries, because the IPv6 address has no broadcast address.
    EXPECT_THAT(Texts(adapters.at(0).GetBroadcastAddresses()),
                ElementsAre("192.168.1.255 ", "192.168.1.255 ", "10.15.255.255 "));
    EXPECT_EQ(adapters.at(0).GetIPv6ScopeId(), 3u);
    // An address that is alone in its network keeps the full mask. With an empty one, every host would be local.
    EXPECT_THAT(Texts(adapters.at(1).GetAddresses()), ElementsAre("10.9.9.9 255.255.255.255"));
}

TEST(NetworkAdapter, ReadsThisHost) {
    for (const CmNetworkAdapterInfo& adapter : CmNetworkAdapterInfo::EnumerateAdapters()) {
        // On a host without matching adapters the loop body does not run, and the test passes.
        EXPECT_EQ(adapter.GetIndex(), if_nametoindex(adapter.GetName().c_str()));
        EXPECT_EQ(adapter.GetAddresses().size(), adapter.GetSocketAddresses().size());
    }
}

TEST(NetworkAdapter, AddressTextsConvertBothWays) {
    sockaddr_storage address{};
    // The scope is written as a number because formatting yields numbers. A text with an interface
    // name would not come back unchanged.
    for (const auto& [text, family] :
         {std::pair("192.0.2.7", AF_INET), {"2001:db8::7", AF_INET6}, {"fe80::1%1", AF_INET6}}) {
        ASSERT_TRUE(ConvertStringToAddress(text, family, address)) << text;
        EXPECT_EQ(SmAdapterAddress(address).GetAddress(), text);
    }
    EXPECT_FALSE(ConvertStringToAddress("192.0.2.7", AF_INET6, address));
    EXPECT_FALSE(ConvertStringToAddress("localhost", AF_INET, address));
    EXPECT_FALSE(ConvertStringToAddress("", AF_INET, address));
    std::string text = "kept";
    // The family of a zeroed address is AF_UNSPEC, which cannot be formatted.
    EXPECT_FALSE(ConvertAddressToString({}, text));
    EXPECT_EQ(text, "kept");
}
