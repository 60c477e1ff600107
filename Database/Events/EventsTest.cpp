#include <gmock/gmock.h>

#include <functional>
#include <future>
#include <thread>

#include "Database/Events/EventHandler.h"
#include "Database/Events/EventSeries.h"
#include "Testing/Errors.h"
#include "Testing/ManualClock.h"

namespace NmDatabase {
namespace {

using NmError::CmError;
using NmTesting::CmManualClock;
using NmTimeStamp::CmTimeSpan;
using testing::ElementsAre;
using CmIds = std::vector<std::uint32_t>;
constexpr auto NotOwned = SmListenerOwnership::NotOwned;

struct SmListener : ImEventListener {
    void OnEvent(const CmDatabaseEvent& event) override {
        ids.push_back(static_cast<std::uint32_t>(event.GetId()));
        last = event;
        if (action) action();
    }
    void OnRemoved() override { ++removals; }

    CmIds ids;
    CmDatabaseEvent last;
    std::function<void()> action;
    int removals = 0;
};

class Events : public testing::Test {
protected:
    void Post(std::uint32_t id, SmSeverity severity = SmSeverity::Info) {
        mQueue.PostEvent({SmEventId{id}, severity, ""});
    }
    static CmIds Drain(CmEventHandler& handler) {
        CmIds ids;
        for (CmDatabaseEvent event; handler.TryPopEvent(event);)
            ids.push_back(static_cast<std::uint32_t>(event.GetId()));
        return ids;
    }
    SmEventId Wait(std::uint32_t timeout) {
        CmDatabaseEvent event;
        mHandler.WaitForEvent(event, timeout);
        return event.GetId();
    }
    std::future<SmEventId> WaitInBackground(std::uint32_t timeout) {
        return std::async(std::launch::async, [this, timeout] { return Wait(timeout); });
    }

