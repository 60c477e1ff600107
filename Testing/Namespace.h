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

// The same in a network where "two-addresses" is the name of two addresses. Packets to the first one vanish, as with a
// network card that is down or IPv6 behind a wrong route. The second one is 127.0.0.1.
inline bool IsInNetworkWithDeadAddress() {
    return IsInNamespace("-rmn",
                         "ip link set lo up && ip link add near type veth peer name far && ip link set near up && "
                         "ip link set far up && ip addr add 2001:db8::1/64 dev near nodad && "
                         "ip neigh add 2001:db8::2 lladdr 02:00:00:00:00:02 dev near && f=$(mktemp) && "
                         "mount --bind $f /etc/hosts && rm $f && echo 2001:db8::2 two-addresses >/etc/hosts && "
                         "echo 127.0.0.1 two-addresses >>/etc/hosts");
}

}  // namespace NmTesting
