/*
 * Checks the text and payload ciphers, the configured passwords and the digests against outside
 * references, not just against themselves. OpenSSL decrypts what the helper wrote and produces
 * input for it to read, and fixed samples pin the DES text format and the digests. Further tests
 * cover the type and message of the errors. The passphrase tests run in child processes because
 * the passphrase is read once per process, and the fixture sets the FIPS state that the other
 * tests start from.
 */
#include <gmock/gmock.h>
#include <openssl/evp.h>

#include <cstdlib>
#include <memory>
#include <stdexcept>

#include "Database/Encryption/EncryptionHelper.h"
#include "Database/Encryption/Hashing.h"
#include "Database/Errors/DatabaseError.h"
#include "Testing/FipsMode.h"
#include "Testing/Text.h"

namespace NmDatabase {
namespace {

using Helper = CmEncryptionHelper;
using NmError::CmError;
using NmTesting::FromHex;
using testing::StartsWith;
using testing::StrEq;
using testing::ThrowsMessage;
constexpr auto Aes = encryption_algorithm_t::Aes;
constexpr auto Des = encryption_algorithm_t::Des;
// This is "secret" under the password "pw": 48 digits, or 24 bytes, made of an 8-byte salt, an
// 8-byte check value and one padded block. A stored sample reveals a changed format, which a round
// trip would miss.
constexpr char DesSample[] = "80BB5570F00CA4498C1B1483347B905148A09349D94CBD87";

const unsigned char* In(const std::string& text) { return reinterpret_cast<const unsigned char*>(text.data()); }
unsigned char* Out(std::string& text) { return reinterpret_cast<unsigned char*>(text.data()); }

std::string ToLowerHex(const std::string& bytes) {
    std::string hex;
    // The loop variable is unsigned because a negative char would give a negative index. The byte
    // 0xAB gives the indexes 10 and 11, hence "ab".
    for (const unsigned char each : bytes) hex.append({"0123456789abcdef"[each >> 4], "0123456789abcdef"[each & 15]});
    return hex;
}

using CmContext = std::unique_ptr<EVP_CIPHER_CTX, decltype(&EVP_CIPHER_CTX_free)>;
// The values are those that EVP_CipherInit_ex expects for its direction argument, so they must not
// be renumbered.
enum SmDirection { Decrypt = 0, Encrypt = 1 };

// Encrypting sets the tag, and decrypting checks it.
std::string OpenSslGcm(SmDirection direction, const std::string& password, const std::string& iv,
                       const std::string& input, std::string& tag) {
    // The output is as long as the input, because GCM does not pad. The caller's tag must already
    // have 16 bytes, since encrypting writes into it in place.
    std::string key(32, '\0'), output(input.size(), '\0');
    EVP_Digest(password.data(), password.size(), Out(key), nullptr, EVP_sha256(), nullptr);
    const CmContext context(EVP_CIPHER_CTX_new(), EVP_CIPHER_CTX_free);
    int size = 0;
    // The order matters. OpenSSL assumes a 12-byte IV for GCM, so the cipher is chosen first, then
    // the length is set to 16, and only then are the key and the IV handed over.
    EVP_CipherInit_ex(context.get(), EVP_aes_256_gcm(), nullptr, nullptr, nullptr, direction);
    EVP_CIPHER_CTX_ctrl(context.get(), EVP_CTRL_GCM_SET_IVLEN, 16, nullptr);
    EVP_CipherInit_ex(context.get(), nullptr, nullptr, In(key), In(iv), direction);
    EVP_CipherUpdate(context.get(), Out(output), &size, In(input), static_cast<int>(input.size()));
    // The expected tag must be set before the final call, which compares it. When encrypting, the
    // tag exists only after that call.
    if (direction == Decrypt) EVP_CIPHER_CTX_ctrl(context.get(), EVP_CTRL_GCM_SET_TAG, 16, tag.data());
    EXPECT_EQ(EVP_CipherFinal_ex(context.get(), Out(output) + size, &size), 1);
    if (direction == Encrypt) EVP_CIPHER_CTX_ctrl(context.get(), EVP_CTRL_GCM_GET_TAG, 16, tag.data());
    return output;
}

std::string OpenSslEncrypt(const EVP_CIPHER* cipher, const std::string& key, const std::string& input) {
    const CmContext context(EVP_CIPHER_CTX_new(), EVP_CIPHER_CTX_free);
    std::string output(input.size(), '\0');
    int size = 0;
    // The key also serves as the IV, which matches the helper's initial counter. ECB ignores it.
    EXPECT_EQ(EVP_EncryptInit_ex(context.get(), cipher, nullptr, In(key), In(key)), 1);
    // No final call is needed: counter mode returns every byte at once, and the ECB input consists
    // of whole blocks.
    EVP_EncryptUpdate(context.get(), Out(output), &size, In(input), static_cast<int>(input.size()));
    return output;
}

class Encryption : public testing::Test {
    // The tests start outside FIPS mode, so that DES and MD5 can be tested whatever the machine's
    // own setting is.
    const NmTesting::CmFipsMode mOrdinaryMachine{false};
};

TEST_F(Encryption, AesTextsAreExchangedWithOpenSsl) {
    // The length is given because the literal would otherwise end at the zero byte. Unlike DES,
    // AES must use the bytes after it as well.
    const std::string password("p\0w", 3);
    for (const std::string& plain : {std::string(), std::string("secret"), std::string(1000, '\xE5')}) {
        const std::string hex = Helper::EncryptText(Aes, password, plain);
        // The IV and the tag take 32 bytes, or 64 digits, so "secret" gives 64 + 12 = 76.
        ASSERT_EQ(hex.size(), 64 + 2 * plain.size());
        EXPECT_EQ(hex.find_first_not_of("0123456789ABCDEF"), std::string::npos);
        // A new IV for each call makes two texts of the same password differ.
        EXPECT_NE(hex, Helper::EncryptText(Aes, password, plain));
        const std::string bytes = FromHex(hex);
        // For "secret" the 38 bytes split into the IV at 0 to 15, the cipher text at 16 to 21 and
        // the tag at 22 to 37.
        std::string tag = bytes.substr(bytes.size() - 16);
        EXPECT_EQ(OpenSslGcm(Decrypt, password, bytes.substr(0, 16), bytes.substr(16, plain.size()), tag), plain);

        // These are 16 bytes. The three high ones yield hexadecimal letters, so the lower case
        // text really tests the reading of both cases.
        const std::string iv = "0123456789\xAB\xCD\xEFxyz";
        const std::string theirs = OpenSslGcm(Encrypt, password, iv, plain, tag);
        EXPECT_EQ(Helper::DecryptText(Aes, password, ToLowerHex(iv + theirs + tag)), plain);
    }
}

TEST_F(Encryption, DesTextsKeepTheLegacyFormat) {
    EXPECT_EQ(Helper::DecryptText(Des, "pw", DesSample), "secret");
    // Ten bytes are passed, but DES stops at the zero byte and sees "pw".
    EXPECT_EQ(Helper::DecryptText(Des, std::string("pw\0ignored", 10), DesSample), "secret");
    EXPECT_EQ(Helper::DecryptText(Des, "", Helper::EncryptText(Des, "", "other")), "other");
    EXPECT_EQ(Helper::DecryptTextIfNotEmpty(Des, "pw", ""), "");
}

TEST_F(Encryption, BadTextsAreRefused) {
    const std::string aes = Helper::EncryptText(Aes, "pw", "secret");
    // The cut texts aim at different checks. With 32 digits nothing follows the IV, and with 34 a
    // single byte stands where a tag of 16 is needed. Seventy times "x" is long enough but decodes
    // to nothing. Forty digits of the DES sample are 20 bytes, which is not a whole number of
    // 8-byte blocks.
    const struct {
        const char* name;
        encryption_algorithm_t algorithm;
        std::string password, text, message;
    } cases[] = {
        {"AesPassword", Aes, "no", aes, "Error decrypting: HashVerificationFilter: message hash or MAC not valid"},
        {"AesWithoutTag", Aes, "pw", aes.substr(0, 34), "Error decrypting: "},
        {"AesNotHex", Aes, "pw", std::string(70, 'x'), "Error decrypting: "},
        {"AesOnlyIV", Aes, "pw", aes.substr(0, 32), "Error decrypting. IV missing in hex cipher"},
        {"DesPassword", Des, "no", DesSample,
         "Error decrypting: DataDecryptor: cannot decrypt message with this passphrase"},
        {"DesEmpty", Des, "pw", "", "Error decrypting: "},
        {"DesCut", Des, "pw", std::string(DesSample, 40), "Error decrypting: "},
        {"Disabled", encryption_algorithm_t::Disabled, "pw", aes, "Invalid value for algorithm: 0"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        EXPECT_THAT([&] { Helper::DecryptText(c.algorithm, c.password, c.text); },
                    ThrowsMessage<CmError>(StartsWith(c.message)));
        EXPECT_FALSE(Helper::CanDecrypt(c.algorithm, c.password, c.text));
    }
    // Without a text that succeeds, a CanDecrypt that returned false for everything would pass.
    EXPECT_TRUE(Helper::CanDecrypt(Aes, "pw", aes));
}

TEST_F(Encryption, AesPayloadsAreExchangedWithOpenSsl) {
    // 10001 bytes are 625 AES blocks and one byte more, so the last block is a partial one.
    const std::string plain(10001, 'v');
    for (const EVP_CIPHER* cipher : {EVP_aes_128_ctr(), EVP_aes_192_ctr(), EVP_aes_256_ctr()}) {
        std::string key(EVP_CIPHER_get_key_length(cipher), '\xFF');  // The counter carries through the whole block.
        // The counter's last byte starts at 0xF0 and overflows after 16 blocks, or 256 bytes. The
        // carry then runs through the fifteen 0xFF bytes before it.
        key[15] = '\xF0';
        const std::string theirs = OpenSslEncrypt(cipher, key, plain);
        EXPECT_TRUE(Helper::EncryptMediaData(Aes, key, plain.data(), plain.size()) == theirs);
        EXPECT_TRUE(Helper::DecryptMediaData(key, Aes, theirs.data(), theirs.size()) == plain);
    }
}

TEST_F(Encryption, DesPayloadKeyStreamIsTheEncryptedCounter) {
    // OpenSSL has no counter mode for DES, and triple DES with three equal keys is single DES.
    const std::string key = "abcdefg\xFF", zeros(16, '\0');
    // The second counter is the first plus one: the last byte goes from 0xFF to zero and carries,
    // which turns "g" into "h".
    const std::string counters = key + std::string("abcdefh\0", 8);
    // Counter mode combines the data with the key stream by exclusive or, so encrypting zeros lays
    // the key stream bare.
    EXPECT_EQ(Helper::EncryptMediaData(Des, key, zeros.data(), zeros.size()),
              OpenSslEncrypt(EVP_des_ede3_ecb(), key + key + key, counters));
}

TEST_F(Encryption, PayloadCipherRefusesBadKeysAndAlgorithms) {
    for (const auto algorithm : {Aes, Des}) {
        // None of these lengths suits either cipher: DES takes 8 bytes, and AES 16, 24 or 32. The
        // lengths 0 and 3 are also too short to supply the initial counter.
        for (const std::size_t size : {0, 3, 20}) {
            const std::string key(size, 'k');
            EXPECT_THAT([&] { Helper::EncryptMediaData(algorithm, key, "x", 1); },
                        ThrowsMessage<CmError>(testing::MatchesRegex("Error encrypting record. .* valid key length")));
            EXPECT_THAT([&] { Helper::DecryptMediaData(key, algorithm, "x", 1); },
                        ThrowsMessage<CmError>(StartsWith("Error decrypting record. ")));
        }
    }
    // The match is exact, which shows that the payload functions do not put their "Error
    // encrypting record" prefix before this error.
    const auto refused = ThrowsMessage<CryptographicError>(StrEq("Invalid value for algorithm: 3"));
    EXPECT_THAT([] { Helper::EncryptMediaData(encryption_algorithm_t{3}, "12345678", "x", 1); }, refused);
    EXPECT_THAT([] { Helper::DecryptMediaData("12345678", encryption_algorithm_t{3}, "x", 1); }, refused);
}

TEST(ConfiguredPasswordDeathTest, UsesThePassphraseOfTheEnvironmentOrTheDefault) {
    // The passphrase is read once, so each case needs a new process.
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    // The variable must be set before the first use of the passphrase. A round trip would succeed
    // with any passphrase, so CanDecrypt with the expected one shows which was used. The child
    // reports the result as its exit code.
    const auto check = [](const char* variable, const char* passphrase) {
        ::setenv("OSTRAKIT_CONFIGURATION_PASSPHRASE", variable, 1);
        const std::string text = Helper::EncryptConfiguredPassword("pw");
        std::_Exit(Helper::CanDecrypt(Aes, passphrase, text) && Helper::DecryptConfiguredPassword(text) == "pw" ? 0
                                                                                                                : 1);
    };
    // A variable that is set but empty must lead to the default.
    EXPECT_EXIT(check("", "Tq7mVw3p#Lo9xN2d&Gh5uRb8%Ke4yJc1"), testing::ExitedWithCode(0), "");
    EXPECT_EXIT(check("mine", "mine"), testing::ExitedWithCode(0), "");
}

TEST_F(Encryption, ConfiguredPasswordsThatAreEmptyOrUnreadableAreEmpty) {
    EXPECT_EQ(Helper::EncryptConfiguredPassword(""), "");
    EXPECT_EQ(Helper::DecryptConfiguredPassword(""), "");
    // The text is well formed, but its tag does not match under the configuration passphrase.
    EXPECT_EQ(Helper::DecryptConfiguredPassword(Helper::EncryptText(Aes, "another passphrase", "pw")), "");
}

TEST_F(Encryption, DigestsKeepTheirLetterCase) {
    // The comparison is exact, so MD5 must come out in lower case and SHA-256 in upper case.
    const std::pair<signing_algorithm_t, const char*> digestsOfAbc[] = {
        {signing_algorithm_t::Md5, "900150983cd24fb0d6963f7d28e17f72"},
        {signing_algorithm_t::Sha2, "BA7816BF8F01CFEA414140DE5DAE2223B00361A396177A9CB410FF61F20015AD"}};
    for (const auto& [algorithm, digest] : digestsOfAbc) {
        const std::string_view texts[] = {"", "a"};
        EXPECT_EQ(CalculateHash("abc", 3, algorithm), digest);
        EXPECT_EQ(CalculateHashOfTexts("ab", "c", algorithm), digest);
        // The digest is that of "abc", so the empty text must not add a "b" of its own: "a", "b"
        // and "c" are all that is hashed.
        EXPECT_EQ(CalculateHashOfTextList(texts, 'b', "c", algorithm), digest);
        const auto hashing = CreateHashingAlgorithm(algorithm);
        // Calculate must start afresh, or these nine bytes would change the digest.
        hashing->Update("abandoned", 9);
        EXPECT_EQ(hashing->Calculate("abc", 3), digest);
    }
    EXPECT_THAT([] { CalculateHash("", 0, signing_algorithm_t::None); },
                ThrowsMessage<std::invalid_argument>(StrEq("Cannot calculate hash with the hash algorithm NONE")));
    EXPECT_THAT([] { CalculateHash("", 0, signing_algorithm_t{3}); },
                ThrowsMessage<std::invalid_argument>(StrEq("Unsupported value of hashing algorithm")));
}

TEST_F(Encryption, FipsModeRefusesDesAndMd5Only) {
    // This local object switches FIPS mode on over the fixture's setting, and it is destroyed
    // before the fixture is.
    const NmTesting::CmFipsMode fips;
    const auto refused = ThrowsMessage<CryptographicError>(StrEq("FIPS140 enabled on machine. DES not allowed"));
    EXPECT_THAT([] { Helper::EncryptText(Des, "pw", "x"); }, refused);
    EXPECT_THAT([] { Helper::DecryptText(Des, "pw", DesSample); }, refused);
    // The key has the right length for DES, so the mode alone causes the refusal.
    EXPECT_THAT([] { Helper::EncryptMediaData(Des, "12345678", "x", 1); }, refused);
    EXPECT_THAT([] { Helper::DecryptMediaData("12345678", Des, "x", 1); }, refused);
    EXPECT_THAT([] { CalculateHash("", 0, signing_algorithm_t::Md5); },
                ThrowsMessage<CryptographicError>(StrEq("FIPS140 enabled on machine. MD5 not allowed")));
    EXPECT_EQ(Helper::DecryptText(Aes, "pw", Helper::EncryptText(Aes, "pw", "x")), "x");
    EXPECT_NO_THROW(Helper::EncryptMediaData(Aes, "0123456789abcdef", "x", 1));
    // A null pointer with size zero is accepted and gives the digest of empty input.
    EXPECT_THAT(CalculateHash(nullptr, 0, signing_algorithm_t::Sha2), StartsWith("E3B0C442"));
}

}  // namespace
}  // namespace NmDatabase
