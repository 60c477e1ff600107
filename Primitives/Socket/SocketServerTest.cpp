/*
 * Tests the server with real sockets on the local host, and the certificate store with files that
 * the tests write. A server usually opens port 0 to get a free one, and the test then drives it by
 * calling Listen, as it does nothing between the calls. The system completes TCP connections in
 * the listener's queue, so a plain peer can connect in the same thread before Listen runs. CodesOf
 * lists the codes of a failure from the outermost to the cause, such as Listen and then Tls.
 */
#include "Primitives/Socket/SocketServer.h"

#include <gtest/gtest.h>

#include <cctype>
#include <future>

#include "Primitives/Socket/DatagramSocket.h"
#include "Primitives/Socket/ServerPeersForTests.h"
#include "Testing/Program.h"
#include "Testing/Threads.h"

using namespace NmSocket;
using NmTesting::CmDescriptor;
using NmTesting::ConnectTo;
using NmTimeStamp::CmTimeSpan;

namespace {

// A negative timeout waits without end, so a slow machine cannot make these tests fail early.
constexpr CmTimeSpan NoLimit = CmTimeSpan::FromMilliseconds(-1);
constexpr auto WokenUp = CmStreamSocketServer::WokenUp, TimedOut = CmStreamSocketServer::TimedOut,
               NewConnection = CmStreamSocketServer::NewConnection;

// Drops the connection itself, which the server continues to own, and checks on each call that a
// connection is returned exactly when the activity says so.
CmStreamSocketServer::SmActivity Listen(CmStreamSocketServer& server, CmTimeSpan timeout) {
    CmStreamSocketServer::SmActivity activity;
    const bool connected = server.Listen(timeout, activity) != nullptr;
    EXPECT_EQ(connected, activity == NewConnection);
    return activity;
}

// Needs a thread of its own, because Connect waits for a handshake that proceeds only while the
// test's thread is in Listen. The future holds true if Connect did not fail.
std::future<bool> ConnectOverTLS(std::uint16_t port) {
    return std::async(std::launch::async, [=] {
        CmStreamSocketClient client;
        client.EnableWinSSL(true, true, "localhost");
        // Without a limit, the handshake has five seconds, which is too short for a busy machine.
        return CodesOf([&] { client.Connect(port, "127.0.0.1", CmTimeSpan::FromMinutes(10)); }).empty();
    });
}

}  // namespace

TEST(SocketServer, ListensOnOnePortForAllFamilies) {
    CmStreamSocketServer server;
    const std::uint16_t port = server.Open(0, AF_UNSPEC, "", false);
    CmStreamSocketClient client;
    for (const char* host : {"127.0.0.1", "::1"}) {
        // Without this address the host cannot run the rest, and GTEST_SKIP leaves the test at
        // once.
        if (CmDatagramSocket::SmHost(9, host, AF_UNSPEC, true).address.ss_family == AF_UNSPEC)
            GTEST_SKIP() << "this host has no " << host;
        client.Connect(port, host, NoLimit);
        CmStreamSocketServer::SmActivity activity;
        CmStreamSocketConnection* const connection = server.Listen(NoLimit, activity);
        ASSERT_NE(connection, nullptr);
        EXPECT_EQ(connection->GetRemoteAddress(), host);
    }
    // With one listener per family there is no single descriptor to return.
    EXPECT_EQ(server.GetDescriptor(), InvalidDescriptor);
}

// Checks the client's end and the accepted end. The latter gets its settings from the listening
// socket, so this also covers the inheritance on which the server relies.
TEST(SocketServer, BothEndsCheckWhetherASilentPeerIsStillThere) {
    CmStreamSocketServer server;
    CmStreamSocketClient client;
    CmStreamSocketServer::SmActivity activity;
    CmStreamSocketConnection* const near = client.Connect(server.Open(0, AF_INET, "", false), "127.0.0.1", NoLimit);
    for (const CmStreamSocketConnection* each : {near, server.Listen(NoLimit, activity)}) {
        int isOn = 0, idleSeconds = 0;
        socklen_t size = sizeof isOn;
        getsockopt(each->GetDescriptor(), SOL_SOCKET, SO_KEEPALIVE, &isOn, &size);
        getsockopt(each->GetDescriptor(), IPPROTO_TCP, TCP_KEEPIDLE, &idleSeconds, &size);
        EXPECT_TRUE(isOn);
        EXPECT_LE(idleSeconds, 60);
    }
}

// One server that does not share is enough to refuse the other, whichever of them came first.
TEST(SocketServer, SharesItsPortOnlyWhenAllAgree) {
    CmStreamSocketServer first, second, third;
    const std::uint16_t port = first.Open(0, AF_INET, "", false);
    try {
        second.Open(port, AF_UNSPEC, "", true);
        ADD_FAILURE();
    } catch (const CmSocketError& error) {
        EXPECT_EQ(error.GetErrorCode(), CmSocketError::Open);
        // The second server asked for all families, but the message names the one whose address
        // was refused: the first server holds the port for IPv4 only.
        EXPECT_EQ(error.GetMessage(),
                  "Error opening stream socket server on port " + std::to_string(port) + " of IPv4!");
    }
    EXPECT_EQ(second.GetDescriptor(), InvalidDescriptor);
    // With the unwilling server gone, the two that both set reusePort can open the same port.
    first.Close();
    second.Open(port, AF_INET, "", true);
    third.Open(port, AF_INET, "", true);
}

