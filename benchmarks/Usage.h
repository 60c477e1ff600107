// The resources that this process uses.
#pragma once

#include <sys/resource.h>
#include <unistd.h>

#include <algorithm>
#include <ctime>
#include <filesystem>
#include <fstream>
#include <system_error>

namespace NmMeasure {

inline rusage GetUsage() {
    rusage usage{};
    getrusage(RUSAGE_SELF, &usage);
    return usage;
}

// In user and system mode, of all threads.
inline double GetProcessorSeconds() { return static_cast<double>(std::clock()) / CLOCKS_PER_SEC; }

inline double GetResidentKibibytes() {
    double total = 0, resident = 0;
    std::ifstream("/proc/self/statm") >> total >> resident;
    return resident * static_cast<double>(getpagesize()) / 1024;
}

inline double CountEntries(const char* folder) {
    using Iterator = std::filesystem::directory_iterator;
    return static_cast<double>(std::distance(Iterator(folder), Iterator()));
}

inline double CountDescriptors() { return CountEntries("/proc/self/fd"); }
// How many of the descriptors are open files, not sockets, events, pipes or devices.
inline double CountOpenFiles() {
    const std::filesystem::directory_iterator descriptors("/proc/self/fd");
    return static_cast<double>(std::count_if(begin(descriptors), end(descriptors), [](const auto& descriptor) {
        std::error_code closedMeanwhile;
        return descriptor.is_regular_file(closedMeanwhile);
    }));
}
inline double CountThreads() { return CountEntries("/proc/self/task"); }

}  // namespace NmMeasure
