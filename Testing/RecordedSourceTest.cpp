/*
 * Runs scripted toolkits through the same interfaces that production callers use. The first test
 * lays out a few timed packets as records and checks where moves land and which properties the
 * packets carry. The second disturbs a live source from the test's thread while a background
 * thread is blocked in a call, and it waits for call counts instead of sleeping.
 */
#include "Testing/RecordedSource.h"

#include <gtest/gtest.h>

#include <future>

#include "Testing/ManualClock.h"
#include "Toolkits/Framework/Properties/PrivacyMaskProperty.h"

using namespace NmTesting;
using namespace NmToolkit;

namespace {

CmClip Texts(std::initializer_list<std::int64_t> times) {
    CmClip clip;
    for (const std::int64_t time : times) clip.push_back(MakeMetadataPacket("<text/>", time));
    return clip;
}

std::unique_ptr<ImData> Read(ImPlaybackSourceToolkit& source) {
    ImData* data = nullptr;
    source.GetData(data);
    return std::unique_ptr<ImData>(data);
}

TEST(ScriptedSource, PlaysRecordsWithNeighboursMasksAndSequences) {
    CmSourceScript script(SmSourceKind::Playback);
    // Two packets per record give 100-110, 200-210, 5000-5010 and 5100 alone. The gap from 210 to
    // 5000 exceeds the default 2000, so the records form two sequences.
    script.AddRecords(Texts({100, 110, 200, 210, 5000, 5010, 5100}), 2);
    script.SetMask(210, 7, {});
    script.ClearMask(5010);
    const std::unique_ptr<ImToolkit> toolkit(CreateScriptedSource(script.GetDescription()));
    EXPECT_EQ(CreateScriptedSource("<toolkit>" + script.GetDescription() + "</toolkit>"), nullptr);
    EXPECT_EQ(dynamic_cast<ImLiveSourceToolkit*>(toolkit.get()), nullptr);
    auto& source = dynamic_cast<ImPlaybackSourceToolkit&>(*toolkit);
    EXPECT_THROW(source.MoveFirst(), ImNotConnectedError);
    source.ConnectSimple(0);

    // 160 lies in no record. It is 50 after 110 but 40 before 200, so the second record is
    // expected.
    source.MoveTo(160, MoveToMode::Time);
    const auto record = Read(source);
    const auto items = dynamic_cast<ImMediaDataVector&>(*record).GetMediaDataVector();
    EXPECT_EQ(GetPrivacyMaskProperty(*items.at(0)), nullptr);
    EXPECT_EQ(GetPrivacyMaskProperty(*items.at(1))->GetMaskId(), 7u);
    EXPECT_EQ(dynamic_cast<const ImUTCTimeProperty*>(record->GetProperty(PropertyKeys::NextEndTime))->GetValue(), 5010);

    source.MoveFirst();
    source.MoveNextSequence();
    EXPECT_EQ(Read(source)->GetBeginTimeStamp(), 5000);
    source.MoveLast();
    EXPECT_EQ(source.MoveNext(), StatusNone);
    // From 5100 this must reach 100, the start of the earlier sequence, not 200 or 5000.
    source.MovePreviousSequence();
    EXPECT_EQ(Read(source)->GetBeginTimeStamp(), 100);
}

TEST(ScriptedSource, FailsHangsAndDelaysOnRequest) {
    CmManualClock clock;
    CmSourceScript script;
    const auto toolkit = script.CreateSource();
    auto& source = dynamic_cast<ImLiveSourceToolkit&>(*toolkit);
    const auto inBackground = [](auto call) { return std::async(std::launch::async, call); };
    const auto next = [&] {
        ImData* data = nullptr;
        source.GetLiveData(data, -1);
        return std::unique_ptr<ImData>(data)->GetBeginTimeStamp();
    };

    script.Hang(SmCall::Connect, {.times = 1});
    auto connecting = inBackground([&] { EXPECT_THROW(source.ConnectSimple(UINT64_MAX), ImBreakError); });
    // Connect discards a Break that came earlier, so the Break must wait until the call has been
    // counted.
    script.AwaitCalls(SmCall::Connect, 1);
    source.Break();
    connecting.get();
    source.ConnectSimple(0);
    source.StartLiveStream({});

    script.PushLive(Texts({1, 2, 3}));
    // The failing second call must not consume an item, so the third call still gets 2.
    script.Fail(SmCall::GetLiveData, {.after = 1, .times = 1});
    EXPECT_EQ(next(), 1);
    EXPECT_THROW(next(), ImStreamError);
    EXPECT_EQ(next(), 2);

    script.Delay(SmCall::GetLiveData, 500, {.times = 1});
    auto delayed = inBackground(next);
    EXPECT_EQ(clock.AdvanceToNextDeadline(), NmTimeStamp::CmTimeSpan::FromMilliseconds(500));
    EXPECT_EQ(delayed.get(), 3);

    auto waiting = inBackground([&] { EXPECT_THROW(next(), ImStreamError); });
    // Three direct calls and the delayed one make four, so the fifth is the one now waiting on an
    // empty queue. The new fault must reach it there.
    script.AwaitCalls(SmCall::GetLiveData, 5);
    script.Fail(SmCall::GetLiveData);
    waiting.get();
}

}  // namespace
