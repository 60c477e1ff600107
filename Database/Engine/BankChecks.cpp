// The operations of CmBankOperations that look after the disks of the banks in use.
#include "Database/Bank/BankFiles.h"
#include "Database/Engine/BankOperations.h"
#include "Database/Workers/Monitors.h"
#include "Primitives/Process/Process.h"

using NmError::CmError;
using NmThread::CmScopedCriticalSectionLock;
using NmThread::CmScopedPlainLock;

namespace NmDatabase {
namespace {

// How long all disks together may take to answer questions that take them microseconds.
constexpr std::chrono::seconds Patience(2);
// How long the caller waits for a bank that is taken out of use. It may have to wait for operations on its tables.
constexpr std::chrono::seconds PatienceWithRemoval(10);
// An empty table takes up about this much, so less room is not worth an attempt.
constexpr std::uint64_t SizeOfTable = 64 << 10;

// Returns an empty string if the bank can be used.
std::string GetReasonOfLoss(const ImStorageBank& bank) {
    // An unmounted disk leaves an empty folder, which would pass the other checks.
    if (!bank.IsInPlace()) return DescribeMissingDisk(bank.GetDirectory());
    if (bank.IsWritable()) {
        // The bank is then opened again for reading only. As it is, each attempt to record would try to repair its
        // tables.
        if (CmDatabaseStorage::IsOnReadOnlyDisk(bank.GetDirectory())) return "Its disk has become read-only.";
        if (CmDatabaseStorage::CheckBankAccess(bank.GetDirectory())) return {};
    } else if (Attempt([&] { CmDatabaseStorage::HasSubdirectories(bank.GetDirectory()); })) {
        return {};
    }
    return "Its files cannot be reached.";
}

}  // namespace

// What a bank's disk has said by now.
struct CmBankOperations::SmAnswer {
    NmThread::CmPlainLock lock;
    bool came NM_GUARDED_BY(lock) = false;
    std::optional<SmBankDiskSpace> space NM_GUARDED_BY(lock);  // Nothing if the disk refuses to tell.
    std::string loss NM_GUARDED_BY(lock);                      // Why the bank cannot be used, if it cannot.
    bool isWritableAgain NM_GUARDED_BY(lock) = false;
};

std::vector<SmBankDiskSpace> CmBankOperations::CheckBanks(SmLateBanks late) {
    const CmScopedCriticalSectionLock lock(mCheckLock);
    std::vector<SmBankDiskSpace> banks = AskBanks(late);
    for (const SmBankDiskSpace& each : banks) {
        const CmDirectory& directory = each.bank->GetDirectory();
        mRepair.RepairBank(directory);
        const bool isWritable = each.bank->IsWritable();
        const bool hasDeletedCameras = isWritable && !mContext.stickers.GetDeletedCameras(directory).empty();
        const bool isWaiting = (!isWritable || each.availableSpace >= SizeOfTable) &&
                               !mContext.waitingTables.GetTables(directory, SmTableWait::ForDiskCheck).empty();
        // One thread does both, because a bank has only one.
        if (!hasDeletedCameras && !isWaiting) continue;
        (void)mRecoveries.Start(directory, [=, this, bank = each.bank] {
            if (hasDeletedCameras) DeleteCamerasOf(*bank);
            if (isWaiting) isWritable ? RecoverTables(*bank) : PlayWaitingTables(*bank);
        });
    }
    if (late == SmLateBanks::WaitFor) Finish();
    return banks;
}

void CmBankOperations::CheckBankAvailability() {
    NmThread::CmCriticalSectionLock lock(mCheckLock, /*lockNow=*/false);
    // If another thread is asking the disks, its answers will do.
    if (!lock.TryLock()) return;
    try {
        AskBanks(SmLateBanks::Leave);
    } catch (const CmError&) {
        // The disk check repeats it.
    }
}

std::vector<SmBankDiskSpace> CmBankOperations::AskBanks(SmLateBanks late) {
    std::vector<std::pair<ImStorageBank*, std::shared_ptr<SmAnswer>>> asked;
    for (const SmBankDiskSpace& each : mContext.banks.GetBanks()) {
        const auto answer = std::make_shared<SmAnswer>();
        // A bank is left out if its disk has not answered the last time yet, or if there is no thread for it.
        if (mQuestions.Start(each.bank->GetDirectory(), [=, this] { AskDisk(each, *answer); }) == SmWorkStart::Begun)
            asked.emplace_back(each.bank, answer);
    }
    late == SmLateBanks::WaitFor ? mQuestions.WaitForAll() : mQuestions.Wait(Patience);

    std::vector<SmBankDiskSpace> spaces;
    for (const auto& [bank, answer] : asked) {
        const CmScopedPlainLock lock(answer->lock);
        if (!answer->came)
            ReportSilence(*bank, true);
        else if (!answer->loss.empty() || answer->isWritableAgain)
            (void)mOpenings.Start(bank->GetDirectory(),
                                  [this, bank = bank, loss = answer->loss] { Reopen(*bank, loss); });
        else if (answer->space)
            spaces.push_back(*answer->space);
    }
    mOpenings.Wait(PatienceWithRemoval);
    return spaces;
}

void CmBankOperations::AskDisk(SmBankDiskSpace space, SmAnswer& answer) {
    const ImStorageBank& bank = *space.bank;
    const std::string loss = GetReasonOfLoss(bank);
    const bool isWritableAgain = loss.empty() && mContext.banks.IsToBeWritable(bank) &&
                                 !CmDatabaseStorage::IsOnReadOnlyDisk(bank.GetDirectory());
    const bool isKnown = loss.empty() && Attempt([&] {
                             space.availableSpace = bank.GetAvailableDiskSpace();
                             space.sizeOfFile = CmDatabaseStorage::GetSizeOfFile(bank.GetDirectory());
                             space.unusedSpace = GetUnusedSpace(bank);
                         });
    {
        const CmScopedPlainLock lock(answer.lock);
        answer.came = true;
        if (isKnown) answer.space = space;
        answer.loss = loss;
        answer.isWritableAgain = isWritableAgain;
    }
    ReportSilence(bank, false);
}

// Each camera that is being recorded has preallocated some megabytes, which must not push recordings out of a small
// bank. This waits for the tables' writers, so it is only asked if the answer matters.
std::uint64_t CmBankOperations::GetUnusedSpace(const ImStorageBank& bank) const {
    std::uint64_t unused = 0;
    if (const std::uint64_t limit = bank.GetMaximumSize(); limit == 0 || bank.GetUsedSpace() <= limit) return unused;
    for (const CmTablePtr& table : mContext.tables.GetTablesInDirectory(bank.GetDirectory(), SmArchives::Exclude))
        unused += table->GetUnusedSize();
    return unused;
}

void CmBankOperations::ReportSilence(const ImStorageBank& bank, bool isSilent) {
    if (!mContext.banks.NoteSilence(bank, isSilent)) return;
    mContext.events.PostEvent(bank.CreateEvent(
        SmEventId::DiskNotAnswering, isSilent ? SmSeverity::Error : SmSeverity::Info,
        "The disk of bank '" + bank.GetPath() +
            (isSilent ? "' does not answer. The bank's limits are not enforced until it does." : "' answers again.")));
}

// Without a loss, the disk was read-only and can be written again.
void CmBankOperations::Reopen(const ImStorageBank& bank, const std::string& loss) {
    const CmDirectory& directory = bank.GetDirectory();
    if (mContext.banks.FindBankByDirectory(directory) != &bank) return;  // A client has removed it.
    if (loss.empty())
        mContext.events.PostEvent(bank.CreateEvent(SmEventId::BankNotWritable, SmSeverity::Info,
                                                   "The disk of bank '" + bank.GetPath() + "' can be written again."));
    Attempt([&] { RemoveBankInternal(directory, SmBankState::Unavailable, SmBankFiles::Keep); });
    if (!loss.empty()) mContext.banks.SetOpeningError(directory, loss, SmSeverity::Info);
    if (const std::optional<SmBankInfo> info = mContext.banks.FindBankToOpen(directory))
        if (TryToOpen(mContext.repairInfo, *info)) PostBankAvailableAgain(*info);
    if (!mContext.banks.HasBank(directory)) mContext.availabilityMonitor.TriggerCheck();
}

void CmBankOperations::CheckFileHandles() {
    const int limit = NmProcess::CmProcess::GetUpperFileHandlesLimit();
    const int open = NmProcess::CmProcess::GetOpenFileHandlesCount();
    // Between the two marks nothing changes, so that a count that swings around one of them is reported once.
    const bool scarce = open > limit / 10 * (mFileHandlesScarce ? 7 : 8);
    if (mFileHandlesScarce.exchange(scarce) == scarce) return;
    const std::string numbers = std::to_string(open) + " of " + std::to_string(limit) + " possible file descriptors.";
    if (scarce)
        mContext.events.PostEvent(
            {SmEventId::FileHandlesRunningOut, SmSeverity::Warning,
             "The process uses " + numbers +
                 " Without more of them, further cameras and clients will fail. Raise the limit of "
                 "open files of the system's service or user."});
    else
        mContext.events.PostEvent(
            {SmEventId::FileHandlesRunningOut, SmSeverity::Info, "The process uses no more than " + numbers});
}

}  // namespace NmDatabase
