/*
 * Moves a manual clock to check the times of CmTimer, and feeds CmDiagnosticsLogger with small
 * samples to check the strings that GetValues returns for them.
 */
#include <gtest/gtest.h>

#include <limits>

#include "Testing/ManualClock.h"
#include "Toolkits/Renderer/Common/DiagnosticsLogger.h"
#include "Toolkits/Renderer/Common/Timer.h"

namespace {

using namespace NmToolkit;
using namespace DiagnosticsKeys;
using NmTimeStamp::CmTimeSpan;

TEST(Timer, RunsAtItsSpeedWhateverTheTimeOfDayDoes) {
    NmTesting::CmManualClock clock;
    CmTimer timer;
    timer.Set(10'000, -1);
    clock.Advance(CmTimeSpan::FromMilliseconds(500));
    clock.SetWallTime(NmTimeStamp::CmTimeStamp(std::int64_t{0}));
    EXPECT_EQ(timer.GetTime(), 9500);

    // The new speed counts from 9500 on: 7 ms at a quarter of the speed are 1.75, and the result
    // is cut to 9501.
    timer.SetSpeed(0.25);
    clock.Advance(CmTimeSpan::FromMilliseconds(7));
    EXPECT_EQ(timer.GetTime(), 9501);

    // Start and speed are both extreme, and the sum must still be a time that CmTimeStamp accepts.
    timer.Set(std::numeric_limits<std::int64_t>::max(), 1e300);
    clock.Advance(CmTimeSpan::FromMilliseconds(1));
    EXPECT_NO_THROW(NmTimeStamp::CmTimeStamp{timer.GetTime()});
}

TEST(Diagnostics, CountsGrowBeyond32BitsAndSurviveAReset) {
    CmDiagnosticsLogger logger;
    EXPECT_EQ(logger.GetValues().size(), CmDiagnosticsLogger::GetKeyInfos().size());
    EXPECT_EQ(logger.GetValues().at(LostFrames), "0.0");
    logger.IncreaseValue(LostFrames, 2'000'000'000);
    logger.Reset();
    // The total exceeds the largest signed 32-bit number, 2147483647, and the Reset must not have
    // taken away the first half.
    logger.IncreaseValue(LostFrames, 2'000'000'000);
    EXPECT_EQ(logger.GetValues().at(LostFrames), "4000000000");
    EXPECT_THROW(logger.IncreaseValue("Other", 1), NmError::CmError);
}

TEST(Diagnostics, QueueSizesStartAgainAfterAReset) {
    CmDiagnosticsLogger logger;
    const auto sizes = [&] {
        const auto values = logger.GetValues();
        return values.at(MinimumQueueSize) + " " + values.at(AverageQueueSize) + " " + values.at(MaximumQueueSize);
    };
    EXPECT_EQ(sizes(), "-1 0.0 0");
    for (const int size : {3, 9, 4}) logger.AddQueueSize(size);
    // The average is a whole number: 16 / 3 gives 5.
    EXPECT_EQ(sizes(), "3 5 9");
    logger.Reset();
    // A 3 or a 9 left from before the Reset would show up as minimum or maximum.
    logger.AddQueueSize(7);
    EXPECT_EQ(sizes(), "7 7 7");
}

TEST(Diagnostics, DescribesTheLastCompleteGroup) {
    CmDiagnosticsLogger logger;
    logger.AddFrame(true, 30'000, 5000);
    for (int i = 1; i <= 9; ++i) logger.AddFrame(false, 1000, 5000 + 100 * i);
    EXPECT_EQ(logger.GetValues().at(GopLength), "0");
    logger.AddFrame(true, 2000, 6000);
    EXPECT_EQ(logger.GetValues().at(GopLength), "10");
    // 39000 bytes in the 900 ms from the first to the last picture are 43 whole bytes per
    // millisecond, times 8.
    EXPECT_EQ(logger.GetValues().at(GopBitRate), "344");
    logger.AddFrame(true, 2000, 6100);
    // A group of one picture lasts until the next key frame: 2000 bytes in 100 ms.
    EXPECT_EQ(logger.GetValues().at(GopBitRate), "160");
}

}  // namespace
