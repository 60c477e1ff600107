/*
 * Runs a connection through its states, using one thread to open the socket, one to write and one
 * to read. DoConnect builds the connect request and starts the connect thread; OnSocketConnected
 * then starts the writer and reader, and the server's answer, handled in OnMethodResponse, makes
 * the state Connected. Multicast skips the first two steps and has a reader but no writer. Each
 * new start first goes through DoDisconnect, which leaves no thread running. State changes happen
 * under the state lock, and late reports from threads are recognised by the state they find there.
 */
#include "Toolkits/ImageServerConnection/ImageServerConnection.h"

#include <utility>

#include "Primitives/Common/Strings.h"
#include "Primitives/Xerces/Xerces.h"
#include "Toolkits/ImageServerConnection/CameraConnectThread.h"
#include "Toolkits/ImageServerConnection/CameraReadThread.h"
#include "Toolkits/ImageServerConnection/CameraWriteThread.h"
#include "Toolkits/ImageServerConnection/MulticastCameraReadThread.h"

namespace NmImageServer {
namespace {

using Lock = NmThread::CmScopedCriticalSectionLock;
using State = SmConnectionState;

// DoConnect resets the counter to this value, so the first request after a connect gets id 1.
constexpr std::uint32_t ConnectRequestId = 0;

// Takes ownership, so the thread object is destroyed here. Call it without the state lock, because
// the thread may need that lock to finish. Thread errors are swallowed so that DoDisconnect can go
// on with its remaining steps.
void StopAndJoin(std::unique_ptr<CmStopableThread> thread) {
    if (!thread) return;
    try {
        thread->Stop();
        thread->Join();
    } catch (const NmThread::CmThreadError&) {
    }
}

}  // namespace

CmImageServerConnection::CmImageServerConnection() : mSocketClient(std::make_unique<NmSocket::CmStreamSocketClient>()) {
    mSocketClient->Open();
}

// If a derived destructor has already disconnected, there are no threads or socket left to handle,
// but OnConnectionReset is signalled once more, so the signalling must still exist here.
CmImageServerConnection::~CmImageServerConnection() { Disconnect(); }

void CmImageServerConnection::SetSignalling(CmImageServerSignalling* signalling) {
    const Lock api(mApiLock);
    // The old signalling gets its last OnConnectionReset here. After this no thread runs, so the
    // pointer can change although the threads read it without a lock.
    DoDisconnect();
    mSignalling = signalling;
    if (mSignalling) mSignalling->OnConnectionReset();
}

// --- Connecting and disconnecting ---

bool CmImageServerConnection::Connect(const SmConnectTarget& target) {
    const Lock api(mApiLock);
    SmConnectTarget plain = target;
    plain.alwaysStandardJpeg = false;
    return DoConnect(std::move(plain), /*transcode=*/false);
}

bool CmImageServerConnection::Reconnect() {
    const Lock api(mApiLock);
    // DoConnect overwrites the stored configuration with the target's, so the current one is
    // copied into the target first. It may have come from the server or from SetConfiguration.
    mTarget.configuration = GetConfiguration();
    // The stored deadline was meant for the earlier attempt and may have passed by now.
    mTarget.deadline = NmThread::CmDeadline::Never();
    return DoConnect(mTarget, mFormat.transcode);
}

// Holds the API lock while it waits, so other calls that need this lock wait too. The connect
// thread takes only the state lock and can still finish. Afterwards the state may still be
// Connecting, as the server has yet to answer.
void CmImageServerConnection::AwaitSocket() {
    const Lock api(mApiLock);
    if (mConnectThread) mConnectThread->Join();
}

bool CmImageServerConnection::DoConnect(SmConnectTarget target, bool transcode) {
    // The old reader must be gone before the ids start again, or a late answer could be matched to
    // a new request with the same id.
    DoDisconnect();
    mTarget = std::move(target);
    mFormat.alwaysStandardJpeg = mTarget.alwaysStandardJpeg;
    mFormat.transcode = transcode;
    mRequestCounter = ConnectRequestId;
    std::string request = mBuilder.BuildConnectRequest(ConnectRequestId, mTarget.cameraId, mTarget.params, mFormat,
                                                       mCapabilities, mOptions);
    // The state is Disconnected at this point, but the target and format have already been
    // replaced.
    if (request.empty()) return false;
    if (mTarget.useTls) mSocketClient->EnableWinSSL();
    mConnectThread = std::make_unique<CmCameraConnectThread>(mTarget, mTimeouts, *mSocketClient, *this);

    const Lock lock(mStateLock);
    mConfiguration = mTarget.configuration;
    mConnectRequest = std::move(request);
    // Later calls of the setters do not change these values, so the reader parses by the same
    // settings that the connect request was built with.
    mReaderSettings = {mCapabilities.privacyMask, mCapabilities.multipartData, mOptions.includeSignatures, mTimeouts};
    // All the fields the thread hands on are set by now. If Run throws, the state is still
    // Disconnected.
    mConnectThread->Run(nullptr);  // It needs the state lock before it can report anything.
    SetState(State::Connecting);
    return true;
}

void CmImageServerConnection::OnSocketConnected(NmSocket::CmStreamSocketConnection* socket,
                                                const std::string& failure) {
    {
        const Lock lock(mStateLock);
        // Stored even if a disconnect has begun. DoDisconnect joins this thread before it fetches
        // the socket, so it finds the socket here and closes it.
        mSocket = socket;
        if (mState != State::Connecting) return;
        if (socket != nullptr) {
            mWriteThread = std::make_unique<CmCameraWriteThread>(*socket, *this);
            mReader = std::make_unique<CmCameraReadThread>(*socket, mReaderSettings, *this);
            // Queued before the writer runs, so it is the first request to go out. The text is
            // moved away, since each connect builds its own.
            if (!mWriteThread->QueueRequest({std::move(mConnectRequest), ConnectRequestId, SmHold::UntilAnswered}))
                NM_THROW(NmError::CmError, "The connect request could not be queued!");
            mWriteThread->Run(nullptr);
            mReader->Run(nullptr);
            return;
        }
        SetState(State::Disconnected, SmConnectionError::NotSetUp, failure);
    }
    // Called without the state lock. The pointer cannot change meanwhile, because SetSignalling
    // has to join this thread first.
    if (mSignalling) mSignalling->OnConnectRejected();
}

bool CmImageServerConnection::ConnectUpdate(const CmConnectParams& params) {
    const Lock api(mApiLock);
    return mSupportsConnectUpdate && DoConnectUpdate(params);
}

bool CmImageServerConnection::DoConnectUpdate(const CmConnectParams& params) {
    if (!mSupportsConnectUpdate) return true;
    // Kept even if the request is not queued, so that a later Reconnect uses the newest
    // parameters.
    mTarget.params = params;
    const std::uint32_t id = GetNextRequestId();
    const std::string text = mBuilder.BuildConnectUpdateRequest(id, params);
    return SendRequest({text, id, SmHold::UntilAnswered, params.GetStreamId().empty() ? "adaptive" : ""});
}

void CmImageServerConnection::Disconnect() {
    const Lock api(mApiLock);
    DoDisconnect();
}

void CmImageServerConnection::DoDisconnect() {
    {
        // From here on the threads report no failures, and the connect thread starts no others.
        const Lock lock(mStateLock);
        SetState(State::Lost);
    }
    // Until this thread has ended, it may still store a socket or start the reader and writer.
    // Only then are the three members below final.
    StopAndJoin(std::move(mConnectThread));

    std::unique_ptr<CmStopableThread> reader, writer;
    NmSocket::CmStreamSocketConnection* socket = nullptr;
    {
        // The pointers are moved out under the lock, but the threads are joined without it. A
        // reader waiting for the state lock in OnMethodResponse could otherwise never end.
        const Lock lock(mStateLock);
        reader = std::move(mReader);
        writer = std::move(mWriteThread);
        socket = std::exchange(mSocket, nullptr);
    }
    if (socket != nullptr) socket->Shutdown();  // This ends a read or a write that is blocked.
    StopAndJoin(std::move(reader));
    StopAndJoin(std::move(writer));
    try {
        // Comes after both joins because the reader and writer work on a reference to this socket,
        // which the client owns. An error here must not keep the state from reaching Disconnected.
        if (socket != nullptr) mSocketClient->Disconnect(*socket);
    } catch (const NmSocket::CmSocketError&) {
    }
    {
        const Lock lock(mStateLock);
        SetState(State::Disconnected);
    }
    // Signalled even if nothing was connected, so each connect attempt begins with a reset.
    if (mSignalling) mSignalling->OnConnectionReset();
}

// Sets the error and text along with the state, so none is left over from an earlier state. It
// also ends multicast, so StartMulticast must set that flag after this call.
void CmImageServerConnection::SetState(State state, SmConnectionError error, const std::string& errorText) {
    mState = state;
    mError = error;
    mErrorText = errorText;
    mIsMulticastActive = false;
}

// --- Multicast ---

void CmImageServerConnection::PrepareMulticast(const std::string& group, std::uint16_t port,
                                               std::optional<std::uint32_t> source, const std::string& configuration,
                                               const std::string& privacyMask, std::int32_t privacyMaskVersion) {
    const Lock api(mApiLock);
    mTarget.host = group;
    mTarget.port = port;
    // Cleared first, so that a malformed configuration, or one without a camera element, leaves an
    // empty id and not that of the previous device.
    mTarget.cameraId.clear();
    if (const Document document = TryLoadXml(configuration))
        if (const auto camera = document->SelectSingleNode("/camera"))
            camera->GetAttributeValue("cameraid", mTarget.cameraId);
    mMulticastSource = source;
    mMulticastMask = NmCommon::TrimCopy(privacyMask);
    mPrivacyMaskVersion = privacyMaskVersion;

    const Lock lock(mStateLock);
    mConfiguration = configuration;
    // DoConnect fills the same target, configuration and reader settings, so a connect between
    // this call and StartMulticast replaces what was prepared.
    mReaderSettings = {.privacyMasks = mCapabilities.privacyMask, .timeouts = mTimeouts};
}

void CmImageServerConnection::PrepareMulticast(const std::string& group, std::uint16_t port,
                                               const std::string& configuration) {
    // Held across both steps, so that StartMulticast cannot run while masks are still on. The
    // other overload takes the lock again, which relies on it being recursive.
    const Lock api(mApiLock);
    PrepareMulticast(group, port, std::nullopt, configuration, {}, 0);
    const Lock lock(mStateLock);
    mReaderSettings.privacyMasks = false;
}

bool CmImageServerConnection::StartMulticast() {
    const Lock api(mApiLock);
    DoDisconnect();
    // No request was sent, hence the special id. It follows the disconnect so that the signalling
    // hears of the reset first.
    SignalPlaybackRequest(SmPlaybackRequest::Live, UnrequestedId);
    {
        const Lock lock(mStateLock);
        // The state comes first, or nobody would hear of a reader that fails at once.
        SetState(State::Connected);
        mIsMulticastActive = true;
        try {
            mReader = std::make_unique<CmMulticastCameraReadThread>(mTarget.host, mTarget.port, mMulticastSource,
                                                                    mMulticastMask, mReaderSettings, *this);
            mReader->Run(nullptr);
            return true;
        } catch (const NmError::CmError&) {
            SetState(State::Disconnected, SmConnectionError::NotSetUp);
        }
    }
    if (mSignalling) mSignalling->OnConnectRejected();
    return false;
}

// --- Requests ---

std::uint32_t CmImageServerConnection::GetNextRequestId() {
    // Ids run from 0 to RequestIdCount - 1 and then start again at 0, which is also the id of the
    // connect request.
    mRequestCounter = (mRequestCounter + 1) % RequestIdCount;
    return mRequestCounter;
}

bool CmImageServerConnection::CanSendRequest() const {
    const Lock lock(mStateLock);
    return mState == State::Connected && mWriteThread && !mWriteThread->IsFull();
}

bool CmImageServerConnection::SendRequest(const CmRequest& request) {
    const Lock lock(mStateLock);
    // An empty text means that there is nothing to send. During multicast the state is Connected
    // but there is no writer, so requests are turned down.
    return !request.text.empty() && mState == State::Connected && mWriteThread && mWriteThread->QueueRequest(request);
}

void CmImageServerConnection::SignalPlaybackRequest(SmPlaybackRequest kind, std::uint32_t requestId) {
    if (mSignalling) mSignalling->OnPlaybackRequest(kind, requestId);
}

// --- Responses ---

void CmImageServerConnection::EndHold(std::uint32_t requestId) {
    const Lock lock(mStateLock);
    // After a refusal or during a disconnect the hold is left in place, so requests still waiting
    // are not released.
    if (mWriteThread && (mState == State::Connecting || mState == State::Connected))
        mWriteThread->ResponseReceived(requestId);
}

void CmImageServerConnection::ApplyConnectResponse(const CmConnectResponse& response) {
    if (!response.connected) {
        mPrivacyMaskVersion = NoMaskVersion;
        // Only the state changes. This runs on the read thread, which cannot join itself, so the
        // socket and threads stay until the next disconnect.
        SetState(State::Disconnected, SmConnectionError::Refused, response.errorReason);
        return;
    }
    // Reconnect passes this text on as the target's configuration, so the server's XML is then not
    // taken again.
    if (mConfiguration.empty()) mConfiguration = response.cameraXml;
    mPrivacyMaskVersion = response.privacyMaskVersion;
    mSupportsConnectUpdate = response.connectUpdateSupported;
    mAdaptiveStreamingVersion = response.adaptiveStreamingVersion;
    SetState(State::Connected);
}

void CmImageServerConnection::OnMethodResponse(std::unique_ptr<CmResponseBase> response) {
    // Dropped before EndHold, so this answer neither ends a hold nor reaches the signalling.
    if (response->GetKind() == SmResponseKind::ChangeLiveAdaptiveStreaming) return;
    bool wasConnected = false;
    void (CmImageServerSignalling::*notice)() = nullptr;
    {
        const Lock lock(mStateLock);
        // Read before the response is applied. For an accepted connect the state was Connecting,
        // so this is false and the signalling gets OnConnected but no OnResponse.
        wasConnected = mState == State::Connected;
        const auto* connect = response->As<CmConnectResponse>();
        const auto* update = response->As<CmConnectUpdateResponse>();
        if (mState == State::Connecting && connect != nullptr) {
            ApplyConnectResponse(*connect);
            notice = connect->connected ? &CmImageServerSignalling::OnConnected
                                        : &CmImageServerSignalling::OnConnectRejected;
        } else if (wasConnected && update != nullptr && !update->connected) {
            // The signalling first gets the refused update as a response, unless it is stale, and
            // then OnDisconnected. The reason can be read with GetLossText.
            SetState(State::Lost, SmConnectionError::Refused, update->errorReason);
            notice = &CmImageServerSignalling::OnDisconnected;
        }
    }
    // Follows the state change, so that a refusal releases nothing, and precedes the move of the
    // response, whose id it needs.
    EndHold(response->GetRequestId());
    if (!mSignalling) return;
    if (wasConnected && !IsStaleResponse(*response)) mSignalling->OnResponse(std::move(response));
    if (notice != nullptr) (mSignalling->*notice)();
}

void CmImageServerConnection::OnMediaResponse(std::unique_ptr<CmMediaResponse> response) {
    // A stale image still answers its request, so the hold ends even if the image is dropped.
    EndHold(response->GetRequestId());
    if (mSignalling && !IsStaleResponse(*response)) mSignalling->OnMediaResponse(std::move(response));
}

void CmImageServerConnection::OnResponseIgnored(std::uint32_t requestId) {
    EndHold(requestId);
    if (mSignalling) mSignalling->OnResponseIgnored(requestId);
}

void CmImageServerConnection::OnLiveStatus(std::unique_ptr<CmLiveStatusInfoResponse> response) {
    if (mSignalling) mSignalling->OnLiveStatus(std::move(response));
}

void CmImageServerConnection::OnReaderNotice(std::uint32_t first, std::uint32_t second) {
    if (mSignalling) mSignalling->OnMulticastNotification(first, second);
}

void CmImageServerConnection::OnConnectionLost(const std::string& reason) {
    const Lock lock(mStateLock);
    // The reader and the writer may both report the same loss. The first sets Lost and the second
    // stops here, so OnDisconnected comes once. A loss while Connecting is also signalled this
    // way, not as a rejection.
    if (mState != State::Connected && mState != State::Connecting) return;
    SetState(State::Lost, SmConnectionError::None, reason);
    // The state lock is still held, so state queries and requests from other threads wait until
    // the callback returns.
    if (mSignalling) mSignalling->OnDisconnected();
}

// --- Configuration and settings ---

CmImageServerConnection::Document CmImageServerConnection::TryLoadXml(const std::string& text) {
    try {
        return NmXerces::CmXmlWrapper::LoadXml(text);
    } catch (const NmXerces::CmXmlError&) {
        return nullptr;
    }
}

CmImageServerConnection::Document CmImageServerConnection::GetConfigurationDocument() const {
    // The two calls lock separately. If the connection is lost in between, the result is still the
    // stored configuration.
    return IsConnected() ? TryLoadXml(GetConfiguration()) : nullptr;
}

std::string CmImageServerConnection::GetConfiguration() const {
    const Lock lock(mStateLock);
    return mConfiguration;
}

// Changes only the stored text. The server is not told, but the next Reconnect uses it.
void CmImageServerConnection::SetConfiguration(const std::string& configuration) {
    const Lock lock(mStateLock);
    mConfiguration = configuration;
}

SmConnectionState CmImageServerConnection::GetState() const {
    const Lock lock(mStateLock);
    return mState;
}

SmConnectionError CmImageServerConnection::GetErrorCode() const {
    const Lock lock(mStateLock);
    return mState == State::Disconnected ? mError : SmConnectionError::None;
}

std::string CmImageServerConnection::GetErrorText() const {
    const Lock lock(mStateLock);
    return mState == State::Disconnected ? mErrorText : std::string();
}

std::string CmImageServerConnection::GetLossText() const {
    const Lock lock(mStateLock);
    return mState == State::Lost ? mErrorText : std::string();
}

// The target is guarded by the API lock, so this and the next three getters can wait as long as a
// running AwaitSocket or Disconnect.
std::string CmImageServerConnection::GetCameraId() const {
    const Lock api(mApiLock);
    return mTarget.cameraId;
}

std::string CmImageServerConnection::GetHost() const {
    const Lock api(mApiLock);
    return mTarget.host;
}

std::uint16_t CmImageServerConnection::GetPort() const {
    const Lock api(mApiLock);
    return mTarget.port;
}

bool CmImageServerConnection::IsUsingTls() const {
    const Lock api(mApiLock);
    return mTarget.useTls;
}

void CmImageServerConnection::SetRequestEncoding(const std::string& encoding) {
    const Lock api(mApiLock);
    mBuilder.SetEncoding(encoding);
}

// Reconnect uses this value, while Connect replaces it with false.
void CmImageServerConnection::SetTranscode(bool transcode) {
    const Lock api(mApiLock);
    mFormat.transcode = transcode;
}

// Width and height last over several connects, as DoConnect overwrites only the other two format
// fields.
void CmImageServerConnection::SetTranscodeWidth(std::int32_t width) {
    const Lock api(mApiLock);
    mFormat.width = width;
}

void CmImageServerConnection::SetTranscodeHeight(std::int32_t height) {
    const Lock api(mApiLock);
    mFormat.height = height;
}

// Goes into both the connect request and the reader settings, so what the server is told matches
// how the reader works.
void CmImageServerConnection::SetPrivacyMaskCapability(bool capable) {
    const Lock api(mApiLock);
    mCapabilities.privacyMask = capable;
}

void CmImageServerConnection::SetMultipartDataCapability(bool capable) {
    const Lock api(mApiLock);
    mCapabilities.multipartData = capable;
}

void CmImageServerConnection::SetIncludeSignatures(bool include) {
    const Lock api(mApiLock);
    mOptions.includeSignatures = include;
}

// Affects only the connect request; the reader settings have no such field.
void CmImageServerConnection::SetIncludeSequenceNumber(bool include) {
    const Lock api(mApiLock);
    mOptions.includeSequenceNumber = include;
}

void CmImageServerConnection::SetIncludeHasMotionFlags(bool include) {
    const Lock api(mApiLock);
    mOptions.includeHasMotionFlags = include;
}

void CmImageServerConnection::SetTimeRestriction(const NmTimeStamp::CmTimeSlice& period) {
    const Lock api(mApiLock);
    mOptions.timeRestriction = period;
}

// A reader gets these only through the settings filled by DoConnect or PrepareMulticast, so for
// multicast call this before PrepareMulticast.
void CmImageServerConnection::SetTimeouts(const SmTimeouts& timeouts) {
    const Lock api(mApiLock);
    mTimeouts = timeouts;
}

}  // namespace NmImageServer
