// A real storage bank in a temporary folder, for the tests of this module and of those above it. Link
// toolkit::DatabaseStorageBank.
//
//     NmTesting::CmTestBank bank;
//     std::shared_ptr<CmTableBank> table = bank.CreateTable("Camera", {MediaColumnName});
//     ...
//     table = bank.Reopen().tables.at(0).tableBank;    // as after a crash: by listing
//     EXPECT_EQ(bank->GetUsedSpace(), bank.MeasureUsedSpace());
#pragma once

#include <filesystem>
#include <initializer_list>
#include <memory>
#include <mutex>
#include <string>
#include <utility>
#include <vector>

#include "Database/StorageBank/StorageBank.h"
#include "Testing/TemporaryFolder.h"

namespace NmTesting {

// Keeps the events that are posted to it. Thread-safe.
class CmRecordedEvents : public NmDatabase::ImEventSink {
public:
    void PostEvent(const NmDatabase::CmDatabaseEvent& event) override {
        mProblems.Note(event);
        const std::lock_guard lock(mLock);
        mEvents.push_back(event);
    }
    NmDatabase::CmLastingProblems& GetProblems() override { return mProblems; }
    void LogInfo(const std::string&) override {}
    void LogError(const std::string&) override {}
    void LogFatal(const std::string&) override {}

    // Both forget the events that they return.
    std::vector<NmDatabase::CmDatabaseEvent> Take() {
        const std::lock_guard lock(mLock);
        return std::exchange(mEvents, {});
    }
    std::vector<NmDatabase::SmEventId> TakeIds() {
        std::vector<NmDatabase::SmEventId> ids;
        for (const auto& event : Take()) ids.push_back(event.GetId());
        return ids;
    }

private:
    NmDatabase::CmLastingProblems mProblems;
    std::mutex mLock;
    std::vector<NmDatabase::CmDatabaseEvent> mEvents;
};

class CmTestBank {
public:
    enum class SmStart { NewBank, EmptyFolder };

    explicit CmTestBank(SmStart start = SmStart::NewBank) {
        if (start == SmStart::NewBank) Construct().OpenNew(password);
    }

    NmDatabase::CmStorageBank* operator->() const { return mBank.get(); }
    NmDatabase::CmStorageBank& operator*() const { return *mBank; }
    // The bank's folder is "bank" in the temporary folder.
    std::string GetPath() const { return folder / "bank"; }
    std::string operator/(const std::string& name) const { return GetPath() + "/" + name; }

    // Destroys the bank object. It writes a cache file only if the test has called EnableCacheFile.
    void Close() { mBank.reset(); }
    // Replaces the bank object with a closed one.
    NmDatabase::CmStorageBank& Construct(NmDatabase::SmBankAccess access = NmDatabase::SmBankAccess::ReadWrite) {
        Close();
        mBank = std::make_unique<NmDatabase::CmStorageBank>(std::make_shared<NmDatabase::CmStorage>(), GetPath(),
                                                            "test-bank", displayNames, access, events);
        return *mBank;
    }
    // Replaces the bank object and opens it without a catalogue.
    NmDatabase::LoadResult Reopen(NmDatabase::SmBankAccess access = NmDatabase::SmBankAccess::ReadWrite) {
        NmDatabase::VoidTableDatabase noCatalogue;
        return Construct(access).OpenExisting(password, noCatalogue, nullptr);
    }

    std::shared_ptr<NmDatabase::CmTableBank> CreateTable(const std::string& name,
                                                         std::initializer_list<const char*> columns = {}) {
        std::shared_ptr<NmDatabase::CmTableBank> table = mBank->CreateTableBank(name, "", "", "");
        for (const char* const column : columns) table->CreateNewColumnBank(column);
        return table;
    }

    // Adds up the files on the disk that count as used space.
    std::uint64_t MeasureUsedSpace() const {
        std::uint64_t size = 0;
        for (const auto& entry : std::filesystem::recursive_directory_iterator(GetPath())) {
            const std::string name = entry.path().filename();
            const bool counts = entry.path().parent_path() == GetPath()
                                    ? name == NmDatabase::ConfigFileName
                                    : name != NmDatabase::RepairFileName && name != NmDatabase::TemporaryFileName &&
                                          name != NmDatabase::TemporaryConfigFileName &&
                                          name != NmDatabase::ConfigCopyFileName;
            if (counts && entry.is_regular_file()) size += entry.file_size();
        }
        return size;
    }

    const CmTemporaryFolder folder;
    CmRecordedEvents events;
    std::string password;
    NmDatabase::SmDisplayNames displayNames = NmDatabase::SmDisplayNames::Off;
    // The preallocation is small, which keeps tests fast.
    NmDatabase::SmBlockFileSettings settings{.precreateSizeRegular = 4096,
                                             .precreateSizeSequence = 1024,
                                             .precreateSizeSignature = 2048,
                                             .mediaBlockFiles{},
                                             .sequenceBlockFiles{},
                                             .signatureBlockFiles{},
                                             .indexFiles{},
                                             .chunkFiles{}};

private:
    std::unique_ptr<NmDatabase::CmStorageBank> mBank;
};

}  // namespace NmTesting
