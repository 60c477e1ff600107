/*
 * Tests CmPlaybackCache on top of an in-memory source that counts its moves and can be made to
 * block, fail or change its records. The user's moves mostly run on the test's thread, while a
 * playback rate other than zero lets a fill thread read ahead through the same source. The tests
 * compare the user's position, read through Current, with the recorded times, and use the source's
 * counters to tell cached answers from fetched ones. A hook such as duringMove runs inside the
 * source's call, which lets a test hold the fill thread there and put the two threads in order.
 */
#include "Toolkits/Framework/Playback/PlaybackCache.h"

#include <gmock/gmock.h>
#include <unistd.h>

#include <functional>
#include <random>
#include <thread>
#include <utility>

#include "Testing/Errors.h"
#include "Testing/IdleSource.h"
#include "Testing/ManualClock.h"
#include "Testing/Threads.h"
#include "Toolkits/Framework/Errors/ToolkitErrors.h"
#include "Toolkits/Framework/Playback/RecordsForTests.h"

using namespace NmToolkit;
using NmTesting::CmRecordedSource;

namespace {

// Returns the begin time of the current data, or 0 if there is none. GetData hands over ownership,
// so the raw pointer goes into a unique_ptr at once. The check ties StatusSuccess to a non-null
// pointer.
std::int64_t Current(ImPlaybackSourceToolkit& cache) {
    ImData* raw = nullptr;
    const std::uint32_t status = cache.GetData(raw);
    const std::unique_ptr<ImData> data(raw);
    EXPECT_EQ(status == StatusSuccess, data != nullptr);
    return data ? data->GetBeginTimeStamp() : 0;
}

std::vector<NmTesting::CmFrames> Singles(int count) {
    std::vector<NmTesting::CmFrames> records;
    for (int i = 1; i <= count; ++i) records.push_back({i * 100});
    return records;
}

// Waits until the source has been moved that many times.
void AwaitMoves(const CmRecordedSource& source, int moves) {
    while (source.moves < moves) std::this_thread::yield();
}

}  // namespace

TEST(PlaybackCache, StepsThroughCachedRecordsWithoutTheSource) {
    CmRecordedSource source(Singles(7));  // The outermost records are not used: they are read again from time to time.
    CmPlaybackCache cache(&source);
    EXPECT_EQ(Current(cache), 0);
    for (std::int64_t expected = 200; expected <= 600; expected += 100) {
        EXPECT_EQ(expected == 200 ? cache.MoveTo(200, MoveToMode::Time) : cache.MoveNext(), StatusSuccess);
        EXPECT_EQ(Current(cache), expected);
    }
    // By now the records from 200 to 600 are cached. The count is taken here so that it shows if
    // one of the moves below reaches the source.
    const int moves = source.moves;
    for (std::int64_t expected = 500; expected >= 200; expected -= 100) {
        EXPECT_EQ(cache.MovePrevious(), StatusSuccess);
        EXPECT_EQ(Current(cache), expected);
    }
    EXPECT_EQ(cache.MoveTo(350, MoveToMode::TimeOrBefore), StatusSuccess);
    EXPECT_EQ(Current(cache), 300);
    EXPECT_EQ(source.moves, moves);
}

TEST(PlaybackCache, PrefetchesUntilEnoughRecordsAreCached) {
    CmRecordedSource source(Singles(100));
    CmPlaybackCache cache(&source);
    cache.MoveTo(1000, MoveToMode::Time);
    cache.SetPlaybackRate(2.0);
    AwaitMoves(source, 17);  // The user's move, and 16 records ahead.
    std::uint32_t status;
    std::int64_t key = 0;
    while (!cache.FindCachedTime(2600, MoveToMode::TimeOrBefore, status, key)) std::this_thread::yield();
    cache.SetPlaybackRate(0);
    // Still 17: the prefetch has stopped by itself 16 records ahead, at 1000 + 16 * 100 = 2600,
    // and the user's position must still be 1000.
    EXPECT_EQ(source.moves, 17);
    EXPECT_EQ(Current(cache), 1000);

    cache.SetPlaybackRate(-1.0);
    AwaitMoves(source, 18);
    while (!cache.FindCachedTime(150, MoveToMode::TimeOrBefore, status, key)) std::this_thread::yield();
}

