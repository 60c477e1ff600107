// The searches by time. Registration, stickers and buffering need real tables and are tested through the engine.
#include "Database/ArchiveMap/ArchiveTimeline.h"

#include <gtest/gtest.h>

#include <deque>
#include <map>
#include <random>

#include "Database/ArchiveMap/DatabaseArchives.h"
#include "Database/ColumnBank/ColumnNames.h"

using namespace NmDatabase;
using NmTimeStamp::CmTimeSlice;
using NmTimeStamp::CmTimeStamp;

namespace {

CmTimeStamp At(std::int64_t milliseconds) { return CmTimeStamp(milliseconds); }
CmTimeSlice Slice(std::int64_t begin, std::int64_t end) { return {At(begin), At(end)}; }
std::string NameOf(const SmArchiveTable* archive) { return archive != nullptr ? archive->name : "none"; }

class ArchiveTimeline : public testing::Test {
protected:
    SmArchiveTable& Add(const std::string& name, CmTimeSlice first, CmTimeSlice last, std::uint64_t firstMetaData = 0,
                        std::uint64_t lastMetaData = 0, const char* column = "c") {
        SmArchiveTable& archive = mArchives.emplace_back();
        archive.name = name;
        archive.AddColumn({column, first, firstMetaData, last, lastMetaData});
        mTimeline.Add(archive);
        return archive;
    }
    void AddThreeWithGaps() {
        Add("c", Slice(500, 510), Slice(590, 600));
        Add("a", Slice(100, 110), Slice(190, 200));
        Add("b", Slice(300, 310), Slice(390, 400));
    }

