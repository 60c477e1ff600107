// The mobile-server source as a host sees it: live and recorded, with all properties, however the server frames them.
#include <Ostrakit/Ostrakit.h>
#include <gtest/gtest.h>

#include "Testing/MobileServer/StandInMobileServer.h"
#include "Testing/SourceCalls.h"
#include "Toolkits/Entry/DataForTests.h"

namespace {

using namespace NmTesting;
using namespace NmToolkit;

struct SmFramingCase {
    const char* name;
    SmMobileFraming framing;
};
void PrintTo(const SmFramingCase& c, std::ostream* out) { *out << c.name; }
class MobileServerHost : public testing::TestWithParam<SmFramingCase> {};

TEST_P(MobileServerHost, GetsEveryByteAndProperty) {
    const ServedPacket packets[] = {MakeFakeVideoPacket(1000, 1000), MakeFakeVideoPacket(1040, 1000, 70000),
                                    MakeFakeVideoPacket(2000, 2000)};
    // Entry i belongs to packets[i]. The motion text "01" of the first record gives "still" for
    // its first picture and "moving" for its second; the second record has no such text and counts
    // as still. The first record has no previous one and the last has no next one, so those words
    // are absent there.
    const char* const properties[] = {" next 2000 sequence 7 still signed SIG masked row 3",
                                      " next 2000 sequence 7 moving signed SIG masked row 3",
                                      " previous 1000 sequence 8 still"};
    const CmStandInMobileServer server(
        {.framing = GetParam().framing,
         .records = {{1000, {packets[0], packets[1]}, 7, "01", "SIG", MakeMaskText(16, 3)}, {2000, {packets[2]}, 8}}});
    const std::unique_ptr<ImToolkit, void (*)(ImToolkit*)> toolkit(CreateInstance(server.GetDescription().c_str()),
                                                                   DeleteInstance);
    ASSERT_NE(toolkit, nullptr);
    auto& live = dynamic_cast<ImLiveSourceToolkit&>(*toolkit);
    auto& playback = dynamic_cast<ImPlaybackSourceToolkit&>(*toolkit);
    const std::set<std::string> six = {PropertyKeys::PreviousBeginTime, PropertyKeys::NextBeginTime,
                                       PropertyKeys::HasMotion,         PropertyKeys::SequenceNumber,
                                       PropertyKeys::PrivacyMask,       PropertyKeys::RecordedSignatures};
    std::set<std::string> provided;
    live.Connect(six, provided, Patience);
    EXPECT_EQ(provided, six);

    for (int round = 0; round < 3; ++round) {
        live.StartLiveStream(nullptr);
        for (int i = 0; i < 3; ++i) {
            // A status item comes ahead of the first picture of each record, with that picture's
            // time. Picture 1 shares its record with picture 0, so none precedes it.
            if (i != 1) {
                const auto status = TakeLiveData(live);
                EXPECT_NE(dynamic_cast<ImOutOfBandData*>(status.get()), nullptr);
                EXPECT_EQ(TimeOf(status), GetPacketTime(packets[i]));
            }
            const auto picture = TakeLiveData(live);
            ASSERT_NE(picture, nullptr);
            EXPECT_EQ(GetBytes(*picture), packets[i]);
            EXPECT_EQ(DescribeProperties(*picture), properties[i]);
        }
        live.StopLiveStream();

        for (const std::size_t first : {0, 2}) {
            ASSERT_EQ(first == 0 ? playback.MoveFirst() : playback.MoveNext(), StatusSuccess);
            const auto record = TakeRecord(playback);
            ASSERT_NE(record, nullptr);
            // A record as a whole carries the properties of its first picture: "still" here,
            // although its second picture is moving.
            EXPECT_EQ(DescribeProperties(*record), properties[first]);
            const auto elements = dynamic_cast<ImMediaDataVector&>(*record).GetMediaDataVector();
            ASSERT_EQ(elements.size(), first == 0 ? 2u : 1u);
            for (std::size_t i = 0; i < elements.size(); ++i) {
                EXPECT_EQ(GetBytes(*elements[i]), packets[first + i]);
                // Elements have properties of their own where the record holds several. The lone
                // element of the second record has none, because the record itself already carries
                // them.
                EXPECT_EQ(DescribeProperties(*elements[i]), first == 0 ? properties[i] : "");
            }
        }
        // There are only two records, so this step finds nothing. MoveFirst then brings the next
        // round back to the start.
        EXPECT_EQ(playback.MoveNext(), StatusNone);
    }
}

INSTANTIATE_TEST_SUITE_P(
    , MobileServerHost,
    testing::Values(SmFramingCase{"Plain", {}}, SmFramingCase{"PlainAndClosing", {.closes = true}},
                    SmFramingCase{"PlainWithoutReasonPhrase", {.reasonPhrase = ""}},
                    SmFramingCase{"ChunkForEachResponse", {.isChunked = true, .hasInterim = true}},
                    SmFramingCase{"ChunksOfOneByte", {.isChunked = true, .chunkSize = 1}},
                    SmFramingCase{"OddChunksAndClosing",
                                  {.isChunked = true, .chunkSize = 5003, .hasInterim = true, .closes = true}},
                    SmFramingCase{"OneChunkForAll", {.isChunked = true, .chunkSize = 1 << 20}}),
    [](const auto& info) { return std::string(info.param.name); });

}  // namespace
