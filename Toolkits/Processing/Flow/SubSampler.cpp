#include "Toolkits/Processing/Flow/SubSampler.h"

#include <algorithm>

namespace NmToolkit {

CmCommit CmSubSampler::ReadSettings() {
    return [this, enabled = Settings().IsExactlyTrue("enable", true),
            interval = Settings().GetMilliseconds("interval", 250), jitter = Settings().GetMilliseconds("jitter", 40)] {
        mEnabled = enabled;
        mInterval = interval;
        mJitter = jitter;
    };
}

void CmSubSampler::StartLive(const std::shared_ptr<ImLiveStreamSelection>& selection) {
    mReference.reset();
    CmZKRSourceToolkit::StartLive(selection);
}

bool CmSubSampler::IsDue(std::int64_t time) {
    constexpr std::int64_t clockStep = 1000;  // A larger step back means that the camera's clock was set.
    if (!mReference || time < *mReference - clockStep) {
        mReference = time;
        return true;
    }
    if (time < *mReference + mInterval) return false;
    mReference = std::max(*mReference + mInterval, time - mJitter);
    return true;
}

std::uint32_t CmSubSampler::Pull(CmDataPtr& item, CmLiveTimeout& timeout) {
    if (!mEnabled) return PullFromSource(item, timeout.ForNextRequest());
    if (timeout.IsZero()) return StatusNone;
    return Repeat(timeout, [&]() -> std::optional<std::uint32_t> {
        if (const std::uint32_t status = PullFromSource(item, timeout.ForNextRequest()); status != StatusSuccess)
            return status;
        const SmItemKind kind = GetKind(*item);
        if (kind == SmItemKind::OutOfBand || kind == SmItemKind::Other) return StatusSuccess;
        if ((kind == SmItemKind::Image || BeginsWithKeyFrame(*item)) && IsDue(item->GetBeginTimeStamp()))
            return StatusSuccess;
        return std::nullopt;
    });
}

}  // namespace NmToolkit
