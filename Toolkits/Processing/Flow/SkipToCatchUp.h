// The stage "skip_to_catch_up", which lets a live consumer that has fallen behind jump ahead.
//
// Each call takes what the source has ready into a queue. An item that can be used by itself, such as a key frame,
// drops the media that is still queued. Out-of-band data neither drops anything nor is dropped.
#pragma once

#include <cstdint>
#include <deque>

#include "Toolkits/Processing/Stage/ZKRSourceToolkit.h"

namespace NmToolkit {

class CmSkipToCatchUp : public CmZKRSourceToolkit {
public:
    using CmZKRSourceToolkit::CmZKRSourceToolkit;

private:
    void Configure() override;
    void StartLive(const std::shared_ptr<ImLiveStreamSelection>& selection) override;
    void ResetLive() override { mQueue.clear(); }
    std::uint32_t Pull(CmDataPtr& item, CmLiveTimeout& timeout) override;

    void LookAhead(const CmLiveTimeout& timeout);
    bool StartsGroup(const ImData& item);

    bool mEnabled = true;
    bool mStopsWhenLagGrows = true;
    std::uint64_t mQueueLimit = 0;
    std::uint64_t mLookAheadLimit = 0;
    std::deque<CmDataPtr> mQueue;
};

}  // namespace NmToolkit
