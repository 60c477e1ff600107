/*
 * Checks the primitives that threads sleep on: events, waits for several sources at once, mutexes
 * and condition variables, along with a locked reference count. Many tests first make sure that a
 * thread is asleep and then signal it, to show who is released and that no signal is lost or used
 * twice. Others repeat a narrow race many times with shifting timing. Waits that should succeed
 * often have a generous limit, so that a lost signal fails a check instead of blocking forever.
 */
#include <gtest/gtest.h>
#include <sys/socket.h>

#include <array>
#include <list>

#include "Primitives/CountedPtr/CountedPtr.h"
#include "Primitives/Thread/Condition.h"
#include "Primitives/Thread/ConditionVariable.h"
#include "Primitives/Thread/LockedReferenceCount.h"
#include "Primitives/Thread/MultiWait.h"
#include "Primitives/Thread/Mutex.h"
#include "Testing/Threads.h"

#ifndef __has_feature
#define __has_feature(x) 0
#endif

using namespace NmThread;
using NmTesting::CmWaitingThread;
using NmTimeStamp::CmTimeSpan;

// The first is a limit that is reached only when something went wrong. The second makes a wait
// return at once.
static constexpr CmTimeSpan LongTime = CmTimeSpan::FromSeconds(60), NoTime;
// Tests that provoke a race stop repeating it after this time, because a busy machine may take minutes for all rounds.
static constexpr CmTimeSpan LongestRepetition = CmTimeSpan::FromSeconds(3);

// Runs the work and returns the code of the error it throws, or 0xFFFFFFFF if it throws nothing.
// It also expects the error to carry a cause. Exceptions of other types pass through to the
// caller.
template <class E, class Work>
static std::uint32_t CodeOf(Work&& work) {
    try {
        work();
    } catch (const E& error) {
        EXPECT_NE(error.GetNestedError(), nullptr);
        return error.GetErrorCode();
    }
    return 0xFFFFFFFF;
}

TEST(Event, AutomaticResetLetsOneWaitThrough) {
    CmCondition automatic(true, true), manual(true, false);
    // For an event with automatic reset, even asking whether it is set uses up the signal, so the
    // second question is answered with false.
    EXPECT_TRUE(automatic.IsSet());
    EXPECT_FALSE(automatic.IsSet());
    EXPECT_FALSE(automatic.Wait(NoTime));
    EXPECT_FALSE(automatic.Wait(CmTimeSpan::FromMilliseconds(1)));
    // Two calls without a waiter leave a single signal. One wait uses it up.
    automatic.Set();
    automatic.Set();
    automatic.Wait();
    EXPECT_FALSE(automatic.IsSet());
    EXPECT_TRUE(manual.IsSet());
    EXPECT_TRUE(manual.Wait(NoTime));
    manual.Reset();
    EXPECT_FALSE(manual.Wait(NoTime));
}

TEST(Event, RefusesANegativeSpan) {
    CmCondition event(true, false);
    try {
        // The event is set, yet the span is still refused. The thread queue differs here, as it
        // ignores a negative limit when it has an item to hand out.
        event.Wait(CmTimeSpan::FromMilliseconds(-1));
        FAIL();
    } catch (const CmConditionVariableError& error) {
        EXPECT_EQ(error.GetErrorCode(), CmConditionVariableError::WaitForCondition);
        EXPECT_STREQ(error.what(), "Error waiting for condition!");
        const auto* cause = NmError::FindCause<NmError::CmIntegrityError>(error);
        ASSERT_NE(cause, nullptr);
        EXPECT_EQ(cause->GetErrorCode(), 2u);
        EXPECT_STREQ(cause->what(), "Invalid (negative) time span for waiting on condition");
    }
}

TEST(Event, OfOneNameIsOneEvent) {
    const std::string name = "0A7F5B0E-data";
    {
        // The second object joins the existing event, and its own arguments for the initial state
        // and the reset have no effect. It is not set at first, and later it stays set when asked
        // twice.
        CmCondition first(false, false, name), second(true, true, name), other(false, false, name + "2");
        EXPECT_FALSE(second.IsSet());
        first.Set();
        EXPECT_TRUE(second.IsSet());
        EXPECT_TRUE(second.IsSet());
        EXPECT_FALSE(other.IsSet());
    }
    // The name's event ended with its last object, so this one doesn't inherit the earlier signal.
    CmCondition fresh(false, false, name);
    EXPECT_FALSE(fresh.IsSet());
}

