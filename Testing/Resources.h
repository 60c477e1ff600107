// Counts what this process holds, for tests that check that nothing leaks.
#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <chrono>
#include <cstddef>
#include <filesystem>
#include <functional>
#include <iterator>
#include <system_error>
#include <thread>

namespace NmTesting {

// Counts all file descriptors except pipes. The thread sanitizer opens two pipes to its symbolizer at its first report,
// even if that report is suppressed, and keeps them.
inline std::ptrdiff_t CountDescriptors() {
    const auto isPipe = [](const std::filesystem::directory_entry& descriptor) {
        std::error_code closedMeanwhile;
        return std::filesystem::read_symlink(descriptor, closedMeanwhile).string().starts_with("pipe:");
    };
    const std::filesystem::directory_iterator descriptors("/proc/self/fd");
    return std::count_if(begin(descriptors), end(descriptors), std::not_fn(isPipe));
}

// A thread may still be counted for a moment after it has been joined.
inline std::ptrdiff_t CountThreads() {
    return std::distance(std::filesystem::directory_iterator("/proc/self/task"), {});
}

// Checks at its end that the process has no more threads and descriptors than at its start. It waits for threads that
// are about to end, and for the descriptors that they close.
class CmLeakCheck {
public:
    CmLeakCheck() {
        std::thread([] {}).join();  // The thread sanitizer starts a thread of its own with the first one.
        mThreads = CountThreads();
    }
    ~CmLeakCheck() {
        const auto deadline = std::chrono::steady_clock::now() + std::chrono::minutes(1);
        while ((CountThreads() > mThreads || CountDescriptors() > mDescriptors) &&
               std::chrono::steady_clock::now() < deadline)
            std::this_thread::yield();
        EXPECT_LE(CountDescriptors(), mDescriptors);
        EXPECT_LE(CountThreads(), mThreads);
    }
    CmLeakCheck(const CmLeakCheck&) = delete;
    CmLeakCheck& operator=(const CmLeakCheck&) = delete;

private:
    std::ptrdiff_t mThreads = 0;
    const std::ptrdiff_t mDescriptors = CountDescriptors();
};

}  // namespace NmTesting
