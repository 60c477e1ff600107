// These tests use only the loopback interface.
#include "Primitives/Socket/DatagramSocket.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <netinet/in.h>

#include "Primitives/Socket/AdapterListForTests.h"
#include "Primitives/Socket/ConnectedPairForTests.h"

using namespace NmSocket;

namespace {

struct SmFamily {
    const char* name;
    int family;
    const char* host;
};
void PrintTo(const SmFamily& f, std::ostream* out) { *out << f.name; }
constexpr const char* Group = "239.255.42.99";  // There are no IPv6 groups on loopback.

NmNetworkAdapter::CmNetworkAdapterInfo LoopbackWith(const std::string& address) {
    NmNetworkAdapter::CmAdapterList list;
    list.AddLink("lo", static_cast<int>(if_nametoindex("lo")));
    list.AddAddress("lo", address, "255.0.0.0");
    list.AddAddress("lo", "::1", "ffff::");
    return list.Read().front();
}
const NmNetworkAdapter::CmNetworkAdapterInfo& Loopback() {
    static const auto adapter = LoopbackWith("127.0.0.1");
    return adapter;
}

void Send(CmDatagramSocket& from, const char* host, std::uint16_t port, const std::string& text) {
    CmDatagram datagram(text.size());
    datagram.Write(text.data(), text.size());
    EXPECT_TRUE(from.SendDatagram(datagram, CmDatagramSocket::SmHost(port, host, AF_UNSPEC, false).address));
}

std::string ReceiveNow(CmDatagramSocket& by) {
    std::list<int> descriptors;
    by.GetDescriptors(descriptors);
    for (const int each : descriptors) fcntl(each, F_SETFL, O_NONBLOCK);
    CmDatagram datagram(100);
    sockaddr_storage from;
    if (!by.ReceiveDatagram(datagram, from)) return "nothing";
    std::string text(datagram.GetLength(), ' ');
    EXPECT_EQ(datagram.Read(text.data(), 100), text.size());
    return text;
}

// On a busy system, delivery takes a while even on loopback.
std::string Receive(CmDatagramSocket& by) {
    std::list<int> descriptors;
    by.GetDescriptors(descriptors);
    std::vector<pollfd> wanted;
    for (const int each : descriptors) wanted.push_back({each, POLLIN, 0});
    poll(wanted.data(), wanted.size(), 20'000);
    return ReceiveNow(by);
}

class CmFamily : public testing::TestWithParam<SmFamily> {
protected:
    void SetUp() override {
        const CmDatagramSocket::SmHost loopback(9, GetParam().host, GetParam().family, true);
        if (loopback.address.ss_family != GetParam().family) GTEST_SKIP() << "this host has no " << GetParam().name;
    }
};
INSTANTIATE_TEST_SUITE_P(, CmFamily,
                         testing::Values(SmFamily{"IPv4", AF_INET, "127.0.0.1"}, SmFamily{"IPv6", AF_INET6, "::1"}),
                         [](const auto& info) { return info.param.name; });

}  // namespace

TEST(Datagram, IsAStreamWithinItsBuffer) {
    std::uint8_t buffer[6] = {'a', 'b', 'c', 'd'};
    CmDatagram datagram(4, sizeof buffer, buffer);
    char text[10];
    EXPECT_EQ(datagram.Read(text, 10), 4u);
    EXPECT_EQ(datagram.Read(text, 10), 0u);
    EXPECT_EQ(datagram.Write("12", 2), 2u);
    EXPECT_EQ(datagram.GetLength(), 4u);
    EXPECT_EQ(datagram.Write("34567", 5), 4u);
    EXPECT_EQ(datagram.Read(text, 10), 2u);
    EXPECT_EQ(std::string(text, 2), "56");
    EXPECT_EQ(std::string(buffer, buffer + 6), "123456");
}

TEST_P(CmFamily, ReceivesOnThePortOfBothFamilies) {
    CmDatagramSocket receiver, sender;
    const std::uint16_t port = receiver.Open(0), own = sender.Open(0);
    Send(sender, GetParam().host, port, "hello");
    CmDatagram datagram(5);
    sockaddr_storage from;
    ASSERT_TRUE(receiver.ReceiveDatagram(datagram, from));
    EXPECT_EQ(std::string(datagram.GetData(), datagram.GetData() + datagram.GetLength()), "hello");
    EXPECT_EQ(getPort(reinterpret_cast<sockaddr*>(&from)), own);
    EXPECT_TRUE(receiver.SendDatagram(datagram, from));
    EXPECT_EQ(Receive(sender), "hello");
    EXPECT_EQ(ReceiveNow(sender), "nothing");
    EXPECT_EQ(sender.GetLastError(), 10035u);
}

TEST_P(CmFamily, RestrictedSocketHearsOnlyItsSource) {
    CmDatagramSocket source, stranger, receiver;
    const std::uint16_t sourcePort = source.Open(0), port = receiver.Open(0, "", 0, false, GetParam().family);
    stranger.Open(0);
    Send(stranger, GetParam().host, port, "too early");
    EXPECT_EQ(receiver.Open(1, "[" + std::string(GetParam().host) + "]", sourcePort), 1);
    Send(stranger, GetParam().host, port, "foreign");
    Send(source, GetParam().host, port, "ours");
    EXPECT_EQ(Receive(receiver), "ours");
    EXPECT_EQ(ReceiveNow(receiver), "nothing");
}

// A connected socket would receive nothing from its groups.
TEST(DatagramSocket, RestrictionHoldsForGroups) {
    CmDatagramSocket source, stranger, receiver;
    const std::uint16_t port = receiver.Open(0, "127.0.0.1", source.Open(0));
    stranger.Open(0);
    for (CmDatagramSocket* each : {&receiver, &source, &stranger}) each->JoinMulticastGroup(Group, &Loopback());
    Send(stranger, Group, port, "foreign");
    Send(source, Group, port, "ours");
    EXPECT_EQ(Receive(receiver), "ours");
    EXPECT_EQ(ReceiveNow(receiver), "nothing");
}

TEST(DatagramSocket, GroupsReachThoseThatJoined) {
    CmDatagramSocket joined, joinedToo, other, sender;
    const std::uint16_t port = joined.Open(0, "", 0, true);
    joinedToo.Open(port, "", 0, true);
    other.Open(port, "", 0, true);
    sender.Open(0);
    for (CmDatagramSocket* each : {&joined, &sender}) each->JoinMulticastGroup(Group, &Loopback());
    // The adapter is selected by its index, because others may have the same address.
    const auto numbered = LoopbackWith("192.0.2.7");
    joinedToo.JoinMulticastGroup(Group, &numbered);
    joined.SetReceiveBufferSize(1'000'000);
    Send(sender, Group, port, "frame");
    EXPECT_EQ(Receive(joined), "frame");
    EXPECT_EQ(Receive(joinedToo), "frame");
    EXPECT_EQ(ReceiveNow(other), "nothing");
}

TEST(DatagramSocket, ReceiveBufferIsAsLargeAsTheSystemAllows) {
    CmDatagramSocket socket;
    socket.Open(0, "", 0, false, AF_INET);
    const auto getSize = [&] {
        int size = 0;
        socklen_t length = sizeof size;
        getsockopt(socket.GetDescriptor(), SOL_SOCKET, SO_RCVBUF, &size, &length);
        return size;
    };
    socket.SetReceiveBufferSize(100'000);
    const int moderate = getSize();
    socket.SetReceiveBufferSize(0xFFFFFFFF);
    EXPECT_GE(getSize(), moderate);
}

TEST(DatagramSocket, OneThatDoesNotFitIsAnError) {
    CmDatagramSocket socket;
    const std::uint16_t port = socket.Open(0);
    Send(socket, "127.0.0.1", port, std::string(101, 'x'));
    Send(socket, "127.0.0.1", port, std::string(100, 'y'));
    EXPECT_EQ(CodesOf([&] { Receive(socket); }), SmCodes{CmSocketError::Read});
    EXPECT_EQ(Receive(socket), std::string(100, 'y'));
}

TEST(DatagramSocket, FailuresNameTheOperation) {
    CmDatagramSocket first, second, plain;
    CmDatagram datagram(1);
    sockaddr_storage address = CmDatagramSocket::SmHost(9, "::1", AF_INET6, false).address;
    EXPECT_EQ(CodesOf([&] { second.SendDatagram(datagram, address); }), SmCodes{CmSocketError::Write});
    EXPECT_EQ(CodesOf([&] { second.ReceiveDatagram(datagram, address); }), SmCodes{CmSocketError::Read});
    EXPECT_EQ(CodesOf([&] { second.JoinMulticastGroup("239.1.2.3"); }), SmCodes{CmSocketError::JoinMulticastGroup});

    const std::uint16_t port = first.Open(0);
    EXPECT_EQ(CodesOf([&] { second.Open(port); }), SmCodes{CmSocketError::Open});
    EXPECT_EQ(CodesOf([&] { second.Open(0, "no host"); }), SmCodes{CmSocketError::Open});
    EXPECT_EQ(second.GetDescriptor(), InvalidDescriptor);

    plain.Open(0, "", 0, false, AF_INET);
    EXPECT_NE(plain.GetDescriptor(), InvalidDescriptor);
    EXPECT_EQ(CodesOf([&] { plain.SendDatagram(datagram, address); }), SmCodes{CmSocketError::Write});
    for (const char* group : {"localhost", "ff12::42:99", "192.0.2.1"})
        EXPECT_EQ(CodesOf([&] { plain.JoinMulticastGroup(group); }), SmCodes{CmSocketError::JoinMulticastGroup})
            << group;
    const NmNetworkAdapter::CmNetworkAdapterInfo withoutAddresses;
    EXPECT_EQ(CodesOf([&] { plain.JoinMulticastGroup("239.1.2.3", &withoutAddresses); }),
              SmCodes{CmSocketError::JoinMulticastGroup});
}

TEST(DatagramSocket, HostIsItsFirstAddressThatCanBeReached) {
    const auto find = [](const char* host, bool test) {
        std::string text = "none";
        NmNetworkAdapter::ConvertAddressToString(CmDatagramSocket::SmHost(7, host, AF_INET, test).address, text);
        return text;
    };
    EXPECT_EQ(find("localhost", true), "127.0.0.1");
    EXPECT_EQ(find("127.255.255.255", true), "127.255.255.255");
    EXPECT_THROW(find("no host", false), NmError::CmError);
}
