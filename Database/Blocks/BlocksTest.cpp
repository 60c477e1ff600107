/*
 * Checks how blocks and index tables behave on real files, including files that are cut,
 * overwritten or interrupted. The `Blocks` fixture gives each test a fresh column bank and block
 * 0; a test writes records through the block or puts raw bytes into its file, then scans, reads or
 * compacts them. Most expected offsets follow from one fact: a record with the default payload
 * takes 40 bytes, so records lie at 0, 40, 80 and so on. The last tests use the index tables
 * directly, for the search by time, the choice of numbers and the counted opens.
 */
#include <gtest/gtest.h>

#include <filesystem>
#include <functional>
#include <random>

#include "Database/Blocks/Block.h"
#include "Database/Blocks/FileNames.h"
#include "Database/Blocks/IndexTable.h"
#include "Database/ColumnBank/ColumnBank.h"
#include "Database/ColumnBank/ParentForTests.h"
#include "Database/Errors/CodedErrors.h"
#include "Testing/Errors.h"
#include "Testing/FaultyFiles.h"

using namespace NmDatabase;
using namespace NmTesting;
using NmTimeStamp::CmTimeSlice;
using NmTimeStamp::CmTimeStamp;

namespace {

CmTimeSlice Slice(std::int64_t begin, std::int64_t end) { return {CmTimeStamp(begin), CmTimeStamp(end)}; }

// The default payload of 8 bytes makes a record of 40 bytes in the file. The offsets written out
// in the tests below depend on it, so another default length would break them.
CmRecord MakeRecord(std::int64_t begin, std::int64_t end, const std::string& payload = "12345678") {
    return CmRecord(SmRecordData{CmTimeStamp(begin), CmTimeStamp(end), 0, payload.size(), payload.data()});
}

// Returns the bytes of one record that holds five smaller ones, the pictures. They last 5 ticks
// and begin 10 ticks apart, so begin 1 gives pictures from 1 to 46 and begin 100 gives 100 to 145.
// The two groups that tests put behind each other therefore do not overlap in time.
std::string MakeGroup(int begin, bool encrypted = false) {
    CmRecord group(1000, 0), cipherText(1000, 0);
    for (int n = 0; n < 5; ++n) group.AddSubRecord(MakeRecord(begin + 10 * n, begin + 10 * n + 5));
    if (encrypted) group.EncryptRecord("0123456789abcdef", cipherText, encryption_algorithm_t::Aes, 50);
    const auto& bytes = (encrypted ? cipherText : group).GetSerialized();
    return std::string(bytes.begin(), bytes.end());
}

// The order of the members matters: `bank` is built from `parent`, and `block` from `bank` and
// `settings`. They are destroyed in the reverse order, so the block goes before the bank it refers
// to.
class Blocks : public testing::Test {
protected:
    Blocks() { settings.precreateSizeRegular = 1000; }
    // The end UINT32_MAX lies far behind the data of each test, so this covers the whole file.
    std::size_t Scan() { return block.Scan({0, UINT32_MAX}).records.size(); }

