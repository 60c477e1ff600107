// A column under failing writes, kills, power cuts and damaged files.
#include <gmock/gmock.h>
#include <sys/mman.h>

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <functional>
#include <thread>
#include <utility>

#include "Database/Column/ColumnForTests.h"
#include "Testing/Errors.h"
#include "Testing/FailingMemory.h"
#include "Testing/FaultyFiles.h"
#include "Testing/ManualClock.h"
#include "Testing/OrdinaryUser.h"

using namespace NmDatabase;
using namespace NmTesting;
using NmError::CmError;
using SmFault = CmFaultyFiles::SmFault;

namespace {

constexpr SmRemoval Everything{true, true, true};

class ColumnFaults : public testing::Test {
    CmSkippedSyncs mSkippedSyncs;

protected:
    // Sleeping moves this clock forward instead of waiting, so pauses between attempts cost the
    // long loops below no real time.
    CmManualClock mClock{SmSleeps::AdvanceTheClock};
};

// Records 0 to 7, in three blocks and two secondary tables that do not end where the blocks do.
CmTestColumn::CmFiles MakeStoredColumn() {
    CmTestColumn column;
    column.Write(Numbered(0, 8));
    // Blocks hold three records each, 0 to 2, 3 to 5 and 6 to 7, so a border at record 4 lies
    // inside the second block.
    column.SplitSecondaries(4);
    column.Stop();
    return column.GetFiles();
}

// What the workload has been promised. It is a plain value, so that a child process can share it.
struct SmProgress {
    // The workload appends records up to number 14, so the arrays have one place for each number
    // it can use. The flags for a removal enclose it: the first is set before the call and the
    // second after it. A failure in between leaves the first alone, and then both outcomes are
    // allowed.
    static constexpr int Records = 15;
    // Numbers below this were accepted, and numbers below `stored` had been accepted when a close
    // last succeeded. Both begin at 8 because MakeStoredColumn has already written 0 to 7.
    int accepted = 8;
    int stored = 8;
    bool removing[Records] = {};
    bool removed[Records] = {};
    bool expanding = false;
    bool finished = false;
};

// Appends 8 to 10, removes 1 and 3 to 6, appends 11 and 12 and closes. Then it removes 11 without
// a writer, stretches the column, appends 13 and 14 and closes again. Each step notes its
// progress, so that CheckSurvivors can tell what must still be there wherever the run breaks off.
void RunWorkload(CmTestColumn& column, SmProgress& progress) {
    // The number rises only after Add has returned. If Add throws, the record counts as not
    // accepted.
    const auto append = [&](CmWriteCursor& cursor, int end) {
        for (; progress.accepted < end; ++progress.accepted) Add(cursor, Numbered(progress.accepted));
    };
    const auto remove = [&](int first, int last) {
        // The end of a range is exclusive for std::fill, hence the added 1. Record n reaches from
        // 100 n to 100 n + 40, so removing 3 to 6 takes the slice 300 to 640.
        std::fill(progress.removing + first, progress.removing + last + 1, true);
        column->RemoveRecordsInTimeSlice(Slice(100 * first, 100 * last + 40), Everything);
        std::fill(progress.removed + first, progress.removed + last + 1, true);
    };
    // The scoped cursors close in their destructors, so a failed close is looked for in the
    // column's fatal error. Only without one do the accepted records count as stored.
    const auto noteClose = [&] {
        if (const auto error = column->GetFatalError()) throw *error;
        progress.stored = progress.accepted;
    };
    column.Reopen();
    {
        const CmScopedWriteCursor cursor(*column);
        // Stays open during the removals, so that these have to suspend and reopen a reader as
        // well as the writer.
        const CmScopedReadCursor reader(*column, SmVisibility::Committed);
        append(*cursor, 11);
        remove(1, 1);  // Compacts a block.
        remove(3, 6);  // Deletes one and compacts the next.
        append(*cursor, 13);
    }
    noteClose();
    remove(11, 11);  // Cuts a tail, without a writer.
    progress.expanding = true;
    // Record 0 gets the begin -50, and record 12, the last one at this point, gets the end 1250
    // instead of 1240. The flag is set before the call, because a failure can leave either end
    // changed or not.
    column->ExpandTimeSlice(Slice(-50, 1250));
    append(*CmScopedWriteCursor(*column), SmProgress::Records);
    noteClose();
    progress.finished = true;
}

// After the end of a process, the records accepted so far must be there. After a power cut, only
// those that a successful close had stored must be.
enum class SmCrash { Process, Power };

void CheckSurvivors(CmTestColumn& column, const SmProgress& progress, SmCrash crash) {
    ASSERT_NO_THROW(column.Reopen());
    CmTestRecords found = column.ReadAll();
    for (SmTestRecord& record : found) {
        // Turns the stretched ends back into the usual ones, so that the records can be compared
        // with Numbered whether or not the expansion took effect.
        if (progress.expanding && record.begin == -50) record.begin = 0;
        if (progress.expanding && record.end == 1250) record.end = 1240;
    }
    CmTestRecords expected;
    // Includes the number that was being added when the run broke off, since that record may have
    // been written without being reported. A record with a higher number would make the comparison
    // fail.
    for (int n = 0; n <= progress.accepted && n < SmProgress::Records; ++n) {
        const bool isThere = std::count(found.begin(), found.end(), Numbered(n)) != 0;
        const bool isSafe = n < (crash == SmCrash::Power ? progress.stored : progress.accepted);
        // After a power cut a removed record may come back until the workload has finished. After
        // a killed process it must stay away as soon as the call has returned.
        const bool isGone = progress.removed[n] && (crash == SmCrash::Process || progress.finished);
        // What was found is accepted unless it had to be gone, and a safe record is demanded
        // unless its removal had begun. If the process dies while 3 to 6 are removed, each of
        // these may be there or not, but 7 must be.
        if (!isGone && (isThere || (isSafe && !progress.removing[n]))) expected.push_back(Numbered(n));
    }
    ASSERT_EQ(found, expected);

    CmTestRecords all = column.ReadAll();
    // The column also has to work afterwards: it takes a new record behind the others, its count
    // of bytes matches the folder, and a full repair changes none of the records.
    column.Write({Numbered(20)});
    all.push_back(Numbered(20));
    EXPECT_EQ(column.bank->GetSize(), column.bank->GetDirectorySize());
    column.RepairInFull();
    EXPECT_EQ(column.ReadAll(), all);
}

// The error itself is not examined. The progress says how far the workload got, and the checks
// judge the files.
void TryWorkload(CmTestColumn& column, SmProgress& progress) {
    try {
        RunWorkload(column, progress);
    } catch (const CmError&) {
    }
    column.Stop();
}

// Destroys a column with buffered records and two open cursors while one allocation fails. An
// exception that left the destructor would end the process, so getting through the loop is the
// test.
TEST_F(ColumnFaults, EndsWhicheverAllocationFails) {
    if (!CanAllocationsFail()) GTEST_SKIP() << "A sanitizer allocates the memory.";
    // Static, because the lambda below captures nothing and still has to reach it.
    static int failAt = 0;  // The number of the next allocation that fails, or 0.
    // Returns true for exactly one allocation. With 3, the first two lower the number to 1, the
    // third makes it 0 and fails, and later ones pass.
    allocationFails = [] { return failAt > 0 && --failAt == 0; };
    for (int nth = 1, done = 0; !done; ++nth) {
        SCOPED_TRACE(nth);
        CmTestColumn column;
        column->BeginBufferingRecords();
        CmWriteCursor& writer = *column->OpenWriteCursor();
        for (const SmTestRecord& record : Numbered(0, 4)) Add(writer, record);
        column->OpenReadCursor(SmVisibility::IncludeBuffered)->MoveFirst();
        // Set directly before the destruction, so that building the column is not affected.
        failAt = nth;
        column.column.reset();
        // Switches the failure off again. A number above 0 means that the destruction made fewer
        // allocations than that, so every one of them has had its turn.
        done = std::exchange(failAt, 0) > 0;
    }
    allocationFails = nullptr;
}

TEST_F(ColumnFaults, KeepsEveryAcceptedRecordWhicheverWriteFails) {
    const CmTestColumn::CmFiles start = MakeStoredColumn();
    CmTestColumn column;
    // One failed write tests whether the column recovers; failing from then on tests whether it
    // keeps what it has on a disk that stays unwritable.
    for (const SmFault fault : {SmFault::Once, SmFault::AllAfter}) {
        for (int failAt = 1, done = 0; !done && !HasFailure(); ++failAt) {
            SCOPED_TRACE(testing::Message() << "fault " << int(fault) << " at " << failAt);
            column.SetFiles(start);
            SmProgress progress;
            {
                const CmFaultyFiles files(failAt, fault);
                TryWorkload(column, progress);
                // The loop ends with the first run in which the fault was not reached, so that
                // each write of the workload has failed once.
                done = !files.HasStruck();
            }
            column.Restart();
            // A run without a fault must finish. A run that finished in spite of one must have
            // left files that need no repair.
            if (done || progress.finished) {
                EXPECT_TRUE(progress.finished && !column->NeedsRepair());
            }
            CheckSurvivors(column, progress, SmCrash::Process);
        }
    }
}

// A disk without a free byte fails each attempt to record again.
TEST_F(ColumnFaults, CountsTheBytesOfItsFilesWhicheverChangeFails) {
    const CmTestColumn::CmFiles start = MakeStoredColumn();
    CmTestColumn column;
    for (const SmFault fault : {SmFault::Once, SmFault::AllAfter}) {
        for (int failAt = 1, done = 0; !done && !HasFailure(); ++failAt) {
            column.SetFiles(start);
            column.Reopen();
            // Lives through all four attempts, so with AllAfter the later ones meet a disk that
            // still refuses.
            const CmFaultyFiles files(failAt, fault);
            for (int attempt = 0; attempt != 4; ++attempt) {
                SCOPED_TRACE(testing::Message() << "fault " << int(fault) << " at " << failAt << ", " << attempt);
                // The attempts write 20 to 23, 30 to 33, 40 to 43 and 50 to 53. Each then removes
                // from 100 up to the first new record, so record 0 is left out of the removal.
                // Every step may fail; what counts is that the bank's size still agrees with the
                // files.
                const int next = 20 + 10 * attempt;
                NmError::Attempt([&] { column->Open(); });
                NmError::Attempt([&] { column.Write(Numbered(next, next + 4)); });
                NmError::Attempt([&] { column->RemoveRecordsInTimeSlice(Slice(100, 100 * next), Everything); });
                NmError::Attempt([&] { column->HandleFatalError(); });
                while (column->IsOpen()) column->Close();
                // Temporary copies are left out, because the bank does not count them in its size.
                std::uint64_t size = 0;
                for (const auto& [name, bytes] : column.GetFiles())
                    if (!name.ends_with(TemporaryBlockSuffix)) size += bytes.size();
                EXPECT_EQ(column.bank->GetSize(), size);
            }
            done = !files.HasStruck();
        }
    }
}

TEST_F(ColumnFaults, KeepsEveryAcceptedRecordWhereverTheProcessIsKilled) {
    const CmTestColumn::CmFiles start = MakeStoredColumn();
    CmTestColumn column;
    // Memory that is shared with the child process, so the parent still sees the progress after
    // the child was killed. An ordinary variable would change only in the child's copy.
    void* const shared = ::mmap(nullptr, sizeof(SmProgress), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0);
    ASSERT_NE(shared, MAP_FAILED);
    // Kills the workload one step later each time, until it runs to its end without being killed.
    for (int killAt = 1, killed = 1; killed && !HasFailure(); ++killAt) {
        SCOPED_TRACE(killAt);
        column.SetFiles(start);
        // Starts each round with fresh values in the shared memory. The type is plain, so the old
        // object needs no destructor.
        SmProgress& progress = *new (shared) SmProgress;
        killed = IsKilledAt(killAt, [&] { RunWorkload(column, progress); });
        CheckSurvivors(column, progress, SmCrash::Process);
    }
    ::munmap(shared, sizeof(SmProgress));
}

TEST_F(ColumnFaults, KeepsWhatACloseStoredWhereverThePowerIsCut) {
    using SmLoss = CmPowerCut::SmLoss;
    const CmTestColumn::CmFiles start = MakeStoredColumn();
    CmTestColumn column;
    // Covers the loss of unsynced contents and names together and of each alone, since a file can
    // keep its name without its contents or the reverse.
    for (const SmLoss loss : {SmLoss::Everything, SmLoss::ContentsOnly, SmLoss::NamesOnly}) {
        for (int cutAt = 1, done = 0; !done && !HasFailure(); ++cutAt) {
            SCOPED_TRACE(testing::Message() << "loss " << int(loss) << " at " << cutAt);
            column.SetFiles(start);
            SmProgress progress;
            {
                const CmPowerCut power(column.folder.GetPath(), cutAt, loss);
                TryWorkload(column, progress);
                // The power cut ends with this block, so the checks work on what was left of the
                // files without further losses.
                done = !power.HasStruck();
            }
            CheckSurvivors(column, progress, SmCrash::Power);
        }
    }
}

TEST_F(ColumnFaults, SurvivesAFailureOfTheRepairItself) {
    CmTestColumn::CmFiles start = MakeStoredColumn();
    // Block 1 exists only as a complete temporary copy, which the repair has to use. Beside the
    // intact block 0 lies half a copy, which must not replace it. One index also lacks its last
    // byte.
    start["block1.blk,tmp"] = start["block1.blk"];
    start["block0.blk,tmp"] = "half a copy";
    start.erase("block1.blk");
    start["sindex1.idx"].pop_back();
    CmTestColumn column;
    for (const SmRepairDepth depth : {SmRepairDepth::Normal, SmRepairDepth::Full}) {
        for (const SmFault fault : {SmFault::Once, SmFault::AllAfter}) {
            for (int failAt = 1, done = 0; !done && !HasFailure(); ++failAt) {
                SCOPED_TRACE(failAt);
                column.SetFiles(start);
                // Leaves the column closed, which Repair demands.
                column.Restart();
                {
                    const CmFaultyFiles files(failAt, fault);
                    SmRepairInfo info;
                    const auto code =
                        CodeOf<CmTableColumnError>([&] { column->Repair(info, SmRepairWhen::Always, depth); });
                    done = !files.HasStruck();
                    // There are two permitted outcomes: the repair reports its own error code, or
                    // it succeeds and a check finds nothing left to do.
                    EXPECT_TRUE(code ? code == CmTableColumnError::Repair : !column->NeedsRepair());
                }
                // The failed repair must not have cost anything: once the disk works, opening
                // brings back all eight records.
                column->Open();
                EXPECT_EQ(column.ReadAll(), Numbered(0, 8));
            }
        }
    }
}

TEST_F(ColumnFaults, KeepsARunningSequenceWhicheverWriteFailsWhileItIsMoved) {
    for (int failAt = 1, done = 0; !done; ++failAt) {
        CmTestColumn column(CommitSequenceColumnName);
        // A record of zero length at 100, which in this kind of column is a sequence that is still
        // running.
        column.Write({{100, 100}});
        {
            const CmFaultyFiles files(failAt);
            // Everything up to 500 is removed except the running sequence, whose begin moves to
            // 500. The result is ignored, because a failed move is fine as long as one of the two
            // states remains.
            CodeOf<CmTableColumnError>([&] { column->RemoveRecordsInTimeSlice(Slice(0, 500), {true, true, false}); });
            done = !files.HasStruck();
        }
        column.Reopen();
        EXPECT_THAT(column.ReadAll(), testing::AnyOf(CmTestRecords{{100, 100}}, CmTestRecords{{500, 500}})) << failAt;
    }
}

TEST_F(ColumnFaults, PlaysOnAfterAFailedWriteAndRecordsOnceTheDiskCanBeWritten) {
    // Two ways to ask for writing again. The second also removes record 0, so the last check
    // expects the records from 0 or from 1, according to which one was used.
    const std::function<void(CmTableColumn&)> changes[] = {
        [](CmTableColumn& column) { CmScopedWriteCursor{column}; },
        [](CmTableColumn& column) { column.RemoveRecordsInTimeSlice(Slice(0, 40), Everything); },
    };
    for (int first = 0; first != 2; ++first) {
        CmTestColumn column;
        {
            const CmScopedWriteCursor writer(*column);
            for (const SmTestRecord& record : Numbered(0, 4)) Add(*writer, record);
            const CmScopedReadCursor reader(*column, SmVisibility::Committed);
            // Moves from record 3 to record 2, so it can be seen later whether the reader keeps
            // its place.
            reader->MovePrevious();
            {
                const CmFaultyFiles files(1, SmFault::AllAfter);
                EXPECT_EQ(CodeOf<CmWriteCursorError>([&] { Add(*writer, Numbered(4)); }),
                          CmWriteCursorError::AddRecord);
                EXPECT_EQ(column->GetFatalError()->GetMessage(),
                          "Fatal error occurred while adding record to write cursor!");
                // Until the error is handled, readers are refused as well as writers.
                EXPECT_EQ(CodeOf<CmReadCursorError>([&] { reader->GetTimeSlice(); }),
                          CmReadCursorError::PendingFatalError);

                // Returns without an exception although nothing can be written. The repaired
                // indexes stay in memory and the fatal error stays set, so reading goes on and
                // changes are refused.
                column->HandleFatalError();
                EXPECT_TRUE(column->HasFatalError());
                EXPECT_EQ(Read(*reader), Numbered(2));
                EXPECT_EQ(column.ReadAll(), Numbered(0, 4));
                for (const auto& change : changes) EXPECT_THROW(change(*column), CmError);
                EXPECT_EQ(column.ReadAll(), Numbered(0, 4));
            }
            // The same change on a working disk first saves the indexes, which clears the error.
            // The writer opened at the beginning can then go on.
            changes[first](*column);
            EXPECT_FALSE(column->HasFatalError());
            EXPECT_EQ(Read(*reader), Numbered(2));
            Add(*writer, Numbered(4));
            // One failure comes from HandleFatalError and one from each of the two changes tried
            // on the full disk. The success comes from the change that was made afterwards.
            EXPECT_EQ(column.messages[SmEventId::HandlingColumnErrorFailed].size(), 3u);
            EXPECT_EQ(column.messages[SmEventId::HandlingColumnErrorSucceeded].size(), 1u);
        }
        column.Restart();
        EXPECT_FALSE(column->NeedsRepair());
        column->Open();
        EXPECT_EQ(column.ReadAll(), Numbered(first, 5));
    }
}

TEST_F(ColumnFaults, CanBePlayedIfItNeedsRepairOnAFullDisk) {
    CmTestColumn::CmFiles files = MakeStoredColumn();
    files.erase("pindex.idx");
    CmTestColumn column;
    column.SetFiles(files);
    column.Restart();
    {
        const CmFaultyFiles full(1, SmFault::AllAfter);
        // The second round starts without the index file too, since the first could not write it.
        for (int opening = 0; opening != 2; ++opening) {
            column.Restart();
            column->Open();
            EXPECT_EQ(column.ReadAll(), Numbered(0, 8));
            EXPECT_THROW(column->OpenWriteCursor(), CmWriteCursorError);
        }
    }
    column.Write({Numbered(8)});
    column.Reopen();
    EXPECT_EQ(column.ReadAll(), Numbered(0, 9));
}

// Somebody opens the column while the process has no file descriptor left, or while its disk answers nothing.
TEST_F(ColumnFaults, IsNotEmptyIfItCannotBeReadForAMoment) {
    struct CmNoFiles : CmForwardingFiles {
        int Open(int, const char*, int, mode_t) override { return Fail(EMFILE); }
        static int Fail(int reason) {
            errno = reason;
            return -1;
        }
    };
    struct CmNoAnswer : CmForwardingFiles {
        ssize_t ReadAt(int, void*, std::size_t, std::uint64_t) override { return CmNoFiles::Fail(EIO); }
    };
    CmTestColumn column;
    column.Write(Numbered(0, 8));
    for (const bool isRestarted : {false, true}) {
        for (const bool isAnswered : {false, true}) {
            isRestarted ? column.Restart() : column->Close();
            {
                std::optional<CmNoFiles> noFiles;
                std::optional<CmNoAnswer> noAnswer;
                // Puts one of the two faulty layers in place until the end of the block. The casts
                // to void give both branches the same type.
                isAnswered ? void(noFiles.emplace()) : void(noAnswer.emplace());
                EXPECT_THROW(column->Open(), CmError);
            }
            // An error while opening says nothing about the contents. The column must neither pass
            // for empty nor be marked as damaged, and the next opening has to find everything
            // unchanged.
            EXPECT_FALSE(column.bank->IsEmpty());
            column->Open();
            EXPECT_FALSE(column.bank->IsDamaged());
            EXPECT_EQ(column.bank->GetTimeSlice(), Slice(0, 740));
            EXPECT_EQ(column.bank->GetSize(), column.bank->GetDirectorySize());
            EXPECT_EQ(column.ReadAll(), Numbered(0, 8));
        }
    }
}

TEST_F(ColumnFaults, IsNotEmptyIfThisUserMayNotReadIt) {
    CmTestColumn column;
    column.Write(Numbered(0, 8));
    column.Restart(/*writable=*/false);
    const std::string table = column.bank->GetDirectory().GetParentPath();
    std::filesystem::permissions(table, std::filesystem::perms::none);
    {
        // Needed because permissions do not stop the superuser from reading.
        const CmOrdinaryUser user({});
        EXPECT_THROW(column->Open(), CmError);
    }
    // Given back before the column is opened again, and also so that the folder can be removed at
    // the end.
    std::filesystem::permissions(table, std::filesystem::perms::owner_all);
    column->Open();
    EXPECT_EQ(column.ReadAll(), Numbered(0, 8));
}

// A network disk that is over its quota says so only when a file is closed.
TEST_F(ColumnFaults, RefusesRecordsAfterABlockFileWasLost) {
    struct CmOverQuota : CmForwardingFiles {
        int Close(int file) override {
            // Has to be asked before the file is closed, because the descriptor is invalid
            // afterwards.
            const bool wasWritten = (::fcntl(file, F_GETFL) & O_ACCMODE) != O_RDONLY;
            const int result = mNext.Close(file);
            if (!wasWritten) return result;
            errno = EDQUOT;
            return -1;
        }
    };
    CmTestColumn column;
    const CmScopedWriteCursor cursor(*column);
    for (const SmTestRecord& record : Numbered(0, 3)) Add(*cursor, record);
    const CmOverQuota disk;
    // Record 3 does not fit into the first block, so adding it closes that block's file, and this
    // is where the disk reports its error.
    EXPECT_THROW(Add(*cursor, Numbered(3)), CmWriteCursorError);
    EXPECT_TRUE(column->HasFatalError());
}

// Runs a step that may meet the damage, and heals the column if it does.
void Attempt(CmTestColumn& column, const std::function<void()>& step) {
    try {
        step();
    } catch (const CmError&) {
    }
    // Returns at once if the step left no fatal error, so it can follow each step.
    column->HandleFatalError();
}

TEST_F(ColumnFaults, DestroysNoRecordWhateverHappensToAnIndexFile) {
    CmTestColumn::CmFiles start = MakeStoredColumn();
    // Names that resemble those of the column in other letters, with leading zeros or with only
    // the suffix. They belong to somebody else and must be there at the end.
    const CmTestColumn::CmFiles foreign{
        {"certificate.xml", "<x/>"}, {"BLOCK12.BLK", "a"}, {"block007.blk", "b"}, {"SINDEX0.IDX", "c"}, {"x,tmp", "d"}};
    start.insert(foreign.begin(), foreign.end());
    CmTestColumn column;
    for (const char* name : {"pindex.idx", "cindex.idx", "sindex0.idx", "sindex1.idx"}) {
        const std::string intact = start[name];
        // Nothing means a missing file; an empty string and the first half are the two kinds of
        // cut file.
        std::vector<std::optional<std::string>> damages{std::nullopt, "", intact.substr(0, intact.size() / 2)};
        // Every field is made of four-byte words. These bits turn it into a neighbour's value or a distant one.
        for (std::size_t offset = 0; offset < intact.size(); offset += 4) {
            // Bit 0 changes a value by one, bit 5 by 32 and bit 20 by about a million, counted
            // within a word whose lowest byte comes first.
            for (const std::size_t bit : {0, 5, 20}) {
                damages.emplace_back(intact);
                (*damages.back())[offset + bit / 8] ^= static_cast<char>(1 << bit % 8);
            }
        }
        for (std::size_t index = 0; index < damages.size() && !HasFailure(); ++index) {
            SCOPED_TRACE(testing::Message() << name << ", damage " << index);
            CmTestColumn::CmFiles files = start;
            damages[index] ? void(files[name] = *damages[index]) : void(files.erase(name));
            column.SetFiles(files);
            column.Reopen();
            // Kept outside the step, so that the number of accepted records is still known if
            // adding one throws.
            int accepted = 8;
            Attempt(column, [&] {
                const CmScopedWriteCursor cursor(*column);
                for (; accepted < 11; ++accepted) Add(*cursor, Numbered(accepted));
            });
            // Covers records 3 and 4, and the next step covers record 7. Either may fail on the
            // damaged index, so the final check accepts these three as present or gone and demands
            // the others.
            Attempt(column, [&] { column->RemoveRecordsInTimeSlice(Slice(300, 440), Everything); });
            Attempt(column, [&] { column->RemoveRecordsInTimeSlice(Slice(700, 740), Everything); });
            Attempt(column, [&] {
                // The number follows from the begin, as 500 / 100 is 5. So each record that is
                // read is compared in full with what was written, whichever are left.
                for (const SmTestRecord& each : column.ReadAll()) EXPECT_EQ(each, Numbered(int(each.begin / 100)));
            });

            column.RepairInFull();
            const CmTestRecords found = column.ReadAll();
            for (int n = 0; n < accepted; ++n)
                EXPECT_TRUE(n == 3 || n == 4 || n == 7 || std::count(found.begin(), found.end(), Numbered(n))) << n;
            EXPECT_THAT(column.GetFiles(), testing::IsSupersetOf(foreign));
        }
    }
}

// --- Damages. Records 0 to 7 lie in three blocks, and each takes 40 bytes. ---

constexpr std::size_t StoredSize = 40, HeaderSize = SmRecordHeader::Size;

// The part of a file that a test has destroyed. A damage in an index file hits no record, so then
// all are expected back.
struct SmDamage {
    std::string file;
    std::size_t offset = 0;
    std::size_t size = 0;

