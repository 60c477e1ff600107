// Opening existing banks: from the cache file, from the catalogue and by listing.
#include <gmock/gmock.h>

#include "Database/Bank/ConfigurationSerializer.h"
#include "Database/BankLoader/TableDatabaseScope.h"
#include "Database/BankLoader/TableIntegrityProgress.h"
#include "Database/Catalogue/TableDatabase.h"
#include "Database/Encryption/EncryptionHelper.h"
#include "Database/Errors/DatabaseError.h"
#include "Database/StorageBank/BankForTests.h"
#include "Testing/FaultyFiles.h"
#include "Testing/FipsMode.h"
#include "Testing/ManualClock.h"
#include "Testing/OrdinaryUser.h"
#include "Testing/Program.h"

using namespace NmDatabase;
using NmError::CmError;
using NmTesting::CmTestBank;
using NmTesting::ReadText;
using NmTesting::WriteText;
using NmTimeStamp::CmTimeStamp;
using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using RecoveryAction = ITableDatabase::RecoveryAction;
namespace fs = std::filesystem;

namespace {

// The order of the names is the order of the load result. Tests compare it with ElementsAre, so a
// table that moves, repeats or vanishes makes them fail.
std::vector<std::string> NamesOf(const LoadResult& result) {
    std::vector<std::string> names;
    for (const LoadedTableEntry& table : result.tables) names.push_back(table.name);
    return names;
}

// Everything that the tables store, and their passwords.
std::string Describe(const LoadResult& result) {
    // The texts are joined in load order, so two results match only if their tables also come in
    // the same sequence. The table pointer is used unchecked: a result with a table that was not
    // opened, such as the one waiting for repair in CatalogueRowsAreCheckedBeforeUse, cannot be
    // described.
    std::string text;
    for (const LoadedTableEntry& table : result.tables)
        text += ConfigurationSerializer::SerializeTableCacheInformation(table.tableBank->GetCacheInformation()) +
                table.tableBank->GetPassword() + "\n";
    return text;
}

// Folders, pipes and other special files are recorded with empty text, so that their appearance or
// removal shows up in a comparison while a pipe is not read. An empty file and a folder of the
// same name look alike here.
std::map<std::string, std::string> Snapshot(const std::string& folder) {
    std::map<std::string, std::string> files;
    for (const auto& entry : fs::recursive_directory_iterator(folder))
        files[entry.path()] = entry.is_regular_file() ? ReadText(entry.path()) : "";
    return files;
}

// Builds a bank with three tables, keeps their description as the reference, and lets each test
// damage, reopen and compare. A load can draw on the cache file, the catalogue or a listing of the
// folders, and the helpers check which one was used. The fixture itself fills no catalogue: a test
// that wants one calls FillCatalogue first, then ReopenWithCatalogue.
class Loading : public testing::Test {
protected:
    Loading() {
        mBank.password = "master";
        mBank.Construct().OpenNew(mBank.password);
        // The spaces at both ends, the ampersand and the angle brackets must survive being written
        // to XML and read back. The names are already in byte order, which is the order that the
        // tests expect from a load.
        for (const char* name : {" a & b ", "plain", "secret"}) {
            const auto table = mBank->CreateTableBank(name, "<Door>", "Site", "camera");
            CmColumnBank* const column = table->CreateNewColumnBank(MediaColumnName);
            table->CreateNewColumnBank(MotionColumnName);
            column->CreateBlockFile(0, mBank.settings);
            column->AddTimeSlice({CmTimeStamp(1000), CmTimeStamp(2000)});
            // The largest 64-bit value shows whether a number is cut short on its way through the
            // files.
            column->SetMetaDataOfLastRecord(UINT64_MAX);
            // The name is compared as std::string, since comparing two char pointers would compare
            // addresses. Only this table refers to a stored password, so tests about password
            // selections edit its settings.
            if (name == std::string("secret"))
                table->SetEncryption(password_selection_t{mBank->AddPassword("key")}, "", "key",
                                     encryption_algorithm_t::Aes, 512);
            table->SaveConfigurationWithCache();
            // The running total of the bank is compared with the sizes measured on disk after each
            // table, which ties a discrepancy to the table that caused it.
            EXPECT_EQ(mBank->GetUsedSpace(), mBank.MeasureUsedSpace());
            // The entry shares the table object with the bank, so a later change through mCreated,
            // such as SetDamaged, is seen by the bank as well.
            mCreated.tables.push_back({name, table, {}, {}, {}});
        }
        mDescription = Describe(mCreated);
    }

