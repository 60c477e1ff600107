// One source of the renderer: a thread that keeps a source toolkit connected and fills an image queue from it.
//
// Threads: see ImSourceRenderer. Failures: the constructor throws ImInvalidArgumentError for parameters of another
// type, ImFileError if the description makes no toolkit, and ImToolkitIntegrityError if that is no source. Later
// errors become changes of state.
//
// Design
//
// Only the renderer's own thread touches the source, the mode and the decoder. Each turn of its loop runs one step of
// the current state, waits as long as that step allows, and runs one command. SourceRenderer.cpp has what other
// threads call, and SourceRendererLoop.cpp has the loop.
//
// MoveTo on a live source shows how they meet:
// 1. The host's thread sets the activity to Recorded. From now on the render thread takes no live pictures.
// 2. Because the activity has changed, it breaks the source, which ends a blocking read. It then posts the command.
// 3. The renderer's thread runs the command: it stops the live stream, creates the pause mode and publishes that
//    mode's queue in mQueue. It destroys the old mode itself, which is safe because other threads use mQueue only
//    while they hold mLock.
// 4. The move decodes a picture into the queue, where the render thread finds it.
//
// Updates of the source's settings are state: they wait in mUpdates until they can be applied, and survive a
// disconnection. Whether one of them, or one that another tile of the same fork has made, has changed the privacy masks
// is known from the source's GetHeldMasks.
//
// Covering what a mask hides is the one thing that does not wait for the renderer's thread, which may be stuck in the
// source or have no connection to redraw from. GetNextImage sees to it on the render thread: what the host shows is
// replaced by a blank if no picture with the new masks has arrived soon after the request.
#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "Toolkits/Framework/Configuration/WaitingUpdates.h"
#include "Toolkits/Framework/Errors/FaultLine.h"
#include "Toolkits/Framework/Factory/ToolkitFactory.h"
#include "Toolkits/Framework/Playback/PlaybackCache.h"
#include "Toolkits/Renderer/Common/SourceRendererInterfaces.h"
#include "Toolkits/Renderer/Source/CommandBuffer.h"
#include "Toolkits/Renderer/Source/SourceRendererModes.h"

namespace NmToolkit {

class CmSourceRenderer final : public ImSourceRenderer, public ImStateMachine {
public:
    // Starts the thread, but does not connect.
    CmSourceRenderer(int sourceId, const std::string& description,
                     const ImRendererToolkit::ImRenderingParameters* parameters);
    ~CmSourceRenderer() override;

    void UpdateSourceConfigurationList(const ConfigurationList& settings) override;
    void UpdateSourceConfiguration(const std::string& name, const std::string& value) override;
    void UpdateSourceRenderingParameters(const ImRendererToolkit::ImRenderingParameters* parameters) override;
    void SetImageSynchronizationTag(std::uint32_t tag) override;
    void ConnectSource() override;
    void DisconnectSource() override;
    void Stop() override;

    void MoveFirst() override;
    void MoveLast() override;
    void MoveNext() override;
    void MovePrevious() override;
    void MoveNextSequence() override;
    void MovePreviousSequence() override;
    void MoveTo(std::int64_t time) override;
    void DoPlayback(std::int64_t startTime, double speed) override;
    void DoLive(int maximumFrameRate) override;
    void ClearCache(std::int64_t time1, std::int64_t time2) override;

    void SetOutOfBandHandler(std::shared_ptr<ImRendererToolkit::ImOutOfBandHandler> handler) override;
    void SetSourceStateHandler(std::shared_ptr<ImRendererToolkit::ImSourceStateHandler> handler) override;
    std::shared_ptr<ImDigitalZoomController> EnableDigitalZoom(const std::string& configuration) override;
    NmMediaProcessing::DxSurfacePtr GetCurrentImage() override;

    [[nodiscard]] bool GetNextImage(CmImageDetails& image) override;
    bool IsLive() const override { return mActivity == SmSourceActivity::Live; }
    CmDiagnosticsLogger& GetDiagnostics() override { return mDiagnostics; }
    std::uint64_t GetBreakCount() const override { return mBreakCount; }
    // Steps add up, so one does not interrupt the command before it.
    bool HasNewerRequest() const override {
        return mCommands->HasMove(mRunsCommand ? SmMoves::ToNewPosition : SmMoves::All);
    }
    void OnDeviceReset() override;

private:
    using State = ImRendererToolkit::SourceState;
    using Flag = ImRendererToolkit::SourceFlag;

    struct SmWait {
        std::int64_t milliseconds = 0;
        CmCommandBuffer::SmWakeOn wakeOn = CmCommandBuffer::SmWakeOn::AnyCommand;
    };

    // --- Any thread ---
    void SetActivity(SmSourceActivity activity);
    void PostModeCommand(SmCommandType type, SmSourceActivity activity, std::function<void()> action);
    void PostMove(SmCommandType type, std::function<void(CmImageQueuePause&)> move);
    // The action runs only if the source is connected.
    void PostToMode(SmCommandType type, std::function<void(CmSourceRendererMode&)> action);
    SmImageQueueSettings GetRequestedSettings();
    bool TakeDueImage(CmImageDetails& image) NM_REQUIRES(mLock);
    // Returns true if an update that may change the masks should have been applied by now.
    bool IsUpdateLate() const NM_REQUIRES(mLock);
    bool ShowsWhatIsHidden() const NM_REQUIRES(mLock);
    // Returns whether that changed the flag.
    bool SetFlag(std::uint32_t flag, bool isSet);
    void NotifyState();

