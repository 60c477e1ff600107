/*
 * Tests the renderer against sources that follow a script. A test makes calls on the host's
 * renderer while the script delivers packets, blocks or fails; the handlers record pictures,
 * states and diagnostics, and the test waits until the record shows what it expects. In the
 * recorded states, 2 follows a successful connection, 3 a refused one, 4 a lost one and 0 a
 * disconnection. Tests that control time stop the fixture's host first and run a second one under
 * a manual clock.
 */
#include <gtest/gtest.h>

#include <atomic>
#include <future>
#include <random>
#include <thread>

#include "MediaProcessing/GenericByteData/GenericByteDataSinglePacket.h"
#include "Testing/Errors.h"
#include "Testing/ManualClock.h"
#include "Testing/RecordedSource.h"
#include "Toolkits/Framework/Data/EventData.h"
#include "Toolkits/Framework/Errors/ToolkitErrors.h"
#include "Toolkits/Renderer/Queues/QueuesForTests.h"
#include "Toolkits/Renderer/Toolkit/HostForTests.h"
#include "Toolkits/ToolkitCreators.h"

// Decides by a plain search for the word, so the description of a source must not contain
// "renderer" anywhere.
NmToolkit::ImToolkit* CreateInstance(const char* description) {
    if (std::string(description).find("renderer") != std::string::npos)
        return NmToolkit::CreateVideoRendererToolkit(description);
    return NmTesting::CreateScriptedSource(description);
}
void DeleteInstance(NmToolkit::ImToolkit* toolkit) { delete toolkit; }

namespace {

using namespace NmTesting;
using namespace NmToolkit;
using Flag = ImRendererToolkit::SourceFlag;
constexpr int Unlimited = ImRendererToolkit::UnlimitedFrameRate;

// Built once and shared by the tests, so a test that changes packets must work on a copy. The
// pictures are numbered 0 to 23 and form groups of five.
const CmClip& GetClip() {
    static const CmClip clip = MakeNumberedClip({.pictures = 24});
    return clip;
}

class CmRenderer : public testing::Test {
protected:
    CmRenderer() { mCamera.AddRecords(GetClip()); }

    // Sends one key picture to a stream that has been started that often, and waits until it is shown.
    SmTile ShowLive(int id, int starts, int number) {
        // The count covers the whole test, so a stream that was stopped and started again needs 2.
        // Waiting for it keeps the packet from being read by the earlier stream. The number must
        // be that of a key picture, such as 0, 5 or 10.
        mCamera.AwaitCalls(SmCall::StartLiveStream, starts);
        mCamera.PushLive(GetClip()[number]);
        return mHost.AwaitPicture(id, TimeOfPicture(number));
    }

