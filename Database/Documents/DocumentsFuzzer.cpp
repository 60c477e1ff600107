// Any bytes as the database document and as the server document. Only CmError may come out.
#include <cstdint>

#include "Database/Documents/DatabaseDocument.h"
#include "Database/Documents/SectionsForTests.h"
#include "Database/Formats/MessagesForTests.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    const std::string text(data, data + size);
    NmDatabase::NmInternal::CmSimpleOfflineConfigurationHelper helper;
    NmTesting::MessagesOf([&] { NmDatabase::CmXmlReaders::XMLReadDatabaseConfiguration(text, helper); });
    NmTesting::MessagesOf([&] { NmDatabase::ReadServerSections(text); });
    return 0;
}
