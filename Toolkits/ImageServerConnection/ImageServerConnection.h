// The client side of one connection to an image server, for one device. It connects, queues requests, and passes every
// response and change of state to a signalling object. It never waits for a response itself.
//
// How a request travels: the owner's thread takes the API lock, builds the text, and passes it to CmCameraWriteThread
// under the state lock. Unless earlier requests wait there, it is written at once. If the request holds, later ones
// wait. The read thread parses the answer, ends the hold under the state lock, and calls the signalling.
//
// The API lock serializes the owner's calls and is taken before the state lock. The connection's own threads only take
// the state lock, which is why a disconnect can join them while it holds the API lock.
//
// All public methods are thread-safe, but a signalling callback must not call them. Methods that send return false if
// nothing was queued. Errors of the request builder and a failure to start a thread are thrown as NmError::CmError.
#pragma once

#include <atomic>
#include <boost/shared_ptr.hpp>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>

#include "Primitives/Lock/CriticalSection.h"
#include "Primitives/Thread/Deadline.h"
#include "Toolkits/ImageServerConnection/Request.h"
#include "Toolkits/ImageServerProtocol/CommandRequestBuilder.h"
#include "Toolkits/ImageServerProtocol/MessageReader.h"
#include "Toolkits/ImageServerProtocol/Signalling.h"

namespace NmSocket {
class CmStreamSocketClient;
class CmStreamSocketConnection;
}  // namespace NmSocket
namespace NmXerces {
class CmXmlDocumentWrapper;
}

namespace NmImageServer {

class CmCameraWriteThread;
class CmStopableThread;

enum class SmConnectionState : std::uint32_t { Disconnected = 1, Connecting = 2, Connected = 3, Lost = 4 };
enum class SmConnectionError : std::uint32_t { None = 0, NotSetUp = 1, Refused = 2 };

// What to connect to.
struct SmConnectTarget {
    std::string host = {};
    std::uint16_t port = 0;
    bool useTls = false;  // After one connect with TLS, all later connects of the object use it.
    std::string cameraId = {};
    CmConnectParams params = {};
    // The device's configuration XML. If it is empty, the "camera" element of the connect response takes its place.
    std::string configuration = {};
    bool alwaysStandardJpeg = false;
    NmThread::CmDeadline deadline = NmThread::CmDeadline::Never();  // For opening the socket.
};

class CmImageServerConnection {
public:
    CmImageServerConnection();
    // The read thread calls a virtual method, so the destructor of the most derived class must call Disconnect.
    virtual ~CmImageServerConnection();

    // Disconnects first. The signalling may be null; otherwise it must outlive the connection or be replaced.
    void SetSignalling(CmImageServerSignalling* signalling);

    // Both disconnect first and return at once. The signalling learns the outcome.
    virtual bool Connect(const SmConnectTarget& target);
    bool Reconnect();
    // Waits until the socket is open or could not be opened, which the target's deadline limits.
    void AwaitSocket();
    // Sends new parameters, such as a fresh token. Returns false if the server does not support that.
    bool ConnectUpdate(const CmConnectParams& params);
    // Stops and joins all threads and closes the socket. Never throws.
    void Disconnect();

    // Stores what StartMulticast needs. Without a source (SSRC), the first sender on the group is accepted.
    void PrepareMulticast(const std::string& group, std::uint16_t port, std::optional<std::uint32_t> source,
                          const std::string& configuration, const std::string& privacyMask,
                          std::int32_t privacyMaskVersion);
    // The same for the first sender and without privacy masks.
    void PrepareMulticast(const std::string& group, std::uint16_t port, const std::string& configuration);
    // Disconnects and starts the multicast reader.
    bool StartMulticast();

    SmConnectionState GetState() const;
    bool IsConnected() const { return GetState() == SmConnectionState::Connected; }
    // The error is only visible in the state Disconnected. The text says why, for example with the
    // server's reason for a refusal.
    SmConnectionError GetErrorCode() const;
    std::string GetErrorText() const;
    // Says why the connection was lost. Empty in all other states.
    std::string GetLossText() const;
    bool SupportsConnectUpdate() const { return mSupportsConnectUpdate; }
    std::int32_t GetPrivacyMaskVersion() const { return mPrivacyMaskVersion; }
    std::string GetCameraId() const;
    std::string GetHost() const;
    std::uint16_t GetPort() const;
    bool IsUsingTls() const;
    std::string GetConfiguration() const;
    virtual std::string GetDeviceName() const { return "Unknown"; }

    void SetRequestEncoding(const std::string& encoding);
    // The following settings take effect at the next connect.
    void SetTranscode(bool transcode);
    void SetTranscodeWidth(std::int32_t width);
    void SetTranscodeHeight(std::int32_t height);
    void SetMultipartDataCapability(bool capable);
    void SetIncludeSignatures(bool include);
    void SetIncludeSequenceNumber(bool include);
    void SetIncludeHasMotionFlags(bool include);
    void SetTimeRestriction(const NmTimeStamp::CmTimeSlice& period);
    void SetTimeouts(const SmTimeouts& timeouts);

protected:
    using Document = boost::shared_ptr<NmXerces::CmXmlDocumentWrapper>;

