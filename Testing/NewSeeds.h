// Runs a simulation with new seeds for as long as `./check --simulate SECONDS [SEED]` asks for.
#pragma once

#include <gtest/gtest.h>

#include <chrono>
#include <cstdint>
#include <cstdlib>
#include <iostream>
#include <random>

namespace NmTesting {

// Call it last in a test, which is skipped without that option. It goes on after a seed that fails.
template <class Simulate>
void RunNewSeeds(Simulate&& simulate) {
    const char* const seconds = std::getenv("SIMULATION_SECONDS");
    if (seconds == nullptr) GTEST_SKIP() << "./check --simulate runs this.";
    const char* const first = std::getenv("SIMULATION_SEED");
    using CmClock = std::chrono::steady_clock;
    const auto end = CmClock::now() + std::chrono::seconds(std::atoi(seconds));
    std::uint64_t seed = first != nullptr ? std::strtoull(first, nullptr, 10) : std::random_device()();
    do {
        std::cout << "Running ./check --simulate 1 " << seed << std::endl;  // A crash prints nothing else.
        simulate(seed++);
    } while (CmClock::now() < end);
}

}  // namespace NmTesting
