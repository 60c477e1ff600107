/*
 * Checks how a thread object starts, ends and reports its result, then the repeating timer built
 * on it, and finally debug output and read locks. The thread tests follow one object through Run,
 * IsRunning and Join, including hooks that throw and starts that fail. The timer tests aim at the
 * moments when a restart or cancel meets a wait or a call in progress. Counters shared with a
 * running thread are atomic, while plain data is read only after Join or a latch has ordered the
 * accesses.
 */
#include "Primitives/Thread/Thread.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <latch>
#include <semaphore>
#include <string>
#include <thread>

#include "Primitives/Thread/DebugLine.h"
#include "Primitives/Thread/ReadWriteLock.h"
#include "Primitives/Thread/ThreadTimer.h"
#include "Testing/Threads.h"

using namespace NmThread;
using NmTimeStamp::CmTimeSpan;

namespace {

// Records which hooks have run. The hook with the given name throws.
class CmHooks : public CmThread {
public:
    explicit CmHooks(char throwing) : mThrowing(throwing) {}
    // The thread must have ended before this object's members and overrides go away, as it calls
    // the hooks and appends to the string.
    ~CmHooks() override { Join(); }
    // Written by the thread without a lock, so it may be read only after Join.
    std::string ran;

protected:
    void PreThreadFunction(void*) override { Note('<'); }
    bool ThreadFunction(void* argument) override {
        Note('-');
        // The argument decides the answer, so a test case can choose it through Run.
        return argument != nullptr;
    }
    void PostThreadFunction(void*) override { Note('>'); }

private:
    void Note(char hook) {
        // Noted before throwing, so that a failing hook shows up in the record too.
        ran += hook;
        if (hook == mThrowing) throw NmError::CmError("Hook", "Error in hook!");
    }
    const char mThrowing;
};

// One row of the table below. A throwing value of 0 matches no hook. The answer is what the body
// returns, and the result is what Join must return.
struct SmHookCase {
    const char* name;
    char throwing;
    bool answer, result;
    const char *ran, *printed;
};
// GoogleTest finds this by its name and prints the case's name instead of its raw bytes.
void PrintTo(const SmHookCase& c, std::ostream* out) { *out << c.name; }
class CmThreadHooks : public testing::TestWithParam<SmHookCase> {};

}  // namespace

TEST_P(CmThreadHooks, RunInOrder) {
    const SmHookCase& c = GetParam();
    CmHooks thread(c.throwing);
    for (int i = 0; i < 2; ++i) {  // The object can be started again after Join.
        thread.ran.clear();
        testing::internal::CaptureStderr();
        thread.Run(c.answer ? &thread : nullptr);
        EXPECT_EQ(thread.Join(), c.result);
        EXPECT_EQ(thread.ran, c.ran);
        EXPECT_EQ(testing::internal::GetCapturedStderr(), c.printed);
    }
}
// A throw before the body skips both later hooks and makes Join return false. A throw in the body
// still lets the last hook run, and it is the only one that is printed. A throw in the last hook
// leaves the body's answer of true unchanged.
INSTANTIATE_TEST_SUITE_P(, CmThreadHooks,
                         testing::Values(SmHookCase{"AnswersTrue", 0, true, true, "<->", ""},
                                         SmHookCase{"AnswersFalse", 0, false, false, "<->", ""},
                                         SmHookCase{"ThrowsBefore", '<', true, false, "<", ""},
                                         SmHookCase{"ThrowsInBody", '-', true, false, "<->", "Hook: Error in hook!\n"},
                                         SmHookCase{"ThrowsAfter", '>', true, true, "<->", ""}),
                         [](const auto& info) { return std::string(info.param.name); });

TEST(Thread, KnowsWhetherItWorksAndWhetherItWasJoined) {
    // Holds the thread inside its function until the count goes down, so the checks in between
    // can't come too late.
    std::latch work(1);
    CmThread thread([](void* latch) {
        static_cast<std::latch*>(latch)->wait();
        return true;
    });
    // Joining an object that was never started returns true at once.
    EXPECT_TRUE(thread.Join());
    EXPECT_FALSE(thread.IsRunning(true));
    thread.Run(&work);
    EXPECT_TRUE(thread.IsRunning(false));
    EXPECT_THROW(thread.Run(&work), CmThreadError);
    work.count_down();
    while (thread.IsRunning(false)) std::this_thread::yield();
    // The function has ended, but the thread still counts as running in this wider sense until it
    // is joined. Run refuses it for the same reason, which is why a timer joins its old thread
    // before starting anew.
    EXPECT_TRUE(thread.IsRunning(true));
    EXPECT_THROW(thread.Run(&work), CmThreadError);
    EXPECT_TRUE(thread.Join());
    EXPECT_FALSE(thread.IsRunning(true));
    EXPECT_TRUE(thread.Join());
}

