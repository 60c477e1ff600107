/*
 * Drives a bounded queue from one thread and then from several, checking what each call returns
 * and who gets woken. The plain calls answer false when the queue is full or empty, while the
 * blocking ones sleep until there is room or an item, a time limit passes or CancelBlocking is
 * called. Tests about wake-ups wait with AwaitSleep until a thread really sleeps before they touch
 * the queue, since otherwise they could pass without any wake-up. The last test drops that control
 * and lets eight threads compete.
 */
#include "Primitives/Thread/ThreadQueue.h"

#include <gtest/gtest.h>

#include <list>
#include <memory>
#include <string>

#include "Testing/Threads.h"

using namespace NmThread;
using NmTesting::CmWaitingThread;
using NmTimeStamp::CmTimeSpan;

TEST(ThreadQueue, IsBoundedAndKeepsTheOrder) {
    CmThreadQueue<int> queue(2);
    int out = 0;
    EXPECT_FALSE(queue.Dequeue(out));
    EXPECT_TRUE(queue.Enqueue(1));
    EXPECT_TRUE(queue.Enqueue(2));
    EXPECT_FALSE(queue.Enqueue(3));
    EXPECT_EQ(queue.GetSize(), 2u);
    EXPECT_TRUE(queue.Dequeue(out));
    EXPECT_EQ(out, 1);
    EXPECT_TRUE(queue.DequeueBlocking(out));
    EXPECT_EQ(out, 2);
    EXPECT_TRUE(queue.IsEmpty());
    // On an empty queue an expired limit is an ordinary false, not an exception.
    EXPECT_FALSE(queue.DequeueBlocking(out, CmTimeSpan::FromMilliseconds(1)));
}

// The limit is looked at only when a wait is needed. With an item present, or after
// CancelBlocking, the call returns before that point. On an empty queue the refusal arrives as a
// chain of errors, with the queue's own error outermost.
TEST(ThreadQueue, RefusesANegativeTimeOutOnlyWhenItMustWait) {
    constexpr CmTimeSpan overdue = CmTimeSpan::FromMilliseconds(-1);
    CmThreadQueue<int> queue(1);
    int out = 0;
    queue.Enqueue(1);
    EXPECT_TRUE(queue.DequeueBlocking(out, overdue));
    try {
        queue.DequeueBlocking(out, overdue);
        FAIL();
    } catch (const CmThreadQueueError& error) {
        EXPECT_EQ(error.GetErrorCode(), CmThreadQueueError::Dequeue);
        EXPECT_NE(NmError::FindCause<CmConditionVariableError>(error), nullptr);
        EXPECT_NE(NmError::FindCause<NmError::CmIntegrityError>(error), nullptr);
    }
    queue.CancelBlocking();
    EXPECT_FALSE(queue.DequeueBlocking(out, overdue));
}

TEST(ThreadQueue, UniqueItemTakesThePlaceOfItsEqual) {
    struct SmRequest {
        std::string key, text;
        // An empty key equals nothing, not even itself, so requests without a key are never
        // merged.
        bool operator==(const SmRequest& other) const { return !key.empty() && key == other.key; }
    };
    CmThreadQueue<SmRequest> queue(5);
    // The last request replaces "1" where it stands, at the front, instead of joining the end. The
    // two requests with empty keys both stay, which gives 5, 2, 3, 4.
    for (const SmRequest& request : {SmRequest{"a", "1"}, {"b", "2"}, {"", "3"}, {"", "4"}, {"a", "5"}})
        EXPECT_TRUE(queue.EnqueueUnique(request));
    std::string texts;
    for (SmRequest out; queue.Dequeue(out);) texts += out.text;
    EXPECT_EQ(texts, "5234");
}

TEST(ThreadQueue, CancelReleasesEverybodyUntilContinued) {
    CmThreadQueue<int> full(1), empty(1);
    // One item fills this queue, so each EnqueueBlocking below has to wait. No blocked call
    // succeeds, so it is still full in the second round.
    full.Enqueue(0);
    for (int i = 0; i < 2; ++i) {
        std::list<CmWaitingThread> threads;
        // Start them one by one. Otherwise a sleeping thread might only be waiting for the queue's lock.
        const auto block = [&](auto call) { threads.emplace_back(call).AwaitSleep(); };
        for (int k = 0; k < 2; ++k) {
            block([&] { EXPECT_FALSE(full.EnqueueBlocking(1)); });
            block([&] {
                int out;
                EXPECT_FALSE(empty.DequeueBlocking(out));
            });
            block([&] {
                int out;
                // The limit is far longer than the test, so only the cancel can end this wait.
                EXPECT_FALSE(empty.DequeueBlocking(out, CmTimeSpan::FromDays(1001)));
            });
        }
        full.CancelBlocking();
        empty.CancelBlocking();
        // In the first round blocking is allowed again right after the cancel, perhaps before any
        // sleeper has run. All six must still return false, so a sleeper cannot rely on finding
        // the queue still cancelled when it wakes. The second round leaves the queues cancelled to
        // check new calls.
        if (i == 0) {
            full.ContinueBlocking();
            empty.ContinueBlocking();
            continue;
        }
        threads.clear();
        int out = 7;
        EXPECT_FALSE(full.DequeueBlocking(out));  // In spite of an item.
        EXPECT_FALSE(empty.EnqueueBlocking(1));   // In spite of free space.
        // The calls that don't block keep working while cancelled. Dequeue must come first to make
        // room for putting the item back.
        EXPECT_TRUE(full.Dequeue(out) && full.Enqueue(out));
        full.ContinueBlocking();
        empty.ContinueBlocking();
    }
}

