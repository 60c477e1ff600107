// Damage in a recording or a live stream costs only what it hit, whichever way the pictures take to the host. Each road
// gets a garbled picture, a garbled key frame, a packet that was cut short and a record that is lost altogether.
#include <gtest/gtest.h>

#include <algorithm>
#include <chrono>
#include <cmath>
#include <filesystem>

#include "DatabaseRecorder.h"
#include "Testing/DataItems.h"
#include "Testing/ImageServer/StandInImageServer.h"
#include "Testing/MobileServer/StandInMobileServer.h"
#include "Testing/PacketData.h"
#include "Testing/Text.h"
#include "Testing/ToolkitPage.h"
#include "Toolkits/Audio/ListenerForTests.h"
#include "Toolkits/Entry/RoadsForTests.h"
#include "Toolkits/Export/ExportsForTests.h"
#include "Toolkits/Renderer/Toolkit/HostForTests.h"

namespace {

using namespace NmTesting;
using namespace NmToolkit;
using CmNumbers = std::vector<int>;  // Pictures show their own number.

// The 24 pictures form 8 groups of 3, each served as one record that begins at a multiple of 3.
// Picture 4 lies in the group 3 to 5, 9 begins 9 to 11, 16 lies in 15 to 17 and 18 begins 18 to
// 20. The groups from 0, 6, 12 and 21 stay whole.
constexpr int Length = 24, GroupLength = 3;
constexpr int Garbled = 4, GarbledKeyFrame = 9, CutShort = 16, Lost = 18;
// The pictures that nothing has damaged. Those in the same groups as a damaged one may be missing.
const CmNumbers Intact{0, 1, 2, 3, 6, 7, 8, 12, 13, 14, 21, 22, 23};

using CmPackets = std::vector<ServedPacket>;

const CmClip& GetIntactClip() {
    static const CmClip clip =
        MakeNumberedClip({.width = 64, .height = 48, .pictures = Length, .groupLength = GroupLength});
    return clip;
}

// Damages three packets but leaves the one numbered Lost as it is. The callers lose its record in
// their own way, either in the served packets or on the disk.
CmPackets MakeDamagedPackets() {
    CmPackets packets;
    for (const SmClipPacket& packet : GetIntactClip()) packets.push_back(packet.bytes);
    const std::size_t headerLength = GetIntactClip().front().headerLength;
    // The headers stay as they are, so the damage is confined to what the packets carry.
    for (const int picture : {Garbled, GarbledKeyFrame})
        std::fill(packets[picture].begin() + static_cast<std::ptrdiff_t>(headerLength), packets[picture].end(), 0x55);
    // Keeps the header and half of the rest: with a header of 40 bytes, a packet of 240 would
    // shrink to 140, which is 40 + 100.
    packets[CutShort].resize((headerLength + packets[CutShort].size()) / 2);
    return packets;
}

std::vector<SmServedRecord> MakeDamagedRecords() {
    auto records = GroupIntoRecords(GetIntactClip());
    const CmPackets packets = MakeDamagedPackets();
    // Picture 16, for example, is packet 1 of record 5. This needs each record to hold exactly one
    // group.
    for (int i = 0; i < Length; ++i) records[i / GroupLength].packets[i % GroupLength] = packets[i];
    // This is record 6, with the pictures 18 to 20. Here the start of each packet is overwritten,
    // so the headers are hit as well.
    for (ServedPacket& packet : records[Lost / GroupLength].packets) std::fill_n(packet.begin(), 12, 0xFF);
    return records;
}

// Serves the damaged records both for playback and as a live source. The initializer of mId uses
// mServer, so the server has to be declared first.
class CmDamagedCamera {
public:
    std::string Describe() const { return mServer.GetDescription(mId); }
    void BeginNextGroup() {
        mServer.AddRecord(mId,
                          {.time = TimeOf(Length), .packets = {MakeFakeVideoPacket(TimeOf(Length), TimeOf(Length))}});
    }

private:
    CmStandInImageServer mServer;
    const std::string mId = mServer.AddDevice({.records = MakeDamagedRecords()});
};

// A recording whose server has stopped. The disk has lost one of its records.
class CmDamagedTable {
public:
    CmDamagedTable() {
        const CmPackets packets = MakeDamagedPackets();
        // The server that writes the files is gone when this returns, so they can be changed
        // afterwards.
        Record(packets);
        // A header for the record, and one for its first packet, stand before that packet.
        constexpr std::size_t headers = 2 * 32;
        const auto find = [](const std::string& bytes, const ServedPacket& packet) {
            return bytes.find(std::string(packet.begin(), packet.end()));
        };
        for (const auto& file : std::filesystem::recursive_directory_iterator(GetBank())) {
            if (file.path().extension() != ".blk") continue;
            std::string bytes = ReadText(file.path());
            const std::size_t begin = find(bytes, packets[Lost]), end = find(bytes, packets[Lost + GroupLength]);
            if (begin == std::string::npos) continue;
            // The record of picture 18 begins 64 bytes before its first packet, and the next
            // record 64 bytes before picture 21. Moving the whole range back by 64 therefore
            // blanks one record with its headers and spares those of the next. As many zeros go in
            // as bytes come out, so nothing behind them moves.
            WriteText(file.path(), bytes.replace(begin - headers, end - begin, end - begin, '\0'));
            return;
        }
        throw std::runtime_error("The recording was not found");
    }
    std::string Describe() const {
        return NmTesting::Describe("source", "qvks",
                                   "<table><name>gate</name><bank><path>" + GetBank() + "</path></bank></table>");
    }

private:
    std::string GetBank() const { return mFolder / "bank"; }

