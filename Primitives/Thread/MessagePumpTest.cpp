/*
 * Tests that a message pump runs posted calls in order and on time, withdraws them by tag, answers
 * blocking calls even when they are dropped, and can be stopped and restarted. Several tests post
 * calls that append a letter to a string on the pump's thread, then read that string after a
 * blocking call has returned. Where a race matters, latches hold the pump's thread in place and a
 * helper thread is watched until it sleeps. The program also replaces clock_gettime, so that one
 * test can move the wall clock.
 */
#include "Primitives/Thread/MessagePump.h"

#include <gtest/gtest.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <ctime>
#include <latch>
#include <list>
#include <memory>
#include <string>

#include "Testing/Threads.h"

using namespace NmThread;
using NmTesting::CmWaitingThread;
using NmTimeStamp::CmTimeSpan;
using NmTimeStamp::CmTimeStamp;

// Replaces the system's function, so that a test can set the clock of this program.
static std::atomic<std::time_t> clockSetForward{0};
extern "C" int clock_gettime(clockid_t clock, timespec* time) noexcept {
    // Enters the kernel directly, because calling clock_gettime by name would lead back into this
    // function.
    const long result = syscall(SYS_clock_gettime, clock, time);
    if (clock == CLOCK_REALTIME) time->tv_sec += clockSetForward;
    return static_cast<int>(result);
}

namespace {

// Records which calls have run.
class CmNotingPump : public CmMessagePump {
public:
    // Must stop here, because mRan and the override are gone once the base destructor runs.
    ~CmNotingPump() override { Stop(); }
    Call Note(char call) {
        return [this, call] { mRan += call; };
    }
    // Waits for all calls without a delay, and returns what has run.
    std::string Ran() {
        CallThreadBlocking([] { return nullptr; });
        return mRan;
    }

protected:
    // This already runs on the pump's thread, so it must neither queue nor wait.
    void PreThreadFunction(void*) override {
        CallThreadBlocking([] { return nullptr; });
    }

private:
    std::string mRan;
};

CmTimeStamp Now() { return CmTimeStamp(NmTimeStamp::SmStampKind::Now); }

// An exception_ptr can only be read by rethrowing it. A null one, which stands for success, gives
// an empty text, because rethrowing it is undefined.
std::string TextOf(const std::exception_ptr& error) {
    try {
        if (error) std::rethrow_exception(error);
    } catch (const std::exception& caught) {
        return caught.what();
    }
    return "";
}

constexpr char Stopped[] = "Called function on stopped thread.";

}  // namespace

TEST(MessagePump, RunsDelayedCallsOnceDueAndPlainOnesInOrder) {
    CmNotingPump pump;
    CmTimeStamp due;
    do {  // Repeat this if the machine was so slow that the calls are already due.
        // Drops the calls of a failed attempt, which would otherwise run as well and repeat their
        // letters.
        pump.RemoveCalls(1);
        due = Now() + CmTimeSpan::FromMilliseconds(3);
        // Posted first but due last, at 6 ms, while x and y share a time at 3 ms. The order is
        // therefore x, y, z, and the order of posting settles the tie.
        pump.CallThreadIn(pump.Note('z'), CmTimeSpan::FromMilliseconds(6), 1);
        pump.CallThreadAt(pump.Note('x'), due, 1);
        pump.CallThreadAt(pump.Note('y'), due, 1);
    } while (Now() >= due);
    // Taken after z was posted, so z is due as well once this is over.
    const auto allDue = CmDeadline::ExactlyAfter(CmTimeSpan::FromMilliseconds(6));
    pump.CallThread(pump.Note('a'), 1);
    // A time in the past or a zero delay counts as no delay, so b and c keep their places between
    // a and d.
    pump.CallThreadAt(pump.Note('b'), Now() - CmTimeSpan::FromSeconds(1), 1);
    pump.CallThreadIn(pump.Note('c'), CmTimeSpan(), 1);
    pump.CallThread(pump.Note('d'), 1);
    // Extreme times must not overflow into the past. A '!' in the result would show that they did.
    pump.CallThreadAt(pump.Note('!'), CmTimeStamp(NmTimeStamp::SmStampKind::Maximum), 1);
    pump.CallThreadIn(pump.Note('!'), CmTimeSpan::FromDays(100000), 1);
    while (!allDue.IsOver()) std::this_thread::yield();
    pump.Start();
    EXPECT_EQ(pump.Ran(), "xyzabcd");
}

