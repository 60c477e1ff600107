/*
 * Runs the client against real sockets, with servers in the test itself or in a background thread.
 * The tests provoke each outcome of a connect: success, refusal, silence, cancellation and a
 * failed handshake. CodesOf turns the outcome into a list of error codes, which is empty if
 * nothing was thrown. Where a manual clock is used, the test first reads a byte from the client,
 * so that time moves on only when the handshake has begun. Two tests need a prepared network
 * environment and return early without it.
 */
#include "Primitives/Socket/SocketClient.h"

#include <gtest/gtest.h>

#include <future>
#include <thread>

#include "Primitives/Socket/ConnectedPairForTests.h"
#include "Testing/ManualClock.h"
#include "Testing/Namespace.h"
#include "Testing/Resources.h"

using namespace NmSocket;
using NmTimeStamp::CmTimeSpan;

namespace {

constexpr CmTimeSpan NoLimit = CmTimeSpan::FromMilliseconds(-1);

// A port that neither accepts nor refuses connections, because its queue is full.
class CmSilentPort {
public:
    std::uint16_t Get() const { return mListener.GetPort(); }

private:
    // The order of the members matters: the listener must exist before mFirst connects to it. That
    // connection is never accepted, so it keeps the queue full for as long as the object lives.
    NmTesting::CmListener mListener{0};
    NmTesting::CmDescriptor mFirst = NmTesting::ConnectTo(mListener.GetPort());
};

// Accepts TLS connections one by one, and counts the completed handshakes.
class CmSecureServer {
public:
    explicit CmSecureServer(SmCertificatePtr certificate)
        : mThread([this, certificate] {
              try {
                  for (;;) {
                      // The peer lives for one pass, so each connection is dropped before the next
                      // one is accepted.
                      CmStreamSocketConnection peer(mListener.Accept().Release(), {});
                      // A failed handshake yields error codes and is not counted, and the server
                      // goes on with the next client.
                      if (CodesOf([&] {
                              peer.InitializeSSLServerSideConnection(certificate, "", true, true, 0);
                          }).empty())
                          ++mHandshakes;
                  }
              } catch (const std::system_error&) {  // The listener was stopped.
              }
          }) {}
    ~CmSecureServer() { Stop(); }
    // Stopping the listener makes Accept throw, which ends the thread. The counter is not atomic,
    // so it is read only after the join. A second call, as from the destructor, finds nothing to
    // join.
    int Stop() {
        mListener.Stop();
        if (mThread.joinable()) mThread.join();
        return mHandshakes;
    }
    std::uint16_t GetPort() const { return mListener.GetPort(); }

private:
    NmTesting::CmListener mListener;
    int mHandshakes = 0;
    // Declared last, because the thread uses the listener and the counter as soon as it starts.
    std::thread mThread;
};

}  // namespace

TEST(SocketClient, OwnsItsConnections) {
    const NmTesting::CmListener listener;
    CmStreamSocketClient client, other;
    client.Open();
    CmStreamSocketConnection* const first = client.Connect(listener.GetPort(), "[127.0.0.1]", NoLimit);
    CmStreamSocketConnection* const second = client.Connect(listener.GetPort(), "127.0.0.1", NoLimit);
    // The other client does not own this connection, so the call must leave it open.
    other.Disconnect(*first);
    EXPECT_NE(first->GetDescriptor(), InvalidDescriptor);
    char byte;
    // The system completes connections before they are accepted, so both calls of Connect could
    // return already. They are accepted in the order in which they were made, so peers[0] belongs
    // to the first.
    const NmTesting::CmDescriptor peers[] = {listener.Accept(), listener.Accept()};
    client.Disconnect(*first);
    // A result of 0 means that the other side has closed the connection.
    EXPECT_EQ(recv(peers[0].Get(), &byte, 1, 0), 0);
    EXPECT_NE(second->GetDescriptor(), InvalidDescriptor);
    client.Close();
    EXPECT_EQ(recv(peers[1].Get(), &byte, 1, 0), 0);
}

