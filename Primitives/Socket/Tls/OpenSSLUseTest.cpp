#include <gtest/gtest.h>

#include <cstdlib>

#include "Primitives/Socket/ConnectedPairForTests.h"

using namespace NmSocket;

namespace {

CmConnectedPair* openAtExit = nullptr;

// OpenSSL has been cleaned up when the handler runs, because it is registered before all static objects are
// initialized.
[[gnu::constructor(101)]] void UseAConnectionLast() {
    std::atexit([] {
        if (openAtExit == nullptr) return;
        char byte = 0;
        const bool refused = CodesOf([&] { openAtExit->near->Write(&byte, 1); }) == SmCodes{CmSocketError::Write} &&
                             CodesOf([&] { openAtExit->far.Read(&byte, 1); }) == SmCodes{CmSocketError::Read};
        delete openAtExit;
        std::_Exit(refused ? 0 : 1);  // What OpenSSL can no longer free is not a leak.
    });
}

}  // namespace

TEST(OpenSSLUseDeathTest, AConnectionOutlivesTheCleanup) {
    const auto run = [] {
        openAtExit = new CmConnectedPair(SmLink::Secure);
        std::exit(0);
    };
    GTEST_FLAG_SET(death_test_style, "threadsafe");  // A forked child would delete this process's temporary folders.
    EXPECT_EXIT(run(), testing::ExitedWithCode(0), "");
}
