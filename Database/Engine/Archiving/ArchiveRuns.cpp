/*
 * Decides when retention runs, while the archiver decides what is moved or deleted. The monitor's
 * tick, the schedules and a client's request all pass the same gate first: the stickers must be
 * known, because they protect recordings. Emptying a bank does not pass it, since that moves
 * tables and deletes no recordings by age. Slow work on disks goes to threads per bank, which
 * Finish waits for. Errors of the tick and the schedules become events, whereas those of requests
 * are also thrown to the client.
 */
#include "Database/Engine/Archiving/ArchiveRuns.h"

#include <algorithm>
#include <chrono>

namespace NmDatabase {
namespace {

using NmError::CmError;
using NmFile::CmDirectory;
using NmThread::CmScopedCriticalSectionLock;
using NmTimeStamp::CmTimeSpan;
using NmTimeStamp::CmTimeStamp;
using NmTimeStamp::SmStampKind;

constexpr CmTimeSpan Second = CmTimeSpan::FromSeconds(1);
constexpr CmTimeSpan ShortWait = CmTimeSpan::FromMinutes(1);  // For the stickers or the clock.
constexpr CmTimeSpan LongestWaitForStickers = CmTimeSpan::FromMinutes(10);
// How long the limits of all banks wait for a bank that does not answer.
constexpr std::chrono::seconds Patience(2);
constexpr CmTimeSpan LongestWait = CmTimeSpan::FromMinutes(10);
// A bank that is being emptied must not archive or delete its tables meanwhile.
constexpr CmTimeSpan SkipTimeWhileMoving = CmTimeSpan::FromDays(365);

// Drops the fraction of the second, so 10:36:59.7 becomes 10:36:59. Schedules are then compared in
// whole seconds.
CmTimeStamp GetCurrentSecond() {
    const std::uint64_t ticks = CmTimeStamp(SmStampKind::Now).GetTicks();
    return CmTimeStamp::FromTicks(ticks - ticks % static_cast<std::uint64_t>(Second.GetTicks()));
}

}  // namespace

// The archiver gets callbacks instead of the engine. They tell it which names are known or
// reserved, how far a live table has come, and whether a bank can be used as a destination.
CmArchiveRuns::CmArchiveRuns(CmEngineContext& context, CmTableSplitter& splitter, CmTableChanges& changes,
                             CmBankOperations& banks)
    : mContext(context),
      mSplitter(splitter),
      mChanges(changes),
      mBanks(banks),
      mArchiver({context.archiveMap, context.repairInfo, context.events, context.taskManager,
                 [&context](const std::string& name) { return context.IsKnownTable(name); },
                 [&context](const std::string& name) { return context.reservations.IsTableReserved(name); },
                 [&splitter](const std::string& name) { return splitter.GetNewestHour(name); },
                 [&context](const CmDirectory& directory) {
                     // One lock spans the lookup, the check that the bank is writable and the
                     // search for a circle.
                     const CmScopedCriticalSectionLock lock(context.mainLock);
                     const ImStorageBank* const bank = context.banks.FindBankByDirectory(directory);
                     // A server of an earlier version can have stored links that lead back.
                     return bank != nullptr && bank->IsWritable() && context.banks.FindCircleOfLinks(directory).empty();
                 }},
                {context.configuration.tableSplit.maxTime, context.configuration.forceDeleteLimit,
                 context.configuration.forceArchiveLimit}),
      mEndOfWaitForStickers(NmThread::CmDeadline::After(LongestWaitForStickers)) {}

// The client that keeps the stickers may have changed them while the server was down, so give it time to say so.
bool CmArchiveRuns::AreStickersKnown() {
    // The order matters: a client's list counts at once, stored stickers count only after the
    // deadline, and without either the answer stays no.
    if (mContext.stickers.AreStickersInitialized()) return true;
    if (!mEndOfWaitForStickers.IsOver()) return false;
    if (mContext.stickers.UseRestoredStickers()) {
        // The event with severity Info ends the reported problem. It is posted only if the warning
        // stands, so a normal start without clients stays quiet.
        if (mContext.events.GetProblems().Has(SmEventId::WaitingForStickers))
            mContext.events.PostEvent({SmEventId::WaitingForStickers, SmSeverity::Info,
                                       "A bank that was missing has returned with its stickers."});
        return true;
    }
    // The monitor and the schedules can both arrive here. The exchange lets one of them post the
    // warning, and it is not repeated afterwards.
    if (!mWaitReported.exchange(true))
        mContext.events.PostEvent({SmEventId::WaitingForStickers, SmSeverity::Warning,
                                   "Nothing is archived or deleted, because no client has sent its stickers!"});
    return false;
}

// Stickers are saved before limits are enforced, and banks are checked even while the stickers are
// awaited. If a check throws, isStopping is still false, so the monitor goes on with its next
// tick.
bool CmArchiveRuns::CheckDiskUsage(SmLateBanks late) {
    mContext.stickerStore.SaveStickers();
    mBanks.CheckFileHandles();
    bool isStopping = false;
    ReportFailureOf([&] {
        const std::vector<SmBankDiskSpace> banks = mBanks.CheckBanks(late);
        if (!AreStickersKnown()) return;
        isStopping = mArchiver.EnforceLimits(banks);
        if (!isStopping) SplitLiveTables(banks, late);
    });
    return !isStopping;
}

void CmArchiveRuns::SplitLiveTables(const std::vector<SmBankDiskSpace>& banks, SmLateBanks late) {
    for (const SmBankDiskSpace& each : banks)
        (void)mSplits.Start(each.bank->GetDirectory(), [this, directory = each.bank->GetDirectory()] {
            ReportFailureOf([&] { mSplitter.CheckLiveTables(directory); });
        });
    // Without this wait a tick returns while slow disks are still being worked on.
    if (late == SmLateBanks::WaitFor) mSplits.WaitForAll();
}

// Only a CmError becomes an event. Other exceptions pass through to the caller.
void CmArchiveRuns::ReportFailureOf(const std::function<void()>& check) {
    try {
        check();
    } catch (const CmError& error) {
        mContext.events.PostEvent({SmEventId::DiskUsageMonitorFailed, SmSeverity::FatalError,
                                   "Error occurred in disk usage monitor!\n\n" + error.GetDescription()});
    }
}

void CmArchiveRuns::Finish() {
    mSplits.WaitForAll();
    mRunTimes.WaitForAll();
}

CmTimeSpan CmArchiveRuns::RunScheduledArchiving() {
    if (!AreStickersKnown() || !mArchiver.IsClockTrusted()) return ShortWait;
    const CmTimeStamp now = GetCurrentSecond();
    // Starting from ten minutes limits the wait, so a schedule that is configured meanwhile is
    // noticed at the latest then.
    CmTimeStamp earliest = now + LongestWait;
    for (const SmArchiveSchedule& entry : mContext.banks.GetArchiveSchedules()) {
        // The error is caught for each bank, so one bad schedule does not keep the others from
        // running.
        try {
            if (entry.schedule.IsDefined()) earliest = std::min(earliest, RunIfDue(entry, now));
        } catch (const CmError& error) {
            mContext.events.PostEvent({SmEventId::NextScheduleTimeUnknown, SmSeverity::Warning,
                                       "Could not determine next schedule time from configuration applied to '" +
                                           entry.bankDirectory.GetPath() + "'!\n\n" + error.GetDescription(),
                                       entry.bankDirectory});
        }
    }
    // A time that has already passed would give no wait or a negative one, and the caller would
    // spin.
    return std::max(earliest - now, Second);
}

// Returns the time of the bank's next run.
CmTimeStamp CmArchiveRuns::RunIfDue(const SmArchiveSchedule& entry, CmTimeStamp now) {
    // A clock that was ahead can have created the schedule, and can have calculated the stored time.
    const CmTimeStamp next = entry.schedule.GetCreationTime() > now
                                 ? entry.schedule.GetNextScheduleTime(now + Second)
                                 : entry.schedule.GetNextScheduleTimeAfter(now + Second);
    // A time within the current second is due: at 01:00:00 a stored 01:00:00 runs, and 01:00:01
    // does not.
    if (entry.nextArchiveTime >= now + Second) {
        // A stored time later than the calculated one is stale. If a clock 40 days ahead stored
        // it, it is pulled back to the next regular time, and nothing runs now.
        if (entry.nextArchiveTime <= next) return entry.nextArchiveTime;
        mContext.banks.FindExistingBank(entry.bankDirectory).SetNextArchiveTime(next);
        return next;
    }
    bool stillBusy = false;
    try {
        // A failure is logged and then treated like a finished run, so it is not tried again
        // before the next scheduled time.
        stillBusy = !RunArchiveOfBank(entry.bankDirectory);
    } catch (const CmError& error) {
        mContext.events.LogError("Scheduled archiving to bank '" + entry.bankDirectory.GetPath() +
                                 "' failed: " + error.GetDescription());
    }
    if (stillBusy)
        mContext.events.PostEvent({SmEventId::ArchivingAlreadyInProgress, SmSeverity::Info,
                                   "At least one table is already being archived to bank '" +
                                       entry.bankDirectory.GetPath() +
                                       "'! This indicates that a previous archive run was not done yet. The archive "
                                       "already in progress will continue to run.",
                                   entry.bankDirectory});
    // This happens after success, failure and a busy run alike. Otherwise the old time would stay
    // due and the bank would run at each call. The bank is looked up anew, because the run may
    // have taken a while.
    mContext.banks.FindExistingBank(entry.bankDirectory).SetNextArchiveTime(next);
    return next;
}

bool CmArchiveRuns::RunArchiveOfBank(const CmDirectory& directory) {
    ImStorageBank& destination = mContext.banks.FindExistingBank(directory);
    bool allQueued = true;
    const std::vector<ImStorageBank*> sources = mContext.banks.FindBanksByArchiveDestination(directory);
    // Without a source nothing ran, so no time of a run is stored.
    if (sources.empty()) return true;
    // The operator &= does not stop at the first false, so the other sources are still queued when
    // one is busy.
    for (const ImStorageBank* const source : sources)
        allQueued &= mArchiver.ArchiveBank(*source, source->GetSettings().archiveSkipTime);
    // If the disk is still busy with an earlier time, the next run stores its own.
    (void)mRunTimes.Start(directory, [this, &destination, time = CmTimeStamp(SmStampKind::Now)] {
        // The time was captured when the archives were queued, so a slow disk does not shift it.
        const CmScopedCriticalSectionLock bankWriteLock(mContext.bankWriteLocks.Get(destination.GetDirectory()));
        if (mContext.banks.FindBankByDirectory(destination.GetDirectory()) == &destination)
            Attempt([&] { destination.SetLastSuccessfulArchiveRun(time); });
    });
    // A healthy disk has usually stored the time when this returns, and a dead one holds the
    // caller up for two seconds at most.
    mRunTimes.Wait(Patience);
    return allQueued;
}

void CmArchiveRuns::TriggerArchivingOfBank(const CmDirectory& directory) {
    // The name is taken before anything can fail, because the event below needs it.
    const std::string storageId = mContext.banks.GetBankName(directory);
    try {
        if (!mContext.banks.HasBank(directory))
            NM_THROW(CmDatabaseError, "Could not find bank '" + directory.GetPath() + "'",
                     SmErrorKind::TriggerArchiving);
        if (!AreStickersKnown()) NM_THROW(CmDatabaseError, "Stickers has not been initialized");
        RunArchiveOfBank(directory);
    } catch (const CmError& error) {
        mContext.events.PostEvent({SmEventId::TriggerArchivingFailed, SmSeverity::Error,
                                   "Triggering archiving of bank failed!\n\n" + error.GetDescription(), directory,
                                   storageId});
        // The failure may come from a bank that has gone, so the availability is checked before
        // the error reaches the client.
        mBanks.CheckBankAvailability();
        NM_THROW(CmDatabaseError, "Error triggering archiving of bank '" + directory.GetPath() + "'!",
                 SmErrorKind::TriggerArchiving, error);
    }
}

void CmArchiveRuns::MoveAllTablesToOtherBank(const CmDirectory& source, const CmDirectory& destination) {
    const std::string message =
        "Error moving all tables of bank '" + source.GetPath() + "' to bank '" + destination.GetPath() + "'!";
    WrapErrors<CmDatabaseError>(NM_LOCATION, message, SmErrorKind::MoveAllTables, [&] {
        // Comparing the objects also catches two spellings of one path. An unknown bank throws
        // here, before the limits below are lifted.
        if (&mContext.banks.FindExistingBank(source) == &mContext.banks.FindExistingBank(destination))
            NM_THROW(CmError, "Both banks are the same.");
        // Zero switches a limit off. The new settings stay in force after this call, as the queued
        // archives still have to leave.
        SmBankConfigurationUpdate noLimits;
        noLimits.path = source.GetPath();
        noLimits.maxSize = 0;
        noLimits.maxTime = CmTimeSpan();
        noLimits.archiveSkipTime = SkipTimeWhileMoving;
        mContext.ApplyBankConfiguration(noLimits, SmMissingBank::Refuse);

        // Live tables go first and the archives are listed afterwards, so an archive that arises
        // in the source meanwhile is included.
        for (const std::string& name : mContext.tables.GetTableNamesInDirectory(source, SmArchives::Exclude))
            mChanges.MoveTableToOtherBankInternal(name, destination, std::nullopt);
        const std::string storageId = mContext.banks.GetBankName(source);
        for (const CmTablePtr& table : mContext.tables.GetTablesInDirectory(source, SmArchives::Include))
            if (!table->IsLiveTable())
                mArchiver.MoveTable(source, storageId, destination, table->GetName(), table->GetArchiveSource());
        // This comes last so that everything movable is already on its way when the error asks for
        // another request.
        if (!mContext.waitingTables.GetTables(source, SmTableWait::ForRepair).empty())
            NM_THROW(CmError, "Some recordings can only be moved after their repair. Send the request again then.");
    });
}

}  // namespace NmDatabase
