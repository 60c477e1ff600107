/*
 * Tests the storage layer on real files in a temporary folder, while faults, power cuts and other
 * writers are slipped in between the code and the system. Work that has to survive an interruption
 * runs again and again, with the interruption one step later each time, until a run gets through
 * undisturbed; after each run the files must show an acceptable state. Delays are measured on a
 * manual clock, so a test can check how long a retry sleeps. Faults last as long as the object
 * that causes them, so the scopes in the tests decide which calls are hit.
 */
#include <gmock/gmock.h>
#include <sys/stat.h>

#include <filesystem>

#include "Database/Errors/DatabaseError.h"
#include "Database/Storage/StorageManager.h"
#include "Testing/Errors.h"
#include "Testing/FaultyFiles.h"
#include "Testing/ManualClock.h"
#include "Testing/TemporaryFolder.h"

namespace NmDatabase {
namespace {

namespace fs = std::filesystem;
using namespace std::string_literals;
using NmError::CmError;
using NmFile::CmDirectory;
using NmFile::CmFileError;
using NmTesting::CmFaultyFiles;
using NmTesting::CmPowerCut;
using NmTesting::CodeOf;
using NmTesting::ReadText;
using NmTesting::WriteText;
using testing::AnyOf;
using testing::StrEq;
using testing::ThrowsMessage;
using Storage = CmDatabaseStorage;

constexpr CmPowerCut::SmLoss Losses[] = {CmPowerCut::SmLoss::Everything, CmPowerCut::SmLoss::ContentsOnly,
                                         CmPowerCut::SmLoss::NamesOnly};

// Turns a CmError into false. Other exceptions pass through and fail the test, because the layer
// is expected to report trouble as a CmError.
bool Succeeds(const std::function<void()>& work) {
    try {
        work();
        return true;
    } catch (const CmError&) {
        return false;
    }
}

struct SmProgress : ImProgressSink {
    bool ReportProgress(double percent) override {
        reports.push_back(percent);
        return goOn;
    }
    // Grows over several copies that share the object, so a test can compare the reports of them
    // together.
    std::vector<double> reports;
    bool goOn = true;
};

class StorageLayer : public testing::Test {
protected:
    // Creates the files "a", "b", "sub/c" and "sub/deep/d".
    void MakeTree(const std::string& name) {
        fs::create_directories(mFolder / name + "/sub/deep");
        // Each file holds its own relative path, so "a" has 1 byte, "sub/c" has 5 and "sub/deep/d"
        // has 10.
        for (const char* file : {"a", "b", "sub/c", "sub/deep/d"}) WriteText(mFolder / name + "/" + file, file);
    }
    // The clock moves when the code sleeps, so the difference is the time slept and not the time
    // the work took. The clock counts nanoseconds, hence the division.
    std::int64_t MillisecondsSleptIn(const std::function<void()>& work) {
        const std::int64_t start = NmThread::CmClock::GetMonotonicTime();
        work();
        return (NmThread::CmClock::GetMonotonicTime() - start) / 1'000'000;
    }
    // Cuts the power at every step of the work, with every kind of loss. `check` learns whether the work had returned.
    void SweepPowerCuts(const std::function<void()>& setUp, const std::function<void()>& work,
                        const std::function<void(bool)>& check) {
        const NmTesting::CmSkippedSyncs fast;
        for (const auto loss : Losses) {
            // The number of steps need not be known. If the work has seven, the cuts 1 to 7
            // strike, the eighth run finishes without one, and the loop goes on to the next kind
            // of loss.
            for (int cutAt = 1, struck = true; struck; ++cutAt) {
                SCOPED_TRACE(testing::Message() << "loss " << static_cast<int>(loss) << ", cut at " << cutAt);
                // The run before has left its files in whatever state the cut produced, and each
                // run must start from the same one.
                Storage::ClearDirectory(mDirectory);
                setUp();
                bool succeeded = false;
                {
                    // The preparation above must be finished before this object exists, and the
                    // object must be gone before the check reads the files. HasStruck() is
                    // therefore asked inside the block.
                    const CmPowerCut power(mFolder.GetPath(), cutAt, loss);
                    succeeded = Succeeds(work);
                    struck = power.HasStruck();
                }
                // A failure without a cut is a failure of the work itself. Both values may be
                // true, if the work returned in spite of the cut, and then the check demands the
                // complete result.
                ASSERT_TRUE(succeeded || struck);
                check(succeeded);
            }
        }
    }

