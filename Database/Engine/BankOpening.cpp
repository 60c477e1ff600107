// The operations of CmBankOperations that decide when a bank is added: at a start, or whenever its disk allows it.
#include <algorithm>
#include <future>
#include <memory>
#include <utility>

#include "Database/Bank/BankFiles.h"
#include "Database/Engine/BankOperations.h"
#include "Database/Workers/Monitors.h"
#include "Primitives/Lock/PlainLock.h"

using NmError::CmError;

namespace NmDatabase {
namespace {

// Several banks are often on the same dead file server, so the start soon gives up on the others.
constexpr std::chrono::seconds PatienceAfterSilence(10);

// What a start and the thread that opens a bank for it have in common.
struct SmOpening {
    explicit SmOpening(const SmRepairInfo& server) : repairInfo(&server) {}

    SmRepairInfo repairInfo;  // Only for the signs of life of this bank.
    std::promise<void> end;
    NmThread::CmPlainLock lock;
    bool hasEnded NM_GUARDED_BY(lock) = false;
    bool isLate NM_GUARDED_BY(lock) = false;
};

}  // namespace

bool CmBankOperations::TryToOpen(const SmRepairInfo& repairInfo, const SmBankInfo& info) {
    try {
        return AddBank(repairInfo, info);
    } catch (const CmError& error) {
        const char* const advice =
            IsCryptographicFailure(error) ? "\n\nAdd the bank with its master password. The server then keeps it." : "";
        if (CmDatabaseStorage::IsDiskLost(error)) mContext.banks.NoteFiles(info.path);
        mContext.banks.SetOpeningError(info.path, error.GetDescription() + advice);
    } catch (const std::exception& error) {
        mContext.banks.SetOpeningError(info.path, error.what());
    }
    return false;
}

void CmBankOperations::AddConfiguredBanks(const std::vector<std::string>& paths, std::chrono::milliseconds patience) {
    for (const std::string& path : paths)
        if (AddConfiguredBank({.path = mContext.banks.LocateNewBank(path),
                               .alternateId = {},
                               .password = {},
                               .value = SmBankValue::KeepTrying,
                               .fromDocument = true},
                              patience) == SmDisk::Silent)
            patience = std::min<std::chrono::milliseconds>(patience, PatienceAfterSilence);
}

CmBankOperations::SmDisk CmBankOperations::AddConfiguredBank(const SmBankInfo& info,
                                                             std::chrono::milliseconds patience) {
    // If the bank cannot be added now, the availability monitor tries again.
    if (!mContext.banks.WantBank(info)) return SmDisk::Silent;
    const auto opening = std::make_shared<SmOpening>(mContext.repairInfo);
    const SmWorkStart start = mOpenings.Start(info.path, [this, info, opening] {
        const bool isAdded = TryToOpen(opening->repairInfo, info);
        if (!isAdded) mContext.availabilityMonitor.TriggerCheck();
        const NmThread::CmScopedPlainLock lock(opening->lock);
        opening->hasEnded = true;
        if (opening->isLate && isAdded) PostBankAvailableAgain(info);
        opening->end.set_value();
    });
    if (start != SmWorkStart::Begun) {
        mContext.banks.SetOpeningError(info.path, "There is no thread left to open it.");
        return SmDisk::Answers;
    }

    const std::future<void> end = opening->end.get_future();
    for (std::uint64_t signsOfLife = 0; end.wait_for(patience) != std::future_status::ready;) {
        // A bank with many damaged tables can take an hour.
        const std::uint64_t before = std::exchange(signsOfLife, opening->repairInfo.GetSignsOfLife());
        if (signsOfLife != before) continue;
        mContext.banks.NoteFiles(info.path);
        const NmThread::CmScopedPlainLock lock(opening->lock);
        if (opening->hasEnded) break;
        opening->isLate = true;
        mContext.banks.SetOpeningError(info.path,
                                       "Its disk does not answer. The server starts without this bank, and adds it as "
                                       "soon as the disk answers.");
        return SmDisk::Silent;
    }
    return SmDisk::Answers;
}

void CmBankOperations::AddBankInBackground(SmBankInfo info) {
    info.path = mContext.banks.LocateNewBank(info.path);
    if (!mContext.banks.WantBank(info)) return;
    mContext.events.PostEvent({SmEventId::BankOpenedInBackground, SmSeverity::Info,
                               "Bank '" + info.path + "' is opened in the background", info.path, info.alternateId});
    mContext.availabilityMonitor.TriggerCheck();
}

void CmBankOperations::OpenMonitoredBanks(SmRepairInfo& repairInfo, SmLateBanks late) {
    for (const SmBankInfo& info : mContext.banks.GetBanksToOpen()) {
        if (repairInfo.IsStopRequested()) break;
        // If an earlier attempt is still waiting for the disk, that one will do.
        (void)mOpenings.Start(info.path, [this, &repairInfo, info] {
            if (TryToOpen(repairInfo, info)) PostBankAvailableAgain(info);
        });
    }
    if (late == SmLateBanks::WaitFor) mOpenings.WaitForAll();
}

void CmBankOperations::PostBankAvailableAgain(const SmBankInfo& info) {
    mContext.events.PostEvent({SmEventId::BankAvailableAgain, SmSeverity::Info,
                               "Bank '" + info.path + "' is now available again!", info.path, info.alternateId});
}

bool CmBankOperations::IsOpeningBanks() {
    mOpenings.Wait(std::chrono::seconds(1));
    return mOpenings.IsBusy();
}

void CmBankOperations::Finish() {
    mFollowers.WaitForAll();
    mQuestions.WaitForAll();
    mOpenings.WaitForAll();
    mRecoveries.WaitForAll();
}

}  // namespace NmDatabase
