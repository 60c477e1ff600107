/*
 * Plays the server's part in a Diffie-Hellman exchange modulo a fixed 1024-bit prime and checks
 * what a client sends. AgreeAsServer turns the client's public value into an AES initialization
 * vector and key, with which DecryptCredential later recovers a text. IsValidLoginToken is
 * independent of that exchange and relies on a shared key instead. Public values travel as base64
 * of little-endian bytes, and no state is kept between calls.
 */
#include "Testing/MobileServer/Crypto.h"

#include <openssl/bn.h>
#include <openssl/evp.h>

#include <cstdlib>
#include <ctime>
#include <memory>

#include "Testing/ImageServer/Messages.h"

namespace NmTesting {
namespace {

using Number = std::unique_ptr<BIGNUM, decltype(&BN_free)>;
constexpr int NumberSize = 128;

unsigned char* BytesOf(std::string& text) { return reinterpret_cast<unsigned char*>(text.data()); }
const unsigned char* BytesOf(const std::string& text) { return reinterpret_cast<const unsigned char*>(text.data()); }
int SizeOf(const std::string& text) { return static_cast<int>(text.size()); }

// BN_hex2bn allocates the number because the pointer is null, and the result owns it. "0"
// therefore gives an empty target for later results.
Number FromHex(const char* digits) {
    BIGNUM* number = nullptr;
    BN_hex2bn(&number, digits);
    return {number, BN_free};
}

Number GetPrime() {
    return FromHex(
        "F488FD584E49DBCD20B49DE49107366B336C380D451D0F7C88B31C7C5B2D8EF6F3C923C043F0A55B188D8EBB558CB85D"
        "38D334FD7C175743A31D186CDE33212CB52AFF3CE1B1294018118D7C84A70A72D686C40319C807297ACA950CD9969FAB"
        "D00A509B0246D3083D66A45D419F9C7CBD894B221926BAABA25EC355E92F78C7");
}

std::string ToLittleEndian(const Number& number, int size) {
    std::string bytes(size, '\0');
    BN_bn2lebinpad(number.get(), BytesOf(bytes), size);
    return bytes;
}

// As short as two's complement allows, so the sign byte is there only if it is needed.
std::string Encode(const Number& number) {
    // A 1024-bit number takes 1024 / 8 + 1 = 129 bytes, the last one zero. With 1023 bits the top
    // bit is already clear, and 128 bytes suffice.
    return EncodeBase64(ToLittleEndian(number, BN_num_bits(number.get()) / 8 + 1));
}

std::string DecodeBase64(const std::string& text) {
    std::string bytes(text.size(), '\0');
    const int size = EVP_DecodeBlock(BytesOf(bytes), BytesOf(text), SizeOf(text));
    // EVP_DecodeBlock counts padding as decoded bytes: "QQ==" gives 3, less 1 for each "=", so 1
    // remains. Failure gives -1 and thus an empty string.
    bytes.resize(size < 3 ? 0 : size - text.ends_with('=') - text.ends_with("=="));
    return bytes;
}

}  // namespace

SmAgreement AgreeAsServer(const std::string& clientPublicKey, SmLeadingZero wish) {
    const std::string bytes = DecodeBase64(clientPublicKey);
    const Number client(BN_lebin2bn(BytesOf(bytes), SizeOf(bytes), nullptr), BN_free);
    const Number prime = GetPrime(), generator = FromHex("2"), exponent = FromHex("0");
    const Number ours = FromHex("0"), secret = FromHex("0");
    const std::unique_ptr<BN_CTX, decltype(&BN_CTX_free)> context(BN_CTX_new(), BN_CTX_free);
    // Draws new exponents until the wished number has fewer than 128 significant bytes, which
    // means a zero top byte. Without a wish, one round is enough.
    do {
        BN_rand(exponent.get(), 64, BN_RAND_TOP_ONE, BN_RAND_BOTTOM_ANY);
        BN_mod_exp(ours.get(), generator.get(), exponent.get(), prime.get(), context.get());
        BN_mod_exp(secret.get(), client.get(), exponent.get(), prime.get(), context.get());
    } while (wish != SmLeadingZero::Whatever &&
             BN_num_bytes((wish == SmLeadingZero::InSecret ? secret : ours).get()) == NumberSize);
    // The fixed width keeps high zero bytes, so the offsets of the vector (0 to 15) and the key
    // (16 to 47) never shift.
    const std::string material = ToLittleEndian(secret, NumberSize);
    return {Encode(ours), material.substr(0, 16), material.substr(16, 32)};
}

std::optional<std::string> DecryptCredential(const SmAgreement& agreement, const std::string& base64) {
    if (agreement.key.empty()) return std::nullopt;
    const std::string encrypted = DecodeBase64(base64);
    const std::unique_ptr<EVP_CIPHER_CTX, decltype(&EVP_CIPHER_CTX_free)> cipher(EVP_CIPHER_CTX_new(),
                                                                                 EVP_CIPHER_CTX_free);
    // Decryption may write up to a block more than its input, hence the spare room.
    std::string text(encrypted.size() + EVP_MAX_BLOCK_LENGTH, '\0');
    int size = 0, rest = 0;
    if (!EVP_DecryptInit(cipher.get(), EVP_aes_256_cbc(), BytesOf(agreement.key), BytesOf(agreement.iv)) ||
        !EVP_DecryptUpdate(cipher.get(), BytesOf(text), &size, BytesOf(encrypted), SizeOf(encrypted)) ||
        !EVP_DecryptFinal(cipher.get(), BytesOf(text) + size, &rest))
        return std::nullopt;
    return text.substr(0, size + rest);
}

bool IsValidLoginToken(const std::string& token, const std::string& sharedKey) {
    constexpr std::size_t GuidLength = 36;
    const std::size_t last = token.rfind(',');
    // Exactly 36 characters of the set must precede the first comma, and a second comma must
    // follow somewhere.
    if (token.find_first_not_of("0123456789ABCDEF-") != GuidLength || token[GuidLength] != ',' || last == GuidLength)
        return false;
    const std::string time = token.substr(GuidLength + 1, last - GuidLength - 1);
    // The commas are not part of the digested text.
    const std::string signedText = token.substr(0, GuidLength) + time + sharedKey;
    std::string digest(64, '\0');
    EVP_Digest(signedText.data(), signedText.size(), BytesOf(digest), nullptr, EVP_sha512(), nullptr);
    // The token's time is in milliseconds, so it is divided by 1000 before the comparison in
    // seconds.
    return token.substr(last + 1) == EncodeBase64(digest) &&
           std::abs(std::atoll(time.c_str()) / 1000 - std::time(nullptr)) < 3600;
}

std::string EncodePrimeMinus(unsigned less) {
    const Number number = GetPrime();
    BN_sub_word(number.get(), less);
    return Encode(number);
}

}  // namespace NmTesting
