/*
 * Runs the threaded server inside the test process and talks to it over real sockets, plain and
 * over TLS. CmEcho serves as the prototype and forwards its hooks to a plan of replaceable
 * functions, so a test changes the behaviour of a connection without deriving another class.
 * CmEchoServer holds the plan, the prototype and the server, and acts as well-behaved or
 * misbehaving clients. The serving threads count in the plan how many connections have begun and
 * ended. Tests poll these counters to know when to go on, and compare them after Stop to see that
 * no thread was left behind.
 */
#include "Primitives/Socket/ThreadSocketServer.h"

#include <gtest/gtest.h>
#include <openssl/ssl.h>

#include <chrono>
#include <functional>
#include <future>
#include <thread>

#include "Primitives/Socket/ServerPeersForTests.h"
#include "Testing/Program.h"
#include "Testing/Threads.h"

using namespace NmSocket;
using NmTesting::CmDescriptor;
using NmTesting::ConnectTo;
using NmTimeStamp::CmTimeSpan;

namespace {

constexpr auto Blocking = CmThreadSocketConnection::Blocking, NonBlocking = CmThreadSocketConnection::NonBlocking;

// Echoes everything, unless a test replaces one of the hooks.
class CmEcho : public CmThreadSocketConnection {
public:
    // The prototype and its clones refer to one plan, so the counters are totals over all
    // connections. They are atomic because several serving threads increase them while the test
    // reads them.
    struct SmPlan {
        std::function<void()> clone = [] {};
        std::function<void()> enter = [] {};
        std::function<void(CmEcho&)> begin = [](CmEcho&) {};
        std::function<void(CmEcho&)> read = &CmEcho::Answer;
        std::function<void()> stop = [] {};
        std::atomic<int> begun{0}, ended{0};
    };

    // One size serves for both buffers, and 0 makes the connection unbuffered.
    explicit CmEcho(SmPlan& plan, std::size_t bufferSize = 100)
        : CmThreadSocketConnection(bufferSize, bufferSize), mPlan(plan) {
        // The copy constructor of the base class passes this flag on to the clones. Without an
        // event to wait for, a connection would end as soon as it starts.
        SetWaitForRead(true);
    }
    // The plan's function runs before the copy is made, so an exception from it makes the server
    // refuse the connection with no object created.
    std::unique_ptr<CmThreadSocketConnection> Clone() override {
        mPlan.clone();
        return std::make_unique<CmEcho>(*this);
    }
    // If the plan's function throws, the base class is not reached here. The server then calls the
    // base version itself.
    void Stop() override {
        mPlan.stop();
        CmThreadSocketConnection::Stop();
    }

    // Takes at most 100 bytes per call. Longer input needs no loop, because the hook is called
    // again while input remains. Read may return 0 in the initial non-blocking mode, and then
    // nothing is written.
    void Answer() {
        char bytes[100];
        const std::size_t count = Read(bytes, sizeof bytes);
        // Blocking mode accepts the whole count even if it exceeds the write buffer, for example
        // 23 bytes with a buffer of 10. In non-blocking mode the rest would be lost.
        EXPECT_EQ(Write(bytes, count, Blocking), count);
        // A short answer does not fill the write buffer, so without this the client would wait in
        // vain.
        Flush();
    }

private:
    // An exception from here ends the thread without a report to the server, which must find the
    // dead thread by itself.
    void PreThreadFunction(void*) override { mPlan.enter(); }
    void OnServeStart() override {
        ++mPlan.begun;
        mPlan.begin(*this);
    }
    void ReadyForRead() override { mPlan.read(*this); }
    bool OnServeEnd() override {
        // Leaves a value in the object that PostThreadFunction reads again. This detects a server
        // that destroys the object after the report but before it has joined the thread.
        mAfterwards = "still here";
        return true;
    }
    // Runs after the connection has been reported as finished.
    void PostThreadFunction(void*) override {
        EXPECT_EQ(mAfterwards, "still here");
        ++mPlan.ended;
    }

