// Any bytes as a bank's config.xml. Only CmError may come out, and a file that we write from it can be read again.
#include <cstdint>

#include "Database/Formats/FuzzedFile.h"
#include "Database/Formats/MessagesForTests.h"
#include "Database/Formats/XmlCacheConfigHandler.h"
#include "Testing/FaultyFiles.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    using namespace NmDatabase;
    using Handler = CmXmlCacheConfigHandler;
    const NmTesting::CmSkippedSyncs fast;
    const std::string path = NmTesting::WriteFuzzedFile({data, data + size});

    SmVersionedBankConfiguration bank;
    const std::string errors = NmTesting::MessagesOf([&] {
        Handler::ReadVersionedStorageConfiguration(path, bank);
        Handler::WriteStorageConfigFile(path, bank.v12);
    });
    if (errors.empty()) Handler::ReadVersionedStorageConfiguration(path, bank);
    return 0;
}