TEST(PlaybackCache, StepsFromTheUsersRecordAfterPrefetching) {
    CmRecordedSource source(Singles(100));
    CmPlaybackCache cache(&source);
    cache.MoveTo(1050, MoveToMode::TimeBefore);  // Repeating this mode for the time 1000 would find another record.
    EXPECT_EQ(Current(cache), 1000);
    cache.SetPlaybackRate(1.0);
    AwaitMoves(source, 10);
    cache.SetPlaybackRate(0);
    // The prefetch has taken the source's cursor ahead, so the step must start from the user's
    // 1000 and reach 900, not follow the cursor.
    EXPECT_EQ(cache.MovePreviousSequence(), StatusSuccess);
    EXPECT_EQ(Current(cache), 900);
}

TEST(PlaybackCache, DoesNotWaitForAPrefetch) {
    CmRecordedSource source(Singles(100));
    CmPlaybackCache cache(&source);
    for (int i = 0; i < 5; ++i) i == 0 ? cache.MoveFirst() : cache.MoveNext();
    std::atomic<bool> inside{false}, leave{false};
    source.duringMove = [&] {
        inside = true;
        while (!leave) std::this_thread::yield();
    };
    cache.SetPlaybackRate(1.0);
    while (!inside) std::this_thread::yield();
    // The fill thread is blocked in the source. These calls must not wait for it.
    EXPECT_EQ(cache.MovePrevious(), StatusSuccess);
    EXPECT_EQ(Current(cache), 400);
    cache.Clear();
    EXPECT_EQ(Current(cache), 0);
    leave = true;
    cache.SetPlaybackRate(0);
    std::uint32_t status;
    std::int64_t key;
    // The record was requested before Clear, so it must not be stored.
    EXPECT_FALSE(cache.FindCachedTime(600, MoveToMode::Time, status, key));
}

TEST(PlaybackCache, ASeekWaitsOnlyForTheFetchInProgress) {
    CmRecordedSource source(Singles(100));
    CmPlaybackCache cache(&source);
    cache.MoveTo(200, MoveToMode::Time);
    std::atomic<bool> leave{false};
    std::vector<std::thread::id> callers;
    source.duringMove = [&] {
        callers.push_back(std::this_thread::get_id());
        while (!leave) std::this_thread::yield();
    };
    cache.SetPlaybackRate(1.0);
    AwaitMoves(source, 2);
    NmTesting::CmWaitingThread user([&] { cache.MoveTo(5000, MoveToMode::Time); });
    // The user's thread must already be waiting when the fetch is released. Otherwise the fill
    // thread could rightly fetch once more before the seek begins.
    user.AwaitSleep();
    leave = true;
    user.Join();
    cache.SetPlaybackRate(0);
    // The move right after the released one must come from the user's thread. If the fill thread
    // went on first, both ids would be equal.
    EXPECT_NE(callers.at(1), callers.at(0));
}

TEST(PlaybackCache, SeesAGrowingRecording) {
    CmRecordedSource source(Singles(2));
    CmPlaybackCache cache(&source);
    cache.MoveLast();
    EXPECT_EQ(Current(cache), 200);
    EXPECT_EQ(cache.MoveNext(), StatusNone);
    source.records.push_back({300});
    // The cache finds nothing here until it reads its last record again.
    while (cache.MoveTo(200, MoveToMode::TimeAfter) == StatusNone) std::this_thread::yield();
    EXPECT_EQ(Current(cache), 300);
    // The former last record is still the one before it.
    EXPECT_EQ(cache.MovePrevious(), StatusSuccess);
    EXPECT_EQ(Current(cache), 200);
}

TEST(PlaybackCache, AFailedRefreshKeepsThePicture) {
    CmRecordedSource source(Singles(1));
    CmPlaybackCache cache(&source);
    cache.MoveFirst();
    EXPECT_EQ(Current(cache), 100);
    source.records.clear();
    // The loop ends after two more moves of the source, so the lone record has been looked for
    // again without success, and the picture must still be there.
    for (const int before = source.moves; source.moves < before + 2;) cache.MoveTo(100, MoveToMode::Time);
    EXPECT_EQ(Current(cache), 100);
}

