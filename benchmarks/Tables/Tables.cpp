// Appending, seeking and repairing through CmTable with the server's default settings, against a plain file with an
// index in memory, SQLite and RocksDB. No side syncs while it appends, and all reads come from the page cache.
#include <endian.h>
#include <fcntl.h>
#include <rocksdb/db.h>
#include <sqlite3.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <csignal>
#include <cstdio>
#include <filesystem>
#include <optional>
#include <random>
#include <string>
#include <vector>

#include "Database/Table/TableForTests.h"
#include "Testing/Require.h"
#include "benchmarks/Compare.h"

using namespace NmDatabase;
using namespace NmTesting;

namespace {

// Times appends and seeks of a table against three other stores, and the opening of a table after
// a kill against reading its files. The stores share the shape of Append and Read, so Appending,
// Seeking and CompareWith work with any of them. Record n begins at 40 * n and lasts until the
// next one begins, so every time in the filled range belongs to one record. Seeking fills its
// store before it returns the closure to be measured.
constexpr std::size_t RecordSize = 20000;
constexpr std::int64_t FrameTime = 40;
constexpr int AppendsPerCall = 1000;
constexpr int SeekRecords = 4000;
constexpr int RepairRecords = 50000;

const std::string Payload(RecordSize, 'x');

// Every store has Append(begin), and Read(time), which copies the record that contains the time into a buffer.

class CmOurs {
public:
    CmOurs(CmTestTables& tables, const std::string& name) : mTable(tables.CreateCamera(name)) { mTable->Open(); }
    void Append(std::int64_t begin) {
        // The writer is made by the first Append and the reader by the first Read, so the reader
        // of the seek test first appears after the store has been filled.
        if (!mWriter) mWriter.emplace(*mTable);
        mRecord.SetTimeSlice(Slice(begin, begin + FrameTime));
        const SmRecordToWrite record{&mRecord};
        mTable->AddRecords(mWriter->GetHandle(), {&mColumn, 1}, {&record, 1});
    }
    void Read(std::int64_t time) {
        if (!mReader) mId = mReader.emplace(*mTable).Id();
        (*mReader)->MoveTo(mId, At(time), SmMoveMode::AtOrBefore);
        (*mReader)->GetRecords({&mId, 1}, {&mRequest, 1});
        Require(mRequest.record && mRequest.record->GetDataSize() == RecordSize, "reading the table");
    }

private:
    const std::string mColumn = MediaColumnName;
    // Declared before the writer and the reader, which are made from the table and so are
    // destroyed before it.
    const std::unique_ptr<CmTable> mTable;
    std::optional<CmTestWriter> mWriter;
    std::optional<CmTestReader> mReader;
    CmRecord mRecord{SmRecordData{At(0), At(0), 0, RecordSize, Payload.data()}};
    CmColumnId mId = 0;
    SmRecordRequest mRequest;
};

class CmPlainFile {
public:
    explicit CmPlainFile(const std::string& path) : mFile(::open(path.c_str(), O_RDWR | O_CREAT, 0600)) {}
    ~CmPlainFile() { ::close(mFile); }
    void Append(std::int64_t begin) {
        Require(::write(mFile, Payload.data(), RecordSize) == RecordSize, "write");
        mBegins.push_back(begin);
    }
    void Read(std::int64_t time) {
        // Finds the last begin that is not after the time: with begins 0, 40, 80 and 120, time 95
        // gives 3 - 1 = 2. This needs ascending appends and a time not before the first begin.
        const auto index = std::upper_bound(mBegins.begin(), mBegins.end(), time) - mBegins.begin() - 1;
        // Records have one size, so index 2 starts at byte 40,000. pread leaves the position at
        // which Append writes.
        Require(::pread(mFile, mBuffer.data(), RecordSize, index * RecordSize) == RecordSize, "pread");
    }

private:
    const int mFile;
    std::vector<std::int64_t> mBegins;
    std::string mBuffer = Payload;
};

class CmSQLite {
public:
    explicit CmSQLite(const std::string& path) {
        sqlite3_open(path.c_str(), &mDatabase);
        // The table must exist before the statements below are prepared. Its integer primary key
        // is the row id, so rows are ordered by time and a seek needs no further index.
        sqlite3_exec(mDatabase,
                     "PRAGMA journal_mode=WAL; PRAGMA synchronous=OFF; CREATE TABLE r(t INTEGER PRIMARY KEY, d BLOB)",
                     nullptr, nullptr, nullptr);
        sqlite3_prepare_v2(mDatabase, "INSERT INTO r VALUES(?, ?)", -1, &mInsert, nullptr);
        sqlite3_prepare_v2(mDatabase, "SELECT d FROM r WHERE t <= ? ORDER BY t DESC LIMIT 1", -1, &mSelect, nullptr);
    }
    ~CmSQLite() {
        // The statements go first, because sqlite3_close refuses to close a database that still
        // has some.
        sqlite3_finalize(mInsert);
        sqlite3_finalize(mSelect);
        sqlite3_close(mDatabase);
    }
    void Append(std::int64_t begin) {
        sqlite3_bind_int64(mInsert, 1, begin);
        // SQLITE_STATIC makes SQLite use the bytes without copying them; Payload outlives every
        // statement.
        sqlite3_bind_blob(mInsert, 2, Payload.data(), RecordSize, SQLITE_STATIC);
        Require(sqlite3_step(mInsert) == SQLITE_DONE, "INSERT");
        sqlite3_reset(mInsert);
    }
    void Read(std::int64_t time) {
        sqlite3_bind_int64(mSelect, 1, time);
        Require(sqlite3_step(mSelect) == SQLITE_ROW, "SELECT");
        // The blob's pointer is valid until the statement is reset, so it is used before that.
        NmMeasure::Keep(sqlite3_column_blob(mSelect, 0));
        sqlite3_reset(mSelect);
    }

private:
    sqlite3* mDatabase = nullptr;
    sqlite3_stmt* mInsert = nullptr;
    sqlite3_stmt* mSelect = nullptr;
};

class CmRocksDB {
public:
    explicit CmRocksDB(const std::string& path) {
        rocksdb::Options options;
        options.create_if_missing = true;
        // The payload is one repeated letter, which compression would shrink to almost nothing.
        options.compression = rocksdb::kNoCompression;
        rocksdb::DB* database = nullptr;
        Require(rocksdb::DB::Open(options, path, &database).ok(), "opening RocksDB");
        mDatabase.reset(database);
    }
    void Append(std::int64_t begin) { Require(mDatabase->Put({}, Key(begin), Payload).ok(), "Put"); }
    void Read(std::int64_t time) {
        // An iterator shows the database as it was when the iterator was made, so records appended
        // after the first Read would stay hidden from it.
        if (!mIterator) mIterator.reset(mDatabase->NewIterator({}));
        mIterator->SeekForPrev(Key(time));
        Require(mIterator->Valid(), "SeekForPrev");
        mBuffer.assign(mIterator->value().data(), mIterator->value().size());
    }

private:
    static std::string Key(std::int64_t time) {
        // RocksDB compares keys byte by byte, which matches the order of non-negative times if the
        // highest byte comes first. In little-endian order, 256 would sort before 40.
        const std::uint64_t bytes = htobe64(static_cast<std::uint64_t>(time));
        return {reinterpret_cast<const char*>(&bytes), sizeof bytes};
    }

