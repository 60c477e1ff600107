#include "Toolkits/Renderer/Source/SourceRendererModes.h"

#include <Ostrakit/ToolkitError.h>

#include <utility>

#include "MediaProcessing/GenericByteData/GenericByteDataSinglePacket.h"
#include "Toolkits/Framework/Live/LiveStreamSelection.h"

namespace NmToolkit {
namespace {

// In milliseconds.
constexpr std::int64_t WaitAfterError = 10;
constexpr std::int64_t LiveReadTimeout = 100;

// Ten seconds of silence count as a lost connection.
constexpr int MostEmptyReads = 100;

std::shared_ptr<ImLiveStreamSelection> SelectStream(const SmImageRenderingParameters& parameters) {
    if (!parameters.adaptiveStreaming) return std::make_shared<CmDefaultStream>();
    if (parameters.windowWidth < 0 || parameters.windowHeight < 0) return std::make_shared<CmMaxResolution>();
    return std::make_shared<CmAdaptiveStreamingByResolution>(parameters.windowWidth, parameters.windowHeight);
}

}  // namespace

std::int64_t CmSourceRendererPauseMode::Tick() {
    try {
        mQueue.Step();
        return WaitUntilWoken;
    } catch (const ImBreakError&) {
        return WaitAfterError;
    }
}

void CmSourceRendererPlaybackMode::Play(std::int64_t startTime, double speed, std::int64_t delay) {
    mQueue.SetSpeed(speed);
    mQueue.Synchronize(startTime, delay);
}

std::int64_t CmSourceRendererPlaybackMode::Tick() {
    try {
        return mQueue.DecodeStep();
    } catch (const ImBreakError&) {
        // A break that is left over from an earlier request must not stop this playback.
        if (mMachine.GetActivity() != SmSourceActivity::Recorded) mQueue.SetSpeed(0);
    } catch (const ImToolkitError&) {
        mMachine.ChangeToConnectionLost();
    }
    return WaitAfterError;
}

CmSourceRendererLiveMode::CmSourceRendererLiveMode(ImStateMachine& machine, ImLiveSourceToolkit* source,
                                                   const SmImageQueueSettings& settings)
    : mMachine(machine), mSource(source), mQueue(settings, machine), mSelection(SelectStream(settings.parameters)) {}

void CmSourceRendererLiveMode::UpdateRenderingParameters(const SmImageRenderingParameters& parameters) {
    mSelection = SelectStream(parameters);
    mQueue.UpdateRenderingParameters(parameters);
    if (mIsStreaming) mSource->UpdateLiveStreamSelection(mSelection);
}

void CmSourceRendererLiveMode::SetMaximumFrameRate(int rate) {
    const bool wantedStream = std::exchange(mWantsStream, rate != ImRendererToolkit::LiveOff && mSource != nullptr);
    mQueue.SetMaximumFrameRate(rate);
    if (SetStreaming(mWantsStream) && wantedStream && !mWantsStream) mQueue.Clear();
}

bool CmSourceRendererLiveMode::SetStreaming(bool isStreaming) {
    if (isStreaming == mIsStreaming) return true;
    mIsStreaming = false;
    mLastSequenceNumber.reset();
    try {
        if (isStreaming)
            mSource->StartLiveStream(mSelection);
        else
            mSource->StopLiveStream();
        mIsStreaming = isStreaming;
    } catch (const ImBreakError&) {  // The next step starts the stream if it is still wanted.
    } catch (const ImNotConnectedError&) {
        mMachine.ChangeToConnectionFailed();
        return false;
    } catch (const ImStreamError&) {
        mMachine.ChangeToConnectionLost();
        return false;
    }
    return true;
}

std::int64_t CmSourceRendererLiveMode::Tick() {
    if (!mIsStreaming) {
        if (!mWantsStream || mMachine.GetActivity() != SmSourceActivity::Live) return WaitUntilWoken;
        SetStreaming(true);
        return 0;
    }

    ImData* data = nullptr;
    try {
        if (mSource->GetLiveData(data, mIsIdle ? LiveReadTimeout : 0) == StatusNone) {
            if (mIsIdle) return OnEmptyRead(0);
            mIsIdle = true;
            mQueue.OnIdle();
            return 0;
        }
    } catch (const ImBreakError&) {
        SetStreaming(false);
        return 0;
    } catch (const ImNotConnectedError&) {
        mMachine.ChangeToConnectionLost();
        return 0;
    } catch (const ImStreamError&) {
        // Some sources deliver nothing more until their stream has been restarted, which the next step completes.
        return SetStreaming(false) ? OnEmptyRead(WaitAfterError) : 0;
    } catch (const ImToolkitError&) {
        return OnEmptyRead(WaitAfterError);
    }
    mEmptyReads = 0;
    mIsIdle = false;
    Deliver(std::unique_ptr<ImData>(data));
    return 0;
}

std::int64_t CmSourceRendererLiveMode::OnEmptyRead(std::int64_t wait) {
    if (++mEmptyReads >= MostEmptyReads)
        mMachine.ChangeToConnectionLost();
    else
        mQueue.OnIdle();
    return wait;
}

void CmSourceRendererLiveMode::Deliver(std::unique_ptr<ImData> data) {
    if (dynamic_cast<ImMediaData*>(data.get()) != nullptr) {
        CountLostFrames(*data);
        mQueue.PutData(std::move(data));
    } else if (dynamic_cast<ImOutOfBandData*>(data.get()) != nullptr) {
        mMachine.ReportOutOfBandData(std::unique_ptr<ImOutOfBandData>(static_cast<ImOutOfBandData*>(data.release())));
    }
}

void CmSourceRendererLiveMode::CountLostFrames(const ImData& data) {
    using namespace NmMediaProcessing;
    const CmGenericVideoStreamDataPacket packet(data.GetDataPointer(), data.GetDataSize(), SmAttach::OneThread);
    if (!packet.IsVideoPacket()) return mLastSequenceNumber.reset();
    const std::uint16_t number = packet.GetSequenceNumber();
    const std::optional<std::uint16_t> last = std::exchange(mLastSequenceNumber, number);
    // A stream without sequence numbers has 0 in every packet.
    if (!last || number == 0 || number == *last) return;
    const auto lost = static_cast<std::uint16_t>(number - *last - 1);
    if (lost != 0) mMachine.GetDiagnostics().IncreaseValue(DiagnosticsKeys::LostFrames, lost);
}

}  // namespace NmToolkit
