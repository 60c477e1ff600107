// Stickers, reservations, the table manager and the open-table cache.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <stdexcept>
#include <thread>

#include "Database/Errors/CodedErrors.h"
#include "Database/Table/TableForTests.h"
#include "Database/TableRegistry/OpenTableCache.h"
#include "Database/TableRegistry/TableManager.h"
#include "Database/TableRegistry/TableReservations.h"
#include "Database/TableRegistry/TableStickerHandler.h"
#include "Testing/Errors.h"
#include "Testing/FaultyFiles.h"
#include "Testing/ManualClock.h"

using namespace NmDatabase;
using namespace NmTesting;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

TEST(Stickers, MergeWhereTheyShareAnInstant) {
    TableStickerHandler stickers;
    stickers.SetStickers({{"d", At(1), At(5)}, {"c", At(5), At(9)}, {"b", At(10), At(10)}, {"a", At(3), At(4)}});
    EXPECT_THAT(stickers.GetMergedTimeSlices(), ElementsAre(Slice(1, 9), Slice(10, 10)));

    stickers.UpdateSticker({"B", At(9), At(12)});
    stickers.DeleteSticker("D");
    EXPECT_THAT(stickers.GetMergedTimeSlices(), ElementsAre(Slice(3, 4), Slice(5, 12)));
    stickers.SetStickers({});
    EXPECT_FALSE(stickers.HasStickers());
}

TEST(Stickers, AFailureChangesNothing) {
    TableStickerHandler stickers;
    stickers.CreateSticker({"a", At(1), At(2)});
    EXPECT_THROW(stickers.CreateSticker({"A", At(3), At(4)}), CmDatabaseError);
    EXPECT_THROW(stickers.UpdateSticker({"a", At(4), At(3)}), CmDatabaseError);
    EXPECT_THROW(stickers.UpdateSticker({"b", At(3), At(4)}), CmDatabaseError);
    EXPECT_THROW(stickers.DeleteSticker("b"), CmDatabaseError);
    EXPECT_THROW(stickers.GetStickerTimeSlice("b"), CmDatabaseError);
    EXPECT_THROW(stickers.SetStickers({{"b", At(3), At(4)}, {"B", At(5), At(6)}}), CmDatabaseError);
    EXPECT_THROW(stickers.SetStickers({{"b", At(3), At(4)}, {"c", At(6), At(5)}}), CmDatabaseError);
    EXPECT_THAT(stickers.GetMergedTimeSlices(), ElementsAre(Slice(1, 2)));
}

TEST(Reservations, AScopeReleasesOnlyWhatItHolds) {
    TableReservations names;
    TableReservationsScope(names, "kept").Dismiss();
    {
        TableReservationsScope scope(names, "Cam1");
        EXPECT_THROW(scope.ReserveTable("CAM1"), TableReservationError);
        EXPECT_FALSE(scope.TryReserveTable("KEPT"));
        EXPECT_THROW(scope.AddTable("free"), std::logic_error);
    }
    EXPECT_FALSE(names.IsTableReserved("Cam1"));
    EXPECT_TRUE(names.IsTableReserved("kept"));
    TableReservationsScope{names, "Kept", TableReservationsScope::SmAcquire::Adopt};
    EXPECT_FALSE(names.ReleaseTable("kept"));
}

TEST(Reservations, AWaitEndsWithTheReleaseOrTheStopTest) {
    CmManualClock clock;
    TableReservations names;
    names.ReserveTableNoWait("a");
    std::jthread waiter([&] { names.ReserveTable("a", SmWait::Yes); });
    clock.AwaitWaiters(1);
    EXPECT_THROW(names.ReserveTable("a", SmWait::Yes, [] { return true; }), TableReservationError);
    names.ReleaseTable("a");
    clock.AdvanceToNextDeadline();
    waiter.join();
    EXPECT_TRUE(names.IsTableReserved("a"));
}

class Registry : public testing::Test, public CmTestTables {
protected:
    std::shared_ptr<CmTable> Add(const std::string& name) {
        return manager.AddTable(name, Create(name, {MediaColumnName}));
    }

