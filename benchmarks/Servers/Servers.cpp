// Compares our servers and datagram sockets with direct calls of the system and of the TLS library. Both sides have the
// same clients.
#include <netinet/udp.h>
#include <openssl/ssl.h>

#include <string>
#include <thread>
#include <vector>

#include "Primitives/Socket/DatagramSocket.h"
#include "Primitives/Socket/ServerPeersForTests.h"
#include "Primitives/Socket/ThreadSocketServer.h"
#include "benchmarks/Compare.h"

using namespace NmSocket;
using NmMeasure::Compare;
using NmTesting::CmDescriptor;
using NmTesting::CmListener;
using NmTesting::ConnectTo;

namespace {

constexpr std::size_t Request = 100, Answer = 1000;

// Reads that many bytes. Returns false if the peer closes the connection first.
template <class Read>
bool Take(std::size_t count, Read&& read) {
    // The data is thrown away and only counted. Each read may fill the whole buffer, so more than
    // count bytes can be taken, and the surplus is dropped.
    char buffer[Answer];
    for (std::size_t done = 0; done < count;) {
        const ssize_t got = read(buffer, sizeof buffer);
        // Zero means that the peer has closed the connection, and a negative value is an error.
        // Both end the reading.
        if (got <= 0) return false;
        done += static_cast<std::size_t>(got);
    }
    return true;
}

class CmOneAnswer : public CmThreadSocketConnection {
public:
    CmOneAnswer() : CmThreadSocketConnection(4096, 4096) { SetWaitForRead(true); }
    // Copies mReceived too. It is 0 in the prototype, which never reads, so each connection starts
    // counting from 0.
    std::unique_ptr<CmThreadSocketConnection> Clone() override { return std::make_unique<CmOneAnswer>(*this); }

private:
    void ReadyForRead() override {
        char buffer[Answer] = {};
        mReceived += Read(buffer, sizeof buffer);
        // A request can arrive in parts. After 60 bytes this returns and waits for another call,
        // and the next 40 bytes complete the 100 and bring the answer.
        if (mReceived < Request) return;
        Write(buffer, Answer);
        // Flushing comes before stopping, so that the answer is on its way before the connection
        // ends. The client waits for that end.
        Flush();
        Stop();
    }

    std::size_t mReceived = 0;
};

// Starts a detached thread for each connection.
class CmPlainServer {
public:
    // Stopping the listener makes the blocked Accept throw, which ends Run. Joining first would
    // wait forever.
    ~CmPlainServer() {
        mListener.Stop();
        mThread.join();
    }
    std::uint16_t GetPort() const { return mListener.GetPort(); }

private:
    void Run() try {
        // Each thread owns its descriptor and closes it when Serve returns. It uses nothing of
        // this object, so it may outlive the server.
        for (;;) std::thread(Serve, mListener.Accept()).detach();
    } catch (const std::system_error&) {  // The listener was stopped.
    }
    static void Serve(CmDescriptor peer) {
        const char answer[Answer] = {};
        if (Take(Request, [&](char* buffer, std::size_t size) { return recv(peer.Get(), buffer, size, 0); }))
            send(peer.Get(), answer, sizeof answer, MSG_NOSIGNAL);
    }

