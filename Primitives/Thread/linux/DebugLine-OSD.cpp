#include "Primitives/Thread/DebugLine.h"

#include <fcntl.h>
#include <unistd.h>

#include <cstdlib>
#include <string>

namespace NmThread {

void WriteDebugLine(std::string_view text) {
    static const int file = [] {
        const char* const name = secure_getenv("OSTRAKIT_DEBUG");
        return name != nullptr ? open(name, O_WRONLY | O_CREAT | O_APPEND | O_CLOEXEC, 0644) : -1;
    }();
    if (file < 0) return;
    std::string line(text);
    if (!line.ends_with('\n')) line += '\n';
    [[maybe_unused]] const ssize_t written = write(file, line.data(), line.size());
}

}  // namespace NmThread
