/*
 * Pauses the calling thread through the replacement clock if there is one, otherwise through the
 * system.
 */
#include "Primitives/Clock/Clock.h"

#include <thread>

namespace NmThread {

void CmClock::Sleep(std::chrono::nanoseconds duration) {
    if (ImClock* const replacement = GetReplacement())
        replacement->Sleep(duration);
    else
        std::this_thread::sleep_for(duration);
}

}  // namespace NmThread
