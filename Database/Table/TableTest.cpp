/*
 * Tests CmTable against real folders, with a clock that the tests set by hand. The fixture opens a
 * camera table, writers add time slices to it, and readers walk a column and return the slices to
 * compare. Faults come from damaged files or from replacements for the file layer, and the space
 * that the bank has counted is compared with what is measured on disk. Tests of buffering and
 * signing run once with the buffer on disk and once in memory.
 */
#include "Database/Table/Table.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <atomic>
#include <filesystem>
#include <functional>
#include <thread>

#include "Database/Errors/CodedErrors.h"
#include "Database/Signing/Signature.h"
#include "Database/Table/TableForTests.h"
#include "Testing/Errors.h"
#include "Testing/FaultyFiles.h"
#include "Testing/HeapUse.h"
#include "Testing/ManualClock.h"

using namespace NmDatabase;
using namespace NmTesting;
using NmError::CmError;
using NmTimeStamp::CmTimeSlice;
using NmTimeStamp::CmTimeSpan;
using NmTimeStamp::CmTimeStamp;
using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::ThrowsMessage;
namespace fs = std::filesystem;

namespace {

// The bank and the helpers that create tables come from CmTestTables. The table is declared after
// the clock and the skipped syncs, so it is destroyed while both still exist. Numbers given to At
// and Slice are milliseconds.
class Table : public testing::Test, public CmTestTables {
protected:
    Table() {
        clock.SetWallTime(At(0));
        table->Open();
    }

    void Write(const CmSlices& slices, const std::string& column = MediaColumnName) {
        CmTestWriter writer(*table);
        writer.AddAll(slices, column);
        writer.Close();
    }
    CmSlices Walk(const std::string& column = MediaColumnName) { return CmTestReader(*table).Walk(column); }
    // Simulates a restart. The old table must be gone before the bank is reopened. Events of the
    // reopening are discarded, so a test sees just those of its next step, and the table comes
    // back closed.
    void Reload(SmBankAccess access = SmBankAccess::ReadWrite) {
        table.reset();
        table = Wrap(bank.Reopen(access).tables.at(0).tableBank);
        bank.events.Take();
    }

    // What a power cut leaves of a small column that was being written.
    void CrashWithBadSector(CmBadSectors& disk, const std::string& column) const {
        const std::string folder = table->GetPath() + "/" + column;
        // Without these indexes the records have to be recovered from the block file, whose first
        // 4096 bytes cannot be read either. Close the table before calling this.
        for (const char* const index : {"/pindex.idx", "/cindex.idx", "/sindex0.idx"}) fs::remove(folder + index);
        disk.Damage(folder + "/block0.blk", 0, 4096);
    }

