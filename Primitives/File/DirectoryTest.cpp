/*
 * Checks directory paths as plain text first, and then the operations on real trees in a temporary
 * folder. The fixture builds a small tree with a link that leads out of it, and the tests list,
 * walk, move, copy and remove this tree while watching that nothing behind the link changes.
 * Failures are compared through ErrorsOf, which gives the codes of the error chain from the
 * outside in, with "system" for a failed system call. The last tests cover mount parsing, links in
 * a copy's target and very deep trees.
 */
#include "Primitives/File/Directory.h"

#include <gmock/gmock.h>
#include <sys/stat.h>

#include <filesystem>

#include "Primitives/File/ErrorChainForTests.h"
#include "Primitives/File/FileHelpers.h"
#include "Primitives/File/FileHelpersOS.h"
#include "Primitives/File/VolumeName.h"
#include "Primitives/File/linux/Mounts.h"
#include "Testing/HostLocale.h"
#include "Testing/OrdinaryUser.h"
#include "Testing/TemporaryFolder.h"

using namespace NmFile;
using NmTesting::ReadText;
using NmTesting::WriteText;
using testing::ElementsAre;
using testing::UnorderedElementsAre;
namespace fs = std::filesystem;

TEST(DirectoryPath, KeepsItsRules) {
    struct SmCase {
        const char *path, *stored, *name, *parent, *root;
        bool isAbsolute;
    };
    // The rows give the path, then what is stored, the name, the parent, the root and whether it
    // is absolute. In the row with two trailing separators, one is removed and the other stays, so
    // the name is empty and the parent is "a".
    for (const SmCase& c :
         {SmCase{"D:\\data\\x\\", "D:\\data\\x", "x", "D:\\data", "D:\\", true},
          {"D:\\", "D:", "D:", "", "D:\\", true},
          {"\\", "\\", "", "", "\\", true},
          {"a\\\\", "a\\", "", "a", ".\\", false},
          {"c", "c", "c", "", ".\\", false},
          {"", "", "", "", ".\\", false},
          {"\\\\server\\share\\x", "\\\\server\\share\\x", "x", "\\\\server\\share", "\\\\server\\share", true},
          {"%HOME%\\x", "%HOME%\\x", "x", "%HOME%", ".\\", true},
          {"/", "/", "", "", "/", true},
          {"/x/", "/x", "x", "/", "/", true},
          {"/x/y", "/x/y", "y", "/x", "/", true}}) {
        SCOPED_TRACE(c.path);
        const CmDirectory directory(c.path);
        EXPECT_EQ(directory.GetPath(), c.stored);
        EXPECT_EQ(directory.GetName(), c.name);
        EXPECT_EQ(directory.GetParentPath(), c.parent);
        EXPECT_EQ(directory.GetRoot(), c.root);
        EXPECT_EQ(directory.IsAbsolute(), c.isAbsolute);
    }
    // The sum goes through the constructor as well, which removes the trailing separator of the
    // appended name.
    EXPECT_EQ((CmDirectory("D:\\data\\") + std::string("x\\")).GetPath(), "D:\\data\\x");
    EXPECT_EQ((CmDirectory("/data") + CmFile(std::string("x"))).GetPath(), "/data/x");
}

TEST(DirectoryPath, OrdersShorterFirstAndIgnoresCase) {
    // Length decides before letters do, so "zz" comes before "aaa".
    EXPECT_LT(CmDirectory("zz"), CmDirectory("aaa"));
    EXPECT_EQ(CmDirectory("D:\\Data"), CmDirectory("d:\\data"));
    EXPECT_TRUE(CmDirectory("D:\\a\\b").IsSubdirectoryOf(CmDirectory("d:\\A")));
    EXPECT_TRUE(CmDirectory("/a").IsSubdirectoryOf(CmDirectory("/")));
    EXPECT_FALSE(CmDirectory("D:\\a").IsSubdirectoryOf(CmDirectory("D:\\a")));
    // A plain prefix test would get this wrong. The parent of "D:\ab" is "D:", which is already
    // shorter than "D:\a".
    EXPECT_FALSE(CmDirectory("D:\\ab").IsSubdirectoryOf(CmDirectory("D:\\a")));
}

TEST(Directory, TemporaryOneExists) {
    EXPECT_EQ(CmDirectory(CmDirectory::Temporary).GetState(), 1);
    EXPECT_THROW(CmDirectory(7u), NmError::CmIntegrityError);
}

