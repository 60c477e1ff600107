// One session with a mobile server: it agrees a key and logs in, or joins the session of another client, keeps the
// session alive from a timer thread, and owns the streams that it opens.
//
// The caller and the timer share one link, and hold mLock for a whole exchange on it. A keep-alive can take long, so
// Login and Disconnect first end it through mKeepAliveCanceller instead of waiting for the lock. Cancel uses the other
// canceller and never disturbs a keep-alive, whose loss could end the session. Streams have links of their own.
//
// A timeout covers the whole call, which never takes longer than the options' request timeout. Threads: one at a time,
// except for Cancel. Failures: CmMobileServerConnectionError, and CmMobileServerChannelError from
// UseExistingConnection.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "Primitives/Lock/CriticalSection.h"
#include "Primitives/Thread/ThreadTimer.h"
#include "Toolkits/MobileServerClient/ClientStream.h"
#include "Toolkits/MobileServerClient/ServerLink.h"
#include "Toolkits/MobileServerProtocol/Credentials.h"

namespace NmMobileServerCommunication {

struct SmLoginResult {
    bool NativeStreamingAvailable = false;
    bool NativeStreamingRequired = false;
};

enum class SmKeepAlive { No, Yes };

// Returns two thirds of the session's timeout, but at least one second.
NmTimeStamp::CmTimeSpan GetKeepAliveInterval(NmTimeStamp::CmTimeSpan sessionTimeout);

class CmMobileServerClientConnection {
public:
    explicit CmMobileServerClientConnection(const SmServerAddress& server, const SmClientOptions& options = {})
        : mServer(server), mOptions(options) {}
    ~CmMobileServerClientConnection() { Disconnect(); }

    // These apply to what is opened later. An empty URI selects the default.
    void SetCommunicationRequestUri(const std::string& uri) { mCommunicationUri = uri; }
    void SetMediaRequestUri(const std::string& uri) { mMediaUri = uri; }

    SmConnectionInfo Connect(NmTimeStamp::CmTimeSpan timeout = NoTimeout);
    // If the server refuses, the error's cause is a CmLoginRefusedError.
    SmLoginResult Login(const std::string& userName, const std::string& password, SmPasswordKind kind,
                        NmTimeStamp::CmTimeSpan timeout = NoTimeout);
    // Replaces Connect and Login, and sends nothing. A connection that keeps the session alive also ends it.
    void UseExistingConnection(const std::string& connectionId, SmKeepAlive keepAlive,
                               NmTimeStamp::CmTimeSpan sessionTimeout, NmTimeStamp::CmTimeSpan openTimeout = NoTimeout);
    // Closes all streams and ends the session. It does not wait for the server and does not fail.
    void Disconnect();
    // Makes the current and all later network calls of the connection and its streams fail, until the canceller of the
    // options is reset.
    void Cancel() { mOptions.canceller->Cancel(); }

    // The stream lives until CloseClientStream or Disconnect. Nothing is sent yet.
    ImClientNativeStream* OpenClientNativeStream(const std::string& cameraId);
    // Always fails.
    ImClientTranscodedStream* OpenClientTranscodedStream(const std::string& cameraId);
    // Does nothing if the stream is not one of ours.
    void CloseClientStream(ImClientStream* stream);

private:
    using Lock = NmThread::CmScopedCriticalSectionLock;
    enum class SmState { Created, Connected, LoggedIn };

    class CmLiveMessageTimer final : public NmThread::CmThreadTimer {
    public:
        explicit CmLiveMessageTimer(CmMobileServerClientConnection& connection) : mConnection(connection) {}
        ~CmLiveMessageTimer() override { Cancel(); }

    private:
        bool OnTimer(void*) override;
        CmMobileServerClientConnection& mConnection;
    };

    void CheckNotConnected() const;
    void CheckConnected() const;
    NmThread::CmDeadline GetDeadline(NmTimeStamp::CmTimeSpan timeout) const;
    void OpenLink(const NmThread::CmDeadline& deadline) NM_REQUIRES(mLock);
    void StartKeepAlive(NmTimeStamp::CmTimeSpan sessionTimeout);
    void SendKeepAlive();
    template <class Stream>
    Stream* OpenStream(std::unique_ptr<Stream> stream, const std::string& cameraId, const char* notLoggedIn);

    const SmServerAddress mServer;
    const SmClientOptions mOptions;
    std::string mCommunicationUri, mMediaUri;
    SmState mState = SmState::Created;
    std::string mConnectionId;                    // Constant while the timer runs.
    std::optional<CmKeyAgreement> mKeyAgreement;  // Exists from Connect until the log-in.
    std::vector<std::unique_ptr<ImClientStream>> mStreams;

    NmThread::CmCriticalSection mLock{"CmMobileServerClientConnection"};
    std::unique_ptr<CmServerLink> mLink NM_GUARDED_BY(mLock);
    std::uint32_t mSequenceId NM_GUARDED_BY(mLock) = 1;
    CmCanceller mKeepAliveCanceller;
    CmLiveMessageTimer mTimer{*this};
};

}  // namespace NmMobileServerCommunication
