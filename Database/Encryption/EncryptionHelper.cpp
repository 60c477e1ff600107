/*
 * Turns passwords into hexadecimal texts and back, and runs record payloads through a counter mode
 * cipher. An algorithm id selects AES or DES. An AES text carries its own IV and tag and is keyed
 * with a digest of the password, while a DES text uses the legacy format of Crypto++. Payloads all
 * pass through RunPayloadCipher, which takes the key as given and adds nothing to the data. The
 * text and payload functions catch Crypto++ exceptions and rethrow them as errors of this program.
 */
#include "Database/Encryption/EncryptionHelper.h"

#include <cryptopp/aes.h>
#include <cryptopp/default.h>
#include <cryptopp/des.h>
#include <cryptopp/filters.h>
#include <cryptopp/gcm.h>
#include <cryptopp/hex.h>
#include <cryptopp/modes.h>
#include <cryptopp/osrng.h>
#include <cryptopp/sha.h>

#include <string_view>

#include "Database/Encryption/ConfigurationPassphrase.h"
#include "Database/Errors/DatabaseError.h"
#include "Primitives/Common/Fips.h"

namespace NmDatabase {

namespace {

using CryptoPP::byte;
using NmError::CmError;

constexpr std::size_t IVSize = std::tuple_size_v<CmEncryptionHelper::CmInitializationVector>;
// A byte takes two digits, so the 16 bytes of the IV fill the first 32 digits of an AES text.
constexpr std::size_t IVHexDigits = 2 * IVSize;

const byte* Bytes(const void* data) { return static_cast<const byte*>(data); }

// Runs the input through a chain of Crypto++ filters, which takes ownership of the chain.
void Pump(std::string_view input, CryptoPP::BufferedTransformation* chain) {
    // With true, the constructor pushes the whole input and the end of the message through the
    // chain. The work is done when it returns, and the source then deletes the chain.
    const CryptoPP::StringSource source(Bytes(input.data()), input.size(), true, chain);
}

// The digest has 32 bytes whatever the password's length, so the text cipher is AES-256 even for
// an empty password.
CryptoPP::SecByteBlock DeriveTextKey(const std::string& password) {
    CryptoPP::SecByteBlock key(CryptoPP::SHA256::DIGESTSIZE);
    CryptoPP::SHA256().CalculateDigest(key, Bytes(password.data()), password.size());
    return key;
}

[[noreturn]] void ThrowInvalidAlgorithm(const std::string& location, encryption_algorithm_t algorithm) {
    throw CryptographicError(location,
                             "Invalid value for algorithm: " + std::to_string(static_cast<std::uint32_t>(algorithm)));
}

template <class BlockCipher>
void RunCounterMode(const std::string& key, std::span<const std::uint8_t> data, std::uint8_t* output) {
    typename CryptoPP::CTR_Mode<BlockCipher>::Encryption cipher;
    // The key's first block is the initial counter, so a short key must be refused before that block is read.
    if (!cipher.IsValidKeyLength(key.size())) throw CryptoPP::InvalidKeyLength(cipher.AlgorithmName(), key.size());
    // The key doubles as the IV: its first 16 bytes for AES, or all 8 for DES. Both directions can
    // thus start from the same counter without storing it beside the data.
    cipher.SetKeyWithIV(Bytes(key.data()), key.size(), Bytes(key.data()), BlockCipher::BLOCKSIZE);
    // An empty span may hold a null pointer. The key has been checked by now, so a bad key is
    // refused even for empty data.
    if (!data.empty()) cipher.ProcessData(output, data.data(), data.size());
}

// Counter mode is its own inverse, so this serves both directions.
void RunPayloadCipher(encryption_algorithm_t algorithm, const std::string& key, std::span<const std::uint8_t> data,
                      std::uint8_t* output) {
    switch (algorithm) {
        case encryption_algorithm_t::Aes:
            return RunCounterMode<CryptoPP::AES>(key, data, output);
        case encryption_algorithm_t::Des:
            // Checking here covers both payload directions. The error is no Crypto++ exception, so
            // it passes through the callers' handlers unchanged.
            CmEncryptionHelper::CheckDesAllowed();
            return RunCounterMode<CryptoPP::DES>(key, data, output);
        default:
            ThrowInvalidAlgorithm(NM_LOCATION, algorithm);
    }
}

}  // namespace

std::string CmEncryptionHelper::EncryptText(encryption_algorithm_t algorithm, const std::string& password,
                                            const std::string& plainText) {
    if (algorithm == encryption_algorithm_t::Aes) return EncryptHexEncodedAES(password, plainText);
    if (algorithm == encryption_algorithm_t::Des) return EncryptHexEncodedDES(password, plainText);
    ThrowInvalidAlgorithm(NM_LOCATION, algorithm);
}

std::string CmEncryptionHelper::DecryptText(encryption_algorithm_t algorithm, const std::string& password,
                                            const std::string& hexText) {
    if (algorithm == encryption_algorithm_t::Aes) return DecryptHexEncodedAES(password, hexText);
    if (algorithm == encryption_algorithm_t::Des) return DecryptHexEncodedDES(password, hexText);
    ThrowInvalidAlgorithm(NM_LOCATION, algorithm);
}

std::string CmEncryptionHelper::DecryptTextIfNotEmpty(encryption_algorithm_t algorithm, const std::string& password,
                                                      const std::string& hexText) {
    // An empty text is answered before the algorithm is looked at, so it gives no error even with
    // an unsupported id.
    return hexText.empty() ? std::string() : DecryptText(algorithm, password, hexText);
}

bool CmEncryptionHelper::CanDecrypt(encryption_algorithm_t algorithm, const std::string& password,
                                    const std::string& hexText) {
    // This decrypts in full and drops the text. An unsupported algorithm, or DES in FIPS mode,
    // also gives false, so false does not prove that the password is wrong.
    try {
        DecryptText(algorithm, password, hexText);
        return true;
    } catch (const CmError&) {
        return false;
    }
}

// The text holds the IV, the cipher text and a 16-byte tag. For "secret" that is 16 + 6 + 16 = 38
// bytes, or 76 digits.
std::string CmEncryptionHelper::EncryptHexEncodedAES(const std::string& password, const std::string& plainText) {
    try {
        const CryptoPP::SecByteBlock key = DeriveTextKey(password);
        const CmInitializationVector iv = GenerateIV();
        CryptoPP::GCM<CryptoPP::AES>::Encryption cipher;
        cipher.SetKeyWithIV(key, key.size(), iv.data(), iv.size());

        std::string hexText;
        CryptoPP::HexEncoder encoder(new CryptoPP::StringSink(hexText));
        // The IV must enter the encoder before the pump runs, because decryption looks for it in
        // the first 32 digits.
        encoder.Put(iv.data(), iv.size());
        // The encoder is a local object, so the chain reaches it through a Redirector, which does
        // not delete it. The end of the message makes the filter append the tag.
        Pump(plainText, new CryptoPP::AuthenticatedEncryptionFilter(cipher, new CryptoPP::Redirector(encoder)));
        return hexText;
    } catch (const CryptoPP::Exception& error) {
        NM_THROW(CryptographicError, "Error encrypting: " + error.GetWhat());
    }
}

std::string CmEncryptionHelper::DecryptHexEncodedAES(const std::string& password, const std::string& hexText) {
    // Exactly 32 digits are refused too, since they leave nothing after the IV. A text with a few
    // more digits gets past this test and fails in the filter for want of a complete tag.
    if (hexText.size() <= IVHexDigits) NM_THROW(CmError, "Error decrypting. IV missing in hex cipher");
    try {
        const std::string_view hex = hexText;
        const CryptoPP::SecByteBlock key = DeriveTextKey(password);
        // HexDecoder skips characters that are not hexadecimal digits and may deliver fewer than
        // 16 bytes, so the array starts out zeroed.
        CmInitializationVector iv{};
        Pump(hex.substr(0, IVHexDigits), new CryptoPP::HexDecoder(new CryptoPP::ArraySink(iv.data(), iv.size())));
        CryptoPP::GCM<CryptoPP::AES>::Decryption cipher;
        cipher.SetKeyWithIV(key, key.size(), iv.data(), iv.size());

        std::string plainText;
        // The filter compares the tag at the end of the message and throws if it differs. Text
        // that has already reached plainText is then dropped with the exception.
        Pump(hex.substr(IVHexDigits), new CryptoPP::HexDecoder(new CryptoPP::AuthenticatedDecryptionFilter(
                                          cipher, new CryptoPP::StringSink(plainText))));
        return plainText;
    } catch (const CryptoPP::Exception& error) {
        NM_THROW(CryptographicError, "Error decrypting: " + error.GetWhat());
    }
}

std::string CmEncryptionHelper::EncryptHexEncodedDES(const std::string& password, const std::string& plainText) {
    CheckDesAllowed();
    try {
        std::string hexText;
        // LegacyEncryptor puts a salt and an encrypted check value before the data. The check
        // value is how the decryptor recognises a wrong password.
        Pump(plainText, new CryptoPP::LegacyEncryptor(password.c_str(),
                                                      new CryptoPP::HexEncoder(new CryptoPP::StringSink(hexText))));
        return hexText;
    } catch (const CryptoPP::Exception& error) {
        NM_THROW(CryptographicError, "Error encrypting: " + error.GetWhat());
    }
}

std::string CmEncryptionHelper::DecryptHexEncodedDES(const std::string& password, const std::string& hexText) {
    CheckDesAllowed();
    try {
        std::string plainText;
        // Data flows from the outermost filter inwards: digits to bytes, bytes to plain text, and
        // then into the string.
        Pump(hexText, new CryptoPP::HexDecoder(
                          new CryptoPP::LegacyDecryptor(password.c_str(), new CryptoPP::StringSink(plainText))));
        return plainText;
    } catch (const CryptoPP::Exception& error) {
        NM_THROW(CryptographicError, "Error decrypting: " + error.GetWhat());
    }
}

void CmEncryptionHelper::EncryptMediaData(encryption_algorithm_t algorithm, const std::string& key,
                                          std::span<const std::uint8_t> data, std::uint8_t* output) {
    // A key of the wrong length ends up here as a Crypto++ exception. The errors for an unknown
    // algorithm and for DES in FIPS mode keep their own type and message.
    try {
        RunPayloadCipher(algorithm, key, data, output);
    } catch (const CryptoPP::Exception& error) {
        NM_THROW(CmError, "Error encrypting record. " + error.GetWhat());
    }
}

// The key comes before the algorithm, the reverse of EncryptMediaData. Neither type converts to
// the other, so swapped arguments do not compile.
void CmEncryptionHelper::DecryptMediaData(const std::string& key, encryption_algorithm_t algorithm,
                                          std::span<const std::uint8_t> data, std::uint8_t* output) {
    try {
        RunPayloadCipher(algorithm, key, data, output);
    } catch (const CryptoPP::Exception& error) {
        NM_THROW(CmError, "Error decrypting record. " + error.GetWhat());
    }
}

std::string CmEncryptionHelper::EncryptMediaData(encryption_algorithm_t algorithm, const std::string& key,
                                                 const void* data, std::size_t size) {
    // The string needs its full size first, because the cipher writes straight into its buffer.
    std::string result(size, '\0');
    EncryptMediaData(algorithm, key, {Bytes(data), size}, CryptoPP::BytePtr(result));
    return result;
}

std::string CmEncryptionHelper::DecryptMediaData(const std::string& key, encryption_algorithm_t algorithm,
                                                 const void* data, std::size_t size) {
    std::string result(size, '\0');
    DecryptMediaData(key, algorithm, {Bytes(data), size}, CryptoPP::BytePtr(result));
    return result;
}

std::string CmEncryptionHelper::EncryptConfiguredPassword(const std::string& plainText) {
    // Encrypting an empty password would give 64 digits of IV and tag, so it is passed over to
    // keep it recognisable as empty.
    return plainText.empty() ? std::string() : EncryptHexEncodedAES(GetConfigurationPassphrase(), plainText);
}

std::string CmEncryptionHelper::DecryptConfiguredPassword(const std::string& hexText) {
    // An empty text needs no test of its own: it is too short for an IV, and the resulting error
    // becomes an empty password like the others.
    try {
        return DecryptHexEncodedAES(GetConfigurationPassphrase(), hexText);
    } catch (const CmError&) {
        return {};
    }
}

void CmEncryptionHelper::CheckDesAllowed() {
    if (NmCommon::IsFipsModeEnabled()) NM_THROW(CryptographicError, "FIPS140 enabled on machine. DES not allowed");
}

void CmEncryptionHelper::CheckMd5Allowed() {
    if (NmCommon::IsFipsModeEnabled()) NM_THROW(CryptographicError, "FIPS140 enabled on machine. MD5 not allowed");
}

// GCM must not meet the same IV twice under one key. The key depends on the password alone, so
// EncryptHexEncodedAES draws new random bytes for every text.
CmEncryptionHelper::CmInitializationVector CmEncryptionHelper::GenerateIV() {
    CmInitializationVector iv;
    CryptoPP::OS_GenerateRandomBlock(/*blocking=*/false, iv.data(), iv.size());
    return iv;
}

}  // namespace NmDatabase