// Throws when it is copied out of the queue for the first time.
struct SmStubborn {
    SmStubborn() = default;
    SmStubborn(const SmStubborn&) = default;
    // The counter is shared by all copies through the pointer. With a count of 1, the first
    // assignment throws and leaves 0, and the second finds 0 and succeeds. Copy construction
    // doesn't count, so putting the item into the queue uses up no failure.
    SmStubborn& operator=(const SmStubborn& other) {
        if (other.failures != nullptr && (*other.failures)-- > 0) throw NmError::CmError("Copy", "Error copying!");
        failures = other.failures;
        return *this;
    }
    int* failures = nullptr;
};

// Both consumers sleep when the only item arrives. The one woken first fails to copy it, so the
// item stays and the other must be woken in its place. If that wake-up were lost, the second
// consumer would sleep on beside a waiting item.
TEST(ThreadQueue, WakeUpIsPassedOnWhenAnItemCannotBeCopied) {
    CmThreadQueue<SmStubborn> queue(2);
    int failures = 1;
    std::atomic<int> got{0}, failed{0};
    std::list<CmWaitingThread> consumers;
    for (int i = 0; i < 2; ++i) {
        consumers.emplace_back([&] {
            try {
                SmStubborn out;
                got += queue.DequeueBlocking(out);
            } catch (const CmThreadQueueError& error) {
                failed += error.GetErrorCode() == CmThreadQueueError::Dequeue;
            }
        });
        consumers.back().AwaitSleep();
    }
    SmStubborn item;
    item.failures = &failures;
    queue.Enqueue(item);
    consumers.clear();
    EXPECT_EQ(got, 1);
    EXPECT_EQ(failed, 1);
}

// An item's destructor may take a lock that another thread holds while it calls the queue.
TEST(ThreadQueue, ReplacedItemsEndWithoutItsLock) {
    // All items point to the queue itself and therefore compare equal, so the second EnqueueUnique
    // replaces the first item. The deleter doesn't delete the queue. It lets another thread call
    // GetSize and waits for it, which would deadlock if the item ended under the queue's lock.
    CmThreadQueue<std::shared_ptr<void>> queue(2);
    int ended = 0;
    const auto makeItem = [&] {
        return std::shared_ptr<void>(&queue, [&](void*) {
            std::thread([&] { queue.GetSize(); }).join();
            ++ended;
        });
    };
    // This first item ends when Dequeue overwrites it, which brings the count to 2. As the
    // variable is declared after the queue, its final item also ends while the queue still exists.
    std::shared_ptr<void> out = makeItem();
    queue.EnqueueUnique(makeItem());
    queue.EnqueueUnique(makeItem());
    EXPECT_EQ(ended, 1);
    EXPECT_TRUE(queue.Dequeue(out));
    EXPECT_EQ(ended, 2);
}

// A small queue, many threads, and timeouts that coincide with wake-ups. No thread may sleep while there is work.
TEST(ThreadQueue, EveryItemArrivesOnceUnderLoad) {
    constexpr int threads = 4, items = 5000;
    CmThreadQueue<int> queue(3);
    std::atomic<long> sum{0};
    std::atomic<int> taken{0};
    {
        std::list<std::jthread> all;
        for (int i = 0; i < threads; ++i) {
            all.emplace_back([&, i] {
                // The values don't overlap: producer 1 sends 5000 to 9999, for example. Together
                // they are the numbers 0 to 19999.
                for (int k = 0; k < items; ++k) EXPECT_TRUE(queue.EnqueueBlocking(i * items + k));
            });
            all.emplace_back([&, i] {
                const bool timed = i % 2 == 0;
                for (int out;;) {
                    if (timed ? !queue.DequeueBlocking(out, CmTimeSpan::FromMilliseconds(1))
                              : !queue.DequeueBlocking(out)) {
                        // False can mean a timeout as well as a cancel, so only the count tells
                        // whether the work is finished.
                        if (taken == threads * items) return;
                        continue;
                    }
                    sum += out;
                    // Whoever takes the last item wakes the consumers that wait without a limit.
                    // They would otherwise never return, and the list of threads could not be
                    // destroyed.
                    if (++taken == threads * items) queue.CancelBlocking();
                }
            });
        }
    }
    constexpr long last = threads * items - 1;
    EXPECT_EQ(sum, last * (last + 1) / 2);
}
