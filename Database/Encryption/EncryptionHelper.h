// Encrypts stored passwords and record payloads. The formats are described in doc/database-signing.md.
//
// Passwords and keys are byte strings. Cipher texts are hexadecimal: upper case when written, either case when read.
// In FIPS mode every DES operation throws CryptographicError.
//
// All functions are thread-safe. No error message contains a password, a key or plain text.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>
#include <string>

#include "Database/Encryption/Algorithms.h"

namespace NmDatabase {

class CmEncryptionHelper {
public:
    using CmInitializationVector = std::array<std::uint8_t, 16>;

    // These throw CryptographicError for an algorithm other than DES and AES, a wrong password or a damaged text. An
    // AES text that is too short to hold its IV gives a plain NmError::CmError.
    static std::string EncryptText(encryption_algorithm_t algorithm, const std::string& password,
                                   const std::string& plainText);
    static std::string DecryptText(encryption_algorithm_t algorithm, const std::string& password,
                                   const std::string& hexText);
    static std::string DecryptTextIfNotEmpty(encryption_algorithm_t algorithm, const std::string& password,
                                             const std::string& hexText);
    // Returns whether DecryptText succeeds.
    static bool CanDecrypt(encryption_algorithm_t algorithm, const std::string& password, const std::string& hexText);

    // The two text formats. They fail like EncryptText and DecryptText. DES ignores the password from its first zero
    // byte on.
    static std::string EncryptHexEncodedAES(const std::string& password, const std::string& plainText);
    static std::string DecryptHexEncodedAES(const std::string& password, const std::string& hexText);
    static std::string EncryptHexEncodedDES(const std::string& password, const std::string& plainText);
    static std::string DecryptHexEncodedDES(const std::string& password, const std::string& hexText);

    // The payload cipher. The key is used as given: 8 bytes for DES, and 16, 24 or 32 bytes for AES. Another length
    // throws NmError::CmError. A wrong key is not detected. The result is as long as the input.
    static std::string EncryptMediaData(encryption_algorithm_t algorithm, const std::string& key, const void* data,
                                        std::size_t size);
    static std::string DecryptMediaData(const std::string& key, encryption_algorithm_t algorithm, const void* data,
                                        std::size_t size);
    // The same, writing data.size() bytes to the caller's buffer.
    static void EncryptMediaData(encryption_algorithm_t algorithm, const std::string& key,
                                 std::span<const std::uint8_t> data, std::uint8_t* output);
    static void DecryptMediaData(const std::string& key, encryption_algorithm_t algorithm,
                                 std::span<const std::uint8_t> data, std::uint8_t* output);

    // These use AES with the configuration passphrase, which the environment variable
    // OSTRAKIT_CONFIGURATION_PASSPHRASE overrides. An empty password stays empty, and a text that cannot be decrypted
    // reads as an empty password.
    static std::string EncryptConfiguredPassword(const std::string& plainText);
    static std::string DecryptConfiguredPassword(const std::string& hexText);

    // These throw CryptographicError in FIPS mode.
    static void CheckDesAllowed();
    static void CheckMd5Allowed();

    static CmInitializationVector GenerateIV();
};

}  // namespace NmDatabase
