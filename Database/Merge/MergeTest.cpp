/*
 * Checks that two tables read through a merging cursor look like one time line, and that archives
 * are divided into runs and played in the right order. The tables are CmMemoryCursor objects built
 * from lists of times, with switches that make them fail or lose records. SmPair puts a
 * CmMergeTableReadCursor over two of them, and the tests compare walks in both directions with a
 * written list, or check random tables against copies. The tests of runs go one level up: they
 * call FindMergedRuns directly, or give a CmMergedRunsReadCursor its tables and cursors through
 * callbacks.
 */
#include <gtest/gtest.h>

#include <memory>
#include <optional>
#include <random>

#include "Database/Merge/MergeForTests.h"
#include "Database/Merge/MergeTableReadCursor.h"
#include "Database/Merge/MergedRuns.h"
#include "Database/Merge/MergedRunsReadCursor.h"
#include "Database/Operations/ClientErrors.h"
#include "MediaProcessing/GenericByteData/GenericByteDataSinglePacket.h"
#include "Testing/Clips.h"
#include "Testing/ManualClock.h"

namespace NmDatabase {
namespace {

using namespace NmMergeTesting;

// How a table holds its groups of pictures.
struct SmGroups {
    // Counts only records of pictures: with metadata between them, a group of 2 takes up 4 records
    // of the table.
    std::size_t records = 1;    // A group consists of so many.
    bool haveMetadata = false;  // Every other record is metadata instead of pictures.
    bool areNamed = true;       // Each picture names its key frame.
};

// A table in memory. Its columns share one position, so a move along the sequences also changes
// which media record is read. slices[Media] and mRecords run in parallel, because Read uses one
// index for both.
class CmMemoryCursor : public ImTableReadCursor {
public:
    // The ids double as indexes into slices and StandardColumns. Motion has no slices, so it can
    // be looked up but neither moved along nor read.
    static constexpr CmColumnId Media = 0, Sequence = 1, Motion = 2;

    explicit CmMemoryCursor(const CmTimeLine& table, const SmGroups& groups = {}) {
        for (const CmSequence& sequence : table) {
            slices[Sequence].push_back(Slice(sequence.front().front(), sequence.back().back()));
            std::int64_t keyTime = 0;
            for (std::size_t i = 0; i < sequence.size(); ++i) {
                const CmTimes& record = sequence[i];
                slices[Media].push_back(Slice(record.front(), record.back()));
                const std::size_t step = groups.haveMetadata ? 2 : 1;
                // Groups are counted from the start of their sequence, so none reaches over a gap.
                // With two records to a group and metadata, the step is 2: groups start at records
                // 0, 4 and 8, and the odd records hold metadata.
                if (i % (step * groups.records) == 0) keyTime = record.front();
                NmTesting::CmClip& packets = mRecords.emplace_back();
                for (const std::int64_t time : record) {
                    if (i % step != 0) {
                        packets.push_back(NmTesting::MakeMetadataPacket("x", time));
                        continue;
                    }
                    packets.push_back(
                        NmTesting::MakeVideoPacket(NmMediaProcessing::SmVideoCodec::H264, Payload, time, keyTime));
                    if (groups.areNamed) continue;
                    // The time of the key frame is cleared in the packet's own bytes, so the
                    // picture no longer tells where its group starts.
                    auto& bytes = packets.back().bytes;
                    NmMediaProcessing::CmGenericVideoStreamDataPacket(bytes.data(), bytes.size()).SetBeginTimeStamp({});
                }
            }
        }
    }
    bool IsContinued(std::size_t record) const { return !mRecords[record].front().keyFrame; }

