// A camera is deleted while one of its disks is away. Its recordings on the disk go when that returns.
#include <gmock/gmock.h>

#include <filesystem>

#include "Database/Engine/DatabaseForTests.h"
#include "Testing/FaultyFiles.h"
#include "Testing/ManualClock.h"

using namespace NmDatabase;
using namespace NmTesting;
using testing::IsEmpty;
namespace fs = std::filesystem;

namespace {

constexpr std::uint16_t Everything =
    SmSelectTables::Table | SmSelectTables::ArchivesInSameBank | SmSelectTables::ArchivesInOtherBanks;

class DeletedCameras : public testing::Test {
protected:
    void SetUp() override {
        mClock.SetWallTime(TimeOfRecord(100'000));
        db.Start({"a", "b"});
        db->Public_SetStickers({});
        db.Record("Gate", "b", 0, 3);
        db.Split("Gate");
        db.Record("Gate", "b", 3, 5);
        fs::rename(db.GetPath("b"), db.GetPath("unplugged"));
        db->Public_CheckBankAvailability();
        db.Record("Gate", "a", 5, 6);
    }
    void ExpectNothingAfterTheReturn() {
        fs::rename(db.GetPath("unplugged"), db.GetPath("b"));
        db->OpenMonitoredBanks(db.repairInfo);
        db->CheckDiskUsage();
        EXPECT_THAT(db->Public_ListTableNames({}, SmArchives::Include), IsEmpty());
    }

    const CmSkippedSyncs mSkippedSyncs{};
    CmManualClock mClock{SmSleeps::AdvanceTheClock};
    CmTestDatabase db{SmCatalogue::None};
};

TEST_F(DeletedCameras, DoNotReturnIfTheyHadBeenHandedOverTwiceBefore) {
    db.Record("Door", "a", 6, 7);
    db.Record("Yard", "a", 7, 8);
    db->Public_MakeTableArchiveOfOtherTable("Gate", "Door");
    db->Public_MakeTableArchiveOfOtherTable("Door", "Yard");
    db->Public_DeleteTable("Yard", Everything);
    ExpectNothingAfterTheReturn();
}

TEST_F(DeletedCameras, DoNotReturnIfTheClockWasBehindThen) {
    mClock.SetWallTime(TimeOfRecord(0));
    db->Public_DeleteTable("Gate", Everything);
    mClock.SetWallTime(TimeOfRecord(100'100));
    ExpectNothingAfterTheReturn();
}

TEST_F(DeletedCameras, AreNotForgottenBecauseOthersPlayTheirExports) {
    db->Public_DeleteTable("Gate", Everything);
    db->Public_AddBank(db.Describe("export"));
    db->Public_RemoveBank(db.GetPath("export"), SmBankFiles::Keep);
    const std::size_t runs = db.archiveMap.GetStickerSet().runs.size();
    for (int i = 0; i < 3; ++i) {
        SmBankInfo played = db.Describe("export");
        played.readOnly = true;
        db->Public_AddBank(played);
        db->Public_RemoveBank(db.GetPath("export"), SmBankFiles::Keep);
    }
    EXPECT_EQ(db.archiveMap.GetStickerSet().runs.size(), runs);
    ExpectNothingAfterTheReturn();
}

}  // namespace