// An event works differently inside after a mixed wait has created its descriptor.
class CmEventOfEitherKind : public testing::TestWithParam<bool> {
protected:
    void Prepare(CmCondition& event) const {
        if (GetParam()) event.GetDescriptor();
    }
};
INSTANTIATE_TEST_SUITE_P(, CmEventOfEitherKind, testing::Bool(),
                         [](const auto& info) { return info.param ? "Mirrored" : "Plain"; });

TEST_P(CmEventOfEitherKind, SetReleasesTheWaitersOfThatMoment) {
    CmCondition manual(false, false), automatic(false, true);
    Prepare(manual);
    Prepare(automatic);
    std::list<CmWaitingThread> threads;
    for (int i = 0; i < 3; ++i) {
        threads.emplace_back([&] { manual.Wait(); });
        threads.emplace_back([&] { EXPECT_TRUE(automatic.Wait(LongTime)); });
    }
    // A thread that isn't asleep yet would miss the short Set and Reset, and several calls to the
    // automatic event would merge into one.
    for (const auto& thread : threads) thread.AwaitSleep();
    manual.Set();
    // The event is unset again before the woken threads may have run. They must return
    // nevertheless, so the release can't depend on the state they find on waking.
    manual.Reset();
    for (int i = 0; i < 3; ++i) automatic.Set();
    // Each of the three signals went to a sleeping thread, even if that thread hasn't run yet, so
    // none is left over.
    EXPECT_FALSE(automatic.IsSet());
    for (auto& thread : threads) thread.Join();
    EXPECT_FALSE(manual.IsSet());
}

// Wait may return while the other thread is still inside Set, and the event is destroyed right
// afterwards. Set must therefore not touch the event once a waiter can leave. The rounds alternate
// between automatic and manual reset.
TEST_P(CmEventOfEitherKind, MayBeDestroyedWhileItsSetStillRuns) {
    std::atomic<CmCondition*> posted{nullptr};
    std::atomic<bool> done{false};
    std::jthread setter([&] {
        while (!done) {
            // Taking the pointer out means that each event is set just once and isn't touched in a
            // later round.
            if (CmCondition* const event = posted.exchange(nullptr))
                event->Set();
            else
                std::this_thread::yield();
        }
    });
    const CmDeadline longEnough = CmDeadline::After(LongestRepetition);
    for (int i = 0; i < 20000 && !longEnough.IsOver(); ++i) {
        const auto event = std::make_unique<CmCondition>(false, i % 2 == 0);
        Prepare(*event);
        posted = event.get();
        event->Wait();
    }
    // Without this the setter would loop forever and its destructor would wait for it.
    done = true;
}

TEST(MultiWait, FirstReadySourceWinsAndOnlyItIsReset) {
    CmCondition manual(false, false), automatic(true, true);
    std::array<int, 2> sockets;
    ASSERT_EQ(socketpair(AF_UNIX, SOCK_STREAM, 0, sockets.data()), 0);
    const auto wait = [&](CmTimeSpan span) {
        return CmMultiWaitOS::WaitAny({manual, {sockets[0], POLLIN}, automatic}, span);
    };
    // The result is the position in the list. This call also resets the automatic event, so the
    // next one finds nothing ready.
    EXPECT_EQ(wait(NoTime), 2u);
    EXPECT_EQ(wait(NoTime), std::nullopt);
    EXPECT_EQ(wait(CmTimeSpan::FromMilliseconds(1)), std::nullopt);
    automatic.Set();
    ASSERT_EQ(write(sockets[1], "x", 1), 1);
    // Both the socket and the automatic event are ready, and the earlier position wins.
    EXPECT_EQ(wait(LongTime), 1u);
    manual.Set();
    EXPECT_EQ(wait(CmTimeSpan::FromMilliseconds(-1)), 0u);
    // It was ready in both waits but never chosen, so it must still be set. Asking also resets it,
    // which leaves the closed socket as the only matter for the last two waits.
    EXPECT_TRUE(automatic.IsSet());
    manual.Reset();
    close(sockets[1]);
    close(sockets[0]);
    EXPECT_THROW(wait(NoTime), NmError::CmSystemError);
    // The system's poll silently skips negative descriptors, so this case needs a check of its own
    // to be reported.
    sockets[0] = -1;
    EXPECT_THROW(wait(NoTime), NmError::CmSystemError);
}

