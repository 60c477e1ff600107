// Counts what this process holds, for tests that check that nothing leaks.
#pragma once

#include <cstddef>
#include <filesystem>
#include <iterator>

namespace NmTesting {

inline std::ptrdiff_t CountDescriptors() {
    return std::distance(std::filesystem::directory_iterator("/proc/self/fd"), {});
}

// A thread may still be counted for a moment after it has been joined.
inline std::ptrdiff_t CountThreads() {
    return std::distance(std::filesystem::directory_iterator("/proc/self/task"), {});
}

}  // namespace NmTesting
