// Prints lines to the host's standard output and standard error. All prints of the library go through here.
//
// Each line is written at once, past the buffers of std::cout and std::cerr, so that it never ends up inside the host's
// own text. Where nobody reads, the line is dropped: a print neither blocks nor raises SIGPIPE. If the host has closed
// the stream, nothing is written to the file that has its number now. A host switches the prints off with
// std::cout.rdbuf(nullptr) or std::cerr.rdbuf(nullptr).
//
// Thread-safe. Failures are ignored, and errno is kept.
#pragma once

#include <string_view>

namespace NmError {

void PrintToOutput(std::string_view line);
void PrintToError(std::string_view line);

}  // namespace NmError
