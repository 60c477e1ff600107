/*
 * Runs one native stream from a server, either pushed live to a handler or played back by the
 * caller, who moves through it and pulls the data. A start connects, requests the stream, follows
 * a redirection if one is selected, and then creates a media channel on the link's socket. Moves
 * travel as commands over the same link, so they and the pulls take turns. The mode decides which
 * calls are accepted, and stopping sends the server a CloseStream. A CmError in a start, move or
 * pull reaches the caller as the cause of a stream error.
 */
#include <optional>

#include "Primitives/Common/Strings.h"
#include "Toolkits/MobileServerClient/ClientStream.h"
#include "Toolkits/MobileServerClient/Farewell.h"
#include "Toolkits/MobileServerClient/Redirection.h"
#include "Toolkits/MobileServerProtocol/ProtocolFormat.h"

namespace NmMobileServerCommunication {
namespace {

using NmError::CmError;
using NmThread::CmDeadline;
using NmTimeStamp::CmTimeStamp;
using Error = CmMobileServerStreamError;

// What distinguishes one move from another, so that a single Move method can serve them all. The
// code is used both for a refusal by the server and for any other failure.
struct SmMove {
    const char* seekType;  // Null if none is sent.
    Error::SmCode code;
    const char* refusal;  // Starts the message for an ERROR answer.
    const char* failure;
};
constexpr SmMove First{"DbStart", Error::MoveFirst, "Move first", "Unable to move first!"};
constexpr SmMove Last{"DbEnd", Error::MoveLast, "Move last", "Unable to move last!"};
constexpr SmMove Next{"NextFrame", Error::MoveNext, "Move next", "Unable to move next!"};
constexpr SmMove Previous{"PrevFrame", Error::MovePrevious, "Move previous", "Unable to move previous!"};
constexpr SmMove NextSequence{"NextSeq", Error::MoveNextSequence, "Move next sequence",
                              "Unable to move to next sequence!"};
constexpr SmMove PreviousSequence{"PrevSeq", Error::MovePrevSequence, "Move previous sequence",
                                  "Unable to move to previous sequence!"};

// The kind is used as an index, so the table must keep the order of SmSeekKind: value 1 gives
// "TimeBefore". A value of 5 or more gives null, and the request then carries the time without a
// seek type.
constexpr SmMove ToTime(SmSeekKind kind) {
    constexpr const char* SeekTypes[] = {"Time", "TimeBefore", "TimeOrBefore", "TimeAfter", "TimeOrAfter"};
    const auto index = static_cast<std::size_t>(kind);
    return {index < std::size(SeekTypes) ? SeekTypes[index] : nullptr, Error::MoveTo, "Move to time",
            "Unable to move to time!"};
}

// No lock protects the members, so calls must not overlap. Another thread can interrupt an
// exchange through the canceller in the options.
class CmClientNativeStream final : public ImClientNativeStream {
public:
    // Connects to nothing yet. The options' canceller is dereferenced without a check, so it must
    // be set.
    CmClientNativeStream(const SmServerAddress& server, const SmClientOptions& options)
        : mServer(server), mOptions(options) {}
    ~CmClientNativeStream() override { Close(); }

    // Only stores the ids; the connection is made by a start. Later requests read them again,
    // CloseStream included, so they must stay the same while a stream runs.
    void Open(const std::string& connectionId, const std::string& cameraId) override {
        mConnectionId = connectionId;
        mCameraId = cameraId;
        mIsOpen = true;
    }
    // Ends either mode. A repeated call finds no media channel and sends nothing. The sequence
    // number and the request settings survive for a later Open.
    void Close() override {
        Stop();
        mIsOpen = false;
    }

    void StartLivePush(SmStreamRequestResult& result, ImResponseHandler& handler) override;
    // Does nothing in playback mode, just as StopPlayback leaves a live push running.
    void StopLive() override {
        if (mMode == SmMode::LivePush) Stop();
    }
    void StartPlayback(SmStreamRequestResult& result) override;
    void StopPlayback() override {
        if (mMode == SmMode::Playback) Stop();
    }

