/*
 * Exercises the client against servers that run in the test process and keep their bank in a
 * temporary folder. Most tests record sequences of pictures with given times, read them back
 * through cursors and compare the slices as text such as "1000-1080". Cursors over two tables are
 * checked against cursors over each table alone, against freshly opened ones, or against fixed
 * times. Randomised tests draw everything from a generator seeded with the loop counter, and put
 * the seed into the failure text so that a case can be repeated.
 */
#include "Database/Client/ClientConnection.h"

#include <gmock/gmock.h>

#include <atomic>
#include <future>
#include <memory>
#include <optional>
#include <stdexcept>

#include "Database/Client/ClientDumpHandle.h"
#include "Database/Merge/MergeForTests.h"
#include "Database/Operations/RequestError.h"
#include "Primitives/TimeStamp/Recordings.h"
#include "Testing/Errors.h"
#include "Testing/Eventually.h"
#include "Testing/FaultyFiles.h"
#include "Testing/ManualClock.h"
#include "Testing/TemporaryFolder.h"

namespace NmDatabase {
namespace {

using namespace NmMergeTesting;
using namespace NmTesting;
using NmError::CmError;

// Gives each test a running server with one bank and a connection to it. Tests add tables with
// Record, or with Create and Write when they need the cursor to stay open, and check them with
// Read.
class CmClientTest : public testing::Test {
protected:
    CmClientTest() {
        server.Start(
            "<database_server><table_split><live_table_minimum_disk_mb>0</live_table_minimum_disk_mb></table_split>"
            "<disk_utilization><precreate_block_files>false</precreate_block_files></disk_utilization>"
            "</database_server>",
            SmMaintenance::Without);
        // Connecting throws while the server is not running, so the connection can only be made
        // after Start.
        connection.emplace(server);
        connection->AddBank({bank, "", ""});
        connection->SetStickers({});
    }

    // Also opens a table that exists already, which some tests use to go on recording. The
    // connection owns the result.
    CmClientTable* Create(const std::string& name) {
        return connection->CreateTable({name, bank, "", "", SmColumnSet::Standard});
    }
    // Adds one record to the media column. Each time becomes a picture that begins and ends at it,
    // so {9000} reads back as 9000-9000, and several times become the parts of one record.
    static void Write(CmClientTableWriteCursor& writer, const CmTimes& pictures) {
        std::vector<SmRecordData> parts;
        for (const std::int64_t time : pictures) parts.push_back({CmTimeStamp(time), CmTimeStamp(time), 0, 1, "x"});
        CmRecord record = parts.size() == 1 ? CmRecord(parts[0]) : CmRecord(parts);
        // Holds only a pointer, so `record` has to stay alive until AddRecords returns.
        const SmRecordToWrite toWrite{&record};
        const CmColumnId media = writer.GetColumnId(MediaColumnName);
        writer.AddRecords({&media, 1}, {&toWrite, 1});
    }
    // Each new write cursor begins a sequence, and moves the earlier records into an archive. `split` asks for another
    // archive after a record.
    void Record(const std::string& name, const CmTimeLine& sequences, const std::function<bool()>& split = {}) {
        CmClientTable* const table = Create(name);
        for (const CmSequence& sequence : sequences) {
            CmClientTableWriteCursor* const writer = table->OpenTableWriteCursor(SmWriteMode::Recording);
            for (const CmTimes& record : sequence) {
                Write(*writer, record);
                // The write cursor is still open here, so the next record of the same sequence
                // goes into the table that follows the new archive.
                if (split && split()) connection->CreateLocalArchive(name, "");
            }
            // Closing returns null on success, which is why a false value is expected.
            EXPECT_FALSE(table->CloseTableWriteCursor(writer));
        }
        EXPECT_FALSE(connection->CloseTable(table));
    }
    // Walks forward through one column with a new cursor and returns the slices in the order in
    // which they were met, separated by spaces.
    std::string Read(const std::list<std::string>& names, SmArchives archives = SmArchives::Include,
                     const char* column = MediaColumnName) {
        const auto cursor = connection->OpenTableReadCursor(names, archives);
        return Describe(Walk(*cursor, cursor->GetColumnId(column), After));
    }

