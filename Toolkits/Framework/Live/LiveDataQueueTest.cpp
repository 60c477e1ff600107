#include "Toolkits/Framework/Live/LiveDataQueue.h"

#include <gmock/gmock.h>
#include <sys/resource.h>

#include <atomic>
#include <thread>
#include <vector>

#include "MediaProcessing/GenericByteData/GenericByteDataSinglePacket.h"
#include "Toolkits/Framework/Data/EventData.h"
#include "Toolkits/Framework/Data/ToolkitMediaDataFactory.h"

using namespace NmToolkit;
using NmTimeStamp::CmTimeSpan;
using NmTimeStamp::CmTimeStamp;
using SharedData = CmLiveDataQueue::CmSharedData;

namespace {

CmSharedPacket MakeVideo(std::int64_t time, bool keyFrame) {
    auto packet = std::make_unique<NmMediaProcessing::CmGenericVideoStreamDataPacket>(true);
    EXPECT_TRUE(packet->Allocate(1));
    packet->SetKeyFrame(keyFrame);
    packet->SetEndTimeStamp(CmTimeStamp(time));
    return CmSharedPacket(packet.release());
}

// Wraps bytes as a server sends them, without passing them through the media data factory.
SharedData MakeRaw(const std::vector<std::uint8_t>& bytes, std::int64_t time) {
    const NmMediaProcessing::CmGenericByteData packet(bytes.data(), bytes.size());
    return SharedData(
        new CmMediaData(CmSharedPacket::Make(packet), nullptr, 0, {}, CmTimeStamp(time), CmTimeStamp(time)));
}

// K is a key frame, v another picture, V a vector that begins with a key frame, B a block, J a bare JPEG image, a
// audio, e an event and m media without bytes. The time is the position in the string.
SharedData Make(char kind, std::int64_t time) {
    CmMediaDataFactory factory;
    if (kind == 'J') return MakeRaw({0xFF, 0xD8, 0xFF, 0xE0, 0, 16, 'J', 'F', 'I', 'F'}, time);
    if (kind == 'B') {
        std::vector<std::uint8_t> block{0, NmMediaProcessing::SmPacketType::H264Block, 0, 0, 0, 0, 0, 0, 0, 0, 0, 4};
        block.resize(NmMediaProcessing::SmPacketLength::BlockHeader + 4);
        return MakeRaw(block, time);
    }
    if (kind == 'K' || kind == 'v')
        return SharedData(
            factory.CreateSingleMediaDataFromByteData(MakeVideo(time, kind == 'K'), CmTimeStamp(), nullptr).release());
    if (kind == 'V')
        return SharedData(factory.CreateMediaData({MakeVideo(time, true)}, CmTimeStamp(), {}, nullptr).release());
    if (kind == 'a') {
        auto packet = std::make_unique<NmMediaProcessing::CmGenericAudioStreamDataPacket>(true);
        EXPECT_TRUE(packet->Allocate(1));
        packet->SetTimeStamp(CmTimeStamp(time));
        return SharedData(
            factory.CreateSingleMediaDataFromByteData(CmSharedPacket(packet.release()), CmTimeStamp(), nullptr)
                .release());
    }
    if (kind == 'm') return SharedData(new CmMediaData(CmSharedPropertySet()));
    return SharedData(new CmEventData("event", CmTimeStamp(time), nullptr));
}

}  // namespace

struct SmQueueCase {
    const char* name;
    std::uint64_t limit;
    std::string pushed, left;
};
void PrintTo(const SmQueueCase& c, std::ostream* out) { *out << c.pushed; }
class CmLiveQueue : public testing::TestWithParam<SmQueueCase> {};

TEST_P(CmLiveQueue, KeepsTheVideoThatCanStillBeDecoded) {
    const SmQueueCase& c = GetParam();
    CmLiveDataQueue queue(c.limit);
    for (std::size_t i = 0; i < c.pushed.size(); ++i) queue.Push(Make(c.pushed[i], static_cast<std::int64_t>(i)));
    std::string left;
    for (SharedData data; queue.WaitForData(data, CmTimeSpan());)
        left += c.pushed[static_cast<std::size_t>(data->GetBeginTimeStamp())];
    EXPECT_EQ(left, c.left);
}
INSTANTIATE_TEST_SUITE_P(, CmLiveQueue,
                         testing::Values(SmQueueCase{"KeyFrameReplacesKeyFrame", 1, "KK", "K"},
                                         SmQueueCase{"EventsAreKept", 1, "KeK", "eK"},
                                         SmQueueCase{"NothingIsDroppedBetweenKeyFrames", 1, "Kvvvv", "Kvvvv"},
                                         SmQueueCase{"AKeyFrameDropsAllOlderVideo", 2, "KvavvK", "aK"},
                                         SmQueueCase{"VectorsCountAsTheirFirstElement", 1, "KvV", "V"},
                                         SmQueueCase{"BlocksBeginWithAKeyFrame", 1, "KvBB", "B"},
                                         SmQueueCase{"BareImagesAreKeyFrames", 1, "JeJJ", "eJ"},
                                         SmQueueCase{"TooManyEventsAreDroppedToo", 1, "KeeeK", "K"},
                                         SmQueueCase{"NothingIsDroppedWithinTheLimit", 3, "KvK", "KvK"},
                                         SmQueueCase{"TheOldestAreDroppedBeforeMediaArrives", 2, "mee", "ee"},
                                         SmQueueCase{"HardLimit", 5, "K" + std::string(1000, 'e'), "e"}),
                         [](const auto& info) { return std::string(info.param.name); });

