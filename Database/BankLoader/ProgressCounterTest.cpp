#include "Database/BankLoader/ProgressCounter.h"

#include <gmock/gmock.h>

#include "Testing/ManualClock.h"

using NmDatabase::CmProgressCounter;
using NmTimeStamp::CmTimeSpan;

namespace {

TEST(ProgressCounter, ReportsEveryTenPercent) {
    const NmTesting::CmManualClock clock;
    CmProgressCounter counter(25);
    std::vector<int> steps;
    for (int step = 1; step <= 25; ++step)
        if (counter.Step()) steps.push_back(step);
    EXPECT_THAT(steps, testing::ElementsAre(1, 3, 5, 8, 10, 13, 15, 18, 20, 23, 25));

    CmProgressCounter thirds(3);
    EXPECT_EQ(thirds.Step(), "33% complete (1/3).");
    EXPECT_EQ(thirds.Step(), "67% complete (2/3).");
    EXPECT_EQ(thirds.Step(), "100% complete (3/3).");
}

TEST(ProgressCounter, ReportsAfterMoreThanAMinute) {
    NmTesting::CmManualClock clock;
    CmProgressCounter counter(1000);
    EXPECT_EQ(counter.Step(), "0% complete (1/1000).");
    clock.Advance(CmTimeSpan::FromMilliseconds(60999));
    EXPECT_FALSE(counter.Step());
    clock.Advance(CmTimeSpan::FromMilliseconds(1));
    EXPECT_TRUE(counter.Step());
    EXPECT_FALSE(counter.Step());
}

}  // namespace