    // The plan must outlive the prototype and the clones, since they hold just a reference.
    SmPlan& mPlan;
    std::string mAfterwards;
};

// A malicious or broken peer.
struct SmStranger {
    const char* name;
    bool shakesHands;  // Only over TLS.
    std::string sends;
    bool again = false;  // Requests a renegotiation.
};

// The order of the members matters. They are destroyed in reverse, so mServer stops its threads
// while the prototype and the plan they use still exist.
class CmEchoServer {
public:
    explicit CmEchoServer(SmLink link) : mSecure(link == SmLink::Secure) {}

    // Call this while the server is stopped. Replacing mPrototype destroys the object that a
    // running server would still clone. The server picks the port, which is kept for the clients.
    void Start(std::size_t bufferSize = 1000) {
        mPrototype = std::make_unique<CmEcho>(plan, bufferSize);
        mPort = mServer.Start(0, *mPrototype, AF_INET, mSecure ? StoredThumbprint() : "", false);
    }
    std::uint16_t GetPort() const { return mPort; }
    // Returns how long stopping took, by a clock that adjustments of the system time do not
    // affect.
    std::chrono::milliseconds Stop() {
        const auto start = std::chrono::steady_clock::now();
        mServer.Stop();
        return std::chrono::duration_cast<std::chrono::milliseconds>(std::chrono::steady_clock::now() - start);
    }
    CmStreamSocketConnection& Connect(CmStreamSocketClient& client) const {
        if (mSecure) client.EnableWinSSL(true, true, "localhost");
        CmStreamSocketConnection& connection = *client.Connect(mPort, "127.0.0.1", CmTimeSpan::FromSeconds(60));
        // The generous time limits turn a hanging server into a failed test instead of a test that
        // never ends.
        connection.SetTimeout(CmTimeSpan::FromSeconds(60));
        return connection;
    }
    CmDescriptor ConnectPlainly() const { return ConnectTo(mPort); }
    // The connection stays open and is not used again.
    CmDescriptor ConnectStranger(const SmStranger& stranger) const {
        CmDescriptor peer = ConnectPlainly();
        if (mSecure && stranger.shakesHands) {
            static SSL_CTX* const context = SSL_CTX_new(TLS_client_method());
            // Freeing the session neither closes the descriptor nor tells the server that the TLS
            // session is over. The server therefore keeps a connection whose peer has simply gone
            // quiet.
            const std::unique_ptr<SSL, decltype(&SSL_free)> session(SSL_new(context), SSL_free);
            SSL_set_fd(session.get(), peer.Get());
            EXPECT_EQ(SSL_connect(session.get()), 1);
            if (stranger.again) {
                // This call just schedules the handshake, and the next one carries it out. Any
                // result but 1 means that no second handshake was completed.
                SSL_renegotiate(session.get());
                EXPECT_NE(SSL_do_handshake(session.get()), 1);
            }
        }
        // The bytes go directly to the socket, past the TLS session, so a secure server receives
        // them unencrypted. The server may have closed the connection by now, hence the result is
        // ignored and MSG_NOSIGNAL keeps a SIGPIPE from ending the test program.
        send(peer.Get(), stranger.sends.data(), stranger.sends.size(), MSG_NOSIGNAL);
        return peer;
    }
    // Returns whether a well-behaved client gets its answer.
    bool Serves(const std::string& question = "question") const {
        std::string answer(question.size(), ' ');
        // A connection that fails or is closed early raises an error, which also ends the loop
        // below. It yields codes here and thus false instead of an exception in the caller.
        const SmCodes codes = CodesOf([&] {
            CmStreamSocketClient client;
            CmStreamSocketConnection& connection = Connect(client);
            connection.Write(question.data(), question.size());
            for (std::size_t done = 0; done < answer.size();)
                done += connection.Read(answer.data() + done, answer.size() - done);
        });
        return codes.empty() && answer == question;
    }

    CmEcho::SmPlan plan;

private:
    const bool mSecure;
    std::uint16_t mPort = 0;
    std::unique_ptr<CmEcho> mPrototype;
    CmThreadSocketServer mServer;
};

class CmThreadServer : public testing::TestWithParam<SmLink> {
protected:
    // GoogleTest creates a new fixture for each test and link, so counters and hooks do not carry
    // over.
    CmEchoServer mServer{GetParam()};
};
INSTANTIATE_TEST_SUITE_P(, CmThreadServer, testing::Values(SmLink::Plain, SmLink::Secure),
                         [](const auto& info) { return info.param == SmLink::Plain ? "Plain" : "Secure"; });

}  // namespace

