// The resources that this process uses.
#pragma once

#include <sys/resource.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>

namespace NmMeasure {

inline rusage GetUsage() {
    rusage usage{};
    getrusage(RUSAGE_SELF, &usage);
    return usage;
}

inline double GetResidentKibibytes() {
    double total = 0, resident = 0;
    std::ifstream("/proc/self/statm") >> total >> resident;
    return resident * static_cast<double>(getpagesize()) / 1024;
}

inline double CountDescriptors() {
    using Iterator = std::filesystem::directory_iterator;
    return static_cast<double>(std::distance(Iterator("/proc/self/fd"), Iterator()));
}

}  // namespace NmMeasure
