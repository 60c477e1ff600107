// Compares our connections with direct calls of the system and of the TLS library. Each side has its own class at both
// ends, and exchanges the same data.
#include <openssl/ssl.h>

#include <thread>
#include <vector>

#include "Primitives/Socket/SocketClient.h"
#include "Testing/Network.h"
#include "Testing/TestAuthority.h"
#include "benchmarks/Compare.h"

using namespace NmSocket;
using NmMeasure::Compare;
using NmTesting::CmDescriptor;
using NmTesting::CmListener;
using NmTimeStamp::CmTimeSpan;

namespace {

// Times echoes, bulk transfers and TLS handshakes between two ends that live in this process.
// CmLink accepts its far end on a thread of its own and connects the near end from the
// constructing thread; the closures of Echo and Bulk then drive the near end. The far end answers
// after it has counted the agreed number of request bytes, so a link's sizes must match what its
// closure sends and awaits. A Read that returns 0 means the end of the connection and stops the
// far loop. CmHandshakes builds a new connection for every call instead.
constexpr std::size_t Message = 64, Block = 64 * 1024, BlocksPerCall = 64;

const NmTesting::CmTestAuthority& authority = NmTesting::TrustedAuthority();
// Both server classes present this certificate, and it names localhost because both clients check
// for that name while they connect through the loopback address.
const SmCertificatePtr certificate = CmCertificate::FromPEM(authority.Issue({.names = {"localhost"}}));

// One end of a link. The peer's class below has the same methods.
class CmOurs {
public:
    CmOurs(const CmListener& listener, bool secure) : mConnection(listener.Accept().Release(), {}) {
        mConnection.SetTCPNoDelay(true);
        if (secure) mConnection.InitializeSSLServerSideConnection(certificate, "", true, true, 0);
    }
    CmOurs(std::uint16_t port, bool secure) {
        if (secure) mClient.EnableWinSSL(true, true, "localhost");
        mConnection = *mClient.Connect(port, "127.0.0.1", CmTimeSpan::FromSeconds(10));
        mConnection.SetTCPNoDelay(true);
        mConnection.SetLingerValue(false, CmTimeSpan());
    }
    ~CmOurs() { mConnection.Close(); }
    // An error becomes 0, the same result as a closed connection, so Take handles both classes
    // alike.
    std::size_t Read(char* buffer, std::size_t count) try {
        return mConnection.Read(buffer, count);
    } catch (const CmSocketError&) {
        return 0;
    }
    void Write(const char* data, std::size_t count) { mConnection.Write(data, count); }

private:
    CmStreamSocketClient mClient;
    CmStreamSocketConnection mConnection;
};

SSL_CTX* MakeContext(bool server) {
    SSL_CTX* const context = SSL_CTX_new(server ? TLS_server_method() : TLS_client_method());
    SSL_CTX_set_default_verify_paths(context);
    // The server keeps no sessions to resume, and the clients offer none, so CmHandshakes measures
    // full handshakes.
    SSL_CTX_set_session_cache_mode(context, SSL_SESS_CACHE_OFF);
    if (server) {
        SSL_CTX_set_max_proto_version(context, TLS1_2_VERSION);
        SSL_CTX_use_certificate(context, certificate->GetX509());
        SSL_CTX_use_PrivateKey(context, certificate->GetKey());
    } else {
        SSL_CTX_set_verify(context, SSL_VERIFY_PEER, nullptr);
    }
    return context;
}

// A null mSession means plain TCP; Read, Write and the destructor choose their path by it.
class CmPlain {
public:
    CmPlain(const CmListener& listener, bool secure) : mSocket(listener.Accept()) {
        // Made once, at the first construction and even for a plain link, so later handshakes do
        // not pay for loading the trust store.
        static SSL_CTX* const context = MakeContext(true);
        Attach(secure ? context : nullptr, SSL_accept);
    }
    CmPlain(std::uint16_t port, bool secure) : mSocket(NmTesting::ConnectTo(port)) {
        static SSL_CTX* const context = MakeContext(false);
        Attach(secure ? context : nullptr, SSL_connect);
    }
    ~CmPlain() {
        // This sends the closing alert while mSocket is still open, as members are destroyed after
        // this body. It does not wait for the peer's alert.
        if (mSession != nullptr) SSL_shutdown(mSession);
        SSL_free(mSession);
    }
    std::size_t Read(char* buffer, std::size_t count) {
        if (mSession != nullptr) return Count(SSL_read(mSession, buffer, static_cast<int>(count)));
        pollfd wanted{mSocket.Get(), POLLIN, 0};
        poll(&wanted, 1, -1);
        return Count(recv(mSocket.Get(), buffer, count, 0));
    }
    void Write(const char* data, std::size_t count) {
        if (mSession != nullptr)
            SSL_write(mSession, data, static_cast<int>(count));
        else
            send(mSocket.Get(), data, count, MSG_NOSIGNAL);
    }

private:
    // Without this, a result of -1 would turn into a huge count, and the subtraction in Take would
    // wrap around.
    static std::size_t Count(ssize_t result) { return result > 0 ? static_cast<std::size_t>(result) : 0; }
    void Attach(SSL_CTX* context, int (*shakeHands)(SSL*)) {
        const int on = 1;
        // Without this option, the system may hold back small messages such as the 64 bytes of an
        // echo.
        setsockopt(mSocket.Get(), IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
        if (context == nullptr) return;
        mSession = SSL_new(context);
        SSL_set_fd(mSession, mSocket.Get());
        // The name must be set before the handshake, during which the client compares it with the
        // certificate.
        SSL_set1_host(mSession, "localhost");
        shakeHands(mSession);
    }

    CmDescriptor mSocket;
    SSL* mSession = nullptr;
};

// Reads that many bytes. Returns false if the peer has closed the connection.
template <class End>
bool Take(End& from, std::vector<char>& buffer, std::size_t total) {
    // A read may return less than asked for, so the rest is asked for again. The limit of `total`
    // keeps the bytes of the next request out of this one.
    for (std::size_t count; total > 0; total -= count)
        if ((count = from.Read(buffer.data(), std::min(buffer.size(), total))) == 0) return false;
    return true;
}

// A link whose other end answers every `request` bytes with `answer` bytes.
template <class End>
class CmLink {
public:
    CmLink(bool secure, std::size_t request, std::size_t answer)
        : mFar([this, secure, request, answer] {
              End end(mListener, secure);
              // The answer is sent from this buffer as well, so `answer` must not exceed Block.
              std::vector<char> buffer(Block);
              while (Take(end, buffer, request)) end.Write(buffer.data(), answer);
          }),
          mNear(std::make_unique<End>(mListener.GetPort(), secure)) {}
    ~CmLink() {
        // Closing the near end makes the far Take return false. Joining first would wait forever.
        mNear.reset();
        mFar.join();
    }
    End& operator*() { return *mNear; }

private:
    // The order of the members matters: the thread needs the listener, and a TLS near end cannot
    // finish its constructor until the thread shakes hands.
    CmListener mListener;
    std::thread mFar;
    std::unique_ptr<End> mNear;
};

template <class End>
auto Echo(CmLink<End>& link) {
    return [&link, buffer = std::vector<char>(Message)]() mutable {
        (*link).Write(buffer.data(), Message);
        Take(*link, buffer, Message);
    };
}

template <class End>
auto Bulk(CmLink<End>& link) {
    return [&link, buffer = std::vector<char>(Block)]() mutable {
        // The 64 writes make 4 MiB, exactly the request size of the bulk links. The one-byte
        // answer comes after the far end has read them, so the time covers their delivery.
        for (std::size_t i = 0; i < BlocksPerCall; ++i) (*link).Write(buffer.data(), Block);
        Take(*link, buffer, 1);
    };
}

// Each call connects, requests one byte and closes the connection.
template <class End>
class CmHandshakes {
public:
    ~CmHandshakes() {
        mListener.Stop();
        mServer.join();
    }
    void Run() {
        std::vector<char> buffer(1);
        End end(mListener.GetPort(), true);
        end.Write(buffer.data(), 1);
        // The answer shows that the server has finished its handshake too; `end` then closes
        // within the measured call.
        Take(end, buffer, 1);
    }

private:
    void Serve() try {
        for (std::vector<char> buffer(1);;) {
            End end(mListener, true);
            if (Take(end, buffer, 1)) end.Write(buffer.data(), 1);
        }
    } catch (const std::system_error&) {  // The listener was stopped.
    }

    CmListener mListener;
    std::thread mServer{[this] { Serve(); }};
};

}  // namespace

int main() {
    for (const bool secure : {false, true}) {
        const char* const peer = secure ? "SSL_read, SSL_write" : "poll, recv, send";
        CmLink<CmOurs> ours(secure, Message, Message);
        CmLink<CmPlain> plain(secure, Message, Message);
        Compare(secure ? "TLS echo of 64 bytes" : "TCP echo of 64 bytes", 1, Echo(ours), peer, Echo(plain));
        CmLink<CmOurs> oursBulk(secure, Block * BlocksPerCall, 1);
        CmLink<CmPlain> plainBulk(secure, Block * BlocksPerCall, 1);
        Compare(secure ? "TLS bulk, a write of 64 KiB" : "TCP bulk, a write of 64 KiB", BlocksPerCall, Bulk(oursBulk),
                peer, Bulk(plainBulk));
    }
    CmHandshakes<CmOurs> ours;
    CmHandshakes<CmPlain> plain;
    Compare(
        "TLS connect, handshake and close", 1, [&] { ours.Run(); }, "SSL_connect, SSL_accept", [&] { plain.Run(); });
}
