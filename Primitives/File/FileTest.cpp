#include "Primitives/File/File.h"

#include <gmock/gmock.h>
#include <sys/stat.h>

#include <filesystem>

#include "Primitives/File/Directory.h"
#include "Primitives/File/ErrorChainForTests.h"
#include "Primitives/File/FileHelpers.h"
#include "Primitives/File/FileHelpersOS.h"
#include "Primitives/File/linux/Status.h"
#include "Testing/FaultyFiles.h"
#include "Testing/OrdinaryUser.h"
#include "Testing/TemporaryFolder.h"

using namespace NmFile;
using NmTesting::ReadText;
using NmTesting::WriteText;
namespace fs = std::filesystem;

TEST(FilePath, SplitsAtBothSeparators) {
    struct SmCase {
        const char *path, *name, *bare, *directory, *extension;
    };
    for (const SmCase& c : {SmCase{"a/b\\c.x", "c.x", "c", "a/b", "x"},  //
                            {"c", "c", "c", "", ""},
                            {"\\f", "f", "f", "\\", ""},
                            {"/f", "f", "f", "/", ""},
                            {"D:\\dir.old\\file", "file", "file", "D:\\dir.old", "old\\file"},
                            {"a.b.c", "a.b.c", "a.b", "", "c"},
                            {"dir/.profile", ".profile", "", "dir", "profile"},
                            {"abc.", "abc.", "abc", "", ""}}) {
        const CmFile file(c.path);
        EXPECT_EQ(file.GetName(), c.name);
        EXPECT_EQ(file.GetNameWithoutExtension(), c.bare);
        EXPECT_EQ(file.GetDirectoryPath(), c.directory);
        EXPECT_EQ(file.GetExtension(), c.extension);
    }
}

TEST(FilePath, JoinsInTheStyleOfTheDirectory) {
    EXPECT_EQ(CmFile("D:\\data", "x").GetPath(), "D:\\data\\x");
    EXPECT_EQ(CmFile("/data", "x").GetPath(), "/data/x");
    EXPECT_EQ(CmFile("dir/", "f.txt").GetPath(), "dir/f.txt");
    EXPECT_EQ(CmFile("", "x").GetPath(), "x");
    EXPECT_EQ(CmFile("dir", "").GetPath(), "dir");
}

class CmFileOnDisk : public testing::Test {
protected:
    NmTesting::CmTemporaryFolder mFolder;
    const std::string mPath = mFolder / "file";
    const std::string mOther = mFolder / "other";
};

TEST_F(CmFileOnDisk, IsFoundThroughBackslashes) {
    WriteText(mPath, "abc");
    std::string windows = mPath;
    std::replace(windows.begin(), windows.end(), '/', '\\');
    EXPECT_EQ(CmFile(windows).GetSize(), 3u);
    EXPECT_EQ(CmFile(mPath + std::string("\0.jpg", 5)).GetState(), 0) << "a zero must not end the path early";
}

TEST_F(CmFileOnDisk, TellsFilesFromDirectories) {
    WriteText(mPath, "");
    fs::create_symlink("nowhere", mOther);
    EXPECT_EQ(CmFile(mPath).GetState(), 1);
    EXPECT_EQ(CmFile(mFolder.GetPath()).GetState(), 2);
    EXPECT_EQ(CmFile(mFolder / "missing").GetState(), 0);
    EXPECT_EQ(CmFile(mOther).GetState(), 1) << "a link that leads nowhere is something";
}