    // Stores one row for each table, in the form that the cache uses, and then writes the same
    // sync key to the catalogue and to the bank. The equal keys are what lets a load accept the
    // catalogue: with a different key in the bank, the load lists the folders instead.
    void FillCatalogue() {
        mCatalogue->Create("test-bank", mBank.GetPath());
        mCatalogue->Register("test-bank");
        for (const LoadedTableEntry& table : mCreated.tables)
            mCatalogue->Add(
                "test-bank", table.name, RecoveryAction::None,
                ConfigurationSerializer::SerializeTableCacheInformation(table.tableBank->GetCacheInformation()));
        mCatalogue->SetSyncKey("test-bank", "key");
        mBank->WriteStorageSyncKey("key");
    }
    // Opens a newly constructed bank through the catalogue. The storage is unregistered first
    // because FillCatalogue, or an earlier call that ended with KeepRegistration, may have left it
    // registered. Whether the catalogue must be filled again is copied to mPopulateNeeded, because
    // the scope that knows it ends with this method.
    LoadResult ReopenWithCatalogue(SmRepairInfo* repairInfo = nullptr) {
        mCatalogue->UnregisterAllStorages();
        TableDatabaseScope scope(mWrapper);
        ITableDatabase& catalogue = scope.Begin(mBank.Construct());
        LoadResult result = scope.OpenStorageBank(*mBank, mBank.password, catalogue, repairInfo);
        mPopulateNeeded = scope.IsPopulateNeeded();
        scope.KeepRegistration();
        return result;
    }
    // Checks the source as well as the content, because the sources are meant to give equal tables
    // and a load that fell back to another one would otherwise go unnoticed.
    void ExpectTheCreatedTables(const LoadResult& result, SmLoadSource source) {
        EXPECT_EQ(result.source, source);
        EXPECT_EQ(Describe(result), mDescription);
        EXPECT_EQ(mBank->GetUsedSpace(), mBank.MeasureUsedSpace());
    }
    // Taking the events also removes them, so each call returns only what was reported since the
    // last one. A message reads as number, severity and text, for example "6005 INFO Writing cache
    // file ...".
    std::vector<std::string> TakeMessages() {
        std::vector<std::string> messages;
        for (const CmDatabaseEvent& event : mBank.events.Take())
            messages.push_back(std::to_string(static_cast<int>(event.GetId())) + " " + event.GetSeverityName() + " " +
                               event.GetMessage());
        return messages;
    }

