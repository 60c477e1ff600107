// A real database in a temporary folder, for the tests of this module and of those above it. No worker runs: the
// queued repairs, archivings and deletions are done when the test asks for them. Link toolkit::DatabaseEngine.
//
//     NmTesting::CmTestDatabase database(SmCatalogue::SQLite);
//     database.Start({"a"});
//     database.Record("Gate", "a", 0, 10);
//     EXPECT_EQ(database.Read("Gate"), Numbers(0, 10));
#pragma once

#include <deque>
#include <functional>
#include <initializer_list>
#include <mutex>
#include <numeric>
#include <optional>
#include <string>
#include <unordered_set>
#include <vector>

#include "Database/Engine/Database.h"
#include "Database/Signing/CertificateForTests.h"
#include "Database/StorageBank/BankForTests.h"
#include "Database/Workers/ArchiveTaskManager.h"
#include "Database/Workers/Monitors.h"

namespace NmTesting {

enum class SmCatalogue { None, SQLite };

// Record n covers the n-th second after a fixed time, and its payload says n.
inline NmTimeStamp::CmTimeStamp TimeOfRecord(int number) {
    return NmTimeStamp::CmTimeStamp(1700000000000 + std::int64_t{number} * 1000);
}
inline std::string PayloadOfRecord(int number) { return "record " + std::to_string(number) + std::string(40, '.'); }
inline std::vector<int> Numbers(int begin, int end) {
    std::vector<int> numbers(static_cast<std::size_t>(end - begin));
    std::iota(numbers.begin(), numbers.end(), begin);
    return numbers;
}

// An open table with a write cursor. The destructor closes both and ignores failures.
class CmTestRecorder {
public:
    CmTestRecorder(NmDatabase::CmDatabase& database, const std::string& name, const std::string& bank,
                   NmDatabase::SmColumnSet columns = NmDatabase::SmColumnSet::StandardWithSignature)
        : mDatabase(database),
          mTable(database.Public_CreateTable({.name = name, .bankDirectory = bank, .columns = columns})) {
        try {
            mCursor = database.Public_OpenTableWriteCursor(*mTable);
        } catch (...) {
            database.Public_CloseTable(mTable);
            throw;
        }
    }
    ~CmTestRecorder() {
        NmDatabase::Attempt([this] { Close(); });
        mDatabase.Public_CloseTable(mTable);
    }
    CmTestRecorder(const CmTestRecorder&) = delete;
    CmTestRecorder& operator=(const CmTestRecorder&) = delete;

