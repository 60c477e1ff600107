// Opens a bank whose "config.xml", table configuration and "cache.xml" are the input, separated by '|'. Nothing may
// appear outside the bank, and a bank that has opened must open again from the files that it wrote.
#include <cstdlib>
#include <filesystem>
#include <sstream>

#include "Database/StorageBank/BankForTests.h"
#include "Testing/FaultyFiles.h"
#include "Testing/ManualClock.h"

using namespace NmDatabase;
namespace fs = std::filesystem;

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    const NmTesting::CmSkippedSyncs skippedSyncs;
    const NmTesting::CmManualClock clock(NmTesting::SmSleeps::AdvanceTheClock);
    NmTesting::CmTestBank bank(NmTesting::CmTestBank::SmStart::EmptyFolder);
    bank.password = "pw";
    fs::create_directories(bank / "t/" + MediaColumnName);
    std::istringstream input(std::string(reinterpret_cast<const char*>(data), size));
    std::string text;
    for (const char* name : {"config.xml", "t/config.xml", "cache.xml"})
        if (std::getline(input, text, '|')) NmTesting::WriteText(bank / name, text);

    LoadResult loaded;
    try {
        loaded = bank.Reopen();
    } catch (const NmError::CmError&) {
        return 0;
    }
    bank->EnableCacheFile(SmWriteCacheFile::No);
    bank->AddPassword("new");
    if (bank.Reopen().tables.size() != loaded.tables.size()) std::abort();
    for (const LoadedTableEntry& table : loaded.tables) {
        try {
            bank->RemoveTableBank(table.name);
        } catch (const NmError::CmError&) {
        }
    }
    if (!fs::exists(bank / ConfigFileName) || std::distance(fs::directory_iterator(bank.folder.GetPath()), {}) != 1)
        std::abort();
    return 0;
}
