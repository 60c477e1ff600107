// The order in which archives are played, and the searches by time. Registration, stickers and buffering need real
// tables and are tested through the engine.
#include "Database/ArchiveMap/ArchiveTimeline.h"

#include <gtest/gtest.h>

#include <deque>
#include <map>
#include <random>
#include <set>

#include "Database/ArchiveMap/DatabaseArchives.h"

using namespace NmDatabase;
using NmTimeStamp::CmTimeSlice;
using NmTimeStamp::CmTimeStamp;

namespace {

CmTimeStamp At(std::int64_t milliseconds) { return CmTimeStamp(milliseconds); }
CmTimeSlice Slice(std::int64_t begin, std::int64_t end) { return {At(begin), At(end)}; }
// The set sorts the names and drops duplicates, so a test need not know in which order the tables
// are found. The live table's "*" sorts before the letters.
std::string NamesOf(const std::vector<SmPlayedTable>& tables) {
    std::set<std::string> names;
    for (const SmPlayedTable& each : tables) names.insert(each.name);
    std::string text;
    for (const std::string& name : names) text += name;
    return text;
}

class ArchiveTimeline : public testing::Test {
protected:
    // Each archive is recorded after those that were added before it.
    SmArchiveTable& Add(const std::string& name, CmTimeSlice first, CmTimeSlice last, std::uint64_t firstMetaData = 0,
                        std::uint64_t lastMetaData = 0) {
        SmArchiveTable& archive = mArchives.emplace_back();
        archive.name = name;
        archive.recordingPlace = At(static_cast<std::int64_t>(mArchives.size()));
        // The column gives the archive its slice, by which the timeline sorts, so it has to be
        // added first.
        archive.AddColumn({"c", first, firstMetaData, last, lastMetaData});
        mTimeline.Add(archive);
        return archive;
    }
    // They are added out of order, so that the timeline has to insert before and between archives
    // as well as at the end.
    void AddThreeWithGaps() {
        Add("c", Slice(500, 510), Slice(590, 600));
        Add("a", Slice(100, 110), Slice(190, 200));
        Add("b", Slice(300, 310), Slice(390, 400));
    }
    // The live table's name is "*".
    const CmColumnTimeline& Browse(CmTimeSlice first = {}, CmTimeSlice last = {}, std::uint64_t metaData = 0) {
        // The live table's recording place is far behind those of the archives, which count up
        // from 1. With the default arguments it holds no records. Its column is "C" but that of
        // the archives is "c", so the match must ignore case.
        return mTimeline.Browse({.isState = true,
                                 .recorded = SmRecordedSpan(),
                                 .liveTable = "*",
                                 .liveRecordingPlace = At(1'000'000'000),
                                 .liveSlice = first.Unite(last),
                                 .live = {"C", first, metaData, last}});
    }

    // A deque, because the timeline keeps pointers to the archives and emplace_back must not move
    // them. Removed archives stay here too, so the recording places go on rising.
    std::deque<SmArchiveTable> mArchives;
    CmArchiveTimeline mTimeline;
};

// Each table has two records here, so the expected one is known.
TEST_F(ArchiveTimeline, FindsTheTableOfTheNearestRecordAlsoWhereTheyOverlap) {
    // The fixed seed makes a failure repeatable.
    std::mt19937 random(1);
    for (int round = 0; round < 300; ++round) {
        // Two rounds add and the third removes, so there is always something to remove, and 100 of
        // the 200 archives are left at the end.
        if (round % 3 == 2) {
            mTimeline.Remove(*mTimeline.GetAll()[random() % mTimeline.GetAll().size()]);
        } else {
            // The first record lasts from a to b and the last one from c to d. The short spans
            // make equal starts and overlaps common. No record ends after 982, so some probes lie
            // behind all of them.
            const std::int64_t a = random() % 900, b = a + random() % 3, c = b + random() % 80, d = c + random() % 3;
            Add(std::to_string(round), Slice(a, b), Slice(c, d));
        }
        for (int probe = 0; probe < 30; ++probe) {
            const CmTimeStamp time = At(random() % 1000);
            // The first probe is a single instant, the last one is 29 ms long.
            const CmTimeSlice range(time, time + NmTimeStamp::CmTimeSpan::FromMilliseconds(probe));
            CmArchiveTimeline::CmArchives overlapping;
            std::optional<CmTimeStamp> before, after;  // The nearest begins.
            // Keeps the latest begin before the time and the earliest one after it. A begin
            // exactly at the time counts for neither.
            const auto note = [&](CmTimeStamp begin, auto& nearestBefore, auto& nearestAfter) {
                if (begin < time) nearestBefore = std::max(nearestBefore.value_or(begin), begin);
                if (begin > time) nearestAfter = std::min(nearestAfter.value_or(begin), begin);
            };
            // The expected results come from a plain walk over all archives, without any
            // bisection.
            for (SmArchiveTable* const archive : mTimeline.GetAll()) {
                if (archive->slice.Overlaps(range)) overlapping.push_back(archive);
                note(archive->columns[0].first.GetBegin(), before, after);
                note(archive->columns[0].last.GetBegin(), before, after);
            }
            ASSERT_EQ(mTimeline.GetOverlapping(range), overlapping);
            std::optional<CmTimeStamp> foundBefore, foundAfter;
            // Just the nearest begins are compared, not the tables, because several tables can
            // share a begin and more may be returned than needed.
            for (const SmPlayedTable& each : Browse().FindTablesAt(time, std::nullopt)) {
                note(each.first.GetBegin(), foundBefore, foundAfter);
                note(each.last.GetBegin(), foundBefore, foundAfter);
            }
            ASSERT_EQ(foundBefore, before);
            ASSERT_EQ(foundAfter, after);
        }
    }
}

TEST_F(ArchiveTimeline, LooksAtFewTables) {
    AddThreeWithGaps();
    // The archives cover 100 to 200, 300 to 400 and 500 to 600, and the live table 700 to 810. In
    // the gap at 249 the nearest records are in a and b; at 9000, behind everything, c is the only
    // archive still wanted.
    for (const auto& [time, expected] :
         {std::pair(0, "*a"), {150, "*ab"}, {249, "*ab"}, {350, "*abc"}, {649, "*c"}, {9000, "*c"}})
        EXPECT_EQ(NamesOf(Browse(Slice(700, 710), Slice(800, 810)).FindTablesAt(At(time), std::nullopt)), expected);
}

TEST_F(ArchiveTimeline, TreatsThePiecesOfASplitRecordAsOne) {
    // Pieces belong together if they touch and have equal meta data. Record 7 is cut into the end
    // of a, all of b and the beginning of c, so it lasts from 50 to 250. Record 8 begins in c at
    // 280 and ends in the live table at 320.
    Add("a", Slice(0, 10), Slice(50, 100), 1, 7);
    Add("b", Slice(100, 200), Slice(100, 200), 7, 7);
    Add("c", Slice(200, 250), Slice(280, 300), 7, 8);
    // The index after the last archive stands for the live table.
    const auto getPlace = [&](std::size_t table) {
        return table == mArchives.size() ? mTimeline.GetPlaceOfLive().number
                                         : mTimeline.GetPlace(mArchives[table]).number;
    };
    const auto join = [&](std::size_t table, CmTimeSlice piece, std::int64_t liveBegin = 300) {
        // Browsing comes first, because getPlace answers for the column that was browsed last.
        const CmColumnTimeline& column = Browse(Slice(liveBegin, 320), Slice(350, 360), 8);
        const SmWholeRecord whole = column.FindWholeRecord(getPlace(table), piece);
        return whole.begin.name + testing::PrintToString(whole.slice);
    };
    const auto expect = [](const std::string& name, CmTimeSlice slice) { return name + testing::PrintToString(slice); };
    EXPECT_EQ(join(0, Slice(0, 10)), expect("a", Slice(0, 10)));
    // This and the next two start from different pieces of record 7 and must find the same whole.
    EXPECT_EQ(join(0, Slice(50, 100)), expect("a", Slice(50, 250)));
    EXPECT_EQ(join(1, Slice(100, 200)), expect("a", Slice(50, 250)));
    EXPECT_EQ(join(2, Slice(200, 250)), expect("a", Slice(50, 250)));
    EXPECT_EQ(join(2, Slice(280, 300)), expect("c", Slice(280, 320)));
    EXPECT_EQ(join(3, Slice(300, 320)), expect("c", Slice(280, 320)));
    EXPECT_EQ(join(2, Slice(280, 300), 301), expect("c", Slice(280, 300))) << "A gap ends the record.";

    // Now the live table holds a single piece, the rest of record 8, as both its first and its
    // last record.
    const CmColumnTimeline& column = Browse(Slice(300, 320), Slice(300, 320), 8);
    EXPECT_EQ(column.FindNeighbour(getPlace(0), SmPlayDirection::Forward).name, "c")
        << "The next record is the second one there.";
    EXPECT_TRUE(column.FindNeighbour(getPlace(0), SmPlayDirection::Forward).continues);
    EXPECT_EQ(column.FindNeighbour(getPlace(2), SmPlayDirection::Forward).name, "")
        << "The live table has only the rest.";
    // b is passed over in this direction too, as it has only the middle of record 7.
    EXPECT_EQ(column.FindNeighbour(getPlace(2), SmPlayDirection::Backward).name, "a");
    // Without a place the search starts at the end. The live table begins no record of its own, so
    // c is the last one.
    EXPECT_EQ(column.FindNeighbour(CmColumnTimeline::NoPlace, SmPlayDirection::Backward).name, "c");
}

struct SmRecorded {
    std::string name;
    int begin, end;  // In minutes.
};
// Places and times are both turned into time stamps by the same function, so the numbers of the
// archives, from 1 up, can be compared with the two last fields. The default of 100 is later than
// all of them.
struct SmOrderCase {
    const char* name;
    std::vector<SmRecorded> archives;  // In the order in which they were recorded.
    std::optional<int> liveBegin;      // Nothing if the live table is empty.
    std::string expected;
    int liveRecordingPlace = 100;
    int searchedAt = 100;  // The number of the archive that was live then.
};

TEST(PlayingOrder, PlaysWholeRecordingsInTheOrderOfTheirBeginAndTheLiveOneLast) {
    // In ClockWasSetBackBeforeAllOthers, b ends at 70 where the live table begins, so it belongs
    // to the live recording and plays after a, although it begins at 10. GapWasFilledLater shows
    // that an overlap of one minute, 19 against 20, does not part two archives. In
    // ClocksWereSetBackSinceTheSearch, b was live at place 2, so it stays behind a, and c and d
    // follow as recorded; with place 3 in the next case, b had been sorted before a already.
    const SmOrderCase cases[] = {
        {"ClockWasSetBackTwice", {{"a", 0, 60}, {"b", 20, 80}}, 10, "ab*"},
        {"ClockWasSetBackBeforeAllOthers", {{"a", 50, 90}, {"b", 10, 70}}, 70, "ab*"},
        {"CameraBeginsInThePastAfterAPowerCut", {{"a", 0, 10}, {"b", -9999, -9980}, {"c", 11, 20}}, 30, "bac*"},
        {"ClockWasAheadForAWhile", {{"a", 0, 10}, {"b", 9990, 9999}, {"c", 20, 30}}, 30, "abc*"},
        {"AnHourWasRecordedTwice", {{"a", 0, 60}, {"b", 60, 120}, {"c", 60, 120}, {"d", 120, 180}}, 200, "abcd*"},
        {"GapWasFilledLater", {{"a", 0, 20}, {"b", 60, 80}, {"c", 19, 40}, {"d", 40, 61}}, 95, "acdb*"},
        {"GapIsBeingFilled", {{"a", 0, 20}, {"b", 60, 80}, {"c", 20, 40}}, 40, "abc*"},
        {"TwoWereHandedOver", {{"a", 0, 60}, {"b", 10, 20}, {"c", 20, 30}}, 60, "bca*", 1},
        {"ClockWasSetBackBeforeASplit", {{"a", 50, 90}, {"b", 10, 70}}, {}, "ab"},
        {"OneWasHandedOverToAQuietCamera", {{"a", 0, 20}, {"b", 60, 80}}, {}, "ab", 1},
        {"ClocksWereSetBackSinceTheSearch",
         {{"a", 50, 90}, {"b", 10, 30}, {"c", 60, 70}, {"d", 0, 5}},
         40,
         "abcd*",
         100,
         2},
        {"ClockWasSetBackBeforeTheSearch", {{"a", 50, 90}, {"b", 10, 30}, {"c", 95, 99}}, 110, "bac*", 100, 3},
        {"OneOfTwoCopies", {{"a", 0, 10}, {"b", 10, 20}, {"b'", 10, 20}, {"c", 20, 30}}, 30, "abc*"},
    };
    for (const SmOrderCase& c : cases) {
        SCOPED_TRACE(c.name);
        CmArchiveTimeline timeline;
        // A map never moves its elements, so the timeline's pointers stay valid while more are
        // added.
        std::map<std::string, SmArchiveTable> archives;
        const auto at = [](int minutes) { return At(std::int64_t{minutes} * 60'000); };
        int place = 0;
        for (const SmRecorded& each : c.archives) {
            SmArchiveTable& archive = archives[each.name];
            archive.name = each.name;
            // A name with a prime takes the place of the archive before it. So b and b' both have
            // place 2, with equal times, and only the greater size puts b first.
            archive.recordingPlace = at(each.name.ends_with("'") ? place : ++place);
            archive.size = each.name.size() == 1 ? 2 : 1;  // The copy has been thinned.
            archive.AddColumn({"c", {at(each.begin), at(each.begin)}, 0, {at(each.end), at(each.end)}});
            timeline.Add(archive);
        }
        // The live table has one instant as its only record, or an invalid slice if it is empty.
        const CmTimeSlice live = c.liveBegin ? CmTimeSlice(at(*c.liveBegin), at(*c.liveBegin)) : CmTimeSlice();
        const CmColumnTimeline& column = timeline.Browse({.recorded = SmRecordedSpan(),
                                                          .searchedAt = at(c.searchedAt),
                                                          .liveTable = "*",
                                                          .liveRecordingPlace = at(c.liveRecordingPlace),
                                                          .liveSlice = live,
                                                          .live = {"c", live, 0, live}});
        const auto walk = [&](SmPlayDirection direction) {
            std::string order;
            std::size_t place = CmColumnTimeline::NoPlace;
            // The limit lets a walk that goes in circles fail the comparison instead of running
            // forever.
            for (std::string table; order.size() <= c.expected.size(); order += table) {
                table = column.FindNeighbour(place, direction).name;
                if (table.empty()) break;
                place = table == "*" ? timeline.GetPlaceOfLive().number : timeline.GetPlace(archives.at(table)).number;
            }
            return order;
        };
        EXPECT_EQ(walk(SmPlayDirection::Forward), c.expected);
        EXPECT_EQ(walk(SmPlayDirection::Backward), std::string(c.expected.rbegin(), c.expected.rend()));
        EXPECT_EQ(column.FindNeighbour(timeline.GetPlaceOfLive().number, SmPlayDirection::Forward).name, "");
        // A cursor that stands in the copy must go on from the position of the original.
        if (archives.contains("b'")) {
            EXPECT_EQ(archives.at("b'").place.number, archives.at("b").place.number);
        }
    }
}

TEST(GoBack, DoesNotWrapIntoTheFuture) {
    // This many minutes are more than 4,000 years. GetOldestKeptTime relies on GoBack as well: a
    // result that wrapped into the future would make new buffered records count as outdated.
    EXPECT_EQ(GoBack(NmTimeStamp::CmTimeSpan::FromMinutes(INT32_MAX)), CmTimeStamp(NmTimeStamp::SmStampKind::Minimum));
}

}  // namespace
