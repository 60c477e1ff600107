// A column on a healthy disk.
#include <gmock/gmock.h>

#include <condition_variable>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <mutex>
#include <optional>
#include <random>
#include <thread>

#include "Database/Column/ColumnForTests.h"
#include "Testing/Errors.h"
#include "Testing/FaultyFiles.h"
#include "Testing/Resources.h"

using namespace NmDatabase;
using namespace NmTesting;
using NmTimeStamp::CmTimeSlice;
using NmTimeStamp::CmTimeSpan;
using testing::ElementsAre;

namespace {

// The three switches cover committed records, buffered records and zero-length ones. RemoveRows in
// the model below spells out how they combine.
constexpr SmRemoval Everything{true, true, true};
constexpr SmVisibility Committed = SmVisibility::Committed, All = SmVisibility::IncludeBuffered;

// The member belongs to the fixture, so it exists before a test creates its first column and
// outlives the objects that are local to the test.
class Column : public testing::Test {
    CmSkippedSyncs mSkippedSyncs;
};

// The rest is appended without quotes, so a caller can pass further arguments or a shell
// redirection. The tests take a result of zero as success.
int RunScript(const CmTestColumn& column, const std::string& action, const std::string& rest) {
    return std::system(("python3 '" SCRIPT "' " + action + " '" + column.PathOf("") + "' " + rest).c_str());
}

// Compares what the script reads with the expected records, one line each: absolute begin,
// absolute end, flags and payload, separated by spaces.
void ExpectScriptReads(const CmTestColumn& column, const CmTestRecords& records) {
    // The slash binds tighter than the plus, so the closing quote becomes part of the last path
    // component. The listing goes beside the folder of the column, not into it, so it does not
    // count as one of the column's files.
    ASSERT_EQ(RunScript(column, "read", "> '" + column.folder / "listing'"), 0);
    std::string expected;
    for (const SmTestRecord& each : records)
        expected += std::to_string(TimeOrigin + each.begin) + " " + std::to_string(TimeOrigin + each.end) + " " +
                    std::to_string(each.flags) + " " + each.payload + "\n";
    EXPECT_EQ(ReadText(column.folder / "listing"), expected);
}

TEST_F(Column, StoresTheDocumentedBytes) {
    CmTestColumn column(MediaColumnName, SmBlockFileSettings::GetServerDefaults());
    column.Write({{0, 40, "abc"}});
    CmTestColumn::CmFiles files = column.GetFiles();
    // The length has to be given, because the literal starts with a null byte and would otherwise
    // make an empty string. The 35 bytes are 3 of payload after a header of 32.
    EXPECT_EQ(files["block0.blk"], std::string("\x00\x00\x6D\xC6\x47\x17\xDA\x01\x80\x1A\x73\xC6\x47\x17\xDA\x01"
                                               "\0\0\0\0\0\0\0\0\3\0\0\0\0\0\0\0abc",
                                               35));
    // One record makes a table of 8 bytes plus one entry of 40.
    EXPECT_EQ(files["sindex0.idx"].size(), 48u);
    EXPECT_EQ(files["pindex.idx"].size(), 32u);
    EXPECT_EQ(files["cindex.idx"].size(), 36u);
    EXPECT_EQ(column.bank->GetSize(), 35u + 48 + 32 + 36);
}

// Goes both ways: the column must read what the script wrote, and the script must read what the
// column has added and removed.
TEST_F(Column, ExchangesFoldersWithAnIndependentImplementation) {
    for (const char* layout : {"current", "old"}) {
        SCOPED_TRACE(layout);
        CmTestColumn column;
        column.SetFiles({});
        ASSERT_EQ(RunScript(column, "write", layout), 0);
        const CmTestColumn::CmFiles made = column.GetFiles();
        column.Reopen();
        EXPECT_EQ(column.ReadAll(), Numbered(0, 7));
        // Opening and reading a folder of either layout must leave its files as they were, byte
        // for byte.
        EXPECT_EQ(column.GetFiles(), made);

        column.Write(Numbered(7, 11));
        // Record 3 lasts from 300 to 340, so this slice takes exactly that one. It is the fourth
        // element, hence the offset of 3 in the erase below.
        column->RemoveRecordsInTimeSlice(Slice(300, 340), Everything);
        CmTestRecords expected = Numbered(0, 11);
        expected.erase(expected.begin() + 3);
        ExpectScriptReads(column, expected);
        EXPECT_TRUE(column.GetFiles().contains("block0.blk")) << "the smallest free number is used";
        // The size that the bank keeps up to date while writing and removing must match what
        // really lies in the directory.
        EXPECT_EQ(column.bank->GetSize(), column.bank->GetDirectorySize());
    }
}

TEST_F(Column, StartsANewSecondaryTableAfter2001RecordsAlsoAcrossReopening) {
    CmTestColumn column(MediaColumnName, SmBlockFileSettings::GetServerDefaults());
    column.Write(Numbered(0, 2001));
    // The first call fills sindex0 to its limit of 2001 entries. These 2002 records then fill
    // sindex1 in the same way and leave a single entry for sindex2.
    column.Write(Numbered(2001, 4003));
    CmTestColumn::CmFiles files = column.GetFiles();
    EXPECT_EQ(files["sindex0.idx"].size(), 8u + 40 * 2001);
    EXPECT_EQ(files["sindex1.idx"].size(), 8u + 40 * 2001);
    EXPECT_EQ(files["sindex2.idx"].size(), 8u + 40);
    column.RepairInFull();
    // A full repair ends the first table after 2000 entries, one fewer than writing does. Code
    // that reads the tables must therefore not assume a fixed count, and the records themselves
    // stay the same.
    EXPECT_EQ(column.GetFiles()["sindex0.idx"].size(), 8u + 40 * 2000);
    EXPECT_EQ(column.ReadAll(), Numbered(0, 4003));
}

TEST_F(Column, GivesAnOversizedRecordABlockOfItsOwn) {
    CmTestColumn column;
    // The large record comes first, when no block holds anything yet. It must be accepted all the
    // same, and the small one after it must go into the next block.
    column.Write({{0, 1, std::string(500, 'x')}, Numbered(1)});
    CmDataFiles files;
    column->GetDataFiles(Slice(0, 1000), files);
    EXPECT_THAT(files[column.bank->GetPath()], ElementsAre("block0.blk", "block1.blk"));
}

// Offsets within a block have 32 bits, so a block has to end before 4 GiB even if the settings
// allow more.
TEST_F(Column, StartsANewBlockBeforeOffsetsWouldWrap) {
    SmBlockFileSettings settings = CmTestColumn::TinyBlocks();
    // With 8 GiB allowed, the configured size cannot be what ends the block.
    settings.maxBytesInBlockFile = std::uint64_t{8} << 30;
    CmTestColumn column(MediaColumnName, settings);
    column.Write({Numbered(0)});

    // The record grows, in a sparse file, until the block has room for just one more.
    constexpr std::uint32_t blockSize = UINT32_MAX - 40, payloadSize = blockSize - SmRecordHeader::Size;
    constexpr std::size_t payloadSizeOffset = 24;
    std::string block = column.GetFiles()["block0.blk"];
    // Only the size in the header is changed. The payload that it promises comes from enlarging
    // the file afterwards, which needs no data to be written.
    std::memcpy(&block[payloadSizeOffset], &payloadSize, sizeof payloadSize);
    // Only the block is handed over, without index files, so reopening has to work from the block
    // itself.
    column.SetFiles({{"block0.blk", block}});
    std::filesystem::resize_file(column.PathOf("block0.blk"), blockSize);
    column.Reopen();

    // Record 1 takes 40 bytes, a header of 32 and a payload of 8, and so fills the block up to
    // UINT32_MAX exactly. Record 2 would pass that limit and has to start another block.
    column.Write(Numbered(1, 3));
    column.RepairInFull();
    EXPECT_EQ(std::filesystem::file_size(column.PathOf("block0.blk")), UINT32_MAX);
    // A new read cursor stands on the latest record, so the first Read needs no move. Going back
    // one record crosses into the huge block. Record 0 is not read, since its payload is almost 4
    // GiB.
    const CmScopedReadCursor cursor(*column, All);
    EXPECT_EQ(Read(*cursor), Numbered(2));
    ASSERT_TRUE(cursor->MovePrevious());
    EXPECT_EQ(Read(*cursor), Numbered(1));
}

TEST_F(Column, DropsLateRecordsWithAnEventAndRefusesInvalidOnes) {
    CmTestColumn column;
    const CmScopedWriteCursor cursor(*column);
    // The second record begins at 19, before the first has ended at 20, and is dropped. The third
    // begins at 20 and is kept although it has no length. The fourth begins at 20 as well, like
    // the record before it, and is dropped for that reason.
    for (const SmTestRecord& record : CmTestRecords{{10, 20}, {19, 30}, {20, 20}, {20, 30}}) Add(*cursor, record);
    EXPECT_EQ(CodeOf<CmWriteCursorError>([&] { Add(*cursor, {50, 40}); }), CmWriteCursorError::AddRecord);
    // An invalid record is the caller's mistake. It must not put the column into the failed state,
    // which would block later operations.
    EXPECT_FALSE(column->HasFatalError());
    EXPECT_EQ(column.ReadAll(), (CmTestRecords{{10, 20}, {20, 20}}));
    EXPECT_THAT(
        column.messages[SmEventId::RecordIgnored],
        ElementsAre(testing::HasSubstr("]) that was earlier than the end time stamp of the latest added record"),
                    testing::HasSubstr("]) that matches both the begin and end time stamp of the latest")));
    // The range is reported once, right after the first committed record, so it does not include
    // the record added at 20.
    EXPECT_THAT(column.messages[SmEventId::ColumnWritten], ElementsAre("1700000000010,1700000000020"));
}

TEST_F(Column, EncryptsThePayloadButHashesThePlainRecord) {
    CmTestColumn column;
    column.encryption = {encryption_algorithm_t::Aes, 0, "0123456789abcdef"};
    const SmRecordData parts[] = {{At(0), At(10), 0, 6, "secret"}, {At(10), At(20), 0, 6, "second"}};
    CmRecord bundle{std::span(parts)}, read;
    // The cursor is a temporary that is closed at the end of the statement, so the files are
    // complete when the next one looks at them.
    CmScopedWriteCursor(*column)->AddRecord(bundle, {.hashing = signing_algorithm_t::Sha2});
    EXPECT_EQ(column.GetFiles()["block0.blk"].find("secret"), std::string::npos);
    CmScopedReadCursor(*column, Committed)->GetRecord(read);
    EXPECT_EQ(read.GetNumberOfSubRecords(), 2);
    // The hashes are recalculated from the record as it was read back, after decryption. They
    // match the pending ones only if those were made from plain data too.
    EXPECT_EQ(column->GetPendingHashLists(), CmHashLists{CalculateRecordHashes(read, signing_algorithm_t::Sha2)});
}

TEST_F(Column, HandsOutTheHashesOfCommittedRecordsThatStillExist) {
    CmTestColumn column;
    const CmScopedWriteCursor cursor(*column);
    column->BeginBufferingRecords();
    for (const SmTestRecord& record : Numbered(0, 6)) Add(*cursor, record, {.hashing = signing_algorithm_t::Sha2});
    CmHashLists taken;
    column->TakeRecordHashes({}, 0, taken);
    // Takes records 0 and 1, which end at 40 and 140. Record 2 begins at 200 and stays, so the
    // commit below finds records 2 to 5.
    column->RemoveRecordsInTimeSlice(Slice(0, 199), Everything);
    column->CommitRecords(At(0));
    // Records 2 to 4 run from 200 to 440, which is 240 milliseconds. A minimum of 241 is therefore
    // not reached, while 240 hands out those three and leaves record 5 pending.
    column->TakeRecordHashes(CmTimeSpan::FromMilliseconds(241), 1, taken);
    EXPECT_TRUE(taken.empty());
    column->TakeRecordHashes(CmTimeSpan::FromMilliseconds(240), 1, taken);
    ASSERT_EQ(taken.size(), 3u);
    EXPECT_EQ(taken[0][0].first, Slice(200, 240));
    EXPECT_EQ(column->GetPendingHashLists().size(), 1u);
}

// Buffered records are committed in whole runs, while clearing the buffer by age works record by
// record.
TEST_F(Column, CommitsWholeRunsFromTheGivenTimeOn) {
    CmTestColumn column;
    {
        const CmScopedWriteCursor cursor(*column);
        column->BeginBufferingRecords();
        for (const SmTestRecord& record : Numbered(0, 30)) Add(*cursor, record);
        // The run around 1500 consists of records 10 to 19. The commit starts with the first
        // record of that run, so it returns the slice from 1000 to 1040 and not one at 1500.
        EXPECT_EQ(column->GetBufferedTimeSliceAt(At(1500)), Slice(1000, 1940));
        EXPECT_EQ(column->CommitRecords(At(1500)), Slice(1000, 1040));
        // The longest possible span must neither overflow nor remove anything.
        column->ClearBuffer(CmTimeSpan::FromTicks(INT64_MAX), SmClearBuffer::KeepNewest);
        // The newest record ends at 2940, and 2500 milliseconds before that is 440. Record 4 ends
        // just then and goes, and record 5 is the first to stay.
        column->ClearBuffer(CmTimeSpan::FromMilliseconds(2500), SmClearBuffer::KeepNewest);
        EXPECT_EQ(column.ReadAll(), Numbered(5, 30));
    }
    // Closing the write cursor has dropped records 5 to 9, which were still buffered. The
    // committed ones remain.
    EXPECT_EQ(column.ReadAll(), Numbered(10, 30));
}

// Takes effect merely by existing, so a test declares one where counting is to start. A sync is
// counted and reported as successful without being passed on.
class CmSyncCounter : public CmForwardingFiles {
public:
    int Sync(int) override { return ++syncs, 0; }
    int syncs = 0;
};

TEST_F(Column, KeepsAPreBufferLevelWithoutSyncing) {
    CmTestColumn column;
    const CmScopedWriteCursor cursor(*column);
    column->BeginBufferingRecords();
    const CmSyncCounter counter;
    for (int n = 0; n < 3000; ++n) {
        Add(*cursor, Numbered(n));
        // Trimming happens after every tenth record only, as n reaches 9, 19, 29 and so on.
        if (n % 10 != 9) continue;
        // The cutoff lies in the middle of record n - 20, which lasts 40 milliseconds, so that
        // record must survive. Records n - 20 to n make 21, and the upper bound below leaves room
        // for two more.
        const NmTimeStamp::CmTimeStamp cutoff = At(100 * (n - 20) + 20);
        ASSERT_LE(column->RemoveOutdatedBufferedRecordsOnMaster(cutoff), cutoff);
        ASSERT_LE(column->GetNumberOfRecords(All), 23u);
        ASSERT_GE(column->GetNumberOfRecords(All), std::uint64_t(std::min(n + 1, 21)));
    }
    // Trimmed records must also give up their files, or 3000 records would leave far more of them
    // behind.
    EXPECT_LE(column.GetFiles().size(), 12u);
    EXPECT_EQ(counter.syncs, 0);
}

TEST_F(Column, TrimsBufferedRecordsBetweenRecordingsToTheRecord) {
    CmTestColumn column(MediaColumnName, SmBlockFileSettings::GetServerDefaults());
    const CmScopedWriteCursor cursor(*column);
    column->BeginBufferingRecords();
    for (int n = 0; n < 6; ++n)
        Add(*cursor, Numbered(n), {.commit = n % 3 == 0 ? SmCommit::Immediately : SmCommit::UnlessBuffering});
    // Record 4 ends at 440 and goes together with 1 and 2. Record 5 begins at 500 and stays.
    column->RemoveOutdatedBufferedRecords(At(450));
    EXPECT_EQ(column.ReadAll(), (CmTestRecords{Numbered(0), Numbered(3), Numbered(5)}));
}

// Each removal rewrites its block, so it has to wait until it is worth it. The recorder waits for no disk meanwhile.
TEST_F(Column, RewritesABlockOnlyAFewTimesToTrimTheBuffersBetweenEvents) {
    struct SmRewriteCounter : CmForwardingFiles {
        // Counts rewritten files by their renames, and passes the call on because the column needs
        // the new file in place.
        int Rename(const char* source, const char* target, unsigned flags) override {
            return ++rewrites, mNext.Rename(source, target, flags);
        }
        int Sync(int) override { return ++syncs, 0; }
        int rewrites = 0, syncs = 0;
    };
    constexpr int records = 2400, interval = 60, kept = 10;
    // The last 10 of every 60 records belong to an event: 50 to 59, 110 to 119 and so on, which
    // makes 40 events in all.
    const auto isInEvent = [](int n) { return n % interval >= interval - kept; };
    CmTestColumn column(MediaColumnName, SmBlockFileSettings::GetServerDefaults());
    const CmScopedWriteCursor cursor(*column);
    column->BeginBufferingRecords();
    const SmRewriteCounter counter;
    CmTestRecords committed;
    for (int n = 0; n < records; ++n) {
        Add(*cursor, Numbered(n), {.commit = isInEvent(n) ? SmCommit::Immediately : SmCommit::UnlessBuffering});
        // Asks for everything before the previous ten records to go, after each single record. The
        // column may put the work off.
        column->RemoveOutdatedBufferedRecords(At(100 * (n - kept)));
        if (isInEvent(n)) committed.push_back(Numbered(n));
        // Bounds the delay: beyond the committed records and one interval, at most half as many
        // outdated records as have been written may still be waiting.
        ASSERT_LE(column->GetNumberOfRecords(All), committed.size() + interval + static_cast<std::size_t>(n) / 2);
    }
    EXPECT_LE(counter.rewrites, 20);
    EXPECT_EQ(counter.syncs, 0);
    // Outdated buffered records may still be waiting to be removed at the end, so only the
    // committed ones are compared.
    EXPECT_EQ(column.ReadAll(SmVisibility::Committed), committed);
}

TEST_F(Column, AnEventRewritesNoEarlierRecording) {
    struct SmRewrittenBytes : CmForwardingFiles {
        int Rename(const char* source, const char* target, unsigned flags) override {
            // The size has to be taken first, because the source no longer exists under its name
            // after the rename.
            bytes += std::filesystem::file_size(source);
            return mNext.Rename(source, target, flags);
        }
        std::uint64_t bytes = 0;
    };
    CmTestColumn column(MediaColumnName, SmBlockFileSettings::GetServerDefaults());
    const CmScopedWriteCursor cursor(*column);
    const SmRewrittenBytes rewritten;
    const std::string payload(10'000, 'x');
    CmTestRecords committed;
    for (int n = 0; n < 1200; ++n) {
        // In each round of 60, records 0 to 50 are buffered. The commit then takes 40 to 50,
        // clearing drops 0 to 39, and 51 to 59 are committed as they arrive.
        if (n % 60 == 0) column->BeginBufferingRecords();
        const SmTestRecord record{100 * n, 100 * n + 40, payload};
        Add(*cursor, record);
        if (n % 60 >= 40) committed.push_back(record);
        if (n % 60 != 50) continue;
        column->CommitRecords(At(100 * (n - 10)));
        column->ClearBuffer({}, SmClearBuffer::Everything);
    }
    EXPECT_EQ(column.ReadAll(), committed);
    std::uint64_t stored = 0;
    for (const auto& [name, content] : column.GetFiles())
        if (name.ends_with(".blk")) stored += content.size();
    // Rewriting the earlier recordings again in each of the 20 rounds would add up to a multiple
    // of what is stored. Staying below it leaves room only for work on the current round.
    EXPECT_LT(rewritten.bytes, stored);
}

TEST_F(Column, ReportsARunningSequenceUpToTheReferenceTime) {
    CmTestColumn column(MotionColumnName);
    column.referenceTime = At(500);
    {
        const CmScopedWriteCursor cursor(*column);
        column->BeginBufferingRecords();
        Add(*cursor, {0, 5}, {.state = true});
        // Ends the buffered sequence at 50, the begin of this record. It is over before the
        // trimming below and goes away completely.
        Add(*cursor, {50, 55}, {.state = false});
        Add(*cursor, {100, 110}, {.state = true, .commit = SmCommit::Immediately});
        // The sequence is already running, so this record changes nothing.
        Add(*cursor, {200, 210}, {.state = true});
        // Trimming the buffer must not shorten the sequence, which is committed.
        column->RemoveOutdatedBufferedRecords(At(300));
        // The raw slice is the stored one, whose zero length marks a running sequence. Reading
        // shows the reference time of 500 as its end instead.
        EXPECT_EQ(column->GetLatestRawTimeSlice(), Slice(100, 100));
        EXPECT_EQ(column.ReadAll(), (CmTestRecords{{100, 500, "", TimeOrigin + 100}}));
        EXPECT_TRUE(column->EndOpenRecord({}));
        // The first call has ended the sequence, so there is none left to end.
        EXPECT_FALSE(column->EndOpenRecord({}));
        column->CommitRecords(At(500));
        column->AddMarkerRecord(At(500), 7);
        // Must be set before the cursor closes, because closing ends the running marker record at
        // the reference time. Moving that time to 900 later no longer changes the record.
        column.referenceTime = At(600);
    }
    column.referenceTime = At(900);
    EXPECT_EQ(column.ReadAll(), (CmTestRecords{{100, 500, "", TimeOrigin + 100}, {500, 600, "", 7}}));
}

TEST_F(Column, CopiesStateRecordsUnchangedThroughAnUntypedCursor) {
    CmTestColumn column(MotionColumnName);
    // A typed cursor would store each record with zero length and give it flags of its own.
    // Untyped, the ends and flags must arrive as they are.
    CmWriteCursor* const cursor = column->OpenWriteCursorUntyped();
    for (const SmTestRecord& record : Numbered(0, 2)) Add(*cursor, record);
    column->CloseWriteCursor(cursor);
    EXPECT_EQ(column.ReadAll(), Numbered(0, 2));
}

// Brings a column to one finished sequence and one that is still running, then aligns the running
// one with different slices.
TEST_F(Column, SettlesTheRunningCommitSequence) {
    const SmTestRecord earlier{0, 50, "", TimeOrigin};
    const auto sequence = [](int end) { return SmTestRecord{100, end, "", TimeOrigin + 100}; };
    const struct {
        const char* name;
        CmTimeSlice slice;
        // An invalid slice removes the running sequence. A single instant leaves it one
        // millisecond, since zero length would mean that it is still running. A slice that ends
        // where it begins empties the column, and a later end becomes its own end.
        CmTestRecords expected;
    } cases[] = {{"NoRecords", {}, {earlier}},
                 {"OneInstant", Slice(100, 100), {earlier, sequence(101)}},
                 {"EndsAtTheSequence", Slice(0, 100), {}},
                 {"EndsLater", Slice(0, 300), {earlier, sequence(300)}}};
    for (const auto& each : cases) {
        CmTestColumn column(CommitSequenceColumnName);
        column->CommitState(At(0));
        column->EndOpenRecord(Slice(0, 80));
        column->CommitState(At(20));
        EXPECT_EQ(column->GetLatestRawTimeSlice(), Slice(0, 0)) << "a commit inside the sequence lets it run again";
        // Gives the resumed sequence a new end at 50, so the commit at 100 lies outside it and
        // starts a second one.
        column->EndOpenRecord(Slice(0, 50));
        column->CommitState(At(100));
        column->AlignOpenRecord(each.slice);
        EXPECT_EQ(column.ReadAll(), each.expected) << each.name;
    }
}

TEST_F(Column, RefreshesTheCachedValuesOfAnArchiveAfterARemoval) {
    CmTestColumn column;
    column.isLive = false;
    column.Write({Numbered(1), Numbered(2), {300, 300, "", 3}});
    column->RemoveRecordsInTimeSlice(Slice(0, 150), Everything);
    // Nothing recalculates the summary explicitly, so the removal itself must have refreshed it.
    const SmFirstAndLastRecord summary = column->GetCachedSummary();
    EXPECT_EQ(summary.firstRecord, Slice(200, 240));
    EXPECT_EQ(summary.firstMetaData, 2u);
    EXPECT_EQ(summary.lastMetaData, 3u);
    // Leaves only the record at 300, so the time slice of the bank has zero length. Emptiness must
    // not be judged by that length.
    column->RemoveRecordsInTimeSlice(Slice(0, 250), Everything);
    EXPECT_FALSE(column->IsBankEmpty()) << "a single instant is still a record";
}

TEST_F(Column, RemembersHowLongASequenceIsThatACrashHasLeftOpen) {
    CmTestColumn column(CommitSequenceColumnName);
    column->CommitState(At(0));
    // The stored record is still open and has zero length. The summary must give it the reference
    // time as its end, and as it is the only record, it is both first and last.
    column.referenceTime = At(80);
    column->ComputeSummary();
    EXPECT_EQ(column->GetCachedSummary().firstRecord, Slice(0, 80));
    EXPECT_EQ(column->GetCachedSummary().lastRecord, Slice(0, 80));
}

TEST_F(Column, HandsItsRunsOverWithItsFolder) {
    CmTestColumn live, archive;
    const CmScopedWriteCursor writer(*live);
    live->BeginBufferingRecords();
    for (const SmTestRecord& record : Numbered(0, 4)) Add(*writer, record);
    const CmScopedReadCursor reader(*live, All);
    Read(*reader);

    // The cursors give up their files before the folders are renamed, and take them again only
    // once the folders, the bank states and the lists agree.
    live->CloseCursorsTemporarily();
    EXPECT_FALSE(CmTableColumn::NeedsRepair(*live.bank, live.settings));
    std::filesystem::rename(live.PathOf(""), live.folder / "aside");
    std::filesystem::rename(archive.PathOf(""), live.folder / live.name);
    std::filesystem::rename(live.folder / "aside", archive.folder / archive.name);
    live.bank->ExchangeState(*archive.bank);
    CmTableColumnSlices runs;
    // The first swap leaves the live column with the empty list and puts its runs into the
    // variable. The second gives them to the archive, which was empty itself. Without this, each
    // column would describe the files of the other.
    live->SwapTimeSliceList(runs);
    archive->SwapTimeSliceList(runs);
    live->ReopenCursors();

    // The record on which the reader stood now belongs to the archive. The cursor must notice
    // that, yet be usable after its next move.
    EXPECT_FALSE(reader->IsValid());
    Add(*writer, Numbered(4));
    ASSERT_TRUE(reader->MoveFirst());
    EXPECT_EQ(Read(*reader), Numbered(4));
    // The records are still buffered after the move, so the archive shows them as committed only
    // after a commit of its own.
    EXPECT_TRUE(archive.ReadAll(Committed).empty());
    archive->CommitRecords(At(0));
    EXPECT_EQ(archive.ReadAll(Committed), Numbered(0, 4));
}

TEST_F(Column, IsWrittenReadTrimmedAndDeactivatedBySeveralThreads) {
    CmTestColumn column;
    // Counted before the cursors are opened and compared while they still exist, so deactivating
    // the column has to close their files.
    const std::ptrdiff_t descriptors = CountDescriptors();
    const CmScopedWriteCursor writer(*column);
    const CmScopedReadCursor first(*column, All), second(*column, Committed);
    std::mutex mutex;
    std::condition_variable changed;
    int written = 0;
    const auto announce = [&](int count) {
        const std::lock_guard lock(mutex);
        written = count;
        changed.notify_all();
    };
    const auto awaitChange = [&](int seen) {
        std::unique_lock lock(mutex);
        // Comparing with the last seen value catches a change made before the wait began. A slow
        // thread may miss several counts and goes on with the latest.
        changed.wait(lock, [&] { return written != seen; });
        return written;
    };
    // Each thread takes one step for each record, and ends when the column refuses it.
    const auto follow = [&](auto step) {
        // The step is copied because the parameter is gone once follow returns. The waiting
        // function lives in the test and outlasts the threads.
        return std::jthread([&awaitChange, step] {
            try {
                for (int seen = 0;;) {
                    seen = awaitChange(seen);
                    step(seen);
                }
            } catch (const CmDatabaseError&) {
            }
        });
    };
    const auto reading = [&](CmReadCursor* cursor) {
        return [&column, cursor](int n) {
            // Held for both the move and the read. Otherwise the removing thread could take the
            // record between them.
            const NmThread::CmScopedCriticalSectionLock lock(column->GetLock());
            if (!cursor->MoveTo(At(100 * (n - 5)), SmMoveMode::Nearest)) return;
            const SmTestRecord record = Read(*cursor);
            // The flags hold the number of the record, so whichever one is found can be checked
            // completely.
            EXPECT_EQ(record, Numbered(static_cast<int>(record.flags)));
        };
    };
    {
        const std::jthread threads[] = {follow(reading(&*first)), follow(reading(&*second)), follow([&](int n) {
                                            // The end is negative at first, for example -900 after
                                            // the first record. The begin lies far enough back to
                                            // keep the slice valid.
                                            column->RemoveRecordsInTimeSlice(Slice(-2000, 100 * (n - 10)), Everything);
                                        })};
        for (int n = 0; n < 400; ++n) {
            Add(*writer, Numbered(n));
            announce(n + 1);
        }
        // Has to come before the last announcement. A thread woken earlier could complete its step
        // on the active column, see -1 and then wait forever for another change.
        column->Deactivate();
        announce(-1);
    }
    EXPECT_FALSE(column->HasFatalError());
    EXPECT_FALSE(first->IsActive());
    EXPECT_EQ(CodeOf<CmReadCursorError>([&] { first->GetTimeSlice(); }), CmReadCursorError::Deactivated);
    // The write cursor reports the failed operation, whereas the read cursor reports the
    // deactivation itself.
    EXPECT_EQ(CodeOf<CmWriteCursorError>([&] { Add(*writer, Numbered(500)); }), CmWriteCursorError::AddRecord);
    EXPECT_EQ(CountDescriptors(), descriptors);
}

// Applies random operations to a column and to a vector of records, and compares the two after each.
class CmModel {
public:
    // The kind is read from the column, which works because mColumn is declared before mKind and
    // so is constructed first.
    CmModel(const char* columnName, unsigned seed) : mColumn(columnName), mKind(mColumn->GetType()), mRandom(seed) {
        OpenCursors();
    }

    // More than half of the steps append, so that the other operations have records to work on.
    // After each step, both cursors and the time range of the bank are compared with the rows.
    void Step() {
        const int choice = Random(100);
        if (choice < 55)
            Append();
        else if (choice < 60)
            Extend();
        else if (choice < 67)
            mColumn->BeginBufferingRecords(), mBuffering = true;
        else if (choice < 72)
            Commit();
        else if (choice < 75)
            ClearBuffer();
        else if (choice < 91)
            Remove();
        else if (choice < 95)
            Expand();
        else
            Reopen();
        CompareCursor(0);
        CompareCursor(1);
        const CmTimeSlice range = mRows.empty() ? CmTimeSlice() : Slice(mRows.front().begin, mRows.back().end);
        ASSERT_EQ(mColumn->IsBankEmpty() ? CmTimeSlice() : mColumn.bank->GetTimeSlice(), range);
    }

private:
    struct SmRow : SmTestRecord {
        bool buffered = false;
    };
    // The index also selects the reader and its position: 0 sees committed records only, 1 sees
    // the buffered ones too.
    static constexpr SmVisibility Visibilities[] = {Committed, All};

    int Random(int limit) { return static_cast<int>(mRandom() % static_cast<unsigned>(limit)); }
    // Times are mostly multiples of 100, so that borders coincide.
    std::int64_t AnyTime() {
        if (mRows.empty()) return mNow;
        const SmRow& row = mRows[mRandom() % mRows.size()];
        return (Random(2) ? row.begin : row.end) + (Random(2) ? 0 : 50 * (Random(7) - 3));
    }
    // In state columns, a last row of zero length means that the sequence is still running.
    bool IsRunning() const { return IsStateColumn(mKind) && !mRows.empty() && mRows.back().begin == mRows.back().end; }
    CmTestRecords Visible(SmVisibility visibility) const {
        CmTestRecords records;
        for (const SmRow& row : mRows)
            if (visibility == All || !row.buffered) records.push_back(row);
        return records;
    }

    void Append() {
        if (!mRows.empty()) mNow = mRows.back().end;
        SmRow row;
        // Half of the records follow the latest one directly. The others begin between 100 earlier
        // and 400 later, so some come too late and must be dropped.
        row.begin = mNow + 100 * (Random(5) - (Random(8) == 0)) * Random(2);
        row.end = row.begin + 100 * Random(4);
        row.flags = mRandom();
        row.payload.assign(static_cast<std::size_t>(Random(20)), static_cast<char>('a' + Random(26)));
        // The flags are kept, since a state column would otherwise replace them by the begin time
        // and they would differ from the row.
        const SmAddOptions options{Random(2) == 0, true, signing_algorithm_t::None,
                                   Random(5) == 0 ? SmCommit::Immediately : SmCommit::UnlessBuffering};
        row.buffered = mBuffering && options.commit != SmCommit::Immediately;
        Add(*mWriter, row, options);

        if (mKind == SmColumnKind::State) {
            // Mirrors the write cursor: a repeated state is ignored, an end changes only the last
            // row and leaves it at least one millisecond, and a start makes a row of zero length.
            if (options.state == IsRunning()) return;
            if (!options.state) return void(mRows.back().end = std::max(row.begin, mRows.back().begin + 1));
            row.end = row.begin;
        }
        // The same rule as for late records in the write cursor. A record is dropped if it begins
        // before the latest end or exactly at the latest begin.
        if (!mRows.empty() && (row.begin < mRows.back().end || row.begin == mRows.back().begin)) return;
        mRows.push_back(row);
    }

    void Extend() {
        if (mKind == SmColumnKind::State || mRows.empty()) return;
        if (mKind == SmColumnKind::CommitSequence && Random(2) == 0) {
            // In this kind of column the maximum time stamp sets a sequence running again, which
            // shows as zero length.
            mWriter->ExtendRecord(NmTimeStamp::CmTimeStamp(NmTimeStamp::SmStampKind::Maximum));
            mRows.back().end = mRows.back().begin;
            return;
        }
        // Between 100 shorter and 200 longer. A shorter end must have no effect.
        const std::int64_t end = mRows.back().end + 100 * (Random(4) - 1);
        mWriter->ExtendRecord(At(end));
        mRows.back().end = std::max(mRows.back().end, end);
    }

    // A commit takes whole runs, so it may begin before its time. In a state column it would also trim the buffer.
    void Commit() {
        // A state column gets the time zero here, which commits everything.
        const std::int64_t time = IsStateColumn(mKind) ? -TimeOrigin : AnyTime();
        const CmTimeSlice first = mColumn->CommitRecords(At(time));
        for (SmRow& row : mRows) {
            if (first.IsValid() && At(row.begin) >= first.GetBegin()) row.buffered = false;
            EXPECT_FALSE(row.buffered && row.end > time);
        }
        mBuffering = false;
    }

    void ClearBuffer() {
        mColumn->ClearBuffer({}, SmClearBuffer::Everything);
        std::erase_if(mRows, [](const SmRow& row) { return row.buffered; });
    }

    void Remove() {
        if (Random(40) == 0) {
            mColumn->RemoveAllRecords();
            return mRows.clear();
        }
        // One end in six is arbitrary and may lie before the begin. Such a slice selects no row in
        // the model, so the column must not remove anything either.
        const std::int64_t begin = AnyTime(), end = Random(6) == 0 ? AnyTime() : begin + 50 * Random(12);
        const SmRemoval removal{Random(4) != 0, Random(4) != 0, Random(2) == 0};
        mColumn->RemoveRecordsInTimeSlice(Slice(begin, end), removal);
        RemoveRows(begin, end, removal);
    }

    // A row goes only if it lies wholly within the slice and its kind, buffered or committed, was
    // asked for. State columns also spare rows of zero length unless those are included.
    void RemoveRows(std::int64_t begin, std::int64_t end, const SmRemoval& removal) {
        const auto selected = [&](const SmRow& row) {
            return begin <= row.begin && (row.buffered ? removal.buffered : removal.committed);
        };
        std::erase_if(mRows, [&](const SmRow& row) {
            const bool spared = IsStateColumn(mKind) && !removal.zeroLength && row.begin == row.end;
            return selected(row) && row.end <= end && !spared;
        });
        if (!IsStateColumn(mKind) || mRows.empty()) return;
        // A running sequence that began inside the slice is not removed but starts at the end of
        // the slice. A first row that the end cuts through loses its front: 100 to 300 becomes 200
        // to 300 when everything up to 200 is removed.
        if (!removal.zeroLength && IsRunning() && selected(mRows.back()) && mRows.back().begin < end)
            mRows.back().begin = mRows.back().end = end;
        else if (selected(mRows.front()) && mRows.front().begin < end && end < mRows.front().end)
            mRows.front().begin = end;
    }

    void Expand() {
        if (mKind == SmColumnKind::State && (mRows.empty() || IsRunning())) return;
        if (mRows.empty()) {
            mColumn->ExpandTimeSlice(Slice(mNow, mNow + 100));
            return mRows.push_back({{mNow, mNow + 100}, mBuffering});
        }
        mRows.front().begin -= 100 * Random(2);
        mRows.back().end += 100 * Random(2);
        mColumn->ExpandTimeSlice(Slice(mRows.front().begin, mRows.back().end));
        // Positions are remembered by begin time, which has just changed for the first row.
        mPositions[0] = mPositions[1] = Unknown;
    }

    void Reopen() {
        mColumn->Close();
        if (mKind == SmColumnKind::State && IsRunning()) ++mRows.back().end;
        // Closing drops what is still buffered. The rows that survive it count as committed from
        // here on.
        if (!mRows.empty()) RemoveRows(mRows.front().begin, mRows.back().end, {.buffered = true});
        for (SmRow& row : mRows) row.buffered = false;
        mBuffering = false;
        EXPECT_EQ(mColumn.bank->GetSize(), mColumn.bank->GetDirectorySize());
        EXPECT_FALSE(mColumn->NeedsRepair());
        mColumn->Open();
        // Checked before the tables are split and repaired, so an error in closing or opening
        // shows up on its own.
        EXPECT_EQ(mColumn.ReadAll(), Visible(All));

        // This includes a full repair.
        mColumn.SplitSecondaries(static_cast<std::size_t>(1 + Random(5)));
        OpenCursors();
        // Opening the write cursor ends a sequence that is still running, so the row gets its end
        // as well.
        if (mKind == SmColumnKind::State && IsRunning()) ++mRows.back().end;
    }

    void OpenCursors() {
        mWriter = mColumn->OpenWriteCursor();
        for (int which : {0, 1}) {
            mReaders[which] = mColumn->OpenReadCursor(Visibilities[which]);
            mPositions[which] = Unknown;
        }
    }

    // The rows are in time order, so the last match counts when looking back and the first when
    // looking ahead. With 0 to 40 and 100 to 140 and the time 20, Before finds nothing, AtOrBefore
    // and AtOrAfter find the first and After finds the second.
    static std::optional<SmTestRecord> Find(const CmTestRecords& records, std::int64_t time, SmMoveMode mode) {
        std::optional<SmTestRecord> found;
        for (const SmTestRecord& each : records) {
            if (mode == SmMoveMode::Before && each.begin < time && each.end <= time) found = each;
            if (mode == SmMoveMode::AtOrBefore && each.begin <= time) found = each;
            if (mode == SmMoveMode::After && each.begin > time) return each;
            if (mode == SmMoveMode::AtOrAfter && (each.begin == time || each.end > time)) return each;
        }
        return found;
    }
    static std::int64_t Distance(const SmTestRecord& record, std::int64_t time) {
        // A record that contains the time beats one that merely ends there, whose distance is 0.
        // At 100, the record from 100 to 200 is nearer than the one from 0 to 100.
        if (record.begin <= time && time < record.end) return -1;
        return time < record.begin ? record.begin - time : time - record.end;
    }

    void CompareCursor(int which) {
        CmReadCursor& cursor = *mReaders[which];
        const CmTestRecords records = Visible(Visibilities[which]);
        ASSERT_EQ(mColumn->GetNumberOfRecords(Visibilities[which]), records.size());
        // The reader was left on this record in the step before. If the record still exists, the
        // cursor must still deliver it, and otherwise the cursor must have become invalid.
        if (mPositions[which] != Unknown) {
            const auto same = std::find_if(records.begin(), records.end(),
                                           [&](const SmTestRecord& each) { return each.begin == mPositions[which]; });
            ASSERT_EQ(cursor.IsValid(), same != records.end());
            if (cursor.IsValid()) {
                ASSERT_EQ(Read(cursor), *same);
            }
        }

        CmTestRecords walked;
        for (bool more = cursor.MoveFirst(); more; more = cursor.MoveNext()) {
            const std::size_t next = walked.size() + 1;
            walked.push_back(Read(cursor));
            ASSERT_EQ(cursor.GetNextTimeSlice(),
                      next < records.size() ? Slice(records[next].begin, records[next].end) : CmTimeSlice());
        }
        ASSERT_EQ(walked, records);
        // A failed move leaves the cursor on the record it had reached, so after the walk it
        // stands on the last one. The same holds for the first record after walking back.
        ASSERT_EQ(cursor.IsLastRecord(), !records.empty());
        std::size_t steps = 0;
        for (bool more = cursor.MoveLast(); more; more = cursor.MovePrevious()) ++steps;
        ASSERT_EQ(steps, records.size());
        ASSERT_EQ(cursor.IsFirstRecord(), !records.empty());

        for (int mode = 1; mode <= 4; ++mode) {
            const std::int64_t time = AnyTime();
            const std::optional<SmTestRecord> expected = Find(records, time, SmMoveMode(mode));
            ASSERT_EQ(cursor.MoveTo(At(time), SmMoveMode(mode)), expected.has_value()) << mode << " at " << time;
            if (expected) {
                ASSERT_EQ(Read(cursor), *expected) << mode << " at " << time;
                ASSERT_EQ(cursor.GetTimeSliceAt(At(time), SmMoveMode(mode)), Slice(expected->begin, expected->end));
                ASSERT_EQ(cursor.GetNumberOfSubRecordsAt(At(time), SmMoveMode(mode)), 0u);
            }
        }
        const std::int64_t time = AnyTime();
        mPositions[which] = Unknown;
        ASSERT_EQ(cursor.MoveTo(At(time), SmMoveMode::Nearest), !records.empty());
        if (records.empty()) return;
        const SmTestRecord nearest = Read(cursor);
        // Two records can be equally near, so the distance is compared and not the record itself.
        for (const SmTestRecord& each : records) ASSERT_LE(Distance(nearest, time), Distance(each, time));
        mPositions[which] = nearest.begin;
    }

    static constexpr std::int64_t Unknown = INT64_MIN;

    CmTestColumn mColumn;
    const SmColumnKind mKind;
    std::mt19937 mRandom;
    std::vector<SmRow> mRows;
    std::int64_t mNow = 0;
    bool mBuffering = false;
    CmWriteCursor* mWriter = nullptr;
    CmReadCursor* mReaders[2] = {};
    std::int64_t mPositions[2] = {};  // The start of the record on which each reader was left.
};

// Runs each kind of column with six fixed seeds, so the name, seed and step in a failure are
// enough to repeat it.
TEST_F(Column, BehavesLikeAVectorOfRecords) {
    for (const char* name : {MediaColumnName, MotionColumnName, CommitSequenceColumnName}) {
        for (unsigned seed = 1; seed <= 6; ++seed) {
            CmModel model(name, seed);
            // A failed assertion leaves only the method it is in. Without this check the steps
            // would go on with a model that no longer matches.
            for (int step = 0; step < 300 && !HasFailure(); ++step) {
                SCOPED_TRACE(testing::Message() << name << ", seed " << seed << ", step " << step);
                ASSERT_NO_THROW(model.Step());
            }
        }
    }
}

}  // namespace
