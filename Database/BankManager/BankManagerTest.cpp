#include "Database/BankManager/BankManager.h"

#include <gmock/gmock.h>

#include <latch>
#include <thread>

#include "Database/Errors/DatabaseError.h"
#include "Database/StorageBank/BankForTests.h"
#include "Testing/FaultyFiles.h"

using namespace NmDatabase;
using NmError::CmError;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::ThrowsMessage;
namespace fs = std::filesystem;

namespace {

class BankManager : public testing::Test {
protected:
    std::unique_ptr<ImStorageBank> Create(const std::string& name, SmBankAccess access = SmBankAccess::ReadWrite) {
        auto bank =
            CmBankManager::CreateStorageBank(mStorage, mFolder / name, name, SmDisplayNames::Off, access, mEvents);
        VoidTableDatabase noCatalogue;
        bank->HasBankContents() ? bank->OpenExisting("pw", noCatalogue, nullptr) : bank->OpenNew("pw");
        return bank;
    }
    ImStorageBank& Add(const std::string& name, SmBankAccess access = SmBankAccess::ReadWrite) {
        auto reservation = mManager.ReserveBankForAdd(mFolder / name, name);
        mManager.CommitBankAdd(reservation, Create(name, access), SmBankValue::KeepTrying);
        return mManager.FindExistingBank(mFolder / name);
    }