TEST(PlaybackCache, AFailedRefreshDoesNotFailEveryMove) {
    NmTesting::CmManualClock clock;
    CmRecordedSource source(Singles(3));
    CmPlaybackCache cache(&source);
    cache.MoveFirst();
    cache.MoveNext();
    cache.MovePrevious();
    source.failsToRead = true;
    const auto fails = [&] {
        return NmTesting::CodeOf<ImStreamError>([&] { cache.MoveTo(100, MoveToMode::Time); }).has_value();
    };
    // The second round matters: a failed refresh must put off the next attempt, so that the first
    // move of that round is again served from the cache. If the record stayed due, each move would
    // throw.
    for (int refresh = 0; refresh < 2; ++refresh) {
        EXPECT_FALSE(fails());
        clock.Advance(NmTimeStamp::CmTimeSpan::FromMilliseconds(101));  // The first record is due to be read again.
        EXPECT_TRUE(fails());
    }
    EXPECT_EQ(Current(cache), 100);
}

TEST(PlaybackCache, StepsOverARecordWithoutData) {
    struct SmSourceWithAHole : CmRecordedSource {
        using CmRecordedSource::CmRecordedSource;
        std::uint32_t GetData(ImData*& data) override {
            CmRecordedSource::GetData(data);
            if (data->GetBeginTimeStamp() != 200) return StatusSuccess;
            // Deletes the record and clears the caller's pointer in one step, so that no dangling
            // pointer is left behind.
            delete std::exchange(data, nullptr);
            return StatusNone;
        }
    };
    NmTesting::CmManualClock clock;
    SmSourceWithAHole source(Singles(3));
    CmPlaybackCache cache(&source);
    cache.MoveFirst();
    EXPECT_EQ(Current(cache), 100);
    EXPECT_EQ(cache.MoveNext(), StatusSuccess);
    EXPECT_EQ(Current(cache), 0);
    clock.Advance(NmTimeStamp::CmTimeSpan::FromMilliseconds(101));  // The first record is due to be read again.
    // The position is on 200, which has no data. The step must go on from there to 300, even
    // though the first record is due, and not start again from 100.
    EXPECT_EQ(cache.MoveNext(), StatusSuccess);
    EXPECT_EQ(Current(cache), 300);
}

TEST(PlaybackCache, PassesOverRecordsThatCannotBeDelivered) {
    struct SmDamagedSource : CmRecordedSource {
        using CmRecordedSource::CmRecordedSource;
        std::uint32_t GetData(ImData*& data) override {
            const std::uint32_t status = CmRecordedSource::GetData(data);
            if (!damaged.contains(data->GetBeginTimeStamp())) return status;
            delete std::exchange(data, nullptr);
            throw CmStreamError<ImStreamError::Read>();
        }
        std::set<std::int64_t> damaged{300, 400, 900};
    };
    SmDamagedSource source(Singles(9));
    CmPlaybackCache cache(&source);
    for (const double rate : {0.0, 1.0, -1.0}) {
        cache.SetPlaybackRate(rate);
        std::vector<std::int64_t> times;
        for (auto status = cache.MoveFirst(); status == StatusSuccess; status = cache.MoveNext())
            times.push_back(Current(cache));
        for (auto status = cache.MoveLast(); status == StatusSuccess; status = cache.MovePrevious())
            times.push_back(Current(cache));
        // Forward, 300 and 400 are passed over and the damaged 900 ends the run after 800.
        // Backward, MoveLast falls back from 900 to 800, and 500 is followed by 200.
        EXPECT_THAT(times, testing::ElementsAre(100, 200, 500, 600, 700, 800, 800, 700, 600, 500, 200, 100)) << rate;
    }
    cache.SetPlaybackRate(0);
    cache.Clear();
    // A damaged result is replaced by the next good one in the direction of the mode: 300 leads to
    // 500 forward, past 400, and to 200 backward. Mode Time goes forward.
    const std::pair<MoveToMode, std::int64_t> cases[] = {{MoveToMode::TimeOrAfter, 500},
                                                         {MoveToMode::TimeAfter, 500},
                                                         {MoveToMode::TimeOrBefore, 200},
                                                         {MoveToMode::TimeBefore, 200},
                                                         {MoveToMode::Time, 500}};
    for (const auto& [mode, expected] : cases) {
        // TimeBefore starts at 400, because its result there is the damaged 300. From 300 it would
        // find the intact 200 directly and prove nothing.
        EXPECT_EQ(cache.MoveTo(mode == MoveToMode::TimeBefore ? 400 : 300, mode), StatusSuccess);
        EXPECT_EQ(Current(cache), expected) << static_cast<int>(mode);
    }
}

