/*
 * Checks which commands survive in the buffer, in what order they run, which one is replayed and
 * what ends a wait. In the posting cases each action records a digit, its position among the
 * posted commands, so a string shows both choice and order. The last test adds a thread that waits
 * on a manual clock, so the outcome does not hang on real time.
 */
#include "Toolkits/Renderer/Source/CommandBuffer.h"

#include <Ostrakit/Ostrakit.h>
#include <gtest/gtest.h>

#include "Testing/ManualClock.h"
#include "Testing/Threads.h"

// The module needs the library's entry points to link, but these tests create no toolkit.
NmToolkit::ImToolkit* CreateInstance(const char*) { return nullptr; }
void DeleteInstance(NmToolkit::ImToolkit*) {}

namespace {

using namespace NmToolkit;
using enum SmCommandType;
using SmWakeOn = CmCommandBuffer::SmWakeOn;

// The strings list commands by their position.
struct SmPostCase {
    const char* name;
    std::vector<SmCommandType> posted;
    const char* executed;
    const char* replayed;
};
void PrintTo(const SmPostCase& c, std::ostream* out) { *out << c.name; }
class CmPosting : public testing::TestWithParam<SmPostCase> {};

TEST_P(CmPosting, KeepsWhatStillMatters) {
    CmCommandBuffer buffer;
    std::string ran;
    char position = '0';
    for (const SmCommandType type : GetParam().posted) buffer.Post(type, [&ran, name = position++] { ran += name; });
    // Ten calls are more than any case posts. On an empty queue ExecuteNext does nothing.
    for (int i = 0; i < 10; ++i) buffer.ExecuteNext();
    // The digits are taken out here, so that only the replayed command is compared below.
    EXPECT_EQ(std::exchange(ran, {}), GetParam().executed);
    buffer.ReplayLastCommand();
    EXPECT_EQ(ran, GetParam().replayed);
}
// In ClearCacheDiscardsModes the second ClearCache removes the playback but not the first
// ClearCache, which is no mode command, so 0 and 2 run. The playback, 1, is still the one that is
// replayed.
INSTANTIATE_TEST_SUITE_P(
    , CmPosting,
    testing::Values(
        SmPostCase{"StepsAddUp", {MoveTo, MoveNext, MoveNext}, "012", "2"},
        SmPostCase{"LiveDiscardsSteps", {MoveNext, MoveNext, DoLive}, "2", "2"},
        SmPostCase{"StepDiscardsLive", {DoLive, MovePrevious}, "1", "1"},
        SmPostCase{"DisconnectDiscardsAllButIsNotReplayed", {UpdateConfiguration, DoLive, Disconnect}, "2", "1"},
        SmPostCase{"ConnectDiscardsDisconnect", {Disconnect, Connect}, "1", ""},
        SmPostCase{"OnlyTheLastParametersCount",
                   {UpdateRenderingParameters, UpdateConfiguration, UpdateConfiguration, UpdateRenderingParameters},
                   "123",
                   ""},
        SmPostCase{"ClearCacheDiscardsModes", {ClearCache, DoPlayback, ClearCache}, "02", "1"},
        SmPostCase{"TagAndResetAreNotReplayed", {DoLive, SetImageSynchronizationTag, ResetDecoder}, "012", "0"}),
    [](const auto& info) { return std::string(info.param.name); });

TEST(CommandBuffer, AStepInterruptsAPlaybackButNotTheMoveBeforeIt) {
    CmCommandBuffer buffer;
    buffer.Post(SetImageSynchronizationTag, [] {});
    EXPECT_FALSE(buffer.HasMove(SmMoves::All));
    buffer.Post(MoveNext, [] {});
    EXPECT_TRUE(buffer.HasMove(SmMoves::All));
    EXPECT_FALSE(buffer.HasMove(SmMoves::ToNewPosition));
    buffer.Post(MoveTo, [] {});
    EXPECT_TRUE(buffer.HasMove(SmMoves::ToNewPosition));
}

TEST(CommandBuffer, DoesNotReplayAStepThatIsStillWaiting) {
    CmCommandBuffer buffer;
    int steps = 0;
    buffer.Post(MoveNext, [&] { ++steps; });
    // If this ran the waiting step as well, the count would be 2.
    buffer.ReplayLastCommand();
    buffer.ExecuteNext();
    EXPECT_EQ(steps, 1);
}

TEST(CommandBuffer, OnlyAConnectionCommandOrAStopEndsTheWaitToReconnect) {
    NmTesting::CmManualClock clock;
    for (const bool stops : {false, true}) {
        CmCommandBuffer buffer;
        // Neither the waiting step nor the interruption may end the wait below, for which only
        // Connect, Disconnect and a stop count.
        buffer.Post(MoveNext, [] {});
        buffer.Interrupt();
        NmTesting::CmWaitingThread thread([&] { buffer.Wait(5000, SmWakeOn::ConnectionCommand); });
        clock.AwaitWaiters(1);
        stops ? buffer.Stop() : buffer.Post(Connect, [] {});
        thread.Join();
    }
}

}  // namespace
