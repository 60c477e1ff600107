// Self-signed DSA certificates, with which the database signs recorded and exported data (doc/database-signing.md).
//
// A certificate is a value that is cheap to copy. Const functions are thread-safe. Failures throw NmError::CmError, and
// no message contains a private key.
#pragma once

#include <xercesc/util/XercesDefs.hpp>

#include <memory>
#include <string>
#include <string_view>

#include "Database/Encryption/Algorithms.h"

XERCES_CPP_NAMESPACE_BEGIN
class DOMNode;
XERCES_CPP_NAMESPACE_END

namespace NmDatabase {

class CmArchiveReader;
class CmDsaPrivateKey;
class CmDsaPublicKey;

// The public part of a certificate. A default-constructed one is not valid and cannot verify.
class CmPublicKeyCertificate {
public:
    CmPublicKeyCertificate() = default;
    CmPublicKeyCertificate(const CmPublicKeyCertificate&) = default;
    CmPublicKeyCertificate& operator=(const CmPublicKeyCertificate&) = default;
    virtual ~CmPublicKeyCertificate() = default;

    // Returns whether `signature` is this certificate's signature of the text.
    [[nodiscard]] bool VerifySignature(std::string_view signature, std::string_view text) const;
    // Returns a "public_key_certificate" element with the indentation in front of each line.
    std::string WriteXMLString(const std::string& indentation) const;

    const std::string& GetIdentity() const { return mIdentity; }
    // The DER encoding of the key, or an empty string if there is none. Equal keys have equal encodings.
    const std::string& GetPublicKey() const;
    // The certificate's signature of its own identity and key.
    const std::string& GetSignature() const { return mSignature; }
    signing_algorithm_t GetHashingAlgorithm() const { return mHashingAlgorithm; }

protected:
    friend class CmArchiveReader;

    static constexpr char InvalidSignature[] = "Invalid";

    std::string mIdentity = "Unknown";
    std::shared_ptr<const CmDsaPublicKey> mPublicKey;
    std::string mSignature = InvalidSignature;
    signing_algorithm_t mHashingAlgorithm = signing_algorithm_t::Md5;
};

// A certificate with its private key.
class CmCertificate : public CmPublicKeyCertificate {
public:
    // Generates a new key pair. After a failure the certificate is not valid.
    void GenerateSorvaneCertificate(const std::string& identity);
    // Leaves the costly generation to the first GetSnapshot of this object or a copy, because most servers never sign.
    // Afterwards, use the object only through GetSnapshot, Replace and copies.
    void GenerateWhenFirstUsed(const std::string& identity);
    // Reads a "certificate" element and verifies its self-signature. After a failure the members read so far keep their
    // new values.
    void ReadXML(const xercesc::DOMNode* node);
    void ReadXMLString(const std::string& text);

    // Tables share the server's certificate and sign with it while a client installs a new one. Unlike assigning and
    // copying, these two may run at the same time. CmSignature::Sign works on a snapshot.
    void Replace(CmCertificate certificate);
    CmCertificate GetSnapshot() const;

    // Returns the raw DSA signature of the text. Signatures are randomized, so two calls give different bytes.
    std::string CreateSignature(std::string_view text) const;

    // The DER encoding (PKCS #8) of the key, or an empty string if there is none.
    std::string GetPrivateKey() const;

private:
    struct SmDeferred;

    void ReadChildren(const xercesc::DOMNode& element);

    std::shared_ptr<const CmDsaPrivateKey> mPrivateKey;
    std::shared_ptr<SmDeferred> mDeferred;  // Null unless the certificate is generated when it is first used.
};

}  // namespace NmDatabase