TEST(MessagePump, RunsNoDelayedCallEarly) {
    // Declared before the pump, so that it outlives the pump's thread, which may still be inside
    // count_down when wait returns.
    std::latch ran(2);
    CmNotingPump pump;
    pump.Start();
    // Read before the calls are posted, so the measured time can exceed the delay but not fall
    // short of it.
    const auto start = CmDeadline::ExactlyAfter({});
    const CmTimeStamp due = Now() + CmTimeSpan::FromMilliseconds(10);
    const auto expectNotEarly = [&] {
        EXPECT_GE(CmDeadline::ExactlyAfter({}) - start, CmTimeSpan::FromMilliseconds(10));
        ran.count_down();
    };
    pump.CallThreadIn(expectNotEarly, CmTimeSpan::FromMilliseconds(10), 1);
    pump.CallThreadAt(
        [&] {
            EXPECT_GE(Now(), due);
            ran.count_down();
        },
        due, 1);
    ran.wait();
}

TEST(MessagePump, FollowsAClockThatIsSetForward) {
    std::latch ran(1);
    CmMessagePump pump;
    pump.CallThreadAt([&] { ran.count_down(); }, Now() + CmTimeSpan::FromDays(1), 1);
    pid_t thread = 0;
    pump.Start();
    // The thread reports its id, so that the loop below can tell when it sleeps. The clock has to
    // change during the pump's wait, or the pump would simply find the call overdue.
    pump.CallThreadBlocking([&] { return thread = gettid(), nullptr; });
    while (!NmTesting::IsAsleep(thread)) std::this_thread::yield();
    // Two days exceed the call's one day. Nothing notifies the pump, so it must notice the change
    // itself.
    clockSetForward = 2 * 24 * 3600;
    ran.wait();
    clockSetForward = 0;
}

TEST(MessagePump, WithdrawsCallsByTag) {
    std::latch later(1);
    CmNotingPump pump;
    for (const auto& [call, tag] : {std::pair{'a', 1}, {'b', 7}, {'c', 2}, {'d', 7}, {'e', 1}})
        pump.CallThread(pump.Note(call), tag);
    pump.CallThreadIn(pump.Note('x'), CmTimeSpan::FromMilliseconds(1), 7);
    pump.CallThreadAt(pump.Note('y'), Now() + CmTimeSpan::FromMilliseconds(1), 7);
    pump.RemoveCalls(7);
    pump.Start();
    // Due after x and y, at 5 ms instead of 1 ms, so either of them would have run before the
    // latch opens.
    pump.CallThreadIn([&] { later.count_down(); }, CmTimeSpan::FromMilliseconds(5), 1);
    later.wait();
    EXPECT_EQ(pump.Ran(), "ace");
}

