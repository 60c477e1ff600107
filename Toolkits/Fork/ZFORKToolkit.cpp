/*
 * Turns an XML description into one of three toolkits, chosen by which element stands under
 * /toolkit/config. The new object is held by a unique_ptr until nothing more can fail, and then
 * passes to the caller as a raw pointer.
 */
#include "Toolkits/Fork/ZFORKToolkit.h"

#include <memory>

#include "Primitives/Xerces/Xerces.h"
#include "Toolkits/Fork/ZFORKInputSinkToolkit.h"
#include "Toolkits/Fork/ZFORKInputSourceToolkit.h"
#include "Toolkits/Fork/ZFORKOutputSourceToolkit.h"
#include "Toolkits/Framework/Configuration/Description.h"
#include "Toolkits/Framework/Errors/ToolkitErrors.h"

namespace NmToolkit {

ImToolkit* CreateZFORKToolkit(const std::string& description) {
    using CmInvalidConfiguration = CmConfigurationError<ImConfigurationError::Invalid>;
    try {
        const auto document = LoadDescription(description);
        const auto configuration = document->SelectSingleNode("/toolkit/config");
        if (!configuration) throw CmInvalidConfiguration("Did not find /toolkit/config node in xml.");
        std::unique_ptr<ImToolkit> toolkit;
        if (const auto branch = configuration->SelectSingleNode("get_branch"))
            toolkit = std::make_unique<CmZFORKOutputSourceToolkit>(*branch);
        else if (const auto sink = configuration->SelectSingleNode("get_sink"))
            toolkit = std::make_unique<CmZFORKInputSinkToolkit>(*sink);
        else
            toolkit = std::make_unique<CmZFORKInputSourceToolkit>(*configuration);
        // This has to follow the construction, because the constructors read the settings. If it
        // throws, the unique_ptr still deletes the toolkit.
        ReportUnreadSettings(*document);
        return toolkit.release();
    } catch (const NmXerces::CmXmlError& error) {
        // Also catches XML errors that the constructors above let through, so callers see them as
        // configuration errors.
        throw CmInvalidConfiguration(error.GetMessage());
    }
}

}  // namespace NmToolkit
