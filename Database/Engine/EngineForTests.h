// A fixture with two banks, for tests of the engine's operations on real banks and tables.
#pragma once

#include <gmock/gmock.h>

#include <algorithm>
#include <cstdint>
#include <filesystem>
#include <initializer_list>
#include <list>
#include <memory>
#include <string>
#include <vector>

#include "Database/Bank/BankFiles.h"
#include "Database/Engine/DatabaseForTests.h"
#include "Testing/FaultyFiles.h"

namespace NmTesting {

// All parts of a table, for Public_DeleteTable.
constexpr std::uint16_t Everything = NmDatabase::SmSelectTables::Table |
                                     NmDatabase::SmSelectTables::ArchivesInSameBank |
                                     NmDatabase::SmSelectTables::ArchivesInOtherBanks;

// Returns the description of the error that the call throws.
template <class Work>
std::string FailureOf(Work&& work) {
    try {
        work();
    } catch (const NmError::CmError& error) {
        return error.GetDescription();
    }
    return "no error";
}

// The tests of this fixture are in several files. TablesTest.cpp runs them all with the catalogue and without.
class Engine : public testing::TestWithParam<SmCatalogue> {
protected:
    void SetUp() override { Restart(); }
    void Restart() {
        db.Start({"a", "b"});
        db->Public_SetStickers({});
    }
    // Without the cache files, the banks are loaded as after a crash.
    void RestartWithoutCache() {
        db.Stop();
        for (const char* const bank : {"a", "b"})
            std::filesystem::remove(db.GetPath(bank) + "/" + NmDatabase::CacheFileName);
        Restart();
    }
    // Adds the banks as a start of the server does.
    void StartFromDocument(std::initializer_list<const char*> banks, bool lastIsReadOnly = false) {
        db.Start({});
        for (const char* const name : banks) {
            NmDatabase::SmBankInfo bank = db.Describe(name);
            bank.fromDocument = true;
            bank.readOnly = lastIsReadOnly && name == *(banks.end() - 1);
            db->Public_AddBank(bank);
        }
        db.RunRepairs();
        db->Public_SetStickers({});
    }
    std::list<std::string> Archives(const std::string& name = "Gate") { return db.archiveMap.GetArchivesOfTable(name); }
    bool Exists(const std::string& name) { return db->Public_TableExists(name, NmDatabase::SmArchives::Include); }
    // The copy of the settings does not count as used space.
    std::uint64_t MeasureTable(const std::string& bank, const std::string& name) const {
        const NmFile::CmDirectory table(db.GetPath(bank), name);
        return table.GetSize() -
               NmDatabase::GetSizeIfPresent(NmFile::CmFile(table.GetPath(), NmDatabase::ConfigCopyFileName));
    }
    void ExpectCountedAsOnTheDisk(const std::string& bank) {
        std::uint64_t size = std::filesystem::file_size(db.GetPath(bank) + "/" + NmDatabase::ConfigFileName);
        for (const std::string& name : db->Public_ListTableNames(db.GetPath(bank), NmDatabase::SmArchives::Include))
            size += MeasureTable(bank, name);
        EXPECT_EQ(db->Public_GetBankDiskUsage(db.GetPath(bank)).used, size);
    }
    // The archives are in the order of their recording, and larger than the limit together.
    void ExpectASizeLimitDeletesTheFirst(const std::vector<std::string>& archives, const std::string& bank) {
        db.Configure(bank, "<max_size_in_mb>1</max_size_in_mb>");
        db->CheckDiskUsage();
        db.RunTasks();
        std::vector<bool> isKept;
        for (const std::string& each : archives) isKept.push_back(Exists(each));
        EXPECT_THAT(isKept, testing::AllOf(testing::Contains(false), testing::Contains(true)));
        EXPECT_TRUE(std::is_sorted(isKept.begin(), isKept.end())) << testing::PrintToString(isKept);
    }
    std::shared_ptr<NmDatabase::CmDumpWriter> Copy(const std::string& from, const std::string& to) {
        db->Public_CloseTable(db->Public_CreateTable({to, db.GetPath("b")}));
        const auto reader = db->Public_OpenTableDumpReader(from);
        const auto writer = db->Public_OpenTableDumpWriter(to);
        for (NmDatabase::CmChunk chunk; db->Public_GetNextChunkOfTableDump(*reader, chunk);)
            db->Public_PutNextChunkOfTableDump(*writer, chunk);
        db->Public_CloseTableDumpReader(from, reader.get());
        return writer;
    }

    const CmSkippedSyncs mSkippedSyncs{};
    CmTestDatabase db{GetParam()};
};

}  // namespace NmTesting