    CmListener mListener{1000};
    // Has to stay below mListener. Members are initialized in the order of declaration, and the
    // thread uses the listener as soon as it starts.
    std::thread mThread{[this] { Run(); }};
};

// One Load makes 4 * 16 = 64 connections, which is the count that MeasureServing passes on.
constexpr int Clients = 4, RequestsPerClient = 16;

// Each connection sends one request and waits until the server has closed it.
void Load(std::uint16_t port) {
    std::vector<std::thread> clients;
    for (int i = 0; i < Clients; ++i)
        clients.emplace_back([port] {
            const char request[Request] = {};
            for (int j = 0; j < RequestsPerClient; ++j) {
                const CmDescriptor server = ConnectTo(port);
                send(server.Get(), request, sizeof request, MSG_NOSIGNAL);
                // Asks for one byte more than will come. After 1,000 bytes Take reads again, and
                // it returns only when the server closes. This puts the closing into the measured
                // time.
                Take(Answer + 1, [&](char* buffer, std::size_t size) { return recv(server.Get(), buffer, size, 0); });
            }
        });
    for (std::thread& each : clients) each.join();
}

void MeasureServing() {
    CmOneAnswer prototype;
    CmThreadSocketServer server;
    // Port 0 lets the system choose a free port, which Start returns.
    const std::uint16_t port = server.Start(0, prototype, AF_INET, "", false);
    const CmPlainServer plain;
    Compare(
        "accept, serve one request, close", Clients * RequestsPerClient, [&] { Load(port); }, "a thread a connection",
        [&] { Load(plain.GetPort()); });
}

// Used for the client of both servers, so both handshakes are limited to TLS 1.2. No session is
// kept for reuse, so each handshake is a full one.
SSL_CTX* MakeContext(const SSL_METHOD* method) {
    SSL_CTX* const context = SSL_CTX_new(method);
    SSL_CTX_set_max_proto_version(context, TLS1_2_VERSION);
    SSL_CTX_set_session_cache_mode(context, SSL_SESS_CACHE_OFF);
    return context;
}

// Makes one TLS handshake as a client, and closes the connection.
void ShakeHands(std::uint16_t port) {
    // Created in the first call and then kept, so that later handshakes do not pay for it.
    static SSL_CTX* const context = MakeContext(TLS_client_method());
    const CmDescriptor server = ConnectTo(port);
    SSL* const session = SSL_new(context);
    SSL_set_fd(session, server.Get());
    SSL_connect(session);
    // Frees only the session. The socket is closed by its descriptor, which is declared earlier
    // and so destroyed later.
    SSL_free(session);
}

void MeasureHandshakes() {
    CmStreamSocketServer server;
    const std::uint16_t port = server.Open(0, AF_INET, StoredThumbprint(), false);
    std::thread serving([&] {
        // The initial value only lets the loop begin. Each connection is released as soon as
        // Listen returns it, and any activity other than a new connection ends the loop.
        for (auto activity = CmStreamSocketServer::NewConnection; activity == CmStreamSocketServer::NewConnection;)
            server.ReleaseConnection(server.Listen(NmTimeStamp::CmTimeSpan::FromMinutes(1), activity));
    });
    const CmListener listener;
    std::thread plain([&] {
        SSL_CTX* const context = MakeContext(TLS_server_method());
        // One file holds both the certificate and the private key, so its path is given to both
        // calls below.
        const std::string certificate = CertificateFolder() / "localhost.pem";
        SSL_CTX_use_certificate_file(context, certificate.c_str(), SSL_FILETYPE_PEM);
        SSL_CTX_use_PrivateKey_file(context, certificate.c_str(), SSL_FILETYPE_PEM);
        try {
            for (;;) {
                const CmDescriptor peer = listener.Accept();
                SSL* const session = SSL_new(context);
                SSL_set_fd(session, peer.Get());
                SSL_accept(session);
                SSL_free(session);
            }
        } catch (const std::system_error&) {  // The listener was stopped.
        }
        SSL_CTX_free(context);
    });
    Compare(
        "TLS handshake with the listener", 1, [&] { ShakeHands(port); }, "SSL_accept",
        [&] { ShakeHands(listener.GetPort()); });
    // Each thread has to be woken before it is joined, because it would otherwise stay blocked
    // waiting for a client.
    server.Cancel();
    serving.join();
    listener.Stop();
    plain.join();
}

void MeasureDatagrams() {
    // Together 56,000 bytes, which fits into the single sendto below. One UDP send over IPv4 can
    // carry at most 65,507 bytes.
    constexpr std::size_t Size = 1400, Count = 40;
    CmDatagramSocket receiver;
    const sockaddr_in to = NmTesting::Loopback(receiver.Open(0));
    std::list<int> descriptors;
    // The peer reads from the receiver's own descriptor, so both sides use the same socket with
    // the same options.
    receiver.GetDescriptors(descriptors);
    const CmDescriptor sender(socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0));
    const int size = Size;
    // Makes the system cut each send into datagrams of 1,400 bytes, so one call yields 40 of them.
    setsockopt(sender.Get(), IPPROTO_UDP, UDP_SEGMENT, &size, sizeof size);
    // Sends all datagrams with one call, because only receiving them is measured.
    const auto send = [&, data = std::vector<char>(Size * Count)] {
        sendto(sender.Get(), data.data(), data.size(), 0, reinterpret_cast<const sockaddr*>(&to), sizeof to);
    };
    CmDatagram datagram(65535);
    sockaddr_storage from;
    std::vector<char> buffer(65535);
    Compare(
        "UDP receive, 1,400 bytes", Count,
        [&] {
            send();
            // Takes out as many datagrams as were sent. Any left behind would be read by the next
            // run, which may be the other side's, as both share the socket.
            for (std::size_t i = 0; i < Count; ++i) receiver.ReceiveDatagram(datagram, from);
        },
        "recvfrom",
        [&] {
            send();
            for (std::size_t i = 0; i < Count; ++i) {
                // Set anew for each call, because recvfrom overwrites it with the length of the
                // address.
                socklen_t length = sizeof from;
                recvfrom(descriptors.front(), buffer.data(), buffer.size(), 0, reinterpret_cast<sockaddr*>(&from),
                         &length);
            }
        });
}

}  // namespace

int main() {
    MeasureServing();
    MeasureHandshakes();
    MeasureDatagrams();
}
