// A column under failing writes, kills, power cuts and damaged files.
#include <gmock/gmock.h>
#include <sys/mman.h>

#include <algorithm>
#include <functional>

#include "Database/Column/ColumnForTests.h"
#include "Testing/Errors.h"
#include "Testing/FaultyFiles.h"
#include "Testing/ManualClock.h"

using namespace NmDatabase;
using namespace NmTesting;
using NmError::CmError;
using SmFault = CmFaultyFiles::SmFault;

namespace {

constexpr SmRemoval Everything{true, true, true};

class ColumnFaults : public testing::Test {
    CmSkippedSyncs mSkippedSyncs;
    CmManualClock mClock{SmSleeps::AdvanceTheClock};
};

// Records 0 to 7, in three blocks and two secondary tables that do not end where the blocks do.
CmTestColumn::CmFiles MakeStoredColumn() {
    CmTestColumn column;
    column.Write(Numbered(0, 8));
    column.SplitSecondaries(4);
    column.Stop();
    return column.GetFiles();
}

// What the workload has been promised. It is a plain value, so that a child process can share it.
struct SmProgress {
    static constexpr int Records = 15;
    int accepted = 8;
    int stored = 8;
    bool removing[Records] = {};
    bool removed[Records] = {};
    bool expanding = false;
    bool finished = false;
};

void RunWorkload(CmTestColumn& column, SmProgress& progress) {
    const auto append = [&](CmWriteCursor& cursor, int end) {
        for (; progress.accepted < end; ++progress.accepted) Add(cursor, Numbered(progress.accepted));
    };
    const auto remove = [&](int first, int last) {
        std::fill(progress.removing + first, progress.removing + last + 1, true);
        column->RemoveRecordsInTimeSlice(Slice(100 * first, 100 * last + 40), Everything);
        std::fill(progress.removed + first, progress.removed + last + 1, true);
    };
    const auto noteClose = [&] {
        if (const auto error = column->GetFatalError()) throw *error;
        progress.stored = progress.accepted;
    };
    column.Reopen();
    {
        const CmScopedWriteCursor cursor(*column);
        const CmScopedReadCursor reader(*column, SmVisibility::Committed);
        append(*cursor, 11);
        remove(1, 1);  // Compacts a block.
        remove(3, 6);  // Deletes one and compacts the next.
        append(*cursor, 13);
    }
    noteClose();
    remove(11, 11);  // Cuts a tail, without a writer.
    progress.expanding = true;
    column->ExpandTimeSlice(Slice(-50, 1250));
    append(*CmScopedWriteCursor(*column), SmProgress::Records);
    noteClose();
    progress.finished = true;
}

enum class SmCrash { Process, Power };

void CheckSurvivors(CmTestColumn& column, const SmProgress& progress, SmCrash crash) {
    ASSERT_NO_THROW(column.Reopen());
    CmTestRecords found = column.ReadAll();
    for (SmTestRecord& record : found) {
        if (progress.expanding && record.begin == -50) record.begin = 0;
        if (progress.expanding && record.end == 1250) record.end = 1240;
    }
    CmTestRecords expected;
    for (int n = 0; n <= progress.accepted && n < SmProgress::Records; ++n) {
        const bool isThere = std::count(found.begin(), found.end(), Numbered(n)) != 0;
        const bool isSafe = n < (crash == SmCrash::Power ? progress.stored : progress.accepted);
        const bool isGone = progress.removed[n] && (crash == SmCrash::Process || progress.finished);
        if (!isGone && (isThere || (isSafe && !progress.removing[n]))) expected.push_back(Numbered(n));
    }
    ASSERT_EQ(found, expected);

    CmTestRecords all = column.ReadAll();
    column.Write({Numbered(20)});
    all.push_back(Numbered(20));
    EXPECT_EQ(column.bank->GetSize(), column.bank->GetDirectorySize());
    column.RepairInFull();
    EXPECT_EQ(column.ReadAll(), all);
}

void TryWorkload(CmTestColumn& column, SmProgress& progress) {
    try {
        RunWorkload(column, progress);
    } catch (const CmError&) {
    }
    column.Stop();
}

TEST_F(ColumnFaults, KeepsEveryAcceptedRecordWhicheverWriteFails) {
    const CmTestColumn::CmFiles start = MakeStoredColumn();
    CmTestColumn column;
    for (const SmFault fault : {SmFault::Once, SmFault::AllAfter}) {
        for (int failAt = 1, done = 0; !done && !HasFailure(); ++failAt) {
            SCOPED_TRACE(testing::Message() << "fault " << int(fault) << " at " << failAt);
            column.SetFiles(start);
            SmProgress progress;
            {
                const CmFaultyFiles files(failAt, fault);
                TryWorkload(column, progress);
                done = !files.HasStruck();
            }
            column.Restart();
            if (done || progress.finished) {
                EXPECT_TRUE(progress.finished && !column->NeedsRepair());
            }
            CheckSurvivors(column, progress, SmCrash::Process);
        }
    }
}

TEST_F(ColumnFaults, KeepsEveryAcceptedRecordWhereverTheProcessIsKilled) {
    const CmTestColumn::CmFiles start = MakeStoredColumn();
    CmTestColumn column;
    void* const shared = ::mmap(nullptr, sizeof(SmProgress), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0);
    ASSERT_NE(shared, MAP_FAILED);
    for (int killAt = 1, killed = 1; killed && !HasFailure(); ++killAt) {
        SCOPED_TRACE(killAt);
        column.SetFiles(start);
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
    for (const SmLoss loss : {SmLoss::Everything, SmLoss::ContentsOnly, SmLoss::NamesOnly}) {
        for (int cutAt = 1, done = 0; !done && !HasFailure(); ++cutAt) {
            SCOPED_TRACE(testing::Message() << "loss " << int(loss) << " at " << cutAt);
            column.SetFiles(start);
            SmProgress progress;
            {
                const CmPowerCut power(column.folder.GetPath(), cutAt, loss);
                TryWorkload(column, progress);
                done = !power.HasStruck();
            }
            CheckSurvivors(column, progress, SmCrash::Power);
        }
    }
}

TEST_F(ColumnFaults, SurvivesAFailureOfTheRepairItself) {
    CmTestColumn::CmFiles start = MakeStoredColumn();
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
                column.Restart();
                {
                    const CmFaultyFiles files(failAt, fault);
                    SmRepairInfo info;
                    const auto code =
                        CodeOf<CmTableColumnError>([&] { column->Repair(info, SmRepairWhen::Always, depth); });
                    done = !files.HasStruck();
                    EXPECT_TRUE(code ? code == CmTableColumnError::Repair : !column->NeedsRepair());
                }
                column->Open();
                EXPECT_EQ(column.ReadAll(), Numbered(0, 8));
            }
        }
    }
}

