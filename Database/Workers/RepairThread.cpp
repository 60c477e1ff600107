#include "Database/Workers/RepairThread.h"

#include <utility>

#include "Database/Workers/WorkerSupport.h"

namespace NmDatabase {
namespace {

using NmFile::CmDirectory;
using NmThread::CmDeadline;
using CmLock = NmThread::CmScopedPlainLock;

constexpr char WorkerName[] = "RepairThread";

}  // namespace

CmRepairThread::~CmRepairThread() {
    RunAndLogFailure(mLogger, WorkerName, [this] { Stop(); });
}

void CmRepairThread::Start(ImBackgroundRepair& database, SmQueuedRepairs queued) {
    if (queued == SmQueuedRepairs::Discard) TakeAll();
    const CmLock lock(mLock);  // The new thread waits for it before it reads the members.
    Run(nullptr);
    mDatabase = &database;
    mRunning = true;
}

void CmRepairThread::Stop() {
    if (mDatabase == nullptr) return;
    {
        const CmLock lock(mLock);
        mRunning = false;
    }
    mRepairInfo.RequestStop();
    mChanged.Broadcast();
    Join();
    mRepairInfo.ClearStopRequest();

    ImBackgroundRepair* const database = std::exchange(mDatabase, nullptr);
    CmDirectoriesByParent waiting;
    for (const CmDirectory& directory : TakeAll()) waiting[directory.GetParentPath()].insert(directory);
    database->PostponeRepairs(waiting);
}

// Also resets the counts. Otherwise IsRepairing would stay true after a restart, although nothing is left to repair.
std::deque<CmDirectory> CmRepairThread::TakeAll() {
    const CmLock lock(mLock);
    mQueuedCount = mRepairedCount = 0;
    return std::exchange(mQueue, {});
}

SmRepairProgress CmRepairThread::GetRepairProgress() const {
    const CmLock lock(mLock);
    if (mQueuedCount == 0) return {};
    return {true, static_cast<std::int16_t>(mRepairedCount * 100 / mQueuedCount), mBeginTime};
}

void CmRepairThread::QueueDirectories(const std::list<CmDirectory>& directories) {
    const CmLock lock(mLock);
    for (const CmDirectory& directory : directories) {
        while (mRunning && mQueue.size() >= mCapacity) mChanged.WaitUntil(mLock, CmDeadline::Never());
        mQueue.push_back(directory);
        ++mQueuedCount;
        mChanged.Broadcast();
    }
}

bool CmRepairThread::ThreadFunction(void*) {
    SetThreadName(WorkerName);
    const auto run = [this](const std::function<void()>& work) { return RunAndLogFailure(mLogger, WorkerName, work); };
    bool inBatch = false;
    while (const std::optional<CmDirectory> directory = TakeDirectory()) {
        if (!inBatch) {
            BeginBatch();
            run([this] { mDatabase->OnBackgroundRepairBegun(); });
        }
        const bool returned = run([&] { mDatabase->RepairTable(*directory, mRepairInfo); });
        if (!returned && mRepairInfo.IsStopRequested()) run([&] { PutBack(*directory); });
        inBatch = !CountRepair();
        if (!inBatch) run([this] { mDatabase->OnBackgroundRepairSucceeded(); });
    }
    return true;
}

std::optional<CmDirectory> CmRepairThread::TakeDirectory() {
    const CmLock lock(mLock);
    while (mRunning && mQueue.empty()) mChanged.WaitUntil(mLock, CmDeadline::Never());
    if (!mRunning) return std::nullopt;
    std::optional<CmDirectory> directory = mQueue.front();
    mQueue.pop_front();
    mChanged.Broadcast();
    return directory;
}

void CmRepairThread::BeginBatch() {
    const NmTimeStamp::CmTimeStamp now(NmTimeStamp::SmStampKind::Now);
    const CmLock lock(mLock);
    mBeginTime = now;
}

bool CmRepairThread::CountRepair() {
    const CmLock lock(mLock);
    ++mRepairedCount;
    if (!mQueue.empty()) return false;
    mQueuedCount = mRepairedCount = 0;
    return true;
}

void CmRepairThread::PutBack(const CmDirectory& directory) {
    const CmLock lock(mLock);
    mQueue.push_back(directory);
}

}  // namespace NmDatabase
