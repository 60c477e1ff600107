/*
 * Checks how a thread pool refuses bad input, what becomes of queued tasks when it stops, and
 * whether it recovers from a failed start. The tasks count their runs and deletions, and latches
 * hold workers inside tasks to fix the moment of a stop or to prove that they run together.
 */
#include "Primitives/Thread/ThreadPool.h"

#include <gtest/gtest.h>

#include <functional>
#include <latch>

#include "Testing/Threads.h"

using namespace NmThread;

namespace {

std::atomic<int> deleted{0};

class CmTask : public ImThreadPoolTask {
public:
    explicit CmTask(std::function<void()> work) : mWork(std::move(work)) {}
    ~CmTask() override { ++deleted; }
    void Execute() override { mWork(); }

private:
    std::function<void()> mWork;
};

// Returns once that many tasks have run at the same time.
void ExpectWorkers(CmThreadPool& pool, int count) {
    const auto together = std::make_shared<std::latch>(count);
    // Each task holds its worker until all have arrived, so with fewer workers than count the
    // latch would not open.
    for (int i = 0; i < count; ++i) pool.Assign(new CmTask([together] { together->arrive_and_wait(); }), true);
    together->wait();
}

}  // namespace

TEST(ThreadPool, RefusesASizeOfZero) {
    try {
        CmThreadPool().Start(0);
        FAIL();
    } catch (const CmThreadPoolError& error) {
        EXPECT_EQ(error.GetErrorCode(), CmThreadPoolError::Start);
        const auto* cause = NmError::FindCause<NmError::CmIntegrityError>(error);
        ASSERT_NE(cause, nullptr);
        EXPECT_EQ(cause->GetErrorCode(), 2u);
        EXPECT_STREQ(cause->what(), "Thread pool size must be greater than zero!");
    }
}

TEST(ThreadPool, RefusesANullTask) { EXPECT_THROW(CmThreadPool().Assign(nullptr, true), CmThreadPoolError); }

TEST(ThreadPool, StopFinishesOrDiscardsWhatIsQueued) {
    for (const bool discard : {false, true}) {
        SCOPED_TRACE(discard);
        std::atomic<int> ran{0};
        std::latch begun(1), go(1);
        CmThreadPool pool;
        deleted = 0;
        CmTask kept([&] { ++ran; });
        pool.Assign(new CmTask([&] {
                        begun.count_down();
                        go.wait();
                        // A task that is assigned during Stop runs after the next Start.
                        pool.Assign(new CmTask([&] { ran += 100; }), true);
                        throw NmError::CmError("Task", "Error in task!");
                    }),
                    true);
        pool.Assign(&kept, false);
        for (int i = 0; i < 9; ++i) pool.Assign(new CmTask([&] { ++ran; }), true);
        pool.Start(1);
        begun.wait();
        NmTesting::CmWaitingThread stopper([&] { pool.Stop(discard); });
        stopper.AwaitSleep();
        go.count_down();
        stopper.Join();
        // Without discarding, kept and the nine tasks after it run, which makes 10.
        EXPECT_EQ(ran, discard ? 0 : 10);
        // The first task and the nine owned ones, whether run or dropped. The pool does not own
        // kept, and the task assigned during Stop is still queued.
        EXPECT_EQ(deleted, 10);
        pool.Start(1);
        pool.Stop(false);
        EXPECT_EQ(ran, discard ? 100 : 110);
    }
}

TEST(ThreadPool, StartsWholeAfterAStartThatFailedHalfWay) {
    CmThreadPool pool;
    std::optional<NmTesting::CmNoNewThreads> noNewThreads;
    // It can run only once Start has created a thread, so the failure leaves at least one worker
    // to clean up.
    pool.Assign(new CmTask([&] { noNewThreads.emplace(); }), true);  // This runs on the first worker.
    EXPECT_THROW(pool.Start(100000), CmThreadPoolError);
    noNewThreads.reset();
    pool.Start(4);
    // Workers left over from the failed start would count towards the 4, and too few new ones
    // would be created for the tasks to meet.
    ExpectWorkers(pool, 4);
    pool.Stop(false);
    pool.Start(2);
    ExpectWorkers(pool, 2);
}
