// Compares signing and verifying a record, as exports do, with SHA-256 and DSA of OpenSSL. Both use the same key.
#include <openssl/evp.h>
#include <openssl/x509.h>

#include <array>
#include <memory>
#include <vector>

#include "Database/Signing/Signature.h"
#include "Testing/Require.h"
#include "benchmarks/Compare.h"

namespace {

using NmTesting::Require;

// Prepares the key and both contexts once, so that only hashing and the operation itself are
// measured. Sign keeps its signature here for Verify, so it has to be called first.
class CmOpenSslSigner {
public:
    explicit CmOpenSslSigner(const std::string& privateKey) {
        // A separate pointer, because d2i_AutoPrivateKey moves it past the bytes that it has read.
        const auto* der = reinterpret_cast<const unsigned char*>(privateKey.data());
        EVP_PKEY* const key = d2i_AutoPrivateKey(nullptr, &der, static_cast<long>(privateKey.size()));
        mSigning.reset(EVP_PKEY_CTX_new(key, nullptr));
        mVerifying.reset(EVP_PKEY_CTX_new(key, nullptr));
        // Each context holds its own reference to the key, so this one can be given up here.
        EVP_PKEY_free(key);
        Require(EVP_PKEY_sign_init(mSigning.get()) == 1 && EVP_PKEY_verify_init(mVerifying.get()) == 1);
    }
    void Sign(const NmDatabase::CmRecord& record) {
        const auto digest = Hash(record);
        // EVP_PKEY_sign reads the size of the buffer from mSize and writes back the length of the
        // signature. An encoded DSA signature varies in length, so the full 64 has to be set again
        // before each call.
        mSize = mSignature.size();
        Require(EVP_PKEY_sign(mSigning.get(), mSignature.data(), &mSize, digest.data(), digest.size()) == 1);
    }
    void Verify(const NmDatabase::CmRecord& record) {
        const auto digest = Hash(record);
        Require(EVP_PKEY_verify(mVerifying.get(), mSignature.data(), mSize, digest.data(), digest.size()) == 1);
    }

private:
    using CmContext = std::unique_ptr<EVP_PKEY_CTX, decltype(&EVP_PKEY_CTX_free)>;

    static std::array<unsigned char, 32> Hash(const NmDatabase::CmRecord& record) {
        std::array<unsigned char, 32> digest;
        // The length of the digest is not asked for, because SHA-256 always gives the 32 bytes
        // that the array holds.
        EVP_Digest(record.GetData(), record.GetDataSize(), digest.data(), nullptr, EVP_sha256(), nullptr);
        return digest;
    }

    CmContext mSigning{nullptr, EVP_PKEY_CTX_free}, mVerifying{nullptr, EVP_PKEY_CTX_free};
    std::array<unsigned char, 64> mSignature{};
    std::size_t mSize = 0;
};

}  // namespace

int main() {
    using namespace NmDatabase;
    const std::vector<std::uint8_t> frame(20'000, 0x5A);
    const NmTimeStamp::CmTimeStamp time(1700000000000);
    const CmRecord record(SmRecordData{time, time, 0, frame.size(), frame.data()});
    CmCertificate certificate;
    certificate.GenerateSorvaneCertificate("Benchmark");
    // Takes the private key of the certificate just generated, so it has to come after that call.
    CmOpenSslSigner peer(certificate.GetPrivateKey());

    // Carries the result of the latest sign to verify, which parses it again on each run.
    std::unique_ptr<CmRecord> stored;
    const auto sign = [&] {
        // A new signature for each run, so that hashes do not add up from one run to the next.
        CmSignature signature;
        signature.SetHashingAlgorithm(signing_algorithm_t::Sha2);
        signature.AddHashes(CalculateRecordHashes(record, signing_algorithm_t::Sha2));
        signature.Sign(certificate);
        stored = signature.SerializeToRecord();
    };
    const auto verify = [&] {
        CmSignature signature;
        signature.DeserializeFromRecord(stored.get());
        // Both checks have to pass: the signature itself, and the record against it. A failure
        // stops the benchmark instead of being timed.
        Require(signature.VerifySignature() && signature.VerifyRecord(&record));
    };
    // Has to run before the comparison below, because it leaves behind the stored signature and
    // the peer's signature that are verified there.
    NmMeasure::Compare("hash, sign and serialize 20 KB", 1, sign, "OpenSSL", [&] { peer.Sign(record); });
    NmMeasure::Compare("read and verify 20 KB", 1, verify, "OpenSSL", [&] { peer.Verify(record); });
}
