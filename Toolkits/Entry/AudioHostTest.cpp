// The audio toolkit as a host sees it, around the image-server source.
#include <Ostrakit/Ostrakit.h>
#include <gtest/gtest.h>

#include <memory>
#include <optional>

#include "Testing/Clips.h"
#include "Testing/ImageServer/StandInImageServer.h"
#include "Testing/ToolkitPage.h"
#include "Toolkits/Audio/ListenerForTests.h"

namespace {

using namespace NmTesting;
using namespace NmToolkit;

class AudioHost : public testing::Test {
protected:
    static constexpr std::int64_t Start = 1'700'000'000'000;

    void Create(std::size_t packetsPerRecord) {
        // Three packets follow each other at intervals of 20, then comes a gap up to 300.
        for (const std::int64_t time : {0, 20, 40, 300, 320}) packets.push_back(MakeFakeAudioPacket(Start + time, 20));
        id = server->AddDevice({.media = SmServedMedia::Audio, .records = GroupIntoRecords(packets, packetsPerRecord)});
        const std::string description = "<toolkit type='audio'><provider>aud</provider><config>" +
                                        server->GetDescription(id) + "</config></toolkit>";
        toolkit.reset(dynamic_cast<ImAudioToolkit*>(CreateInstance(description.c_str())));
        ASSERT_NE(toolkit, nullptr);
        listener->Attach(*toolkit);
    }
    // Expects the packets from that index on as the next packages.
    void ExpectToHear(std::size_t first) {
        // The comparison leaves out the header of the served packet, since the host gets only the
        // bytes behind it.
        constexpr std::size_t headerLength = 42;
        // The member heard counts the packages checked so far in the whole test. With five
        // packets, index 0 waits for 0 + 5 - 0 = 5 packages, and playing again from index 1 waits
        // for 5 + 5 - 1 = 9. Once a sixth packet is added, index 5 waits for 9 + 6 - 5 = 10.
        const CmListener::Packages packages = listener->AwaitPackages(heard + packets.size() - first);
        ASSERT_EQ(packages.size(), heard + packets.size() - first);
        for (std::size_t i = first; i < packets.size(); ++i) {
            const auto& audio = *packages[heard++];
            EXPECT_EQ(ServedPacket(audio.GetData(), audio.GetData() + audio.GetDataSize()),
                      ServedPacket(packets[i].begin() + headerLength, packets[i].end()))
                << i;
        }
    }
    // Skips the reports of a few retries, which a slow machine may have time for.
    bool AwaitState(const std::string& state) {
        // Each pass takes one state off the listener, so whatever came before the awaited one is
        // used up.
        for (int i = 0; i < 8; ++i)
            if (listener->TakeStates(1) == state) return true;
        return false;
    }

    // Optional, so that a test can let the server die by resetting it.
    std::optional<CmStandInImageServer> server{std::in_place};
    std::string id;
    std::vector<ServedPacket> packets;
    std::size_t heard = 0;
    const std::shared_ptr<CmListener> listener = std::make_shared<CmListener>();
    std::unique_ptr<ImAudioToolkit, decltype(&DeleteInstance)> toolkit{nullptr, DeleteInstance};
};

class AudioHostWithRecords : public AudioHost, public testing::WithParamInterface<std::size_t> {};

TEST_P(AudioHostWithRecords, HearsLiveAndRecordedSound) {
    Create(GetParam());
    toolkit->Connect();
    toolkit->DoLive();
    ExpectToHear(0);
    // The packet at 20 is followed by the one at 40, so a start at 25 falls into it, and hearing
    // begins with index 1.
    toolkit->DoPlayback(Start + 25, 1);
    ExpectToHear(1);

    packets.push_back(MakeFakeAudioPacket(Start + 340, 20));
    server->AddRecord(id, GroupIntoRecords(packets).back());
    ExpectToHear(packets.size() - 1);
    toolkit->Disconnect();
    EXPECT_EQ(listener->TakeStates(3), "1 2 0");
    // No package may have come beyond those that were compared.
    EXPECT_EQ(listener->GetPackages().size(), heard);
}
INSTANTIATE_TEST_SUITE_P(PacketsPerRecord, AudioHostWithRecords, testing::Values(1, 3));

TEST_F(AudioHost, HearsPcmWithTheDecodingDescriptionOfItsPage) {
    id = server->AddDevice({.media = SmServedMedia::Audio, .records = GroupIntoRecords(MakeAudioClip(), 5)});
    std::string description = ReadDescriptionFromPage("audio.md", 1);
    // The last opening tag belongs to the innermost toolkit, the source of the decoder. It is
    // replaced up to the end of the audio_decoder element.
    const std::size_t source = description.rfind("<toolkit");
    description.replace(source, description.find("</audio_decoder>") - source, server->GetDescription(id));
    toolkit.reset(dynamic_cast<ImAudioToolkit*>(CreateInstance(description.c_str())));
    ASSERT_NE(toolkit, nullptr);
    listener->Attach(*toolkit);
    toolkit->Connect();
    toolkit->DoPlayback(ClipBeginTime, 1);

    const CmListener::Packages packages = listener->AwaitPackages(25);
    ASSERT_EQ(packages.size(), 25u);
    std::uint64_t size = 0;
    for (const auto& audio : packages) {
        EXPECT_EQ(std::tuple(audio->GetCodecName(), audio->GetChannels(), audio->GetSamplingRate()),
                  std::tuple("PCM", 2u, 48000u));
        size += audio->GetDataSize();
    }
    // Going from 8000 to 48000 samples is a factor of 6, and 4 bytes hold one sample for each of
    // the two channels: 7871 * 24 = 188904 bytes instead of 192000.
    EXPECT_EQ(size, (8000u - 129) * 6 * 4);  // The resampler still holds 129 samples of the second.
}

TEST_F(AudioHost, IsToldAboutARefusedTokenAndAServerThatDies) {
    Create(2);
    server->SetToken("second-token");
    toolkit->Connect();
    ASSERT_EQ(listener->TakeStates(2), "1 5");  // The source reports this like a server that is down.
    toolkit->UpdateConfiguration("token", "second-token");
    toolkit->Connect();
    ASSERT_TRUE(AwaitState("2"));

    server->SetScript([](const SmServerRequest& request, const std::string& answer, ImServerConnection& connection) {
        // The cast gives both branches the type void, which the conditional operator needs.
        request.method == "live" ? connection.Reset() : static_cast<void>(connection.Send(answer));
    });
    toolkit->DoLive();
    // Depending on when the source notices, starting the stream fails or the connection is lost.
    const std::string states = listener->TakeStates(3);
    ASSERT_TRUE(states == "0 1 2" || states == "4 1 2") << states;
    server->SetScript({});
    toolkit->DoLive();
    ExpectToHear(0);

    server.reset();
    EXPECT_EQ(listener->TakeStates(2), "0 1");
    toolkit->Disconnect();  // That attempt may still have reached the server while it was shutting down.
    toolkit->Connect();
    EXPECT_TRUE(AwaitState("5"));
}

}  // namespace
