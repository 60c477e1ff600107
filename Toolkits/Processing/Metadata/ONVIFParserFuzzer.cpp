// No document makes the parser throw or sets a protected property, and none spoils the parser for the next one.
#include <Ostrakit/PropertyKeys.h>

#include <cstdlib>

#include "Toolkits/Processing/Metadata/ONVIFParser.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    using namespace NmToolkit;
    static CmONVIFParser parser;
    CmPropertySet properties, next;
    const bool parsed = parser.Parse({reinterpret_cast<const char*>(data), size}, properties);
    if (parsed && !properties.HasProperty("NumberOfObjects")) std::abort();
    if (properties.HasProperty(PropertyKeys::ExportDisallowed) || properties.HasProperty(PropertyKeys::PrivacyMask))
        std::abort();
    constexpr char oneObject[] =
        "<MetadataStream><VideoAnalytics><Frame><Object ObjectId='1'/></Frame></VideoAnalytics></MetadataStream>";
    if (!parser.Parse(oneObject, next) || !next.HasProperty("ObjectId[0]")) std::abort();
    return 0;
}
