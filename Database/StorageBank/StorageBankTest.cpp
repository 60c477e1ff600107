#include <gmock/gmock.h>

#include <future>
#include <thread>

#include "Database/StorageBank/BankForTests.h"
#include "Primitives/Xerces/Xerces.h"
#include "Testing/FaultyFiles.h"
#include "Testing/ManualClock.h"

using namespace NmDatabase;
using NmError::CmError;
using NmTesting::CmTestBank;
using NmTesting::WriteText;
using NmTimeStamp::CmTimeSpan;
using NmTimeStamp::CmTimeStamp;
using testing::StrEq;
using testing::ThrowsMessage;
namespace fs = std::filesystem;

namespace {

class StorageBank : public testing::Test {
protected:
    const NmTesting::CmSkippedSyncs mSkippedSyncs{};
    CmTestBank mBank;
};

TEST_F(StorageBank, KnowsWhatMakesAFolderABank) {
    const struct {
        std::string entry;  // A folder if it ends in a slash.
        const char* content;
        bool isBank;
    } cases[] = {
        {"notes.txt", "x", false}, {"lost+found/", "", false},       {"table/", "", true},
        {"synckey", "x", true},    {"config.xml.tmp", "<b/>", true}, {"config.xml.tmp", "<b", false},
    };
    for (const auto& c : cases) {
        CmTestBank bank(CmTestBank::SmStart::EmptyFolder);
        EXPECT_FALSE(bank.Construct().HasBankContents());
        fs::create_directories(fs::path(bank / c.entry).parent_path());
        if (!c.entry.ends_with('/')) WriteText(bank / c.entry, c.content);
        EXPECT_EQ(bank->HasBankContents(), c.isBank) << c.entry;
    }
}

TEST_F(StorageBank, ANewBankNeverReplacesTheKeysOfAnExistingOne) {
    mBank->AddPassword("key");
    EXPECT_THAT([&] { mBank.Construct().OpenNew(""); }, ThrowsMessage<CmError>(StrEq("Error creating bank!")));
    mBank.Reopen();
    EXPECT_EQ(mBank->AddPassword("another"), 2u);
}

TEST(StorageBankKeys, AreForTheirOwnerAloneUnlessTheHostSharesTheFolder) {
    const struct {
        unsigned folder, keys;
    } cases[] = {{0755, 0600}, {0777, 0600}, {0700, 0600}, {0750, 0640}, {0770, 0660}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.folder);
        NmTesting::CmTestBank bank(NmTesting::CmTestBank::SmStart::EmptyFolder);
        const auto rightsOf = [&](const std::string& name) {
            return static_cast<unsigned>(fs::status(bank / name).permissions());
        };
        fs::create_directory(bank.GetPath());
        fs::permissions(bank.GetPath(), fs::perms{c.folder});
        bank.Construct().OpenNew("");
        EXPECT_EQ(rightsOf(ConfigFileName), c.keys);
        EXPECT_EQ(rightsOf(ConfigCopyFileName), c.keys);
        bank.Close();
        fs::remove(bank / ConfigCopyFileName);
        bank.Reopen();
        EXPECT_EQ(rightsOf(ConfigCopyFileName), c.keys);
        fs::permissions(bank / ConfigFileName, fs::perms{0644});  // The host's decision lasts.
        bank->ChangeMasterPassword("other");
        EXPECT_EQ(rightsOf(ConfigFileName), 0644u);
    }
}

TEST(DefaultBankPasswordDeathTest, ComesFromTheEnvironmentButOpensForeignBanks) {
    // The variable is read once, so the test needs a new process.
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    const auto isUsed = [] {
        ::setenv("OSTRAKIT_DEFAULT_BANK_PASSWORD", "mine", 1);
        CmTestBank own, foreign;
        foreign->ChangeMasterPassword(BuiltInBankPassword);
        foreign.Reopen();
        return CmStorageBank::CheckMasterPassword("mine", own.GetPath()) &&
               foreign->GetMasterPassword() == BuiltInBankPassword;
    };
    EXPECT_EXIT(std::_Exit(isUsed() ? 0 : 1), testing::ExitedWithCode(0), "");
}

TEST_F(StorageBank, KeepsItsPasswordsUnderANewMasterPassword) {
    EXPECT_EQ(mBank->GetMasterPassword(), "wu5hQed?T=pmvy");
    EXPECT_EQ(mBank->AddPassword("a"), 1u);
    mBank->ChangeMasterPassword(mBank.password = "new");
    EXPECT_FALSE(CmStorageBank::CheckMasterPassword("", mBank.GetPath()));
    mBank.Reopen();
    EXPECT_EQ(mBank->AddPassword("wu5hQed?T=pmvy"), 2u) << "The bank password's selector is never handed out.";
    const NmTesting::CmFaultyFiles changes;
    EXPECT_EQ(mBank->AddPassword("a"), 1u);
    EXPECT_EQ(mBank->AddPassword("wu5hQed?T=pmvy"), 2u);
    EXPECT_EQ(changes.GetChangeCount(), 0);
}

