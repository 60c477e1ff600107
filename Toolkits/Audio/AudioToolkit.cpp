/*
 * Carries out the host's requests on the pump and looks after the connection to the source.
 * Connect leads to DoConnect; a request for live or playback then creates a mode, which
 * ProcessStep drives until the mode has nothing more due. A lost connection or a failed stream
 * drops the mode and queues a new attempt to connect. The mode is not restored by that, so the
 * host has to ask for live or playback again.
 */
#include "Toolkits/Audio/AudioToolkit.h"

#include <new>
#include <optional>
#include <utility>

#include "Primitives/Common/Strings.h"
#include "Primitives/Common/ValueText.h"
#include "Primitives/Xerces/Xerces.h"
#include "Toolkits/Framework/Configuration/Description.h"
#include "Toolkits/Framework/Errors/ToolkitErrors.h"
#include "Toolkits/ToolkitCreators.h"

namespace NmToolkit {

using NmTimeStamp::CmTimeSpan;

namespace {

constexpr CmTimeSpan RetryDelay = CmTimeSpan::FromSeconds(5);
// Keeps ProcessStep from spinning while a mode keeps throwing for the same data.
constexpr CmTimeSpan PauseAfterInvalidArgument = CmTimeSpan::FromMilliseconds(10);
constexpr std::uint32_t PauseWithoutMemory = 10;  // Milliseconds.

}  // namespace

ImToolkit* CreateAudioToolkit(const std::string& description) { return new CmAudioToolkit(description); }

CmAudioToolkit::CmAudioToolkit(const std::string& description) {
    ReadConfiguration(description);
    // Started last, so the configuration is read before a second thread can touch the members.
    mPump.Start();
}

CmAudioToolkit::~CmAudioToolkit() { Break(); }

void CmAudioToolkit::ReadConfiguration(const std::string& description) {
    using CmInvalidConfiguration = CmConfigurationError<ImConfigurationError::Invalid>;
    const auto document = LoadDescription(description);
    if (!document || !document->GetDocumentElement()) throw CmInvalidConfiguration();
    const auto config = document->SelectSingleNode("/toolkit/config");
    // A description without this node is accepted and gives a toolkit without a source.
    if (!config) return ReportUnreadSettings(*document);
    for (const auto& child : config->GetChildNodes()) {
        if (child->GetName() == "toolkit") {
            // The child element, written out as XML again, is the source's own description.
            mSource = std::make_unique<CmSourceToolkitWrapper>(child->ToString("UTF-8"));
        } else if (child->GetName() == "prebuffer_time") {
            if (!child->GetValue(mPrebufferTime))
                throw CmInvalidConfiguration("If prebuffer time is present it must have an integer value!");
            if (!child->GetAttributeValue("update_key", mUpdateKey)) mUpdateKey.clear();
        }
    }
    ReportUnreadSettings(*document);
}

// Sets the flag first, so that Guard skips work that is still queued and Report stops calling the
// handler. When called on the pump's own thread, for example by a handler, it leaves the pump
// running with nothing but skipped work.
void CmAudioToolkit::Break() {
    mBroken = true;
    if (mSource) mSource->Break();
    if (!mPump.IsCurrent()) mPump.Stop();
}

// Separates the toolkit's own setting from those of the source. The whole list is parsed before
// anything is applied, so a bad pre-buffer time leaves the source untouched too. If the key occurs
// twice, the last value counts.
void CmAudioToolkit::UpdateConfigurationList(const ConfigurationList& settings) {
    std::optional<std::int64_t> prebufferTime;
    ConfigurationList forSource;
    for (const auto& [key, value] : settings) {
        if (!NmCommon::EqualsNoCase(key, mUpdateKey))
            forSource.emplace_back(key, value);
        else if (!NmCommon::FromString(prebufferTime.emplace(), value))
            throw CmInvalidArgumentError<ImInvalidArgumentError::InvalidValue>("/toolkit/config/prebuffer_time",
                                                                               "Prebuffer time must be an integer!");
    }
    // Nothing has changed yet if the source refuses a value.
    if (mSource && !forSource.empty()) mSource->UpdateConfigurationList(forSource);
    if (!prebufferTime) return;
    // Posted because mPrebufferTime and the mode belong to the pump's thread. Without a live mode,
    // the value waits for the next StartLive.
    Post([this, milliseconds = *prebufferTime] {
        mPrebufferTime = static_cast<std::int32_t>(milliseconds);
        if (auto* const live = dynamic_cast<CmAudioToolkitLiveMode*>(mMode.get()))
            live->SetPrebufferTime(mPrebufferTime);
    });
}

void CmAudioToolkit::UpdateConfiguration(const std::string& key, const std::string& value) {
    UpdateConfigurationList({{key, value}});
}

void CmAudioToolkit::Connect() {
    // Set on the caller's thread, so that DoLive may follow Connect at once, although the
    // connection is not made yet.
    mConnectRequested = true;
    Post([this] { DoConnect(); });
}

void CmAudioToolkit::Disconnect() {
    // Cleared before the call is queued, so that a step or a retry that runs first does nothing.
    mConnectRequested = false;
    mPump.CallThread(Guard([this] { DoDisconnect(); }), RequestTag);
}

void CmAudioToolkit::DoPlayback(std::uint64_t position, double speed) {
    // Without a requested connection the call is dropped silently, whereas DoLive throws.
    if (mConnectRequested || speed == 0) Post([this, position, speed] { PlaybackStep(position, speed); });
}

void CmAudioToolkit::DoLive() {
    if (!mConnectRequested) throw CmNotConnectedError<ImNotConnectedError::NotConnected>(NM_LOCATION);
    Post([this] { StartLive(); });
}

void CmAudioToolkit::StopLive() {
    Post([this] {
        if (dynamic_cast<CmAudioToolkitLiveMode*>(mMode.get()) == nullptr) return;
        ReleaseModes();
        mSource->StopLive();  // Otherwise it keeps what is said meanwhile for the next DoLive.
    });
}

void CmAudioToolkit::SetAudioHandler(std::shared_ptr<ImAudioHandler> handler) {
    Post([this, handler = std::move(handler)] { mAudioHandler = handler; });
}

void CmAudioToolkit::SetOutOfBandHandler(std::shared_ptr<ImAudioOutOfBandHandler> handler) {
    Post([this, handler = std::move(handler)] { mOutOfBandHandler = handler; });
}

void CmAudioToolkit::SetStateHandler(std::shared_ptr<ImAudioStateHandler> handler) {
    Post([this, handler = std::move(handler)] { mStateHandler = handler; });
}

// Swallows only thread errors. Lack of memory still reaches the caller, and OnStreamFailure relies
// on that for its loop.
void CmAudioToolkit::Post(Work work, SmTag tag, CmTimeSpan delay) {
    try {
        mPump.CallThreadIn(Guard(std::move(work)), delay, tag);
    } catch (const NmThread::CmThreadError&) {
    }
}

// Checks mBroken when the work runs, not when it is posted. A break only releases the mode,
// without a report; any other exception counts as a failed stream.
CmAudioToolkit::Work CmAudioToolkit::Guard(Work work) {
    return [this, work = std::move(work)] {
        try {
            if (!mBroken) work();
        } catch (const ImBreakError&) {
            ReleaseModes();
        } catch (...) {
            OnStreamFailure();
        }
    };
}

// Only ConnectFailed leads to another attempt, after RetryDelay. A refusal or an unexpected error
// waits for the host to call Connect again. Without a source the toolkit still becomes connected,
// and StartLive or PlaybackStep then reports that the source is missing.
void CmAudioToolkit::DoConnect() {
    if (mConnected) return;
    // This attempt replaces a queued retry, which would otherwise run as well.
    mPump.RemoveCalls(RetryTag);
    try {
        Report(AudioState::Connecting);
        if (mSource) mSource->Connect();
    } catch (const ImBreakError&) {
        return;
    } catch (const ImAuthorizationError&) {
        return ReportFailure(AudioState::Refused, AudioStateReason::NotAuthorized);
    } catch (const ImNotConnectedError& error) {
        if (error.GetErrorCode() != ImNotConnectedError::ConnectFailed) return ReportFailure(AudioState::Refused);
        ReportFailure(AudioState::Unreachable);
        return ConnectAgain(RetryDelay);
    } catch (...) {
        return ReportFailure(AudioState::Refused);
    }
    mConnected = true;
    try {
        Report(AudioState::Connected);
    } catch (...) {
        // A state handler that throws here must not leave a connection open that was reported as
        // refused.
        Close();
        ReportFailure(AudioState::Refused);
    }
}

void CmAudioToolkit::ConnectAgain(CmTimeSpan delay) {
    const auto retry = [this] {
        // Checked when the retry runs, because the host may have disconnected during the delay.
        if (mConnectRequested) DoConnect();
    };
    Post(retry, RetryTag, delay);
}

void CmAudioToolkit::DoDisconnect() {
    Close();
    Report(AudioState::Disconnected);
}

void CmAudioToolkit::StartLive() {
    if (!mConnected || dynamic_cast<CmAudioToolkitLiveMode*>(mMode.get()) != nullptr) return;
    ReleaseModes();
    // Repeats the current state with a reason, since the connection itself is still good.
    if (!mSource || !mSource->HasLiveSource()) return Report(mState, AudioStateReason::NoLiveSource);
    mMode = std::make_unique<CmAudioToolkitLiveMode>(*mSource, mPrebufferTime, mAudioHandler, mOutOfBandHandler);
    mSource->StartLive();
    ScheduleProcessing();
}

// A playback mode is kept from one request to the next, and only its position and speed change.
// Coming from another mode or from idle, the source's live stream is stopped first.
void CmAudioToolkit::PlaybackStep(std::uint64_t position, double speed) {
    if (!mConnected) return;
    if (dynamic_cast<CmAudioToolkitPlaybackMode*>(mMode.get()) == nullptr) {
        ReleaseModes();
        if (mSource) mSource->StopLive();
        if (!mSource || !mSource->HasPlaybackSource()) return Report(mState, AudioStateReason::NoPlaybackSource);
        mMode = std::make_unique<CmAudioToolkitPlaybackMode>(*mSource, mAudioHandler);
    }
    // The cast holds because the block above either leaves a playback mode in place or returns.
    if (static_cast<CmAudioToolkitPlaybackMode&>(*mMode).Move(position, speed)) ScheduleProcessing();
}

void CmAudioToolkit::ScheduleProcessing(CmTimeSpan delay) {
    // Keeps at most one step in the queue, so a new request replaces the step that was waiting.
    mPump.RemoveCalls(StepTag);
    Post([this] { ProcessStep(); }, StepTag, delay);
}

void CmAudioToolkit::ProcessStep() {
    if (!mConnectRequested) return;  // A disconnection is queued.
    try {
        // The mode is not null here, because ReleaseModes withdraws the queued step together with
        // it. If the returned time is never, no step follows until a request queues one.
        const NmThread::CmDeadline due = mMode->Process();
        mFailures.Clear();
        if (!due.IsNever()) ScheduleProcessing(due.GetRemaining());
    } catch (const ImInvalidArgumentError&) {
        ScheduleProcessing(PauseAfterInvalidArgument);
    } catch (const ImNotConnectedError&) {
        // The connection may have ended because of Disconnect, and that is not a failure to
        // report.
        if (!mConnectRequested) return;
        mFailures.ReportCurrentException();
        DoDisconnect();
        // The source may connect and then fail each time, so only the first attempt is made at once.
        const CmTimeSpan delay = mNextReconnection.GetRemaining();
        // If the connection is lost and then lost again 1 s later, 4 s remain. The second attempt
        // waits those 4 s, and the new deadline lies 9 s ahead, which is RetryDelay after that
        // attempt.
        mNextReconnection = NmThread::CmDeadline::ExactlyAfter(delay + RetryDelay);
        ConnectAgain(delay);
    }
}

// Reports before closing, so the handler hears of the failed stream and gets no Disconnected after
// it. The loop ends when the retry is queued or the toolkit is broken.
void CmAudioToolkit::OnStreamFailure() {
    ReportFailure(AudioState::StreamFailed);
    Close();
    while (!mBroken) {
        try {
            return ConnectAgain(RetryDelay);
        } catch (const std::bad_alloc&) {
            NmThread::CmThread::Sleep(PauseWithoutMemory);
        }
    }
}

void CmAudioToolkit::ReleaseModes() {
    // Must go along with the mode, because ProcessStep uses mMode without a check.
    mPump.RemoveCalls(StepTag);
    mMode.reset();
}

void CmAudioToolkit::Close() {
    mPump.RemoveCalls(RetryTag);
    // The mode holds on to the source, so it goes before the source is disconnected. mConnected is
    // cleared before that too, and stays so even if the source throws.
    ReleaseModes();
    mConnected = false;
    try {
        if (mSource) mSource->Disconnect();
    } catch (...) {
        // The connection is given up either way, and the next Connect reports whatever is still wrong.
    }
}

void CmAudioToolkit::Report(AudioState state, AudioStateReason reason) {
    // Stored even without a handler, because later reports of a missing source repeat it.
    mState = state;
    if (mStateHandler && !mBroken) mStateHandler->OnStateChanged(state, reason);
}

// Runs in exception handlers. The state handler does not learn the cause.
void CmAudioToolkit::ReportFailure(AudioState state, AudioStateReason reason) {
    mFailures.ReportCurrentException();
    try {
        Report(state, reason);
    } catch (...) {
    }
}

}  // namespace NmToolkit
