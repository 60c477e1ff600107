// The database on real disks that fill up or vanish, and under load with its real workers.
#include <fcntl.h>
#include <gmock/gmock.h>
#include <sys/mount.h>

#include <algorithm>
#include <barrier>
#include <future>
#include <random>

#include "Database/Bank/BankFiles.h"
#include "Database/Engine/WorkersForTests.h"
#include "Testing/FaultyFiles.h"
#include "Testing/ManualClock.h"
#include "Testing/Namespace.h"
#include "Testing/Program.h"

using namespace NmDatabase;
using namespace NmTesting;
using NmError::CmError;
using NmTimeStamp::CmTimeSpan;
using testing::Contains;
using testing::IsEmpty;
using testing::Not;
namespace fs = std::filesystem;

namespace {

// The limit is so small that the tests which link banks with it still expect every record to
// arrive.
const std::string ByRecord = "<minimum_millisecs_between_records>1</minimum_millisecs_between_records>";
const auto Catalogues = testing::Values(SmCatalogue::None, SmCatalogue::SQLite);

std::string NameCatalogue(const testing::TestParamInfo<SmCatalogue>& info) {
    return info.param == SmCatalogue::SQLite ? "WithCatalogue" : "WithoutCatalogue";
}

// Joins ranges with gaps between them: Numbers(0, 3) + Numbers(6, 8) gives 0, 1, 2, 6, 7.
std::vector<int> operator+(std::vector<int> first, const std::vector<int>& second) {
    first.insert(first.end(), second.begin(), second.end());
    return first;
}

// The bank holds the folders of its tables, and no half copy.
void ExpectNoLeftovers(CmTestDatabase& db, const std::string& bank) {
    std::vector<std::string> folders;
    for (const auto& entry : fs::directory_iterator(db.GetPath(bank))) {
        if (entry.is_directory()) folders.push_back(entry.path().filename());
        EXPECT_FALSE(entry.is_directory() && fs::exists(entry.path() / TemporaryFileName)) << entry;
    }
    // The comparison works both ways: a folder without a table fails, and so does a table without
    // a folder. The order does not matter, because a directory is listed in no fixed one.
    EXPECT_THAT(folders,
                testing::UnorderedElementsAreArray(db->Public_ListTableNames(db.GetPath(bank), SmArchives::Include)));
}

// --- Real disks ---

// A tmpfs that can be unplugged like a real disk: its files survive, and those that are open stay usable.
class CmDisk {
public:
    explicit CmDisk(std::string mountPoint) : mMountPoint(std::move(mountPoint)) {
        fs::create_directory(mMountPoint);
        // The tmpfs is mounted in the shelf, and the mount point shows it only through a bind
        // mount. So the files stay in the shelf when the mount point loses them. The small size
        // makes it quick to fill.
        Checked(::mount("tmpfs", mShelf.GetPath().c_str(), "tmpfs", 0, "size=2m"));
        Plug();
    }
    // The results are not checked, because the mount point may be unplugged already. The shelf is
    // unmounted here, before its folder is removed together with the member.
    ~CmDisk() {
        ::umount2(mMountPoint.c_str(), MNT_DETACH);
        ::umount2(mShelf.GetPath().c_str(), MNT_DETACH);
    }

    void Plug() { Checked(::mount(mShelf.GetPath().c_str(), mMountPoint.c_str(), nullptr, MS_BIND, nullptr)); }
    void Unplug() {
        // The lazy unmount takes the disk out of the tree at once, even if files on it are open.
        // Their descriptors go on working, while new lookups of a path reach the empty folder
        // below.
        Checked(::umount2(mMountPoint.c_str(), MNT_DETACH));
        // This must follow the unmount, or it would set the time of the disk's own root instead of
        // that of the folder below.
        fs::last_write_time(mMountPoint, LongAgo);
    }
    // Also notices a file that was created and removed again.
    void SetReadOnly(bool readOnly) {
        // Both flags together change only this bind mount. The shelf stays writable, and a mount
        // made later by Plug does not inherit the flag.
        const unsigned long flags = MS_REMOUNT | MS_BIND;
        Checked(::mount(nullptr, mMountPoint.c_str(), nullptr, readOnly ? flags | MS_RDONLY : flags, nullptr));
    }
    // Creating or removing an entry sets the folder's modification time, so this notices even a
    // file that is gone again.
    bool IsMountPointUntouched() const { return fs::last_write_time(mMountPoint) == LongAgo; }
    void Fill() {
        // Appending lets a second call take up what has become free since the first. The assertion
        // below fails the test if any room is left.
        std::ofstream(mMountPoint + "/filler", std::ios::app) << std::string(fs::space(mMountPoint).available, 'x');
        ASSERT_EQ(fs::space(mMountPoint).available, 0u);
    }

private:
    // One second after the epoch, which no write during a test would leave as the folder's time.
    static inline const fs::file_time_type LongAgo =
        std::chrono::file_clock::from_sys(std::chrono::system_clock::from_time_t(1));
    const std::string mMountPoint;
    const CmTemporaryFolder mShelf;
};

class RealDisk : public testing::TestWithParam<SmCatalogue> {
protected:
    void Start(const CmStickerList& stickers = {}) {
        // Set before the start, and on every call, because tests call Start again to restart the
        // server.
        db.configuration.tableSplit.maxTime = CmTimeSpan::FromMinutes(60);
        db.Start({"a", "b"});
        db->Public_SetStickers(stickers);
    }
    // A session checks the banks after every error. The monitor tries once in vain, and then finds the disk.
    void ExpectLostAndFound(CmDisk& disk) {
        // The disk must be unplugged when this is called. Each TakeIds also empties the list, so
        // each expectation sees only the events since the one before.
        db->Public_CheckBankAvailability();
        EXPECT_THAT(db.events.TakeIds(), Contains(SmEventId::BankUnavailable).Times(1));
        db->OpenMonitoredBanks(db.repairInfo);
        EXPECT_THAT(db.events.TakeIds(), Not(Contains(SmEventId::BankAvailableAgain)));
        // The attempt in vain must not have made a new bank in the empty folder below the disk.
        EXPECT_TRUE(disk.IsMountPointUntouched());
        disk.Plug();
        db->OpenMonitoredBanks(db.repairInfo);
        db.RunRepairs();
        EXPECT_THAT(db.events.TakeIds(), Contains(SmEventId::BankAvailableAgain));
    }