TEST_F(StorageBank, StoresItsSettingsAndPlansTheNextArchiveRun) {
    NmTesting::CmManualClock clock;
    const CmTimeStamp created(2021, 6, 10, 0, 0, 0, 0, true), now = created + CmTimeSpan::FromDays(5);
    clock.SetWallTime(now);
    NmSchedule::CmSchedule daily;
    daily.ReadXML(*NmXerces::CmXmlWrapper::LoadXml(R"(<schedule creationtime="2021-06-10T00:00:00Z">
        <frequency type="daily"><daily every="1"/></frequency>
        <subday type="once"><once timeofday="43260"/></subday></schedule>)")
                       ->GetDocumentElement());
    SmBankConfigurationUpdate update;
    update.maxSize = 1 << 20;
    update.archiveSchedule = daily;
    update.archiveLink = SmArchiveLink(std::string("ignored"), std::string("D:\\archive"), true, {});
    mBank->ApplyConfiguration(update);
    EXPECT_EQ(mBank->GetNextArchiveTime(), now) << "A run that was missed is due now.";
    for (const int daysAhead : {30, 0}) {  // The clock may have been ahead during the last run.
        mBank->SetLastSuccessfulArchiveRun(now + CmTimeSpan::FromDays(daysAhead));
        mBank->ApplyConfiguration(update);
        EXPECT_GT(mBank->GetNextArchiveTime(), now);
        EXPECT_LE(mBank->GetNextArchiveTime(), now + CmTimeSpan::FromDays(1));
    }

    mBank.Reopen();
    EXPECT_EQ(mBank->GetArchiveLink().destination.GetPath(), "D:\\archive");
    EXPECT_EQ(mBank->GetArchiveLink().source.GetPath(), mBank.GetPath());
    EXPECT_EQ(mBank->GetSettings().lastSuccessfulArchiveRun, now);
    EXPECT_EQ(mBank->GetFreeSpace(), (1 << 20) - mBank.MeasureUsedSpace());
    mBank->AllocateSpace(1 << 20);
    EXPECT_EQ(mBank->GetFreeSpace(), 0u);
}

TEST_F(StorageBank, RefusesTableNamesBeforeCreatingAnything) {
    mBank.CreateTable("Camera");
    const auto entries = std::distance(fs::recursive_directory_iterator(mBank.folder.GetPath()), {});
    for (const char* name : {"", "..", "../x", "a/b", "Cache.xml", "CAMERA", "Camera"})
        EXPECT_THAT([&] { mBank.CreateTable(name); }, ThrowsMessage<CmError>(StrEq("Error creating new sub bank!")));
    for (const char* name : {"", "..", "../bank"}) {
        EXPECT_THROW(mBank->OpenTableBankForRepair(name, nullptr, SmRegisterTable::Yes), CmError);
        EXPECT_THAT([&] { mBank->RemoveTableBank(name); }, ThrowsMessage<CmError>(StrEq("Error removing sub bank!")));
    }
    EXPECT_EQ(std::distance(fs::recursive_directory_iterator(mBank.folder.GetPath()), {}), entries);
}

TEST_F(StorageBank, CountsATableOnceWhileItIsRegistered) {
    const std::uint64_t empty = mBank->GetUsedSpace();
    mBank.CreateTable("Camera", {MediaColumnName});
    mBank->DetachTableBank("CAMERA");
    const auto repaired = mBank->CreateTableBankFromRepair("Camera");
    repaired->CreateNewColumnBank(MotionColumnName)->AddTimeSlice({CmTimeStamp(1), CmTimeStamp(2)});
    EXPECT_EQ(mBank->GetUsedSpace(), empty);
    EXPECT_TRUE(mBank->AreAllTableBanksEmpty());
    mBank->AttachTableBank(repaired);
    EXPECT_EQ(mBank->GetUsedSpace(), mBank.MeasureUsedSpace());
    EXPECT_FALSE(mBank->AreAllTableBanksEmpty());

    const auto twin = mBank->OpenTableBankForRepair("Camera", nullptr, SmRegisterTable::Yes).tableBank;
    mBank->DetachTableBank("Camera");
    EXPECT_TRUE(!repaired->IsOpen() && twin->IsOpen()) << "The first of two tables of one name is taken.";
    mBank->RemoveTableBank("camera");
    EXPECT_EQ(mBank->GetUsedSpace(), empty);
    EXPECT_FALSE(fs::exists(mBank / "Camera"));

    mBank->ReleaseSpace(empty + 1);
    EXPECT_EQ(mBank->GetUsedSpace(), 0u);
}

