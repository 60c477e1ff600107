// Short diagnostic lines for developers. They are appended to the file named by the environment variable
// OSTRAKIT_DEBUG, which may be /dev/stderr, and are discarded if it is not set.
//
// Thread-safe; lines are never interleaved. Failures are ignored.
#pragma once

#include <string_view>

namespace NmThread {

// Appends a line break if the string has none. The environment variable is read on the first call.
void WriteDebugLine(std::string_view text);
// For what a healthy program has too, such as connections and graphics cards. It is written only if the environment
// variable OSTRAKIT_DEBUG_DETAILS is set too, so that the other lines name problems.
void WriteDebugDetail(std::string_view text);
// Returns false if lines are discarded, so that a caller can save the work of composing them.
bool AreDebugLinesWritten();

}  // namespace NmThread
