// A child process that a test communicates with through its standard input and output:
//
//     NmTesting::CmProgram server({"openssl", "s_server", "-accept", "0", ...});
//     server.ReadUntil("ACCEPT ");
//
// The destructor kills the process if it is still running. Failures: std::system_error.
#pragma once

#include <fcntl.h>
#include <spawn.h>
#include <sys/wait.h>

#include <csignal>
#include <string>
#include <vector>

#include "Testing/Network.h"

namespace NmTesting {

class CmProgram {
public:
    explicit CmProgram(const std::vector<std::string>& command) {
        int input[2], output[2];
        Checked(pipe2(input, O_CLOEXEC));
        Checked(pipe2(output, O_CLOEXEC));
        const CmDescriptor theirInput(input[0]), theirOutput(output[1]);
        mInput = CmDescriptor(input[1]);
        mOutput = CmDescriptor(output[0]);

        std::vector<char*> arguments;
        for (const std::string& each : command) arguments.push_back(const_cast<char*>(each.c_str()));
        arguments.push_back(nullptr);
        posix_spawn_file_actions_t actions;
        posix_spawn_file_actions_init(&actions);
        posix_spawn_file_actions_adddup2(&actions, input[0], STDIN_FILENO);
        posix_spawn_file_actions_adddup2(&actions, output[1], STDOUT_FILENO);
        posix_spawn_file_actions_adddup2(&actions, output[1], STDERR_FILENO);
        const int error = posix_spawnp(&mProcess, arguments[0], &actions, nullptr, arguments.data(), environ);
        posix_spawn_file_actions_destroy(&actions);
        if (error != 0) throw std::system_error(error, std::generic_category(), command[0]);
    }
    ~CmProgram() { Kill(); }
    CmProgram(const CmProgram&) = delete;
    CmProgram& operator=(const CmProgram&) = delete;

    void Write(const std::string& text) { Checked(static_cast<int>(write(mInput.Get(), text.data(), text.size()))); }
    void CloseInput() { mInput = CmDescriptor(); }
    // Returns the output up to and including the text, or all of the output if the text never appears.
    std::string ReadUntil(const std::string& text) {
        std::string all;
        for (char next; !all.ends_with(text) && read(mOutput.Get(), &next, 1) == 1;) all += next;
        return all;
    }
    std::string ReadAll() {
        std::string all;
        char buffer[64 * 1024];
        for (ssize_t size; (size = read(mOutput.Get(), buffer, sizeof buffer)) > 0;) all.append(buffer, size);
        return all;
    }
    // Sends SIGKILL and waits for the process to end. What it has written can still be read.
    void Kill() {
        if (mProcess <= 0) return;
        kill(mProcess, SIGKILL);
        waitpid(std::exchange(mProcess, -1), nullptr, 0);
    }
    // Waits for the process to end and returns its exit code.
    int Wait() {
        int status = 0;
        Checked(waitpid(std::exchange(mProcess, -1), &status, 0));
        return WIFEXITED(status) ? WEXITSTATUS(status) : -1;
    }

private:
    CmDescriptor mInput, mOutput;
    pid_t mProcess = -1;
};

}  // namespace NmTesting