    // The order of these members matters. The clock and the skipped syncs are in place before the
    // bank is built and outlive it, the catalogue needs the folder of the bank, and the wrapper
    // needs both the events and the catalogue.
    const NmTesting::CmManualClock mClock{NmTesting::SmSleeps::AdvanceTheClock};
    const NmTesting::CmSkippedSyncs mSkippedSyncs{};
    CmTestBank mBank{CmTestBank::SmStart::EmptyFolder};
    const std::shared_ptr<TableDatabase> mCatalogue = std::make_shared<TableDatabase>(
        mBank.folder.GetPath(), PragmaMap{{"journal_mode", "truncate"}, {"synchronous", "EXTRA"}});
    TableDatabaseWrapper mWrapper{mBank.events, mCatalogue};
    LoadResult mCreated;
    std::string mDescription;
    bool mPopulateNeeded = false;
};

TEST_F(Loading, AllThreeSourcesGiveTheSameTables) {
    const std::string path = "'" + mBank.GetPath() + "'", cache = "'" + mBank / CacheFileName + "'";
    FillCatalogue();
    mBank->EnableCacheFile(SmWriteCacheFile::No);
    // The cache file wins although the catalogue is filled and its key matches. The messages show
    // that the file was written before the load read it.
    ExpectTheCreatedTables(ReopenWithCatalogue(), SmLoadSource::CacheFile);
    EXPECT_THAT(TakeMessages(),
                ElementsAre("6005 INFO Writing cache file for bank " + path + " begun!",
                            "6007 INFO Writing cache file for bank " + path + " succeeded!",
                            "6002 INFO Reading existing cache file " + cache + " begun!",
                            "6004 INFO Reading existing cache file " + cache + " completed successfully!"));
    mBank->EnableCacheFile(SmWriteCacheFile::Yes);
    EXPECT_THAT(TakeMessages(), ElementsAre()) << "The file is current.";
    // An independent parser checks that the files are well-formed, so an escaping error that the
    // bank's own reader would tolerate is still found. The cache file contains the table name with
    // the ampersand.
    for (const char* name : {"config.xml", "cache.xml", "secret/config.xml"})
        EXPECT_EQ(NmTesting::CmProgram({"xmllint", "--noout", mBank / name}).Wait(), 0) << name;

    mBank.Close();
    // Without the cache file the catalogue is next in line, and its key still equals that of the
    // bank.
    fs::remove(mBank / CacheFileName);
    ExpectTheCreatedTables(ReopenWithCatalogue(), SmLoadSource::Catalogue);
    EXPECT_FALSE(mPopulateNeeded);
    EXPECT_THAT(TakeMessages(),
                ElementsAre("2015 WARNING Rebuilding missing bank cache file from table database for " + path + "!",
                            "2028 INFO Reading existing table database for " + path + " begun.",
                            "2028 INFO Reading existing table database for " + path + " completed."));

    // Only the bank gets the new key, so the catalogue no longer matches and the folders are
    // listed. The catalogue then has to be filled again.
    mBank->WriteStorageSyncKey("another key");
    ExpectTheCreatedTables(ReopenWithCatalogue(), SmLoadSource::Listing);
    EXPECT_TRUE(mPopulateNeeded);
    // Both objects make one step, but only the one for a listing reports it: the expected messages
    // end with a single line for 1 of 7. Percentages are rounded, so 2 of 3 gives 67 and 1 of 7
    // gives 14.
    TableIntegrityProgress(*mBank, 7, mBank.events, 0, SmLoadSource::Listing).Step();
    TableIntegrityProgress(*mBank, 7, mBank.events, 0, SmLoadSource::Catalogue).Step();
    EXPECT_THAT(TakeMessages(), ElementsAre("2015 WARNING Rebuilding missing bank cache file for " + path +
                                                ". This can be a very time consuming operation!",
                                            "2028 INFO Listing all files and folders of bank " + path + " begun!",
                                            "2028 INFO Listing all files and folders of bank " + path +
                                                " completed. It contained 4 files and 3 folders.",
                                            "2028 INFO Table folder enumeration 33% complete (1/3).",
                                            "2028 INFO Table folder enumeration 67% complete (2/3).",
                                            "2028 INFO Table folder enumeration 100% complete (3/3).",
                                            "2028 INFO Analyzing table integrity 14% complete (1/7)."));
}

TEST_F(Loading, ABrokenCatalogueIsRebuiltButAnUnusableOneIsAnError) {
    const std::string file = mBank.folder / "test-bank.sqlite3";
    // An SQLite database starts with a fixed header, so a file full of the letter x is not one.
    // The load must replace it and list the folders, not fail.
    WriteText(file, std::string(4096, 'x'));
    ExpectTheCreatedTables(ReopenWithCatalogue(), SmLoadSource::Listing);
    EXPECT_TRUE(mPopulateNeeded);

    // A catalogue without the journal and synchronisation settings is refused with an exception.
    // Unlike damaged content, a wrong configuration is not cured by rebuilding.
    TableDatabaseWrapper unsafe(mBank.events, std::make_shared<TableDatabase>(mBank.folder.GetPath(), PragmaMap{}));
    EXPECT_THAT([&] { PrepareStorage(unsafe, *mBank); },
                testing::ThrowsMessage<CmDatabaseError>(HasSubstr("Invalid pragma configuration")));

    // Permission bits do not stop root, so the read-only file has an effect only while the test
    // acts as an ordinary user. A file that cannot be written is reported and not rebuilt.
    const NmTesting::CmOrdinaryUser user({mBank.folder.GetPath(), file});
    fs::permissions(file, fs::perms::owner_read);
    EXPECT_THAT([&] { PrepareStorage(mWrapper, *mBank); },
                testing::ThrowsMessage<CmDatabaseError>(HasSubstr("'test-bank'. Insufficient access rights")));
}

TEST_F(Loading, ACorruptCacheFileIsSetAside) {
    mBank->EnableCacheFile(SmWriteCacheFile::No);
    mBank.Close();
    const std::string good = ReadText(mBank / CacheFileName);
    // Replaces the last occurrence, which belongs to the last table, "secret"; the tables before
    // it use the same tags and column names. If the text is not found, replace throws, so a
    // changed file format cannot turn a case into a test of an intact file.
    const auto with = [&](const std::string& from, const std::string& to) {
        return std::string(good).replace(good.rfind(from), from.size(), to);
    };
    // The cases are a file that lacks its last three characters, a table name that leads out of
    // the bank, a table without a name, a column name that leads out of its table, and a selection
    // of password 9, which the bank does not have. One such entry is enough to reject the whole
    // file.
    for (const std::string& bad :
         {good.substr(0, good.size() - 3), with("secret", "../secret"), with("<name>secret</name>", ""),
          with(MotionColumnName, "../x"), with("<password_selection>1", "<password_selection>9")}) {
        WriteText(mBank / CacheFileName, bad);
        mBank.events.Take();
        ExpectTheCreatedTables(mBank.Reopen(), SmLoadSource::Listing);
        // The rejected file is kept byte for byte under its other name, and the next round
        // replaces the one from the round before.
        EXPECT_EQ(ReadText(mBank / CorruptCacheFileName), bad);
        EXPECT_THAT(TakeMessages(), Contains(HasSubstr("6003 WARNING Reading existing CACHE.XML in " + mBank.GetPath() +
                                                       "' failed. Corrupt cache file has been renamed")));
    }
}

TEST_F(Loading, CatalogueRowsAreCheckedBeforeUse) {
    FillCatalogue();
    // One row has a name that leads out of the bank and asks for deletion, the other has a
    // harmless name but data that names the parent folder. Both are dropped, and the remaining
    // rows are still used.
    mCatalogue->Add("test-bank", "../outside", RecoveryAction::Delete, "");
    mCatalogue->Add("test-bank", "x", RecoveryAction::None,
                    ConfigurationSerializer::SerializeTableCacheInformation({"..", 0, {}, {}}));
    mCatalogue->Update("test-bank", "plain", RecoveryAction::RepairInBackground, "data");
    const LoadResult result = ReopenWithCatalogue();
    ASSERT_THAT(NamesOf(result), ElementsAre(" a & b ", "plain", "secret"));
    // A table with a pending recovery action is not opened. Its state and its data are passed on
    // as they are, even though "data" is no valid description of a table.
    EXPECT_EQ(result.tables[1].tableBank, nullptr);
    EXPECT_EQ(result.tables[1].state, RecoveryAction::RepairInBackground);
    EXPECT_EQ(result.tables[1].data, "data");

    // The number 77 is no known action. In contrast to a bad name, it makes the load give up the
    // catalogue altogether, list the folders and ask for the catalogue to be filled again.
    mCatalogue->UpdateState("test-bank", "secret", RecoveryAction{77});
    ExpectTheCreatedTables(ReopenWithCatalogue(), SmLoadSource::Listing);
    EXPECT_TRUE(mPopulateNeeded);
    EXPECT_THAT(TakeMessages(), Contains(HasSubstr("2028 WARNING Reading table database for storage")));
}

TEST_F(Loading, ADamagedFolderDoesNotKeepTheOthersFromLoading) {
    const struct {
        const char* name;
        std::function<void(const std::string&)> damage;
    } cases[] = {
        {"NoConfiguration", [](const std::string& table) { fs::remove(table + "/config.xml"); }},
        {"NoXml", [](const std::string& table) { WriteText(table + "/config.xml", "<bank"); }},
        {"Pipe",
         [](const std::string& table) {
             // The file has to go first, because mkfifo fails if the name exists. Opening a pipe
             // for reading normally blocks until somebody writes, so a load without a precaution
             // would hang here.
             fs::remove(table + "/config.xml");
             ::mkfifo((table + "/config.xml").c_str(), 0600);
         }},
        {"NoColumn", [](const std::string& table) { fs::create_directory(table + "/x"); }},
        {"FolderInColumn",
         [](const std::string& table) { fs::create_directory(table + "/" + MediaColumnName + "/x"); }},
    };
    // This folder is not a table. It must appear neither in the names nor as a damaged table.
    fs::create_directory(mBank / "lost+found");
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        fs::copy(mBank / "secret", mBank / "broken", fs::copy_options::recursive);
        // With the copy still there, the settings would be restored from it and the cases that
        // damage config.xml would test nothing.
        fs::remove(mBank / "broken/config_copy.xml");
        c.damage(mBank / "broken");
        WriteText(mBank / "broken/repair.txt", "");
        const LoadResult result = mBank.Reopen();
        ASSERT_THAT(NamesOf(result), ElementsAre(" a & b ", "broken", "plain", "secret"));
        // The table stays in the result, flagged and without columns. The first flag follows
        // repair.txt and the second temporary.txt. When both files exist, only the second is set,
        // as the check further down shows.
        EXPECT_EQ(result.tables[1].openResult, (OpenResult{SmOpenStatus::Opened, true, false, true, false}));
        EXPECT_TRUE(result.tables[1].tableBank->GetColumnBanks().empty());
        EXPECT_THROW(mBank->CreateTableBankFromRepair("broken"), CmError);
        mBank->EnableCacheFile(SmWriteCacheFile::Yes);
        // A flagged table is left out of the cache file, so a load from that file does not list
        // it. The file is then removed to make the next load look at the folders again.
        EXPECT_THAT(NamesOf(mBank.Reopen()), ElementsAre(" a & b ", "plain", "secret"));
        fs::remove(mBank / CacheFileName);

        WriteText(mBank / "broken/temporary.txt", "");
        EXPECT_EQ(mBank.Reopen().tables[1].openResult, (OpenResult{SmOpenStatus::Opened, false, true, true, false}));
        mBank->RemoveTableBank("broken");
        EXPECT_EQ(mBank->GetUsedSpace(), mBank.MeasureUsedSpace());
    }
}

