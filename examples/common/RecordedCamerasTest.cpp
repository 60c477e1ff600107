// Cameras with the quirks of real ones are recorded as a host does it: the recorder makes vectors, and the example
// client sends them to the server's port. After a restart of the server, every picture must be there once and in order,
// decode, and have a valid signature.
#include <gtest/gtest.h>

#include <functional>
#include <thread>

#include "DatabaseRecorder.h"
#include "Host.h"
#include "Testing/ManualClock.h"
#include "Testing/Network.h"
#include "Testing/RecordedSource.h"
#include "Toolkits/Fork/ItemsForTests.h"
#include "Toolkits/Storage/Testing/TestStorage.h"

namespace NmToolkit {
namespace {

using namespace NmTesting;
using CmPayload = std::vector<std::uint8_t>;

// Sends the pictures of a clip in its own way, and notes which payloads have to be recorded.
class CmCamera {
public:
    explicit CmCamera(const SmVideoClipOptions& options) : mClip(MakeVideoClip(options)) {}

    // Makes the following pictures that large.
    void SetPictureSize(std::size_t size) { mPictureSize = size; }
    void SendAt(std::int64_t time, int picture) {
        recorded.push_back(GetPayload(picture));
        ++pictures;
        Push(picture, time);
    }
    void Send(int first, int end) {
        for (int i = first; i < end; ++i) SendAt(mClip[i].time, i);
    }
    // These pictures are not to be recorded, because they were already, or because they cannot be decoded.
    void SendInVain(int first, int end) {
        for (int i = first; i < end; ++i) Push(i, mClip[i].time);
    }
    void SendSound(std::int64_t time) {
        CmItem sound = MakeSound(time);
        const auto& packet = dynamic_cast<const ImMediaData&>(*sound);
        recorded.emplace_back(packet.GetMediaBodyPointer(), packet.GetMediaBodyPointer() + packet.GetMediaBodySize());
        Push(std::move(sound));
    }
    void SendEvent(std::int64_t time) { Push(MakeEvent(time)); }
    // This can happen once.
    void LoseConnection() {
        script.Fail(SmCall::GetLiveData, {.after = mSent, .times = 1});
        mConnections = 2;
    }
    int CountConnections() const { return mConnections; }

    CmSourceScript script;
    std::vector<CmPayload> recorded;
    int pictures = 0;  // Among them.

private:
    CmPayload GetPayload(int picture) const {
        CmPayload payload(mClip[picture].GetPayload().begin(), mClip[picture].GetPayload().end());
        payload.resize(std::max(payload.size(), mPictureSize));  // Decoders skip zeros between units.
        return payload;
    }
    void Push(int picture, std::int64_t time) {
        if (mClip[picture].keyFrame) mKeyFrameTime = time;
        SmClipPacket packet = MakeVideoPacket(NmMediaProcessing::SmVideoCodec::H264, GetPayload(picture), time,
                                              mKeyFrameTime, static_cast<std::uint16_t>(picture));
        NmMediaProcessing::CmGenericVideoStreamDataPacket(packet.bytes.data(), packet.bytes.size())
            .SetKeyFrame(mClip[picture].keyFrame);
        Push(MakeItem(packet));
    }
    void Push(CmItem item) {
        script.PushLive(std::move(item));
        ++mSent;
    }

