// What an administrator's slips and changes of names do.
#include <gmock/gmock.h>

#include "Database/Engine/DatabaseForTests.h"
#include "Testing/FaultyFiles.h"
#include "Testing/ManualClock.h"

using namespace NmDatabase;
using namespace NmTesting;
using testing::AllOf;
using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;

namespace {

class Administrator : public testing::Test {
protected:
    void Start() { db.Start({"a", "b", "c"}); }
    // An empty destination sends an empty link element, which takes the bank's link away.
    std::string Link(const std::string& from, const std::string& to) const {
        return "<bank><path>" + db.GetPath(from) + "</path>" +
               (to.empty() ? "<archive><link/></archive>" : db.LinkTo(to)) + "</bank>";
    }
    // Returns whether the request was accepted. Several banks can be joined in one request, which
    // is then judged as a whole.
    bool Configure(const std::string& children) {
        return Attempt(
            [&] { db->Public_ApplyConfiguration("<database>" + children + "</database>", SmMissingBank::KeepUpdate); });
    }
    // Returns the banks and cameras that the events since the last call call unknown.
    std::vector<std::string> TakeUnknownNames() {
        // An event names either a bank or a camera here, so joining both fields gives the one that
        // is set.
        std::vector<std::string> names;
        for (const CmDatabaseEvent& event : db.events.Take())
            if (event.GetId() == SmEventId::UnknownName)
                names.push_back(event.GetBankDirectory().GetPath() + event.GetTableName());
        return names;
    }
    // The recorder is a temporary that lives until the end of the statement, so the table is still
    // open when its encryption is read.
    encryption_algorithm_t GetEncryptionOfNextTable(const std::string& camera, const char* bank = "b") {
        return CmTestRecorder(*db, camera, db.GetPath(bank)).GetTable().GetEncryption().algorithm;
    }