    NmDatabase::CmTable& GetTable() const { return *mTable; }
    void Write(int begin, int end) {
        for (int number = begin; number < end; ++number) Write(number, PayloadOfRecord(number));
    }
    void Write(int number, const std::string& payload) {
        static const std::string column = NmDatabase::MediaColumnName;
        NmDatabase::CmRecord record(NmDatabase::SmRecordData{TimeOfRecord(number), TimeOfRecord(number + 1), 0,
                                                             payload.size(), payload.data()});
        const NmDatabase::SmRecordToWrite toWrite{&record};
        Write({&column, 1}, {&toWrite, 1});
    }
    void Write(NmDatabase::CmColumnNames columns, NmDatabase::CmRecordsToWrite records) {
        mDatabase.Public_AddRecords(mState, *mTable, mCursor, columns, records);
    }
    void Close() {
        if (mCursor != nullptr) mDatabase.Public_CloseTableWriteCursor(*mTable, std::exchange(mCursor, nullptr));
    }

private:
    NmDatabase::CmDatabase& mDatabase;
    const NmDatabase::CmTablePtr mTable;
    NmDatabase::CmTableWriteCursor* mCursor = nullptr;
    NmDatabase::SmWriteCheckState mState;
};

enum class SmUnreadableRecords { Fail, Skip };

// Returns the numbers of the records of a table and its archives, and -1 for a record that has a wrong payload.
inline std::vector<int> ReadNumbers(NmDatabase::CmDatabase& database, const std::string& name,
                                    SmUnreadableRecords unreadable = SmUnreadableRecords::Fail) {
    const NmDatabase::CmTablePtr table = database.Public_OpenTable(name);
    NmDatabase::CmDatabase::CmReadCursorHandle cursor = nullptr;
    const auto close = [&] {
        if (cursor != nullptr) database.Public_CloseTableReadCursor(*table, cursor);
        database.Public_CloseTable(table);
    };
    std::vector<int> numbers;
    try {
        cursor = database.Public_OpenArchiveTableReadCursor(*table);
        const NmDatabase::CmColumnId column = cursor->GetColumnId(NmDatabase::MediaColumnName);
        for (bool more = cursor->MoveFirst(column); more; more = cursor->MoveNext(column)) {
            NmDatabase::SmRecordRequest request;
            try {
                cursor->GetRecords({&column, 1}, {&request, 1});
            } catch (const NmDatabase::CmDatabaseError&) {
                if (unreadable == SmUnreadableRecords::Fail) throw;
                continue;
            }
            // If the record has just been deleted, there is none, or the previous one is returned because it ends here.
            if (!request.record || request.record->GetBeginTime() != cursor->GetCurrentTimeStamp()) continue;
            const int number = static_cast<int>((request.record->GetBeginTime() - TimeOfRecord(0)).GetSeconds());
            const auto payload = request.record->GetPayload();
            const bool isRight = std::string(payload.begin(), payload.end()) == PayloadOfRecord(number);
            numbers.push_back(isRight ? number : -1);
        }
    } catch (...) {
        close();
        throw;
    }
    close();
    return numbers;
}

// Calls the function at each step of an archiving. It returns false to cancel.
class CmTestProgress final : public NmDatabase::ImArchiveProgressCallback {
public:
    explicit CmTestProgress(std::function<bool()> step = {}) : mStep(std::move(step)) {}
    void OnBegin() override {}
    bool OnProgress(double) override { return !mStep || mStep(); }
    void OnEnd() override {}

private:
    const std::function<bool()> mStep;
};

class CmTestDatabase final : private NmDatabase::ImArchiveScheduleMonitor,
                             private NmDatabase::ImArchiveTaskManager,
                             private NmDatabase::ImBankAvailabilityMonitor {
public:
    // The folder is in memory by default, because SQLite insists on syncing.
    explicit CmTestDatabase(SmCatalogue catalogue, const std::filesystem::path& parent = "/dev/shm") : folder(parent) {
        NmDatabase::SmBlockFileSettings& files = configuration.diskUtilization;
        files.precreateSizeRegular = files.precreateSizeSequence = files.precreateSizeSignature = 4096;
        configuration.tableSplit.minimumFreeDisk = 0;
        configuration.certificate = GetTestCertificate();
        if (catalogue == SmCatalogue::SQLite)
            configuration.tableDatabase = {folder / "catalogue",
                                           {{"journal_mode", "truncate"}, {"synchronous", "FULL"}}};
    }

    NmDatabase::CmDatabase* operator->() { return &*mDatabase; }
    NmDatabase::CmDatabase& operator*() { return *mDatabase; }
    // A bank's name is both its folder and its id.
    std::string GetPath(const std::string& bank) const { return folder / bank; }
    NmDatabase::SmBankInfo Describe(const std::string& bank) const {
        return {GetPath(bank), bank, {}, NmDatabase::SmBankValue::KeepTrying};
    }

    // Stops the database if it runs, starts a new one with the banks, and does their repairs.
    void Start(std::initializer_list<const char*> banks) {
        Start(banks, {events, archiveMap, *this, *this, *this, repairInfo});
        RunRepairs();
    }
    // For a test that brings real workers.
    void Start(std::initializer_list<const char*> banks, const NmDatabase::SmEngineServices& services) {
        Stop();
        mDatabase.emplace(configuration, services);
        mDatabase->Open();
        for (const char* const bank : banks) mDatabase->Public_AddBank(Describe(bank));
    }
    void Stop() {
        mDatabase.reset();
        const std::lock_guard lock(mLock);
        mArchivings.clear();
        mDeletions.clear();
        mArchivingNames.clear();
        mDeletionNames.clear();
    }
    void RunRepairs() { mDatabase->RunRepairs(); }

    // Returns the number of tasks.
    std::size_t RunTasks(CmTestProgress progress = CmTestProgress()) {
        std::unique_lock lock(mLock);
        const auto archivings = std::exchange(mArchivings, {});
        lock.unlock();
        std::size_t count = archivings.size();
        // An archiving can wait for deletions on its destination.
        CmTestProgress step([&] {
            count += RunDeletions();
            return progress.OnProgress(0);
        });
        for (const auto& request : archivings) {
            mDatabase->ArchiveTable(step, request);
            Forget(mArchivingNames, request.name);
        }
        count += RunDeletions();
        return count;
    }
    // Other threads do this while an archiving waits. Returns the number of deletions.
    std::size_t RunDeletions() {
        std::unique_lock lock(mLock);
        const auto deletions = std::exchange(mDeletions, {});
        lock.unlock();
        for (const auto& request : deletions) {
            mDatabase->DeleteArchiveTable(request);
            Forget(mDeletionNames, request.name);
        }
        return deletions.size();
    }
    // The settings are the children of a <bank> element.
    void Configure(const std::string& bank, const std::string& settings) {
        mDatabase->Public_ApplyConfiguration(
            "<database><bank><path>" + GetPath(bank) + "</path>" + settings + "</bank></database>",
            NmDatabase::SmMissingBank::Refuse);
    }
    // The settings are the children of a <table> element. The table need not exist yet.
    void ConfigureTable(const std::string& table, const std::string& settings) {
        mDatabase->Public_ApplyConfiguration(
            "<database><table><name>" + table + "</name>" + settings + "</table></database>",
            NmDatabase::SmMissingBank::KeepUpdate);
    }
    // Returns an <archive> element for Configure.
    std::string LinkTo(const std::string& bank, const std::string& options = {}) const {
        return "<archive><link><destination_bank>" + GetPath(bank) + "</destination_bank>" + options +
               "</link></archive>";
    }

    void Record(const std::string& table, const std::string& bank, int begin, int end) {
        CmTestRecorder recorder(**this, table, GetPath(bank), columns);
        recorder.Write(begin, end);
        recorder.Close();
    }
    std::vector<int> Read(const std::string& table) { return ReadNumbers(**this, table); }
    std::string Split(const std::string& table, const std::string& archiveName = {}) {
        return mDatabase->Public_CreateLocalArchiveOfTable(table, archiveName, NmDatabase::SmEmptyTest::AskBank);
    }

    const CmTemporaryFolder folder;
    NmDatabase::SmDatabaseConfiguration configuration;
    NmDatabase::SmColumnSet columns = NmDatabase::SmColumnSet::StandardWithSignature;  // What Record asks for.
    CmRecordedEvents events;
    NmDatabase::CmArchiveMap archiveMap{events};
    NmDatabase::SmRepairInfo repairInfo;

private:
    void Forget(std::unordered_multiset<std::string>& names, const std::string& name) {
        const std::lock_guard lock(mLock);
        if (const auto found = names.find(name); found != names.end()) names.erase(found);
    }
    void TriggerCheck() override {}
    bool AddTableMoveTask(NmDatabase::SmArchiveRequest request) override {
        request.dropBuffered = NmDatabase::SmDropBuffered::All;
        return AddLowPriorityArchiveTask(request);
    }
    bool AddHighPriorityArchiveTask(const NmDatabase::SmArchiveRequest& request) override {
        return AddLowPriorityArchiveTask(request);
    }
    bool AddLowPriorityArchiveTask(const NmDatabase::SmArchiveRequest& request) override {
        const std::lock_guard lock(mLock);
        mArchivings.push_back(request);
        mArchivingNames.insert(request.name);
        return true;
    }
    void AddDeleteTask(const NmDatabase::SmArchiveTableDeletion& request) override {
        const std::lock_guard lock(mLock);
        mDeletions.push_back(request);
        mDeletionNames.insert(request.name);
    }
    bool IsArchiveTaskQueued(const std::string& name) const override {
        const std::lock_guard lock(mLock);
        return mArchivingNames.contains(name);
    }
    bool IsDeleteTaskQueued(const std::string& name) const override {
        const std::lock_guard lock(mLock);
        return mDeletionNames.contains(name);
    }
    std::string GetArchiveInfo(const CmAlternateIdOfBank&) const override { return {}; }

    mutable std::mutex mLock;
    std::vector<NmDatabase::SmArchiveRequest> mArchivings;
    std::vector<NmDatabase::SmArchiveTableDeletion> mDeletions;
    std::unordered_multiset<std::string> mArchivingNames, mDeletionNames;  // Also of the task that is running.
    std::optional<NmDatabase::CmDatabase> mDatabase;
};

}  // namespace NmTesting
