// The toolkit of type "audio". include/Ostrakit/AudioToolkit.h has its contract.
//
// The host's calls post their work to the pump, which alone touches the state, the handlers and the modes. DoLive, for
// example, posts StartLive, which creates the live mode and queues the first step. Each step calls the mode's Process
// and queues the next step for the time that Process returns, so requests run between steps. Every change of mode
// withdraws the queued step. The mode reaches the source through CmSourceToolkitWrapper, which has a second thread.
//
// No exception leaves a posted call; Guard turns it into a state.
#pragma once

#include <Ostrakit/AudioToolkit.h>

#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <string>

#include "Primitives/Thread/Deadline.h"
#include "Primitives/Thread/MessagePump.h"
#include "Toolkits/Audio/Modes.h"
#include "Toolkits/Audio/SourceToolkitWrapper.h"
#include "Toolkits/Framework/Errors/FaultLine.h"

namespace NmToolkit {

class CmAudioToolkit : public ImAudioToolkit {
public:
    // Throws the errors of the configuration and of creating the source.
    explicit CmAudioToolkit(const std::string& description);
    ~CmAudioToolkit() override;

    void Break() final;
    void UpdateConfigurationList(const ConfigurationList& settings) override;
    void UpdateConfiguration(const std::string& key, const std::string& value) override;
    void Connect() override;
    void Disconnect() override;
    void DoPlayback(std::uint64_t position, double speed) override;
    void DoLive() override;
    void StopLive() override;
    void SetAudioHandler(std::shared_ptr<ImAudioHandler> handler) override;
    void SetOutOfBandHandler(std::shared_ptr<ImAudioOutOfBandHandler> handler) override;
    void SetStateHandler(std::shared_ptr<ImAudioStateHandler> handler) override;

private:
    using Work = std::function<void()>;
    enum SmTag : std::uint32_t { StepTag = 1, RetryTag = 2, RequestTag = 0xFFFFFFFF };

    class CmPump : public NmThread::CmMessagePump {
    public:
        using CmMessagePump::IsCurrent;
    };

    void ReadConfiguration(const std::string& description);
    // Does nothing if the pump is stopped.
    void Post(Work work, SmTag tag = RequestTag, NmTimeStamp::CmTimeSpan delay = {});
    Work Guard(Work work);

    // The following run on the pump.
    void DoConnect();
    void ConnectAgain(NmTimeStamp::CmTimeSpan delay);
    void DoDisconnect();
    void StartLive();
    void PlaybackStep(std::uint64_t position, double speed);
    void ScheduleProcessing(NmTimeStamp::CmTimeSpan delay = {});
    void ProcessStep();
    // Throws nothing, even if there is no memory. It then waits until the next attempt can be queued.
    void OnStreamFailure();
    void ReleaseModes();
    // Releases the modes and disconnects the source, without a report.
    void Close();
    void Report(AudioState state, AudioStateReason reason = AudioStateReason::None);
    // Ignores what the handler throws, because there is nothing more to report.
    void ReportFailure(AudioState state, AudioStateReason reason = AudioStateReason::None);

    // These are set by the constructor.
    std::unique_ptr<CmSourceToolkitWrapper> mSource;  // Null if the description has no source.
    std::string mUpdateKey;

    std::atomic<bool> mConnectRequested{false}, mBroken{false};

    // Only the pump's thread uses these.
    std::int32_t mPrebufferTime = 0;
    bool mConnected = false;
    AudioState mState = AudioState::Disconnected;
    CmFaultLine mFailures{"Audio toolkit"};
    // The earliest time for the next attempt after a lost connection.
    NmThread::CmDeadline mNextReconnection = NmThread::CmDeadline::ExactlyAfter({});
    std::shared_ptr<ImAudioHandler> mAudioHandler;
    std::shared_ptr<ImAudioOutOfBandHandler> mOutOfBandHandler;
    std::shared_ptr<ImAudioStateHandler> mStateHandler;
    std::unique_ptr<CmAudioToolkitMode> mMode;  // Null while idle.

    CmPump mPump;
};

}  // namespace NmToolkit
