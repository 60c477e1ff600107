#include "Primitives/Socket/Tls/OpenSSLUse.h"

#include <openssl/crypto.h>
#include <unistd.h>

#include <atomic>
#include <chrono>
#include <cstdint>
#include <thread>

namespace NmSocket {
namespace {

constexpr std::uint32_t CleanedUp = 0x80000000;
// The number of uses, combined with CleanedUp.
constinit std::atomic<std::uint32_t> uses{0};
pid_t user = 0;

void AwaitUses() {
    uses |= CleanedUp;
    // A forked child does not have the threads whose uses were counted.
    if (getpid() != user) return;
    // No use lasts long. The limit is for a process that exits in the middle of one, as in a signal handler.
    for (int i = 0; i < 2000 && uses != CleanedUp; ++i) std::this_thread::sleep_for(std::chrono::milliseconds(1));
}

bool BeginUse() {
    // OpenSSL calls this first when it cleans up.
    [[maybe_unused]] static const bool registered = [] {
        user = getpid();
        return OPENSSL_atexit(AwaitUses) == 1;
    }();
    return (uses.fetch_add(1) & CleanedUp) == 0;
}

}  // namespace

CmOpenSSLUse::CmOpenSSLUse() : mAllowed(BeginUse()) {}
CmOpenSSLUse::~CmOpenSSLUse() { --uses; }

}  // namespace NmSocket
