// A camera is deleted or handed over while a disk is away. Its recordings on that disk follow when the disk returns.
#include <gmock/gmock.h>

#include <algorithm>
#include <atomic>
#include <filesystem>
#include <functional>
#include <future>
#include <optional>
#include <string_view>
#include <thread>
#include <utility>

#include "Database/Engine/EngineForTests.h"
#include "Database/Engine/StickerFile.h"
#include "Testing/FaultyFiles.h"
#include "Testing/ManualClock.h"

using namespace NmDatabase;
using namespace NmTesting;
using NmTimeStamp::CmTimeSpan;
using testing::Contains;
using testing::ElementsAre;
using testing::IsEmpty;
namespace fs = std::filesystem;

namespace {

// Refuses to rename the folder of the camera "Gate", and every change since the first deletion of a table.
class CmRefusingDisk : public CmForwardingFiles {
public:
    // A target that ends with TemporaryFileName marks the start of a deletion. The flag is set
    // before the decision, so this very rename is refused too. The slash in front of Gate ties the
    // other match to a whole folder name.
    int Rename(const char* source, const char* target, unsigned flags) override {
        if (std::string_view(target).ends_with(TemporaryFileName)) mIsDeleting = true;
        const bool isRefused = mIsDeleting || std::string_view(source).ends_with("/Gate");
        return isRefused ? Refuse() : mNext.Rename(source, target, flags);
    }
    // Removals pass until a rename has set the flag, so cleaning up before the first deletion
    // still works.
    int Remove(int folder, const char* name, int flags) override {
        return mIsDeleting ? Refuse() : mNext.Remove(folder, name, flags);
    }

private:
    // Fails as the system calls do, with -1 and the reason in errno.
    static int Refuse() {
        errno = EIO;
        return -1;
    }

