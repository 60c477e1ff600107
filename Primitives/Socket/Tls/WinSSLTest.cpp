// Tests TLS sessions over a link that the test controls, and against the openssl program.
#include "Primitives/Socket/Tls/WinSSL.h"

#include <gtest/gtest.h>
#include <openssl/ssl.h>

#include <chrono>
#include <cstdlib>
#include <filesystem>
#include <future>
#include <memory>

#include "Primitives/Socket/ConnectedPairForTests.h"
#include "Primitives/Socket/Tls/WinSSLClient.h"
#include "Primitives/Socket/Tls/WinSSLServer.h"
#include "Testing/ManualClock.h"
#include "Testing/Program.h"
#include "Testing/Threads.h"

using namespace NmSocket;
using NmTesting::CmDescriptor;
using NmTesting::CmProgram;
using NmTesting::CmTemporaryFolder;
using NmTimeStamp::CmTimeSpan;

namespace {

constexpr auto NonBlocking = CmStreamSocketConnection::NonBlocking;

// A connection whose other end the test reads and writes itself.
struct SmEnd {
    // The two sockets form a pair, so what the connection sends can be received from wire, and
    // what is sent to wire reaches the connection.
    SmEnd() {
        int pair[2];
        NmTesting::Checked(socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, pair));
        connection = CmStreamSocketConnection(pair[0], {});
        wire = CmDescriptor(pair[1]);
    }
    CmStreamSocketConnection connection;
    CmDescriptor wire;
};

// A client and a server in one thread. The test moves the bytes between them.
class CmWire : public testing::Test {
protected:
    // Makes one receive call without blocking, for at most 100,000 bytes. Both an error, such as
    // nothing having arrived, and a closed link yield an empty string, so callers cannot tell them
    // apart.
    static std::string Take(const SmEnd& from) {
        std::string bytes(100'000, ' ');
        bytes.resize(static_cast<std::size_t>(
            std::max<ssize_t>(0, recv(from.wire.Get(), bytes.data(), bytes.size(), MSG_DONTWAIT))));
        return bytes;
    }
    // The send blocks while the socket is full. Where one thread plays both sides, nothing would
    // then empty it, so the bytes must fit into the socket's buffer.
    static void Give(const SmEnd& to, const std::string& bytes) {
        EXPECT_EQ(send(to.wire.Get(), bytes.data(), bytes.size(), 0), static_cast<ssize_t>(bytes.size()));
    }
    // Stops before the client receives the server's last message, and returns that message.
    std::string ShakeHands() {
        mClient.connection.StartSSLClientSide("localhost", true, true, 0);
        mServer.connection.StartSSLServerSide(LocalhostCertificate(), 0);
        // Each round carries the client's messages to the server and the answer back. The client
        // must still want input every time, because the server finishes first and its last message
        // is held back. A failed server also ends the loop, which would otherwise run forever.
        for (;;) {
            EXPECT_EQ(mClient.connection.ContinueSSLHandshake(), SmHandshake::WantsRead);
            Give(mServer, Take(mClient));
            const SmHandshake server = mServer.connection.ContinueSSLHandshake();
            if (server == SmHandshake::Done || server == SmHandshake::Failed) return Take(mServer);
            Give(mClient, Take(mServer));
        }
    }
    void Establish() {
        Give(mClient, ShakeHands());
        // ASSERT_EQ leaves only this function, so after a failure the calling test still
        // continues.
        ASSERT_EQ(mClient.connection.ContinueSSLHandshake(), SmHandshake::Done);
    }
    // Returns the encrypted record instead of delivering it, so that a test can cut, damage or
    // delay it first.
    std::string SendByServer(const std::string& text) {
        EXPECT_EQ(mServer.connection.Write(text.data(), text.size()), text.size());
        return Take(mServer);
    }
    // Reads at most 100 bytes without blocking. The result is empty if no complete data has
    // arrived.
    std::string ReadByClient() {
        std::string text(100, ' ');
        text.resize(mClient.connection.Read(text.data(), text.size(), NonBlocking));
        return text;
    }
    bool ClientCanRead(CmTimeSpan timeout = CmTimeSpan()) {
        bool read = true, write = false, exception = false;
        return mClient.connection.Wait(read, write, exception, timeout);
    }

    SmEnd mClient, mServer;
};

// The client is connected to a session of the TLS library itself. With TLS 1.3, that can send more than data.
class CmForeignServer : public CmWire {
protected:
    CmForeignServer() {
        SSL_use_certificate(mPeer.get(), LocalhostCertificate()->GetX509());
        SSL_use_PrivateKey(mPeer.get(), LocalhostCertificate()->GetKey());
        // The library's session reads and writes memory instead of a socket, and it takes
        // ownership of both buffers.
        SSL_set_bio(mPeer.get(), BIO_new(BIO_s_mem()), BIO_new(BIO_s_mem()));
        SSL_set_accept_state(mPeer.get());
        mClient.connection.StartSSLClientSide("localhost", true, true, 0);
        // The server finishes only after it has received the client's last message, so the client
        // is done by then too. Anything the server sent in its last step, such as session tickets,
        // is already waiting in the client's socket.
        while (SSL_is_init_finished(mPeer.get()) != 1) {
            mClient.connection.ContinueSSLHandshake();
            Give(mClient, Step(Take(mClient)));
        }
    }
    // Returns what the server sends in response to the input.
    std::string Step(const std::string& input = "") {
        BIO_write(SSL_get_rbio(mPeer.get()), input.data(), static_cast<int>(input.size()));
        // After the handshake, this call still sends messages that are queued, such as a key
        // update or a session ticket. The output collected below also includes anything an earlier
        // SSL_write left in the buffer.
        SSL_do_handshake(mPeer.get());
        std::string output(BIO_ctrl_pending(SSL_get_wbio(mPeer.get())), ' ');
        BIO_read(SSL_get_wbio(mPeer.get()), output.data(), static_cast<int>(output.size()));
        return output;
    }