// tree/a.txt (3 bytes), tree/sub/b.txt (2), tree/sub/deep/c.txt (1), and a link to the folder outside/ (keep.txt).
class CmDirectoryOnDisk : public testing::Test {
protected:
    // The link's target is relative, so it is looked up from the folder that holds the link.
    // Inside tree it leads to outside/, but a copy of it elsewhere may lead nowhere.
    CmDirectoryOnDisk() {
        fs::create_directories(mFolder / "tree/sub/deep");
        fs::create_directory(mFolder / "outside");
        WriteText(mFolder / "tree/a.txt", "abc");
        WriteText(mFolder / "tree/sub/b.txt", "ab");
        WriteText(mFolder / "tree/sub/deep/c.txt", "a");
        WriteText(mFolder / "outside/keep.txt", "precious");
        fs::create_directory_symlink("../outside", mFolder / "tree/link");
    }

    // Has to be declared before the two paths below, whose initializers use it.
    NmTesting::CmTemporaryFolder mFolder;
    const CmDirectory mTree{mFolder / "tree"};
    const CmDirectory mMissing{mFolder / "missing"};
};

TEST_F(CmDirectoryOnDisk, ListsItsOwnEntries) {
    std::list<SmFileInfo> infos;
    std::list<CmFile> files;
    std::list<CmDirectory> folders;
    mTree.List(infos, folders);
    // The link counts as a directory, so a.txt is the only file.
    ASSERT_EQ(infos.size(), 1u);
    EXPECT_EQ(infos.front().file.GetPath(), mFolder / "tree/a.txt");
    EXPECT_EQ(infos.front().size, 3u);
    EXPECT_EQ(infos.front().lastWrite, infos.front().file.GetTimeStamp());
    EXPECT_THAT(folders, UnorderedElementsAre(mTree + std::string("sub"), mTree + std::string("link")));

    // Both lists are reused on purpose: the listing has to clear what the previous one left in
    // folders.
    mTree.ListFilter(files, folders,
                     [](const std::string& name, bool isDirectory) { return !isDirectory || name == "sub"; });
    EXPECT_EQ(files.size(), 1u);
    EXPECT_THAT(folders, ElementsAre(mTree + std::string("sub")));

    std::map<std::string, std::uint64_t> sizes;
    std::set<std::string> names;
    mTree.Index(sizes, names);
    EXPECT_THAT(sizes, ElementsAre(std::pair("a.txt", 3)));
    EXPECT_THAT(names, ElementsAre("link", "sub"));

    // With true as the last argument, the paths come back relative to the tree. keep.txt is
    // missing because links are not followed.
    CmFileHelpers::ListFilesRecursive(mTree, files, true);
    EXPECT_THAT(files, ElementsAre(CmFile(std::string("a.txt")), CmFile(std::string("sub/b.txt")),
                                   CmFile(std::string("sub/deep/c.txt"))));
    // The sum is 3 + 2 + 1 bytes. The 8 bytes of keep.txt behind the link would make it 14.
    EXPECT_EQ(mTree.GetSize(), 6u);

    EXPECT_EQ(ErrorsOf([&] { mMissing.List(infos, folders); }), "16 system");
    EXPECT_EQ(ErrorsOf([&] { mMissing.Index(sizes, names); }), "17 system");
    // Here 3 comes from GetSize, 16 from the listing inside it, and "system" from the call that
    // failed.
    EXPECT_EQ(ErrorsOf([&] { mMissing.GetSize(); }), "3 16 system");
}

TEST_F(CmDirectoryOnDisk, AnUnreadableDirectoryIsNotTakenForEmpty) {
    const std::string path = mFolder / "tree/sub";
    // Permission bits do not stop root, so the checks need an ordinary user. Without the right to
    // search the directory, its names can be read but the entries cannot be examined, and that has
    // to be an error, not an empty result or a size of 0.
    const NmTesting::CmOrdinaryUser user({mFolder.GetPath(), path});
    ::chmod(path.c_str(), 0444);  // Allows listing the names, but nothing else.
    std::list<SmFileInfo> infos;
    std::list<CmDirectory> folders;
    std::map<std::string, std::uint64_t> sizes;
    std::set<std::string> names;
    EXPECT_EQ(ErrorsOf([&] { CmDirectory(path).List(infos, folders); }), "16 system");
    EXPECT_EQ(ErrorsOf([&] { CmDirectory(path).Index(sizes, names); }), "17 system");
    EXPECT_EQ(ErrorsOf([&] { CmDirectory(path).GetSize(); }), "3 16 system");
    ::chmod(path.c_str(), 0755);
}