    // Declared before the database, so the clock is in place when the database is made and until
    // it is gone.
    const CmManualClock mClock{SmSleeps::AdvanceTheClock};
    CmTestDatabase db{GetParam()};
};
INSTANTIATE_TEST_SUITE_P(, RealDisk, Catalogues, NameCatalogue);

TEST_P(RealDisk, ThatIsFullLosesItsOldestUnlockedArchiveAndRecordsOn) {
    // The test mounts file systems, which an ordinary user may do only in a namespace of his own.
    // If the answer is no, it returns here without checking anything.
    if (!IsInNamespace("-Urm")) return;
    CmDisk disk(db.folder.GetPath());  // It holds the catalogue too.
    const CmStickerList evidence{{"Gate", {"evidence", TimeOfRecord(0), TimeOfRecord(1)}}};
    db.configuration.forceDeleteLimit = 100'000;
    Start(evidence);
    for (const int begin : {0, 3000, 6000, 9000}) db.Record("Gate", "a", begin, begin + 3000);

    int next = 12000;
    {
        // The recorder is open before the disk is filled. It then writes record by record until
        // one is refused, so next ends up as the number of the first record that is not stored.
        CmTestRecorder recorder(*db, "Gate", db.GetPath("a"));
        disk.Fill();
        while (Attempt([&] { recorder.Write(next, next + 1); })) ++next;
    }
    EXPECT_THROW(db.Record("Gate", "a", 20000, 20001), CmError);
    db->Public_CheckBankAvailability();
    // Fills up whatever has become free since the recorder was closed, so that only a deletion can
    // make room.
    disk.Fill();
    db->CheckDiskUsage();
    EXPECT_EQ(db.RunTasks(), 1u);
    db.Record("Gate", "a", 20000, 20010);
    // The sticker locks the recording that begins at 0, so the one from 3000 to 5999 is the oldest
    // that may go, and it goes as a whole.
    EXPECT_EQ(db.Read("Gate"), Numbers(0, 3000) + Numbers(6000, next) + Numbers(20000, 20010));

    // A server that starts on a full disk must get far enough to make room. A catalogue cannot be opened there.
    if (GetParam() == SmCatalogue::SQLite) return;
    disk.Fill();
    db.Stop();
    // Takes up what the stop may have freed, so the server really starts without room.
    disk.Fill();
    Start(evidence);
    db->CheckDiskUsage();
    db.RunTasks();
    db.Record("Gate", "a", 20010, 20020);
    Start(evidence);
    // The second shortage takes the next unlocked recording, 6000 to 8999. The one from 0 is still
    // locked, and the new records have found room.
    EXPECT_EQ(db.Read("Gate"), Numbers(0, 3000) + Numbers(9000, next) + Numbers(20000, 20020));
}

TEST_P(RealDisk, ThatIsFullAfterAKillGetsItsCamerasBack) {
    if (!IsInNamespace("-Urm")) return;
    CmDisk disk(db.GetPath("a"));
    db.configuration.forceDeleteLimit = 100'000;
    Start();
    for (const int begin : {0, 3000, 6000}) db.Record("Gate", "a", begin, begin + 3000);
    db.Stop();
    // No change is made to fail here. The body kills its own process after filling the disk, so
    // neither recorder gets to close its table.
    ASSERT_TRUE(IsKilledAt(CmFaultyFiles::Never, [&] {
        Start();
        CmTestRecorder recorder(*db, "Gate", db.GetPath("a")), door(*db, "Door", db.GetPath("a"));
        recorder.Write(9000, 9010);
        door.Write(0, 3);
        disk.Fill();
        ::raise(SIGKILL);
    }));
    Start();
    EXPECT_EQ(db.Read("Gate"), Numbers(0, 9010)) << "There is no room for its repair.";
    // Until there is room, the table refuses records, metadata and even its own deletion, but it
    // can be read.
    EXPECT_THROW(db.Record("Gate", "a", 9010, 9020), CmError);
    EXPECT_THROW(db->Public_SetMetaDataOfTable(*db->Public_OpenTable("Gate"), "key", "value"), CmError);
    EXPECT_THROW(db->Public_DeleteTable("Gate", SmSelectTables::Table), CmError);
    // "Door" was being recorded on the full disk too, and goes on in the other bank with records 3
    // and 4.
    db.Record("Door", "b", 3, 5);

    EXPECT_TRUE(db->CheckDiskUsage());
    // One task is enough: it removes the oldest recording of "Gate", records 0 to 2999. The repair
    // that needed room can then run.
    EXPECT_EQ(db.RunTasks(), 1u) << "Retention knows the missing table.";
    EXPECT_TRUE(db->CheckDiskUsage());
    db.RunRepairs();
    db.Record("Gate", "a", 9010, 9020);
    db.Record("Door", "b", 5, 8);
    // The step of the loop starts the server again, so the records are checked once in the running
    // server and once after a restart. "Door" has 0 to 2 from the full disk and 3 to 7 from the
    // other bank.
    for (int start = 0; start < 2; ++start, Start()) {
        EXPECT_EQ(db.Read("Gate"), Numbers(3000, 9020));
        EXPECT_EQ(db.Read("Door"), Numbers(0, 8));
    }
}

TEST_P(RealDisk, ThatHasBecomeReadOnlyIsPlayedAndRecordsAgainLater) {
    if (!IsInNamespace("-Urm")) return;
    CmDisk disk(db.GetPath("a"));
    Start();
    for (const char* const name : {"Gate", "Door"}) db.Record(name, "a", 0, 3);
    db.Split("Door");
    for (const bool killed : {false, true}) {
        SCOPED_TRACE(killed);
        // The first round begins with records 0 to 2 and adds 3 and 4 at its end. In the second,
        // the killed server has added 5, so the next one is 6.
        const int next = killed ? 6 : 3;
        db.Stop();
        if (killed) {
            ASSERT_TRUE(IsKilledAt(CmFaultyFiles::Never, [&] {
                Start();
                CmTestRecorder recorder(*db, "Gate", db.GetPath("a"));
                recorder.Write(5, 6);
                ::raise(SIGKILL);
            }));
        }
        disk.SetReadOnly(true);
        // Drops older events, so the counts below belong to this start alone.
        db.events.Take();
        Start();
        EXPECT_THAT(db.events.TakeIds(), Contains(SmEventId::BankNotWritable).Times(1));
        EXPECT_EQ(db.Read("Gate"), Numbers(0, next));
        EXPECT_EQ(db.Read("Door"), Numbers(0, 3));
        EXPECT_THROW(db.Record("Gate", "a", next, next + 1), CmError);
        // The other bank has to record as usual. The name differs in each round, so each makes a
        // new table: "Yard0", then "Yard1".
        db.Record("Yard" + std::to_string(killed), "b", 0, 3);
        // A disk check while the disk is still read-only must neither lose the records nor take
        // the bank out of use.
        db->CheckDiskUsage();
        EXPECT_EQ(db.Read("Gate"), Numbers(0, next));

        disk.SetReadOnly(false);
        db->CheckDiskUsage();
        db.RunRepairs();
        const std::vector<SmEventId> ids = db.events.TakeIds();
        // The list covers both disk checks since the start, so neither may report the same thing
        // again.
        for (const SmEventId end : {SmEventId::BankNotWritable, SmEventId::BankAvailableAgain})
            EXPECT_THAT(ids, Contains(end).Times(1));
        db.Record("Gate", "a", next, next + 2);
        EXPECT_EQ(db.Read("Gate"), Numbers(0, next + 2));
        EXPECT_EQ(db.Read("Door"), Numbers(0, 3));
    }
}

TEST_P(RealDisk, ThatHasBecomeReadOnlyIsPlayedWhileItsCameraIsRecordedElsewhere) {
    if (!IsInNamespace("-Urm")) return;
    CmDisk disk(db.GetPath("a"));
    Start();
    db.Record("Gate", "a", 0, 3);
    db.Stop();
    disk.SetReadOnly(true);
    Start();
    db.Record("Gate", "b", 3, 6);
    // The first round checks the disk while it is still read-only, the second after it has become
    // writable. The records of both banks have to be readable together in either case.
    for (const bool isReadOnly : {true, false}) {
        SCOPED_TRACE(isReadOnly);
        disk.SetReadOnly(isReadOnly);
        db->CheckDiskUsage();
        db.RunRepairs();
        EXPECT_EQ(db.Read("Gate"), Numbers(0, 6));
    }
}

TEST_P(RealDisk, ThatBecomesReadOnlyWhileTheServerRunsIsReportedAndPlayed) {
    Start();
    db.Record("Gate", "a", 0, 3);
    {
        // No disk is mounted here. Instead, every change from the first on fails with the error of
        // a read-only file system, until the end of the scope.
        const CmFaultyFiles readOnly(1, CmFaultyFiles::SmFault::AllAfter, EROFS);
        EXPECT_THROW(db.Record("Gate", "a", 3, 4), CmError);
        db->Public_CheckBankAvailability();
        // The monitor opens the bank again although it cannot be written. From then on it can be
        // played, and a refused recording is no longer a reason to report it as lost.
        db->OpenMonitoredBanks(db.repairInfo);
        EXPECT_THAT(db.events.TakeIds(), Contains(SmEventId::BankNotWritable));
        EXPECT_EQ(db.Read("Gate"), Numbers(0, 3));
        EXPECT_THROW(db.Record("Gate", "a", 3, 4), CmError);
        db->Public_CheckBankAvailability();
        EXPECT_THAT(db.events.TakeIds(), Not(Contains(SmEventId::BankUnavailable))) << "It is open for reading now.";
    }
    // The faults have ended with the scope, so this check can find the bank writable again.
    db->CheckDiskUsage();
    db.RunRepairs();
    db.Record("Gate", "a", 3, 5);
    EXPECT_EQ(db.Read("Gate"), Numbers(0, 5));
}

TEST_P(RealDisk, ThatIsUnmountedForItsRepairRecordsAgain) {
    if (!IsInNamespace("-Urm")) return;
    CmDisk disk(db.GetPath("a"));
    Start();
    db.Record("Gate", "a", 0, 3);
    db.Stop();
    disk.SetReadOnly(true);
    Start();
    // Unplugging also drops the read-only flag, which belonged to that mount. The disk comes back
    // writable when ExpectLostAndFound plugs it in.
    disk.Unplug();
    ExpectLostAndFound(disk);
    db.Record("Gate", "a", 3, 5);
    EXPECT_EQ(db.Read("Gate"), Numbers(0, 5));
}

TEST_P(RealDisk, ThatIsMountedLateReplacesTheFolderBelow) {
    if (!IsInNamespace("-Urm")) return;
    CmDisk disk(db.GetPath("a"));
    Start();
    db.Record("Gate", "a", 0, 3);
    for (const bool isRecording : {true, false}) {
        SCOPED_TRACE(isRecording);
        db.Stop();
        // The server now starts with only the folder below the disk. In the first round it makes a
        // bank there, and in the second it finds that one again.
        disk.Unplug();
        db.events.Take();
        Start();
        const std::vector<CmDatabaseEvent> events = db.events.Take();
        EXPECT_EQ(std::any_of(events.begin(), events.end(),
                              [](const CmDatabaseEvent& event) {
                                  return event.GetSeverity() == SmSeverity::Warning &&
                                         event.GetMessage().find("has been created") != std::string::npos;
                              }),
                  isRecording)
            << "The second start finds the bank that the first one has made.";
        if (isRecording) {
            CmTestRecorder recorder(*db, "Gate", db.GetPath("a"));
            // These records go to the folder below and are hidden as soon as the disk is mounted
            // over it. They must not turn up among those of the disk.
            recorder.Write(10, 12);
            disk.Plug();
            EXPECT_THROW(recorder.Write(12, 13), CmError) << "Nobody would find the record.";
            db->Public_CheckBankAvailability();
        } else {
            disk.Plug();
            EXPECT_THROW(db->Public_DeleteTable("Gate", 1), CmError) << "That would hit the records of the disk.";
            db->CheckDiskUsage();
        }
        EXPECT_THAT(db.events.TakeIds(), Contains(SmEventId::BankUnavailable).Times(1));
        db->OpenMonitoredBanks(db.repairInfo);
        db.RunRepairs();
        // The first round finds 0 to 2 on the disk and adds 3, the second finds 0 to 3 and adds 4.
        // Records 10 and 11 stay hidden.
        EXPECT_EQ(db.Read("Gate"), Numbers(0, isRecording ? 3 : 4));
        db.Record("Gate", "a", isRecording ? 3 : 4, isRecording ? 4 : 5);
    }
    EXPECT_EQ(db.Read("Gate"), Numbers(0, 5));
}

TEST_P(RealDisk, ThatVanishesDuringAWriteReturnsWithAllRecords) {
    if (!IsInNamespace("-Urm")) return;
    CmDisk disk(db.GetPath("a"));
    db.configuration.tableSplit.maxTime = CmTimeSpan::FromSeconds(20);
    for (const std::uint64_t recordsInBlock : {5, 1000}) {
        const std::string name = "Gate" + std::to_string(recordsInBlock);
        // The 23 records of the first write are four full blocks of 5 and three records more, or
        // only a part of one block of 1000. So the disk vanishes with a block partly filled in
        // both rounds.
        db.configuration.diskUtilization.maxRecordsInBlockFile = recordsInBlock;
        Start();
        CmTestRecorder other(*db, "Other" + name, db.GetPath("b"));
        int next = 23;
        {
            CmTestRecorder recorder(*db, name, db.GetPath("a"));
            recorder.Write(0, next);
            disk.Unplug();
            while (next < 100 && Attempt([&] { recorder.Write(next, next + 1); })) ++next;
            // The recorder has to notice the loss before record 100. That number is also kept free
            // for the recording after the return.
            ASSERT_LT(next, 100);
        }
        EXPECT_THROW(db.Record(name, "a", 100, 101), CmError);
        // The recorder in the other bank was opened before the loss and has to work both during it
        // and after it.
        other.Write(0, 30);
        ExpectLostAndFound(disk);
        other.Write(30, 60);
        db.Record(name, "a", 100, 101);
        // Each record that was accepted must be there, also those written after the disk was
        // unplugged, because open files stay usable. next is the first one that was refused.
        EXPECT_EQ(db.Read(name), Numbers(0, next) + Numbers(100, 101));
        EXPECT_EQ(db.Read("Other" + name), Numbers(0, 60));
    }
}

TEST_P(RealDisk, ThatVanishesAtAnyStepOfACopyLosesNothing) {
    if (!IsInNamespace("-Urm")) return;
    // Each combination is repeated with the disk vanishing one progress report later, until a copy
    // ends with fewer reports than that. With four reports, steps 0 to 4 are checked and step 5
    // ends the loop.
    for (const std::string& options : {std::string(), ByRecord})
        for (const char* const bank : {"a", "b"})
            for (int step = 0, steps = 1; step < steps && !HasFailure(); ++step) {
                SCOPED_TRACE(testing::Message() << options << " bank " << bank << ", step " << step);
                db.Stop();
                // Each step begins with an empty folder. The database has to be stopped first,
                // because its own files are removed too.
                for (const auto& entry : fs::directory_iterator(db.folder.GetPath())) fs::remove_all(entry);
                CmDisk disk(db.GetPath(bank));
                Start();
                db.Record("Gate", "a", 0, 3);
                db.Record("Gate", "a", 3, 5);
                db.Configure("a", db.LinkTo("b", options));
                db->Public_TriggerArchivingOfBank(db.GetPath("b"));

                int reports = 0;
                // Step 0 stands for a disk that is gone before the copy begins. The counter below
                // starts at 1, so it cannot unplug the disk a second time.
                if (step == 0) disk.Unplug();
                db.RunTasks(CmTestProgress([&] {
                    if (++reports == step) disk.Unplug();
                    return true;
                }));
                // The copy was over before the disk could vanish, so there is nothing left to try.
                if (reports < step) break;
                ++steps;
                ExpectLostAndFound(disk);
                EXPECT_EQ(db.Read("Gate"), Numbers(0, 5));
                ExpectNoLeftovers(db, "b");
                // What was copied may appear in the other bank as archives only, not as a live
                // table.
                EXPECT_THAT(db->Public_ListTableNames(db.GetPath("b"), SmArchives::Exclude), IsEmpty());
            }
}

TEST_P(RealDisk, ThatVanishesDuringAnImportKeepsNothingOfIt) {
    if (!IsInNamespace("-Urm")) return;
    CmDisk disk(db.GetPath("b"));
    Start();
    db.Record("Gate", "a", 0, 3);
    db.Record("Door", "b", 0, 3);
    // The disk vanishes either before the first chunk is written or after the last one, just
    // before the commit.
    for (const bool beforeCommit : {false, true}) {
        db->Public_CloseTable(db->Public_CreateTable({"Copy", db.GetPath("b")}));
        const auto reader = db->Public_OpenTableDumpReader("Gate");
        const auto writer = db->Public_OpenTableDumpWriter("Copy");
        CmChunk chunk;
        // In the first round the loop ends after reading one chunk without writing it, and that
        // chunk is what the writer is given once the disk is gone. In the second round all chunks
        // are copied.
        while (db->Public_GetNextChunkOfTableDump(*reader, chunk) && beforeCommit)
            db->Public_PutNextChunkOfTableDump(*writer, chunk);
        db->Public_CloseTableDumpReader("Gate", reader.get());
        disk.Unplug();
        if (!beforeCommit) {
            EXPECT_THROW(db->Public_PutNextChunkOfTableDump(*writer, chunk), CmDumpWriterError);
        }
        EXPECT_THROW(db->Public_CloseTableDumpWriter("Copy", writer.get(), SmImport::Commit, {}), CmError);
        ExpectLostAndFound(disk);
        // The table was created on the disk before it vanished, so its folder has to be cleared
        // away after the return. The next round creates it again under the same name.
        EXPECT_FALSE(fs::exists(db.GetPath("b") + "/Copy"));
        EXPECT_EQ(db.Read("Door"), Numbers(0, 3));
    }
}

// The disk refuses every change from some moment on, and works again at the next disk check.
TEST(DiskThatFailsForAWhile, GetsItsCamerasBack) {
    const CmManualClock clock{SmSleeps::AdvanceTheClock};
    // Made before the database, so it is still there while the database is being closed.
    CmFaultyFiles files(CmFaultyFiles::Never, CmFaultyFiles::SmFault::AllAfter, EIO);
    CmTestDatabase db(SmCatalogue::None);
    db.Start({"a"});
    for (const bool isNew : {true, false})
        for (int failAt = 1, done = 0; !done; ++failAt) {
            SCOPED_TRACE(testing::Message() << (isNew ? "A new camera" : "A split") << ", change " << failAt);
            // A new name each time makes the fault hit the making of a table. With "Door", each
            // attempt goes on with a table that is there already, apart from the first.
            const std::string name = isNew ? "Gate " + std::to_string(failAt) : "Door";
            files.FailAt(failAt);
            (void)Attempt([&] { db.Record(name, "a", failAt * 10, failAt * 10 + 1); });
            // The fault moves on by one change per round. If it has not struck, the recording
            // needed fewer changes than failAt, so every change has had its turn.
            done = !files.HasStruck();
            files.FailAt(CmFaultyFiles::Never);
            db->CheckDiskUsage();
            // One disk check has to be enough. With failAt at 3, the attempt uses record 30 and
            // this one 35, so the times go on rising.
            ASSERT_NO_THROW(db.Record(name, "a", failAt * 10 + 5, failAt * 10 + 6));
        }
}

// The recorder goes on in another bank before the next disk check.
TEST(DiskThatFailsForAWhile, KeepsNoCameraFromItsEncryption) {
    const CmManualClock clock{SmSleeps::AdvanceTheClock};
    CmFaultyFiles files(CmFaultyFiles::Never, CmFaultyFiles::SmFault::AllAfter, EIO);
    for (int failAt = 1, done = 0; !done; ++failAt) {
        SCOPED_TRACE(failAt);
        CmTestDatabase db(SmCatalogue::None);
        db.Start({"a", "b"});
        db.Record("Gate", "a", 0, 1);
        db->Public_EncryptTable("Gate", {"secret", encryption_algorithm_t::Aes, 0});
        // Recorded after the encryption was set, so the split below deals with a table that has
        // records from before and after it.
        db.Record("Gate", "a", 1, 2);
        files.FailAt(failAt);
        (void)Attempt([&] { db.Split("Gate"); });
        done = !files.HasStruck();
        files.FailAt(CmFaultyFiles::Never);
        (void)Attempt([&] { db.Record("Gate", "b", 5, 6); });
        // Whether or not the split or the recording in the other bank went through, the table must
        // still name its algorithm.
        ASSERT_EQ(db->Public_GetConfigurationOfTable("Gate").encryptionAlgorithm, encryption_algorithm_t::Aes);
    }
}

// Records into one bank until the server is killed.
void RecordUntilKilled(CmTestDatabase& db, const std::string& bank, int begin, int end) {
    // Held by a pointer, so it can be closed below while every change already fails. The disk
    // keeps just what had reached it before. The database is stopped on return, and the caller has
    // to start it again.
    auto recorder = std::make_unique<CmTestRecorder>(*db, "Gate", db.GetPath(bank));
    recorder->Write(begin, end);
    const CmFaultyFiles killed(1, CmFaultyFiles::SmFault::AllAfter);
    recorder.reset();
    db.Stop();
}

// The clock can be changed, because one of the tests moves the time of day forward between two
// banks.
struct DiskThatFailsForAMoment : testing::Test {
    CmManualClock clock{SmSleeps::AdvanceTheClock};
    CmSkippedSyncs skippedSyncs;
};

// One change fails while a bank is opened after a kill.
TEST_F(DiskThatFailsForAMoment, GivesBackAllRecordsWithoutAnotherStart) {
    for (int failAt = 1, done = 0; !done; ++failAt) {
        SCOPED_TRACE(failAt);
        CmTestDatabase db(SmCatalogue::None);
        db.Start({"a"});
        db.Record("Gate", "a", 0, 5);
        RecordUntilKilled(db, "a", 5, 10);
        // Started without a bank, so that opening it happens later, under the fault, and not
        // during the start.
        db.Start({});
        bool isAdded = false;
        {
            const CmFaultyFiles files(failAt, CmFaultyFiles::SmFault::Once, EIO);
            isAdded = Attempt([&] { db->Public_AddBank(db.Describe("a")); });
            // Asked while the faults are still in place, because the object is gone after the
            // scope.
            done = !files.HasStruck();
        }
        // A refused bank is added again, as a client would do. A bank that was accepted despite
        // the fault must recover by the disk check and repair alone.
        if (!isAdded) db->Public_AddBank(db.Describe("a"));
        db->CheckDiskUsage();
        db.RunRepairs();
        // Records 0 to 4 come from a recorder that was closed properly, and 5 to 9 from the one
        // that was killed.
        ASSERT_EQ(db.Read("Gate"), Numbers(0, 10));
    }
}

// One change fails while an event is committed. The client repeats what is refused.
TEST_F(DiskThatFailsForAMoment, LosesNothingThatFollowsAnEvent) {
    for (const std::string mode : {"disk", "memory"})
        for (int failAt = 1, done = 0; !done; ++failAt) {
            SCOPED_TRACE(mode + std::to_string(failAt));
            CmTestDatabase db(SmCatalogue::None);
            db.Start({"a"});
            db.ConfigureTable("Gate", "<prebuffer_mode>" + mode + "</prebuffer_mode>");
            // Optional, so that a recorder which is refused can be replaced by a new one on the
            // same table.
            std::optional<CmTestRecorder> recorder(std::in_place, *db, "Gate", db.GetPath("a"));
            const auto commit = [&] {
                return Attempt([&] { db->Public_CommitRecordsOfTable(recorder->GetTable(), TimeOfRecord(0)); });
            };
            // Records 0 to 4 are written while buffering is on. The commit then asks for
            // everything from record 0 on, and is repeated whether or not the first one failed.
            db->Public_BeginBufferingRecordsOfTable(recorder->GetTable());
            recorder->Write(0, 5);
            {
                const CmFaultyFiles files(failAt, CmFaultyFiles::SmFault::Once, EIO);
                (void)commit();
                done = !files.HasStruck();
            }
            (void)commit();
            if (!Attempt([&] { recorder->Write(5, 6); })) {
                // The old recorder lets go of the table before the new one opens it.
                recorder.reset();
                recorder.emplace(*db, "Gate", db.GetPath("a"));
                recorder->Write(5, 6);
            }
            // Only the record after the event is checked, so the test does not say what becomes of
            // the buffered ones if the commit fails.
            ASSERT_THAT(db.Read("Gate"), Contains(5));
        }
}

// From some moment on, the disk cannot be read while the table is repaired.
TEST_F(DiskThatFailsForAMoment, LosesNoRecordToARepair) {
    struct SmMoment : CmForwardingFiles {
        explicit SmMoment(int failAt) : begin(failAt) {}
        ssize_t ReadAt(int file, void* buffer, std::size_t count, std::uint64_t offset) override {
            // With begin at 3, the first two reads go through, and the third and all later ones
            // fail.
            if (++reads < begin) return mNext.ReadAt(file, buffer, count, offset);
            errno = EIO;
            return -1;
        }
        const int begin;
        int reads = 0;
    };
    for (int failAt = 1, done = 0; !done; ++failAt) {
        SCOPED_TRACE(failAt);
        CmTestDatabase db(SmCatalogue::None);
        db.Start({"a"});
        RecordUntilKilled(db, "a", 0, 10);
        db.Start({});
        db->Public_AddBank(db.Describe("a"));
        {
            const SmMoment moment(failAt);
            db.RunRepairs();
            // Fewer reads than failAt mean that none has failed, so the repair has been tried with
            // a failure at each of its reads.
            done = moment.reads < failAt;
        }
        // The first repair may have been cut short, but it must not have thrown away what it could
        // not read. The second one can read everything and has to find all ten records.
        db.RunRepairs();
        ASSERT_EQ(db.Read("Gate"), Numbers(0, 10));
    }
}

// One change fails while a folder gets another name, because a table of another bank has the same one.
TEST_F(DiskThatFailsForAMoment, KeepsNoFolderFromItsNewName) {
    for (const bool isKilled : {false, true})
        for (int failAt = 1, done = 0; !done; ++failAt) {
            SCOPED_TRACE(testing::Message() << (isKilled ? "Killed, change " : "Change ") << failAt);
            CmTestDatabase db(SmCatalogue::None);
            // Each bank is started alone, so each gets a table "Gate" without knowing of the other
            // one. The first holds records 0 to 4, the second 5 to 9.
            for (const auto& [bank, begin] : {std::pair("a", 0), {"b", 5}}) {
                db.Start({bank});
                isKilled ? RecordUntilKilled(db, bank, begin, begin + 5) : db.Record("Gate", bank, begin, begin + 5);
                clock.SetWallTime(NmTimeStamp::CmTimeStamp(NmTimeStamp::SmStampKind::Now) + CmTimeSpan::FromSeconds(1));
            }
            db.Start({});
            const auto add = [&](const char* bank) {
                SmBankInfo info = db.Describe(bank);
                info.fromDocument = true;
                return Attempt([&] { db->Public_AddBank(info); });
            };
            ASSERT_TRUE(add("a"));
            // After a kill, the second bank is added before the fault, so that the fault can hit
            // the repairs. Otherwise it is added under the fault, which can then hit the adding
            // itself.
            bool isAdded = isKilled && add("b");
            {
                const CmFaultyFiles files(failAt, CmFaultyFiles::SmFault::Once, EIO);
                isAdded = isAdded || add("b");
                db.RunRepairs();
                done = !files.HasStruck();
            }
            ASSERT_TRUE(isAdded || add("b"));
            // Two rounds of check and repair must be enough to bring both tables together under
            // the one name, without another start.
            for (int check = 0; check != 2; ++check) {
                db->CheckDiskUsage();
                db.RunRepairs();
            }
            ASSERT_EQ(db.Read("Gate"), Numbers(0, 10));
        }
}

TEST(Player, DoesNotKeepARecorderFromCompletingItsTable) {
    CmTestDatabase db(SmCatalogue::None);
    db.Start({"a"});
    const CmTablePtr table = db->Public_CreateTable({"Gate", db.GetPath("a")});
    // The cursor is opened before there is any record and stays open while another recorder opens,
    // fills and closes the table.
    const auto cursor = db->Public_OpenArchiveTableReadCursor(*table);
    db.Record("Gate", "a", 0, 3);
    db->Public_CloseTableReadCursor(*table, cursor);
    db->Public_CloseTable(table);
    EXPECT_EQ(db.Read("Gate"), Numbers(0, 3));
}

// The recordings are on another disk.
TEST(CatalogueDisk, ThatFailsStopsNoCamera) {
    if (!IsInNamespace("-Urm")) return;
    const CmManualClock clock{SmSleeps::AdvanceTheClock};
    enum class SmFailure { Full, ReadOnly, Damaged, DamagedAndReadOnly };
    for (const SmFailure failure :
         {SmFailure::Full, SmFailure::ReadOnly, SmFailure::Damaged, SmFailure::DamagedAndReadOnly}) {
        SCOPED_TRACE(static_cast<int>(failure));
        const bool isDamaged = failure == SmFailure::Damaged || failure == SmFailure::DamagedAndReadOnly;
        const bool isReadOnly = failure == SmFailure::ReadOnly || failure == SmFailure::DamagedAndReadOnly;
        CmTestDatabase db(SmCatalogue::SQLite);
        const std::string catalogue = db.folder / "catalogue";
        CmDisk disk(catalogue);
        db.Start({"a"});
        db.Record("Gate", "a", 0, 5);
        if (failure == SmFailure::Full) disk.Fill();
        // Damaged before the disk becomes read-only, because it could not be written afterwards.
        // Text like this is not an SQLite database.
        if (isDamaged) WriteText(catalogue + "/a.sqlite3", std::string(20000, 'x'));
        if (isReadOnly) disk.SetReadOnly(true);

        db.Record("Gate", "a", 5, 10);
        db.Split("Gate");
        db.Record("Door", "a", 0, 5);
        // A new recording, a split and a new table all meet the failure, but it is reported just
        // once.
        EXPECT_THAT(db.events.TakeIds(), Contains(SmEventId::CatalogueNotInUse).Times(1));
        for (int written = 10; written != 20; written += 5) {
            db.Start({"a"});
            db.Record("Gate", "a", written, written + 5);
            db.Stop();
            // With neither the cache file nor the catalogue to rely on, the next start has to find
            // the tables in the bank itself. The file is removed after the stop, when the server
            // no longer uses it.
            fs::remove(db.GetPath("a") + "/" + CacheFileName);
        }
        if (isReadOnly) disk.SetReadOnly(false);
        // Only a full disk has this file. Removing one that does not exist is no error, so the
        // other cases pass through here unharmed.
        fs::remove(catalogue + "/filler");
        db.events.Take();
        db.Start({"a"});
        // The four portions are 0 to 4 before the failure, 5 to 9 during it, and 10 to 14 and 15
        // to 19 after two starts without the catalogue. A damaged file has not been removed by the
        // test.
        EXPECT_EQ(db.Read("Gate"), Numbers(0, 20));
        EXPECT_EQ(db.Read("Door"), Numbers(0, 5));
        EXPECT_THAT(db.events.TakeIds(), Not(Contains(SmEventId::CatalogueNotInUse)));
    }
}

// --- Real workers ---

class RealWorkers : public testing::TestWithParam<SmCatalogue> {
protected:
    static constexpr CmTimeSpan Interval = CmTimeSpan::FromTicks(200'000);  // 20 ms

    std::string Query(const std::string& document, const std::string& xpath) {
        WriteText(db.folder / "info.xml", document);
        // normalize-space turns the result into a single line of text, and xmllint ends it with a
        // line break. That is why the expected answers end with one.
        return CmProgram({"xmllint", "--xpath", "normalize-space(" + xpath + ")", db.folder / "info.xml"}).ReadAll();
    }

    const CmSkippedSyncs mSkippedSyncs{};
    CmTestDatabase db{GetParam()};
};
INSTANTIATE_TEST_SUITE_P(, RealWorkers, Catalogues, NameCatalogue);

TEST_P(RealWorkers, ReportTheirProgressAsXml) {
    // The gate stops a worker at its first look into the table's folder.
    struct SmGate : CmForwardingFiles {
        int Open(int folder, const char* path, int flags, mode_t mode) override {
            // The test's own thread passes, or it would block itself when it reads the table.
            // Others wait until the gate is opened.
            if (std::this_thread::get_id() != test && std::string_view(path).find("Gate_") != std::string_view::npos)
                closed.wait(true);
            return mNext.Open(folder, path, flags, mode);
        }
        void Release() {
            // The value is changed before the waiting threads are woken, because they look at it
            // again and would otherwise go on waiting.
            closed = false;
            closed.notify_all();
        }
        const std::thread::id test = std::this_thread::get_id();
        std::atomic<bool> closed = true;
    } gate;
    db.Start({"a"});
    db.Record("Gate", "a", 0, 3);
    db.Stop();
    // Without the cache and the catalogue, and with a repair file in the table's folder, the next
    // start has a repair to do, which then stops at the gate.
    fs::remove(db.GetPath("a") + "/" + CacheFileName);
    fs::remove_all(db.folder / "catalogue");
    WriteText(db.GetPath("a") + "/Gate/" + RepairFileName, "Gate");

    CmTestWorkers workers(db, {"a", "b"}, Interval);
    // The worker is held at the gate, so a repair is reported as running with a progress of 0.
    // After the release, the whole report shrinks to a 0.
    EXPECT_EQ(Query(db->Public_GetRepairInfo(), "concat(/repair_info/is_repairing, ' ', //progress)"), "1 0\n");
    gate.Release();
    ASSERT_TRUE(Eventually([&] { return Query(db->Public_GetRepairInfo(), "/repair_info") == "0\n"; }));

    db->Public_SetStickers({});
    db.Configure("a", db.LinkTo("b"));
    // Closed again before the copy is triggered, so the worker cannot get past it before the
    // progress is read.
    gate.closed = true;
    db->Public_TriggerArchivingOfBank(db.GetPath("b"));
    EXPECT_EQ(Query(db->Public_GetArchiveInfo(), "/archive_info/*[low_priority/progress = 0]/destination_bank"),
              db.GetPath("b") + " b\n");
    gate.Release();
    // The job leaves the list when it is done, so an empty list means that the copy can be
    // checked.
    ASSERT_TRUE(Eventually([&] { return Query(db->Public_GetArchiveInfo(), "count(/archive_info/*)") == "0\n"; }));
    EXPECT_TRUE(db->Public_BankHasData(db.GetPath("b")));
    EXPECT_EQ(db.Read("Gate"), Numbers(0, 3));
}

// A disk whose calls do not return, such as that of a dead file server. The system still knows its free space.
class CmSilentDisk : public CmForwardingFiles {
public:
    explicit CmSilentDisk(std::string folder) : mFolder(std::move(folder)) {}
    // The disk answers again at the end of the scope.
    class CmScopedSilence {
    public:
        explicit CmScopedSilence(CmSilentDisk& disk) : mDisk(disk) { mDisk.mSilent = true; }
        ~CmScopedSilence() {
            // The flag is cleared before the waiting calls are woken, because each of them checks
            // it again.
            mDisk.mSilent = false;
            mDisk.mSilent.notify_all();
        }

