// The time since its construction. Changes of the system's clock do not touch it. Threads: any may read it.
#pragma once

#include <chrono>
#include <cstdint>

namespace NmCommon {

class CmStopwatch {
public:
    std::int64_t GetElapsedMilliseconds() const {
        return std::chrono::duration_cast<std::chrono::milliseconds>(std::chrono::steady_clock::now() - mStart).count();
    }

private:
    std::chrono::steady_clock::time_point mStart = std::chrono::steady_clock::now();
};

}  // namespace NmCommon
