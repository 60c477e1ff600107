// The system's random numbers for Crypto++. Unlike CryptoPP::AutoSeededRandomPool, it needs no file descriptor, so a
// camera keeps signing when the process has none left. It keeps nothing that a forked process could repeat.
#pragma once

#include <cryptopp/cryptlib.h>

namespace NmDatabase {

class CmSystemRandom final : public CryptoPP::RandomNumberGenerator {
public:
    void GenerateBlock(CryptoPP::byte* output, std::size_t size) override;
};

}  // namespace NmDatabase