// A copied descriptor keeps a listening socket alive after close, and SO_REUSEADDR does not help
// against a socket that still listens. So Close must do more than close its own descriptor.
TEST(SocketServer, CanReopenItsPortWhileAnotherProgramStarts) {
    CmStreamSocketServer server;
    const std::uint16_t port = server.Open(0, AF_INET, "", false);
    const CmDescriptor copy(dup(server.GetDescriptor()));  // The other program has such a copy for a moment.
    server.Close();
    EXPECT_EQ(server.Open(port, AF_INET, "", false), port);
}

// Cancels are counted and not merged: two in advance end exactly two calls, and the third call
// times out. Before Open and after Close there is no event to signal, so Cancel fails.
TEST(SocketServer, EachCancelEndsOneListen) {
    CmStreamSocketServer server;
    EXPECT_EQ(CodesOf([&] { server.Cancel(); }), SmCodes{CmSocketError::SignalCancel});
    server.Open(0, AF_UNSPEC, "", false);
    EXPECT_EQ(Listen(server, CmTimeSpan()), TimedOut);
    EXPECT_EQ(Listen(server, CmTimeSpan::FromMilliseconds(20)), TimedOut);
    server.Cancel();
    server.Cancel();
    EXPECT_EQ(Listen(server, NoLimit), WokenUp);
    EXPECT_EQ(Listen(server, NoLimit), WokenUp);
    EXPECT_EQ(Listen(server, CmTimeSpan()), TimedOut);
    NmTesting::CmWaitingThread listening([&] { EXPECT_EQ(Listen(server, NoLimit), WokenUp); });
    // Makes sure that the other thread is already waiting, so that this Cancel ends a running call
    // and not a future one.
    listening.AwaitSleep();
    server.Cancel();
    listening.Join();
    server.Close();
    EXPECT_EQ(CodesOf([&] { server.Cancel(); }), SmCodes{CmSocketError::SignalCancel});
}

TEST(SocketServer, FullServerLeavesPeersWaiting) {
    AllowManyDescriptors();
    CmStreamSocketServer server, other;
    const std::uint16_t port = server.Open(0, AF_INET, "", false);
    std::vector<CmDescriptor> peers;
    CmStreamSocketServer::SmActivity activity;
    CmStreamSocketConnection* last = nullptr;
    // This is the default limit. Each peer is accepted before the next one connects, so the queue
    // stays short and last ends up belonging to the last peer.
    for (int i = 0; i < 512; ++i) {
        peers.push_back(ConnectTo(port));
        last = server.Listen(NoLimit, activity);
    }
    // Being full is no failure as long as nobody is waiting to be accepted.
    EXPECT_EQ(Listen(server, CmTimeSpan()), TimedOut);
    const CmDescriptor waiting = ConnectTo(port);
    EXPECT_EQ(CodesOf([&] { Listen(server, NoLimit); }), (SmCodes{CmSocketError::Listen, CmSocketError::Connect}));
    // The other server does not own this connection and must leave it alone, so the next Listen
    // fails as before.
    other.ReleaseConnection(last);
    EXPECT_EQ(CodesOf([&] { Listen(server, NoLimit); }), (SmCodes{CmSocketError::Listen, CmSocketError::Connect}));
    server.ReleaseConnection(last);
    EXPECT_EQ(ReadToTheEnd(peers.back()), "");
    // The waiting peer never had to connect again: it stayed in the queue through both failures.
    EXPECT_EQ(Listen(server, NoLimit), NewConnection);
}

// Covers both ways of making room. Silent peers can be dropped as handshakes that have not begun,
// whereas those that sent three bytes count as begun once the server has read them, and
// FindFirstOfLargestCrowd must choose.
TEST(SocketServer, PeersThatShakeHandsDelayNobody) {
    AllowManyDescriptors();
    for (const std::string_view words : {"", "\x16\x03\x01"}) {  // The start of a TLS record.
        CmStreamSocketServer server(
            CmTimeSpan::FromMinutes(10));  // The slow peers must not time out on a busy machine.
        const std::uint16_t port = server.Open(0, AF_UNSPEC, StoredThumbprint(), false);
        std::vector<CmDescriptor> peers;  // More than the server can hold.
        // A server holds at most 512 handshakes, so 600 peers force it to drop some before it
        // reaches the honest one.
        for (int i = 0; i < 600; ++i) {
            peers.push_back(ConnectTo(port));
            send(peers.back().Get(), words.data(), words.size(), 0);
        }
        auto honest = ConnectOverTLS(port);
        // This single call must work through all the slow peers, as it returns only when a
        // handshake is done.
        EXPECT_EQ(Listen(server, NoLimit), NewConnection);
        EXPECT_TRUE(honest.get());
    }
}

