// Signature archives: bad bytes give the deserializing error, and what is accepted survives being written and read.
#include <cstdlib>
#include <stdexcept>

#include "Database/Signing/Archive.h"
#include "Primitives/Error/Error.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    NmDatabase::CmSignature signature;
    try {
        signature.DeserializeFromByteArray({data, size});
    } catch (const NmError::CmError& error) {
        if (!error.GetMessage().starts_with("Error deserializing signature from byte array!")) std::abort();
        return 0;
    }
    const std::string archive = WriteArchive(signature);
    const std::span bytes(reinterpret_cast<const std::uint8_t*>(archive.data()), archive.size());
    if (WriteArchive(NmDatabase::ReadSignatureArchive(bytes)) != archive) std::abort();
    try {
        (void)signature.VerifySignature();
    } catch (const NmError::CmError&) {       // There is no valid certificate.
    } catch (const std::invalid_argument&) {  // The hashing algorithm is unknown.
    }
    return 0;
}
