// The three modes of a connected source: pause, playback and live. A mode owns an image queue, feeds it, and turns the
// source's failures into changes of state.
//
// Threads: only the source's thread. A change of state releases the mode, so its caller must hold a reference of its
// own. Destructors never call the source; Leave does what is needed.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <utility>

#include "Toolkits/Renderer/Queues/ImageQueueLive.h"
#include "Toolkits/Renderer/Queues/ImageQueuePause.h"
#include "Toolkits/Renderer/Queues/ImageQueuePlayback.h"

namespace NmToolkit {

// What the host has asked a source to do most recently.
enum class SmSourceActivity { None, Live, Recorded };

// The source renderer as its modes see it.
class ImStateMachine : public ImImageQueueObserver {
public:
    virtual void ChangeToConnectionLost() = 0;
    virtual void ChangeToConnectionFailed() = 0;
    virtual void ReportOutOfBandData(std::unique_ptr<ImOutOfBandData> data) = 0;
    virtual SmSourceActivity GetActivity() const = 0;
};

class CmSourceRendererMode {
public:
    virtual ~CmSourceRendererMode() = default;

    virtual CmImageQueue& GetQueue() = 0;
    // Does one piece of work. Returns how long to wait before the next, in milliseconds, or WaitUntilWoken.
    virtual std::int64_t Tick() = 0;
    virtual void UpdateRenderingParameters(const SmImageRenderingParameters& parameters) {
        GetQueue().UpdateRenderingParameters(parameters);
    }
    // Ends the mode's use of a source that stays connected.
    virtual void Leave() {}
};

class CmSourceRendererPauseMode final : public CmSourceRendererMode {
public:
    CmSourceRendererPauseMode(ImStateMachine& machine, std::shared_ptr<CmVideoDataProvider> provider,
                              const SmImageQueueSettings& settings, std::int64_t position,
                              CmImageQueuePause::SmFollows follows)
        : mQueue(std::move(provider), settings, machine, position, follows) {}

    CmImageQueuePause& GetQueue() override { return mQueue; }
    std::int64_t Tick() override;

private:
    CmImageQueuePause mQueue;
};

class CmSourceRendererPlaybackMode final : public CmSourceRendererMode {
public:
    CmSourceRendererPlaybackMode(ImStateMachine& machine, std::shared_ptr<CmVideoDataProvider> provider,
                                 const SmImageQueueSettings& settings)
        : mMachine(machine), mCache(provider->GetCache()), mQueue(std::move(provider), settings, machine) {}

    CmImageQueuePlayback& GetQueue() override { return mQueue; }
    std::int64_t Tick() override;
    void Leave() override { mCache.SetPlaybackRate(0); }

    // Starts where a playback that began `delay` milliseconds ago would be now.
    void Play(std::int64_t startTime, double speed, std::int64_t delay);

private:
    ImStateMachine& mMachine;
    ImPlaybackCache& mCache;
    CmImageQueuePlayback mQueue;
};

class CmSourceRendererLiveMode final : public CmSourceRendererMode {
public:
    // The source is null if it has no live stream. The stream starts with SetMaximumFrameRate.
    CmSourceRendererLiveMode(ImStateMachine& machine, ImLiveSourceToolkit* source,
                             const SmImageQueueSettings& settings);

    CmImageQueueLive& GetQueue() override { return mQueue; }
    std::int64_t Tick() override;
    void UpdateRenderingParameters(const SmImageRenderingParameters& parameters) override;
    void Leave() override { SetMaximumFrameRate(ImRendererToolkit::LiveOff); }

    // Starts the stream, or stops it if the rate is 0.
    void SetMaximumFrameRate(int rate);

private:
    // Starts or stops the stream. Returns false if that failed and the state has changed.
    bool SetStreaming(bool isStreaming);
    std::int64_t OnEmptyRead(std::int64_t wait);
    void Deliver(std::unique_ptr<ImData> data);
    // Decides whether the source is behind, after a read that began at that time.
    void CheckPace(std::int64_t readStart, std::int64_t readEnd);
    void CountLostFrames(const ImData& data);

    ImStateMachine& mMachine;
    ImLiveSourceToolkit* const mSource;
    CmImageQueueLive mQueue;
    std::shared_ptr<ImLiveStreamSelection> mSelection;
    bool mWantsStream = false, mIsStreaming = false;
    std::optional<std::uint16_t> mLastSequenceNumber;
    int mEmptyReads = 0;  // Since the last delivery.
    bool mIsIdle = true;  // The source had nothing more to deliver.
    // If it always has more for a while, the source has fallen behind. Then the packets that are waiting are put off,
    // and decoding continues at the newest key frame among them.
    std::int64_t mBusySince = 0;  // A steady time.
    int mPutOff = 0;              // So many packets since the source was found to be behind.
    bool mIsBehind = false;
};

}  // namespace NmToolkit