TEST(PlaybackCache, DoesNotRequestADeletedRecordForever) {
    CmRecordedSource source(Singles(3));
    CmPlaybackCache cache(&source);
    cache.MoveFirst();
    source.records.erase(source.records.begin() + 1);  // The first record still names it as its neighbour.
    std::atomic<pid_t> fillThread{0};
    source.duringMove = [&] { fillThread = gettid(); };
    cache.SetPlaybackRate(1.0);
    AwaitMoves(source, 2);
    // The fill thread must go to sleep and not move the source again and again.
    while (!NmTesting::IsAsleep(fillThread) && source.moves < 100) std::this_thread::yield();
    cache.SetPlaybackRate(0);
    // A request for the deleted 200 cannot deliver that record. If the cache took no note of this,
    // the entry for 100 would keep naming 200 and the fill thread would ask for it again. The
    // limit of 100 above ends the wait in that case.
    EXPECT_LT(source.moves, 5);
    EXPECT_EQ(cache.MoveNext(), StatusSuccess);
    EXPECT_EQ(Current(cache), 300);
}

TEST(PlaybackCache, ContinuesFromADeletedRecord) {
    for (const bool isForward : {true, false}) {
        CmRecordedSource source(Singles(3));
        CmPlaybackCache cache(&source);
        cache.MoveTo(200, MoveToMode::Time);
        isForward ? cache.MovePrevious() : cache.MoveNext();
        // This step is served from the cache, so the source's cursor stays on the other record.
        isForward ? cache.MoveNext() : cache.MovePrevious();
        EXPECT_EQ(Current(cache), 200);
        // Both the current record and the one under the source's cursor are gone. The step has to
        // find its way by the time 200 and not by a neighbour of the cursor.
        source.records = {{isForward ? 300 : 100}};
        EXPECT_EQ(isForward ? cache.MoveNext() : cache.MovePrevious(), StatusSuccess);
        EXPECT_EQ(Current(cache), isForward ? 300 : 100);
    }
}

TEST(PlaybackCache, StepsPastRecordsWithTheSameTime) {
    CmRecordedSource source({{100}, {100}, {200}});
    CmPlaybackCache cache(&source);
    cache.MoveFirst();
    // The entries are keyed by begin time, so both records at 100 share one key. A step that went
    // by time alone could find 100 again and not get to 200.
    for (int i = 0; i < 2; ++i) EXPECT_EQ(cache.MoveNext(), StatusSuccess);
    EXPECT_EQ(Current(cache), 200);
}

// The camera's clock was ahead for one record. That one is played before those that followed it.
TEST(PlaybackCache, FindsWhatWasRecordedAfterAClockWasAhead) {
    constexpr std::int64_t ahead = 3'600'000;
    CmRecordedSource source({{5000}, {6000}, {ahead}, {9000}, {10000}});
    CmPlaybackCache cache(&source);
    cache.MoveFirst();
    // By time, 9000 follows 6000, although the record played after 6000 is the one that is ahead.
    // That long interval must not count as proof that nothing lies between.
    for (const std::int64_t expected : {6000, 9000, 10000}) {
        EXPECT_EQ(cache.MoveTo(Current(cache), MoveToMode::TimeAfter), StatusSuccess);
        EXPECT_EQ(Current(cache), expected);
    }
    EXPECT_EQ(cache.MoveTo(ahead, MoveToMode::Time), StatusSuccess);
    for (const std::int64_t expected : {10000, 9000, 6000, 5000}) {
        EXPECT_EQ(cache.MoveTo(Current(cache), MoveToMode::TimeBefore), StatusSuccess);
        EXPECT_EQ(Current(cache), expected);
    }
    // Different starting points can leave different records cached. The answer must not depend on
    // them: 9100 gives 9000 from each start.
    for (const std::int64_t start : {std::int64_t{6000}, ahead, std::int64_t{10000}})
        for (const std::int64_t time : {std::int64_t{5000}, std::int64_t{9000}, ahead}) {
            cache.MoveTo(start, MoveToMode::Time);
            cache.MoveTo(time + 100, MoveToMode::TimeOrBefore);
            EXPECT_EQ(Current(cache), time) << "from " << start;
        }
}