    const CmClip mClip;
    std::size_t mPictureSize = 0;
    std::int64_t mKeyFrameTime = 0;
    int mSent = 0, mConnections = 1;
};

// Returns what the recorder delivers.
std::vector<CmItem> Record(CmCamera& camera) {
    CmManualClock clock;  // The recorder pauses before it connects again.
    NmExamples::CmGroupCollector collector("recording", camera.script.GetDescription(), 5000);
    while (camera.script.CountCalls(SmCall::Connect) < camera.CountConnections()) {
        clock.Advance(NmTimeStamp::CmTimeSpan::FromSeconds(5));
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    camera.script.AwaitLiveQueueEmpty();
    collector.Stop();
    std::vector<CmItem> items;
    while (CmItem item = collector.Read(0)) items.push_back(std::move(item));
    return items;
}

std::vector<CmPayload> Play(const std::string& source) {
    std::vector<CmPayload> payloads;
    std::int64_t latest = 0;
    for (const CmItem& record : CmTestPlayer(source).Walk()) {
        for (const ImMediaData* packet : ElementsOf(*record)) {
            const std::uint8_t* const payload = packet->GetMediaBodyPointer();
            payloads.emplace_back(payload, payload + packet->GetMediaBodySize());
            EXPECT_GT(packet->GetBeginTimeStamp(), std::exchange(latest, packet->GetBeginTimeStamp()));
        }
    }
    return payloads;
}

int CountDecodedPictures(const std::string& source) {
    int pictures = 0;
    for (const CmItem& item :
         CmTestPlayer(NmExamples::Describe("source", "zkr", "<video_decoder>" + source + "</video_decoder>")).Walk())
        pictures += dynamic_cast<const ImImage*>(item.get()) != nullptr;
    return pictures;
}

struct SmCameraCase {
    const char* name;
    SmVideoClipOptions options;
    std::function<void(CmCamera&)> send;
    std::size_t sequences = 1;       // As a time line shows them.
    std::size_t repeatedGroups = 0;  // By a host that has lost its connection to the database.
};
void PrintTo(const SmCameraCase& c, std::ostream* out) { *out << c.name; }
class CmRecordedCamera : public testing::TestWithParam<SmCameraCase> {};

TEST_P(CmRecordedCamera, IsPlayedOnceAndInOrder) {
    const CmReservedPort port;
    CmTestServer server(port.Get());
    CmCamera camera(GetParam().options);
    GetParam().send(camera);
    const std::vector<CmItem> groups = Record(camera);
    const auto store = [&](std::size_t first) {
        NmExamples::CmDatabaseConnection connection(port.Get());
        NmExamples::CmTableRecorder table(connection, server.GetBank(), "gate", NmExamples::SmSigning::On);
        for (std::size_t i = first; i < groups.size(); ++i)
            if (dynamic_cast<const ImMediaDataVector*>(groups[i].get()) != nullptr) table.Add(ElementsOf(*groups[i]));
        table.Close();
    };
    store(0);
    store(groups.size() - GetParam().repeatedGroups);
    server.Restart();

    const std::string source = server.DescribeSource("<name>gate</name>");
    EXPECT_TRUE(Play(source) == camera.recorded);
    EXPECT_EQ(CountDecodedPictures(source), camera.pictures);

    // The export verifies the signatures that it copies.
    const CmTemporaryFolder folder;
    NmExamples::Export("qvks", NmExamples::DescribeSpan(0, 2 * ClipBeginTime) + "<bank_path>" + folder / "case" +
                                   "</bank_path><table><name>gate</name></table><signing recorded_signatures='include' "
                                   "exported_signatures='generate'/><track>" +
                                   source + "</track>");
    EXPECT_TRUE(Play(DescribeBankSource(folder / "case", "gate")) == camera.recorded);

    const std::string sequences = server.DescribeSource("<name>gate</name>", "column='Recording_Sequence'");
    EXPECT_EQ(CmTestPlayer(sequences).Walk().size(), GetParam().sequences);
}

SmVideoClipOptions Groups(int length, int pictures = 100, int bPictures = 0) {
    return {.width = 64, .height = 48, .pictures = pictures, .groupLength = length, .bPictures = bPictures};
}

INSTANTIATE_TEST_SUITE_P(
    , CmRecordedCamera,
    testing::ValuesIn(std::vector<SmCameraCase>{
        {"IsSteady", Groups(25), [](CmCamera& camera) { camera.Send(0, 100); }},
        {"RepeatsTimes", Groups(25),
         [](CmCamera& camera) {
             for (int i = 0; i < 100; ++i) camera.SendAt(TimeOf(i % 10 == 5 ? i - 1 : i), i);
         }},
        {"StampsPicturesInDisplayOrder", Groups(25, 100, 2), [](CmCamera& camera) { camera.Send(0, 100); }},
        {"HasGroupsOfTwelveSeconds", Groups(300, 650), [](CmCamera& camera) { camera.Send(0, 650); }},
        {"HasGroupsOf1500Pictures", Groups(1500, 1600), [](CmCamera& camera) { camera.Send(0, 1600); }},
        {"HasGroupsOfFourMegabytes", Groups(25, 60),
         [](CmCamera& camera) {
             camera.SetPictureSize(170'000);
             camera.Send(0, 60);
         }},
        {"SendsSoundWithinGroups", Groups(25),
         [](CmCamera& camera) {
             for (int i = 0; i < 100; ++i) {
                 camera.Send(i, i + 1);
                 if (i % 3 == 0) camera.SendSound(TimeOf(i));
             }
         }},
        {"SendsSoundLate", Groups(25),
         [](CmCamera& camera) {
             for (int i = 0; i < 100; ++i) {
                 camera.Send(i, i + 1);
                 if (i % 5 == 0) camera.SendSound(TimeOf(i) - 1500);
             }
         }},
        {"SendsEventsWithinGroups", Groups(25),
         [](CmCamera& camera) {
             for (int i = 0; i < 100; ++i) {
                 camera.Send(i, i + 1);
                 camera.SendEvent(TimeOf(i));
             }
         }},
        {"LosesItsConnectionWithinAGroup", Groups(25),
         [](CmCamera& camera) {
             camera.Send(0, 35);
             camera.LoseConnection();
             camera.SendInVain(40, 50);
             camera.Send(50, 100);
         },
         2},
        {"RepeatsTheBeginningOfAGroup", Groups(25),
         [](CmCamera& camera) {
             camera.Send(0, 35);
             camera.LoseConnection();
             camera.SendInVain(25, 35);
             camera.Send(35, 100);
         }},
        {"RepeatsAWholeGroup", Groups(25),
         [](CmCamera& camera) {
             camera.Send(0, 50);
             camera.LoseConnection();
             camera.SendInVain(25, 50);
             camera.Send(50, 100);
         }},
        {"SetsItsClockBackByAnHour", Groups(25),
         [](CmCamera& camera) {
             camera.Send(0, 60);
             for (int i = 60; i < 100; ++i) camera.SendAt(TimeOf(i) - 3'600'000, i);
             // The pictures 60 to 74 belong to a group from before the change.
             std::rotate(camera.recorded.begin(), camera.recorded.begin() + 75, camera.recorded.end());
         },
         2},
        {"HasAForgetfulHost", Groups(25), [](CmCamera& camera) { camera.Send(0, 100); }, 2, 1},
        {"Pauses", Groups(25),
         [](CmCamera& camera) {
             camera.Send(0, 50);
             for (int i = 50; i < 100; ++i) camera.SendAt(TimeOf(i) + 60'000, i);
         },
         2},
    }),
    [](const auto& info) { return std::string(info.param.name); });

}  // namespace
}  // namespace NmToolkit
