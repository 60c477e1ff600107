// Runs one life of a bank with a fault at each of its changes in turn, and checks what is on the disk afterwards.
#include <gmock/gmock.h>

#include <functional>

#include "Database/ColumnBank/BlockFileHandle.h"
#include "Database/ColumnBank/IndexFile.h"
#include "Database/StorageBank/BankForTests.h"
#include "Database/StorageBank/ConfigurationLoader.h"
#include "Testing/FaultyFiles.h"
#include "Testing/ManualClock.h"

using namespace NmDatabase;
using NmError::CmError;
using NmTesting::CmFaultyFiles;
using NmTesting::CmPowerCut;
using NmTesting::CmTestBank;
using NmTesting::ReadText;
namespace fs = std::filesystem;

namespace {

// What a caller can see of a bank.
struct SmState {
    // While this is false in the old state, a folder without a bank is an acceptable result.
    bool exists = false;
    std::string masterPassword;
    std::map<std::string, std::string> descriptions;  // By table name.
    std::string records;                              // Those of the table "kept". Each record is one byte.
};

// Gives block 0 the records, by appending or by compacting, in the order that the table layer keeps.
void StoreRecords(CmColumnBank& column, const SmBlockFileSettings& settings, const std::string& records) {
    SmPrimaryHeader primaryHeader;
    SmSecondaryHeader secondaryHeader;
    std::vector<SmPrimaryEntry> primary;
    std::vector<SmSecondaryEntry> secondary;
    CmPrimaryIndexFile primaryFile(column, settings);
    CmSecondaryIndexFile secondaryFile(column, settings, 0);
    primaryFile.Load(primaryHeader, primary, SmIndexUse::Unused);
    secondaryFile.Load(secondaryHeader, secondary, SmIndexUse::Unused);
    const auto count = static_cast<std::uint32_t>(records.size());
    // The secondary index has one entry per record. From "abc" to "abcde" there are 3 entries and
    // 5 records, so "de" is written at offset 3. This relies on the stored records being the
    // beginning of the new ones. For "de" after that, 2 is not more than 5, so the block is
    // rewritten.
    if (count > secondary.size()) {
        CmBlockFileHandle block(column, 0, settings);
        block.Open(secondaryHeader.count);
        block.GetFile().WriteAt(secondary.size(), records.data() + secondary.size(), count - secondary.size());
        block.SetUsedBytes(count);
    } else {
        // The old block stays untouched until the complete new one takes its place.
        column.CreateTemporaryBlockFile(0, settings).WriteAt(0, records.data(), count);
        column.ReplaceBlockFileWithTemporary(0);
    }
    secondary.resize(count);
    // The primary index comes last, because CheckRecords takes a closed one as proof that the
    // block and the secondary index are finished. Saving it first would let a fault leave an index
    // that promises records which are not there.
    if (!secondaryFile.Save({count}, secondary) || !primaryFile.Save({count, 1}, {SmPrimaryEntry{}}))
        NM_THROW(CmError, "An index was not saved.");
}

// Leads one bank through a fixed series of changes and remembers what each should result in. Run()
// is called while faults or a power cut are active, and Check() once they are over. Check() then
// opens what is left on the disk and compares it with the state before and after the step that was
// interrupted.
class CmBankLife {
public:
    // Stops at the first failure. The bank is destroyed either way.
    void Run() {
        try {
            RunSteps();
        } catch (const CmError&) {
        }
        // Happens while the caller's fault is still active, so writing the cache file on closing
        // is put to the test as well.
        mBank.Close();
    }
    std::string GetFolder() const { return mBank.folder.GetPath(); }