TEST(PlaybackCache, KeepsTheCurrentRecordWhenThereIsNoNextOne) {
    CmRecordedSource source(Singles(1));
    CmPlaybackCache cache(&source);
    cache.MoveFirst();
    EXPECT_EQ(Current(cache), 100);
    // The record is read again from time to time, to see whether it has gained a neighbour.
    std::uint32_t status;
    std::int64_t key;
    while (source.reads < 3 && cache.FindCachedTime(100, MoveToMode::Time, status, key)) cache.MoveNext();
    EXPECT_EQ(Current(cache), 100);
}

TEST(PlaybackCache, AFailedMoveDoesNotAffectTheNextStep) {
    CmRecordedSource source(Singles(9));
    CmPlaybackCache cache(&source);
    cache.MoveFirst();
    source.failsToRead = true;
    EXPECT_THROW(cache.MoveTo(500, MoveToMode::Time), ImStreamError);
    source.failsToRead = false;
    EXPECT_EQ(Current(cache), 100);
    // The failed seek may have left the source's cursor at 500. The step must still start from 100
    // and give 200, not 600.
    EXPECT_EQ(cache.MoveNext(), StatusSuccess);
    EXPECT_EQ(Current(cache), 200);
}

TEST(PlaybackCache, ContinuesFromTheUsersRecordAfterInvalidation) {
    CmRecordedSource source(Singles(9));
    CmPlaybackCache cache(&source);
    cache.MoveTo(500, MoveToMode::Time);
    cache.MoveNext();
    cache.MovePrevious();  // Served from the cache, so the source's cursor stays on the record at 600.
    cache.InvalidateTimeRange(500, 500);
    EXPECT_EQ(Current(cache), 0);
    // The entry is gone, but the position 500 is kept. A plain step of the source, whose cursor is
    // on 600, would give 700.
    EXPECT_EQ(cache.MoveNext(), StatusSuccess);
    EXPECT_EQ(Current(cache), 600);
}

TEST(PlaybackCache, FindsARecordThatWasAddedWhileItsNeighbourWasRead) {
    struct SmChangingSource : CmRecordedSource {
        using CmRecordedSource::CmRecordedSource;
        std::uint32_t GetData(ImData*& data) override {
            const std::uint32_t status = CmRecordedSource::GetData(data);
            if (afterRead) std::exchange(afterRead, nullptr)();
            return status;
        }
        std::function<void()> afterRead;
    };
    SmChangingSource source({{100}, {300}});
    CmPlaybackCache cache(&source);
    // The record at 100 has just been read with 300 as its neighbour, but has not yet reached the
    // cache when 200 is added. The invalidation must also apply to this read in progress, or the
    // outdated neighbour would lead MoveNext from 100 to 300. The call also comes from inside the
    // source's read, so the cache must accept it there.
    source.afterRead = [&] {
        source.records.insert(source.records.begin() + 1, {200});
        cache.InvalidateTimeRange(200, 200);
    };
    cache.MoveFirst();
    cache.MoveLast();
    cache.MoveTo(100, MoveToMode::Time);
    EXPECT_EQ(cache.MoveNext(), StatusSuccess);
    EXPECT_EQ(Current(cache), 200);
}

TEST(PlaybackCache, ABreakThatEndsAPrefetchAlsoReachesTheUser) {
    CmRecordedSource source(Singles(100));
    CmPlaybackCache cache(&source);
    cache.MoveFirst();
    std::atomic<int> inside{0};
    source.duringMove = [&] {
        ++inside;
        while (!source.breaks.exchange(false)) std::this_thread::yield();
        throw CmBreakError<ImBreakError::Requested>();
    };
    cache.SetPlaybackRate(1.0);
    while (inside < 1) std::this_thread::yield();
    std::thread breaker([&] { cache.Break(); });
    // The fill thread's call may use up the break while the user is still waiting for the source.
    // The user's move must throw nonetheless, or it would go on to block in the source.
    EXPECT_THROW(cache.MoveTo(5000, MoveToMode::Time), CmBreakError<ImBreakError::Requested>);
    breaker.join();
    cache.Break();  // The fill thread may have called the source again.
    cache.SetPlaybackRate(0);
}

