// Opening large banks in each of the three ways, and attaching and detaching tables.
#include <expat.h>
#include <fcntl.h>
#include <ftw.h>
#include <malloc.h>
#include <unistd.h>

#include <cstdio>
#include <cstring>

#include "Database/Bank/ConfigurationSerializer.h"
#include "Database/Catalogue/TableDatabase.h"
#include "Database/Formats/XmlCacheConfigHandler.h"
#include "Database/StorageBank/BankForTests.h"
#include "benchmarks/Compare.h"

using namespace NmDatabase;
using NmTesting::CmTestBank;
namespace fs = std::filesystem;

namespace {

constexpr const char* Columns[] = {MediaColumnName, CommitSequenceColumnName, MotionColumnName,
                                   MotionLevelGridColumnName};
constexpr int Rounds = 5;

SmTableBankCacheInformation DescribeTable(int number) {
    SmTableBankCacheInformation table;
    table.name = "0f8fad5b-d9cb-469f-a165-70867728950e_LOCAL_" + std::to_string(number);
    table.size = 4000000000;
    table.configuration.description = "Camera at the front door";
    table.configuration.archiveSource = "0f8fad5b-d9cb-469f-a165-70867728950e";
    table.configuration.metaData["device_type"] = "camera";
    for (const char* name : Columns)
        table.columns.push_back(
            {name, true, 1000000000, 1, 1, 1700000000000, 1700003600000, 1700003599960, 1700000000040});
    return table;
}

void WriteCacheFile(const std::string& path, int tables) {
    int number = 0;
    CmXmlCacheConfigHandler::WriteStorageBankCacheFile(path, [&](SmTableBankCacheInformation& table) {
        table = DescribeTable(number);
        return number++ < tables;
    });
}

void ParseWithExpat(const std::string& path) {
    constexpr int chunk = 1 << 16;
    const XML_Parser parser = XML_ParserCreate(nullptr);
    XML_SetElementHandler(
        parser, [](void*, const XML_Char*, const XML_Char**) {}, [](void*, const XML_Char*) {});
    XML_SetCharacterDataHandler(parser, [](void*, const XML_Char*, int) {});
    const NmFile::CmFileHandle file(::open(path.c_str(), O_RDONLY));
    for (ssize_t count = 1; count > 0;) {
        count = ::read(file.Get(), XML_GetBuffer(parser, chunk), chunk);
        if (XML_ParseBuffer(parser, static_cast<int>(count), count == 0) != XML_STATUS_OK) std::abort();
    }
    XML_ParserFree(parser);
}

void WalkWithNftw(const std::string& path) {
    const auto visit = [](const char* name, const struct stat*, int, FTW* place) {
        if (std::strcmp(name + place->base, ConfigFileName) != 0) return 0;
        char buffer[8192];
        const NmFile::CmFileHandle file(::open(name, O_RDONLY));
        return ::read(file.Get(), buffer, sizeof buffer) > 0 ? 0 : 1;
    };
    if (::nftw(path.c_str(), visit, 16, FTW_PHYS) != 0) std::abort();
}

// Only the opening is timed. The bank of the round before is destroyed first.
template <class Peer>
void CompareOpening(const char* name, CmTestBank& bank, ITableDatabase& catalogue, SmLoadSource source, int tables,
                    const char* peerName, const Peer& peer) {
    std::vector<double> ours, theirs;
    std::size_t bytes = 0;
    for (int round = 0; round < Rounds; ++round) {
        bank.Construct();
        const std::size_t before = ::mallinfo2().uordblks;
        LoadResult result;
        ours.push_back(NmMeasure::NanosecondsPerCall([&] { result = bank->OpenExisting("", catalogue, nullptr); }, {}));
        bytes = ::mallinfo2().uordblks - before;
        if (result.source != source || std::ssize(result.tables) != tables) std::abort();
        theirs.push_back(NmMeasure::NanosecondsPerCall(peer, {}));
    }
    const double own = NmMeasure::Median(ours) / tables, other = NmMeasure::Median(theirs) / tables;
    std::printf("%-44s %12.1f ns   %-32s %12.1f ns   ratio %5.2f   %zu bytes a table\n", name, own, peerName, other,
                own / other, bytes / static_cast<std::size_t>(tables));
}

void MeasureCacheFileAndCatalogue() {
    constexpr int tables = 50000;
    CmTestBank bank, small;
    VoidTableDatabase noCatalogue;
    const std::string copy = bank.folder / "copy.xml";
    WriteCacheFile(copy, tables);
    fs::copy_file(copy, bank / CacheFileName);
    const auto expat = [&] { ParseWithExpat(copy); };
    CompareOpening("open 50,000 tables from cache.xml", bank, noCatalogue, SmLoadSource::CacheFile, tables, "expat",
                   expat);

    fs::remove(bank / CacheFileName);
    TableDatabase catalogue(bank.folder.GetPath(), {{"journal_mode", "truncate"}, {"synchronous", "EXTRA"}});
    catalogue.Create(bank->GetName(), bank.GetPath());
    catalogue.Register(bank->GetName());
    int number = 0;
    catalogue.AddBulk(bank->GetName(), [&]() -> std::optional<ITableDatabase::TableData> {
        if (number == tables) return std::nullopt;
        const SmTableBankCacheInformation table = DescribeTable(number++);
        return {{table.name, {}, ConfigurationSerializer::SerializeTableCacheInformation(table)}};
    });
    CompareOpening("open 50,000 tables from the catalogue", bank, catalogue, SmLoadSource::Catalogue, tables, "expat",
                   expat);

    WriteCacheFile(small / CacheFileName, 100);
    small.Reopen();
    const auto attachAndDetach = [](CmTestBank& target) {
        return NmMeasure::Repeat([&target, table = target.CreateTable("moving")] {
            target->DetachTableBank(table->GetName());
            target->AttachTableBank(table);
        });
    };
    NmMeasure::Compare("detach and attach among 50,000 tables", NmMeasure::Times, attachAndDetach(bank),
                       "the same among 100", attachAndDetach(small));
}

void MeasureListing() {
    constexpr int tables = 5000;
    CmTestBank bank;
    VoidTableDatabase noCatalogue;
    const std::string model = bank.folder / "model";
    fs::create_directory(model);
    ConfigurationSerializer::WriteTableConfigFileWithCache(model + "/" + ConfigFileName, DescribeTable(0));
    for (const char* column : Columns) {
        fs::create_directory(model + "/" + column);
        for (const char* name : {"pindex.idx", "cindex.idx", "sindex0.idx", "block0.blk"})
            NmTesting::WriteText(model + "/" + column + "/" + name, "");
    }
    for (int number = 0; number < tables; ++number)
        fs::copy(model, bank / DescribeTable(number).name, fs::copy_options::recursive);
    CompareOpening("open 5,000 tables by listing", bank, noCatalogue, SmLoadSource::Listing, tables, "nftw",
                   [&] { WalkWithNftw(bank.GetPath()); });
}

}  // namespace

int main() {
    MeasureCacheFileAndCatalogue();
    MeasureListing();
}
