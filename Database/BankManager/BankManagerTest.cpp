/*
 * Drives the bank manager through its public calls, with real bank folders below a temporary
 * folder. The fixture's Begin claims a folder and an alternate id, Create makes or opens the bank
 * object, and Add joins the two with PutIntoUse. A bank from Add is still arriving: look-ups find
 * it, but its status says opening until CompleteArrival. The tests mostly share one manager per
 * case, so the order of the calls within a test matters, and the scope of an opening decides how
 * long its claim lasts.
 */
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
    // The name serves as folder and as alternate id, so a test that wants only one of them to
    // clash passes another id to Begin.
    SmBankInfo Describe(const std::string& name, SmBankValue value = SmBankValue::KeepTrying) const {
        return {.path = mFolder / name, .alternateId = name, .password = "pw", .value = value};
    }
    // Opens the folder's bank if it already holds one, so tests can call this repeatedly for the
    // same name. Call it while the opening from Begin is held.
    std::unique_ptr<ImStorageBank> Create(const std::string& name,
                                          std::shared_ptr<ImStorage> storage = std::make_shared<CmStorage>()) {
        auto bank = std::make_unique<CmStorageBank>(std::move(storage), mFolder / name, name, SmDisplayNames::Off,
                                                    SmBankAccess::ReadWrite, mEvents);
        VoidTableDatabase noCatalogue;
        bank->HasBankContents() ? bank->OpenExisting("pw", noCatalogue, nullptr) : bank->OpenNew("pw");
        return bank;
    }
    // An empty id keeps the name as the alternate id. The claim ends with the returned object, so
    // a caller that drops the result frees the folder at the end of that statement.
    std::optional<CmBankManager::CmOpening> Begin(const std::string& name, const std::string& id = {}) {
        SmBankInfo info = Describe(name);
        if (!id.empty()) info.alternateId = id;
        return mManager.BeginOpening(info, mRepairInfo);
    }
    // Needs a folder and id that nobody else is opening, because the result of Begin is used
    // unchecked.
    ImStorageBank& Add(const std::string& name) {
        auto opening = Begin(name);
        mManager.PutIntoUse(*opening, Create(name));
        return mManager.FindExistingBank(mFolder / name);
    }
    // Banks in use come first in the list, then the wanted ones. An index past the end throws and
    // so fails the test.
    SmBankStatus GetStatus(std::size_t index) const { return mManager.GetBankStatusList().at(index); }

    const NmTesting::CmSkippedSyncs mSkippedSyncs{};
    const NmTesting::CmTemporaryFolder mFolder{};
    NmTesting::CmRecordedEvents mEvents;
    const SmRepairInfo mRepairInfo{};
    NmThread::CmCriticalSection mEngineLock;
    // Declared last and so destroyed first, because it holds references to the lock and the sink,
    // and its banks were given the sink too.
    CmBankManager mManager{mEngineLock, mEvents};
};

// The paths reach the bank by another case, a link or a detour, or lie inside it. The last one,
// "other/..", is the temporary folder itself, which overlaps because it contains the bank.
TEST_F(BankManager, RecognizesAnAddedBankUnderAnyPath) {
    Add("bank");
    fs::create_directory(mFolder / "other");
    fs::create_directory_symlink(mFolder / "bank", mFolder / "link");
    const struct {
        std::string path;
        const char* message;
    } cases[] = {
        {"BANK", "has already been added!"},
        {"link", "has already been added!"},
        {"other/../bank/", "has already been added!"},
        {"bank/sub", "overlaps bank"},
        {"link/sub/sub", "overlaps bank"},
        {"other/..", "overlaps bank"},
    };
    CmStorage storage;
    for (const auto& c : cases) {
        SCOPED_TRACE(c.path);
        // The id differs from "bank", so only the place can be the reason for the refusal.
        EXPECT_THAT([&] { Begin(c.path, "id"); }, ThrowsMessage<CmError>(HasSubstr(c.message)));
        EXPECT_FALSE(mManager.VerifyDirectoryAsNewBank(mFolder / c.path, storage));
    }
    EXPECT_THAT([&] { Begin("bank2", "BANK"); },
                ThrowsMessage<CmError>(HasSubstr("Alternateid 'BANK' is already in use.")));
    EXPECT_THAT([&] { mManager.MakeDirectory(mFolder / "link/x"); },
                ThrowsMessage<CmError>(HasSubstr("within an existing bank")));
    // The link leads into this folder, so a probe file or a directory x left behind by the calls
    // above would raise the count.
    EXPECT_EQ(std::distance(fs::directory_iterator(mFolder / "bank"), {}), 3)
        << "The configuration, its copy, the owner.";

    // The opening is a temporary that ends with this statement, so the folder is free again for
    // the check that follows.
    EXPECT_TRUE(Begin("bank2"));
    EXPECT_TRUE(mManager.VerifyDirectoryAsNewBank(mFolder / "bank2", storage));
    EXPECT_FALSE(fs::exists(mFolder / "bank2"));
    EXPECT_FALSE(mManager.VerifyDirectoryAsNewBank(std::string("relative"), storage));
}

