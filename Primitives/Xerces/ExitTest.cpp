// TLS connections may be in use until the process has ended, so nothing may clean up OpenSSL before.
#include <gtest/gtest.h>
#include <openssl/crypto.h>

#include <cstdlib>

#include "Primitives/Xerces/LibraryInitializer.h"

static bool isChecking = false;

// Runs before all static objects are initialized, so the handler runs after those that their initialization registers.
[[gnu::constructor(101)]] static void CheckLast() {
    std::atexit([] {
        if (isChecking && OPENSSL_init_crypto(0, nullptr) != 1) std::_Exit(1);
    });
}

TEST(LibraryInitializerDeathTest, LeavesOpenSSLUsableAtExit) {
    const auto run = [] {
        NmXerces::CmLibraryInitializer::Request();
        isChecking = true;
        std::exit(0);
    };
    EXPECT_EXIT(run(), testing::ExitedWithCode(0), "");
}