// On Linux, "sub\..\a" is a single name. As a path, it would lead to another file.
TEST_F(CmDirectoryOnDisk, NamesWithBackslashesLeadNowhere) {
    WriteText(mFolder / "tree/sub/..\\a.txt", "evil");
    std::list<CmFile> files;
    std::list<CmDirectory> folders;
    CmDirectory(mFolder / "tree/sub").List(files, folders);
    EXPECT_EQ(files.size(), 1u);
    // The overwrite pass makes a wrong path visible: if the backslash were taken for a separator,
    // tree/a.txt would be overwritten and deleted.
    CmDirectory(mFolder / "tree/sub").Remove(true, 1);
    EXPECT_EQ(ReadText(mFolder / "tree/a.txt"), "abc");
    EXPECT_EQ(CmDirectory(mFolder / "tree/sub").GetState(), 0);
}

TEST_F(CmDirectoryOnDisk, WalksUntilTheCallbackEndsIt) {
    std::vector<std::string> seen;
    const auto collect = [&](const std::string& path, const std::string& name, std::uint64_t size, bool isDirectory) {
        // Cuts off the temporary folder and its slash. The file b.txt of 2 bytes in tree/sub
        // becomes "tree/sub:b.txt2", and directories end in "/" instead of a size.
        seen.push_back(path.substr(mFolder.GetPath().size() + 1) + ":" + name +
                       (isDirectory ? "/" : std::to_string(size)));
        return true;
    };
    EXPECT_TRUE(CmFileHelpers::Enumerate(mTree.GetPath(), true, collect));
    EXPECT_THAT(seen, UnorderedElementsAre("tree:a.txt3", "tree:link/", "tree:sub/", "tree/sub:b.txt2",
                                           "tree/sub:deep/", "tree/sub/deep:c.txt1"));
    // Siblings come in the file system's order, so the test only fixes that a directory is
    // reported before its contents.
    EXPECT_LT(std::find(seen.begin(), seen.end(), "tree/sub:deep/"),
              std::find(seen.begin(), seen.end(), "tree/sub/deep:c.txt1"));
    int calls = 0;
    EXPECT_FALSE(CmDirectory::Enumerate(mTree.GetPath(), true, [&](const wchar_t*, const wchar_t* name, auto, bool) {
        // Returns true for other names without counting. For c.txt, calls becomes 1, the
        // comparison fails, and the resulting false ends the walk.
        return std::wstring(name) != L"c.txt" || ++calls == 0;
    }));
    EXPECT_EQ(calls, 1);
    EXPECT_EQ(ErrorsOf([&] { CmFileHelpers::Enumerate(mMissing.GetPath(), true, collect); }), "16 system");
}

TEST_F(CmDirectoryOnDisk, IsMadeWithItsParents) {
    const CmDirectory deep(mFolder / "x/y/z/");
    // Without recursion the missing parents x and x/y are an error. With it, only a target that
    // already exists still is, as the second failure shows.
    EXPECT_EQ(ErrorsOf([&] { deep.Make(false); }), "18 system");
    deep.Make(true);
    EXPECT_EQ(deep.GetState(), 1);
    EXPECT_EQ(ErrorsOf([&] { deep.Make(true); }), "18 system");
    // The "." component names a directory that exists already, which must not stop the creation of
    // the rest.
    CmFileHelpersOS::CreateFolder(mFolder / "p/./q", true);
    EXPECT_EQ(CmDirectory(mFolder / "p/q").GetState(), 1);
}

TEST_F(CmDirectoryOnDisk, MovesOnlyToWhereNothingIs) {
    fs::create_directory(mFolder / "empty");
    // The system's own rename would replace an empty directory, so the ban on existing targets
    // needs a check of its own.
    EXPECT_EQ(ErrorsOf([&] { mTree.Move(mFolder / "empty"); }), "20 system");
    // The source is a file. The cause is an error with code 0 and not a failed system call.
    EXPECT_EQ(ErrorsOf([&] { CmDirectory(mFolder / "tree/a.txt").Move(mMissing); }), "20 0");
    mTree.Move(mMissing);
    EXPECT_EQ(mMissing.GetSize(), 6u);
}

