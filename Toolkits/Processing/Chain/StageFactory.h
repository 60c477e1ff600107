// Builds a processing chain from its description. doc/toolkits/processing-chain.md lists the stages.
#pragma once

#include <Ostrakit/Toolkit.h>

#include <string>

#include "Toolkits/Processing/Stage/ZKRSourceToolkit.h"

namespace NmToolkit {

// See CmStageFactory. An unknown name throws ImConfigurationError, and so does a nested toolkit that is not a source.
CmSourcePtr CreateStage(const CmStageElement& element);

ImToolkit* CreateProcessingSourceToolkit(const std::string& description);

}  // namespace NmToolkit