// Two threads use the plain wait and two the wait for several sources, all on the same event. Each
// signal must reach exactly one of them, whichever kind it is.
TEST(MultiWait, NoSignalIsLostOrDoubledAmongMixedWaiters) {
    CmCondition signal(false, true), taken(false, true), stop(false, false);
    std::atomic<int> count{0}, plainWaiters{2};
    std::list<std::jthread> consumers;
    for (int i = 0; i < 2; ++i) {
        consumers.emplace_back([&] {
            // The count goes up before the confirmation is sent, so the main thread finds it
            // complete. A signal that arrives after the stop only ends the loop and isn't counted.
            for (; signal.Wait(), !stop.IsSet(); taken.Set()) ++count;
            --plainWaiters;
        });
        consumers.emplace_back([&] {
            // The stop event is listed first and so wins over a signal that is ready at the same
            // time.
            for (; CmMultiWaitOS::WaitAny({stop, signal}, CmDeadline::Never()) == 1u; taken.Set()) ++count;
        });
    }
    constexpr int signals = 20000;
    for (int i = 1; i <= signals; ++i) {
        signal.Set();
        // The next signal must wait for this confirmation, as two signals in a row could merge
        // into one.
        ASSERT_TRUE(taken.Wait(LongTime));
        ASSERT_EQ(count, i);
    }
    stop.Set();
    for (; plainWaiters > 0; std::this_thread::yield()) signal.Set();  // Without a waiter, two calls count as one.
}

TEST(Mutex, IsRecursiveAndFreeAfterItsOwnersDeath) {
    CmMutex mutex;
    // The thread ends while it holds the mutex. The next lock must succeed instead of waiting for
    // an owner that is gone.
    std::thread([&]() NM_NO_LOCK_CHECK { mutex.Lock(); }).join();
    const CmScopedMutexLock lock(mutex);
    CmMutexLock again(mutex, true);
    again.Unlock();
    // One hold is left after the inner unlock. This gives it up for the rest of the scope, so the
    // other thread can get in, and takes it back before the outer lock is released.
    const CmScopedMutexLock unlock(mutex, SmInverse::Unlock);
    std::thread([&] { const CmScopedMutexLock other(mutex); }).join();
}

TEST(Mutex, CanOnlyBeUnlockedByItsOwner) {
#if __has_feature(thread_sanitizer)
    GTEST_SKIP() << "the thread sanitizer reports the misuse itself";
#endif
    CmMutex mutex;
    CmConditionVariable variable;
    const CmScopedMutexLock lock(mutex);
    std::thread([&]() NM_NO_LOCK_CHECK {
        EXPECT_EQ(CodeOf<CmMutexError>([&]() NM_NO_LOCK_CHECK { mutex.Unlock(); }), CmMutexError::Unlock);
        // Waiting would have to release the mutex, which this thread doesn't own, so it fails too.
        EXPECT_EQ(CodeOf<CmConditionVariableError>([&]() NM_NO_LOCK_CHECK { variable.Wait(mutex); }),
                  CmConditionVariableError::WaitForConditionVariable);
    }).join();
}

TEST(LockedReferenceCount, CountsForACountedPointer) {
    struct SmObject {
        explicit SmObject(int& count) : alive(count) { ++alive; }
        virtual ~SmObject() { --alive; }
        int& alive;
    };
    int alive = 0;
    {
        const NmCountedPtr::CmCountedPtr<SmObject, CmLockedReferenceCount> first(new SmObject(alive));
        { const auto second = first; }
        // The copy has come and gone. Its end must lower the count from 2 to 1 without deleting
        // the object.
        EXPECT_EQ(alive, 1);
    }
    EXPECT_EQ(alive, 0);
}

