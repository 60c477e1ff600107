// The stage "video_subsampler", which lets at most one live picture or key frame through in each interval.
#pragma once

#include <cstdint>
#include <optional>

#include "Toolkits/Processing/Stage/ZKRSourceToolkit.h"

namespace NmToolkit {

class CmSubSampler : public CmZKRSourceToolkit {
public:
    using CmZKRSourceToolkit::CmZKRSourceToolkit;

private:
    CmCommit ReadSettings() override;
    void StartLive(const std::shared_ptr<ImLiveStreamSelection>& selection) override;
    std::uint32_t Pull(CmDataPtr& item, CmLiveTimeout& timeout) override;

    // Returns true, and advances the schedule, if a picture with this time is to be delivered.
    bool IsDue(std::int64_t time);

    bool mEnabled = true;
    std::int64_t mInterval = 0;
    std::int64_t mJitter = 0;                // How late a picture may be without shifting the schedule.
    std::optional<std::int64_t> mReference;  // The scheduled time of the last picture that was delivered.
};

}  // namespace NmToolkit