    CmManualClock clock{SmSleeps::AdvanceTheClock};
    CmSkippedSyncs skippedSyncs;
    std::unique_ptr<CmTable> table = CreateCamera("Camera");
};

// --- Life cycle and columns ---

TEST_F(Table, ClosesWhenItsOpensAndCursorsAreGone) {
    EXPECT_EQ(CodeOf<CmTableError>([&] { table->NeedsRepair(); }), CmTableError::NotClosed);
    {
        CmTestWriter writer(*table);
        const CmTestReader reader(*table);
        // The writer and the reader still hold the table open, so this gives up the fixture's open
        // without closing anything. The surplus call after it must not take away a cursor's hold.
        table->Close();
        table->Close();  // One too many.
        writer.Add(Slice(0, 40));
        EXPECT_THAT(reader.Walk(), ElementsAre(Slice(0, 40)));
        table->RefreshColumnRecordCache();
    }
    EXPECT_FALSE(table->IsOpen());
    EXPECT_THAT(table->GetColumnNames(), IsEmpty());
    EXPECT_EQ(CountOpenFilesIn(bank.GetPath()), 0);
    EXPECT_FALSE(table->NeedsRepair());
    // The summary is still available although the closed table no longer lists its columns.
    EXPECT_EQ(table->GetColumnSummaries().at(MediaColumnName).firstRecord, Slice(0, 40));
    EXPECT_EQ(bank->GetUsedSpace(), bank.MeasureUsedSpace());
}

TEST_F(Table, CreatesAndDeletesColumns) {
    // The name of the media column in capitals. Lookups ignore case: deleting by this spelling
    // below removes the folder that MediaColumnName names.
    const std::string upperCase = "7EA9B53B-749E-420B-891B-43B238F6144E";
    const auto codeOf = [](const std::function<void()>& work) { return CodeOf<CmTableColumnError>(work); };
    EXPECT_EQ(table->GetColumnType(upperCase), SmColumnKind::Master);
    EXPECT_EQ(codeOf([&] { table->CreateTableColumnExclusively(upperCase); }), CmTableColumnError::AlreadyExists);
    // This name would lead out of the table's folder, so it must be refused.
    EXPECT_EQ(codeOf([&] { table->CreateAndOpenTableColumn("../other"); }), CmTableColumnError::Open);
    EXPECT_EQ(codeOf([&] { table->OpenTableColumn(MotionLevelGridColumnName); }), CmTableColumnError::MissingOrInUse);
    {
        // A read cursor blocks changes to the set of columns. Both deletion and creation fail
        // while it exists.
        const CmTestReader reader(*table);
        EXPECT_EQ(codeOf([&] { table->DeleteTableColumn(MotionColumnName); }), CmTableColumnError::MissingOrInUse);
        EXPECT_EQ(codeOf([&] { table->CreateTableColumns({MotionLevelGridColumnName}); }),
                  CmTableColumnError::MissingOrInUse);
    }

    Write(Frames(0, 100, 50));
    // An open column does not prevent its deletion. The holder keeps a valid object that is no
    // longer active.
    const CmScopedColumn held(*table, table->OpenTableColumn(MediaColumnName));
    table->DeleteTableColumn(upperCase);
    EXPECT_FALSE(fs::exists(bank / "Camera/" + MediaColumnName));
    EXPECT_FALSE(held->IsActive());
    EXPECT_FALSE(table->HasTableColumns({MediaColumnName, MotionColumnName}));

    // The motion column still exists and is skipped, where CreateTableColumnExclusively would
    // throw. The media column comes back empty, so the table's range below is just the new record.
    table->CreateMissingTableColumns({MediaColumnName, MotionColumnName});
    Write({Slice(200, 300)});
    EXPECT_EQ(table->GetTimeSlice(), Slice(200, 300));
    EXPECT_EQ(bank->GetUsedSpace(), bank.MeasureUsedSpace());
}

TEST_F(Table, MendsACommitSequenceThatDoesNotCoverTheRecords) {
    {
        // Writing through the column's own cursor goes past the table, so the commit sequence does
        // not learn of this record.
        const CmScopedColumn media(*table, table->OpenTableColumn(MediaColumnName));
        CmRecord record({At(0), At(40), 0, 1, "x"});
        CmScopedWriteCursor(*media)->AddRecord(record);
    }
    Reload(SmBankAccess::ReadOnly);
    {
        // A read-only bank can report the mismatch but not mend it. The record still plays, and
        // the refused dump writer must leave its block file in place.
        table->Open();
        EXPECT_THAT(Walk(), ElementsAre(Slice(0, 40)));
        table->Close();
        EXPECT_THAT(bank.events.TakeIds(), ElementsAre(SmEventId::CommitSequenceOutOfSync));
        EXPECT_EQ(CodeOf<CmTableError>([&] { table->OpenDumpWriter(); }), CmTableError::OpenDumpWriter);
        EXPECT_TRUE(fs::exists(bank / "Camera/" + MediaColumnName + "/block0.blk"));
    }
    // With write access, opening extends the commit sequence over the record from 0 to 40.
    Reload();
    table->Open();
    EXPECT_THAT(bank.events.TakeIds(), Contains(SmEventId::ExpandingCommitSequenceSucceeded));
    EXPECT_THAT(Walk(CommitSequenceColumnName), ElementsAre(Slice(0, 40)));
}

TEST_F(Table, IsPlayedAfterACrashIfTheDiskCannotReadItsCommitSequence) {
    Write(Frames(0, 100, 10));
    table->Close();
    CmBadSectors disk;
    CrashWithBadSector(disk, CommitSequenceColumnName);
    table->Open();
    EXPECT_EQ(Walk(), Frames(0, 100, 10));
    // The ten frames of the media column yield one sequence from 0 to 100 in place of the one that
    // was lost.
    EXPECT_THAT(Walk(CommitSequenceColumnName), ElementsAre(Slice(0, 100)));
}

TEST_F(Table, IsPlayedWithoutAColumnUntilTheDiskCanReadIt) {
    const std::string column = MotionLevelGridColumnName;
    const auto refresh = [&] {
        SmRepairInfo repairInfo;
        table->RefreshColumnBanks(repairInfo);
    };
    table->CreateTableColumns({column});
    Write(Frames(0, 20, 10), column);
    table->Close();
    CmBadSectors disk;
    CrashWithBadSector(disk, column);
    table->GetTableBank()->FindColumnBank(column)->ClearTimeSlice();  // The next start knows nothing of the records.
    EXPECT_THROW(refresh(), CmError);  // A table of which nothing can be read is not an empty one.
    disk.Heal();
    table->Open();
    // Gives the table a second column with records, so that the next crash leaves something that
    // can be read.
    Write(Frames(0, 100, 10));
    table->Close();

    CrashWithBadSector(disk, column);
    // Unlike the first time, this succeeds, because the media column is intact. The bank is marked
    // as damaged, and the bad column plays as empty until the disk heals.
    refresh();
    EXPECT_TRUE(table->GetTableBank()->IsDamaged());
    table->Open();
    EXPECT_EQ(Walk(), Frames(0, 100, 10));
    EXPECT_THAT(Walk(column), IsEmpty());
    table->Close();
    disk.Heal();
    table->Open();
    // The unreadable column was not replaced by an empty one in the meantime, so its two frames
    // return.
    EXPECT_EQ(Walk(column), Frames(0, 20, 10));
    EXPECT_EQ(table->GetColumnSummaries().at(column).lastRecord, Slice(10, 20));
}

// The archives of a camera are found by these records.
TEST_F(Table, IsDescribedByTheRecordsThatARepairHasLeft) {
    Write({Slice(0, 10), Slice(20, 30), Slice(40, 50), Slice(60, 70)});
    // Fills the cache with the outer records 0 to 10 and 60 to 70. Both are destroyed below, so a
    // summary that still came from this cache would be wrong.
    table->RefreshColumnRecordCache();
    table->Close();
    const std::string folder = table->GetPath() + "/" + MediaColumnName;
    for (const char* const index : {"/pindex.idx", "/cindex.idx", "/sindex0.idx"}) fs::remove(folder + index);
    std::string bytes = ReadText(folder + "/block0.blk");
    // The file holds four records of equal size, so a quarter of it is one record. Zeroing the
    // first and the last quarter leaves 20 to 30 and 40 to 50 for the repair to find.
    const auto record = static_cast<std::ptrdiff_t>(bytes.size() / 4);
    std::fill_n(bytes.begin(), record, 0);
    std::fill(bytes.end() - record, bytes.end(), 0);
    WriteText(folder + "/block0.blk", bytes);
    table->Open();
    EXPECT_THAT(Walk(), ElementsAre(Slice(20, 30), Slice(40, 50)));
    const SmFirstAndLastRecord outer = table->GetColumnSummaries().at(MediaColumnName);
    EXPECT_EQ(outer.firstRecord, Slice(20, 30));
    EXPECT_EQ(outer.lastRecord, Slice(40, 50));
}

TEST_F(Table, IsPlayedWithoutItsSignaturesAndWaitsForThemOnlyOnce) {
    table->EnableSigning();
    Write(Frames(0, 100, 10));
    table->Close();
    CmBadSectors disk;
    CrashWithBadSector(disk, SignatureColumnName);
    // An earlier attempt has repaired the other columns, and the next start knows nothing of their records.
    for (CmColumnBank* const column : table->GetTableBank()->GetColumnBanks()) column->ClearTimeSlice();
    // This first attempt may spend time waiting for the bad sector. The opening below must not
    // wait for it again.
    SmRepairInfo repairInfo;
    table->RefreshColumnBanks(repairInfo);
    const CmTimeStamp before(NmTimeStamp::SmStampKind::Now);
    table->Open();
    // Sleeps advance the fixture's clock, so waiting shows up as elapsed time although the test
    // itself does not wait.
    EXPECT_LT(CmTimeStamp(NmTimeStamp::SmStampKind::Now) - before, CmTimeSpan::FromSeconds(2));
    EXPECT_EQ(Walk(), Frames(0, 100, 10));
}

TEST_F(Table, OutlivesItsFolderOnceItIsDeactivated) {
    CmTestWriter writer(*table);
    writer.AddAll(Frames(0, 100, 10));
    const CmTestReader reader(*table);
    // Looked up while the table is active, so that it is MoveFirst that fails below and not the
    // lookup.
    const CmColumnId media = reader.Id();
    table->ReleaseAndDeactivate();
    // The writer and the reader still exist here. They must fail with their own errors, and the
    // table must answer as an empty one, without touching the folder.
    bank->RemoveTableBank("Camera");

    EXPECT_EQ(CodeOf<CmTableError>([&] { writer.Add(Slice(100, 110)); }), CmTableError::NotActive);
    EXPECT_EQ(CodeOf<CmTableReadCursorError>([&] { reader->MoveFirst(media); }), CmTableReadCursorError::MoveFirst);
    EXPECT_THROW(CmTestReader{*table}, CmTableReadCursorError);
    EXPECT_FALSE(table->HasData());
    EXPECT_FALSE(table->HasFatalError());
    EXPECT_THAT(table->GetColumnSummaries(), IsEmpty());
}

TEST_F(Table, ABrokenTableIsNeitherOldNorRepairedOnceItIsDeactivated) {
    SmTableConfigurationUpdate update;
    update.monitorLiveTableForOldData = true;
    table->ApplyConfiguration(update);
    CmTestWriter writer(*table);
    // The wall time is 0, so a record that ended at -10 is already too old when no age is allowed.
    writer.Add(Slice(-20, -10));
    ASSERT_TRUE(table->HasOldData({}));
    {
        // Files fail from the first operation on, which leaves the table with a fatal error.
        const CmFaultyFiles files(1, CmFaultyFiles::SmFault::AllAfter);
        EXPECT_THROW(writer.Add(Slice(-10, -5)), CmTableWriteCursorError);
    }
    ASSERT_TRUE(table->HasFatalError());
    // The record is as old as before, but a table with a fatal error is not reported as old.
    EXPECT_FALSE(table->HasOldData({}));

    // This destroys the column banks, which a repair would use.
    table->ReleaseAndDeactivate();
    bank->RemoveTableBank("Camera");
    // Discards earlier events, so that the last check proves that the refused opening has not
    // begun a repair.
    bank.events.Take();
    EXPECT_EQ(CodeOf<CmTableColumnError>([&] { table->OpenTableColumn(MediaColumnName); }), CmTableColumnError::Open);
    EXPECT_THAT(bank.events.Take(), IsEmpty());
}

// --- Cursors ---

TEST_F(Table, ReadsAllColumnsAtOneTime) {
    CmTestWriter writer(*table);
    writer.AddAll(Frames(0, 200, 40));
    writer.SetMotion(50, true);
    writer.SetMotion(120, false);
    const CmTestReader reader(*table);
    EXPECT_EQ(reader.Get(), nullptr);

    const CmColumnId ids[] = {reader.Id(), reader.Id(MotionColumnName), reader.Id(CommitSequenceColumnName)};
    CmTimeSlice previous, next;
    // The first request also asks for the neighbours of the record. The other two ask for the
    // record alone.
    SmRecordRequest requests[] = {{nullptr, &previous, &next}, {}, {}};
    // At 130 the cursor lies within the frame from 120 to 160 and moves to its beginning. The
    // neighbours are therefore 80 to 120 and 160 to 200.
    ASSERT_TRUE(reader->MoveTo(ids[0], At(130), SmMoveMode::Nearest));
    reader->GetRecords(ids, requests);
    EXPECT_EQ(reader->GetCurrentTimeStamp(), At(120));
    EXPECT_TRUE(HasItsPayload(*requests[0].record));
    EXPECT_EQ(previous, Slice(80, 120));
    EXPECT_EQ(next, Slice(160, 200));
    EXPECT_EQ(requests[1].record->GetTimeSlice(), Slice(50, 120));  // A record includes its end.
    EXPECT_EQ(requests[2].record->GetTimeSlice(), Slice(0, 200));   // A running sequence lasts as long as the table.

    // The step leads to the last frame, 160 to 200, so the second one fails and leaves the
    // position alone. Motion ended at 120, which is why its request returns no record there.
    ASSERT_TRUE(reader->MoveNext(ids[0]));
    EXPECT_FALSE(reader->MoveNext(ids[0]));
    reader->GetRecords(ids, requests);
    EXPECT_EQ(requests[0].record->GetTimeSlice(), Slice(160, 200));
    EXPECT_FALSE(next.IsValid());
    EXPECT_EQ(requests[1].record, nullptr);

    const auto codeOf = [](const std::function<void()>& work) { return CodeOf<CmTableReadCursorError>(work); };
    // Three ids with two requests: the lengths must match.
    EXPECT_EQ(codeOf([&] { reader->GetRecords(ids, {requests, 2}); }), CmTableReadCursorError::GetRecords);
    EXPECT_EQ(codeOf([&] { reader->MoveNext(4); }), CmTableReadCursorError::GetColumnId);
    EXPECT_EQ(codeOf([&] { reader.Id("other"); }), CmTableReadCursorError::GetColumnId);
}

TEST_F(Table, StepsCorrectlyFromAPositionWithoutARecord) {
    CmTestWriter writer(*table);
    writer.AddAll(Frames(0, 200, 40));
    writer.SetMotion(50, true);
    writer.SetMotion(60, false);
    const CmTestReader reader(*table);

    // The cursor stands at 0, but motion does not begin until 50. The motion column has no record
    // here, and its next one is the nearest, which a step must not skip.
    ASSERT_TRUE(reader->MoveFirst(reader.Id()));
    EXPECT_EQ(table->GetSignatureColumnName(), SignatureColumnName);
    EXPECT_EQ(reader.Get(SignatureColumnName), nullptr);
    EXPECT_FALSE(reader->MoveNext(reader.Id(SignatureColumnName))) << "an empty column";
    EXPECT_EQ(reader.Get(MotionColumnName), nullptr);
    ASSERT_TRUE(reader->MoveNext(reader.Id(MotionColumnName))) << "the nearest record lay ahead";
    EXPECT_EQ(reader->GetCurrentTimeStamp(), At(50));

    // The step in the motion column has moved the whole cursor to 50, so the media record is the
    // one from 40 to 80.
    EXPECT_EQ(reader->GetTimeSlice(reader.Id()), Slice(40, 80));
    // Removes the frame under the cursor and the one after it. The next step lands on 120, the
    // first frame left, and not on 80.
    table->RemoveRecordsBefore(At(120));
    ASSERT_TRUE(reader->MoveNext(reader.Id())) << "the current record was removed";
    EXPECT_EQ(reader->GetCurrentTimeStamp(), At(120));
}

TEST_F(Table, SharesOneWriteCursorAndRefusesABadBatchAsAWhole) {
    CmTestWriter first(*table), second(*table);
    // Both writers share one handle, yet closing the first must leave it valid for the second.
    EXPECT_EQ(first.GetHandle(), second.GetHandle());
    first.Close();

    CmRecord record({At(0), At(40), 0, 1, "x"});
    const std::string names[] = {MediaColumnName, "other"};
    const SmRecordToWrite records[] = {{&record}, {&record}};
    EXPECT_THROW(table->AddRecords(nullptr, {names, 1}, {records, 1}), NmError::CmIntegrityError);
    // With a count of 1 there are two records for one name. With 2, the second name is unknown.
    // The first record is good in both cases, but it must not be stored, as the check for data
    // shows.
    for (const std::size_t count : {1, 2})
        EXPECT_EQ(CodeOf<CmTableWriteCursorError>([&] {
                      table->AddRecords(second.GetHandle(), {names, count}, records);
                  }),
                  CmTableWriteCursorError::AddRecords);
    EXPECT_FALSE(table->HasData());
}

TEST_F(Table, KeepsEveryAcceptedRecordWhicheverWriteFails) {
    // With three records to a block file, the five frames need two files, so failures also strike
    // where a new file begins.
    bank.settings.maxRecordsInBlockFile = 3;
    for (const auto fault : {CmFaultyFiles::SmFault::Once, CmFaultyFiles::SmFault::AllAfter}) {
        // Moves the failure one operation further each round and stops after a round that it did
        // not reach. This covers each point at which the writer can fail without knowing their
        // number.
        for (int failAt = 1, done = 0; !done; ++failAt) {
            SCOPED_TRACE(failAt);
            table.reset();
            bank->RemoveTableBank("Camera");
            table = Create("Camera", {MediaColumnName, CommitSequenceColumnName});
            table->Open();
            CmSlices accepted;
            bool closed = false;
            {
                // The faults end with this scope, so the write that follows meets a working disk.
                const CmFaultyFiles files(failAt, fault);
                try {
                    CmTestWriter writer(*table);
                    for (const CmTimeSlice& slice : Frames(0, 50, 10)) {
                        writer.Add(slice);
                        // Reached only if Add returned, so a record whose write threw is not
                        // counted as accepted.
                        accepted.push_back(slice);
                    }
                    writer.Close();
                    closed = true;
                } catch (const CmError&) {
                }
                // Asked before the object goes out of scope. It also ends the loop.
                done = !files.HasStruck();
            }
            if (closed) {
                EXPECT_FALSE(table->HasFatalError()) << "a failed save was reported as success";
            }
            try {
                // After a failed write the same table must accept records again, without a
                // restart.
                Write({Slice(100, 110)});
            } catch (const CmError& error) {
                FAIL() << error.GetDescription();
            }
            accepted.push_back(Slice(100, 110));
            // A superset, because a record whose Add has thrown may have been stored all the same.
            EXPECT_THAT(Walk(), testing::IsSupersetOf(accepted));
        }
    }
}

// --- Recording on events ---

class PreBuffer : public Table, public testing::WithParamInterface<pre_buffer_mode_t> {
protected:
    static constexpr std::int64_t Second = 1000;