    // Members are destroyed in reverse order: the connection goes before the server that it uses,
    // and the server before the folder with its files.
    CmSkippedSyncs syncs;
    const CmTemporaryFolder folder{"/dev/shm"};
    const std::string bank = folder / "bank";
    CmServer server;
    std::optional<CmClientConnection> connection;
};

// Does without the fixture, because its server must not be started. The outer message comes from
// the client, and the nested one tells the cause.
TEST(Client, ConnectsOnlyToARunningServer) {
    CmServer server;
    try {
        CmClientConnection connection(server);
        ADD_FAILURE();
    } catch (const CmClientConnectionError& error) {
        EXPECT_EQ(error.GetMessage() + " / " + error.GetNestedError()->GetMessage(),
                  "Error opening connection to server! / Error connecting to server. It is not running!");
    }
}

TEST_F(CmClientTest, ReadsATableWithOrWithoutItsArchives) {
    // The write cursor of the second sequence moves 1000-1080 into an archive, so the live table
    // holds only the two records from 2000 on.
    Record("Gate", {{Group(1000, 1080)}, {Group(2000, 2080), Group(2120, 2200)}});
    EXPECT_EQ(Read({"Gate"}), "1000-1080 2000-2080 2120-2200");
    // The name is in lower case on purpose: table names are found regardless of case.
    EXPECT_EQ(Read({"gate"}, SmArchives::Exclude), "2000-2080 2120-2200");

    CmClientTable* const table = connection->OpenTable("Gate");
    std::string ranges;
    for (const SmTimeRange& range : table->GetTableTimeRangesOfCommittedRecords(Slice(0, 5000)))
        ranges += Describe(range.slice) + (range.isLive ? " live" : " ");
    // The two live records show as one range, 2000-2200, although nothing was recorded between
    // 2080 and 2120.
    EXPECT_EQ(ranges, "1000-1080 2000-2200 live");
    const std::set<SmTimeRangeExt> extended = table->GetColumnTimeRangesExt(MediaColumnName);
    ASSERT_EQ(extended.size(), 2U);
    // The set is sorted by slice, so the archive comes first and the live table last.
    EXPECT_FALSE(extended.begin()->isLive);
    EXPECT_TRUE(extended.rbegin()->isLive);
}

TEST_F(CmClientTest, FailuresLeaveNothingOpen) {
    Record("Gate", {{Group(1000, 1080)}});
    // "Gate" exists and "None" does not. The overwrite at the end of the test shows that this
    // attempt did not leave "Gate" open.
    EXPECT_EQ(CodeOf<CmClientTableError>([&] { Read({"Gate", "None"}); }), CmClientTableError::Open);
    EXPECT_THROW(Read({}), CmError);
    // Three names are refused even if they are the same, whereas two spellings of one name read
    // that table once and not twice.
    EXPECT_THROW(Read({"Gate", "Gate", "Gate"}), std::logic_error);
    EXPECT_EQ(Read({"Gate", "GATE"}), "1000-1080");

    std::optional<CmClientConnection> other(server);
    CmClientTable* const table = other->OpenTable("Gate");
    // Closing a table of another connection returns null and has no effect, as the table is still
    // used below.
    EXPECT_FALSE(connection->CloseTable(table));  // It belongs to the other connection.
    CmClientTableWriteCursor* const writer = table->OpenTableWriteCursor();
    EXPECT_THROW(table->OpenTableWriteCursor(), CmClientTableWriteCursorError);
    const CmColumnId media = writer->GetColumnId(MediaColumnName);
    // One column with no records is an error, and must not pass for an empty write.
    EXPECT_EQ(CodeOf<CmClientTableWriteCursorError>([&] {
                  writer->AddRecords({&media, 1}, {});
              }),
              CmClientTableWriteCursorError::AddRecords);
    // Left open together with the writer, so that the reset of the connection below has to close
    // both.
    table->OpenTableReadCursor(SmArchives::Include);

    // Only a table that nobody has open can be overwritten.
    const auto overwrite = [&] { CmClientDumpHandle(connection->GetSession(), SmDumpAccess::Write, "Gate"); };
    EXPECT_THROW(overwrite(), CmError);
    other.reset();
    // Succeeds only if the failed reads on `connection` have released the table as well.
    EXPECT_NO_THROW(overwrite());
}

TEST_F(CmClientTest, ClosingReturnsTheErrorOfALostWrite) {
    const CmManualClock clock(SmSleeps::AdvanceTheClock);
    CmClientTable* const table = Create("Gate");
    Write(*table->OpenTableWriteCursor(SmWriteMode::Recording), Group(1000, 1080));
    // The files begin to fail only after Write has returned, so the loss can come to light no
    // earlier than at closing.
    const CmFaultyFiles files(1, CmFaultyFiles::SmFault::AllAfter);
    const std::unique_ptr<CmError> failure = connection->CloseTable(table);
    // CmClientTable::Close puts the error of the write cursor before that of the table, and the
    // caller must get this one.
    EXPECT_NE(dynamic_cast<const CmClientTableWriteCursorError*>(failure.get()), nullptr);
}

TEST_F(CmClientTest, OutlivesTheServersStop) {
    CmClientTable* const table = Create("Gate");
    CmClientTableWriteCursor* const writer = table->OpenTableWriteCursor();
    Write(*writer, Group(1000, 1080));
    server.Stop();
    // A write after the stop throws, wrapped as a cursor error. Closing returns the request error
    // itself and does not throw.
    EXPECT_THROW(Write(*writer, Group(2000, 2080)), CmClientTableWriteCursorError);
    const std::unique_ptr<CmError> failure = table->CloseTableWriteCursor(writer);
    EXPECT_NE(dynamic_cast<const CmRequestError*>(failure.get()), nullptr);

    server.StartWithDefaults(SmMaintenance::Without);
    // Destroys the old connection first, whose handles date from before the stop, and only then
    // makes the new one.
    connection.emplace(server);
    connection->AddBank({bank, "", ""});
    // The record that was accepted before the stop is there, and the refused one is not.
    EXPECT_EQ(Read({"Gate"}), "1000-1080");
}

TEST_F(CmClientTest, AnImportIsKeptOnlyIfItIsCommitted) {
    Record("Gate", {{Group(1000, 1080)}});
    ImDirectRequestHandler& session = connection->GetSession();
    // The first pass leaves the import to the destructor, which discards it. The second one
    // commits it.
    for (const bool commit : {false, true}) {
        // Closed at once, since a table that is open cannot be overwritten.
        connection->CloseTable(Create("Copy"));
        {
            const CmClientDumpHandle reader(session, SmDumpAccess::Read, "Gate");
            CmClientDumpHandle writer(session, SmDumpAccess::Write, "Copy");
            while (const auto chunk = session.GetNextChunkOfTableDump(reader.GetId()))
                session.PutNextChunkOfTableDump(writer.GetId(), *chunk);
            // In the first pass `commit` is false, so CloseWriter is not called at all. In the
            // second it must return null.
            EXPECT_FALSE(commit && writer.CloseWriter("", SmImport::Commit));
        }
        // Checked after both handles are gone. A discarded import takes the table with it, even
        // though "Copy" existed before the dump was opened.
        ASSERT_EQ(connection->TableExists("Copy", SmArchives::Include), commit);
    }
    EXPECT_EQ(Read({"Copy"}), "1000-1080");
}

TEST_F(CmClientTest, ASplitAfterTheFirstPictureLeavesItsSequenceWhole) {
    // An archive is requested after each of the three records, yet the sequence column must show
    // one slice from 1000 to 1080 and not three.
    Record("Gate", {{{1000}, {1040}, {1080}}}, [] { return true; });
    EXPECT_EQ(Read({"Gate"}, SmArchives::Include, CommitSequenceColumnName), "1000-1080");
}

// The first server writes, and the second one reads the same bank. After each change, what the
// first server reads is the expected result for the second.
TEST_F(CmClientTest, ASecondServerFollowsTheTablesOfABankThatItReads) {
    CmServer other;
    other.StartWithDefaults(SmMaintenance::Without);
    CmClientConnection reader(other);
    const auto read = [&] {
        const auto cursor = reader.OpenTableReadCursor({"Gate"}, SmArchives::Include);
        return Describe(Walk(*cursor, cursor->GetColumnId(MediaColumnName), After));
    };
    Record("Gate", {{Group(1000, 1080)}});
    reader.AddBank({.path = bank, .alternateId = {}, .password = {}, .readOnly = true});
    // Stays open through all the changes below, and stands on the first picture, which goes into
    // an archive and is finally deleted.
    const auto open = reader.OpenTableReadCursor({"Gate"}, SmArchives::Include);
    const CmColumnId media = open->GetColumnId(MediaColumnName);
    ASSERT_TRUE(open->MoveFirst(media));

    // This new write cursor moves the first recording into an archive, and then serves for all the
    // cases.
    CmClientTableWriteCursor* const writer = Create("Gate")->OpenTableWriteCursor(SmWriteMode::Recording);
    const struct {
        const char* name;
        std::function<void()> change;
    } cases[] = {
        {"Grown", [] {}},
        {"Split", [&] { connection->CreateLocalArchive("Gate", ""); }},
        {"SplitTwice",
         [&] {
             connection->CreateLocalArchive("Gate", "");
             // Gives the second split something to put into an archive. The time lies before the
             // 12000 of the previous case, so the recording also steps back in time here.
             Write(*writer, {9000});
             connection->CreateLocalArchive("Gate", "");
         }},
        {"ArchivesDeleted", [&] { connection->DeleteTable("Gate", SmSelectTables::ArchivesInSameBank); }},
    };
    std::int64_t time = 2000;
    for (const auto& each : cases) {
        SCOPED_TRACE(each.name);
        each.change();
        Write(*writer, Group(time, time + 80));
        // On a busy machine, the bank can answer too late for a reader. What is really missing stays so.
        const std::string recorded = Read({"Gate"});
        std::string played;
        // Each try opens a new cursor on the second server, until its text equals that of the
        // first.
        EXPECT_TRUE(Eventually([&] { return NmError::Attempt([&] { played = read(); }) && played == recorded; }))
            << played;
        time += 10'000;
    }
    // A cursor goes on in the table that has the name now.
    ASSERT_TRUE(open->MoveLast(media));
    // The four cases write at 2000, 12000, 22000 and 32000, and `time` ends at 42000. The last
    // picture is therefore expected at 42000 - 10000 + 80 = 32080.
    EXPECT_EQ(open->GetTimeSlice(media).GetEnd(), CmTimeStamp(time - 10'000 + 80));
}

// Eight tables grow on the first server while the second one is asked for all of them in parallel.
// A late answer is tolerated for some rounds, but one round must show every table complete.
TEST_F(CmClientTest, ASecondServerFollowsAllTablesThatAreOpenedAtOnce) {
    CmServer other;
    other.StartWithDefaults(SmMaintenance::Without);
    const std::string names[] = {"A", "B", "C", "D", "E", "F", "G", "H"};
    std::vector<CmClientTableWriteCursor*> writers;
    for (const std::string& name : names) {
        writers.push_back(Create(name)->OpenTableWriteCursor(SmWriteMode::Recording));
        Write(*writers.back(), {1000});
    }
    CmClientConnection viewer(other);
    viewer.AddBank({.path = bank, .alternateId = {}, .password = {}, .readOnly = true});
    // Keeps a cursor on each table open in the second server for as long as the rounds last.
    std::vector<std::shared_ptr<NmInterface::ImTableReadCursor>> open;
    for (const std::string& name : names) open.push_back(viewer.OpenTableReadCursor({name}, SmArchives::Include));

    // On a busy machine, the bank can answer too late for a reader, but not each time.
    constexpr int mostRounds = 10;
    std::string recorded = "1000-1000";
    bool areAllShown = false;
    // Rounds 2 to 11 at most. Round 2 adds a picture at 2000 to each table and expects "1000-1000
    // 2000-2000". As the text keeps the earlier pictures, one that stays missing fails all later
    // rounds too.
    for (int round = 2; !areAllShown && round < 2 + mostRounds; ++round) {
        for (CmClientTableWriteCursor* const writer : writers) Write(*writer, {round * 1000});
        recorded += " " + std::to_string(round * 1000) + "-" + std::to_string(round * 1000);
        std::vector<std::future<std::string>> played;
        for (const std::string& name : names)
            played.push_back(std::async(std::launch::async, [&] {
                // Each task makes its own connection, because only one thread at a time may use a
                // connection and its handles.
                CmClientConnection another(other);
                const auto cursor = another.OpenTableReadCursor({name}, SmArchives::Include);
                return Describe(Walk(*cursor, cursor->GetColumnId(MediaColumnName), After));
            }));
        areAllShown = true;
        // The operator &= does not short-circuit, so get is called on each future and all reads
        // are over before the next round writes.
        for (auto& each : played) areAllShown &= each.get() == recorded;
    }
    EXPECT_TRUE(areAllShown);
}

// Each seed makes two random tables, which must first read alone as they were written. Then a
// cursor over both is checked against the two single cursors.
TEST_F(CmClientTest, AnyTwoTablesWithArchivesReadAsOne) {
    const auto open = [&](const std::list<std::string>& names) {
        return connection->OpenTableReadCursor(names, SmArchives::Include);
    };
    for (unsigned seed = 0; seed < 100; ++seed) {
        std::mt19937 random(seed);
        const std::string first = "First" + std::to_string(seed), second = "Second" + std::to_string(seed);
        std::string description = "seed " + std::to_string(seed);
        for (const std::string& name : {first, second}) {
            const CmTimeLine sequences = MakeRandomTable(random);
            // Splits after about one record in four. The choice comes from the same generator as
            // the tables, so the seed determines the archives too.
            Record(name, sequences, [&] { return random() % 4 == 0; });
            std::vector<CmTimeSlice> recorded;
            // A record counts as one slice, from its first picture to its last.
            for (const CmSequence& sequence : sequences)
                for (const CmTimes& record : sequence) recorded.push_back(Slice(record.front(), record.back()));
            ASSERT_EQ(Read({name}), Describe(recorded));
            description +=
                "; " + Describe(recorded) + " in " + Read({name}, SmArchives::Include, CommitSequenceColumnName);
        }
        SCOPED_TRACE(description);
        CheckMergedCursor(*open({first, second}), *open({first}), *open({second}), random);
    }
}

// One table has an event each hour, the other one all of the time. Both are split each hour.
TEST_F(CmClientTest, AStepOverTwoTablesOpensFewFilesAmongAThousandArchives) {
    constexpr std::int64_t Hour = 10'000;
    CmTimeLine events;
    CmSequence always;
    for (std::int64_t hour = 1; hour <= 500; ++hour) {
        // The early events are alarms with one picture, which the other table's groups hide.
        events.push_back({Group(hour * Hour + 5000, hour * Hour + (hour <= 250 ? 5000 : 12'000))});
        // Ends 40 before the next hour: in hour 300 it runs from 3000000 to 3009960. All hours
        // form one sequence, which is split after each record when it is recorded below.
        always.push_back(Group(hour * Hour, hour * Hour + Hour - 40));
    }
    Record("Events", events);
    Record("Always", {always}, [] { return true; });

    struct SmCountedOpens : CmForwardingFiles {
        int Open(int directory, const char* path, int flags, mode_t mode) override {
            ++count;
            return CmForwardingFiles::Open(directory, path, flags, mode);
        }
        // Atomic, as files may be opened on more than one thread.
        std::atomic<int> count = 0;
    } opens;
    const struct {
        const char* column;
        std::int64_t hour;
    } cases[] = {{MediaColumnName, 50}, {MediaColumnName, 300}, {CommitSequenceColumnName, 300}};
    for (const std::list<std::string>& names : {std::list<std::string>{"Events", "Always"}, {"Always", "Events"}})
        for (const auto& [name, hour] : cases)
            for (const SmMoveMode direction : {After, Before}) {
                const auto cursor = connection->OpenTableReadCursor(names, SmArchives::Include);
                const CmColumnId column = cursor->GetColumnId(name);
                // The cursor is placed by the media column even if the step is then made in the
                // sequence column. What this move opens is not counted, as the counter is reset
                // after it.
                ASSERT_TRUE(cursor->MoveTo(cursor->GetColumnId(MediaColumnName), CmTimeStamp(hour * Hour), Nearest));
                opens.count = 0;
                (void)(direction == After ? cursor->MoveNext(column) : cursor->MovePrevious(column));
                // The result of the step does not matter here, only its cost. Going through the
                // archives one by one would open far more than 100 files.
                EXPECT_LT(opens.count, 100) << names.front() << " first, " << name << " at " << hour;
            }
}

// The recordings of a table start at unrelated times, so a later one can lie before an earlier one
// or on top of it. No record may get lost in the merged cursor unless the other table has a
// sequence at that time.
TEST_F(CmClientTest, TwoTablesWhoseClocksJumpArePlayedWhole) {
    for (unsigned seed = 0; seed < 100; ++seed) {
        std::mt19937 random(seed);
        const std::string names[] = {"First" + std::to_string(seed), "Second" + std::to_string(seed)};
        std::vector<CmTimeSlice> media[2], sequences[2];
        std::string description = "seed " + std::to_string(seed);
        for (const int table : {0, 1}) {
            CmTimeLine recordings(1 + random() % 4);
            for (CmSequence& recording : recordings) {
                // Starts between 10000 and 29500 in steps of 500, whatever the recording before it
                // did. Its records follow 1000 apart and last at most 320, so they do not overlap
                // one another.
                std::int64_t time = 10'000 + 500 * static_cast<std::int64_t>(random() % 40);
                for (unsigned records = 1 + random() % 8; records != 0; --records, time += 1000)
                    recording.push_back(Group(time, time + 80 * static_cast<std::int64_t>(random() % 5)));
            }
            Record(names[table], recordings);
            const auto cursor = connection->OpenTableReadCursor({names[table]}, SmArchives::Include);
            media[table] = Walk(*cursor, cursor->GetColumnId(MediaColumnName), After);
            sequences[table] = Walk(*cursor, cursor->GetColumnId(CommitSequenceColumnName), After);
            description += "; " + Describe(media[table]) + " in " + Describe(sequences[table]);
        }
        SCOPED_TRACE(description);
        const auto merged = connection->OpenTableReadCursor({names[0], names[1]}, SmArchives::Include);
        const CmColumnId column = merged->GetColumnId(MediaColumnName);
        const std::vector<CmTimeSlice> walk = Walk(*merged, column, After);
        // Both directions must agree on the records and on their order.
        ASSERT_EQ(Describe(Walk(*merged, column, Before)), Describe(walk));
        for (const int table : {0, 1}) {
            // The sequences of the other table: 1 - table turns 0 into 1 and 1 into 0.
            const std::vector<CmTimeSlice>& others = sequences[1 - table];
            for (const CmTimeSlice& record : media[table]) {
                // Where the other table has a sequence, the merge may show that one instead, so
                // such a record is not required.
                if (std::any_of(others.begin(), others.end(), [&](const auto& s) { return s.Overlaps(record); }))
                    continue;
                // Counts are compared, and not mere presence, since a jump of the clock can put
                // the same slice into a table twice.
                ASSERT_EQ(std::count(walk.begin(), walk.end(), record),
                          std::count(media[table].begin(), media[table].end(), record))
                    << Describe(record) << " in " << Describe(walk);
                // A move to the record's begin need not find this very record, but what it finds
                // must be no further away than LongestRecordInterval on either side.
                ASSERT_TRUE(merged->MoveTo(column, record.GetBegin(), Nearest));
                const CmTimeSlice found = merged->GetTimeSlice(column);
                ASSERT_LE(found.GetBegin(), record.GetBegin() + NmTimeStamp::LongestRecordInterval) << Describe(record);
                ASSERT_GE(found.GetEnd() + NmTimeStamp::LongestRecordInterval, record.GetBegin()) << Describe(record);
            }
        }
    }
}

// A table without records must not change how the other one is read, in either order of the names,
// even if the clock was set back between the recordings.
TEST_F(CmClientTest, ATableKeepsItsOrderBesideAnotherOne) {
    Create("Quiet");
    for (unsigned seed = 0; seed < 100; ++seed) {
        std::mt19937 random(seed);
        CmTimeLine recordings(1 + random() % 5);
        std::int64_t time = 100'000;
        for (CmSequence& recording : recordings) {
            for (unsigned records = 1 + random() % 4; records != 0; --records, time += 400)
                recording.push_back(Group(time, time + 80));
            // Shifts the time by -3000 to +2900. After four records from 100000 on, the time is
            // 101600, and the largest step back leads to 98600, before the first of them. The cast
            // comes before the subtraction because the random number is unsigned, and a negative
            // result would wrap around.
            time += 100 * (static_cast<std::int64_t>(random() % 60) - 30);  // The clock is set.
        }
        const std::string name = "Gate" + std::to_string(seed);
        Record(name, recordings);
        const std::string alone = Read({name});
        ASSERT_EQ(Read({name, "Quiet"}), alone) << "seed " << seed;
        ASSERT_EQ(Read({"Quiet", name}), alone) << "seed " << seed;
    }
}

TEST_F(CmClientTest, ACursorOverTwoTablesKeepsThePlaceOfADeletedRecording) {
    // The recording at 20000 was made first and is in an archive, while the later one at 10000 is
    // in the live table. The first position is thus 20000: the order of recording counts, and not
    // the time.
    Record("Gate", {{Group(20'000, 20'080)}, {Group(10'000, 10'080)}});
    Create("Yard");
    const std::list<std::string> names = {"Gate", "Yard"};
    const auto cursor = connection->OpenTableReadCursor(names, SmArchives::Include);
    const CmColumnId column = cursor->GetColumnId(MediaColumnName);
    ASSERT_TRUE(cursor->MoveFirst(column));
    ASSERT_EQ(cursor->GetTimeSlice(column), Slice(20'000, 20'080));
    // Keeps the place itself, so that a cursor opened after the deletion can begin there.
    const SmRecordedSpan place{.start = cursor->GetPlace()};
    // The list includes the archives under their own names. Deleting all but the two tables
    // removes the recording on which the cursor stands.
    for (const std::string& table : connection->GetSession().ListTableNames(bank, SmArchives::Include))
        if (table != "Gate" && table != "Yard") connection->DeleteTable(table, SmSelectTables::Table);

    const auto successor = connection->OpenTableReadCursor(names, SmArchives::Include, SmMissingTables::Refuse, place);
    // The old cursor and the one opened at its place must behave alike: nothing comes before, and
    // the recording at 10000 comes next although its time is earlier.
    for (const auto& each : {cursor, successor}) {
        EXPECT_FALSE(each->MovePrevious(each->GetColumnId(MediaColumnName)));
        ASSERT_TRUE(each->MoveNext(column));
        EXPECT_EQ(each->GetTimeSlice(column), Slice(10'000, 10'080));
    }
}

TEST_F(CmClientTest, ACursorOverTwoTablesLeavesADeletedRecordingForTheNextOne) {
    // The first two recordings interleave in time, so that the next picture by time and the next
    // recording lead to different places.
    Record("Gate", {{{10'000}, {11'000}, {12'000}}, {{10'500}, {11'500}}, {{20'000}}});
    Create("Yard");
    const auto cursor = connection->OpenTableReadCursor({"Gate", "Yard"}, SmArchives::Include);
    const CmColumnId column = cursor->GetColumnId(MediaColumnName);
    // The cursor now stands on 11000, in the middle of the first recording.
    ASSERT_TRUE(cursor->MoveFirst(column) && cursor->MoveNext(column));
    for (const std::string& table : connection->GetSession().ListTableNames(bank, SmArchives::Include))
        if (Read({table}, SmArchives::Exclude).starts_with("10000-"))
            connection->DeleteTable(table, SmSelectTables::Table);
    ASSERT_TRUE(cursor->MoveNext(column));
    // The rest of the deleted recording is skipped and the next one starts from its beginning, at
    // 10500. Going on by time from 11000 would give 11500 and miss a picture.
    EXPECT_EQ(cursor->GetTimeSlice(column), Slice(10'500, 10'500));
}

// The cursor `early` stays open while recordings are added to either table. After each one it must
// agree with `late`, which is opened afresh and so serves as the reference.
TEST_F(CmClientTest, ACursorOverTwoTablesFindsWhatIsRecordedWhileItIsOpen) {
    for (unsigned seed = 0; seed < 50; ++seed) {
        std::mt19937 random(seed);
        const std::list<std::string> names = {"First" + std::to_string(seed), "Second" + std::to_string(seed)};
        for (const std::string& name : names) Record(name, {{Group(10'000, 10'080)}});
        const auto early = connection->OpenTableReadCursor(names, SmArchives::Include);
        const CmColumnId column = early->GetColumnId(MediaColumnName);
        std::string description = "seed " + std::to_string(seed);
        for (int recording = 0; recording < 5; ++recording) {
            const std::string& name = random() % 2 == 0 ? names.front() : names.back();
            // Between 10000 and 55000 in steps of 5000, so a recording can precede, repeat or
            // follow the times of those already there.
            const std::int64_t time = 10'000 + 5000 * static_cast<std::int64_t>(random() % 10);
            Record(name, {{Group(time, time + 80), Group(time + 1000, time + 1080)}});
            description += "; " + name + " " + std::to_string(time);
            SCOPED_TRACE(description);
            const auto late = connection->OpenTableReadCursor(names, SmArchives::Include);
            // The moves below use one column id for both cursors, which is right only if the ids
            // are equal.
            ASSERT_EQ(late->GetColumnId(MediaColumnName), column);
            for (const SmMoveMode mode : {Nearest, AtOrBefore, AtOrAfter}) {
                ASSERT_TRUE(early->MoveTo(column, CmTimeStamp(time), mode));
                ASSERT_TRUE(late->MoveTo(column, CmTimeStamp(time), mode));
                ASSERT_EQ(early->GetTimeSlice(column), late->GetTimeSlice(column));
            }
            // Single moves could agree by chance, so all records are compared too, in both
            // directions.
            for (const SmMoveMode direction : {After, Before})
                ASSERT_EQ(Describe(Walk(*early, column, direction)), Describe(Walk(*late, column, direction)));
        }
    }
}

}  // namespace
}  // namespace NmDatabase