    // After a single failure the bank still writes its cache file, with counts that the failed step has left behind.
    enum class SmCache { MatchesTheDisk, MayDiffer };
    // A power cut may take the index files of a finished column, which a repair makes again.
    enum class SmClosed { AtOnce, Later };
    void Check(SmCache cache, SmClosed closed = SmClosed::AtOnce) {
        // A folder without a bank is fine only if the first step never returned. Whatever that
        // step left behind must not prevent a new bank from being opened there.
        if (!mBank.Construct().HasBankContents()) {
            EXPECT_FALSE(mOld.exists);
            mBank->OpenNew("");
            return;
        }
        // The change of the master password may have been interrupted, so the file decides which
        // of the two applies. If it accepts neither, CheckPasswords() fails on loading it.
        mBank.password = CmStorageBank::CheckMasterPassword(mOld.masterPassword, mBank.GetPath()) ? mOld.masterPassword
                                                                                                  : mNew.masterPassword;
        CheckPasswords();
        const LoadResult first = mBank.Reopen();
        const std::uint64_t firstSpace = mBank->GetUsedSpace();
        // The first opening could use a cache file, and the second has to list the folders. The
        // bank that is open now does not write the file again when it is replaced, because
        // EnableCacheFile has not been called on it.
        fs::remove(mBank / CacheFileName);
        const LoadResult listed = mBank.Reopen();
        if (cache == SmCache::MatchesTheDisk) {
            if (closed == SmClosed::AtOnce) {
                EXPECT_EQ(firstSpace, mBank->GetUsedSpace());
            }
            EXPECT_EQ(Describe(first), Describe(listed));
        }
        // No mixture is accepted: the tables and their descriptions must match one of the two
        // states as a whole.
        EXPECT_THAT(Describe(listed), testing::AnyOf(mOld.descriptions, mNew.descriptions));
        CheckRecords(closed);
        if (!mSyncKey.empty()) {
            EXPECT_EQ(mBank->ReadStorageSyncKey(), mSyncKey);
        }
    }

private:
    // The state is the old or the new one until the step has returned.
    void Step(const std::function<void()>& step) {
        // If this throws, mOld keeps the earlier state and both remain acceptable. The caller must
        // therefore change mNew before the step and not inside it.
        step();
        mOld = mNew;
    }

    // The name is synced so that a power cut can bring the file back.
    void WriteCacheFile() {
        mBank->EnableCacheFile(SmWriteCacheFile::Yes);
        mBank->GetDirectory().Sync();
    }

    void RunSteps() {
        std::shared_ptr<CmTableBank> table;
        mNew = {true, mBank.password = "first", {}, {}};
        Step([&] {
            mBank.Construct().CheckWritable();
            mBank->OpenNew(mBank.password);
        });
        WriteCacheFile();
        // If AddPassword throws, no entry is made, so CheckPasswords() asks only for selectors
        // that the bank has really handed out.
        mHandedOut[mBank->AddPassword("key 1")] = "key 1";
        for (const char* name : {"removed", "kept"}) {
            mNew.descriptions[name] = "";
            // After the loop `table` is "kept", because that name comes last. The code below
            // depends on this order.
            Step([&] { table = mBank.CreateTable(name, {MediaColumnName}); });
        }
        CmColumnBank& column = *table->FindColumnBank(MediaColumnName);
        // The first two are appended and the third is compacted. Their lengths 3, 5 and 2 differ,
        // so that CheckRecords() can tell from the count which save is on the disk.
        for (const char* records : {"abc", "abcde", "de"}) {
            // Puts a cache file on the disk that the following change makes outdated. If it
            // survived the change or came back, the first opening in Check() would differ from the
            // listing.
            WriteCacheFile();
            mNew.records = records;
            Step([&] { StoreRecords(column, mBank.settings, records); });
        }
        mNew.masterPassword = "second";
        Step([&] { mBank->ChangeMasterPassword("second"); });
        mHandedOut[mBank->AddPassword("key 2")] = "key 2";
        mBank->WriteStorageSyncKey("sync key");
        // Set only after the key has been written, because before that Check() cannot expect it.
        mSyncKey = "sync key";

        WriteCacheFile();
        // Changes the expected state and the table together, before the step that saves it.
        table->SetDescription(mNew.descriptions["kept"] = "changed");
        Step([&] { table->SaveConfigurationWithCache(); });
        // This needs no step, since the states that are compared say nothing about columns. It is
        // there for the faults that hit it: the table must remain loadable.
        table->CreateNewColumnBank(MotionColumnName);
        table->RemoveColumnBank(MotionColumnName);
        WriteCacheFile();
        mNew.descriptions.erase("removed");
        Step([&] { mBank->RemoveTableBank("removed"); });
    }