TEST_F(Loading, LostOrDamagedSettingsOfATableComeFromTheirCopy) {
    const std::string file = mBank / "secret/config.xml", text = ReadText(file);
    const auto with = [&](const std::string& from, const std::string& to) {
        return std::string(text).replace(text.find(from), from.size(), to);
    };
    // The copy replaces settings that are absent or cannot be parsed. Settings that are
    // well-formed but differ from the copy win, since a program that knows no copy may have saved
    // them, and they stay untouched on disk.
    const struct {
        const char* name;
        std::optional<std::string> content;
        bool isRestored;
    } cases[] = {
        {"Missing", std::nullopt, true},
        {"Cut", text.substr(0, text.size() / 2), true},
        {"Zeroed", std::string(text.size(), '\0'), true},
        {"SavedByAnOlderVersionWithOneOtherBit", with("selection>1", "selection>0"), false},
        {"SavedByAnOlderVersion", with("<bank version=\"1.2\">", "<bank version=\"1.2\"><group>new</group>"), false},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        c.content ? WriteText(file, *c.content) : void(fs::remove(file));
        mBank.events.Take();
        const LoadResult result = mBank.Reopen();
        ASSERT_THAT(NamesOf(result), ElementsAre(" a & b ", "plain", "secret"));
        EXPECT_FALSE(result.tables[2].openResult.configurationUnreadable);
        EXPECT_EQ(ReadText(file), c.isRestored ? text : *c.content);
        // The flag converts to 1 or 0, so the message must come exactly once after a restoration
        // and not at all otherwise.
        EXPECT_THAT(TakeMessages(), Contains(HasSubstr("are taken from 'config_copy.xml'")).Times(c.isRestored));
        EXPECT_EQ(mBank->GetUsedSpace(), mBank.MeasureUsedSpace());
    }
}