TEST_F(CmFileOnDisk, RefusesWhatIsNoFileOrIsMissing) {
    const CmFile folder(mFolder.GetPath()), missing(mFolder / "missing"), target(mOther);
    EXPECT_EQ(ErrorsOf([&] { folder.GetSize(); }), "2 0");
    EXPECT_EQ(ErrorsOf([&] { missing.GetSize(); }), "2 system");
    EXPECT_EQ(ErrorsOf([&] { folder.GetTimeStamp(); }), "5 0");
    EXPECT_EQ(ErrorsOf([&] { missing.GetTimeStamp(); }), "5 system");
    EXPECT_EQ(ErrorsOf([&] { folder.Copy(target, false); }), "9 0");
    EXPECT_EQ(ErrorsOf([&] { missing.Copy(target, false); }), "9 system");
    EXPECT_EQ(ErrorsOf([&] { folder.Move(target); }), "8 0");
    EXPECT_EQ(ErrorsOf([&] { missing.Move(target); }), "8 system");
    EXPECT_EQ(ErrorsOf([&] { folder.Delete(); }), "11 0");
    EXPECT_EQ(ErrorsOf([&] { missing.Delete(); }), "11 system");
    EXPECT_EQ(ErrorsOf([&] { folder.Touch(); }), "7 0");
    EXPECT_EQ(ErrorsOf([&] { missing.Truncate(0); }), "10 6");
    EXPECT_EQ(ErrorsOf([&] { missing.Overwrite(0, 1); }), "12 system");
    EXPECT_EQ(ErrorsOf([&] { missing.ModifyAccessRights(true, true, true, true); }), "13 system");
    EXPECT_EQ(target.GetState(), 0);
}

TEST_F(CmFileOnDisk, CopiesContentRightsAndTime) {
    const std::string content(3'000'000, 'x');
    WriteText(mPath, content);
    ::chmod(mPath.c_str(), 0640);
    fs::last_write_time(mPath, fs::last_write_time(mPath) - std::chrono::hours(1000));
    CmFile(mPath).Copy(mOther, false);
    EXPECT_EQ(ReadText(mOther), content);
    EXPECT_EQ(fs::status(mOther).permissions(), fs::perms(0640));
    EXPECT_EQ(CmFile(mOther).GetTimeStamp(), CmFile(mPath).GetTimeStamp());
    EXPECT_EQ(ErrorsOf([&] { CmFile(mPath).Copy(mOther, false); }), "9 system");
    WriteText(mPath, "short");
    CmFile(mPath).Copy(mOther, true);
    EXPECT_EQ(ReadText(mOther), "short");
    fs::create_directory(mFolder / "sub");
    CmFileHelpersOS::FileCopy(mFolder.GetPath(), mFolder / "sub", "file", false);
    EXPECT_EQ(ReadText(mFolder / "sub/file"), "short");
}

TEST_F(CmFileOnDisk, CopiesFilesOfProc) {
    int copies = 0;
    for (const std::string source : {"/proc/self/cmdline", "/sys/kernel/mm/transparent_hugepage/enabled"}) {
        if (CmFile(source).GetState() == 0) continue;
        const std::string copy = mFolder / std::to_string(++copies);
        CmFile(source).Copy(copy, false);
        EXPECT_EQ(ReadText(copy), ReadText(source));
    }
}

TEST_F(CmFileOnDisk, IsNeverCopiedOntoItself) {
    WriteText(mPath, "abc");
    fs::create_hard_link(mPath, mFolder / "hard");
    fs::create_symlink(mPath, mFolder / "soft");
    for (const char* name : {"file", "hard", "soft"})
        EXPECT_EQ(ErrorsOf([&] { CmFile(mPath).Copy(mFolder / name, true); }), "9 system") << name;
    EXPECT_EQ(ReadText(mPath), "abc");
}

TEST_F(CmFileOnDisk, IsNotCopiedOntoWhatIsNoFile) {
    WriteText(mPath, "abc");
    ASSERT_EQ(::mkfifo(mOther.c_str(), 0600), 0);
    const CmFileHandle reader(::open(mOther.c_str(), O_RDONLY | O_NONBLOCK));
    EXPECT_EQ(ErrorsOf([&] { CmFile(mPath).Copy(mOther, true); }), "9 system");
    EXPECT_EQ(fs::status(mOther).permissions(), fs::perms(0600));
}

TEST_F(CmFileOnDisk, FailedCopyLeavesNothing) {
    WriteText(mPath, std::string(100, 'x'));
    int failAt = 1;
    for (bool done = false; !done; ++failAt) {
        SCOPED_TRACE(failAt);
        const NmTesting::CmFaultyFiles files(failAt);
        done = ErrorsOf([&] { CmFile(mPath).Copy(mOther, false); }) == "none";
        EXPECT_EQ(CmFile(mOther).GetState(), done ? 1 : 0);
    }
    EXPECT_GT(failAt, 4) << "closing counts, too";
}

