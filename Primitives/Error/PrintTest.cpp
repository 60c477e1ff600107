/*
 * Checks printing to a standard output that is a pipe, is closed, or has become another file. The
 * bodies redirect or close descriptor 1, so each runs through InOwnProcess.
 */
#include "Primitives/Error/Print.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/mman.h>
#include <unistd.h>

#include <cerrno>
#include <iostream>
#include <string>

#include "Testing/OwnProcess.h"

using namespace NmError;

namespace {

// A pipe in place of the standard output. The write end is kept apart, so that a test can close everything.
struct SmPipe {
    SmPipe() {
        EXPECT_EQ(pipe2(ends, O_CLOEXEC), 0);
        // The copy made by dup2 lacks O_CLOEXEC. That matters, because Print drops lines for
        // descriptors that have it.
        EXPECT_EQ(dup2(ends[1], STDOUT_FILENO), STDOUT_FILENO);
        close(ends[1]);
    }
    std::string Read() {
        std::string text(1 << 20, '\0');
        text.resize(static_cast<std::size_t>(read(ends[0], text.data(), text.size())));
        return text;
    }
    int ends[2];
};

}  // namespace

TEST(PrintDeathTest, WritesWholeLinesPastTheHostsBuffer) {
    NmTesting::InOwnProcess([] {
        SmPipe pipe;
        std::ios::sync_with_stdio(false);
        std::cout << "half a ";
        errno = ENOENT;
        PrintToOutput("line");
        EXPECT_EQ(errno, ENOENT);
        // With its newline this is 10,001 bytes, so Print needs several writes of at most PIPE_BUF
        // bytes.
        PrintToOutput(std::string(10'000, 'x'));
        std::cout << "sentence" << std::flush;
        EXPECT_EQ(pipe.Read(), "line\n" + std::string(10'000, 'x') + "\nhalf a sentence");
        std::cout.rdbuf(nullptr);
        PrintToOutput("switched off");
        close(STDOUT_FILENO);
        // The last write end is closed, so an empty pipe gives end of file here instead of
        // blocking.
        EXPECT_EQ(pipe.Read(), "");
    });
}

TEST(PrintDeathTest, NeitherBlocksNorKillsAHostThatNobodyReads) {
    NmTesting::InOwnProcess([] {
        SmPipe pipe;
        for (int i = 0; i < 1000; ++i) PrintToOutput(std::string(1000, 'x'));  // Far more than a pipe holds.
        close(pipe.ends[0]);
        PrintToOutput("no reader");
        close(STDOUT_FILENO);
        PrintToOutput("no descriptor");
    });
}

TEST(PrintDeathTest, LeavesAFileAloneThatHasTheNumberOfAClosedStream) {
    NmTesting::InOwnProcess([] {
        close(STDOUT_FILENO);
        // The lowest free number is reused, so the new file becomes descriptor 1. Its
        // close-on-exec flag is what tells Print to leave it alone.
        EXPECT_EQ(memfd_create("recording", MFD_CLOEXEC), STDOUT_FILENO);
        PrintToOutput("line");
        EXPECT_EQ(lseek(STDOUT_FILENO, 0, SEEK_END), 0);
    });
}