    // Declared before the host, so the script outlives the renderer whose sources use it.
    CmSourceScript mCamera;
    CmTestHost mHost;
};

TEST_F(CmRenderer, RefusesCallsThatItCannotServe) {
    const std::unique_ptr<ImToolkit> toolkit(CreateInstance("<toolkit type='renderer'/>"));
    auto& notStarted = dynamic_cast<ImRendererToolkit&>(*toolkit);
    EXPECT_THROW(notStarted.AddSources({}), ImInvalidOperationError);
    EXPECT_NO_THROW(notStarted.Stop());

    const auto parameters = CmTestHost::MakeParameters();
    EXPECT_EQ(CodeOf<ImInvalidArgumentError>([&] {
                  mHost->AddSources({{mCamera.GetDescription(), parameters}, {mCamera.GetDescription(), nullptr}});
              }),
              ImInvalidArgumentError::InvalidType);
    EXPECT_EQ(CodeOf<ImInvalidArgumentError>([&] { mHost->MoveFirst(1); }), ImInvalidArgumentError::InvalidValue);
    // Id 0 belongs to no source. Await merely polls here until the valid source of the failed call
    // has been released too.
    mHost.Await(0, [&](const SmTile&) { return mCamera.CountToolkits() == 0; });
    EXPECT_THROW(mHost.Connect("<toolkit/>"), ImFileError);
    // The first failed call took ids 1 and 2, and the second one took 3.
    EXPECT_EQ(mHost.Connect(mCamera.GetDescription()), 4) << "The ids of failed calls stay spent.";
    EXPECT_EQ(mHost.GetCurrentImage(4).width, 0);
    EXPECT_NO_THROW(mHost->UpdateSourceConfiguration(1, "name", "value"));
}

TEST_F(CmRenderer, GoesFromLiveToPauseToPlaybackAndBack) {
    const int id = mHost.Connect(mCamera.GetDescription());
    mHost->DoLive(id, Unlimited);
    // Event data is not video, so the live mode passes it on as out-of-band data, the '+' checked
    // below. The '-' is a null that has arrived by the time the paused picture is shown.
    mCamera.PushLive(std::make_unique<CmEventData>("Door", NmTimeStamp::CmTimeStamp(), nullptr));
    EXPECT_TRUE(ShowLive(id, 1, 5).pictures.back().isLive);
    for (const char* name : {PropertyKeys::PrivacyMask, PropertyKeys::LivePreamble})
        EXPECT_TRUE(mCamera.GetRequestedProperties().contains(name));

    mHost->SetImageSynchronizationTag(id, 7);
    mHost->MoveTo(id, TimeOfPicture(11));
    // Nothing waits for picture 11: the step counts from the requested position, so it leads to 12
    // even if 11 was not shown.
    mHost->MoveNext(id);
    const SmTile paused = mHost.AwaitPicture(id, TimeOfPicture(12));
    EXPECT_FALSE(paused.pictures.back().isLive);
    EXPECT_EQ(paused.pictures.back().tag, 7u);
    EXPECT_EQ(paused.outOfBand, "+-");
    EXPECT_EQ(mHost.GetCurrentImage(id).GetNumber(), 12);

    mHost->DoPlayback(id, TimeOfPicture(13), 4);
    EXPECT_EQ(mHost.AwaitPicture(id, TimeOfPicture(23)).pictures.back().status, ImageStatus::Last);
    mHost->DoLive(id, 25);
    // The stream has been started a second time, but the states are still "12": a change of mode
    // does not reconnect.
    EXPECT_EQ(ShowLive(id, 2, 10).states, "12");
}

TEST_F(CmRenderer, ASnapshotShowsTheLastModesPictureForAsLongAsTheTileDoes) {
    const int id = mHost.Connect(mCamera.GetDescription());
    mHost->MoveTo(id, TimeOfPicture(2));
    mHost.AwaitPicture(id, TimeOfPicture(2));
    const int moves = mCamera.CountCalls(SmCall::Move);
    mCamera.Hang(SmCall::Move);
    mHost->DoPlayback(id, TimeOfPicture(22), 1);
    // Playback is now stuck in its first move and has no picture yet, so the snapshot must still
    // be the paused one. The source stays stuck, and the deletion of the renderer has to cope with
    // that.
    mCamera.AwaitCalls(SmCall::Move, moves + 1);
    EXPECT_EQ(mHost.GetCurrentImage(id).GetNumber(), 2);
}

TEST_F(CmRenderer, ConnectsOnlyWithAWindowAndTellsWhatTheSourceLacks) {
    CmSourceScript liveOnly(SmSourceKind::Live);
    // A window of size 0 holds the connection back. The configuration reaches the source
    // regardless, and its arrival shows that the source is being served, so the count of 0 is not
    // merely taken too early.
    const int id = mHost.Connect(liveOnly.GetDescription(), CmTestHost::MakeParameters(0, 0));
    mHost->MoveFirst(id);
    mHost->UpdateSourceConfiguration(id, "name", "value");
    mHost.Await(id, [&](const SmTile&) { return !liveOnly.GetConfigurationUpdates().empty(); });
    EXPECT_EQ(liveOnly.CountCalls(SmCall::Connect), 0);
    mHost->UpdateSourceRenderingParameters({{id, CmTestHost::MakeParameters()}});
    EXPECT_EQ(mHost.AwaitStates(id, "12").flags, Flag::NoPlayback);
}

TEST_F(CmRenderer, RetriesARefusedLoginAfterFiveSeconds) {
    // The manual clock is handed to no object and so applies to the whole program; the fixture's
    // renderer is stopped before time changes under it. The second host is declared after the
    // clock and thus destroyed before it.
    mHost->Stop();
    CmManualClock clock;
    CmTestHost host;
    mCamera.Fail(SmCall::Disconnect);  // This must not keep the source from being connected again.
    mCamera.Fail(SmCall::Connect, {.times = 1},
                 std::make_exception_ptr(CmAuthorizationError<ImAuthorizationError::InvalidCredentials>()));
    const int id = host.Connect(mCamera.GetDescription());
    EXPECT_EQ(host.AwaitStates(id, "13").flags, Flag::NotAuthorized);
    int waited = 0;
    const SmTile tile = host.Await(
        id, [](const SmTile& each) { return each.states == "1352"; },
        [&] {
            clock.Advance(NmTimeStamp::CmTimeSpan::FromMilliseconds(100));
            waited += 100;
        });
    // The clock stood still until the loop began, so the sum leaves nothing out. It may run past
    // 5000 while the renderer's threads catch up, hence no upper limit.
    EXPECT_GE(waited, 5000);
    EXPECT_EQ(tile.flags, 0u);
}

TEST_F(CmRenderer, ReconnectsAtOnceAndThenAfterGrowingPauses) {
    mHost->Stop();
    CmManualClock clock;
    CmTestHost host;
    const int id = host.Connect(mCamera.GetDescription());
    host->DoLive(id, Unlimited);
    mCamera.AwaitCalls(SmCall::GetLiveData, 1);
    int waited = 0;
    const auto advance = [&] {
        clock.Advance(NmTimeStamp::CmTimeSpan::FromMilliseconds(100));
        waited += 100;
    };
    // Lets the connection last 2100 ms, in 21 steps. That is far less than the ten seconds of
    // silence after which the live mode gives a connection up.
    host.Await(
        id, [&](const SmTile&) { return waited > 2000; }, advance);
    mCamera.Fail(SmCall::Connect, {.times = 5});
    const int attempts = mCamera.CountCalls(SmCall::Connect);
    mCamera.Fail(SmCall::GetLiveData, {.times = 1},
                 std::make_exception_ptr(CmNotConnectedError<ImNotConnectedError::NotConnected>()));
    mCamera.AwaitCalls(SmCall::Connect, attempts + 1);  // The clock stands still.
    waited = 0;
    host.Await(
        id, [](const SmTile& tile) { return tile.states.ends_with("352"); }, advance);
    // One attempt at once and five after pauses; the first five fail and the sixth succeeds. The
    // pauses double from 500 to 4000 ms and then stop at 5000, which makes 12,500 ms together.
    EXPECT_EQ(mCamera.CountCalls(SmCall::Connect), attempts + 6);
    EXPECT_GE(waited, 500 + 1000 + 2000 + 4000 + 5000);
}

TEST_F(CmRenderer, ComesBackInItsModeAndWithItsMask) {
    mCamera.SetMask(0, 1, MakeGreenMask());
    const int id = mHost.Connect(mCamera.GetDescription());
    mHost->DoLive(id, Unlimited);
    ShowLive(id, 1, 0);
    mHost->SetImageSynchronizationTag(id, 1);
    mCamera.Fail(SmCall::GetLiveData, {.times = 1},
                 std::make_exception_ptr(CmNotConnectedError<ImNotConnectedError::NotConnected>()));
    // No DoLive follows, so the renderer itself must start the stream for the second time, and for
    // the third after the reconnection below.
    mHost.AwaitStates(id, "12452");
    ShowLive(id, 2, 5);

    mHost->DisconnectSources({id});
    mHost.Await(id, [](const SmTile& tile) { return tile.states.ends_with('0'); });
    mHost->ConnectSources({id});
    ShowLive(id, 3, 10);

    mHost->MoveFirst(id);
    mHost->MoveNext(id);
    // The number of pictures tells the replayed one from the one already shown, as both are
    // picture 1. Repeating MoveNext itself would lead to 2.
    const std::size_t shown = mHost.AwaitPicture(id, TimeOfPicture(1)).pictures.size();
    mHost->ConnectSources({id});
    const SmTile tile = mHost.Await(id, [&](const SmTile& each) { return each.pictures.size() > shown; });
    EXPECT_TRUE(tile.Shows(TimeOfPicture(1))) << "A replayed step must not move on.";
    for (const SmShownPicture& picture : tile.pictures) EXPECT_EQ(picture.GetColor(0.75, 0.25), "green");
}

TEST_F(CmRenderer, AStepThatFindsTheConnectionLostIsRepeatedFromItsPicture) {
    const int id = mHost.Connect(mCamera.GetDescription());
    mHost->MoveTo(id, TimeOfPicture(12));
    mHost.AwaitPicture(id, TimeOfPicture(12));
    mCamera.Fail(SmCall::Move);
    mHost->MovePreviousSequence(id);
    mHost.AwaitStates(id, "124");
    // Takes the place of the failed step while there is no connection. It counts from picture 12,
    // the last one shown, so the first picture after reconnecting is 13.
    mHost->MoveNext(id);
    mCamera.Heal(SmCall::Move);
    mHost->ConnectSources({id});
    EXPECT_TRUE(mHost.Await(id, [](const SmTile& tile) { return tile.pictures.size() > 1; }).Shows(TimeOfPicture(13)));
}

// One part of the mask can be lifted. These tests probe it at 0.75, 0.75, where blue is the
// picture and green the mask. At 0.75, 0.25, which other tests probe, the mask has to stay even
// when lifting is on.
class CmLiftedMasks : public CmRenderer {
protected:
    CmLiftedMasks() { mCamera.SetMask(0, 1, MakeGreenMask()); }