// An earlier version has changed the master password, and knows no copy.
TEST_F(Loading, AnOldCopyOfTheBanksSettingsAcceptsNoOldPassword) {
    mBank.Close();
    const std::string old = ReadText(mBank / ConfigCopyFileName);
    mBank.Reopen();
    mBank->ChangeMasterPassword("new");
    mBank.Close();
    const std::string text = ReadText(mBank / ConfigFileName);
    // The outdated copy now lies beside the current settings, and mBank.password is still
    // "master". The load must fail even though the copy would accept that password, and it must
    // not overwrite the current settings with the copy.
    WriteText(mBank / ConfigCopyFileName, old);
    EXPECT_THROW(mBank.Reopen(), CmError);
    EXPECT_EQ(ReadText(mBank / ConfigFileName), text);
}

TEST_F(Loading, ATableWithoutItsPasswordIsLeftWhereItIs) {
    const std::string text = ReadText(mBank / "secret/config.xml");
    fs::remove(mBank / "secret/config_copy.xml");
    // The 11 is the length of "selection>1". Without the copy there is nothing to restore from,
    // and no password 9 exists, so the table is reported as skipped instead of being flagged as
    // damaged.
    WriteText(mBank / "secret/config.xml", std::string(text).replace(text.find("selection>1"), 11, "selection>9"));
    const LoadResult result = mBank.Reopen();
    EXPECT_THAT(NamesOf(result), ElementsAre(" a & b ", "plain"));
    EXPECT_THAT(result.skipped, ElementsAre("secret"));
    // The bank holds only password 1, so the next number would be 2. It becomes 10 because the
    // skipped table still refers to 9, and a new password under that number would be taken for its
    // own.
    EXPECT_EQ(mBank->AddPassword("another key"), 10u) << "The table would be read with the wrong password.";

    WriteText(mBank / "secret/config.xml", text);
    EXPECT_THAT(NamesOf(mBank.Reopen()), ElementsAre(" a & b ", "plain", "secret"));
}

TEST_F(Loading, ATableWhoseCreationWasInterruptedIsTemporary) {
    fs::create_directory(mBank / "broken");
    // The first round leaves the folder empty and the second adds half-written settings under
    // their temporary name. In both the table counts as temporary, although no temporary.txt
    // exists.
    for (const char* leftover : {"", "<tab"}) {
        if (*leftover) WriteText(mBank / "broken/config.xml.tmp", leftover);
        const LoadResult result = mBank.Reopen();
        ASSERT_THAT(NamesOf(result), ElementsAre(" a & b ", "broken", "plain", "secret"));
        EXPECT_EQ(result.tables[1].openResult, (OpenResult{SmOpenStatus::Opened, false, true, false, false}));
    }
    mBank->RemoveTableBank("broken");
    EXPECT_FALSE(fs::exists(mBank / "broken"));
    EXPECT_EQ(mBank->GetUsedSpace(), mBank.MeasureUsedSpace());
}