    CmSkippedSyncs skippedSyncs;
    SmColumnParent parent;
    SmBlockFileSettings settings;
    const std::unique_ptr<CmColumnBank> bank = CmColumnBank::CreateAndOpen(parent, MediaColumnName, true);
    CmBlock block{*bank, 0, settings};
};

TEST(BlockFileNames, AreRecognizedLoosely) {
    // The names without a number fail for different reasons: no digits at all, a negative number,
    // and a letter behind the digits.
    const std::pair<const char*, std::optional<std::uint32_t>> cases[] = {
        {"BLOCK12.BLK", 12}, {"block007.blk", 7}, {"block.blk", {}}, {"block-1.blk", {}}, {"block1a.blk", {}}};
    for (const auto& each : cases) EXPECT_EQ(ParseBlockFileName(each.first), each.second) << each.first;
    EXPECT_EQ(ParseSecondaryIndexFileName("SINDEX7.IDX"), 7u);
}

TEST_F(Blocks, AScanGoesOnBehindADamage) {
    // Flips bits instead of setting a value, so the rest of the byte stays as it was. Mask 4 in
    // the top byte of a time changes it by 2^58 ticks, which puts a begin of 20 far behind its end
    // of 25.
    const auto flip = [](std::size_t offset, int mask) {
        return [=](std::string& bytes) { bytes[offset] = static_cast<char>(bytes[offset] ^ mask); };
    };
    // The second record takes bytes 40 to 80 and has its size at 40 + 24. Flipping 64 there moves
    // its claimed end from 80 to 144, into the fourth record. Flipping 8 moves it to 72, which
    // leaves a usable record and 8 stray bytes, hence six found and one damage. Flipping 4 moves
    // it to 84, inside the third header. Zeroing 60 bytes from 50 or from 40 spoils records two
    // and three together, hence four found and a single damage.
    const struct {
        const char* name;
        std::function<void(std::string&)> damage;
        std::size_t found;
        std::size_t damages;
    } cases[] = {{"None", [](std::string&) {}, 6, 0},
                 {"BeginAfterEnd", flip(40 + 7, 4), 5, 1},
                 {"WrongTimeIsLeftToTheCaller", flip(40 + 15, 4), 6, 0},
                 {"SizeBeyondTheFile", flip(40 + 27, 4), 5, 1},
                 {"SizeThatHidesOthers", flip(40 + 24, 64), 5, 1},
                 {"SizeInsideTheRecord", flip(40 + 24, 8), 6, 1},
                 {"SizeInsideTheNextHeader", flip(40 + 24, 4), 5, 1},
                 {"Zeros", [](std::string& bytes) { bytes.replace(50, 60, 60, '\0'); }, 4, 1},
                 {"ZerosFromAHeaderOn", [](std::string& bytes) { bytes.replace(40, 60, 60, '\0'); }, 4, 1},
                 {"LastHeader", flip(200 + 7, 4), 5, 1},
                 {"Tail", [](std::string& bytes) { bytes.resize(1000); }, 6, 0}};
    for (const auto& each : cases) {
        std::string bytes;
        for (int n = 1; n <= 6; ++n) {
            const CmRecord record = MakeRecord(10 * n, 10 * n + 5);
            bytes.append(record.GetSerialized().begin(), record.GetSerialized().end());
        }
        each.damage(bytes);
        WriteText(bank->GetBlockFile(0).GetPath(), bytes);
        const SmBlockScan scan = block.Scan({0, UINT32_MAX});
        EXPECT_EQ(scan.records.size(), each.found) << each.name;
        EXPECT_EQ(scan.damages.size(), each.damages) << each.name;
        // Six records of 40 bytes. The end stays the same when the last header is damaged, because
        // its bytes are not zero, and when 760 zeros follow in the case "Tail".
        EXPECT_EQ(scan.usedEnd, 240u) << each.name;
    }
}

TEST_F(Blocks, NeitherATornRecordNorOldBytesPassAScan) {
    block.Open(0);
    for (int n = 1; n <= 3; ++n) block.AddRecord(MakeRecord(10 * n, 10 * n + 5));
    block.Close();
    for (int failAt : {1, 2}) {
        // Continues behind the first record. The old records at 40 and 80 are complete, so the
        // scan would count them again if their bytes were still there after the failed write.
        block.Open(40);
        {
            // The braces destroy this object before Abandon and the scan run, so it covers
            // AddRecord alone.
            const CmFaultyFiles files(failAt);
            EXPECT_EQ(CodeOf<CmBlockError>([&] { block.AddRecord(MakeRecord(20, 25)); }), CmBlockError::AddRecord);
        }
        block.Abandon();
        EXPECT_EQ(Scan(), 1u);
    }
}

// A kill can interrupt the write of a group of pictures anywhere. Encryption hides how many pictures a group has, but
// leaves the headers behind the encrypted bytes readable.
TEST_F(Blocks, AScanFindsGroupsAndNotTheirPictures) {
    for (const bool encrypted : {false, true}) {
        const std::string whole = MakeGroup(1, encrypted);
        std::string unfinished = MakeGroup(100, encrypted);
        // Clears the begin and end time, the first 16 bytes of the header. The scan must take such
        // a header for a record that was never finished, and report neither a record nor a damage,
        // even if all other bytes are there.
        std::fill_n(unfinished.begin(), 2 * sizeof(std::uint64_t), '\0');
        // From everything but the times, through a cut in the last bytes, down to nothing written
        // at all. Each length is tried at the end of the file and with 1000 zeros behind it.
        for (const std::size_t written : {unfinished.size(), unfinished.size() - 4, unfinished.size() - 50, 0ul}) {
            for (const std::size_t preallocated : {0, 1000}) {
                SCOPED_TRACE(testing::Message() << written << " written, encrypted " << encrypted);
                WriteText(bank->GetBlockFile(0).GetPath(),
                          whole + unfinished.substr(0, written) + std::string(preallocated, '\0'));
                const SmBlockScan scan = block.Scan({0, UINT32_MAX});
                ASSERT_EQ(scan.records.size(), 1u);
                EXPECT_EQ(scan.records[0].endOffset, whole.size());
                EXPECT_TRUE(scan.damages.empty());
            }
        }
    }
}

// Sixteen bytes of value 2 are a time in the year 2059.
TEST_F(Blocks, TheLastRecordMayEndInAnyBytes) {
    for (int byte = 0; byte != 8; ++byte) {
        // A payload of 16 bytes is as long as the two times of a header, and one of 28 also
        // reaches over the size field. With value 0 the payload cannot be told from unused space
        // by its bytes, so its header has to decide where the record ends.
        for (const std::size_t count : {16, 20, 24, 28, 100}) {
            block.Open(0);
            for (const int begin : {10, 20}) block.AddRecord(MakeRecord(begin, begin + 5, std::string(count, byte)));
            block.Abandon();
            EXPECT_EQ(Scan(), 2u) << count << " bytes of value " << byte;
        }
    }
}

TEST_F(Blocks, TheLastRecordMayHoldTheSoundOfAQuietRoom) {
    // The fixed seed gives the same samples in each run, so the `n` in a failure message names a
    // case that can be repeated.
    std::mt19937 random(1);
    for (int n = 0; n != 100; ++n) {
        std::string samples(1600, '\0');
        // Sets every second byte to 0, 1 or 2 and leaves the others zero. Such a payload is full
        // of short runs of zeros and small numbers, which the scan must not take for damage or for
        // the end of the data.
        for (std::size_t at = 0; at != samples.size(); at += 2) samples[at] = static_cast<char>(random() % 3);
        const CmRecord record = MakeRecord(10, 15, samples);
        const auto bytes = record.GetSerialized();
        WriteText(bank->GetBlockFile(0).GetPath(), std::string(bytes.begin(), bytes.end()) + std::string(1000, '\0'));
        ASSERT_TRUE(block.Scan({0, UINT32_MAX}).damages.empty()) << n;
    }
}

TEST_F(Blocks, AChangedPaddingCountCostsOnlyItsOwnGroup) {
    std::string damaged = MakeGroup(1);
    // The size is untouched, yet the whole first group must be dropped. The one record expected is
    // the second group, so the pictures inside the damaged group must not turn up as records of
    // their own.
    damaged[30] = 16;
    WriteText(bank->GetBlockFile(0).GetPath(), damaged + MakeGroup(100));
    const SmBlockScan scan = block.Scan({0, UINT32_MAX});
    ASSERT_EQ(scan.records.size(), 1u);
    EXPECT_EQ(scan.records[0].beginOffset, damaged.size());
}

TEST_F(Blocks, ADamagedHeaderThatLooksUnfinishedHidesNoLaterGroup) {
    // `withoutTimes` is copied before the size changes, so each of the two has just one fault.
    std::string wrongSize = MakeGroup(1), withoutTimes = wrongSize;
    wrongSize[24] = 48;  // The record ends in a picture, and the bytes there have no end time.
    std::fill_n(withoutTimes.begin(), 2 * sizeof(std::uint64_t), '\0');
    for (const std::string& damaged : {wrongSize, withoutTimes}) {
        WriteText(bank->GetBlockFile(0).GetPath(), damaged + MakeGroup(100));
        const SmBlockScan scan = block.Scan({0, UINT32_MAX});
        ASSERT_FALSE(scan.records.empty());
        // Looks at the last record alone, since the scan may or may not report something for the
        // damaged group. What counts is that the intact group behind it is found at its exact
        // place.
        EXPECT_EQ(scan.records.back().beginOffset, damaged.size());
    }
}

TEST_F(Blocks, ReadsOnlyTheRecordThatTheEntryDescribes) {
    block.Open(0);
    const SmSecondaryEntry good = block.AddRecord(MakeRecord(10, 20));
    block.AddRecord(MakeRecord(20, 30));
    // The good entry covers bytes 0 to 40. The changes point it at the second record, at a place
    // behind both records, at both records at once, at an end of 4000000000, and at a begin of 41
    // that lies behind its end.
    const std::function<void(SmSecondaryEntry&)> damages[] = {
        [](SmSecondaryEntry& entry) { entry.beginOffset = 40, entry.endOffset = 80; },
        [](SmSecondaryEntry& entry) { entry.beginOffset = 200, entry.endOffset = 240; },
        [](SmSecondaryEntry& entry) { entry.endOffset = 80; },
        [](SmSecondaryEntry& entry) { entry.endOffset = 4000000000; },
        [](SmSecondaryEntry& entry) { entry.beginOffset = 41; }};
    CmRecord record;
    for (const auto& damage : damages) {
        SmSecondaryEntry entry = good;
        damage(entry);
        EXPECT_EQ(block.Check(entry), SmEntryCheck::Differs);
        EXPECT_EQ(CodeOf<CmBlockError>([&] { block.GetRecord(entry, record); }), CmBlockError::GetRecord);
        // The entry that claims 4000000000 bytes must be refused before a buffer of that size is
        // made.
        EXPECT_LT(record.GetCapacity(), 1000u);
    }
    // The same `record` went through all the failed reads and must still be usable.
    block.GetRecord(good, record);
    EXPECT_EQ(record.GetTimeSlice(), Slice(10, 20));
}

TEST_F(Blocks, TheInnermostErrorNamesTheFileAndTheOffset) {
    block.Open(0);
    block.AddRecord(MakeRecord(10, 20));
    const SmSecondaryEntry second = block.AddRecord(MakeRecord(20, 30));
    block.Close();
    const std::string path = bank->GetBlockFile(0).GetPath();
    // The second record takes bytes 40 to 80, so the cut at 60 leaves only a part of its header.
    std::filesystem::resize_file(path, 60);
    block.OpenReadOnly();
    CmRecord record;
    try {
        block.GetRecord(second, record);
        FAIL();
    } catch (const CmBlockError& error) {
        // The outer errors say what was attempted. The innermost one must say where: the path and
        // the offset at which the record begins, not the one at which the file ends.
        const NmError::CmError* innermost = &error;
        while (innermost->GetNestedError() != nullptr) innermost = innermost->GetNestedError();
        EXPECT_EQ(innermost->GetMessage(), path + ": offset 40");
    }
}

TEST_F(Blocks, CompactsRecordsThatAreLargerThanItsBuffer) {
    std::string payload(2500000, 'x');
    // The pattern repeats after 251 bytes, a prime, so a piece that is copied to a place wrong by
    // a power of two shows up as different bytes. A payload of equal bytes would hide it.
    for (std::size_t i = 0; i < payload.size(); ++i) payload[i] = static_cast<char>(i % 251);
    block.Open(0);
    block.AddRecord(MakeRecord(10, 20));
    SmSecondaryEntry large = block.AddRecord(MakeRecord(20, 30, payload));
    const SmByteRange first[] = {{0, 40}};
    // RemoveRecords must refuse to work while the block is open, and must leave the data as it
    // was, since the call after Close uses the same arguments.
    EXPECT_EQ(CodeOf<CmBlockError>([&] { block.RemoveRecords(large.endOffset, first); }), CmBlockError::RemoveRecords);
    block.Close();

    // Removing bytes 0 to 40 moves the large record to the front. The call returns the new end of
    // the data, which is also the end of this record because it is the last.
    large.endOffset = block.RemoveRecords(large.endOffset, first);
    large.beginOffset = 0;
    CmRecord record;
    block.OpenReadOnly();
    block.GetRecord(large, record);
    EXPECT_TRUE(std::string(record.GetPayload().begin(), record.GetPayload().end()) == payload);
    // The two sizes that the bank reports must still agree after the file was compacted.
    EXPECT_EQ(bank->GetSize(), bank->GetDirectorySize());
}

TEST_F(Blocks, AnIndexFindsTheNearestEntryAndReusesNumbers) {
    CmCompoundTable table(*bank, settings);
    table.Open();
    table.AddBlockWithNumber(0, Slice(10, 20), 1);
    table.AddBlockWithNumber(4000000000, Slice(30, 40), 1);
    table.AddBlockWithNumber(2, Slice(40, 40), 1);
    // At 25 the gap is 5 ticks on both sides, and the earlier entry wins; at 26 it is 6 against 4,
    // and the later one wins. Time 40 is the end of the second entry and the begin of the third,
    // which wins although it has no length.
    const std::pair<int, std::size_t> cases[] = {{5, 0}, {20, 0}, {25, 0}, {26, 1}, {39, 1}, {40, 2}, {50, 2}};
    for (const auto& each : cases) EXPECT_EQ(table.Find(CmTimeStamp(each.first)), each.second) << each.first;
    // Numbers 0, 2 and 4000000000 are taken, so 1 is the smallest free one, and after it 3.
    EXPECT_EQ(table.AddBlock(Slice(50, 60)), 1u);
    EXPECT_EQ(table.AddBlock(Slice(60, 70)), 3u);
}

TEST_F(Blocks, AnIndexIsSavedByItsLastWriterUnlessOneAbandonedIt) {
    // Verify needs a closed table, so a second object looks at the file while the first one has it
    // open.
    CmPrimaryTable table(*bank, settings), observer(*bank, settings);
    table.Open();
    table.Open();
    table.Close();
    EXPECT_FALSE(observer.Verify());
    table.Close();
    EXPECT_TRUE(observer.Verify());

    table.Open();
    table.Open();
    table.Abandon();
    // The remaining writer must not save, because the changes of the one that gave up may be
    // incomplete. The file therefore stays marked as open, and the next open is refused.
    EXPECT_THROW(table.Close(), NmFile::CmFileError);
    EXPECT_EQ(CodeOf<CmPrimaryTableError>([&] { table.OpenReadOnly(); }), CmPrimaryTableError::Open);
}

}  // namespace
