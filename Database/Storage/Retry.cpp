/*
 * Repeats steps that fail with a CmError. Five failed attempts sleep four times, 800 ms in all;
 * even with zero attempts the step runs once.
 */
#include "Database/Storage/Retry.h"

#include <chrono>

#include "Primitives/Clock/Clock.h"
#include "Primitives/Error/Error.h"

namespace NmDatabase {

void RetryWithDelay(const std::function<void()>& step, int attempts) {
    constexpr std::chrono::milliseconds delay(200);
    for (int attempt = 1;; ++attempt) {
        try {
            return step();
        } catch (const NmError::CmError&) {
            if (attempt >= attempts) throw;
        }
        NmThread::CmClock::Sleep(delay);
    }
}

}  // namespace NmDatabase