// Calls back before each open, and lets it fail with EMFILE if the callback returns false.
struct SmWatchedOpens : NmTesting::CmForwardingFiles {
    explicit SmWatchedOpens(std::function<bool(std::string_view)> callback) : allows(std::move(callback)) {}
    int Open(int folder, const char* path, int flags, mode_t mode) override {
        if (allows(path)) return mNext.Open(folder, path, flags, mode);
        // EMFILE means that the process has too many open files. It says nothing about the state
        // of the table, which makes it a good example of a failure that passes.
        errno = EMFILE;
        return -1;
    }
    std::function<bool(std::string_view)> allows;
};

TEST_F(Loading, APassingFailureNeitherFlagsATableNorForgetsIt) {
    FillCatalogue();
    // The open fails in turn for the table folder, its settings and a column folder. The paths are
    // compared by their ending, so "/plain" does not also match "/plain/config.xml".
    for (const std::string& failing :
         {std::string("/plain"), std::string("/plain/config.xml"), std::string("/plain/") + MediaColumnName}) {
        SCOPED_TRACE(failing);
        {
            // The inner block ends the interference before the bank is opened again. The object
            // needs no further mention, since it acts for as long as it exists.
            const SmWatchedOpens opens([&](std::string_view path) { return !path.ends_with(failing); });
            EXPECT_THAT(NamesOf(mBank.Reopen()), ElementsAre(" a & b ", "secret"));
        }
        EXPECT_THAT(TakeMessages(), Contains(HasSubstr("2028 WARNING Table folder 'plain'")));
        // The bank currently lacks "plain". Even with the cache file enabled and the sync key
        // equal to that of the catalogue, the next load must list the folders and find all three
        // tables, or a short failure would hide the table for good.
        mBank->EnableCacheFile(SmWriteCacheFile::No);
        mBank->WriteStorageSyncKey("key");
        ExpectTheCreatedTables(ReopenWithCatalogue(), SmLoadSource::Listing);
    }
}

TEST_F(Loading, AnInputOutputErrorDoesNotFlagATable) {
    struct SmUnreadable : NmTesting::CmForwardingFiles {
        ssize_t Read(int, void*, std::size_t) override {
            errno = EIO;
            return -1;
        }
    } unreadable;
    // The settings can be opened but not read. The call must throw, because an OpenResult with
    // flags would present an intact table as one that needs repair.
    EXPECT_THROW(mBank->OpenTableBankForRepair("plain", nullptr, SmRegisterTable::No), CmError);
}

TEST_F(Loading, TheSecondOfTwoFoldersThatDifferInCaseIsLeftAlone) {
    fs::copy(mBank / "plain", mBank / "PLAIN", fs::copy_options::recursive);
    // Upper case sorts before lower case, so "PLAIN" comes first and is loaded, while "plain" is
    // only reported. This requires a file system that distinguishes case.
    EXPECT_THAT(NamesOf(mBank.Reopen()), ElementsAre(" a & b ", "PLAIN", "secret"));
    EXPECT_THAT(TakeMessages(), Contains(HasSubstr("2028 WARNING Table folder 'plain'")));
    // Table names are matched without regard to case, so this name finds the loaded table. The
    // folder that is deleted must be the one it was loaded from, not the one whose spelling fits
    // the argument.
    mBank->RemoveTableBank("plain");
    EXPECT_TRUE(fs::exists(mBank / "plain") && !fs::exists(mBank / "PLAIN"));
}

TEST_F(Loading, AStopRequestEndsTheLoadWithinOneTable) {
    FillCatalogue();
    VoidTableDatabase noCatalogue;
    for (const char* stopAt : {"/plain/config.xml", "/secret/config.xml"}) {
        SmRepairInfo repairInfo;
        const SmWatchedOpens opens([&](std::string_view path) {
            // The check comes before the request, so the first open of the chosen file passes.
            // After that only the same file may still be opened. Stopping at "secret", the last
            // table, shows that even an almost complete load returns no tables.
            EXPECT_TRUE(!repairInfo.IsStopRequested() || path.ends_with(stopAt)) << path;
            if (path.ends_with(stopAt)) repairInfo.RequestStop();
            return true;
        });
        const LoadResult result = mBank.Construct().OpenExisting(mBank.password, noCatalogue, &repairInfo);
        EXPECT_EQ(result.source, SmLoadSource::Stopped);
        EXPECT_TRUE(result.tables.empty());
    }
    SmRepairInfo repairInfo;
    // Here the stop is requested before the load begins, and a matching catalogue does not get
    // around it. The same bank object can then be opened normally.
    repairInfo.RequestStop();
    EXPECT_EQ(ReopenWithCatalogue(&repairInfo).source, SmLoadSource::Stopped);
    ExpectTheCreatedTables(mBank->OpenExisting(mBank.password, noCatalogue, nullptr), SmLoadSource::Listing);
}

