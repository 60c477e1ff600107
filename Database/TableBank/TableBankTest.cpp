/*
 * Checks CmTableBank against real folders on the disk: time ranges, used space, marker files, the
 * configuration and operations on whole folders. The fixture sets up a temporary folder, a shared
 * bank state and a table "t" with two columns, and it receives the bank's events itself. Several
 * tests change files behind the table's back, reopen it and compare what it reports with the disk.
 * The tables of a test share one count of used space, so an error in one of them shows in the
 * bank's total.
 */
#include "Database/TableBank/TableBank.h"

#include <gmock/gmock.h>

#include <filesystem>

#include "Database/Bank/BankFiles.h"
#include "Testing/FaultyFiles.h"
#include "Testing/TemporaryFolder.h"

using namespace NmDatabase;
using NmError::CmError;
using NmTesting::ReadText;
using NmTesting::WriteText;
using NmTimeStamp::CmTimeSlice;
using NmTimeStamp::CmTimeStamp;
using testing::StrEq;
using testing::ThrowsMessage;
namespace fs = std::filesystem;

namespace {

CmTimeSlice Slice(int begin, int end) { return {CmTimeStamp(begin), CmTimeStamp(end)}; }

class TableBank : public testing::Test, public ImEventSink {
protected:
    void PostEvent(const CmDatabaseEvent& event) override { mEvents.push_back(event); }
    CmLastingProblems& GetProblems() override { return mProblems; }
    void LogInfo(const std::string&) override {}
    void LogError(const std::string&) override {}
    void LogFatal(const std::string&) override {}

    // Nothing is saved after the columns are added, so the configuration on the disk does not list
    // them until a test saves it.
    std::unique_ptr<CmTableBank> Create(const std::string& name) {
        auto table = std::make_unique<CmTableBank>(mBank, name, true);
        table->OpenNew(true, "Front door", "Site A", "");
        table->Register();
        for (const char* column : {MediaColumnName, MotionColumnName}) table->CreateNewColumnBank(column);
        return table;
    }
    // Tests look up their column banks again after this call instead of keeping pointers across
    // it.
    OpenResult Reopen(SmRepairInfo* repairInfo = nullptr) {
        mTable->CloseColumnBanks();
        return mTable->OpenExisting(true, repairInfo);
    }
    // Copies of settings do not count as used space.
    void ExpectCountedAsOnTheDisk() const {
        std::uint64_t size = mBank->directory.GetSize();
        for (const auto& entry : fs::recursive_directory_iterator(mBank->directory.GetPath()))
            if (entry.path().filename() == ConfigCopyFileName) size -= entry.file_size();
        EXPECT_EQ(mBank->usedSpace, size);
    }