TEST_F(ColumnFaults, KeepsARunningSequenceWhicheverWriteFailsWhileItIsMoved) {
    for (int failAt = 1, done = 0; !done; ++failAt) {
        CmTestColumn column(CommitSequenceColumnName);
        column.Write({{100, 100}});
        {
            const CmFaultyFiles files(failAt);
            CodeOf<CmTableColumnError>([&] { column->RemoveRecordsInTimeSlice(Slice(0, 500), {true, true, false}); });
            done = !files.HasStruck();
        }
        column.Reopen();
        EXPECT_THAT(column.ReadAll(), testing::AnyOf(CmTestRecords{{100, 100}}, CmTestRecords{{500, 500}})) << failAt;
    }
}

TEST_F(ColumnFaults, RefusesWorkAfterAFailureUntilItIsHandled) {
    CmTestColumn column;
    const CmScopedWriteCursor writer(*column);
    for (const SmTestRecord& record : Numbered(0, 4)) Add(*writer, record);
    const CmScopedReadCursor reader(*column, SmVisibility::Committed);
    reader->MovePrevious();
    {
        const CmFaultyFiles files(1, SmFault::AllAfter);
        EXPECT_EQ(CodeOf<CmWriteCursorError>([&] { Add(*writer, Numbered(4)); }), CmWriteCursorError::AddRecord);
        EXPECT_EQ(CodeOf<CmTableColumnError>([&] { column->HandleFatalError(); }),
                  CmTableColumnError::HandleFatalError);
    }
    ASSERT_TRUE(column->HasFatalError());
    EXPECT_EQ(column->GetFatalError()->GetMessage(), "Fatal error occurred while adding record to write cursor!");
    EXPECT_EQ(CodeOf<CmReadCursorError>([&] { reader->GetTimeSlice(); }), CmReadCursorError::PendingFatalError);

    column->HandleFatalError();
    EXPECT_EQ(Read(*reader), Numbered(2));
    Add(*writer, Numbered(4));
    EXPECT_EQ(column.ReadAll(), Numbered(0, 5));
    EXPECT_EQ(column.messages[SmEventId::HandlingColumnErrorBegun].size(), 2u);
    EXPECT_EQ(column.messages[SmEventId::HandlingColumnErrorFailed].size(), 1u);
    EXPECT_EQ(column.messages[SmEventId::HandlingColumnErrorSucceeded].size(), 1u);
}

// Runs a step that may meet the damage, and heals the column if it does.
void Attempt(CmTestColumn& column, const std::function<void()>& step) {
    try {
        step();
    } catch (const CmError&) {
    }
    column->HandleFatalError();
}

