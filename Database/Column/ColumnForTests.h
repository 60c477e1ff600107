// A column in a temporary folder with a stand-in for its table, and records that are easy to compare.
#pragma once

#include <cstdint>
#include <filesystem>
#include <map>
#include <memory>
#include <ostream>
#include <string>
#include <vector>

#include "Database/Column/TableColumn.h"
#include "Database/ColumnBank/ParentForTests.h"

namespace NmTesting {

// Test times are milliseconds after this one.
inline constexpr std::int64_t TimeOrigin = 1700000000000;
inline NmTimeStamp::CmTimeStamp At(std::int64_t time) { return NmTimeStamp::CmTimeStamp(TimeOrigin + time); }
inline NmTimeStamp::CmTimeSlice Slice(std::int64_t begin, std::int64_t end) { return {At(begin), At(end)}; }

struct SmTestRecord {
    // Takes TimeOrigin off again, so the fields hold the small numbers that were given to At. The
    // payload is built from pointer and size, so zero bytes in it count, and the string keeps its
    // characters after the record has gone.
    static SmTestRecord Of(const NmDatabase::CmRecord& record) {
        return {record.GetBeginTime().GetAsMilliseconds() - TimeOrigin,
                record.GetEndTime().GetAsMilliseconds() - TimeOrigin,
                {reinterpret_cast<const char*>(record.GetData()), record.GetDataSize()},
                record.GetFlags()};
    }
    NmDatabase::CmRecord Make() const {
        return NmDatabase::CmRecord(
            NmDatabase::SmRecordData{At(begin), At(end), flags, payload.size(), payload.data()});
    }
    bool operator==(const SmTestRecord&) const = default;
    // Record 3 prints as [300,340] 10000003/3: the times, the payload and the flags.
    friend std::ostream& operator<<(std::ostream& out, const SmTestRecord& record) {
        return out << '[' << record.begin << ',' << record.end << "] " << record.payload << '/' << record.flags;
    }

    std::int64_t begin = 0;
    std::int64_t end = 0;
    std::string payload{};
    std::uint64_t flags = 0;
};
using CmTestRecords = std::vector<SmTestRecord>;

// Record n lasts from 100 n to 100 n + 40, and takes 40 bytes of its block.
inline SmTestRecord Numbered(int n) { return {100 * n, 100 * n + 40, std::to_string(10000000 + n), std::uint64_t(n)}; }
// The end is excluded: Numbered(0, 8) gives records 0 to 7, and an end that is not above first
// gives none.
inline CmTestRecords Numbered(int first, int end) {
    CmTestRecords records;
    for (int n = first; n < end; ++n) records.push_back(Numbered(n));
    return records;
}

inline void Add(NmDatabase::CmWriteCursor& cursor, const SmTestRecord& record,
                const NmDatabase::SmAddOptions& options = {}) {
    NmDatabase::CmRecord made = record.Make();
    cursor.AddRecord(made, options);
}

// Reads the record at the cursor's position and does not move on, so the caller must have moved to
// a record first.
inline SmTestRecord Read(NmDatabase::CmReadCursor& cursor) {
    NmDatabase::CmRecord record;
    cursor.GetRecord(record);
    return SmTestRecord::Of(record);
}

// Acts as the parent of the bank and the owner of the column at once. The files outlast Stop, so a
// test can close the column, change its files and see what a new one makes of them.
class CmTestColumn : public SmColumnParent, public NmDatabase::ImColumnOwner {
public:
    // Three numbered records fill a block.
    static NmDatabase::SmBlockFileSettings TinyBlocks() {
        NmDatabase::SmBlockFileSettings tiny;
        // Three records take 120 bytes and fit. A fourth would need 160.
        tiny.maxBytesInBlockFile = 130;
        tiny.precreateSizeRegular = tiny.precreateSizeSequence = 100;
        return tiny;
    }

    explicit CmTestColumn(const char* columnName = NmDatabase::MediaColumnName,
                          const NmDatabase::SmBlockFileSettings& fileSettings = TinyBlocks())
        : name(columnName), settings(fileSettings) {
        NmDatabase::CmColumnBank::CreateNew(*this, name, true);
        Restart();
        column->Open();
    }
    ~CmTestColumn() override { Stop(); }

    // Needs a column: between Stop and the next Restart the pointer is null.
    NmDatabase::CmTableColumn& operator*() const { return *column; }
    NmDatabase::CmTableColumn* operator->() const { return column.get(); }
    std::string PathOf(const std::string& file) const { return folder / name + "/" + file; }