TEST_F(BankManager, VerifiesADirectoryWithoutADiskThatDoesNotAnswer) {
    struct SmDisk : CmStorage {
        // Only the bank in "silent" uses this storage; the probe gets a plain one. A question to
        // the silent disk therefore fails the test instead of hanging it.
        bool FileExists(const NmFile::CmDirectory& directory, const std::string& name) override {
            EXPECT_FALSE(isSilent) << "This would wait for the disk.";
            return CmStorage::FileExists(directory, name);
        }
        bool isSilent = false;
    };
    const auto disk = std::make_shared<SmDisk>();
    auto opening = Begin("silent");
    mManager.PutIntoUse(*opening, Create("silent", disk));
    // The silence is noted only after the bank has been opened, since opening may ask the disk for
    // files.
    mManager.NoteSilence(mManager.FindExistingBank(mFolder / "silent"), true);
    disk->isSilent = true;
    CmStorage storage;
    EXPECT_TRUE(mManager.VerifyDirectoryAsNewBank(mFolder / "new", storage));
    EXPECT_FALSE(mManager.VerifyDirectoryAsNewBank(mFolder / "silent/new", storage));
}

// A rival for the same folder or id gets nothing back, while a folder inside the claimed one
// throws. Once the block ends, the claim is gone and "a" can be opened again.
TEST_F(BankManager, LetsOneThreadOpenADirectoryOrAnId) {
    {
        const auto first = Begin("a");
        EXPECT_FALSE(Begin("./a", "b"));
        EXPECT_FALSE(Begin("b", "A"));
        EXPECT_THROW(Begin("a/inner"), CmError);
    }
    EXPECT_TRUE(Begin("a"));
}

TEST_F(BankManager, TwoThreadsAddTheSameBankOnce) {
    for (int round = 0; round < 20; ++round) {
        // Releases both threads together. The slower one either gets no opening or, if the bank is
        // already in use, the exception below; both outcomes are right, and the rounds give each a
        // chance to occur.
        std::latch start(2);
        const auto add = [&] {
            start.arrive_and_wait();
            try {
                if (auto opening = Begin("bank")) mManager.PutIntoUse(*opening, Create("bank"));
            } catch (const CmError& error) {
                EXPECT_THAT(error.GetMessage(), HasSubstr("has already been added!"));
            }
        };
        { const std::jthread first(add), second(add); }
        EXPECT_THAT(mManager.ListBankPaths(), ElementsAre(mFolder / "bank"));
        // Without this, the next round would find the bank in use and neither thread could add it.
        mManager.Clear();
    }
}