TEST(MessagePump, BlockingCallAlwaysAnswers) {
    CmMessagePump pump;
    const auto answer = [](const char* text) {
        return [text] { return std::make_exception_ptr(NmError::CmError("", text)); };
    };
    pump.Start();
    EXPECT_EQ(pump.CallThreadBlocking([] { return nullptr; }), nullptr);
    EXPECT_EQ(TextOf(pump.CallThreadBlocking(answer("returned"))), "returned");
    EXPECT_EQ(TextOf(pump.CallThreadBlocking([]() -> std::exception_ptr { throw std::runtime_error("thrown"); })),
              "thrown");
    // A blocking call from the pump's own thread has to run at once, since a queued one would wait
    // for itself.
    EXPECT_EQ(TextOf(pump.CallThreadBlocking([&] { return pump.CallThreadBlocking(answer("in place")); })), "in place");

    // The waiting call is dropped by RemoveCalls, then by Stop, and then by an error that ends the thread.
    const auto expectDropped = [&](auto drop) {
        // Shared with the posted call, because the pump's thread may still be leaving wait when
        // this function returns.
        const auto busy = std::make_shared<std::latch>(1), go = std::make_shared<std::latch>(1);
        pump.CallThread([=] { busy->count_down(), go->wait(); }, 1);
        busy->wait();
        CmWaitingThread caller([&] { EXPECT_EQ(TextOf(pump.CallThreadBlocking(answer("ran"))), Stopped); });
        caller.AwaitSleep();
        drop(*go);
        caller.Join();
    };
    // Removes the call before the latch opens. In the other order, the pump could run it first.
    expectDropped([&](std::latch& go) { pump.RemoveCalls(0xFFFFFFFF), go.count_down(); });
    expectDropped([&](std::latch& go) {
        // Stop cannot return before the busy call ends, so it needs a thread of its own.
        CmWaitingThread stopper([&] { pump.Stop(); });
        stopper.AwaitSleep();
        go.count_down();
    });
    EXPECT_THROW(pump.CallThreadBlocking(answer("ran")), CmThreadError);
    pump.Start();
    testing::internal::CaptureStderr();
    pump.CallThread([] { throw NmError::CmError("Call", "Error in call!"); }, 1);
    // The thread has ended but Stop was not called, so the answer is an error value and not an
    // exception. The first call may be queued before the thread ends; the second is posted after
    // the first was dropped.
    EXPECT_EQ(TextOf(pump.CallThreadBlocking(answer("ran"))), Stopped);
    EXPECT_EQ(TextOf(pump.CallThreadBlocking(answer("ran"))), Stopped);
    pump.Stop();
    EXPECT_EQ(testing::internal::GetCapturedStderr(), "Call: Error in call!\n");
    pump.Start();
    EXPECT_EQ(TextOf(pump.CallThreadBlocking(answer("runs again"))), "runs again");
}

TEST(MessagePump, CannotStopOrStartItself) {
    CmMessagePump pump;
    pump.Start();
    EXPECT_EQ(TextOf(pump.CallThreadBlocking([&] { return pump.Stop(), nullptr; })), "Error joining thread!");
    std::latch stopping(1);
    pump.CallThread(
        [&] {
            stopping.wait();
            EXPECT_THROW(pump.Start(), CmThreadError);
        },
        1);
    CmWaitingThread stopper([&] { pump.Stop(); });
    // Once the stopper sleeps inside Stop, the latch lets the pump's thread try Start in the
    // middle of the stop.
    stopper.AwaitSleep();
    stopping.count_down();
    stopper.Join();
    EXPECT_THROW(pump.CallThread([] {}, 1), CmThreadError);
    EXPECT_THROW(pump.CallThreadIn([] {}, CmTimeSpan::FromSeconds(1), 1), CmThreadError);
    EXPECT_THROW(pump.CallThreadAt([] {}, Now() + CmTimeSpan::FromSeconds(1), 1), CmThreadError);
}

// Posts calls while the pump stops. None of them may run after the next Start.
TEST(MessagePump, CallPostedBeforeAStopNeverRunsAfterIt) {
    CmMessagePump pump;
    std::atomic<int> run{0}, late{0};
    std::atomic<bool> end{false};
    std::list<std::jthread> posters;
    for (int i = 0; i < 3; ++i) {
        posters.emplace_back([&] {
            while (!end) {
                // The round in which the call was posted, or -1 while that is unknown. Such a call
                // is not judged.
                const auto postedIn = std::make_shared<std::atomic<int>>(-1);
                const int before = run;
                try {
                    pump.CallThread(
                        [&, postedIn] {
                            const int posted = *postedIn;
                            late += posted >= 0 && posted != run;
                        },
                        1);
                } catch (const CmThreadError&) {
                    continue;
                }
                // The round is certain only if it did not change during the post. A call noted
                // with 5 that runs when run is 6 has survived a stop and counts as late.
                if (run == before) *postedIn = before;
            }
        });
    }
    for (int i = 0; i < 100; ++i) {
        pump.Start();
        CmWaitingThread otherStopper([&] { pump.Stop(); });
        pump.Stop();
        EXPECT_FALSE(pump.IsRunning(true));
        // Joined before the next round, because a delayed Stop would end the pump which that round
        // starts.
        otherStopper.Join();
        ++run;
    }
    end = true;
    posters.clear();
    EXPECT_EQ(late, 0);
}
