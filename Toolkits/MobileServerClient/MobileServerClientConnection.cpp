/*
 * Drives a session through its states: Connect leads from Created to Connected, Login to LoggedIn,
 * and Disconnect back to Created, while UseExistingConnection jumps straight to LoggedIn. A state
 * is entered only after its steps have succeeded, so a failed call can be repeated. Connect, Login
 * and the keep-alive each use up a sequence number under mLock, which keeps the numbers in the
 * order of the exchanges. Streams get the connection id and the URIs when they are opened, and
 * Disconnect closes them before it gives the link away for the farewell.
 */
#include "Toolkits/MobileServerClient/MobileServerClientConnection.h"

#include <algorithm>

#include "Primitives/Common/Strings.h"
#include "Toolkits/MobileServerClient/Farewell.h"

namespace NmMobileServerCommunication {

using NmError::CmError;
using NmThread::CmDeadline;
using NmTimeStamp::CmTimeSpan;
using Error = CmMobileServerConnectionError;

// A session timeout of 30 seconds gives 20. One of 1.2 seconds gives 0.8, which is raised to 1, so
// that even a timeout of zero cannot make the timer run without pause.
CmTimeSpan GetKeepAliveInterval(CmTimeSpan sessionTimeout) {
    return std::max(sessionTimeout * 2.0 / 3.0, CmTimeSpan::FromSeconds(1));
}

void CmMobileServerClientConnection::CheckNotConnected() const {
    if (mState != SmState::Created) NM_THROW(CmError, "Mobile server connection is already connected to server!");
}

void CmMobileServerClientConnection::CheckConnected() const {
    if (mState == SmState::Created) NM_THROW(CmError, "Mobile server connection has not been connected to server!");
}

void CmMobileServerClientConnection::OpenLink(const CmDeadline& deadline) {
    mLink =
        std::make_unique<CmServerLink>(mServer, mCommunicationUri, mOptions.timeouts, *mOptions.canceller, deadline);
}

// The earlier deadline wins: with a request timeout of 20 seconds, a caller's 60 becomes 20 and a
// caller's 5 stays 5.
CmDeadline CmMobileServerClientConnection::GetDeadline(CmTimeSpan timeout) const {
    return std::min(CmDeadline::After(timeout), CmDeadline::After(mOptions.timeouts.request));
}

SmConnectionInfo CmMobileServerClientConnection::Connect(CmTimeSpan timeout) {
    // Fixed before mLock is taken, so that waiting for the lock uses up the caller's time as well.
    const CmDeadline deadline = GetDeadline(timeout);
    try {
        CheckNotConnected();
        const Lock lock(mLock);
        OpenLink(deadline);
        // Replaces the agreement of a failed attempt, so each attempt has its own keys.
        mKeyAgreement.emplace().GenerateKeys();
        // The connection id is left empty, as the server assigns it only in its answer.
        const auto response = mLink->Ask<CmConnectResponse>(
            CmConnectRequest({}, mSequenceId++, mKeyAgreement->GetPublicKey()),
            "Response received was not a connect response!", *mOptions.canceller, deadline);
        if (response.GetResult() == SmResult::Error)
            NM_THROW(CmRefusedError, "Connect request failed with reason: " + response.GetReason() + "!",
                     response.GetReason());
        if (!mKeyAgreement->Agree(response.GetPublicKey()))
            NM_THROW(CmError, "Could not generate key for secure user authentication!");

        const SmConnectionInfo info = response.GetConnectionInfo();
        // Set before the timer starts, because each keep-alive sends this id.
        mConnectionId = info.ConnectionId;
        StartKeepAlive(info.Timeout);
        mState = SmState::Connected;
        return info;
    } catch (const CmError& cause) {
        NM_THROW(Error, "Could not connect to server!", Error::Connect, cause);
    }
}

SmLoginResult CmMobileServerClientConnection::Login(const std::string& userName, const std::string& password,
                                                    SmPasswordKind kind, CmTimeSpan timeout) {
    const CmDeadline deadline = GetDeadline(timeout);
    try {
        CheckConnected();
        if (mState == SmState::LoggedIn) NM_THROW(CmError, "A user is already logged in!");
        mKeepAliveCanceller.Cancel();  // The log-in keeps the session alive just as well.
        const Lock lock(mLock);
        // Holding the lock means that the cancelled keep-alive has ended. A reset before that
        // could let it go on, and without one all later keep-alives would fail.
        mKeepAliveCanceller.Reset();
        const auto response =
            mLink->Ask<CmLoginResponse>(CmLoginRequest(mConnectionId, mSequenceId++, mKeyAgreement->Encrypt(userName),
                                                       mKeyAgreement->Encrypt(password), kind),
                                        "Response received was not a login response!", *mOptions.canceller, deadline);
        if (response.GetResult() == SmResult::Error) {
            // The server's text becomes part of an error message, so the connection id, the user
            // name and the password are cut out in case it repeats them.
            const std::string reason = NmCommon::CutOut(response.GetReason(), {mConnectionId, userName, password});
            NM_THROW(CmLoginRefusedError, "Login request failed with reason: " + reason + "!", reason);
        }
        // Only the log-in encrypts anything. After a refusal the keys and the Connected state
        // remain, so Login can be tried again.
        mKeyAgreement.reset();
        mState = SmState::LoggedIn;
        return {response.GetNativeStreamingAvailable(), response.GetNativeStreamingRequired()};
    } catch (const CmError& cause) {
        NM_THROW(Error, "Could not login with user " + userName + "!", Error::Login, cause);
    }
}

void CmMobileServerClientConnection::UseExistingConnection(const std::string& connectionId, SmKeepAlive keepAlive,
                                                           CmTimeSpan sessionTimeout, CmTimeSpan openTimeout) {
    CheckNotConnected();
    const Lock lock(mLock);
    mLink.reset();  // A failed Connect may have left one.
    mConnectionId = connectionId;
    // Without a keep-alive there is no link, so Disconnect will close the streams but send no
    // farewell, and the other client's session goes on.
    if (keepAlive == SmKeepAlive::Yes) {
        OpenLink(GetDeadline(openTimeout));
        StartKeepAlive(sessionTimeout);
    }
    mState = SmState::LoggedIn;
}

void CmMobileServerClientConnection::Disconnect() {
    // Makes a second call harmless, such as the destructor's after an explicit Disconnect.
    if (mState == SmState::Created) return;
    // The streams go first, while the session they belong to still exists on the server.
    mStreams.clear();
    mKeepAliveCanceller.Cancel();
    // Stopped before mLock is taken, because the timer's callback takes it too. It also has to
    // precede the move of mLink, which SendKeepAlive uses without a null check.
    mTimer.Cancel();
    const Lock lock(mLock);
    // The sequence number is not advanced, as nothing else follows in this session. After a failed
    // Connect the state is still Created, so this line is not reached.
    if (mLink) SendFarewell(std::move(mLink), CmDisconnectRequest(mConnectionId, mSequenceId));
    mKeyAgreement.reset();
    mState = SmState::Created;
}

void CmMobileServerClientConnection::StartKeepAlive(CmTimeSpan sessionTimeout) {
    // Disconnect leaves this canceller cancelled, and the keep-alives of a new session would fail
    // at once.
    mKeepAliveCanceller.Reset();
    mTimer.Start(GetKeepAliveInterval(sessionTimeout), nullptr);
}

void CmMobileServerClientConnection::SendKeepAlive() {
    const Lock lock(mLock);
    const auto response = mLink->Ask<CmLiveMessageResponse>(
        CmLiveMessageRequest(mConnectionId, mSequenceId++), "Response received was not a live message response!",
        mKeepAliveCanceller, CmDeadline::After(mOptions.timeouts.keepAlive));
    // The server can change the timeout with each answer. If it now says 45 seconds, the next
    // interval is 30.
    mTimer.SetInterval(GetKeepAliveInterval(response.GetTimeout()));
}

bool CmMobileServerClientConnection::CmLiveMessageTimer::OnTimer(void*) {
    try {
        mConnection.SendKeepAlive();
    } catch (const std::exception&) {
        // The next one reopens the connection.
    }
    // True keeps the timer going even after a failure, so one lost keep-alive does not stop the
    // later ones.
    return true;
}

template <class Stream>
Stream* CmMobileServerClientConnection::OpenStream(std::unique_ptr<Stream> stream, const std::string& cameraId,
                                                   const char* notLoggedIn) {
    CheckConnected();
    if (mState != SmState::LoggedIn) NM_THROW(CmError, notLoggedIn);
    // If this or a later step throws, the unique pointer destroys the stream and mStreams stays as
    // it was.
    stream->Open(mConnectionId, cameraId);
    stream->SetCommunicationRequestUri(mCommunicationUri);
    stream->SetMediaRequestUri(mMediaUri);
    // Taken before the move, which leaves the unique pointer empty. The caller gets the stream but
    // does not own it.
    Stream* const borrowed = stream.get();
    mStreams.push_back(std::move(stream));
    return borrowed;
}

ImClientNativeStream* CmMobileServerClientConnection::OpenClientNativeStream(const std::string& cameraId) {
    try {
        return OpenStream(CmStreamFactory::CreateNativeStream(mServer, mOptions), cameraId,
                          "A user has not logged in on connection!");
    } catch (const CmError& cause) {
        NM_THROW(Error, "Open native stream failed!", Error::OpenStream, cause);
    }
}

ImClientTranscodedStream* CmMobileServerClientConnection::OpenClientTranscodedStream(const std::string& cameraId) {
    try {
        return OpenStream(CmStreamFactory::CreateTranscodedStream(), cameraId,
                          "A user has not loggin in on connection!");
    } catch (const CmError& cause) {
        NM_THROW(Error, "Open transcoded stream failed!", Error::OpenStream, cause);
    }
}

void CmMobileServerClientConnection::CloseClientStream(ImClientStream* stream) {
    // The argument is only compared and not dereferenced, so a null pointer erases nothing.
    std::erase_if(mStreams, [&](const auto& each) { return each.get() == stream; });  // Its destructor closes it.
}

}  // namespace NmMobileServerCommunication
