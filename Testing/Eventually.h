// Waits for something that other threads will bring about, however busy the machine is.
#pragma once

#include <chrono>
#include <thread>

namespace NmTesting {

// Polls the condition. Returns false if it has not come true after five minutes.
template <class Condition>
bool Eventually(const Condition& condition) {
    const auto deadline = std::chrono::steady_clock::now() + std::chrono::minutes(5);
    for (; !condition(); std::this_thread::sleep_for(std::chrono::milliseconds(5)))
        if (std::chrono::steady_clock::now() > deadline) return false;
    return true;
}

}  // namespace NmTesting