// A thread that waited for itself would never end, so Join must fail with a system error as its
// cause. The check runs inside the thread, and its outcome reaches the test as the result of the
// outer Join.
TEST(Thread, CannotJoinItself) {
    CmThread thread([](void* self) {
        try {
            static_cast<CmThread*>(self)->Join();
        } catch (const CmThreadError& error) {
            return error.GetErrorCode() == CmThreadError::Join &&
                   NmError::FindCause<NmError::CmSystemError>(error) != nullptr;
        }
        return false;
    });
    thread.Run(&thread);
    EXPECT_TRUE(thread.Join());
}

TEST(Thread, ThatCannotStartStaysNotStarted) {
    CmThread thread;
    {
        // Thread creation fails as long as this object lives. Its scope ends before the second
        // Run, which must succeed.
        const NmTesting::CmNoNewThreads noNewThreads;
        EXPECT_THROW(thread.Run(nullptr), CmThreadError);
    }
    // The failed Run must leave nothing to join, or the next Run would be refused.
    EXPECT_FALSE(thread.IsRunning(true));
    thread.Run(nullptr);
    EXPECT_TRUE(thread.Join());
}

// Linux allows 15 bytes and a terminating zero. The plain name is cut from 17 to 15 bytes. In
// UTF-8 "Ü" takes two bytes, so "Überwachungs-" has 14, and the next "Ü" would need bytes 15 and
// 16. It is dropped whole instead of being split.
TEST(Thread, NameIsCutBetweenCharacters) {
    for (const auto& [name, shown] : {std::pair{"Reader", "Reader"},
                                      {"ImageServerReader", "ImageServerRead"},
                                      {"Überwachungs-Übersicht", "Überwachungs-"},
                                      {"", ""}}) {
        // The temporary thread is joined at the end of the statement, so the test's own thread
        // keeps its name.
        std::jthread([name = name, shown = shown] {
            EXPECT_TRUE(CmThread::SetThreadName(name));
            char buffer[16];
            ASSERT_EQ(pthread_getname_np(pthread_self(), buffer, sizeof(buffer)), 0);
            EXPECT_STREQ(buffer, shown);
        });
    }
}

namespace {

class CmCountingTimer : public CmThreadTimer {
public:
    // Cancelled here because OnTimer uses the counters below, which are gone by the time the base
    // destructor runs.
    ~CmCountingTimer() override { Cancel(); }
    std::atomic<int> calls{0};
    // The number of the call that returns false. With 0 the timer goes on until it is cancelled,
    // because the count is at least 1 when it is compared.
    std::atomic<int> last{0};

protected:
    bool OnTimer(void*) override {
        const int end = last;  // A test may change it as soon as it notices this call.
        return ++calls != end;
    }
};

constexpr CmTimeSpan Soon = CmTimeSpan::FromMilliseconds(1), Never = CmTimeSpan::FromDays(1001);

}  // namespace

// The loop sees the count before OnTimer has returned its false. The next Start may thus meet a
// timer that is still finishing or one that has already stopped, and must work in both cases. Each
// round adds two calls, which makes 60 after 30 rounds.
TEST(ThreadTimer, EndedByItselfCanBeStartedAtOnce) {
    CmCountingTimer timer;
    for (int i = 1; i <= 30; ++i) {
        timer.last = 2 * i;
        timer.Start(Soon, nullptr);
        while (timer.calls != 2 * i) std::this_thread::yield();
    }
    timer.Cancel();
    EXPECT_EQ(timer.calls, 60);
}

TEST(ThreadTimer, CanBeStartedAgainAfterItsFirstHookFailed) {
    class CmPickyTimer : public CmCountingTimer {
        void PreThreadFunction(void* argument) override {
            // Thrown before ThreadFunction begins, so the timer's own code never gets to note that
            // it has stopped. Start must find out from the thread itself.
            if (argument == nullptr) throw NmError::CmError("Hook", "Error in hook!");
        }
    } timer;
    timer.last = 1;
    timer.Start(Soon, nullptr);
    while (timer.IsRunning(false)) std::this_thread::yield();
    timer.Start(Soon, &timer);
    timer.Join();
    EXPECT_EQ(timer.calls, 1);
}