TEST_F(StorageBank, ATableThatOutlivesItStillInvalidatesTheCacheFile) {
    const auto table = mBank.CreateTable("Camera", {MediaColumnName});
    mBank->EnableCacheFile(SmWriteCacheFile::No);
    mBank.Close();
    EXPECT_EQ(table->GetStorageBank(), nullptr);
    EXPECT_FALSE(table->IsWritable());
    ASSERT_TRUE(fs::exists(mBank / CacheFileName));
    CmColumnBank& column = *table->FindColumnBank(MediaColumnName);
    column.CreateBlockFile(0, mBank.settings);
    EXPECT_FALSE(fs::exists(mBank / CacheFileName));
}

TEST_F(StorageBank, AFailedCacheWriteIsReportedAndLeavesNoFile) {
    const NmTesting::CmFaultyFiles files(2);
    mBank->EnableCacheFile(SmWriteCacheFile::Yes);
    EXPECT_THAT(mBank.events.TakeIds(),
                testing::ElementsAre(SmEventId::WritingCacheFileBegun, SmEventId::WritingCacheFileFailed));
    EXPECT_FALSE(fs::exists(mBank / CacheFileName));
}

TEST_F(StorageBank, TheCacheFileDoesNotHideTheRemainsOfAFailedRemoval) {
    const NmTesting::CmManualClock clock(NmTesting::SmSleeps::AdvanceTheClock);
    mBank.CreateTable("Camera", {MediaColumnName});
    mBank->EnableCacheFile(SmWriteCacheFile::No);
    {
        const NmTesting::CmFaultyFiles files(3, NmTesting::CmFaultyFiles::SmFault::AllAfter);
        EXPECT_THROW(mBank->RemoveTableBank("Camera"), CmError);
    }
    const LoadResult result = mBank.Reopen();
    ASSERT_EQ(result.tables.size(), 1u);
    EXPECT_TRUE(result.tables[0].openResult.temporaryMarkerFound);
}

TEST_F(StorageBank, ReportsDoNotWaitForAnotherTablesSync) {
    CmColumnBank& column = *mBank.CreateTable("Camera", {MediaColumnName})->FindColumnBank(MediaColumnName);
    struct SmSlowSync : NmTesting::CmForwardingFiles {
        int Sync(int) override {
            during();
            return 0;
        }
        std::function<void()> during;
    } slowSync;
    std::vector<std::future<void>> reports;
    slowSync.during = [&] {
        reports.push_back(std::async(std::launch::async, [&] {
            SmTableEncryptionRequest request;
            column.ForwardTableEncryptionRequest(request);
            column.AllocateSpace(1);
            column.AddTimeSlice({CmTimeStamp(1), CmTimeStamp(2)});
        }));
        EXPECT_EQ(reports.back().wait_for(std::chrono::minutes(1)), std::future_status::ready);
    };
    mBank.CreateTable("Other");
    EXPECT_FALSE(reports.empty());
}

TEST_F(StorageBank, ColumnsWriteWhileTablesComeAndGo) {
    const auto shared = mBank.CreateTable("Shared", {MediaColumnName, MotionColumnName});
    const auto write = [&](CmColumnBank* column) {
        for (std::uint32_t block = 0; block < 100; ++block) {
            auto file = column->CreateBlockFile(block, mBank.settings);
            column->AddTimeSlice({CmTimeStamp(block), CmTimeStamp(block + 1)});
            column->ReturnBlockFile(file, block, 10, mBank.settings);
            column->RemoveTimeSlice({CmTimeStamp(0), CmTimeStamp(block / 2)});
        }
    };
    {
        const std::jthread first(write, shared->GetColumnBanks()[0]), second(write, shared->GetColumnBanks()[1]);
        const std::jthread saver([&] {
            for (int i = 0; i < 20; ++i) {
                shared->SaveConfigurationWithCache();
                mBank->EnableCacheFile(SmWriteCacheFile::Yes);
            }
        });
        for (int i = 0; i < 20; ++i) {
            mBank.CreateTable("Passing", {MediaColumnName});
            mBank->RemoveTableBank("Passing");
        }
    }
    EXPECT_EQ(shared->GetTimeRange(), NmTimeStamp::CmTimeSlice(CmTimeStamp(49), CmTimeStamp(100)));
    EXPECT_EQ(mBank->GetUsedSpace(), mBank.MeasureUsedSpace());
    EXPECT_EQ(mBank.Reopen().source, SmLoadSource::CacheFile);
    EXPECT_EQ(mBank->GetUsedSpace(), mBank.MeasureUsedSpace());
}

}  // namespace