    VoidLogger mLogger;
    CmEventQueue mQueue{mLogger, 2};
    CmEventHandler mHandler{mQueue};
    SmListener mFirst, mSecond;
};

TEST_F(Events, HistoryIsReplayedOnlyOnRequest) {
    for (const int id : {1, 2, 3}) Post(id);
    mQueue.AddListenerForAllEvents(&mFirst, NotOwned);
    mQueue.AddListenerForNewEvents(&mSecond, NotOwned);
    for (ImEventListener* refused : std::initializer_list<ImEventListener*>{&mFirst, nullptr})
        EXPECT_EQ(
            NmTesting::CodeOf<NmError::CmIntegrityError>([&] { mQueue.AddListenerForAllEvents(refused, NotOwned); }),
            NmError::CmIntegrityErrorCode::OutOfRange);
    Post(4);
    EXPECT_THAT(mFirst.ids, ElementsAre(2, 3, 4));
    EXPECT_THAT(mSecond.ids, ElementsAre(4));
}

TEST_F(Events, WhoeverBeginsToListenHearsOfTheProblemsThatExist) {
    const auto post = [&](SmEventId id, SmSeverity severity, const std::string& bank = {}) {
        mQueue.PostEvent({id, severity, "", bank});
    };
    using enum SmEventId;
    post(ArchiveDestinationUnavailable, SmSeverity::Error, "/a");
    post(ArchiveDestinationUnavailable, SmSeverity::Error, "/b");
    post(BankNotWritable, SmSeverity::Error, "/c");
    post(BankUnavailable, SmSeverity::Info, "/c");
    post(BankUnavailable, SmSeverity::Error, "/d");
    post(WaitingForStickers, SmSeverity::Warning);
    post(DeletingTableFailed, SmSeverity::Error, "/a");  // It is repeated, but has no end.
    post(ArchiveDestinationUnavailable, SmSeverity::Info, "/a");
    post(BankAvailableAgain, SmSeverity::Info, "/c");
    mQueue.GetProblems().ForgetBank(std::string("/d"));
    mHandler.StartListening(10);
    EXPECT_THAT(Drain(mHandler), ElementsAre(4017, 3012, 4304));
}

TEST_F(Events, ListenersMayFailOrRemoveOthersDuringDelivery) {
    mQueue.AddListenerForNewEvents(&mFirst, NotOwned);
    mQueue.AddListenerForNewEvents(&mSecond, NotOwned);
    mFirst.action = [] { throw CmError("here", "Failed!"); };
    Post(1);
    mFirst.action = [] { throw std::bad_alloc(); };
    Post(2);
    mFirst.action = [&] { mQueue.RemoveListener(&mSecond, SmListenerRemoval::Notify); };
    Post(3);
    EXPECT_THAT(mSecond.ids, ElementsAre(1, 2));
    EXPECT_EQ(mSecond.removals, 1);
}

TEST_F(Events, FiltersSelectIdsAndGroups) {
    const std::pair<std::set<std::int32_t>, CmIds> cases[] = {
        {{}, {100, 4001, 4210, 5002, 5003}}, {{4000}, {100, 4001, 4210}}, {{5002, 8001}, {100, 5002, 8001}}};
    for (const auto& [filter, expected] : cases) {
        CmEventHandler handler(mQueue);
        handler.StartListening(10, filter);
        for (const int id : {100, 4001, 4210, 5002, 5003}) Post(id);
        Post(8001, SmSeverity::Internal);
        handler.StopListening();
        EXPECT_EQ(Drain(handler), expected);
    }
}

TEST_F(Events, AFullHandlerDropsTheOldest) {
    mHandler.StartListening(2);
    for (const int id : {1, 2, 3}) Post(id);
    EXPECT_EQ(Wait(0), SmEventId{2});
    EXPECT_EQ(Wait(0), SmEventId{3});
    EXPECT_EQ(Wait(0), SmEventId::NoEventPending);
}

TEST_F(Events, WaitEndsByTimeoutEventOrTermination) {
    NmTesting::CmManualClock clock;
    mHandler.StartListening(2);
    mQueue.AddListenerForNewEvents(&mFirst, NotOwned);
    auto result = WaitInBackground(500);
    EXPECT_EQ(clock.AdvanceToNextDeadline(), NmTimeStamp::CmTimeSpan::FromMilliseconds(500));
    EXPECT_EQ(result.get(), SmEventId::WaitTimedOut);

    result = WaitInBackground(500);
    clock.AwaitWaiters(1);
    Post(7);
    EXPECT_EQ(result.get(), SmEventId{7});

    result = WaitInBackground(500);
    clock.AwaitWaiters(1);
    mQueue.RemoveOwnedListeners();
    EXPECT_EQ(result.get(), SmEventId::TerminateEventQueue);
    EXPECT_TRUE(mQueue.IsListenerRegistered(&mFirst));

    mHandler.StartListening(2);
    EXPECT_EQ(Wait(500), SmEventId::TerminateEventQueue);
    EXPECT_FALSE(mHandler.IsListening());
}

TEST_F(Events, AWaiterNeverMissesItsTermination) {
    for (int round = 0; round < 200; ++round) {
        CmEventHandler handler(mQueue);
        handler.StartListening(1);
        CmDatabaseEvent event;
        std::thread waiter([&] { handler.WaitForEvent(event, 120'000); });
        handler.StopListening();
        waiter.join();
        ASSERT_EQ(event.GetId(), SmEventId::TerminateEventQueue);
    }
}

TEST_F(Events, ConcurrentPostsReachAllListenersInOneOrder) {
    mQueue.AddListenerForNewEvents(&mFirst, NotOwned);
    mHandler.StartListening(2000);
    {
        std::vector<std::jthread> posters;
        for (int id = 1; id <= 4; ++id)
            posters.emplace_back([this, id] {
                for (int i = 0; i < 500; ++i) Post(id);
            });
    }
    EXPECT_EQ(mFirst.ids.size(), 2000u);
    EXPECT_EQ(Drain(mHandler), mFirst.ids);
}

TEST_F(Events, FailureMessagesHaveTheirFixedWording) {
    mQueue.AddListenerForNewEvents(&mFirst, NotOwned);
    PostTableErrorEvent(mQueue, "Cam", SmEventId::CloseDumpFailed, "Closing failed", CmError("here", "Why"));
    EXPECT_EQ(mFirst.last.GetMessage(), "Closing failed. Table Cam\n\nhere: Why");
    EXPECT_EQ(mFirst.last.GetTableName(), "Cam");
    EXPECT_STREQ(mFirst.last.GetSeverityName(), "ERROR");

    EXPECT_EQ(DescribeRequestFailure(SmEventId::ClearBufferFailed, "T"), "Clearing buffer of table 'T' failed!\n\n");
    EXPECT_EQ(DescribeRequestFailure(SmEventId::ClearBufferFailed, ""), "Clearing buffer of table failed!\n\n");
    EXPECT_EQ(DescribeRequestFailure(SmEventId::CommitRecordsFailed, "T", "S"),
              "Committing records of table 'T from S' failed!\n\n");
    EXPECT_EQ(DescribeRequestFailure(SmEventId::BreakSequenceFailed, "", "S"),
              "Breaking sequence of table from S' failed!\n\n");
    EXPECT_EQ(DescribeRequestFailure(SmEventId::ClearBufferFailed), "");
}

TEST(EventSeries, ReportsTheFirstEventAndCountsTheOthers) {
    CmManualClock clock;
    CmEventSeries refusals({CmTimeSpan::FromMinutes(1), CmTimeSpan::FromMinutes(60), 100, "others", "anywhere"});
    const auto add = [&](const std::string& reason, const std::string& address) {
        return refusals.Add(SmEventId::AuthenticationFailed, reason, address);
    };
    for (const char* address : {"a", "b"}) EXPECT_TRUE(add("wrong", address));
    EXPECT_TRUE(add("no tokens", "a"));
    for (int i = 0; i < 100; ++i) {
        EXPECT_FALSE(add("wrong", "a"));
        EXPECT_TRUE(refusals.TakeEnded().empty());
        clock.Advance(CmTimeSpan::FromSeconds(30));
        if (i != 50) continue;
        EXPECT_TRUE(add("wrong", "b")) << "it was quiet for long enough";
    }
    clock.Advance(CmTimeSpan::FromMinutes(2));
    const auto ended = refusals.TakeEnded();
    ASSERT_EQ(ended.size(), 1u);
    EXPECT_EQ(ended.front().source, "a");
    EXPECT_EQ(ended.front().count, 100u);

    int reported = 0;
    for (int i = 0; i < 10000; ++i) reported += add("wrong", std::to_string(i));
    EXPECT_LT(reported, 200) << "addresses cost nothing";
}

}  // namespace
}  // namespace NmDatabase
