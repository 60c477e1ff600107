/*
 * Tests the rules that keep a bank's folder consistent: which table names are accepted, how a cut
 * shrinks a time range, and what remains on the disk when file operations fail. The disk tests
 * work in a temporary folder and inject failures through a CmFaultyFiles object while it is in
 * scope. Their manual clock lets sleeps between retries pass without real waiting. The
 * configuration test repeats its scenario with the failure one operation later each time, until a
 * run meets none.
 */
#include <gtest/gtest.h>

#include <filesystem>

#include "Database/Bank/BankConfigurationHelper.h"
#include "Database/Bank/BankFiles.h"
#include "Database/Bank/BankFolder.h"
#include "Database/Bank/CacheState.h"
#include "Database/Bank/SpaceAndTime.h"
#include "Database/Errors/DatabaseError.h"
#include "Database/Storage/DatabaseStorage.h"
#include "Testing/Errors.h"
#include "Testing/FaultyFiles.h"
#include "Testing/ManualClock.h"
#include "Testing/TemporaryFolder.h"

using namespace NmDatabase;
using NmFile::CmFile;
using NmFile::CmFileError;
using NmTesting::CmFaultyFiles;
using NmTesting::ReadText;
using NmTesting::WriteText;
using NmTimeStamp::CmTimeSlice;
using NmTimeStamp::CmTimeStamp;
namespace fs = std::filesystem;

