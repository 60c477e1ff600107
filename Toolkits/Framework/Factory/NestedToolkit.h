// Creates the toolkit that a nested <toolkit> element of a configuration describes.
//
//     const auto source = std::dynamic_pointer_cast<ImLiveSourceToolkit>(
//         CreateNestedToolkit(configuration->SelectSingleNode("source/toolkit")));
//
// Threads: one at a time for each document. Failures: ImConfigurationError if the element is null, and
// ImFileError::OpenFile if it describes no toolkit.
#pragma once

#include <Ostrakit/Toolkit.h>

#include <boost/smart_ptr/shared_ptr.hpp>
#include <memory>

namespace NmXerces {
class CmXmlNodeWrapper;
}

namespace NmToolkit {

// The toolkit receives a description made of the element's "type" attribute and its child elements. The result is never
// null. Its last owner gives the toolkit back to the factory that created it.
std::shared_ptr<ImToolkit> CreateNestedToolkit(const boost::shared_ptr<NmXerces::CmXmlNodeWrapper>& element);

}  // namespace NmToolkit
