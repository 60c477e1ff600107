// A temporary certificate authority whose keys exist only in the test process.
//
//     const std::string server = NmTesting::TrustedAuthority().Issue({.names = {"localhost"}});
//
// An issued certificate is a PEM string that includes its private key. Failures: std::runtime_error.
#pragma once

#include <openssl/evp.h>
#include <openssl/pem.h>
#include <openssl/x509v3.h>

#include <cstdlib>
#include <memory>
#include <stdexcept>
#include <string>
#include <vector>

#include "Testing/TemporaryFolder.h"

namespace NmTesting {

// Callers use designated initializers, which must follow the order of declaration, so reordering
// these fields breaks them.
struct SmCertificateWish {
    std::string commonName = "test";
    std::vector<std::string> names = {};  // The alternative DNS names.
    int daysLeft = 1;                     // A negative value gives an expired certificate.
    // Extended key usages as OpenSSL's configuration syntax writes them. An empty string leaves
    // the extension out.
    std::string usage = "serverAuth,clientAuth";
    bool authority = false;
};

// Signs everything with one key, which stays in memory. Its own certificate is made by the same
// Sign as the issued ones.
class CmTestAuthority {
public:
    CmTestAuthority() : mKey(MakeKey()) {
        mCertificate = Sign({.commonName = "Throw-away authority", .usage = "", .authority = true}, mKey.get());
    }

    // Each call makes a fresh key. The certificate comes first in the text and its unencrypted
    // private key follows.
    std::string Issue(const SmCertificateWish& wish) const {
        const SmKey key = MakeKey();
        return TextOf(Sign(wish, key.get()).get()) + TextOf(key.get());
    }
    // Returns the authority's own certificate, without its key.
    std::string GetPEM() const { return TextOf(mCertificate.get()); }

private:
    // Turns an OpenSSL free function into a stateless deleter type, so the pointers below release
    // their objects without storing a function pointer.
    template <auto Free>
    struct SmFree {
        template <class T>
        void operator()(T* object) const {
            Free(object);
        }
    };
    using SmKey = std::unique_ptr<EVP_PKEY, SmFree<EVP_PKEY_free>>;
    using SmX509 = std::unique_ptr<X509, SmFree<X509_free>>;
    using SmText = std::unique_ptr<BIO, SmFree<BIO_free>>;

    static SmKey MakeKey() { return SmKey(EVP_EC_gen("P-256")); }

    SmX509 Sign(const SmCertificateWish& wish, EVP_PKEY* key) const {
        SmX509 made(X509_new());
        X509_set_version(made.get(), X509_VERSION_3);
        static long serial = 0;
        ASN1_INTEGER_set(X509_get_serialNumber(made.get()), ++serial);
        // Validity starts ten days back, so that daysLeft = -1 gives a period that began properly
        // and ended yesterday.
        X509_gmtime_adj(X509_getm_notBefore(made.get()), -10 * 24 * 3600);
        X509_gmtime_adj(X509_getm_notAfter(made.get()), wish.daysLeft * 24 * 3600);
        X509_NAME_add_entry_by_txt(X509_get_subject_name(made.get()), "CN", MBSTRING_UTF8,
                                   reinterpret_cast<const unsigned char*>(wish.commonName.c_str()), -1, -1, 0);
        // While the constructor runs there is no mCertificate yet, so the first certificate names
        // itself as issuer. Later ones name the authority.
        const X509* issuer = mCertificate ? mCertificate.get() : made.get();
        X509_set_issuer_name(made.get(), X509_get_subject_name(issuer));
        X509_set_pubkey(made.get(), key);

        std::string names;
        // Two names "a" and "b" become "DNS:a,DNS:b". Without names the text stays empty and
        // AddExtension skips it.
        for (const std::string& each : wish.names) names += (names.empty() ? "DNS:" : ",DNS:") + each;
        AddExtension(made.get(), NID_basic_constraints, wish.authority ? "critical,CA:TRUE" : "CA:FALSE");
        AddExtension(made.get(), NID_ext_key_usage, wish.usage);
        AddExtension(made.get(), NID_subject_alt_name, names);
        // The signature covers all the fields above, so it must come last. It uses the authority's
        // key, while the certificate holds the public part of the key passed in.
        if (X509_sign(made.get(), mKey.get(), EVP_sha256()) == 0) throw std::runtime_error("no certificate");
        return made;
    }

    static void AddExtension(X509* certificate, int kind, const std::string& value) {
        if (value.empty()) return;
        X509_EXTENSION* const made = X509V3_EXT_conf_nid(nullptr, nullptr, kind, value.c_str());
        if (made == nullptr) throw std::runtime_error("no certificate extension " + value);
        // X509_add_ext stores a copy, so the extension made here still has to be freed.
        X509_add_ext(certificate, made, -1);
        X509_EXTENSION_free(made);
    }

    static std::string Take(const SmText& text) {
        char* data = nullptr;
        const long length = BIO_get_mem_data(text.get(), &data);
        // The data belongs to the BIO and has no terminating zero, hence the copy by length before
        // the BIO goes away.
        return {data, static_cast<std::size_t>(length)};
    }
    static std::string TextOf(X509* certificate) {
        const SmText text(BIO_new(BIO_s_mem()));
        PEM_write_bio_X509(text.get(), certificate);
        return Take(text);
    }
    static std::string TextOf(EVP_PKEY* key) {
        const SmText text(BIO_new(BIO_s_mem()));
        PEM_write_bio_PrivateKey(text.get(), key, nullptr, nullptr, 0, nullptr, nullptr);
        return Take(text);
    }

    SmKey mKey;
    SmX509 mCertificate;
};

// Returns the only authority that this process trusts. Call it before the process makes its first TLS connection.
inline const CmTestAuthority& TrustedAuthority() {
    static const CmTestAuthority authority;
    static const CmTemporaryFolder folder;
    // Runs once, on the first call. OpenSSL looks at SSL_CERT_FILE when it loads its default trust
    // store, so a store loaded earlier would not contain this authority. The static folder keeps
    // the file in place until the process exits.
    [[maybe_unused]] static const int done = [] {
        WriteText(folder / "authority.pem", authority.GetPEM());
        return setenv("SSL_CERT_FILE", (folder / "authority.pem").c_str(), 1);
    }();
    return authority;
}

}  // namespace NmTesting