TEST(LiveDataQueue, LimitsBytesBetweenKeyFrames) {
    const std::uint64_t size = Make('v', 0)->GetDataSize();
    CmLiveDataQueue queue(1, /*hardSize=*/10 * size);
    for (int i = 0; i < 25; ++i) queue.Push(Make('v', i));
    std::vector<std::int64_t> left;
    for (SharedData data; queue.WaitForData(data, CmTimeSpan());) left.push_back(data->GetBeginTimeStamp());
    EXPECT_EQ(left, (std::vector<std::int64_t>{20, 21, 22, 23, 24}));
}

TEST(LiveDataQueue, DeliversThePushedObjectWithoutACopy) {
    CmLiveDataQueue queue(1);
    const SharedData pushed = Make('K', 0);
    queue.Push(pushed);
    SharedData taken;
    ASSERT_TRUE(queue.WaitForData(taken, CmTimeSpan()));
    EXPECT_EQ(taken.Get(), pushed.Get());
}

TEST(LiveDataQueue, DestroysDataOutsideItsLock) {
    // Its destructor waits for another thread that uses the queue.
    struct SmUsesQueueAtItsEnd : CmEventData {
        explicit SmUsesQueueAtItsEnd(CmLiveDataQueue& used)
            : CmEventData("event", CmTimeStamp(), nullptr), queue(used) {}
        ~SmUsesQueueAtItsEnd() override {
            std::thread([this] { queue.Push(Make('e', 0)); }).join();
        }
        CmLiveDataQueue& queue;
    };
    CmLiveDataQueue queue(5);
    SharedData data(new SmUsesQueueAtItsEnd(queue));
    queue.Push(SharedData(new SmUsesQueueAtItsEnd(queue)));
    EXPECT_TRUE(queue.WaitForData(data, CmTimeSpan()));
    queue.Push(std::move(data));
    queue.Clear();
    EXPECT_TRUE(queue.WaitForData(data, CmTimeSpan()));
}

TEST(LiveDataQueue, ABreakEndsOneWait) {
    CmLiveDataQueue queue(5);
    SharedData data;
    queue.Break();
    EXPECT_FALSE(queue.WaitForData(data, CmTimeSpan::FromDays(1)));
    queue.Break();
    queue.ClearBreak();
    queue.Push(Make('e', 0));
    EXPECT_TRUE(queue.WaitForData(data, CmTimeSpan::FromDays(1)));
    std::thread waiter([&] { EXPECT_FALSE(queue.WaitForData(data, CmTimeSpan::FromDays(1))); });
    queue.Break();
    waiter.join();
    EXPECT_FALSE(queue.WaitForData(data, CmTimeSpan::FromMilliseconds(1)));
    EXPECT_THROW((void)queue.WaitForData(data, CmTimeSpan::FromMilliseconds(-1)), NmError::CmError);
}

TEST(LiveDataQueue, ShortWaitsSleep) {
    CmLiveDataQueue queue(5);
    SharedData data;
    const auto countSleeps = [] {
        rusage usage{};
        getrusage(RUSAGE_THREAD, &usage);
        return usage.ru_nvcsw;
    };
    const long before = countSleeps();
    for (int i = 0; i < 100; ++i) EXPECT_FALSE(queue.WaitForData(data, CmTimeSpan::FromMilliseconds(1)));
    EXPECT_GT(countSleeps() - before, 10);  // On a busy machine, some waits are over before they can sleep.
}

TEST(LiveDataQueue, TwoThreadsMayPush) {
    CmLiveDataQueue queue(1000);
    const auto push = [&](char kind) {
        for (int i = 0; i < 500; ++i) queue.Push(Make(kind, i));
    };
    std::thread other(push, 'e');
    push('K');
    other.join();
    queue.Push(Make('K', 0));  // This exceeds the limit, so all older video is dropped.
    int left = 0;
    for (SharedData data; queue.WaitForData(data, CmTimeSpan());) ++left;
    EXPECT_EQ(left, 501);
}

TEST(LiveDataQueue, DeliversEachItemOnceToSeveralWaiters) {
    constexpr int count = 3000;
    CmLiveDataQueue queue(count);
    std::atomic<int> taken{0}, ended{0};
    std::vector<std::thread> waiters;
    for (int i = 0; i < 3; ++i)
        waiters.emplace_back([&] {
            for (SharedData data; queue.WaitForData(data, CmTimeSpan::FromDays(1));) ++taken;
            ++ended;
        });
    const SharedData event = Make('e', 0);
    for (int i = 0; i < count; ++i) {
        queue.Push(event);
        while (i - taken > 900) std::this_thread::yield();  // Stays below the hard limit, so nothing may be lost.
    }
    while (taken < count) std::this_thread::yield();
    while (ended < 3) queue.Break();
    for (std::thread& waiter : waiters) waiter.join();
}
