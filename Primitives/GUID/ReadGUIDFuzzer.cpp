// Reads GUIDs. Accepted texts must be written again as they were, except for the case of their letters.
#include <cstdlib>

#include "Primitives/Common/Strings.h"
#include "Primitives/GUID/GUID.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    const std::string text(data, data + size);
    NmGUID::CmGUID guid;
    if (guid.SetFromString(text) && !NmCommon::EqualsNoCase(guid.GetAsString(), text)) std::abort();
    return 0;
}