    void Stop() {
        // The column goes first because it refers to the bank. A second call finds both pointers
        // null and does nothing.
        column.reset();
        bank.reset();
    }
    // Starts from the files alone, as a new process would. The column is not opened.
    void Restart(bool writable = true) {
        Stop();
        bank = NmDatabase::CmColumnBank::CreateAndOpen(*this, name, writable);
        column = std::make_unique<NmDatabase::CmTableColumn>(*this, *bank, settings,
                                                             NmTimeStamp::CmTimeSpan::FromSeconds(300));
    }
    void Reopen() {
        Restart();
        column->Open();
    }
    void RepairInFull() {
        // Restart leaves the column closed, so damaged files reach the repair before Open has to
        // cope with them.
        Restart();
        NmDatabase::SmRepairInfo info;
        column->Repair(info, NmDatabase::SmRepairWhen::Always, NmDatabase::SmRepairDepth::Full);
        column->Open();
    }

    void Write(const CmTestRecords& records) {
        const NmDatabase::CmScopedWriteCursor cursor(*column);
        for (const SmTestRecord& record : records) Add(*cursor, record);
    }
    CmTestRecords ReadAll(NmDatabase::SmVisibility visibility = NmDatabase::SmVisibility::IncludeBuffered) {
        CmTestRecords records;
        const NmDatabase::CmScopedReadCursor cursor(*column, visibility);
        for (bool more = cursor->MoveFirst(); more; more = cursor->MoveNext()) records.push_back(Read(*cursor));
        return records;
    }

    // Maps the names of the column's files to their contents.
    using CmFiles = std::map<std::string, std::string>;
    // Stop the column first, as SplitSecondaries and the fuzzer do. The map sorts by name, which
    // puts the block files before the index files, and the fuzzer picks files by that position.
    CmFiles GetFiles() const {
        CmFiles files;
        for (const auto& entry : std::filesystem::directory_iterator(PathOf("")))
            files[entry.path().filename()] = ReadText(entry.path());
        return files;
    }
    // Replaces the whole folder, so a file missing from the map is gone afterwards. The column
    // stays stopped until Restart, Reopen or RepairInFull.
    void SetFiles(const CmFiles& files) {
        Stop();
        std::filesystem::remove_all(PathOf(""));
        std::filesystem::create_directory(PathOf(""));
        for (const auto& file : files) WriteText(PathOf(file.first), file.second);
    }
    // Spreads the records over secondary tables of that size, which would otherwise take thousands of records.
    void SplitSecondaries(std::size_t records) {
        using NmDatabase::SmSecondaryEntry;
        RepairInFull();
        Stop();
        CmFiles files = GetFiles();
        if (const auto table = files.extract("sindex0.idx")) {
            // Cuts off the record count in the first 4 bytes and the closing mark in the last 4.
            // Both are written anew for each part.
            const std::string entries = table.mapped().substr(4, table.mapped().size() - 8);
            const std::size_t step = records * sizeof(SmSecondaryEntry);
            for (std::size_t offset = 0; offset < entries.size(); offset += step) {
                // The last part may be shorter: 9 records in tables of 4 give parts of 4, 4 and 1,
                // and each count comes from the size of its own part.
                const std::string part = entries.substr(offset, step);
                const auto count = static_cast<std::uint32_t>(part.size() / sizeof(SmSecondaryEntry));
                files[NmDatabase::GetSecondaryIndexFileName(static_cast<std::uint32_t>(offset / step))] =
                    std::string(reinterpret_cast<const char*>(&count), sizeof count) + part + "CLOS";
            }
        }
        // The old primary table still gives one secondary table the times of all records. With
        // records 0 to 7 split by 4, it would say that table 0 ends at 740, while its last record
        // now ends at 340, and ReadSecondary would reject that.
        files.erase("pindex.idx");
        SetFiles(files);
        Reopen();
    }

    void GetTableEncryption(NmDatabase::SmTableEncryptionRequest& request) const override { request = encryption; }
    std::string GetTableName() const override { return "camera"; }
    NmTimeStamp::CmTimeStamp GetReferenceTime() const override { return referenceTime; }
    NmDatabase::signing_algorithm_t GetHashingAlgorithm() const override {
        return NmDatabase::signing_algorithm_t::None;
    }
    bool IsLiveTable() const override { return isLive; }
    void PostColumnEvent(const std::string&, NmDatabase::SmEventId id, NmDatabase::SmSeverity,
                         const std::string& message) override {
        messages[id].push_back(message);
    }

    const std::string name;
    const NmDatabase::SmBlockFileSettings settings;
    NmDatabase::SmTableEncryptionRequest encryption;
    // AdjustTimeSlice lets a running sequence last until this time, so a later value makes it
    // longer.
    NmTimeStamp::CmTimeStamp referenceTime;
    bool isLive = true;
    std::map<NmDatabase::SmEventId, std::vector<std::string>> messages;
    std::unique_ptr<NmDatabase::CmColumnBank> bank;
    std::unique_ptr<NmDatabase::CmTableColumn> column;
};

}  // namespace NmTesting