    // Members are built in this order and destroyed in reverse, so the database lives entirely
    // under the manual clock.
    const CmSkippedSyncs mSkippedSyncs{};
    CmManualClock mClock{SmSleeps::AdvanceTheClock};
    CmTestDatabase db{SmCatalogue::None};
};

TEST_F(Administrator, CannotLinkABankBackToItself) {
    Start();
    EXPECT_FALSE(Configure(Link("a", "a")));
    EXPECT_FALSE(Configure(Link("a", "b") + Link("b", "a")));
    EXPECT_TRUE(Configure(Link("a", "b") + Link("b", "c")));
    // The links are now a to b and b to c, so this one would close the circle.
    EXPECT_FALSE(Configure(Link("c", "a")));
    EXPECT_FALSE(Configure(Link("new", "a") + Link("c", "new"))) << "A bank may be added later.";
    EXPECT_TRUE(Configure(Link("a", "c"))) << "Two banks may have the same destination.";

    // The roles of two banks can be exchanged in one request or in two.
    EXPECT_TRUE(Configure(Link("c", "b") + Link("b", "")));
    // With c still linked to b, the next request would make a circle. The old link has to go
    // first.
    EXPECT_TRUE(Configure(Link("c", "")));
    EXPECT_TRUE(Configure(Link("b", "c")));
}

// The link of a bank that is away is not known.
TEST_F(Administrator, IsToldOnceOfACircleOfLinksInStoredSettings) {
    Start();
    // Even an empty list counts as the client's stickers, and without it nothing would be
    // archived.
    db->Public_SetStickers({});
    const auto check = [&] {
        db->CheckDiskUsage();
        db.RunTasks();
        return db.events.TakeIds();
    };
    // Each of the two archives below holds 800,000 bytes, so one fits into the limit and both
    // together exceed it.
    db.Configure("a", "<max_size_in_mb>1</max_size_in_mb>");
    for (const int number : {0, 10}) {
        CmTestRecorder(*db, "Gate", db.GetPath("a")).Write(number, std::string(800'000, '.'));
        db.Split("Gate");
    }
    // The circle is built behind the check's back: b stores its link to a, leaves with its files,
    // a is linked to b meanwhile, and b returns with the stored link.
    EXPECT_TRUE(Configure(Link("b", "a")));
    db->Public_RemoveBank(db.GetPath("b"), SmBankFiles::Keep);
    EXPECT_TRUE(Configure(Link("a", "b")));
    db->Public_AddBank(db.Describe("b"));
    const auto isWarning = Contains(SmEventId::ArchiveDestinationUnavailable),
               isCopy = Contains(SmEventId::ArchivingForSizeLimit);
    // Bank a is over its limit, yet nothing is copied while the links form a circle.
    EXPECT_THAT(check(), AllOf(isWarning, Not(isCopy)));
    EXPECT_THAT(check(), AllOf(Not(isWarning), Not(isCopy)));
    EXPECT_TRUE(Configure(Link("b", "")));
    EXPECT_THAT(check(), AllOf(isWarning, isCopy)) << "The warning has ended.";
}

TEST_F(Administrator, CannotMoveATableToAWrongBankAndLoseTheLimits) {
    Start();
    db.Configure("a", "<max_minutes>10080</max_minutes>");
    for (const char* const destination : {"a", "misspelt"})
        EXPECT_THROW(db->Public_MoveAllTablesToOtherBank(db.GetPath("a"), db.GetPath(destination)), CmDatabaseError);
    // Moving lifts the limits of the source first, so a wrong destination must be refused before
    // that step.
    EXPECT_THAT(ReadText(db.GetPath("a") + "/config.xml"), HasSubstr("<max_minutes>10080<"));
}

TEST_F(Administrator, IsToldOfUnknownNames) {
    Start();
    db->Public_SetStickers({{"Gaet", {"old", TimeOfRecord(0), TimeOfRecord(9)}}});
    EXPECT_THAT(TakeUnknownNames(), ElementsAre("Gaet"));
    db.Record("Gate", "a", 0, 10);
    const std::string archive = db.Split("Gate");
    int id = 0;
    // Uses the name twice, for a sticker and for settings, so an unknown camera is reported two
    // times.
    const auto checkCamera = [&](const std::string& name) {
        db->Public_CreateSticker(name, {std::to_string(++id), TimeOfRecord(0), TimeOfRecord(1)});
        db.ConfigureTable(name, "<description>d</description>");
        return TakeUnknownNames();
    };
    // Names of cameras are matched without regard to case, but a trailing space makes another
    // name.
    EXPECT_THAT(checkCamera("GATE"), IsEmpty());
    EXPECT_THAT(checkCamera("Gate "), ElementsAre("Gate ", "Gate "));
    EXPECT_THAT(checkCamera(archive), ElementsAre(archive)) << "A sticker protects nothing there.";
    EXPECT_TRUE(Configure("<bank><path>/srv/liev</path></bank>"));
    EXPECT_THAT(TakeUnknownNames(), ElementsAre("/srv/liev"));
    EXPECT_TRUE(Configure(Link("a", "arhcive")));
    EXPECT_THAT(TakeUnknownNames(), ElementsAre(db.GetPath("arhcive")));
}

TEST_F(Administrator, RenamesAnEncryptedCameraThatStaysEncrypted) {
    constexpr auto Aes = encryption_algorithm_t::Aes, None = encryption_algorithm_t::Disabled;
    Start();
    db->Public_SetStickers({});
    // Writes half of the records before the encryption and half after it. With 5 these are 0 to 4
    // and 5 to 9. Then the camera becomes an archive of the new name.
    const auto rename = [&](const std::string& name, const std::string& newName, int records) {
        db.Record(name, "a", 0, records);
        db->Public_EncryptTable(name, {"secret", Aes, 0});
        db.Record(name, "a", records, 2 * records);
        db->Public_MakeTableArchiveOfOtherTable(name, newName);
    };
    rename("Gate", "Door", 5);
    EXPECT_EQ(GetEncryptionOfNextTable("Door"), Aes);

    // Yard has an unencrypted table before Hall's recordings are added to it.
    db.Record("Yard", "b", 0, 5);
    rename("Hall", "Yard", 5);
    EXPECT_EQ(GetEncryptionOfNextTable("Yard"), None) << "It has settings of its own.";
    db->Public_DeleteTable(
        "Yard", SmSelectTables::Table | SmSelectTables::ArchivesInSameBank | SmSelectTables::ArchivesInOtherBanks);
    EXPECT_EQ(GetEncryptionOfNextTable("Yard"), None) << "Somebody wanted a new one.";

    // Unlike in the helper, nothing is recorded between the encryption and the renaming.
    db.Record("Shed", "a", 0, 5);
    db->Public_EncryptTable("Shed", {"secret", Aes, 0});
    db->Public_MakeTableArchiveOfOtherTable("Shed", "Barn");
    EXPECT_EQ(db.Read("Barn"), Numbers(0, 5)) << "Nothing has been recorded there yet.";

    rename("Till", "Cash desk", 5);
    rename("Never recorded", "New", 0);
    // After a restart the encryption has to come from what was stored.
    Start();
    EXPECT_EQ(GetEncryptionOfNextTable("Cash desk"), Aes);
    EXPECT_EQ(GetEncryptionOfNextTable("New", "a"), Aes) << "No archive has its settings.";
}

}  // namespace
