// The resources that this process uses.
#pragma once

#include <sys/resource.h>
#include <unistd.h>

#include <ctime>
#include <filesystem>
#include <fstream>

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
inline double CountThreads() { return CountEntries("/proc/self/task"); }

}  // namespace NmMeasure
