#include "Toolkits/Framework/Break/RepeatedBreak.h"

#include <algorithm>
#include <chrono>
#include <thread>

namespace NmToolkit {

void BreakUntil(const std::function<void()>& sendBreak, const std::function<bool()>& hasEnded) {
    // The first Break nearly always works, so the first pause is short. It grows while the call does not react.
    constexpr std::chrono::microseconds firstPause{100}, longestPause{10'000};
    for (auto pause = firstPause; !hasEnded(); pause = std::min(pause * 2, longestPause)) {
        sendBreak();
        std::this_thread::sleep_for(pause);
    }
}

}  // namespace NmToolkit