    CmTimeStamp GetCurrentTimeStamp() const override { return mCurrent; }
    CmColumnId GetColumnId(const std::string& name) const override {
        return name == MediaColumnName ? Media : name == CommitSequenceColumnName ? Sequence : Motion;
    }
    bool MoveFirst(CmColumnId column) override { return MoveTo(column, CmTimeStamp(), AtOrAfter); }
    // Finds the last record only while no time is above 1'000'000. The long tables of the test
    // that counts moves end at 999'960.
    bool MoveLast(CmColumnId column) override { return MoveTo(column, CmTimeStamp(1'000'000), AtOrBefore); }
    bool MovePrevious(CmColumnId column) override { return MoveTo(column, mCurrent, Before); }
    bool MoveNext(CmColumnId column) override { return MoveTo(column, mCurrent, After); }
    bool MoveTo(CmColumnId column, CmTimeStamp time, SmMoveMode mode) override {
        if (failsToMove) NM_THROW(NmError::CmError, "The disk has failed.");
        ++moves;
        const auto found = Select(slices[column], time, mode);
        // A search without a result leaves the position as it was. MovePrevious and MoveNext
        // search from the begin that is stored here.
        if (found) mCurrent = slices[column][*found].GetBegin();
        return found.has_value();
    }
    CmTimeSlice GetTimeSlice(CmColumnId column) override {
        // After a move along the other column the position need not lie in a slice of this one, so
        // the nearest slice is taken.
        const auto found = Select(slices[column], mCurrent, Nearest);
        if (!found) NM_THROW(NmError::CmError, "The column is empty.");
        return slices[column][*found];
    }
    std::uint32_t GetNumberOfSubRecords(CmColumnId) override { return 0; }
    void GetRecords(std::span<const CmColumnId> columns, std::span<SmRecordRequest> requests) override {
        if (isDamaged) NM_THROW(CmBlockError, "The record is damaged.", CmBlockError::GetRecord);
        for (std::size_t i = 0; i < columns.size(); ++i) Read(columns[i], requests[i]);
    }
    SmColumnKind GetColumnType(CmColumnId column) const override { return StandardColumns[column].kind; }
    void GetColumnNamesOfType(SmColumnKind kind, std::list<std::string>& names) const override {
        names.emplace_back(kind == SmColumnKind::Master ? MediaColumnName : CommitSequenceColumnName);
    }

    // Leaves the sequences as they are, as the thinning of archives does.
    void RemoveSomeRecords(std::mt19937& random) {
        // Goes backwards, so that erasing a record does not shift those still to be visited. Both
        // lists lose the same index and stay parallel.
        for (std::size_t i = mRecords.size(); i-- > 0;) {
            if (random() % 2 == 0) continue;
            mRecords.erase(mRecords.begin() + static_cast<std::ptrdiff_t>(i));
            slices[Media].erase(slices[Media].begin() + static_cast<std::ptrdiff_t>(i));
        }
    }

    // Public, so that a test can add media slices that no sequence covers.
    std::vector<CmTimeSlice> slices[2];
    bool hasSubRecords = true;
    // GetRecords then succeeds without a record or neighbours, whereas isDamaged makes it throw.
    bool losesRecords = false;
    bool isDamaged = false;
    bool failsToMove = false;
    int moves = 0;

private:
    void Read(CmColumnId column, SmRecordRequest& request) {
        const std::vector<CmTimeSlice>& all = slices[column];
        const auto at = Select(all, mCurrent, AtOrBefore);
        // In a gap the search finds the slice before the position, which does not contain it. The
        // request then gets no record, and the neighbours it asked for are empty.
        const bool found = at && all[*at].Contains(mCurrent) && !losesRecords;
        if (request.previousSlice) *request.previousSlice = found && *at > 0 ? all[*at - 1] : CmTimeSlice();
        if (request.nextSlice) *request.nextSlice = found && *at + 1 < all.size() ? all[*at + 1] : CmTimeSlice();
        request.record.reset();
        if (!found) return;
        const auto describe = [](const NmTesting::SmClipPacket& packet, const CmTimeSlice& slice) {
            return SmRecordData{slice.GetBegin(), slice.GetEnd(), 0, packet.bytes.size(), packet.bytes.data()};
        };
        if (column == Sequence) {
            request.record =
                std::make_unique<CmRecord>(SmRecordData{all[*at].GetBegin(), all[*at].GetEnd(), 0, 1, "x"});
        } else if (!hasSubRecords || mRecords[*at].size() == 1) {
            // Hands out the data of the first packet under the slice of the whole record. Without
            // sub-records, a reader cannot see the times of the other pictures.
            request.record = std::make_unique<CmRecord>(describe(mRecords[*at].front(), all[*at]));
        } else {
            std::vector<SmRecordData> parts;
            for (const auto& packet : mRecords[*at]) parts.push_back(describe(packet, Slice(packet.time, packet.time)));
            request.record = std::make_unique<CmRecord>(parts);
        }
    }

    static constexpr std::uint8_t Payload[] = {7};