    static std::shared_ptr<SmImageRenderingParameters> MakeLifted() {
        auto parameters = CmTestHost::MakeParameters();
        parameters->removableMasksLifted = true;
        return parameters;
    }
    void TakeBack() { mHost->UpdateSourceRenderingParameters({{mId, CmTestHost::MakeParameters()}}); }
    SmTile AwaitBlank() {
        return mHost.Await(mId, [](const SmTile& tile) { return tile.isBlank; });
    }

    const int mId = mHost.Connect(mCamera.GetDescription(), MakeLifted());
};

TEST_F(CmLiftedMasks, APictureThatCannotBeRedrawnIsBlankedWhenTheyAreTakenBack) {
    mHost->MoveFirst(mId);
    EXPECT_EQ(mHost.AwaitPicture(mId, ClipBeginTime).pictures.back().GetColor(0.75, 0.75), "blue");
    // While the source is stuck in a move it cannot redraw the first picture, so blanking is what
    // remains to hide the masked part again.
    mCamera.Hang(SmCall::Move);
    const int moves = mCamera.CountCalls(SmCall::Move);
    mHost->MoveTo(mId, TimeOfPicture(20));
    mCamera.AwaitCalls(SmCall::Move, moves + 1);
    TakeBack();
    AwaitBlank();
    mCamera.Heal(SmCall::Move);
    // Index 1 is the picture right after the first, so an unmasked one shown in between would be
    // noticed.
    EXPECT_EQ(mHost.AwaitPicture(mId, TimeOfPicture(20)).pictures.at(1).GetColor(0.75, 0.75), "green");

    mHost->UpdateSourceRenderingParameters({{mId, MakeLifted()}});
    mHost.Await(mId, [](const SmTile& tile) { return tile.pictures.back().GetColor(0.75, 0.75) == "blue"; });
    mHost->DisconnectSources({mId});
    mHost.AwaitStates(mId, "120");
    TakeBack();
    AwaitBlank();
}

TEST_F(CmLiftedMasks, BufferedPicturesOfAStuckSourceAreWithheldWhenTheyAreTakenBack) {
    // The read after the last packet blocks until the promise is destroyed.
    std::promise<void> release;
    // Shared with the callback, which the fixture's script keeps after the locals of the test are
    // gone.
    const auto reads = std::make_shared<std::atomic<std::size_t>>(0);
    mCamera.OnCall([reads, released = release.get_future().share()](SmCall call) {
        // The 24 packets are queued before live mode starts, so the first 24 reads find one and
        // the 25th blocks. At the end of the test the broken promise wakes it, before the fixture
        // deletes the renderer.
        if (call == SmCall::GetLiveData && ++*reads > GetClip().size()) released.wait();
    });
    mCamera.PushLive(GetClip());
    mHost.AwaitStates(mId, "12");
    mHost->DoLive(mId, Unlimited);
    mHost.Await(mId, [&](const SmTile& tile) { return *reads > GetClip().size() && !tile.pictures.empty(); });
    TakeBack();
    // Returns at once. The count is taken after the parameters have changed, so at most one more
    // picture may follow.
    const std::size_t shown = mHost.AwaitStates(mId, "").pictures.size();
    EXPECT_LE(AwaitBlank().pictures.size(), shown + 1) << "Only the frame that is being drawn may still arrive.";
}

TEST_F(CmRenderer, ABreakNeverCostsTheConnectionOrTheNewestRequest) {
    mCamera.Hang(SmCall::Move);
    const int id = mHost.Connect(mCamera.GetDescription());
    mHost->MoveFirst(id);
    mCamera.AwaitCalls(SmCall::Move, 1);
    // Has to break the move that still hangs, since the same source must now start its stream.
    mHost->DoLive(id, Unlimited);
    ShowLive(id, 1, 0);
    mCamera.Heal(SmCall::Move);

    for (int round = 1; round <= 4; ++round) {
        round % 2 == 0 ? mHost->DoLive(id, ImRendererToolkit::LiveOff) : mHost->MoveTo(id, TimeOfPicture(1));
        mHost->DoLive(id, 25);
        // A picture that arrives during the change may be lost, so the camera keeps sending it.
        mHost.Await(
            id, [&](const SmTile& tile) { return tile.Shows(TimeOfPicture(5 * round)); },
            [&, reads = -1]() mutable {
                // Sends a packet when the number of reads has changed since the last look, so
                // packets do not pile up while nobody reads. The initial -1 differs from a real
                // count, so the first look sends one.
                const int now = mCamera.CountCalls(SmCall::GetLiveData);
                if (std::exchange(reads, now) != now) mCamera.PushLive(GetClip()[5 * round]);
            });
    }
    for (int number = 1; number < 5; ++number) {
        mHost->DoLive(id, 25);
        mHost->MoveTo(id, TimeOfPicture(number));
        EXPECT_EQ(mHost.AwaitPicture(id, TimeOfPicture(number)).states, "12");
    }
}

TEST_F(CmRenderer, RestartsAFailingStreamAndFinallyReconnects) {
    // The live mode answers a stream error by stopping the stream, and its next step starts it
    // again: two starts and no change of state.
    mCamera.Fail(SmCall::GetLiveData, {.times = 1}, std::make_exception_ptr(CmStreamError<ImStreamError::Read>()));
    const int id = mHost.Connect(mCamera.GetDescription());
    mHost->DoLive(id, Unlimited);
    EXPECT_EQ(ShowLive(id, 2, 0).states, "12");

    // This is no stream error, so the stream is not restarted. The live mode waits 10 ms after a
    // failed read, and at 100 in a row, after about a second, it reports the connection as lost.
    mCamera.Fail(SmCall::GetLiveData, {},
                 std::make_exception_ptr(CmInvalidOperationError<ImInvalidOperationError::WrongState>("Read")));
    mHost.AwaitStates(id, "124");
}

TEST_F(CmRenderer, AnUnsupportedCodecCostsThePictureButNotTheConnection) {
    const std::uint8_t payload[] = {1, 2, 3, 4};
    const auto makeUnsupported = [&](int number) {
        return MakeVideoPacket(NmMediaProcessing::SmVideoCodec::VC1, payload, TimeOfPicture(number),
                               TimeOfPicture(number));
    };
    const int id = mHost.Connect(mCamera.GetDescription());
    mHost->DoLive(id, Unlimited);
    ShowLive(id, 1, 0);
    for (int number = 1; number < 50; ++number) mCamera.PushLive(makeUnsupported(number));
    // Each wait for this comes after a real picture, so the blank it finds is a new one.
    const auto isEnded = [](const SmTile& tile) { return tile.isBlank && tile.status == ImageStatus::EndOfData; };
    mHost.Await(id, isEnded);
    ShowLive(id, 1, 5);

    // A record with nothing but this packet, later than the clip: moving to the end or playing
    // from 100 meets no picture that can be decoded.
    mCamera.AddRecord({makeUnsupported(100)});
    mHost->MoveLast(id);
    mHost.Await(id, isEnded);
    mHost->MoveFirst(id);
    mHost.AwaitPicture(id, ClipBeginTime);
    mHost->DoPlayback(id, TimeOfPicture(100), 1);
    mHost.Await(id, isEnded);
    mHost->DoLive(id, Unlimited);
    EXPECT_EQ(ShowLive(id, 2, 10).states, "12");
}

TEST_F(CmRenderer, LiveVideoThatHasFallenBehindContinuesAtTheNewestGroup) {
    mHost->Stop();
    CmManualClock clock;
    CmTestHost host;
    mCamera.OnCall([&](SmCall call) {
        // 2 ms is less than the 5 ms that count as waiting, so the source seems busy without a
        // break. After more than 300 ms, or about 150 of the 503 packets, the live mode finds it
        // behind and puts the rest off.
        if (call == SmCall::GetLiveData) clock.Advance(NmTimeStamp::CmTimeSpan::FromMilliseconds(2));
    });
    // Groups begin at 0, 25 and so on up to 500, so decoding continues at 500 and ends with
    // picture 502. About 350 are skipped, well over the 200 lost frames asked for below.
    mCamera.PushLive(MakeNumberedClip({.pictures = 503, .groupLength = 25}));
    auto parameters = CmTestHost::MakeParameters();
    parameters->latency = 0;
    const int id = host.Connect(mCamera.GetDescription(), parameters);
    host->DoLive(id, Unlimited);
    mCamera.AwaitLiveQueueEmpty();  // Until then, only the reads take time.
    const SmTile tile = host.Await(
        id,
        [](const SmTile& each) {
            return each.Shows(TimeOfPicture(502)) && each.diagnostics.contains("Lost frames") &&
                   std::stoi(each.diagnostics.at("Lost frames")) > 200;
        },
        [&] { clock.Advance(NmTimeStamp::CmTimeSpan::FromMilliseconds(1)); });
    // The numbers repeat after 24 pictures: 502 is 20 times 24 plus 22.
    EXPECT_EQ(tile.pictures.back().GetNumber(), 502 % 24);
    // The callback refers to the local clock, but the script belongs to the fixture and lives
    // longer.
    mCamera.OnCall(nullptr);
}

TEST_F(CmRenderer, ATileThatWasHiddenShowsTheNewestPictureAtOnce) {
    const int id = mHost.Connect(mCamera.GetDescription());
    mHost->DoLive(id, Unlimited);
    ShowLive(id, 1, 0);
    mHost->UpdateSourceRenderingParameters({{id, CmTestHost::MakeParameters(0, 0)}});
    // The first one may still be shown.
    const CmClip clip = MakeNumberedClip({.pictures = 20, .groupLength = 20});
    // These form one group, so picture 19 depends on those before it. They are put off while the
    // tile is hidden and must then be decoded without being shown.
    mCamera.PushLive(clip);
    mCamera.AwaitLiveQueueEmpty();
    mHost->UpdateSourceRenderingParameters({{id, CmTestHost::MakeParameters()}});
    const SmTile tile = mHost.AwaitPicture(id, TimeOfPicture(19));
    EXPECT_EQ(tile.pictures.back().GetNumber(), 19);
    EXPECT_LE(tile.pictures.size(), 3u);
}

TEST_F(CmRenderer, CountsLostFrames) {
    const int id = mHost.Connect(mCamera.GetDescription());
    mHost->DoLive(id, Unlimited);
    CmClip clip(GetClip().begin(), GetClip().begin() + 6);
    // Missing are 65532 and then, across the overflow, 65535, 0 and 1, which makes 4. The repeated
    // 65533 is not a loss.
    const std::uint16_t numbers[] = {65531, 65533, 65533, 65534, 2, 3};
    for (std::size_t i = 0; i < clip.size(); ++i)
        NmMediaProcessing::CmGenericVideoStreamDataPacket(clip[i].bytes.data(), clip[i].bytes.size())
            .SetSequenceNumber(numbers[i]);
    mCamera.PushLive(clip);
    const SmTile tile = mHost.Await(id, [](const SmTile& each) {
        // The sixth packet opens the second group and so completes the first, with five pictures.
        // Losses are counted before a packet is queued, so the total is final by then.
        return !each.diagnostics.empty() && each.diagnostics.at("Last GOP length") == "5";
    });
    EXPECT_EQ(tile.diagnostics.at("Lost frames"), "4");
}

TEST_F(CmRenderer, AMoveOfTheViewRedrawsAPausedPicture) {
    const int id = mHost.Connect(mCamera.GetDescription());
    mHost->MoveFirst(id);
    mHost.AwaitPicture(id, ClipBeginTime);
    const auto zoom = mHost->EnableDigitalZoom(id, CeilingLens);
    mHost.Await(id, [](const SmTile& tile) { return tile.pictures.size() == 2 && tile.flags == 0; });
    zoom->CenterOn(0.9, 0.5);
    const SmTile tile = mHost.Await(id, [](const SmTile& each) { return each.pictures.size() == 3; });
    EXPECT_NE(tile.pictures[1].pixels, tile.pictures[2].pixels);

    const SmTestPicture snapshot = mHost.GetCurrentImage(id);
    // Not the tile's 72: a snapshot has a size of its own but the same view, so the colours are
    // compared at relative positions.
    EXPECT_EQ(snapshot.height, 136);
    EXPECT_EQ(snapshot.GetColor(0.3, 0.5), tile.pictures[2].GetColor(0.3, 0.5));
    mHost.Delete();
    zoom->Move(ImDigitalZoomController::Home);  // It outlives its source.
}

// The clock stands still during the deletion, which therefore returns only if it waits for no timeout at all.
TEST_F(CmRenderer, StuckSourcesHoldUpNeitherTheOthersNorTheDeletion) {
    mHost->Stop();
    CmManualClock clock;
    CmSourceScript silent, stalled, connecting, refusing;
    stalled.Hang(SmCall::Move);
    connecting.Hang(SmCall::Connect);
    refusing.Fail(SmCall::Connect);
    CmTestHost host;
    // Ids follow the order of the calls, so the first round has 1 to 4, one of each kind.
    for (int i = 0; i < 16; ++i) {
        host->DoLive(host.Connect(silent.GetDescription()), Unlimited);
        host->DoPlayback(host.Connect(stalled.GetDescription()), ClipBeginTime, 1);
        host.Connect(connecting.GetDescription());
        host.AwaitStates(host.Connect(refusing.GetDescription()), "13");
    }
    silent.AwaitCalls(SmCall::GetLiveData, 16);
    stalled.AwaitCalls(SmCall::Move, 16);
    connecting.AwaitCalls(SmCall::Connect, 16);

    const int id = host.Connect(mCamera.GetDescription());
    host->MoveLast(id);
    // The render thread may have gone to sleep before it had a handler.
    host.Await(
        id, [](const SmTile& tile) { return tile.Shows(TimeOfPicture(23)); },
        [&] { clock.Advance(NmTimeStamp::CmTimeSpan::FromMilliseconds(5)); });
    host->RemoveSources({1, 2, 3, 4});
    // Checked without waiting: the toolkits must have been released when the call returns.
    for (const CmSourceScript* script : {&silent, &stalled, &connecting, &refusing})
        EXPECT_EQ(script->CountToolkits(), 15);
    host.Delete();
    for (const CmSourceScript* script : {&silent, &stalled, &connecting, &refusing})
        EXPECT_EQ(script->CountToolkits(), 0);
}

TEST_F(CmRenderer, SurvivesRandomCallsWithoutShowingAMaskedPixel) {
    mCamera.SetMask(0, 1, MakeGreenMask());
    // The fixed seed repeats the choice of calls from run to run, while the timing still differs.
    std::mt19937 random(1);
    const auto parameters = [&] {
        // Widths run from -20 to 160 in steps of 20, so negative and empty windows occur too.
        auto result = CmTestHost::MakeParameters(static_cast<int>(random() % 10) * 20 - 20, 40 + random() % 100);
        result->latency = random() % 2 * 200;
        result->removableMasksLifted = random() % 2 == 0;
        return result;
    };
    std::map<int, std::shared_ptr<ImDigitalZoomController>> sources;
    std::set<int> unzoomed;
    for (int step = 0; step < 1500; ++step) {
        // Adds one source a step until there are six. A step removes at most one, so the choice
        // below never meets an empty map.
        if (sources.size() < 6) {
            const int id = mHost.Connect(mCamera.GetDescription(), parameters());
            sources[id];
            unzoomed.insert(id);
        }
        const int id = std::next(sources.begin(), random() % sources.size())->first;
        // Pictures -3 to 26, so some times lie before or after the clip's 0 to 23.
        const std::int64_t time = TimeOfPicture(static_cast<int>(random() % 30) - 3);
        const std::function<void()> calls[] = {
            [&] { mHost->RemoveSources({sources.extract(id).key()}); },
            [&] {
                mHost->UpdateSourceRenderingParameters({{id, parameters()}, {id + 1, parameters()}});
            },
            [&] { random() % 4 == 0 ? mHost->DisconnectSources({id}) : mHost->ConnectSources({id}); },
            [&] { mHost->DoLive(id, static_cast<int>(random() % 4) - 1); },
            [&] { mCamera.PushLive(CmClip(GetClip().begin(), GetClip().begin() + 3)); },
            [&] { mHost->DoPlayback(id, time, static_cast<int>(random() % 5) - 2); },
            [&] { mHost->MoveTo(id, time); },
            [&] { random() % 2 == 0 ? mHost->MoveNext(id) : mHost->MovePrevious(id); },
            [&] { random() % 2 == 0 ? mHost->MoveNextSequence(id) : mHost->MovePreviousSequence(id); },
            [&] { random() % 2 == 0 ? mHost->ClearCache(id, time, 0) : mHost->SetImageSynchronizationTag(id, step); },
            [&] { mHost.GetCurrentImage(id); },
            [&] { mHost.SetNewHandlers(); },
            [&] {
                if (sources[id]) return sources[id]->Move(static_cast<std::int32_t>(random() % 11));
                // Sources with even ids are never zoomed, so some remain for the final check. It
                // probes a fixed position, where a zoomed picture need not show the mask.
                if (id % 2 == 0) return;
                sources[id] = mHost->EnableDigitalZoom(id, CeilingLens);
                unzoomed.erase(id);
            },
        };
        calls[random() % std::size(calls)]();
        std::this_thread::sleep_for(std::chrono::milliseconds(random() % 3));  // Only varies the interleaving.
    }
    mHost->Stop();
    // Removed sources are still in this set, so what they showed is checked as well.
    for (const int id : unzoomed)
        for (const SmShownPicture& picture : mHost.AwaitStates(id, "").pictures) {
            EXPECT_EQ(picture.GetColor(0.75, 0.25), "green");
            // The sources share one live queue, so each gets only some of the packets that its pictures depend on.
            if (picture.isLive && picture.time != ClipBeginTime) continue;
            // The number must match the time: a picture 7 intervals after the beginning has number
            // 7.
            EXPECT_EQ(picture.GetNumber(), (picture.time - ClipBeginTime) / FrameInterval);
        }
}

}  // namespace
