// The occasions on which retention decides: the disk-space monitor's tick, a bank's schedule, and a client's request.
//
// These only queue work, and hold no lock that cameras need. Nothing is queued by limits or schedules until a client
// has sent its stickers, or until ten minutes have passed and the banks have stored some.
//
// Thread-safe. The caller holds no lock. The two client operations throw CmDatabaseError.
#pragma once

#include <functional>
#include <vector>

#include "Database/Engine/BankOperations.h"
#include "Database/Engine/TableChanges.h"
#include "Database/Retention/DatabaseArchiver.h"
#include "Database/Workers/BankThreads.h"

namespace NmDatabase {

class CmArchiveRuns {
public:
    CmArchiveRuns(CmEngineContext& context, CmTableSplitter& splitter, CmTableChanges& changes,
                  CmBankOperations& banks);

    // Also splits live tables that have stopped recording. The work on each bank has threads of its own. Returns false
    // if the server is stopping. An error becomes an event. One thread at a time may call it.
    bool CheckDiskUsage(SmLateBanks late);
    // Waits for the work on disks that has been left to threads.
    void Finish();
    CmDatabaseArchiver& GetRetention() { return mArchiver; }
    // Runs the banks whose schedule is due, and returns the time until the next call.
    NmTimeStamp::CmTimeSpan RunScheduledArchiving();

    // The bank is the destination of the run, as with a schedule.
    void TriggerArchivingOfBank(const NmFile::CmDirectory& directory);
    // Moves the live tables at once, and queues the archives.
    void MoveAllTablesToOtherBank(const NmFile::CmDirectory& source, const NmFile::CmDirectory& destination);

private:
    bool AreStickersKnown();
    void SplitLiveTables(const std::vector<SmBankDiskSpace>& banks, SmLateBanks late);
    void ReportFailureOf(const std::function<void()>& check);
    // Returns false if an earlier run is still busy.
    bool RunArchiveOfBank(const NmFile::CmDirectory& directory);
    NmTimeStamp::CmTimeStamp RunIfDue(const SmArchiveSchedule& entry, NmTimeStamp::CmTimeStamp now);

    CmEngineContext& mContext;
    CmTableSplitter& mSplitter;
    CmTableChanges& mChanges;
    CmBankOperations& mBanks;
    CmDatabaseArchiver mArchiver;
    const NmThread::CmDeadline mEndOfWaitForStickers;
    std::atomic<bool> mWaitReported{false};
    CmBankThreads mSplits{"Splitting old tables", mContext.events},
        mRunTimes{"Storing the time of an archive run", mContext.events};
};

}  // namespace NmDatabase