TEST_P(CmThreadServer, ServesGoodPeersAmongHundredsOfBadOnes) {
    // The explicit lengths matter: one of the literals contains a zero byte, at which a conversion
    // from a C string would stop. On a plain link no handshake takes place, so the kinds differ
    // just in the bytes they send.
    const SmStranger strangers[] = {
        {"Silent", false, ""},
        {"BeginsAHandshake", false, {"\x16\x03\x01\x02", 4}},
        {"Lying", false, "no handshake at all"},
        {"SilentAfterwards", true, ""},
        {"HalfARecord", true, {"\x17\x03\x03\x10\x00half", 9}},
        {"LyingAfterwards", true, "no record at all"},
        {"WantsAnotherHandshake", true, "", true},
    };
    // Both ends of each connection belong to this process. Of the 496 strangers 124 leave and 372
    // stay, which can take 744 descriptors.
    AllowManyDescriptors();
    // Buffers of 10 bytes force the 23-byte question of the honest clients through in several
    // pieces.
    mServer.Start(10);
    std::vector<CmDescriptor> others;
    for (std::size_t i = 0; i < 496; ++i) {
        const SmStranger& each = strangers[i % std::size(strangers)];
        SCOPED_TRACE(each.name);
        others.push_back(mServer.ConnectStranger(each));
        // Every fourth peer leaves at once. As 4 and 7 have no common factor, each of the seven
        // kinds occurs both among those that leave and among those that stay.
        if (i % 4 != 0) continue;
        // With a linger time of 0, closing the socket resets the connection, so the server meets
        // an error instead of an orderly end. The option must be set before the descriptor is
        // closed.
        const linger reset{1, 0};
        setsockopt(others.back().Get(), SOL_SOCKET, SO_LINGER, &reset, sizeof reset);
        others.pop_back();
    }
    std::vector<std::future<bool>> honest;
    // The explicit launch policy makes the clients run at the same time. A deferred call would run
    // in get, one after the other.
    for (int i = 0; i < 16; ++i)
        honest.push_back(std::async(std::launch::async, [&] { return mServer.Serves("longer than its buffers"); }));
    for (auto& each : honest) EXPECT_TRUE(each.get());
    // The other peers are still connected.
    EXPECT_LT(mServer.Stop(), std::chrono::minutes(2));
    // The comparison is valid after Stop, which joins the threads. Before that, ended may lag
    // behind begun.
    EXPECT_EQ(mServer.plan.begun, mServer.plan.ended);
}

TEST_P(CmThreadServer, StopsUnderLoadAndStartsAgain) {
    // The counters keep growing over the rounds. Round 0 waits for nothing and stops a server that
    // has barely started, round 1 waits for 10 ended connections in total, and round 4 for 40.
    for (int i = 0; i < 5; ++i) {
        mServer.Start();
        std::atomic<bool> stop{false};
        std::vector<std::thread> clients;
        for (int j = 0; j < 4; ++j)
            clients.emplace_back([&] {
                while (!stop) mServer.Serves();
            });
        while (mServer.plan.ended < 10 * i) std::this_thread::yield();
        // The clients are still connecting at this point, so their failures are expected and the
        // results of Serves are ignored.
        mServer.Stop();
        stop = true;
        // Join before the next round, because Start writes the port that these threads read.
        for (std::thread& each : clients) each.join();
        EXPECT_EQ(mServer.plan.begun, mServer.plan.ended);
    }
}

TEST_P(CmThreadServer, FinishedConnectionsAreClosedAtOnce) {
    mServer.plan.read = [](CmEcho& connection) {
        connection.Write("bye", 3);
        connection.Flush();
        // Stop merely sets a request here, and serving ends when the hook returns.
        connection.Stop();
    };
    mServer.Start();
    CmStreamSocketClient client;
    CmStreamSocketConnection& connection = mServer.Connect(client);
    connection.Write("?", 1);
    char text[4];
    for (std::size_t done = 0; done < 3;) done += connection.Read(text + done, 3 - done);
    EXPECT_EQ(std::string(text, 3), "bye");
    // The end arrives promptly because a finishing connection wakes the server's thread, which
    // might otherwise listen for up to a minute before releasing it.
    EXPECT_EQ(CodesOf([&] { connection.Read(text, 1); }), (SmCodes{CmSocketError::Read, CmSocketError::Disconnected}));
}