TEST(SocketClient, RefusalNamesPortHostAndCause) {
    // The listener is destroyed at the end of this statement, so nothing listens on the port and a
    // connection is refused.
    const std::uint16_t free = NmTesting::CmListener().GetPort();
    CmStreamSocketClient client;
    try {
        client.Connect(free, "127.0.0.1", NoLimit);
        ADD_FAILURE();
    } catch (const CmSocketError& error) {
        EXPECT_EQ(error.GetErrorCode(), CmSocketError::Connect);
        EXPECT_EQ(error.GetMessage(), "Error connecting to port " + std::to_string(free) + " on server 127.0.0.1!");
        // The nested error comes from CheckConnected. The outer one adds the port and the host.
        EXPECT_EQ(error.GetNestedError()->GetMessage(),
                  "Establishing connection using non-blocking socket failed! (10061)");
    }
    // A failed lookup is wrapped with the same code as a failed connection.
    EXPECT_EQ(CodesOf([&] { client.Connect(free, "no host", NoLimit); }), SmCodes{CmSocketError::Connect});
}

// "localhost" has several addresses, and at least one of them is listed twice.
TEST(SocketClient, TriesTheNextAddressAfterAFailure) {
    const NmTesting::CmListener listener;
    auto served = std::async(std::launch::async, [&] {
        // The returned descriptor is a temporary, so the client's first handshake breaks off and
        // the next address has its turn.
        listener.Accept();  // The connection is closed at once.
        return AcceptFrom(listener, SmLink::Secure);
    });
    CmStreamSocketClient client;
    client.EnableWinSSL();
    EXPECT_NE(client.Connect(listener.GetPort(), "localhost", NoLimit), nullptr);
    EXPECT_TRUE(served.get().IsSSLEstablished());
}

TEST(SocketClient, AnAddressThatNeverShakesHandsLeavesTimeForTheNext) {
    const NmTesting::CmListener listener;
    auto served = std::async(std::launch::async, [&] {
        // The first connection stays open but unanswered until the lambda returns. Only the
        // handshake delay of one second brings the client to the next address, long before the
        // deadline of a minute.
        const NmTesting::CmDescriptor silent = listener.Accept();
        return AcceptFrom(listener, SmLink::Secure);
    });
    CmStreamSocketClient client;
    client.EnableWinSSL();
    const auto deadline = NmThread::CmDeadline::After(CmTimeSpan::FromMinutes(1));
    EXPECT_NE(client.Connect(listener.GetPort(), "localhost", deadline), nullptr);
    EXPECT_TRUE(served.get().IsSSLEstablished());
}

TEST(SocketClient, ADeadFirstAddressDelaysNothing) {
    if (!NmTesting::IsInNetworkWithDeadAddress()) return;
    const NmTesting::CmListener listener;
    const SmAddressList addresses = GetHostAddressList("two-addresses", listener.GetPort(), SOCK_STREAM, AF_UNSPEC);
    // The test depends on this order: the IPv6 address must be tried first.
    ASSERT_EQ(addresses->ai_family, AF_INET6);
    CmStreamSocketClient client;
    const auto start = std::chrono::steady_clock::now();
    // Tried without a limit and then with a deadline, since neither may make the client wait for
    // the first address to fail.
    EXPECT_NE(client.Connect(listener.GetPort(), "two-addresses", NoLimit), nullptr);
    EXPECT_NE(
        client.Connect(listener.GetPort(), "two-addresses", NmThread::CmDeadline::After(CmTimeSpan::FromMinutes(1))),
        nullptr);
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(30));  // The system gives up after 120.

    const std::uint16_t free = NmTesting::CmListener().GetPort();
    // One address stays silent for the whole second and the other refuses. The refusal ranks
    // higher, so the call throws instead of returning null.
    EXPECT_EQ(CodesOf([&] { client.Connect(free, "two-addresses", CmTimeSpan::FromSeconds(1)); }),
              SmCodes{CmSocketError::Connect})
        << "A refusal says more than silence.";
}

// The server listens on one address of "localhost" only, so the others refuse.
TEST(SocketClient, ReportsTheAddressThatGotFurthest) {
    // The client does not know this authority, so its check of the certificate chain fails
    // although the name fits.
    const NmTesting::CmTestAuthority unknown;
    CmSecureServer server(CmCertificate::FromPEM(unknown.Issue({.names = {"localhost"}})));
    CmStreamSocketClient client;
    client.EnableWinSSL();
    // A failed handshake ranks above the refusals of the other addresses, whichever comes first.
    EXPECT_EQ(CodesOf([&] { client.Connect(server.GetPort(), "localhost", NoLimit); }), SmCodes{CmSocketError::Tls});
}

