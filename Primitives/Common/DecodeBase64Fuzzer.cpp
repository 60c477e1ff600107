// Decodes Base64. Accepted texts must give the same bytes again after they have been encoded and decoded.
#include <cstdlib>

#include "Primitives/Common/Base64.h"
#include "Primitives/Error/Error.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    using NmCommon::CmBase64;
    const std::string text(data, data + size);
    if (CmBase64::Decode(CmBase64::Encode(text)) != text) std::abort();
    std::string decoded;
    try {
        decoded = CmBase64::Decode(text);
    } catch (const NmError::CmError&) {
        return 0;
    }
    if (CmBase64::Decode(CmBase64::Encode(decoded)) != decoded) std::abort();
    return 0;
}
