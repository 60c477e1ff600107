// Short diagnostic lines for developers. They are appended to the file named by the environment variable
// OSTRAKIT_DEBUG, which may be /dev/stderr, and are discarded if it is not set.
//
// Thread-safe; lines are never interleaved. Failures are ignored.
#pragma once

#include <string_view>

namespace NmThread {

// Appends a line break if the string has none. The environment variable is read on the first call.
void WriteDebugLine(std::string_view text);

}  // namespace NmThread