TEST_F(Loading, TheCacheFileSparesEveryLookAtATable) {
    mBank->EnableCacheFile(SmWriteCacheFile::No);
    mBank.Close();
    // With the table folders gone, whatever the load returns must come from the cache file. Only
    // the descriptions are compared, because the measured space no longer fits the recorded one.
    for (const LoadedTableEntry& table : mCreated.tables) fs::remove_all(mBank / table.name);
    EXPECT_EQ(Describe(mBank.Reopen()), mDescription);
}

TEST_F(Loading, TheCacheFileLeavesOutOnlyTheTableWithAnUnreadableColumn) {
    // The damaged column belongs to " a & b ". Its table is missing from the file that is written
    // next, but the file stays valid for the other two.
    mCreated.tables.front().tableBank->GetColumnBanks().front()->SetDamaged(true);
    mBank->EnableCacheFile(SmWriteCacheFile::Yes);
    const LoadResult result = mBank.Reopen();
    EXPECT_EQ(result.source, SmLoadSource::CacheFile);
    EXPECT_THAT(NamesOf(result), ElementsAre("plain", "secret"));
}

TEST_F(Loading, AWrongPasswordChangesNothing) {
    // A leftover of an interrupted save is part of the snapshot, so tidying up before the password
    // has been checked would also count as a change.
    WriteText(mBank / TemporaryConfigFileName, "<bank");
    const auto before = Snapshot(mBank.GetPath());
    mBank.password = "wrong";
    EXPECT_THROW(mBank.Reopen(), CryptographicError);
    EXPECT_THAT(mBank.events.TakeIds(), ElementsAre(SmEventId::LoadBankConfigurationFailed));
    EXPECT_THROW(mBank->ApplyConfiguration({}), CmDatabaseError) << "A save would destroy the stored passwords.";
    EXPECT_FALSE(CmStorageBank::CheckMasterPassword("wrong", mBank.GetPath()));
    EXPECT_FALSE(CmStorageBank::CheckMasterPassword("master", mBank / "missing"));
    EXPECT_EQ(Snapshot(mBank.GetPath()), before);
}

TEST_F(Loading, AnInterruptedReplacementIsFinished) {
    // This is the state just before the last step of a replacement: the new settings are complete
    // but still have their temporary name. The load must finish the renaming and remove the old
    // backup.
    fs::rename(mBank / ConfigFileName, mBank / TemporaryConfigFileName);
    WriteText(mBank / "config.backup.xml", "");
    ExpectTheCreatedTables(mBank.Reopen(), SmLoadSource::Listing);
    EXPECT_FALSE(fs::exists(mBank / TemporaryConfigFileName) || fs::exists(mBank / "config.backup.xml"));
}

TEST_F(Loading, AReadOnlyBankStaysUnchanged) {
    mBank->EnableCacheFile(SmWriteCacheFile::No);
    mBank.Close();
    WriteText(mBank / TemporaryConfigFileName, "<bank");
    WriteText(mBank / "archives_cache.xml", "");
    // The first round has a valid cache file, the second a broken one, which a writable bank would
    // rename. A read-only bank has to list the folders and leave the file where it is.
    for (const SmLoadSource source : {SmLoadSource::CacheFile, SmLoadSource::Listing}) {
        if (source == SmLoadSource::Listing) WriteText(mBank / CacheFileName, "<bank");
        const auto before = Snapshot(mBank.GetPath());
        // The capital X keeps folders searchable without making ordinary files executable. As root
        // would ignore these permissions, the bank is opened as an ordinary user.
        ASSERT_EQ(NmTesting::CmProgram({"chmod", "-R", "a=rX", mBank.folder.GetPath()}).Wait(), 0);
        {
            const NmTesting::CmOrdinaryUser user({});
            const NmTesting::CmFaultyFiles changes;
            const LoadResult result = mBank.Reopen(SmBankAccess::ReadOnly);
            ExpectTheCreatedTables(result, source);
            EXPECT_THAT(mBank.events.TakeIds(),
                        Contains(source == SmLoadSource::Listing ? SmEventId::ReadingCacheFileProblem
                                                                 : SmEventId::BankIsReadOnly));
            // These calls would normally write to the bank. Here they must succeed in memory only,
            // closing included. The new password gets number 2, because "key" has number 1.
            result.tables[0].tableBank->FindColumnBank(MediaColumnName)->ClearTimeSlice();
            result.tables[0].tableBank->SaveConfiguration();
            EXPECT_EQ(mBank->AddPassword("in memory"), 2u);
            mBank->WriteStorageSyncKey("key");
            mBank->EnableCacheFile(SmWriteCacheFile::Yes);
            mBank.Close();
            EXPECT_EQ(changes.GetChangeCount(), 0);
        }
        // Write access is needed again for the next round, which replaces the cache file.
        ASSERT_EQ(NmTesting::CmProgram({"chmod", "-R", "u+w", mBank.folder.GetPath()}).Wait(), 0);
        EXPECT_EQ(Snapshot(mBank.GetPath()), before);
    }
}