    void MoveFirst(SmBlocking blocking) override { Move(First, blocking); }
    void MoveLast(SmBlocking blocking) override { Move(Last, blocking); }
    void MoveNext(SmBlocking blocking) override { Move(Next, blocking); }
    void MovePrevious(SmBlocking blocking) override { Move(Previous, blocking); }
    void MoveNextSequence(SmBlocking blocking) override { Move(NextSequence, blocking); }
    void MovePrevSequence(SmBlocking blocking) override { Move(PreviousSequence, blocking); }
    void MoveTo(const CmTimeStamp& time, SmSeekKind kind, SmBlocking blocking) override {
        Move(ToTime(kind), blocking, time);
    }
    std::unique_ptr<CmMediaResponse> GetData() override;

    void SetCommunicationRequestUri(const std::string& uri) override { mCommunicationUri = uri; }
    void SetMediaRequestUri(const std::string& uri) override { mMediaUri = uri; }
    // This setting and the three below are read by StartPlayback alone, so a change takes effect
    // at the next playback and live push ignores it.
    void SetTimeRestriction(const NmTimeStamp::CmTimeSlice& slice) override { mTimeRestriction = slice; }
    void SetRequestPrevNextSyncTime(bool on) override { mPrevNextSyncTime = on; }
    void SetRequestMotionAndSequenceId(bool on) override { mMotionAndSequenceId = on; }
    void SetRequestSignatures(bool on) override { mSignatures = on; }

private:
    enum class SmMode { NotStarted, LivePush, Playback };

    void CheckMode(SmMode mode, const char* wrongMode) const;
    void OpenLink(const CmDeadline& deadline);
    // Creates the media channel, unless the result is a redirection.
    void RequestAndSetupStream(const CmCommandRequest& request, SmStreamRequestResult& result,
                               const CmDeadline& deadline);
    void Move(const SmMove& move, SmBlocking blocking, std::optional<CmTimeStamp> time = std::nullopt);
    void Stop();