TEST_P(CmThreadServer, ServesOtherPrograms) {
    // Both programs read until the connection closes, so the hook ends it after one answer.
    mServer.plan.read = [](CmEcho& connection) {
        connection.Answer();
        connection.Stop();
    };
    mServer.Start();
    const NmTesting::CmTemporaryFolder folder;
    const std::string trusted = folder / "authority.pem";
    NmTesting::WriteText(trusted, authority.GetPEM());
    const std::string port = std::to_string(mServer.GetPort());
    const bool secure = GetParam() == SmLink::Secure;

    // curl takes the echo of its request as an HTTP/0.9 response, which has no headers.
    NmTesting::CmProgram curl({"curl", "-sS", "--http0.9", "--cacert", trusted,
                               (secure ? "https://localhost:" : "http://localhost:") + port + "/greeting"});
    // Answer echoes at most 100 bytes, and the other request headers depend on the program, so
    // just the first line is compared.
    EXPECT_TRUE(curl.ReadAll().starts_with("GET /greeting HTTP/1.1\r\n"));
    EXPECT_EQ(curl.Wait(), 0);

    std::vector<std::string> command = {"ncat", "localhost", port};
    if (secure) command.insert(command.end(), {"--ssl-verify", "--ssl-trustfile", trusted});
    NmTesting::CmProgram ncat(command);
    ncat.Write("greeting\n");
    ncat.CloseInput();
    EXPECT_EQ(ncat.ReadAll(), "greeting\n");
    EXPECT_EQ(ncat.Wait(), 0);
}

TEST(ThreadSocketServer, StopsWhileHooksWaitForTheirPeers) {
    // The first byte selects the role: r blocks in Read because nothing more arrives, and w blocks
    // in Write once the socket buffers are full. The loop has no exit of its own, so a polite Stop
    // has no effect. It ends when the server shuts the socket down after its grace period and the
    // blocked call throws.
    const auto waitForEver = [](CmEcho& connection) {
        char byte;
        connection.Read(&byte, 1, Blocking);
        const std::string much(1 << 20, 'x');
        for (;;) {
            if (byte == 'w') connection.Write(much.data(), much.size(), Blocking);  // The peer never reads.
            if (byte == 'r') connection.Read(&byte, 1, Blocking);
        }
    };
    CmEchoServer servers[] = {CmEchoServer(SmLink::Plain), CmEchoServer(SmLink::Secure)};
    CmStreamSocketClient clients[4];
    std::vector<std::future<std::chrono::milliseconds>> stops;
    for (int i = 0; i < 2; ++i) {
        servers[i].plan.read = waitForEver;
        servers[i].Start(0);
        servers[i].Connect(clients[2 * i]).Write("r", 1);
        servers[i].Connect(clients[2 * i + 1]).Write("w", 1);
        while (servers[i].plan.begun < 2) std::this_thread::yield();
        // Both servers stop in parallel, so their grace periods overlap.
        stops.push_back(std::async(std::launch::async, [&server = servers[i]] { return server.Stop(); }));
    }
    for (auto& each : stops) EXPECT_LT(each.get(), std::chrono::minutes(2));
    // Threads that were ended by an exception must still run to their last hook.
    for (const CmEchoServer& each : servers) EXPECT_EQ(each.plan.ended, 2);
}

TEST(ThreadSocketServer, StopsConnectionsWhoseStopThrows) {
    CmEchoServer server(SmLink::Plain);
    // It throws a CmError because that is the type the server catches when it stops connections.
    // With two connections, the test also sees that the first exception does not keep the second
    // from being stopped.
    server.plan.stop = [] { NM_THROW(NmError::CmError, "Refused by the test"); };
    server.Start();
    const CmDescriptor peers[] = {server.ConnectPlainly(), server.ConnectPlainly()};
    while (server.plan.begun < 2) std::this_thread::yield();
    server.Stop();
    EXPECT_EQ(server.plan.ended, 2);
}