    // Atomic, so that file calls from different threads may set and read it. It is not reset, so a
    // new object is needed for a disk that obeys again.
    std::atomic<bool> mIsDeleting{false};
};

// Calls the function before the first change to the folder of an archive.
class CmCallAtChange : public CmForwardingFiles {
public:
    // The table is kept as a view, so its text must outlive this object. The callers pass
    // literals.
    explicit CmCallAtChange(std::function<void()> call, std::string_view table = "_LOCAL_")
        : mCall(std::move(call)), mTable(table) {}
    // The exchange empties mCall before the thread starts, so renames that the call causes itself
    // do not start it again. The join puts the whole call before the forwarded rename. A call that
    // needed a lock of the waiting thread would therefore never end, and an exception that left it
    // would end the process.
    int Rename(const char* source, const char* target, unsigned flags) override {
        // Another thread calls it, as in a server. This one holds the archive's locks.
        if (mCall && std::string_view(source).find(mTable) != std::string_view::npos)
            std::thread(std::exchange(mCall, {})).join();
        return mNext.Rename(source, target, flags);
    }

private:
    // Empty once it has been used, which makes later renames pass straight through.
    std::function<void()> mCall;
    const std::string_view mTable;
};

// Starts each test with recordings 0 to 4 of Gate on the absent bank b, 0 to 2 in an archive and 3
// and 4 in the table itself, and with recording 5 on bank a. Ranges exclude their end, so Record
// with 3 and 5 writes 3 and 4.
class DeletedCameras : public testing::Test {
protected:
    void SetUp() override {
        // Far from zero, so that a test can set the clock back behind these recordings.
        mClock.SetWallTime(TimeOfRecord(100'000));
        db.Start({"a", "b"});
        db->Public_SetStickers({});
        db.Record("Gate", "b", 0, 3);
        db.Split("Gate");
        db.Record("Gate", "b", 3, 5);
        // Renaming the folder takes the disk away with its content intact. The check after it lets
        // the database notice this before Gate goes on in bank a.
        fs::rename(db.GetPath("b"), db.GetPath("unplugged"));
        db->Public_CheckBankAvailability();
        db.Record("Gate", "a", 5, 6);
    }
    // Includes the disk check. Tests that need something to happen between the opening and the
    // check, or a return during another operation, do these steps themselves.
    void ReturnDisk() {
        fs::rename(db.GetPath("unplugged"), db.GetPath("b"));
        db->OpenMonitoredBanks(db.repairInfo);
        db->CheckDiskUsage();
    }
    // The other disk leaves, and returns while the first tables follow.
    void ReturnDiskTogetherWithTheOther() {
        fs::rename(db.GetPath("a"), db.GetPath("unplugged a"));
        db->Public_CheckBankAvailability();
        {
            // Runs within ReturnDisk, at the first rename of an archive's folder, so bank a is
            // added while the tables of bank b are being changed. It does not run if no archive is
            // renamed.
            const CmCallAtChange files([&] {
                fs::rename(db.GetPath("unplugged a"), db.GetPath("a"));
                db->Public_AddBank(db.Describe("a"));
            });
            ReturnDisk();
        }
        // Bank a may have come too late for the check inside ReturnDisk, so another one covers
        // both banks.
        db->CheckDiskUsage();
    }
    void ExpectNothingAfterTheReturn() {
        ReturnDisk();
        // Archives are included, because recordings 0 to 2 would come back as an archive and not
        // as the table itself.
        EXPECT_THAT(db->Public_ListTableNames({}, SmArchives::Include), IsEmpty());
    }

    // Declared before the database, as is the clock. Both are thus in force when it starts and
    // until it is destroyed.
    const CmSkippedSyncs mSkippedSyncs{};
    CmManualClock mClock{SmSleeps::AdvanceTheClock};
    CmTestDatabase db{SmCatalogue::None};
};

// The tables on the absent disk still bear the name Gate. The deletion of Yard reaches them only
// if the hand-overs from Gate to Door and from Door to Yard are both followed, in this order.
TEST_F(DeletedCameras, DoNotReturnIfTheyHadBeenHandedOverTwiceBefore) {
    db.Record("Door", "a", 6, 7);
    db.Record("Yard", "a", 7, 8);
    db->Public_MakeTableArchiveOfOtherTable("Gate", "Door");
    db->Public_MakeTableArchiveOfOtherTable("Door", "Yard");
    db->Public_DeleteTable("Yard", Everything);
    ExpectNothingAfterTheReturn();
}

TEST_F(DeletedCameras, DoNotReturnIfTheClockWasBehindThen) {
    // The deletion now happens 100,000 seconds before the time of the recordings. If clock times
    // alone were compared, the recordings would look newer than the deletion and would stay.
    mClock.SetWallTime(TimeOfRecord(0));
    db->Public_DeleteTable("Gate", Everything);
    mClock.SetWallTime(TimeOfRecord(100'100));
    ExpectNothingAfterTheReturn();
}

TEST_F(DeletedCameras, AreNotForgottenBecauseOthersPlayTheirExports) {
    db->Public_DeleteTable("Gate", Everything);
    db->Public_AddBank(db.Describe("export"));
    db->Public_RemoveBank(db.GetPath("export"), SmBankFiles::Keep);
    // Taken after a first round with a writable export, so that the loop measures just what the
    // read-only rounds add.
    const std::size_t runs = db->GetStickers().GetStickerSet().runs.size();
    for (int i = 0; i < 3; ++i) {
        SmBankInfo played = db.Describe("export");
        played.readOnly = true;
        db->Public_AddBank(played);
        db->Public_RemoveBank(db.GetPath("export"), SmBankFiles::Keep);
    }
    // Playing an export must leave the list as it is. The return of the disk then shows that the
    // deletion of Gate is still in it.
    EXPECT_EQ(db->GetStickers().GetStickerSet().runs.size(), runs);
    ExpectNothingAfterTheReturn();
}

TEST_F(DeletedCameras, DoNotReturnUnderTheNameOfAnotherCamera) {
    db.Record("Door", "a", 10, 12);
    db->Public_DeleteTable("Gate", Everything);
    // Door takes the name that the deleted tables on the absent disk still bear. On the return, 0
    // to 4 must go although a camera of that name exists, and 10 and 11 must stay.
    db->Public_MakeTableArchiveOfOtherTable("Door", "Gate");
    ReturnDisk();
    EXPECT_EQ(db.Read("Gate"), Numbers(10, 12));
}

TEST_F(DeletedCameras, DoNotReturnIfTheyWereRenamedBeforeAndTheDiskRefusesTheirDeletionAtFirst) {
    db->Public_MakeTableArchiveOfOtherTable("Gate", "Old gate");
    db.Record("Old gate", "a", 6, 7);
    // The disk knows these recordings as Gate, so their deletion depends on the earlier renaming,
    // and the refusals interrupt it.
    db->Public_DeleteTable("Old gate", Everything);
    {
        const CmRefusingDisk refusing;
        ReturnDisk();
    }
    // The disk obeys from here on. Opening it again and two checks have to complete what was
    // refused.
    db->OpenMonitoredBanks(db.repairInfo);
    for (int i = 0; i < 2; ++i) db->CheckDiskUsage();
    // Both banks must be listed. Otherwise the empty list of tables could just mean that bank b is
    // not open.
    EXPECT_EQ(db->Public_ListBanks().size(), 2);
    EXPECT_THAT(db->Public_ListTableNames({}, SmArchives::Include), IsEmpty());
}

TEST_F(DeletedCameras, DoNotReturnIfTheirSuccessorsAreRecordedAtOnce) {
    db->Public_DeleteTable("Gate", Everything);
    // Declared outside the block, because the recorder is created in the callback and has to
    // outlive it.
    std::optional<CmTestRecorder> recorder;
    {
        // The new recorder opens a table of the same name in the same bank while the old ones are
        // being deleted there.
        const CmCallAtChange files([&] { recorder.emplace(*db, "Gate", db.GetPath("b")); });
        ReturnDisk();
    }
    // Proves that the callback ran. Without it, the next line would use an empty optional.
    ASSERT_TRUE(recorder);
    recorder->Write(20, 22);
    // The check runs while the recorder is still open, so it must tell the new table from those
    // that were to be deleted.
    db->CheckDiskUsage();
    recorder.reset();
    EXPECT_EQ(db.Read("Gate"), Numbers(20, 22));
}

TEST_F(DeletedCameras, SpareTheirSuccessorsWhoseDiskReturnsMeanwhile) {
    db->Public_DeleteTable("Gate", Everything);
    // Recorded after the deletion, on the bank that leaves and comes back while bank b is being
    // changed. The deletion still applies to 0 to 4, but not to 20 and 21.
    db.Record("Gate", "a", 20, 22);
    ReturnDiskTogetherWithTheOther();
    EXPECT_EQ(db.Read("Gate"), Numbers(20, 22));
}

TEST_F(DeletedCameras, AlsoFollowARenamingDuringWhichTheirDiskReturns) {
    // Gives the next split a later time than the one in SetUp.
    mClock.Advance(CmTimeSpan::FromSeconds(1));
    // Puts recording 5 into an archive on bank a. The callback waits for the rename of an archive,
    // so the renaming of the camera needs one.
    db.Split("Gate");
    {
        const CmCallAtChange files([&] {
            fs::rename(db.GetPath("unplugged"), db.GetPath("b"));
            db->Public_AddBank(db.Describe("b"));
        });
        db->Public_MakeTableArchiveOfOtherTable("Gate", "Old gate");
    }
    // Bank b was added in the middle of the renaming, so its tables may get their new name only in
    // a disk check.
    for (int i = 0; i < 2; ++i) db->CheckDiskUsage();
    db.Record("Old gate", "a", 6, 7);
    EXPECT_EQ(db.Read("Old gate"), Numbers(0, 7));
}

// One of its tables cannot be repaired, so the bank still has to follow the deletion.
TEST_F(DeletedCameras, TakeNothingAlongThatComesToTheirBankLater) {
    const std::string archive = db.Split("Gate");
    // The last element is always the one to be filled next. When the reader has no more, it stays
    // unused, which is why the loop that writes the chunks stops one earlier.
    std::vector<CmChunk> exported(1);
    const auto reader = db->Public_OpenTableDumpReader(archive);
    while (db->Public_GetNextChunkOfTableDump(*reader, exported.back())) exported.emplace_back();
    db->Public_CloseTableDumpReader(archive, reader.get());
    db.Record("Gate", "a", 6, 7);
    // Deletes the archives and keeps the table itself. Recording 5 goes at once, 0 to 4 have to go
    // when the disk returns, and 6 stays.
    db->Public_DeleteTable("Gate", SmSelectTables::ArchivesInSameBank | SmSelectTables::ArchivesInOtherBanks);

    fs::remove(db.GetPath("unplugged") + "/" + CacheFileName);
    // Without the cache and with this file in its folder, the table with 3 and 4 waits for a
    // repair when the bank is opened. The deletion on bank b therefore remains unfinished during
    // the next steps.
    WriteText(db.GetPath("unplugged") + "/Gate/" + RepairFileName, "Gate");
    ReturnDisk();
    db->Public_CloseTable(db->Public_CreateTable({"Import", db.GetPath("b")}));
    const auto writer = db->Public_OpenTableDumpWriter("Import");
    for (std::size_t i = 0; i + 1 < exported.size(); ++i) db->Public_PutNextChunkOfTableDump(*writer, exported[i]);
    // Recording 5 comes back from the dump as part of Gate, now in bank b and after the deletion.
    db->Public_CloseTableDumpWriter("Import", writer.get(), SmImport::Commit, "Gate");
    db.Split("Gate");
    // The link and the trigger bring the archive with 6 from bank a into bank b, a second way for
    // recordings to arrive there late.
    db.Configure("a", db.LinkTo("b"));
    db->Public_TriggerArchivingOfBank(db.GetPath("b"));
    // Shows that the archiving really ran. Without it, 6 would still be in bank a and the test
    // would prove less.
    EXPECT_EQ(db.RunTasks(), 1);
    db->CheckDiskUsage();
    // Both 5 and 6 reached bank b after the deletion and stay, while 0 to 4 are gone.
    EXPECT_EQ(db.Read("Gate"), Numbers(5, 7));
}

// While the disk is away, the camera is renamed, and another one gets its name.
class RenamedCameras : public DeletedCameras {
protected:
    // Leaves two cameras that share a name on the disks. Old gate owns 5 and 6 in bank a and also
    // 0 to 4 on the absent disk, where their tables are still called Gate. The present Gate owns
    // 10 and 11.
    void SetUp() override {
        DeletedCameras::SetUp();
        db->Public_MakeTableArchiveOfOtherTable("Gate", "Old gate");
        db.Record("Old gate", "a", 6, 7);
        db.Record("Gate", "a", 10, 12);
    }
    // Reads both cameras, so a recording that is lost shows up as well as one that went to the
    // wrong camera.
    void ExpectOwnRecordings() {
        EXPECT_EQ(db.Read("Old gate"), Numbers(0, 7));
        EXPECT_EQ(db.Read("Gate"), Numbers(10, 12));
    }
};

TEST_F(RenamedCameras, KeepTheirRecordingsWhileOneOfThemWaitsForItsRepair) {
    fs::remove(db.GetPath("unplugged") + "/" + CacheFileName);
    WriteText(db.GetPath("unplugged") + "/Gate/" + RepairFileName, "Gate");
    ReturnDisk();
    // The archive with 0 to 2 has followed already. The table with 3 and 4 waits for its repair
    // and is not yet readable, nor may it appear under Gate in the next line.
    EXPECT_EQ(db.Read("Old gate"), (std::vector{0, 1, 2, 5, 6}));
    EXPECT_EQ(db.Read("Gate"), Numbers(10, 12));
    db.RunRepairs();
    // After its repair, the table still has to get the name of its camera, which this check does
    // at the latest.
    db->CheckDiskUsage();
    ExpectOwnRecordings();
}

TEST_F(RenamedCameras, KeepWhatWaitsForItsRepairIfNamesChangeOnceMore) {
    fs::remove(db.GetPath("unplugged") + "/" + CacheFileName);
    WriteText(db.GetPath("unplugged") + "/Gate/" + RepairFileName, "Gate");
    ReturnDisk();
    // From here the name Gate passes through several owners while 3 and 4 wait under it. They
    // belong to the first owner, so they must go by way of Old gate to Roof. They must not follow
    // 10 and 11 to Door, be deleted with 20 and 21, or join 30 and 31.
    db->Public_MakeTableArchiveOfOtherTable("Gate", "Door");
    db.Record("Door", "a", 12, 13);
    db->Public_MakeTableArchiveOfOtherTable("Old gate", "Roof");
    db.Record("Roof", "b", 7, 8);
    db.Record("Gate", "b", 20, 22);
    db->Public_DeleteTable("Gate", Everything);
    db.Record("Gate", "b", 30, 32);
    db.RunRepairs();
    db->CheckDiskUsage();
    EXPECT_EQ(db.Read("Roof"), Numbers(0, 8));
    EXPECT_EQ(db.Read("Door"), Numbers(10, 13));
    EXPECT_EQ(db.Read("Gate"), Numbers(30, 32));
}

TEST_F(RenamedCameras, KeepTheirRecordingsIfTheseAreArchivedBeforeTheFirstDiskCheck) {
    db.Stop();
    fs::rename(db.GetPath("unplugged"), db.GetPath("b"));
    db.Start({"a"});
    SmBankInfo returned = db.Describe("b");
    returned.fromDocument = true;
    db->Public_AddBank(returned);
    db->Public_SetStickers({});
    // The link and the trigger copy the order of a server that archives right after its start. The
    // tables of bank b come to bank a before any disk check has run since then.
    db.Configure("b", db.LinkTo("a"));
    db->Public_TriggerArchivingOfBank(db.GetPath("a"));
    // Two tasks, in line with the two tables of bank b, one with 0 to 2 and one with 3 and 4.
    EXPECT_EQ(db.RunTasks(), 2);
    db->CheckDiskUsage();
    ExpectOwnRecordings();
}

TEST_F(RenamedCameras, KeepTheirRecordingsIfTheNextCameraIsDeletedBeforeTheFirstDiskCheck) {
    db.Stop();
    fs::rename(db.GetPath("unplugged"), db.GetPath("b"));
    db.Start({"a"});
    SmBankInfo returned = db.Describe("b");
    returned.fromDocument = true;
    db->Public_AddBank(returned);
    db->Public_SetStickers({});
    // Deletes the present Gate everywhere right after the start. The tables on bank b bear the
    // same name on disk but belong to Old gate, and the next line reads them without a disk check
    // in between.
    db->Public_DeleteTable("Gate", Everything);
    EXPECT_EQ(db.Read("Old gate"), Numbers(0, 7));
}

TEST_F(RenamedCameras, OnAReadOnlyDiskDoNotKeepTheNextCameraFromDeletingItsOwn) {
    mClock.Advance(CmTimeSpan::FromSeconds(1));
    // The archive holds 10 and 11. Its name is kept to find out later whether it was deleted.
    const std::string own = db.Split("Gate");
    db.Stop();
    fs::rename(db.GetPath("unplugged"), db.GetPath("b"));
    db.Start({"a"});
    SmBankInfo returned = db.Describe("b");
    returned.fromDocument = returned.readOnly = true;
    db->Public_AddBank(returned);
    db->Public_SetStickers({});
    // Everything also selects the tables on the read-only bank, where nothing can be changed, so
    // the deletion has to report an error.
    EXPECT_THROW(db->Public_DeleteTable("Gate", Everything), CmTableError);
    // Restricted to the bank of the camera's own table, the deletion does not depend on the
    // read-only one and must succeed.
    db->Public_DeleteTable("Gate", SmSelectTables::ArchivesInSameBank);
    EXPECT_FALSE(db->Public_TableExists(own, SmArchives::Include));
}

TEST_F(RenamedCameras, KeepTheirRecordingsIfARepairEndsWhileTheNextCameraIsDeleted) {
    fs::remove(db.GetPath("unplugged") + "/" + CacheFileName);
    WriteText(db.GetPath("unplugged") + "/Gate/" + RepairFileName, "Gate");
    ReturnDisk();
    // Gives Gate an archive, so that its deletion renames one and the callback runs.
    db.Split("Gate");
    {
        const CmCallAtChange files([&] { db.RunRepairs(); });
        // The repair changes the tables under the running deletion, which may therefore fail.
        // Either outcome is accepted, and the second attempt after it has to finish the work.
        Attempt([&] { db->Public_DeleteTable("Gate", Everything); });
    }
    Attempt([&] { db->Public_DeleteTable("Gate", Everything); });
    EXPECT_EQ(db.Read("Old gate"), Numbers(0, 7));
    EXPECT_FALSE(db->Public_TableExists("Gate", SmArchives::Exclude));
}

TEST_F(RenamedCameras, KeepTheirRecordingsIfTheseAreMovedBeforeTheStickersAreKnown) {
    db.Stop();
    fs::rename(db.GetPath("unplugged"), db.GetPath("b"));
    db.Start({"a", "c"});
    SmBankInfo returned = db.Describe("b");
    returned.fromDocument = true;
    db->Public_AddBank(returned);
    // Moves 0 to 4 to bank c before any client has sent its stickers. That they belong to Old gate
    // must still be known in the new bank when the stickers arrive.
    db->Public_MoveAllTablesToOtherBank(db.GetPath("b"), db.GetPath("c"));
    db.RunTasks();
    db->Public_SetStickers({});
    db->CheckDiskUsage();
    ExpectOwnRecordings();
}

// The first camera gets yet another name after its successor was recorded.
TEST_F(RenamedCameras, LeaveTheirSuccessorsAloneWhoseDiskReturnsMeanwhile) {
    // This change is later than the recordings 10 and 11 of the present Gate. When both disks come
    // back, the steps from Gate to Old gate to Yard must apply to 0 to 4 and not to these two.
    db->Public_MakeTableArchiveOfOtherTable("Old gate", "Yard");
    db.Record("Yard", "a", 7, 8);
    ReturnDiskTogetherWithTheOther();
    EXPECT_EQ(db.Read("Yard"), Numbers(0, 8));
    EXPECT_EQ(db.Read("Gate"), Numbers(10, 12));
}

TEST_F(RenamedCameras, KeepTheirRecordingsIfTheDiskRefusesChangesAtFirst) {
    {
        const CmRefusingDisk refusing;
        ReturnDisk();
    }
    // The bank is not opened again here, so the disk checks alone have to complete the renaming.
    for (int i = 0; i < 2; ++i) db->CheckDiskUsage();
    ExpectOwnRecordings();
}

TEST_P(Engine, ADeletedCameraDoesNotReturnWithADiskThatWasAway) {
    for (const char* const name : {"Gate", "Door"}) {
        db.Record(name, "b", 0, 3);
        db.Split(name);
        db.Record(name, "b", 3, 5);
    }
    // The sticker covers recording 1 of Door. The deletion of Door must therefore spare it, also
    // on the disk that is away.
    db->Public_SetStickers({{"Door", {"case", TimeOfRecord(1), TimeOfRecord(2)}}});
    fs::rename(db.GetPath("b"), db.GetPath("unplugged"));
    db->Public_CheckBankAvailability();
    for (const char* const name : {"Gate", "Door"}) {
        db.Record(name, "a", 5, 6);
        db->Public_DeleteTable(name, Everything);
    }
    db.Record("Gate", "a", 6, 8);
    // The same disk returns twice in this test, first to the running server and then after a
    // restart, so a copy of its untouched state is kept.
    fs::copy(db.GetPath("unplugged"), db.GetPath("copy"), fs::copy_options::recursive);
    fs::rename(db.GetPath("unplugged"), db.GetPath("b"));
    const auto expectDeleted = [&] {
        EXPECT_EQ(db.Read("Gate"), Numbers(6, 8));
        EXPECT_THAT(db.Read("Door"), Contains(1)) << "A sticker locks this.";
    };
    // Saved before the return, because the list may change once the deletion is done. Written back
    // later, it makes the deletion outstanding again for the copy.
    const std::string listOfStickers = ReadText(db.GetPath("a") + "/" + StickerFileName);
    db->OpenMonitoredBanks(db.repairInfo);
    expectDeleted();

    // The disk returns after a restart.
    db.Stop();
    fs::remove_all(db.GetPath("b"));
    fs::rename(db.GetPath("copy"), db.GetPath("b"));
    WriteText(db.GetPath("a") + "/" + StickerFileName, listOfStickers);
    // Bank b is named first, although the list that speaks of the deletion was restored in bank a.
    // The order of the banks must not matter.
    StartFromDocument({"b", "a"});
    db->CheckDiskUsage();
    expectDeleted();

    // If the bank is removed, another disk may take its place.
    db.Record("Yard", "b", 0, 3);
    fs::rename(db.GetPath("b"), db.GetPath("unplugged"));
    db->Public_CheckBankAvailability();
    db.Record("Yard", "a", 3, 4);
    db->Public_DeleteTable("Yard", Everything);
    // Removing the bank ends what was outstanding for its disk. A disk that is added under this
    // path later counts as a new one, so 0 to 2 stay, while 3 was deleted in bank a.
    db->Public_RemoveBank(db.GetPath("b"), SmBankFiles::Keep);
    fs::rename(db.GetPath("unplugged"), db.GetPath("b"));
    db->Public_AddBank(db.Describe("b"));
    EXPECT_EQ(db.Read("Yard"), Numbers(0, 3));

    // The same after a restart, before any client has sent its stickers.
    fs::rename(db.GetPath("b"), db.GetPath("unplugged"));
    db->Public_CheckBankAvailability();
    db.Record("Yard", "a", 3, 4);
    db->Public_DeleteTable("Yard", Everything);
    db.Start({"a"});
    SmBankInfo away = db.Describe("b");
    // The folder does not exist at this moment, so the bank is added as one that is still awaited
    // and then removed again.
    away.openInBackground = true;
    db->Public_AddBank(away);
    db->Public_RemoveBank(db.GetPath("b"), SmBankFiles::Keep);
    fs::rename(db.GetPath("unplugged"), db.GetPath("b"));
    db->Public_AddBank(db.Describe("b"));
    db->Public_SetStickers({});
    db->CheckDiskUsage();
    EXPECT_EQ(db.Read("Yard"), Numbers(0, 3));

    // A recorder is faster than the disk check after a restart.
    db.Record("Roof", "b", 0, 3);
    fs::rename(db.GetPath("b"), db.GetPath("unplugged"));
    db->Public_CheckBankAvailability();
    db.Record("Roof", "a", 3, 4);
    db->Public_DeleteTable("Roof", Everything);
    db.Stop();
    fs::rename(db.GetPath("unplugged"), db.GetPath("b"));
    StartFromDocument({"b", "a"});
    // Opens Roof on bank b before the first disk check. The old 0 to 2 must be gone in the end,
    // without harm to the table that this recorder has open.
    CmTestRecorder recorder(*db, "Roof", db.GetPath("b"));
    db->CheckDiskUsage();
    recorder.Write(5, 6);
    recorder.Close();
    EXPECT_EQ(db.Read("Roof"), Numbers(5, 6));
}

// Another disk that was away has an old list, which still says that the camera is to be deleted from this one.
TEST_P(Engine, ADeletedCameraIsDeletedOnlyOnceFromADiskThatWasAway) {
    // The name of the bank is part of the new folder name, so that two disks can be away at once.
    const auto unplug = [&](const std::string& bank) {
        fs::rename(db.GetPath(bank), db.GetPath("unplugged " + bank));
        db->Public_CheckBankAvailability();
    };
    const auto plug = [&](const std::string& bank) {
        fs::rename(db.GetPath("unplugged " + bank), db.GetPath(bank));
        db->OpenMonitoredBanks(db.repairInfo);
        db->CheckDiskUsage();
    };
    db.Start({"a", "b", "c"});
    db->Public_SetStickers({});
    db.Record("Gate", "c", 0, 3);
    db.Record("Door", "c", 3, 5);
    unplug("c");
    db.Record("Gate", "a", 5, 6);
    db->Public_DeleteTable("Gate", Everything);
    // Bank b leaves after the deletion and before it is done on bank c, so its list keeps the
    // deletion as outstanding.
    unplug("b");
    plug("c");
    db.Record("Gate", "a", 5, 6);
    EXPECT_EQ(db.Read("Gate"), Numbers(5, 6));
    // Puts 3 and 4 on bank c under the name Gate, just what the old list on bank b would have
    // deleted there.
    db->Public_MakeTableArchiveOfOtherTable("Door", "Gate");
    plug("b");
    EXPECT_EQ(db.Read("Gate"), Numbers(3, 6));
    // Now bank b, whose list was the old one, is opened first. The result must be the same.
    db.Start({"b", "a", "c"});
    db->CheckDiskUsage();
    EXPECT_EQ(db.Read("Gate"), Numbers(3, 6));
}

TEST_P(Engine, RecordingsOnADiskThatWasAwayFollowEachHandOverOfTheirCamera) {
    db.Record("Gate", "b", 0, 3);
    db.Record("Door", "b", 3, 5);
    fs::rename(db.GetPath("b"), db.GetPath("unplugged"));
    db->Public_CheckBankAvailability();
    db.Record("Gate", "a", 5, 6);
    db.Record("Door", "a", 6, 7);
    db.Record("Yard", "a", 7, 8);
    db->Public_MakeTableArchiveOfOtherTable("Gate", "Yard");
    db.Record("Gate", "a", 8, 9);
    db->Public_MakeTableArchiveOfOtherTable("Door", "Gate");
    fs::rename(db.GetPath("unplugged"), db.GetPath("b"));
    db->OpenMonitoredBanks(db.repairInfo);
    // The hand-overs have to be applied in their order. Gate goes to Yard first, then Door to
    // Gate. The other way round, 3 and 4 would pass through Gate and end in Yard.
    EXPECT_EQ(db.Read("Yard"), (std::vector{0, 1, 2, 5, 7}));
    EXPECT_EQ(db.Read("Gate"), (std::vector{3, 4, 6, 8}));
}

// The disk refuses one change while its recordings follow, so the next disk check continues.
TEST(RecordingsOnADiskThatWasAway, FollowExchangedNamesOnceWhicheverChangeTheDiskRefuses) {
    const CmSkippedSyncs skippedSyncs;
    CmManualClock clock(SmSleeps::AdvanceTheClock);
    // A folder in memory on Linux, which keeps the many copies of the sweep quick.
    const CmTemporaryFolder saved("/dev/shm");
    CmTestDatabase db{SmCatalogue::None};
    // Further columns would only make the sweep longer.
    db.columns = SmColumnSet::None;
    // Creates the media column before anything is recorded, and moves the clock on afterwards, so
    // that successive recordings have different times.
    const auto record = [&](const std::string& name, const std::string& bank, int begin, int end) {
        const CmTablePtr table = db->Public_CreateTable({name, db.GetPath(bank)});
        db->Public_CreateTableColumn(*table, MediaColumnName, SmCreateColumn::OrOpen);
        db->Public_CloseTable(table);
        db.Record(name, bank, begin, end);
        clock.Advance(CmTimeSpan::FromSeconds(1));
    };
    db.Start({"a", "b"});
    db->Public_SetStickers({});
    record("Gate", "b", 0, 2);
    db.Split("Gate");
    record("Gate", "b", 2, 3);
    record("Door", "b", 10, 12);
    fs::rename(db.GetPath("b"), db.GetPath("unplugged"));
    db->Public_CheckBankAvailability();
    record("Gate", "a", 3, 4);
    record("Door", "a", 12, 13);
    // Gate and Door exchange their names by way of Between. On the absent disk, 0 to 2 must end in
    // Door and 10 and 11 in Gate. A step that is applied twice after a failure would mix them up.
    db->Public_MakeTableArchiveOfOtherTable("Gate", "Between");
    record("Between", "a", 4, 5);
    db->Public_MakeTableArchiveOfOtherTable("Door", "Gate");
    record("Gate", "a", 13, 14);
    db->Public_MakeTableArchiveOfOtherTable("Between", "Door");
    record("Door", "a", 5, 6);
    db.Stop();
    fs::rename(db.GetPath("unplugged"), db.GetPath("b"));
    // Copied while the database is stopped, so that each round starts from the same files.
    fs::copy(db.folder.GetPath(), saved.GetPath(), fs::copy_options::recursive);
    SmBankInfo returned = db.Describe("b");
    returned.fromDocument = true;
    // Round n lets the n-th change fail. The sweep is done when a round ends without a strike,
    // because n then exceeds the number of changes. That last round still checks the result of an
    // undisturbed return.
    for (int failAt = 1, done = 0; !done && !HasFailure(); ++failAt) {
        SCOPED_TRACE(failAt);
        db.Stop();
        for (const auto& entry : fs::directory_iterator(db.folder.GetPath())) fs::remove_all(entry);
        fs::copy(saved.GetPath(), db.folder.GetPath(), fs::copy_options::recursive);
        db.Start({"a"});
        db->Public_SetStickers({});
        {
            const CmFaultyFiles files(failAt, CmFaultyFiles::SmFault::Once, EIO);
            Attempt([&] { db->Public_AddBank(returned); });
            done = !files.HasStruck();
        }
        // If just bank a is listed, the refusal made the adding fail, and it is repeated without
        // one. Otherwise the bank is open and the checks below have to finish its changes.
        if (db->Public_ListBanks().size() == 1) db->Public_AddBank(returned);
        for (int i = 0; i < 2; ++i) {
            db->CheckDiskUsage();
            db.RunRepairs();
        }
        // A table that the last repair has just released may still need its new name.
        db->CheckDiskUsage();
        EXPECT_EQ(db.Read("Door"), Numbers(0, 6));
        EXPECT_EQ(db.Read("Gate"), Numbers(10, 14));
    }
}

// While two disks are away, a camera is renamed, and another one gets its name.
TEST_P(Engine, ARecordingFollowsOnlyTheNameThatItsCameraHadThen) {
    const auto unplug = [&](const std::string& bank) {
        fs::rename(db.GetPath(bank), db.GetPath("unplugged " + bank));
        db->Public_CheckBankAvailability();
    };
    db.Start({"a", "b", "c"});
    db->Public_SetStickers({});
    db.Record("Gate", "b", 0, 3);
    unplug("b");
    db.Record("Gate", "a", 3, 4);
    db->Public_MakeTableArchiveOfOtherTable("Gate", "Old gate");
    db.Record("Old gate", "a", 4, 5);
    // Recorded after the renaming, so this Gate is the second camera. When bank c returns, 10 and
    // 11 must keep their name, whereas 0 to 2 on bank b have to move to Old gate.
    db.Record("Gate", "c", 10, 12);
    unplug("c");
    for (const std::string bank : {"b", "c"}) {
        fs::rename(db.GetPath("unplugged " + bank), db.GetPath(bank));
        db->OpenMonitoredBanks(db.repairInfo);
        db->CheckDiskUsage();
    }
    EXPECT_EQ(db.Read("Old gate"), Numbers(0, 5));
    EXPECT_EQ(db.Read("Gate"), Numbers(10, 12));
}

// The disks return in two starts, each before the first disk check. The second one has an older list of the changes.
TEST_P(Engine, ARecordingFollowsItsCameraIfAnotherDiskThatWasAwayReturnsMeanwhile) {
    const auto unplug = [&](const std::string& bank) {
        fs::rename(db.GetPath(bank), db.GetPath("unplugged " + bank));
        db->Public_CheckBankAvailability();
    };
    const auto restart = [&](const std::string& returned, std::initializer_list<const char*> banks) {
        // Starts without a bank, so that the banks can be added one by one in the order under
        // test. An absent one is opened in the background.
        db.Start({});
        if (!returned.empty()) fs::rename(db.GetPath("unplugged " + returned), db.GetPath(returned));
        for (const char* const name : banks) {
            SmBankInfo bank = db.Describe(name);
            bank.fromDocument = true;
            bank.openInBackground = !fs::exists(bank.path);
            db->Public_AddBank(bank);
        }
        db->Public_SetStickers({});
    };
    db.Start({"a", "b", "c"});
    db->Public_SetStickers({});
    db.Record("Gate", "b", 0, 3);
    unplug("b");
    restart({}, {"a", "b", "c"});
    // Bank c leaves before the renaming, so its list does not contain it. In the last restart it
    // is added before bank a and must not undo what is known about 0 to 2.
    unplug("c");
    db.Record("Gate", "a", 3, 4);
    db->Public_MakeTableArchiveOfOtherTable("Gate", "Old gate");
    db.Record("Old gate", "a", 4, 5);
    restart("b", {"c", "b", "a"});
    restart("c", {"b", "c", "a"});
    db->CheckDiskUsage();
    EXPECT_EQ(db.Read("Old gate"), Numbers(0, 5));
}

// By how many minutes the server's clock is ahead.
struct SmWrongClock {
    const char* name;
    // Negative values mean that the clock is behind.
    int atRecording, atRename;
};
// GoogleTest finds this function by its name and uses it to print the parameter in messages.
void PrintTo(const SmWrongClock& c, std::ostream* out) { *out << c.name; }
class RecordingsAndRenames : public testing::TestWithParam<SmWrongClock> {};

// The server restarts before and after the rename, while the disk is away. Somebody else gets the name.
TEST_P(RecordingsAndRenames, AreInOneOrderWhateverTheClockSays) {
    const CmSkippedSyncs skippedSyncs;
    CmManualClock clock(SmSleeps::AdvanceTheClock);
    CmTestDatabase db{SmCatalogue::None};
    // The minute is the true time and the error is added to it. The offset of 10,000 keeps the sum
    // positive even for an error of -9,000: at minute 1, the clock shows 1,001 minutes.
    const auto setClock = [&](int minute, int error) {
        clock.SetWallTime(TimeOfRecord((10'000 + minute + error) * 60));
    };
    const auto restart = [&] {
        db.Start({"a"});
        SmBankInfo away = db.Describe("b");
        away.openInBackground = away.fromDocument = true;
        db->Public_AddBank(away);
        db->Public_SetStickers({});
    };
    setClock(0, GetParam().atRecording);
    db.Start({"a", "b"});
    db->Public_SetStickers({});
    db.Record("Gate", "b", 0, 3);
    fs::rename(db.GetPath("b"), db.GetPath("unplugged"));
    db->Public_CheckBankAvailability();
    db->CheckDiskUsage();
    // In all four cases the clock shows an earlier time here than at the recording. With an error
    // of 10 minutes at the recording, it went from 10,010 back to 10,001. Order by clock time
    // would put the renaming before the recording and leave 0 to 2 with the next Gate.
    setClock(1, GetParam().atRename);
    restart();
    db.Record("Gate", "a", 3, 4);
    db->Public_MakeTableArchiveOfOtherTable("Gate", "Old gate");
    db.Record("Old gate", "a", 4, 5);
    db.Record("Gate", "a", 10, 12);
    restart();
    // The clock is right again when the disk returns. In the case of 100,000 minutes, the
    // recordings still lie in its future.
    setClock(60, 0);
    fs::rename(db.GetPath("unplugged"), db.GetPath("b"));
    db->OpenMonitoredBanks(db.repairInfo);
    EXPECT_EQ(db.Read("Old gate"), Numbers(0, 5));
    EXPECT_EQ(db.Read("Gate"), Numbers(10, 12));
}
INSTANTIATE_TEST_SUITE_P(, RecordingsAndRenames,
                         testing::Values(SmWrongClock{"AheadForAWhile", 10, 0},
                                         SmWrongClock{"AheadByMonths", 100'000, 0},
                                         SmWrongClock{"BehindAtTheRename", 0, -30},
                                         SmWrongClock{"WithoutABattery", 0, -9'000}),
                         [](const auto& info) { return std::string(info.param.name); });

// The disk was taken out while cameras recorded to it. Until their tables are repaired, the deletion is not done.
TEST_P(Engine, ADeletionThatWaitsForARepairSparesTheCameraThatGotTheName) {
    db.Record("Door", "b", 10, 12);
    db.Record("Gate", "b", 0, 2);
    {
        CmTestRecorder door(*db, "Door", db.GetPath("b")), gate(*db, "Gate", db.GetPath("b"));
        door.Write(12, 14);
        gate.Write(2, 4);
        // Copies the bank while both recorders are open, so the copy holds tables that were never
        // closed. The original, which is closed properly at the end of the block, is thrown away.
        fs::copy(db.GetPath("b"), db.GetPath("unplugged"), fs::copy_options::recursive);
    }
    fs::remove_all(db.GetPath("b"));
    db->Public_CheckBankAvailability();
    db.Record("Gate", "a", 4, 5);
    db->Public_DeleteTable("Gate", Everything);
    fs::rename(db.GetPath("unplugged"), db.GetPath("b"));
    db->OpenMonitoredBanks(db.repairInfo);
    // Door gets the name while the deleted Gate still waits for its repair on the same bank.
    // Afterwards 0 to 3 must go, and 10 to 13 must survive under the name Gate.
    db->Public_MakeTableArchiveOfOtherTable("Door", "Gate");
    db.RunRepairs();
    db->CheckDiskUsage();
    db.Record("Gate", "b", 14, 15);
    EXPECT_EQ(db.Read("Gate"), Numbers(10, 15));
}

TEST_P(Engine, AListOfStickersWithAnImpossiblePlaceStopsNoCamera) {
    db.Stop();
    const NmFile::CmDirectory bank(db.GetPath("a"));
    SmStickerSet stickers = ReadStickerFile(bank, StickerFileName).value();
    // No place can come after the maximum, so a recording that needed a higher one than this would
    // find none. It must succeed nevertheless.
    stickers.highestPlace = NmTimeStamp::CmTimeStamp(NmTimeStamp::SmStampKind::Maximum);
    WriteStickerFile(bank, stickers);
    db.Start({"a"});
    db.Record("Gate", "a", 0, 2);
    EXPECT_EQ(db.Read("Gate"), Numbers(0, 2));
}

TEST_P(Engine, ADeletionInTwoStepsReachesADiskThatIsAway) {
    db.Record("Gate", "b", 0, 3);
    fs::rename(db.GetPath("b"), db.GetPath("unplugged"));
    db->Public_CheckBankAvailability();
    db.Record("Gate", "a", 3, 5);
    db.Split("Gate");
    db->Public_DeleteTable("Gate", SmSelectTables::ArchivesInSameBank | SmSelectTables::ArchivesInOtherBanks);
    // The second step selects the table alone. The recordings on the absent disk are covered by
    // the first step, which selects archives in other banks, and must still be deleted after the
    // second.
    db->Public_DeleteTable("Gate", SmSelectTables::Table);
    fs::rename(db.GetPath("unplugged"), db.GetPath("b"));
    db->OpenMonitoredBanks(db.repairInfo);
    EXPECT_THAT(db->Public_ListTableNames({}, SmArchives::Include), IsEmpty());
}

TEST_P(Engine, ADeletionLeavesWhatIsHandedToAnotherCameraMeanwhile) {
    db.Record("Gate", "a", 0, 2);
    db.Split("Gate");
    db.Record("Gate", "a", 2, 4);
    const std::string handed = db.Split("Gate");
    db.Record("Door", "a", 4, 5);
    {
        // Hands one archive to Door when the deletion has already begun to change archives. The
        // deletion must notice that 2 and 3 now belong to another camera, and still delete 0 and
        // 1.
        const CmCallAtChange files([&] { db->Public_MakeTableArchiveOfOtherTable(handed, "Door"); });
        db->Public_DeleteTable("Gate", Everything);
    }
    EXPECT_EQ(db.Read("Door"), Numbers(2, 5));
}

// A camera can have so many archives that changing them takes a while. Another one may get its name before they have.
TEST_P(Engine, ACameraIsRecordedWhileItsArchivesAreHandedOver) {
    db.ConfigureTable("Gate",
                      "<prebuffer_mode>disk</prebuffer_mode>"
                      "<buffered_millisecs_to_keep>60000</buffered_millisecs_to_keep>");
    db.Record("Gate", "a", 0, 2);
    db.Split("Gate");
    db.Record("Door", "a", 10, 12);
    CmTestRecorder recorder(*db, "Gate", db.GetPath("a"));
    // From here on, records are buffered, so 2 is not committed until the callback does it in the
    // middle of the hand-over.
    db->Public_BeginBufferingRecordsOfTable(recorder.GetTable());
    recorder.Write(2, 3);
    std::string failure;
    {
        const CmCallAtChange files([&] {
            // Catches the error as text, because an exception that left the callback's thread
            // would end the process. If the callback does not run, the text stays empty and the
            // comparison with "no error" fails as well.
            failure = FailureOf([&] {
                db->Public_CommitRecordsOfTable(recorder.GetTable(), TimeOfRecord(2));
                recorder.Write(3, 4);
                // Door takes the name Gate while the archives of the first Gate are still being
                // changed. Recordings 2 and 3 belong to the first camera and must end in Old gate.
                db->Public_MakeTableArchiveOfOtherTable("Door", "Gate");
            });
        });
        db->Public_MakeTableArchiveOfOtherTable("Gate", "Old gate");
    }
    EXPECT_EQ(failure, "no error");
    db.Record("Old gate", "a", 4, 5);
    db.Record("Gate", "a", 12, 13);
    // Without the cache, the names have to come from the tables themselves, so this shows that
    // both hand-overs reached the disk.
    RestartWithoutCache();
    EXPECT_EQ(db.Read("Old gate"), Numbers(0, 5));
    EXPECT_EQ(db.Read("Gate"), Numbers(10, 13));
}

TEST_P(Engine, ARecordingWhoseRepairIsAboutToBeginFollowsItsCamera) {
    db.Stop();
    // The recording ends with a kill, so its table is not closed and waits for a repair at the
    // next start.
    ASSERT_TRUE(IsKilledAt(CmFaultyFiles::Never, [&] {
        db.Start({"a"});
        CmTestRecorder recorder(*db, "Gate", db.GetPath("a"));
        recorder.Write(0, 4);
        ::raise(SIGKILL);
    }));
    db.Start({});
    db->Public_AddBank(db.Describe("a"));
    db->Public_SetStickers({});
    std::future<void> repair;
    {
        const auto begin = [&] {
            // Returns once the repair has begun and does not wait for its end, since the hand-over
            // holds locks that the repair may need.
            repair = std::async(std::launch::async, [&] { db.RunRepairs(); });
            while (!std::ranges::count(db.events.TakeIds(), SmEventId::RepairingTablesBegun)) std::this_thread::yield();
        };
        const CmCallAtChange files(begin, "_REPAIR_");
        db->Public_MakeTableArchiveOfOtherTable("Gate", "Door");
        // Waits for the repair while the callback object still exists, and passes on an exception
        // from its thread.
        repair.get();
    }
    db.RunRepairs();
    db.Record("Door", "a", 4, 5);
    EXPECT_EQ(db.Read("Door"), Numbers(0, 5));
}

TEST_P(Engine, ADeletionLeavesTheCameraThatGetsTheNameMeanwhile) {
    db.Record("Gate", "a", 0, 2);
    db.Split("Gate");
    db.Record("Gate", "a", 2, 4);
    db.Split("Gate");
    db.Record("Door", "a", 4, 6);
    {
        // Within the running deletion, the old camera is renamed and Door takes its name. The
        // deletion was meant for the former owner, so it must fail rather than touch 4 to 6.
        const CmCallAtChange files([&] {
            db->Public_MakeTableArchiveOfOtherTable("Gate", "Old gate");
            db->Public_MakeTableArchiveOfOtherTable("Door", "Gate");
            db.Record("Gate", "a", 6, 7);
        });
        EXPECT_THROW(db->Public_DeleteTable("Gate", Everything), CmDatabaseError);
    }
    EXPECT_EQ(db.Read("Gate"), Numbers(4, 7));
}

TEST_P(Engine, ADeletedCameraKeepsWhatIsRecordedLaterAlsoAfterAKill) {
    db.Record("Gate", "b", 0, 3);
    fs::rename(db.GetPath("b"), db.GetPath("unplugged"));
    db->Public_CheckBankAvailability();
    db.Record("Gate", "a", 3, 5);
    db->Public_DeleteTable("Gate", Everything);
    db.Stop();
    fs::rename(db.GetPath("unplugged"), db.GetPath("b"));
    ASSERT_TRUE(IsKilledAt(CmFaultyFiles::Never, [&] {
        db.Start({"a", "b"});
        // Records to the returned disk before any disk check, then dies. The next start finds a
        // table that needs a repair next to a deletion that may still be outstanding for the same
        // name.
        CmTestRecorder recorder(*db, "Gate", db.GetPath("b"));
        recorder.Write(5, 9);
        ::raise(SIGKILL);
    }));
    db.Start({});
    for (const char* const bank : {"a", "b"}) db->Public_AddBank(db.Describe(bank));
    db->Public_SetStickers({});
    // Checks before and after the repair, because neither may take 5 to 8 for part of the deleted
    // camera.
    db->CheckDiskUsage();
    db.RunRepairs();
    db->CheckDiskUsage();
    EXPECT_EQ(db.Read("Gate"), Numbers(5, 9));
}

TEST_P(Engine, AfterAClockWasAheadADeletedCameraDoesNotReturnWithItsDisk) {
    CmManualClock clock(SmSleeps::AdvanceTheClock);
    clock.SetWallTime(TimeOfRecord(3600));
    db.Record("Gate", "b", 0, 3);
    // The clock drops from 3,600 to 10 seconds between two recordings. The deletion at 20 seconds
    // is thus older by the clock than 0 to 2, which must be deleted all the same.
    clock.SetWallTime(TimeOfRecord(10));
    db.Record("Gate", "b", 3, 5);
    fs::rename(db.GetPath("b"), db.GetPath("unplugged"));
    db->Public_CheckBankAvailability();
    clock.SetWallTime(TimeOfRecord(20));
    db.Record("Gate", "a", 5, 6);
    db->Public_DeleteTable("Gate", Everything);
    clock.SetWallTime(TimeOfRecord(30));
    fs::rename(db.GetPath("unplugged"), db.GetPath("b"));
    db->OpenMonitoredBanks(db.repairInfo);
    EXPECT_THAT(db->Public_ListTableNames({}, SmArchives::Include), IsEmpty());
}

TEST_P(Engine, WhatIsRecordedAfterADeletionStaysIfTheClockWasAheadThen) {
    CmManualClock clock(SmSleeps::AdvanceTheClock);
    clock.SetWallTime(TimeOfRecord(0));
    db.Record("Gate", "b", 0, 3);
    fs::rename(db.GetPath("b"), db.GetPath("unplugged"));
    db->Public_CheckBankAvailability();
    clock.SetWallTime(TimeOfRecord(3600));
    db.Record("Gate", "a", 3, 4);
    db->Public_DeleteTable("Gate", Everything);
    db.Stop();
    clock.SetWallTime(TimeOfRecord(20));
    fs::rename(db.GetPath("unplugged"), db.GetPath("b"));
    StartFromDocument({"b", "a"});
    clock.SetWallTime(TimeOfRecord(30));
    // By the clock, this happens at 30 seconds and the deletion at 3,600. Recording 5 is
    // nevertheless the later one and must stay, while 0 to 2 on the same bank go.
    db.Record("Gate", "b", 5, 6);
    db->CheckDiskUsage();
    EXPECT_EQ(db.Read("Gate"), Numbers(5, 6));
}

TEST_P(Engine, RecordingsOnADiskThatIsAwayFollowTheirCameraToItsSuccessor) {
    for (const char* const name : {"Old", "Empty"}) {
        db.Record(name, "b", 0, 3);
        db.Split(name);
        db.Record(name, "b", 3, 5);
    }
    fs::rename(db.GetPath("b"), db.GetPath("unplugged"));
    db->Public_CheckBankAvailability();
    db.Record("Old", "a", 5, 6);
    db.Record("Empty", "a", 5, 6);
    // Leaves recording 5 of Empty in an archive, so the two cameras differ in what bank a holds
    // when they are handed over.
    db.Split("Empty");
    for (const char* const name : {"Old", "Empty"})
        db->Public_MakeTableArchiveOfOtherTable(name, std::string(name) + " 2");
    db.Stop();
    fs::rename(db.GetPath("unplugged"), db.GetPath("b"));
    StartFromDocument({"a", "b"});
    db->CheckDiskUsage();
    for (const std::string name : {"Old", "Empty"}) {
        db.Record(name + " 2", "a", 6, 7);
        // Uses the old name again on the returned disk. The new table must start with 7 alone,
        // since 0 to 4 now belong to the successor.
        db.Record(name, "b", 7, 8);
        EXPECT_EQ(db.Read(name + " 2"), Numbers(0, 7)) << name;
        EXPECT_THAT(db.Read(name), ElementsAre(7));
    }
}

}  // namespace