TEST(ThreadTimer, CancelEndsTheWait) {
    CmCountingTimer timer;
    timer.Cancel();
    timer.Start(Never, nullptr);
    timer.Cancel();
    EXPECT_EQ(timer.calls, 0);
    timer.Start(Never, nullptr);
    // Replaces the interval of a wait that is already under way. If the sleeping thread weren't
    // woken, the loop below would spin for 1001 days.
    timer.Start(Soon, nullptr);
    while (timer.calls < 3) std::this_thread::yield();
    timer.Cancel();
}

// The running callback may need a lock that the thread calling Start holds.
TEST(ThreadTimer, StartingAnewDoesNotWaitForACall) {
    struct SmCalls {
        std::latch first{1}, second{1};
        std::binary_semaphore startedAnew{0};
        int count = 0;
    } calls;
    // Declared after the data it uses, so its destructor ends the thread before that data goes
    // away.
    CmThreadTimer timer([](void* argument) {
        auto& own = *static_cast<SmCalls*>(argument);
        if (++own.count == 2) return own.second.count_down(), false;
        own.first.count_down();
        // The permit comes only after the second Start has returned. If Start waited for this
        // call, both would be stuck, and the limit turns that into a failed check.
        EXPECT_TRUE(own.startedAnew.try_acquire_for(std::chrono::minutes(1)));
        // This false belongs to the first start and must not stop the timer, or the second call
        // would never come.
        return false;
    });
    timer.Start(Soon, &calls);
    calls.first.wait();
    timer.Start(Soon, &calls);
    calls.startedAnew.release();
    calls.second.wait();
}

TEST(ThreadTimer, CallsThePlainFunctionIfThereIsOne) {
    std::atomic<int> calls{0};
    // The calls answer true, true and false, so the third one ends the timer. Join then returns
    // false, as a timer's thread does whenever it ends normally.
    CmThreadTimer timer([](void* count) { return ++*static_cast<std::atomic<int>*>(count) < 3; });
    timer.Start(Soon, &calls);
    EXPECT_FALSE(timer.Join());
    EXPECT_EQ(calls, 3);
}

TEST(DebugLine, GoesToTheFileThatTheEnvironmentNames) {
    GTEST_FLAG_SET(death_test_style, "threadsafe");  // Starts a new process, because the variable is read only once.
    const auto write = [](const char* file) {
        setenv("OSTRAKIT_DEBUG", file, 1);
        // The first text gets a line break added, while the second already ends with one and must
        // not get another.
        WriteDebugLine("one");
        WriteDebugLine("two\n");
        exit(0);
    };
    EXPECT_EXIT(write("/dev/stderr"), testing::ExitedWithCode(0), "^one\ntwo\n$");
    EXPECT_EXIT(write(""), testing::ExitedWithCode(0), "^$");

    // The host's standard error is a file, as after "2>file", and the host writes there too.
    const auto writeBesideTheHost = [] {
        // Opening this name again on Linux can give a second file position that starts at 0.
        // Output from there would overwrite the host's first line, so the test checks that the
        // three lines stand one after another.
        dup2(fileno(std::tmpfile()), STDERR_FILENO);
        setenv("OSTRAKIT_DEBUG", "/dev/stderr", 1);
        std::fputs("host\n", stderr);
        WriteDebugLine("library");
        std::fputs("host again\n", stderr);
        char text[100] = {};
        // Reads from the start of the file without moving the position. The child process reports
        // the comparison through its exit code, since its standard error no longer reaches the
        // test.
        std::_Exit(pread(STDERR_FILENO, text, sizeof text - 1, 0) > 0 &&
                           text == std::string("host\nlibrary\nhost again\n")
                       ? 0
                       : 1);
    };
    EXPECT_EXIT(writeBesideTheHost(), testing::ExitedWithCode(0), "");
}

TEST(ReadWriteLock, CountsReadersNestedOnesToo) {
    CmReadWriteLock lock;
    {
        const CmReadLock outer(lock), inner(lock);
        // The temporary thread has ended by the next line, so its lock is gone again and the two
        // nested ones remain.
        std::jthread([&] { const CmReadLock other(lock); });
        EXPECT_TRUE(lock.HasReaders());
    }
    EXPECT_FALSE(lock.HasReaders());
    // A release without a holder must fail and leave the count at zero.
    EXPECT_THROW(lock.ReleaseReadLock(), CmReadWriteLockError);
    EXPECT_FALSE(lock.HasReaders());
}