TEST_F(CmDirectoryOnDisk, RemovesLinksAndNotWhatTheyLeadTo) {
    // The unary plus turns both lambdas into function pointers. They then share one type, which
    // the initializer list needs.
    const auto removals = {+[](const CmDirectory& directory) { directory.Remove(true, 1); },
                           +[](const CmDirectory& directory) { CmDirectory::RemoveTree(directory.GetPath()); }};
    for (const auto remove : removals) {
        // The first removal leaves nothing of the tree, so each round builds what it needs again.
        // The link in tree still exists in the first round and is missing in the second.
        fs::create_directories(mFolder / "tree/sub");
        fs::create_directory_symlink(mFolder / "outside", mFolder / "alone");
        if (!fs::exists(mFolder / "tree/link")) fs::create_directory_symlink("../outside", mFolder / "tree/link");
        fs::create_symlink("../../outside/keep.txt", mFolder / "tree/sub/file-link");
        remove(mTree);
        // The constructor removes one slash and leaves "alone/". With a slash at the end, the
        // system would follow the link, so the removal has to cope with it.
        remove(CmDirectory(mFolder / "alone//"));
        EXPECT_EQ(mTree.GetState(), 0);
        // Looks at the link itself, whereas fs::exists would follow it.
        EXPECT_FALSE(fs::is_symlink(mFolder / "alone"));
        EXPECT_EQ(ReadText(mFolder / "outside/keep.txt"), "precious");
    }
}

TEST_F(CmDirectoryOnDisk, RefusesToRemoveWhatItShouldNot) {
    EXPECT_EQ(ErrorsOf([&] { mTree.Remove(false); }), "22 system");
    EXPECT_EQ(ErrorsOf([&] { mMissing.Remove(true); }), "22 system");
    EXPECT_EQ(ErrorsOf([&] { CmDirectory::RemoveTree(mMissing.GetPath()); }), "16 system");
    EXPECT_EQ(ErrorsOf([&] { CmDirectory(mFolder / "tree/a.txt").Remove(true); }), "22 system");
    ::chmod((mFolder / "tree/sub/deep/c.txt").c_str(), 0444);
    // The three 22s stand for tree, sub and deep, and 11 for the file that could not be deleted.
    // Plain unlink calls would not pass this, since POSIX lets a read-only file be removed from a
    // writable directory.
    EXPECT_EQ(ErrorsOf([&] { mTree.Remove(true); }), "22 22 22 11 system");
    EXPECT_EQ(ErrorsOf([&] { CmDirectory::RemoveTree(mTree.GetPath()); }), "16 16 16 system");
    EXPECT_EQ(ReadText(mFolder / "tree/sub/deep/c.txt"), "a");
}

TEST_F(CmDirectoryOnDisk, CopiesTreesOverWhatIsThere) {
    fs::create_directory(mFolder / "copy");
    // Longer than its replacement, so a copy that did not shorten the file would leave a tail
    // behind "abc".
    WriteText(mFolder / "copy/a.txt", "longer than the new one");
    WriteText(mFolder / "copy/own.txt", "own");
    int files = 0, folders = 0;
    // Counts in one of the two variables and returns true, as the new count is above 0.
    const auto count = [&](bool isDirectory) { return ++(isDirectory ? folders : files) > 0; };
    EXPECT_TRUE(mTree.CopyTo(mFolder / "copy", count));
    EXPECT_EQ(files, 3);
    // These are sub, deep and the link. The tree itself is not reported.
    EXPECT_EQ(folders, 3);
    EXPECT_EQ(ReadText(mFolder / "copy/a.txt"), "abc");
    EXPECT_EQ(ReadText(mFolder / "copy/own.txt"), "own");
    EXPECT_EQ(ReadText(mFolder / "copy/sub/deep/c.txt"), "a");
    EXPECT_TRUE(fs::is_symlink(mFolder / "copy/link")) << "copied as a link";
    // The second round finds the dangling link of the first one. A check that follows links would
    // see nothing there, and creating the link again would fail.
    for (int time = 0; time < 2; ++time)  // In this copy, the link is dangling.
        EXPECT_TRUE(mTree.CopyTo(mFolder / "copy/sub/again", count));
    // Ends the copy at the first directory. The callback comes before the directory is made, so
    // sub must not exist afterwards.
    EXPECT_FALSE(mTree.CopyTo(mMissing, [](bool isDirectory) { return !isDirectory; }));
    EXPECT_EQ(CmDirectory(mFolder / "missing/sub").GetState(), 0);
    EXPECT_EQ(ErrorsOf([&] { mTree.CopyTo(mFolder / "no/parent", count); }), "21 18 system");
    EXPECT_EQ(ErrorsOf([&] { CmDirectory(mFolder / "none").CopyTo(mFolder / "new", count); }), "21 16 system");
}

