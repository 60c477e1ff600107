// Short diagnostic lines for developers. Nobody sees them unless the environment variable OSTRAKIT_DEBUG names a file
// (/dev/stderr is one), to which they are then appended.
//
// Threads: any; a line arrives whole. Failures: none are reported.
#pragma once

#include <string_view>

namespace NmThread {

// Adds the line end where the text has none. The variable is read at the first call.
void WriteDebugLine(std::string_view text);

}  // namespace NmThread
