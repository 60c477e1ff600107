/*
 * Connects to a host by racing its addresses, and keeps the winning connection in a list. Both
 * Connect overloads lead to ConnectWithin, which wraps failures, and on to ConnectToAny, which
 * looks up the host and runs the race in the calling thread. Its loop starts attempts with
 * DoConnect, waits for all of them in WaitForFirst and moves the ready one on with Continue.
 * CmFurthestFailure collects the failures and decides at the end between an exception and a null
 * result. Sockets are non-blocking during the race, and the winner is made blocking afterwards.
 */
#include "Primitives/Socket/SocketClient.h"

#include <netinet/in.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <exception>
#include <map>
#include <utility>

#include "Primitives/Socket/HostLookup.h"
#include "Primitives/Socket/SharedDescriptor.h"
#include "Primitives/Thread/DebugLine.h"
#include "Primitives/Thread/MultiWait.h"

using NmError::CmError;
using NmError::CmSystemError;
using NmThread::CmDeadline;
using NmThread::CmMultiWaitOS;
using NmTimeStamp::CmTimeSpan;

namespace NmSocket {

namespace {

// How long an address may keep the next one waiting, as RFC 8305, section 8, recommends. One that has accepted the
// connection has longer for the TLS handshake, or a busy server would have to shake hands twice with each client.
constexpr CmTimeSpan AttemptDelay = CmTimeSpan::FromMilliseconds(250);
constexpr CmTimeSpan HandshakeDelay = CmTimeSpan::FromSeconds(1);

// A deadline that is already over. Assigned to nextStart, it lets the next address start in the
// next pass.
CmDeadline Now() { return CmDeadline::After(CmTimeSpan()); }

// Returns the addresses in their order, but with IPv6 and IPv4 by turns, so that a network without one of them delays
// a connection only once (RFC 8305, section 4).
std::vector<const addrinfo*> AlternateFamilies(const addrinfo* first) {
    // Numbers the addresses within their family. For the list A6, B6, C4, D4 the turns are 0, 1,
    // 0, 1, and sorting by turn gives A6, C4, B6, D4.
    std::map<int, int> counts;
    std::vector<std::pair<int, const addrinfo*>> turns;
    for (const addrinfo* each = first; each != nullptr; each = each->ai_next)
        turns.emplace_back(counts[each->ai_family]++, each);
    // The sort must be stable: addresses with the same turn keep their order, so the family that
    // the resolver put first stays first.
    std::ranges::stable_sort(turns, {}, [](const auto& each) { return each.first; });
    std::vector<const addrinfo*> order;
    for (const auto& each : turns) order.push_back(each.second);
    return order;
}

// Keeps the failure of the address that got furthest, because that one says most about the server.
class CmFurthestFailure {
public:
    // Returns true if the call has failed. A cancellation is not caught.
    template <class Call>
    bool Catch(Call&& call) {
        try {
            call();
            return false;
        } catch (const CmError& error) {
            const auto* socketError = dynamic_cast<const CmSocketError*>(&error);
            // If this were recorded like other failures, the loop would go on with the next
            // address after a cancellation.
            if (socketError != nullptr && socketError->GetErrorCode() == CmSocketError::Cancelled) throw;
            // The exception pointer keeps the dynamic type, so a TLS failure is still a
            // CmSocketError when Throw raises it again.
            Add(GetStage(error), std::current_exception());
            return true;
        }
    }
    // Without an error, Throw does nothing if that address got furthest.
    void AddTimeout(const std::exception_ptr& error) { Add(error ? SmStage::Accepted : SmStage::Silent, error); }
    // The error is null if nothing was added or if an expired connection attempt got furthest.
    // ConnectToAny then returns false.
    void Throw() const {
        if (mError != nullptr) std::rethrow_exception(mError);
    }

private:
    // The order of the values is the ranking that Add compares. A refusal ranks above silence
    // because it shows that something answered.
    enum class SmStage { None, Unreachable, Silent, Refused, Accepted, Answered };

    static SmStage GetStage(const CmError& error) {
        if (dynamic_cast<const CmSocketError*>(&error) != nullptr) return SmStage::Answered;  // A failed handshake.
        const auto* cause = NmError::FindCause<CmSystemError>(error);
        // Without a system error among the causes the code is 0, which ends up as Unreachable.
        const std::uint32_t code = cause != nullptr ? cause->GetErrorCode() : 0;
        if (code == CmSystemError::ConnectionRefused) return SmStage::Refused;
        return code == CmSystemError::TimedOut ? SmStage::Silent : SmStage::Unreachable;
    }
    void Add(SmStage stage, const std::exception_ptr& error) {
        // On a tie the earlier error stays. After a timeout (Silent) a refusal replaces it, but a
        // second refusal changes nothing.
        if (stage <= mStage) return;
        mStage = stage;
        mError = error;
    }