    // The context must be declared before mPeer, whose initializer uses it.
    const std::unique_ptr<SSL_CTX, decltype(&SSL_CTX_free)> mContext{SSL_CTX_new(TLS_server_method()), SSL_CTX_free};
    const std::unique_ptr<SSL, decltype(&SSL_free)> mPeer{SSL_new(mContext.get()), SSL_free};
};

}  // namespace

TEST_F(CmWire, KeepsWhatFollowsTheHandshakeAtOnce) {
    const std::string last = ShakeHands();
    // The last handshake message and the first data arrive together, so the client may take both
    // from the socket in one read. The data is then inside the session and the socket is no longer
    // readable, yet waiting and reading must still find it.
    Give(mClient, last + SendByServer("at once"));
    ASSERT_EQ(mClient.connection.ContinueSSLHandshake(), SmHandshake::Done);
    EXPECT_TRUE(ClientCanRead());
    EXPECT_EQ(ReadByClient(), "at once");
}

TEST_F(CmWire, PartOfARecordIsNothingToRead) {
    Establish();
    Give(mClient, SendByServer("one"));
    const std::string record = SendByServer("two");
    // Everything but the last byte of the second record is delivered. Once "one" has been read,
    // the socket may have been emptied into the session, but there is still nothing that could be
    // decrypted.
    Give(mClient, record.substr(0, record.size() - 1));
    EXPECT_TRUE(ClientCanRead());
    EXPECT_EQ(ReadByClient(), "one");
    EXPECT_FALSE(ClientCanRead());
    EXPECT_FALSE(ClientCanRead(CmTimeSpan::FromMilliseconds(20)));
    EXPECT_EQ(ReadByClient(), "");
    // The waiting thread must notice that the single missing byte completes the record. The 20
    // seconds only limit how long a failing test takes.
    auto waiting = std::async(std::launch::async, [&] { return ClientCanRead(CmTimeSpan::FromSeconds(20)); });
    Give(mClient, record.substr(record.size() - 1));
    EXPECT_TRUE(waiting.get());
    EXPECT_EQ(ReadByClient(), "two");
}

