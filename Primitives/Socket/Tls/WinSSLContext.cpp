#include "Primitives/Socket/Tls/WinSSLContext.h"

#include <openssl/bio.h>
#include <sys/socket.h>

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <filesystem>
#include <new>
#include <system_error>
#include <utility>

#include "Primitives/Lock/CriticalSection.h"
#include "Primitives/Socket/Tls/WinSSL.h"

namespace NmSocket {

// The limit for pending replies. It is only reached if a peer keeps requesting replies without reading them.
static constexpr std::size_t MostReplies = 128 * 1024;

// Callbacks of the TLS library. The owner's mSection is locked during all calls that lead to them.
struct SmSessionHooks {
    // Reads the available data, at most as much as the current step allows. Never waits.
    static int Read(BIO* bio, char* buffer, int size) NM_NO_LOCK_CHECK {
        CmWinSSLBase& owner = *static_cast<CmWinSSLBase*>(BIO_get_data(bio));
        BIO_clear_retry_flags(bio);
        if (owner.mOutput.GetLength() > MostReplies) {
            owner.mReceiveError = EPROTO;
            return -1;
        }
        const std::size_t most = std::min(static_cast<std::size_t>(size), std::exchange(owner.mReceiveLimit, 0));
        const auto count = most > 0 ? recv(owner.mSocket, buffer, most, MSG_DONTWAIT) : -1;
        if (count >= 0)
            owner.mPeerClosed = count == 0;
        else if (most == 0 || errno == EAGAIN || errno == EINTR)
            BIO_set_retry_read(bio);
        else
            owner.mReceiveError = errno;
        return static_cast<int>(count);
    }

    // Accepts everything, so that no partly written record stays in the session.
    static int Write(BIO* bio, const char* data, int size) NM_NO_LOCK_CHECK {
        try {
            static_cast<CmWinSSLBase*>(BIO_get_data(bio))->mOutput.Append(data, static_cast<std::size_t>(size));
            return size;
        } catch (const std::bad_alloc&) {  // Exceptions must not pass through C code.
            return -1;
        }
    }

    static long Control(BIO*, int command, long, void*) { return command == BIO_CTRL_FLUSH ? 1 : 0; }

    static int CheckPeer(X509_STORE_CTX* chain, void*) {
        const auto* session =
            static_cast<SSL*>(X509_STORE_CTX_get_ex_data(chain, SSL_get_ex_data_X509_STORE_CTX_idx()));
        try {
            return static_cast<CmWinSSLBase*>(SSL_get_app_data(session))->AcceptPeer(chain) ? 1 : 0;
        } catch (...) {  // As above.
            return 0;
        }
    }

    static const BIO_METHOD* Method() {
        static const BIO_METHOD* const method = [] {
            BIO_METHOD* made = BIO_meth_new(BIO_get_new_index() | BIO_TYPE_SOURCE_SINK, "shared socket");
            BIO_meth_set_read(made, Read);
            BIO_meth_set_write(made, Write);
            BIO_meth_set_ctrl(made, Control);
            return made;
        }();
        return method;
    }
};

namespace {

// The system's trusted certificates. All sessions share them, because loading them takes longer than a handshake. They
// are loaded again after the files have changed.
class CmSystemAuthorities {
public:
    void GiveTo(SSL* session) {
        const NmThread::CmScopedCriticalSectionLock lock(mSection);
        const SmChanges changes{GetLastChange(X509_get_default_cert_file_env(), X509_get_default_cert_file()),
                                GetLastChange(X509_get_default_cert_dir_env(), X509_get_default_cert_dir())};
        if (mStore == nullptr || changes != mRead) {
            X509_STORE_free(mStore);  // Existing sessions hold their own reference.
            mStore = X509_STORE_new();
            // If the file could not be read, for example because no descriptor was free, the next session tries again.
            const bool read =
                mStore != nullptr && X509_STORE_set_default_paths(mStore) == 1 &&
                (changes.file == SmTime::min() || sk_X509_OBJECT_num(X509_STORE_get0_objects(mStore)) > 0);
            mRead = read ? changes : SmChanges();
        }
        SSL_set1_verify_cert_store(session, mStore);
    }

private:
    using SmTime = std::filesystem::file_time_type;
    struct SmChanges {
        SmTime file, folder;
        bool operator==(const SmChanges&) const = default;
    };

    // Returns SmTime::min() if the file does not exist.
    static SmTime GetLastChange(const char* variable, const char* usualPath) {
        const char* const path = secure_getenv(variable);
        std::error_code ignored;
        return std::filesystem::last_write_time(path != nullptr ? path : usualPath, ignored);
    }

    NmThread::CmCriticalSection mSection{"TLS authorities"};
    X509_STORE* mStore NM_GUARDED_BY(mSection) = nullptr;
    SmChanges mRead NM_GUARDED_BY(mSection);
};

}  // namespace

SSL_CTX* NewSessionContext(const SSL_METHOD* method) {
    SSL_CTX* const context = SSL_CTX_new(method);
    if (context == nullptr) return nullptr;
    SSL_CTX_set_min_proto_version(context, TLS1_2_VERSION);
    SSL_CTX_set_options(context, SSL_OP_NO_RENEGOTIATION);
    SSL_CTX_set_mode(context, SSL_MODE_RELEASE_BUFFERS);
    // Read several records with one system call.
    SSL_CTX_set_read_ahead(context, 1);
    SSL_CTX_set_default_read_buffer_len(context, 64 * 1024);
    SSL_CTX_set_session_cache_mode(context, SSL_SESS_CACHE_OFF);
    SSL_CTX_set_cert_verify_callback(context, SmSessionHooks::CheckPeer, nullptr);
    return context;
}

SSL* NewSession(SSL_CTX* context, CmWinSSLBase& owner) {
    SSL* const session = SSL_new(context);
    BIO* const bio = BIO_new(SmSessionHooks::Method());
    if (session == nullptr || bio == nullptr || SSL_set_app_data(session, &owner) != 1) {
        SSL_free(session);
        BIO_free(bio);
        return nullptr;
    }
    BIO_set_data(bio, &owner);
    BIO_set_init(bio, 1);
    SSL_set_bio(session, bio, bio);
    return session;
}

void TrustSystemAuthorities(SSL* session) {
    // Never freed.
    static CmSystemAuthorities& authorities = *new CmSystemAuthorities;
    authorities.GiveTo(session);
}

}  // namespace NmSocket