TEST_F(BankManager, ShowsEachStateOfABank) {
    const SmBankInfo bank = Describe("bank"), once = Describe("once", SmBankValue::GiveUp);
    for (const SmBankInfo& each : {bank, once}) {
        EXPECT_TRUE(mManager.WantBank(each));
        EXPECT_FALSE(mManager.WantBank(each));
        EXPECT_FALSE(mManager.HasBank(each.path));
        mManager.SetOpeningError(each.path, "failed");
    }
    EXPECT_TRUE(GetStatus(0).hasError && GetStatus(0).attemptEnded && !GetStatus(0).opening);
    ASSERT_EQ(mManager.GetBanksToOpen().size(), 1u) << "The other is tried once only.";
    EXPECT_EQ(mManager.GetBanksToOpen()[0].path, bank.path);

    const ImStorageBank& added = Add("bank");
    // The bank is arriving, which the status reports as opening although look-ups find it already.
    EXPECT_TRUE(GetStatus(0).opening && !GetStatus(0).available);
    mManager.CompleteArrival(added);
    EXPECT_TRUE(GetStatus(0).available && GetStatus(0).attemptEnded && !GetStatus(0).hasError);

    // Unavailable as the next state means that the bank was lost but is still wanted, so WasInUse
    // stays true and the monitor gets it again. The removal with Absent further down ends both.
    EXPECT_EQ(mManager.BeginRemoval(bank.path, SmBankState::Unavailable), &added);
    EXPECT_FALSE(mManager.HasBank(bank.path));
    EXPECT_THROW(Begin("bank"), CmError) << "Its tables may still write.";
    mManager.EndRemoval(added);
    EXPECT_EQ(added.GetName(), "bank") << "The object lives on.";
    EXPECT_TRUE(mManager.WasInUse(bank.path));
    EXPECT_EQ(mManager.GetBanksToOpen().size(), 1u);
    for (const SmBankInfo& each : {bank, once})
        EXPECT_EQ(mManager.BeginRemoval(each.path, SmBankState::Absent), nullptr);
    EXPECT_FALSE(mManager.WasInUse(bank.path));
    EXPECT_TRUE(mManager.ListUnavailableBanks().empty());
    EXPECT_THROW(mManager.BeginRemoval(bank.path, SmBankState::Absent), NmError::CmIntegrityError);
}

// Three of the five reasons are new: the second contains the first, and the fourth repeats the
// third. The last counts again because only the latest reason is compared.
TEST_F(BankManager, TellsEachNewReasonOnceAndKeepsWhatTheDocumentSays) {
    const std::string path = mFolder / "bank";
    mManager.WantBank(Describe("bank"));
    for (const char* const reason : {"no disk", "caused by: no disk", "wrong password", "wrong password", "no disk"})
        mManager.SetOpeningError(path, reason);
    EXPECT_EQ(mEvents.TakeIds().size(), 3u);
    EXPECT_TRUE(mEvents.GetProblems().Has(SmEventId::BankUnavailable, path));
    { const auto clientsAttempt = Begin("bank", "other-id"); }
    // The attempt with "other-id" ended without PutIntoUse, so the earlier description is back.
    EXPECT_EQ(mManager.FindBankToOpen(path)->alternateId, "bank");

    mManager.BeginRemoval(path, SmBankState::Absent);
    mManager.SetOpeningError(path, "removed meanwhile");
    EXPECT_TRUE(mEvents.TakeIds().empty());
}

// Runs once for a bank that nobody wanted before the opening and once for a wanted one. Neither
// may leave a status entry or block the later Add.
TEST_F(BankManager, ABankThatIsRemovedWhileItIsOpenedDoesNotAppear) {
    for (const bool isWanted : {false, true}) {
        if (isWanted) mManager.WantBank(Describe("bank"));
        {
            auto opening = Begin("bank");
            mManager.BeginRemoval(mFolder / "bank", SmBankState::Absent);
            EXPECT_TRUE(opening->GetRepairInfo().IsStopRequested());
            EXPECT_THROW(mManager.PutIntoUse(*opening, Create("bank")), CmError);
        }
        EXPECT_TRUE(mManager.GetBankStatusList().empty());
    }
    Add("bank");
}

// The merged update takes the description from the second and the size, 1048576, from the first,
// since the second sets none.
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
    // Nothing may be pending any more; a leftover update would turn the description back to
    // "second".
    mManager.ApplyPendingConfiguration(bank);
    EXPECT_EQ(bank.GetDescription(), "first");
}

}  // namespace
