#include "Toolkits/Fork/ZFORKToolkit.h"

#include "Primitives/Xerces/Xerces.h"
#include "Toolkits/Fork/ZFORKInputSinkToolkit.h"
#include "Toolkits/Fork/ZFORKInputSourceToolkit.h"
#include "Toolkits/Fork/ZFORKOutputSourceToolkit.h"
#include "Toolkits/Framework/Errors/ToolkitErrors.h"

namespace NmToolkit {

ImToolkit* CreateZFORKToolkit(const std::string& description) {
    using CmInvalidConfiguration = CmConfigurationError<ImConfigurationError::Invalid>;
    try {
        const auto configuration = NmXerces::CmXmlWrapper::LoadXml(description)->SelectSingleNode("/toolkit/config");
        if (!configuration) throw CmInvalidConfiguration("Did not find /toolkit/config node in xml.");
        if (const auto branch = configuration->SelectSingleNode("get_branch"))
            return new CmZFORKOutputSourceToolkit(*branch);
        if (const auto sink = configuration->SelectSingleNode("get_sink")) return new CmZFORKInputSinkToolkit(*sink);
        return new CmZFORKInputSourceToolkit(*configuration);
    } catch (const NmXerces::CmXmlError&) {
        throw CmInvalidConfiguration();
    }
}

}  // namespace NmToolkit
