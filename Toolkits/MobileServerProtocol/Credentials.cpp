/*
 * Agrees on a secret with the server by Diffie-Hellman, cuts an AES initialization vector and key
 * out of it, and encrypts text with them; separately, it makes a hashed log-in token. The calls
 * have an order: GenerateKeys fills the key pair, Agree needs the private half and fills the
 * vector and the key, and Encrypt needs those two. SmKeys carries the state from one call to the
 * next. Numbers are big-endian inside and little-endian on the wire, so they are reversed at each
 * crossing.
 */
#include "Toolkits/MobileServerProtocol/Credentials.h"

#include <cryptopp/aes.h>
#include <cryptopp/dh.h>
#include <cryptopp/filters.h>
#include <cryptopp/modes.h>
#include <cryptopp/osrng.h>
#include <cryptopp/sha.h>

#include <algorithm>

#include "Primitives/Common/Base64.h"
#include "Primitives/Error/Error.h"
#include "Primitives/GUID/GUID.h"
#include "Primitives/TimeStamp/TimeStamp.h"

namespace NmMobileServerCommunication {
namespace {

using CryptoPP::SecByteBlock;
using NmCommon::CmBase64;

// The 1024-bit safe prime of the SKIP protocol.
constexpr char Prime[] =
    "0xF488FD584E49DBCD20B49DE49107366B336C380D451D0F7C88B31C7C5B2D8EF6F3C923C043F0A55B188D8EBB558CB85D"
    "38D334FD7C175743A31D186CDE33212CB52AFF3CE1B1294018118D7C84A70A72D686C40319C807297ACA950CD9969FAB"
    "D00A509B0246D3083D66A45D419F9C7CBD894B221926BAABA25EC355E92F78C7";
constexpr long Generator = 2;
constexpr std::size_t NumberSize = 128, IvSize = 16, KeySize = 32;

const CryptoPP::byte* BytesOf(const std::string& text) { return reinterpret_cast<const CryptoPP::byte*>(text.data()); }

// Passes on whatever the work returns, or nothing, and translates only Crypto++ exceptions. A
// CmError thrown inside the work goes through as it is.
template <class Work>
auto ConvertingErrors(Work work) {
    try {
        return work();
    } catch (const CryptoPP::Exception& error) {
        NM_THROW(NmError::CmError, std::string("Cryptographic operation failed: ") + error.what());
    }
}

// Turns the server's little-endian number, which may have a sign byte, into a big-endian one of fixed size.
SecByteBlock DecodePublicValue(const std::string& text) {
    // The high-order zeros of a little-endian number are at its end. Dropping them cuts a 128-byte
    // value with a zero sign byte from 129 bytes to 128.
    std::string bytes = CmBase64::Decode(text);
    while (!bytes.empty() && bytes.back() == '\0') bytes.pop_back();
    const std::size_t size = std::min(bytes.size(), NumberSize);
    SecByteBlock value;
    value.CleanNew(NumberSize);
    // Copies in reverse and right-aligned, so the bytes 05 01 (261) become 126 zeros followed by
    // 01 05.
    std::copy_n(bytes.rbegin(), size, value.end() - size);
    return value;
}

}  // namespace

struct CmKeyAgreement::SmKeys {
    CryptoPP::DH domain{CryptoPP::Integer(Prime), CryptoPP::Integer(Generator)};
    SecByteBlock privateKey, publicKey;  // Big-endian; empty until they are generated.
    SecByteBlock iv, key;                // Empty until they are agreed.
};

CmKeyAgreement::CmKeyAgreement() : mKeys(ConvertingErrors([] { return std::make_unique<SmKeys>(); })) {}
// Defined here because unique_ptr can delete SmKeys only where the type is complete.
CmKeyAgreement::~CmKeyAgreement() = default;

void CmKeyAgreement::GenerateKeys() {
    if (!mKeys->publicKey.empty()) return;
    ConvertingErrors([&] {
        CryptoPP::AutoSeededRandomPool random;
        // Both halves are made in local blocks and swapped in at the end, so a failure leaves the
        // members empty and a later call can try again.
        SecByteBlock privateKey(mKeys->domain.PrivateKeyLength()), publicKey(NumberSize);
        mKeys->domain.GenerateKeyPair(random, privateKey, publicKey);
        mKeys->privateKey.swap(privateKey);
        mKeys->publicKey.swap(publicKey);
    });
}

void CmKeyAgreement::GenerateKeys(const std::string& privateKey) {
    if (!mKeys->publicKey.empty()) return;
    ConvertingErrors([&] {
        mKeys->privateKey.New(mKeys->domain.PrivateKeyLength());
        // The prefix makes Integer read the digits as hexadecimal. Encode pads with zeros on the
        // left to the domain's full key length.
        CryptoPP::Integer(("0x" + privateKey).c_str()).Encode(mKeys->privateKey, mKeys->privateKey.size());
        mKeys->publicKey.New(NumberSize);
        // The public value follows from the private key alone, so no random source is needed.
        mKeys->domain.GeneratePublicKey(CryptoPP::NullRNG(), mKeys->privateKey, mKeys->publicKey);
    });
}

std::string CmKeyAgreement::GetPublicKey() const {
    std::string bytes(mKeys->publicKey.begin(), mKeys->publicKey.end());
    std::reverse(bytes.begin(), bytes.end());
    return CmBase64::Encode(bytes + '\0');  // The server reads two's complement, so the top bit must be clear.
}

bool CmKeyAgreement::Agree(const std::string& serverPublicKey) {
    const SecByteBlock serverValue = DecodePublicValue(serverPublicKey);
    return ConvertingErrors([&] {
        SecByteBlock secret(NumberSize);
        // The last argument makes Crypto++ validate the server's value before using it.
        if (mKeys->privateKey.empty() || !mKeys->domain.Agree(secret, mKeys->privateKey, serverValue, true))
            return false;
        // Key material is cut from the little-endian form: bytes 0 to 15 become the vector and
        // bytes 16 to 47 the key. The other 80 bytes are not used.
        std::reverse(secret.begin(), secret.end());
        mKeys->iv.Assign(secret.data(), IvSize);
        mKeys->key.Assign(secret.data() + IvSize, KeySize);
        return true;
    });
}

std::string CmKeyAgreement::Encrypt(const std::string& text) const {
    return ConvertingErrors([&] {
        CryptoPP::CBC_Mode<CryptoPP::AES>::Encryption cipher(mKeys->key, mKeys->key.size(), mKeys->iv);
        std::string encrypted;
        // The filter owns and deletes the sink, but only refers to the cipher. Padding adds 1 to
        // 16 bytes, so a text of 16 bytes encrypts to 32 and an empty one to 16.
        CryptoPP::StreamTransformationFilter filter(cipher, new CryptoPP::StringSink(encrypted),
                                                    CryptoPP::BlockPaddingSchemeDef::PKCS_PADDING);
        filter.PutMessageEnd(BytesOf(text), text.size());
        return CmBase64::Encode(encrypted);
    });
}

std::string CreateLoginToken(const std::string& sharedKey) {
    NmGUID::CmGUID guid;
    guid.GenerateNew();
    const std::string id = guid.GetAsString();
    const std::string time =
        std::to_string(NmTimeStamp::CmTimeStamp(NmTimeStamp::SmStampKind::Now).GetAsMilliseconds());
    CryptoPP::SHA512 hash;
    // The parts are hashed back to back; the commas appear only in the returned text.
    for (const std::string* part : {&id, &time, &sharedKey}) hash.Update(BytesOf(*part), part->size());
    std::string digest(CryptoPP::SHA512::DIGESTSIZE, '\0');
    hash.Final(reinterpret_cast<CryptoPP::byte*>(digest.data()));
    return id + "," + time + "," + CmBase64::Encode(digest);
}

}  // namespace NmMobileServerCommunication