TEST_F(CmFileOnDisk, MovesOnlyToWhereNothingIs) {
    WriteText(mPath, "abc");
    WriteText(mOther, "other");
    fs::create_directory(mFolder / "empty");
    EXPECT_EQ(ErrorsOf([&] { CmFile(mPath).Move(mOther); }), "8 system");
    EXPECT_EQ(ErrorsOf([&] { CmFile(mPath).Move(mFolder / "empty"); }), "8 system");
    EXPECT_EQ(ReadText(mOther), "other");
    CmFile(mPath).Move(mFolder / "new");
    EXPECT_EQ(ReadText(mFolder / "new"), "abc");
    EXPECT_EQ(CmFile(mPath).GetState(), 0);
}

// Some file systems do not support RENAME_NOREPLACE, and none can rename a file to another file system.
TEST_F(CmFileOnDisk, MovesWithoutHelpFromTheFileSystem) {
    class CmPoorRename : public CmFileCalls {
    public:
        explicit CmPoorRename(int reason) : mReason(reason), mReplaced(Replace(*this)) {}
        ~CmPoorRename() override { Replace(mReplaced); }
        int Rename(const char* source, const char* target, unsigned flags) override {
            if (flags == 0) return CmFileCalls::Rename(source, target, flags);
            errno = mReason;
            return -1;
        }

    private:
        const int mReason;
        CmFileCalls& mReplaced;
    };
    for (const int reason : {EINVAL, EXDEV}) {
        SCOPED_TRACE(reason);
        const CmPoorRename calls(reason);
        WriteText(mPath, "abc");
        WriteText(mOther, "other");
        EXPECT_EQ(ErrorsOf([&] { CmFile(mPath).Move(mOther); }), "8 system");
        EXPECT_EQ(ReadText(mOther), "other");
        fs::remove(mOther);
        CmFile(mPath).Move(mOther);
        EXPECT_EQ(ReadText(mOther), "abc");
        EXPECT_EQ(CmFile(mPath).GetState(), 0);
    }
}

TEST_F(CmFileOnDisk, MoveToAnotherFileSystemNeverLosesTheContent) {
    for (int failAt = 2, done = 0; !done; ++failAt) {  // The first change is the rename, which fails anyway.
        SCOPED_TRACE(failAt);
        class CmOtherDisk : public NmTesting::CmFaultyFiles {
        public:
            using CmFaultyFiles::CmFaultyFiles;
            int Rename(const char* source, const char* target, unsigned flags) override {
                (void)CmFaultyFiles::Rename(source, target, flags | 1u << 31);
                errno = EXDEV;
                return -1;
            }
        };
        fs::remove(mOther);
        WriteText(mPath, "abc");
        const CmOtherDisk files(failAt);
        done = ErrorsOf([&] { CmFile(mPath).Move(mOther); }) == "none";
        EXPECT_EQ(ReadText(done ? mOther : mPath), "abc");
    }
}

TEST_F(CmFileOnDisk, DeleteSparesLinkTargetsAndReadOnlyFiles) {
    WriteText(mPath, "abc");
    fs::create_symlink(mPath, mOther);
    CmFile(mOther).Delete(2);
    EXPECT_EQ(CmFile(mOther).GetState(), 0);
    EXPECT_EQ(ReadText(mPath), "abc");
    ::chmod(mPath.c_str(), 0444);
    EXPECT_EQ(ErrorsOf([&] { CmFile(mPath).Delete(); }), "11 system");
    ::chmod(mPath.c_str(), 0644);
    CmFile(mPath).Delete(2);
    EXPECT_EQ(CmFile(mPath).GetState(), 0);
}

