// What a bank with 50,000 tables does when it is loaded: reading cache.xml, and filling and listing the catalogue.
#include <expat.h>
#include <sqlite3.h>
#include <sys/resource.h>

#include <cstdio>
#include <vector>

#include "Database/Catalogue/TableDatabase.h"
#include "Database/Formats/XmlCacheConfigHandler.h"
#include "Testing/Require.h"
#include "Testing/TemporaryFolder.h"
#include "benchmarks/Compare.h"

namespace {

using NmTesting::Require;
using namespace NmDatabase;
using Handler = CmXmlCacheConfigHandler;
using Row = ITableDatabase::TableData;

constexpr int Tables = 50000;
constexpr int Rounds = 7;

SmTableBankCacheInformation MakeTable(int number) {
    SmTableBankCacheInformation table;
    table.name = "6F9619FF-8B86-D011-B42D-00C04FC" + std::to_string(100000 + number);
    table.size = 1234567890;
    table.configuration.description = "Camera " + std::to_string(number) + " at the northern gate";
    table.configuration.group = "Cameras";
    table.configuration.archiveSource = "6F9619FF-8B86-D011-B42D-00C04FC964FF";
    table.configuration.metaData = {{"site", "North"}, {"stream", "Main"}};
    for (const char* name : {"Video", "Motion", "Sequences", "Signatures"})
        table.columns.push_back(
            {name, true, 308641972, 1, 0, 1700000000000, 1700003600000, 1700003599000, 1700000001000});
    return table;
}

long PeakKibibytes() {
    rusage usage{};
    getrusage(RUSAGE_SELF, &usage);
    return usage.ru_maxrss;
}

void ReadWithExpat(const std::string& path) {
    constexpr int ChunkSize = 256 * 1024;
    std::FILE* const file = std::fopen(path.c_str(), "rb");
    const XML_Parser parser = XML_ParserCreate(nullptr);
    XML_SetElementHandler(
        parser, [](void*, const char*, const char**) {}, [](void*, const char*) {});
    XML_SetCharacterDataHandler(parser, [](void*, const char*, int) {});
    for (int count = 1; count > 0;) {
        count = static_cast<int>(std::fread(XML_GetBuffer(parser, ChunkSize), 1, ChunkSize, file));
        Require(XML_ParseBuffer(parser, count, count == 0) == XML_STATUS_OK);
    }
    XML_ParserFree(parser);
    std::fclose(file);
}

void MeasureCacheFile(const std::string& path) {
    int written = 0;
    Handler::WriteStorageBankCacheFile(path,
                                       [&](auto& table) { return table = MakeTable(written), written++ < Tables; });
    const auto read = [&] {
        int count = 0;
        Handler::ReadStorageBankCacheFile(path, [&](BankConfigurationVersion, std::string& text) {
            SmTableBankCacheInformation table;
            Handler::ReadTableCacheInformation(text, table);
            count += table.columns.size() == 4;
        });
        Require(count == Tables);
    };
    const long before = PeakKibibytes();
    read();
    std::printf("reading a cache file of %ju MB raised the peak memory by %ld KiB\n",
                std::filesystem::file_size(path) / 1000000, PeakKibibytes() - before);
    NmMeasure::Compare(
        "cache file into records, per table", Tables, read, "expat, empty handlers", [&] { ReadWithExpat(path); },
        Rounds);
}

// Runs one prepared statement on a connection with the catalogue's pragmas.
template <class Work>
void WithBareSQLite(const std::string& path, const char* sql, Work&& work) {
    sqlite3* database = nullptr;
    sqlite3_stmt* statement = nullptr;
    Require(sqlite3_open(path.c_str(), &database) == SQLITE_OK);
    sqlite3_exec(database, "PRAGMA journal_mode = truncate; PRAGMA synchronous = FULL; BEGIN", nullptr, nullptr,
                 nullptr);
    Require(sqlite3_prepare_v2(database, sql, -1, &statement, nullptr) == SQLITE_OK);
    work(statement);
    sqlite3_finalize(statement);
    Require(sqlite3_exec(database, "COMMIT", nullptr, nullptr, nullptr) == SQLITE_OK);
    sqlite3_close(database);
}

void MeasureCatalogue(const NmTesting::CmTemporaryFolder& folder) {
    std::vector<Row> rows;
    for (int i = 0; i < Tables; ++i)
        rows.push_back({MakeTable(i).name, {}, Handler::WriteTableCacheInformation(MakeTable(i))});
    TableDatabase catalogue(folder.GetPath(), {{"journal_mode", "truncate"}, {"synchronous", "FULL"}});
    catalogue.Register("ours");
    const std::string peer = folder / "peer.sqlite3";

    const auto addBulk = [&] {
        catalogue.Recreate("ours", "/bank");
        auto next = rows.begin();
        catalogue.AddBulk("ours", [&] { return next == rows.end() ? std::optional<Row>() : *next++; });
    };
    const auto insert = [&] {
        catalogue.Recreate("peer", "/bank");
        WithBareSQLite(peer, "INSERT INTO Tables VALUES(?, ?, ?)", [&](sqlite3_stmt* statement) {
            for (const Row& row : rows) {
                sqlite3_bind_text(statement, 1, row.name.data(), static_cast<int>(row.name.size()), SQLITE_STATIC);
                sqlite3_bind_int(statement, 2, 0);
                sqlite3_bind_text(statement, 3, row.data.data(), static_cast<int>(row.data.size()), SQLITE_STATIC);
                Require(sqlite3_step(statement) == SQLITE_DONE);
                sqlite3_reset(statement);
            }
        });
    };
    NmMeasure::Compare("AddBulk, per row", Tables, addBulk, "bare SQLite", insert, Rounds);

    const auto list = [&] { catalogue.List("ours", [](Row& row) { return NmMeasure::Keep(row.data.data()), true; }); };
    const auto select = [&] {
        WithBareSQLite(peer, "SELECT Name, State, Data FROM Tables", [](sqlite3_stmt* statement) {
            while (sqlite3_step(statement) == SQLITE_ROW) {
                NmMeasure::Keep(sqlite3_column_text(statement, 0));
                NmMeasure::Keep(sqlite3_column_int(statement, 1));
                NmMeasure::Keep(sqlite3_column_text(statement, 2));
            }
        });
    };
    NmMeasure::Compare("List, per row", Tables, list, "bare SQLite", select, Rounds);
}

}  // namespace

int main() {
    const NmTesting::CmTemporaryFolder folder;
    MeasureCacheFile(folder / "cache.xml");
    MeasureCatalogue(folder);
}