TEST_F(ColumnFaults, DestroysNoRecordWhateverHappensToAnIndexFile) {
    CmTestColumn::CmFiles start = MakeStoredColumn();
    const CmTestColumn::CmFiles foreign{
        {"certificate.xml", "<x/>"}, {"BLOCK12.BLK", "a"}, {"block007.blk", "b"}, {"SINDEX0.IDX", "c"}, {"x,tmp", "d"}};
    start.insert(foreign.begin(), foreign.end());
    CmTestColumn column;
    for (const char* name : {"pindex.idx", "cindex.idx", "sindex0.idx", "sindex1.idx"}) {
        const std::string intact = start[name];
        std::vector<std::optional<std::string>> damages{std::nullopt, "", intact.substr(0, intact.size() / 2)};
        // Every field is made of four-byte words. These bits turn it into a neighbour's value or a distant one.
        for (std::size_t offset = 0; offset < intact.size(); offset += 4) {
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
            int accepted = 8;
            Attempt(column, [&] {
                const CmScopedWriteCursor cursor(*column);
                for (; accepted < 11; ++accepted) Add(*cursor, Numbered(accepted));
            });
            Attempt(column, [&] { column->RemoveRecordsInTimeSlice(Slice(300, 440), Everything); });
            Attempt(column, [&] { column->RemoveRecordsInTimeSlice(Slice(700, 740), Everything); });
            Attempt(column, [&] {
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

TEST_F(ColumnFaults, LosesOnlyTheRestOfABlockToADamagedHeader) {
    CmTestColumn::CmFiles files = MakeStoredColumn();
    files["block1.blk"].replace(40, 32, 32, '\xFF');
    CmTestColumn column;
    column.SetFiles(files);
    column.Reopen();
    EXPECT_EQ(CodeOf<CmReadCursorError>([&] { column.ReadAll(); }), CmReadCursorError::GetRecord);
    column.Stop();
    EXPECT_FALSE(column.GetFiles().contains("pindex.idx"));
    column.Reopen();
    EXPECT_EQ(column.ReadAll(),
              (CmTestRecords{Numbered(0), Numbered(1), Numbered(2), Numbered(3), Numbered(6), Numbered(7)}));
}

TEST_F(ColumnFaults, DeletesAnOverlappingBlockOnlyInAFullRepair) {
    CmTestColumn column, other;
    column.Write({Numbered(0), Numbered(2)});
    other.Write({Numbered(1)});
    WriteText(column.PathOf("block5.blk"), other.GetFiles()["block0.blk"]);
    std::filesystem::remove(column.PathOf("sindex0.idx"));
    column.Restart();
    SmRepairInfo info;
    EXPECT_EQ(CodeOf<CmTableColumnError>([&] { column->Repair(info, SmRepairWhen::Always, SmRepairDepth::Normal); }),
              CmTableColumnError::Repair);
    EXPECT_TRUE(column.GetFiles().contains("block5.blk"));
    column->Open();
    EXPECT_EQ(column.ReadAll(), (CmTestRecords{Numbered(0), Numbered(2)}));
}

TEST_F(ColumnFaults, DoesNotRetryACancelledRepair) {
    CmTestColumn::CmFiles files = MakeStoredColumn();
    files.erase("pindex.idx");
    CmTestColumn column;
    column.SetFiles(files);
    column.Restart();
    SmRepairInfo info;
    info.RequestStop();
    EXPECT_EQ(CodeOf<CmTableColumnError>([&] { column->Open(info); }), CmTableColumnError::Open);
    EXPECT_TRUE(info.GetProgress().started && info.GetProgress().finished);
    EXPECT_EQ(column.GetFiles(), files);
    column->Open();
    EXPECT_EQ(column.bank->GetTimeSlice(), Slice(0, 740));
    EXPECT_EQ(column.bank->GetSize(), column.bank->GetDirectorySize());
}

class CmWatchedFiles : public CmFaultyFiles {
public:
    int Open(int folder, const char* path, int flags, mode_t mode) override {
        EXPECT_EQ(flags & O_ACCMODE, O_RDONLY) << path;
        return CmFaultyFiles::Open(folder, path, flags, mode);
    }
};

TEST_F(ColumnFaults, ChangesNothingInABankThatIsNotWritable) {
    CmTestColumn::CmFiles files = MakeStoredColumn();
    files["block2.blk"].resize(50);
    CmTestColumn column;
    column.SetFiles(files);
    column.changes = 0;
    const CmWatchedFiles watched;
    column.Restart(false);
    EXPECT_EQ(column->GetNumberOfRecords(SmVisibility::Committed), 8u);
    SmRepairInfo info;
    EXPECT_EQ(CodeOf<CmTableColumnError>([&] { column->Repair(info, SmRepairWhen::Always, SmRepairDepth::Full); }),
              CmTableColumnError::Repair);
    column->Open();
    EXPECT_EQ(column->ComputeSummary().lastMetaData, 7u);
    EXPECT_THROW(column->OpenWriteCursor(), CmWriteCursorError);
    EXPECT_THROW(column->RemoveRecordsInTimeSlice(Slice(0, 40), Everything), CmTableColumnError);
    EXPECT_THROW(column->RemoveAllRecords(), CmTableColumnError);
    EXPECT_THROW(column->ExpandTimeSlice(Slice(-10, 0)), CmTableColumnError);
    EXPECT_FALSE(column->HasFatalError());

    EXPECT_THROW(column.ReadAll(), CmReadCursorError);
    column->HandleFatalError();
    EXPECT_EQ(CmScopedReadCursor(*column, SmVisibility::Committed)->GetMetaDataOfFirstRecord(), 0u);
    EXPECT_THROW(column.ReadAll(), CmReadCursorError);
    column.Stop();
    EXPECT_EQ(watched.GetChangeCount() + column.changes, 0);
    EXPECT_EQ(column.GetFiles(), files);
}

}  // namespace