    // The iterator is declared after the database and so is destroyed first, as RocksDB requires.
    std::unique_ptr<rocksdb::DB> mDatabase;
    std::unique_ptr<rocksdb::Iterator> mIterator;
    std::string mBuffer;
};

struct SmDefaultTables : CmTestTables {
    SmDefaultTables() { bank.settings = SmBlockFileSettings::GetServerDefaults(); }
};

template <class Store>
auto Appending(Store& store, int count) {
    // The time lives on in the closure: with 1000 appends per call, the second call starts at
    // 40,000, so the times keep ascending.
    return [&store, count, time = std::int64_t{0}]() mutable {
        for (int i = 0; i < count; ++i, time += FrameTime) store.Append(time);
    };
}

template <class Store>
auto Seeking(Store& store) {
    Appending(store, SeekRecords)();
    return [&store] {
        // The generator starts from the same default seed in each call, so all stores look up the
        // same times.
        std::minstd_rand random;
        // The remainder is below 4000 * 40 = 160,000, the end of the last record, so each lookup
        // finds one.
        for (int i = 0; i < SeekRecords; ++i) store.Read(random() % (SeekRecords * FrameTime));
    };
}

template <class Peer>
void CompareWith(const char* name) {
    SmDefaultTables tables;
    {
        CmOurs ours(tables, "Seek");
        Peer peer(tables.bank.folder / "seek");
        NmMeasure::Compare("seek by time and read 20 KB", SeekRecords, Seeking(ours), name, Seeking(peer));
    }
    CmOurs ours(tables, "Append");
    Peer peer(tables.bank.folder / "append");
    NmMeasure::Compare("append 20 KB", AppendsPerCall, Appending(ours, AppendsPerCall), name,
                       Appending(peer, AppendsPerCall), 9);
}

template <class Work>
double TimeOnce(const Work& work) {
    return NmMeasure::NanosecondsPerCall(work, {});
}

// A repair cannot be repeated, so each side runs once.
void CompareRepair() {
    SmDefaultTables tables;
    // The child fills the table and kills itself, so no destructor gets to close it.
    if (::fork() == 0) {
        CmOurs ours(tables, "Killed");
        Appending(ours, RepairRecords)();
        ::raise(SIGKILL);
    }
    ::wait(nullptr);
    ::sync();  // A recorder that has run for this long has had its older blocks written back.

    std::vector<char> buffer(1 << 20);
    const auto readAll = [&] {
        for (const auto& entry : std::filesystem::recursive_directory_iterator(tables.bank.GetPath())) {
            // Folders are listed too; reading one fails, which ends the loop below at once.
            const int file = ::open(entry.path().c_str(), O_RDONLY);
            while (::read(file, buffer.data(), buffer.size()) > 0) {
            }
            ::close(file);
        }
    };
    // The first pass is not timed. It brings the files into the page cache, so the timed pass and
    // our repair both start with them there.
    readAll();
    const double peer = TimeOnce(readAll);
    const std::unique_ptr<CmTable> table = tables.Wrap(tables.bank.Reopen().tables.at(0).tableBank);
    const double ours = TimeOnce([&] { table->Open(); });
    // The table must reach 50,000 * 40 = 2,000,000, so the kill may not have cost a single record.
    Require(table->GetTimeSlice() == Slice(0, RepairRecords * FrameTime), "the repair");
    std::printf("%-44s %12.1f ns   %-32s %12.1f ns   ratio %5.2f\n", "repair 1 GB after a kill", ours,
                "reading the files once", peer, ours / peer);
}

}  // namespace

int main() {
    // The repair comes first, so its fork happens before RocksDB has started threads in this
    // process.
    CompareRepair();
    CompareWith<CmPlainFile>("plain file");
    CompareWith<CmSQLite>("SQLite");
    CompareWith<CmRocksDB>("RocksDB");
}