    private:
        CmSilentDisk& mDisk;
    };
    // The number of calls that hang right now. Tests wait for it to be sure that their threads
    // have reached the disk.
    int GetWaiting() const { return mWaiting; }

    int Open(int folder, const char* path, int flags, mode_t mode) override {
        Await(path);
        return mNext.Open(folder, path, flags, mode);
    }
    ssize_t ReadAt(int file, void* buffer, std::size_t count, std::uint64_t offset) override {
        Await(file);
        return mNext.ReadAt(file, buffer, count, offset);
    }
    ssize_t Write(int file, const void* data, std::size_t count) override {
        Await(file);
        return mNext.Write(file, data, count);
    }
    ssize_t WriteAt(int file, std::span<const iovec> pieces, std::uint64_t offset) override {
        Await(file);
        return mNext.WriteAt(file, pieces, offset);
    }
    int Rename(const char* source, const char* target, unsigned flags) override {
        // Only the source decides, so a rename into the silent folder from elsewhere goes through.
        Await(source);
        return mNext.Rename(source, target, flags);
    }

private:
    void Await(int file) {
        // A descriptor has no path of its own, so it is looked up in /proc. This is skipped while
        // the disk answers, when it would only cost time.
        if (mSilent) Await(fs::read_symlink("/proc/self/fd/" + std::to_string(file)).string());
    }
    void Await(const std::string& path) {
        // The folder is compared as the beginning of the path, so it can also name a single file,
        // and then only that file is silent.
        if (!mSilent || !path.starts_with(mFolder)) return;
        ++mWaiting;
        mSilent.wait(true);
        --mWaiting;
    }

