#include "Toolkits/Renderer/Source/SourceRendererModes.h"

#include <Ostrakit/ToolkitError.h>

#include <utility>

#include "MediaProcessing/GenericByteData/GenericByteDataSinglePacket.h"
#include "Primitives/Thread/Thread.h"
#include "Toolkits/Framework/Configuration/Description.h"
#include "Toolkits/Framework/Live/DamagedItems.h"
#include "Toolkits/Framework/Live/LiveStreamSelection.h"

namespace NmToolkit {
namespace {

// In milliseconds.
constexpr std::int64_t WaitAfterError = 10;
constexpr std::int64_t LiveReadTimeout = 100;
constexpr std::int64_t LeastWait = 5, ToleratedDelay = 300;

// Ten seconds of silence count as a lost connection.
constexpr int MostEmptyReads = 100;

// More than sources queue. It ends the reading of a source that never runs out of packets.
constexpr int MostPutOff = 1000;

// Call this between two pictures that were both waiting. On an overloaded core, a thread that keeps its whole time
// slice decodes several pictures before the render thread can run, and all but one of them are skipped.
void LetOthersDecode() { NmThread::CmThread::Sleep(0); }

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

    if (!mIsBehind && !mQueue.IsHidden() && mQueue.DecodePutOff()) {
        mIsIdle = false;
        LetOthersDecode();
        return 0;
    }
    const std::int64_t readStart = GetSteadyTime();
    ImData* data = nullptr;
    try {
        if (AwaitLiveData(*mSource, data, mIsIdle ? LiveReadTimeout : 0) == StatusNone) {
            if (mIsIdle) return OnEmptyRead(0);
            mIsIdle = true;
            mIsBehind = false;
            mBusySince = readStart;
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
    const std::int64_t readEnd = GetSteadyTime();
    if (!mIsIdle && !mIsBehind) LetOthersDecode();
    Deliver(std::unique_ptr<ImData>(data));
    CheckPace(readStart, readEnd);
    return 0;
}

void CmSourceRendererLiveMode::CheckPace(std::int64_t readStart, std::int64_t readEnd) {
    // A source that paces its output waits during the read, although it has not been given the time.
    const bool hasWaited = readEnd - readStart >= LeastWait;
    if (std::exchange(mIsIdle, false) || hasWaited || (mIsBehind && ++mPutOff == MostPutOff)) {
        mIsBehind = false;
        mBusySince = GetSteadyTime();
    } else if (!mIsBehind && readEnd - mBusySince > mQueue.GetLatency() + ToleratedDelay) {
        mIsBehind = true;
        mPutOff = 0;
    }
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
        mIsBehind || mQueue.IsHidden() ? mQueue.PutOff(std::move(data)) : mQueue.PutData(std::move(data));
    } else if (dynamic_cast<ImOutOfBandData*>(data.get()) != nullptr) {
        mMachine.ReportOutOfBandData(std::unique_ptr<ImOutOfBandData>(static_cast<ImOutOfBandData*>(data.release())));
    }
}

void CmSourceRendererLiveMode::CountLostFrames(const ImData& data) {
    using namespace NmMediaProcessing;
    const CmGenericVideoStreamDataPacket packet(data.GetDataPointer(), data.GetDataSize(), SmAttach::OneThread);
    if (!packet.IsVideoPacket()) {
        if (dynamic_cast<const ImImage*>(&data) != nullptr)
            ReportMistake("Renderer: A source must deliver coded video, so its chain must not end with a decoder.");
        return mLastSequenceNumber.reset();
    }
    const std::uint16_t number = packet.GetSequenceNumber();
    const std::optional<std::uint16_t> last = std::exchange(mLastSequenceNumber, number);
    // A stream without sequence numbers has 0 in every packet.
    if (!last || number == 0 || number == *last) return;
    const auto lost = static_cast<std::uint16_t>(number - *last - 1);
    if (lost != 0) mMachine.GetDiagnostics().IncreaseValue(DiagnosticsKeys::LostFrames, lost);
}

}  // namespace NmToolkit
