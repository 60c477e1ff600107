// Repairs tables in the background. Each bank has a thread of its own, which repairs one table after the other, so that
// a disk that does not answer holds up the repairs of no other bank.
//
// A batch begins with the first directory that is queued while nothing is being repaired, and ends when the tables of
// all banks are done. Directories that arrive meanwhile join it. Stop hands those that still wait back to the database.
//
// Any thread may use ImRepairThread; only the owner calls Start and Stop. The database is never called with the lock
// held. Failures: NmThread::CmThreadPoolError, and from Stop those of PostponeRepairs.
#pragma once

#include <cstddef>
#include <cstdint>
#include <deque>
#include <list>
#include <map>
#include <optional>
#include <vector>

#include "Database/Events/Logger.h"
#include "Database/Workers/ImDatabase.h"
#include "Database/Workers/WorkerSupport.h"
#include "Primitives/Thread/ConditionVariable.h"
#include "Primitives/TimeStamp/TimeStamp.h"

namespace NmDatabase {

struct SmRepairProgress {
    bool isRepairing = false;
    std::int16_t progress = 0;  // The finished share of the batch, in percent.
    NmTimeStamp::CmTimeStamp beginTime;
};

class ImRepairThread {
public:
    virtual ~ImRepairThread() = default;
    virtual SmRepairProgress GetRepairProgress() const = 0;
    virtual bool IsRepairing() const = 0;
    // Returns those that are being repaired or wait for it.
    virtual std::vector<NmFile::CmDirectory> GetDirectories() const = 0;
    // Waits while the queue is full and the threads run. Directories may be queued before Start.
    virtual void QueueDirectories(const std::list<NmFile::CmDirectory>& directories) = 0;
};

enum class SmQueuedRepairs { Keep, Discard };

class CmRepairThread final : public ImRepairThread {
public:
    static constexpr std::size_t DefaultCapacity = 0x200000;

    explicit CmRepairThread(ILogger& logger, std::size_t capacity = DefaultCapacity)
        : mLogger(logger), mCapacity(capacity) {}
    ~CmRepairThread() override;

    void Start(ImDatabase& database, SmQueuedRepairs queued = SmQueuedRepairs::Keep);
    // Cuts the running repairs short.
    void Stop();

    SmRepairProgress GetRepairProgress() const override;
    bool IsRepairing() const override { return GetRepairProgress().isRepairing; }
    std::vector<NmFile::CmDirectory> GetDirectories() const override;
    void QueueDirectories(const std::list<NmFile::CmDirectory>& directories) override;

private:
    class CmBankRepair;
    struct SmBankQueue {
        std::deque<NmFile::CmDirectory> directories;
        std::optional<NmFile::CmDirectory> current;
        bool hasTask = false;  // Its task ends when it finds no more directories.
    };
    struct SmNext {
        NmFile::CmDirectory directory;
        bool beginsBatch = false;
    };

    void StartTask(const NmFile::CmDirectory& bank, SmBankQueue& queue) NM_REQUIRES(mLock);
    void RepairBank(const NmFile::CmDirectory& bank);
    // Returns nothing when the task must end.
    std::optional<SmNext> TakeDirectory(const NmFile::CmDirectory& bank);
    // Returns whether the batch has ended.
    bool CountRepair();
    void PutBack(const NmFile::CmDirectory& directory);
    CmDirectoriesByParent TakeAll();

    ILogger& mLogger;
    const std::size_t mCapacity;
    ImDatabase* mDatabase = nullptr;  // It changes only while no task runs.
    SmRepairInfo mRepairInfo;

    mutable NmThread::CmPlainLock mLock;
    NmThread::CmConditionVariable mChanged;
    bool mRunning NM_GUARDED_BY(mLock) = false;
    std::map<NmFile::CmDirectory, SmBankQueue> mQueues NM_GUARDED_BY(mLock);  // By bank.
    std::size_t mWaitingCount NM_GUARDED_BY(mLock) = 0;                       // The directories in all queues.
    bool mInBatch NM_GUARDED_BY(mLock) = false;
    std::uint64_t mQueuedCount NM_GUARDED_BY(mLock) = 0;  // The size of the batch, including what is done.
    std::uint64_t mRepairedCount NM_GUARDED_BY(mLock) = 0;
    NmTimeStamp::CmTimeStamp mBeginTime NM_GUARDED_BY(mLock){NmTimeStamp::SmStampKind::Now};
    // New pools are only added with the lock held and while mRunning is set.
    CmThreadPools<NmFile::CmDirectory> mPools;
};

}  // namespace NmDatabase