    // The engine deletes temporary tables and moves damaged ones away. Neither may be a table that holds records.
    static std::map<std::string, std::string> Describe(const LoadResult& result) {
        std::map<std::string, std::string> descriptions;
        // A table whose creation was interrupted thus counts as missing, which is the old state.
        // If "kept" were marked or unreadable later on, it would be missing from the result, and
        // the comparison would fail.
        for (const LoadedTableEntry& table : result.tables)
            if (!table.openResult.temporaryMarkerFound && !table.openResult.configurationUnreadable)
                descriptions[table.name] = table.tableBank->GetDescription();
        return descriptions;
    }

    void CheckPasswords() const {
        // Reads the file itself instead of asking the bank, so the stored passwords are tested
        // before a bank has opened them.
        const SmBankConfiguration stored =
            LoadBankConfiguration(FindBankConfigurationFile(mBank.GetPath()), mBank.password).configuration;
        CmPasswordManager passwords(mBank.password);
        passwords.Load(stored.passwordEncryption, stored.passwords);
        for (const auto& each : mHandedOut) EXPECT_EQ(passwords.GetPassword(each.first), each.second);
    }

    void CheckRecords(SmClosed closed) const {
        const std::string folder = mBank / "kept/" + MediaColumnName + "/";
        const std::string primary = ReadText(folder + PrimaryIndexFileName), block = ReadText(folder + "block0.blk");
        if (primary.ends_with(ClosedMarker)) {
            // The index begins with the number of records. One byte is enough to compare, since
            // there are never more than five. If the number is not the new one, it must be the old
            // one.
            const std::string& records = primary[0] == char(mNew.records.size()) ? mNew.records : mOld.records;
            EXPECT_EQ(primary[0], char(records.size()));
            // The block file can be longer than its records, with zeros behind them, so the
            // comparison stops at the first zero byte.
            EXPECT_EQ(block.substr(0, block.find('\0')), records);
            // A complete secondary index has 8 bytes and another 40 for each record, for example
            // 208 for "abcde", and ends with the marker. Without records nothing is demanded of
            // it.
            const std::string secondary = ReadText(folder + "sindex0.idx");
            EXPECT_TRUE(records.empty() ||
                        (secondary.size() == 8 + 40 * records.size() && secondary.ends_with(ClosedMarker)));
        } else {
            // An open index is acceptable if a save was under way, which shows in different
            // records, or if nothing had been saved yet.
            EXPECT_TRUE(closed == SmClosed::Later || mOld.records != mNew.records || mOld.records.empty())
                << "A finished save was lost.";
            // Appending leaves the old records at the beginning, whatever follows them. Compacting
            // replaces the whole file, which then holds exactly the new records.
            EXPECT_TRUE(block.starts_with(mOld.records) || block == mNew.records);
        }
    }

