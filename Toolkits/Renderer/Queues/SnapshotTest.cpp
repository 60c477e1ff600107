/*
 * Checks that a snapshot, decoded anew from coded pictures, shows the same picture as the tile.
 * The fixture encodes 24 numbered pictures for each stream case. One test feeds them packet by
 * packet to a live queue, the other reaches them through a playback cache with a paused queue.
 * ExpectShownPicture takes the image from the queue first and then compares numbers, because the
 * snapshot belongs to the picture that was taken last.
 */
#include <gtest/gtest.h>

#include "Platform/Testing/TestGraphics.h"
#include "Testing/ManualClock.h"
#include "Testing/RecordedSource.h"
#include "Toolkits/Framework/Data/ToolkitMediaDataFactory.h"
#include "Toolkits/Framework/Playback/PlaybackCache.h"
#include "Toolkits/Renderer/Queues/ImageQueueLive.h"
#include "Toolkits/Renderer/Queues/ImageQueuePause.h"
#include "Toolkits/Renderer/Queues/QueuesForTests.h"

namespace {

using namespace NmMediaProcessing;
using namespace NmTesting;
using namespace NmToolkit;

// Streams in which a picture needs more than its own group. Leading pictures refer to the group before.
struct SmStreamCase {
    const char* name;
    std::uint32_t codec;
    int bPictures = 0;
    std::vector<std::string> arguments = {};
    bool hasSetsOnce = false;
};
// GoogleTest prints the case with this; otherwise a failure would list the raw bytes of the
// struct.
void PrintTo(const SmStreamCase& c, std::ostream* out) { *out << c.name; }

class CmSnapshot : public testing::TestWithParam<SmStreamCase> {
protected:
    CmSnapshot() {
        const SmStreamCase& c = GetParam();
        // 24 pictures in groups of 8 make three groups, so two of them have a group before them to
        // refer to.
        mClip = MakeNumberedClip(
            {.codec = c.codec, .pictures = 24, .groupLength = 8, .bPictures = c.bPictures, .arguments = c.arguments});
        if (c.hasSetsOnce) mClip = KeepFirstParameterSets(mClip);
    }
    // Returns the number of the new picture, or -1 if there is none.
    static int ExpectShownPicture(CmImageQueue& queue) {
        const auto image = TakeImage(queue);
        if (!image || !image->surface) return -1;
        const int number = ReadSurface(image->surface).GetNumber();
        const DxSurfacePtr snapshot = queue.GetShownPicture().DecodeSnapshot({});
        // A missing snapshot is not read. The failure does not end the test, so the caller still
        // gets the number.
        EXPECT_TRUE(snapshot && ReadSurface(snapshot).GetNumber() == number)
            << number << (snapshot ? " is another picture" : " is missing");
        return number;
    }

    NmPlatform::CmTestGraphics& mGraphics = NmPlatform::CmTestGraphics::Install();
    CmManualClock mClock;
    SmTestQueueObserver mObserver;
    CmClip mClip;
};

TEST_P(CmSnapshot, OfALiveTileShowsItsPicture) {
    CmImageQueueLive queue({MakeWindow()}, mObserver);
    int shown = 0;
    for (const SmClipPacket& packet : mClip) {
        queue.PutData(CmMediaDataFactory().CreateSingleMediaData(
            packet.bytes.data(), packet.bytes.size(), ToTimeStamp(packet.time), std::make_unique<CmPropertySet>()));
        mClock.Advance(NmTimeStamp::CmTimeSpan::FromMilliseconds(FrameInterval));
        shown += ExpectShownPicture(queue) >= 0;
    }
    // Each of the 24 packets gives the queue one chance to show a picture. The bound keeps the
    // test from passing when hardly any comes out.
    EXPECT_GE(shown, 15);
}

TEST_P(CmSnapshot, OfAPausedTileShowsItsPicture) {
    CmSourceScript camera;
    camera.AddRecords(mClip);
    const auto source = camera.CreateSource();
    CmPlaybackCache cache(source.get());
    cache.ConnectSimple(0);
    CmImageQueuePause queue(std::make_shared<CmVideoDataProvider>(cache), {MakeWindow()}, mObserver, 0,
                            CmImageQueuePause::SmFollows::Other);
    // With groups of 8, this steps back within the second group, jumps into the third, returns to
    // its start and goes on from there, and ends with a jump to the first.
    for (const int number : {9, 8, 20, 16, 17, 18, 23, 0}) {
        queue.MoveTo(TimeOfPicture(number));
        EXPECT_EQ(ExpectShownPicture(queue), number);
    }
    queue.MoveTo(TimeOfPicture(5));  // The host does not have it yet.
    // The queue has moved, but no image was taken since, so the snapshot is still of picture 0,
    // the last one of the loop.
    EXPECT_EQ(ReadSurface(queue.GetShownPicture().DecodeSnapshot({})).GetNumber(), 0);
}

INSTANTIATE_TEST_SUITE_P(
    , CmSnapshot,
    testing::Values(
        SmStreamCase{"H264WithSetsOnce", SmVideoCodec::H264, 0, {}, true},
        SmStreamCase{"H265WithSetsOnce", SmVideoCodec::H265, 0, {}, true},
        SmStreamCase{"MPEG4WithSetsOnce", SmVideoCodec::MPEG4, 0, {}, true},
        SmStreamCase{"H264WithOpenGroups",
                     SmVideoCodec::H264,
                     3,
                     {"-x264-params", "open-gop=1:scenecut=0:b-adapt=0:b-pyramid=normal"}},
        SmStreamCase{"H264RefreshedPartByPart", SmVideoCodec::H264, 0, {"-x264-params", "intra-refresh=1:scenecut=0"}},
        SmStreamCase{"H265WithOpenGroups",
                     SmVideoCodec::H265,
                     3,
                     {"-x265-params", "log-level=none:pools=none:scenecut=0:open-gop=1:repeat-headers=1:b-adapt=0"}},
        SmStreamCase{"MPEG4WithBPictures", SmVideoCodec::MPEG4, 2}),
    [](const auto& info) { return std::string(info.param.name); });

}  // namespace