    SmStage mStage = SmStage::None;
    std::exception_ptr mError;
};

}  // namespace

// Throws if the connection attempt has failed.
static void CheckConnected(int descriptor) {
    // SO_ERROR holds the outcome of a non-blocking connect once the socket has become ready.
    // Reading it also clears it.
    int error = 0;
    socklen_t length = sizeof error;
    if (getsockopt(descriptor, SOL_SOCKET, SO_ERROR, &error, &length) != 0)
        NM_THROW(CmError, "Error getting error code of non-blocking connection!");
    if (error == 0) return;
    // CmSystemError takes its code from errno, so the socket's error has to be put there first.
    errno = error;
    const CmSystemError cause(NM_LOCATION, "");
    const std::string code = std::to_string(cause.GetErrorCode());
    NM_THROW(CmError, "Establishing connection using non-blocking socket failed! (" + code + ")", cause);
}

// Returns the error instead of throwing it, because a timeout only records it, while Continue
// throws it.
static std::exception_ptr MakeHandshakeError(const CmStreamSocketConnection& connection) {
    const std::string failure = connection.GetSSLHandshakeFailure();
    const CmError cause(NM_LOCATION, failure.empty() ? "The server did not answer the TLS handshake." : failure);
    return std::make_exception_ptr(
        CmSocketError(NM_LOCATION, "Error in initializing WinSSL!", CmSocketError::Tls, cause));
}

CmStreamSocketClient::~CmStreamSocketClient() {
    try {
        // Close can throw, and an exception must not leave a destructor.
        if (mOpen) Close();
    } catch (const std::exception&) {
    }
}

void CmStreamSocketClient::Open() {
    if (mOpen) return;
    InitializeSockets();
    // Set only after the initialization has succeeded, so that Close undoes exactly one
    // initialization for this client.
    mOpen = true;
}

void CmStreamSocketClient::Close() {
    if (!mOpen) return;
    // Disconnect erases the front element, so the loop ends. If a step throws, mOpen stays true
    // and a later Close goes on with the remaining connections.
    try {
        while (!mConnections.empty()) Disconnect(mConnections.front());
        DeinitializeSockets();
        mOpen = false;
    } catch (const CmError& cause) {
        NM_THROW(CmSocketError, "Error closing stream socket client!", CmSocketError::Close, cause);
    }
}

void CmStreamSocketClient::Disconnect(CmStreamSocketConnection& connection) {
    // Compares addresses, not contents: the argument must be the very object that Connect returned
    // a pointer to.
    const auto found = std::find_if(mConnections.begin(), mConnections.end(),
                                    [&](const CmStreamSocketConnection& each) { return &each == &connection; });
    if (found == mConnections.end()) return;
    found->Close();
    // Destroys the object that the parameter refers to, so neither the parameter nor the caller's
    // pointer may be used after this.
    mConnections.erase(found);
}

// Only this function looks at mWinSSLOptionsSet. The single setters still work after it, but
// values they stored earlier are overwritten by the first call.
void CmStreamSocketClient::SetWinSSLOptions(bool verifyHostName, bool verifyChain, const std::string& serverName) {
    if (mWinSSLOptionsSet) return;
    mWinSSLOptionsSet = true;
    mUseWinSSL = true;
    mVerifyHostName = verifyHostName;
    mVerifyChain = verifyChain;
    mServerName = serverName;
}

CmStreamSocketConnection* CmStreamSocketClient::Connect(std::uint16_t port, const std::string& host, CmTimeSpan timeout,
                                                        CmSocketCancelObject* cancel) {
    // Without a deadline each step counts the timeout from its own start. With 10 seconds and two
    // silent addresses, the second starts 250 ms after the first, so the race ends after 10.25
    // seconds, not counting the lookup.
    return ConnectWithin(port, host, {timeout, std::nullopt}, cancel);
}

CmStreamSocketConnection* CmStreamSocketClient::Connect(std::uint16_t port, const std::string& host,
                                                        const CmDeadline& deadline, CmSocketCancelObject* cancel) {
    return ConnectWithin(port, host, {CmTimeSpan(), deadline}, cancel);
}

CmStreamSocketConnection* CmStreamSocketClient::ConnectWithin(std::uint16_t port, const std::string& host,
                                                              const SmLimit& limit, CmSocketCancelObject* cancel) {
    NmThread::WriteDebugDetail("CmStreamSocketClient connecting to : " + host + "on port:" + std::to_string(port));
    NmThread::WriteDebugDetail(mUseWinSSL ? "CmStreamSocketClient using WinSSL"
                                          : "CmStreamSocketClient NOT using WinSSL");
    // The lookup, the certificate check and the error text all use the name without brackets.
    const std::string hostText = RemoveAddressBrackets(host);
    // Used if the caller passes no cancel object. Nothing else can reach it, so it is never
    // signalled, and the functions below need no null check.
    CmSocketCancelObject nobody;
    try {
        CmStreamSocketConnection connection;
        if (!ConnectToAny(port, hostText, limit, cancel != nullptr ? *cancel : nobody, connection)) return nullptr;
        connection.SetMode(CmStreamSocketConnection::Blocking);
        connection.SetLingerValue(true, CmTimeSpan::FromSeconds(5));
        // A list keeps its elements in place, so the returned pointer stays valid while other
        // connections come and go.
        return &mConnections.emplace_back(connection);
    } catch (const CmSocketError&) {
        // Cancellations and TLS failures keep their own codes. Other errors are wrapped below with
        // the code Connect.
        throw;
    } catch (const CmError& cause) {
        NM_THROW(CmSocketError, "Error connecting to port " + std::to_string(port) + " on server " + hostText + "!",
                 CmSocketError::Connect, cause);
    }
}

bool CmStreamSocketClient::ConnectToAny(std::uint16_t port, const std::string& host, const SmLimit& limit,
                                        CmSocketCancelObject& cancel, CmStreamSocketConnection& connection) {
    if (cancel.HandleCancelSignal()) return false;
    std::shared_ptr<const addrinfo> addresses;
    try {
        addresses = LookUpHost(host, limit.deadline.value_or(CmDeadline::After(limit.timeout)), cancel);
    } catch (const CmError&) {
        // If the call was cancelled in the meantime, consume the signal. It must not cancel the next connect.
        if (cancel.HandleCancelSignal()) return false;
        throw;
    }
    // A null list gives an empty order. The loop is then skipped, no failure is recorded, and the
    // call returns false.
    const std::vector<const addrinfo*> order = AlternateFamilies(addresses.get());
    auto next = order.begin();
    CmDeadline nextStart = CmDeadline::Never();
    std::vector<SmPending> pending;
    CmFurthestFailure failure;
    // Each pass either starts one address or waits for one event. The loop ends without a
    // connection when no address is left to start and none is pending.
    while (next != order.end() || !pending.empty()) {
        // With nothing pending there is no reason to wait. Otherwise, if the first address starts
        // at 0 ms and stays silent, the second starts at 250 ms. If the first is refused at 40 ms,
        // the second starts then.
        if (next != order.end() && (pending.empty() || nextStart.IsOver())) {
            nextStart = CmDeadline::After(AttemptDelay);
            // The iterator advances before DoConnect runs, so an address that fails at once is not
            // tried again.
            if (failure.Catch([&] { pending.push_back(DoConnect(**next++, port, limit)); })) nextStart = Now();
            continue;
        }
        const SmWait result = WaitForFirst(pending, next != order.end() ? nextStart : CmDeadline::Never(), cancel);
        if (result == SmWait::Cancelled) return false;
        if (result == SmWait::TimedOut) {
            // The wait also times out when nextStart is reached. In that case no attempt may have
            // expired, nothing is erased, and the next pass starts another address.
            const auto giveUp = [&](const SmPending& each) {
                if (!each.deadline.IsOver()) return false;
                // An expired handshake is recorded with an error and can make the call throw. An
                // expired connection attempt has none, which leads to a null result.
                failure.AddTimeout(each.isShakingHands ? MakeHandshakeError(each.connection) : nullptr);
                return true;
            };
            if (std::erase_if(pending, giveUp) > 0) nextStart = Now();
            continue;
        }
        // WaitForFirst has moved the ready attempt to the front. The reference is not used after
        // the erase below.
        SmPending& first = pending.front();
        const bool wasShakingHands = first.isShakingHands;
        bool isConnected = false;
        if (failure.Catch([&] { isConnected = Continue(first, host, limit); })) {
            pending.erase(pending.begin());
            nextStart = Now();
        } else if (isConnected) {
            connection = first.connection;
            return true;
        } else if (!wasShakingHands) {
            // Done once for each address, just after it has accepted. If that happens at 100 ms,
            // the next start moves from 250 ms to 1100 ms. Repeating it at later handshake steps
            // would hold the next address back again and again.
            nextStart = CmDeadline::After(HandshakeDelay);
        }
    }
    failure.Throw();
    return false;
}

CmStreamSocketClient::SmPending CmStreamSocketClient::DoConnect(const addrinfo& address, std::uint16_t port,
                                                                const SmLimit& limit) {
    const int descriptor = socket(address.ai_family, address.ai_socktype | SOCK_CLOEXEC, address.ai_protocol);
    if (descriptor == InvalidDescriptor) NM_THROW(CmSystemError, "Error creating socket file descriptor!");
    // The looked-up list is const, so the port goes into a copy.
    sockaddr_storage peer{};
    std::memcpy(&peer, address.ai_addr, std::min<std::size_t>(address.ai_addrlen, sizeof peer));
    reinterpret_cast<sockaddr_in&>(peer).sin_port = htons(port);  // IPv6 addresses have the port at the same position.
    CmStreamSocketConnection connection(descriptor, peer);
    connection.SetMode(CmStreamSocketConnection::NonBlocking);
    connection.SetPeerTimeout(DefaultPeerTimeout, SmPeerMust::Answer);  // Also covers the TLS handshake.

    // EINPROGRESS is the normal start of a non-blocking connect. An immediate success needs no
    // path of its own, because a connected socket is writable and the next wait reports it.
    if (connect(descriptor, reinterpret_cast<const sockaddr*>(&peer), address.ai_addrlen) != 0 &&
        errno != EINPROGRESS) {
        const CmSystemError cause(NM_LOCATION, "");
        NM_THROW(CmError, "Error initialing connection on socket!", cause);
    }
    return {.connection = connection, .deadline = limit.deadline.value_or(CmDeadline::After(limit.timeout))};
}

CmStreamSocketClient::SmWait CmStreamSocketClient::WaitForFirst(std::vector<SmPending>& pending, CmDeadline deadline,
                                                                CmSocketCancelObject& cancel) {
    // The cancel event is source 0, so pending[i] is source i + 1.
    std::vector<CmMultiWaitOS::SmSource> sources{cancel.GetCancelEvent()};
    for (const SmPending& each : pending) {
        sources.emplace_back(each.connection.GetDescriptor(), each.activity);
        deadline = std::min(deadline, each.deadline);
    }
    for (;;) {
        const auto ready = CmMultiWaitOS::WaitAny(sources, deadline);
        if (!ready) return SmWait::TimedOut;
        if (*ready > 0) {
            // A result of 2 means pending[1], which changes places with pending[0]. The sources no
            // longer match the attempts afterwards, so they are built anew in each call.
            std::swap(pending.front(), pending[*ready - 1]);
            return SmWait::Ready;
        }
        if (cancel.HandleCancelSignal()) return SmWait::Cancelled;
        // Another connect that shares the cancel object has consumed the signal. Go on.
    }
}

bool CmStreamSocketClient::Continue(SmPending& attempt, const std::string& host, const SmLimit& limit) const {
    if (!attempt.isShakingHands) {
        CheckConnected(attempt.connection.GetDescriptor());
        if (!mUseWinSSL) return true;
        // Certificates are checked against the configured name, or else against the host as the
        // caller gave it, not against the numeric address.
        attempt.connection.StartSSLClientSide(mServerName.empty() ? host : mServerName, mVerifyChain, mVerifyHostName,
                                              limit.timeout.GetMilliseconds());
        attempt.isShakingHands = true;
        // With a timeout for each step, the handshake gets fresh time of at least 5 seconds: a
        // timeout of 1 second gives 5, one of 20 gives 20. A common deadline stays as it is, and
        // so does an attempt without limit.
        if (!limit.deadline && !attempt.deadline.IsNever())
            attempt.deadline = CmDeadline::After(std::max(limit.timeout, CmTimeSpan::FromSeconds(5)));
    }
    // Also runs right after the start of TLS, because the client has to speak first.
    const SmHandshake next = attempt.connection.ContinueSSLHandshake();
    if (next == SmHandshake::Failed) std::rethrow_exception(MakeHandshakeError(attempt.connection));
    // The wait must match what the handshake needs. Waiting for POLLOUT while it wants to read
    // would return at once each time and keep the loop spinning.
    attempt.activity = next == SmHandshake::WantsWrite ? POLLOUT : POLLIN;
    return next == SmHandshake::Done;
}

}  // namespace NmSocket
