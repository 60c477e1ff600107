#include "Toolkits/Processing/Flow/SkipToCatchUp.h"

#include <limits>
#include <optional>
#include <utility>

#include "MediaProcessing/GenericByteData/GenericByteDataHelpers.h"

namespace NmToolkit {

CmCommit CmSkipToCatchUp::ReadSettings() {
    const SmOptions options{Settings().GetBoolValue("enable", true), Settings().GetBoolValue("lag_heuristic", true),
                            Settings().GetCount("gop_queue_limit", 10), Settings().GetCount("lookahead_limit", 10)};
    return [this, options] { mOptions = options; };
}

// The old masks have been drawn into decoded pictures, and into JPEG pictures that a stage inside has encoded. No later
// picture depends on either.
void CmSkipToCatchUp::PrepareUpdate() {
    std::erase_if(mQueue, [](const CmDataPtr& item) { return IsSinglePicture(*item); });
}

void CmSkipToCatchUp::ReplaceHeldMasks(const ImProperty& mask) {
    for (CmDataPtr& item : mQueue)
        if (GetKind(*item) == SmItemKind::CodedMedia) item = ReplaceMask(std::move(item), mask);
}

void CmSkipToCatchUp::StartLive(const std::shared_ptr<ImLiveStreamSelection>& selection) {
    mQueue.clear();
    CmZKRSourceToolkit::StartLive(selection);
}

void CmSkipToCatchUp::DropSuperseded(const ImData& item) {
    const SmItemKind kind = GetKind(item);
    if (kind == SmItemKind::OutOfBand) return;
    std::optional<std::uint32_t> onlyType;
    if (kind == SmItemKind::CodedMedia) {
        const NmMediaProcessing::CmGenericByteData packet = ViewFirstPacket(item);
        const NmMediaProcessing::CmRawVideoByteDataAccess video(packet, /*lenient=*/false, nullptr);
        if (video.IsValid() && !video.IsKeyFrame()) return;
        // Audio and metadata must not drop a key frame, because the pictures after it need it.
        if (!video.IsValid()) onlyType = packet.GetDataType();
    }
    std::erase_if(mQueue, [&](const CmDataPtr& queued) {
        const SmItemKind queuedKind = GetKind(*queued);
        if (!onlyType) return queuedKind != SmItemKind::OutOfBand;
        return queuedKind == SmItemKind::CodedMedia && ViewFirstPacket(*queued).GetDataType() == *onlyType;
    });
}

void CmSkipToCatchUp::LookAhead(const CmLiveTimeout& timeout) {
    std::int64_t previousLag = std::numeric_limits<std::int64_t>::max();
    CmDataPtr item;
    for (std::uint64_t count = 1; PullFromSource(item, 0) == StatusSuccess; ++count) {
        DropSuperseded(*item);
        bool lagGrows = false;
        if (GetKind(*item) != SmItemKind::OutOfBand) {
            const NmTimeStamp::CmTimeStamp now(NmTimeStamp::SmStampKind::Now);
            const std::int64_t lag = now.GetAsMilliseconds() - item->GetBeginTimeStamp();
            lagGrows = lag >= std::exchange(previousLag, lag);
        }
        mQueue.push_back(std::move(item));
        if (timeout.IsOver() || IsBreakPending() || (mOptions.stopsWhenLagGrows && lagGrows) ||
            mQueue.size() >= mOptions.queueLimit || count >= mOptions.lookAheadLimit)
            return;
    }
}

std::uint32_t CmSkipToCatchUp::Pull(CmDataPtr& item, CmLiveTimeout& timeout) {
    if (mOptions.enabled) LookAhead(timeout);
    if (!mQueue.empty()) {
        item = std::move(mQueue.front());
        mQueue.pop_front();
        return StatusSuccess;
    }
    if (!mOptions.enabled) return PullFromSource(item, timeout.ForNextRequest());
    return timeout.IsOver() ? StatusNone : PullFromSource(item, timeout.GetRemaining());
}

}  // namespace NmToolkit