namespace {

TEST(TableName, CannotLeaveItsFolderOrTakeTheNameOfABankFile) {
    // Names that only resemble a refused one stay valid: "..a" is not "..", and "config.xml2"
    // merely begins like a bank file.
    for (const char* name : {"Camera 1", "..a", "a.", "Kælder", "config.xml2", "a_LOCAL_2021-05-01_12-00-00"})
        EXPECT_TRUE(IsValidTableName(name)) << name;
    for (const char* name :
         {"", "  ", ".", "..", "../x", "a/b", "a\\b", "a\tb", "a\x7F", "\xC2\x85", "a\xFF", "\xC0\xAF", "\xED\xA0\x80",
          "\xEF\xBF\xBF", "LOST+FOUND", "Config.XML", "cache.xml,corrupt", "synckey", "config.backup.xml"})
        EXPECT_FALSE(IsValidTableName(name)) << name;
    // The length is given because a plain C string would end at the null character, and the check
    // would see only "a".
    EXPECT_FALSE(IsValidTableName(std::string("a\0b", 3)));
}

CmTimeSlice Slice(int begin, int end) { return {CmTimeStamp(begin), CmTimeStamp(end)}; }

TEST(SpaceAndTime, CutsOnlyAtTheEnds) {
    // A record holds one range, so cutting 12 to 15 out of 10 to 20 changes nothing, while cutting
    // 5 to 12 moves the begin to 12. An empty `left` means that no range remains.
    const struct {
        const char* name;
        CmTimeSlice range, cut, left;
    } cases[] = {
        {"Inside", Slice(10, 20), Slice(12, 15), Slice(10, 20)},
        {"Begin", Slice(10, 20), Slice(5, 12), Slice(12, 20)},
        {"End", Slice(10, 20), Slice(15, 25), Slice(10, 15)},
        {"Everything", Slice(10, 20), Slice(10, 20), {}},
        {"AnInstantIsEmptiedByAnyCut", Slice(10, 10), Slice(1, 2), {}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        CmSpaceAndTime record;
        record.Extend(c.range);
        record.Cut(c.cut);
        ASSERT_EQ(record.HasTimeRange(), c.left.IsValid());
        // If no range remains, the comparison itself must be false, so the expected value is again
        // the validity of `left`.
        EXPECT_EQ(record.GetRange() == c.left, c.left.IsValid());
    }
}

// Counts bytes as a bank would. The count is unsigned, so releasing more than was allocated wraps
// to a huge number and fails the comparison with the file sizes.
struct SmCountedSpace : IFileSpace {
    void AllocateSpace(std::uint64_t bytes) override { used += bytes; }
    void ReleaseSpace(std::uint64_t bytes) override { used -= bytes; }
    std::uint64_t used = 0;
};

TEST(WriteConfiguration, LeavesACompleteFileAndItsSizeWhicheverWriteFails) {
    const NmTesting::CmManualClock clock(NmTesting::SmSleeps::AdvanceTheClock);
    const NmTesting::CmSkippedSyncs skippedSyncs;
    const struct {
        const char *name, *configuration, *leftover, *old;
    } cases[] = {
        {"EmptyFolder", "", "", ""},
        {"FinishedFileWins", "<old/>", "<other/>", "<old/>"},
        {"CompleteLeftoverIsTheOnlyCopy", "", "<old/>", "<old/>"},
        {"HalfALeftover", "", "<ol", ""},
    };
    for (const auto& c : cases) {
        // Moves the first failing operation from 1 upwards. The run in which no failure strikes is
        // the last, and the only one that must succeed.
        for (int failAt = 1, done = 0; !done; ++failAt) {
            SCOPED_TRACE(std::string(c.name) + " " + std::to_string(failAt));
            const NmTesting::CmTemporaryFolder folder;
            if (*c.configuration) WriteText(folder / ConfigFileName, c.configuration);
            if (*c.leftover) WriteText(folder / TemporaryConfigFileName, c.leftover);
            SmCountedSpace space;
            // Only the finished file counts as used at the start, 6 bytes for "<old/>". A leftover
            // is not counted.
            space.used = std::string(c.configuration).size();
            const CmFaultyFiles files(failAt, CmFaultyFiles::SmFault::AllAfter);
            const auto code = NmTesting::CodeOf<CmFileError>([&] {
                BankConfigurationHelper::WriteConfiguration(
                    folder.GetPath(), SmDisplayNames::On, "Name", space,
                    [](const CmFile& file) { CmDatabaseStorage::WriteFile(file, "<new></new>"); });
            });
            done = !files.HasStruck();
            EXPECT_EQ(code, done ? std::nullopt : std::optional<std::uint32_t>(CmFileError::ReadFile));

            std::string text = ReadText(folder / ConfigFileName);
            // Must hold after a failure too. After success the sum is the 11 bytes of
            // "<new></new>" plus the display name file.
            EXPECT_EQ(space.used, text.size() + ReadText(folder / DisplayNameFileName).size());
            // Where the leftover was the only copy, a failure may strike before it is renamed, so
            // the old text may still be under the temporary name.
            if (text.empty() && *c.old) text = ReadText(folder / TemporaryConfigFileName);
            // With half a leftover `old` is empty, so "<ol" appearing as the configuration fails
            // here.
            EXPECT_TRUE(text == "<new></new>" || (!done && text == c.old)) << text;
            EXPECT_TRUE(!done ||
                        (fs::exists(folder / DisplayNameFileName) && !fs::exists(folder / TemporaryConfigFileName)));
        }
    }
}

TEST(CacheState, RefusesAChangeWhileTheFileCannotBeRemoved) {
    const NmTesting::CmManualClock clock(NmTesting::SmSleeps::AdvanceTheClock);
    const NmTesting::CmTemporaryFolder folder;
    const NmFile::CmDirectory directory(folder.GetPath());
    CmCacheState cache(directory, /*writable=*/true);
    WriteText(folder / CacheFileName, "<bank/>");
    fs::permissions(folder / CacheFileName, fs::perms::owner_read);

    CmFaultyFiles files(1, CmFaultyFiles::SmFault::AllAfter);
    // The state is still Unknown, so this tries to delete the file. The error is swallowed and the
    // state stays, which is why the next BeginChange tries again and throws.
    cache.NoteChange();
    EXPECT_THROW(cache.BeginChange(), CmFileError);
    files.FailAt(CmFaultyFiles::Never);
    cache.BeginChange();
    EXPECT_FALSE(fs::exists(folder / CacheFileName));

    // The state is Deleted by now, so BeginChange returns after reading it and never reaches the
    // armed failure.
    files.FailAt(1);
    cache.BeginChange();
    EXPECT_FALSE(files.HasStruck()) << "Only the first change touches the disk.";
}

TEST(BankFolder, HasAnOwnerAlsoIfTheDiskFailsForAMoment) {
    const NmTesting::CmManualClock clock(NmTesting::SmSleeps::AdvanceTheClock);
    for (const int error : {EIO, ESTALE, EMFILE}) {
        SCOPED_TRACE(error);
        const NmTesting::CmTemporaryFolder temporary;
        const NmFile::CmDirectory directory(temporary.GetPath());
        CmBankFolder folder(directory), other(directory);
        // Declared after the folders so that the single failure falls into Own, which must neither
        // throw nor settle for NotSupported.
        const CmFaultyFiles files(1, CmFaultyFiles::SmFault::Once, error);
        EXPECT_EQ(folder.Own(), CmBankFolder::SmOwnership::Granted);
        EXPECT_THROW((void)other.Own(), CmDatabaseError);
    }
}

}  // namespace
