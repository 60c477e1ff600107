// Cutting a cache file at its tables must give the same texts and the same verdict as the SAX parser alone.
#include <algorithm>
#include <cstdint>
#include <cstdlib>
#include <vector>

#include "Database/Formats/FuzzedFile.h"
#include "Database/Formats/XmlCacheFileSaxParser.h"

namespace {

using namespace NmDatabase;

struct SmOutcome {
    std::vector<std::pair<BankConfigurationVersion, std::string>> tables;
    bool accepted = true;
};

template <class Read>
SmOutcome OutcomeOf(Read&& read) {
    SmOutcome outcome;
    try {
        read([&](BankConfigurationVersion version, std::string& text) { outcome.tables.emplace_back(version, text); });
    } catch (const NmError::CmError&) {
        outcome.accepted = false;
    }
    return outcome;
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    const std::string path = NmTesting::WriteFuzzedFile({data, data + size});
    SmOutcome cut = OutcomeOf([&](auto collect) { CmXmlCacheConfigHandler::ReadStorageBankCacheFile(path, collect); });
    const SmOutcome sax = OutcomeOf([&](auto collect) { CmXmlCacheFileSaxParser(collect).Parse(path); });
    // Xerces decodes ahead, so it may report broken UTF-8 before it has delivered the tables in front of it.
    if (!sax.accepted) cut.tables.resize(std::min(cut.tables.size(), sax.tables.size()));
    if (cut.accepted != sax.accepted || cut.tables != sax.tables) std::abort();
    return 0;
}