    std::deque<SmArchiveTable> mArchives;
    CmArchiveTimeline mTimeline;
};

TEST_F(ArchiveTimeline, BisectionAgreesWithAWalkOverOverlappingArchives) {
    std::mt19937 random(1);
    for (int round = 0; round < 300; ++round) {
        if (round % 3 == 2) {
            mTimeline.Remove(*mTimeline.GetAll()[random() % mTimeline.GetAll().size()]);
        } else {
            const std::int64_t a = random() % 900, b = a + random() % 3, c = b + random() % 80, d = c + random() % 3;
            Add(std::to_string(round), Slice(a, b), Slice(c, d), 0, 0, random() % 4 == 0 ? "other" : "C");
        }
        for (int probe = 0; probe < 30; ++probe) {
            const CmTimeStamp time = At(random() % 1000);
            const CmTimeSlice range(time, time + NmTimeStamp::CmTimeSpan::FromMilliseconds(probe));
            const SmArchiveTable *next = nullptr, *previous = nullptr, *atOrBefore = nullptr, *atOrAfter = nullptr;
            CmArchiveTimeline::CmArchives overlapping;
            for (SmArchiveTable* const archive : mTimeline.GetAll()) {
                if (archive->slice.Overlaps(range)) overlapping.push_back(archive);
                const SmArchiveColumnRange* const column = archive->FindColumn("c");
                if (column == nullptr) continue;
                const CmTimeSlice &first = column->first, &last = column->last;
                if (!next && time < last.GetBegin()) next = archive;
                if (!atOrAfter && (time < last.GetEnd() || time <= last.GetBegin())) atOrAfter = archive;
                if (time > first.GetEnd() || (time == first.GetEnd() && !first.IsEmpty())) previous = archive;
                if (first.GetBegin() <= time) atOrBefore = archive;
            }
            ASSERT_EQ(mTimeline.FindNext("c", false, time), next);
            ASSERT_EQ(mTimeline.FindPrevious("c", false, time), previous);
            ASSERT_EQ(mTimeline.FindAtOrBefore("c", time), atOrBefore);
            ASSERT_EQ(mTimeline.FindAtOrAfter("c", time), atOrAfter);
            ASSERT_EQ(mTimeline.GetOverlapping(range), overlapping);
        }
    }
}

TEST_F(ArchiveTimeline, FindsTheTableOfTheNearestRecord) {
    AddThreeWithGaps();
    const struct {
        const char* name;
        std::int64_t time;
        const char* expected;
    } cases[] = {{"BeforeEverything", 0, "a"},           {"Inside", 350, "b"},
                 {"GapNearerToTheEarlier", 249, "a"},    {"GapNearerToTheFirstRecordOfTheLater", 260, "b"},
                 {"NearerToTheNewestArchive", 649, "c"}, {"LiveTableWinsATie", 650, "none"}};
    for (const auto& c : cases)
        EXPECT_EQ(NameOf(mTimeline.FindNearest("c", At(c.time), Slice(700, 710))), c.expected) << c.name;
    EXPECT_EQ(NameOf(mTimeline.FindNearest("c", At(9000), {})), "c") << "The live table is empty.";
}

TEST_F(ArchiveTimeline, TreatsThePiecesOfASplitRecordAsOne) {
    Add("a", Slice(0, 10), Slice(50, 100), 1, 7);
    Add("b", Slice(100, 200), Slice(100, 200), 7, 7);
    Add("c", Slice(200, 250), Slice(280, 300), 7, 8);
    for (const std::int64_t time : {50, 150, 249})
        EXPECT_EQ(mTimeline.JoinRecord("c", At(time), 7, Slice(300, 320), 8), Slice(50, 250)) << time;
    for (const std::int64_t time : {290, 310})
        EXPECT_EQ(mTimeline.JoinRecord("c", At(time), 8, Slice(300, 320), 8), Slice(280, 320)) << time;
    EXPECT_EQ(mTimeline.JoinRecord("c", At(290), 8, Slice(301, 320), 8), Slice(280, 300)) << "A gap ends the record.";
    EXPECT_FALSE(mTimeline.JoinRecord("c", At(150), 9, {}, 0).IsValid());

    Add("copy of b", Slice(100, 200), Slice(100, 200), 7, 7);
    Add("after the clock was set back", Slice(120, 130), Slice(270, 275), 9, 10);
    EXPECT_EQ(mTimeline.JoinRecord("c", At(60), 7, Slice(300, 320), 8), Slice(50, 250));
    EXPECT_EQ(mTimeline.JoinRecord("c", At(310), 8, Slice(300, 320), 8), Slice(280, 320));
    mTimeline.Remove(mArchives[3]);
    mTimeline.Remove(mArchives[4]);

    EXPECT_EQ(NameOf(mTimeline.FindNext("c", false, At(60))), "b");
    EXPECT_EQ(NameOf(mTimeline.FindNext("c", true, At(60))), "c");
    EXPECT_EQ(NameOf(mTimeline.FindPrevious("c", false, At(210))), "b");
    EXPECT_EQ(NameOf(mTimeline.FindPrevious("c", true, At(210))), "a");
}

TEST_F(ArchiveTimeline, PlaysOnlyOneOfTwoCopies) {
    const char* const sequences = CommitSequenceColumnName;
    Add("a", Slice(0, 100), Slice(0, 100), 7, 7, sequences);
    Add("b", Slice(100, 200), Slice(100, 200), 7, 7, sequences);
    SmArchiveTable& last = Add("c", Slice(200, 300), Slice(200, 300), 7, 7, sequences);
    SmArchiveTable& copy = Add("copy of b", Slice(100, 200), Slice(100, 200), 7, 7, sequences);
    const auto neighbour = [&](const SmArchiveTable& archive, SmPlayDirection direction) {
        return mTimeline.FindNeighbourInPlayingOrder(sequences, &archive, direction, {}).name;
    };
    EXPECT_EQ(neighbour(last, SmPlayDirection::Forward), "");
    EXPECT_EQ(neighbour(last, SmPlayDirection::Backward), "b");
    EXPECT_EQ(neighbour(copy, SmPlayDirection::Forward), "c") << "A reader can be in the copy.";
    EXPECT_EQ(neighbour(copy, SmPlayDirection::Backward), "a");
    EXPECT_EQ(NameOf(mTimeline.FindInRange(sequences, Slice(110, 120), SmSearchFrom::Earliest, {"b"})), "none");
    for (const std::int64_t time : {50, 150, 250})
        EXPECT_EQ(mTimeline.JoinRecord(sequences, At(time), 7, {}, 0), Slice(0, 300)) << time;

    mTimeline.Remove(copy);
    copy.size = 1;
    mTimeline.Add(copy);
    EXPECT_EQ(neighbour(last, SmPlayDirection::Backward), "copy of b") << "The other one has been thinned.";

    mTimeline.Remove(copy);
    copy.recordingTime = At(1);
    mTimeline.Add(copy);
    EXPECT_EQ(neighbour(last, SmPlayDirection::Forward), "copy of b") << "The clock was set back to the same time.";
}

TEST(PlayingOrder, FollowsTheRecordingExceptInGaps) {
    struct SmRecorded {
        std::string name;
        int begin, end, recorded;  // In minutes.
        std::uint64_t sequence;
    };
    const struct {
        const char* name;
        std::vector<SmRecorded> archives;
        int liveBegin;
        std::uint64_t liveSequence;
        std::string expected;
    } cases[] = {
        {"ClockWasSetBackTwice", {{"a", 0, 60, 60, 1}, {"b", 20, 80, 120, 2}}, 10, 3, "ab*"},
        {"ClockWasSetBackBeforeAllOthers", {{"a", 50, 90, 90, 1}, {"b", 10, 70, 150, 2}}, 70, 2, "ab*"},
        {"CameraBeginsInThePastAfterAPowerCut", {{"a", 0, 10, 10, 1}, {"b", -9999, 20, 20, 2}}, 21, 3, "ab*"},
        {"ClockWasAheadForAWhile",
         {{"a", 0, 10, 10, 1}, {"b", 9990, 9999, 20, 2}, {"c", 20, 30, 30, 3}},
         30,
         3,
         "abc*"},
        {"GapWasFilledLater",
         {{"a", 0, 20, 20, 1}, {"b", 60, 80, 80, 2}, {"c", 19, 40, 90, 3}, {"d", 40, 61, 95, 3}},
         95,
         4,
         "acdb*"},
        {"GapIsBeingFilled", {{"a", 0, 20, 20, 1}, {"b", 60, 80, 80, 2}, {"c", 20, 40, 90, 3}}, 40, 3, "abc*"},
        {"ServersClockWasSetBackToo",
         {{"a", -60, 0, 0, 1}, {"b", 0, 30, 30, 1}, {"c", 30, 60, 60, 1}, {"d", 1, 25, 25, 2}, {"e", 25, 50, 50, 2}},
         50,
         2,
         "abcde*"},
        {"AnotherRecorderWasRunning",
         {{"a", 0, 10, 10, 1}, {"b", 3, 13, 13, 2}, {"c", 10, 20, 20, 1}, {"d", 13, 23, 23, 2}},
         20,
         1,
         "ac*bd"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        const char* const column = CommitSequenceColumnName;
        CmArchiveTimeline timeline;
        std::map<std::string, SmArchiveTable> archives;
        const auto at = [](int minutes) { return At(std::int64_t{minutes} * 60'000); };
        for (const SmRecorded& each : c.archives) {
            SmArchiveTable& archive = archives[each.name];
            archive.name = each.name;
            archive.recordingTime = at(each.recorded);
            archive.AddColumn(
                {column, {at(each.begin), at(each.begin)}, each.sequence, {at(each.end), at(each.end)}, each.sequence});
            timeline.Add(archive);
        }
        const CmTimeSlice liveRecord(at(c.liveBegin), at(c.liveBegin));
        const SmLivePlace live{{"*", liveRecord, liveRecord}, liveRecord, c.liveSequence};
        const auto walk = [&](std::string table, SmPlayDirection direction) {
            std::string order;
            while (!table.empty() && order.size() <= c.expected.size()) {
                order += table;
                const SmArchiveTable* const archive = table == "*" ? nullptr : &archives.at(table);
                table = timeline.FindNeighbourInPlayingOrder(column, archive, direction, live).name;
            }
            return order;
        };
        const std::string forward =
            walk(timeline.FindEndOfPlayingOrder(column, SmPlayDirection::Forward, live).name, SmPlayDirection::Forward);
        EXPECT_EQ(forward, c.expected);
        EXPECT_EQ(walk(c.expected.substr(c.expected.size() - 1), SmPlayDirection::Backward),
                  std::string(forward.rbegin(), forward.rend()));
    }
}

TEST_F(ArchiveTimeline, AddsTheNeighboursOfARange) {
    AddThreeWithGaps();
    std::vector<CmTimeSlice> slices;
    for (const SmArchiveTable* const archive : mTimeline.GetAll()) slices.push_back(archive->slice);
    const struct {
        const char* name;
        CmTimeSlice range;
        const char* aroundOverlap;
        const char* around;
    } cases[] = {{"InsideOne", Slice(320, 330), "b", "bc"},
                 {"BeginsInAGap", Slice(250, 330), "ab", "abc"},
                 {"EndsInAGap", Slice(150, 250), "ab", "ab"},
                 {"InAGap", Slice(220, 230), "", "ab"},
                 {"AfterTheNewestBegin", Slice(550, 900), "c", "c"}};
    for (const auto& c : cases) {
        std::string aroundOverlap, around;
        for (const SmArchiveTable* const archive : mTimeline.GetAroundOverlap(c.range)) aroundOverlap += archive->name;
        for (const CmTimeSlice& slice : CmArchiveTimeline::SelectSlicesAround(slices, c.range))
            around += mTimeline.GetOverlapping(slice).at(0)->name;
        EXPECT_EQ(aroundOverlap, c.aroundOverlap) << c.name;
        EXPECT_EQ(around, c.around) << c.name;
    }
}

TEST(GetTimeAgo, DoesNotWrapIntoTheFuture) {
    EXPECT_EQ(GetTimeAgo(NmTimeStamp::CmTimeSpan::FromMinutes(INT32_MAX)),
              CmTimeStamp(NmTimeStamp::SmStampKind::Minimum));
}

}  // namespace
