// The part of CmSourceRenderer that runs on its own thread: the loop, the connection states and the changes of mode.
#include <Ostrakit/PropertyKeys.h>
#include <Ostrakit/ToolkitError.h>

#include <algorithm>
#include <exception>
#include <limits>
#include <utility>

#include "MediaProcessing/Error/MediaProcessingError.h"
#include "Toolkits/Renderer/Source/SourceRenderer.h"

namespace NmToolkit {
namespace {

using NmThread::CmScopedCriticalSectionLock;
using SmWakeOn = CmCommandBuffer::SmWakeOn;

// In milliseconds.
constexpr std::uint64_t ConnectTimeout = 10'000;
constexpr std::int64_t ShortestReconnectDelay = 500, ReconnectDelay = 5000;
// A connection that has lasted that long was sound, so the next attempt follows at once.
constexpr std::int64_t SoundConnection = 1000;
// The first keeps an error that comes back at once from spinning the loop. The second gives the
// video hardware or decoder time before the queue is filled again.
constexpr std::int64_t PauseAfterError = 10, PauseAfterVideoError = 1000;

// The 32nd error in a row is thrown on and costs the connection. Each of the 31 before it is
// followed by a pause of a second, so a lasting fault is tolerated for about half a minute.
constexpr int MostVideoErrors = 31;
constexpr std::int64_t MaskInterval = 100;  // In milliseconds, between two looks at the masks of a source at rest.

}  // namespace

// An error never ends the thread, only a stop does. A cancelled command leaves the state as it is,
// and anything else that gets here counts as a lost connection.
bool CmSourceRenderer::ThreadFunction(void*) {
    SetThreadName("Source " + std::to_string(mSourceId));
    while (!mCommands->IsStopped()) {
        try {
            Tick();
        } catch (const ImBreakError&) {  // A newer request has cancelled a command.
        } catch (...) {
            mCommands->Wait(PauseAfterError, SmWakeOn::StopOnly);
            // This has to stay inside the handler, because ReportFailure asks for the current
            // exception.
            IgnoreFailure([&] { ChangeState(State::ConnectionLost); });
        }
    }
    // Disconnect still calls the source, so it comes before the deletion. Each has its own guard,
    // so that a failure to disconnect does not keep the source from being deleted.
    IgnoreFailure([&] { Disconnect(); });
    IgnoreFailure([&] { DeleteSource(); });
    return true;
}

void CmSourceRenderer::DeleteSource() {
    // The mode goes first, because its decoder may refer to mSource.
    SetMode(nullptr);
    // Both are declared before the lock and therefore destroyed after its release, so Stop does
    // not have to wait for the toolkit's destructor. The cache goes before the factory, which owns
    // the toolkit that the cache calls.
    std::unique_ptr<CmToolkitFactory> factory;
    std::unique_ptr<CmPlaybackCache> source;
    const CmScopedCriticalSectionLock lock(mEndLock);
    factory.swap(mFactory);
    source.swap(mSource);
}

void CmSourceRenderer::Tick() {
    const bool hasWindow = mWindow.width != 0 && mWindow.height != 0;
    // A live source is read in any case, so that nothing is missing when its window has a size again.
    const bool isLive = mMode && mMode->GetQueue().IsLive();
    // HasNewerRequest reads this. A step of the state gives way to any waiting move, but a command
    // only to a move to a new position.
    mRunsCommand = false;
    const SmWait wait = hasWindow || isLive ? ExecuteState() : SmWait{WaitUntilWoken};
    // However often the flags have changed during the step, the host is told once.
    if (std::exchange(mHaveFlagsChanged, false)) NotifyState();
    Wait(wait);
    mRunsCommand = true;
    mCommands->ExecuteNext();
    FollowMasks();
}

// Somebody else can change the masks of a fork whose picture this tile shows.
void CmSourceRenderer::Wait(const SmWait& wait) {
    // A limited wait needs no polling, since Tick looks at the masks at the end of the turn
    // anyway.
    if (mMaskingSource == nullptr || wait.milliseconds != WaitUntilWoken) {
        mCommands->Wait(wait.milliseconds, wait.wakeOn);
        return;
    }
    while (!mCommands->Wait(MaskInterval, wait.wakeOn)) FollowMasks();
}

// Applies the waiting updates one by one, then makes everything derived from the old settings out
// of date. The lock is held only to take an update, because the call into the source may block.
void CmSourceRenderer::ApplyUpdates() {
    for (;;) {
        std::optional<CmWaitingUpdates::SmUpdate> update;
        {
            const CmScopedCriticalSectionLock lock(mLock);
            update = mUpdates.Take();
        }
        if (!update) break;
        // A break repeats the same update until it gets through or the thread is stopped. A
        // refused one counts as done, so it cannot hold up those behind it.
        for (bool isDone = false; !isDone && !mCommands->IsStopped();) {
            try {
                isDone = true;
                mSource->UpdateConfigurationList(update->settings);
            } catch (const ImBreakError&) {  // It was meant for another call.
                isDone = false;
            } catch (const ImToolkitError& error) {  // If it is refused, the host's call has long returned.
                if (IsUnreachable(error)) throw;
            }
        }
    }
    FollowMasks();
    {
        const CmScopedCriticalSectionLock lock(mLock);
        // The host may have added another update since the loop ended. Its time must then stay, or
        // IsUpdateLate would not notice the delay.
        if (mUpdates.IsEmpty()) mUpdatedAt.reset();
    }
    // The recording may look different now.
    constexpr std::int64_t first = 0, last = std::numeric_limits<std::int64_t>::max();
    // The cache comes before the queue, so that the queue cannot refill itself with outdated data.
    mSource->InvalidateTimeRange(first, last);
    const auto mode = mMode;
    if (!mode) return;
    mode->GetQueue().Invalidate(first, last);
    // The queue believes that this picture has been shown and would not offer it again by itself.
    // The exchange makes sure that one withheld picture causes one redraw.
    if (mHasWithheldPicture.exchange(false)) mode->GetQueue().RequireRedraw();
}

void CmSourceRenderer::FollowMasks() {
    if (mMaskingSource == nullptr) return;
    SmHeldMasks masks = mMaskingSource->GetHeldMasks();
    if (masks == mMasks) return;
    // The queue needs the old masks as well as the new ones to tell what has changed.
    const SmHeldMasks before = std::exchange(mMasks, std::move(masks));
    if (const auto mode = mMode) mode->GetQueue().UpdateMasks(before, mMasks);
    const CmScopedCriticalSectionLock lock(mLock);
    // Only the first change sets the time. If masks change at 0 and again at 300 ms, the wait for
    // a new picture still counts from 0, so repeated changes cannot put off the blank.
    if (!mMasksChangedAt) mMasksChangedAt = GetSteadyTime();
}

CmSourceRenderer::SmWait CmSourceRenderer::ExecuteState() {
    switch (mState) {
        case State::Connecting:
        case State::Reconnecting:
            StepConnecting();
            // An empty wait lasts 0 ms, so the next turn acts on the new state at once.
            return {};
        case State::Connected:
            return {StepConnected()};
        case State::ConnectionFailed:
        case State::ConnectionLost:
            return StepAfterFailure();
        default:
            return {WaitUntilWoken};
    }
}

void CmSourceRenderer::StepConnecting() {
    SetAuthorized(true);
    try {
        // Still set if the host has asked for a connection before StepAfterFailure could tell the
        // source about the failed one.
        if (std::exchange(mMustDisconnect, false)) mSource->Disconnect();
        ApplyUpdates();
        std::set<std::string> provided;
        mSource->Connect({PropertyKeys::PrivacyMask, PropertyKeys::LivePreamble}, provided, ConnectTimeout);
    } catch (const ImBreakError&) {
        return;  // The host has changed the mode, which is no reason to wait before the next attempt.
    } catch (const ImAuthorizationError&) {
        // Comes before the change of state, so that the host hears of the failure with its reason,
        // and GetReconnectDelay finds the flag.
        SetAuthorized(false);
        return ChangeState(State::ConnectionFailed);
    } catch (const ImToolkitError&) {
        return ChangeState(State::ConnectionFailed);
    }
    mConnectedAt = GetSteadyTime();
    ChangeState(State::Connected);
    // The replay counts as a command, so waiting single steps do not interrupt it. It needs the
    // pause mode that ChangeState has just created.
    mRunsCommand = true;
    if (!mCommands->IsStopped()) mCommands->ReplayLastCommand();
}

std::int64_t CmSourceRenderer::StepConnected() {
    // The copy keeps the mode alive if its own Tick reports a lost connection, which resets mMode.
    const auto mode = mMode;
    if (const auto zoom = GetRequestedSettings().zoomController; zoom && zoom->TakeChange())
        mode->GetQueue().OnDigitalZoomChanged();
    try {
        const std::int64_t wait = mode->Tick();
        mVideoErrors = 0;
        return wait;
    } catch (const NmMediaProcessing::CmVideoProcessingError&) {
        if (++mVideoErrors > MostVideoErrors) {
            mVideoErrors = 0;
            throw;
        }
    }
    mCommands->Wait(PauseAfterVideoError, SmWakeOn::StopOnly);
    mode->GetQueue().Clear();
    return 0;
}

// Takes two turns. The first tells the source and waits, and only a connection command shortens
// that wait. The second finds the flag cleared and moves on to Reconnecting.
CmSourceRenderer::SmWait CmSourceRenderer::StepAfterFailure() {
    if (!std::exchange(mMustDisconnect, false)) {
        ChangeState(State::Reconnecting);
        return {};
    }
    // If an error counted as another lost connection, a source that always throws here would never be connected again.
    IgnoreFailure([&] { mSource->Disconnect(); });
    return {GetReconnectDelay(), SmWakeOn::ConnectionCommand};
}

std::int64_t CmSourceRenderer::GetReconnectDelay() {
    // Servers lock accounts after many refused logins.
    if ((mFlags & Flag::NotAuthorized) != 0) return ReconnectDelay;
    if (mConnectedAt && GetSteadyTime() - *mConnectedAt >= SoundConnection) mReconnectDelay = 0;
    // Forgotten after one use. Otherwise every failed attempt after a sound connection would set
    // the delay back to 0, and the attempts would follow each other without a pause.
    mConnectedAt.reset();
    // Returns the present delay and stores the next. From 0, successive failures wait 0, 500,
    // 1000, 2000, 4000 and then 5000 ms each time, as 8000 is cut to the limit.
    return std::exchange(mReconnectDelay, std::clamp(2 * mReconnectDelay, ShortestReconnectDelay, ReconnectDelay));
}

void CmSourceRenderer::ChangeState(int state) {
    const bool hasFailed = state == State::ConnectionFailed || state == State::ConnectionLost;
    // A connection begins in pause mode, at the place where the last one ended in the recording or
    // else at the present time. The replayed command then switches to the mode the host wants.
    if (state == State::Connected)
        SetMode(std::make_shared<CmSourceRendererPauseMode>(*this, GetProvider(), GetRequestedSettings(),
                                                            mResumePosition.value_or(GetTimeOfDay()),
                                                            CmImageQueuePause::SmFollows::Other));
    else
        SetMode(nullptr);
    if (hasFailed) {
        mMustDisconnect = true;
        ReportFailure();
    }
    if (hasFailed || state == State::Disconnected) {
        const CmScopedCriticalSectionLock lock(mLock);
        mOwesPlaceholder = true;
    }
    // The mode and the placeholder are settled before the state changes, and the host is told
    // last.
    mState = state;
    NotifyState();
}

// The state handler learns that the connection has failed, but not why.
void CmSourceRenderer::ReportFailure() {
    // Relies on mConnectedAt, so it has to run before GetReconnectDelay resets that.
    if (mConnectedAt && GetSteadyTime() - *mConnectedAt >= SoundConnection) mFailures.Clear();
    // There is no exception if a mode has itself declared the connection lost outside a handler.
    if (std::current_exception())
        mFailures.ReportCurrentException();
    else
        mFailures.Report("The source delivers nothing.");
}

void CmSourceRenderer::Connect() {
    // A disconnect discards waiting commands, which may have included a new window size.
    mWindow = GetWindowSize(GetRequestedSettings().parameters);
    if (mWindow.width == 0 || mWindow.height == 0) mFailures.Report("Its window has no size, so it is not connected.");
    // The host's own request is tried at once and starts the growing delays afresh.
    mReconnectDelay = 0;
    if (const auto mode = mMode) mode->Leave();
    ChangeState(State::Connecting);
}

void CmSourceRenderer::Disconnect() {
    // Makes a second call harmless, such as the one at the end of the thread after the host has
    // already disconnected.
    if (mState == State::Disconnected) return;
    SetMode(nullptr);
    mMustDisconnect = false;
    IgnoreFailure([&] { mSource->Disconnect(); });
    ChangeState(State::Disconnected);
}

void CmSourceRenderer::SetAuthorized(bool isAuthorized) {
    SetFlag(Flag::NotAuthorized, !isAuthorized);
    NotifyState();
}

void CmSourceRenderer::OnDigitalZoomApplied(bool isApplied) {
    // Only noted here. Tick notifies the host once the step is over.
    if (SetFlag(Flag::ZoomNotApplied, !isApplied)) mHaveFlagsChanged = true;
}

void CmSourceRenderer::ReportOutOfBandData(std::unique_ptr<ImOutOfBandData> data) {
    std::shared_ptr<ImRendererToolkit::ImOutOfBandHandler> handler;
    {
        const CmScopedCriticalSectionLock lock(mLock);
        handler = mOutOfBandHandler;
    }
    // The handler takes over the raw pointer. Without a handler, the data is freed here.
    if (handler) IgnoreFailure([&] { handler->OnOutOfBandData(mSourceId, data.release()); });
}

// Empty in live mode and without a mode, where callers fall back on the present time.
std::optional<std::int64_t> CmSourceRenderer::GetRecordedPosition() {
    if (auto* const pause = dynamic_cast<CmSourceRendererPauseMode*>(mMode.get()))
        return pause->GetQueue().GetPosition();
    if (auto* const playback = dynamic_cast<CmSourceRendererPlaybackMode*>(mMode.get()))
        return playback->GetQueue().GetPosition();
    return std::nullopt;
}

std::shared_ptr<CmVideoDataProvider> CmSourceRenderer::GetProvider() {
    const auto* const recorded = mMode ? dynamic_cast<CmImageQueueRandomAccess*>(&mMode->GetQueue()) : nullptr;
    return recorded != nullptr ? recorded->GetProvider() : std::make_shared<CmVideoDataProvider>(*mSource);
}

void CmSourceRenderer::SetMode(std::shared_ptr<CmSourceRendererMode> mode) {
    // A paused source notices a lost connection only when a step fails. That step is replayed from the same place.
    if (mMode && !mode) mResumePosition = GetRecordedPosition();
    {
        const CmScopedCriticalSectionLock lock(mLock);
        CmImageQueue* const queue = mode ? &mode->GetQueue() : nullptr;
        // Done under the same lock as the switch, so the render thread never meets the new queue
        // without knowing what the host shows.
        if (queue != nullptr && mQueue != nullptr) queue->SetShownPicture(mQueue->GetShownPicture());
        mQueue = queue;
    }
    // May destroy the old mode together with its queue, so mQueue must have let go of it before.
    mMode = std::move(mode);
}

// Returns false if the source is not connected, which may have come to light just now.
bool CmSourceRenderer::LeaveMode() {
    // Leave may find the connection lost and reset mMode, but the queue is still needed below.
    const auto mode = mMode;
    if (!mode) return false;
    mode->Leave();
    // Null data tells the handler that the live stream has ended.
    if (mode->GetQueue().IsLive()) ReportOutOfBandData(nullptr);
    return mMode != nullptr;
}

std::shared_ptr<CmSourceRendererPauseMode> CmSourceRenderer::GetPauseMode() {
    if (auto current = std::dynamic_pointer_cast<CmSourceRendererPauseMode>(mMode)) return current;
    // Read before LeaveMode, which may lose the mode and its position with it.
    const std::optional<std::int64_t> recorded = GetRecordedPosition();
    const std::int64_t position = recorded.value_or(GetTimeOfDay());
    if (!LeaveMode()) return nullptr;
    // A pause mode has returned above, so a position here comes from playback. Without one, the
    // source was live and the pause starts at the present time.
    const auto follows = recorded ? CmImageQueuePause::SmFollows::Other : CmImageQueuePause::SmFollows::Live;
    const auto mode =
        std::make_shared<CmSourceRendererPauseMode>(*this, GetProvider(), GetRequestedSettings(), position, follows);
    SetMode(mode);
    return mode;
}

std::shared_ptr<CmSourceRendererPlaybackMode> CmSourceRenderer::GetPlaybackMode() {
    if (auto current = std::dynamic_pointer_cast<CmSourceRendererPlaybackMode>(mMode)) return current;
    if (!LeaveMode()) return nullptr;
    // GetProvider looks at the mode that is being left, so it must run before SetMode replaces it.
    const auto mode = std::make_shared<CmSourceRendererPlaybackMode>(*this, GetProvider(), GetRequestedSettings());
    SetMode(mode);
    return mode;
}

std::shared_ptr<CmSourceRendererLiveMode> CmSourceRenderer::GetLiveMode() {
    if (auto current = std::dynamic_pointer_cast<CmSourceRendererLiveMode>(mMode)) return current;
    if (!LeaveMode()) return nullptr;
    // With NoLive set, the mode is created all the same, but gets no live source.
    ImLiveSourceToolkit* const live = (mFlags & Flag::NoLive) == 0 ? mSource.get() : nullptr;
    const auto mode = std::make_shared<CmSourceRendererLiveMode>(*this, live, GetRequestedSettings());
    SetMode(mode);
    return mode;
}

}  // namespace NmToolkit
