/*
 * Tests what the queue drops, what ends a wait, and that items are destroyed outside the lock.
 * Most tests push packets named by single letters and then drain the queue with zero timeouts to
 * see what is left. The time of an item serves as its identity. The parameterized cases cover
 * limits on the number of entries, and the other tests cover bytes, breaks, sleeping and use by
 * several threads.
 */
#include "Toolkits/Framework/Live/LiveDataQueue.h"

#include <gmock/gmock.h>
#include <sys/resource.h>

#include <algorithm>
#include <atomic>
#include <memory>
#include <thread>
#include <vector>

#include "MediaProcessing/GenericByteData/GenericByteDataSinglePacket.h"

using namespace NmToolkit;
using NmTimeStamp::CmTimeSpan;

namespace {

struct SmItem {
    explicit SmItem(std::int64_t time) : time(time) {}
    virtual ~SmItem() = default;
    const std::int64_t time;
};
using Item = std::shared_ptr<SmItem>;
using CmQueue = CmLiveDataQueue<Item>;

CmSharedByteBuffer MakeBuffer(const std::vector<std::uint8_t>& bytes) {
    return CmMediaDataByteBufferFactory::CreateMediaDataByteBuffer(bytes.data(), bytes.size());
}
CmSharedByteBuffer MakeBuffer(const NmMediaProcessing::CmGenericByteData& packet) {
    return CmMediaDataByteBufferFactory::CreateMediaDataByteBuffer(packet.GetData(), packet.GetLength());
}

// K is a key frame, v another picture, B a block, J a bare JPEG image, a audio, and e an event.
CmSharedByteBuffer MakePacket(char kind) {
    if (kind == 'J') return MakeBuffer({0xFF, 0xD8, 0xFF, 0xE0, 0, 16, 'J', 'F', 'I', 'F'});
    if (kind == 'B') {
        std::vector<std::uint8_t> block{0, NmMediaProcessing::SmPacketType::H264Block, 0, 0, 0, 0, 0, 0, 0, 0, 0, 4};
        block.resize(NmMediaProcessing::SmPacketLength::BlockHeader + 4);
        return MakeBuffer(block);
    }
    if (kind == 'K' || kind == 'v') {
        NmMediaProcessing::CmGenericVideoStreamDataPacket packet(true);
        EXPECT_TRUE(packet.Allocate(1));
        packet.SetKeyFrame(kind == 'K');
        return MakeBuffer(packet);
    }
    if (kind == 'a') {
        NmMediaProcessing::CmGenericAudioStreamDataPacket packet(true);
        EXPECT_TRUE(packet.Allocate(1));
        return MakeBuffer(packet);
    }
    // An event has no buffer, so the queue gives it size 0 and the kind Other, and does not count
    // it as media.
    return {};
}

void Push(CmQueue& queue, char kind, std::int64_t time) {
    queue.Push(std::make_shared<SmItem>(time), MakePacket(kind));
}

}  // namespace

struct SmQueueCase {
    const char* name;
    std::uint64_t limit;
    std::string pushed, left;
};
// GoogleTest finds this function through the argument's namespace and prints the letters instead
// of the bytes of the struct.
void PrintTo(const SmQueueCase& c, std::ostream* out) { *out << c.pushed; }
class CmLiveQueue : public testing::TestWithParam<SmQueueCase> {};

// The time of an item is its index in the pushed string, which turns the remaining items back into
// letters. With "KvavvK" and a limit of 2, nothing is dropped until the last K makes six entries.
// Then the older K and the three v go, and "aK" is left.
TEST_P(CmLiveQueue, KeepsTheVideoThatCanStillBeDecoded) {
    const SmQueueCase& c = GetParam();
    CmQueue queue(c.limit);
    for (std::size_t i = 0; i < c.pushed.size(); ++i) Push(queue, c.pushed[i], static_cast<std::int64_t>(i));
    std::string left;
    for (Item item; queue.WaitForItem(item, CmTimeSpan());) left += c.pushed[static_cast<std::size_t>(item->time)];
    EXPECT_EQ(left, c.left);
}
// In "KeeeK" the last K removes the first, but three events still exceed the limit of 1, so only
// the newest entry stays. In the last case, the 1001st entry passes the hard limit of 1000, which
// has the same effect.
INSTANTIATE_TEST_SUITE_P(, CmLiveQueue,
                         testing::Values(SmQueueCase{"KeyFrameReplacesKeyFrame", 1, "KK", "K"},
                                         SmQueueCase{"EventsAreKept", 1, "KeK", "eK"},
                                         SmQueueCase{"NothingIsDroppedBetweenKeyFrames", 1, "Kvvvv", "Kvvvv"},
                                         SmQueueCase{"AKeyFrameDropsAllOlderVideo", 2, "KvavvK", "aK"},
                                         SmQueueCase{"BlocksBeginWithAKeyFrame", 1, "KvBB", "B"},
                                         SmQueueCase{"BareImagesAreKeyFrames", 1, "JeJJ", "eJ"},
                                         SmQueueCase{"TooManyEventsAreDroppedToo", 1, "KeeeK", "K"},
                                         SmQueueCase{"NothingIsDroppedWithinTheLimit", 3, "KvK", "KvK"},
                                         SmQueueCase{"TheOldestAreDroppedBeforeMediaArrives", 2, "eee", "ee"},
                                         SmQueueCase{"HardLimit", 5, "K" + std::string(1000, 'e'), "e"}),
                         [](const auto& info) { return std::string(info.param.name); });

