// Error codes and messages of failed system calls.
#include <cerrno>
#include <cstring>
#include <utility>

#include "Primitives/Error/Error.h"

namespace NmError {
namespace {

// Callers and peers compare these codes with fixed numbers. For any other error, the code is errno itself.
struct SmTranslation {
    int systemErrno;
    std::uint32_t code;
};
constexpr SmTranslation translations[] = {
    {EAGAIN, CmSystemError::WouldBlock},
    {ECONNREFUSED, CmSystemError::ConnectionRefused},
    {ETIMEDOUT, CmSystemError::TimedOut},
    {ENOTEMPTY, CmSystemError::DirectoryNotEmpty},
};

std::uint32_t CodeOf(int systemErrno) {
    for (const SmTranslation& each : translations)
        if (each.systemErrno == systemErrno) return each.code;
    return static_cast<std::uint32_t>(systemErrno);
}

// Reverses CodeOf, so that a code set by a caller finds its system text: 10061 leads back to
// ECONNREFUSED. Codes outside the table are taken as errno values.
int ErrnoOf(std::uint32_t code) {
    for (const SmTranslation& each : translations)
        if (each.code == code) return each.systemErrno;
    return static_cast<int>(code);
}

// The flag is needed because 0 is a valid code to set.
struct SmPendingCode {
    bool set = false;
    std::uint32_t code = 0;
};
// One slot per thread, so that a code cannot end up in another thread's error.
constinit thread_local SmPendingCode pending;

std::uint32_t TakeCode() {
    // The exchange empties the slot, so a code serves one error only.
    const SmPendingCode taken = std::exchange(pending, {});
    return taken.set ? taken.code : CodeOf(errno);
}

}  // namespace

void SetSystemErrorCode(std::uint32_t code) { pending = {true, code}; }

// TakeCode runs as an argument, before the base class copies the strings. Their allocations could
// otherwise change errno first.
CmSystemError::CmSystemError(const std::string& location, const std::string& message)
    : CmSystemError(location, message, TakeCode()) {}

CmSystemError::CmSystemError(const std::string& location, const std::string& message, std::uint32_t code)
    : CmError(location, message), mCode(code) {
    // The result is null for numbers that the system does not know.
    const char* text = strerrordesc_np(ErrnoOf(mCode));
    AppendToMessage(text != nullptr ? std::string(" : ") + text : " : Further error description unavaliable!");
}

}  // namespace NmError
