// The creator of the four metadata search toolkits.
#include "Primitives/Xerces/Xerces.h"
#include "Toolkits/Framework/Errors/ToolkitErrors.h"
#include "Toolkits/MetadataSearch/Clients/AssistantServiceToolkit.h"
#include "Toolkits/MetadataSearch/Clients/IndexSourceToolkit.h"
#include "Toolkits/MetadataSearch/Clients/SearchSourceToolkit.h"
#include "Toolkits/MetadataSearch/Server/ServerServiceToolkit.h"
#include "Toolkits/ToolkitCreators.h"

namespace NmToolkit {

ImToolkit* CreateMetadataSearchToolkit(const std::string& description) {
    using CmBadConfiguration = CmConfigurationError<ImConfigurationError::Invalid>;
    // Never destroyed, because hosts may delete toolkits while the process exits.
    static auto& registry = *new CmSearchEngineServerCollections;
    try {
        const auto document = NmXerces::CmXmlWrapper::LoadXml(description);
        const auto has = [&](const std::string& name) { return document->SelectSingleNode("/toolkit/config/" + name); };
        if (has("index")) return new CmIndexSourceToolkit(description, registry);
        if (has("search")) return new CmSearchSourceToolkit(description, registry);
        if (has("assistant")) return new CmAssistantServiceToolkit(description, registry);
        if (has("server")) return new CmServerServiceToolkit(description, registry);
    } catch (const NmXerces::CmXmlError& error) {
        throw CmBadConfiguration(error.GetDescription());
    }
    throw CmBadConfiguration(
        "The metadata search toolkit expects the configuration xml to contain either an 'index', 'search', "
        "'assistant' or 'server' node!");
}

}  // namespace NmToolkit