    // --- The renderer's thread ---
    bool ThreadFunction(void*) override;
    void DeleteSource();
    void Tick();
    void Wait(const SmWait& wait);
    // Errors mean that the source cannot be reached.
    void ApplyUpdates();
    void FollowMasks();
    SmWait ExecuteState();
    void StepConnecting();
    std::int64_t StepConnected();
    SmWait StepAfterFailure();
    // Returns 0 for the first attempt after a sound connection, and then growing times.
    std::int64_t GetReconnectDelay();
    void ChangeState(int state);
    void ReportFailure();
    void Connect();
    void Disconnect();
    void SetAuthorized(bool isAuthorized);

    // These switch to the mode if necessary. They return null if the source is not connected.
    std::shared_ptr<CmSourceRendererPauseMode> GetPauseMode();
    std::shared_ptr<CmSourceRendererPlaybackMode> GetPlaybackMode();
    std::shared_ptr<CmSourceRendererLiveMode> GetLiveMode();
    std::optional<std::int64_t> GetRecordedPosition();
    // Returns that of the current mode if it has one, so that the next mode continues with its decoder.
    std::shared_ptr<CmVideoDataProvider> GetProvider();
    bool LeaveMode();
    void SetMode(std::shared_ptr<CmSourceRendererMode> mode);

    void ChangeToConnectionLost() override { ChangeState(State::ConnectionLost); }
    void ChangeToConnectionFailed() override { ChangeState(State::ConnectionFailed); }
    void ReportOutOfBandData(std::unique_ptr<ImOutOfBandData> data) override;
    SmSourceActivity GetActivity() const override { return mActivity; }
    void OnDigitalZoomApplied(bool isApplied) override;

    const int mSourceId;
    // The thread deletes the source toolkit when it ends. Stop may break it at the same time, and holds this lock.
    NmThread::CmCriticalSection mEndLock{"CmSourceRenderer, end"};
    std::unique_ptr<CmToolkitFactory> mFactory = std::make_unique<CmToolkitFactory>();  // Owns the source toolkit.
    std::unique_ptr<CmPlaybackCache> mSource;     // All calls to the source toolkit go through it.
    ImHeldMasksSource* mMaskingSource = nullptr;  // The source toolkit, or null if its settings do not change masks.
    // Shared with the zoom controller, which wakes the thread and may outlive the renderer.
    const std::shared_ptr<CmCommandBuffer> mCommands = std::make_shared<CmCommandBuffer>();
    CmDiagnosticsLogger mDiagnostics;

    std::atomic<int> mState{State::Disconnected};
    std::atomic<std::uint32_t> mFlags{0};
    std::atomic<SmSourceActivity> mActivity{SmSourceActivity::None};
    // The activity of the command that a reconnection replays.
    std::atomic<SmSourceActivity> mReplayActivity{SmSourceActivity::None};
    std::atomic<std::uint64_t> mBreakCount{0};
    std::atomic<bool> mHasWithheldPicture{false};  // The host lacks a picture that the queue counts as shown.

    // Taken before the queue's lock, and never held during a call into the source, a decoder or a handler.
    NmThread::CmCriticalSection mLock{"CmSourceRenderer"};
    SmImageQueueSettings mRequested NM_GUARDED_BY(mLock);  // The host's latest values.
    CmImageQueue* mQueue NM_GUARDED_BY(mLock) = nullptr;   // The queue of the current mode.
    bool mOwesPlaceholder NM_GUARDED_BY(mLock) = true;
    CmWaitingUpdates mUpdates NM_GUARDED_BY(mLock);
    // These tell of the image that was handed out last.
    bool mHostShowsPicture NM_GUARDED_BY(mLock) = false;
    bool mHostShowsLiftedMask NM_GUARDED_BY(mLock) = false;
    // Steady times.
    std::int64_t mMasksRestoredAt NM_GUARDED_BY(mLock) = 0;
    std::optional<std::int64_t> mUpdatedAt NM_GUARDED_BY(mLock);       // The first update that may not be applied yet.
    std::optional<std::int64_t> mMasksChangedAt NM_GUARDED_BY(mLock);  // Until the host has got a new image.
    std::shared_ptr<ImRendererToolkit::ImSourceStateHandler> mStateHandler NM_GUARDED_BY(mLock);
    std::shared_ptr<ImRendererToolkit::ImOutOfBandHandler> mOutOfBandHandler NM_GUARDED_BY(mLock);

    // Only the renderer's thread uses these.
    SmHeldMasks mMasks;                           // The source's latest answer.
    SmPixelSize mWindow;                          // While a side is 0, the state is not run.
    std::shared_ptr<CmSourceRendererMode> mMode;  // Null unless the source is connected.
    std::optional<std::int64_t> mConnectedAt;     // A steady time, until the connection has failed.
    CmFaultLine mFailures{"Renderer, source " + std::to_string(mSourceId)};
    std::int64_t mReconnectDelay = 0;             // Before the next attempt, in milliseconds.
    bool mMustDisconnect = false;                 // The connection has failed, and the source has not been told yet.
    std::optional<std::int64_t> mResumePosition;  // In the recording, when the last connection ended.
    bool mHaveFlagsChanged = false;
    bool mRunsCommand = false;  // And not a step of the current state.
    int mVideoErrors = 0;       // In a row.
};

}  // namespace NmToolkit
