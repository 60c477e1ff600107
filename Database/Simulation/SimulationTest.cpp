// Lets simulated sites live. The fixed seeds are quick and always run. `./check --simulate SECONDS [SEED]` runs as many
// others as there is time for. A failure prints its seed and the last events.
#include <gtest/gtest.h>

#include <chrono>
#include <cstdlib>

#include "Database/Simulation/Site.h"

namespace {

using NmSimulation::SmDiskQuality;

void Simulate(std::uint64_t seed, SmDiskQuality disks) {
    constexpr int days = 10;
    const std::string failure = NmSimulation::CmSite(seed, disks).LiveFor(days);
    if (!failure.empty()) ADD_FAILURE() << "./check --simulate 1 " << seed << " repeats this:\n" << failure;
}

class Simulation : public testing::TestWithParam<std::uint64_t> {};

TEST_P(Simulation, KeepsItsPromises) { Simulate(GetParam(), SmDiskQuality::Good); }
INSTANTIATE_TEST_SUITE_P(Of, Simulation, testing::Values(1, 2, 3));

void SimulateNewSites(SmDiskQuality disks) {
    const char* const seconds = std::getenv("SIMULATION_SECONDS");
    if (seconds == nullptr) GTEST_SKIP() << "./check --simulate runs this.";
    const char* const first = std::getenv("SIMULATION_SEED");
    using CmClock = std::chrono::steady_clock;
    const auto end = CmClock::now() + std::chrono::seconds(std::atoi(seconds));
    std::uint64_t seed = first != nullptr ? std::strtoull(first, nullptr, 10) : std::random_device()();
    do Simulate(seed++, disks);
    while (!testing::Test::HasFailure() && CmClock::now() < end);
}

TEST(NewSimulations, KeepTheirPromises) { SimulateNewSites(SmDiskQuality::Good); }
TEST(NewSimulations, KeepThemOnPoorDisks) { SimulateNewSites(SmDiskQuality::Poor); }

}  // namespace