TEST(PlaybackCache, KeepsFewRecordsAroundThePosition) {
    CmRecordedSource source(Singles(50));
    CmPlaybackCache cache(&source);
    cache.MoveFirst();
    for (int i = 0; i < 30; ++i) cache.MoveNext();
    // The position is 100 + 30 * 100 = 3100. The neighbour 3000 is still cached, while 1000, 21
    // records back, has been dropped.
    EXPECT_EQ(Current(cache), 3100);
    std::uint32_t status;
    std::int64_t key;
    EXPECT_TRUE(cache.FindCachedTime(3000, MoveToMode::TimeOrBefore, status, key));
    EXPECT_FALSE(cache.FindCachedTime(1000, MoveToMode::TimeOrBefore, status, key));
}

TEST(PlaybackCache, InvalidatesOverlappingRecords) {
    CmRecordedSource source(Singles(9));
    CmPlaybackCache cache(&source);
    const auto survives = [&](std::int64_t a, std::int64_t b) {
        cache.MoveTo(500, MoveToMode::Time);
        cache.InvalidateTimeRange(a, b);
        return Current(cache) == 500;
    };
    EXPECT_TRUE(survives(100, 300));
    EXPECT_TRUE(survives(700, 900));
    // The neighbours of 500 are 400 and 600, and a change up to them can make its neighbour times
    // wrong. So a range between 400 and 500 drops it, even with its ends reversed, and so does one
    // that starts at 600. Ranges that end at 300 or start at 700 do not reach that far.
    EXPECT_FALSE(survives(450, 420));
    EXPECT_FALSE(survives(600, 900));
}

TEST(PlaybackCache, RequiresTheNeighbourTimes) {
    struct SmBreakableSource : CmRecordedSource {
        using CmRecordedSource::CmRecordedSource;
        void Connect(const std::set<std::string>& requested, std::set<std::string>& provided,
                     std::uint64_t timeout) override {
            if (breaks.exchange(false)) throw CmBreakError<ImBreakError::Requested>();
            CmRecordedSource::Connect(requested, provided, timeout);
        }
    };
    SmBreakableSource source(Singles(1));
    {
        CmPlaybackCache cache(&source);
        std::set<std::string> provided;
        cache.Connect({}, provided, 0);
        provided.clear();
        cache.Break();
        EXPECT_THROW(cache.Connect({}, provided, 0), ImBreakError);
        cache.Connect({}, provided, 0);  // A connected source reports no properties.
        // The set was cleared above, so the two properties come from what the cache kept from the
        // first Connect, not from the source.
        EXPECT_THAT(provided, testing::SizeIs(2));
        cache.Disconnect();
    }
    source.provides.erase(PropertyKeys::PreviousBeginTime);
    CmPlaybackCache cache(&source);
    try {
        cache.ConnectSimple(0);
        FAIL();
    } catch (const CmNotSupportedError<ImNotSupportedError::Setting>& error) {
        EXPECT_THAT(error.GetMessage(), testing::HasSubstr("does not support the Prev_Begin_Time property!"));
    }
    // One comes from the Disconnect above and one from the refused Connect: a source without the
    // needed property must not be left connected.
    EXPECT_EQ(source.disconnects, 2);
    ImData* data = nullptr;
    EXPECT_THROW(cache.GetLiveData(data, 0), CmNotSupportedError<ImNotSupportedError::Method>);
    EXPECT_THROW(CmPlaybackCache(nullptr), CmToolkitIntegrityError<ImToolkitIntegrityError::Unspecified>);
}

TEST(PlaybackCache, ForwardsASourceWithoutPlayback) {
    struct SmCamera : NmTesting::CmIdleLiveSource {
        void Connect(const std::set<std::string>& names, std::set<std::string>&, std::uint64_t) override {
            requested = names;
        }
        std::uint32_t GetLiveData(ImData*& data, std::int64_t) override {
            data = NmTesting::MakeRecord({100}, 0, 0).release();
            return StatusSuccess;
        }
        std::set<std::string> requested;
    } camera;
    CmPlaybackCache cache(&camera);
    std::set<std::string> provided;
    cache.Connect({"Has_Motion"}, provided, 0);
    // The names arrive unchanged: without playback, the cache adds no request for neighbour times.
    EXPECT_THAT(camera.requested, testing::ElementsAre("Has_Motion"));
    cache.SetPlaybackRate(1.0);
    ImData* data = nullptr;
    ASSERT_EQ(cache.GetLiveData(data, 0), StatusSuccess);
    EXPECT_EQ(std::unique_ptr<ImData>(data)->GetBeginTimeStamp(), 100);
    for (const std::uint32_t status : {cache.MoveFirst(), cache.MoveNext(), cache.MoveNextSequence(),
                                       cache.MoveTo(100, MoveToMode::Time), cache.GetData(data)})
        EXPECT_EQ(status, StatusNone);
}