    SmServerAddress mServer;  // A redirection changes it.
    const SmClientOptions mOptions;
    std::string mCommunicationUri, mMediaUri;
    std::string mConnectionId, mCameraId, mVideoId;
    bool mIsOpen = false;
    SmMode mMode = SmMode::NotStarted;
    // Number of the next command. It goes on counting across starts and is not reset by Close.
    std::uint32_t mSequenceId = 1;
    std::optional<NmTimeStamp::CmTimeSlice> mTimeRestriction;
    // Unset leaves the element out of the request, whereas false is sent explicitly.
    std::optional<bool> mPrevNextSyncTime, mMotionAndSequenceId, mSignatures;
    // Declared before mMedia so that it is destroyed after it, because the media channel borrows
    // this link's socket.
    std::unique_ptr<CmServerLink> mLink;
    std::unique_ptr<ImMediaChannel> mMedia;  // Exists while the server has a stream for us. It borrows mLink's socket.
};

void CmClientNativeStream::CheckMode(SmMode mode, const char* wrongMode) const {
    if (!mIsOpen) NM_THROW(CmError, "Stream has not been opened!");
    if (mMode != mode) NM_THROW(CmError, wrongMode);
}

void CmClientNativeStream::StartLivePush(SmStreamRequestResult& result, ImResponseHandler& handler) {
    try {
        if (!mIsOpen) NM_THROW(CmError, "Client native stream has not been opened!");
        CheckMode(SmMode::NotStarted,
                  "Playback can only be started from unitialized mode. Remember to call StopPlayback()!");
        // One deadline covers connecting, the request, a possible second connection and the start
        // of the push, so these steps share the time.
        const CmDeadline deadline = CmDeadline::After(mOptions.timeouts.request);
        RequestAndSetupStream(CmRequestStreamRequest(mConnectionId, mSequenceId, mCameraId, SmStreamType::Native,
                                                     SmMethodType::Push, SmSignalType::Live),
                              result, deadline);
        // There is no media channel after a redirection. The mode stays NotStarted, so the caller
        // can start again, which then goes to the new server.
        if (result.Status == SmStreamStatus::Redirected) return;
        // Lets the canceller reach the socket while the push starts. The registration ends with
        // this block, so a later Cancel leaves the running stream alone.
        const CmCanceller::CmRegistration registration(*mOptions.canceller, mLink->GetSocket());
        mMedia->StartPush(handler, deadline);
        // Set last, so a failed StartPush leaves NotStarted with a media channel in place. Close
        // still sends CloseStream then, because Stop looks at the channel and not at the mode.
        mMode = SmMode::LivePush;
    } catch (const CmError& cause) {
        NM_THROW(Error, "Unable to start live push mode for stream!", Error::StartLivePush, cause);
    }
}

void CmClientNativeStream::StartPlayback(SmStreamRequestResult& result) {
    try {
        CheckMode(SmMode::NotStarted,
                  "Playback can only be started from unitialized mode. Remember to call StopLivePush()!");
        CmRequestStreamRequest request(mConnectionId, mSequenceId, mCameraId, SmStreamType::Native, SmMethodType::Pull,
                                       SmSignalType::Playback);
        if (mTimeRestriction) request.AddTimeRestriction(*mTimeRestriction);
        if (mPrevNextSyncTime) request.AddRequestPrevNextSyncTime(*mPrevNextSyncTime);
        if (mMotionAndSequenceId) request.AddRequestMotionAndSequenceId(*mMotionAndSequenceId);
        if (mSignatures) request.AddRequestSignatures(*mSignatures);
        request.AddBlocking(true);
        RequestAndSetupStream(request, result, CmDeadline::After(mOptions.timeouts.request));
        if (result.Status != SmStreamStatus::Redirected) mMode = SmMode::Playback;
    } catch (const CmError& cause) {
        NM_THROW(Error, "Unable to start playback on stream!", Error::StartPlayback, cause);
    }
}

// Drops the media channel first, since it must not outlive the socket it borrows. The new link is
// built before the old one is released, so if that throws, the old link remains.
void CmClientNativeStream::OpenLink(const CmDeadline& deadline) {
    mMedia.reset();
    mLink =
        std::make_unique<CmServerLink>(mServer, mCommunicationUri, mOptions.timeouts, *mOptions.canceller, deadline);
}

void CmClientNativeStream::RequestAndSetupStream(const CmCommandRequest& request, SmStreamRequestResult& result,
                                                 const CmDeadline& deadline) {
    OpenLink(deadline);
    const std::string serverIP = mLink->GetSocket().GetRemoteIP();  // The answer may close the connection.
    const auto response = mLink->Ask<CmRequestStreamResponse>(
        request, "Response received was not a request stream response!", *mOptions.canceller, deadline);
    SmRedirectionOffer offer{.videoChannels = response.GetVideoChannels(), .serverIP = serverIP};
    // Both conditions are needed: an error with the redirection code but no video channels is
    // treated as an ordinary refusal below.
    offer.isRequired = response.GetErrorCode() == RedirectionErrorCode && !offer.videoChannels.empty();
    if (response.GetResult() == SmResult::Error && !offer.isRequired) {
        const std::string reason = NmCommon::CutOut(response.GetReason(), {mConnectionId});
        NM_THROW(CmRefusedError,
                 "RequestStream request failed with reason: " + reason +
                     " and error code: " + std::to_string(response.GetErrorCode()) + "!",
                 reason);
    }

    // Copied now because SelectRedirection may overwrite mServer.
    const std::string askedHost = mServer.host;
    result.Status = SelectRedirection(offer, mOptions, deadline, mServer);
    if (result.Status != SmStreamStatus::Ready) {
        result.Host = mServer.host;
        result.Port = mServer.port;
    } else if (offer.isRequired) {
        NM_THROW(CmError, "RequestStream response required redirection, but no suitable destination could be found!");
    }
    // Returns before the sequence number advances, so the next start reuses it. Without a media
    // channel, Stop sends no CloseStream.
    if (result.Status == SmStreamStatus::Redirected) {
        result.RedirectingHost = response.GetHostname().empty() ? askedHost : response.GetHostname();
        return;
    }
    // The stream already granted continues on a new link, with the video id from the first answer;
    // RequestStream is not sent again. The URIs are cleared for later starts too, and the empty
    // media URI leaves the channel's own in place.
    if (result.Status == SmStreamStatus::MovedToPort) {
        mCommunicationUri.clear();
        mMediaUri.clear();
        OpenLink(deadline);
    }

    ++mSequenceId;
    mVideoId = response.GetVideoId();
    mMedia = CmChannelFactory::CreateMediaChannel(mLink->GetSocket(), mOptions.timeouts.idle);
    mMedia->SetRequestUri(mMediaUri);
    mMedia->SetVideoId(mVideoId);
}

// Playback mode guarantees that mLink exists. The sequence number is used up even if the exchange
// fails: with 5 stored, the request carries 5 and the next command 6.
void CmClientNativeStream::Move(const SmMove& move, SmBlocking blocking, std::optional<CmTimeStamp> time) {
    try {
        CheckMode(SmMode::Playback, "Unable to move when not in playback mode!");
        CmChangeStreamRequest request(mConnectionId, mSequenceId++, mVideoId);
        if (move.seekType != nullptr) request.AddSeekType(move.seekType);
        if (time) request.AddTime(*time);
        if (blocking == SmBlocking::No) NM_THROW(CmError, "Not implemented yet!");
        const auto response =
            mLink->Ask<CmChangeStreamResponse>(request, "Response received was not a change stream response!",
                                               *mOptions.canceller, CmDeadline::After(mOptions.timeouts.seek));
        // Stricter than the stream request, which rejects only Error: here anything but Ok is a
        // refusal.
        if (response.GetResult() != SmResult::Ok) {
            const std::string message = std::string(move.refusal) +
                                        " request failed with error code: " + std::to_string(response.GetErrorCode());
            NM_THROW(Error, message, move.code,
                     CmRefusedError(NM_LOCATION, message, NmCommon::CutOut(response.GetReason(), {mConnectionId})));
        }
    } catch (const CmError& cause) {
        // MoveFirst alone reports the server's refusal directly.
        if (move.code == Error::MoveFirst && dynamic_cast<const Error*>(&cause) != nullptr) throw;
        // A refused MoveNext therefore arrives as "Unable to move next!", caused by "Move next
        // request failed with error code: ...", itself caused by the CmRefusedError. Both stream
        // errors have the same code.
        NM_THROW(Error, move.failure, move.code, cause);
    }
}

std::unique_ptr<CmMediaResponse> CmClientNativeStream::GetData() {
    try {
        CheckMode(SmMode::Playback, "Unable to get data when not in playback mode!");
        // Makes this pull cancellable, and throws at once if a cancellation is still in force.
        const CmCanceller::CmRegistration registration(*mOptions.canceller, mLink->GetSocket());
        return mMedia->PullData(CmDeadline::After(mOptions.timeouts.seek));
    } catch (const CmError& cause) {
        NM_THROW(Error, "Unable to get data!", Error::GetData, cause);
    }
}

// Without a media channel, as after a redirection or a failed request, it only drops the link.
// Otherwise the channel must be gone before the link is handed to SendFarewell, because it borrows
// that link's socket.
void CmClientNativeStream::Stop() {
    if (mMedia) {
        mMedia->StopPush();  // This ends a live connection, so CloseStream goes out on a new one.
        mMedia.reset();
        SendFarewell(std::move(mLink), CmCloseStreamRequest(mConnectionId, mSequenceId, mVideoId));
        // A first live push uses 1 to start and 2 to close, and the next start sends 3. After
        // playback the number stays, so the next start carries the same one as CloseStream.
        if (mMode != SmMode::Playback) ++mSequenceId;
    }
    mLink.reset();
    mMode = SmMode::NotStarted;
}

}  // namespace

std::unique_ptr<ImClientNativeStream> CmStreamFactory::CreateNativeStream(const SmServerAddress& server,
                                                                          const SmClientOptions& options) {
    return std::make_unique<CmClientNativeStream>(server, options);
}

}  // namespace NmMobileServerCommunication
