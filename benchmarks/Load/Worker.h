// A thread that repeats one step until it is stopped or the step throws.
#pragma once

#include <atomic>
#include <chrono>
#include <future>
#include <thread>

namespace NmLoad {

class CmWorker {
public:
    template <class Step>
    CmWorker(std::chrono::milliseconds pause, Step step)
        : mResult(std::async(std::launch::async, [this, pause, step]() mutable {
              for (; !mStop; std::this_thread::sleep_for(pause)) step();
          })) {}
    ~CmWorker() { mStop = true; }

    // Both throw what the step has thrown. Call neither after Stop or after an exception.
    void ThrowIfFailed() {
        if (mResult.wait_for(std::chrono::seconds(0)) == std::future_status::ready) mResult.get();
    }
    void Stop() {
        mStop = true;
        mResult.get();
    }

private:
    std::atomic<bool> mStop = false;
    std::future<void> mResult;  // Its destructor waits for the thread.
};

}  // namespace NmLoad
