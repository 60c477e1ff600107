// What a sticker locks, and for how long.
#include <gmock/gmock.h>

#include <csignal>
#include <filesystem>
#include <functional>

#include "Database/Bank/BankFiles.h"
#include "Database/Engine/EngineForTests.h"
#include "Testing/Errors.h"
#include "Testing/FaultyFiles.h"

using namespace NmDatabase;
using namespace NmTesting;
using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;
using testing::SizeIs;
namespace fs = std::filesystem;

namespace {

// The sticker is tried in three states: just created, restored by a start before a client has sent
// its list, and after that list. In the second state deletions fail whether or not a sticker
// matches, because the server does not know yet which stickers hold.
TEST_P(Engine, NothingDeletesWhatAStickerLocks) {
    db.Record("Gate", "a", 0, 3);
    db.Record("Gate", "a", 10, 13);
    // Record leaves out its upper bound, so the last record is 12, and it ends where the sticker
    // begins. Merely touching is enough to lock.
    db->Public_CreateSticker("Gate", {"incident", TimeOfRecord(13), TimeOfRecord(20)});
    ASSERT_THAT(Archives(), SizeIs(2)) << "The sticker touches the live table's end.";
    const std::string locked = Archives().back();
    const std::uint64_t size = MeasureTable("a", locked);
    EXPECT_EQ(db->Public_GetStickerSize("Gate", "incident"), size);
    EXPECT_EQ(db->Public_GetBankDiskUsage(db.GetPath("a")).locked, size);
    const CmTablePtr open = db->Public_OpenTable(locked);
    EXPECT_THAT(db.archiveMap.GetLockedArchivesOfBank(open->GetStorageBank()), ElementsAre(locked));
    db->Public_CloseTable(open);

    // The split has moved the locked records out of the live table. It still cannot go, because
    // the locked archive would be left without the table it belongs to.
    EXPECT_THAT(FailureOf([&] { db->Public_DeleteTable("Gate", Everything); }), HasSubstr("would orphan"));
    EXPECT_THAT(FailureOf([&] { db->Public_DeleteTable(locked, Everything); }), HasSubstr(locked));
    const auto deleteBank = [&] { db->Public_RemoveBank(db.GetPath("a"), SmBankFiles::Delete); };
    EXPECT_THAT(FailureOf(deleteBank), HasSubstr("table '" + locked));
    EXPECT_EQ(CodeOf<CmTableError>([&] { db->Public_OpenTableDumpWriter(locked); }), CmTableError::OpenDumpWriter);
    // Deleting archives alone does not throw: it passes over the locked one and removes the one
    // with the records 0 to 2.
    db->Public_DeleteTable("Gate", SmSelectTables::ArchivesInSameBank);
    EXPECT_EQ(db.Read("Gate"), Numbers(10, 13));

    db.Start({"a"});
    EXPECT_THAT(FailureOf([&] { db->Public_DeleteTable(locked, Everything); }), HasSubstr("has not been initialized"));
    EXPECT_THAT(FailureOf(deleteBank), HasSubstr("has not been initialized"));
    EXPECT_THROW(db->Public_DeleteSticker("Gate", "incident"), CmDatabaseError);
    EXPECT_THAT(db.events.TakeIds(), Contains(SmEventId::DeleteStickerFailed));
    // The list replaces the restored sticker "incident". The two names differ in case alone, and a
    // later update addresses "two" under "Gate".
    db->Public_SetStickers({{"Gate", {"one", TimeOfRecord(11), TimeOfRecord(11)}}, {"gate", {"two", {}, {}}}});
    // Once a client has sent stickers, an empty list is refused, and the next line shows that the
    // lock remains. Right after a start, an empty list is accepted.
    EXPECT_THROW(db->Public_SetStickers({}), CmDatabaseError);
    EXPECT_THROW(db->Public_DeleteTable(locked, Everything), CmDatabaseError);
    db->Public_UpdateSticker("Gate", {"one", TimeOfRecord(14), TimeOfRecord(15)});
    // The records end at 13 and sticker "one" now begins at 14, so nothing is locked. "incident"
    // would still touch them if it were in force.
    EXPECT_EQ(db->Public_GetBankDiskUsage(db.GetPath("a")).locked, 0u);
    db->Public_UpdateSticker("Gate", {"two", TimeOfRecord(0), TimeOfRecord(15)});
    // Sticker "two" covers 0 to 15 by now, so without the extra flag this deletion would be
    // refused.
    db->Public_DeleteTable("Gate", Everything | SmSelectTables::IgnoreStickers);
    EXPECT_FALSE(Exists(locked));
}

// The records arrive after the sticker, so no split has put them into an archive.
TEST_P(Engine, NothingDeletesALiveTableWithRecordsThatAStickerLocks) {
    db->Public_CreateSticker("Gate", {"incident", TimeOfRecord(11), TimeOfRecord(20)});
    db.Record("Gate", "a", 0, 3);
    // This puts the records 0 to 2 into an archive that the sticker does not touch. The live table
    // then gets 10 to 12, of which the sticker covers 11 and 12.
    db.Split("Gate");
    db.Record("Gate", "a", 10, 13);
    ASSERT_THAT(Archives(), SizeIs(1));
    const auto deletions = {
        std::function([&] { db->Public_DeleteTable("Gate", Everything); }),
        std::function([&] { db->Public_RemoveBank(db.GetPath("a"), SmBankFiles::Delete); }),
        std::function([&] { db->Public_OpenTableDumpWriter("Gate"); }),
    };
    for (const auto& deletion : deletions) {
        // The first letter is left out so that the text matches at the start of a sentence as well
        // as within one.
        EXPECT_THAT(FailureOf(deletion), HasSubstr("ticker"));
        // A refused deletion is refused as a whole: even the archive with 0 to 2, which no sticker
        // locks, is still there.
        EXPECT_THAT(db.Read("Gate"), ElementsAre(0, 1, 2, 10, 11, 12));
    }
    db->Public_DeleteSticker("Gate", "incident");
    db->Public_DeleteTable("Gate", Everything);
    EXPECT_FALSE(Exists("Gate"));
}

TEST_P(Engine, StickersAreInForceAgainAfterAStart) {
    const std::string odd = "100%25 \"<\xFF>\"\n";  // Clients choose the ids.
    // Returns what survives a deletion of the archives: those that are locked, and the live table,
    // which this selection spares in any case.
    const auto readUnlocked = [&] {
        db->Public_DeleteTable("Gate", SmSelectTables::ArchivesInSameBank);
        return db.Read("Gate");
    };
    for (const int begin : {0, 10, 20, 30}) db.Record("Gate", "a", begin, begin + 2);
    db->Public_CreateSticker("Gate", {odd, TimeOfRecord(0), TimeOfRecord(1)});
    db->Public_CreateSticker("Gate", {"later", TimeOfRecord(20), TimeOfRecord(21)});

    // A recorder has no stickers, and says so first.
    db.Start({"a", "b"});
    db->Public_SetStickers({});
    // The archive with 10 and 11 has no sticker and goes. The records 30 and 31 stay without one,
    // since they are in the live table.
    EXPECT_THAT(readUnlocked(), ElementsAre(0, 1, 20, 21, 30, 31));

    // While the bank b is away, one sticker is deleted. The old copy in b does not bring it back.
    db.Start({"a"});
    db->Public_SetStickers({});
    // This works only if the id has come back from the file byte for byte, with its quotes, line
    // break and invalid UTF-8.
    db->Public_DeleteSticker("Gate", odd);
    // The bank with the outdated list is named first here, the other way round than before.
    db.Start({"b", "a"});
    db->Public_SetStickers({});
    db.Record("Gate", "a", 40, 41);
    // The records 30 and 31 are in an archive by now and have no sticker, so they go, as do 0 and
    // 1 after the loss of theirs.
    EXPECT_THAT(readUnlocked(), ElementsAre(20, 21, 40));

    // The client that keeps the stickers has changed them while the server was down.
    db.Start({"a", "b"});
    db->Public_SetStickers({});
    db->Public_SetStickers({{"Gate", {"now", TimeOfRecord(40), TimeOfRecord(40)}}});
    EXPECT_THAT(db.events.TakeIds(), Contains(SmEventId::StickersReplaced));
    // The list from the client replaces the restored one instead of adding to it. "later" is not
    // in it, so 20 and 21 are unlocked.
    EXPECT_THAT(readUnlocked(), ElementsAre(40));
}

TEST_P(Engine, StickersOfABankFromAnotherServerAreAdded) {
    CmTestDatabase other(GetParam());
    other.Start({"c"});
    other->Public_SetStickers({{"Door", {"theirs", TimeOfRecord(0), TimeOfRecord(1)}}});
    other.Record("Door", "c", 0, 2);
    other.Stop();

    db.Record("Gate", "a", 0, 2);
    db->Public_CreateSticker("Gate", {"ours", TimeOfRecord(0), TimeOfRecord(1)});
    db->Public_AddBank(other.Describe("c"));
    // A refusal for "Door" shows that the sticker came along with the bank, and one for "Gate"
    // that it did not push out the server's own.
    for (const char* const name : {"Door", "Gate"})
        EXPECT_THROW(db->Public_DeleteTable(name, Everything), CmDatabaseError) << name;
}

// Each server uses one of the two disks while they are apart, and changes stickers there.
TEST_P(Engine, StickersOfTwoServersAreMergedOneByOne) {
    enum class SmReturn { Last, First, Late };
    for (const SmReturn diskReturns : {SmReturn::Last, SmReturn::First, SmReturn::Late})
        for (const bool areKilled : {false, true}) {
            SCOPED_TRACE(std::to_string(static_cast<int>(diskReturns)) + (areKilled ? " killed" : ""));
            CmTestDatabase one(GetParam()), two(GetParam());
            // One session of a server, from start to end. The sessions share nothing but the files
            // in the banks, which is what the merge has to work from.
            const auto run = [&](CmTestDatabase& server, std::initializer_list<const char*> banks, const auto& work) {
                const auto session = [&] {
                    server.Start(banks);
                    server->Public_SetStickers({});
                    work();
                };
                if (!areKilled) {
                    session();
                    return server.Stop();
                }
                // SIGKILL cannot be caught, so neither Stop nor a destructor runs, and the next
                // session finds just what had reached the files. A failed assertion leaves this
                // lambda but not the test.
                ASSERT_TRUE(IsKilledAt(CmFaultyFiles::Never, [&] {
                    session();
                    ::raise(SIGKILL);
                }));
            };
            const auto lock = [](CmTestDatabase& server, const char* id, int number) {
                server->Public_CreateSticker("Gate", {id, TimeOfRecord(number), TimeOfRecord(number)});
            };
            // Each record gets an archive of its own, so the numbers that are left at the end tell
            // which stickers hold.
            run(one, {"a", "b"}, [&] {
                for (const int begin : {0, 10, 20, 30, 40, 50, 60}) {
                    one.Record("Gate", "a", begin, begin + 1);
                    one.Split("Gate");
                }
                lock(one, "kept", 0);
                lock(one, "moved", 10);
            });
            fs::rename(one.GetPath("b"), two.GetPath("b"));
            run(two, {"b"}, [&] {
                two->Public_DeleteSticker("Gate", "kept");
                two->Public_UpdateSticker("Gate", {"moved", TimeOfRecord(20), TimeOfRecord(20)});
                lock(two, "theirs", 30);
            });
            run(one, {"a"}, [&] {
                lock(one, "ours", 40);
                lock(one, "released", 50);
                one->Public_DeleteSticker("Gate", "released");
            });
            fs::rename(two.GetPath("b"), one.GetPath("b"));
            if (diskReturns == SmReturn::Last) one.Start({"a", "b"});
            if (diskReturns == SmReturn::First) one.Start({"b", "a"});
            if (diskReturns == SmReturn::Late) one.Start({"a"});
            one->Public_SetStickers({});
            if (diskReturns == SmReturn::Late) one->Public_AddBank(one.Describe("b"));
            for (int start = 0; start < 2; ++start) {
                one->Public_DeleteTable("Gate", SmSelectTables::ArchivesInSameBank);
                // 0 stays, because a deletion by the other server does not lift a sticker that
                // this one still has. "moved" has gone from 10 to 20, "theirs" adds 30 and "ours"
                // 40. 50 was released by this server itself, and 60 never had a sticker.
                EXPECT_THAT(one.Read("Gate"), ElementsAre(0, 20, 30, 40));
                one.Start({"b"});
                // The second round sees the bank a alone, so the merged stickers must have been
                // stored there too, and the start with b alone must not have disturbed them.
                one.Start({"a"});
                one->Public_SetStickers({});
            }
        }
}

TEST_P(Engine, StickersHoldWhileTheDiskIsWithAnotherServer) {
    CmTestDatabase other(GetParam());
    other.Start({});
    other->Public_SetStickers({});
    db.Record("Gate", "a", 0, 1);
    // The second time, the other server is known from the list that the disk has brought back.
    for (const char* const id : {"first", "second", "before a restart"}) {
        SCOPED_TRACE(id);
        db->Public_CreateSticker("Gate", {id, TimeOfRecord(0), TimeOfRecord(0)});
        db->Public_RemoveBank(db.GetPath("b"), SmBankFiles::Keep);
        fs::rename(db.GetPath("b"), other.GetPath("b"));
        other->Public_AddBank(other.Describe("b"));
        // The other server knows this sticker from the list on the disk, and writes a list without
        // it before the disk goes back.
        other->Public_DeleteSticker("Gate", id);
        other->Public_RemoveBank(other.GetPath("b"), SmBankFiles::Keep);
        fs::rename(other.GetPath("b"), db.GetPath("b"));
        if (std::string_view(id) == "before a restart")
            Restart();
        else
            db->Public_AddBank(db.Describe("b"));
        db->Public_DeleteTable("Gate", SmSelectTables::ArchivesInSameBank);
        EXPECT_EQ(db.Read("Gate"), Numbers(0, 1));
        // Here the server that made the sticker deletes it, which does count. The record stays
        // until the next deletion, so the next round can lock it again.
        db->Public_DeleteSticker("Gate", id);
    }
}

TEST_P(Engine, AwaitsTheClientIfAnotherProgramHasUsedTheBank) {
    for (const bool isUsed : {false, true}) {
        db.Start({"a"});
        db->Public_SetStickers({});
        db->Public_CreateSticker("Gate", {isUsed ? "two" : "one", TimeOfRecord(0), TimeOfRecord(0)});
        db.Stop();
        // A program that knows no list of stickers leaves only its key.
        if (isUsed) WriteText(db.GetPath("a") + "/" + SyncKeyFileName, "another key");
        // Save puts the bank's sync key into the sticker file. LoadStickers compares it with the
        // key the bank had before it was opened, and awaits a client's list if they differ.
        db.Start({"a"});
        EXPECT_EQ(db->GetStickers().UseRestoredStickers(), !isUsed);
    }
}

TEST_P(Engine, StickersOfAReadOnlyBankAreInForceOrRefused) {
    db.Record("Gate", "a", 0, 2);
    db.Record("Door", "b", 0, 2);
    const SmSticker sticker{"case", TimeOfRecord(0), TimeOfRecord(0)};
    // The bank b is writable, so CanStore returns true and the sticker for a table in the bank a
    // is kept there.
    StartFromDocument({"b", "a"}, /*lastIsReadOnly=*/true);
    db->Public_CreateSticker("Gate", sticker);
    EXPECT_TRUE(Archives().empty()) << "nothing deletes from the bank, so its table need not be split";
    StartFromDocument({"a"}, /*lastIsReadOnly=*/true);
    // The one bank is read-only, so a new sticker would be lost when the server stops. It is
    // refused instead of being accepted for a while.
    EXPECT_THROW(db->Public_CreateSticker("Gate", {"lost", {}, {}}), CmDatabaseError);
    EXPECT_THROW(db->Public_GetStickerSize("Gate", "lost"), CmDatabaseError);
    // Unlike a single new sticker, a whole list is accepted although it cannot be stored. An event
    // reports that, and nothing is thrown.
    db->Public_SetStickers({{"Gate", sticker}});
    EXPECT_THAT(db.events.TakeIds(), Contains(SmEventId::StoringStickersFailed));
}

TEST_P(Engine, AChangedBitInTheStickersUnlocksNothing) {
    db.Start({"a"});
    db->Public_SetStickers({});
    db.Record("Gate", "a", 0, 2);
    db->Public_CreateSticker("Gate", {"evidence", TimeOfRecord(0), TimeOfRecord(0)});
    const std::string file = db.GetPath("a") + "/" + StickerFileName;
    const std::string intact = ReadText(file);
    for (std::size_t i = 0; i < intact.size(); i += 7) {
        SCOPED_TRACE(i);
        db.Stop();
        // Each round starts from the intact text, so the file differs from it in a single bit.
        std::string text = intact;
        text[i] ^= 1;
        WriteText(file, text);
        // The first start may move the damaged file away and use the copy. The second one has to
        // cope with whatever files that leaves.
        for (int start = 0; start < 2; ++start) {
            db.Start({"a"});
            db->Public_SetStickers({});
            ASSERT_THROW(db->Public_DeleteTable("Gate", Everything), CmDatabaseError);
        }
    }
}

TEST_P(Engine, DamagedStickersKeepEverythingUntilAClientHasSentThem) {
    db->Public_CreateSticker("Gate", {"lost", TimeOfRecord(0), TimeOfRecord(1)});
    db.Stop();
    // With the copy damaged as well, RestoreCopy returns false, and LoadStickers falls back on
    // requiring stickers from a client.
    for (const char* const name : {StickerFileName, StickerCopyFileName})
        WriteText(db.GetPath("a") + "/" + name, "<stickers");
    db.Start({"a"});
    EXPECT_THAT(db.events.TakeIds(), Contains(SmEventId::ReadingStickersFailed));
    // An empty list could come from a client that knows nothing of the lost stickers, so it does
    // not end the waiting. The list with a sticker below does.
    EXPECT_THROW(db->Public_SetStickers({}), CmDatabaseError);
    EXPECT_FALSE(db->GetStickers().AreStickersInitialized());
    db->Public_SetStickers({{"Gate", {"ours", TimeOfRecord(0), TimeOfRecord(1)}}});
    db.Start({"a"});
    // The accepted list has been written to the bank in place of the damaged one, so this start
    // reads it without an error.
    EXPECT_THAT(db.events.TakeIds(), Not(Contains(SmEventId::ReadingStickersFailed)));
    db->Public_SetStickers({});

    // This bank has never had a sticker, so its lost list stops nothing.
    db.Start({"c"});
    db->Public_SetStickers({});
    db.Stop();
    for (const char* const name : {StickerFileName, StickerCopyFileName}) WriteText(db.GetPath("c") + "/" + name, "");
    db.Start({"c"});
    db->Public_SetStickers({});
    EXPECT_TRUE(db->GetStickers().AreStickersInitialized());
}

// Earlier versions wrote such a list into each export.
TEST_P(Engine, AListOfStickersWithoutAServerIsAnEmptyOne) {
    // The server is stopped first so that the files do not change while they are copied.
    db.Stop();
    CmTestDatabase viewer(GetParam());
    fs::copy(db.GetPath("a"), viewer.GetPath("a"), fs::copy_options::recursive);
    WriteText(viewer.GetPath("a") + "/" + StickerFileName, "<stickers server=\"\" version=\"1\"/>");
    viewer.Start({"a"});
    viewer->Public_SetStickers({});
    // The list counts as readable, so an empty one from the client is enough and deletions are not
    // held up.
    EXPECT_TRUE(viewer->GetStickers().AreStickersInitialized());
}

TEST_P(Engine, AStickerGoesOnLockingWhatIsHandedToAnotherTable) {
    for (const int begin : {0, 10}) db.Record("Old", "a", begin, begin + 2);
    db.Record("Gate", "b", 20, 22);
    const SmSticker sticker{"incident", TimeOfRecord(0), TimeOfRecord(1)};
    db->Public_CreateSticker("Old", sticker);
    db->Public_MakeTableArchiveOfOtherTable("Old", "Gate");
    // The live table "Gate" is in the bank b, so this selection means the archives in a, which
    // came from "Old".
    const auto deleteUnlocked = [&] { db->Public_DeleteTable("Gate", SmSelectTables::ArchivesInOtherBanks); };
    deleteUnlocked();
    // 10 and 11 came from "Old" too, but the sticker ends at 1, so they are deleted.
    EXPECT_THAT(db.Read("Gate"), ElementsAre(0, 1, 20, 21));
    Restart();
    deleteUnlocked();
    EXPECT_THAT(db.Read("Gate"), ElementsAre(0, 1, 20, 21));
    // The sticker is still found under the name it was created for, although that table is now an
    // archive of "Gate".
    EXPECT_GT(db->Public_GetStickerSize("Old", "incident"), 0);

    // The client may create the sticker again for the other table, and then manages it there.
    db->Public_CreateSticker("Gate", sticker);
    // Both stickers have the same id but belong to different tables, so deleting one leaves the
    // other in force.
    db->Public_DeleteSticker("Old", "incident");
    deleteUnlocked();
    EXPECT_THAT(db.Read("Gate"), ElementsAre(0, 1, 20, 21));
    db->Public_DeleteSticker("Gate", "incident");
    deleteUnlocked();
    EXPECT_THAT(db.Read("Gate"), ElementsAre(20, 21));
}

}  // namespace