    // Record 4 is the second of block 1 and lies at the bytes 40 to 79. A damage of 50 bytes from
    // offset 75 hits it and also record 5, which begins at 80.
    bool Hits(int n) const {
        const int block = n / 3;
        const std::size_t begin = StoredSize * static_cast<std::size_t>(n % 3);
        return file == GetBlockFileName(static_cast<std::uint32_t>(block)) && begin < offset + size &&
               offset < begin + StoredSize;
    }
};

// Reads on past records that cannot be read.
CmTestRecords ReadWhatIsReadable(CmTestColumn& column) {
    CmTestRecords records;
    const CmScopedReadCursor cursor(*column, SmVisibility::IncludeBuffered);
    // A record that cannot be read does not end the loop. Its error must be the one for reading a
    // record, and the cursor must still be able to move on.
    for (bool more = cursor->MoveFirst(); more; more = cursor->MoveNext()) {
        try {
            records.push_back(Read(*cursor));
        } catch (const CmReadCursorError& error) {
            EXPECT_EQ(error.GetErrorCode(), CmReadCursorError::GetRecord);
        }
    }
    return records;
}

// New records begin a little later, because a damaged time can make the last old one longer.
constexpr int FirstNew = 2000;

// Demands the undamaged records in their order and tolerates others between them, because a record
// that was hit may survive or come back changed. The search continues behind the last match.
void ExpectUndamagedRecords(CmTestColumn& column, const SmDamage& damage, int endOfNew = FirstNew) {
    const CmTestRecords found = ReadWhatIsReadable(column);
    auto position = found.begin();
    // Goes from 0 to 7 and then jumps to 2000. With the default end the loop stops at this jump,
    // so only the old records are checked.
    for (int n = 0; n != endOfNew; n = n == 7 ? FirstNew : n + 1) {
        if (damage.Hits(n)) continue;
        const auto record = std::find(position, found.end(), Numbered(n));
        ASSERT_TRUE(record != found.end()) << "record " << n << " of " << testing::PrintToString(found);
        position = record + 1;
    }
}

// Plays the column, keeps recording, and does the same after a restart.
void ExpectToLoseOnlyWhatWasHit(CmTestColumn& column, const SmDamage& damage) try {
    SCOPED_TRACE(testing::Message() << damage.file << " at " << damage.offset << ", " << damage.size << " bytes");
    if (!column->IsOpen()) column.Reopen();
    ExpectUndamagedRecords(column, damage);
    // New records must be accepted in spite of the damage, both before and after a restart. They
    // must also survive the full repair at the end.
    column.Write(Numbered(FirstNew, FirstNew + 2));
    ExpectUndamagedRecords(column, damage, FirstNew + 2);
    column.Reopen();
    ExpectUndamagedRecords(column, damage, FirstNew + 2);
    column.Write(Numbered(FirstNew + 2, FirstNew + 4));
    column.RepairInFull();
    ExpectUndamagedRecords(column, damage, FirstNew + 4);
} catch (const CmError& error) {
    ADD_FAILURE() << damage.file << " at " << damage.offset << "\n" << error.GetDescription();
}

// A kill leaves the last indexes open and the preallocation in place.
CmTestColumn::CmFiles Kill(CmTestColumn::CmFiles files) {
    // The marker at the end of an index file tells whether it was closed. The first secondary
    // table keeps its own, since only the last one was in use.
    for (const char* name : {"pindex.idx", "cindex.idx", "sindex1.idx"})
        files[name].replace(files[name].size() - MarkerSize, MarkerSize, OpenMarker);
    // Records 6 and 7 take 80 bytes, so this adds 20 zero bytes behind them.
    files["block2.blk"].resize(100);
    return files;
}

TEST_F(ColumnFaults, LosesOnlyTheRecordsThatAFlippedBitHits) {
    const CmTestColumn::CmFiles closed = MakeStoredColumn();
    CmTestColumn column;
    mClock.SetWallTime(At(1000));
    const auto flip = [&](const CmTestColumn::CmFiles& start, const std::string& name, std::size_t bit) {
        CmTestColumn::CmFiles files = start;
        // The shift comes before the exclusive or, so exactly one bit of the byte changes.
        files[name][bit / 8] = static_cast<char>(files[name][bit / 8] ^ 1 << bit % 8);
        column.SetFiles(files);
        column.Restart();
        SCOPED_TRACE(testing::Message() << "bit " << bit % 8);
        ExpectToLoseOnlyWhatWasHit(column, {name, bit / 8, 1});
    };
    // The number in each pair is the place in the block. The headers of records 0, 4 and 7 are
    // thus tested bit by bit, in a cleanly closed column and in a killed one.
    for (const CmTestColumn::CmFiles& start : {closed, Kill(closed)})
        for (const auto& [name, record] : {std::pair("block0.blk", 0), {"block1.blk", 1}, {"block2.blk", 1}})
            for (std::size_t bit = 0; bit != 8 * HeaderSize && !HasFailure(); ++bit)
                flip(start, name, 8 * StoredSize * record + bit);
    // Tries every eleventh bit to save time. As 11 and 8 have no common divisor, all eight
    // positions in a byte still have their turn: 0, 3, 6, 1 and so on.
    for (const auto& [name, intact] : closed)
        for (std::size_t bit = 0; name.ends_with(".idx") && bit < 8 * intact.size() && !HasFailure(); bit += 11)
            flip(closed, name, bit);
}

// Record 7 is the only one that no index describes, and its times lie among those of the others.
TEST_F(ColumnFaults, ARepairTellsWhatItDropsAndFreesTheRest) {
    CmTestColumn column;
    column.Write(Numbered(0, 8));
    column.SplitSecondaries(7);
    column.Stop();
    CmTestColumn::CmFiles files = Kill(column.GetFiles());
    const SmIndexTimes times = SmIndexTimes::Of(Slice(250, 260));
    files["block2.blk"].resize(1000);
    // Record 7 is the second in its block, so its times lie at byte 40. The new ones, 250 to 260,
    // fall between records 2 and 3 and contradict its place at the end.
    files["block2.blk"].replace(StoredSize, sizeof times, reinterpret_cast<const char*>(&times), sizeof times);
    column.SetFiles(files);
    column.Reopen();
    EXPECT_EQ(column.ReadAll(), Numbered(0, 7));
    EXPECT_EQ(column.messages[SmEventId::DamagedRecords].size(), 1u);
    // The space behind the records is freed, but the 40 bytes of the dropped record stay in the
    // file.
    EXPECT_EQ(std::filesystem::file_size(column.PathOf("block2.blk")), 2 * StoredSize);
    column.RepairInFull();
    // The second secondary table described only the dropped record, so after the full repair there
    // is nothing left for it.
    EXPECT_FALSE(std::filesystem::exists(column.PathOf("sindex1.idx")));
}

TEST_F(ColumnFaults, ADeletionSparesTheRecordsThatTheIndexHasLost) {
    CmTestColumn column;
    column.Write(Numbered(0, 3));
    column.Stop();
    const CmTestColumn::CmFiles intact = column.GetFiles();
    CmTestColumn::CmFiles damaged = intact;
    // Destroys the header of record 0 and removes the index, so the rebuilt index begins with
    // record 1.
    damaged["block0.blk"].replace(0, HeaderSize, HeaderSize, '\xFF');
    damaged.erase("pindex.idx");
    column.SetFiles(damaged);
    column.Reopen();
    EXPECT_EQ(column.ReadAll(), Numbered(1, 3));
    column.Stop();
    damaged = column.GetFiles();
    // Now the block holds record 0 again, but the index does not list it. The removal of 1 and 2
    // takes everything that is listed, and still the block file must not be deleted with them.
    damaged["block0.blk"] = intact.at("block0.blk");
    column.SetFiles(damaged);
    column.Reopen();
    column->RemoveRecordsInTimeSlice(Slice(100, 240), Everything);
    EXPECT_EQ(column.ReadAll(), Numbered(0, 1));
}

TEST_F(ColumnFaults, KeepsTheLastRecordOfACameraWhoseClockIsAhead) {
    // The clock stands at 0 while the last record begins at 200,000. A time in the future is not
    // by itself a reason to drop a record.
    mClock.SetWallTime(At(0));
    CmTestColumn column;
    column.Write({Numbered(0), Numbered(2000)});
    column.RepairInFull();
    EXPECT_EQ(column.ReadAll(), (CmTestRecords{Numbered(0), Numbered(2000)}));
}

TEST_F(ColumnFaults, KeepsThePictureThatLastsUntilTheNextOne) {
    const CmTestRecords pictures{{0, 300'000, "a"}, {300'000, 600'000, "b"}, {600'000, 900'000, "c"}};
    // Lies inside the last picture, whose end is still to come. A repair must neither drop nor
    // shorten it.
    mClock.SetWallTime(At(600'100));
    CmTestColumn column;
    column.Write(pictures);
    column.RepairInFull();
    EXPECT_EQ(column.ReadAll(), pictures);
}

TEST_F(ColumnFaults, LosesOnlyTheRecordsThatAnUnreadableOrMissingPartHits) {
    enum class SmKind { Zeroed, Unreadable, Cut, Missing };
    const CmTestColumn::CmFiles closed = MakeStoredColumn();
    CmTestColumn column;
    mClock.SetWallTime(At(1000));
    for (const CmTestColumn::CmFiles& start : {closed, Kill(closed)}) {
        for (const auto& [name, intact] : start) {
            for (const SmKind kind : {SmKind::Zeroed, SmKind::Unreadable, SmKind::Cut, SmKind::Missing}) {
                // Parts of 50 bytes in steps of 25 overlap, so a border between records is also
                // met from both sides.
                for (std::size_t offset = 0; offset < intact.size() && !HasFailure(); offset += 25) {
                    const std::size_t size = std::min<std::size_t>(50, intact.size() - offset);
                    for (const bool whileOpen : {false, true}) {
                        SCOPED_TRACE(testing::Message() << "kind " << int(kind) << (whileOpen ? " while open" : ""));
                        column.SetFiles(start);
                        // The damage comes either to a column that is already open or to one that
                        // has yet to open its files.
                        whileOpen ? column.Reopen() : column.Restart();
                        CmBadSectors disk;
                        const std::string path = column.PathOf(name);
                        SmDamage damage{name, offset, size};
                        if (kind == SmKind::Zeroed) {
                            std::fstream(path)
                                .seekp(std::streamoff(offset))
                                .write(std::string(size, '\0').data(), std::streamsize(size));
                        } else if (kind == SmKind::Unreadable) {
                            disk.Damage(path, offset, size);
                        } else {
                            // Everything from the offset on is lost. Half of the largest size is
                            // used so that the sum of offset and size does not overflow in Hits.
                            damage = {name, kind == SmKind::Cut ? offset : 0, SIZE_MAX / 2};
                            kind == SmKind::Cut ? std::filesystem::resize_file(path, offset)
                                                : void(std::filesystem::remove(path));
                        }
                        ExpectToLoseOnlyWhatWasHit(column, damage);
                    }
                    // A missing file has no offset, so one round is enough.
                    if (kind == SmKind::Missing) break;
                }
            }
        }
    }
}

TEST_F(ColumnFaults, NamesTheTableTheFileAndTheOffsetOfADamage) {
    CmTestColumn::CmFiles files = MakeStoredColumn();
    // Destroys the start of the second record in block 1, which is record 4. Its bytes reach from
    // 40 to 80, as the message must say.
    files["block1.blk"].replace(40, 32, 32, '\xFF');
    CmTestColumn column;
    column.SetFiles(files);
    column.Reopen();
    for (int n = 0; n != 2; ++n) EXPECT_EQ(ReadWhatIsReadable(column).size(), 7u);
    EXPECT_FALSE(column->HasFatalError());
    column.RepairInFull();
    EXPECT_EQ(column.ReadAll().size(), 7u);
    const auto names = testing::AllOf(testing::HasSubstr("table 'camera'"),
                                      testing::HasSubstr(column.PathOf("block1.blk") + ": offset 40 to 80"));
    // Two messages in all, although two readings and a repair came across the same damage.
    EXPECT_THAT(column.messages[SmEventId::DamagedRecords], testing::ElementsAre(names, names));

    // If index files contradict each other, the error names their folder.
    files = MakeStoredColumn();
    column.SetFiles(files);
    column.Reopen();
    // Replaces one secondary table by the other while the column is open. Both are well formed,
    // but they contradict the primary one. Reading then leads to a repair and still returns all
    // records.
    WriteText(column.PathOf("sindex0.idx"), files["sindex1.idx"]);
    EXPECT_EQ(column.ReadAll(), Numbered(0, 8));
    EXPECT_THAT(column.messages[SmEventId::HandlingColumnErrorBegun],
                testing::ElementsAre(testing::HasSubstr(column.bank->GetPath())));
}

TEST_F(ColumnFaults, TellsOfLostSubRecords) {
    SmBlockFileSettings oneBlock = CmTestColumn::TinyBlocks();
    // Large enough for the three records to share one block, so the offsets below can be counted
    // from its begin.
    oneBlock.maxBytesInBlockFile = 1000;
    CmTestColumn column(MediaColumnName, oneBlock);
    {
        std::vector<SmRecordData> parts;
        for (int n = 0; n != 5; ++n) parts.push_back({At(100 + 10 * n), At(105 + 10 * n), 0, 8, "a packet"});
        CmRecord group(parts);
        const CmScopedWriteCursor writer(*column);
        Add(*writer, Numbered(0));
        writer->AddRecord(group, {});
        Add(*writer, Numbered(2));
    }
    column.Stop();
    const CmTestColumn::CmFiles intact = column.GetFiles();
    // Record 0 takes the first 40 bytes. Behind it comes the group's own header and then its five
    // parts, each with a header and 8 bytes of payload, 40 in all.
    constexpr std::size_t group = StoredSize, firstPart = group + HeaderSize;
    struct SmCase {
        const char* name;
        std::size_t offset, size;
        char value;
        std::optional<std::size_t> parts;  // Nothing if the record cannot be read.
        bool isDamage;
    };
    // Only the parts before the damage are returned: with the third destroyed, two are left of
    // five. If the group's own header is lost, the record cannot be read at all. Parts out of
    // order end the list too, but are not reported as damage.
    for (const SmCase& c : {
             SmCase{"intact", 0, 0, 0, 5, false},
             SmCase{"the record's header", group, HeaderSize, 0, std::nullopt, true},
             SmCase{"both first headers", group, 2 * HeaderSize, 0, std::nullopt, true},
             SmCase{"the first part", firstPart, StoredSize, 0, 0, true},
             SmCase{"the third part", firstPart + 2 * StoredSize, StoredSize, 0, 2, true},
             SmCase{"all parts behind the first", firstPart + StoredSize, 4 * StoredSize, 0, 1, true},
             SmCase{"the third part is out of order", firstPart + 2 * StoredSize + 5, 1, '\xFF', 2, false},
         }) {
        SCOPED_TRACE(c.name);
        CmTestColumn::CmFiles files = intact;
        files["block0.blk"].replace(c.offset, c.size, c.size, c.value);
        column.SetFiles(files);
        column.Reopen();
        // Leaves out what the opening may have reported, so that only the readings below are
        // counted.
        column.messages.clear();
        const CmScopedReadCursor cursor(*column, SmVisibility::Committed);
        CmRecord record;
        ASSERT_TRUE(cursor->MoveTo(At(100), SmMoveMode::AtOrAfter));
        // The second reading must give the same result without a second message.
        for (int reading = 0; reading != 2; ++reading) {
            std::optional<std::size_t> parts;
            if (!CodeOf<CmReadCursorError>([&] { cursor->GetRecord(record); })) parts = record.GetSubRecords().size();
            EXPECT_EQ(parts, c.parts);
        }
        EXPECT_EQ(column.messages[SmEventId::DamagedRecords].size(), c.isDamage ? 1u : 0u);
        // A damaged group must not keep the cursor from the record behind it.
        ASSERT_TRUE(cursor->MoveNext());
        EXPECT_EQ(Read(*cursor), Numbered(2));
    }
}

TEST_F(ColumnFaults, DropsARecordThatContradictsTheOthersButDeletesNoBlock) {
    constexpr std::size_t yearsAhead = 7;  // The highest byte of a time.
    CmTestColumn::CmFiles files = MakeStoredColumn();
    // Record 2 begins at byte 80, and its two times lie at the offsets 0 and 8. Both get the same
    // addition in their second highest byte, so the record keeps its length and is wrong only in
    // its place among the others.
    for (const std::size_t time : {0, 8}) files["block0.blk"][80 + time + yearsAhead - 1] += 16;
    files.erase("sindex0.idx");
    files.erase("pindex.idx");
    CmTestColumn column;
    column.SetFiles(files);
    column.Reopen();
    CmTestRecords expected = Numbered(0, 8);
    expected.erase(expected.begin() + 2);
    EXPECT_EQ(column.ReadAll(), expected);

    // Two blocks that interleave cannot both be listed. The smaller one stays in the folder, and its number is not
    // used.
    column.SetFiles({});
    column.Reopen();
    // Leaves a gap at record 1. The block of the other column, which holds just that record,
    // therefore lies within the time of this one.
    const CmTestRecords larger{Numbered(0), Numbered(2), Numbered(3)};
    column.Write(larger);
    CmTestColumn other;
    other.Write({Numbered(1)});
    files = column.GetFiles();
    files["block1.blk"] = other.GetFiles()["block0.blk"];
    files.erase("sindex0.idx");
    files.erase("pindex.idx");
    column.SetFiles(files);
    column.Reopen();
    EXPECT_EQ(column.ReadAll(), larger);
    column.Write(Numbered(4, 8));
    // The new records need further blocks. The file left in the folder must keep its contents, so
    // its number may not be given to one of them.
    EXPECT_EQ(column.GetFiles()["block1.blk"], files["block1.blk"]);
}

TEST_F(ColumnFaults, DoesNotRetryACancelledRepair) {
    CmTestColumn::CmFiles files = MakeStoredColumn();
    files.erase("pindex.idx");
    CmTestColumn column;
    column.SetFiles(files);
    column.Restart();
    SmRepairInfo info;
    // Asked for before the start, so the repair stops at its first opportunity. It must leave the
    // files as they were, and the next opening without this request repairs the column.
    info.RequestStop();
    EXPECT_EQ(CodeOf<CmTableColumnError>([&] { column->Open(info); }), CmTableColumnError::Open);
    EXPECT_TRUE(info.GetProgress().started && info.GetProgress().finished);
    EXPECT_EQ(column.GetFiles(), files);
    column->Open();
    EXPECT_EQ(column.bank->GetTimeSlice(), Slice(0, 740));
    EXPECT_EQ(column.bank->GetSize(), column.bank->GetDirectorySize());
}

// Fails the test as soon as a file is opened for anything but reading, and names the file.
class CmWatchedFiles : public CmFaultyFiles {
public:
    int Open(int folder, const char* path, int flags, mode_t mode) override {
        EXPECT_EQ(flags & O_ACCMODE, O_RDONLY) << path;
        return CmFaultyFiles::Open(folder, path, flags, mode);
    }
};

TEST_F(ColumnFaults, ChangesNothingInABankThatIsNotWritable) {
    const CmTestColumn::CmFiles closed = MakeStoredColumn();
    CmTestColumn::CmFiles withoutIndexes = closed, unfinished = Kill(closed);
    std::erase_if(withoutIndexes, [](const auto& file) { return file.first.ends_with(".idx"); });
    unfinished["block0.blk,tmp"] = "half a copy";
    CmTestColumn column;
    // A cleanly closed column, one whose indexes have to be rebuilt, and one left by a kill with
    // an unfinished copy. All three must be readable without a change to the folder.
    for (const CmTestColumn::CmFiles& files : {closed, withoutIndexes, unfinished}) {
        column.SetFiles(files);
        column.changes = 0;
        const CmWatchedFiles watched;
        column.Restart(false);
        for (int opening = 0; opening != 2; ++opening) {
            column->Open();
            EXPECT_EQ(column.ReadAll(), Numbered(0, 8));
            column->RefreshCachedRecordValues();
            EXPECT_EQ(column.bank->GetTimeSlice(), Slice(0, 740));
            column->Close();
        }
        column->Open();
        EXPECT_EQ(column->ComputeSummary().lastMetaData, 7u);
        EXPECT_THROW(column->OpenWriteCursor(), CmWriteCursorError);
        // Covers record 0, because a removal that finds nothing to change would return before the
        // bank is checked. The expansion below likewise reaches back beyond the first record.
        EXPECT_THROW(column->RemoveRecordsInTimeSlice(Slice(0, 40), Everything), CmTableColumnError);
        EXPECT_THROW(column->RemoveAllRecords(), CmTableColumnError);
        EXPECT_THROW(column->ExpandTimeSlice(Slice(-10, 0)), CmTableColumnError);
        // A refused change is no damage, so the column stays usable.
        EXPECT_FALSE(column->HasFatalError());
        column.Stop();
        EXPECT_EQ(watched.GetChangeCount() + column.changes, 0);
        EXPECT_EQ(column.GetFiles(), files);
    }
}

TEST_F(ColumnFaults, LosesNoRecordToADiskThatFailsForAMoment) {
    struct SmMoment : CmForwardingFiles {
        // The reads from `failAt` on fail, as many as are given. With 3 and 5 these are the reads
        // 3 to 7, and read 8 succeeds again.
        SmMoment(int failAt, int failures) : begin(failAt), end(failAt + failures) {}
        ssize_t ReadAt(int file, void* buffer, std::size_t count, std::uint64_t offset) override {
            if (++reads < begin || reads >= end) return mNext.ReadAt(file, buffer, count, offset);
            errno = EIO;
            return -1;
        }
        const int begin, end;
        int reads = 0;
    };
    const CmTestColumn::CmFiles closed = MakeStoredColumn();
    // Without index files the column must be rebuilt from its blocks, and a read that fails during
    // this must not pass for a damaged record.
    CmTestColumn::CmFiles blocks = Kill(closed);
    std::erase_if(blocks, [](const auto& file) { return file.first.ends_with(".idx"); });
    CmTestColumn column;
    for (const CmTestColumn::CmFiles& files : {closed, blocks})
        for (const int failures : {5, 10, 20, 40})
            for (int failAt = 1, done = 0; !done; ++failAt) {
                column.SetFiles(files);
                column.Restart();
                {
                    const SmMoment moment(failAt, failures);
                    NmError::Attempt([&] { column->Open(); });
                    // Ends the loop once opening needs fewer reads than the number at which the
                    // trouble would begin.
                    done = moment.reads < failAt;
                }
                ASSERT_EQ(column.ReadAll(), Numbered(0, 8)) << failures << " failures from " << failAt;
            }
}

// A weak sector takes seconds. Whatever happens to the column meanwhile, a reader gets its record or an error.
TEST_F(ColumnFaults, IsNotLockedWhileTheDiskReadsARecord) {
    struct CmSlowDisk : CmForwardingFiles {
        ssize_t ReadAt(int file, void* buffer, std::size_t count, std::uint64_t offset) override {
            // Emptied before it is called, so the change happens during the first read only, and
            // the reads that it causes itself do not start it again.
            if (const auto work = std::exchange(meanwhile, nullptr)) work();
            return mNext.ReadAt(file, buffer, count, offset);
        }
        std::function<void()> meanwhile;
    };
    struct SmCase {
        const char* name;
        std::function<void(CmTestColumn&, CmWriteCursor&)> change;
        // Whether the change takes the record away. The reader must then get an error, and
        // otherwise the record unchanged.
        bool isGone = false;
    };
    const SmCase cases[] = {
        {"ANewRecord", [](auto&, auto& writer) { Add(writer, Numbered(5)); }},
        {"ANewBlock",
         [](auto&, auto& writer) {
             for (int n = 5; n != 8; ++n) Add(writer, Numbered(n));
         }},
        {"TheRecordMoves", [](auto& column, auto&) { column->RemoveRecordsInTimeSlice(Slice(300, 340), Everything); }},
        {"TheRecordIsCutOff",
         [](auto& column, auto&) { column->RemoveRecordsInTimeSlice(Slice(400, 440), Everything); }, true},
        {"AnotherTakesItsPlace",
         [](auto& column, auto& writer) {
             column->RemoveAllRecords();
             // Has the times of record 4 but another payload. The reader must not be given this
             // one as the record it asked for.
             SmTestRecord other = Numbered(4);
             other.payload = "anything";
             for (const SmTestRecord& each : {Numbered(3), other}) Add(writer, each);
         },
         true},
        {"ItsFolderIsMoved",
         [](auto& column, auto&) {
             // Closes and reopens the cursors in the middle of the read, as an operation does that
             // has to move the files.
             column->CloseCursorsTemporarily();
             column->ReopenCursors();
         }},
        {"ARepair",
         [](auto& column, auto& writer) {
             // The first write fails and raises a fatal error, which is handled before the
             // interrupted read goes on.
             const CmFaultyFiles files(1);
             EXPECT_THROW(Add(writer, Numbered(5)), CmWriteCursorError);
             column->HandleFatalError();
         }},
        {"TheDiskIsRemoved", [](auto& column, auto&) { column->Deactivate(); }, true},
    };
    for (const SmCase& each : cases) {
        SCOPED_TRACE(each.name);
        CmTestColumn column;
        const CmScopedWriteCursor writer(*column);
        for (const SmTestRecord& record : Numbered(0, 5)) Add(*writer, record);
        const CmScopedReadCursor reader(*column, SmVisibility::Committed);
        CmSlowDisk disk;
        bool wasFree = false;
        disk.meanwhile = [&] {
            // The lock is tried from another thread, because the reading thread might be let in
            // even if it held the lock itself. The thread is joined before the change begins, so
            // its result is complete and the lock is free again.
            std::thread([&] {
                NmThread::CmCriticalSectionLock lock(column->GetLock(), /*lockNow=*/false);
                wasFree = lock.TryLock();
            }).join();
            each.change(column, *writer);
        };
        const auto error = CodeOf<CmReadCursorError>([&] { EXPECT_EQ(Read(*reader), Numbered(4)); });
        // Requires an error exactly where the record is gone. In the other cases the comparison
        // above has already checked its contents.
        EXPECT_EQ(error.has_value(), each.isGone);
        EXPECT_TRUE(wasFree);
    }
}

// A kill has left it running. Only the table's other columns tell when it ended.
TEST_F(ColumnFaults, ARunningSequenceKeepsItsEndIfItsBankIsNotWritable) {
    CmTestColumn column(CommitSequenceColumnName);
    column->CommitState(At(0));
    // Taken without stopping the column first, so the sequence still has zero length in these
    // files.
    const CmTestColumn::CmFiles killed = column.GetFiles();
    column.SetFiles(killed);
    // The time at which the table's other columns end. The sequence that began at 0 therefore
    // reaches to 100.
    column.referenceTime = At(100);
    column.Restart(false);
    column->Open();
    column->RefreshCachedRecordValues();
    for (int opening = 0; opening != 2; ++opening) {
        // The second round reads the value after closing and reopening. As the bank cannot be
        // changed, the end cannot have been stored there and must still be known.
        EXPECT_EQ(column->GetCachedSummary().lastRecord, Slice(0, 100));
        column->Close();
        column->Open();
    }
}

}  // namespace