TEST_F(CmFileOnDisk, OverwritesWithSevenPatternsInTurn) {
    const std::size_t size = 2'500'000;
    for (std::uint64_t passes = 1; passes <= 9; ++passes) {
        WriteText(mPath, std::string(size, 'x'));
        CmFile(mPath).Overwrite(10, passes);
        const std::string content = ReadText(mPath);
        ASSERT_EQ(content.size(), size);
        EXPECT_EQ(content.substr(0, 10), std::string(10, 'x'));
        const std::string region = content.substr(10), two = region.substr(0, 2);
        const std::string expected[] = {{"\0\0", 2}, "\xFF\xFF", two, two, {"\0\xFF", 2}, {"\xFF\0", 2}, two};
        EXPECT_EQ(two, expected[(passes - 1) % 7]) << passes;
        EXPECT_EQ(region.substr(16), region.substr(0, region.size() - 16)) << "the pattern repeats to the end";
    }
    CmFile(mPath).Overwrite(size + 1, 1);
    EXPECT_EQ(CmFile(mPath).GetSize(), size);
}

TEST_F(CmFileOnDisk, TouchCreatesAndRenewsWithoutChangingContent) {
    CmFile(mPath).Touch();
    EXPECT_EQ(CmFile(mPath).GetSize(), 0u);
    WriteText(mPath, "abc");
    fs::last_write_time(mPath, fs::file_time_type(fs::file_time_type::clock::now() - std::chrono::hours(24)));
    const NmTimeStamp::CmTimeStamp old = CmFile(mPath).GetTimeStamp();
    CmFile(mPath).Touch();
    EXPECT_GT(CmFile(mPath).GetTimeStamp() - old, NmTimeStamp::CmTimeSpan::FromMinutes(23 * 60));
    EXPECT_EQ(ReadText(mPath), "abc");
}

TEST_F(CmFileOnDisk, TimeStampIsUtcCutToMilliseconds) {
    WriteText(mPath, "");
    // 2:30 on the night when clocks are set back, which occurs twice in many time zones.
    const timespec times[] = {{1729989000, 123999999}, {1729989000, 123999999}};
    ASSERT_EQ(::utimensat(AT_FDCWD, mPath.c_str(), times, 0), 0);
    EXPECT_EQ(CmFile(mPath).GetTimeStamp().GetAsMilliseconds(), 1729989000123);
    struct stat info {};
    for (const std::int64_t second : {INT64_MIN, INT64_MAX}) {
        info.st_mtim.tv_sec = second;
        EXPECT_THROW(LastWriteOf(info), NmTimeStamp::CmTimeError);
    }
}

TEST_F(CmFileOnDisk, TruncateSetsTheLength) {
    WriteText(mPath, "abcdef");
    const CmFile file(mPath);
    file.Truncate(4, 1);
    EXPECT_EQ(ReadText(mPath), "abcd");
    file.Truncate(6);
    EXPECT_EQ(ReadText(mPath), std::string("abcd\0\0", 6));
    EXPECT_EQ(ErrorsOf([&] { file.Truncate(std::uint64_t{1} << 62); }), "10 10");
    const NmTesting::CmFaultyFiles fullDisk(1);
    EXPECT_EQ(ErrorsOf([&] { file.Truncate(100000); }), "10 error 26 system");
    EXPECT_EQ(file.GetSize(), 6u);
}

TEST_F(CmFileOnDisk, AccessRightsAreThoseOfTheGroup) {
    WriteText(mPath, "");
    ::chmod(mPath.c_str(), 0600);
    CmFile(mPath).ModifyAccessRights(true, true, true, false);
    EXPECT_EQ(fs::status(mPath).permissions(), fs::perms(0660));
    CmFile(mPath).ModifyAccessRights(false, false, true, false);
    EXPECT_EQ(fs::status(mPath).permissions(), fs::perms(0640));
}

TEST_F(CmFileOnDisk, StandardStreamIsOpenedOrLeftFailed) {
    std::ofstream stream;
    CmFile(mPath).OpenOutputStream(stream, std::ios_base::app, 5);
    EXPECT_TRUE(stream << "abc" << std::flush);
    EXPECT_EQ(ReadText(mPath), "abc");
    std::ofstream failed;
    CmFile(mFolder / "missing/file").OpenOutputStream(failed, std::ios_base::binary, 1);
    EXPECT_FALSE(failed);
}