    // Starts without a bank, so that creating one is among the steps that can fail.
    CmTestBank mBank{CmTestBank::SmStart::EmptyFolder};
    SmState mOld, mNew;
    std::map<std::uint32_t, std::string> mHandedOut;
    std::string mSyncKey;
};

class BankAfterFault : public testing::TestWithParam<CmFaultyFiles::SmFault> {};

TEST_P(BankAfterFault, HasTheOldStateOrTheNew) {
    const NmTesting::CmManualClock clock(NmTesting::SmSleeps::AdvanceTheClock);
    const NmTesting::CmSkippedSyncs skippedSyncs;
    // Ends with the first run that the fault does not reach, or with the first failure, as the
    // runs after it would mostly repeat the message.
    for (int failAt = 1, done = 0; !done && !HasFailure(); ++failAt) {
        SCOPED_TRACE(failAt);
        CmBankLife life;
        {
            const CmFaultyFiles files(failAt, GetParam());
            life.Run();
            done = !files.HasStruck();
        }
        // The undisturbed run must come late. If it came within the first 100, the faults would
        // not be reaching most of the bank's changes.
        EXPECT_TRUE(!done || failAt > 100);
        // With AllAfter, the closing bank can no longer write a cache file with wrong counts, so a
        // strict comparison is possible.
        life.Check(GetParam() == CmFaultyFiles::SmFault::Once ? CmBankLife::SmCache::MayDiffer
                                                              : CmBankLife::SmCache::MatchesTheDisk);
    }
}
INSTANTIATE_TEST_SUITE_P(, BankAfterFault,
                         testing::Values(CmFaultyFiles::SmFault::Once, CmFaultyFiles::SmFault::AllAfter),
                         [](const auto& info) { return info.index == 0 ? "Once" : "FromThenOn"; });

// Must keep the order of the values in the instantiation below, because the index of the parameter
// picks the name.
constexpr const char* LossNames[] = {"Everything", "ContentsOnly", "NamesOnly"};
class BankAfterPowerCut : public testing::TestWithParam<CmPowerCut::SmLoss> {};

TEST_P(BankAfterPowerCut, HasTheOldStateOrTheNew) {
    const NmTesting::CmManualClock clock(NmTesting::SmSleeps::AdvanceTheClock);
    const NmTesting::CmSkippedSyncs skippedSyncs;
    for (int cutAt = 1, done = 0; !done && !HasFailure(); ++cutAt) {
        SCOPED_TRACE(cutAt);
        CmBankLife life;
        {
            // Needs the folder of the life, which is therefore created first and outlives the
            // power cut.
            const CmPowerCut power(life.GetFolder(), cutAt, GetParam());
            life.Run();
            done = !power.HasStruck();
        }
        EXPECT_TRUE(!done || cutAt > 100);
        // Index files may have to be repaired after a cut, so the used space of the two openings
        // is not compared here.
        life.Check(CmBankLife::SmCache::MatchesTheDisk, CmBankLife::SmClosed::Later);
    }
}
INSTANTIATE_TEST_SUITE_P(, BankAfterPowerCut,
                         testing::Values(CmPowerCut::SmLoss::Everything, CmPowerCut::SmLoss::ContentsOnly,
                                         CmPowerCut::SmLoss::NamesOnly),
                         [](const auto& info) { return LossNames[info.index]; });

TEST(BankSettings, MatchTheFileAfterAFailedSave) {
    const NmTesting::CmManualClock clock(NmTesting::SmSleeps::AdvanceTheClock);
    const NmTesting::CmSkippedSyncs skippedSyncs;
    SmBankConfigurationUpdate update;
    update.maxSize = 1 << 20;
    for (int failAt = 1, done = 0; !done; ++failAt) {
        SCOPED_TRACE(failAt);
        CmTestBank bank;
        try {
            // Ends with the try block, so the reopening below reads the file without faults. The
            // bank was created before it and is always intact at first.
            const CmFaultyFiles files(failAt, CmFaultyFiles::SmFault::AllAfter);
            bank->ApplyConfiguration(update);
            done = true;
        } catch (const CmError&) {
        }
        // After a failure either limit is acceptable, but the bank must go by the one that a
        // reopened bank reads from the file.
        const std::uint64_t limit = bank->GetMaximumSize();
        EXPECT_TRUE(!done || limit == 1 << 20);
        bank.Reopen();
        EXPECT_EQ(bank->GetMaximumSize(), limit);
    }
}

TEST(BankPasswords, MatchTheFileAfterAFailedSave) {
    const NmTesting::CmManualClock clock(NmTesting::SmSleeps::AdvanceTheClock);
    const NmTesting::CmSkippedSyncs skippedSyncs;
    for (int failAt = 1, done = 0; !done; ++failAt) {
        SCOPED_TRACE(failAt);
        CmTestBank bank;
        // Declared outside the try block, so that the faults go on in the handler and the second
        // attempt to add the password fails as well.
        CmFaultyFiles files(failAt, CmFaultyFiles::SmFault::AllAfter);
        try {
            bank->ChangeMasterPassword("new");
            bank->AddPassword("key");
            done = true;
        } catch (const CmError&) {
            EXPECT_THROW(bank->AddPassword("key"), CmError) << "A selector is handed out only if it is stored.";
        }
        EXPECT_TRUE(CmStorageBank::CheckMasterPassword(bank->GetMasterPassword(), bank.GetPath()));
        files.FailAt(CmFaultyFiles::Never);
        // Failed attempts have used up no selector, so this is the first. If the loop's last run
        // has already stored "key", the same password gets the same selector again.
        EXPECT_EQ(bank->AddPassword("key"), 1u);
        bank.password = bank->GetMasterPassword();
        bank.Reopen();
        // The selector 2 shows that "key" was in the file and that counting goes on after it.
        EXPECT_EQ(bank->AddPassword("another"), 2u);
    }
}

}  // namespace
