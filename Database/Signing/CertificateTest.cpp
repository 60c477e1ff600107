/*
 * Tests certificates from the outside: what they write must satisfy OpenSSL and xmllint, and what
 * they read must either fit its self-signature or fail with the expected message. Most tests start
 * from kept samples and change one detail with Replaced, while others generate a new key pair. The
 * last tests cover the state that copies and threads share. Samples signed with MD5 need FIPS mode
 * off, so the tests that read them set the mode themselves.
 */
#include "Database/Signing/Certificate.h"

#include <gmock/gmock.h>
#include <openssl/dsa.h>
#include <openssl/evp.h>
#include <openssl/x509.h>

#include <thread>

#include "Database/Encryption/Hashing.h"
#include "Database/Signing/SamplesForTests.h"
#include "Primitives/Common/Base64.h"
#include "Primitives/Xerces/Xerces.h"
#include "Testing/FipsMode.h"
#include "Testing/Program.h"
#include "Testing/TemporaryFolder.h"

namespace NmDatabase {
namespace {

using namespace std::string_literals;
using NmCommon::CmBase64;
using testing::HasSubstr;

const unsigned char* In(const std::string& text) { return reinterpret_cast<const unsigned char*>(text.data()); }

// Checks a signature without using our own DSA code. A raw signature is two big-endian numbers of
// 20 bytes each, 40 in all, while EVP_DigestVerify expects them as a DER sequence, so they are
// converted first.
bool OpenSslVerifies(const std::string& publicKey, const std::string& signature, const std::string& text) {
    if (signature.size() != 40) return false;
    const unsigned char* position = In(publicKey);
    EVP_PKEY* const key = d2i_PUBKEY(nullptr, &position, static_cast<long>(publicKey.size()));
    DSA_SIG* const numbers = DSA_SIG_new();
    // DSA_SIG_set0 takes ownership of both numbers, so DSA_SIG_free releases them too.
    DSA_SIG_set0(numbers, BN_bin2bn(In(signature), 20, nullptr), BN_bin2bn(In(signature) + 20, 20, nullptr));
    // Null makes i2d_DSA_SIG allocate the buffer, which OPENSSL_free releases below.
    unsigned char* der = nullptr;
    const int size = i2d_DSA_SIG(numbers, &der);
    EVP_MD_CTX* const context = EVP_MD_CTX_new();
    // The key size is checked as well, so a key of any other length than 1024 bits fails even if
    // its signature fits.
    const bool valid = EVP_PKEY_get_bits(key) == 1024 &&
                       EVP_DigestVerifyInit(context, nullptr, EVP_sha1(), nullptr, key) == 1 &&
                       EVP_DigestVerify(context, der, size, In(text), text.size()) == 1;
    EVP_MD_CTX_free(context);
    OPENSSL_free(der);
    DSA_SIG_free(numbers);
    EVP_PKEY_free(key);
    return valid;
}

// Returns the text with its XML escapes resolved, so it can be compared with the identity that was
// passed in.
std::string Field(const std::string& xml, const std::string& name) {
    std::string value;
    NmXerces::CmXmlWrapper::LoadXml(xml)->SelectSingleNode(name)->GetValue(value);
    return value;
}

TEST(Certificate, OpenSslVerifiesFromThePublicTextAlone) {
    CmCertificate certificate;
    certificate.GenerateSorvaneCertificate("Smith & <Sons>");
    const std::string xml = certificate.WriteXMLString("");
    EXPECT_EQ(Field(xml, "identity"), "Smith & <Sons>");
    EXPECT_EQ(Field(xml, "algorithm"), "SHA2");

    // The hash below needs the Base64 text and OpenSSL needs the decoded key, so both are kept.
    const std::string keyText = Field(xml, "public_key"), key = CmBase64::Decode(keyText);
    EXPECT_TRUE(OpenSslVerifies(key, CmBase64::Decode(Field(xml, "signature")),
                                CalculateHashOfTexts(Field(xml, "identity"), keyText, signing_algorithm_t::Sha2)));
    for (int i = 0; i < 8; ++i)  // The later signatures use precomputed tables.
        EXPECT_TRUE(OpenSslVerifies(key, certificate.CreateSignature("text"), "text"));
    // Guards against a helper that accepts everything: the same key and a good signature must fail
    // for another text.
    EXPECT_FALSE(OpenSslVerifies(key, certificate.CreateSignature("text"), "other"));
}

// The identity holds control characters, bytes that are not valid UTF-8 and a closing tag that
// would end the element early if it were not escaped. A separate parser judges the result; xmllint
// exits with 0 only if the file is well-formed.
TEST(Certificate, PublicTextIsXmlWhateverBytesTheIdentityHolds) {
    std::string everyByte;
    for (int byte = 0; byte < 256; ++byte) everyByte += static_cast<char>(byte);
    CmCertificate certificate;
    certificate.GenerateSorvaneCertificate(everyByte + "]]></identity>");
    const NmTesting::CmTemporaryFolder folder;
    NmTesting::WriteText(folder / "certificate.xml", certificate.WriteXMLString("\t"));
    EXPECT_EQ(NmTesting::CmProgram({"xmllint", "--noout", folder / "certificate.xml"}).Wait(), 0);
}

TEST(Certificate, PublicTextHasSixIndentedLines) {
    const NmTesting::CmFipsMode ordinaryMachine(false);
    const std::string sample = ReadSample("CertificateFuzzer/md5.xml");
    CmCertificate certificate;
    // Adds an unknown element and an earlier identity. The sample is signed for "Me", so reading
    // succeeds only if the unknown element is ignored and the last identity wins.
    certificate.ReadXMLString(Replaced(sample, "<identity>", "<other/><identity>first</identity><identity>"));
    EXPECT_EQ(certificate.WriteXMLString(" "),
              " <public_key_certificate type=\"sorvane\">\n \t<identity>Me</identity>\n \t<public_key>" +
                  Field(sample, "public_key") + "</public_key>\n \t<signature>" + Field(sample, "signature") +
                  "</signature>\n \t<algorithm>MD5</algorithm>\n </public_key_certificate>\n");

    // From here to the end of the test FIPS mode is on, and the sample that was just accepted must
    // be refused because of its MD5 hash.
    const NmTesting::CmFipsMode fips;
    EXPECT_THAT(FailureOf([&] { CmCertificate().ReadXMLString(sample); }), HasSubstr("MD5 not allowed"));
}

// Each case breaks one thing in a good sample and names the step that must notice it: the parser,
// the element check, the search for children, the loading of a key or the self-signature.
// "KeySplitOverLines" reaches the last step because the line break does not stop the key from
// loading but does change the signed text. "KeyAsEntityName" turns the private key into the name
// of an entity, which a parser's message might quote.
TEST(Certificate, BadElementsAreRefusedWithoutShowingTheKey) {
    const NmTesting::CmFipsMode ordinaryMachine(false);
    const std::string xml = ReadSample("CertificateFuzzer/sha2.xml");
    const std::string publicKey = Field(xml, "public_key"), privateKey = Field(xml, "private_key");
    const std::string dsaWithoutGroup = "\x30\x09\x06\x07\x2A\x86\x48\xCE\x38\x04\x01";
    const char* const mismatch = "The signature does not fit the identity";
    const char* const badKey = "Error reading 'certificate' node! BER decode error";
    const struct {
        const char* name;
        std::string text;
        const char* message;
    } cases[] = {
        {"Empty", "", "not well-formed"},
        {"CutOff", xml.substr(0, xml.rfind("</certificate>")), "not well-formed"},
        {"KeyAsEntityName", Replaced(xml, "<private_key>", "<private_key>&"), "not well-formed"},
        {"OtherRoot", "<a/>", "Input node is not a 'certificate' element!"},
        {"NoType", Replaced(xml, "type=", "kind="), "has no 'type' attribute!"},
        {"OtherType", Replaced(xml, "\"sorvane", "\"Sorvane"), "Currently only 'sorvane' is allowed"},
        {"NoIdentity", Replaced(xml, "<identity>Me</identity>", ""), "Could not find the 'identity' child node!"},
        {"IdentityIsNoText", Replaced(xml, ">Me<", "><a/><"), "node! Error reading string. Unexpected DOM tree node"},
        {"EditedIdentity", Replaced(xml, ">Me<", ">You<"), mismatch},
        {"AlgorithmInLowerCase", Replaced(xml, ">SHA2<", ">sha2<"), mismatch},
        {"KeySplitOverLines", Replaced(xml, publicKey, std::string(publicKey).insert(64, "\n")), mismatch},
        {"PrivateKeyCutOff", Replaced(xml, privateKey, privateKey.substr(0, 400)), badKey},
        {"PublicKeyWithoutGroup",
         Replaced(xml, publicKey, CmBase64::Encode("\x30\x11" + dsaWithoutGroup + "\x03\x04\0\x02\x01\x05"s)), badKey},
        {"PrivateKeyWithoutGroup",
         Replaced(xml, privateKey, CmBase64::Encode("\x30\x13\x02\x01\0"s + dsaWithoutGroup + "\x04\x03\x02\x01\x05")),
         badKey},
    };
    for (const auto& c : cases) {
        // A new certificate for each case keeps members from an earlier read out of the result.
        const std::string failure = FailureOf([&] { CmCertificate().ReadXMLString(c.text); });
        EXPECT_THAT(failure, HasSubstr(c.message)) << c.name;
        // The first 12 characters are enough to notice a message that quotes the key from its
        // start, even if it cuts the quotation short.
        EXPECT_THAT(failure, testing::Not(HasSubstr(privateKey.substr(0, 12)))) << c.name;
    }
}

// Both messages must come from the check of the "Invalid" marker, which runs before the check for
// a missing key.
TEST(Certificate, ADefaultOneNeitherSignsNorVerifies) {
    EXPECT_THAT(FailureOf([] { CmCertificate().CreateSignature("text"); }), HasSubstr("certificate is not valid!"));
    EXPECT_THAT(FailureOf([] { (void)CmCertificate().VerifySignature("", ""); }), HasSubstr("is not valid!"));
}

TEST(Certificate, CopiesOfADeferredOneGetTheSameKey) {
    CmCertificate certificate;
    certificate.GenerateWhenFirstUsed("Server");
    // The copy is made before any key exists. It can verify what the snapshot signs only if both
    // use the same deferred state, since two separate generations would give different keys.
    const CmCertificate copy = certificate, snapshot = certificate.GetSnapshot();
    EXPECT_EQ(snapshot.GetIdentity(), "Server");
    EXPECT_TRUE(copy.GetSnapshot().VerifySignature(snapshot.CreateSignature("text"), "text"));
    // The sample has no deferred state, so after Replace the snapshot must be the sample itself
    // and not the key generated earlier.
    certificate.Replace(ReadSampleCertificate());
    EXPECT_EQ(certificate.GetSnapshot().GetPublicKey(), ReadSampleCertificate().GetPublicKey());
}

// Four threads sign 20 times each with one shared certificate, while each verifies with a key that
// it loaded itself. The certificate is declared before the threads, so they are joined before it
// is destroyed.
TEST(Certificate, ThreadsShareItsKeys) {
    const CmCertificate certificate = ReadSampleCertificate();
    std::vector<std::jthread> threads;
    for (int i = 0; i < 4; ++i) {
        threads.emplace_back([&certificate] {
            const CmPublicKeyCertificate loadedAgain = ReadSampleCertificate();
            for (int round = 0; round < 20; ++round) {
                const std::string signature = certificate.CreateSignature("text");
                EXPECT_TRUE(loadedAgain.VerifySignature(signature, "text"));
                // One byte too many must give false and not an exception.
                EXPECT_FALSE(loadedAgain.VerifySignature(signature + "x", "text"));
            }
        });
    }
}

}  // namespace
}  // namespace NmDatabase
