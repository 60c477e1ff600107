/*
 * Carries the host's requests to a source's thread and the pictures back to the host. The host's
 * calls keep the latest settings under mLock and post commands, which later run against the mode
 * of that moment. Calls that choose a mode also set the activity, and a change from one activity
 * to another breaks the source call in which the thread may be blocked. GetNextImage takes due
 * pictures from the queue, withholds those that show a mask lifted after the host has put it back,
 * and blanks the tile if what should be hidden stays visible too long.
 */
#include "Toolkits/Renderer/Source/SourceRenderer.h"

#include <optional>
#include <tuple>
#include <utility>

#include "Toolkits/Framework/Break/RepeatedBreak.h"
#include "Toolkits/Framework/Errors/ToolkitErrors.h"
#include "Toolkits/Renderer/Source/SourceRendererFactory.h"

namespace NmToolkit {

using NmMediaProcessing::DxSurfacePtr;
using NmThread::CmScopedCriticalSectionLock;

namespace {

// Milliseconds in which the masked picture usually arrives, so that the tile does not flicker.
constexpr std::int64_t TimeToRedraw = 250;

}  // namespace

std::shared_ptr<ImSourceRenderer> CmSourceRendererFactory::CreateSourceRenderer(
    int sourceId, const std::string& description, const ImRendererToolkit::ImRenderingParameters* parameters) {
    return std::make_shared<CmSourceRenderer>(sourceId, description, parameters);
}

CmSourceRenderer::CmSourceRenderer(int sourceId, const std::string& description,
                                   const ImRendererToolkit::ImRenderingParameters* parameters)
    : mSourceId(sourceId),
      mRequested{AsImageRenderingParameters(parameters)},
      mWindow(GetWindowSize(mRequested.parameters)) {
    auto* const toolkit = dynamic_cast<ImSourceToolkit*>(mFactory->CreateToolkit(description));
    const bool hasLive = dynamic_cast<ImLiveSourceToolkit*>(toolkit) != nullptr;
    const bool hasPlayback = dynamic_cast<ImPlaybackSourceToolkit*>(toolkit) != nullptr;
    // The casts also give null for a toolkit that is null itself, so a failed creation ends here
    // too.
    if (!hasLive && !hasPlayback)
        throw CmToolkitIntegrityError<ImToolkitIntegrityError::Unspecified>("Failed to initialize source toolkit(s)");
    SetFlag(Flag::NoLive, !hasLive);
    SetFlag(Flag::NoPlayback, !hasPlayback);
    mSource = std::make_unique<CmPlaybackCache>(toolkit);
    mMaskingSource = dynamic_cast<ImHeldMasksSource*>(toolkit);
    Run(nullptr);
}

CmSourceRenderer::~CmSourceRenderer() {
    // One break may come before the thread enters a blocking call, so Stop is repeated until the
    // thread has ended.
    BreakUntil([&] { Stop(); }, [&] { return !IsRunning(/*startedOnly=*/false); });
    IgnoreFailure([&] { Join(); });
}

void CmSourceRenderer::Stop() {
    // The buffer stops first, so that a thread set free by the break finds no further command to
    // run.
    mCommands->Stop();
    mActivity = SmSourceActivity::None;
    ++mBreakCount;
    const CmScopedCriticalSectionLock lock(mEndLock);
    if (mSource) IgnoreFailure([&] { mSource->Break(); });
}

// The thread may be blocked in a call that serves the earlier activity.
void CmSourceRenderer::SetActivity(SmSourceActivity activity) {
    const SmSourceActivity previous = mActivity.exchange(activity);
    // Moves within a recording share one activity, so a step does not break the move before it.
    // After None there is no earlier activity to break.
    if (previous == SmSourceActivity::None || previous == activity) return;
    // Counted before the break, so that a command that fails because of it already sees the new
    // count.
    ++mBreakCount;
    mSource->Break();
}

void CmSourceRenderer::ConnectSource() {
    // The connection will replay the last mode, whose pictures are drawn only if the activity matches.
    SetActivity(mReplayActivity);
    mCommands->Post(SmCommandType::Connect, [this] { Connect(); });
}

void CmSourceRenderer::DisconnectSource() {
    // mReplayActivity stays as it is, so that ConnectSource can restore it.
    SetActivity(SmSourceActivity::None);
    mCommands->Post(SmCommandType::Disconnect, [this] { Disconnect(); });
}

void CmSourceRenderer::UpdateSourceConfigurationList(const ConfigurationList& settings) {
    {
        const CmScopedCriticalSectionLock lock(mLock);
        mUpdates.Add({settings});
        // Keeps the time of the first outstanding update, so that further ones cannot put off the
        // moment at which the tile is blanked.
        if (mMaskingSource != nullptr && !mUpdatedAt) mUpdatedAt = GetSteadyTime();
    }
    mCommands->Post(SmCommandType::UpdateConfiguration, [this] { ApplyUpdates(); });
}

void CmSourceRenderer::UpdateSourceConfiguration(const std::string& name, const std::string& value) {
    UpdateSourceConfigurationList({{name, value}});
}

void CmSourceRenderer::UpdateSourceRenderingParameters(const ImRendererToolkit::ImRenderingParameters* parameters) {
    const SmImageRenderingParameters& values = AsImageRenderingParameters(parameters);
    {
        const CmScopedCriticalSectionLock lock(mLock);
        // Only the change from lifted to not lifted starts the time after which ShowsWhatIsHidden
        // applies. Further calls with the masks in place do not restart it.
        if (mRequested.parameters.removableMasksLifted && !values.removableMasksLifted)
            mMasksRestoredAt = GetSteadyTime();
        mRequested.parameters = values;
    }
    // The values are copied into the command, since the host's object may be gone when it runs.
    mCommands->Post(SmCommandType::UpdateRenderingParameters, [this, values] {
        mWindow = GetWindowSize(values);
        const auto mode = mMode;
        if (!mode) return;
        // If the masks were lifted again in the meantime, the queue sees no change in the parameters.
        if (mHasWithheldPicture.exchange(false)) mode->GetQueue().RequireRedraw();
        mode->UpdateRenderingParameters(values);
    });
}

void CmSourceRenderer::SetImageSynchronizationTag(std::uint32_t tag) {
    {
        const CmScopedCriticalSectionLock lock(mLock);
        // Kept here as well because blank images take their tag from mRequested, and the command
        // below does nothing while there is no mode.
        mRequested.synchronizationTag = tag;
    }
    PostToMode(SmCommandType::SetImageSynchronizationTag,
               [tag](CmSourceRendererMode& mode) { mode.GetQueue().SetImageSynchronizationTag(tag); });
}

void CmSourceRenderer::ClearCache(std::int64_t time1, std::int64_t time2) {
    PostToMode(SmCommandType::ClearCache, [this, time1, time2](CmSourceRendererMode& mode) {
        // The cache keeps its records during live video too.
        mSource->InvalidateTimeRange(time1, time2);
        mode.GetQueue().Invalidate(time1, time2);
    });
}

void CmSourceRenderer::OnDeviceReset() {
    PostToMode(SmCommandType::ResetDecoder, [](CmSourceRendererMode& mode) { mode.GetQueue().Clear(); });
}

void CmSourceRenderer::PostToMode(SmCommandType type, std::function<void(CmSourceRendererMode&)> action) {
    mCommands->Post(type, [this, action = std::move(action)] {
        // The action goes to the mode that exists when the command runs, not to the one at the
        // time of the call.
        if (const auto mode = mMode) action(*mode);
    });
}

void CmSourceRenderer::PostModeCommand(SmCommandType type, SmSourceActivity activity, std::function<void()> action) {
    SetActivity(activity);
    mReplayActivity = activity;
    // The count is read after SetActivity, so it includes the break that this request itself
    // caused. If that was the fifth, a break error while the count is still 5 is left over from
    // the earlier activity, and the action runs once more. At 6, a later request or Stop has
    // broken this command, and it ends.
    mCommands->Post(type, [this, action = std::move(action), breaksBefore = mBreakCount.load()] {
        try {
            action();
        } catch (const ImBreakError&) {
            // A break from before this command was meant for an earlier one, and must not cancel it.
            if (mBreakCount == breaksBefore && !HasNewerRequest()) action();
        }
    });
}

void CmSourceRenderer::PostMove(SmCommandType type, std::function<void(CmImageQueuePause&)> move) {
    // A step that is replayed after a reconnection returns to the picture that it reached the first time.
    PostModeCommand(type, SmSourceActivity::Recorded,
                    [this, type, move = std::move(move), reached = std::optional<std::int64_t>()]() mutable {
                        const auto mode = GetPauseMode();
                        if (!mode) return;
                        // The position is kept in the posted function object, which the buffer
                        // holds for the replay. A MoveNext from 1000 to 1040 stores 1040, and its
                        // replay goes there and not on to 1080. A step that was broken off has
                        // stored nothing and steps again.
                        if (reached) return mode->GetQueue().MoveTo(*reached);
                        move(mode->GetQueue());
                        if (IsRelativeMove(type)) reached = mode->GetQueue().GetPosition();
                    });
}

void CmSourceRenderer::MoveFirst() { PostMove(SmCommandType::MoveFirst, &CmImageQueuePause::MoveFirst); }
void CmSourceRenderer::MoveLast() { PostMove(SmCommandType::MoveLast, &CmImageQueuePause::MoveLast); }
void CmSourceRenderer::MoveNext() { PostMove(SmCommandType::MoveNext, &CmImageQueuePause::MoveNext); }
void CmSourceRenderer::MovePrevious() { PostMove(SmCommandType::MovePrevious, &CmImageQueuePause::MovePrevious); }

void CmSourceRenderer::MoveNextSequence() {
    PostMove(SmCommandType::MoveNextSequence, &CmImageQueuePause::MoveNextSequence);
}

void CmSourceRenderer::MovePreviousSequence() {
    PostMove(SmCommandType::MovePreviousSequence, &CmImageQueuePause::MovePreviousSequence);
}

void CmSourceRenderer::MoveTo(std::int64_t time) {
    PostMove(SmCommandType::MoveTo, [time](CmImageQueuePause& queue) { queue.MoveTo(time); });
}

void CmSourceRenderer::DoPlayback(std::int64_t startTime, double speed) {
    PostModeCommand(SmCommandType::DoPlayback, SmSourceActivity::Recorded,
                    [this, startTime, speed, posted = GetSteadyTime()] {
                        // The delay is taken when the command runs. Posted at 10000 and run at
                        // 10300, it is 300, and a replay counts from the same post.
                        if (const auto mode = GetPlaybackMode()) mode->Play(startTime, speed, GetSteadyTime() - posted);
                    });
}

void CmSourceRenderer::DoLive(int maximumFrameRate) {
    const bool isOff = maximumFrameRate == ImRendererToolkit::LiveOff;
    // Turning live off is posted as the same command, but with the activity Recorded, so it breaks
    // a blocked live call just as a move would.
    PostModeCommand(SmCommandType::DoLive, isOff ? SmSourceActivity::Recorded : SmSourceActivity::Live,
                    [this, maximumFrameRate] {
                        if (const auto mode = GetLiveMode()) mode->SetMaximumFrameRate(maximumFrameRate);
                    });
}

void CmSourceRenderer::SetOutOfBandHandler(std::shared_ptr<ImRendererToolkit::ImOutOfBandHandler> handler) {
    const CmScopedCriticalSectionLock lock(mLock);
    // The swap leaves the old handler in the parameter, which outlives the lock. If this was the
    // last reference, the host's destructor does not run under mLock.
    mOutOfBandHandler.swap(handler);
}

void CmSourceRenderer::SetSourceStateHandler(std::shared_ptr<ImRendererToolkit::ImSourceStateHandler> handler) {
    const CmScopedCriticalSectionLock lock(mLock);
    mStateHandler.swap(handler);
}

std::shared_ptr<ImDigitalZoomController> CmSourceRenderer::EnableDigitalZoom(const std::string& configuration) {
    // The host may keep the controller longer than the renderer lives, so the callback holds the
    // buffer only weakly.
    const auto controller =
        std::make_shared<CmDigitalZoomController>(configuration, [commands = std::weak_ptr(mCommands)] {
            if (const auto buffer = commands.lock()) buffer->Interrupt();
        });
    {
        const CmScopedCriticalSectionLock lock(mLock);
        mRequested.zoomController = controller;
    }
    SetFlag(Flag::ZoomNotApplied, true);
    NotifyState();
    PostToMode(SmCommandType::SetDigitalZoomController,
               [controller](CmSourceRendererMode& mode) { mode.GetQueue().SetDigitalZoomController(controller); });
    return controller;
}

SmImageQueueSettings CmSourceRenderer::GetRequestedSettings() {
    const CmScopedCriticalSectionLock lock(mLock);
    return mRequested;
}

// This uses the host's latest parameters, so masks that it has just put back cover the snapshot already.
DxSurfacePtr CmSourceRenderer::GetCurrentImage() {
    SmCodedPicture shown;
    {
        const CmScopedCriticalSectionLock lock(mLock);
        // Only the coded picture is fetched under the lock. Decoding it can take long, and
        // meanwhile GetNextImage would fail to get the lock. If an update is late, there is no
        // picture to decode.
        if (mQueue != nullptr && !IsUpdateLate()) shown = mQueue->GetShownPicture();
    }
    const SmImageQueueSettings settings = GetRequestedSettings();
    CmImageDetails image;
    image.surface = shown.DecodeSnapshot(settings.parameters);
    if (const auto& zoom = settings.zoomController; zoom && image.surface) {
        // If the lens fails, the snapshot is the whole picture, like the tile.
        std::ignore = zoom->Prepare(image.surface,
                                    zoom->GetSnapshotSize(image.GetTextureSize(), GetWindowSize(settings.parameters)));
    }
    return image.surface;
}

// An update made at 1000 is late from 1250 on. The caller holds mLock.
bool CmSourceRenderer::IsUpdateLate() const { return mUpdatedAt && GetSteadyTime() - *mUpdatedAt >= TimeToRedraw; }

bool CmSourceRenderer::ShowsWhatIsHidden() const {
    if (!mHostShowsPicture) return false;
    // A reason counts only after the masked picture has had its time to arrive. If the host puts
    // masks back at 1000 and still shows a lifted one at 1250, the tile is blanked.
    const std::int64_t latest = GetSteadyTime() - TimeToRedraw;
    return IsUpdateLate() || (mMasksChangedAt && *mMasksChangedAt <= latest) ||
           (mHostShowsLiftedMask && !mRequested.parameters.removableMasksLifted && mMasksRestoredAt <= latest);
}

// The render thread must not wait for a source, so a busy one gets its turn in the next frame. The analysis cannot
// follow an attempt to lock.
bool CmSourceRenderer::GetNextImage(CmImageDetails& image) NM_NO_LOCK_CHECK {
    NmThread::CmCriticalSectionLock lock(mLock, /*lockNow=*/false);
    if (!lock.TryLock()) return false;
    const bool isWithheld = mQueue != nullptr && IsUpdateLate();
    if (!isWithheld && TakeDueImage(image) && image.isLive == IsLive()) {
        // A picture with a lifted mask that comes after the host has put the masks back is dropped
        // here. Since the queue has already given it away, mHasWithheldPicture makes a later
        // update of the parameters ask for a redraw.
        if (mRequested.parameters.removableMasksLifted || !image.hasLiftedMask) {
            mHostShowsPicture = image.surface != nullptr;
            mHostShowsLiftedMask = image.hasLiftedMask;
            mMasksChangedAt.reset();
            return true;
        }
        mHasWithheldPicture = true;
    }
    if (!ShowsWhatIsHidden()) return false;

    // With this, ShowsWhatIsHidden stays false until the host gets another picture, so the blank
    // image is given out only once.
    mHostShowsPicture = false;
    mHasWithheldPicture = true;
    image = CmImageDetails::MakeBlank(ImageStatus::NoPictureYet, mRequested.synchronizationTag, GetTimeOfDay());
    image.isLive = IsLive();
    return true;
}

bool CmSourceRenderer::TakeDueImage(CmImageDetails& image) {
    // A queue left over from the other activity is not asked, so its pictures do not appear after
    // a switch.
    if (mQueue != nullptr) return mQueue->IsLive() == IsLive() && mQueue->GetNextImage(image);
    if (!std::exchange(mOwesPlaceholder, false)) return false;
    image = CmImageDetails::MakeBlank(ImageStatus::NoPictureYet, mRequested.synchronizationTag, GetTimeOfDay());
    return true;
}

bool CmSourceRenderer::SetFlag(std::uint32_t flag, bool isSet) {
    const std::uint32_t previous = isSet ? mFlags.fetch_or(flag) : mFlags.fetch_and(~flag);
    // Tells whether this call changed the flag: setting a clear flag twice gives true, then false.
    return ((previous & flag) != 0) != isSet;
}

void CmSourceRenderer::NotifyState() {
    std::shared_ptr<ImRendererToolkit::ImSourceStateHandler> handler;
    {
        const CmScopedCriticalSectionLock lock(mLock);
        // The handler is called through a copy and without the lock, so it may call the renderer
        // or be replaced in the meantime.
        handler = mStateHandler;
    }
    if (handler && !mCommands->IsStopped())
        IgnoreFailure([&] { handler->OnSourceStateChanged(mSourceId, mState, mFlags); });
}

}  // namespace NmToolkit