TEST_F(CmDirectoryOnDisk, IsNotCopiedIntoItself) {
    fs::create_directory_symlink("tree/sub", mFolder / "way-in");
    const auto all = [](bool) { return true; };
    // The texts alone do not reveal each case: "way-in/new" looks as if it were outside, and
    // "tree/none/new" has a parent that does not exist. The single 21 shows that the copy is
    // refused before any system call fails.
    for (const char* target : {"tree", "tree/sub/new", "way-in/new", "tree/none/new"})
        EXPECT_EQ(ErrorsOf([&] { mTree.CopyTo(mFolder / target, all); }), "21") << target;
    EXPECT_FALSE(fs::exists(mFolder / "tree/sub/new"));
    // Leads from the target back to tree/sub/deep. Writing through it would make the source grow
    // during the copy.
    fs::create_directory_symlink("../tree/sub/deep", mFolder / "outside/sub");
    int entries = 0;
    // A complete copy makes 6 calls, for three files and three folders. The limit of 100 turns
    // endless copying into a failed expectation.
    EXPECT_TRUE(mTree.CopyTo(mFolder / "outside", [&](bool) { return ++entries < 100; }));
    EXPECT_FALSE(fs::is_symlink(mFolder / "outside/sub")) << "a link that leads back into the source is replaced";
    EXPECT_TRUE(mTree.CopyTo(mFolder / "TREE", all)) << "another folder, whatever the texts say";
}

TEST_F(CmDirectoryOnDisk, KnowsWhetherItCanBeWritten) {
    // The check for write access must leave an existing file of this name as it is.
    WriteText(mFolder / "tree/__testing_writable__", "somebody's");
    EXPECT_TRUE(mTree.IsWritable());
    EXPECT_EQ(ReadText(mFolder / "tree/__testing_writable__"), "somebody's");
    EXPECT_FALSE(mMissing.IsWritable());
    // No files can be created in /proc, not even by root.
    EXPECT_FALSE(CmDirectory("/proc").IsWritable());
    EXPECT_EQ(mMissing.GetState(), 0);
}

TEST_F(CmDirectoryOnDisk, DisplayNameReportsTheChangeInSize) {
    // The file is UTF-16 with a byte order mark: 2 bytes for the mark and 67 units of 2 bytes make
    // 136.
    EXPECT_EQ(mTree.SetDisplayName("Cameras"), 136);
    const std::string content = ReadText(mFolder / "tree/desktop.ini");
    EXPECT_EQ(content.size(), 136u);
    // The length is given because the text contains zero bytes, at which a plain literal would
    // end.
    EXPECT_EQ(content.substr(0, 6), std::string("\xFF\xFE[\0.\0", 6));
    EXPECT_EQ(mTree.SetDisplayName(""), -136);
    EXPECT_EQ(mTree.SetDisplayName(""), 0);
    WriteText(mFolder / "tree/desktop.ini", std::string(200, 'x'));
    // The file shrinks from 200 to 136 bytes, hence -64.
    EXPECT_EQ(mTree.SetDisplayName("Cameras"), -64);
    EXPECT_EQ(ErrorsOf([&] { mMissing.SetDisplayName("x"); }), "23 system");
}

TEST_F(CmDirectoryOnDisk, KnowsItsFileSystem) {
    EXPECT_GT(mTree.GetAvailableSpace(), 0u);
    EXPECT_GE(CmDirectory::GetTotalSpace(mTree.GetPath()), mTree.GetAvailableSpace());
    EXPECT_EQ(ErrorsOf([&] { mMissing.GetAvailableSpace(); }), "4 system");
    EXPECT_EQ(mTree.GetVolumeName(), CmDirectory(mFolder.GetPath()).GetVolumeName());
    EXPECT_NE(mTree.GetVolumeName(), CmDirectory::GetVolumeName("/proc"));
    EXPECT_EQ(VolNameFind::WrapGetVolumePathName(L"/proc/self"), L"/proc");
    EXPECT_NE(VolNameFind::WrapQueryDosDevice(L"/proc"), L"");
    std::wstring volume;
    // /proc/self exists but is not a mount point, which has to give another code than the missing
    // path below.
    EXPECT_EQ(VolNameFind::WrapGetVolumeNameForVolumeMountPoint(L"/proc/self", volume), 4390u);
    EXPECT_EQ(VolNameFind::WrapGetVolumeNameForVolumeMountPoint(L"/proc/none", volume), 3u);
    EXPECT_EQ(VolNameFind::WrapGetVolumeNameForVolumeMountPoint(L"/proc\\", volume), 0u);
    EXPECT_EQ(volume, VolNameFind::GetVolumeName(L"/proc/self"));
    EXPECT_EQ(ErrorsOf([&] { mMissing.GetVolumeName(); }), "29 system");
    EXPECT_EQ(CmDirectory::GetRoots(0x1).front(), CmDirectory("/"));
    // /proc stays out even with all bits set, because its kind has no bit at all, as the 0 for
    // proc in the next test shows.
    EXPECT_THAT(CmDirectory::GetRoots(0xFFFFFFFF), testing::Not(testing::Contains(CmDirectory("/proc"))));
}

