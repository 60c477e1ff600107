/*
 * Fills the buffer from the Linux kernel's generator, piece by piece, or throws.
 */
#include <sys/random.h>

#include <cerrno>

#include "Database/Signing/SystemRandom.h"

namespace NmDatabase {

void CmSystemRandom::GenerateBlock(CryptoPP::byte* output, std::size_t size) {
    while (size != 0) {
        const ssize_t count = ::getrandom(output, size, 0);
        // A signal may interrupt the call before it delivers anything, so it is repeated.
        if (count < 0 && errno == EINTR) continue;
        if (count <= 0)
            throw CryptoPP::Exception(CryptoPP::Exception::OTHER_ERROR, "The system provides no random numbers!");
        output += count;
        size -= static_cast<std::size_t>(count);
    }
}

}  // namespace NmDatabase