TEST(ThreadSocketServer, RefusesWhatItCannotServeAndGoesOn) {
    CmEchoServer server(SmLink::Plain);
    std::atomic<bool> refuse{true};
    server.plan.clone = [&] {
        if (refuse) NM_THROW(NmError::CmError, "Refused by the test");
    };
    server.Start();
    // The default OnNotServed prints the error, and this output is examined at the end.
    testing::internal::CaptureStderr();
    EXPECT_EQ(ReadToTheEnd(server.ConnectPlainly()), "");
    refuse = false;
    EXPECT_TRUE(server.Serves());
    {
        std::atomic<int> refused{0};
        // The first connection fails and later ones succeed. Since the failed thread never
        // reports, the server finds it when it checks its connections after Listen returns. That
        // happens with the next client or after a minute, so the test keeps connecting clients.
        server.plan.enter = [&] {
            if (refused++ == 0) NM_THROW(NmError::CmError, "Refused by the test");
        };
        const CmDescriptor peer = server.ConnectPlainly();
        while (refused == 0) std::this_thread::yield();
        // The server notices it only while it serves others.
        for (pollfd end{peer.Get(), POLLIN, 0}; poll(&end, 1, 0) == 0;) EXPECT_TRUE(server.Serves());
        EXPECT_EQ(ReadToTheEnd(peer), "");
        // The hook refers to a counter that is destroyed with this block, while the server runs
        // on.
        server.plan.enter = [] {};
    }
    {
        // This time the clone exists, but its thread cannot start, which is the second message
        // expected below.
        const NmTesting::CmNoNewThreads none;
        EXPECT_EQ(ReadToTheEnd(server.ConnectPlainly()), "");
    }
    EXPECT_TRUE(server.Serves());
    const std::string printed = testing::internal::GetCapturedStderr();
    EXPECT_NE(printed.find("Refused by the test"), printed.npos);
    EXPECT_NE(printed.find("Error starting socket connection thread!"), printed.npos);
}

TEST(ThreadSocketServer, OutlivesACloneThatRunsOutOfMemory) {
    CmEchoServer server(SmLink::Plain);
    std::atomic<int> clones{0};
    server.plan.clone = [&] {
        // A std::bad_alloc is not a CmError, so this covers the handler for standard exceptions.
        if (clones++ == 0) throw std::bad_alloc();
    };
    server.Start();
    EXPECT_EQ(ReadToTheEnd(server.ConnectPlainly()), "");
    EXPECT_TRUE(server.Serves());
}