    NmTesting::CmManualClock mClock{NmTesting::SmSleeps::AdvanceTheClock};
    const NmTesting::CmTemporaryFolder mFolder;
    // Must stay below mFolder, because members are initialized in the order of their declaration
    // and this one needs the path.
    const CmDirectory mDirectory{mFolder.GetPath()};
};

TEST_F(StorageLayer, RetriesOnlyOurErrorsAndOnlyFiveTimes) {
    int attempts = 0;
    // Numbers the errors, so that the message shows which attempt the caller gets to see. It is
    // the last one, "5".
    const auto fail = [&] { throw CmError("here", std::to_string(++attempts)); };
    EXPECT_EQ(
        MillisecondsSleptIn([&] { EXPECT_THAT([&] { RetryWithDelay(fail); }, ThrowsMessage<CmError>(StrEq("5"))); }),
        800);
    // An exception that is not a CmError is passed on at once, without a pause.
    EXPECT_EQ(MillisecondsSleptIn([] { EXPECT_THROW(RetryWithDelay([] { throw std::bad_alloc(); }), std::bad_alloc); }),
              0);
}

TEST_F(StorageLayer, ReadsAndWritesWholeFiles) {
    const std::string path = mFolder / "file";
    // The first text has 11 bytes, among them a line end and a zero byte that must come back
    // unchanged. The empty one follows it in the same file, so writing must also cut off the old
    // content.
    for (const std::string& text : {"two\r\n\0lines"s, ""s}) {
        EXPECT_EQ(Storage::WriteFile(path, text), text.size());
        EXPECT_EQ(Storage::ReadFile(path), text);
    }
    // A missing file is not reported at once: the attempts to open it sleep for a second in total.
    EXPECT_EQ(MillisecondsSleptIn([&] {
                  EXPECT_EQ(CodeOf<CmFileError>([&] { Storage::ReadFile(mFolder / "missing"); }),
                            CmFileError::OpenFile);
              }),
              1000);

    // Fails the third file call, when the text has already been written. WriteFile must still
    // report an error, because data that was not synced may be lost.
    const CmFaultyFiles fullAtTheSync(3);
    EXPECT_THAT([&] { Storage::WriteFile(path, "text"); },
                ThrowsMessage<CmFileError>(StrEq("Error writing file  '" + path + "'!")));
}

TEST_F(StorageLayer, APipeIsNoFile) {
    const std::string pipe = mFolder / "pipe";
    ASSERT_EQ(::mkfifo(pipe.c_str(), 0600), 0);
    EXPECT_FALSE(Storage::FileExists(pipe));
    // A plain blocking open of a pipe waits for the other end, so an implementation that does not
    // guard against this would hang here instead of failing.
    EXPECT_EQ(CodeOf<CmFileError>([&] { Storage::ReadFile(pipe); }), CmFileError::OpenFile);
    EXPECT_EQ(CodeOf<CmFileError>([&] { Storage::WriteFile(pipe, ""); }), CmFileError::OpenFile);
    EXPECT_THROW(Storage::CheckFilesWritable(mDirectory, {"pipe"}), CmError);
    std::list<NmFile::CmFile> files;
    Storage::ListFiles(mDirectory, files);
    EXPECT_TRUE(files.empty());
}

TEST_F(StorageLayer, AReplacedFileIsOldOrNewWhicheverWriteFails) {
    const auto setUp = [&] { WriteText(mFolder / "config.xml", "<old/>"); };
    const auto save = [&] {
        Storage::WriteFile(mFolder / "config.tmp", "<new></new>");
        Storage::ReplaceFile(mDirectory, "config.tmp", "config.xml");
    };
    // If the save returned, the new content is required; if it failed, the old one will do as
    // well. Recovery must then find nothing to bring back, since "config.xml" is whole, and must
    // clear away a leftover temporary file.
    const auto check = [&](bool succeeded) {
        const std::string content = ReadText(mFolder / "config.xml");
        EXPECT_THAT(content, AnyOf("<new></new>", succeeded ? "<new></new>" : "<old/>"));
        EXPECT_FALSE(Storage::RecoverTemporaryFile(mDirectory, "config.xml", "config.tmp"));
        EXPECT_EQ(ReadText(mFolder / "config.xml"), content);
        EXPECT_FALSE(fs::exists(mFolder / "config.tmp"));
    };
    // Once lets the code go on after the fault, so its retries and its cleaning up run normally.
    // AllAfter makes those fail, too.
    for (const auto fault : {CmFaultyFiles::SmFault::Once, CmFaultyFiles::SmFault::AllAfter}) {
        for (int failAt = 1, struck = true; struck; ++failAt) {
            SCOPED_TRACE(failAt);
            setUp();
            CmFaultyFiles files(failAt, fault);
            const bool succeeded = Succeeds(save);
            struck = files.HasStruck();
            // The recovery in the check must run without faults. The object itself lives on until
            // the end of the loop body.
            files.FailAt(CmFaultyFiles::Never);
            check(succeeded);
        }
    }
    SweepPowerCuts(setUp, save, check);
}

TEST_F(StorageLayer, ATemporaryFileWinsOnlyOverOneThatIsMissingOrNoXml) {
    const auto recover = [&] { return Storage::RecoverTemporaryFile(mDirectory, "file", "temporary"); };
    EXPECT_FALSE(recover());
    // The null pointer stands for a missing file, which works because it comes first, before a
    // recovery has created "file". The other two are an empty file and one whose element is not
    // closed.
    for (const char* damaged : {static_cast<const char*>(nullptr), "", "<cut>"}) {
        if (damaged != nullptr) WriteText(mFolder / "file", damaged);
        WriteText(mFolder / "temporary", "<new/>");
        EXPECT_TRUE(recover());
        EXPECT_EQ(ReadText(mFolder / "file"), "<new/>");
    }

    // A read error does not show that the file is damaged. Recovery must throw and leave it alone,
    // or a half-written temporary file could take the place of a good one.
    struct SmUnreadable : NmTesting::CmForwardingFiles {
        ssize_t Read(int, void*, std::size_t) override {
            errno = EIO;
            return -1;
        }
    } unreadable;
    WriteText(mFolder / "temporary", "<half");
    EXPECT_THAT(recover,
                ThrowsMessage<CmDatabaseError>(StrEq("Error while deleting or moving the temporary config file")));
    EXPECT_EQ(ReadText(mFolder / "file"), "<new/>");
}

TEST_F(StorageLayer, ACopyWithoutItsMarkerIsCompleteAfterAPowerCut) {
    const std::string copy = mFolder / "copy";
    const auto archive = [&] {
        SmProgress progress;
        Storage::CreateDirectoryWithRetry(copy);
        // The marker must be there before the first file is copied and may go only after the last
        // one. Otherwise a partial copy could pass for a finished one.
        Storage::MarkTemporary(copy);
        Storage::CopyDirectory(mFolder / "source", copy, progress, [] { return true; });
        Storage::UnmarkTemporary(copy);
    };
    SweepPowerCuts([&] { MakeTree("source"); }, archive,
                   [&](bool succeeded) {
                       const bool marked = fs::exists(copy + "/temporary.txt");
                       EXPECT_FALSE(succeeded && marked);
                       // After a failure, a copy that is marked, missing or empty is recognizably
                       // unfinished. One with files but no marker must be complete even then, for
                       // instance if the cut comes while the marker is being removed.
                       if (!succeeded && (marked || !fs::exists(copy) || fs::is_empty(copy))) return;
                       for (const char* file : {"a", "b", "sub/c", "sub/deep/d"})
                           EXPECT_EQ(ReadText(copy + "/" + file), file);
                   });
}

TEST_F(StorageLayer, RepairMarkersAndMovesAreDurable) {
    const auto setUp = [&] {
        MakeTree("t");
        WriteText(mFolder / "t/repair.txt", "name");
    };
    // Pairs each work with what must hold once it has returned. If it was cut off, nothing is
    // demanded, so these cases test that a success is lasting, not that a failure leaves the old
    // state.
    const std::pair<std::function<void()>, std::function<bool()>> cases[] = {
        {[&] { Storage::WriteRepairFile(mDirectory, "T"); },
         [&] { return Storage::ReadRepairFile(mDirectory) == "T"; }},
        {[&] { EXPECT_EQ(Storage::DeleteRepairFile(mFolder / "t"), 4u); },
         [&] { return !Storage::RepairFileExists(mFolder / "t"); }},
        {[&] { Storage::MoveDirectory(mFolder / "t/sub", mFolder / "u"); },
         [&] { return fs::exists(mFolder / "u/c"); }},
        {[&] { MoveDirectoryWithRetry(mFolder / "t", mFolder / "u"); }, [&] { return fs::exists(mFolder / "u/a"); }},
    };
    for (const auto& c : cases)
        SweepPowerCuts(setUp, c.first, [&](bool succeeded) { EXPECT_TRUE(!succeeded || c.second()); });
}

TEST_F(StorageLayer, CopyingReportsProgressAndCanBeCancelled) {
    MakeTree("source");
    SmProgress progress;
    EXPECT_TRUE(Storage::CopyDirectory(mFolder / "source", mFolder / "1", progress, [] { return true; }));
    EXPECT_FALSE(Storage::CopyDirectory(mFolder / "source", mFolder / "2", progress, [] { return false; }));
    progress.goOn = false;
    EXPECT_FALSE(Storage::CopyDirectory(mFolder / "source", mFolder / "3", progress, [] { return true; }));
    // Progress counts files and not bytes: each of the four is worth 25, though their sizes
    // differ. The first copy gives four reports, the second stops before its first, and the third
    // stops after one.
    EXPECT_THAT(progress.reports, testing::ElementsAre(25, 50, 75, 100, 25));
    EXPECT_THROW(Storage::CopyFile(mFolder / "missing", mFolder / "4"), StorageError);
}

TEST_F(StorageLayer, ProbesLeaveNothingBehindAndDestroyNothing) {
    MakeTree("bank");
    Storage::CheckFilesWritable(mFolder / "bank", {"a", "new"});
    EXPECT_FALSE(Storage::CanCreateDirectory(mFolder / "bank"));
    EXPECT_TRUE(Storage::CheckBankAccess(mFolder / "bank"));
    EXPECT_EQ(ReadText(mFolder / "bank/a"), "a");
    // These are the four files of MakeTree. A "new" left behind by the check would make it five.
    EXPECT_EQ(Storage::CountFiles(mDirectory), 4u);

    EXPECT_THAT(
        [&] {
            // The folder "new" does not exist yet, which is no obstacle for "a". The subfolder
            // "no" is missing, too, and this one is reported.
            Storage::CheckFilesWritable(mFolder / "new", {"a", "no/b"});
        },
        ThrowsMessage<CmError>(
            StrEq("While checking " + mFolder / "new/no/b" + " for writability:No such file or directory")));
    EXPECT_FALSE(Storage::CheckBankAccess(mFolder / "new"));

    {
        // A full disk does not mean that the bank lacks the right to write, so the check lets it
        // pass.
        const CmFaultyFiles full(1, CmFaultyFiles::SmFault::AllAfter, ENOSPC);
        EXPECT_NO_THROW(Storage::CheckFilesWritable(mFolder / "bank", {"a", "new"}));
    }
    {
        const CmFaultyFiles lost(1, CmFaultyFiles::SmFault::AllAfter, EIO);
        EXPECT_FALSE(Storage::CheckBankAccess(mFolder / "bank")) << "The system may list it from memory.";
    }
    // On a read-only file system the bank can still be read, so access is granted while the check
    // for writing fails.
    const CmFaultyFiles readOnly(1, CmFaultyFiles::SmFault::AllAfter, EROFS);
    EXPECT_TRUE(Storage::CheckBankAccess(mFolder / "bank"));
    EXPECT_THROW(Storage::CheckFilesWritable(mFolder / "bank", {"a", "new"}), CmError);
}

TEST_F(StorageLayer, AProbeSparesAFileThatAppearsWhileItRuns) {
    struct SmOtherWriter : NmTesting::CmForwardingFiles {
        int Open(int folder, const char* path, int flags, mode_t mode) override {
            // Creates the file at the last moment, just before the probe's own open reaches the
            // system. The flag is set before WriteText runs, so this happens once. A probe that
            // truncated the file, or deleted it afterwards as its own, would lose "keys".
            if (!std::exchange(written, true)) WriteText(path, "keys");
            return mNext.Open(folder, path, flags, mode);
        }
        bool written = false;
    } otherWriter;
    Storage::CheckFilesWritable(mDirectory, {"config.xml"});
    EXPECT_EQ(ReadText(mFolder / "config.xml"), "keys");
}

TEST_F(StorageLayer, OnlyAbsolutePathsThatCanExistAreBanks) {
    WriteText(mFolder / "file", "");
    CmStorageManager manager;
    for (const char* path : {"", "data/bank", "D:\\bank", "%x"})
        EXPECT_FALSE(manager.VerifyDirectoryAsBank(std::string(path), SmProbe::No)) << path;
    EXPECT_TRUE(manager.VerifyDirectoryAsBank(mDirectory, SmProbe::Yes));
    // A regular file cannot have a folder inside it, but without a probe only the form of the path
    // counts. The next line finds out by trying.
    EXPECT_TRUE(manager.VerifyDirectoryAsBank(mFolder / "file/bank", SmProbe::No));
    EXPECT_FALSE(manager.VerifyDirectoryAsBank(mFolder / "file/bank", SmProbe::Yes));
    EXPECT_TRUE(manager.VerifyDirectoryAsBank(mFolder / "parent/bank", SmProbe::Yes));
    // The probe has removed "bank" again. As is_empty throws for a missing path, this also shows
    // that "parent" is still there.
    EXPECT_TRUE(fs::is_empty(mFolder / "parent"));
}

TEST_F(StorageLayer, ListsAndMeasuresOneLevel) {
    MakeTree("t");
    std::uint64_t subdirectories = 0;
    // Counts "a" and "b" with one byte each. The 15 bytes below "sub" are left out, and "sub"
    // itself is reported as the one subdirectory.
    EXPECT_EQ(Storage::GetDirectorySize(mFolder / "t", subdirectories), 2u);
    EXPECT_EQ(subdirectories, 1u);
    EXPECT_TRUE(Storage::HasSubdirectories(mFolder / "t"));
    EXPECT_FALSE(Storage::HasSubdirectories(mFolder / "t/sub/deep"));
    EXPECT_EQ(Storage::ListDirectories(mFolder / "t"), std::list{CmDirectory(mFolder / "t/sub")});
    EXPECT_THAT(Storage::ListDirectories({}), testing::Contains(CmDirectory("/")));
    EXPECT_THROW(Storage::ListDirectories(mFolder / "missing"), CmDatabaseError);
    EXPECT_TRUE(Storage::Overlaps(mDirectory, mFolder / "t/sub"));
    // A directory does not overlap itself, so a caller that also wants to rule out equal paths
    // must compare them separately.
    EXPECT_FALSE(Storage::Overlaps(mDirectory, mDirectory));

    NmTesting::CmFakeFreeSpace space;
    EXPECT_GT(Storage::GetSpace(mDirectory).total, 0u);
    // With no answer for this folder, GetSpace returns zeros instead of throwing.
    space.Set(mFolder.GetPath(), std::nullopt);
    EXPECT_EQ(Storage::GetSpace(mDirectory).total, 0u);
}

}  // namespace
}  // namespace NmDatabase
