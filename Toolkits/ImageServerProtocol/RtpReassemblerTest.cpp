/*
 * Checks the reassembler with scripted, timed and random streams. Play turns a short script into
 * datagrams from MakeDatagram and writes down what is delivered, while the random test cuts its
 * frames with CmRtpSender and then drops, swaps and repeats datagrams. A stream delivers nothing
 * before its first marker, so the tests send one ahead of the frames they expect.
 */
#include "Toolkits/ImageServerProtocol/RtpReassembler.h"

#include <gtest/gtest.h>

#include <map>
#include <random>
#include <sstream>

#include "Testing/ImageServer/RtpSender.h"
#include "Testing/ManualClock.h"

namespace NmImageServer {
namespace {

using NmTesting::CmRtpSender;
using Datagram = CmRtpSender::Datagram;

// Marker and type go into byte 1, the number into bytes 2 and 3, high byte first, and the low byte
// of the source into byte 11. Byte 0 stays 0, so the reader finds no contributors. With an empty
// payload, Feed would drop the datagram.
Datagram MakeDatagram(int number, bool marker, int type, std::uint8_t source, const std::string& payload) {
    Datagram datagram(12 + payload.size());
    datagram[1] = static_cast<std::uint8_t>(type | (marker ? 0x80 : 0));
    datagram[2] = static_cast<std::uint8_t>(number >> 8);
    datagram[3] = static_cast<std::uint8_t>(number);
    datagram[11] = source;
    std::copy(payload.begin(), payload.end(), datagram.begin() + 12);
    return datagram;
}

std::string GetText(const CmMediaResponse& frame) {
    return {reinterpret_cast<const char*>(frame.packets.at(0)->GetData()), frame.packets[0]->GetSize()};
}

// Each word of the script is a datagram: its sequence number, then "." for a marker, "s" for a status, "m" for masked
// media, "u" for an unknown type and "f" for a foreign sender. Its payload is the number.
std::string Play(const std::string& script, std::optional<std::uint32_t> source, const CmPrivacyMaskState& mask = {}) {
    CmRtpReassembler reassembler(source, mask);
    std::istringstream words(script);
    std::string delivered;
    for (std::string word; words >> word;) {
        const auto has = [&](char flag) { return word.find(flag) != std::string::npos; };
        const int number = std::stoi(word), type = has('s') ? 111 : has('m') ? 112 : has('u') ? 96 : 110;
        // The space before the number separates joined fragments, and substr(1) cuts off the first
        // one. Fragments 3 and 4 arrive as " 3 4" and are noted as [3 4].
        const auto result =
            reassembler.Feed(MakeDatagram(number, has('.'), type, has('f') ? 8 : 7, " " + std::to_string(number)));
        if (result.frame) delivered += "[" + GetText(*result.frame).substr(1) + "]";
        if (result.liveStatus) delivered += "(" + result.liveStatus->statusXml.substr(1) + ")";
    }
    return delivered;
}

TEST(RtpReassembler, DeliversWholeFramesOnly) {
    const struct {
        const char *name, *script, *expected;
        std::optional<std::uint32_t> source = 7;
    } cases[] = {
        {"StartsAfterAMarker", "1 2. 3 4. 5s 6s. 7.", "[3 4](5 6)[7]"},
        {"Wraps", "65533. 65534 0 65535 1. 2.", "[65534 65535 0 1][2]"},
        {"Loss", "1. 2 4. 5 6. 7 8.", "[7 8]"},
        {"LostMarker", "1. 2 4 5. 6. 7.", "[7]"},
        {"Duplicate", "1. 2 2 3. 4.", "[4]"},
        {"MarkerOvertakesFragment", "1. 3. 2 4 5. 6.", "[6]"},
        {"FragmentOvertakesMarker", "1. 2 4 3. 5. 6.", "[6]"},
        {"FragmentOvertakesStatusMarker", "1. 3 2s. 4. 5.", "[5]"},
        {"MixedTypes", "1. 2s 3. 4. 5.", "[5]"},
        {"ReplayedFrames", "1. 2. 3. 4. 2. 3. 4. 5.", "[2][3][4][5]"},
        {"SenderRestarts", "9000. 9001. 5 6. 7.", "[9001][7]"},
        {"UnknownType", "1. 2u 3. 4.", "[4]"},
        {"MaskedMediaWithoutMask", "1. 2m. 3m.", ""},
        {"SecondSender", "500f. 1. 2 30000f 3f. 3. 4 2f. 5.", "[2 3][4 5]"},
        {"FirstSenderIsTaken", "1f 1. 2f. 2. 3f 3. 4f.", "[3 4]", std::nullopt},
    };
    // In Loss, marker 4 finds the slot of 3 empty, so 2 and 4 are dropped. Fragment 5 is passed
    // over while waiting, marker 6 starts the stream again, and 7 and 8 make the first frame
    // delivered.
    for (const auto& c : cases) EXPECT_EQ(Play(c.script, c.source), c.expected) << c.name;

    CmPrivacyMaskState mask;
    mask.SetFromText("1x1;1;", {});
    // Marker 1 only starts the stream and does not fix the media type, so masked media may follow.
    // With a mask set, the plain frame 4 is then refused.
    EXPECT_EQ(Play("1. 2m. 3s. 4.", 7, mask), "[2](3)");
}

TEST(RtpReassembler, FollowsAServerThatWasRestartedWithAnotherSource) {
    for (const bool isConfigured : {false, true}) {
        NmTesting::CmManualClock clock;
        CmRtpReassembler reassembler(isConfigured ? std::optional(7u) : std::nullopt, {});
        std::map<std::uint8_t, int> numbers;
        const auto feed = [&](std::uint8_t source) {
            return reassembler.Feed(MakeDatagram(++numbers[source], true, 110, source, "x")).frame != nullptr;
        };
        feed(7);
        // In each round, source 8 starts the 10 seconds and source 7 clears them again, so they
        // never run out.
        for (int second = 0; second < 30; ++second) {
            EXPECT_FALSE(feed(8)) << "The first sender is still there.";
            EXPECT_TRUE(feed(7));
            clock.Advance(NmTimeStamp::CmTimeSpan::FromSeconds(1));
        }
        // The first round starts the timeout. Without a configured source, 8 is accepted in the
        // last round, 10 seconds later, but that marker only starts the stream. Its first frame
        // comes with the datagram after the loop.
        for (int second = 0; second <= 10; ++second) {
            EXPECT_FALSE(feed(8));
            clock.Advance(NmTimeStamp::CmTimeSpan::FromSeconds(1));
        }
        EXPECT_EQ(feed(8), !isConfigured);
    }
}

TEST(RtpReassembler, KeepsFramesWholeAndInOrderOnABadNetwork) {
    std::mt19937 random(1);
    CmRtpSender sender(7, 65000, 5), intruder(8, 100, 5);
    std::vector<std::string> frames;
    std::vector<Datagram> datagrams = sender.Cut(Datagram(1));
    for (int i = 0; i < 20000; ++i) {
        const std::string& frame = frames.emplace_back(std::to_string(i) + std::string(random() % 30, 'a' + i % 26));
        for (const Datagram& datagram : sender.Cut(Datagram(frame.begin(), frame.end()))) {
            if (random() % 50 != 0) datagrams.push_back(datagram);
            // Picks one of the newest 12 datagrams, or of fewer at the beginning. With 20
            // datagrams the index is from 8 to 19, so swaps and repeats stay close together.
            const std::size_t earlier = datagrams.size() - 1 - random() % std::min<std::size_t>(datagrams.size(), 12);
            if (random() % 50 == 0) std::swap(datagrams[earlier], datagrams.back());
            if (random() % 50 == 0) datagrams.push_back(Datagram(datagrams[earlier]));
            if (random() % 9 == 0) datagrams.push_back(intruder.Cut(Datagram(3)).front());
        }
    }
    CmRtpReassembler reassembler(7, {});
    int last = -1, count = 0;
    std::int64_t lastTime = 0;
    for (const Datagram& datagram : datagrams) {
        const auto frame = reassembler.Feed(datagram).frame;
        if (!frame) continue;
        const int index = std::stoi(GetText(*frame));
        ASSERT_EQ(GetText(*frame), frames.at(index));
        ASSERT_GT(index, last);
        ASSERT_GT(frame->currentTime, lastTime);
        last = index;
        lastTime = frame->currentTime;
        ++count;
    }
    // Without this check, a reassembler that delivers nothing would pass.
    EXPECT_GT(count, 10000);
}

TEST(RtpReassembler, GivesUpAFrameThatNeverEnds) {
    for (const std::size_t size : {1, 60000}) {
        CmRtpReassembler reassembler(7, {});
        reassembler.Feed(MakeDatagram(0, true, 110, 7, "x"));
        std::size_t count = 0;
        std::optional<SmMulticastNotice> notice;
        while (!notice && count < 70000)
            notice =
                reassembler.Feed(MakeDatagram(static_cast<int>(++count), false, 110, 7, std::string(size, 'x'))).notice;
        // The refused datagram is counted too, hence count - 1. Whichever limit is reached first
        // ends the frame, the number of fragments or their total size.
        EXPECT_EQ(count - 1, std::min(MaxFragmentCount, MaxFrameSize / size));
        // No frame came before the disturbance, so it counts as a full loss: (3 * 100 + 100 - 100)
        // / 4 = 75.
        EXPECT_EQ(notice, (SmMulticastNotice{75, 25}));
    }
}

}  // namespace
}  // namespace NmImageServer
