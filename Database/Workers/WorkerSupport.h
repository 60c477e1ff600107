// What the background workers share.
#pragma once

#include <cstddef>
#include <functional>
#include <map>
#include <set>
#include <string>

#include "Database/Events/Logger.h"
#include "Database/Table/NameOrder.h"
#include "Primitives/Thread/ThreadPool.h"

namespace NmDatabase {

// Runs one piece of a worker's work. If it throws, this logs the exception and returns false, so that the worker can
// continue.
bool RunAndLogFailure(ILogger& logger, const char* worker, const std::function<void()>& work);

// A thread pool for each key, such as a bank, so that work that waits for one disk holds up no other. The keys' pools
// start when they are first needed. The caller makes sure that one thread at a time uses the object.
template <class Key>
class CmThreadPools {
public:
    // The number of threads is that of each pool.
    void Start(std::size_t threads) {
        mPools[Key()].Start(threads);  // This one also refuses an invalid number of threads, and a second start.
        mThreads = threads;
    }
    NmThread::CmThreadPool& Get(const Key& key) {
        const auto [pool, isNew] = mPools.try_emplace(key);
        if (!isNew) return pool->second;
        try {
            pool->second.Start(mThreads);
        } catch (...) {
            mPools.erase(pool);
            throw;
        }
        return pool->second;
    }
    // Waits for the running tasks and discards the others.
    void Stop() {
        for (auto& [key, pool] : mPools) pool.Stop(/*discardPending=*/true);
        mPools.clear();
    }

private:
    std::size_t mThreads = 0;
    std::map<Key, NmThread::CmThreadPool> mPools;
};

// The names of the tables whose tasks wait or run in a pool. The pool's lock guards it.
using CmQueuedNames = std::multiset<std::string, CmNameLess>;

}  // namespace NmDatabase
