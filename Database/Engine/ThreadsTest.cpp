// Readers, writers and administrators at the same time.
#include <gmock/gmock.h>

#include <algorithm>
#include <atomic>
#include <filesystem>
#include <future>
#include <thread>
#include <vector>

#include "Database/Bank/BankFiles.h"
#include "Database/Engine/EngineForTests.h"
#include "Database/Formats/XmlCacheConfigHandler.h"

using namespace NmDatabase;
using namespace NmTesting;
using NmTimeStamp::CmTimeSpan;
using NmTimeStamp::CmTimeStamp;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::SizeIs;
namespace fs = std::filesystem;

namespace {

// The bank is registered in portions, so it can be removed before it is complete.
TEST(EngineWithManyArchives, AddsRemovesAndJudgesThemWhileOthersWork) {
    constexpr int archives = 1100;
    CmTestDatabase db(SmCatalogue::None);
    db.Start({"live", "archives"});
    db.Record("Gate", "live", 0, 10);
    db->Public_SetStickers({});
    const NmFile::CmDirectory bank(db.GetPath("archives"));
    // The bank is opened once and taken out again with its files kept, so its folder exists and
    // the cache file below is written while the bank is out of use.
    db.Configure("archives", "<max_size_in_mb>1</max_size_in_mb>");
    db->Public_RemoveBank(bank, SmBankFiles::Keep);
    int number = 0;
    // The callback fills in one table per call and returns false once all are named. Table 0 gets
    // the times 0 to 1000 and table 1 gets 1000 to 2000, so the archives adjoin without
    // overlapping.
    CmXmlCacheConfigHandler::WriteStorageBankCacheFile(bank.GetPath() + "/" + CacheFileName, [&](auto& table) {
        if (number == archives) return false;
        const std::uint64_t begin = static_cast<std::uint64_t>(number) * 1000;
        table = {.name = "Gate_LOCAL_" + std::to_string(number++), .size = 1000, .columns = {}, .configuration = {}};
        table.configuration.archiveSource = "Gate";
        table.columns.push_back({MediaColumnName, true, 1000, 0, 0, begin, begin + 1000, begin, begin + 1000});
        fs::create_directory(bank.GetPath() + "/" + table.name);
        return true;
    });

    const auto add = [&] { db->Public_AddBank(db.Describe("archives")); };
    std::atomic<bool> done = false;
    const auto others = std::async(std::launch::async, [&] {
        while (!done) {
            db->Public_CloseTable(db->Public_OpenTable("Gate"));
            db->CheckDiskUsage();
        }
    });
    for (int round = 0; round < 5; ++round) {
        // The remover acts as soon as it sees a second bank beside "live", which can be while
        // add() is still registering archives. The round waits for it, so the lists are checked
        // after the removal is over.
        const auto remover = std::async(std::launch::async, [&] {
            while (db->Public_ListBanks().size() < 2) std::this_thread::yield();
            db->Public_RemoveBank(bank, SmBankFiles::Keep);
        });
        add();
        remover.wait();
        EXPECT_THAT(db->Public_ListTableNames({}, SmArchives::Include), ElementsAre("Gate"));
        EXPECT_THAT(db.archiveMap.GetArchivesOfTable("Gate"), IsEmpty());
    }
    done = true;
    others.wait();
    add();
    EXPECT_THAT(db.archiveMap.GetArchivesOfTable("Gate"), SizeIs(archives));
    EXPECT_THAT(db->Public_ListTableNames({}, SmArchives::Include), SizeIs(archives + 1));
}

TEST_P(Engine, TimeRangesCoverWhatIsBeingSplit) {
    CmTestRecorder recorder(*db, "Gate", db.GetPath("a"));
    std::atomic<int> written = 0;
    const auto writer = std::async(std::launch::async, [&] {
        while (written < 50) {
            recorder.Write(written, written + 1);
            // Counted after the write and before the split, so the count does not run ahead of the
            // records and the reader can look at the table while it is being split.
            ++written;
            db.Split("Gate");
        }
    });
    while (written < 50 && !HasFailure()) {
        // Taken before the ranges are asked for, because the writer goes on meanwhile: the answers
        // may reach further, but not less far. With written at 7, records 0 to 6 exist, and each
        // range has to reach the time of record 7.
        const CmTimeStamp end = TimeOfRecord(written);
        CmDatabase::CmTimeSlices ranges[3], inner;
        const NmTimeStamp::CmTimeSlice all{TimeOfRecord(0), TimeOfRecord(100)};
        CmTable& table = recorder.GetTable();
        db->Public_GetTimeRangesOfColumn(table, MediaColumnName, SmRangeSource::Columns, ranges[0]);
        db->Public_GetTimeRangesOfColumnInTimeRange(table, MediaColumnName, SmRangeSource::Columns, all, ranges[1]);
        db->Public_GetTimeRangesOfColumnExt(table, MediaColumnName, ranges[2], inner);
        // An empty answer counts as ending at record 0, so it passes only if nothing had been
        // written when the end was taken.
        for (const auto& each : ranges) EXPECT_GE(each.empty() ? TimeOfRecord(0) : each.back().GetEnd(), end);
    }
    writer.wait();
}

TEST_P(Engine, AReaderSeesEachRecordOnceWhileEverythingElseGoesOn) {
    constexpr int count = 300;
    db.configuration.tableSplit.maxTime = CmTimeSpan::FromSeconds(20);
    Restart();
    db.Record("Gate", "a", 0, 0);
    std::atomic<int> written = 0;
    std::atomic<bool> writing = true;
    const auto repeat = [&](auto step) {
        // The step is copied, because the parameter is gone when repeat returns while the thread
        // still runs.
        return std::async(std::launch::async, [&writing, step] {
            // Eight rounds are run in any case, then more while the writer is busy, but no more
            // than 40.
            for (int round = 0; round < 8 || (writing && round < 40); ++round) step(round);
        });
    };
    std::future<void> others[] = {
        repeat([&](int) {
            // With 12 records written before the read, 14 in the answer must be exactly 0 to 13,
            // and 11 are too few. A gap or a repeated record fails in either case.
            const int atLeast = written;
            const std::vector<int> records = db.Read("Gate");
            EXPECT_EQ(records, Numbers(0, std::max(atLeast, static_cast<int>(records.size()))));
        }),
        repeat([&](int round) {
            db->Public_EncryptTable("Gate", {std::to_string(round), encryption_algorithm_t::Aes, 0});
            db->Public_SignTable("Gate", round % 2 == 0 ? SmSignTable::Yes : SmSignTable::No);
        }),
        repeat([&](int) {
            db->Public_CreateSticker("Gate", {"s", TimeOfRecord(0), TimeOfRecord(written)});
            db->Public_GetDiskUsageOfTable("Gate");
            db->Public_DeleteSticker("Gate", "s");
        }),
        repeat([&](int round) { Attempt([&] { db.Record("Door", "b", round * 3, round * 3 + 3); }); }),
        repeat([&](int) {
            // The step above records "Door" into the same bank at the same time, so a refusal is
            // allowed here.
            Attempt([&] { db->Public_DeleteTable("Door", SmSelectTables::ArchivesInSameBank); });
            db->Public_RemoveBank(db.GetPath("b"), SmBankFiles::Keep);
            db->Public_AddBank(db.Describe("b"));
        })};
    {
        CmTestRecorder recorder(*db, "Gate", db.GetPath("a"));
        for (; written < count; ++written) recorder.Write(written, written + 1);
    }
    writing = false;
    // Unlike wait, get throws again what a thread has thrown.
    for (std::future<void>& each : others) each.get();
    RestartWithoutCache();
    EXPECT_EQ(db.Read("Gate"), Numbers(0, count));
}

}  // namespace
