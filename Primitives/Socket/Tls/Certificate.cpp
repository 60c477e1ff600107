/*
 * Turns PEM text into a server context with a certificate, its chain and its key, and decides
 * whether a peer's certificate names a host. FromPEM creates the context, hands it at once to the
 * object that owns it and lets LoadPEM fill it. CertificateNamesHost looks for the extension with
 * the alternative names and turns to the common name only without one. Both ways end in
 * MatchDnsName, which holds the rules for case, final dots and the asterisk.
 */
#include "Primitives/Socket/Tls/Certificate.h"

#include <arpa/inet.h>
#include <openssl/err.h>
#include <openssl/pem.h>
#include <openssl/ssl.h>
#include <openssl/x509v3.h>

#include <cstdlib>
#include <new>

#include "Primitives/Common/Strings.h"
#include "Primitives/Socket/Tls/OpenSSLUse.h"
#include "Primitives/Socket/Tls/WinSSLContext.h"

namespace NmSocket {
namespace {

// Makes a deleter type out of a C function, so the pointers below need not store the function.
template <auto Free>
struct SmFree {
    template <class T>
    void operator()(T* object) const {
        Free(object);
    }
};
using SmText = std::unique_ptr<BIO, SmFree<BIO_free>>;
using SmX509 = std::unique_ptr<X509, SmFree<X509_free>>;
using SmKey = std::unique_ptr<EVP_PKEY, SmFree<EVP_PKEY_free>>;
using SmNames = std::unique_ptr<GENERAL_NAMES, SmFree<GENERAL_NAMES_free>>;

// Without this callback, OpenSSL would ask for the password on the terminal.
int NoPassword(char*, int, int, void*) { return -1; }

// The BIO reads the string in place, so the string must outlive it.
SmText TextOf(const std::string& text) { return SmText(BIO_new_mem_buf(text.data(), static_cast<int>(text.size()))); }

// Loads the certificate, its chain and its key into the context.
bool LoadPEM(SSL_CTX* context, const std::string& text) {
    // A PEM search moves its BIO past the blocks that it skips. With a single BIO, a search for
    // the certificate would lose a key that stands before it, and a search for the key would lose
    // the intermediates.
    const SmText certificates = TextOf(text), keys = TextOf(text);
    const SmX509 own(PEM_read_bio_X509_AUX(certificates.get(), nullptr, NoPassword, nullptr));
    const SmKey key(PEM_read_bio_PrivateKey(keys.get(), nullptr, NoPassword, nullptr));
    // The context takes references of its own, so both objects can be released on return.
    if (own == nullptr || key == nullptr || SSL_CTX_use_certificate(context, own.get()) != 1 ||
        SSL_CTX_use_PrivateKey(context, key.get()) != 1 || SSL_CTX_check_private_key(context) != 1)
        return false;
    // Continues behind the first certificate, so the chain keeps the order of the text. The
    // context adds its own reference, and the loop still releases the one it holds.
    while (const SmX509 above{PEM_read_bio_X509(certificates.get(), nullptr, NoPassword, nullptr)})
        if (SSL_CTX_add1_chain_cert(context, above.get()) != 1) return false;
    // The error queue belongs to the thread, so an entry left here could be taken for the cause of
    // a later failure.
    ERR_clear_error();  // Reaching the end of the text is reported as an error.
    return true;
}

// Uses the stored length instead of stopping at a zero byte, so MatchDnsName sees such a name
// whole and can refuse it.
std::string TextOf(const ASN1_STRING* text) {
    return {reinterpret_cast<const char*>(ASN1_STRING_get0_data(text)),
            static_cast<std::size_t>(ASN1_STRING_length(text))};
}

// Returns the extension with the alternative names, under its current or its old identifier, or null.
const X509_EXTENSION* FindAlternativeNames(const X509* certificate) {
    for (const char* identifier : {"2.5.29.17", "2.5.29.7"}) {
        const std::unique_ptr<ASN1_OBJECT, SmFree<ASN1_OBJECT_free>> object(OBJ_txt2obj(identifier, 1));
        if (object == nullptr) throw std::bad_alloc();
        const int index = X509_get_ext_by_OBJ(certificate, object.get(), -1);
        // The extension still belongs to the certificate and must not be freed.
        if (index >= 0) return X509_get_ext(certificate, index);
    }
    return nullptr;
}

// An extension that cannot be parsed gives no names and thus no match. Entries of other types,
// such as IP addresses, are passed over.
bool AlternativeNamesHost(const X509_EXTENSION* extension, const std::string& host) {
    const ASN1_OCTET_STRING* value = X509_EXTENSION_get_data(const_cast<X509_EXTENSION*>(extension));
    // Parsing moves this pointer forward, so it has to be a local copy.
    const unsigned char* bytes = ASN1_STRING_get0_data(value);
    const SmNames names(d2i_GENERAL_NAMES(nullptr, &bytes, ASN1_STRING_length(value)));
    for (int i = 0; names != nullptr && i < sk_GENERAL_NAME_num(names.get()); ++i) {
        const GENERAL_NAME* each = sk_GENERAL_NAME_value(names.get(), i);
        if (each->type == GEN_DNS && MatchDnsName(TextOf(each->d.dNSName), host)) return true;
    }
    return false;
}

// Accepts every spelling that the resolver takes for an address, such as "127.1". Only IPv6 addresses contain a colon.
bool IsAddress(std::string_view host) {
    in_addr ignored;
    // inet_aton needs a terminated string, which a string_view does not promise.
    return host.find(':') != host.npos || ::inet_aton(std::string(host).c_str(), &ignored) != 0;
}

}  // namespace

std::shared_ptr<const CmCertificate> CmCertificate::FromPEM(const std::string& text) {
    const CmOpenSSLUse use;
    SSL_CTX* const context = use ? NewSessionContext(TLS_server_method()) : nullptr;
    if (context == nullptr) return nullptr;
    // From here on the context has an owner, so returning null after a failed load also frees it.
    std::shared_ptr<const CmCertificate> certificate(new CmCertificate(context));
    if (!LoadPEM(context, text)) return nullptr;
    SSL_CTX_set_max_proto_version(context, TLS1_2_VERSION);
    // The text contains the whole chain, so handshakes need not search for more certificates.
    SSL_CTX_set_mode(context, SSL_MODE_NO_AUTO_CHAIN);
    return certificate;
}

// Once the cleanup of OpenSSL has begun, the context is left to the ending process.
CmCertificate::~CmCertificate() {
    if (const CmOpenSSLUse use; use) SSL_CTX_free(mServerContext);
}
// This pointer and the key below are borrowed from the context and must not outlive this object
// unless the caller takes a reference.
X509* CmCertificate::GetX509() const { return SSL_CTX_get0_certificate(mServerContext); }
EVP_PKEY* CmCertificate::GetKey() const { return SSL_CTX_get0_privatekey(mServerContext); }

bool CertificateNamesHost(const X509* certificate, const std::string& host) {
    if (const X509_EXTENSION* names = FindAlternativeNames(certificate)) return AlternativeNamesHost(names, host);

    const X509_NAME* subject = X509_get_subject_name(certificate);
    // The search starts behind the given index, so -1 finds the first common name.
    const int index = X509_NAME_get_index_by_NID(const_cast<X509_NAME*>(subject), NID_commonName, -1);
    if (index < 0) return false;
    unsigned char* text = nullptr;
    // Converts whatever string type the certificate uses and allocates the result, which is
    // therefore copied and freed below.
    const int length = ASN1_STRING_to_UTF8(&text, X509_NAME_ENTRY_get_data(X509_NAME_get_entry(subject, index)));
    if (length < 0) return false;
    const std::string commonName(reinterpret_cast<const char*>(text), static_cast<std::size_t>(length));
    OPENSSL_free(text);
    return MatchDnsName(commonName, host);
}

bool MatchDnsName(const std::string& certificateName, const std::string& hostName) {
    std::string_view name = certificateName, host = hostName;
    // Functions that stop at the null character would take the name for another one.
    if (name.find('\0') != name.npos) return false;
    // Removes one dot at most. A lone "." becomes empty and is refused below, where two empty
    // names would otherwise be equal.
    if (name.ends_with('.')) name.remove_suffix(1);
    if (host.ends_with('.')) host.remove_suffix(1);
    if (name.empty() || host.empty()) return false;
    // Comes before the address check, so an address written out in full as the name still matches
    // itself.
    if (NmCommon::EqualsNoCase(name, host)) return true;
    // For "*.example.com" and "cam.example.com", label is 3 and "example.com" is left on both
    // sides. The host "a.b.example.com" leaves "b.example.com", which differs. A position of 0
    // would mean an empty first label.
    const std::size_t label = host.find('.');
    return name.starts_with("*.") && label != host.npos && label > 0 && !IsAddress(host) &&
           NmCommon::EqualsNoCase(name.substr(2), host.substr(label + 1));
}

std::vector<std::uint8_t> HexTextToBytes(const std::string& text) {
    std::vector<std::uint8_t> bytes;
    // The last piece may be a single digit: "a1b" gives 0xA1 and 0x0B.
    for (std::size_t i = 0; i < text.size(); i += 2)
        bytes.push_back(static_cast<std::uint8_t>(std::strtol(text.substr(i, 2).c_str(), nullptr, 16)));
    return bytes;
}

}  // namespace NmSocket