TEST(ThreadSocketServer, OutlivesAShortageOfDescriptors) {
    CmEchoServer server(SmLink::Plain);
    server.Start();
    rlimit before{};
    getrlimit(RLIMIT_NOFILE, &before);
    const CmDescriptor spare(dup(STDERR_FILENO));
    // A new descriptor gets the lowest free number, and the limit is one above the highest number
    // allowed. If 12 is the lowest free one, the temporary copy gets 12 and is closed again, and
    // the limit becomes 13. Exactly one descriptor can then be opened. The hard limit is kept so
    // that the soft one can be raised later.
    const rlimit none{static_cast<rlim_t>(CmDescriptor(dup(spare.Get())).Get()) + 1, before.rlim_max};
    setrlimit(RLIMIT_NOFILE, &none);
    // The system completes the connection before the server accepts it, so the client can connect
    // and send even though accepting fails.
    const CmDescriptor peer = server.ConnectPlainly();  // Takes the last descriptor.
    EXPECT_EQ(send(peer.Get(), "?", 1, 0), 1);
    pollfd answer{peer.Get(), POLLIN, 0};
    EXPECT_EQ(poll(&answer, 1, 50), 0);
    setrlimit(RLIMIT_NOFILE, &before);
    // The server retries after a pause of at most half a second, so the waiting connection is
    // answered well within 20 seconds.
    EXPECT_EQ(poll(&answer, 1, 20'000), 1);
}

TEST(ThreadSocketServer, BuffersKeepWhatThePeerDoesNotTake) {
    CmEchoServer server(SmLink::Plain);
    std::promise<void> done;
    server.plan.read = [&](CmEcho& connection) {
        char text[10];
        EXPECT_EQ(connection.Read(text, 2), 2u);
        // The other two bytes stay available, even if the buffer is resized.
        bool read = true, write = true, exception = true;
        // All three events are requested, but the two buffered bytes satisfy the wait alone, so
        // just read comes back true.
        connection.WaitForActivity(read, write, exception, CmTimeSpan::FromSeconds(60));
        EXPECT_TRUE(read && !write && !exception);
        connection.SetReadBufferSize(0);
        EXPECT_EQ(connection.Read(text, 10), 2u);
        EXPECT_EQ(std::string(text, 2), "34");
        EXPECT_EQ(connection.Read(text, 10), 0u);

        std::string much(1 << 20, 'x');
        std::size_t taken = 0;
        // The peer reads nothing until the promise is fulfilled, so the socket and the write
        // buffer fill up until Write accepts 0 bytes.
        for (std::size_t count; (count = connection.Write(much.data(), much.size(), NonBlocking)) > 0;) taken += count;
        connection.SetWriteBufferSize(0);
        much = std::to_string(taken) + "\n";
        // The buffer still holds unsent bytes although its capacity is now 0, so not even one more
        // byte fits.
        EXPECT_EQ(connection.Write(much.data(), 1, NonBlocking), 0u);
        done.set_value();
        // The retained bytes must go out before this number, or the peer would not find it at the
        // end.
        EXPECT_EQ(connection.Write(much.data(), much.size(), Blocking), much.size());
        connection.Stop();
    };
    server.Start();
    const CmDescriptor peer = server.ConnectPlainly();
    EXPECT_EQ(send(peer.Get(), "1234", 4, 0), 4);
    done.get_future().wait();
    const std::string text = ReadToTheEnd(peer);
    // The number at the end must equal the count of x before it, so lost or repeated bytes are
    // noticed. For 3 accepted bytes the text is xxx3 and a newline: the last x is at index 2,
    // count is 3, and the remainder matches.
    const std::size_t count = text.find_last_of('x') + 1;
    EXPECT_EQ(text.substr(count), std::to_string(count) + "\n");
}

TEST(ThreadSocketServer, ConnectionThatWaitsForNothingEndsAtOnce) {
    CmEchoServer server(SmLink::Plain);
    // This changes the clone alone, since it runs in OnServeStart. The prototype keeps its flag.
    server.plan.begin = [](CmEcho& connection) { connection.SetWaitForRead(false); };
    server.Start();
    EXPECT_EQ(ReadToTheEnd(server.ConnectPlainly()), "");
}

TEST(ThreadSocketServer, StartReportsFailures) {
    CmEcho::SmPlan plan;
    CmEcho prototype(plan);
    // Declared after the plan and the prototype, so that their destructors stop the threads first.
    CmThreadSocketServer first, second;
    // Stopping a server that was never started returns at once and must not prevent the start that
    // follows.
    first.Stop();
    const std::uint16_t port = first.Start(0, prototype, AF_INET, "", false);
    const auto codeOf = [&](CmThreadSocketServer& server, std::uint16_t wish, const char* certificate) {
        try {
            server.Start(wish, prototype, AF_INET, certificate, false);
        } catch (const CmThreadSocketError& error) {
            return static_cast<int>(error.GetErrorCode());
        }
        // Success needs a value of its own, because the code StartServer is 0.
        return -1;
    };
    EXPECT_EQ(codeOf(first, 0, ""), 0);  // It is already running, and continues.
    ConnectTo(port);
    EXPECT_EQ(codeOf(second, port, ""), 0);
    EXPECT_EQ(codeOf(second, 0, "unknown"), 0);
    {
        const NmTesting::CmNoNewThreads none;
        // The port is already open when the thread fails to start, so Start has to close it again.
        EXPECT_EQ(codeOf(second, 0, ""), 0);
    }
    // The same object starts successfully after three failures, so none of them left it marked as
    // running.
    EXPECT_EQ(codeOf(second, 0, ""), -1);
}
