// The digests of records, signatures and certificates, as hexadecimal strings.
//
// MD5 digests are in lower case and SHA-256 digests in upper case. Stored digests are compared byte for byte, so the
// case is part of the format.
//
// The functions are thread-safe; a hashing object belongs to one thread. An algorithm other than MD5 and SHA2 throws
// std::invalid_argument, which is deliberately not an NmError::CmError. MD5 in FIPS mode throws CryptographicError.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "Database/Encryption/Algorithms.h"

namespace NmDatabase {

class ImHashingAlgorithm {
public:
    virtual ~ImHashingAlgorithm() = default;

    // Calls Initialize, Update and Finalize.
    std::string Calculate(const void* data, std::size_t size);

    virtual void Initialize() = 0;
    virtual void Update(const void* data, std::size_t size) = 0;
    // Returns the digest. The object can be used again after Initialize.
    virtual std::string Finalize() = 0;
};

std::unique_ptr<ImHashingAlgorithm> CreateHashingAlgorithm(signing_algorithm_t algorithm);

std::string CalculateHash(const void* data, std::size_t size, signing_algorithm_t algorithm);
// These hash the concatenation of their arguments, without lengths or separators.
std::string CalculateHashOfTexts(std::string_view first, std::string_view second, signing_algorithm_t algorithm);
std::string CalculateHashOfTextList(std::span<const std::string_view> texts, std::uint8_t flag,
                                    std::optional<std::string_view> lastText, signing_algorithm_t algorithm);

}  // namespace NmDatabase
