/*
 * Drives a client connection through four states: disconnected, connected, playback and live.
 * Connecting parses the description, gets a session and opens a stream object; the first move
 * starts playback on it, and StartLiveStream starts live push instead. A move keeps the server's
 * answer as it is until GetData builds the record from it, while live responses are taken from the
 * handler and built at once. Both kinds of start run through the same redirection loop, which may
 * replace the connection and the stream. Client errors become toolkit errors on the way out.
 */
#include "Toolkits/MobileServer/MobileServerSourceToolkit.h"

#include <utility>

#include "Primitives/Common/Strings.h"
#include "Primitives/HTTP/URL.h"
#include "Primitives/Socket/Socket.h"
#include "Toolkits/Framework/Errors/ToolkitErrors.h"
#include "Toolkits/Framework/Live/DamagedItems.h"
#include "Toolkits/Framework/Playback/PassedRecords.h"
#include "Toolkits/Framework/Properties/SourcePropertySet.h"
#include "Toolkits/MobileServer/LiveInfoStatusPackage.h"
#include "Toolkits/MobileServerClient/Redirection.h"
#include "Toolkits/ToolkitCreators.h"

namespace NmToolkit {
namespace {

using namespace NmMobileServerCommunication;
using NmError::CmError;
using NmThread::CmDeadline;
using NmTimeStamp::CmTimeSpan;
using CmBroken = CmBreakError<ImBreakError::Requested>;
using CmConnectFailed = CmNotConnectedError<ImNotConnectedError::ConnectFailed>;
using CmNotConnected = CmNotConnectedError<ImNotConnectedError::NotConnected>;
using CmUnexpected = CmToolkitIntegrityError<ImToolkitIntegrityError::Unspecified>;

// Counted for each start: servers a, b and c can be tried in turn, and a further redirection by c
// is refused.
constexpr int MostRedirections = 2;

// A value too large for a deadline means no limit. That includes every value with the top bit set.
CmTimeSpan ToSpan(std::uint64_t milliseconds) {
    // So 4294967294 ms is still a limit and 4294967295 is none. GetLiveData's timeout of -1
    // arrives here as 2^64 - 1 and waits without limit.
    return milliseconds < UINT32_MAX ? CmTimeSpan::FromMilliseconds(static_cast<std::int64_t>(milliseconds))
                                     : NoTimeout;
}

// Other schemes are refused, because a misspelt "https" must not lead to a plain connection.
bool ParseServerUri(const std::string& uri, SmServerAddress& address) {
    NmHTTP::SmURL url;
    if (!NmHTTP::ParseURL(uri, url) || !ParseServerAddress(uri, address)) return false;
    // A missing scheme passes as plain HTTP. "htps" is neither empty nor "http" and does not make
    // the address secure, so it is refused.
    return address.isSecure || url.scheme.empty() || NmCommon::EqualsNoCase(url.scheme, "http");
}

// Returns why the server refused, or why it could not be reached, or else the innermost cause, which says for example
// what is wrong with an answer.
std::string GetReason(const CmError& error, const SmConfiguration& configuration) {
    // A server can repeat what it was sent. Matches are cut whatever their case: "the-PASSWORD is
    // not for the-user" becomes "*** is not for ***".
    const auto cutSecrets = [&](const std::string& text) {
        return NmCommon::CutOut(text, {configuration.password, configuration.userName, configuration.connectionId,
                                       configuration.sharedKey});
    };
    if (const auto* refusal = NmError::FindCause<CmRefusedError>(error)) return cutSecrets(refusal->GetReason());
    if (const auto* socketError = NmError::FindCause<NmSocket::CmSocketError>(error))
        return NmSocket::GetSummary(*socketError);
    // Ends at the error that has no further cause, which is `error` itself if nothing is nested in
    // it.
    const CmError* cause = &error;
    while (cause->GetNestedError() != nullptr) cause = cause->GetNestedError();
    return cutSecrets(cause->GetMessage());
}

// The reason becomes the inner error.
template <class Error>
[[noreturn]] void ThrowWithReason(const std::string& details, const std::string& reason) {
    // Without a reason there is no inner error at all, so callers have to expect a null one.
    if (reason.empty()) throw Error(details);
    throw Error(details, Error(reason));
}

// Tells three cases apart: a failure before the log-in, a log-in that the server refused, and a
// log-in that failed in another way. Only the second blames the credentials.
[[noreturn]] void ThrowConnectError(const CmError& error, const SmConfiguration& configuration) {
    const auto* connectionError = dynamic_cast<const CmMobileServerConnectionError*>(&error);
    if (connectionError == nullptr) throw CmUnexpected(error.GetDescription());
    const std::string reason = GetReason(error, configuration);
    if (connectionError->GetErrorCode() != CmMobileServerConnectionError::Login)
        ThrowWithReason<CmConnectFailed>("Failed to connect: " + error.GetMessage(), reason);
    // The message of a failed log-in contains the user name, so these have no details.
    if (NmError::FindCause<CmLoginRefusedError>(error))
        ThrowWithReason<CmAuthorizationError<ImAuthorizationError::InvalidCredentials>>({}, reason);
    // For example, the connection was lost during the log-in, which says nothing about the
    // password.
    ThrowWithReason<CmConnectFailed>({}, reason);
}

// Turns the stored exception back into a live one to read its reason. `cause` must not be null,
// because rethrowing a null exception_ptr is undefined.
[[noreturn]] void ThrowLiveStreamLost(const std::exception_ptr& cause, const SmConfiguration& configuration) {
    try {
        std::rethrow_exception(cause);
    } catch (const CmError& error) {
        ThrowWithReason<CmNotConnected>({}, GetReason(error, configuration));
    } catch (const std::exception& error) {
        ThrowWithReason<CmNotConnected>({}, error.what());
    }
}

// Apart from the reason, only the outermost message is passed on. The inner ones can quote the server, and thus secrets
// that it repeats.
template <std::uint32_t Code>
[[noreturn]] void ThrowStreamError(const std::string& prefix, const CmError& error,
                                   const SmConfiguration& configuration) {
    if (dynamic_cast<const CmMobileServerStreamError*>(&error))
        ThrowWithReason<CmStreamError<Code>>(prefix + error.GetMessage(), GetReason(error, configuration));
    throw CmUnexpected(error.GetDescription());
}

}  // namespace

// Ownership of the new object passes to the caller.
ImToolkit* CreateMobileServerSourceToolkit(const std::string& description) {
    return new CmMobileServerSourceToolkit(description);
}

void CmMobileServerSourceToolkit::Break() {
    // StartLiveStream checks the canceller and publishes its handler under this same lock. A break
    // therefore either comes first and is seen there as cancelled, or comes later and finds the
    // handler.
    const Lock lock(mLock);
    mOptions.canceller->Cancel();
    if (mHandler) mHandler->Break();
}

// The catch blocks call this before they translate an error, because a cancelled socket fails like
// a broken one and would otherwise be reported as a failure of the server.
void CmMobileServerSourceToolkit::ThrowIfBroken() const {
    if (mOptions.canceller->IsCancelled()) throw CmBroken();
}

void CmMobileServerSourceToolkit::CheckConnected() const {
    if (mState == SmState::Disconnected) throw CmNotConnected();
}

// --- Connecting ---

void CmMobileServerSourceToolkit::Connect(const std::set<std::string>& requested, std::set<std::string>& provided,
                                          std::uint64_t timeout) {
    for (const std::string& name : requested) {
        const SmSourceProperty::Flag flag = GetSourcePropertyFlag(name);
        // Flags of several calls add up until Disconnect clears them. An unknown name has the flag
        // None and is not reported as provided.
        mRequestedProperties |= flag;
        if (flag != SmSourceProperty::None) provided.insert(name);
    }
    ConnectSimple(timeout);
}

void CmMobileServerSourceToolkit::ConnectSimple(std::uint64_t timeout) {
    // A break from before this call must not fail it.
    mOptions.canceller->Reset();
    // A connect while connected changes nothing, but it still forgets an earlier break, and in
    // live mode the handler keeps one of its own.
    if (mState == SmState::Live) GetHandler().TakeBreak();
    if (mState != SmState::Disconnected) return;
    try {
        mConfiguration = CmConfigurationParser::Parse(mDescription);
    } catch (const CmError& error) {
        throw CmUnexpected(error.GetDescription());
    }
    // The URI may contain a password, so the error quotes it only after RemoveSecrets.
    if (!ParseServerUri(mConfiguration.serverUri, mServer))
        throw CmInvalidArgumentError<ImInvalidArgumentError::InvalidValue>(
            "/toolkit/config/server_uri", NmHTTP::RemoveSecrets(mConfiguration.serverUri));
    // A timeout of 0 means no limit for a new session, whereas Join gets it as a span of zero.
    if (mConfiguration.useExisting)
        OpenConnection([&] { Join(ToSpan(timeout)); });
    else
        OpenConnection([&] { CreateSession(timeout == 0 ? NoTimeout : ToSpan(timeout)); });
}

// The session was opened elsewhere and is known by its id, so neither Connect nor Login is called.
void CmMobileServerSourceToolkit::Join(CmTimeSpan timeout) {
    mConnection->UseExistingConnection(mConfiguration.connectionId,
                                       mConfiguration.keepAlive ? SmKeepAlive::Yes : SmKeepAlive::No,
                                       mConfiguration.keepAliveTimeout, timeout);
}

void CmMobileServerSourceToolkit::CreateSession(CmTimeSpan timeout) {
    // Both steps share one time budget: if 10 s are allowed and Connect takes 4 s, Login gets the
    // remaining 6 s.
    const CmDeadline deadline = CmDeadline::After(timeout);
    mConnection->Connect(timeout);
    mConnection->Login(mConfiguration.userName, mConfiguration.password, SmPasswordKind::Permanent,
                       deadline.IsNever() ? NoTimeout : deadline.GetRemaining());
}

void CmMobileServerSourceToolkit::Reconnect(const StartResult& redirection) {
    // Only host and port change, so a connection that was secure stays secure on the next server.
    mServer.host = redirection.Host;
    mServer.port = redirection.Port;
    OpenConnection([&] {
        // The password is not passed on to the new server. The user name consists of the
        // redirecting host and the session id, as in "first,<id>", and a one-time token made from
        // the shared key proves the right to join.
        mConnection->Connect();
        mConnection->Login(redirection.RedirectingHost + "," + mConfiguration.connectionId,
                           CreateLoginToken(mConfiguration.sharedKey), SmPasswordKind::OneTime);
    });
}

void CmMobileServerSourceToolkit::OpenConnection(const std::function<void()>& logIn) {
    CloseConnection();
    try {
        mConnection.emplace(mServer, mOptions);
        // The paths have to be set before `logIn`, which can already send requests.
        mConnection->SetCommunicationRequestUri(mConfiguration.communicationRequestUri);
        mConnection->SetMediaRequestUri(mConfiguration.mediaRequestUri);
        logIn();
        mStream = mConnection->OpenClientNativeStream(mConfiguration.deviceId);
        // A break can come too late to fail any of the calls above. Whichever handler below
        // catches this error, the toolkit ends up disconnected and the caller sees a break.
        ThrowIfBroken();
        mState = SmState::Connected;
    } catch (const CmError& error) {
        // Comes first because the next two lines throw. Disconnect leaves mConfiguration alone,
        // which is still needed to cut the secrets from the reason.
        Disconnect();
        ThrowIfBroken();
        ThrowConnectError(error, mConfiguration);
    } catch (...) {
        Disconnect();
        throw;
    }
}

void CmMobileServerSourceToolkit::StartFollowingRedirections(const std::function<void(StartResult&)>& start) {
    for (int redirections = 0;; ++redirections) {
        StartResult result;
        // Reconnect replaces mStream, so `start` must use the member on each pass and may not keep
        // a pointer from an earlier one.
        start(result);
        if (result.Status != SmStreamStatus::Redirected) return;
        if (redirections == MostRedirections) {
            // The stream now points at a server on which we have no session, and must not present this one there.
            mConnection->CloseClientStream(mStream);
            mStream = mConnection->OpenClientNativeStream(mConfiguration.deviceId);
            throw CmConnectFailed();
        }
        Reconnect(result);
    }
}

// Goes back to Connected and keeps the connection and the stream object, so that either mode can
// be started next. Does nothing if no stream runs.
void CmMobileServerSourceToolkit::StopStream() {
    if (mState == SmState::Playback) {
        mStream->StopPlayback();
    } else if (mState == SmState::Live) {
        // The stream holds a reference to the handler and delivers to it from another thread, so
        // it must stop before the handler is destroyed. The lock below keeps Break from using the
        // handler meanwhile.
        mStream->StopLive();
        mPendingLiveData.reset();
        const Lock lock(mLock);
        mHandler.reset();
    } else {
        return;
    }
    mState = SmState::Connected;
}

// Keeps the record and the requested properties, because a redirection also comes through here and
// must lose neither. Disconnect drops them as well. The stream has to be stopped before the
// connection that owns it goes.
void CmMobileServerSourceToolkit::CloseConnection() {
    StopStream();
    mStream = nullptr;
    mConnection.reset();
    mState = SmState::Disconnected;
}

void CmMobileServerSourceToolkit::Disconnect() {
    CloseConnection();
    DropRecord();
    mRequestedProperties = 0;
}

// --- Live ---

CmLiveMediaResponseHandler& CmMobileServerSourceToolkit::GetHandler() {
    // To be called only in the state Live, as the pointer is null otherwise.
    const Lock lock(mLock);
    return *mHandler;  // Only the calling thread can replace it.
}

void CmMobileServerSourceToolkit::StartLiveStream(std::shared_ptr<ImLiveStreamSelection>) {
    CheckConnected();
    mOptions.canceller->Reset();
    StopStream();
    DropRecord();
    // Stays local until the start has succeeded, so after a failure mHandler is still null and
    // playback can be started.
    auto handler = std::make_unique<CmLiveMediaResponseHandler>(mConfiguration.maxQueueSize);
    try {
        // A redirection that fails throws a toolkit error, which is no CmError. It passes the
        // handler below unchanged and reads like a failed connect.
        StartFollowingRedirections([&](StartResult& result) { mStream->StartLivePush(result, *handler); });
    } catch (const CmError& error) {
        ThrowIfBroken();
        ThrowStreamError<ImStreamError::StartLive>("Failed to start live stream: ", error, mConfiguration);
    }
    {
        const Lock lock(mLock);
        if (!mOptions.canceller->IsCancelled()) {
            mHandler = std::move(handler);
            mState = SmState::Live;
            return;
        }
    }
    mStream->StopLive();  // The break came too late to fail the start, but it may have hit the socket.
    throw CmBroken();
}

void CmMobileServerSourceToolkit::StopLiveStream() {
    if (mState == SmState::Live) StopStream();
}

std::uint32_t CmMobileServerSourceToolkit::GetLiveData(ImData*& data, std::int64_t timeout) {
    using SmWait = CmLiveMediaResponseHandler::SmWait;
    data = nullptr;
    CheckConnected();
    if (mState != SmState::Live) throw CmInvalidOperationError<ImInvalidOperationError::InPlaybackMode>("GetLiveData");
    CmLiveMediaResponseHandler& handler = GetHandler();
    // Delivers a break that came between two calls. Taking it clears it, so the next call goes on
    // with the stream.
    if (handler.TakeBreak()) throw CmBroken();

    const CmDeadline deadline = CmDeadline::After(ToSpan(static_cast<std::uint64_t>(timeout)));
    // The picture of a response that also had events, whose status package went out with the
    // previous call.
    std::unique_ptr<ImData> result = std::move(mPendingLiveData);
    while (!result) {
        std::unique_ptr<Response> response;
        const SmWait wait = handler.WaitForResponse(response, deadline);
        // The state stays Live, so further calls report the same loss until the stream is stopped
        // or started again.
        if (wait == SmWait::Closed) ThrowLiveStreamLost(handler.GetCloseCause(), mConfiguration);
        if (wait == SmWait::Broken) throw CmBroken();
        if (wait == SmWait::Received) result = HandleLiveMediadata(*response);
        // Checked only after the wait, so a timeout of 0 still asks the handler once. A response
        // with nothing in it does not extend the deadline.
        if (!result && deadline.IsOver()) return StatusNone;
    }
    data = result.release();
    return StatusSuccess;
}

std::unique_ptr<ImData> CmMobileServerSourceToolkit::HandleLiveMediadata(const Response& response) {
    std::unique_ptr<ImData> picture;
    if (!CmMediaDataBuilder::IsEmptyResponse(response)) {
        try {
            picture = mBuilder.BuildPicture(response, mRequestedProperties);
        } catch (const CmError& error) {
            // Costs only this response: the handler and the state are untouched, and the next call
            // continues with the one after it.
            throw CmDamagedItemError(error.GetDescription());
        }
        if (!picture) throw CmDamagedItemError(NM_LOCATION + ": Unable to create media data");
    }
    const SmLiveEventsHeader* events = response.GetLiveEventsHeader();
    if (events == nullptr) return picture;
    // One call returns one object, so the status goes first and the picture waits for the next
    // call. Without a picture this stores null, and the next call waits as usual.
    mPendingLiveData = std::move(picture);
    return std::make_unique<CmLiveInfoStatusPackage>(response.GetMainHeader()->TimeStamp.GetAsMilliseconds(),
                                                     events->Flags1);
}

// --- Playback ---

void CmMobileServerSourceToolkit::CheckPlayback(const char* operation) const {
    CheckConnected();
    if (mState == SmState::Live) throw CmInvalidOperationError<ImInvalidOperationError::InLiveMode>(operation);
}

void CmMobileServerSourceToolkit::StartPlaybackStream() {
    // The options are set inside the lambda because they belong to the stream object, and each
    // redirection brings a new one.
    StartFollowingRedirections([&](StartResult& result) {
        if (mRequestedProperties & (SmSourceProperty::HasMotion | SmSourceProperty::SequenceNumber))
            mStream->SetRequestMotionAndSequenceId(true);
        if (mRequestedProperties & (SmSourceProperty::PreviousBeginTime | SmSourceProperty::NextBeginTime))
            mStream->SetRequestPrevNextSyncTime(true);
        if (mRequestedProperties & SmSourceProperty::RecordedSignatures) mStream->SetRequestSignatures(true);
        mStream->StartPlayback(result);
    });
    mState = SmState::Playback;
    mIsStreamInDoubt = false;
    // The new stream does not stand at the current record. If there is one, the next relative move
    // has to go back to it first.
    mIsCursorLost = mRecordTime.has_value();
}

void CmMobileServerSourceToolkit::PreparePlayback(SmOrigin origin) {
    // Stopping sets the state to Connected, so the next line starts a fresh stream.
    if (mIsStreamInDoubt) StopStream();
    if (mState == SmState::Connected) StartPlaybackStream();
    // With the record of 1000 on a new stream, MoveNext first moves to 1000 and then on to 2000.
    // An absolute move needs no old position, but it leaves the flag set: if it finds nothing, the
    // old record stays current and a later relative move must still return to it.
    if (mIsCursorLost && origin == SmOrigin::Cursor) {
        // We have that record already, but its answer may carry the mask.
        Fetch([&] { mStream->MoveTo(*mRecordTime, SmSeekKind::TimeOrBefore, SmBlocking::Yes); });
        mIsCursorLost = false;
    }
}

std::unique_ptr<CmMediaResponse> CmMobileServerSourceToolkit::Fetch(const std::function<void()>& move) {
    // Set before the move and cleared only when the answer is there. If either call throws, it
    // stays set, and the next PreparePlayback replaces the stream.
    mIsStreamInDoubt = true;
    move();
    auto response = mStream->GetData();
    mIsStreamInDoubt = false;
    return response;
}

std::uint32_t CmMobileServerSourceToolkit::Move(const char* operation, const std::string& where, SmOrigin origin,
                                                const std::function<void()>& move) {
    CheckPlayback(operation);
    mOptions.canceller->Reset();
    try {
        PreparePlayback(origin);
        auto response = Fetch(move);
        // At the end of the recordings the current record stays, so GetData can still return it
        // after a failed MoveNext.
        if (CmMediaDataBuilder::IsEmptyResponse(*response)) return StatusNone;
        // Also clears mIsCursorLost, because the server's cursor is now at the new record.
        DropRecord();
        // Kept apart from the response, which GetData uses up. The time is still needed to return
        // to the record and to report it as unreadable.
        mRecordTime = CmMediaDataBuilder::GetRecordTime(*response);
        mCurrentResponse = std::move(response);
        return StatusSuccess;
    } catch (const CmError& error) {
        ThrowIfBroken();
        ThrowStreamError<ImStreamError::Position>("Failed to move " + where + ": ", error, mConfiguration);
    }
}

std::uint32_t CmMobileServerSourceToolkit::MoveFirst() {
    return Move("MoveFirst", "first", SmOrigin::Absolute, [&] { mStream->MoveFirst(SmBlocking::Yes); });
}

std::uint32_t CmMobileServerSourceToolkit::MoveLast() {
    return Move("MoveLast", "last", SmOrigin::Absolute, [&] { mStream->MoveLast(SmBlocking::Yes); });
}

std::uint32_t CmMobileServerSourceToolkit::MoveNext() {
    return Move("MoveNext", "next", SmOrigin::Cursor, [&] { mStream->MoveNext(SmBlocking::Yes); });
}

std::uint32_t CmMobileServerSourceToolkit::MovePrevious() {
    return Move("MovePrevious", "previous", SmOrigin::Cursor, [&] { mStream->MovePrevious(SmBlocking::Yes); });
}

std::uint32_t CmMobileServerSourceToolkit::MoveNextSequence() {
    return Move("MoveNextSequence", "to next sequence", SmOrigin::Cursor,
                [&] { mStream->MoveNextSequence(SmBlocking::Yes); });
}

std::uint32_t CmMobileServerSourceToolkit::MovePreviousSequence() {
    return Move("MovePreviousSequence", "to previous sequence", SmOrigin::Cursor,
                [&] { mStream->MovePrevSequence(SmBlocking::Yes); });
}

std::uint32_t CmMobileServerSourceToolkit::MoveTo(std::int64_t time, MoveToMode mode) {
    // An unknown mode fetches the record at the cursor again.
    const SmOrigin origin = mode <= MoveToMode::TimeOrAfter ? SmOrigin::Absolute : SmOrigin::Cursor;
    // For an unknown mode such as 7 the lambda sends nothing and Fetch just reads the stream
    // again. Its origin is the cursor, so a lost position is restored first.
    return Move("MoveTo", "to time " + std::to_string(time), origin, [&] {
        const NmTimeStamp::CmTimeStamp stamp(time);
        // The two enums have the same values.
        if (origin == SmOrigin::Absolute) mStream->MoveTo(stamp, static_cast<SmSeekKind>(mode), SmBlocking::Yes);
    });
}

std::uint32_t CmMobileServerSourceToolkit::GetData(ImData*& data) {
    data = nullptr;
    CheckPlayback("GetData");
    // Used if the builder returns null without an error, and on later calls, when the response is
    // gone.
    std::string damage = "the record does not hold valid media packets!";
    // Building empties the response, so it is dropped even if that fails.
    if (const auto response = std::move(mCurrentResponse)) {
        try {
            mCurrentData = mBuilder.BuildRecord(*response, mRequestedProperties);
        } catch (const CmError& error) {
            damage = error.GetDescription();
        }
    }
    // A time without data means that the current record could not be built, now or in an earlier
    // call. It fails each time, because StatusNone is kept for having no record.
    if (!mCurrentData && mRecordTime)
        throw CmUnreadableRecordError({*mRecordTime, *mRecordTime}, "GetData failed: " + damage);
    if (!mCurrentData) return StatusNone;
    // The caller owns the copy, so the same record can be fetched again although its response is
    // used up.
    data = mCurrentData->Clone();
    return StatusSuccess;
}

// These go together: a time left behind without response and data would make GetData report an
// unreadable record.
void CmMobileServerSourceToolkit::DropRecord() {
    mCurrentResponse.reset();
    mCurrentData.reset();
    mRecordTime.reset();
    mIsCursorLost = false;
}

}  // namespace NmToolkit