    std::vector<NmTesting::CmClip> mRecords;
    CmTimeStamp mCurrent;
};

struct SmPair {
    SmPair(const CmTimeLine& a, const CmTimeLine& b, const SmGroups& groups = {})
        : first(a, groups), second(b, groups) {}

    CmMemoryCursor first, second;
    // Holds the addresses of the two tables, so a pair must not be copied or moved. It is declared
    // after the tables and before the ids, because members are initialized in that order and the
    // ids are asked of it.
    CmMergeTableReadCursor merged{{&first, &second}};
    const CmColumnId media = merged.GetColumnId(MediaColumnName);
    const CmColumnId sequence = merged.GetColumnId(CommitSequenceColumnName);
};

TEST(MergeCursor, ServesEachStretchFromTheRightTable) {
    // In the fourth case the second table's group 1300-1460 outlasts the first table's sequence,
    // which ends at 1360, and so wins from 1300 on. The first table's last group then ends with
    // its last picture before that, at 1280, and so does its sequence. In the case before it,
    // 1160-1320 lies within the sequence 1000-1560 and is hidden completely.
    const struct {
        const char* name;
        CmTimeLine first, second;
        const char *media, *sequences;
    } cases[] = {
        {"BothEmpty", {}, {}, "", ""},
        {"SecondFillsAGap",
         {{Group(1000, 1160)}, {Group(2000, 2160)}},
         {{Group(1400, 1560)}},
         "1000-1160 1400-1560 2000-2160",
         "1000-1160 1400-1560 2000-2160"},
        {"FirstSequenceHidesSecondTable",
         {{Group(1000, 1160), Group(1200, 1360), Group(1400, 1560)}},
         {{Group(1160, 1320)}},
         "1000-1160 1200-1360 1400-1560",
         "1000-1560"},
        {"GroupThatOutlastsTheSequenceCutsIt",
         {{Group(1000, 1160), Group(1200, 1360)}},
         {{Group(1300, 1460)}},
         "1000-1160 1200-1280 1300-1460",
         "1000-1280 1300-1460"},
        {"FirstSequenceCutsSecondTablesGroup",
         {{Group(1100, 1260)}},
         {{Group(1000, 1160)}},
         "1000-1080 1100-1260",
         "1000-1080 1100-1260"},
        {"EqualSinglePictures",
         {{{1000}, {1040}}},
         {{{1000}, {1040}, {1080}}},
         "1000-1000 1040-1040 1080-1080",
         "1000-1040 1080-1080"},
        {"LongerGroupAtTheSameBegin", {{Group(1000, 1080)}}, {{Group(1000, 1160)}}, "1000-1160", "1000-1160"},
        {"HiddenAlarmsDivideTheSecondSequence",
         {{{1100}}, {{1300}}, {{1340}}},
         {{Group(1000, 1160), Group(1200, 1240), Group(1280, 1440), Group(1480, 1520)}},
         "1000-1160 1200-1240 1280-1440 1480-1520",
         "1000-1240 1280-1520"},
        {"SecondSequenceHiddenByTwoOthers",
         {{Group(1000, 1040)}, {Group(1080, 1160)}},
         {{{1000}, {1040}, {1080}}},
         "1000-1040 1080-1160",
         "1000-1040 1080-1160"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        SmPair pair(c.first, c.second);
        // Both directions have the same expected text, so a place where the tables change must not
        // depend on the side it is reached from.
        for (const SmMoveMode direction : {After, Before}) {
            EXPECT_EQ(Describe(Walk(pair.merged, pair.media, direction)), c.media);
            EXPECT_EQ(Describe(Walk(pair.merged, pair.sequence, direction)), c.sequences);
        }
    }
}

TEST(MergeCursor, AnyTwoTablesReadAsOne) {
    for (unsigned seed = 0; seed < 3000; ++seed) {
        std::mt19937 random(seed);
        const CmTimeLine first = MakeRandomTable(random), second = MakeRandomTable(random);
        SmPair pair(first, second);
        for (CmMemoryCursor* const table : {&pair.first, &pair.second}) {
            // The seed also picks the variant: 0 has sub-records and thinned tables, 1 has
            // neither, 2 only sub-records, 3 only thinned tables, and so on.
            table->hasSubRecords = seed % 2 == 0;
            if (seed % 3 == 0) table->RemoveSomeRecords(random);
        }
        SCOPED_TRACE("first " + Describe(pair.first.slices[0]) + " in " + Describe(pair.first.slices[1]) + ", second " +
                     Describe(pair.second.slices[0]) + " in " + Describe(pair.second.slices[1]));
        // Copied after the tables have got their final records. The check can move the copies
        // freely, whereas the merged cursor relies on nobody else moving the originals.
        CmMemoryCursor firstAlone = pair.first, secondAlone = pair.second;
        ASSERT_NO_FATAL_FAILURE(CheckMergedCursor(pair.merged, firstAlone, secondAlone, random));
    }
}

// The search for the place where the tables change reads records.
TEST(MergeCursor, MovesOverDamagedRecords) {
    const CmSequence always = {Group(1000, 1160), Group(1200, 1360), Group(1400, 1560), Group(1600, 1760)};
    // With two records to a group, the second table has key frames at 1000 and 1400. The first
    // table cuts the record at 1200 to 1239, because no picture times can be read, and hides the
    // one at 1400. The record at 1600 belongs to that hidden group but is still expected, as its
    // link to the key frame cannot be read either.
    SmPair pair({{Group(1240, 1480)}}, {always}, {2});
    pair.first.isDamaged = pair.second.isDamaged = true;
    for (const SmMoveMode direction : {After, Before})
        EXPECT_EQ(Describe(Walk(pair.merged, pair.media, direction)), "1000-1160 1200-1239 1240-1480 1600-1760");
}

// Otherwise its pictures would be lost, or decoded with the key frame of the other table.
TEST(MergeCursor, ServesGroupsThatAreSeveralRecordsFromTheirKeyFrame) {
    for (unsigned seed = 0; seed < 3000; ++seed) {
        std::mt19937 random(seed);
        const CmTimeLine first = MakeRandomTable(random), second = MakeRandomTable(random);
        // The values in braces are evaluated from left to right, so a seed gives the same groups
        // with every compiler.
        SmPair pair(first, second, {1 + random() % 4, random() % 2 == 0, random() % 2 == 0});
        SCOPED_TRACE("seed " + std::to_string(seed) + ", first " + Describe(pair.first.slices[0]) + " in " +
                     Describe(pair.first.slices[1]) + ", second " + Describe(pair.second.slices[0]) + " in " +
                     Describe(pair.second.slices[1]));
        CmMemoryCursor firstAlone = pair.first, secondAlone = pair.second;
        ASSERT_NO_FATAL_FAILURE(CheckMergedCursor(pair.merged, firstAlone, secondAlone, random));
        std::pair<std::size_t, std::size_t> last;
        for (bool found = pair.merged.MoveFirst(pair.media); found; found = pair.merged.MoveNext(pair.media)) {
            const std::size_t table = pair.merged.GetPlace().liveTable;
            const CmMemoryCursor& own = table == 0 ? pair.first : pair.second;
            // The merged slice can be shorter than the table's own record, so the record is looked
            // up by its begin.
            const CmTimeStamp begin = pair.merged.GetTimeSlice(pair.media).GetBegin();
            const std::size_t record = Select(own.slices[CmMemoryCursor::Media], begin, AtOrBefore).value();
            // A record that continues a group may only come directly after the record before it in
            // the same table. In a group of records 4, 5 and 6, serving 6 right after a record of
            // the other table would fail here.
            ASSERT_TRUE(!own.IsContinued(record) || last == std::pair(table, record - 1)) << Describe({begin, begin});
            last = {table, record};
        }
    }
}

TEST(MergeCursor, AnEventIsPlayedWhileItIsRecorded) {
    NmTesting::CmManualClock clock;
    CmSequence event, always = {Group(1000, 1960)};
    for (std::int64_t time = 2000; time < 4000; time += 200) {
        event.push_back(Group(time, time + 160));
        always.push_back(Group(time + 20, time + 180));
        // At time 2000 the event ends at 2160 and the other table at 2180. At 3000 the event still
        // counts as going on and is played. At 62'000 it is over, and the table that outlasts it
        // by 20 wins.
        for (const auto& [now, table] : {std::pair(time + 1000, 0U), std::pair(time + 60'000, 1U)}) {
            clock.SetWallTime(CmTimeStamp(now));
            // A group of 100 is longer than any sequence here, so each sequence has a single key
            // frame, at its start. The pair is made anew because the tables have grown and the
            // merged cursor keeps its CmPrecedence from the first move.
            SmPair pair({event}, {always}, {100});
            ASSERT_TRUE(pair.merged.MoveTo(pair.media, CmTimeStamp(time), AtOrBefore));
            EXPECT_EQ(pair.merged.GetPlace().liveTable, table) << time << " at " << now;
        }
    }
}

// Each move of a table's cursor can open an archive.
TEST(MergeCursor, TheNextSequenceCostsTheSameAmongAnyNumberOfHiddenAlarms) {
    CmTimeLine alarms;
    CmSequence always;
    for (std::int64_t time = 0; time < 1'000'000; time += 1000) {
        // Each alarm is a sequence of its own in the middle of a group, such as 500 in 0-960, so
        // no alarm is ever served.
        alarms.push_back({{time + 500}});
        always.push_back(Group(time, time + 960));
    }
    for (const bool alarmsFirst : {false, true})
        for (const SmMoveMode direction : {After, Before}) {
            SmPair pair(alarmsFirst ? alarms : CmTimeLine{always}, alarmsFirst ? CmTimeLine{always} : alarms);
            ASSERT_TRUE(pair.merged.MoveTo(pair.media, CmTimeStamp(500'000), Nearest));
            // Finding the start position is not part of the cost.
            pair.first.moves = pair.second.moves = 0;
            // Alarms with precedence divide the other table's sequence although they are hidden,
            // so there is another sequence on either side. When the long sequence has precedence
            // it stays whole, and there is none.
            EXPECT_EQ(pair.merged.MoveTo(pair.sequence, CmTimeStamp(500'000), direction), alarmsFirst);
            // About 500 alarms lie on each side of the start, so a search that visited them one by
            // one would exceed this.
            EXPECT_LT(pair.first.moves + pair.second.moves, 100);
        }
}

TEST(MergeCursor, PicturesThatWaitForAnEventHideNothing) {
    const CmTimeLine second = {{{1000}, {1040}, {1080}, {1120}, {1160}}};
    for (const CmTimeLine& first : {CmTimeLine{{{1000}, {1040}, {1080}}}, CmTimeLine()}) {
        SmPair pair(first, second);
        // These pictures lie outside the sequences of the first table, of which the only one ends
        // at 1080 and the empty table has none. The second table's pictures at the same times must
        // appear, each once.
        for (const int time : {1120, 1160}) pair.first.slices[CmMemoryCursor::Media].push_back(Slice(time, time));
        for (const SmMoveMode direction : {After, Before})
            EXPECT_EQ(Describe(Walk(pair.merged, pair.media, direction)),
                      "1000-1000 1040-1040 1080-1080 1120-1120 1160-1160");
    }
}

// A table plays last what was recorded last, even if its clock had been set back.
TEST(MergeCursor, GoesByTimeInWhateverOrderATableIsPlayed) {
    struct SmReversed : CmMemoryCursor {
        using CmMemoryCursor::CmMemoryCursor;
        // Lands on 5000, the latest time. A merged cursor that took this for the earliest record
        // would miss 1000.
        bool MoveFirst(CmColumnId column) override { return CmMemoryCursor::MoveLast(column); }
        bool MoveLast(CmColumnId column) override { return CmMemoryCursor::MoveFirst(column); }
    };
    SmReversed first(CmTimeLine{{{1000}}, {{5000}}});
    CmMemoryCursor second(CmTimeLine{{{3000}}});
    CmMergeTableReadCursor merged{{&first, &second}};
    for (const SmMoveMode direction : {After, Before})
        EXPECT_EQ(Describe(Walk(merged, merged.GetColumnId(MediaColumnName), direction)),
                  "1000-1000 3000-3000 5000-5000");
}

TEST(MergeCursor, TakesTheLaterTableAtEqualDistance) {
    SmPair pair({{Group(1000, 1080)}}, {{Group(1200, 1280)}});
    // 1140 is 60 after the end of the first group and 60 before the begin of the second.
    ASSERT_TRUE(pair.merged.MoveTo(pair.media, CmTimeStamp(1140), Nearest));
    EXPECT_EQ(pair.merged.GetTimeSlice(pair.media), Slice(1200, 1280));
}

TEST(MergeCursor, DeliversARecordWithoutSubRecordsWholeWithItsEndCut) {
    SmPair pair({{Group(1100, 1260)}}, {{Group(1000, 1160)}});
    pair.second.hasSubRecords = false;
    ASSERT_TRUE(pair.merged.MoveFirst(pair.media));
    SmRecordRequest request;
    pair.merged.GetRecords({&pair.media, 1}, {&request, 1});
    // The first table takes over at 1100. With sub-records the slice would end with the picture at
    // 1080, but here no picture times are known, so it ends just before 1100.
    EXPECT_EQ(request.record->GetTimeSlice(), Slice(1000, 1099));
    EXPECT_GT(request.record->GetDataSize(), 0u);
}

// Otherwise the older archives would be played twice, first those of one camera and then those of the other one.
TEST(MergedRuns, WhatWasRecordedBeforeAClockWasSetBackStaysTogether) {
    const auto record = [](const std::vector<CmTimeSlice>& tables) {  // The last one is live.
        std::vector<SmRecordedTable> recorded;
        for (const CmTimeSlice& table : tables) recorded.push_back({table.GetEnd(), table, table.GetEnd()});
        return recorded;
    };
    // The table 280-600 begins before the one ahead of it ends at 290, so it cannot follow in the
    // same run. It counts as played from 290, which is after the table that begins at 200 and
    // before the one at 400. The first run therefore gets the tables up to 190, 390 and 290, and
    // the second run both live tables.
    const std::vector<SmRecordedTable> always = record({Slice(0, 190), Slice(200, 390), Slice(400, 590)}),
                                       corrected = record({Slice(0, 290), Slice(280, 600)});
    for (const bool isFirst : {true, false}) {
        const auto runs =
            FindMergedRuns({isFirst ? always : corrected, isFirst ? corrected : always}, CmTimeStamp(600));
        ASSERT_EQ(runs.size(), 2u);
        EXPECT_EQ(runs[0].recorded[isFirst ? 0 : 1].only, (std::set{CmTimeStamp(190), CmTimeStamp(390)}));
        EXPECT_EQ(runs[0].recorded[isFirst ? 1 : 0].only, std::set{CmTimeStamp(290)});
    }
}

// Without the live table, these are in the order of recording.
struct SmOrderedTable {
    std::int64_t recordingPlace, time;  // It holds a single picture.
};
using CmOrderedTables = std::vector<SmOrderedTable>;

// Holds only those tables whose recording place lies in the span of one run. It keeps a reference
// to the full list, which must outlive it.
class CmOrderedCursor final : public CmMemoryCursor {
public:
    CmOrderedCursor(const CmOrderedTables& tables, const SmRecordedSpan& span)
        : CmMemoryCursor(MakeTimeLine(tables, span)), mTables(tables) {}

    NmInterface::SmCursorPlace GetPlace() const override {
        const CmTimeStamp time = GetCurrentTimeStamp();
        // The time alone identifies the table, so no two tables of a list may hold the same time.
        for (const SmOrderedTable& table : mTables)
            if (time == CmTimeStamp(table.time)) return {time, CmTimeStamp(table.recordingPlace), {}};
        return {time, {}, {}};
    }

private:
    // Static, with the list as a parameter, because it runs before the base class and mTables are
    // constructed.
    static CmTimeLine MakeTimeLine(const CmOrderedTables& tables, const SmRecordedSpan& span) {
        CmTimeLine timeLine;
        for (const SmOrderedTable& table : tables)
            if (span.Contains(CmTimeStamp(table.recordingPlace))) timeLine.push_back({{table.time}});
        // The list is in order of recording, but Read takes neighbours by index, so the slices
        // have to ascend in time.
        std::ranges::sort(timeLine);
        return timeLine;
    }

    const CmOrderedTables& mTables;
};

// While a disk is away, another one can get tables of the same places, or a live table that is older than its archives.
TEST(MergedRuns, PlayEveryTableOnceWhateverItsPlace) {
    // In the first case the two tables of place 2 are joined to 2000-6000, and the picture of the
    // other camera at 4000 falls between them. Those of place 3 are joined to 1010-7000, which
    // begins before 6000 and so starts a second run, with the live table at its end.
    const struct {
        const char* name;
        CmOrderedTables tables;
        const char* played;
    } cases[] = {
        {"ArchivesOfOnePlace",
         {{1, 1000}, {2, 2000}, {2, 6000}, {3, 1010}, {3, 7000}, {4, 8000}},
         "1000-1000 2000-2000 4000-4000 6000-6000 1010-1010 7000-7000 8000-8000"},
        {"LiveTableAsOldAsAnArchive",
         {{1, 1000}, {2, 2000}, {3, 1010}, {2, 8000}},
         "1000-1000 1010-1010 2000-2000 4000-4000 8000-8000"},
        {"LiveTableOlderThanAnArchive",
         {{1, 1000}, {3, 2000}, {4, 1010}, {2, 8000}},
         "1000-1000 2000-2000 1010-1010 4000-4000 8000-8000"},
    };
    struct SmRun {
        CmOrderedCursor first, second;
        CmMergeTableReadCursor merged{{&first, &second}};
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        const auto describe = [](const CmOrderedTables& tables) {
            std::vector<SmRecordedTable> recorded;
            for (const SmOrderedTable& table : tables) {
                const CmTimeStamp time(table.time);
                recorded.push_back({CmTimeStamp(table.recordingPlace), {time, time}, time});
            }
            return recorded;
        };
        const CmOrderedTables other = {{1, 4000}};
        CmMergedRunsReadCursor cursor(
            [&](CmTimeStamp) {
                return CmMergedRunsReadCursor::CmTables{describe(c.tables), describe(other)};
            },
            [&](const std::vector<SmRecordedSpan>& spans) {
                // The merged cursor points at its neighbours in SmRun, so the run is built in
                // place and never moved. The cursor that is handed out shares ownership of the
                // whole run, which keeps the tables alive with it.
                const std::shared_ptr<SmRun> run(new SmRun{{c.tables, spans[0]}, {other, spans[1]}});
                return CmMergedRunsReadCursor::CmCursor(run, &run->merged);
            },
            {});
        const CmColumnId media = cursor.GetColumnId(MediaColumnName);
        for (const SmMoveMode direction : {After, Before})
            EXPECT_EQ(Describe(Walk(cursor, media, direction)), c.played);
    }
}

// Empty if the call succeeds. An exception of another type passes through and fails the test.
template <class Call>
std::optional<std::uint32_t> GetErrorCode(const Call& call) {
    try {
        call();
    } catch (const CmClientTableReadCursorError& error) {
        return error.GetErrorCode();
    }
    return std::nullopt;
}

TEST(MergeCursor, FailsWithTheCodeOfTheOperation) {
    using CmCursorError = CmClientTableReadCursorError;
    SmPair pair({{Group(1000, 1080)}}, {});
    EXPECT_EQ(GetErrorCode([&] { pair.merged.GetColumnId(MotionColumnName); }), CmCursorError::GetColumnId);
    // This and the next two calls need a cursor without a position, so they come before the first
    // successful move. MoveNext has to throw here, although the table has a record.
    EXPECT_EQ(GetErrorCode([&] { pair.merged.GetCurrentTimeStamp(); }), CmCursorError::GetCurrentTimeStamp);
    EXPECT_EQ(GetErrorCode([&] { pair.merged.MoveNext(pair.media); }), CmCursorError::MoveNext);
    EXPECT_EQ(GetErrorCode([&] { pair.merged.GetRecords({}, {}); }), CmCursorError::GetRecords);
    ASSERT_TRUE(pair.merged.MoveFirst(pair.media));
    // Merged ids are given on demand and the pair has asked for two columns, so 2 is unknown.
    EXPECT_EQ(GetErrorCode([&] { pair.merged.GetTimeSlice(2); }), CmCursorError::GetTimeSlice);
    // Set after the move, so that the cursor has a position and only the reading of the record
    // goes wrong.
    pair.first.losesRecords = true;
    EXPECT_EQ(GetErrorCode([&] { pair.merged.GetNumberOfSubRecords(pair.media); }),
              CmCursorError::GetNumberOfSubRecords);
}

TEST(MergeCursor, DoesNotTakeAFailingTableForAnEmptyOne) {
    SmPair pair({{Group(1000, 1080)}}, {{Group(1200, 1280)}});
    ASSERT_TRUE(pair.merged.MoveLast(pair.media));
    // Set once the cursor stands in the second table. If the failure passed for an empty table,
    // MoveNext would return false as at the regular end.
    pair.first.failsToMove = true;
    EXPECT_EQ(GetErrorCode([&] { pair.merged.MoveNext(pair.media); }), CmClientTableReadCursorError::MoveNext);
}

TEST(MergeCursor, RefusesOtherColumnsThanMediaAndSequences) {
    SmPair pair({}, {});
    EXPECT_THROW(pair.merged.GetColumnId(MotionColumnName), CmClientTableReadCursorError);
}

}  // namespace
}  // namespace NmDatabase
