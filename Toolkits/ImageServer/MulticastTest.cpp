#include "Testing/ImageServer/RtpSender.h"
#include "Testing/Namespace.h"
#include "Toolkits/ImageServer/SourceForTests.h"

namespace NmToolkit {
namespace {

using namespace NmTesting;

constexpr char Group[] = "239.1.2.3";
constexpr std::uint16_t Port = 5004;  // The namespace has no other sockets.

// Joining a group needs a route, and the only one in this namespace leads to loopback.
bool IsInNetworkNamespace() {
    return IsInNamespace("-rn", "ip link set lo up multicast on && ip route add 224.0.0.0/4 dev lo");
}

TEST(Multicast, DeliversOneSendersFrames) {
    if (!IsInNetworkNamespace()) return;
    CmStandInImageServer server;
    SmServedDevice device = MakeDevice();
    device.records.back().packets.back() = MakeFakeVideoPacket(4200, 4000, 5000);
    server.AddDevice(device);
    const std::string mask = "<privacy_mask version='2'> " + EncodeBase64(MakeMaskXml(8, 0)) + " </privacy_mask>";

    for (const bool isMasked : {false, true}) {
        // The masked source is not told its sender.
        Source source(server.GetMulticastDescription(
            device.id, Group, Port, isMasked ? std::nullopt : std::optional(7u), isMasked ? mask : ""));
        std::set<std::string> provided;
        source.Connect({PropertyKeys::PrivacyMask}, provided, 0);
        for (int round = 0; round < 2; ++round) {
            source.StartLiveStream(nullptr);
            CmRtpSender sender(7, 65500, 1000), intruder(8);
            // The reader joins the group on its own thread. Status packages show when it has.
            do CmRtpSender::Send(sender.Cut(SmServedDevice{}), Group, Port);
            while (!TakeLiveData(source, 5));
            for (const auto& datagram : sender.Cut(device, isMasked ? SmRtpPayload::MaskedMedia : SmRtpPayload::Media))
                CmRtpSender::Send({intruder.Cut(MakeFakeVideoPacket(1, 1)).front(), datagram}, Group, Port);

            for (const SmServedRecord& record : device.records) {
                for (const ServedPacket& packet : record.packets) {
                    std::unique_ptr<ImData> data;
                    do data = TakeLiveData(source);
                    while (dynamic_cast<ImLiveStatusData*>(data.get()));
                    ASSERT_NE(data, nullptr);
                    EXPECT_EQ(ServedPacket(data->GetDataPointer(), data->GetDataPointer() + data->GetDataSize()),
                              packet);
                    EXPECT_EQ(data->GetProperty(PropertyKeys::PrivacyMask) != nullptr, isMasked);
                }
            }
            source.StopLiveStream();
        }
    }
    EXPECT_TRUE(server.GetRequests().empty());
}

// IPv6 groups do not work on loopback, but a datagram to the machine's own address reaches the same descriptor.
TEST(Multicast, WatchesTheDescriptorsOfBothAddressFamilies) {
    if (!std::filesystem::exists("/proc/net/if_inet6")) GTEST_SKIP() << "This system has no IPv6.";
    if (!IsInNetworkNamespace()) return;
    CmStandInImageServer server;
    const auto never = NmTimeStamp::CmTimeSpan::FromDays(1);  // The reader must not find the datagrams by waking up.
    Source source(server.GetMulticastDescription(server.AddDevice({}), Group, Port, 7),
                  {.multicastStart = never, .multicastSilence = never});
    source.ConnectSimple(0);
    source.StartLiveStream(nullptr);
    CmRtpSender sender(7);
    do CmRtpSender::Send(sender.Cut(SmServedDevice{}), Group, Port);
    while (!TakeLiveData(source, 5));
    for (const std::int64_t time : {1000, 2000, 3000}) {
        CmRtpSender::Send(sender.Cut(MakeFakeVideoPacket(time, time)), "::1", Port);
        std::int64_t received = 0;
        while (received == 0) received = TimeOf(TakeLiveData(source));  // The status packages have the time 0.
        ASSERT_EQ(received, time);
    }
}

TEST(Multicast, AReaderThatFailsAtOnceIsReported) {
    CmStandInImageServer server;
    Source source(
        server.GetMulticastDescription(server.AddDevice({}), Group, Port, 7, "<privacy_mask>bad</privacy_mask>"));
    std::set<std::string> provided;
    source.Connect({PropertyKeys::PrivacyMask}, provided, 0);
    source.StartLiveStream(nullptr);
    EXPECT_THAT(ErrorOf([&] { TakeLiveData(source); }), testing::StartsWith("NotConnected"));
}

}  // namespace
}  // namespace NmToolkit