TEST(SocketClient, ASilentNameServerDelaysNeitherACancellationNorTheTimeout) {
    if (!NmTesting::IsInNamespace("-rmn",
                                  "ip link set lo up && f=$(mktemp) && mount --bind $f /etc/resolv.conf && rm $f && "
                                  "echo nameserver 127.0.0.1 >/etc/resolv.conf && "
                                  "echo options timeout:30 attempts:5 >>/etc/resolv.conf"))
        return;
    // Receives the queries but never answers them, so the resolver keeps waiting.
    const NmTesting::CmDescriptor nameServer(NmTesting::Checked(socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0)));
    NmTesting::Bind(nameServer, 53);
    CmStreamSocketClient client;
    CmSocketCancelObject cancel;
    std::thread connecting([&] { EXPECT_EQ(client.Connect(80, "camera.example.com", NoLimit, &cancel), nullptr); });
    char query;
    // Returns when the query arrives, so the cancellation meets a lookup that is under way.
    recv(nameServer.Get(), &query, 1, 0);
    cancel.Cancel(false);
    connecting.join();
    // Connect has returned, but the thread that asks the resolver goes on without it.
    EXPECT_GT(NmTesting::CountThreads(), 1) << "The lookup must still be running.";

    EXPECT_EQ(client.Connect(80, "camera.example.com", CmTimeSpan::FromMilliseconds(20)), nullptr);
}

TEST(SocketClient, TimeoutYieldsNoConnection) {
    const CmSilentPort silent;
    CmStreamSocketClient client;
    EXPECT_EQ(client.Connect(silent.Get(), "127.0.0.1", CmTimeSpan::FromMilliseconds(20)), nullptr);
    // A zero timeout is over at once, whereas a negative one would wait without limit.
    EXPECT_EQ(client.Connect(silent.Get(), "127.0.0.1", CmTimeSpan()), nullptr);
}

TEST(SocketClient, DeadlineCoversTheHandshake) {
    const NmTesting::CmListener listener;
    NmTesting::CmManualClock clock;
    CmStreamSocketClient client;
    client.EnableWinSSL();
    const auto deadline = NmThread::CmDeadline::After(CmTimeSpan::FromSeconds(1));
    auto codes = std::async(std::launch::async, [&] {
        return CodesOf([&] { client.Connect(listener.GetPort(), "127.0.0.1", deadline); });
    });
    const NmTesting::CmDescriptor peer = listener.Accept();
    char byte;
    // The first byte of the client's TLS greeting shows that the connection was accepted and the
    // handshake has begun. Moving the clock earlier could end the connection attempt instead,
    // which yields null and no error.
    ASSERT_EQ(recv(peer.Get(), &byte, 1, 0), 1);
    clock.Advance(CmTimeSpan::FromSeconds(1));
    // The server had accepted, so the expired deadline is reported as a TLS failure.
    EXPECT_EQ(codes.get(), SmCodes{CmSocketError::Tls});
}

TEST(SocketClient, EarlierCancellationEndsOneConnect) {
    const NmTesting::CmListener listener;
    CmStreamSocketClient client;
    CmSocketCancelObject cancel;
    const auto connect = [&] { return client.Connect(listener.GetPort(), "127.0.0.1", NoLimit, &cancel); };
    cancel.Cancel(false);
    cancel.Cancel(true);  // Only the first cancellation counts.
    EXPECT_EQ(connect(), nullptr);
    // The first connect has consumed the signal, so the same cancel object does not disturb this
    // one.
    EXPECT_NE(connect(), nullptr);
    cancel.Cancel(true);
    EXPECT_EQ(CodesOf(connect), SmCodes{CmSocketError::Cancelled});
    EXPECT_NE(connect(), nullptr);
    // The flag and the event must both be clear, or a later connect would end or wake up for
    // nothing.
    EXPECT_FALSE(cancel.HandleCancelSignal());
    EXPECT_FALSE(cancel.GetCancelEvent().IsSet());
}