    const std::string mFolder;
    std::atomic<bool> mSilent = false;
    std::atomic<int> mWaiting = 0;
};

TEST_P(RealWorkers, AndADiskThatDoesNotAnswerHoldsUpNoOther) {
    const std::string monitored = "<monitor_live_table_for_old_data>true</monitor_live_table_for_old_data>";
    CmSilentDisk disk(db.GetPath("silent"));
    db.configuration.tableSplit.checkInterval = CmTimeSpan::FromTicks(1);
    db.configuration.tableSplit.maxTime = CmTimeSpan::FromMinutes(60);
    CmTestWorkers workers(db, {"silent", "alive"}, Interval);
    db->Public_SetStickers({});
    for (const char* const name : {"Gate", "Door"}) db.ConfigureTable(name, monitored);
    std::optional<CmTestRecorder> gate(std::in_place, *db, "Gate", db.GetPath("silent"));
    gate->Write(0, 5);
    for (const char* const name : {"Old", "Yard"}) db.Record(name, "silent", 0, 5);

    // Declared outside the silence: the destructor of such a future waits for its thread, which
    // cannot end while the disk is silent.
    std::future<void> settings, merger, mover, writer, creator;
    {
        const CmSilentDisk::CmScopedSilence silence(disk);
        settings = std::async(std::launch::async, [&] { db.Configure("silent", "<max_minutes>0</max_minutes>"); });
        merger = std::async(std::launch::async, [&] { db->Public_MakeTableArchiveOfOtherTable("Old", "Merged"); });
        mover = std::async(std::launch::async,
                           [&] { db->Public_MoveTableToOtherBank("Yard", db.GetPath("alive"), {}, SmSignTable::No); });
        // Three threads have to hang before the recorders join them, so that these meet a disk
        // that is already holding up other work.
        EXPECT_TRUE(Eventually([&] { return disk.GetWaiting() >= 3; }));
        writer = std::async(std::launch::async, [&] { gate->Write(5, 10); });
        creator = std::async(std::launch::async, [&] { db.Record("New", "silent", 0, 5); });
        // One more waiting call is enough, since a thread can also be held up behind another one
        // without reaching the disk itself.
        EXPECT_TRUE(Eventually([&] { return disk.GetWaiting() >= 4; }));
        db.Configure("alive", "<max_minutes>1</max_minutes>");
        // Every bank has to store the stickers. The table is split, because it was recorded long ago, and its archive
        // is deleted.
        for (int round = 0; round < 3; ++round) {
            // The sticker covers none of the records made here, so it has to be stored but does
            // not keep the table from being deleted.
            db->Public_CreateSticker("Door", {std::to_string(round), TimeOfRecord(50), TimeOfRecord(51)});
            db.Record("Door", "alive", round, round + 1);
            const CmTablePtr door = db->Public_OpenTable("Door");
            // Ninety minutes are more than the 60 after which a table is split and the one minute
            // that the bank keeps its archives.
            const std::int64_t recorded = GoBack(CmTimeSpan::FromMinutes(90)).GetAsMilliseconds();
            db->Public_SetMetaDataOfTable(*door, RecordingPlaceKey, std::to_string(recorded));
            db->Public_CloseTable(door);
            // "Door" becomes empty only if the workers split and delete it while the other disk is
            // still silent.
            EXPECT_TRUE(Eventually([&] { return db.Read("Door").empty(); }));
        }
    }
    // The disk answers again, so each thread can finish. What one of them has thrown is thrown
    // again here.
    for (std::future<void>* const each : {&settings, &merger, &mover, &writer, &creator}) each->get();
    gate.reset();
    EXPECT_EQ(db.archiveMap.GetArchivesOfTable("Merged").size(), 1u);
    EXPECT_EQ(db.Read("Gate"), Numbers(0, 10));
    EXPECT_EQ(db.Read("New"), Numbers(0, 5));
    EXPECT_EQ(db.Read("Yard"), Numbers(0, 5));
}

TEST_P(RealWorkers, AndAStartGoesOnWithoutABankWhoseDiskDoesNotAnswer) {
    const std::vector<std::string> paths = {db.GetPath("silent"), db.GetPath("alive")};
    const auto hasBanks = [&](std::ptrdiff_t count) {
        // Returns a condition for Eventually. The count is captured by value, because the
        // parameter is gone when the condition is called.
        return [&, count] {  // On a busy machine, the other bank can be late too.
            const auto banks = db->Public_ListBankStatus();
            return std::count_if(banks.begin(), banks.end(), [](const auto& bank) { return bank.available; }) == count;
        };
    };
    db.Start({"silent", "alive"});
    db.Record("Gate", "silent", 0, 5);
    int recorded = 0;
    // Each round silences another path of the same bank, so that the thread which opens it gets
    // stuck at another point.
    for (const std::string file : {"", "/config.xml", "/cache.xml"}) {
        SCOPED_TRACE(file);
        db.Start({});
        CmSilentDisk disk(db.GetPath("silent") + file);
        db.events.Take();
        {
            const CmSilentDisk::CmScopedSilence silence(disk);
            // The call comes back without the silent bank, and the rest of the scope shows that
            // the other one records and plays meanwhile.
            db->AddConfiguredBanks(paths, std::chrono::milliseconds(50));
            ASSERT_TRUE(Eventually(hasBanks(1)));
            db.Record("Door", "alive", recorded, recorded + 1);
            // The count goes up here, after the record was written: the first round writes record
            // 0 and expects Numbers(0, 1).
            EXPECT_EQ(db.Read("Door"), Numbers(0, ++recorded));
            EXPECT_TRUE(Eventually([&] { return disk.GetWaiting() >= 1; }));
            EXPECT_THAT(db.events.TakeIds(), Contains(SmEventId::BankUnavailable));
        }
        // Once the disk answers, the bank has to come by itself, without being added again.
        ASSERT_TRUE(Eventually(hasBanks(2)));
        EXPECT_TRUE(Eventually([&] { return db->Public_TableExists("Gate", SmArchives::Exclude); }));
        EXPECT_EQ(db.Read("Gate"), Numbers(0, 5));
        db.Stop();  // The thread that has opened the bank may still use the disk.
    }

    // If the disk is unmounted, no bank is made in its mount point.
    db.Start({});
    CmSilentDisk disk(paths.front());
    {
        const CmSilentDisk::CmScopedSilence silence(disk);
        db->AddConfiguredBanks(paths, std::chrono::milliseconds(50));
        // The bank is moved away while its opening still hangs, and an empty folder takes its
        // place. The thread meets that folder when the silence ends, and must leave it empty.
        fs::rename(paths.front(), db.GetPath("unmounted"));
        fs::create_directory(paths.front());
    }
    db.Stop();
    EXPECT_TRUE(fs::is_empty(paths.front()));
}

// The system's clock, but with a time of day that runs two hundred times as fast, so that recordings get old.
class CmFastDays {
public:
    CmFastDays() {
        static SmState* const state = new SmState;  // Never freed: threads may be inside it after the test's end.
        // The clock replaces the system's for the whole process until the destructor takes it out
        // again.
        NmThread::CmClock::Replace(state);
    }
    ~CmFastDays() { NmThread::CmClock::Replace(nullptr); }
    // A copy would end the fast time of day as soon as it was destroyed.
    CmFastDays(const CmFastDays&) = delete;
    CmFastDays& operator=(const CmFastDays&) = delete;

private:
    struct SmState final : NmThread::ImClock {
        // Only the time of day runs fast. Waits and sleeps keep their real length, so the workers'
        // intervals are not shortened.
        std::int64_t GetMonotonicTime() override { return NmThread::CmClock::GetSystemMonotonicTime(); }
        std::uint64_t GetWallTime() override {
            constexpr std::int64_t factor = 200, nanosecondsPerTick = 100;
            // One real second is 1,000,000,000 ns, times 200 and divided by 100: 2,000,000,000
            // ticks, or 200 seconds. A minute passes in 0.3 seconds.
            return begin + static_cast<std::uint64_t>((GetMonotonicTime() - start) * factor / nanosecondsPerTick);
        }
        void Sleep(std::chrono::nanoseconds duration) override { std::this_thread::sleep_for(duration); }
        void OnWaitBegun(std::int64_t) override {}
        void OnWaitEnded(std::int64_t) override {}

