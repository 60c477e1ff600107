#include "Primitives/Socket/WinSSLContext.h"

#include <openssl/bio.h>
#include <sys/socket.h>

#include <cerrno>
#include <new>

#include "Primitives/Socket/WinSSL.h"

namespace NmSocket {

// So much is never left to send while the session reads, unless the peer makes it answer and takes no answers.
static constexpr std::size_t MostReplies = 128 * 1024;

// Called by the TLS library out of calls that hold the owner's section.
struct SmSessionHooks {
    // Takes what has arrived and never waits.
    static int Read(BIO* bio, char* buffer, int size) NM_NO_LOCK_CHECK {
        CmWinSSLBase& owner = *static_cast<CmWinSSLBase*>(BIO_get_data(bio));
        BIO_clear_retry_flags(bio);
        if (owner.mOutput.GetLength() > MostReplies) {
            owner.mReceiveError = EPROTO;
            return -1;
        }
        for (;;) {
            const auto count = recv(owner.mSocket, buffer, static_cast<std::size_t>(size), MSG_DONTWAIT);
            if (count >= 0) {
                owner.mPeerClosed = count == 0;
                return static_cast<int>(count);
            }
            if (errno == EINTR) continue;
            if (errno == EAGAIN)
                BIO_set_retry_read(bio);
            else
                owner.mReceiveError = errno;
            return -1;
        }
    }

    // Takes everything, so that a record never stays half written inside the session.
    static int Write(BIO* bio, const char* data, int size) NM_NO_LOCK_CHECK {
        try {
            static_cast<CmWinSSLBase*>(BIO_get_data(bio))->mOutput.Append(data, static_cast<std::size_t>(size));
            return size;
        } catch (const std::bad_alloc&) {  // it must not pass through the library's C code
            return -1;
        }
    }

    static long Control(BIO*, int command, long, void*) { return command == BIO_CTRL_FLUSH ? 1 : 0; }

    static int CheckPeer(X509_STORE_CTX* chain, void*) {
        const auto* session =
            static_cast<SSL*>(X509_STORE_CTX_get_ex_data(chain, SSL_get_ex_data_X509_STORE_CTX_idx()));
        try {
            return static_cast<CmWinSSLBase*>(SSL_get_app_data(session))->AcceptPeer(chain) ? 1 : 0;
        } catch (...) {  // as above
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

SSL_CTX* NewSessionContext(const SSL_METHOD* method) {
    SSL_CTX* const context = SSL_CTX_new(method);
    if (context == nullptr) return nullptr;
    SSL_CTX_set_min_proto_version(context, TLS1_2_VERSION);
    SSL_CTX_set_options(context, SSL_OP_NO_RENEGOTIATION);
    SSL_CTX_set_mode(context, SSL_MODE_RELEASE_BUFFERS);
    // Or a peer that sends everything but data could hold the session within one call.
    SSL_CTX_clear_mode(context, SSL_MODE_AUTO_RETRY);
    // Several records come with one call of the system.
    SSL_CTX_set_read_ahead(context, 1);
    SSL_CTX_set_default_read_buffer_len(context, 64 * 1024);
    SSL_CTX_set_session_cache_mode(context, SSL_SESS_CACHE_OFF);
    SSL_CTX_set_default_verify_paths(context);
    SSL_CTX_set_cert_verify_callback(context, SmSessionHooks::CheckPeer, nullptr);
    return context;
}

SSL* NewSession(SSL_CTX* context, CmWinSSLBase& owner) {
    SSL* const session = SSL_new(context);
    BIO* const bio = BIO_new(SmSessionHooks::Method());
    if (session == nullptr || bio == nullptr) {
        SSL_free(session);
        BIO_free(bio);
        return nullptr;
    }
    BIO_set_data(bio, &owner);
    BIO_set_init(bio, 1);
    SSL_set_bio(session, bio, bio);
    SSL_set_app_data(session, &owner);
    return session;
}

}  // namespace NmSocket