    PreBuffer() {
        bank.settings.maxRecordsInBlockFile = 8;
        table->Close();
        table->SetPrebufferConfiguration(GetParam(), CmTimeSpan::FromSeconds(5));
        table->Open();
        writer.emplace(*table);
        table->BeginBufferingRecords();
    }

    // Records one frame a second in real time, and trims as often as the engine does.
    void RecordUntil(std::int64_t second) {
        for (; now < second; ++now) {
            // The wall clock stands at the end of the frame, as if it had just been recorded. A
            // lag other than 0 sets the wall clock and the recorder's times apart.
            clock.SetWallTime(At((now + 1) * Second + recorderLag));
            // One frame in ten asks for a trim, so up to ten seconds can pass before old records
            // go.
            writer->Add(Slice(now * Second, (now + 1) * Second), MediaColumnName, false,
                        now % 10 == 0 ? SmTrim::Yes : SmTrim::No);
        }
    }
    bool CommitFrom(std::int64_t second) { return table->CommitPreBuffer(At(second * Second)); }

    std::optional<CmTestWriter> writer;
    std::int64_t now = 0;
    std::int64_t recorderLag = 0;  // milliseconds
};

TEST_P(PreBuffer, KeepsTheSecondsBeforeEachEvent) {
    RecordUntil(100);
    EXPECT_THAT(Walk(), IsEmpty());
    // At 100 the buffer reaches back to 95, so a commit from 97 is within what is kept. The
    // recording may begin at 95 to 97.
    EXPECT_TRUE(CommitFrom(97));
    EXPECT_FALSE(table->IsBuffering());
    RecordUntil(110);
    table->BeginBufferingRecords();
    RecordUntil(200);
    // Asks for everything since 0, but at 200 five seconds of keep time allow no more than about
    // 195.
    EXPECT_TRUE(CommitFrom(0));  // The keep time limits this one.
    RecordUntil(205);
    table->BeginBufferingRecords();
    RecordUntil(230);
    writer->Close();

    const CmSlices sequences = Walk(CommitSequenceColumnName);
    ASSERT_EQ(sequences.size(), 2u);
    // Records are kept in whole runs or batches, so a recording may begin a little early.
    EXPECT_TRUE(Slice(95000, 97000).Contains(sequences[0].GetBegin())) << testing::PrintToString(sequences);
    EXPECT_TRUE(Slice(193000, 195000).Contains(sequences[1].GetBegin())) << testing::PrintToString(sequences);
    EXPECT_EQ(sequences[0].GetEnd(), At(110000));
    EXPECT_EQ(sequences[1].GetEnd(), At(205000));
    CmSlices expected = Frames(0, 230000, Second);
    // Uniting a frame with a sequence changes the sequence unless the frame lies within it. Frames
    // outside both sequences are erased, and the rest must match the media column exactly.
    std::erase_if(expected, [&](const CmTimeSlice& frame) {
        return frame.Unite(sequences[0]) != sequences[0] && frame.Unite(sequences[1]) != sequences[1];
    });
    EXPECT_EQ(Walk(), expected);
    EXPECT_EQ(bank->GetUsedSpace(), bank.MeasureUsedSpace());
}

TEST_P(PreBuffer, KeepsMotionThatBeganBeforeIt) {
    RecordUntil(10);
    writer->SetMotion(10 * Second, true);
    RecordUntil(100);
    EXPECT_TRUE(CommitFrom(97));
    RecordUntil(105);
    writer->SetMotion(105 * Second, false);
    // Motion began at 10, long before the kept seconds. The stored record must begin with the
    // recording instead, near 95, and still end at 105.
    const CmSlices motion = Walk(MotionColumnName);
    ASSERT_EQ(motion.size(), 1u);
    EXPECT_TRUE(Slice(95000, 97000).Contains(motion[0].GetBegin())) << testing::PrintToString(motion);
    EXPECT_EQ(motion[0].GetEnd(), At(105000));
}

TEST_P(PreBuffer, ServesARecorderWhoseClockIsWrong) {
    // The wall clock runs first an hour ahead of the recorder's times and then an hour behind.
    // Trimming by wall time alone would drop everything in the first case and nothing in the
    // second.
    for (const std::int64_t lag : {3600 * Second, -3600 * Second}) {
        recorderLag = lag;
        const std::int64_t begin = now;
        RecordUntil(begin + 21);
        EXPECT_TRUE(CommitFrom(begin + 17));
        EXPECT_THAT(Walk(), testing::IsSupersetOf(Frames((begin + 17) * Second, (begin + 21) * Second, Second)));
        // The sequence must begin where a media record does, and not at a time taken from the
        // wrong clock.
        EXPECT_THAT(Walk(), testing::Contains(testing::Property(&CmTimeSlice::GetBegin,
                                                                Walk(CommitSequenceColumnName).back().GetBegin())));
        table->BeginBufferingRecords();
    }
}

TEST_P(PreBuffer, StaysLevelForHours) {
    // With signing on, hashes of buffered records pile up too, so their lists are part of what
    // must stay level.
    table->GetTableBank()->SetSigningAlgorithm(signing_algorithm_t::Sha2);
    std::uint64_t early = 0;
    // Two minutes cover several trims, so the largest size seen here is a fair limit for the two
    // hours that follow.
    for (std::int64_t second = 1; second <= 120; ++second) {
        RecordUntil(second);
        early = std::max(early, table->GetSize());
    }
    const std::int64_t heap = GetHeapUse();
    RecordUntil(2 * 3600);
    // The heap may grow by 64 KiB at most. Even nine bytes leaked for each of the more than 7000
    // frames would come close to this.
    EXPECT_LT(GetHeapUse() - heap, 64 << 10);
    EXPECT_LE(table->GetSize(), early);
    EXPECT_LE(bank.MeasureUsedSpace(), early + 4096);
    EXPECT_LT(table->GetPendingHashLists().size(), 30u);
    // A commit from the very beginning writes out all that the memory still holds.
    CommitFrom(0);
    // Five seconds are five frames. Up to two more may remain at the edge of what is kept.
    EXPECT_THAT(Walk().size(), testing::AllOf(testing::Ge(5u), testing::Le(7u)));
}

TEST_P(PreBuffer, ClearingDropsTheRecordsAndGoesOnBuffering) {
    RecordUntil(4);
    table->ClearPreBuffer(SmClearBuffer::Everything);
    RecordUntil(6);
    // An empty batch is valid, and the refused one after it names an unknown column. Neither may
    // disturb the two frames in the buffer.
    table->AddRecords(writer->GetHandle(), {}, {});
    EXPECT_THROW(writer->Add(Slice(6000, 7000), "other"), CmTableWriteCursorError);
    EXPECT_TRUE(CommitFrom(0));
    EXPECT_EQ(Walk(), Frames(4000, 6000, Second));
    // The first commit ended the buffering, so there is nothing left to commit.
    EXPECT_FALSE(CommitFrom(0));
}

TEST_P(PreBuffer, AnotherModeDropsTheRecordsAndGoesOnBuffering) {
    RecordUntil(3);
    SmTableConfigurationUpdate update;
    update.preBufferMode = GetParam() == pre_buffer_mode_t::Disk ? pre_buffer_mode_t::Memory : pre_buffer_mode_t::Disk;
    EXPECT_TRUE(table->ApplyConfiguration(update));
    // The same update again changes nothing, and must not drop the buffer either.
    EXPECT_FALSE(table->ApplyConfiguration(update));
    RecordUntil(5);
    EXPECT_THAT(Walk(), IsEmpty());
    CommitFrom(0);
    // The three frames from before the change are gone. The two after it were buffered in the new
    // mode.
    EXPECT_EQ(Walk(), Frames(3000, 5000, Second));
}

TEST_P(PreBuffer, AKeepTimeLongerThanTheCalendarKeepsEverything) {
    // This is more than 4000 years, so the present time less the keep time lies before the
    // calendar begins. Trimming must take that as keeping everything.
    table->SetPrebufferConfiguration(GetParam(), CmTimeSpan::FromMinutes(INT32_MAX));
    RecordUntil(25);
    CommitFrom(0);
    EXPECT_EQ(Walk(), Frames(0, 25000, Second));
}

TEST_P(PreBuffer, IsThereAgainAfterARestart) {
    SmTableConfigurationUpdate update;
    update.preBufferMode = GetParam();
    update.bufferedTimeToKeep = CmTimeSpan::FromSeconds(5);
    // ApplyConfiguration also changes the bank, which is what survives the restart. The other
    // tests set the table alone.
    table->ApplyConfiguration(update);
    // The cursor belongs to the table that Reload destroys, so it must go first.
    writer.reset();
    Reload();
    table->Open();
    writer.emplace(*table);
    table->BeginBufferingRecords();
    RecordUntil(20);
    EXPECT_TRUE(CommitFrom(17));
    EXPECT_THAT(Walk(), testing::IsSupersetOf(Frames(17000, 20000, Second)));
}

// Names each run after its mode, so that a failure shows which one it was.
INSTANTIATE_TEST_SUITE_P(, PreBuffer, testing::Values(pre_buffer_mode_t::Disk, pre_buffer_mode_t::Memory),
                         [](const auto& info) { return info.param == pre_buffer_mode_t::Disk ? "Disk" : "Memory"; });

TEST_F(Table, AMemoryPreBufferGoesOnAfterAClockWasSetBack) {
    table->SetPrebufferConfiguration(pre_buffer_mode_t::Memory, CmTimeSpan::FromSeconds(5));
    table->BeginBufferingRecords();
    CmTestWriter writer(*table);
    // Ten frames at one hour, then the recorder's time falls back to 0. The later frames have the
    // smaller times, so the highest time cannot tell which records are new.
    writer.AddAll(Frames(3600000, 3610000, 1000));
    writer.SetMotion(3609000, true);
    writer.AddAll(Frames(0, 10000, 1000));
    writer.SetMotion(8000, true);  // Motion is found a little later.
    writer.AddAll(Frames(10000, 12000, 1000));
    EXPECT_TRUE(table->CommitPreBuffer(At(0)));
    // At 12000, five seconds reach back to 7000, and the frame that ends there is kept as well.
    // Nothing from before the clock change is left, including the motion that was on at that time.
    EXPECT_EQ(Walk(), Frames(6000, 12000, 1000));
    EXPECT_THAT(Walk(MotionColumnName), ElementsAre(testing::Property(&CmTimeSlice::GetBegin, At(8000))));
}

TEST_F(Table, TheNextRecorderDoesNotInheritMotionThatWasDropped) {
    for (const auto mode : {pre_buffer_mode_t::Disabled, pre_buffer_mode_t::Memory, pre_buffer_mode_t::Disk}) {
        table->SetPrebufferConfiguration(mode, CmTimeSpan::FromSeconds(5));
        std::optional<CmTestWriter> writer(std::in_place, *table);
        table->BeginBufferingRecords();
        writer->SetMotion(0, true);
        writer->Add(Slice(0, 10));
        // The recorder leaves while motion is on and the table is still buffering. The next one
        // records without motion, so a record in that column could come only from the dropped one.
        writer.reset();
        table->EndBuffering();
        writer.emplace(*table);
        writer->Add(Slice(10, 20));
        EXPECT_THAT(Walk(MotionColumnName), testing::IsEmpty());
        writer.reset();
        // Clears the table for the next mode, which uses the same times.
        table->RemoveRecordsBefore(At(1000));
    }
}

TEST_F(Table, WithoutAPreBufferDropsRecordsWhileBuffering) {
    CmTestWriter writer(*table);
    writer.Add(Slice(0, 10));
    // Nothing is buffered here. The call just breaks the running sequence at 10, which is why two
    // adjoining records have separate sequences below.
    table->CommitPreBuffer(At(10), SmSequence::Break);
    writer.Add(Slice(10, 20));
    table->BeginBufferingRecords();
    writer.Add(Slice(20, 30));
    // Without a buffer the record from 20 to 30 is lost, so there is nothing to commit. The gap
    // begins a third sequence at 30.
    EXPECT_FALSE(table->CommitPreBuffer(At(0)));
    writer.Add(Slice(30, 40));
    const CmSlices kept{Slice(0, 10), Slice(10, 20), Slice(30, 40)};
    EXPECT_EQ(Walk(), kept);
    EXPECT_EQ(Walk(CommitSequenceColumnName), kept);
}

// --- Signing ---

class SignedTable : public Table, public testing::WithParamInterface<pre_buffer_mode_t> {};

TEST_P(SignedTable, VerifiesAlongOneChainAlsoWhenEncrypted) {
    const std::string key = "0123456789abcdef0123456789abcdef";
    table->SetEncryption({}, {}, {encryption_algorithm_t::Aes, 0, key});
    table->EnableSigning();
    table->SetPrebufferConfiguration(GetParam(), CmTimeSpan::FromSeconds(5));
    CmTestWriter writer(*table);
    // The recording runs to 50, is buffered up to 90 and then goes on. The chain of signatures has
    // to cross the gap of dropped records.
    for (std::int64_t second = 0; second < 170; ++second) {
        clock.SetWallTime(At(second * 1000));
        if (second == 50) table->BeginBufferingRecords();
        if (second == 90) table->CommitPreBuffer(At(0));
        writer.Add(Slice(second * 1000, second * 1000 + 1000), MediaColumnName, false, SmTrim::Yes);
    }
    // The payload contains this word, so finding it in the file would mean that it was stored in
    // plain form.
    EXPECT_THAT(ReadText(bank / "Camera/" + MediaColumnName + "/block0.blk"), testing::Not(HasSubstr("picture")));

    // Walks the media records with one signature in hand. A record that it does not cover calls
    // for the signature stored at that position, whose initial hash must equal the hash of hashes
    // of the one before. The result tells how the walk ended.
    const auto verifyAll = [&] {
        const CmTestReader reader(*table);
        CmSignature signature;
        for (bool more = reader->MoveFirst(reader.Id()); more; more = reader->MoveNext(reader.Id())) {
            const std::unique_ptr<CmRecord> record = reader.Get();
            EXPECT_TRUE(HasItsPayload(*record));
            if (signature.VerifyRecord(record.get())) continue;
            const std::unique_ptr<CmRecord> stored = reader.Get(SignatureColumnName);
            if (stored == nullptr) return "no signature at " + testing::PrintToString(record->GetTimeSlice());
            // The first signature has no predecessor and must start from this fixed text.
            const std::string link = signature.GetCertificate() ? signature.GetHashOfHashes() : "InitialHash";
            CmSignature next;
            next.DeserializeFromRecord(stored.get());
            signature = std::move(next);
            EXPECT_TRUE(signature.VerifySignature());
            EXPECT_TRUE(signature.VerifyRecord(record.get()));
            if (!signature.HasInitialHash(link)) return signature.GetInitialHash();
        }
        return std::string(signature.IsUnchained() ? "ended" : "open");
    };
    // While the writer is open, the walk stops at a signature with this initial hash. Once writer
    // and table are closed, the same walk reaches the end of the chain.
    EXPECT_EQ(verifyAll(), "Unwritten!");
    writer.Close();
    table->Close();
    table->Open();
    EXPECT_EQ(verifyAll(), "ended");
    EXPECT_GE(Walk(SignatureColumnName).size(), 4u);
}

INSTANTIATE_TEST_SUITE_P(, SignedTable, testing::Values(pre_buffer_mode_t::Disk, pre_buffer_mode_t::Memory),
                         [](const auto& info) { return info.param == pre_buffer_mode_t::Disk ? "Disk" : "Memory"; });

TEST_F(Table, SignsWheneverARecordingMayHaveEndedButKeepsOneChain) {
    table->EnableSigning();
    CmTestWriter writer(*table);
    // Four ways in which a recording can end. The order matters: closing the last cursor comes
    // last, because the other cases still need the writer.
    const std::pair<const char*, std::function<void()>> ends[] = {
        {"an event", [&] { table->BeginBufferingRecords(); }},
        {"a cursor beside others", [&] { CmTestWriter(*table).Close(); }},
        {"a pause",
         [&] {
             // The first call notes that the pause has begun and signs nothing, so both frames are
             // still pending.
             table->CommitSignatureInPause();
             EXPECT_EQ(table->GetPendingHashLists().size(), 2u) << "It has only begun.";
             // Setting the wall clock back must not prolong the pause. After 30 more seconds the
             // second call signs.
             clock.SetWallTime(At(-100'000));
             clock.Advance(CmTimeSpan::FromSeconds(30));
             table->CommitSignatureInPause();
         }},
        {"the last cursor", [&] { writer.Close(); }},
    };
    std::string link = "InitialHash";
    std::int64_t time = 0;
    const CmTestReader reader(*table);
    for (const auto& [name, end] : ends) {
        SCOPED_TRACE(name);
        // The first case leaves the table buffering. Without this call, the frames of the next
        // round would be buffered and not recorded.
        table->EndBuffering();
        writer.AddAll(Frames(time, time + 2000, 1000));
        end();
        ASSERT_TRUE(reader->MoveLast(reader.Id(SignatureColumnName)));
        CmSignature signature;
        signature.DeserializeFromRecord(reader.Get(SignatureColumnName).get());
        // Compares the initial hash with the link of the round before, and stores this round's
        // hash as the next link in the same step.
        EXPECT_EQ(signature.GetInitialHash(), std::exchange(link, signature.GetHashOfHashes()));
        EXPECT_EQ(signature.GetHashes().begin()->first, Slice(time, time + 1000));
        // Two frames, so the signature holds this round's records and none that an earlier one has
        // already signed.
        EXPECT_EQ(signature.GetHashes().size(), 2u);
        EXPECT_TRUE(signature.IsUnchained());
        time += 10'000;
    }
}

// --- Removal and ranges ---

TEST_F(Table, RemovalSparesTheMasterRecordsAtItsEnds) {
    table->CreateTableColumns({MotionLevelGridColumnName});
    Write(Frames(0, 500, 100));
    Write(Frames(0, 500, 50), MotionLevelGridColumnName);
    const SmRemoval all{.buffered = true, .committed = true};
    // The range lies inside the frame from 100 to 200, so no media record can go and the result is
    // false.
    EXPECT_FALSE(table->RemoveRecordsInTimeSlice(Slice(110, 190), all));
    // The frames at 100 and at 360 are the ends and stay, so just 200 to 300 goes. The other
    // column loses its two records in that range and keeps eight of ten.
    EXPECT_TRUE(table->RemoveRecordsInTimeSlice(Slice(100, 360), all));
    EXPECT_THAT(Walk(), ElementsAre(Slice(0, 100), Slice(100, 200), Slice(300, 400), Slice(400, 500)));
    EXPECT_EQ(Walk(MotionLevelGridColumnName).size(), 8u);

    table->RemoveAllRecords();
    EXPECT_TRUE(table->IsEmpty());
    EXPECT_EQ(bank->GetUsedSpace(), bank.MeasureUsedSpace());
}

TEST_F(Table, HasOldDataOnceItsNewestRecordIsOlderThanAllowed) {
    Write(Frames(100, 200, 10));
    SmTableConfigurationUpdate update;
    update.monitorLiveTableForOldData = true;
    clock.SetWallTime(At(1000));
    // The newest record ends at 200, so its age is about 800. It exceeds 700, but the monitoring
    // is still off.
    EXPECT_FALSE(table->HasOldData(CmTimeSpan::FromMilliseconds(700)));
    table->ApplyConfiguration(update);
    EXPECT_TRUE(table->HasOldData(CmTimeSpan::FromMilliseconds(700)));
    // The same age is within 850, so the table is not old.
    EXPECT_FALSE(table->HasOldData(CmTimeSpan::FromMilliseconds(850)));
}

// --- Archiving and dumps ---

struct SmProgress : ImProgressSink {
    bool ReportProgress(double percent) override { return onProgress(last = percent); }
    std::function<bool(double)> onProgress = [](double) { return true; };
    double last = 0;
};

TEST_F(Table, IsCopiedIntoAnother) {
    Write(Frames(0, 100, 10));
    const std::unique_ptr<CmTable> copy = Create("Copy", {}), other = Create("Other", {});
    SmProgress progress;
    // Runs in the middle of the copy. The source refuses a second copy meanwhile, and the target
    // counts as being written by a dump.
    progress.onProgress = [&](double) {
        SmProgress second;
        EXPECT_THROW(other->ArchiveFrom(*table, second, {}, {}), CmError);
        EXPECT_EQ(table->GetArchivingState(), SmArchivingState::Source);
        EXPECT_THROW(copy->EnsureNoDumpWriter(), CmError);
        return true;
    };
    copy->ArchiveFrom(*table, progress, {}, {});
    EXPECT_EQ(progress.last, 100);
    EXPECT_FALSE(copy->GetTableBank()->IsTemporary());
    EXPECT_EQ(copy->GetStoredTimeSlice(), Slice(0, 100));
    EXPECT_EQ(bank->GetUsedSpace(), bank.MeasureUsedSpace());
    const CmScopedTableOpen open(*copy);
    EXPECT_EQ(CmTestReader(*copy).Walk(), Frames(0, 100, 10));
    // The copy is open now, and an open table cannot be a target. The failed attempt must not
    // leave the source marked as one.
    EXPECT_THAT([&] { copy->ArchiveFrom(*table, progress, {}, {}); }, ThrowsMessage<CmError>(HasSubstr("in use")));
    EXPECT_EQ(table->GetArchivingState(), SmArchivingState::None);
}

TEST_F(Table, ACancelledCopyStaysTemporary) {
    Write(Frames(0, 100, 10));
    for (const bool bySink : {true, false}) {
        const std::unique_ptr<CmTable> copy = Create(bySink ? "A" : "B", {});
        SmProgress progress;
        progress.onProgress = [&](double percent) {
            // Deactivates the target at the last report, when the data is already copied. Even
            // this late the copy must not be finished.
            if (!bySink && percent == 100) copy->Deactivate();
            return !bySink;
        };
        EXPECT_THAT([&] { copy->ArchiveFrom(*table, progress, {}, {}); },
                    ThrowsMessage<CmError>("Archiving cancelled"));
        EXPECT_TRUE(copy->GetTableBank()->IsTemporary());
        EXPECT_EQ(copy->GetArchivingState(), SmArchivingState::None);
    }
}

// Lets files be opened as usual, except that block files fail with an input error.
struct SmUnreadableBlocks : CmForwardingFiles {
    SmUnreadableBlocks() {}
    int Open(int folder, const char* path, int flags, mode_t mode) override {
        if (!std::string_view(path).ends_with(".blk")) return mNext.Open(folder, path, flags, mode);
        errno = EIO;
        return -1;
    }
};

TEST_F(Table, FinishesAnImportOnlyIfItOpens) {
    Write(Frames(0, 100, 10));
    for (const bool damaged : {false, true}) {
        const std::unique_ptr<CmTable> import = Create(damaged ? "Damaged" : "Good", {});
        const std::shared_ptr<ImDumpWriter> writer = import->OpenDumpWriter();
        EXPECT_EQ(CodeOf<CmTableError>([&] { import->EnsureNoDumpWriter(); }), CmTableError::BeingDumped);
        // Stands in for the dump, which would have filled the folder through the writer.
        fs::copy(table->GetPath(), import->GetPath(), fs::copy_options::recursive);
        // Null is not the writer that was handed out, so the call finishes nothing and the dump
        // stays open for the real one.
        EXPECT_FALSE(import->CloseDumpWriter({}, {}, {}, nullptr, SmDumpOutcome::Finish));
        const auto finish = [&] { return import->CloseDumpWriter({}, {}, {}, writer.get(), SmDumpOutcome::Finish); };
        if (damaged) {
            // Without this index the column must be repaired from its block file, which cannot be
            // opened. The import then fails and stays temporary, but its writer is closed.
            fs::remove(import->GetPath() + "/" + MediaColumnName + "/pindex.idx");
            const SmUnreadableBlocks files;
            EXPECT_THROW(finish(), CmError);
        } else {
            EXPECT_TRUE(finish());
            EXPECT_EQ(import->GetStoredTimeSlice(), Slice(0, 100));
        }
        EXPECT_EQ(import->GetTableBank()->IsTemporary(), damaged);
        EXPECT_FALSE(dumps.latest->open);
        import->EnsureNoDumpWriter();
    }
    EXPECT_THAT(bank.events.TakeIds(), Contains(SmEventId::CloseDumpFailed));
}

TEST_F(Table, HasOneDumpReaderAtATime) {
    const std::shared_ptr<ImDumpReader> reader = table->OpenDumpReader("key", "value");
    EXPECT_EQ(CodeOf<CmTableError>([&] { table->OpenDumpReader("", ""); }), CmTableError::OpenDumpReader);
    // A table that is being dumped cannot become the source of a copy as well.
    EXPECT_THROW(table->SetArchivingState(SmArchivingState::Source), CmError);
    // Stops the reader but does not close it. It stays open until its owner returns it.
    table->DeactivateAndStopDumps();
    EXPECT_FALSE(dumps.latest->active);
    table->CloseDumpReader(reader.get());
    EXPECT_FALSE(dumps.latest->open);
    table->EnsureNotArchivingOrDumping();
}

// --- Threads ---

TEST_F(Table, IsWrittenReadTrimmedAndDeactivatedAtOnce) {
    bank.settings.maxRecordsInBlockFile = 16;
    table->Close();
    table->Open();
    std::atomic<std::int64_t> written{0}, read{0}, trims{0};
    // Runs endless work that ends by exception. A failure is accepted only if the table has been
    // deactivated by then. The work is copied into the thread because the argument may be gone
    // before the thread starts.
    const auto untilDeactivated = [&](const std::function<void()>& work) {
        return std::jthread([&, work] {
            try {
                work();
            } catch (const CmError& error) {
                EXPECT_FALSE(table->IsActive()) << error.GetDescription();
            }
        });
    };
    CmTestWriter writer(*table);
    // Stays open to the end without reading, so deactivation also meets a cursor that nobody uses.
    const CmTestReader idle(*table);
    {
        std::vector<std::jthread> threads;
        threads.push_back(untilDeactivated([&] {
            for (;; ++written) writer.Add(Slice(written * 10, written * 10 + 10));
        }));
        threads.push_back(untilDeactivated([&] {
            // Keeps the last 500 milliseconds, which are about 50 records, so removal runs close
            // behind the writer and the readers.
            for (;; ++trims) table->RemoveRecordsBefore(At(written * 10 - 500));
        }));
        for (int i = 0; i < 3; ++i)
            threads.push_back(untilDeactivated([&] {
                for (;;) {
                    // A new cursor after 50 steps at the latest, so cursors are also opened and
                    // closed while records come and go.
                    const CmTestReader reader(*table);
                    for (int step = 0; step < 50 && reader->MoveNext(reader.Id()); ++step, ++read) {
                        const std::unique_ptr<CmRecord> record = reader.Get();
                        // Null is allowed: the record may be removed between the step and the
                        // read. One that is returned must be whole.
                        EXPECT_TRUE(record == nullptr || HasItsPayload(*record));
                    }
                }
            }));
        // Waits until each kind of work has made progress, or until a check fails, which would
        // otherwise leave this loop waiting forever.
        while ((written < 500 || read < 500 || trims < 20) && !HasFailure())
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        // Makes the endless loops throw. The threads are then joined at the end of the scope,
        // before the files are counted.
        table->Deactivate();
    }
    // The writer and the idle reader still exist, so it is the deactivation that must have closed
    // their files.
    EXPECT_EQ(CountOpenFilesIn(bank.GetPath()), 0);
}

}  // namespace
