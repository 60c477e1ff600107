#include "Database/Signing/DsaKeys.h"

#include <cryptopp/filters.h>

#include "Database/Signing/SystemRandom.h"

namespace NmDatabase {

namespace {

using CryptoPP::byte;
using CryptoPP::Integer;
using NmThread::CmScopedCriticalSectionLock;

constexpr unsigned GeneratedModulusBits = 1024;
constexpr unsigned MostThoroughValidation = 3;

// These limits are far above FIPS 186. They only keep a forged key from costing minutes of arithmetic.
constexpr std::size_t MaxEncodedSize = 8192;
constexpr unsigned MaxModulusBits = 10000;
constexpr unsigned MaxSubgroupBits = 512;

// Tables of powers make exponentiation several times faster, but cost as much as a few operations to build.
constexpr std::uint64_t UsesBeforePrecomputing = 4;
constexpr unsigned PrecomputedPowers = 40;

const byte* Bytes(std::string_view text) { return reinterpret_cast<const byte*>(text.data()); }

// Crypto++ dereferences a null pointer when a key has no group parameters, and computes with any numbers it is given.
void CheckGroup(bool parametersPresent, const CryptoPP::DL_GroupParameters_DSA& group) {
    if (!parametersPresent) CryptoPP::BERDecodeError();
    const Integer &p = group.GetModulus(), &q = group.GetSubgroupOrder();
    if (q <= Integer::Two() || q.IsEven() || p <= q || p.BitCount() > MaxModulusBits || q.BitCount() > MaxSubgroupBits)
        CryptoPP::BERDecodeError();
}

class CmCheckedPublicKey : public CryptoPP::DSA::PublicKey {
    void BERDecodePublicKey(CryptoPP::BufferedTransformation& input, bool hasParameters, std::size_t size) override {
        CheckGroup(hasParameters, GetGroupParameters());
        CryptoPP::DSA::PublicKey::BERDecodePublicKey(input, hasParameters, size);
    }
};

class CmCheckedPrivateKey : public CryptoPP::DSA::PrivateKey {
    void BERDecodePrivateKey(CryptoPP::BufferedTransformation& input, bool hasParameters, std::size_t size) override {
        CheckGroup(hasParameters, GetGroupParameters());
        CryptoPP::DSA::PrivateKey::BERDecodePrivateKey(input, hasParameters, size);
    }
};

void Decode(std::string_view encoded, CryptoPP::CryptoMaterial& key) {
    if (encoded.size() > MaxEncodedSize) CryptoPP::BERDecodeError();
    CryptoPP::StringStore store(Bytes(encoded), encoded.size());
    key.Load(store);
}

std::string Encode(const CryptoPP::CryptoMaterial& key) {
    std::string encoded;
    CryptoPP::StringSink sink(encoded);
    key.Save(sink);
    return encoded;
}

// Every signature carries its signer's key, and long runs of signatures come from the same signer. Keeping the key that
// was loaded last saves decoding it again and lets its precomputed tables pay off.
class CmLastPublicKey {
public:
    static CmLastPublicKey& Get() {
        static CmLastPublicKey* const instance = new CmLastPublicKey;  // Threads may still verify during exit.
        return *instance;
    }
    std::shared_ptr<const CmDsaPublicKey> Find(std::string_view encoded) {
        const CmScopedCriticalSectionLock lock(mLock);
        return mKey && mKey->GetEncoded() == encoded ? mKey : nullptr;
    }
    void Set(const std::shared_ptr<const CmDsaPublicKey>& key) {
        const CmScopedCriticalSectionLock lock(mLock);
        mKey = key;
    }

private:
    NmThread::CmCriticalSection mLock;
    std::shared_ptr<const CmDsaPublicKey> mKey NM_GUARDED_BY(mLock);
};

}  // namespace

CmDsaPublicKey::CmDsaPublicKey(const CryptoPP::DSA::PublicKey& key) : mEncoded(Encode(key)), mVerifier(key) {}

std::shared_ptr<const CmDsaPublicKey> CmDsaPublicKey::Load(std::string_view encoded) {
    if (auto known = CmLastPublicKey::Get().Find(encoded)) return known;
    CmCheckedPublicKey key;
    Decode(encoded, key);
    auto loaded = std::make_shared<const CmDsaPublicKey>(key);
    CmLastPublicKey::Get().Set(loaded);
    return loaded;
}

bool CmDsaPublicKey::Verify(std::string_view signature, std::string_view text) const {
    const CmScopedCriticalSectionLock lock(mLock);
    if (signature.size() != mVerifier.SignatureLength()) return false;
    if (mUses++ == UsesBeforePrecomputing) mVerifier.AccessKey().Precompute(PrecomputedPowers);
    return mVerifier.VerifyMessage(Bytes(text), text.size(), Bytes(signature), signature.size());
}

std::shared_ptr<const CmDsaPrivateKey> CmDsaPrivateKey::Load(std::string_view encoded) {
    CmCheckedPrivateKey key;
    Decode(encoded, key);
    return std::make_shared<const CmDsaPrivateKey>(key);
}

std::string CmDsaPrivateKey::GetEncoded() const {
    const CmScopedCriticalSectionLock lock(mLock);
    return Encode(mSigner.GetKey());
}

std::string CmDsaPrivateKey::Sign(std::string_view text) const {
    CmSystemRandom random;
    const CmScopedCriticalSectionLock lock(mLock);
    if (mUses++ == UsesBeforePrecomputing) mSigner.AccessKey().Precompute(PrecomputedPowers);
    std::string signature(mSigner.MaxSignatureLength(), '\0');
    signature.resize(mSigner.SignMessage(random, Bytes(text), text.size(), CryptoPP::BytePtr(signature)));
    return signature;
}

SmDsaKeyPair GenerateDsaKeyPair() {
    CmSystemRandom random;
    CryptoPP::DSA::PrivateKey privateKey;
    privateKey.GenerateRandomWithKeySize(random, GeneratedModulusBits);
    CryptoPP::DSA::PublicKey publicKey;
    publicKey.AssignFrom(privateKey);
    if (!privateKey.Validate(random, MostThoroughValidation) || !publicKey.Validate(random, MostThoroughValidation))
        return {};
    return {std::make_shared<const CmDsaPublicKey>(publicKey), std::make_shared<const CmDsaPrivateKey>(privateKey)};
}

}  // namespace NmDatabase
