/*
 * Runs a column bank and its primary, secondary and compound index files against real files in the
 * folder of a test parent. Each test gets a fresh media column from the fixture, changes or
 * damages its files, and then compares the bytes on the disk, the column's own counters and what
 * the parent was told. Injected file faults stand in for interrupted or lost writes. An index is
 * normally loaded for writing, which marks it "OPEN", and then saved, which ends it in "CLOS";
 * many tests look at the state between these two steps.
 */
#include "Database/ColumnBank/IndexFile.h"

#include <gmock/gmock.h>

#include <filesystem>
#include <functional>

#include "Database/ColumnBank/BlockFileHandle.h"
#include "Database/ColumnBank/ParentForTests.h"
#include "Database/Errors/CodedErrors.h"
#include "Primitives/Error/Attempt.h"
#include "Testing/Errors.h"
#include "Testing/FaultyFiles.h"
#include "Testing/Text.h"

using NmTesting::FromHex;
using namespace NmDatabase;
using NmError::CmError;
using NmFile::CmFileError;
using NmTesting::CodeOf;
using NmTesting::ReadText;
using NmTesting::WriteText;
using NmTimeStamp::CmTimeSlice;
using NmTimeStamp::CmTimeStamp;
using testing::HasSubstr;
using testing::ThrowsMessage;
namespace fs = std::filesystem;

namespace {

const CmTimeSlice RecordTime(CmTimeStamp(1700000000000), CmTimeStamp(1700000000040));
// RecordTime as the index files store it: begin, then end, each a little-endian 64-bit number. The
// two differ by 0x61A80 = 400000 for the 40 ms between them, so one unit is 100 ns.
const std::string RecordTimeHex = "00006DC64717DA01 801A73C64717DA01";

// The order of the members matters. The parent must outlive the column, and the index files are
// built on the column, so they come after it and are destroyed before it.
class ColumnBank : public testing::Test {
protected:
    ColumnBank() {
        // Small, distinct sizes show in a file's length which setting was used: 1000 for the media
        // column, 200 for a commit sequence column.
        mSettings.precreateSizeRegular = 1000;
        mSettings.precreateSizeSequence = 200;
    }
    std::string PathOf(const std::string& name) const { return mColumn->GetPath() + "/" + name; }
    // Compares three totals: the column's counter, the measured folder and the parent's sum. The
    // parent's sum matches only while no other column under mParent has bytes reported.
    void ExpectCountedAsOnTheDisk() const {
        EXPECT_EQ(mColumn->GetSize(), mColumn->GetDirectorySize());
        EXPECT_EQ(mParent.used, mColumn->GetSize());
    }