        const std::int64_t start = NmThread::CmClock::GetSystemMonotonicTime();
        const std::uint64_t begin = NmTimeStamp::CmTimeStamp(NmTimeStamp::SmStampKind::Now).GetTicks();
    };
};

// Every archive moves on after a minute, which takes less than a second. "Gate" passes from a through b to c, and stays
// there. "Door" is thinned on its way from d to e and deleted there, unless a sticker locks it. Clients remove and add
// e.
TEST_P(RealWorkers, AndClientsRunAtRandomWithoutLosingARecord) {
    constexpr int Rounds = 30, RecordsInRound = 12;
    const CmFastDays fastDays;
    // Seven seconds of the fast day are 35 real milliseconds, so tables are split many times
    // during the test.
    db.configuration.tableSplit.maxTime = db.configuration.tableSplit.periodicCheckInterval =
        CmTimeSpan::FromSeconds(7);
    const auto banks = {"a", "b", "c", "d", "e"};
    // Optional, so that the workers can be destroyed before the database is started again at the
    // end.
    std::optional<CmTestWorkers> workers(std::in_place, db, banks, Interval);
    const std::string age = "<max_minutes>1</max_minutes>";
    db.Configure("a", age + db.LinkTo("b"));
    db.Configure("b", age + db.LinkTo("c", ByRecord));
    db.Configure("d",
                 age + db.LinkTo("e", "<minimum_millisecs_between_records>2000</minimum_millisecs_between_records>"));
    db.Configure("e", age);
    db->Public_SetStickers({});

    std::optional<CmTestRecorder> gate(std::in_place, *db, "Gate", db.GetPath("a"));
    db.Record("Door", "d", 0, 0);
    std::atomic<int> written = 0;
    std::vector<int> locked;  // The records of "Door" that were there after their sticker had been created.
    const auto isAscending = [](const std::vector<int>& records) {
        // The search finds a pair whose first number is not smaller than its second, so 1, 2, 2
        // fails and 1, 3, 7 passes. Gaps are allowed, because "Door" is thinned and deleted.
        return std::adjacent_find(records.begin(), records.end(), std::greater_equal()) == records.end() &&
               (records.empty() || records.front() >= 0);
    };

    using CmRandom = std::minstd_rand;
    const std::function<void(int, CmRandom&)> clients[] = {
        [&](int, CmRandom& random) {
            // Now and then a new recorder takes over, so the table is also closed and opened
            // during the other clients' work.
            if (random() % 8 == 0) gate.emplace(*db, "Gate", db.GetPath("a"));
            for (int i = 0; i < RecordsInRound; ++i, ++written) gate->Write(written, written + 1);
        },
        [&](int round, CmRandom&) { db.Record("Door", "d", round * RecordsInRound, (round + 1) * RecordsInRound); },
        [&](int, CmRandom&) {
            const int atLeast = written;
            const std::vector<int> records = db.Read("Gate");
            EXPECT_EQ(records, Numbers(0, std::max(atLeast, static_cast<int>(records.size()))));
        },
        [&](int round, CmRandom& random) {
            // The sticker covers the first two records of this round or of one of the two before.
            // In round 5 with a draw of 1, these are 48 and 49. In early rounds it can lie before
            // the first record.
            const int begin = (round - static_cast<int>(random() % 3)) * RecordsInRound, end = begin + 2;
            const std::string id = std::to_string(round);
            db->Public_CreateSticker("Door", {id, TimeOfRecord(begin), TimeOfRecord(end)});
            // Read after the sticker was created, so the records seen in its range are locked from
            // then on. If the sticker stays, they are remembered and must still be there at the
            // end. Only this client writes to the list while the threads run.
            const std::vector<int> records = db.Read("Door");
            EXPECT_TRUE(isAscending(records)) << testing::PrintToString(records);
            if (random() % 2 == 0) return db->Public_DeleteSticker("Door", id);
            for (const int number : records)
                if (begin <= number && number < end) locked.push_back(number);
        },
        [&](int round, CmRandom& random) {
            const std::string name = random() % 2 == 0 ? "Gate" : "Door";
            if (random() % 2 == 0)
                db->Public_EncryptTable(name, {std::to_string(round % 3), encryption_algorithm_t::Aes, 0});
            else
                db->Public_SignTable(name, random() % 2 == 0 ? SmSignTable::Yes : SmSignTable::No);
        },
        [&](int, CmRandom&) {
            db->Public_GetDiskUsageOfTable("Gate");
            db->Public_ListFilesystemDiskUsage();
            db->Public_GetArchiveInfo();
            db->Public_TriggerArchivingOfBank(db.GetPath("c"));
        },
        [&](int, CmRandom& random) {
            if (random() % 4 == 0)
                Attempt([&] { db->Public_DeleteTable("Door", SmSelectTables::ArchivesInOtherBanks); });
        },
        [&](int, CmRandom& random) {
            if (random() % 3 != 0) return;
            db->Public_RemoveBank(db.GetPath("e"), SmBankFiles::Keep);
            db->Public_AddBank(db.Describe("e"));
        }};

    // The rounds keep the clients side by side however the machine schedules them.
    std::barrier nextRound(std::ssize(clients));
    std::vector<std::thread> threads;
    // With --gtest_random_seed=NUMBER, the clients choose otherwise.
    std::mt19937 seeds(static_cast<std::uint32_t>(GTEST_FLAG_GET(random_seed)));
    for (const auto& client : clients)
        threads.emplace_back([&, random = CmRandom(seeds())]() mutable {
            for (int round = 0; round < Rounds; ++round) {
                nextRound.arrive_and_wait();
                // Caught within the round, because the thread has to arrive at the barrier in each
                // later round. If it ended early, the others would wait for it forever.
                try {
                    client(round, random);
                } catch (const CmError& error) {
                    ADD_FAILURE() << error.GetDescription();
                }
            }
        });
    for (std::thread& thread : threads) thread.join();
    EXPECT_TRUE(Eventually([&] { return db->Public_BankHasData(db.GetPath("c")); }));

    // The stop finds work queued and running.
    gate->Write(written, written + 100);
    gate.reset();
    for (const char* const bank : {"b", "c"}) db->Public_TriggerArchivingOfBank(db.GetPath(bank));
    workers->Stop();
    // Checked after the workers have stopped and before the next start, which could otherwise tidy
    // up what they left behind.
    for (const char* const bank : banks) ExpectNoLeftovers(db, bank);
    for (const std::string& name : db->Public_ListTableNames({}, SmArchives::Include))
        db->Public_CloseTableDumpReader(name, db->Public_OpenTableDumpReader(name).get());  // Throws if it is reserved.
    workers.reset();

    db.Start(banks);
    // The 30 rounds of 12 records make 360, and the last 100 were written without being counted,
    // so 460 are expected.
    EXPECT_EQ(db.Read("Gate"), Numbers(0, written + 100));
    const std::vector<int> door = db.Read("Door");
    EXPECT_TRUE(isAscending(door));
    for (const int number : locked) EXPECT_THAT(door, Contains(number));
}

}  // namespace