TEST_F(Loading, NeverWaitsForAPipe) {
    // Opening a pipe can block until the other end is opened, so a mistake shows up as a test that
    // hangs. Loading, and then saving to the same names, must get past all four pipes.
    for (const char* name : {TemporaryConfigFileName, CacheFileName, SyncKeyFileName, DisplayNameFileName})
        ASSERT_EQ(::mkfifo((mBank / name).c_str(), 0600), 0);
    mBank.displayNames = SmDisplayNames::On;
    ExpectTheCreatedTables(ReopenWithCatalogue(), SmLoadSource::Listing);
    mBank->WriteStorageSyncKey("key");
    mBank->EnableCacheFile(SmWriteCacheFile::Yes);
    SmBankConfigurationUpdate update;
    update.description = "Name";
    mBank->ApplyConfiguration(update);

    mBank.Close();
    // With pipes in place of both the settings and their copy there is nothing left to load, so
    // the bank must report an error instead of waiting.
    for (const char* name : {ConfigFileName, ConfigCopyFileName}) {
        fs::remove(mBank / name);
        ASSERT_EQ(::mkfifo((mBank / name).c_str(), 0600), 0);
    }
    EXPECT_THAT([&] { mBank.Reopen(); },
                testing::ThrowsMessage<CmDatabaseError>(HasSubstr("Unable to find bank config")));
}

TEST(LoadingFormat11, ConvertsTheDesPasswords) {
    const std::string secretUnderPw = "80146380190A14AFA0F45A4AD5B6347B831A3947D156FF0F";
    const std::string outdated = CmEncryptionHelper::EncryptText(encryption_algorithm_t::Des, "earlier", "secret");
    // The valid password is in slot a and the outdated one in slot b, while the cookies of the
    // bank below are the other way round and slot b is selected there. The selection of the bank
    // therefore does not tell which slot of a table can be used.
    const std::string encryption =
        "<encryption><enabled>true</enabled><algorithm>DES</algorithm><passwords><password_a>" + secretUnderPw +
        "</password_a><password_b>" + outdated + "</password_b></passwords></encryption>";
    for (const SmLoadSource source : {SmLoadSource::Listing, SmLoadSource::CacheFile}) {
        CmTestBank bank(CmTestBank::SmStart::EmptyFolder);
        fs::create_directories(bank / "old");
        WriteText(
            bank / ConfigFileName,
            "<bank><max_size_in_mb>2</max_size_in_mb><encryption><password_selection>password_b</password_selection>"
            "<cookies><cookie_a>" +
                outdated + "</cookie_a><cookie_b>" + secretUnderPw + "</cookie_b></cookies></encryption></bank>");
        WriteText(bank / "old/config.xml", "<bank>" + encryption + "</bank>");
        if (source == SmLoadSource::CacheFile)
            WriteText(bank / CacheFileName, "<bank><table><name>old</name>" + encryption + "</table></bank>");
        // The cookie in slot a does belong to "earlier", but the bank selects slot b, so this
        // password must be refused.
        EXPECT_FALSE(CmStorageBank::CheckMasterPassword("earlier", bank.GetPath()));

        bank.password = "pw";
        const LoadResult result = bank.Reopen();
        EXPECT_EQ(result.source, source);
        EXPECT_EQ(result.tables.at(0).tableBank->GetPassword(), "secret");
        EXPECT_EQ(result.tables.at(0).tableBank->GetEncryptedPassword(), secretUnderPw);
        // Opening the bank has already rewritten its settings with the newer algorithm, whereas
        // the table keeps its DES text.
        EXPECT_THAT(ReadText(bank / ConfigFileName), HasSubstr("AES-256"));

        // The table is still in format 1.1, and its password is still protected with the old master password.
        bank->ChangeMasterPassword(bank.password = "new");
        EXPECT_EQ(bank.Reopen().tables.at(0).tableBank->GetPassword(), "secret");
        // The limit of 2 MB from the old settings, 2 << 20 = 2,097,152 bytes, survives the
        // conversion and the change of password.
        EXPECT_EQ(bank->GetMaximumSize(), 2u << 20);
        // DES is not available in FIPS mode. The password of the table is still protected with it,
        // so opening must fail with an error and not return a table with an unusable password.
        const NmTesting::CmFipsMode fips(true);
        EXPECT_THROW(bank.Reopen(), CryptographicError);
    }
}

}  // namespace
