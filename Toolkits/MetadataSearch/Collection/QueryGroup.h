// Merges the spans of all queries of one search, turns them into results and puts those into the search's queue.
//
// Each query is a member, identified by its position in the order of property names. A span is released when every
// other member has a later one pending or has left, so the results do not depend on how the threads are scheduled. The
// end mark follows when all members have left, or in place of the first item beyond the limit.
//
// Thread-safe. Failures: only std::bad_alloc.
#pragma once

#include <cstddef>
#include <cstdint>
#include <deque>
#include <memory>
#include <string>
#include <vector>

#include "Primitives/Lock/CriticalSection.h"
#include "Toolkits/MetadataSearch/Results/DataQueue.h"
#include "Toolkits/MetadataSearch/Results/DataSequencers.h"
#include "Toolkits/MetadataSearch/Results/DataSlicer.h"

namespace NmToolkit {

class CmQueryGroup {
public:
    CmQueryGroup(CmDataQueue& queue, std::size_t memberCount, bool objectsTracked, std::uint32_t maxResults);

    // If this yields results, it waits until the queue has room.
    void EnqueueData(std::size_t member, SmObjectSpan span);
    // The error overtakes the pending spans. The other members continue.
    void EnqueueError(const std::string& description);
    void LeaveGroup(std::size_t member);

private:
    struct SmMember {
        std::deque<SmObjectSpan> pending;
        bool hasLeft = false;
    };

    // Returns null if a member that is still running has nothing pending, or if nothing is pending at all.
    SmMember* FindEarliest() NM_REQUIRES(mSection);
    // Both return whether anything was put into the queue.
    bool ReleaseReadyData() NM_REQUIRES(mSection);
    bool DeliverResults() NM_REQUIRES(mSection);

    CmDataQueue& mQueue;
    NmThread::CmCriticalSection mSection{"CmQueryGroup"};
    std::vector<SmMember> mMembers NM_GUARDED_BY(mSection);
    std::size_t mRunningMembers NM_GUARDED_BY(mSection);
    std::uint32_t mResultsLeft NM_GUARDED_BY(mSection);
    // The chain, from its end to its start.
    CmDataList mResults NM_GUARDED_BY(mSection);
    const std::unique_ptr<ImSliceConsumer> mSequencer NM_POINTEE_GUARDED_BY(mSection);
    CmDataFilter mFilter NM_GUARDED_BY(mSection);
    CmDataSlicer mSlicer NM_GUARDED_BY(mSection);
};

}  // namespace NmToolkit
