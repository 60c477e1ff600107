/*
 * Checks that BreakAndJoin ends a Connect that missed the first Break, and that it sends none to a
 * thread that has ended.
 */
#include "Toolkits/Framework/Break/RepeatedBreak.h"

#include <gtest/gtest.h>

#include "Testing/ManualClock.h"
#include "Testing/RecordedSource.h"

using namespace NmToolkit;
using NmTesting::SmCall;

TEST(RepeatedBreak, EndsAConnectThatDiscardedTheFirstBreak) {
    const NmTesting::CmManualClock stoppedClock;
    NmTesting::CmSourceScript script;
    script.Hang(SmCall::Connect);
    script.OnCall([&](SmCall call) {
        // Holds Connect back until one Break has been recorded. That one comes too early to end
        // the call, so a second is needed, hence the lower bound of 2 below.
        if (call == SmCall::Connect) script.AwaitCalls(SmCall::Break, 1);
    });
    const auto source = script.CreateSource();
    NmThread::CmThread thread([](void* toolkit) {
        EXPECT_THROW(static_cast<ImSourceToolkit*>(toolkit)->ConnectSimple(UINT64_MAX), ImBreakError);
        return true;
    });
    thread.Run(source.get());

    EXPECT_TRUE(BreakAndJoin(*source, thread));

    const int breaks = script.CountCalls(SmCall::Break);
    EXPECT_GE(breaks, 2);
    BreakAndJoin(*source, thread);
    EXPECT_EQ(script.CountCalls(SmCall::Break), breaks) << "a thread that has ended needs no Break";
}
