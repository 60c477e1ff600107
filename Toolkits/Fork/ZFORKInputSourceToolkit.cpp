/*
 * Keeps one queue that the branches read, and fills it in one of two ways. Without <pipe>, a
 * nested live source is wrapped in mSource, and connecting, starting and stopping are passed on to
 * it. With <pipe>, mSource stays empty, PutData fills the queue, and the fork counts its started
 * branches itself so that it knows when the first one joins and the last one leaves. GetLiveData
 * reads from the queue in both cases.
 */
#include "Toolkits/Fork/ZFORKInputSourceToolkit.h"

#include <algorithm>
#include <utility>

#include "Primitives/Xerces/Xerces.h"
#include "Toolkits/Framework/Data/EventData.h"
#include "Toolkits/Framework/Errors/ToolkitErrors.h"
#include "Toolkits/Framework/Factory/NestedToolkit.h"

namespace NmToolkit {
namespace {

using CmLock = NmThread::CmScopedCriticalSectionLock;
using CmInvalidConfiguration = CmConfigurationError<ImConfigurationError::Invalid>;

// A missing <max_queue_length> keeps the default of SmSettings, and a length of 0 is raised to 1.
// The other settings are switched on by the mere presence of their element, whatever its text.
CmForkQueue::SmSettings ReadQueueSettings(const NmXerces::CmXmlNodeWrapper& configuration) {
    CmForkQueue::SmSettings settings;
    try {
        if (const auto length = configuration.SelectSingleNode("max_queue_length"))
            length->GetValue(settings.maximumLength);
        settings.maximumLength = std::max<std::uint64_t>(settings.maximumLength, 1);  // Or no item ever arrived.
    } catch (const NmXerces::CmXmlError&) {
        throw CmInvalidConfiguration("The value of <max_queue_length> is not a whole number.");
    }
    settings.reportsLosses = configuration.SelectSingleNode("pipe") != nullptr;
    settings.bufferCurrentGOP = configuration.SelectSingleNode("buffer_current_gop") != nullptr;
    return settings;
}

}  // namespace

CmZFORKInputSourceToolkit::CmZFORKInputSourceToolkit(const NmXerces::CmXmlNodeWrapper& configuration)
    : mEnforceMonotony(configuration.SelectSingleNode("enforce_timestamp_monotony") != nullptr),
      mQueue(ReadQueueSettings(configuration)) {
    const auto nested = configuration.SelectNodes("toolkit");
    // A pipe returns before mSource is set. That emptiness is what IsPipe and the other methods
    // test later, so it must not change after construction.
    if (configuration.SelectSingleNode("pipe")) {
        if (nested.empty()) return;
        throw CmInvalidConfiguration(
            "Configuration error: When <pipe> is specified no <toolkit> node should be provided in config.");
    }
    if (nested.size() != 1)
        throw CmInvalidConfiguration(
            "Configuration error: When <pipe> is not specified one <toolkit> node must be provided in config.");
    auto source = std::dynamic_pointer_cast<ImLiveSourceToolkit>(CreateNestedToolkit(nested.front()));
    if (!source) throw CmInvalidConfiguration("Configuration error: Failed to create live source toolkit.");
    // mSource works on mQueue, which is declared before it and is therefore built earlier and
    // destroyed later. Keep the members in that order.
    mSource.emplace(std::move(source), mQueue);
}

std::set<std::string> CmZFORKInputSourceToolkit::Connect(SmBranchState& branch, const std::set<std::string>& requested,
                                                         std::int64_t timeout) {
    // A pipe has no source to ask, so it claims to provide everything that was requested.
    return mSource ? mSource->Connect(branch, requested, timeout) : requested;
}

void CmZFORKInputSourceToolkit::Disconnect(SmBranchState& branch) {
    if (mSource) mSource->Disconnect(branch);
}

void CmZFORKInputSourceToolkit::StartLiveStream(SmBranchState& branch,
                                                std::shared_ptr<ImLiveStreamSelection> selection) {
    if (mSource) return mSource->StartLiveStream(branch, std::move(selection));
    // The lock covers both the join and the count. Otherwise two branches that start together
    // could both see 0 and both join as the first reader. With the lock, one sees 0 and the other
    // sees 1 and joins beside it.
    const CmLock lock(mPipeSection);
    mQueue.Join(branch.reader,
                mPipeReaders == 0 ? CmForkQueue::SmJoin::AsFirstReader : CmForkQueue::SmJoin::BesideOthers);
    ++mPipeReaders;
}

void CmZFORKInputSourceToolkit::UpdateLiveStreamSelection(SmBranchState& branch,
                                                          std::shared_ptr<ImLiveStreamSelection> selection) {
    if (mSource) mSource->UpdateLiveStreamSelection(branch, std::move(selection));
}

void CmZFORKInputSourceToolkit::StopLiveStream(SmBranchState& branch) {
    if (mSource) return mSource->StopLiveStream(branch);
    // Declared before the lock and so destroyed after it: what the queue gave up is released when
    // mPipeSection is free again.
    std::optional<CmForkQueue::SmCleared> dropped;
    const CmLock lock(mPipeSection);
    // The count is unsigned, so a stop without a matching start would wrap around at 0. Clearing
    // under the same lock keeps a new first reader from joining between the count and the
    // clearing.
    if (--mPipeReaders == 0) dropped = mQueue.Clear();
}

std::unique_ptr<ImData> CmZFORKInputSourceToolkit::GetLiveData(SmBranchState& branch, std::int64_t timeout) {
    return mQueue.Read(branch.reader, GetForkDeadline(timeout), branch.breakRequested);
}

void CmZFORKInputSourceToolkit::Update(CmWaitingUpdates::SmUpdate update, SmUrgency urgency) {
    if (mSource) mSource->Update(std::move(update), urgency);
}

void CmZFORKInputSourceToolkit::BreakBranch(SmBranchState& branch) {
    // The branch sets breakRequested before it calls this, so a reader that wakes in GetLiveData
    // finds the flag set.
    mQueue.Wake(branch.reader);
    if (mSource) mSource->BreakBranch(branch);
}

void CmZFORKInputSourceToolkit::PutData(const ImData& item) {
    // The caller keeps its item, so the queue gets a copy that it can own.
    std::unique_ptr<ImData> clone(item.Clone());
    if (!mEnforceMonotony) return mQueue.Push(std::move(clone));

    const CmLock lock(mStampSection);
    // Each item gets at least the previous time plus 1 ms. If events arrive with 1000, 1000 and
    // 990 ms, they are queued with 1000, 1001 and 1002 ms. Media moves the bound in the same way.
    const auto time = std::max(NmTimeStamp::CmTimeStamp(item.GetBeginTimeStamp()), mEarliestStamp);
    mEarliestStamp = time + NmTimeStamp::CmTimeSpan::FromMilliseconds(1);
    // Media keeps its time, which is also part of its bytes.
    if (const auto* event = dynamic_cast<const ImEventData*>(&item))
        clone = std::make_unique<CmEventData>(event->GetEventText(), time,
                                              std::make_unique<CmPropertySetOverData>(std::move(clone)));
    mQueue.Push(std::move(clone));
}

}  // namespace NmToolkit