// "localhost" has several addresses. A cancellation must end the whole call, not just the attempt on one of them.
TEST(SocketClient, CancellationEndsAConnectThatWaits) {
    const CmSilentPort silent;
    CmStreamSocketClient client;
    // The remainders by 2 and 5 combine into ten cases, each of which runs five times: with and
    // without an exception, after waits of 0 to 4 ms.
    for (int i = 0; i < 50; ++i) {
        CmSocketCancelObject cancel;
        const bool throws = i % 2 == 1;
        auto codes = std::async(std::launch::async, [&] {
            return CodesOf([&] { EXPECT_EQ(client.Connect(silent.Get(), "localhost", NoLimit, &cancel), nullptr); });
        });
        codes.wait_for(std::chrono::milliseconds(i % 5));  // Cancels in a different step each time.
        cancel.Cancel(throws);
        // The result is fetched in each round, so the client is never used by two threads at once.
        EXPECT_EQ(codes.get(), throws ? SmCodes{CmSocketError::Cancelled} : SmCodes{});
    }
}

TEST(SocketClient, OnlyCancellationEndsAHandshakeWithoutLimit) {
    const NmTesting::CmListener listener;
    NmTesting::CmManualClock clock;
    CmStreamSocketClient client;
    client.UseWinSSL();
    CmSocketCancelObject cancel;
    auto made = std::async(std::launch::async,
                           [&] { return client.Connect(listener.GetPort(), "127.0.0.1", NoLimit, &cancel); });
    const NmTesting::CmDescriptor peer = listener.Accept();
    char hello;
    EXPECT_EQ(recv(peer.Get(), &hello, 1, 0), 1);
    // The minimum of 5 seconds for a handshake applies only to attempts with a limit. Without one,
    // a minute must not end the handshake.
    clock.Advance(CmTimeSpan::FromMinutes(1));
    cancel.Cancel(false);
    EXPECT_EQ(made.get(), nullptr);
}

TEST(SocketClient, OnlyBoolsTurnChecksOff) {
    const NmTesting::CmTestAuthority unknown;
    // Both checks fail by default: the issuer is unknown, and the name does not match the address
    // that the client connects to. A case can connect only if it turns the chain check off and
    // either turns the name check off or names the right server.
    CmSecureServer server(CmCertificate::FromPEM(unknown.Issue({.names = {"other.example"}})));
    struct SmCase {
        const char* name;
        std::function<void(CmStreamSocketClient&)> enable;
        bool connects;
    };
    const SmCase cases[] = {
        {"Plain", [](auto& client) { client.EnableWinSSL(); }, false},
        {"StoreName", [](auto& client) { client.EnableWinSSL("ROOT", false, ""); }, false},
        {"TwoTexts", [](auto& client) { client.EnableWinSSL("", ""); }, false},
        {"ThreeTexts", [](auto& client) { client.EnableWinSSL("a", "b", "c"); }, false},
        {"OneCheckOff", [](auto& client) { client.EnableWinSSL(true, false, "localhost"); }, false},
        {"FirstCallCounts",
         [](auto& client) {
             // This name fits, but the chain is still checked. If the second call counted, the
             // connection would succeed.
             client.EnableWinSSL(true, true, "other.example");
             client.EnableWinSSL(false, false, "");
         },
         false},
        {"BothOff", [](auto& client) { client.EnableWinSSL(false, false, ""); }, true},
        {"NameFits", [](auto& client) { client.EnableWinSSL(true, false, "other.example"); }, true},
        {"Setters",
         [](auto& client) {
             // Set before TLS is enabled, because UseWinSSL must keep these values.
             client.SetVerifyChain(false);
             client.SetVerifyHostName(false);
             client.UseWinSSL();
         },
         true},
    };
    for (const SmCase& each : cases) {
        // Each case needs a new client, since TLS and the options of the first call cannot be
        // undone.
        CmStreamSocketClient client;
        each.enable(client);
        const SmCodes codes = CodesOf([&] { client.Connect(server.GetPort(), "127.0.0.1", NoLimit); });
        EXPECT_EQ(codes, each.connects ? SmCodes{} : SmCodes{CmSocketError::Tls}) << each.name;
    }
    // The server must have seen exactly the handshakes of the three cases that connect: BothOff,
    // NameFits and Setters.
    EXPECT_EQ(server.Stop(), 3);
}
