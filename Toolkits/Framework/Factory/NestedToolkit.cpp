/*
 * Copies a configuration element into a standalone "toolkit" document and has a new factory create
 * the toolkit from its text.
 */
#include "Toolkits/Framework/Factory/NestedToolkit.h"

#include <string>

#include "Primitives/Xerces/Xerces.h"
#include "Toolkits/Framework/Errors/ToolkitErrors.h"
#include "Toolkits/Framework/Factory/ToolkitFactory.h"

namespace NmToolkit {

std::shared_ptr<ImToolkit> CreateNestedToolkit(const boost::shared_ptr<NmXerces::CmXmlNodeWrapper>& element) {
    if (!element) throw CmConfigurationError<ImConfigurationError::Invalid>("A nested <toolkit> element is missing.");
    const auto description = NmXerces::CmXmlWrapper::CreateDocument("toolkit");
    const auto root = description->GetDocumentElement();
    if (std::string type; element->GetAttributeValue("type", type)) root->SetAttributeValue("type", type);
    for (const auto& child : element->GetChildNodes()) root->AddChild(child);

    // The factory owns the toolkit, and the result keeps the factory alive.
    const auto factory = std::make_shared<CmToolkitFactory>();
    // This constructor of std::shared_ptr points to the toolkit but counts references to the
    // factory. The last owner therefore destroys the factory, whose destructor deletes the
    // toolkit.
    return {factory, factory->CreateToolkit(description->ToString("UTF-8"))};
}

}  // namespace NmToolkit
