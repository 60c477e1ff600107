// What the pause and playback queues share: they fetch recorded pictures by time. Threads and failures: as
// CmImageQueue.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>

#include "Toolkits/Renderer/Queues/ImageQueue.h"
#include "Toolkits/Renderer/Queues/VideoDataProvider.h"

namespace NmToolkit {

class CmImageQueueRandomAccess : public CmImageQueue {
public:
    bool IsLive() const final { return false; }
    void Invalidate(std::int64_t time1, std::int64_t time2) final;
    // For the queue that replaces this one. It continues with the same decoder, which may be far from its key frame.
    const std::shared_ptr<CmVideoDataProvider>& GetProvider() const { return mSharedProvider; }

protected:
    using TimeMatch = NmMediaProcessing::TimeMatch;

    CmImageQueueRandomAccess(std::shared_ptr<CmVideoDataProvider> provider, const SmImageQueueSettings& settings,
                             ImImageQueueObserver& observer);

    // Called after the recording has changed from `begin` to `end`.
    virtual void Refresh(std::int64_t begin, std::int64_t end) = 0;

    // Tries the second match if the first finds nothing, and sets the queue's status from the result.
    SmRecordedFrame FetchFrame(std::int64_t time, TimeMatch match, std::optional<TimeMatch> otherwise = std::nullopt);
    // Returns a finished image with the times of its neighbours.
    SmQueuedImage PrepareFrame(const SmRecordedFrame& frame);

private:
    // Returns whether a newer request has made the current one pointless.
    bool IsOutdated();

    const std::shared_ptr<CmVideoDataProvider> mSharedProvider;
    // While a user drags the time line, each request is soon outdated, but some must be answered.
    std::optional<std::int64_t> mGivenUpSince;  // A steady time, unless the last request was answered.
    bool mMustAnswer = false;

protected:
    CmVideoDataProvider& mProvider;

private:
    void ResetDecoder() final { mProvider.RecreateDecoder(); }
    void ReconfigureDecoder(const SmImageRenderingParameters&) final {
        mProvider.SetDecoderConfiguration(GetDecoderConfiguration());
    }
};

}  // namespace NmToolkit
