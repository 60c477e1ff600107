// The image-server source as a host sees it: all three media types, live and recorded, with all properties.
#include <Ostrakit/Ostrakit.h>
#include <gtest/gtest.h>

#include <memory>
#include <optional>

#include "Testing/ImageServer/StandInImageServer.h"
#include "Testing/Network.h"
#include "Toolkits/Entry/DataForTests.h"

namespace {

using namespace NmTesting;
using namespace NmToolkit;

class ImageServerHost : public testing::TestWithParam<std::tuple<SmServedMedia, bool>> {};

TEST_P(ImageServerHost, GetsEveryByteAndProperty) {
    const SmServedMedia media = std::get<SmServedMedia>(GetParam());
    std::vector<ServedPacket> packets;
    for (const std::int64_t time : {1000, 1040, 2000}) {
        // The packet in the middle is much larger than its neighbours, so packets of unequal size
        // follow each other. Audio packets do not use this size.
        const std::size_t size = time == 1040 ? 40000 : 20;
        // The integer division rounds down to a full second: 1000 and 1040 both give 1000, and
        // 2000 gives 2000.
        packets.push_back(media == SmServedMedia::Video   ? MakeFakeVideoPacket(time, time / 1000 * 1000, size)
                          : media == SmServedMedia::Audio ? MakeFakeAudioPacket(time, 40)
                                                          : MakeFakeMetadataPacket(time, size));
    }
    // The status interval equals the number of packets, so one status is expected right after the
    // third packet.
    SmServedDevice device{.media = media, .records = GroupIntoRecords(packets, 2), .statusInterval = 3};
    // Must stop the test on failure, because the next lines index both records.
    ASSERT_EQ(device.records.size(), 2u);
    // The first record gets sequence number 7, the motion flags "01", a signature and a mask. The
    // flags make packet 1000 still and packet 1040 moving. The second record gets only a number,
    // so its texts show that nothing leaks over from the first.
    device.records[0] = {1000, device.records[0].packets, 7, "01", "SIG", MakeMaskXml(16, 3)};
    device.records[1].sequence = 8;
    // Audio has no picture to mask, so the mask is expected with the other two media only.
    const std::string signedAndMasked = media == SmServedMedia::Audio ? " signed SIG" : " signed SIG masked row 3";

    CmStandInImageServer server;
    std::optional<CmRelay> relay;
    if (std::get<bool>(GetParam())) relay.emplace(server.GetPort(), SmRelayRules{.pieceSize = 1});
    const std::string description =
        server.GetDescription(server.AddDevice(device), {}, relay ? relay->GetPort() : server.GetPort());
    // Declared after the server and the relay, so it is destroyed before them and can still reach
    // them while it closes.
    const std::unique_ptr<ImToolkit, void (*)(ImToolkit*)> toolkit(CreateInstance(description.c_str()), DeleteInstance);
    auto* const live = dynamic_cast<ImLiveSourceToolkit*>(toolkit.get());
    auto* const playback = dynamic_cast<ImPlaybackSourceToolkit*>(toolkit.get());
    ASSERT_TRUE(live != nullptr && playback != nullptr);
    const std::set<std::string> keys = {PropertyKeys::NextBeginTime,  PropertyKeys::PreviousBeginTime,
                                        PropertyKeys::SequenceNumber, PropertyKeys::RecordedSignatures,
                                        PropertyKeys::HasMotion,      PropertyKeys::PrivacyMask};
    std::set<std::string> provided;
    live->Connect(keys, provided, 60000);
    // The source must confirm the whole set of properties that was asked for.
    EXPECT_EQ(provided, keys);

    ImData* data = nullptr;
    // The toolkit hands over a raw pointer that the caller must delete; owner frees the item
    // before whenever it takes a new one.
    std::unique_ptr<ImData> owner;
    live->StartLiveStream(nullptr);
    // Live, the neighbours are single packets: 1040 lies between 1000 and 2000. The first packet
    // has no previous one and the last no next one.
    const std::string liveProperties[] = {" next 1040 sequence 7 still" + signedAndMasked,
                                          " previous 1000 next 2000 sequence 7 moving" + signedAndMasked,
                                          " previous 1040 sequence 8 still"};
    for (std::size_t i = 0; i < packets.size(); ++i) {
        ASSERT_EQ(live->GetLiveData(data, 60000), StatusSuccess);
        owner.reset(data);
        EXPECT_EQ(GetBytes(*data), packets[i]);
        EXPECT_EQ(DescribeProperties(*data), liveProperties[i]);
    }
    ASSERT_EQ(live->GetLiveData(data, 60000), StatusSuccess);
    owner.reset(data);
    // The cast to a reference throws if the item is not a status, for example a fourth packet.
    EXPECT_EQ(dynamic_cast<ImLiveStatusData&>(*data).GetStatusTime(), 2000);
    live->StopLiveStream();

    // In playback the neighbours are records, so the first one names 2000 as next, not 1040. It
    // counts as moving because one of its two packets moves.
    const std::string recordProperties[] = {" next 2000 sequence 7 moving" + signedAndMasked,
                                            " previous 1000 sequence 8 still"};
    // Packets inside a record carry neither neighbours nor signature nor mask, which belong to the
    // record as a whole.
    const std::string elementProperties[] = {" sequence 7 still", " sequence 7 moving", " sequence 8"};
    std::size_t index = 0;
    for (const std::string& expected : recordProperties) {
        // The index counts packets and is 0 only before the first record; at the second one it is
        // 2.
        ASSERT_EQ(index == 0 ? playback->MoveFirst() : playback->MoveNext(), StatusSuccess);
        ASSERT_EQ(playback->GetData(data), StatusSuccess);
        owner.reset(data);
        EXPECT_EQ(DescribeProperties(*data), expected);
        for (const ImMediaData* element : dynamic_cast<ImMediaDataVector&>(*data).GetMediaDataVector()) {
            // at() throws if the records hold more packets than were served.
            EXPECT_EQ(GetBytes(*element), packets.at(index));
            EXPECT_EQ(DescribeProperties(*element), elementProperties[index++]);
        }
    }
    // Catches records that hold fewer packets than were served.
    EXPECT_EQ(index, packets.size());
}

// The array is indexed by the value of the enum, so its order must be that of SmServedMedia. A
// name is, for example, AudioInSingleBytes.
std::string GetCaseName(const testing::TestParamInfo<ImageServerHost::ParamType>& info) {
    const char* media[] = {"Video", "Audio", "Metadata"};
    return std::string(media[static_cast<int>(std::get<0>(info.param))]) +
           (std::get<1>(info.param) ? "InSingleBytes" : "");
}
// Three media, with and without the relay, make six cases.
INSTANTIATE_TEST_SUITE_P(, ImageServerHost,
                         testing::Combine(testing::Values(SmServedMedia::Video, SmServedMedia::Audio,
                                                          SmServedMedia::Metadata),
                                          testing::Bool()),
                         GetCaseName);

}  // namespace
