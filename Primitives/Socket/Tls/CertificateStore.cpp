/*
 * Loads the PEM files in the store's folders and finds certificates among them by their digest.
 * EnumerateStoreCertificates walks the folders from GetFolders in order, loads each file with
 * ReadCertificate and passes the usable ones to a predicate that can end the walk. FindCertificate
 * supplies such a predicate, which compares digests. Nothing is cached, so every search reads the
 * files anew and sees changes made since the last.
 */
#include "Primitives/Socket/Tls/CertificateStore.h"

#include <openssl/evp.h>
#include <openssl/x509.h>

#include <algorithm>
#include <cctype>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iterator>

#include "Primitives/Socket/Tls/OpenSSLUse.h"
#include "Primitives/Thread/DebugLine.h"

namespace fs = std::filesystem;

namespace NmSocket {
namespace {

std::vector<fs::path> GetFolders() {
    // In a process with raised privileges, such as a set-user-ID program, secure_getenv returns
    // null for all three variables, which leaves only the folder under /etc.
    if (const char* only = secure_getenv("OSTRAKIT_CERTIFICATES")) return {only};
    std::vector<fs::path> folders;
    const char* const settings = secure_getenv("XDG_CONFIG_HOME");
    const char* const home = secure_getenv("HOME");
    // An empty XDG_CONFIG_HOME counts as unset, so HOME is tried instead.
    if (settings != nullptr && *settings != '\0')
        folders.push_back(fs::path(settings) / "ostrakit/certificates");
    else if (home != nullptr)
        folders.push_back(fs::path(home) / ".config/ostrakit/certificates");
    folders.push_back("/etc/ostrakit/certificates");
    return folders;
}

SmCertificatePtr ReadCertificate(const fs::path& path) {
    std::error_code ignored;
    // Follows symbolic links. With the error code it does not throw, and a missing file is simply
    // not a regular one.
    const fs::file_status status = fs::status(path, ignored);
    if (!fs::is_regular_file(status)) return nullptr;
    // One bit for others is enough: mode 0640 passes, 0644 does not.
    if ((status.permissions() & fs::perms::others_all) != fs::perms::none) {
        NmThread::WriteDebugLine("Certificate passed over, every user may open it: " + path.string());
        return nullptr;
    }
    std::ifstream file(path, std::ios::binary);
    // A file that cannot be opened gives an empty text, for which FromPEM returns null.
    const auto certificate =
        CmCertificate::FromPEM({std::istreambuf_iterator<char>(file), std::istreambuf_iterator<char>()});
    if (certificate == nullptr)
        NmThread::WriteDebugLine("Certificate passed over, damaged, too weak or without its key: " + path.string());
    return certificate;
}

bool GetDigest(const CmCertificate& certificate, const EVP_MD* (*hash)(), std::vector<std::uint8_t>& bytes) {
    const CmOpenSSLUse use;
    if (!use) return false;
    // Makes room for the longest digest first, then cuts the vector to the real length, 20 bytes
    // for SHA-1 and 32 for SHA-256, or empties it on failure.
    unsigned length = EVP_MAX_MD_SIZE;
    bytes.resize(length);
    const bool done = X509_digest(certificate.GetX509(), hash(), bytes.data(), &length) == 1;
    bytes.resize(done ? length : 0);
    return done;
}

}  // namespace

bool EnumerateStoreCertificates(const std::function<bool(const SmCertificatePtr&)>& predicate) {
    bool any = false;
    for (const fs::path& folder : GetFolders()) {
        std::error_code error;
        std::vector<fs::path> files;
        // A folder that is missing or unreadable sets the error instead of throwing, and then does
        // not count as existing.
        for (fs::directory_iterator each(folder, error), end; !error && each != end; each.increment(error))
            files.push_back(each->path());
        any = any || !error;
        // Directories list their files in no fixed order. Sorting makes the first match the same
        // each time.
        std::sort(files.begin(), files.end());
        for (const fs::path& file : files) {
            const SmCertificatePtr certificate = ReadCertificate(file);
            if (certificate != nullptr && !predicate(certificate)) return true;
        }
    }
    return any;
}

SmCertificatePtr FindCertificate(const std::string& thumbprint) {
    // Without a '=', find returns npos, and adding 1 wraps to 0, which keeps the whole text. The
    // name must go before the filter below, because the "a1" in "sha1" would pass as digits.
    std::string digits = thumbprint.substr(thumbprint.find('=') + 1);
    std::erase_if(digits, [](unsigned char c) { return std::isxdigit(c) == 0; });
    const std::vector<std::uint8_t> wanted = HexTextToBytes(digits);
    SmCertificatePtr found;
    EnumerateStoreCertificates([&](const SmCertificatePtr& each) {
        // The length settles which hash can match, so the caller need not name it. Empty input
        // matches nothing, because a finished digest has bytes.
        for (const auto hash : {EVP_sha1, EVP_sha256})
            if (std::vector<std::uint8_t> own; GetDigest(*each, hash, own) && own == wanted) found = each;
        // Ends the walk at the first match, so the user's folder wins over the machine's.
        return found == nullptr;
    });
    if (found != nullptr)
        NmThread::WriteDebugDetail("Cert Found : " + thumbprint);
    else
        NmThread::WriteDebugLine("Cert NOT Found : " + thumbprint);
    return found;
}

bool GetCertificateProperty(const CmCertificate& certificate, SmCertificateProperty property,
                            std::vector<std::uint8_t>& bytes) {
    if (property == SmCertificateProperty::Thumbprint) return GetDigest(certificate, EVP_sha1, bytes);
    const CmOpenSSLUse use;
    if (!use) return false;
    int length = 0;
    // The alias comes from the auxiliary data of a trusted certificate block, which LoadPEM keeps
    // by reading with PEM_read_bio_X509_AUX. A plain certificate has none.
    const unsigned char* const name = X509_alias_get0(certificate.GetX509(), &length);
    if (name == nullptr) return false;
    bytes.assign(name, name + length);
    return true;
}

bool GetCertificateThumbprint(const CmCertificate& certificate, std::vector<std::uint8_t>& bytes) {
    return GetCertificateProperty(certificate, SmCertificateProperty::Thumbprint, bytes);
}

// A certificate without a name gives an empty string, because the failed lookup leaves the vector
// untouched.
std::string GetCertificateFriendlyName(const CmCertificate& certificate) {
    std::vector<std::uint8_t> name;
    GetCertificateProperty(certificate, SmCertificateProperty::FriendlyName, name);
    return {name.begin(), name.end()};
}

}  // namespace NmSocket
