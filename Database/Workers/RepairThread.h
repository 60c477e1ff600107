// Repairs tables in the background, one after the other.
//
// A batch begins with the first directory that is taken from an idle queue, and ends when the queue is empty after a
// repair. Directories that arrive meanwhile join it. Stop hands those that still wait back to the database.
//
// Any thread may use ImRepairThread; only the owner calls Start and Stop. The database is never called with the lock
// held. Failures: NmThread::CmThreadError, and from Stop those of PostponeRepairs.
#pragma once

#include <cstddef>
#include <cstdint>
#include <deque>
#include <list>
#include <map>
#include <optional>
#include <set>

#include "Database/Bank/RepairInfo.h"
#include "Database/Events/Logger.h"
#include "Primitives/File/Directory.h"
#include "Primitives/Thread/ConditionVariable.h"
#include "Primitives/Thread/Thread.h"
#include "Primitives/TimeStamp/TimeStamp.h"

namespace NmDatabase {

// Table directories by their parent directory.
using CmDirectoriesByParent = std::map<NmFile::CmDirectory, std::set<NmFile::CmDirectory>>;

// The database as the repair thread sees it.
class ImBackgroundRepair {
public:
    virtual ~ImBackgroundRepair() = default;
    // Ends early when the repair information asks to stop.
    virtual void RepairTable(const NmFile::CmDirectory& directory, SmRepairInfo& repairInfo) = 0;
    virtual void OnBackgroundRepairBegun() = 0;
    // Also called if some repairs of the batch failed.
    virtual void OnBackgroundRepairSucceeded() = 0;
    virtual void PostponeRepairs(const CmDirectoriesByParent& directories) = 0;
};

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
    // Waits while the queue is full and the thread runs. Directories may be queued before Start.
    virtual void QueueDirectories(const std::list<NmFile::CmDirectory>& directories) = 0;
};

enum class SmQueuedRepairs { Keep, Discard };

class CmRepairThread final : public ImRepairThread, private NmThread::CmThread {
public:
    static constexpr std::size_t DefaultCapacity = 0x200000;

    explicit CmRepairThread(ILogger& logger, std::size_t capacity = DefaultCapacity)
        : mLogger(logger), mCapacity(capacity) {}
    ~CmRepairThread() override;

    void Start(ImBackgroundRepair& database, SmQueuedRepairs queued = SmQueuedRepairs::Keep);
    // Cuts the running repair short.
    void Stop();

    SmRepairProgress GetRepairProgress() const override;
    bool IsRepairing() const override { return GetRepairProgress().isRepairing; }
    void QueueDirectories(const std::list<NmFile::CmDirectory>& directories) override;

private:
    bool ThreadFunction(void*) override;
    // Returns nothing when the thread must end.
    std::optional<NmFile::CmDirectory> TakeDirectory();
    void BeginBatch();
    // Returns whether the batch has ended.
    bool CountRepair();
    void PutBack(const NmFile::CmDirectory& directory);
    std::deque<NmFile::CmDirectory> TakeAll();

    ILogger& mLogger;
    const std::size_t mCapacity;
    ImBackgroundRepair* mDatabase = nullptr;  // It changes only while no thread runs.
    SmRepairInfo mRepairInfo;

    mutable NmThread::CmPlainLock mLock;
    NmThread::CmConditionVariable mChanged;
    bool mRunning NM_GUARDED_BY(mLock) = false;
    std::deque<NmFile::CmDirectory> mQueue NM_GUARDED_BY(mLock);
    std::uint64_t mQueuedCount NM_GUARDED_BY(mLock) = 0;  // The size of the batch, including what is done.
    std::uint64_t mRepairedCount NM_GUARDED_BY(mLock) = 0;
    NmTimeStamp::CmTimeStamp mBeginTime NM_GUARDED_BY(mLock){NmTimeStamp::SmStampKind::Now};
};

}  // namespace NmDatabase
