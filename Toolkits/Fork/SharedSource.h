// Shares the connection and the live stream of one source among a fork's branches, and reads it into the fork's queue.
//
//     Idle -> Connecting -> Connected -> Starting -> Reading -> Stopping -> Connected -> Disconnecting -> Idle
//
// The thread that enters Connecting, Starting, Stopping or Disconnecting has the turn: it alone calls the source,
// without the lock, and it alone leaves that state. While Reading, the reader thread has the turn. So only Break ever
// reaches the source beside another call. A branch that needs the turn waits where its deadline and its Break still
// reach it. Only the first branch to connect or start and the last to stop or disconnect need the turn; the others are
// counted.
//
// A connection cycle ends when the last branch disconnects, when reading fails, or when a branch connects and the
// connection may be dead. Both counts then return to zero, and the branches of that cycle no longer count, whenever
// they get round to stopping and disconnecting. Reading also fails if a branch leaves a stream that has been silent for
// long, because only a new connection may have pictures.
//
// A branch chooses the stream that suits its window. So the choice is passed on only while no other branch is started.
//
// Thread-safe. The lock is taken before the queue's. See ImZFORKOutputSource for the meaning of the methods.
#pragma once

#include <atomic>
#include <cstdint>
#include <exception>
#include <functional>
#include <memory>
#include <optional>
#include <set>
#include <string>

#include "Primitives/Thread/ConditionVariable.h"
#include "Primitives/Thread/Thread.h"
#include "Toolkits/Fork/ForkInterfaces.h"
#include "Toolkits/Fork/ForkQueue.h"
#include "Toolkits/Framework/Configuration/WaitingUpdates.h"

namespace NmToolkit {

class CmSharedSource {
public:
    // The queue must outlive this object.
    CmSharedSource(std::shared_ptr<ImLiveSourceToolkit> source, CmForkQueue& queue);
    ~CmSharedSource();

    std::set<std::string> Connect(SmBranchState& branch, const std::set<std::string>& requested, std::int64_t timeout);
    void Disconnect(SmBranchState& branch);
    void StartLiveStream(SmBranchState& branch, std::shared_ptr<ImLiveStreamSelection> selection);
    void UpdateLiveStreamSelection(const SmBranchState& branch, std::shared_ptr<ImLiveStreamSelection> selection);
    void StopLiveStream(SmBranchState& branch);
    void Update(CmWaitingUpdates::SmUpdate update, SmUrgency urgency);
    void BreakBranch(const SmBranchState& branch);

private:
    enum class SmState { Idle, Connecting, Connected, Starting, Reading, Stopping, Disconnecting };

    // Enters the state and runs `calls` without the lock, passing on the branch's Break meanwhile. Returns what they
    // threw. The caller still has the turn afterwards, and ends it with EndTurn.
    std::exception_ptr CallSource(SmState state, const SmBranchState& branch, const std::function<void()>& calls)
        NM_REQUIRES(mMutex);
    void SetState(SmState state) NM_REQUIRES(mMutex);
    // Applies what waits, and then enters Connected or Idle.
    void EndTurn(SmState state) NM_REQUIRES(mMutex);
    void EndCycle() NM_REQUIRES(mMutex);
    void ConnectSource(const SmBranchState& branch, std::set<std::string> requested, std::int64_t timeout)
        NM_REQUIRES(mMutex);
    // Returns the source's error. The connection has ended in any case.
    std::exception_ptr DisconnectSource(const SmBranchState& branch) NM_REQUIRES(mMutex);
    void StartSource(SmBranchState& branch, std::shared_ptr<ImLiveStreamSelection> selection) NM_REQUIRES(mMutex);

    // These need the turn.
    void ApplyPendingUpdates() NM_EXCLUDES(mMutex);
    void FollowMasks() NM_EXCLUDES(mMutex);
    void StopSource() NM_EXCLUDES(mMutex);
    void Fail(std::exception_ptr error) NM_EXCLUDES(mMutex);

    static bool RunReader(void* self);
    void Read();
    // The connection may be dead, and its stream has ended or ends soon.
    bool NeedsNewConnection() const NM_REQUIRES(mMutex);
    // Throws if the stream that a branch has left is silent.
    void FollowDeparture() NM_EXCLUDES(mMutex);
    static bool RunBreaker(void* self);

    const std::shared_ptr<ImLiveSourceToolkit> mSource;
    ImHeldMasksSource* const mMaskingSource;  // The source, or null if its settings do not change masks.
    CmForkQueue& mQueue;

    NmThread::CmMutex mMutex;
    NmThread::CmConditionVariable mStateChanged;
    SmState mState NM_GUARDED_BY(mMutex) = SmState::Idle;
    std::uint64_t mCycle NM_GUARDED_BY(mMutex) = 1;
    std::uint64_t mConnectedBranches NM_GUARDED_BY(mMutex) = 0;
    std::uint64_t mStartedBranches NM_GUARDED_BY(mMutex) = 0;
    std::set<std::string> mGranted NM_GUARDED_BY(mMutex);
    bool mMayBeDead NM_GUARDED_BY(mMutex) = false;  // The connection, which nobody is reading.

    CmWaitingUpdates mUpdates NM_GUARDED_BY(mMutex);
    std::shared_ptr<ImLiveStreamSelection> mSelection NM_GUARDED_BY(mMutex);  // That of the only started branch.
    std::optional<std::shared_ptr<ImLiveStreamSelection>> mPendingSelection NM_GUARDED_BY(mMutex);
    std::atomic<bool> mHasPendingUpdates{false};  // Written under the lock. It saves the reader from taking the lock.

    SmHeldMasks mMasks;  // Belongs to the thread that has the turn.
    std::atomic<NmThread::CmDeadline> mSilenceLimit{NmThread::CmDeadline::After({})};  // Each item moves it.
    std::atomic<bool> mStopReading{false};
    std::atomic<bool> mHasBranchLeft{false};  // Since the reader last looked. Written under the lock.
    NmThread::CmThread mReader{RunReader};

    // A source forgets a Break that comes just before a call, and a branch's Break must not block. So the Break of the
    // branch that has the turn starts this thread, which repeats it until the call has returned.
    std::atomic<const SmBranchState*> mCaller{nullptr};  // Written under the lock.
    NmThread::CmThread mBreaker{RunBreaker};
};

// A negative timeout gives no limit.
NmThread::CmDeadline GetForkDeadline(std::int64_t timeout);

}  // namespace NmToolkit
