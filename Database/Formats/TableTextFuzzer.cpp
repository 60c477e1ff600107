// Any bytes as a table's text and as its config.xml. Only CmError may come out, and what was read can be written.
#include <cstdint>

#include "Database/Formats/FuzzedFile.h"
#include "Database/Formats/MessagesForTests.h"
#include "Database/Formats/XmlCacheConfigHandler.h"
#include "Primitives/Xerces/Xerces.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    using namespace NmDatabase;
    using Handler = CmXmlCacheConfigHandler;
    const std::string text(data, data + size);

    SmTableBankCacheInformation table;
    if (NmTesting::MessagesOf([&] { Handler::ReadTableCacheInformation(std::string(text), table); }).empty())
        NmXerces::CmXmlWrapper::LoadXml(Handler::WriteTableCacheInformation(table));

    SmTableBankCacheInformationV11 entry;
    NmTesting::MessagesOf([&] { Handler::ReadTableCacheInformationV11(text, entry); });
    SmVersionedTableConfiguration file;
    NmTesting::MessagesOf([&] { Handler::ReadVersionedTableConfigFile(NmTesting::WriteFuzzedFile(text), file); });
    return 0;
}
