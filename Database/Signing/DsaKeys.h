// The DSA keys behind certificates: DSA with SHA-1, and signatures as r and s side by side. Internal to this module.
//
// A key never changes, and copies of a certificate share it, so that it is decoded and prepared only once. Crypto++
// keeps scratch space inside its key objects; each key therefore has a lock, and all functions are thread-safe.
//
// Failures throw CryptoPP::Exception.
#pragma once

#include <cryptopp/dsa.h>

#include <memory>
#include <string>
#include <string_view>

#include "Primitives/Lock/CriticalSection.h"

namespace NmDatabase {

class CmDsaPublicKey {
public:
    explicit CmDsaPublicKey(const CryptoPP::DSA::PublicKey& key);
    // Decodes an X.509 SubjectPublicKeyInfo, which is not trusted.
    static std::shared_ptr<const CmDsaPublicKey> Load(std::string_view encoded);

    const std::string& GetEncoded() const { return mEncoded; }
    bool Verify(std::string_view signature, std::string_view text) const;

private:
    const std::string mEncoded;
    mutable NmThread::CmCriticalSection mLock;
    mutable CryptoPP::DSA::Verifier mVerifier NM_GUARDED_BY(mLock);
    mutable std::uint64_t mUses NM_GUARDED_BY(mLock) = 0;
};

class CmDsaPrivateKey {
public:
    explicit CmDsaPrivateKey(const CryptoPP::DSA::PrivateKey& key) : mSigner(key) {}
    // Decodes a PKCS #8 PrivateKeyInfo, which is not trusted.
    static std::shared_ptr<const CmDsaPrivateKey> Load(std::string_view encoded);

    std::string GetEncoded() const;
    std::string Sign(std::string_view text) const;

private:
    mutable NmThread::CmCriticalSection mLock;
    mutable CryptoPP::DSA::Signer mSigner NM_GUARDED_BY(mLock);
    mutable std::uint64_t mUses NM_GUARDED_BY(mLock) = 0;
};

struct SmDsaKeyPair {
    std::shared_ptr<const CmDsaPublicKey> publicKey;
    std::shared_ptr<const CmDsaPrivateKey> privateKey;
};

// Returns null keys if the generated pair fails validation.
SmDsaKeyPair GenerateDsaKeyPair();

}  // namespace NmDatabase