TEST_F(CmFileOnDisk, SaveReplacesAllOrNothingWhicheverStepFails) {
    using SmFault = NmTesting::CmFaultyFiles::SmFault;
    for (const SmFault fault : {SmFault::Once, SmFault::AllAfter}) {
        int failAt = 1;
        for (bool done = false; !done; ++failAt) {
            SCOPED_TRACE(failAt);
            WriteText(mPath, "old content");
            {
                const NmTesting::CmFaultyFiles files(failAt, fault);
                done = ErrorsOf([&] { CmFileHelpers::SaveFile(mPath, "new content"); }) == "none";
            }
            const std::string content = ReadText(mPath);
            EXPECT_TRUE(content == "new content" || (!done && content == "old content")) << content;
            if (fault == SmFault::Once) {
                std::list<CmFile> files;
                CmFileHelpers::ListFilesRecursive(mFolder.GetPath(), files, true);
                EXPECT_EQ(files.size(), 1u) << "nothing is left beside it";
            }
        }
        EXPECT_GT(failAt, 5);
    }
}

TEST_F(CmFileOnDisk, SaveKeepsLinksAndRights) {
    WriteText(mPath, "old");
    ::chmod(mPath.c_str(), 0640);
    fs::create_symlink("file", mOther);
    CmFileHelpers::SaveFile(mOther, "new");
    EXPECT_EQ(ReadText(mPath), "new");
    EXPECT_TRUE(fs::is_symlink(mOther));
    EXPECT_EQ(fs::status(mPath).permissions(), fs::perms(0640));
    ::chmod(mPath.c_str(), 0444);
    EXPECT_EQ(ErrorsOf([&] { CmFileHelpers::SaveFile(mPath, "newer"); }), "15 system");
    EXPECT_EQ(ReadText(mPath), "new");
    for (const std::string& name : {std::string("created"), std::string(255, 'n')}) {
        CmFileHelpers::SaveFile(mFolder / name, "");
        EXPECT_EQ(CmFile(mFolder / name).GetState(), 1);
    }
    fs::create_symlink("later", mFolder / "early");
    CmFileHelpers::SaveFile(mFolder / "early", "new");
    EXPECT_EQ(ReadText(mFolder / "later"), "new") << "where the link leads";
    CmFileHelpers::SaveFile(std::string("/dev/null"), "gone");
    EXPECT_EQ(ErrorsOf([&] { CmFileHelpers::SaveFile(std::string("/dev/full"), "gone"); }), "15 15 system");
    EXPECT_EQ(ErrorsOf([&] { CmFileHelpers::SaveFile(mFolder.GetPath(), "gone"); }), "15 6 system");
}

TEST_F(CmFileOnDisk, SaveNeverOpensAPrivateFileToOthers) {
    class CmWatcher : public CmFileCalls {
    public:
        CmWatcher() : mReplaced(Replace(*this)) {}
        ~CmWatcher() override { Replace(mReplaced); }
        int Open(int folder, const char* path, int flags, mode_t mode) override {
            rights |= mode;
            return CmFileCalls::Open(folder, path, flags, mode);
        }
        mode_t rights = 0;

    private:
        CmFileCalls& mReplaced;
    } watcher;
    WriteText(mPath, "old password");
    ::chmod(mPath.c_str(), 0600);
    CmFileHelpers::SaveFile(mPath, "new password");
    EXPECT_EQ(watcher.rights, 0600u);
}

TEST_F(CmFileOnDisk, SavesWithoutASync) {
    struct SmWithoutSyncs : NmTesting::CmForwardingFiles {
        int Sync(int) override { return -1; }
    } const files;
    EXPECT_EQ(ErrorsOf([&] { CmFileHelpers::SaveFile(mPath, "new", CmFileHelpers::SmSync::No); }), "none");
    EXPECT_EQ(ReadText(mPath), "new");
}

TEST_F(CmFileOnDisk, SavesInAFolderThatMayNotBeRead) {
    const NmTesting::CmOrdinaryUser user({mFolder.GetPath()});
    ::chmod(mFolder.GetPath().c_str(), 0300);
    EXPECT_EQ(ErrorsOf([&] { CmFileHelpers::SaveFile(mPath, "new"); }), "none");
    ::chmod(mFolder.GetPath().c_str(), 0700);
    EXPECT_EQ(ReadText(mPath), "new");
}
