// Runs a test in Linux namespaces of its own, where an ordinary user may mount file systems or configure the network:
//
//     TEST(Disk, RunsFull) {
//         if (!NmTesting::IsInNamespace("-Urm")) return;
//         ...
//     }
#pragma once

#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>
#include <string>

namespace NmTesting {

// Returns true if the calling test already runs in the namespaces. Otherwise it runs the test again in a child process,
// under `unshare` with the options and after the shell command `setUp`. The test is skipped if the system refuses that.
inline bool IsInNamespace(const std::string& options, const std::string& setUp = "true") {
    if (std::getenv("OSTRAKIT_TEST_NAMESPACE") != nullptr) return true;
    [&] {
        const std::string start = "unshare " + options + " sh -c '" + setUp;
        if (std::system((start + "' 2>/dev/null").c_str()) != 0)
            GTEST_SKIP() << "This system does not allow \"unshare " << options << "\".";
        const testing::TestInfo& test = *testing::UnitTest::GetInstance()->current_test_info();
        const std::string command = "OSTRAKIT_TEST_NAMESPACE=1 " + start + " && exec \"$0\" \"$1\"' \"" +
                                    std::filesystem::read_symlink("/proc/self/exe").string() +
                                    "\" --gtest_filter=" + test.test_suite_name() + "." + test.name();
        EXPECT_EQ(std::system(command.c_str()), 0);
    }();
    return false;
}

}  // namespace NmTesting
