/*
 * Turns bytes into the hexadecimal text of an MD5 or SHA-256 digest. A factory chooses the hashing
 * object for an algorithm, and the free functions make a new one for each call, so calls share no
 * digest state. An object is driven in the order Initialize, Update for each piece, Finalize. The
 * pieces simply join, so a long input may be fed in parts.
 */
#include "Database/Encryption/Hashing.h"

#include <cryptopp/sha.h>

#include <algorithm>
#include <array>
#include <limits>
#include <stdexcept>

#include "Database/Encryption/EncryptionHelper.h"
#include "Primitives/Common/MD5.h"

namespace NmDatabase {

namespace {

class CmMD5Hashing final : public ImHashingAlgorithm {
public:
    void Initialize() override { mDigest.Reset(); }
    void Update(const void* data, std::size_t size) override {
        const auto* bytes = static_cast<const std::uint8_t*>(data);
        while (size > 0) {  // CmMD5 takes 32-bit sizes.
            // A size of 4294967305 is fed as 4294967295 bytes and then 10. With a size of zero the
            // loop is skipped and the pointer is not used.
            const std::size_t step = std::min<std::size_t>(size, std::numeric_limits<std::uint32_t>::max());
            mDigest.Update(bytes, static_cast<std::uint32_t>(step));
            bytes += step;
            size -= step;
        }
    }
    std::string Finalize() override { return mDigest.GetHexDigest(); }

private:
    NmCommon::CmMD5 mDigest;
};

class CmSHA256Hashing final : public ImHashingAlgorithm {
public:
    void Initialize() override { mDigest.Restart(); }
    void Update(const void* data, std::size_t size) override {
        // An empty string_view may hold a null pointer, which is kept from the library here.
        if (size > 0) mDigest.Update(static_cast<const CryptoPP::byte*>(data), size);
    }
    std::string Finalize() override {
        constexpr char digits[] = "0123456789ABCDEF";
        std::array<CryptoPP::byte, CryptoPP::SHA256::DIGESTSIZE> digest;
        mDigest.Final(digest.data());
        std::string text;
        text.reserve(2 * digest.size());
        // The high half of a byte comes first: 0xA7 becomes "A7", and the 32 bytes give 64
        // characters.
        for (const CryptoPP::byte value : digest) text.append({digits[value >> 4], digits[value & 0xF]});
        return text;
    }

private:
    CryptoPP::SHA256 mDigest;
};

}  // namespace

std::string ImHashingAlgorithm::Calculate(const void* data, std::size_t size) {
    Initialize();
    Update(data, size);
    return Finalize();
}

std::unique_ptr<ImHashingAlgorithm> CreateHashingAlgorithm(signing_algorithm_t algorithm) {
    switch (algorithm) {
        case signing_algorithm_t::None:
            throw std::invalid_argument("Cannot calculate hash with the hash algorithm NONE");
        case signing_algorithm_t::Md5:
            // This throws before an object exists, so the factory hands out no MD5 where it is not
            // allowed.
            CmEncryptionHelper::CheckMd5Allowed();
            return std::make_unique<CmMD5Hashing>();
        case signing_algorithm_t::Sha2:
            return std::make_unique<CmSHA256Hashing>();
    }
    // A value that matches no enumerator, such as one cast from a number, ends up here.
    throw std::invalid_argument("Unsupported value of hashing algorithm");
}

std::string CalculateHash(const void* data, std::size_t size, signing_algorithm_t algorithm) {
    return CreateHashingAlgorithm(algorithm)->Calculate(data, size);
}

std::string CalculateHashOfTexts(std::string_view first, std::string_view second, signing_algorithm_t algorithm) {
    const auto hashing = CreateHashingAlgorithm(algorithm);
    hashing->Initialize();
    hashing->Update(first.data(), first.size());
    hashing->Update(second.data(), second.size());
    return hashing->Finalize();
}

std::string CalculateHashOfTextList(std::span<const std::string_view> texts, std::uint8_t flag,
                                    std::optional<std::string_view> lastText, signing_algorithm_t algorithm) {
    const auto hashing = CreateHashingAlgorithm(algorithm);
    hashing->Initialize();
    for (const std::string_view text : texts) hashing->Update(text.data(), text.size());
    // The flag goes in as one raw byte, so 1 is hashed as 0x01 and not as the digit.
    hashing->Update(&flag, sizeof flag);
    if (lastText) hashing->Update(lastText->data(), lastText->size());
    return hashing->Finalize();
}

}  // namespace NmDatabase