    // Declared first, so that it is already in force when CreateNew writes the files of the column
    // below.
    const NmTesting::CmSkippedSyncs mSkippedSyncs{};
    NmTesting::SmColumnParent mParent;
    SmBlockFileSettings mSettings;
    std::unique_ptr<CmColumnBank> mColumn = CmColumnBank::CreateNew(mParent, MediaColumnName, true);
    CmPrimaryIndexFile mPrimaryFile{*mColumn, mSettings};
    CmCompoundIndexFile mCompoundFile{*mColumn, mSettings};
    SmPrimaryHeader mPrimaryHeader;
    SmSecondaryHeader mSecondaryHeader;
    SmCompoundHeader mCompoundHeader;
    std::vector<SmPrimaryEntry> mPrimary;
    std::vector<SmSecondaryEntry> mSecondary;
    std::vector<SmCompoundEntry> mCompound;
};

TEST_F(ColumnBank, WritesAndReadsTheDocumentedBytes) {
    CmSecondaryIndexFile secondaryFile(*mColumn, mSettings, 7);
    EXPECT_EQ(ReadText(PathOf("pindex.idx")), FromHex("00000000 00000000") + "CLOS");
    EXPECT_EQ(ReadText(PathOf("cindex.idx")), FromHex("FFFFFFFF 00000000") + "CLOS");
    mPrimaryFile.Load(mPrimaryHeader, mPrimary, SmIndexUse::Unused);
    mCompoundFile.Load(mCompoundHeader, mCompound, SmIndexUse::Unused);
    secondaryFile.Load(mSecondaryHeader, mSecondary, SmIndexUse::Unused);
    // The secondary index did not exist, so this load created it: a count of zero and the marker,
    // 8 bytes. With the two empty indexes of 12 bytes each, the folder now holds 32.
    EXPECT_EQ(ReadText(PathOf("sindex7.idx")), FromHex("00000000") + "OPEN");
    EXPECT_FALSE(mPrimaryFile.Verify());
    ExpectCountedAsOnTheDisk();

    const SmIndexTimes times = SmIndexTimes::Of(RecordTime);
    // On the disk this entry takes 40 bytes: 16 for the times, 8 for 0x11 and 4 for each of the
    // other four numbers. A compound entry takes 24 and a primary entry 20.
    const std::vector<SmSecondaryEntry> secondary{{times, 0x11, 2, 0, 35, 3}};
    const std::vector<SmCompoundEntry> compound{{2, 35, times}};
    const std::vector<SmPrimaryEntry> primary{{7, times}};
    ASSERT_TRUE(secondaryFile.Save({1}, secondary));
    ASSERT_TRUE(mCompoundFile.Save({-1, 1}, compound));
    ASSERT_TRUE(mPrimaryFile.Save({1, 1}, primary));
    EXPECT_EQ(ReadText(PathOf("sindex7.idx")),
              FromHex("01000000" + RecordTimeHex + "1100000000000000 02000000 00000000 23000000 03000000") + "CLOS");
    EXPECT_EQ(ReadText(PathOf("cindex.idx")), FromHex("FFFFFFFF 01000000 02000000 23000000" + RecordTimeHex) + "CLOS");
    EXPECT_EQ(ReadText(PathOf("pindex.idx")), FromHex("01000000 01000000 07000000" + RecordTimeHex) + "CLOS");

    // Read-only loads and Verify must not announce a change, because they leave the files as they
    // are.
    const int changes = mParent.changes;
    mPrimaryFile.LoadReadOnly(mPrimaryHeader, mPrimary);
    mCompoundFile.LoadReadOnly(mCompoundHeader, mCompound);
    secondaryFile.LoadReadOnly(mSecondaryHeader, mSecondary);
    EXPECT_TRUE(mPrimary == primary && mCompound == compound && mSecondary == secondary);
    EXPECT_TRUE(secondaryFile.Verify());
    EXPECT_EQ(mParent.changes, changes);

    // Without entries the two kinds differ: the primary index stays as an empty file that ends in
    // "CLOS", while the secondary file is deleted, so that verifying it afterwards throws.
    ASSERT_TRUE(mPrimaryFile.Save({}, {}));
    EXPECT_EQ(ReadText(PathOf("pindex.idx")), FromHex("00000000 00000000") + "CLOS");
    ASSERT_TRUE(secondaryFile.Save({}, {}));
    EXPECT_FALSE(fs::exists(PathOf("sindex7.idx")));
    EXPECT_THROW(secondaryFile.Verify(), CmFileError);
}

TEST_F(ColumnBank, CountsAnIndexWhoseCreationFails) {
    for (const int failAt : {1, 2, 3, 4}) {
        SCOPED_TRACE(failAt);
        const NmTesting::CmFaultyFiles files(failAt);
        // A new index number for each round, because a file left by an earlier round would turn
        // the creation into an ordinary open.
        CmSecondaryIndexFile secondaryFile(*mColumn, mSettings, static_cast<std::uint32_t>(failAt));
        // The load may fail or not. Either way, whatever it leaves in the folder must have been
        // counted.
        NmError::Attempt([&] { secondaryFile.Load(mSecondaryHeader, mSecondary, SmIndexUse::Unused); });
        ExpectCountedAsOnTheDisk();
    }
}

TEST_F(ColumnBank, RefusesDamagedIndexFiles) {
    // As long as one primary entry or one compound entry of the old form; two of them make a
    // secondary entry.
    const std::string entry(20, 'e');
    // The primary header has the record counter first and the number of elements second. So 5 and
    // 0 is a bad counter, 0 and 1 has more elements than records, and two times FFFFFFFF promises
    // entries that a file of 12 bytes cannot hold. The last compound case lacks the leading
    // FFFFFFFF and is read in the old form, where the entry's first four bytes name a block
    // without a file.
    const struct {
        const char* file;
        std::string bytes;
        const char* message;
    } cases[] = {
        {"pindex.idx", "1234", "Error reading header of primary table file"},
        {"pindex.idx", FromHex("05000000 00000000") + "CLOS", "has invalid record counter!"},
        {"pindex.idx", FromHex("00000000 01000000") + entry + "CLOS", "has more elements than records!"},
        {"pindex.idx", FromHex("FFFFFFFF FFFFFFFF") + "CLOS", "Wrong number of elements found in primary"},
        {"pindex.idx", FromHex("01000000 01000000") + entry + "OPEN", "It has not been properly closed!"},
        {"sindex0.idx", FromHex("00000000"), "Empty secondary table file"},
        {"sindex0.idx", FromHex("01000000") + entry + entry + "xCLOS", "Wrong number of elements found in secondary"},
        {"cindex.idx", FromHex("FEFFFFFF 00000000") + "CLOS", "Wrong file format version"},
        {"cindex.idx", "", "Wrong number of elements found in compound"},
        {"cindex.idx", FromHex("01000000") + entry + "CLOS", "indexing block files that does not exist!"},
    };
    // The first letter of the file name selects the index. SmIndexUse::Unused makes each load a
    // first open, which is the one that reads the file.
    const auto loadForWriting = [&](char kind) {
        if (kind == 'p') mPrimaryFile.Load(mPrimaryHeader, mPrimary, SmIndexUse::Unused);
        if (kind == 'c') mCompoundFile.Load(mCompoundHeader, mCompound, SmIndexUse::Unused);
        if (kind == 's')
            CmSecondaryIndexFile(*mColumn, mSettings, 0).Load(mSecondaryHeader, mSecondary, SmIndexUse::Unused);
    };
    for (const auto& c : cases) {
        WriteText(PathOf(c.file), c.bytes);
        EXPECT_THAT([&] { loadForWriting(c.file[0]); }, ThrowsMessage<CmError>(HasSubstr(c.message)));
        // A refused file must keep its bytes. In particular, it must not have been marked "OPEN".
        EXPECT_EQ(ReadText(PathOf(c.file)), c.bytes);
    }
}

// Opening a pipe for reading normally blocks until someone opens it for writing, so a mistake here
// shows as a test that hangs, not as a failed check.
TEST_F(ColumnBank, NeverWaitsForAPipe) {
    fs::remove(PathOf("pindex.idx"));
    for (const char* name : {"pindex.idx", "block0.blk"}) ASSERT_EQ(::mkfifo(PathOf(name).c_str(), 0600), 0);
    EXPECT_THROW(mPrimaryFile.LoadReadOnly(mPrimaryHeader, mPrimary), CmFileError);
    EXPECT_THROW(mPrimaryFile.Load(mPrimaryHeader, mPrimary, SmIndexUse::Unused), CmFileError);
    EXPECT_THROW(mPrimaryFile.Verify(), CmFileError);
    // Save reports the pipe by its result, where the loads and Verify throw.
    EXPECT_FALSE(mPrimaryFile.Save({}, {}));
    EXPECT_THROW(mColumn->OpenBlockFileForReading(0, mSettings), CmFileError);
}

TEST_F(ColumnBank, LaterOpensKeepTheEntriesInMemory) {
    // The file has no entries, so three in memory can survive the load only if it does not read
    // the file. The check at the end covers this load and the failing one.
    mPrimary.resize(3);
    mPrimaryFile.Load(mPrimaryHeader, mPrimary, SmIndexUse::HasReaders);
    EXPECT_FALSE(mPrimaryFile.Verify());
    fs::remove(PathOf("pindex.idx"));
    EXPECT_THAT([&] { mPrimaryFile.Load(mPrimaryHeader, mPrimary, SmIndexUse::HasReaders); },
                ThrowsMessage<CmFileError>(HasSubstr("Could not find primary table file")));
    EXPECT_EQ(mPrimary.size(), 3u);
}

TEST_F(ColumnBank, ConvertsTheOldCompoundIndex) {
    // The old form has no version and no sizes: a count, then a block number and the times for
    // each entry. These are 4 + 2 * 20 + 4 = 48 bytes.
    const std::string old = FromHex("02000000 03000000" + RecordTimeHex + "04000000" + RecordTimeHex) + "CLOS";
    WriteText(PathOf("cindex.idx"), old);
    WriteText(PathOf("block3.blk"), std::string(1000, 'x'));
    WriteText(PathOf("block4.blk"), std::string(2000, 'x'));
    // The three files were written behind the column's back, so its count is taken afresh from the
    // disk.
    mColumn->ReleaseAllSpace();
    mColumn->AllocateSpace(mColumn->GetDirectorySize());

    mCompoundFile.LoadReadOnly(mCompoundHeader, mCompound);
    const SmIndexTimes times = SmIndexTimes::Of(RecordTime);
    // The missing sizes come from the block files, less 4 bytes: 1000 gives 996 and 2000 gives
    // 1996.
    EXPECT_TRUE((mCompound == std::vector<SmCompoundEntry>{{3, 996, times}, {4, 1996, times}}));
    EXPECT_EQ(ReadText(PathOf("cindex.idx")), old);
    // The entries converted by the read-only load stay in memory and are saved in the new form.
    // That takes 8 + 2 * 24 + 4 = 60 bytes, and the 12 additional ones must be counted too.
    mCompoundFile.Load(mCompoundHeader, mCompound, SmIndexUse::HasReaders);
    ASSERT_TRUE(mCompoundFile.Save(mCompoundHeader, mCompound));
    EXPECT_EQ(ReadText(PathOf("cindex.idx")).substr(0, 16), FromHex("FFFFFFFF 02000000 03000000 E4030000"));
    ExpectCountedAsOnTheDisk();
}

TEST_F(ColumnBank, CountsEveryChangeOfABlockFileAndAnnouncesItFirst) {
    NmFile::CmRandomAccessFile file;
    // Makes one change and checks that it was announced, that the block file has the expected size
    // and that all counts follow. A deleted file is expected to have size 0.
    const auto step = [&](std::uint64_t expectedSize, const std::function<void()>& change) {
        SCOPED_TRACE(expectedSize);
        mParent.changes = 0;
        change();
        EXPECT_GT(mParent.changes, 0);
        EXPECT_EQ(ReadText(PathOf("block5.blk")).size(), expectedSize);
        ExpectCountedAsOnTheDisk();
    };
    step(1000, [&] { file = mColumn->CreateBlockFile(5, mSettings); });
    EXPECT_THROW(mColumn->CreateBlockFile(5, mSettings), CmFileError);
    step(500, [&] { mColumn->ReturnBlockFile(file, 5, 500, mSettings); });
    step(100, [&] { mColumn->TruncateBlockFile(5, 100); });
    // Opening for writing extends the file from 100 bytes to 1000 again. The returned file is
    // dropped without ReturnBlockFile, so nothing cuts it.
    step(1000, [&] { mColumn->OpenBlockFileForWriting(5, mSettings); });
    // The temporary file is not precreated, so the block shrinks from 1000 bytes to the 3 written
    // here, and the count must drop by 997.
    step(3, [&] {
        mColumn->CreateTemporaryBlockFile(5, mSettings).WriteAt(0, "new", 3);
        mColumn->ReplaceBlockFileWithTemporary(5);
    });
    step(0, [&] { mColumn->DeleteBlockFileIfExists(5); });
    const auto sequences = CmColumnBank::CreateNew(mParent, CommitSequenceColumnName, true);
    EXPECT_EQ(sequences->CreateBlockFile(0, mSettings).GetSize(), 200u);
    // This column reports to the same parent. Its bytes must go from the sum, or the next step
    // would find more used than mColumn has.
    sequences->ReleaseAllSpace();
    mSettings.precreateBlockFiles = false;
    step(0, [&] { mColumn->CreateBlockFile(5, mSettings); });
}

TEST_F(ColumnBank, AWriteLostAtTheCloseFailsTheNextSave) {
    mPrimaryFile.Load(mPrimaryHeader, mPrimary, SmIndexUse::Unused);
    auto file = mColumn->CreateBlockFile(0, mSettings);
    const NmTesting::CmFaultyFiles files(1);
    // The used bytes equal the precreated 1000, so there is nothing to cut and the fault strikes
    // the close. ReturnBlockFile does not throw; the loss surfaces in the save below.
    mColumn->ReturnBlockFile(file, 0, 1000, mSettings);
    EXPECT_FALSE(mPrimaryFile.Save(mPrimaryHeader, mPrimary));
    // The load marked the index "OPEN", and the failed save must not have closed it.
    EXPECT_FALSE(mPrimaryFile.Verify());
}

TEST_F(ColumnBank, AnInterruptedSaveLeavesNoWrongIndex) {
    for (const std::uint32_t count : {3u, 100u}) {  // Only the first index fits a sector.
        const std::vector<SmPrimaryEntry> before(count, {1, SmIndexTimes::Of(RecordTime)});
        // Covers a file that shrinks, keeps its length or grows. The old entries have 1 as their
        // first number and the new ones 2, so a mixture of both is noticed.
        for (const std::uint32_t newCount : {count - 1, count, count + 1}) {
            const std::vector<SmPrimaryEntry> after(newCount, {2, SmIndexTimes::Of(RecordTime)});
            // Moves the fault one change further in each round, until a save succeeds without
            // meeting it.
            for (int failAt = 1, done = 0; !done; ++failAt) {
                SCOPED_TRACE(testing::Message() << newCount << " entries, change " << failAt);
                ASSERT_TRUE(mPrimaryFile.Save({count, count}, before));
                // Marks the index "OPEN" before the save is disturbed. An interrupted save may
                // therefore leave a file that is refused, but not the old index as a valid one.
                mPrimaryFile.Load(mPrimaryHeader, mPrimary, SmIndexUse::Unused);
                {
                    // The fault lasts only for this block, so that the load below reads the files
                    // undisturbed.
                    const NmTesting::CmFaultyFiles files(failAt, NmTesting::CmFaultyFiles::SmFault::AllAfter);
                    done = mPrimaryFile.Save({newCount, newCount}, after) && !files.HasStruck();
                }
                try {
                    mPrimaryFile.LoadReadOnly(mPrimaryHeader, mPrimary);
                    EXPECT_EQ(mPrimary, after);
                } catch (const CmError&) {
                    EXPECT_FALSE(done) << "The column needs a repair.";
                }
            }
        }
    }
}

TEST_F(ColumnBank, AHandleCutsTheFileOnlyIfItsLastUserIsAWriter) {
    {
        // Three rounds on one block. First the reader leaves last, so the file keeps its 1000
        // bytes although only 10 are used. Then a writer leaves last, but KeepTail prevents the
        // cut. Finally two writers are still open when the handle is destroyed, and the file is
        // cut.
        CmBlockFileHandle handle(*mColumn, 0, mSettings);
        handle.Open(0);
        handle.SetUsedBytes(10);
        handle.OpenReadOnly();
        handle.Close();
        handle.CloseReadOnly();
        EXPECT_EQ(handle.ShareFile(), nullptr);
        EXPECT_EQ(mColumn->GetBlockFileSize(0), 1000u);

        handle.Open(10);
        handle.KeepTail();
        handle.Close();
        EXPECT_EQ(mColumn->GetBlockFileSize(0), 1000u);

        handle.OpenReadOnly();
        handle.Open(10);
        // The second writer's 99 must not replace the 10 used bytes of the first: the file ends up
        // with 10.
        handle.Open(99);
        handle.GetFile().WriteAt(0, "x", 1);
    }
    EXPECT_EQ(mColumn->GetBlockFileSize(0), 10u);
    ExpectCountedAsOnTheDisk();
}

TEST_F(ColumnBank, ChecksTheWholeNameBeforeCreatingAnything) {
    // The last name ends in a valid column name, so checking only the part after the slash would
    // accept it.
    for (const std::string& name : {std::string("x"), std::string(), std::string("../") + MotionColumnName}) {
        EXPECT_THROW(CmColumnBank::CreateNew(mParent, name, true), CmDatabaseError);
        EXPECT_THROW(CmColumnBank::CreateAndOpen(mParent, name, true), CmError);
        SmColumnInformation cached;
        cached.name = name;
        EXPECT_THROW(CmColumnBank::CreateFromCache(mParent, true, cached), CmDatabaseError);
    }
    // The one folder is that of the fixture's column.
    EXPECT_EQ(std::distance(fs::directory_iterator(mParent.folder.GetPath()), {}), 1);

    // The signature column's name in capitals. The kind is found regardless of case, but the path
    // must keep the spelling.
    const std::string capitals = "F3F39289-0372-410D-8936-802B1E627567";
    const auto column = CmColumnBank::CreateAndOpen(mParent, capitals, true);
    EXPECT_EQ(column->GetKind(), SmColumnKind::Signature);
    EXPECT_EQ(column->GetPath(), mParent.folder / capitals);
}

TEST_F(ColumnBank, ASubfolderIsReportedAndRefused) {
    fs::create_directory(PathOf("foreign"));
    EXPECT_THAT([&] { CmColumnBank::CreateAndOpen(mParent, MediaColumnName, true); },
                testing::Throws<CmError>(
                    testing::Property(&CmError::GetDescription, HasSubstr("Corrupt disk structure detected"))));
    EXPECT_THAT(mParent.events, testing::ElementsAre(SmEventId::CorruptFileSystem));
}

TEST_F(ColumnBank, ExchangesAllItsValues) {
    // A parent of its own shows to whom the bytes are reported. The folder of the other column is
    // new and has no files, so its size is 0.
    NmTesting::SmColumnParent otherParent;
    const auto other = CmColumnBank::CreateAndOpen(otherParent, MediaColumnName, true);
    mColumn->AddTimeSlice({CmTimeStamp(-5), CmTimeStamp(20)});
    mColumn->SetEndTimeOfFirstRecord(CmTimeStamp(2));
    mColumn->SetBeginTimeOfLastRecord(CmTimeStamp(18));
    mColumn->SetMetaDataOfFirstRecord(1);
    mColumn->SetMetaDataOfLastRecord(2);
    const SmColumnInformation before = mColumn->GetCacheInformation();
    // The size of 24 is that of the two empty index files, 12 bytes each. The begin time of -5 is
    // held as an unsigned number and must survive the way back through CreateFromCache.
    EXPECT_EQ(before, (SmColumnInformation{MediaColumnName, true, 24, 1, 2, std::uint64_t(-5), 20, 18, 2}));
    EXPECT_EQ(CmColumnBank::CreateFromCache(mParent, true, before)->GetCacheInformation(), before);

    mColumn->ExchangeState(*other);
    EXPECT_EQ(other->GetCacheInformation(), before);
    EXPECT_TRUE(mColumn->IsEmpty());
    EXPECT_EQ(mColumn->GetMetaDataOfLastRecord(), 0u);
    // The 24 bytes have moved from one parent to the other. The column made from the cache above
    // reported nothing, or this sum would not be 0.
    EXPECT_EQ(mParent.used, 0u);
    EXPECT_EQ(otherParent.used, 24u);
}

}  // namespace