TEST_F(CmWire, DamagedRecordIsAFailureAndNoEnd) {
    Establish();
    std::string record = SendByServer("text");
    // One flipped bit is enough to make the record's authentication fail. The sound record behind
    // it must not be delivered either.
    record[record.size() - 1] ^= 1;
    Give(mClient, record + SendByServer("more"));
    EXPECT_TRUE(ClientCanRead());
    // The second attempt shows that the error persists and does not turn into an orderly end,
    // which would add the code Disconnected.
    for (int i = 0; i < 2; ++i) EXPECT_EQ(CodesOf([&] { ReadByClient(); }), SmCodes{CmSocketError::Read});
    EXPECT_EQ(CodesOf([&] { mClient.connection.Write("x", 1); }), SmCodes{CmSocketError::Write});
}

TEST_F(CmWire, SendsNothingAfterAStalledWrite) {
    Establish();
    mServer.connection.SetTimeout(CmTimeSpan::FromMilliseconds(30));
    // This is far more than the socket's buffers hold, and nobody reads, so the write stops part
    // of the way and fails after 30 milliseconds without progress.
    const std::string much(10'000'000, 'x');
    EXPECT_EQ(CodesOf([&] { mServer.connection.Write(much.data(), much.size()); }), SmCodes{CmSocketError::Write});
    // Emptying the link makes room again, so the next write cannot fail for lack of space. It must
    // fail because the stream may have stopped inside a record, and for the same reason Close must
    // not add a notification.
    while (!Take(mServer).empty()) {
    }
    EXPECT_EQ(CodesOf([&] { mServer.connection.Write("x", 1); }), SmCodes{CmSocketError::Write});
    mServer.connection.Close();
    EXPECT_EQ(Take(mServer), "");
}

