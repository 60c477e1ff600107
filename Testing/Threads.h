// Helpers for tests that use threads.
#pragma once

#include <pthread.h>
#include <unistd.h>

#include <atomic>
#include <cstddef>
#include <fstream>
#include <string>
#include <thread>
#include <utility>

namespace NmTesting {

// Returns whether the thread with that id is blocked. Returns false for 0.
inline bool IsAsleep(pid_t thread) {
    if (thread == 0) return false;
    std::ifstream file("/proc/self/task/" + std::to_string(thread) + "/stat");
    std::string line;
    std::getline(file, line);
    const std::size_t name = line.rfind(") ");
    return name != std::string::npos && line[name + 2] == 'S';
}

// A thread for tests that must know that it is actually blocked in a wait, and not just about to enter it.
class CmWaitingThread {
public:
    template <class Work>
    explicit CmWaitingThread(Work work)
        : mThread([this, work = std::move(work)]() mutable {
              mId = gettid();
              work();
              mDone = true;
          }) {}

    // Returns when the thread is blocked or has ended.
    void AwaitSleep() const {
        while (!mDone && !IsAsleep(mId)) std::this_thread::yield();
    }
    bool IsDone() const { return mDone; }
    void Join() { mThread.join(); }

private:
    std::atomic<pid_t> mId{0};
    std::atomic<bool> mDone{false};
    std::jthread mThread;
};

// Makes thread creation fail for its lifetime, by setting an impossibly large default stack size.
class CmNoNewThreads {
public:
    CmNoNewThreads() {
        pthread_getattr_default_np(&mBefore);
        pthread_attr_t attributes = mBefore;
        pthread_attr_setstacksize(&attributes, std::size_t{1} << 60);
        pthread_setattr_default_np(&attributes);
    }
    ~CmNoNewThreads() { pthread_setattr_default_np(&mBefore); }
    CmNoNewThreads(const CmNoNewThreads&) = delete;
    CmNoNewThreads& operator=(const CmNoNewThreads&) = delete;

private:
    pthread_attr_t mBefore;
};

}  // namespace NmTesting