    const NmTesting::CmSkippedSyncs mSkippedSyncs{};
    const NmTesting::CmTemporaryFolder mFolder{};
    NmTesting::CmRecordedEvents mEvents;
    const std::shared_ptr<ImStorage> mStorage = std::make_shared<CmStorage>();
    NmThread::CmCriticalSection mEngineLock;
    CmBankManager mManager{mEngineLock, mEvents};
};

TEST_F(BankManager, RecognizesAnAddedBankUnderAnyPath) {
    const ImStorageBank& bank = Add("bank");
    EXPECT_EQ(CmBankManager::GetMasterPasswordOfBank(&bank), "pw");
    EXPECT_TRUE(CmBankManager::IsSameBankDirectory(&bank, mManager.FindBankByDirectory(mFolder / "BANK")));
    fs::create_directory(mFolder / "other");
    fs::create_directory_symlink(mFolder / "bank", mFolder / "link");
    const struct {
        std::string path;
        const char* message;
    } cases[] = {
        {mFolder / "BANK", "has already been added!"},
        {mFolder / "link", "has already been added!"},
        {mFolder / "other/../bank/", "has already been added!"},
        {mFolder / "bank/sub", "overlaps bank"},
        {mFolder / "link/sub/sub", "overlaps bank"},
        {mFolder / "other/..", "overlaps bank"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.path);
        EXPECT_THAT([&] { mManager.VerifyDirectoryForAddBank(c.path, "id"); },
                    ThrowsMessage<CmError>(HasSubstr(c.message)));
        EXPECT_FALSE(mManager.VerifyDirectoryAsNewBank(c.path, *mStorage));
    }
    EXPECT_THAT([&] { mManager.VerifyDirectoryForAddBank(mFolder / "bank2", "BANK"); },
                ThrowsMessage<CmError>(HasSubstr("Alternateid 'BANK' is already in use.")));
    EXPECT_THAT([&] { mManager.MakeDirectory(mFolder / "link/x"); },
                ThrowsMessage<CmError>(HasSubstr("within an existing bank")));
    EXPECT_EQ(std::distance(fs::directory_iterator(mFolder / "bank"), {}), 3)
        << "The configuration, its copy, the owner.";

    mManager.VerifyDirectoryForAddBank(mFolder / "bank2", "id");
    EXPECT_TRUE(mManager.VerifyDirectoryAsNewBank(mFolder / "bank2", *mStorage));
    EXPECT_FALSE(fs::exists(mFolder / "bank2"));
    EXPECT_FALSE(mManager.VerifyDirectoryAsNewBank(std::string("relative"), *mStorage));
}

TEST_F(BankManager, GrantsOneReservationForADirectoryOrAnId) {
    {
        const auto first = mManager.ReserveBankForAdd(mFolder / "a", "a");
        EXPECT_FALSE(mManager.ReserveBankForAdd(mFolder / "./a", "b").IsReserved());
        auto sameId = mManager.ReserveBankForAdd(mFolder / "b", "A");
        mManager.CommitBankAdd(sameId, Create("b"), SmBankValue::GiveUp);
        EXPECT_FALSE(mManager.HasBank(mFolder / "b"));
        EXPECT_THROW((void)mManager.ReserveBankForAdd(mFolder / "a/inner", "c"), CmError);
    }
    EXPECT_TRUE(mManager.ReserveBankForAdd(mFolder / "a", "a").IsReserved());
}

TEST_F(BankManager, TwoThreadsAddTheSameBankOnce) {
    for (int round = 0; round < 20; ++round) {
        std::latch start(2);
        const auto add = [&] {
            start.arrive_and_wait();
            try {
                auto reservation = mManager.ReserveBankForAdd(mFolder / "bank", "bank");
                if (reservation.IsReserved()) mManager.CommitBankAdd(reservation, Create("bank"), SmBankValue::GiveUp);
            } catch (const CmError& error) {
                EXPECT_THAT(error.GetMessage(), HasSubstr("has already been added!"));
            }
            mManager.GetBanksWithVolumes();
        };
        { const std::jthread first(add), second(add); }
        EXPECT_THAT(mManager.ListBankPaths(), ElementsAre(mFolder / "bank"));
        mManager.DeleteAllBanks();
    }
}

TEST_F(BankManager, PutsABankBackUnlessItsRemovalIsCommitted) {
    ImStorageBank& bank = Add("a");
    Add("b");
    {
        const auto reservation = mManager.ReserveBankForRemove(mFolder / "a", SmUnavailableBank::Refuse);
        EXPECT_EQ(reservation.GetBank(), &bank);
        EXPECT_FALSE(mManager.IsAlternateIdInUse("a"));
    }
    EXPECT_THAT(mManager.ListBankPaths(), ElementsAre(mFolder / "b", mFolder / "a"));
    mManager.ReserveBankForRemove(mFolder / "a", SmUnavailableBank::Refuse).Commit();
    EXPECT_EQ(bank.GetName(), "a") << "The object lives on.";
    EXPECT_THROW((void)mManager.ReserveBankForRemove(mFolder / "a", SmUnavailableBank::Remove),
                 NmError::CmIntegrityError);
}

TEST_F(BankManager, MonitorsABankUntilItIsAddedOrRemoved) {
    const SmBankInfo once{mFolder / "once", "once", "", SmBankValue::GiveUp};
    EXPECT_TRUE(mManager.AddBankOpenedInBackground(once));
    EXPECT_FALSE(mManager.AddBankOpenedInBackground(once));
    mManager.AddUnavailableBank({mFolder / "always", "always", "", SmBankValue::KeepTrying});
    EXPECT_EQ(mManager.GetMonitoredBanks().size(), 2u);
    EXPECT_TRUE(mManager.GetBankStatusList().at(0).opening);
    mManager.SetMonitoredBankError(once.path, CmError("here", "failed"));
    EXPECT_EQ(mManager.GetMonitoredBanks().size(), 1u);

    const ImStorageBank& added = Add("always");
    EXPECT_TRUE(mManager.GetBankStatusList().at(0).opening && !mManager.GetBankStatusList().at(0).available);
    mManager.CompleteBankAdd(added);
    const std::vector<SmBankStatus> status = mManager.GetBankStatusList();
    ASSERT_EQ(status.size(), 2u);
    EXPECT_TRUE(status[0].available && status[0].attemptEnded && !status[0].hasError);
    EXPECT_TRUE(!status[1].available && !status[1].opening && status[1].hasError && status[1].attemptEnded);
    EXPECT_THROW((void)mManager.ReserveBankForRemove(once.path, SmUnavailableBank::Refuse), CmDatabaseError);
    EXPECT_EQ(mManager.ReserveBankForRemove(once.path, SmUnavailableBank::Remove).GetBank(), nullptr);
    EXPECT_FALSE(mManager.HasMonitoredBanks());
}

TEST_F(BankManager, KeepsUpdatesForABankThatComesLater) {
    SmBankConfigurationUpdate first, second;
    first.path = second.path = mFolder / "bank";
    first.description = "first";
    first.maxSize = 1 << 20;
    second.description = "second";
    EXPECT_THROW(mManager.ApplyConfiguration(first, SmMissingBank::Refuse), CmError);
    for (const auto& update : {first, second}) mManager.ApplyConfiguration(update, SmMissingBank::KeepUpdate);
    ImStorageBank& bank = Add("bank");
    mManager.ApplyPendingConfiguration(bank);
    EXPECT_EQ(bank.GetDescription(), "second");
    EXPECT_EQ(bank.GetMaximumSize(), 1u << 20);
    mManager.ApplyConfiguration(first, SmMissingBank::Refuse);
    mManager.ApplyPendingConfiguration(bank);
    EXPECT_EQ(bank.GetDescription(), "first");
}

TEST_F(BankManager, ADeadDiskHidesOnlyItsOwnBankAndBlocksNoLookup) {
    ImStorageBank &dead = Add("dead"), &alive = Add("alive");
    struct SmDeadDisk : NmTesting::CmForwardingFiles {
        int GetSpace(const char* path, NmFile::SmSpace& space) override {
            std::jthread([this] {
                NmThread::CmCriticalSectionLock lock(*engineLock, /*lockNow=*/false);
                EXPECT_TRUE(lock.TryLock());
            }).join();
            errno = EIO;
            return std::string_view(path).ends_with("dead") ? -1 : mNext.GetSpace(path, space);
        }
        NmThread::CmCriticalSection* engineLock = nullptr;
    } disk;
    disk.engineLock = &mEngineLock;
    const std::vector<SmBankDiskSpace> spaces = mManager.GetBanksWithVolumes();
    ASSERT_EQ(spaces.size(), 1u);
    EXPECT_EQ(spaces[0].bank, &alive);
    const SmVolumeBanks volume = mManager.GetBanksByVolume().at(spaces[0].volumeName);
    EXPECT_EQ(volume.path, dead.GetPath());
    EXPECT_THAT(volume.banks, ElementsAre(&dead, &alive));
}

TEST_F(BankManager, ASilentDiskDelaysNoOtherBank) {
    ImStorageBank &silent = Add("silent"), &alive = Add("alive");
    struct SmSilentDisk : NmTesting::CmForwardingFiles {
        int GetSpace(const char* path, NmFile::SmSpace& space) override {
            if (std::string_view(path).ends_with("silent")) {
                ++questions;
                answers.wait(false);
            }
            return mNext.GetSpace(path, space);
        }
        std::atomic<bool> answers = false;
        std::atomic<int> questions = 0;
    } disk;
    const auto listBanks = [&] {
        std::vector<const ImStorageBank*> banks;
        for (const SmBankDiskSpace& each : mManager.GetBanksWithVolumes()) banks.push_back(each.bank);
        return banks;
    };
    for (int i = 0; i < 2; ++i) EXPECT_THAT(listBanks(), ElementsAre(&alive));
    EXPECT_EQ(disk.questions, 1);
    EXPECT_THAT(mEvents.TakeIds(), testing::Contains(SmEventId::DiskNotAnswering).Times(1));
    EXPECT_TRUE(mManager.GetUnavailableBanks().empty()) << "Its recordings may still be written.";

    disk.answers = true;
    disk.answers.notify_all();
    while (listBanks().size() < 2) std::this_thread::yield();
    EXPECT_THAT(listBanks(), ElementsAre(&silent, &alive));
    EXPECT_THAT(mEvents.TakeIds(), testing::Contains(SmEventId::DiskNotAnswering).Times(1));
}

TEST_F(BankManager, ProbesNeitherAnUnmountedBankNorAReadOnlyOne) {
    Create("evidence");
    Add("evidence", SmBankAccess::ReadOnly);
    Add("unmounted");
    EXPECT_TRUE(mManager.IsBankAccessible(mFolder / "unmounted"));
    fs::rename(mFolder / "unmounted", mFolder / "disk");
    fs::create_directory(mFolder / "unmounted");

    const NmTesting::CmFaultyFiles changes;
    EXPECT_TRUE(mManager.IsBankAccessible(mFolder / "evidence"));
    const std::vector<SmLostBank> unavailable = mManager.GetUnavailableBanks();
    ASSERT_EQ(unavailable.size(), 1u);
    EXPECT_EQ(unavailable[0].info.alternateId, "unmounted");
    EXPECT_EQ(unavailable[0].info.password, "pw");
    EXPECT_EQ(changes.GetChangeCount(), 0);
}

TEST_F(BankManager, RunsOneAvailabilityCheckAtATime) {
    {
        const auto first = mManager.BeginAvailabilityCheck();
        EXPECT_FALSE(first.IsAnotherCheckRunning());
        EXPECT_TRUE(mManager.BeginAvailabilityCheck().IsAnotherCheckRunning());
        EXPECT_TRUE(mManager.BeginAvailabilityCheck().IsAnotherCheckRunning());
    }
    EXPECT_FALSE(mManager.BeginAvailabilityCheck().IsAnotherCheckRunning());
}

}  // namespace