TEST(Mounts, AreReadWithTheirKindsInAnyLocale) {
    const NmTesting::CmHostLocale locale;
    // The number of optional fields before the "-" varies: the first line has one, the second none
    // and the third two. The type can therefore only be found by looking for the "-". In the mount
    // point, \040 is the octal code of a space. The last line has the wrong form and is left out,
    // which makes 6 mounts out of 7 lines.
    const std::vector<SmMount> mounts = ParseMounts(
        "22 1 8:1 / / rw shared:1 - ext4 /dev/sda1 rw\n"
        "23 22 0:21 / /proc rw - proc proc rw\n"
        "24 22 8:17 / /media/My\\040Disk rw shared:2 master:3 - vfat /dev/sdb1 rw\n"
        "25 22 0:40 / /mnt/store rw - nfs4 server:/store rw\n"
        "26 22 0:41 / /dev/shm rw - tmpfs tmpfs rw\n"
        "27 22 11:0 / /cd ro - iso9660 /dev/sr0 ro\n"
        "not a mount\n");
    ASSERT_EQ(mounts.size(), 6u);
    std::vector<std::uint32_t> kinds;
    for (const SmMount& each : mounts) kinds.push_back(KindOfMount(each));
    // In the order of the lines, these are ext4, proc, vfat, nfs4, tmpfs and iso9660.
    EXPECT_THAT(kinds, ElementsAre(1, 0, 1, 0x10, 8, 2));
    EXPECT_EQ(mounts[2].point, "/media/My Disk");
    EXPECT_EQ(mounts[2].device, "8:17");
    EXPECT_EQ(mounts[0].id, 22u);
}

TEST(DirectoryCopy, ReplacesLinksInTheTarget) {
    const NmTesting::CmTemporaryFolder folder;
    for (const char* name : {"source/sub", "target", "outside"}) std::filesystem::create_directories(folder / name);
    NmTesting::WriteText(folder / "source/file", "copied");
    NmTesting::WriteText(folder / "source/sub/file", "copied");
    NmTesting::WriteText(folder / "outside/file", "untouched");
    // This link and the next one both lead to outside/file, directly or through its folder.
    // Writing through either of them would change the one text that is checked below.
    std::filesystem::create_symlink(folder / "outside/file", folder / "target/file");
    std::filesystem::create_symlink(folder / "outside", folder / "target/sub");

    CmDirectory(folder / "source").CopyTo(folder / "target", [](bool) { return true; });

    EXPECT_EQ(NmTesting::ReadText(folder / "outside/file"), "untouched");
    EXPECT_EQ(NmTesting::ReadText(folder / "target/file"), "copied");
    EXPECT_EQ(NmTesting::ReadText(folder / "target/sub/file"), "copied");
}

TEST(DirectoryRemove, RefusesATreeThatIsTooDeepForTheStack) {
    const NmTesting::CmTemporaryFolder folder;
    const std::string top = folder / "top";
    constexpr int depth = 300;  // The limit is 256.
    std::string bottom = top;
    for (int level = 0; level < depth; ++level) bottom += "/d";
    std::filesystem::create_directories(bottom);
    // Only the end of the chain is compared, so the test does not depend on how many levels add an
    // error before the limit stops them.
    EXPECT_TRUE(ErrorsOf([&] { CmDirectory(top).Remove(true); }).ends_with("system"));
    EXPECT_TRUE(ErrorsOf([&] { CmDirectory::RemoveTree(top); }).ends_with("system"));
    // The lowest directory has to survive both attempts.
    EXPECT_TRUE(std::filesystem::exists(bottom));
}
