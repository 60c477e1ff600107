// The fork: a queue that is fed either by a source of its own or, if it is a pipe, by sinks.
//
// A pipe has no thread and no connection; it only counts its started branches. See ForkInterfaces.h for the methods.
//
// Thread-safe. Branches and sinks must be deleted before their fork.
#pragma once

#include <cstdint>
#include <optional>

#include "Primitives/Lock/CriticalSection.h"
#include "Primitives/TimeStamp/TimeStamp.h"
#include "Toolkits/Fork/ForkInterfaces.h"
#include "Toolkits/Fork/ForkQueue.h"
#include "Toolkits/Fork/SharedSource.h"

namespace NmXerces {
class CmXmlNodeWrapper;
}

namespace NmToolkit {

class CmZFORKInputSourceToolkit : public ImZFORKInputSink, public ImZFORKOutputSource {
public:
    // Takes the "config" element. Throws ImConfigurationError, or what creating the source throws.
    explicit CmZFORKInputSourceToolkit(const NmXerces::CmXmlNodeWrapper& configuration);

    // A fork has no blocking call of its own; each branch has its own Break.
    void Break() override {}
    ImToolkit* GetInnerToolkit() override { return this; }

    std::set<std::string> Connect(SmBranchState& branch, const std::set<std::string>& requested,
                                  std::int64_t timeout) override;
    void Disconnect(SmBranchState& branch) override;
    void StartLiveStream(SmBranchState& branch, std::shared_ptr<ImLiveStreamSelection> selection) override;
    void UpdateLiveStreamSelection(SmBranchState& branch, std::shared_ptr<ImLiveStreamSelection> selection) override;
    void StopLiveStream(SmBranchState& branch) override;
    std::unique_ptr<ImData> GetLiveData(SmBranchState& branch, std::int64_t timeout) override;
    void Update(CmWaitingUpdates::SmUpdate update, SmUrgency urgency) override;
    SmHeldMasks GetHeldMasks() override { return mQueue.GetMasks(); }
    void BreakBranch(SmBranchState& branch) override;

    bool IsPipe() const override { return !mSource; }
    void PutData(const ImData& item) override;

private:
    const bool mEnforceMonotony;
    CmForkQueue mQueue;
    std::optional<CmSharedSource> mSource;  // Empty for a pipe.

    NmThread::CmCriticalSection mPipeSection{"CmZFORKInputSourceToolkit::Pipe"};
    std::uint64_t mPipeReaders NM_GUARDED_BY(mPipeSection) = 0;

    // Held until the stamped item is queued, so that the order of the times is the order of the queue.
    NmThread::CmCriticalSection mStampSection{"CmZFORKInputSourceToolkit::Stamp"};
    NmTimeStamp::CmTimeStamp mEarliestStamp NM_GUARDED_BY(mStampSection){NmTimeStamp::SmStampKind::Minimum};
};

}  // namespace NmToolkit