TEST(ConditionVariable, TimedWaitHoldsTheMutexAgain) {
    CmMutex mutex;
    CmConditionVariable variable;
    const CmScopedMutexLock lock(mutex);
    // Neither call is remembered, so the wait below runs into its limit and returns false.
    variable.Signal();  // Has no effect, because no thread waits.
    variable.Broadcast();
    EXPECT_FALSE(variable.Wait(mutex, CmTimeSpan::FromMilliseconds(1)));
    EXPECT_EQ(CodeOf<CmConditionVariableError>(
                  [&]() NM_NO_LOCK_CHECK { variable.Wait(mutex, CmTimeSpan::FromMilliseconds(-1)); }),
              CmConditionVariableError::WaitForConditionVariable);
}

TEST(ConditionVariable, WakesTheOldestAndThenAllThatWait) {
    CmMutex mutex;
    CmConditionVariable variable;
    std::list<CmWaitingThread> threads;
    for (int i = 0; i < 4; ++i) {
        threads.emplace_back([&] {
            const CmScopedMutexLock lock(mutex);
            variable.Wait(mutex);
        });
        // Starting the threads one at a time fixes the order in which they wait.
        threads.back().AwaitSleep();
    }
    variable.Signal();
    // Only the oldest waiter may be woken. If the signal went to another, this would not return.
    threads.front().Join();
    threads.pop_front();
    for (const auto& thread : threads) EXPECT_FALSE(thread.IsDone());
    variable.Broadcast();
    for (auto& thread : threads) thread.Join();
}

// The older waiter times out while Signal is called once. Exactly one of the waiters must receive the signal.
TEST(ConditionVariable, SignalAtATimeOutIsNeitherLostNorLeftBehind) {
    CmMutex mutex;
    CmConditionVariable variable;
    const CmDeadline longEnough = CmDeadline::After(LongestRepetition);
    for (int i = 0; i < 500 && !longEnough.IsOver(); ++i) {
        std::jthread patient, signaller;
        const CmScopedMutexLock lock(mutex);
        bool patientWaits = false;
        const auto waitPatiently = [&] {
            const CmScopedMutexLock own(mutex);
            patientWaits = true;
            EXPECT_TRUE(variable.Wait(mutex, LongTime));
        };
        signaller = std::jthread([&] {
            // The main thread holds the mutex until its wait releases it, so getting it here
            // proves that the older waiter is in place.
            mutex.Lock();  // The older one is waiting now.
            patient = std::jthread(waitPatiently);
            // The flag is set under the mutex, which the patient thread gives up only by waiting.
            // Seeing it true with the mutex held therefore means that it waits.
            while (!patientWaits) {
                const CmScopedMutexLock unlock(mutex, SmInverse::Unlock);
                std::this_thread::yield();
            }
            mutex.Unlock();
            // Moves the signal across the older waiter's limit of 300 ticks: round 8 signals after
            // 296 and round 9 after 333. As 37 and 500 have no common factor, 500 rounds try every
            // delay from 0 to 499.
            for (const auto moment = CmDeadline::ExactlyAfter(CmTimeSpan::FromTicks(i * 37 % 500)); !moment.IsOver();) {
            }
            variable.Signal();
        });
        const bool woken = variable.WaitUntil(mutex, CmDeadline::ExactlyAfter(CmTimeSpan::FromTicks(300)));
        // The other two threads need the mutex to finish, so joining them while holding it would
        // deadlock.
        const CmScopedMutexLock unlock(mutex, SmInverse::Unlock);
        // Joined first, because this thread assigns the patient one and sends the signal.
        signaller.join();
        // If the older waiter got the signal, the patient one needs its own. If it timed out, the
        // first signal must have gone to the patient one, whose wait would otherwise return false
        // after 60 seconds.
        if (woken) variable.Signal();
        patient.join();
    }
}