TEST(LiveDataQueue, LimitsBytesBetweenKeyFrames) {
    // The eleventh packet exceeds ten packets' bytes and leaves only itself, number 10. The same
    // happens at number 20, and 21 to 24 then fit.
    CmQueue queue(1, /*hardSize=*/10 * MakePacket('v')->GetSize());
    for (int i = 0; i < 25; ++i) Push(queue, 'v', i);
    std::vector<std::int64_t> left;
    for (Item item; queue.WaitForItem(item, CmTimeSpan());) left.push_back(item->time);
    EXPECT_EQ(left, (std::vector<std::int64_t>{20, 21, 22, 23, 24}));
}

TEST(LiveDataQueue, DestroysItemsOutsideItsLock) {
    // Its destructor waits for another thread that uses the queue.
    struct SmUsesQueueAtItsEnd : SmItem {
        explicit SmUsesQueueAtItsEnd(CmQueue& used) : SmItem(0), queue(used) {}
        ~SmUsesQueueAtItsEnd() override {
            // Joining another thread hangs if the caller still holds the lock, even if that lock
            // lets its own thread enter twice.
            std::thread([this] { Push(queue, 'e', 0); }).join();
        }
        CmQueue& queue;
    };
    CmQueue queue(5);
    Item item = std::make_shared<SmUsesQueueAtItsEnd>(queue);
    queue.Push(std::make_shared<SmUsesQueueAtItsEnd>(queue), {});
    EXPECT_TRUE(queue.WaitForItem(item, CmTimeSpan()));
    queue.Push(std::move(item), {});
    queue.Clear();
    // Clear destroyed the pushed item after emptying the queue, so the event from that item's
    // destructor is what this wait finds.
    EXPECT_TRUE(queue.WaitForItem(item, CmTimeSpan()));
}

TEST(LiveDataQueue, ABreakEndsOneWait) {
    CmQueue queue(5);
    Item item;
    queue.Break();
    EXPECT_FALSE(queue.WaitForItem(item, CmTimeSpan::FromDays(1)));
    queue.Break();
    // A pending break is checked before the entries, so without this call the next wait would
    // return false although an event is there.
    queue.ClearBreak();
    Push(queue, 'e', 0);
    EXPECT_TRUE(queue.WaitForItem(item, CmTimeSpan::FromDays(1)));
    std::thread waiter([&] { EXPECT_FALSE(queue.WaitForItem(item, CmTimeSpan::FromDays(1))); });
    // The waiter may or may not be waiting yet. The break either wakes it or stays pending until
    // it begins to wait.
    queue.Break();
    waiter.join();
    EXPECT_FALSE(queue.WaitForItem(item, CmTimeSpan::FromMilliseconds(1)));
    // The timeout is used only when the queue is empty and no break is pending, so only then can a
    // negative one throw.
    EXPECT_THROW((void)queue.WaitForItem(item, CmTimeSpan::FromMilliseconds(-1)), NmError::CmError);
}

TEST(LiveDataQueue, ShortWaitsSleep) {
    CmQueue queue(5);
    Item item;
    const auto countSleeps = [] {
        rusage usage{};
        // RUSAGE_THREAD covers this thread alone, and ru_nvcsw counts its voluntary context
        // switches, which happen when it blocks. A wait that merely polled would add hardly any.
        getrusage(RUSAGE_THREAD, &usage);
        return usage.ru_nvcsw;
    };
    const long before = countSleeps();
    for (int i = 0; i < 100; ++i) EXPECT_FALSE(queue.WaitForItem(item, CmTimeSpan::FromMilliseconds(1)));
    EXPECT_GT(countSleeps() - before, 10);  // On a busy machine, some waits are over before they can sleep.
}

TEST(LiveDataQueue, TwoThreadsMayPush) {
    CmQueue queue(1000);
    const auto push = [&](char kind) {
        for (int i = 0; i < 500; ++i) Push(queue, kind, i);
    };
    std::thread other(push, 'e');
    push('K');
    other.join();
    Push(queue, 'K', 0);  // This exceeds the limit, so all older video is dropped.
    int left = 0;
    for (Item item; queue.WaitForItem(item, CmTimeSpan());) ++left;
    // The first 1000 entries just fit the limit. The last K is number 1001 and removes the 500
    // older ones, which leaves 500 events and itself.
    EXPECT_EQ(left, 501);
}

TEST(LiveDataQueue, DeliversEachItemOnceToSeveralWaiters) {
    constexpr int count = 3000;
    // Events are not media, so the queue would drop the oldest ones above its limit. The limit
    // therefore equals the number of items.
    CmQueue queue(count);
    std::atomic<int> taken{0}, ended{0};
    std::vector<std::atomic<int>> deliveries(count);  // Of each item.
    std::vector<std::thread> waiters;
    for (int i = 0; i < 3; ++i)
        waiters.emplace_back([&] {
            for (Item item; queue.WaitForItem(item, CmTimeSpan::FromDays(1)); ++taken)
                ++deliveries[static_cast<std::size_t>(item->time)];
            // A break is a single flag that ends one wait, and breaks that come before it is taken
            // merge. The main thread therefore repeats them until all three waiters have been
            // counted here.
            ++ended;
        });
    for (int i = 0; i < count; ++i) {
        Push(queue, 'e', i);
        while (i - taken > 900) std::this_thread::yield();  // Stays below the hard limit, so nothing may be lost.
    }
    while (taken < count) std::this_thread::yield();
    while (ended < 3) queue.Break();
    for (std::thread& waiter : waiters) waiter.join();
    // The total could also be reached with one item lost and another delivered twice, so each item
    // is checked.
    EXPECT_TRUE(std::all_of(deliveries.begin(), deliveries.end(), [](int number) { return number == 1; }));
}
