#include <fcntl.h>
#include <poll.h>
#include <signal.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <climits>
#include <ctime>
#include <iostream>
#include <string>

#include "Primitives/Error/Error.h"
#include "Primitives/Error/Print.h"

namespace NmError {
namespace {

// Keeps SIGPIPE from the host for as long as the object lives, and leaves errno as it was.
class CmWithoutPipeSignal {
public:
    CmWithoutPipeSignal() {
        sigemptyset(&mPipe);
        sigaddset(&mPipe, SIGPIPE);
        sigset_t pending;
        sigpending(&pending);
        mWasPending = sigismember(&pending, SIGPIPE) == 1;
        pthread_sigmask(SIG_BLOCK, &mPipe, &mBefore);
    }
    ~CmWithoutPipeSignal() {
        const timespec now{};
        if (!mWasPending) sigtimedwait(&mPipe, nullptr, &now);
        pthread_sigmask(SIG_SETMASK, &mBefore, nullptr);
        mErrno.Restore();
    }
    CmWithoutPipeSignal(const CmWithoutPipeSignal&) = delete;
    CmWithoutPipeSignal& operator=(const CmWithoutPipeSignal&) = delete;

private:
    const CmErrnoKeeper mErrno;
    sigset_t mPipe, mBefore;
    bool mWasPending;
};

// In a host that has closed its standard streams, their numbers go to the next files that are opened, which may be
// recordings. This library opens all files with O_CLOEXEC, and standard streams are there to be inherited.
bool IsStandardStream(int descriptor) {
    const int flags = fcntl(descriptor, F_GETFD);
    return flags >= 0 && (flags & FD_CLOEXEC) == 0;
}

void Print(const std::ostream& stream, int descriptor, std::string_view line) {
    if (stream.rdbuf() == nullptr || !IsStandardStream(descriptor)) return;
    const CmWithoutPipeSignal withoutPipeSignal;
    std::string text(line);
    text += '\n';
    // A pipe that counts as writable takes this many bytes without blocking.
    for (std::size_t done = 0; done < text.size();) {
        pollfd output{descriptor, POLLOUT, 0};
        if (poll(&output, 1, 0) != 1 || output.revents != POLLOUT) break;
        const ssize_t written =
            write(descriptor, text.data() + done, std::min<std::size_t>(text.size() - done, PIPE_BUF));
        if (written <= 0) break;
        done += static_cast<std::size_t>(written);
    }
}

}  // namespace

void PrintToOutput(std::string_view line) { Print(std::cout, STDOUT_FILENO, line); }
void PrintToError(std::string_view line) { Print(std::cerr, STDERR_FILENO, line); }

}  // namespace NmError