    // Runs a database server just for as long as it takes to write the clip. The local objects are
    // destroyed in reverse order, so the recorder and its connection are gone before the server
    // stops.
    void Record(const CmPackets& packets) const {
        const std::uint16_t port = NmExamples::FindFreePort();
        const auto server = Create<ImToolkit>(
            NmTesting::Describe("source", "qvks",
                                "<database_server><banks><bank><path>" + GetBank() +
                                    "</path></bank></banks><socket_communication><port_number>" + std::to_string(port) +
                                    "</port_number></socket_communication></database_server>"));
        NmExamples::CmDatabaseConnection connection(port);
        NmExamples::CmTableRecorder recorder(connection, GetBank(), "gate", NmExamples::SmSigning::On);
        std::vector<CmPacketData> group;
        for (int i = 0; i < Length; ++i) {
            SmClipPacket packet = GetIntactClip()[i];
            packet.bytes = packets[i];
            group.emplace_back(packet);
            if (group.size() < GroupLength) continue;
            // The pointers are taken once the group is full, since a further emplace_back could
            // move its elements. Only full groups are added, so Length has to be a multiple of
            // GroupLength.
            recorder.Add({&group[0], &group[1], &group[2]});
            group.clear();
        }
        recorder.Close();
    }

    const CmTemporaryFolder mFolder;
};

const CmDamagedTable& GetDamagedTable() {
    static const CmDamagedTable table;
    return table;
}

int NumberOf(const ImData& item) {
    return static_cast<int>((item.GetBeginTimeStamp() - ClipBeginTime) / PictureInterval);
}

// Adds the pictures of an item. A decoded one must show its number, unless it is empty.
void AddNumbers(const ImData& item, CmNumbers& numbers) {
    if (dynamic_cast<const ImOutOfBandData*>(&item) != nullptr) return;
    if (dynamic_cast<const ImMediaDataVector*>(&item) != nullptr) {
        for (const ImMediaData* element : ElementsOf(item)) numbers.push_back(NumberOf(*element));
        return;
    }
    const int number = NumberOf(item);
    if (const auto* image = dynamic_cast<const ImImage*>(&item)) {
        if (image->GetPlaneHeight(0) == 0) return;
        // Picks the sample at three quarters of the height and one quarter of the width. At 64 by
        // 48 this is row 36, column 16.
        const std::uint64_t offset =
            image->GetPlaneRowStride(0) * (image->GetPlaneHeight(0) * 3 / 4) + image->GetPlaneWidth(0) / 4;
        // Picture n has the gray value 32 + 8n, so 23 has 216. Stretched to the full range, that
        // becomes (216 - 16) * 255 / 219 = 233, which reads as 25.1 here. The tolerance of 2.5
        // covers this.
        EXPECT_NEAR((image->GetPlaneData(0)[offset] - 32) / 8.0, number, 2.5);  // Gray pictures have the full range.
    }
    numbers.push_back(number);
}

// Goes on after errors, as a host does that wants everything. There must not be more than the damaged packets cause.
class CmErrorCount {
public:
    template <class Call>
    std::uint32_t Try(const Call& call) {
        try {
            return call();
        } catch (const ImStreamError& error) {
            EXPECT_EQ(error.GetErrorCode(), ImStreamError::Read);
            // With groups of 3, six errors are tolerated and the seventh is passed on.
            if (++mCount > 2 * GroupLength) throw;
            return StatusNone;
        }
    }

private:
    int mCount = 0;
};

CmNumbers Play(const std::string& description) {
    const auto source = Create<ImPlaybackSourceToolkit>(description);
    source->ConnectSimple(Patience);
    CmNumbers numbers;
    CmErrorCount errors;
    for (std::uint32_t status = source->MoveFirst(); status == StatusSuccess; status = source->MoveNext()) {
        // Starts as null in each round, so that nothing of the previous item is left to be added
        // or deleted again after an error.
        ImData* data = nullptr;
        errors.Try([&] { return source->GetData(data); });
        if (const std::unique_ptr<ImData> item(data); item) AddNumbers(*item, numbers);
    }
    return numbers;
}

// Reads until that picture has come.
CmNumbers ReadLive(ImLiveSourceToolkit& source, int last = Intact.back()) {
    CmNumbers numbers;
    CmErrorCount errors;
    const auto end = std::chrono::steady_clock::now() + std::chrono::milliseconds(Patience);
    // Ends at the first number that is not below the last one wanted, even if that one itself is
    // missing. If the stream dries up, the loop ends when Patience has passed, and the caller
    // compares what has come so far.
    while ((numbers.empty() || numbers.back() < last) && std::chrono::steady_clock::now() < end) {
        ImData* data = nullptr;
        errors.Try([&] { return source.GetLiveData(data, 1000); });
        if (const std::unique_ptr<ImData> item(data); item) AddNumbers(*item, numbers);
    }
    return numbers;
}

void ExpectIntact(const CmNumbers& numbers, const CmNumbers& expected = Intact) {
    // std::includes needs sorted ranges, so this check is also a precondition for the next.
    // Repeated and additional numbers pass, such as 5 or 10 from the damaged groups.
    EXPECT_TRUE(std::is_sorted(numbers.begin(), numbers.end())) << testing::PrintToString(numbers);
    EXPECT_TRUE(std::includes(numbers.begin(), numbers.end(), expected.begin(), expected.end()))
        << testing::PrintToString(numbers);
}

class CmDamageRoad : public testing::TestWithParam<SmRoad> {
protected:
    // Some stages leave out pictures on purpose.
    static CmNumbers GetExpected(bool isLive) {
        // The pictures 0, 6, 12 and 21 begin the four undamaged groups. A live CatchUp is held
        // only to the start of the newest group, and MotionOverlay may omit the very first
        // picture.
        const std::string name = GetParam().name;
        if (name == "KeyFrames" || name == "Subsampler") return {0, 6, 12, 21};
        if (isLive && name == "CatchUp") return {21};
        if (name == "MotionOverlay") return {Intact.begin() + 1, Intact.end()};
        return Intact;
    }
};

TEST_P(CmDamageRoad, LosesOnlyWhatIsDamaged) {
    const CmDamagedCamera camera;
    if (!GetParam().isLiveOnly) {
        for (const std::string& recording : {GetDamagedTable().Describe(), camera.Describe()})
            ExpectIntact(Play(GetParam().Describe(recording)), GetExpected(/*isLive=*/false));
    }
    // The last expected picture also ends the reading. A road that leaves out 23 would otherwise
    // be read until the time is up.
    const CmNumbers expected = GetExpected(/*isLive=*/true);
    ExpectIntact(ReadLive(*StartSource(GetParam().Describe(camera.Describe())), expected.back()), expected);
}
INSTANTIATE_TEST_SUITE_P(, CmDamageRoad, testing::ValuesIn(ListRoads()),
                         [](const auto& info) { return std::string(info.param.name); });

TEST(DamageRoads, FromAMobileServer) {
    const CmStandInMobileServer server({.records = MakeDamagedRecords()});
    for (const SmRoad& road : {SmRoad{"Source", "@"}, SmRoad{"Decoder", Stage("conditional_video_decoder")}}) {
        ExpectIntact(Play(road.Describe(server.GetDescription())));
        ExpectIntact(ReadLive(*StartSource(road.Describe(server.GetDescription()))));
    }
}

TEST(DamageRoads, ToExports) {
    const CmDamagedCamera camera;
    for (const std::string& source : {GetDamagedTable().Describe(), camera.Describe()}) {
        const CmTemporaryFolder folder;
        std::string text;
        const auto run = [&](const std::string& provider, const std::string& settings) {
            ImData* result = nullptr;
            const auto toolkit = Create<ImExportToolkit>(
                DescribeExport(provider, DescribeSpan(0, Length * PictureInterval) + settings + DescribeTrack(source)));
            EXPECT_EQ(toolkit->Export(result, &text), StatusSuccess) << provider;
            return std::unique_ptr<ImData>(result);
        };
        run("mkv", "<file>" + (folder / "film.mkv") + "</file>");
        // Passes each frame through once and cuts it down to the one pixel that AddNumbers looks
        // at, so the raw file has one byte per picture.
        RunFfmpeg({"-i", folder / "film.mkv", "-vsync", "passthrough", "-vf", "format=gray,crop=1:1:16:36", "-f",
                   "rawvideo", "-y", folder / "raw"});
        CmNumbers film, stills;
        // These samples have the full range and are scaled back first. A sample of 112 gives 112 *
        // 219 / 255 = 96.2; less 16 that is 80.2, and divided by 8 it is picture 10.
        for (const char sample : ReadText(folder / "raw"))
            film.push_back(static_cast<int>(std::lround((static_cast<std::uint8_t>(sample) * 219.0 / 255 - 16) / 8)));
        ExpectIntact(film);

        run("qvsi", "<codec_name>JPEG</codec_name><time_zone>UTC</time_zone><directory>" + (folder / "stills") +
                        "</directory>");
        for (int i = 0; i < Length; ++i) {
            // The file names carry seconds and milliseconds. At 40 ms per picture, number 5 is at
            // 20200.
            const std::string milliseconds = std::to_string(20'000 + i * PictureInterval);
            if (std::filesystem::exists(folder / ("stills/202311142213" + milliseconds + "_UTC+00.jpg")))
                stills.push_back(i);
        }
        ExpectIntact(stills);

        const auto exportTable = [&](const std::string& name, const std::string& signatures) {
            return run("qvks", "<bank_path>" + (folder / name) +
                                   "</bank_path><table><name>gate</name></table><signing " + signatures + "/>");
        };
        const auto result = exportTable("signed", "exported_signatures='generate'");
        ExpectIntact(Play(text));
        ASSERT_NE(result, nullptr);
        const auto missing = ValueOf<ImStringProperty>(*result, PropertyKeys::RecordsMissing);
        // The groups reported as missing begin with the pictures 15 and 18: 15 * 40 ms is 0.6 s
        // and 18 * 40 ms is 0.72 s after the start. The first holds the packet that was cut short,
        // the second is the lost record.
        EXPECT_NE(missing.value_or("").find("22:13:20.6Z/"), std::string::npos) << missing.value_or("");
        EXPECT_NE(missing.value_or("").find("22:13:20.72Z/"), std::string::npos) << missing.value_or("");
    }
}

TEST(DamageRoads, ToTheRenderersPictures) {
    const CmDamagedCamera camera;
    for (const std::string& source : {GetDamagedTable().Describe(), camera.Describe()}) {
        CmTestHost host;
        const int id = host.Connect(source);
        // Damaged and intact pictures alternate. Nothing is awaited at a damaged one, but the move
        // from there to the next intact one has to succeed.
        for (const int number : {Garbled, 7, GarbledKeyFrame, 13, Lost, 22}) {
            host->MoveTo(id, TimeOf(number));
            if (std::find(Intact.begin(), Intact.end(), number) == Intact.end()) continue;
            EXPECT_EQ(host.AwaitPicture(id, TimeOf(number)).pictures.back().GetNumber(), number);
            EXPECT_EQ(host.GetCurrentImage(id).GetNumber(), number);
        }
    }
    CmTestHost host;
    const int id = host.Connect(camera.Describe());
    host->DoLive(id, ImRendererToolkit::UnlimitedFrameRate);
    const SmTile tile = host.AwaitPicture(id, TimeOf(Intact.back()));
    EXPECT_EQ(tile.states, "12");  // The connection has not been lost.
    for (const SmShownPicture& picture : tile.pictures) EXPECT_EQ(TimeOf(picture.GetNumber()), picture.time);
}

TEST(DamageRoads, ToWhatARecorderHandsOver) {
    CmDamagedCamera camera;
    camera.BeginNextGroup();  // A recorder hands over a group when the next one begins.
    const CmNamedFork pipe("damaged-recording", DescribeFork("<pipe/><max_queue_length>50</max_queue_length>"));
    // Started before the recorder, so that the branch is there when the first group is handed
    // over.
    const auto recording = pipe.StartBranch();
    const auto recorder = Create<ImCompositeToolkit>(Describe(
        "generic", "chrec", "<source>" + camera.Describe() + "</source><sink>" + pipe.DescribeSink() + "</sink>"));
    ExpectIntact(ReadLive(*recording));
}

TEST(DamageRoads, ToAnIndexedStream) {
    const CmTemporaryFolder folder;
    const auto service = Create<ImServiceToolkit>(
        ReplaceAll(ReadDescriptionFromPage("metadata-search.md", 0), "values.db", folder / "values.db"));
    std::string response;
    service->ProcessRequest("<start_server/>", response);
    const CmDamagedCamera camera;
    std::string index = ReadDescriptionFromPage("metadata-search.md", 1);
    // The last opening tag and the first closing tag enclose the innermost toolkit, the source.
    // The closing tag is 10 characters long and is replaced too.
    const std::size_t source = index.rfind("<toolkit"), end = index.find("</toolkit>") + 10;
    ExpectIntact(ReadLive(*StartSource(index.replace(source, end - source, camera.Describe()))));
}

TEST(DamageRoads, ToAnAudioHost) {
    std::vector<SmServedRecord> records = GroupIntoRecords(MakeAudioClip());
    // Ruins the start of a single packet in the middle, so the host should miss exactly one
    // package.
    std::fill_n(records[records.size() / 2].packets.front().begin(), 12, 0xFF);
    CmStandInImageServer server;
    const std::string microphone = server.AddDevice({.media = SmServedMedia::Audio, .records = records});
    const auto toolkit = Create<ImAudioToolkit>(
        Describe("audio", "aud", server.GetDescription(microphone, "<media_type>AUDIO</media_type>")));
    const auto listener = std::make_shared<CmListener>();
    listener->Attach(*toolkit);
    toolkit->Connect();
    toolkit->DoLive();
    EXPECT_EQ(listener->AwaitPackages(records.size() - 1).size(), records.size() - 1);
    toolkit->Disconnect();
}

}  // namespace
