// Compares waits, queues, the thread pool and the message pump with the standard library and boost asio.
#include <boost/asio/io_context.hpp>
#include <boost/asio/post.hpp>
#include <boost/asio/thread_pool.hpp>
#include <condition_variable>
#include <deque>
#include <mutex>
#include <thread>
#include <vector>

#include "Primitives/Thread/Condition.h"
#include "Primitives/Thread/MessagePump.h"
#include "Primitives/Thread/Mutex.h"
#include "Primitives/Thread/ThreadPool.h"
#include "Primitives/Thread/ThreadQueue.h"
#include "benchmarks/Compare.h"

using NmMeasure::Compare;
using NmMeasure::Keep;

namespace {

// An event with automatic reset, made from a standard mutex and condition variable.
class CmStandardEvent {
public:
    // The notification follows after unlocking, so a woken thread does not at once block on a
    // mutex that is still held. Two calls without a Wait between them count as one, as this is a
    // flag and not a counter.
    void Set() {
        {
            const std::lock_guard lock(mMutex);
            mSet = true;
        }
        mVariable.notify_one();
    }
    void Reset() {
        const std::lock_guard lock(mMutex);
        mSet = false;
    }
    void Wait() {
        std::unique_lock lock(mMutex);
        // The condition lets a Wait return at once if Set came earlier, and ignores spurious
        // wake-ups. Clearing the flag under the same lock means that one Set releases one waiter.
        mVariable.wait(lock, [this] { return mSet; });
        mSet = false;
    }

private:
    std::mutex mMutex;
    std::condition_variable mVariable;
    bool mSet = false;
};

// A bounded queue, first in, first out. With separate variables for "not full" and "not empty", a
// producer wakes a consumer and the other way round, so notify_one cannot be spent on a thread of
// the wrong kind.
class CmStandardQueue {
public:
    explicit CmStandardQueue(std::size_t maxSize) : mMaxSize(maxSize) {}
    void EnqueueBlocking(int item) {
        {
            std::unique_lock lock(mMutex);
            mNotFull.wait(lock, [this] { return mItems.size() < mMaxSize; });
            mItems.push_back(item);
        }
        mNotEmpty.notify_one();
    }
    void DequeueBlocking(int& item) {
        {
            std::unique_lock lock(mMutex);
            mNotEmpty.wait(lock, [this] { return !mItems.empty(); });
            item = mItems.front();
            mItems.pop_front();
        }
        mNotFull.notify_one();
    }

private:
    const std::size_t mMaxSize;
    std::mutex mMutex;
    std::condition_variable mNotFull, mNotEmpty;
    std::deque<int> mItems;
};

// Items must be divisible by the thread counts in use, because the threads get Items / threads
// each: 40000 / 4 is 10000, while 3 threads would move only 39999 of the 40000 that Compare is
// told.
constexpr int Trips = 2000, Items = 40000, Tasks = 1000000;

// The two threads strictly alternate, so 2000 trips are 4000 hand-overs. With events that reset
// themselves, each Set is used up by one Wait, which leaves both events ready for another run.
template <class Event>
void PingPong(Event& there, Event& back) {
    const std::jthread echo([&] {
        for (int i = 0; i < Trips; ++i) {
            there.Wait();
            back.Set();
        }
    });
    for (int i = 0; i < Trips; ++i) {
        there.Set();
        back.Wait();
    }
}

template <class Queue>
void Transfer(int threads) {
    // Declared before the threads, so that these are joined while the queue still exists.
    // Producers and consumers are equal in number and move the same count, so none is left
    // waiting.
    Queue queue(64);
    std::vector<std::jthread> all;
    for (int i = 0; i < threads; ++i) {
        all.emplace_back([&] {
            for (int k = 0; k < Items / threads; ++k) queue.EnqueueBlocking(k);
        });
        all.emplace_back([&] {
            int item;
            for (int k = 0; k < Items / threads; ++k) queue.DequeueBlocking(item);
        });
    }
}

class CmEmptyTask : public NmThread::ImThreadPoolTask {
public:
    void Execute() override {}
};

// Four threads post calls to one.
template <class Post>
void PostFromFour(Post post) {
    // The destructor of the vector joins the threads, so the function returns once the 40000 calls
    // are posted, though not necessarily run. Until then the references inside post stay valid.
    std::vector<std::jthread> threads;
    for (int i = 0; i < 4; ++i) {
        threads.emplace_back([post] {
            for (int k = 0; k < Items / 4; ++k) post([] { Keep(0); });
        });
    }
}

}  // namespace

int main() {
    NmThread::CmCondition event(false, true), there(false, true), back(false, true);
    CmStandardEvent standardEvent, standardThere, standardBack;
    Compare(
        "event, there and back between two threads", Trips, [&] { PingPong(there, back); }, "std::condition_variable",
        [&] { PingPong(standardThere, standardBack); });
    Compare(
        "event, set and reset, nobody waiting", Trips,
        [&] {
            for (int i = 0; i < Trips; ++i) event.Set(), event.Reset();
        },
        "std::condition_variable",
        [&] {
            for (int i = 0; i < Trips; ++i) standardEvent.Set(), standardEvent.Reset();
        });

    NmThread::CmMutex mutex;
    std::recursive_mutex standardMutex;
    Compare(
        "mutex of condition variables, free", Trips,
        [&]() NM_NO_LOCK_CHECK {
            for (int i = 0; i < Trips; ++i) mutex.Lock(), mutex.Unlock();
        },
        "std::recursive_mutex",
        [&] {
            for (int i = 0; i < Trips; ++i) standardMutex.lock(), standardMutex.unlock();
        });

    for (const int threads : {1, 4})
        Compare(
            threads == 1 ? "queue of 64, 1 thread to 1" : "queue of 64, 4 threads to 4", Items,
            [&] { Transfer<NmThread::CmThreadQueue<int>>(threads); }, "std::deque, condition_variable",
            [&] { Transfer<CmStandardQueue>(threads); });

    Compare(
        "thread pool of 4, a million empty tasks", Tasks,
        [] {
            // The pool is created and stopped inside the measured work on both sides, so the cost
            // of starting four threads is spread over a million tasks.
            NmThread::CmThreadPool pool;
            pool.Start(4);
            for (int i = 0; i < Tasks; ++i) pool.Assign(new CmEmptyTask, true);
            pool.Stop(false);
        },
        "boost::asio::thread_pool",
        [] {
            boost::asio::thread_pool pool(4);
            for (int i = 0; i < Tasks; ++i) boost::asio::post(pool, [] { Keep(0); });
            pool.join();
        },
        5);

    Compare(
        "message pump, posts from 4 threads", Items,
        [] {
            NmThread::CmMessagePump pump;
            pump.Start();
            PostFromFour([&](auto call) { pump.CallThread(call, 1); });
            pump.CallThreadBlocking([] { return nullptr; });
        },
        "boost::asio::io_context",
        [] {
            boost::asio::io_context context(1);
            // The guard keeps run() from returning while nothing is queued yet. After the reset,
            // run() finishes what is queued and returns; without it the destructor of runner,
            // which joins, would wait forever.
            auto work = boost::asio::make_work_guard(context);
            std::jthread runner([&] { context.run(); });
            PostFromFour([&](auto call) { boost::asio::post(context, call); });
            work.reset();
        });
}