    // Returns true for a response that must not reach the signalling. Runs on the read thread.
    virtual bool IsStaleResponse(const CmResponseBase&) const { return false; }

    void SetPrivacyMaskCapability(bool capable);
    bool DoConnect(SmConnectTarget target, bool transcode) NM_REQUIRES(mApiLock);
    // Unlike ConnectUpdate, this returns true if the server does not support connect updates.
    bool DoConnectUpdate(const CmConnectParams& params) NM_REQUIRES(mApiLock);
    std::uint32_t GetNextRequestId() NM_REQUIRES(mApiLock);
    // If this returns true, the next SendRequest only fails if the connection is lost in between.
    bool CanSendRequest() const NM_REQUIRES(mApiLock);
    bool SendRequest(const CmRequest& request) NM_REQUIRES(mApiLock);
    void SignalPlaybackRequest(SmPlaybackRequest kind, std::uint32_t requestId) NM_REQUIRES(mApiLock);

    // Returns null unless the connection is established and its configuration is well-formed.
    Document GetConfigurationDocument() const;
    void SetConfiguration(const std::string& configuration);
    // Returns null if the text is not well-formed.
    static Document TryLoadXml(const std::string& text);
    bool IsMulticastActive() const { return mIsMulticastActive; }
    std::int32_t GetAdaptiveStreamingVersion() const { return mAdaptiveStreamingVersion; }

    mutable NmThread::CmCriticalSection mApiLock{"CmImageServerConnection API"};
    CmCommandRequestBuilder mBuilder NM_GUARDED_BY(mApiLock);

private:
    // The threads call the following methods.
    friend class CmCameraConnectThread;
    friend class CmCameraReadThread;
    friend class CmMulticastCameraReadThread;
    friend class CmStopableThread;
    // The failure says why there is no socket.
    void OnSocketConnected(NmSocket::CmStreamSocketConnection* socket, const std::string& failure);
    void OnMethodResponse(std::unique_ptr<CmResponseBase> response);
    void OnMediaResponse(std::unique_ptr<CmMediaResponse> response);
    void OnResponseIgnored(std::uint32_t requestId);
    void OnLiveStatus(std::unique_ptr<CmLiveStatusInfoResponse> response);
    void OnReaderNotice(std::uint32_t first, std::uint32_t second);
    void OnConnectionLost(const std::string& reason);

    void ApplyConnectResponse(const CmConnectResponse& response) NM_REQUIRES(mStateLock);
    void EndHold(std::uint32_t requestId);
    void SetState(SmConnectionState state, SmConnectionError error = SmConnectionError::None,
                  const std::string& errorText = {}) NM_REQUIRES(mStateLock);
    void DoDisconnect() NM_REQUIRES(mApiLock);

    SmConnectTarget mTarget NM_GUARDED_BY(mApiLock);
    SmImageFormat mFormat NM_GUARDED_BY(mApiLock);
    SmClientCapabilities mCapabilities NM_GUARDED_BY(mApiLock);
    SmImageServerConnectOptions mOptions NM_GUARDED_BY(mApiLock);
    SmTimeouts mTimeouts NM_GUARDED_BY(mApiLock);
    std::optional<std::uint32_t> mMulticastSource NM_GUARDED_BY(mApiLock);
    std::string mMulticastMask NM_GUARDED_BY(mApiLock);
    std::uint32_t mRequestCounter NM_GUARDED_BY(mApiLock) = 0;
    std::unique_ptr<CmStopableThread> mConnectThread NM_GUARDED_BY(mApiLock);
    // The connect thread uses the client while it runs.
    const std::unique_ptr<NmSocket::CmStreamSocketClient> mSocketClient;

    mutable NmThread::CmCriticalSection mStateLock{"CmImageServerConnection state"};
    SmConnectionState mState NM_GUARDED_BY(mStateLock) = SmConnectionState::Disconnected;
    SmConnectionError mError NM_GUARDED_BY(mStateLock) = SmConnectionError::None;
    std::string mErrorText NM_GUARDED_BY(mStateLock);
    std::string mConfiguration NM_GUARDED_BY(mStateLock);
    std::string mConnectRequest NM_GUARDED_BY(mStateLock);  // sent once the socket is open
    SmReaderSettings mReaderSettings NM_GUARDED_BY(mStateLock);
    NmSocket::CmStreamSocketConnection* mSocket NM_GUARDED_BY(mStateLock) = nullptr;  // owned by mSocketClient
    std::unique_ptr<CmCameraWriteThread> mWriteThread NM_GUARDED_BY(mStateLock);
    std::unique_ptr<CmStopableThread> mReader NM_GUARDED_BY(mStateLock);

    // Only changed while none of the threads runs.
    CmImageServerSignalling* mSignalling = nullptr;

    std::atomic<std::int32_t> mPrivacyMaskVersion{NoMaskVersion};
    std::atomic<std::int32_t> mAdaptiveStreamingVersion{0};
    std::atomic<bool> mSupportsConnectUpdate{false};
    std::atomic<bool> mIsMulticastActive{false};
};

}  // namespace NmImageServer
