#include <Ostrakit/Ostrakit.h>

#include <algorithm>
#include <locale>
#include <string>

#include "Primitives/Error/Error.h"
#include "Primitives/Xerces/Xerces.h"
#include "Toolkits/Entry/ToolkitCreators.h"

namespace NmToolkit {
namespace {

// A row for each toolkit. The first that matches makes it; what matches none is no toolkit of this library.
struct SmToolkitRow {
    const char* type;
    const char* provider;
    ImToolkit* (*create)(const std::string& description);
};
constexpr SmToolkitRow toolkits[] = {
    {"source", "imagefolder", CreateImageFolderSourceToolkit},
};

// Providers are compared without the blanks around them and in small letters, types as they are written.
std::string Normalize(const std::string& provider) {
    const std::locale locale;
    const auto isBlank = [&](char c) { return std::isspace(c, locale); };
    const auto end = std::find_if_not(provider.rbegin(), provider.rend(), isBlank).base();
    std::string normalized(std::find_if_not(provider.begin(), end, isBlank), end);
    for (char& c : normalized) c = std::tolower(c, locale);
    return normalized;
}

const SmToolkitRow* FindRow(const std::string& description) {
    try {
        const auto document = NmXerces::CmXmlWrapper::LoadXml(description);
        const auto root = document->SelectSingleNode("/toolkit");
        const auto providerNode = document->SelectSingleNode("/toolkit/provider");
        std::string type, provider;
        if (!root || !root->GetAttributeValue("type", type) || !providerNode || !providerNode->GetValue(provider))
            return nullptr;
        provider = Normalize(provider);
        for (const SmToolkitRow& row : toolkits)
            if (row.type == type && row.provider == provider) return &row;
    } catch (const NmXerces::CmXmlError&) {
    }
    return nullptr;
}

}  // namespace
}  // namespace NmToolkit

NmToolkit::ImToolkit* CreateInstance(const char* description) {
    const std::string text(description);
    const NmToolkit::SmToolkitRow* row = NmToolkit::FindRow(text);
    if (row == nullptr) return nullptr;
    try {
        return row->create(text);
    } catch (const NmError::CmError&) {
    } catch (const NmToolkit::ImToolkitError&) {
    }
    return nullptr;
}

void DeleteInstance(NmToolkit::ImToolkit* toolkit) { delete toolkit; }
