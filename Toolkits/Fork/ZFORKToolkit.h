// Creates the three toolkits of the provider "zfork". See doc/toolkits/fork.md.
#pragma once

#include <Ostrakit/Toolkit.h>

#include <string>

namespace NmToolkit {

// Returns a branch if the configuration has "get_branch", else a sink if it has "get_sink", and else a fork. Throws
// ImConfigurationError, or what creating the nested toolkit throws.
ImToolkit* CreateZFORKToolkit(const std::string& description);

}  // namespace NmToolkit