// Tries three ways to fail: a peer that does not speak TLS, one that says nothing until the 50
// milliseconds are over, and one that is gone before the server looks.
TEST(SocketServer, FailedHandshakesAreReportedAndClosed) {
    CmStreamSocketServer server(CmTimeSpan::FromMilliseconds(50));
    const std::uint16_t port = server.Open(0, AF_UNSPEC, StoredThumbprint(), false);
    {
        const CmDescriptor lying = ConnectTo(port);
        EXPECT_EQ(send(lying.Get(), "GET / HTTP/1.1\r\n\r\n", 18, 0), 18);
        EXPECT_EQ(CodesOf([&] { Listen(server, NoLimit); }), (SmCodes{CmSocketError::Listen, CmSocketError::Tls}));
        // Returns only when the connection has ended. The content is not compared, because a TLS
        // server may send an alert first.
        ReadToTheEnd(lying);
    }
    {
        const CmDescriptor silent = ConnectTo(port);
        EXPECT_EQ(CodesOf([&] { Listen(server, NoLimit); }), (SmCodes{CmSocketError::Listen, CmSocketError::Tls}));
        EXPECT_EQ(ReadToTheEnd(silent), "");
    }
    { const CmDescriptor gone = ConnectTo(port); }
    EXPECT_EQ(CodesOf([&] { Listen(server, NoLimit); }), (SmCodes{CmSocketError::Listen, CmSocketError::Tls}));
}

TEST(SocketServer, CertificateOfAnEarlierOpenIsNotKept) {
    CmStreamSocketServer server;
    // Has the length of a SHA-1 thumbprint in hexadecimal digits, so it is well-formed and merely
    // unknown.
    const std::string unknown(40, '0');
    // The lookup happens outside the part of Open that wraps failures, so the system error arrives
    // directly and not as a CmSocketError.
    EXPECT_THROW(server.Open(0, AF_UNSPEC, unknown, false), NmError::CmSystemError);
    EXPECT_EQ(server.GetDescriptor(), InvalidDescriptor);
    const std::uint16_t port = server.Open(0, AF_INET, StoredThumbprint(), false);
    // An unknown thumbprint must not switch off TLS.
    EXPECT_THROW(server.Open(0, AF_INET, unknown, false), NmError::CmSystemError);
    auto secure = ConnectOverTLS(port);
    EXPECT_EQ(Listen(server, NoLimit), NewConnection);
    EXPECT_TRUE(secure.get());
    // The server is open, so this only removes the certificate. The old port remains in use, and
    // the next peer connects to it without TLS.
    server.Open(0, AF_INET, "", false);
    const CmDescriptor plain = ConnectTo(port);
    EXPECT_EQ(Listen(server, NoLimit), NewConnection);
}

// Each of the other entries lacks something: one can be read by other users, one has no key, one
// is only the second half of a file, and one is a folder with a matching name.
TEST(CertificateStore, HoldsOnlyCertificatesWithASecretKey) {
    const std::string good = authority.Issue({.names = {"one"}}), open = authority.Issue({.names = {"two"}}),
                      noKey = authority.GetPEM();
    StoreCertificate("good.pem", good);
    StoreCertificate("open.pem", open, std::filesystem::perms::owner_read | std::filesystem::perms::others_read);
    StoreCertificate("nokey.pem", noKey);
    StoreCertificate("damaged.pem", good.substr(good.size() / 2));
    std::filesystem::create_directories(CertificateFolder() / "folder.pem");

    // The unusable entries must not keep the search from reaching the good one.
    ASSERT_NE(FindCertificate(ThumbprintOf(good)), nullptr);
    EXPECT_EQ(GetCertificateFriendlyName(*FindCertificate(ThumbprintOf(good))), "");
    EXPECT_EQ(FindCertificate(ThumbprintOf(open)), nullptr);
}

TEST(CertificateStore, FindsACertificateByWhatOpenSSLPrints) {
    StoreCertificate("printed.pem", authority.Issue({.names = {"printed"}}));
    for (const char* hash : {"-sha1", "-sha256"}) {
        NmTesting::CmProgram openssl(
            {"openssl", "x509", "-noout", "-fingerprint", hash, "-in", CertificateFolder() / "printed.pem"});
        // Keeps what follows the equals sign: a line that ends in "Fingerprint=AB:CD" gives
        // "AB:CD", from which the loop makes "abcd". All three forms must be accepted.
        const std::string line = openssl.ReadAll(), colons = line.substr(line.find('=') + 1);
        std::string digits;
        for (const char c : colons)
            if (c != ':') digits += static_cast<char>(std::tolower(c));
        for (const std::string& form : {line, colons, digits}) EXPECT_NE(FindCertificate(form), nullptr) << form;
        // Without its first byte, which is two digits and a colon, the thumbprint is incomplete
        // and must not match.
        EXPECT_EQ(FindCertificate(colons.substr(3)), nullptr);
    }
}
