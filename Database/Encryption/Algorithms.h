// The ids of the ciphers and digests. They are stored in configurations, certificates and signatures.
#pragma once

#include <cstdint>

namespace NmDatabase {

enum class encryption_algorithm_t : std::uint32_t {
    Disabled = 0,
    Des = 1,  // DES-EDE2 for texts, single DES for record payloads.
    Aes = 2,
};

enum class signing_algorithm_t : std::uint32_t {
    None = 0,
    Md5 = 1,
    Sha2 = 2,  // SHA-256.
};

}  // namespace NmDatabase
