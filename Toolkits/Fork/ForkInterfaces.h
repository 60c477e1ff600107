// The two interfaces through which branches and sinks use their fork. They are internal to the library.
//
// Both are thread-safe, but each branch makes one call at a time, apart from BreakBranch.
#pragma once

#include <Ostrakit/WorkToolkits.h>

#include <atomic>
#include <cstdint>
#include <memory>
#include <set>
#include <string>

#include "Toolkits/Fork/ForkQueue.h"
#include "Toolkits/Framework/Configuration/WaitingUpdates.h"

namespace NmToolkit {

// What a fork knows of one branch. The branch owns it and passes it with every call.
struct SmBranchState {
    // While this is set, the fork's waits throw ImBreakError. Only the branch changes it.
    std::atomic<bool> breakRequested{false};
    std::uint64_t cycle = 0;  // The connection cycle in which the branch connected.
    CmForkQueue::CmReader reader;
};

enum class SmUrgency { Normal, Urgent };

// A branch pairs each successful Connect with one Disconnect, and each successful StartLiveStream with one
// StopLiveStream. An ImBreakError without breakRequested comes from the fork's source, and the call may be repeated.
class ImZFORKOutputSource : public ImCompositeToolkit {
public:
    // Returns the granted property names. A negative timeout means no limit.
    virtual std::set<std::string> Connect(SmBranchState& branch, const std::set<std::string>& requested,
                                          std::int64_t timeout) = 0;
    virtual void Disconnect(SmBranchState& branch) = 0;
    virtual void StartLiveStream(SmBranchState& branch, std::shared_ptr<ImLiveStreamSelection> selection) = 0;
    virtual void UpdateLiveStreamSelection(SmBranchState& branch, std::shared_ptr<ImLiveStreamSelection> selection) = 0;
    virtual void StopLiveStream(SmBranchState& branch) = 0;
    // Returns null on timeout.
    virtual std::unique_ptr<ImData> GetLiveData(SmBranchState& branch, std::int64_t timeout) = 0;
    // The source receives the settings between two reads. An urgent update ends the current read.
    virtual void Update(CmWaitingUpdates::SmUpdate update, SmUrgency urgency) = 0;
    // See ImHeldMasksSource.
    virtual SmHeldMasks GetHeldMasks() = 0;
    // Ends the branch's current call, and returns at once. Set breakRequested first.
    virtual void BreakBranch(SmBranchState& branch) = 0;
};

class ImZFORKInputSink {
public:
    virtual ~ImZFORKInputSink() = default;
    virtual bool IsPipe() const = 0;
    // Queues a clone of the item.
    virtual void PutData(const ImData& item) = 0;
};

// Returns the fork that the toolkit stands for, or null. The result keeps the toolkit alive.
template <class ForkInterface>
std::shared_ptr<ForkInterface> FindFork(const std::shared_ptr<ImToolkit>& toolkit) {
    auto* const composite = dynamic_cast<ImCompositeToolkit*>(toolkit.get());
    auto* const fork = composite != nullptr ? dynamic_cast<ForkInterface*>(composite->GetInnerToolkit()) : nullptr;
    return fork != nullptr ? std::shared_ptr<ForkInterface>(toolkit, fork) : nullptr;
}

}  // namespace NmToolkit
