#include <gtest/gtest.h>

#include <future>

#include "Primitives/Thread/ConditionVariable.h"
#include "Primitives/Thread/MultiWait.h"
#include "Primitives/Thread/Thread.h"
#include "Testing/ManualClock.h"

namespace {

using namespace NmThread;
using NmTesting::CmManualClock;
using NmTimeStamp::CmTimeSpan;
using NmTimeStamp::CmTimeStamp;

constexpr CmTimeSpan Hour = CmTimeSpan::FromMinutes(60), Tick = CmTimeSpan::FromTicks(1);

struct SmWaitCase {
    const char* name;
    void (*waitAnHour)();
};
void PrintTo(const SmWaitCase& c, std::ostream* out) { *out << c.name; }
class CmTimedWaits : public testing::TestWithParam<SmWaitCase> {};

TEST_P(CmTimedWaits, EndWhenTheTestAdvancesTheClock) {
    CmManualClock clock;
    auto waiter = std::async(std::launch::async, GetParam().waitAnHour);
    clock.AwaitWaiters(1);
    clock.Advance(Hour - Tick);
    EXPECT_EQ(waiter.wait_for(3 * CmClock::ReplacedWaitStep), std::future_status::timeout);
    EXPECT_EQ(clock.AdvanceToNextDeadline(), Tick);
    waiter.get();
}
INSTANTIATE_TEST_SUITE_P(
    , CmTimedWaits,
    testing::Values(SmWaitCase{"Sleep", [] { CmThread::Sleep(static_cast<std::uint32_t>(Hour.GetMilliseconds())); }},
                    SmWaitCase{"Event", [] { EXPECT_FALSE(CmCondition(false, false).Wait(Hour)); }},
                    SmWaitCase{"SeveralEvents",
                               [] {
                                   CmCondition event(false, false);
                                   EXPECT_FALSE(CmMultiWaitOS::WaitAny({event}, Hour));
                               }},
                    SmWaitCase{"ConditionVariable",
                               [] {
                                   CmPlainLock lock;
                                   const CmScopedPlainLock held(lock);
                                   EXPECT_FALSE(CmConditionVariable().WaitUntil(lock, CmDeadline::After(Hour)));
                               }}),
    [](const auto& info) { return std::string(info.param.name); });

TEST(ManualClock, AnEventStillEndsATimedWait) {
    CmManualClock clock;
    CmCondition event(false, false);
    auto waiter = std::async(std::launch::async, [&] { return event.Wait(Hour); });
    clock.AwaitWaiters(1);
    event.Set();
    EXPECT_TRUE(waiter.get());
}

TEST(ManualClock, SettingTheTimeOfDayMovesNoDeadline) {
    CmManualClock clock(NmTesting::SmSleeps::AdvanceTheClock);
    const CmDeadline deadline = CmDeadline::After(Hour);
    clock.SetWallTime(CmTimeStamp());
    CmThread::Sleep(1000);
    CmTimeStamp now;
    now.SetCurrentTime();
    EXPECT_EQ(now - CmTimeStamp(), CmTimeSpan::FromSeconds(1));
    EXPECT_EQ(deadline.GetRemaining(), Hour - CmTimeSpan::FromSeconds(1));
}

}  // namespace