    CmSkippedSyncs skippedSyncs;
    NmThread::CmCriticalSection mainLock;
    CmTableManager manager{mainLock};
};

TEST_F(Registry, FindsAndListsTables) {
    const std::shared_ptr<CmTable> first = Add("b");
    Add("A_1")->SetArchiveSource("b");
    Add("a");
    EXPECT_EQ(manager.AddTable("B", Create("other", {})), first);
    EXPECT_THAT(manager.GetTableNamesInDirectory({}, SmArchives::Include), ElementsAre("a", "A_1", "b"));
    EXPECT_THAT(manager.GetTableNamesInDirectory(bank.GetPath(), SmArchives::Exclude), ElementsAre("a", "b"));
    EXPECT_FALSE(manager.HasTablesInDirectory(bank / "b"));
    EXPECT_FALSE(manager.TableExists("a_1", SmArchives::Exclude));
    EXPECT_EQ(manager.GetUniqueTableName("a"), "a_2");

    CmManualClock clock;
    clock.SetWallTime({2024, 3, 7, 9, 5, 2, 0, false});
    EXPECT_EQ(manager.GetUniqueLocalTableName("Entrance"), "Entrance_LOCAL_2024-03-07_09-05-02");

    EXPECT_EQ(manager.RemoveTable("B"), first);
    EXPECT_EQ(manager.RemoveTable("B"), nullptr);
    EXPECT_THAT(manager.RemoveTablesOfBank(nullptr), IsEmpty());
    EXPECT_EQ(manager.RemoveTablesOfBank(&*bank).size(), 2u);
    EXPECT_THAT(manager.GetAllTables(SmArchives::Include), IsEmpty());
}

TEST_F(Registry, OpensOnlyTablesThatAreNotBeingRewritten) {
    const std::shared_ptr<CmTable> table = Add("a");
    const auto codeOfOpening = [&](const char* name) {
        return CodeOf<CmTableError>([&] { CmTableLease(manager, name); });
    };
    EXPECT_TRUE(CmTableLease(manager, "A")->IsOpen());
    EXPECT_EQ(codeOfOpening("b"), CmTableError::DoesNotExist);
    table->SetArchivingState(SmArchivingState::Target);
    EXPECT_EQ(codeOfOpening("a"), CmTableError::Open);
    table->SetArchivingState(SmArchivingState::None);
    table->OpenDumpWriter();
    EXPECT_EQ(codeOfOpening("a"), CmTableError::BeingDumped);
    EXPECT_FALSE(table->IsOpen());
}

TEST_F(Registry, TheCacheEvictsTheIdleCursorThatWasLentLongestAgo) {
    std::vector<std::shared_ptr<CmTable>> tables;
    for (std::size_t i = 0; i <= CmOpenTableCache::Capacity; ++i) tables.push_back(Add("t" + std::to_string(i)));
    CmOpenTableCache cache(manager);
    std::vector<SmOpenTableCursor> lent;
    for (const auto& table : tables) lent.push_back(cache.GetCursor(table->GetName(), MediaColumnName));
    for (const SmOpenTableCursor& each : lent) cache.ReleaseCursor(each);
    EXPECT_FALSE(tables.back()->IsOpen()) << "there was no room for it";

    EXPECT_EQ(cache.GetCursor("T0", MediaColumnName).cursor, lent[0].cursor);
    cache.ReleaseCursor(lent[0]);
    cache.GetCursor(tables.back()->GetName(), MediaColumnName);
    EXPECT_TRUE(tables[0]->IsOpen());
    EXPECT_FALSE(tables[1]->IsOpen());

    tables[2]->Deactivate();
    manager.RemoveTable("t3");
    EXPECT_EQ(CodeOf<CmTableError>([&] { cache.GetCursor("t3", MediaColumnName); }), CmTableError::Open);
    EXPECT_THROW(cache.GetCursor("t1", MotionColumnName), CmTableColumnError);
    for (const int closed : {1, 2, 3}) EXPECT_FALSE(tables[closed]->IsOpen()) << closed;
    cache.CloseAll();
    for (const auto& table : tables) EXPECT_FALSE(table->IsOpen());
}

}  // namespace
