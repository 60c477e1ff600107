/*
 * Lets the branches of a fork use one source as if each had its own. A public method takes the
 * lock, compares the branch's cycle with the current one, and then either adjusts a count or takes
 * the turn. Calls for a branch go through CallSource, which releases the lock meanwhile, and
 * EndTurn then opens the state to others. Between start and stop, a reader thread moves items from
 * the source into the queue. Configuration updates are stored first and applied by whichever
 * thread has the turn. If reading fails, the reader itself ends the cycle and disconnects.
 */
#include "Toolkits/Fork/SharedSource.h"

#include <Ostrakit/PropertyKeys.h>

#include <algorithm>
#include <utility>

#include "Primitives/Error/Attempt.h"
#include "Toolkits/Framework/Break/RepeatedBreak.h"
#include "Toolkits/Framework/Errors/ToolkitErrors.h"
#include "Toolkits/Framework/Live/DamagedItems.h"
#include "Toolkits/Framework/Live/LiveStreamSelection.h"

namespace NmToolkit {
namespace {

using CmLock = NmThread::CmScopedMutexLock;
using NmError::Attempt;
using NmThread::CmDeadline;

// Updates that are not urgent wait at most this many milliseconds.
constexpr std::int64_t ReadTimeout = 100;

// A line that stands still can deliver later what has waited. An image server's source gives up a dead peer after 60 s.
constexpr auto LongestSilence = NmTimeStamp::CmTimeSpan::FromSeconds(65);

// Later branches share the first one's connection. Without these, a viewer would show private areas and a recorder
// would see no motion.
constexpr const char* AlwaysRequested[] = {PropertyKeys::HasMotion, PropertyKeys::PrivacyMask};

// Turns an exception into a value, so that the caller can restore the state and wake other
// branches before it throws again.
std::exception_ptr CatchError(const std::function<void()>& work) {
    try {
        work();
        return nullptr;
    } catch (...) {
        return std::current_exception();
    }
}

void ThrowIfBroken(const SmBranchState& branch) {
    if (branch.breakRequested) throw CmBreakError<ImBreakError::Requested>();
}

}  // namespace

CmDeadline GetForkDeadline(std::int64_t timeout) {
    // Keeps the value within 32 bits: -5 becomes -1, which means no limit, and 5,000,000,000
    // becomes 4,294,967,295.
    return CmDeadline::After(
        NmTimeStamp::CmTimeSpan::FromMilliseconds(std::clamp<std::int64_t>(timeout, -1, UINT32_MAX)));
}

CmSharedSource::CmSharedSource(std::shared_ptr<ImLiveSourceToolkit> source, CmForkQueue& queue)
    : mSource(std::move(source)), mMaskingSource(dynamic_cast<ImHeldMasksSource*>(mSource.get())), mQueue(queue) {}

CmSharedSource::~CmSharedSource() {
    // Must be set before the Break. Otherwise the reader would take the Break for an urgent update
    // and read on.
    mStopReading = true;
    BreakAndJoin(*mSource, mReader);
}

void CmSharedSource::SetState(SmState state) {
    mState = state;
    mStateChanged.Broadcast();
}

// An update that came meanwhile has nobody else who applies it, and a branch may still show its last picture.
void CmSharedSource::EndTurn(SmState state) {
    // A loop, because another update can arrive while the lock is released. The last check and the
    // change of state happen under the same lock, so no update is left behind in between.
    while (mHasPendingUpdates) {
        const CmLock unlock(mMutex, NmThread::SmInverse::Unlock);
        ApplyPendingUpdates();
    }
    SetState(state);
}

void CmSharedSource::EndCycle() {
    // Makes the cycle number of every connected branch stale. If two branches joined in cycle 4
    // and reading fails, their later calls find 4 instead of 5 and return before they touch the
    // counts of newer branches.
    ++mCycle;
    mConnectedBranches = mStartedBranches = 0;
    mMayBeDead = mHasBranchLeft = false;
    mSilenceLimit = CmDeadline::After({});  // The next connection has its own.
    mPendingSelection.reset();
}

std::exception_ptr CmSharedSource::CallSource(SmState state, const SmBranchState& branch,
                                              const std::function<void()>& calls) {
    SetState(state);
    mCaller = &branch;
    const CmLock unlock(mMutex, NmThread::SmInverse::Unlock);
    const std::exception_ptr error = CatchError(calls);
    {
        const CmLock lock(mMutex);
        mCaller = nullptr;
    }
    // Waits until the repeated Breaks have ended, so that none of them hits the next call. The
    // breaker stops only once mCaller is null, so the order matters.
    mBreaker.Join();
    return error;
}

void CmSharedSource::BreakBranch(const SmBranchState& branch) {
    {
        const CmLock lock(mMutex);
        // Wakes the branch if it is waiting for the turn. It gives up only if its breakRequested
        // is already set, so that must happen before this call.
        mStateChanged.Broadcast();
        // A Break must not interrupt a call that is made for another branch.
        if (mCaller != &branch || mBreaker.IsRunning(/*startedOnly=*/true)) return;
        if (Attempt([&] { mBreaker.Run(this); })) return;
    }
    mSource->Break();  // Without a thread, a single Break is the best that can be done.
}

bool CmSharedSource::RunBreaker(void* self) {
    auto& shared = *static_cast<CmSharedSource*>(self);
    return Attempt([&] { BreakUntil(*shared.mSource, [&] { return shared.mCaller == nullptr; }); });
}

std::set<std::string> CmSharedSource::Connect(SmBranchState& branch, const std::set<std::string>& requested,
                                              std::int64_t timeout) {
    const CmDeadline deadline = GetForkDeadline(timeout);
    const CmLock lock(mMutex);
    ThrowIfBroken(branch);
    // Starting, Reading and Stopping do not hold a branch up, since a connection exists that it
    // can share. The conditions are checked again after each wait, because the lock was released
    // meanwhile.
    while (mState == SmState::Connecting || mState == SmState::Disconnecting || NeedsNewConnection()) {
        if (mState == SmState::Connected)
            DisconnectSource(branch);
        else if (!mStateChanged.WaitUntil(mMutex, deadline))
            throw CmNotConnectedError<ImNotConnectedError::ConnectFailed>();
        ThrowIfBroken(branch);
        // Some sources take 0 for no limit.
        if (!deadline.IsNever()) timeout = std::max<std::int64_t>(deadline.GetRemaining().GetMilliseconds(), 1);
    }
    if (mState == SmState::Idle) ConnectSource(branch, requested, timeout);

    // A copy, because other branches may have asked for what is removed here. A branch that did
    // not request HasMotion is not told that it was granted.
    std::set<std::string> granted = mGranted;
    for (const char* name : AlwaysRequested)
        if (!requested.contains(name)) granted.erase(name);
    // Reached only if there is a connection. After a failure the branch is not counted and keeps
    // its old cycle, so a later Disconnect does nothing.
    ++mConnectedBranches;
    branch.cycle = mCycle;
    return granted;
}

void CmSharedSource::ConnectSource(const SmBranchState& branch, std::set<std::string> requested, std::int64_t timeout) {
    requested.insert(std::begin(AlwaysRequested), std::end(AlwaysRequested));
    std::set<std::string> granted;
    const std::exception_ptr error = CallSource(SmState::Connecting, branch, [&] {
        ApplyPendingUpdates();
        mSource->Connect(requested, granted, static_cast<std::uint64_t>(timeout));
    });
    EndTurn(error ? SmState::Idle : SmState::Connected);
    if (error) std::rethrow_exception(error);
    // The lock is held since EndTurn entered Connected, so no branch can see that state with the
    // old set.
    mGranted = std::move(granted);
}

void CmSharedSource::Disconnect(SmBranchState& branch) {
    const CmLock lock(mMutex);
    // The cycle is checked again after each wait, as it may have ended meanwhile. The branch keeps
    // its cycle number when it is only counted down, so it may call this just once for each
    // Connect.
    for (;; mStateChanged.Wait(mMutex)) {
        if (branch.cycle != mCycle) return;
        if (mConnectedBranches > 1) {
            --mConnectedBranches;
            return;
        }
        if (mState != SmState::Stopping) break;  // Otherwise another thread applies an update.
    }
    if (const std::exception_ptr error = DisconnectSource(branch)) std::rethrow_exception(error);
}

std::exception_ptr CmSharedSource::DisconnectSource(const SmBranchState& branch) {
    // Comes before the call, so the connection counts as ended even if the source throws.
    EndCycle();
    const std::exception_ptr error = CallSource(SmState::Disconnecting, branch, [&] {
        ApplyPendingUpdates();
        mSource->Disconnect();
    });
    EndTurn(SmState::Idle);
    return error;
}

void CmSharedSource::StartLiveStream(SmBranchState& branch, std::shared_ptr<ImLiveStreamSelection> selection) {
    const CmLock lock(mMutex);
    for (;; mStateChanged.Wait(mMutex)) {
        ThrowIfBroken(branch);
        if (branch.cycle != mCycle) throw CmStreamError<ImStreamError::StartLive>();
        if (mState == SmState::Connected || mState == SmState::Reading) break;
    }
    if (mState == SmState::Connected) {
        StartSource(branch, std::move(selection));
    } else {
        // The source is already running, so the branch only needs a place in the queue.
        mQueue.Join(branch.reader, CmForkQueue::SmJoin::BesideOthers);
        // The choice of the first branch may not suit a second one, so the default stream replaces
        // it. The exchange leaves null, so a third branch does not ask for that again.
        if (std::exchange(mSelection, nullptr)) {
            mPendingSelection = std::make_shared<CmDefaultStream>();
            mHasPendingUpdates = true;
        }
    }
    ++mStartedBranches;
}

void CmSharedSource::StartSource(SmBranchState& branch, std::shared_ptr<ImLiveStreamSelection> selection) {
    mMayBeDead = false;
    mSelection = selection;
    std::exception_ptr error = CallSource(SmState::Starting, branch, [&] {
        mReader.Join();  // The reader of a failed cycle has ended by itself.
        // A branch that restarts a silent stream again and again does not make it less silent.
        if (mSilenceLimit.load().IsOver()) mSilenceLimit = CmDeadline::After(LongestSilence);
        ApplyPendingUpdates();
        mSource->StartLiveStream(std::move(selection));
    });
    if (!error) {
        // Joins before the reader runs, so that the branch does not miss the first item.
        mQueue.Join(branch.reader, CmForkQueue::SmJoin::AsFirstReader);
        mStopReading = false;
        // The lock is held from here until the state is Reading. A reader that fails at once
        // therefore waits in Fail and cannot be overtaken by that change of state.
        error = CatchError([&] { mReader.Run(this); });
        if (error) CallSource(SmState::Stopping, branch, [&] { StopSource(); });
    }
    // A start that failed by itself casts doubt on the connection, so the next Connect makes a new
    // one. A start that the branch broke off says nothing about it.
    mMayBeDead = error && !branch.breakRequested;
    if (!error) return SetState(SmState::Reading);
    EndTurn(SmState::Connected);
    std::rethrow_exception(error);
}

void CmSharedSource::StopLiveStream(SmBranchState& branch) {
    const CmLock lock(mMutex);
    if (branch.cycle != mCycle) return;
    // The count is unsigned and would wrap around below zero, so each call must match a successful
    // start.
    if (--mStartedBranches > 0) {
        mHasBranchLeft = true;
        return;
    }
    mStopReading = true;
    mPendingSelection.reset();
    CallSource(SmState::Stopping, branch, [&] {
        BreakAndJoin(*mSource, mReader);
        // Cleared after the reader has ended, so nothing can be added afterwards. The result is
        // held until the calls are done and is destroyed without the lock.
        const auto dropped = mQueue.Clear();
        ApplyPendingUpdates();
        StopSource();
    });
    mMayBeDead = mSilenceLimit.load().IsOver();
    EndTurn(SmState::Connected);
}

void CmSharedSource::StopSource() {
    mSource->Break();  // After a Break, a source does not wait for a server that may never answer.
    mSource->StopLiveStream();
}

void CmSharedSource::UpdateLiveStreamSelection(const SmBranchState& branch,
                                               std::shared_ptr<ImLiveStreamSelection> selection) {
    const CmLock lock(mMutex);
    // The count includes the caller, so a value above 1 means that others are watching too.
    if (branch.cycle != mCycle || mStartedBranches > 1) return;
    mSelection = selection;
    mPendingSelection = std::move(selection);
    mHasPendingUpdates = true;
}

void CmSharedSource::Update(CmWaitingUpdates::SmUpdate update, SmUrgency urgency) {
    {
        const CmLock lock(mMutex);
        mUpdates.Add(std::move(update));
        mHasPendingUpdates = true;
        if (const SmState state = mState; state == SmState::Connected || state == SmState::Idle) {
            // Nobody has the turn, so this thread takes it. Connect waits during Disconnecting but
            // not during Stopping, so Idle must not become Stopping: a branch would then count
            // itself on a connection that does not exist.
            SetState(state == SmState::Idle ? SmState::Disconnecting : SmState::Stopping);
            EndTurn(state);
        }
    }
    // Ends the reader's current wait, so that the update need not wait for the timeout.
    if (urgency == SmUrgency::Urgent) mSource->Break();
}

void CmSharedSource::ApplyPendingUpdates() {
    if (!mHasPendingUpdates) return;
    CmWaitingUpdates updates;
    std::optional<std::shared_ptr<ImLiveStreamSelection>> selection;
    {
        const CmLock lock(mMutex);
        std::swap(updates, mUpdates);
        selection.swap(mPendingSelection);
        // Cleared under the same lock as the swap, so an update that arrives later sets it again.
        mHasPendingUpdates = false;
    }
    // The branches that asked have long returned, so there is nobody to report a failure to.
    while (const auto update = updates.Take()) {
        // A refused update skips the configuration and reaches the source only as masking values.
        // Each call has its own Attempt, so one failure does not hold up the rest.
        if (!update->isRefused)
            Attempt([&] { mSource->UpdateConfigurationList(update->settings); });
        else if (mMaskingSource != nullptr)
            Attempt([&] { mMaskingSource->ApplyMaskingValues(update->settings); });
    }
    FollowMasks();
    // An empty optional means that no choice is waiting, while a null pointer inside it is a
    // choice and is passed on.
    if (selection) Attempt([&] { mSource->UpdateLiveStreamSelection(*selection); });
}

void CmSharedSource::FollowMasks() {
    if (mMaskingSource == nullptr) return;
    SmHeldMasks masks = mMaskingSource->GetHeldMasks();
    // This runs on each pass of the reader, so the queue is touched only when the masks differ.
    if (masks == mMasks) return;
    mMasks = std::move(masks);
    mQueue.ReplaceMasks(mMasks);
}

bool CmSharedSource::RunReader(void* self) {
    NmThread::CmThread::SetThreadName("fork");
    auto& shared = *static_cast<CmSharedSource*>(self);
    if (std::exception_ptr error = CatchError([&] { shared.Read(); })) shared.Fail(std::move(error));
    return true;
}

void CmSharedSource::Read() {
    while (!mStopReading) {
        try {
            ApplyPendingUpdates();
            ImData* data = nullptr;
            const std::uint32_t status = AwaitLiveData(*mSource, data, ReadTimeout);
            // Takes ownership before the status is checked, so an item that comes with another
            // status is freed.
            std::unique_ptr<ImData> item(data);
            if (status == StatusSuccess && item) {
                mSilenceLimit = CmDeadline::After(LongestSilence);
                mQueue.Push(std::move(item));
            }
            if (mHasBranchLeft) FollowDeparture();
            FollowMasks();  // A fork inside the source may have applied an update by itself, after the item or before.
        } catch (const ImBreakError&) {  // It announces a stop or an urgent update.
        } catch (const ImToolkitError&) {
            throw;
        } catch (const std::exception& error) {
            // Branches thus get a toolkit error, whatever standard exception the source threw.
            throw CmStreamError<ImStreamError::Read>(std::string("Unexpected exception: ") + error.what());
        }
    }
}

bool CmSharedSource::NeedsNewConnection() const {
    if (mState == SmState::Connected) return mMayBeDead;
    // If the last item came 70 seconds ago and a branch has left, Connect waits for the reader to
    // end the cycle. If nobody has left, the new branch joins the silent stream.
    return (mState == SmState::Stopping || (mState == SmState::Reading && mHasBranchLeft)) &&
           mSilenceLimit.load().IsOver();
}

void CmSharedSource::FollowDeparture() {
    const CmLock lock(mMutex);
    // Throws with mHasBranchLeft still set, so Connect keeps waiting until Fail has ended the
    // cycle.
    if (mSilenceLimit.load().IsOver())
        throw CmStreamError<ImStreamError::Read>("The source has delivered nothing for 65 seconds");
    mHasBranchLeft = false;
    // The state stays Reading, but a waiting Connect has to evaluate NeedsNewConnection again.
    mStateChanged.Broadcast();
}

void CmSharedSource::Fail(std::exception_ptr error) {
    // Declared outside the locked block, so that what the queue gives back is destroyed without
    // the lock.
    std::optional<CmForkQueue::SmCleared> dropped;
    {
        const CmLock lock(mMutex);
        if (mStopReading) return;  // The last branch has taken the turn and is waiting for this thread.
        EndCycle();
        // Set together with the new cycle, so that no branch can connect before the old connection
        // has been closed.
        SetState(SmState::Disconnecting);
        dropped = mQueue.Fail(std::move(error));
    }
    Attempt([&] { StopSource(); });
    // Attempted separately, so that the source is disconnected even if stopping it fails.
    Attempt([&] { mSource->Disconnect(); });
    const CmLock lock(mMutex);
    EndTurn(SmState::Idle);
}

}  // namespace NmToolkit
