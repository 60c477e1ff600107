// The stage "skip_to_catch_up", which lets a live consumer that has fallen behind jump ahead.
//
// Each call takes what the source has ready into a queue. A key frame or a decoded picture drops the media that is
// still queued, and a packet of audio or metadata drops the queued packets of its own type. Out-of-band data neither
// drops anything nor is dropped.
#pragma once

#include <cstdint>
#include <deque>

#include "Toolkits/Processing/Stage/ZKRSourceToolkit.h"

namespace NmToolkit {

class CmSkipToCatchUp : public CmZKRSourceToolkit {
public:
    using CmZKRSourceToolkit::CmZKRSourceToolkit;

private:
    CmCommit ReadSettings() override;
    void PrepareUpdate() override;
    void ReplaceHeldMasks(const ImProperty& mask) override;
    void StartLive(const std::shared_ptr<ImLiveStreamSelection>& selection) override;
    void ResetLive() override { mQueue.clear(); }
    std::uint32_t Pull(CmDataPtr& item, CmLiveTimeout& timeout) override;

    void LookAhead(const CmLiveTimeout& timeout);
    void DropSuperseded(const ImData& item);

    struct SmOptions {
        bool enabled = true;
        bool stopsWhenLagGrows = true;
        std::uint64_t queueLimit = 0;
        std::uint64_t lookAheadLimit = 0;
    };

    SmOptions mOptions;
    std::deque<CmDataPtr> mQueue;
};

}  // namespace NmToolkit
