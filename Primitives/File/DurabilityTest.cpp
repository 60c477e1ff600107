// Checks what remains on the disk after a power cut or a killed process.
#include <gtest/gtest.h>

#include <functional>

#include "Primitives/File/FileHelpers.h"
#include "Primitives/File/RandomAccessFile.h"
#include "Testing/FaultyFiles.h"
#include "Testing/TemporaryFolder.h"

using namespace NmFile;
using NmTesting::CmPowerCut;
using NmTesting::CmTemporaryFolder;
using NmTesting::ReadText;
using NmTesting::WriteText;

namespace {

// Lists a tree as "folder/ folder/file=content ...", sorted by path.
std::string Describe(const std::string& root) {
    // The iterator yields entries in no particular order, so the set sorts them and makes the text
    // comparable. Cutting root.size() + 1 characters removes the root and its separator, so the
    // result doesn't depend on the temporary folder's name.
    std::set<std::string> entries;
    for (const auto& entry : std::filesystem::recursive_directory_iterator(root))
        entries.insert(entry.path().string().substr(root.size() + 1) +
                       (entry.is_directory() ? "/" : "=" + ReadText(entry.path())));
    std::string text;
    for (const std::string& entry : entries) text += (text.empty() ? "" : " ") + entry;
    return text;
}

void Write(const std::string& path, const std::string& text) {
    // The temporary object is destroyed at the end of this statement, before the next step of a
    // case runs. Nothing here asks for a sync, which the unsynced cases depend on.
    CmRandomAccessFile(path, SmOpenMode::CreateOrReplace, SmAccess::Write).WriteAt(0, text.data(), text.size());
}

TEST(PowerCut, KeepsOnlyWhatWasSynced) {
    const CmTemporaryFolder root;
    // The file old exists when each case starts, while fresh does not. The folder b starts empty
    // and is the target of moves and copies.
    const std::string a = root / "a", b = root / "b", old = a + "/f", fresh = a + "/g";
    const struct {
        const char* name;
        std::function<void()> work;
        // The whole tree as Describe prints it after the cut, so leftovers fail a case just as
        // losses do.
        const char* survives;
    } cases[] = {
        {"UnsyncedWrite", [&] { Write(old, "new"); }, "a/ a/f=old b/"},
        {"SyncedWrite", [&] { Write(old, "new"), CmFile(old).Sync(), Write(old, "newer"); }, "a/ a/f=new b/"},
        {"StreamFlush",
         [&] {
             // Opening the existing file keeps "old", and the first byte written turns it into
             // "Nld". Flush makes that durable. The second byte would give "NNd", but it is lost,
             // because destroying the stream does not sync it.
             const auto stream = CmFile(old).OpenOutputFileStream(SmOpenMode::OpenExisting);
             stream->Write("N", 1);
             stream->Flush();
             stream->Write("N", 1);
         },
         "a/ a/f=Nld b/"},
        {"ContentWithoutName", [&] { Write(fresh, "new"), CmFile(fresh).Sync(); }, "a/ a/f=old b/"},
        {"NameWithoutContent", [&] { Write(fresh, "new"), CmDirectory(a).Sync(); }, "a/ a/f=old a/g= b/"},
        {"UnsyncedRemoval", [&] { CmDirectory(a).Remove(true); }, "a/ a/f=old b/"},
        {"SyncedRemoval", [&] { CmDirectory(a).Remove(true), CmDirectory(root.GetPath()).Sync(); }, "b/"},
        {"UnsyncedReplacement", [&] { Write(fresh, "new"), CmFile(fresh).Sync(), CmFile(fresh).MoveReplacing(old); },
         "a/ a/f=old b/"},
        {"SyncedReplacement",
         [&] { Write(fresh, "new"), CmFile(fresh).Sync(), CmFile(fresh).MoveReplacing(old), CmDirectory(a).Sync(); },
         "a/ a/f=new b/"},
        {"UnsyncedMove", [&] { CmDirectory::Move(a, b + "/a"); }, "a/ a/f=old b/"},
        {"MoveIsAtomic", [&] { CmDirectory::Move(a, b + "/a"), CmDirectory(b).Sync(); }, "b/ b/a/ b/a/f=old"},
        {"SyncedTree", [&] { CmDirectory(a).CopyTo(b + "/a", [](bool) { return true; }), CmDirectory(b).SyncTree(); },
         "a/ a/f=old b/ b/a/ b/a/f=old"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        // Earlier cases may have removed a or filled b, so both are rebuilt. This happens before
        // CmPowerCut exists, which is why "old" can survive without a sync of its own.
        for (const std::string& folder : {a, b}) {
            std::filesystem::remove_all(folder);
            std::filesystem::create_directory(folder);
        }
        WriteText(old, "old");
        {
            // The block destroys this object before Describe reads the tree.
            const CmPowerCut power(root.GetPath());
            c.work();
        }
        EXPECT_EQ(Describe(root.GetPath()), c.survives);
    }
}

TEST(SaveFile, LeavesTheOldOrTheNewContentAfterAPowerCut) {
    using SmLoss = CmPowerCut::SmLoss;
    // For each kind of loss, the cut moves one step later per round until SaveFile finishes
    // without an error. Every round gets a new folder, so a failed attempt leaves nothing behind
    // for the next.
    for (const SmLoss loss : {SmLoss::Everything, SmLoss::ContentsOnly, SmLoss::NamesOnly})
        for (int cutAt = 1, saved = 0; !saved; ++cutAt) {
            SCOPED_TRACE(cutAt);
            const CmTemporaryFolder folder;
            WriteText(folder / "file", "old");
            try {
                const CmPowerCut power(folder.GetPath(), cutAt, loss);
                CmFileHelpers::SaveFile(folder / "file", "new");
                // Reached only if SaveFile did not throw, and it ends the inner loop.
                saved = true;
            } catch (const CmFileError&) {
            }
            const std::string content = ReadText(folder / "file");
            // An interrupted save may leave either content, since the cut can come after the
            // replacement. Once SaveFile has returned, "old" is no longer accepted.
            EXPECT_TRUE(content == "new" || (content == "old" && !saved)) << content;
        }
}

TEST(SaveFile, LeavesTheOldOrTheNewContentAfterAKill) {
    std::set<std::string> contents;
    // killed starts at 1 only to enter the loop. The last round is the first one in which SaveFile
    // runs to its end.
    for (int killAt = 1, killed = 1; killed; ++killAt) {
        const CmTemporaryFolder folder;
        WriteText(folder / "file", "old");
        killed = NmTesting::IsKilledAt(killAt, [&] { CmFileHelpers::SaveFile(folder / "file", "new"); });
        contents.insert(ReadText(folder / "file"));
    }
    // Comparing the whole set rejects any third content, such as a partial one, and also demands
    // that at least one kill left "old" in place.
    EXPECT_EQ(contents, (std::set<std::string>{"new", "old"}));
}

}  // namespace
