#include "Primitives/Thread/DebugLine.h"

#include <fcntl.h>
#include <unistd.h>

#include <cstdlib>
#include <string>

#include "Primitives/Error/Print.h"

namespace NmThread {
namespace {

int OpenDebugFile() {
    const char* const name = secure_getenv("OSTRAKIT_DEBUG");
    if (name == nullptr) return -1;
    // Where a standard stream has been redirected to a file, opening it by its name would give a second position in
    // that file, and the host's own text would overwrite the lines.
    if (std::string_view(name) == "/dev/stderr") return STDERR_FILENO;
    if (std::string_view(name) == "/dev/stdout") return STDOUT_FILENO;
    return open(name, O_WRONLY | O_CREAT | O_APPEND | O_CLOEXEC, 0600);
}

// Returns -1 if the lines are discarded.
int GetDebugFile() {
    static const int file = OpenDebugFile();
    return file;
}

}  // namespace

bool AreDebugLinesWritten() { return GetDebugFile() >= 0; }

void WriteDebugLine(std::string_view text) {
    const int file = GetDebugFile();
    if (file < 0) return;
    if (text.ends_with('\n')) text.remove_suffix(1);
    if (file == STDERR_FILENO) return NmError::PrintToError(text);
    if (file == STDOUT_FILENO) return NmError::PrintToOutput(text);
    const std::string line = std::string(text) + '\n';
    [[maybe_unused]] const ssize_t written = write(file, line.data(), line.size());
}

void WriteDebugDetail(std::string_view text) {
    static const bool isWanted = secure_getenv("OSTRAKIT_DEBUG_DETAILS") != nullptr;
    if (isWanted) WriteDebugLine(text);
}

}  // namespace NmThread