    const NmTesting::CmSkippedSyncs mSkippedSyncs{};
    const NmTesting::CmTemporaryFolder mFolder{};
    std::vector<CmDatabaseEvent> mEvents;
    CmLastingProblems mProblems;
    // The order of the members matters. The bank state needs the folder and this sink, and Create
    // needs the bank state. Destruction runs the other way round, so the table goes before the
    // folder in which it lives.
    const std::shared_ptr<SmSharedBankState> mBank =
        std::make_shared<SmSharedBankState>(mFolder.GetPath(), "bank", SmDisplayNames::On, true, *this);
    const std::unique_ptr<CmTableBank> mTable = Create("t");
};

TEST_F(TableBank, ItsRangeIsTheUnionOfItsColumns) {
    // The literal names the same column as MediaColumnName: once the motion column is removed
    // below, this column's range is what remains.
    CmColumnBank* const media = mTable->FindColumnBank("7EA9B53B-749E-420B-891B-43B238F6144E");
    media->AddTimeSlice(Slice(10, 30));
    mTable->FindColumnBank(MotionColumnName)->AddTimeSlice(Slice(20, 40));
    EXPECT_EQ(mTable->GetTimeRange(), Slice(10, 40));
    // This cuts 10 to 30 down to 25 to 30. The union still begins at 20, because the motion column
    // covers 20 to 40.
    media->RemoveTimeSlice(Slice(0, 25));
    EXPECT_EQ(mTable->GetTimeRange(), Slice(20, 40));

    std::unique_ptr<CmColumnBank> removed;
    // With the second argument, the caller receives the removed column bank, which can no longer
    // be written.
    mTable->RemoveColumnBank(MotionColumnName, &removed);
    EXPECT_FALSE(removed->IsWritable());
    EXPECT_EQ(mTable->GetTimeRange(), Slice(25, 30));
    mTable->RemoveColumnBank(MediaColumnName);
    EXPECT_TRUE(mTable->IsEmpty());
    // A new column bank takes over files that already lie in its folder, so its size starts at the
    // 5 bytes of "later".
    fs::create_directory(mFolder / "t/" + MediaColumnName);
    WriteText(mFolder / "t/" + MediaColumnName + "/block0.blk", "later");
    EXPECT_EQ(mTable->CreateColumnBank(MediaColumnName)->GetSize(), 5u);
    EXPECT_THROW(mTable->CreateColumnBank(MediaColumnName), CmError);
    mTable->RemoveColumnBank(MediaColumnName);
    ExpectCountedAsOnTheDisk();
    EXPECT_THAT([&] { mTable->RemoveColumnBank(MediaColumnName); }, ThrowsMessage<CmError>(StrEq("No such bank!")));
}

TEST_F(TableBank, TakesTimesFromItsConfigurationButSizesFromTheDisk) {
    EXPECT_FALSE(Reopen().cacheConsistent) << "The configuration has no columns.";
    mTable->FindColumnBank(MediaColumnName)->AddTimeSlice(Slice(10, 30));
    mTable->SaveConfigurationWithCache();
    // The file appears after the save, so the saved cache cannot know it. The range still comes
    // from the configuration, while the size is the 24 bytes of the other files plus these 5.
    WriteText(mFolder / "t/" + MediaColumnName + "/block0.blk", "later");
    EXPECT_TRUE(Reopen().cacheConsistent);
    EXPECT_EQ(mTable->GetTimeRange(), Slice(10, 30));
    EXPECT_EQ(mTable->FindColumnBank(MediaColumnName)->GetSize(), 24u + 5);
    ExpectCountedAsOnTheDisk();
    EXPECT_TRUE(mEvents.empty());

    // Now a listed column is missing and an unlisted one is present. Only the missing one causes
    // an event.
    fs::rename(mFolder / "t/" + MotionColumnName, mFolder / "t/" + SignatureColumnName);
    EXPECT_FALSE(Reopen().cacheConsistent);
    ASSERT_EQ(mEvents.size(), 1u);
    EXPECT_EQ(mEvents[0].GetId(), SmEventId::ColumnNotFound);
    EXPECT_EQ(mEvents[0].GetSubjectText(), MotionColumnName);
}

TEST_F(TableBank, FindsAndRemovesMarkersInAnyCase) {
    WriteText(mFolder / "t/TEMPORARY.txt", "");
    WriteText(mFolder / "t/Repair.TXT", "uncounted");
    // The repair marker has 9 bytes. They would show as a difference after the reopening if
    // markers counted as used space.
    const std::uint64_t used = mTable->GetUsedSpace();
    EXPECT_EQ(Reopen(), (OpenResult{SmOpenStatus::Opened, false, true, true, false}));
    EXPECT_EQ(mTable->GetUsedSpace(), used);
    EXPECT_TRUE(mTable->IsTemporary());
    // Both calls first rename the marker to the spelling that the storage layer knows, since it
    // would not find the file under another one.
    mTable->UnmarkTemporary();
    mTable->UnmarkRepair();
    EXPECT_EQ(Reopen(), OpenResult{SmOpenStatus::Opened});

    // The repair file names the archive source, or the table itself if there is none. A second
    // call replaces the file.
    mTable->MarkForRepair();
    EXPECT_EQ(ReadText(mFolder / "t/repair.txt"), "t");
    mTable->SetArchiveSource("live");
    mTable->MarkForRepair();
    EXPECT_EQ(ReadText(mFolder / "t/repair.txt"), "live");
}

TEST_F(TableBank, AStoppedOpeningLeavesItClosedAndUncounted) {
    SmRepairInfo repairInfo;
    repairInfo.RequestStop();
    EXPECT_EQ(Reopen(&repairInfo).status, SmOpenStatus::Stopped);
    EXPECT_FALSE(mTable->IsOpen());
    // "t" is the only table of the bank, so its earlier share must be gone and nothing of the
    // stopped opening may be left.
    EXPECT_EQ(mBank->usedSpace, 0u);
}

TEST_F(TableBank, RewritingKeepsTheBanksCountRight) {
    const auto source = Create("source");
    source->SetEncryption(password_selection_t{3}, "", "old", encryption_algorithm_t::Aes, 100);
    source->SaveConfiguration();
    // This empties the folder except for the marker. The copy below then brings in files that the
    // table has not counted.
    mTable->ResetToTemporary();
    ExpectCountedAsOnTheDisk();
    EXPECT_TRUE(mTable->IsTemporary());
    fs::copy(mFolder / "source", mFolder / "t", fs::copy_options::recursive);
    mTable->ReopenWithPassword(password_selection_t{7}, "", "new");
    ExpectCountedAsOnTheDisk();
    SmTableEncryptionRequest request;
    // The password comes from the reopening, but the size to encrypt comes from the copied
    // configuration.
    mTable->FindColumnBank(MediaColumnName)->ForwardTableEncryptionRequest(request);
    EXPECT_EQ(request.password, "new");
    EXPECT_EQ(request.sizeToEncrypt, 100u);
}

TEST_F(TableBank, FollowsASwapOfFolders) {
    const auto other = Create("other");
    // The two tables must differ in size, or the comparisons below would hold without any
    // exchange.
    other->SetMetaDataValue("key", "makes the configuration longer");
    other->SaveConfiguration();
    mTable->FindColumnBank(MediaColumnName)->AddTimeSlice(Slice(1, 2));
    mTable->FindColumnBank(MediaColumnName)->AllocateSpace(100);
    const std::uint64_t ours = mTable->GetUsedSpace(), theirs = other->GetUsedSpace();
    mTable->ExchangeState(*other);
    // The columns are exchanged one by one with their namesakes, in addition to the tables.
    for (CmColumnBank* column : mTable->GetColumnBanks())
        column->ExchangeState(*other->FindColumnBank(column->GetName()));
    EXPECT_EQ(mTable->GetUsedSpace(), theirs);
    EXPECT_EQ(other->GetUsedSpace(), ours);
    EXPECT_TRUE(mTable->IsEmpty());
    EXPECT_EQ(other->GetTimeRange(), Slice(1, 2));
}

TEST_F(TableBank, SavesOnlyChangesAndOnlyIfWritable) {
    SmTableConfigurationUpdate update;
    update.group = "Site A";
    // The group already has this value, so there is nothing to save.
    EXPECT_FALSE(mTable->ApplyConfigurationUpdate(update));
    update.description = "Back door";
    {
        const NmTesting::CmFaultyFiles files(2);  // The first change is the creation of the temporary file.
        EXPECT_THROW(mTable->ApplyConfigurationUpdate(update), CmError);
    }
    // A failed save must leave the old description in memory. Otherwise the same update would no
    // longer count as a change when it is repeated.
    EXPECT_EQ(mTable->GetDescription(), "Front door");
    EXPECT_TRUE(mTable->ApplyConfigurationUpdate(update));
    // Saving a table that is not writable does nothing, so the reopening brings back "Back door".
    mTable->SetWritable(false);
    mTable->SetDescription("Lost");
    mTable->SaveConfiguration();
    Reopen();
    EXPECT_EQ(mTable->GetDisplayText(), "Back door (Site A)");
    mTable->SetArchiveSource("live");
    EXPECT_EQ(mTable->GetDisplayText(), "Back door (Site A) - Empty");

    EXPECT_TRUE(mTable->SetMetaDataValue("a", "1") && mTable->SetMetaDataValue("b", "2"));
    EXPECT_FALSE(mTable->SetMetaDataValue("a", "1"));
    // An empty value removes its key, and an empty key removes all entries, whatever the value is.
    EXPECT_TRUE(mTable->SetMetaDataValue("a", ""));
    EXPECT_EQ(mTable->GetMetaData(), (CmTableBank::CmMetaData{{"b", "2"}}));
    EXPECT_TRUE(mTable->SetMetaDataValue("", "x"));
    EXPECT_TRUE(mTable->GetMetaData().empty());
}

TEST_F(TableBank, CreatesAFolderFromADescriptionOnlyIfAllNamesAreValid) {
    SmTableBankCacheInformation information = mTable->GetCacheInformation();
    information.name = "copy";
    // The names are checked before anything is created, so one bad column name leaves no folder
    // behind.
    information.columns[1].name = "../x";
    EXPECT_THROW(CmTableBank::CreateTableFolder(information, mBank->directory), CmError);
    EXPECT_FALSE(fs::exists(mFolder / "copy"));
    information.columns.pop_back();
    CmTableBank::CreateTableFolder(information, mBank->directory);
    CmTableBank copy(mBank, "copy", true);
    copy.OpenExisting(true, "password");
    EXPECT_EQ(copy.GetConfiguration(), mTable->GetConfiguration());
    EXPECT_EQ(copy.GetColumnBanks().size(), 1u);
}

TEST_F(TableBank, DeletingALinkedFolderLeavesItsTargetAlone) {
    fs::create_directory_symlink(mFolder / "t", mFolder / "link");
    CmTableBank::DeleteTableFolder(mFolder / "link");
    // This looks at the link itself. fs::exists would follow it and could not tell a removed link
    // from a dangling one.
    EXPECT_FALSE(fs::is_symlink(mFolder / "link"));
    ExpectCountedAsOnTheDisk();
    EXPECT_TRUE(fs::exists(mFolder / "t/" + ConfigFileName));
}

}  // namespace
