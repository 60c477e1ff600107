/*
 * Creates, reads, writes out and uses self-signed DSA certificates. Generating signs a hash of the
 * identity, the Base64 text of the public key and the algorithm; reading XML rebuilds that hash
 * from the element and refuses the certificate if the signature does not fit. The text "Invalid"
 * in mSignature marks a certificate that cannot be used, and signing and verifying check it before
 * they touch a key. Replace and GetSnapshot share one lock, under which values are only copied or
 * assigned, while a deferred key pair is generated outside it.
 */
#include "Database/Signing/Certificate.h"

#include <cryptopp/filters.h>
#include <xercesc/dom/DOMNamedNodeMap.hpp>
#include <xercesc/dom/DOMNode.hpp>

#include <mutex>
#include <set>

#include "Database/Encryption/Hashing.h"
#include "Database/Formats/CacheStreamWriter.h"
#include "Database/Signing/DsaKeys.h"
#include "Primitives/Common/Base64.h"
#include "Primitives/Error/Error.h"
#include "Primitives/Lock/PlainLock.h"
#include "Primitives/Xerces/DomReaders.h"
#include "Primitives/Xerces/Xerces.h"

namespace NmDatabase {

namespace {

using NmCommon::CmBase64;
using NmError::CmError;
using xercesc::DOMNode;

// One lock serves all certificates, so that they stay plain values. It is held only for a copy.
constinit NmThread::CmPlainLock replacementLock;

// Null counts as no element, so callers may pass a root that was not found. ReadChildren uses this
// to pass over the white space and comments between child elements.
bool IsElement(const DOMNode* node) { return node != nullptr && node->getNodeType() == DOMNode::ELEMENT_NODE; }

// The element check has to come first, because getAttributes returns null for other kinds of
// nodes. Both comparisons are case-sensitive, so a type of "Sorvane" is refused.
void CheckCertificateElement(const DOMNode* node) {
    if (!IsElement(node) || NmXerces::GetNodeName(node) != "certificate")
        NM_THROW(CmError, "Input node is not a 'certificate' element!");
    const DOMNode* const type = node->getAttributes()->getNamedItem(u"type");
    if (type == nullptr) NM_THROW(CmError, "The node 'certificate' has no 'type' attribute!");
    if (NmXerces::GetNodeValue(type) != "sorvane")
        NM_THROW(CmError, "Currently only 'sorvane' is allowed for the 'type' attribute of the 'certificate' node!");
}

}  // namespace

const std::string& CmPublicKeyCertificate::GetPublicKey() const {
    // The function returns a reference, so the case without a key needs a string that outlives the
    // call.
    static const std::string none;
    return mPublicKey ? mPublicKey->GetEncoded() : none;
}

// A signature that does not fit gives false, while a certificate that cannot verify at all, or a
// failure inside Crypto++, throws. Callers have to expect both.
bool CmPublicKeyCertificate::VerifySignature(std::string_view signature, std::string_view text) const {
    if (mSignature == InvalidSignature)
        NM_THROW(CmError, "Error verifying signature of hash. The public key certificate is not valid!");
    // The check above does not cover this: an archive may hold a signature together with an empty
    // key, for which CmArchiveReader leaves the pointer null.
    if (!mPublicKey) NM_THROW(CmError, "Error verifying signature of hash! The certificate has no public key.");
    try {
        return mPublicKey->Verify(signature, text);
    } catch (const CryptoPP::Exception& error) {
        NM_THROW(CmError, "Error verifying signature of hash! " + error.GetWhat());
    }
}

// The element is named differently from the one that ReadXML accepts and leaves out the private
// key, so the result is for verifying and cannot be loaded back as a CmCertificate. Only the
// identity is free text and needs escaping; Base64 contains no markup characters.
std::string CmPublicKeyCertificate::WriteXMLString(const std::string& indentation) const {
    try {
        const char* const algorithm = mHashingAlgorithm == signing_algorithm_t::Sha2 ? "SHA2" : "MD5";
        CmBufferStreamWriter out;
        out << indentation << "<public_key_certificate type=\"sorvane\">\n";
        out << indentation << "\t<identity>";
        out.WriteEscaped(mIdentity);
        out << "</identity>\n";
        // For a generated certificate this is exactly the text that went into the signed hash, so
        // a receiver can check the self-signature without encoding the key again.
        out << indentation << "\t<public_key>" << CmBase64::Encode(GetPublicKey()) << "</public_key>\n";
        out << indentation << "\t<signature>" << CmBase64::Encode(mSignature) << "</signature>\n";
        out << indentation << "\t<algorithm>" << algorithm << "</algorithm>\n";
        out << indentation << "</public_key_certificate>\n";
        return out.TakeText();
    } catch (const CmError& cause) {
        NM_THROW(CmError, "Error writing 'public_key_certificate' to XML string!", cause);
    }
}

// The certificate is marked as not valid before anything can fail, and the signature and the
// identity are set last. An exception at any step therefore leaves "Invalid" in mSignature, even
// if the new keys are already in place.
void CmCertificate::GenerateSorvaneCertificate(const std::string& identity) {
    const std::string failure = "Error generating Sorvane certificate! ";
    const std::string newIdentity = identity;  // The argument may refer to our own member.
    mIdentity = "Unkown";                      // This spelling is stored by certificates whose generation failed.
    mSignature = InvalidSignature;
    try {
        const SmDsaKeyPair keys = GenerateDsaKeyPair();
        if (!keys.privateKey)
            NM_THROW(CmError,
                     "Error generating Sorvane certificate. The public and private DSA keys could not be generated!");
        mPublicKey = keys.publicKey;
        mPrivateKey = keys.privateKey;
        mHashingAlgorithm = signing_algorithm_t::Sha2;
        // The key and the algorithm must be set by now, because the hash is taken from the
        // members. If signing throws, the assignment does not happen and the marker stays.
        mSignature =
            mPrivateKey->Sign(CalculateHashOfTexts(newIdentity, CmBase64::Encode(GetPublicKey()), mHashingAlgorithm));
        mIdentity = newIdentity;
    } catch (const CmError& cause) {
        NM_THROW(CmError, failure, cause);
    } catch (const CryptoPP::Exception& error) {
        NM_THROW(CmError, failure + error.GetWhat());
    }
}

// Shared through mDeferred by an object and its copies, so that they all end up with one key pair.
// The inner certificate is written only under `once` and has no mDeferred of its own, so a
// snapshot of it is an ordinary certificate.
struct CmCertificate::SmDeferred {
    const std::string identity;
    std::once_flag once{};
    CmCertificate certificate{};
};

void CmCertificate::GenerateWhenFirstUsed(const std::string& identity) {
    *this = CmCertificate();
    // Copies made from now on share this state. The object itself keeps the default "Invalid"
    // signature, so signing with it directly throws; GetSnapshot gives the usable certificate.
    mDeferred.reset(new SmDeferred{identity});
}

void CmCertificate::ReadXML(const DOMNode* node) {
    try {
        // This also refuses null, so it must run before the node is dereferenced.
        CheckCertificateElement(node);
        ReadChildren(*node);
    } catch (const CmError& cause) {
        NM_THROW(CmError, "Error reading 'certificate' node!", cause);
    } catch (const CryptoPP::Exception& error) {
        NM_THROW(CmError, "Error reading 'certificate' node! " + error.GetWhat());
    } catch (const NmXerces::XMLExceptionUtils& error) {
        NM_THROW(CmError, "Error reading 'certificate' node! " + error.GetMessage());
    }
}

// Children may come in any order, unknown ones are ignored, and of repeated ones the last counts.
// The algorithm is optional: without it, a new object stays at Md5.
void CmCertificate::ReadChildren(const DOMNode& element) {
    std::string publicKeyText;  // The self-signature covers the text as it was written.
    std::set<std::string> found;
    for (const DOMNode* child = element.getFirstChild(); child != nullptr; child = child->getNextSibling()) {
        if (!IsElement(child)) continue;
        const std::string name = NmXerces::GetNodeName(child);
        if (name == "identity") {
            mIdentity = NmXerces::ReadNodeText(child);
        } else if (name == "public_key") {
            publicKeyText = NmXerces::ReadNodeText(child);
            mPublicKey = CmDsaPublicKey::Load(CmBase64::Decode(publicKeyText));
        } else if (name == "signature") {
            mSignature = CmBase64::Decode(NmXerces::ReadNodeText(child));
        } else if (name == "algorithm") {
            // Any text other than exactly "SHA2" selects Md5. For "sha2" the hash is then computed
            // with the wrong algorithm and the signature check below fails.
            const bool isSha2 = NmXerces::ReadNodeText(child) == "SHA2";
            mHashingAlgorithm = isSha2 ? signing_algorithm_t::Sha2 : signing_algorithm_t::Md5;
        } else if (name == "private_key") {
            mPrivateKey = CmDsaPrivateKey::Load(CmBase64::Decode(NmXerces::ReadNodeText(child)));
        }
        found.insert(name);
    }
    // `found` covers this element alone, whereas the members may still hold values from an earlier
    // read. Checking before the verification also names the missing child instead of reporting a
    // signature that does not fit.
    for (const char* required : {"identity", "public_key", "signature", "private_key"})
        if (!found.contains(required))
            NM_THROW(CmError, std::string("Could not find the '") + required + "' child node!");
    // The arguments must match those in GenerateSorvaneCertificate: identity, Base64 text of the
    // key, algorithm.
    if (!mPublicKey->Verify(mSignature, CalculateHashOfTexts(mIdentity, publicKeyText, mHashingAlgorithm)))
        NM_THROW(CmError, "The signature does not fit the identity and the text of the public key!");
}

void CmCertificate::ReadXMLString(const std::string& text) {
    try {
        const auto root = NmXerces::CmXmlWrapper::LoadXml(text)->GetDocumentElement();
        // A missing root is passed on as null, which CheckCertificateElement refuses.
        ReadXML(root ? root->GetDomNode() : nullptr);
    } catch (const NmXerces::CmXmlError& error) {
        // The parser's message may quote the text, which holds the private key.
        NM_THROW(CmError, "Error reading 'certificate' node!",
                 NmXerces::CmXmlError(error.GetLocation(), "The text is not well-formed XML!", error.GetErrorCode()));
    } catch (const CmError& cause) {
        NM_THROW(CmError, "Error reading 'certificate' node!", cause);
    }
}

// The argument is complete before the lock is taken, so it may itself come from a GetSnapshot
// call, which needs the same lock.
void CmCertificate::Replace(CmCertificate certificate) {
    const NmThread::CmScopedPlainLock lock(replacementLock);
    *this = std::move(certificate);
}

// The local copy keeps the deferred state alive even if Replace drops it from this object
// meanwhile. Generation runs after the lock is released, since it is slow and the lock serves all
// certificates.
CmCertificate CmCertificate::GetSnapshot() const {
    CmCertificate copy = [this] {
        const NmThread::CmScopedPlainLock lock(replacementLock);
        return *this;
    }();
    if (!copy.mDeferred) return copy;
    SmDeferred& deferred = *copy.mDeferred;
    // Concurrent callers wait here until the key pair exists. If generation throws, the flag stays
    // unset and the next call tries again.
    std::call_once(deferred.once, [&] { deferred.certificate.GenerateSorvaneCertificate(deferred.identity); });
    return deferred.certificate;
}

std::string CmCertificate::CreateSignature(std::string_view text) const {
    if (mSignature == InvalidSignature)
        NM_THROW(CmError, "Error creating signature of hash. The certificate is not valid!");
    // Possible after a failed read: an element without "private_key" has already set mSignature
    // when ReadChildren throws.
    if (!mPrivateKey) NM_THROW(CmError, "Error creating signature of hash! The certificate has no private key.");
    try {
        return mPrivateKey->Sign(text);
    } catch (const CryptoPP::Exception& error) {
        NM_THROW(CmError, "Error creating signature of hash! " + error.GetWhat());
    }
}

// This does not look at mSignature, so a key is returned even while the certificate counts as not
// valid.
std::string CmCertificate::GetPrivateKey() const {
    try {
        return mPrivateKey ? mPrivateKey->GetEncoded() : std::string();
    } catch (const CryptoPP::Exception& error) {
        NM_THROW(CmError, "Error saving private key to string! " + error.GetWhat());
    }
}

}  // namespace NmDatabase
