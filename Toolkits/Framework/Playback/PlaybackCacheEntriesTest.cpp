#include "Toolkits/Framework/Playback/PlaybackCacheEntries.h"

#include <gtest/gtest.h>

#include <random>

#include "Toolkits/Framework/Playback/RecordsForTests.h"

using namespace NmToolkit;
using NmTesting::CmFrames;

namespace {

constexpr MoveToMode modes[] = {MoveToMode::Time, MoveToMode::TimeBefore, MoveToMode::TimeOrBefore,
                                MoveToMode::TimeAfter, MoveToMode::TimeOrAfter};

// Caches the records whose bit is set in the mask.
CmPlaybackCacheEntries Cache(const std::vector<CmFrames>& records, unsigned mask) {
    CmPlaybackCacheEntries entries;
    for (std::size_t i = 0; i < records.size(); ++i) {
        if ((mask >> i & 1) == 0) continue;
        SmPlaybackCacheEntry& entry = entries[records[i].front()];
        entry.previous = i > 0 ? records[i - 1].front() : 0;
        entry.next = i + 1 < records.size() ? records[i + 1].front() : 0;
        entry.data = NmTesting::MakeRecord(records[i], 0, 0);
    }
    return entries;
}
constexpr unsigned All = ~0u;

std::int64_t IntervalAt(const std::vector<CmFrames>& records, std::int64_t at) {
    return FindFrameInterval(Cache(records, All), at).milliseconds;
}

}  // namespace

TEST(PlaybackCacheEntries, FindTheSameRecordsAsTheWholeRecording) {
    std::mt19937 random(1);
    int answered = 0;
    for (int round = 0; round < 300; ++round) {
        std::vector<CmFrames> records;
        std::int64_t time = 10;
        for (unsigned i = 0; i < 2 + random() % 6; ++i) {
            records.push_back({time += 1 + random() % 6});
            for (unsigned frame = random() % 3; frame > 0; --frame) records.back().push_back(time += 1 + random() % 3);
        }
        const NmTesting::CmRecordedSource source(records);
        const auto entries = Cache(records, random());
        for (std::int64_t at = 8; at < time + 4; ++at) {
            for (const MoveToMode mode : modes) {
                SCOPED_TRACE(testing::Message() << "round " << round << " time " << at << " mode " << int(mode));
                const int expected = source.Find(at, mode);
                if (const auto move = FindCachedMove(entries, at, mode)) {
                    ++answered;
                    ASSERT_EQ(move->status == StatusSuccess, expected >= 0);
                    if (expected >= 0) {
                        ASSERT_EQ(move->key, records[static_cast<std::size_t>(expected)].front());
                    }
                } else {
                    const SmMoveTarget target = AdjustMoveTarget(entries, at, mode);
                    const int found = source.Find(target.time, target.mode);
                    // The end of a record that is not cached is unknown, so the record may count as before the time.
                    const int beginsBefore = source.Find(at - 1, MoveToMode::TimeOrBefore);
                    ASSERT_TRUE(found == expected || (mode == MoveToMode::TimeBefore && found == beginsBefore));
                }
            }
        }
    }
    EXPECT_GT(answered, 10000);
}

TEST(PlaybackCacheEntries, FindTheSameItemsAsTheWholeRecording) {
    // All groups are cached, so an item is found for every time within the recording.
    const std::vector<CmFrames> records{{10, 12, 14}, {20, 22}, {30, 33, 36}};
    const auto entries = Cache(records, All);
    CmFrames frames;
    for (const CmFrames& record : records) frames.insert(frames.end(), record.begin(), record.end());
    for (std::int64_t at = 10; at <= 36; ++at) {
        SCOPED_TRACE(at);
        const auto after = std::upper_bound(frames.begin(), frames.end(), at);
        const auto atOrAfter = std::lower_bound(frames.begin(), frames.end(), at);
        const auto expect = [&](MoveToMode mode, bool exists, auto place) {
            if (const auto item = FindCachedItem(entries, at, mode)) {
                ASSERT_TRUE(exists) << int(mode);
                EXPECT_EQ(*item, *place) << int(mode);
            }
        };
        expect(MoveToMode::TimeAfter, after != frames.end(), after);
        expect(MoveToMode::TimeOrAfter, atOrAfter != frames.end(), atOrAfter);
        expect(MoveToMode::TimeBefore, atOrAfter != frames.begin(), std::prev(atOrAfter));
        // This mode is resolved only within the newest group. The source must be asked for all others.
        const auto atOrBefore = FindCachedItem(entries, at, MoveToMode::TimeOrBefore);
        EXPECT_EQ(atOrBefore, at >= 30 ? std::optional(*std::prev(after)) : std::nullopt);
        EXPECT_FALSE(FindCachedItem(entries, at, MoveToMode::Time));
    }
    EXPECT_EQ(FindCachedItem(entries, 37, MoveToMode::TimeOrBefore), std::nullopt);
    EXPECT_EQ(FindCachedItem(entries, 12, MoveToMode::TimeAfter), 14);
}

TEST(FrameInterval, IsThatOfTheFrameOrTheTypicalOne) {
    const std::vector<CmFrames> even{{1000}, {1040}, {1080}, {1120}};
    EXPECT_EQ(IntervalAt(even, 1050), 40);
    EXPECT_EQ(IntervalAt({{1000}}, 1000), 0);
    EXPECT_EQ(IntervalAt({}, 1000), 0);
    // Each frame of a group has its own interval.
    EXPECT_EQ(IntervalAt({{1000, 1010, 1040}, {1050, 1060}}, 1015), 30);
    // A gap in the recording is not the interval of a frame.
    const std::vector<CmFrames> gap{{1000}, {1040}, {1080}, {1480}, {1520}, {1560}};
    EXPECT_EQ(IntervalAt(gap, 1200), 40);
    EXPECT_FALSE(FindFrameInterval(Cache(even, All), 1050).isTypical);
    EXPECT_TRUE(FindFrameInterval(Cache(gap, All), 1200).isTypical);
    // More than 24 days without a record.
    EXPECT_EQ(IntervalAt({{1000}, {1040}, {5000001040}, {5000001080}}, 2000000000), 40);
}