// It takes longer than the timeout until the socket becomes writable again.
TEST_F(CmWire, SlowPeerIsNoStall) {
    Establish();
    NmTesting::CmManualClock clock;
    mServer.connection.SetTimeout(CmTimeSpan::FromMilliseconds(500));
    const std::string much(400'000, 'x');
    auto written = std::async(std::launch::async, [&] { return mServer.connection.Write(much.data(), much.size()); });
    char little[8192];
    // Each round takes at most 8192 bytes and advances the clock by 30 milliseconds. The timeout
    // of 500 milliseconds thus passes within 17 rounds, in which the peer takes at most 17 * 8192
    // = 139,264 bytes. The write succeeds only if this slow reading counts as progress.
    while (written.wait_for(std::chrono::milliseconds(2)) == std::future_status::timeout) {
        recv(mServer.wire.Get(), little, sizeof little, MSG_DONTWAIT);
        clock.Advance(CmTimeSpan::FromMilliseconds(30));
    }
    EXPECT_EQ(written.get(), much.size());
}

TEST_F(CmWire, PeerClosesWithANotificationOrWithout) {
    Establish();
    mServer.connection.Close();
    Give(mClient, Take(mServer));  // The link itself stays open.
    EXPECT_TRUE(ClientCanRead());
    EXPECT_EQ(CodesOf([&] { ReadByClient(); }), (SmCodes{CmSocketError::Read, CmSocketError::Disconnected}));

    // The second case needs a fresh pair and a new handshake, because the first session has ended.
    mClient = SmEnd();
    mServer = SmEnd();
    Establish();
    // Dropping the wire closes the link with no notification before it. The reader must see the
    // same codes as after an orderly close.
    mClient.wire = CmDescriptor();
    EXPECT_TRUE(ClientCanRead());
    EXPECT_EQ(CodesOf([&] { ReadByClient(); }), (SmCodes{CmSocketError::Read, CmSocketError::Disconnected}));
}

TEST_F(CmWire, ReplacedConnectionSendsACloseNotification) {
    Establish();
    mServer.connection = CmStreamSocketConnection();
    // Establish has already taken all handshake output from the link, so any bytes found here were
    // sent by the replacement.
    EXPECT_NE(Take(mServer), "");
}

// The session must answer each key update request.
TEST_F(CmForeignServer, PeerThatTakesNoAnswersIsCutOff) {
    // The client's answers are never taken from the link. Once its socket is full they pile up in
    // the session, and when more than 128 * 1024 bytes are pending, the read callback reports an
    // error instead of reading on. That failure ends the loop, and the count only bounds a test
    // that would otherwise not end.
    EXPECT_EQ(CodesOf([&] {
                  for (int i = 0; i < 100'000; ++i) {
                      SSL_key_update(mPeer.get(), SSL_KEY_UPDATE_REQUESTED);
                      Give(mClient, Step());
                      ReadByClient();
                  }
              }),
              SmCodes{CmSocketError::Read});
}

// Otherwise, a peer that never pauses could delay the timeout, the writer and Close.
TEST_F(CmForeignServer, MessagesWithoutDataDoNotHoldACall) {
    std::string many;
    // One step reads the socket once, into a buffer of 64 * 1024 = 65,536 bytes, so 150,000 bytes
    // need at least three steps. The check without a wait must therefore give up before it reaches
    // the data, while the longer wait gets through to it. The updates request no answer, so the
    // limit on pending replies plays no part.
    while (many.size() < 150'000) {
        SSL_key_update(mPeer.get(), SSL_KEY_UPDATE_NOT_REQUESTED);
        many += Step();
    }
    SSL_write(mPeer.get(), "at last", 7);
    Give(mClient, many + Step());
    EXPECT_FALSE(ClientCanRead());
    EXPECT_TRUE(ClientCanRead(CmTimeSpan::FromSeconds(20)));
    EXPECT_EQ(ReadByClient(), "at last");
}

TEST_F(CmForeignServer, SessionTicketInSeveralRecordsOnlyDelaysAWrite) {
    const std::string ballast(1000, 'x');
    // The application data becomes part of the ticket. With 1000 bytes of it and at most 512 per
    // record, the ticket needs several records.
    SSL_SESSION_set1_ticket_appdata(SSL_get_session(mPeer.get()), ballast.data(), ballast.size());
    SSL_set_max_send_fragment(mPeer.get(), 512);
    SSL_new_session_ticket(mPeer.get());
    SSL_write(mPeer.get(), "behind it", 9);
    const std::string records = Step();
    // The first record takes 5 + 512 + 1 + 16 = 534 bytes, for header, content, type and tag. The
    // 600 bytes thus end inside a later record, with the ticket only partly received.
    Give(mClient, records.substr(0, 600));
    EXPECT_EQ(ReadByClient(), "");
    EXPECT_FALSE(ClientCanRead());

    NmTesting::CmWaitingThread writer(
        [&] { EXPECT_EQ(CodesOf([&] { mClient.connection.Write("x", 1); }), SmCodes{}); });
    // The write cannot proceed while the ticket is incomplete, so it has to wait. The rest is
    // delivered only once the thread sleeps, which makes sure that this wait is really exercised.
    writer.AwaitSleep();
    Give(mClient, records.substr(600));
    // The write must complete although nobody calls Read, so the writer itself has to take in the
    // rest of the ticket.
    writer.Join();
    // The socket must be readable, because a reader may be waiting for it.
    pollfd socket{mClient.connection.GetDescriptor(), POLLIN, 0};
    EXPECT_EQ(poll(&socket, 1, 0), 1);
    EXPECT_EQ(ReadByClient(), "behind it");
}

TEST_F(CmWire, SessionCarriesNothingBeforeItsHandshake) {
    CmWinSSLClient session(mClient.connection.GetDescriptor(), "localhost");
    // Start alone exchanges no messages. Send and Receive must fail rather than perform the
    // handshake or pass the byte unencrypted, and the empty link at the end proves that nothing
    // was sent.
    session.Start(0, true, true);
    char byte = 0;
    EXPECT_EQ(session.Send(&byte, 1), -1);
    EXPECT_EQ(session.Receive(&byte, 1), -1);
    EXPECT_FALSE(session.IsEstablished());
    EXPECT_EQ(Take(mClient), "");
}

TEST(ExpandingBuffer, IsAQueue) {
    // Reading "ab" and discarding "c" leaves "def", and appending makes it "defgh". Truncating 6
    // of these 5 bytes must throw and leave all of them in place, as the last read shows.
    CmWinSSLBase::CmExpandingBuffer buffer;
    buffer.Append("abcdef", 6);
    char text[10];
    EXPECT_EQ(buffer.Read(text, 2), 2u);
    buffer.Truncate(1);
    buffer.Append("gh", 2);
    EXPECT_THROW(buffer.Truncate(6), NmError::CmError);
    EXPECT_EQ(buffer.Read(text, sizeof text), 5u);
    EXPECT_EQ(std::string(text, 5), "defgh");
    EXPECT_TRUE(buffer.IsEmpty());
}

namespace {

struct SmCheckCase {
    const char* name;
    NmTesting::SmCertificateWish certificate;
    const char* host;
    // The first flag selects the issuer: the authority that the client trusts, or one created for
    // the test. The other two are the client's own settings.
    bool trusted, verifyChain, verifyHostName;
    bool accepted;
};
// GoogleTest finds this function by argument type and prints the name in failure messages instead
// of the raw bytes.
void PrintTo(const SmCheckCase& c, std::ostream* out) { *out << c.name; }
class CmServerCheck : public testing::TestWithParam<SmCheckCase> {};

// The common name differs from the listed name, so a case can show that the common name alone does
// not match a host.
const NmTesting::SmCertificateWish ForCam{.commonName = "ignored", .names = {"cam.example"}};

// Returns whether a client that expects this host accepts a server with this certificate.
bool Accepts(const std::string& serversCertificate, const char* host, bool verifyChain, bool verifyHostName) {
    SmEnd client;
    CmWinSSLServer server(client.wire.Get());
    // Both handshakes block, so the server needs its own thread. The certificate is created in the
    // capture, before that thread starts. The future is declared last, so its destructor waits for
    // the thread while the server and the socket still exist.
    auto served = std::async(std::launch::async, [&, certificate = CmCertificate::FromPEM(serversCertificate)] {
        return server.Initialize(certificate, false, 0);
    });
    const SmCodes codes = CodesOf([&] { client.connection.InitializeSSL(host, verifyChain, verifyHostName, true, 0); });
    EXPECT_TRUE(codes.empty() || codes == SmCodes{CmSocketError::Tls});
    EXPECT_EQ(served.get(), codes.empty());  // A rejected server is notified before it receives any data.
    return codes.empty();
}

}  // namespace

TEST_P(CmServerCheck, EndsTheHandshake) {
    const SmCheckCase& c = GetParam();
    const NmTesting::CmTestAuthority unknown;
    const std::string certificate = (c.trusted ? authority : unknown).Issue(c.certificate);
    EXPECT_EQ(Accepts(certificate, c.host, c.verifyChain, c.verifyHostName), c.accepted);
}
// OtherHost and OtherHostIgnored differ only in verifyHostName, and UnknownAuthority and
// UnknownIgnored only in verifyChain, so each check is shown to work and to be switched off on its
// own. The case names become part of the test names and must be unique.
INSTANTIATE_TEST_SUITE_P(
    , CmServerCheck,
    testing::Values(SmCheckCase{"Sound", ForCam, "cam.example", true, true, true, true},
                    SmCheckCase{"OtherHost", ForCam, "nvr.example", true, true, true, false},
                    SmCheckCase{"OtherHostIgnored", ForCam, "nvr.example", true, true, false, true},
                    SmCheckCase{"CommonNameOnly", ForCam, "ignored", true, true, true, false},
                    SmCheckCase{"UnknownAuthority", ForCam, "cam.example", false, true, true, false},
                    SmCheckCase{"UnknownIgnored", ForCam, "cam.example", false, false, true, true},
                    SmCheckCase{
                        "Expired", {.names = {"cam.example"}, .daysLeft = -1}, "cam.example", true, true, true, false},
                    SmCheckCase{"ForClientsOnly",
                                {.names = {"cam.example"}, .usage = "clientAuth"},
                                "cam.example",
                                true,
                                true,
                                true,
                                false}),
    [](const auto& info) { return std::string(info.param.name); });

TEST(ClientSession, FollowsWhatTheSystemTrusts) {
    // The variable must be set, because a path cannot be constructed from null.
    const std::filesystem::path file = getenv("SSL_CERT_FILE");
    const NmTesting::CmTestAuthority other;
    const std::string certificate = other.Issue(ForCam);
    const auto acceptsWith = [&](const std::string& trusted, std::filesystem::file_time_type time) {
        NmTesting::WriteText(file, trusted);
        // The time is set explicitly, because two quick writes could otherwise get the same time,
        // and the client notices a change only by the time.
        std::filesystem::last_write_time(file, time);
        return Accepts(certificate, "cam.example", true, true);
    };
    const auto now = std::filesystem::last_write_time(file);
    EXPECT_FALSE(acceptsWith("", now + std::chrono::seconds(1)));
    EXPECT_TRUE(acceptsWith(other.GetPEM(), now + std::chrono::seconds(1)));  // An empty file is read again.
    // The time moves backwards here. The authorities must still be loaded again, since any
    // difference counts and not just a later time. This also leaves the file trusting the shared
    // authority, with its original time, for other tests.
    EXPECT_FALSE(acceptsWith(authority.GetPEM(), now));
}

TEST(ServerSession, LetsTheCallerCheckAClientsCertificate) {
    const NmTesting::CmTestAuthority unknown;
    const auto trusted = CmCertificate::FromPEM(authority.Issue({}));
    const auto foreign = CmCertificate::FromPEM(unknown.Issue({}));
    struct SmCase {
        SmCertificatePtr shown;
        bool accepts;
        std::vector<bool> asked;  // Whether the chain was valid, for each call.
    };
    // In order: a valid chain that the check accepts, a valid chain that it refuses, an invalid
    // chain that it accepts nevertheless, and no certificate at all. In the last case the check is
    // not called, so its answer of false has no effect and the handshake succeeds.
    for (const SmCase& each :
         {SmCase{trusted, true, {true}}, {trusted, false, {true}}, {foreign, true, {false}}, {nullptr, false, {}}}) {
        SmEnd end;
        std::vector<bool> asked;
        CmWinSSLServer server(end.wire.Get());
        auto served = std::async(std::launch::async, [&] {
            return server.Initialize(0, LocalhostCertificate(), [&](const X509*, bool valid) {
                asked.push_back(valid);
                return each.accepts;
            });
        });
        CmWinSSLClient client(end.connection.GetDescriptor(), "localhost");
        const bool accepted = each.accepts || each.shown == nullptr;
        EXPECT_EQ(client.Initialize(0, true, true, each.shown), accepted);
        EXPECT_EQ(served.get(), accepted);
        // The server's thread fills this list, so it may be read only after served.get() has
        // returned.
        EXPECT_EQ(asked, each.asked);
    }
}

TEST(ClientSession, OneDeadlineCoversAHandshakeWithASlowPeer) {
    const NmTesting::CmListener listener;
    // One byte every 25 milliseconds makes 40 bytes per second, or about 200 in 5 seconds, too few
    // for a handshake that includes a certificate. No single wait is long, so only a limit on the
    // whole handshake can end it.
    const NmTesting::CmRelay relay(listener.GetPort(), {.pieceSize = 1, .pause = std::chrono::milliseconds(25)});
    auto served =
        std::async(std::launch::async, [&] { return CodesOf([&] { AcceptFrom(listener, SmLink::Secure); }); });
    CmStreamSocketClient client;
    client.EnableWinSSL();
    const auto start = std::chrono::steady_clock::now();
    EXPECT_EQ(CodesOf([&] { client.Connect(relay.GetPort(), "127.0.0.1", CmTimeSpan::FromSeconds(1)); }),
              SmCodes{CmSocketError::Tls});
    // The requested second is raised to the minimum of 5 seconds. The bound of 4 leaves some
    // margin.
    EXPECT_GT(std::chrono::steady_clock::now() - start, std::chrono::seconds(4));
}

TEST(ClientSession, TalksToOpenSSL) {
    const CmTemporaryFolder folder;
    NmTesting::WriteText(folder / "server.pem", authority.Issue({.names = {"localhost"}}));
    for (const std::string version : {"-tls1_2", "-tls1_3"}) {
        SCOPED_TRACE(version);
        // Port 0 lets the system choose a free port, which the program prints after "ACCEPT". The
        // option -msg makes it print protocol messages, so that the test can wait for the key
        // update below.
        CmProgram server(
            {"openssl", "s_server", "-accept", "127.0.0.1:0", "-cert", folder / "server.pem", version, "-msg"});
        server.ReadUntil("ACCEPT 127.0.0.1:");
        const auto port = static_cast<std::uint16_t>(std::stoi(server.ReadUntil("\n")));
        CmStreamSocketClient client;
        client.EnableWinSSL();
        CmStreamSocketConnection& connection = *client.Connect(port, "localhost", CmTimeSpan::FromSeconds(20));
        const auto read = [&] {
            std::string text;
            // Reads byte by byte up to the end of the line, so it does not matter how the text is
            // split into records.
            for (char next; !text.ends_with('\n') && connection.Read(&next, 1) == 1;) text += next;
            return text;
        };
        connection.Write("to the server\n", 14);
        EXPECT_NE(server.ReadUntil("to the server\n").find("to the server"), std::string::npos);
        if (version == "-tls1_3") {
            server.Write("K\n");  // Requests a key update in both directions.
            server.ReadUntil("KeyUpdate");
        }
        server.Write("to the client\n");
        EXPECT_EQ(read(), "to the client\n");
        // After the key update, this write shows that both sides still agree on the keys for this
        // direction.
        connection.Write("once more\n", 10);
        EXPECT_NE(server.ReadUntil("once more\n").find("once more"), std::string::npos);
        server.Write("Q\n");
        EXPECT_EQ(CodesOf(read), (SmCodes{CmSocketError::Read, CmSocketError::Disconnected}));
    }
}

TEST(ServerSession, TalksToOpenSSL) {
    const CmTemporaryFolder folder;
    NmTesting::WriteText(folder / "authority.pem", authority.GetPEM());
    const NmTesting::CmListener listener;
    // With -verify_return_error the program gives up if the certificate or the host name fails
    // verification, so the exchange below also proves that it accepted both.
    CmProgram client({"openssl", "s_client", "-connect", "127.0.0.1:" + std::to_string(listener.GetPort()), "-CAfile",
                      folder / "authority.pem", "-verify_return_error", "-verify_hostname", "localhost"});
    CmStreamSocketConnection connection = AcceptFrom(listener, SmLink::Secure);
    client.Write("hello\n");
    char text[6];
    // The six bytes may arrive in several pieces, so the loop reads until all are there.
    for (std::size_t done = 0; done < sizeof text;) done += connection.Read(text + done, sizeof text - done);
    EXPECT_EQ(std::string(text, 6), "hello\n");
    connection.Write("answer\n", 7);
    // The connection must be closed before ReadAll, since the program keeps running, and its
    // output stays open, until the session ends.
    connection.Close();
    const std::string output = client.ReadAll();
    EXPECT_NE(output.find("Protocol  : TLSv1.2"), std::string::npos) << output;
    EXPECT_NE(output.find("answer\nclosed\n"), std::string::npos) << output;  // It has received the close notification.
    EXPECT_EQ(client.Wait(), 0);
}