TEST(PlaybackCache, DoesNotCopyThePayload) {
    struct SmWatchedSource : CmRecordedSource {
        using CmRecordedSource::CmRecordedSource;
        std::uint32_t GetData(ImData*& data) override {
            const std::uint32_t status = CmRecordedSource::GetData(data);
            bytes = data->GetDataPointer();
            return status;
        }
        const std::uint8_t* bytes = nullptr;
    };
    SmWatchedSource source(Singles(1));
    CmPlaybackCache cache(&source);
    cache.MoveFirst();
    ImData* data = nullptr;
    ASSERT_EQ(cache.GetData(data), StatusSuccess);
    // The caller gets an object of its own to delete, but its bytes are at the address that the
    // source delivered.
    EXPECT_EQ(std::unique_ptr<ImData>(data)->GetDataPointer(), source.bytes);
}

TEST(PlaybackCache, MovesLikeTheSourceDespiteDelaysFailuresAndBreaks) {
    CmRecordedSource bare(Singles(60)), source(Singles(60));
    // The hook also runs for prefetches, whose number depends on timing. With a generator of its
    // own it cannot disturb the sequence of moves, which stays the same in each run.
    std::mt19937 random(1), mood(2);
    source.duringMove = [&] {
        if (mood() % 50 == 0) std::this_thread::yield();
        if (source.breaks.exchange(false)) throw CmBreakError<ImBreakError::Requested>();
        if (mood() % 10 == 0) throw CmStreamError<ImStreamError::Position>();
    };
    CmPlaybackCache cache(&source);
    for (int i = 0; i < 2000; ++i) {
        if (random() % 30 == 0) cache.SetPlaybackRate(static_cast<int>(random() % 3) - 1);
        if (random() % 30 == 0) cache.Break();
        // The first move is a seek, to set a position. After that, 0 seeks, 1 to 4 step forward
        // and 5 to 7 step back.
        const auto kind = i == 0 ? 0 : random() % 8;
        // The highest time is 101 + 5898 = 5999, so the times lie strictly between the first
        // record at 100 and the last at 6000.
        const auto time = static_cast<std::int64_t>(101 + random() % 5899);  // Every mode finds a record.
        const auto mode = static_cast<MoveToMode>(random() % 5);
        const auto move = [&](ImPlaybackSourceToolkit& toolkit) {
            return kind == 0 ? toolkit.MoveTo(time, mode) : kind < 5 ? toolkit.MoveNext() : toolkit.MovePrevious();
        };
        std::uint32_t status = 0;
        // A move is repeated until it succeeds. The bare source moves only afterwards, so each
        // failure must leave the cache on the bare source's current record.
        while (NmTesting::CodeOf<ImToolkitError>([&] { status = move(cache); }))
            ASSERT_EQ(Current(cache), Current(bare)) << "failed move " << i;
        ASSERT_EQ(status, move(bare)) << "move " << i;
        ASSERT_EQ(Current(cache), Current(bare)) << "move " << i;
    }
}

TEST(PlaybackCache, IsThreadSafe) {
    CmRecordedSource source(Singles(400));
    CmPlaybackCache cache(&source);
    cache.MoveFirst();
    std::atomic<bool> stop{false};
    std::thread other([&] {
        for (int i = 0; !stop; ++i) {
            if (i % 64 == 0) cache.InvalidateTimeRange(100 * (i % 400), 100 * (i % 400) + 50);
            std::uint32_t status;
            std::int64_t key;
            (void)cache.FindCachedTime(i % 40000, MoveToMode::Time, status, key);
        }
    });
    for (int i = 0; i < 3000; ++i) {
        // The values 0, 100, 200 and 300 of i give the rates 0, 1, -1 and 0, so prefetching
        // starts, turns round and stops during the seeks.
        if (i % 100 == 0) cache.SetPlaybackRate(i % 300 == 0 ? 0 : i % 200 == 0 ? -1 : 1);
        const std::int64_t time = 100 * (1 + i % 400);
        cache.MoveTo(time, MoveToMode::Time);
        const std::int64_t current = Current(cache);
        EXPECT_TRUE(current == time || current == 0) << current;  // 0 if the other thread has invalidated the record.
    }
    stop = true;
    other.join();
}
