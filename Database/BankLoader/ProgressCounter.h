// Decides when a long loop reports its progress: at the first step, at every ten percent, and whenever more than a
// minute has passed since the last report. Not thread-safe.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

namespace NmDatabase {

class CmProgressCounter {
public:
    explicit CmProgressCounter(std::uint64_t total);
    // Counts one step. If a report is due, returns its end, such as "43% complete (3/7).".
    std::optional<std::string> Step();

private:
    const std::uint64_t mTotal;
    std::uint64_t mDone = 0;
    std::uint64_t mNextMark = 0;  // percent
    std::int64_t mLastReport;     // monotonic nanoseconds
};

}  // namespace NmDatabase
