/*
 * Turns a toolkit description into either a dictionary or a reference to a toolkit that is
 * registered already. CreateQTDToolkit asks Lookup first and hands out the dictionary itself only
 * if that returns null. Adding and removing go straight to the one registry and do not look at the
 * description.
 */
#include "Toolkits/Dictionary/QTDGenericToolkit.h"

#include "Primitives/Xerces/Xerces.h"
#include "Toolkits/Dictionary/ToolkitRegistry.h"
#include "Toolkits/Framework/Configuration/Description.h"
#include "Toolkits/Framework/Errors/ToolkitErrors.h"

namespace NmToolkit {

void CmQTDGenericToolkit::Add(const std::string& name, const std::string& description) {
    CmToolkitRegistry::Get().Add(name, description);
}

bool CmQTDGenericToolkit::Remove(const std::string& name) { return CmToolkitRegistry::Get().Remove(name); }

std::unique_ptr<ImToolkit> CmQTDGenericToolkit::Lookup() const {
    using CmInvalidConfiguration = CmConfigurationError<ImConfigurationError::Invalid>;
    std::string name;
    try {
        const auto document = LoadDescription(mDescription);
        const auto configuration = document->SelectSingleNode("/toolkit/config");
        if (!configuration)
            throw CmInvalidConfiguration("A dictionary needs the element <config>, even if it is empty.");
        const auto lookup = configuration->SelectSingleNode("lookup");
        if (!lookup) return nullptr;
        if (configuration->GetChildNodes().size() != 1 || !lookup->GetAttributeValue("name", name))
            throw CmInvalidConfiguration("<lookup> needs the attribute 'name', and must be alone in <config>.");
        ReportUnreadSettings(*document);
    } catch (const NmXerces::CmXmlError&) {
        throw CmInvalidConfiguration();
    }
    // Null also comes back while Add is still creating the toolkit, so a name that is merely
    // reserved counts as unknown here.
    auto reference = CmToolkitRegistry::Get().CreateReference(name);
    if (!reference) throw CmInvalidConfiguration("No toolkit is registered as '" + name + "'.");
    return reference;
}

ImToolkit* CreateQTDToolkit(const std::string& description) {
    auto dictionary = std::make_unique<CmQTDGenericToolkit>(description);
    // On this path the dictionary is destroyed on return; the reference does not need it.
    if (auto reference = dictionary->Lookup()) return reference.release();
    return dictionary.release();
}

}  // namespace NmToolkit
