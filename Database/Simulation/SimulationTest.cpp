// Lets simulated sites live. The fixed seeds always run, and together, they draw each event many times. A new event
// changes all histories, so what a seed has found also gets a test in its own module. `./check --simulate SECONDS
// [SEED]` runs as many others as there is time for. A failure prints its seed and the last events.
#include <gtest/gtest.h>

#include "Database/Simulation/Site.h"
#include "Testing/NewSeeds.h"

namespace {

using NmSimulation::SmDiskQuality;

void Simulate(std::uint64_t seed, SmDiskQuality disks) {
    constexpr int days = 10;
    const std::string failure = NmSimulation::CmSite(seed, disks).LiveFor(days);
    if (!failure.empty()) ADD_FAILURE() << "./check --simulate 1 " << seed << " repeats this:\n" << failure;
}

class Simulation : public testing::TestWithParam<std::uint64_t> {};

TEST_P(Simulation, KeepsItsPromises) { Simulate(GetParam(), SmDiskQuality::Good); }
TEST_P(Simulation, KeepsThemOnPoorDisks) { Simulate(GetParam(), SmDiskQuality::Poor); }
INSTANTIATE_TEST_SUITE_P(Of, Simulation, testing::Values(1, 2, 4, 5, 6));

TEST(NewSimulations, KeepTheirPromises) {
    NmTesting::RunNewSeeds([](std::uint64_t seed) { Simulate(seed, SmDiskQuality::Good); });
}
TEST(NewSimulations, KeepThemOnPoorDisks) {
    NmTesting::RunNewSeeds([](std::uint64_t seed) { Simulate(seed, SmDiskQuality::Poor); });
}

}  // namespace
