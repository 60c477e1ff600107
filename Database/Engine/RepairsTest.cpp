// What a damage or a kill costs, and how tables are repaired.
#include <fcntl.h>
#include <gmock/gmock.h>

#include <algorithm>
#include <cerrno>
#include <csignal>
#include <filesystem>
#include <functional>
#include <vector>

#include "Database/Bank/BankFiles.h"
#include "Database/Engine/EngineForTests.h"
#include "Testing/Errors.h"
#include "Testing/Eventually.h"
#include "Testing/FaultyFiles.h"
#include "Testing/ManualClock.h"

using namespace NmDatabase;
using namespace NmTesting;
using NmTimeStamp::CmTimeSpan;
using NmTimeStamp::CmTimeStamp;
using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;
namespace fs = std::filesystem;

namespace {

// The server was killed while it recorded Door.
TEST_P(Engine, TheCatalogueReplacesALostConfiguration) {
    if (GetParam() == SmCatalogue::None) return;
    db.Record("Gate", "a", 0, 3);
    db.Stop();
    ASSERT_TRUE(IsKilledAt(CmFaultyFiles::Never, [&] {
        Restart();
        CmTestRecorder recorder(*db, "Door", db.GetPath("a"));
        recorder.Write(0, 3);
        ::raise(SIGKILL);
    }));
    for (const char* const table : {"Gate", "Door"})
        for (const char* const file : {ConfigFileName, ConfigCopyFileName})
            EXPECT_TRUE(fs::remove(fs::path(db.GetPath("a")) / table / file)) << table << file;
    Restart();
    for (const char* const table : {"Gate", "Door"}) {
        ASSERT_TRUE(db->Public_TableExists(table, SmArchives::Exclude)) << table;
        EXPECT_EQ(db.Read(table), Numbers(0, 3)) << table;
    }
}

// The catalogue is from before the last change, and the disk refuses to read the settings for some time.
TEST_P(Engine, TheCatalogueDoesNotReplaceAnUnreadableConfiguration) {
    if (GetParam() == SmCatalogue::None) return;
    const std::string catalogue = db.folder / "catalogue", older = db.folder / "older";
    db.Record("Gate", "a", 0, 3);
    db.Stop();
    ASSERT_TRUE(IsKilledAt(CmFaultyFiles::Never, [&] {
        Restart();
        fs::copy(catalogue, older, fs::copy_options::recursive);
        db.ConfigureTable("Gate", "<description>new</description>");
        ::raise(SIGKILL);
    }));
    fs::copy(older, catalogue, fs::copy_options::recursive | fs::copy_options::overwrite_existing);
    {
        CmBadSectors disk;
        for (const char* const file : {ConfigFileName, ConfigCopyFileName})
            disk.Damage(db.GetPath("a") + "/Gate/" + file, 0, 4096);
        Restart();
    }
    db->CheckDiskUsage();
    EXPECT_EQ(db->Public_GetConfigurationOfTable("Gate").description, "new");
    EXPECT_EQ(db.Read("Gate"), Numbers(0, 3));
}

TEST_P(Engine, RepeatsARepairForWhichTheDiskHadNoRoom) {
    struct SmFullDisk : CmForwardingFiles {
        int Open(int folder, const char* path, int flags, mode_t mode) override {
            if ((flags & O_CREAT) == 0 || std::string_view(path).find("_REPAIR_") == std::string_view::npos)
                return mNext.Open(folder, path, flags, mode);
            errno = ENOSPC;
            return -1;
        }
    };
    const CmManualClock clock(SmSleeps::AdvanceTheClock);
    db.Record("Gate", "a", 0, 3);
    db.Stop();
    WriteText(db.GetPath("a") + "/Gate/" + RepairFileName, "Gate");
    fs::remove(db.GetPath("a") + "/" + CacheFileName);
    fs::remove_all(db.folder / "catalogue");
    {
        const SmFullDisk disk;
        Restart();
        db->CheckDiskUsage();
        db.RunRepairs();
    }
    for (int i = 0; i < 2; ++i) {
        db->CheckDiskUsage();
        db.RunRepairs();
    }
    EXPECT_EQ(FailureOf([&] { db.Record("Gate", "a", 3, 5); }), "no error");
    EXPECT_EQ(db.Read("Gate"), Numbers(0, 5));
}

// Somebody plays the camera on the second server. Another player opens it there when the first server has renamed its
// first folder or file, then the second, and so on.
TEST_P(Engine, IsFollowedByASecondServerThroughEachStepOfItsWork) {
    struct SmPlayer : CmForwardingFiles {
        SmPlayer(CmTestDatabase& database, int step) : server(database), left(step) {}
        int Rename(const char* source, const char* target, unsigned flags) override {
            const int result = mNext.Rename(source, target, flags);
            if (--left == 0) {
                Attempt([this] { server.Read("Gate"); });
                server->CheckDiskUsage();
            }
            return result;
        }
        CmTestDatabase& server;
        int left;
    };
    int end = 3;
    db.Record("Gate", "a", 0, end);
    CmTestDatabase second(SmCatalogue::None);
    second.Start({});
    for (const char* const name : {"a", "b"}) {
        SmBankInfo bank = db.Describe(name);
        bank.readOnly = true;
        second->Public_AddBank(bank);
    }
    std::string bank = "a";
    const auto move = [&] {
        bank = bank == "a" ? "b" : "a";
        db->Public_MoveTableToOtherBank("Gate", db.GetPath(bank), {}, SmSignTable::No);
    };
    const auto kill = [&] {
        db.Stop();
        ASSERT_TRUE(IsKilledAt(CmFaultyFiles::Never, [&] {
            Restart();
            CmTestRecorder recorder(*db, "Gate", db.GetPath(bank));
            recorder.Write(end, end + 3);
            ::raise(SIGKILL);
        }));
        end += 3;
    };
    const struct {
        const char* name;
        std::function<void()> prepare, change;
    } cases[] = {
        {"Split", [] {}, [&] { db.Split("Gate"); }}, {"Move", [] {}, move}, {"Repair", kill, [&] { Restart(); }}};
    for (const auto& each : cases)
        for (int step = 1, left = 0; left <= 0; ++step) {
            SCOPED_TRACE(each.name + std::to_string(step));
            const CmTablePtr played = second->Public_OpenTable("Gate");
            each.prepare();
            {
                const SmPlayer player(second, step);
                each.change();
                left = player.left;
            }
            db.Record("Gate", bank.c_str(), end, end + 3);
            end += 3;
            // On a busy machine, the bank can answer too late for a reader. What is really missing stays so.
            std::vector<int> read;
            EXPECT_TRUE(Eventually([&] {
                return Attempt([&] { read = second.Read("Gate"); }) && read == Numbers(0, end);
            })) << testing::PrintToString(read);
            second->Public_CloseTable(played);
        }
}

TEST_P(Engine, MovesADamagedTableAwayUnlessTheBankIsReadOnly) {
    db.Record("Gate", "a", 0, 2);
    db.Record("Gone", "a", 0, 2);
    db.Start({});
    const std::string path = db.GetPath("a");
    fs::remove_all(path + "/Gone");
    for (const char* const name : {"/Damaged", "/HalfDeleted"}) fs::create_directory(path + name);
    WriteText(path + "/Damaged/config.xml", "<tab");
    WriteText(path + "/HalfDeleted/temporary.txt", "");

    SmBankInfo readOnly = db.Describe("a");
    readOnly.readOnly = true;
    {
        const CmFaultyFiles files;
        db->Public_AddBank(readOnly);
        db->Public_SetStickers({});
        EXPECT_EQ(CodeOf<CmTableError>([&] { db->Public_DeleteTable("Gate", Everything); }), CmTableError::Delete);
        EXPECT_EQ(db.Read("Gate"), Numbers(0, 2));
    }
    EXPECT_TRUE(fs::exists(path + "/Damaged") && fs::exists(path + "/HalfDeleted"));

    Restart();
    EXPECT_THAT(db->Public_ListTableNames({}, SmArchives::Include), ElementsAre("Gate"));
    EXPECT_THAT(db.events.TakeIds(), Contains(SmEventId::UnrepairableTableMoved));
    EXPECT_FALSE(fs::exists(path + "/HalfDeleted"));
    EXPECT_TRUE(fs::exists(fs::directory_iterator(path + "_unrepairable_tables")->path() / "Damaged/config.xml"));
    db.Record("Gone", "a", 0, 1);
}

// Damages each file of a bank with a live table and an archive in turn. Three records fill a block file.
TEST_P(Engine, ADamageCostsOnlyTheRecordsThatItHits) {
    db.configuration.diskUtilization.maxRecordsInBlockFile = 3;
    const struct {
        const char* name;
        std::size_t lostRecords;  // At most.
        std::function<void(const std::string& path, std::size_t offset, CmBadSectors& disk)> apply;
    } damages[] = {
        {"FlippedBit", 1,
         [](const std::string& path, std::size_t offset, CmBadSectors&) {
             std::string bytes = ReadText(path);
             bytes[offset] = static_cast<char>(bytes[offset] ^ 4);
             WriteText(path, bytes);
         }},
        {"Zeros", 2,
         [](const std::string& path, std::size_t offset, CmBadSectors&) {
             std::string bytes = ReadText(path);
             std::fill_n(bytes.begin() + std::ptrdiff_t(offset), std::min<std::size_t>(50, bytes.size() - offset), 0);
             WriteText(path, bytes);
         }},
        {"ReadError", 2,
         [](const std::string& path, std::size_t offset, CmBadSectors& disk) { disk.Damage(path, offset, 50); }},
        {"Cut", 3, [](const std::string& path, std::size_t offset, CmBadSectors&) { fs::resize_file(path, offset); }}};

    for (const char* const protection : {"plain", "encrypted", "signed"}) {
        Restart();
        if (db->Public_TableExists("Gate", SmArchives::Include)) db->Public_DeleteTable("Gate", Everything);
        db.Record("Gate", "a", 0, 0);
        if (protection[0] == 'e') db->Public_EncryptTable("Gate", {"secret", encryption_algorithm_t::Aes, 0});
        if (protection[0] == 's') db->Public_SignTable("Gate", SmSignTable::Yes);
        db.Record("Gate", "a", 0, 3);
        db.Split("Gate");
        db.Record("Gate", "a", 3, 9);
        db.Stop();
        const fs::path copy = db.GetPath("copy of " + std::string(protection));
        fs::copy(db.GetPath("a"), copy, fs::copy_options::recursive);
        for (const auto& entry : fs::recursive_directory_iterator(copy)) {
            const fs::path file = fs::relative(entry.path(), copy);
            if (!entry.is_regular_file()) continue;
            const bool isInColumn = std::distance(file.begin(), file.end()) == 3;
            for (const auto& damage : damages) {
                // A damaged password cannot be told from another one, and then the bank is not opened.
                if (file == ConfigFileName && &damage == damages) continue;
                SCOPED_TRACE(testing::Message()
                             << damage.name << " in " << file << " of a table that is " << protection);
                fs::remove_all(db.GetPath("a"));
                fs::copy(copy, db.GetPath("a"), fs::copy_options::recursive);
                // The settings are only read if there is no cache file.
                if (!isInColumn && file != CacheFileName) fs::remove(db.GetPath("a") + "/" + CacheFileName);
                CmBadSectors disk;
                damage.apply(fs::path(db.GetPath("a")) / file, entry.file_size() / 2, disk);

                const bool isMedia = file.parent_path().filename() == MediaColumnName;
                const std::size_t lost = isMedia && file.extension() == ".blk" ? damage.lostRecords : 0;
                std::size_t written = 9;
                const auto check = [&] {
                    const std::vector<int> found = ReadNumbers(*db, "Gate", SmUnreadableRecords::Skip);
                    ASSERT_GE(found.size() + lost, written) << testing::PrintToString(found);
                };
                Restart();
                check();
                db.Record("Gate", "a", 100, 103);
                written += 3;
                check();
                Restart();
                check();
            }
        }
    }
}

TEST_P(Engine, AChangedBitInTheCacheFileHidesNoRecording) {
    db.Record("Gate", "a", 0, 3);
    db.Split("Gate");
    db.Record("Gate", "a", 3, 5);
    const std::string cache = db.GetPath("a") + "/" + CacheFileName;
    for (const std::string before : {"<name>", "<archive_source>", "<begin_time>", "<size>", "<column>"}) {
        SCOPED_TRACE(before);
        db.Stop();
        std::string text = ReadText(cache);
        const std::size_t at = text.find(before);
        ASSERT_NE(at, std::string::npos);
        text[at + before.size()] ^= 1;
        WriteText(cache, text);
        db.events.Take();
        Restart();
        EXPECT_THAT(db.events.TakeIds(), Contains(SmEventId::ReadingCacheFileProblem));
        EXPECT_EQ(db.Read("Gate"), Numbers(0, 5));
    }
}

TEST_P(Engine, PlaysATableThatNeedsRepairInAReadOnlyBank) {
    db.Record("Door", "a", 0, 4);
    db.Stop();
    WriteText(db.GetPath("a") + "/Door/" + MotionColumnName + "/pindex.idx", "CLOS");
    ASSERT_TRUE(IsKilledAt(CmFaultyFiles::Never, [&] {
        db.Start({"a"});
        CmTestRecorder recorder(*db, "Gate", db.GetPath("a"));
        recorder.Write(0, 4);
        ::raise(SIGKILL);
    }));
    db.Start({});
    SmBankInfo readOnly = db.Describe("a");
    readOnly.readOnly = true;
    const std::uint64_t size = NmFile::CmDirectory(db.GetPath("a")).GetSize();
    db->Public_AddBank(readOnly);
    for (const char* const table : {"Gate", "Door"}) EXPECT_EQ(db.Read(table), Numbers(0, 4)) << table;
    EXPECT_THAT(db.events.TakeIds(), Not(Contains(SmEventId::RepairingTableSkipped)));
    EXPECT_EQ(NmFile::CmDirectory(db.GetPath("a")).GetSize(), size);
}

TEST_P(Engine, ARepairedTableKeepsTheTimeOfItsLastRecord) {
    db.Stop();
    ASSERT_TRUE(IsKilledAt(CmFaultyFiles::Never, [&] {
        db.Start({"a"});
        CmTestRecorder recorder(*db, "Gate", db.GetPath("a"));
        recorder.Write(0, 4);  // The camera's clock is years behind.
        ::raise(SIGKILL);
    }));
    const CmTimeStamp killed(NmTimeStamp::SmStampKind::Now);
    db.Start({"a"});
    db.RunRepairs();
    const CmTablePtr archive = db->Public_OpenTable(Archives().front());
    EXPECT_LE(archive->GetRecordingPlace(), killed);
    EXPECT_GT(archive->GetRecordingPlace(), killed - CmTimeSpan::FromMinutes(10));
    db->Public_CloseTable(archive);
}

TEST_P(Engine, ARepairThatDidNotRunIsFoundAgainAfterAnOrderlyStop) {
    db.Stop();
    ASSERT_TRUE(IsKilledAt(CmFaultyFiles::Never, [&] {
        db.Start({"a"});
        CmTestRecorder recorder(*db, "Gate", db.GetPath("a"));
        recorder.Write(0, 4);
        ::raise(SIGKILL);
    }));
    db.Start({});
    db->Public_AddBank(db.Describe("a"));
    EXPECT_THAT(db.Read("Gate"), IsEmpty());
    db.repairInfo.RequestStop();
    db.RunRepairs();
    db.repairInfo.ClearStopRequest();
    EXPECT_THAT(db.events.TakeIds(), Not(Contains(SmEventId::RepairingTableFailed)));

    Restart();
    EXPECT_EQ(db.Read("Gate"), Numbers(0, 4));
    EXPECT_THAT(db.events.TakeIds(), Contains(SmEventId::RepairingTableBegun).Times(1));
    std::string info = db->Public_GetRepairInfo();
    std::erase(info, '\0');
    EXPECT_THAT(info, HasSubstr("<repair_info><is_repairing>0</is_repairing></repair_info>"));
}

// Its records are in a folder that nobody can play yet.
TEST_P(Engine, ADeletionDuringARepairIsFinalUnlessStickersMayLockTheRecords) {
    const auto kill = [&] {
        db.Stop();
        ASSERT_TRUE(IsKilledAt(CmFaultyFiles::Never, [&] {
            db.Start({"a"});
            CmTestRecorder recorder(*db, "Gate", db.GetPath("a"));
            recorder.Write(0, 4);
            ::raise(SIGKILL);
        }));
        db.Start({});
        db->Public_AddBank(db.Describe("a"));
    };
    kill();
    EXPECT_TRUE(db->Public_TableHasData("Gate"));
    EXPECT_TRUE(db->Public_BankHasData(db.GetPath("a")));
    db->Public_SetStickers({{"Gate", {"case", TimeOfRecord(1), TimeOfRecord(2)}}});
    EXPECT_THAT(FailureOf([&] { db->Public_RemoveBank(db.GetPath("a"), SmBankFiles::Delete); }),
                HasSubstr("Gate_REPAIR"));
    EXPECT_THAT(FailureOf([&] { db->Public_DeleteTable("Gate", Everything); }), HasSubstr("A sticker locks records"));
    db.RunRepairs();
    EXPECT_EQ(db.Read("Gate"), Numbers(0, 4));

    db->Public_DeleteSticker("Gate", "case");
    db->Public_DeleteTable("Gate", Everything);
    kill();
    db->Public_SetStickers({});
    db->Public_CreateSticker("Gate", {"inherited", TimeOfRecord(1), TimeOfRecord(2)});
    db->Public_MakeTableArchiveOfOtherTable("Gate", "Door");
    EXPECT_THAT(FailureOf([&] { db->Public_RemoveBank(db.GetPath("a"), SmBankFiles::Delete); }),
                HasSubstr("Gate_REPAIR"));
    db->Public_DeleteSticker("Gate", "inherited");
    db.RunRepairs();
    db.Record("Door", "a", 4, 5);
    EXPECT_EQ(db.Read("Door"), Numbers(0, 5)) << "The recording follows its camera.";
    db->Public_DeleteTable("Door", Everything);

    kill();
    db->Public_SetStickers({});
    db->Public_DeleteTable("Gate", Everything);
    db.RunRepairs();
    RestartWithoutCache();
    EXPECT_THAT(db->Public_ListTableNames({}, SmArchives::Include), IsEmpty());
}

}  // namespace
