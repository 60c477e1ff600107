/*
 * Holds back the spans of the queries until the earliest one is certain, then sends it through
 * slicer, filter and sequencer into mResults and from there to the search's queue. Spans, errors
 * and departures are handled under one lock, so only one thread at a time moves results along this
 * chain.
 */
#include "Toolkits/MetadataSearch/Collection/QueryGroup.h"

#include <utility>

#include "Toolkits/MetadataSearch/Results/QueryError.h"

namespace NmToolkit {
namespace {

using NmThread::CmScopedCriticalSectionLock;

std::unique_ptr<ImSliceConsumer> CreateSequencer(bool objectsTracked, CmDataList& results) {
    if (objectsTracked) return std::make_unique<CmDataSequencerTracked>(results);
    return std::make_unique<CmDataSequencerNotTracked>(results);
}

}  // namespace

CmQueryGroup::CmQueryGroup(CmDataQueue& queue, std::size_t memberCount, bool objectsTracked, std::uint32_t maxResults)
    : mQueue(queue),
      mMembers(memberCount),
      mRunningMembers(memberCount),
      mResultsLeft(maxResults),
      mSequencer(CreateSequencer(objectsTracked, mResults)),
      mFilter(memberCount, *mSequencer),
      mSlicer(mFilter) {}

void CmQueryGroup::EnqueueData(std::size_t member, SmObjectSpan span) {
    span.property = member;
    {
        const CmScopedCriticalSectionLock lock(mSection);
        mMembers[member].pending.push_back(std::move(span));
        if (!ReleaseReadyData()) return;
    }
    // Waits without the lock, so that the other members can still add spans, report errors and
    // leave meanwhile.
    mQueue.WaitForRoom();
}

void CmQueryGroup::EnqueueError(const std::string& description) {
    const CmScopedCriticalSectionLock lock(mSection);
    mResults.push_back(std::make_unique<CmQueryError>(description));
    DeliverResults();
}

void CmQueryGroup::LeaveGroup(std::size_t member) {
    const CmScopedCriticalSectionLock lock(mSection);
    mMembers[member].hasLeft = true;
    // The member that leaves may have been the only one holding back the others' spans.
    ReleaseReadyData();
    if (--mRunningMembers > 0 || !mQueue.IsOpen()) return;
    mSlicer.Finish();
    DeliverResults();
    mQueue.Push(nullptr);
}

CmQueryGroup::SmMember* CmQueryGroup::FindEarliest() {
    SmMember* earliest = nullptr;
    for (SmMember& member : mMembers) {
        if (member.pending.empty()) {
            // This member may still bring an earlier span. If member 0 has one that begins at 10
            // and member 1 has none, the 10 waits, since member 1 could add a 5.
            if (!member.hasLeft) return nullptr;
        } else if (!earliest || member.pending.front().begin < earliest->pending.front().begin) {
            earliest = &member;
        }
    }
    return earliest;
}

bool CmQueryGroup::ReleaseReadyData() {
    bool delivered = false;
    for (SmMember* member; mQueue.IsOpen() && (member = FindEarliest());) {
        mSlicer.Add(std::move(member->pending.front()));
        member->pending.pop_front();
        if (DeliverResults()) delivered = true;
    }
    return delivered;
}

bool CmQueryGroup::DeliverResults() {
    if (mResults.empty()) return false;
    for (std::unique_ptr<ImData>& result : mResults) {
        // Errors use up the limit like results. With a limit of 2, the third item is replaced by
        // the end mark and the rest are discarded.
        if (mResultsLeft == 0) {
            mQueue.Push(nullptr);
            break;
        }
        --mResultsLeft;
        mQueue.Push(std::move(result));
    }
    mResults.clear();
    return true;
}

}  // namespace NmToolkit
