/*
 * Repairs queued directories with at most one task per bank, which takes directories from its
 * bank's queue until none is left or the thread stops. The counts span all banks: a batch ends
 * when as many repairs are counted as directories were queued. mLock guards queues and counts, and
 * is released before the database is called. Stop ends the tasks first and then hands what is left
 * to the database.
 */
#include "Database/Workers/RepairThread.h"

#include <memory>
#include <utility>

namespace NmDatabase {
namespace {

using NmFile::CmDirectory;
using NmThread::CmDeadline;
using CmLock = NmThread::CmScopedPlainLock;

constexpr char WorkerName[] = "RepairThread";

}  // namespace

class CmRepairThread::CmBankRepair final : public NmThread::ImThreadPoolTask {
public:
    CmBankRepair(CmRepairThread& owner, CmDirectory bank) : mOwner(owner), mBank(std::move(bank)) {}
    void Execute() override { mOwner.RepairBank(mBank); }

private:
    CmRepairThread& mOwner;
    const CmDirectory mBank;
};

CmRepairThread::~CmRepairThread() {
    // Stop can throw from PostponeRepairs, and an exception that left the destructor would end the
    // program.
    RunAndLogFailure(mLogger, WorkerName, [this] { Stop(); });
}

void CmRepairThread::Start(ImDatabase& database, SmQueuedRepairs queued) {
    if (queued == SmQueuedRepairs::Discard) TakeAll();
    const CmLock lock(mLock);  // The tasks wait for it before they read the members.
    mPools.Start(1);
    mDatabase = &database;
    mRunning = true;
    // Directories queued before Start have no task yet.
    for (auto& [bank, queue] : mQueues) StartTask(bank, queue);
}

void CmRepairThread::Stop() {
    if (mDatabase == nullptr) return;
    {
        const CmLock lock(mLock);
        // Comes first, so that no new task or pool is added while the pools stop. It also releases
        // callers that wait in QueueDirectories for room, once the broadcast wakes them; their
        // directories are then queued beyond the capacity.
        mRunning = false;
    }
    mRepairInfo.RequestStop();
    mChanged.Broadcast();
    mPools.Stop();
    // Cleared only after the tasks have ended, as a repair still running could otherwise miss the
    // request.
    mRepairInfo.ClearStopRequest();

    // Emptied before the call, so that a second Stop does nothing even if PostponeRepairs throws.
    ImDatabase* const database = std::exchange(mDatabase, nullptr);
    database->PostponeRepairs(TakeAll());
}

// Also resets the counts. Otherwise IsRepairing would stay true after a restart, although nothing is left to repair.
CmDirectoriesByParent CmRepairThread::TakeAll() {
    const CmLock lock(mLock);
    mQueuedCount = mRepairedCount = mWaitingCount = 0;
    mInBatch = false;
    CmDirectoriesByParent waiting;
    for (const auto& [bank, queue] : std::exchange(mQueues, {}))
        if (!queue.directories.empty()) waiting[bank].insert(queue.directories.begin(), queue.directories.end());
    return waiting;
}

SmRepairProgress CmRepairThread::GetRepairProgress() const {
    const CmLock lock(mLock);
    if (mQueuedCount == 0) return {};
    // Rounds down: 3 of 8 gives 37. The check above keeps the divisor from being zero.
    return {true, static_cast<std::int16_t>(mRepairedCount * 100 / mQueuedCount), mBeginTime};
}

std::vector<CmDirectory> CmRepairThread::GetDirectories() const {
    const CmLock lock(mLock);
    std::vector<CmDirectory> directories;
    for (const auto& [bank, queue] : mQueues) {
        directories.insert(directories.end(), queue.directories.begin(), queue.directories.end());
        if (queue.current) directories.push_back(*queue.current);
    }
    return directories;
}

void CmRepairThread::QueueDirectories(const std::list<CmDirectory>& directories) {
    const CmLock lock(mLock);
    for (const CmDirectory& directory : directories) {
        while (mRunning && mWaitingCount >= mCapacity) mChanged.WaitUntil(mLock, CmDeadline::Never());
        const CmDirectory bank(directory.GetParentPath());
        // Looked up after the wait, which releases the lock: TakeAll may have replaced the map
        // meanwhile.
        SmBankQueue& queue = mQueues[bank];
        queue.directories.push_back(directory);
        ++mWaitingCount;
        ++mQueuedCount;
        if (mRunning) StartTask(bank, queue);
    }
}

// If the system has no thread left, the directories wait for the next attempt or for Stop.
void CmRepairThread::StartTask(const CmDirectory& bank, SmBankQueue& queue) {
    if (queue.hasTask) return;
    // The caller holds the lock, so the new task cannot clear hasTask in TakeDirectory before the
    // result is stored here.
    queue.hasTask = RunAndLogFailure(mLogger, WorkerName, [&] {
        auto task = std::make_unique<CmBankRepair>(*this, bank);
        mPools.Get(bank).Assign(task.get(), /*deleteWhenDone=*/true);
        task.release();
    });
}

void CmRepairThread::RepairBank(const CmDirectory& bank) {
    const auto run = [this](const std::function<void()>& work) { return RunAndLogFailure(mLogger, WorkerName, work); };
    while (const std::optional<SmNext> next = TakeDirectory(bank)) {
        if (next->beginsBatch) run([this] { mDatabase->OnBackgroundRepairBegun(); });
        const bool returned = run([&] { mDatabase->RepairTable(next->directory, mRepairInfo); });
        // A repair that throws after a stop request goes back into the queue, so that Stop
        // postpones it. A repair that throws without one counts as done, since otherwise the
        // counts would never meet and the batch would not end.
        if (!returned && mRepairInfo.IsStopRequested())
            run([&] { PutBack(next->directory); });
        else if (CountRepair())
            run([this] { mDatabase->OnBackgroundRepairSucceeded(); });
    }
}

std::optional<CmRepairThread::SmNext> CmRepairThread::TakeDirectory(const CmDirectory& bank) {
    const NmTimeStamp::CmTimeStamp now(NmTimeStamp::SmStampKind::Now);
    const CmLock lock(mLock);
    SmBankQueue& queue = mQueues[bank];
    queue.current.reset();
    // Decided under the same lock that guards the queue. A directory that arrives later finds
    // hasTask false and starts a new task, so none is left behind.
    queue.hasTask = mRunning && !queue.directories.empty();
    if (!queue.hasTask) return std::nullopt;
    SmNext next{queue.directories.front(), !std::exchange(mInBatch, true)};
    if (next.beginsBatch) mBeginTime = now;
    queue.current = next.directory;
    queue.directories.pop_front();
    --mWaitingCount;
    mChanged.Broadcast();
    return next;
}

bool CmRepairThread::CountRepair() {
    const CmLock lock(mLock);
    // With 3 directories queued on two banks, the third repair to finish ends the batch, whichever
    // bank it is on. A directory queued before that raises mQueuedCount to 4, and the batch goes
    // on.
    if (++mRepairedCount != mQueuedCount) return false;
    mQueuedCount = mRepairedCount = 0;
    mInBatch = false;
    return true;
}

void CmRepairThread::PutBack(const CmDirectory& directory) {
    const CmLock lock(mLock);
    // The batch counts stay as they are, because the directory was counted when it was queued and
    // has not been counted as repaired.
    mQueues[directory.GetParentPath()].directories.push_back(directory);
    ++mWaitingCount;
}

}  // namespace NmDatabase
