/*
 * Checks the cache queries against a plain search in small random recordings. Each round caches a
 * random part of the records and asks for times from before the first record to after the last, in
 * five modes. A cached answer must equal what the source finds. Where there is none, the adjusted
 * move must still lead the source to the same record, with one exception for TimeBefore.
 */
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
        // The neighbours come from the whole recording, not from the cached part, so an entry may
        // name a record that is not cached.
        entry.previous = i > 0 ? records[i - 1].front() : 0;
        entry.next = i + 1 < records.size() ? records[i + 1].front() : 0;
        entry.data = NmTesting::MakeRecord(records[i], 0, 0);
    }
    return entries;
}

}  // namespace

TEST(PlaybackCacheEntries, FindTheSameRecordsAsTheWholeRecording) {
    std::mt19937 random(1);
    int answered = 0;
    for (int round = 0; round < 300; ++round) {
        std::vector<CmFrames> records;
        std::int64_t time = 10;
        // The limit is drawn again on each pass, which gives 2 to 7 records.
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
                    // Without a result, the key is just the position to move to, so it is compared
                    // only on success.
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
    // Keeps the test from passing with a cache that declines nearly every query.
    EXPECT_GT(answered, 10000);
}
