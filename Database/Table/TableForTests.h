// Real tables in a temporary bank, for the tests of this module and of those above it. Link
// toolkit::DatabaseStorageBank.
//
// Times are milliseconds after At(0). A record's payload follows from its start, so a reader can check it.
#pragma once

#include <cstdint>
#include <filesystem>
#include <initializer_list>
#include <memory>
#include <ostream>
#include <string>
#include <vector>

#include "Database/Bank/BankFiles.h"
#include "Database/Signing/CertificateForTests.h"
#include "Database/StorageBank/BankForTests.h"
#include "Database/Table/Table.h"

namespace NmTimeStamp {
inline void PrintTo(const CmTimeStamp& time, std::ostream* out) { *out << time.GetAsMilliseconds() - 1700000000000; }
inline void PrintTo(const CmTimeSlice& slice, std::ostream* out) {
    PrintTo(slice.GetBegin(), &(*out << '['));
    PrintTo(slice.GetEnd(), &(*out << ", "));
    *out << ']';
}
}  // namespace NmTimeStamp

namespace NmTesting {

using CmSlices = std::vector<NmTimeStamp::CmTimeSlice>;

inline NmTimeStamp::CmTimeStamp At(std::int64_t time) { return NmTimeStamp::CmTimeStamp(1700000000000 + time); }
inline NmTimeStamp::CmTimeSlice Slice(std::int64_t begin, std::int64_t end) { return {At(begin), At(end)}; }

// Returns adjacent slices of one length from `begin` to `end`.
inline CmSlices Frames(std::int64_t begin, std::int64_t end, std::int64_t length) {
    CmSlices slices;
    for (; begin < end; begin += length) slices.push_back(Slice(begin, begin + length));
    return slices;
}

inline std::string PayloadAt(NmTimeStamp::CmTimeStamp begin) {
    return "The picture at " + std::to_string(begin.GetAsMilliseconds());
}

inline bool HasItsPayload(const NmDatabase::CmRecord& record) {
    const auto payload = record.GetPayload();
    return std::string(payload.begin(), payload.end()) == PayloadAt(record.GetBeginTime());
}

// Leaves out the file that an open bank keeps locked.
inline int CountOpenFilesIn(const std::string& bank) {
    int count = 0;
    std::error_code closedMeanwhile;
    for (const auto& entry : std::filesystem::directory_iterator("/proc/self/fd")) {
        const std::filesystem::path file = std::filesystem::read_symlink(entry.path(), closedMeanwhile);
        count += file.string().starts_with(bank) && file.filename() != NmDatabase::OwnerFileName;
    }
    return count;
}

// Holds one open of a table's write cursor.
class CmTestWriter {
public:
    explicit CmTestWriter(NmDatabase::CmTable& table)
        : mTable(table), mCursor(table, table.OpenWriteCursorWithSigning()) {}

    void Add(const NmTimeStamp::CmTimeSlice& slice, const std::string& column = NmDatabase::MediaColumnName,
             bool state = false, NmDatabase::SmTrim trim = NmDatabase::SmTrim::No) {
        const std::string payload = PayloadAt(slice.GetBegin());
        NmDatabase::CmRecord record({slice.GetBegin(), slice.GetEnd(), 0, payload.size(), payload.data()});
        const NmDatabase::SmRecordToWrite toWrite{&record, state};
        mTable.AddRecords(mCursor.Get(), {&column, 1}, {&toWrite, 1}, trim);
    }
    void AddAll(const CmSlices& slices, const std::string& column = NmDatabase::MediaColumnName) {
        for (const NmTimeStamp::CmTimeSlice& slice : slices) Add(slice, column);
    }
    void SetMotion(std::int64_t time, bool on) { Add(Slice(time, time), NmDatabase::MotionColumnName, on); }
    NmDatabase::CmTableWriteCursor* GetHandle() const { return mCursor.Get(); }
    void Close() { mCursor.Close(); }

private:
    NmDatabase::CmTable& mTable;
    NmDatabase::CmScopedTableWriteCursor mCursor;
};

// Holds a read cursor of a table.
class CmTestReader {
public:
    explicit CmTestReader(NmDatabase::CmTable& table, std::unique_ptr<NmDatabase::ImServerTableReadCursor> cursor = {})
        : mTable(table), mCursor(table.OpenTableReadCursor(std::move(cursor))) {}
    ~CmTestReader() { mTable.CloseTableReadCursor(mCursor); }
    CmTestReader(const CmTestReader&) = delete;
    CmTestReader& operator=(const CmTestReader&) = delete;

    NmDatabase::ImServerTableReadCursor* operator->() const { return mCursor; }
    NmDatabase::CmColumnId Id(const std::string& column = NmDatabase::MediaColumnName) const {
        return mCursor->GetColumnId(column);
    }
    // Returns the column's record at the current time stamp, or null.
    std::unique_ptr<NmDatabase::CmRecord> Get(const std::string& column = NmDatabase::MediaColumnName) const {
        const NmDatabase::CmColumnId id = Id(column);
        NmDatabase::SmRecordRequest request;
        mCursor->GetRecords({&id, 1}, {&request, 1});
        return std::move(request.record);
    }
    CmSlices Walk(const std::string& column = NmDatabase::MediaColumnName) const {
        CmSlices slices;
        const NmDatabase::CmColumnId id = Id(column);
        for (bool more = mCursor->MoveFirst(id); more; more = mCursor->MoveNext(id))
            slices.push_back(mCursor->GetTimeSlice(id));
        return slices;
    }

private:
    NmDatabase::CmTable& mTable;
    NmDatabase::ImServerTableReadCursor* const mCursor;
};

// Dumps that transfer nothing and show what the table did to them.
class CmTestDumps : public NmDatabase::ImDumpFactory {
public:
    struct SmDump : NmDatabase::ImDumpReader, NmDatabase::ImDumpWriter {
        void Open(const NmFile::CmDirectory&, const std::string&, const std::string&) override { open = true; }
        void Open(const NmFile::CmDirectory&) override { open = true; }
        void Close() override { open = false; }
        void Deactivate() override { active = false; }
        bool open = false;
        bool active = true;
    };

    std::shared_ptr<NmDatabase::ImDumpReader> MakeDumpReader(const NmDatabase::SmBlockFileSettings&) override {
        return latest = std::make_shared<SmDump>();
    }
    std::shared_ptr<NmDatabase::ImDumpWriter> MakeDumpWriter(const NmDatabase::SmBlockFileSettings&) override {
        return latest = std::make_shared<SmDump>();
    }

    std::shared_ptr<SmDump> latest;
};

// A bank and everything else that a table needs. It must outlive its tables.
class CmTestTables {
public:
    std::unique_ptr<NmDatabase::CmTable> Wrap(std::shared_ptr<NmDatabase::CmTableBank> tableBank) {
        return std::make_unique<NmDatabase::CmTable>(bank.settings, GetTestCertificate(), bank.events, dumps,
                                                     std::move(tableBank));
    }
    // Both return a closed table. The second has the media, commit sequence, motion and signature columns.
    std::unique_ptr<NmDatabase::CmTable> Create(const std::string& name, std::initializer_list<const char*> columns) {
        return Wrap(bank.CreateTable(name, columns));
    }
    std::unique_ptr<NmDatabase::CmTable> CreateCamera(const std::string& name) {
        return Create(name, {NmDatabase::MediaColumnName, NmDatabase::CommitSequenceColumnName,
                             NmDatabase::MotionColumnName, NmDatabase::SignatureColumnName});
    }

    CmTestBank bank;
    CmTestDumps dumps;
};

}  // namespace NmTesting
