// The operations of CmBankOperations that remove banks.
#include "Database/Engine/BankOperations.h"

#include "Database/Workers/Monitors.h"

using NmError::CmError;
using NmThread::CmScopedCriticalSectionLock;

namespace NmDatabase {

void CmBankOperations::RemoveBank(const CmDirectory& directory, SmBankFiles files) {
    if (files == SmBankFiles::Delete) mContext.banks.FindExistingBank(directory);
    WrapErrors<CmDatabaseError>(NM_LOCATION, "Error removing bank from database!", SmErrorKind::RemoveBank, [&] {
        RemoveBankInternal(directory, files == SmBankFiles::Delete ? SmReason::DeleteFiles : SmReason::Requested);
    });
}

void CmBankOperations::RemoveBankInternal(const CmDirectory& directory, SmReason reason) {
    const bool deleteFiles = reason == SmReason::DeleteFiles;
    if (deleteFiles && !mContext.banks.FindExistingBank(directory).IsInPlace())
        NM_THROW(CmError, "Bank '" + directory.GetPath() + "' is unavailable!");
    ImStorageBank* bank = nullptr;
    {
        const CmScopedCriticalSectionLock lock(mContext.mainLock);
        CmBankManager::RemoveReservation reservation = mContext.banks.ReserveBankForRemove(
            directory, deleteFiles ? SmUnavailableBank::Refuse : SmUnavailableBank::Remove);
        bank = reservation.GetBank();
        if (deleteFiles && !bank->IsWritable())
            NM_THROW(CmError, "The bank '" + bank->GetPath() + "' is a read only directory!");
        if (deleteFiles) {
            CheckNothingIsLocked(*bank);
            if (!mContext.archiveMap.GiveUpArchivesOfBankUnlessLocked(bank)) CheckNothingIsLocked(*bank);
        }
        if (reason != SmReason::Unavailable) mOpenedBanks.erase(directory);
        mBanksOnReadOnlyDisks.erase(directory);
        if (bank == nullptr) return;
        reservation.Commit();
        mRetiringBanks.insert(directory);
        PostponeTables(*bank, {});
    }
    const auto endRetiring = [&] {
        const CmScopedCriticalSectionLock lock(mContext.mainLock);
        mRetiringBanks.erase(directory);
    };
    try {
        RetireBank(*bank, reason);
    } catch (...) {
        endRetiring();
        throw;
    }
    endRetiring();
}

// The archive map does not know the records that are still in live tables.
void CmBankOperations::CheckNothingIsLocked(const ImStorageBank& bank) const {
    if (!mContext.archiveMap.AreStickersInitialized()) NM_THROW(CmDatabaseError, "Stickers has not been initialized");
    std::list<std::string> locked = mContext.archiveMap.GetLockedArchivesOfBank(&bank);
    for (const CmTablePtr& table : mContext.tables.GetTablesInDirectory(bank.GetDirectory(), SmArchives::Exclude))
        if (mContext.archiveMap.IsLocked(*table)) locked.push_back(table->GetName());
    if (locked.empty()) return;
    const std::size_t others = locked.size() - 1;
    NM_THROW(CmDatabaseError, "Stickers lock records in the bank '" + bank.GetPath() + "': table '" + locked.front() +
                                  "'" + (others == 0 ? "" : " and " + std::to_string(others) + " more") + "!");
}

void CmBankOperations::RetireBank(ImStorageBank& bank, SmReason reason) {
    // Tables are only registered under the main lock, and only if their bank is in use. The bank manager no longer has
    // this bank, so no table can be added to the list.
    const CmTableList tables = mContext.tables.GetTablesInDirectory(bank.GetDirectory(), SmArchives::Include);
    // Take the archives out of the map first, so that readers no longer open them when the tables are deactivated.
    mContext.archiveMap.RemoveArchivesOfBank(&bank);
    for (const CmTablePtr& table : tables) table->ReleaseAndDeactivate();
    // A table that is being created in this bank is not in the list. It can no longer be registered, so it is
    // discarded.
    { const CmScopedCriticalSectionLock wait(mContext.bankWriteLocks.Get(bank.GetDirectory())); }
    // Wait for the operations that have reserved the tables' names. They end soon, because their tables are inactive.
    // Reserve only one name at a time, because such an operation may be waiting for the name of another table.
    for (const CmTablePtr& table : tables) {
        const std::string name = table->GetName();
        TableReservationsScope scope(mContext.reservations);
        const bool reserved =
            Attempt([&] { scope.ReserveTable(name, SmWait::Yes, [&] { return mContext.IsBeingImported(name); }); });
        // A half-imported table must not appear in the cache file. The next opening deletes its folder.
        if (!reserved) Attempt([&] { bank.DetachTableBank(name); });
    }
    mContext.archiveMap.RemoveArchivesOfBank(&bank);
    mContext.tables.RemoveTablesOfBank(&bank);
    mContext.archiveMap.FlushArchiveChangeEvents();
    mContext.scheduleMonitor.TriggerCheck();

    bank.Close(reason == SmReason::Requested ? SmWriteCacheFile::Yes : SmWriteCacheFile::No);
    if (reason != SmReason::DeleteFiles) return mContext.catalogue.Unregister(bank.GetName());
    mContext.catalogue.Remove(bank.GetName());
    CmDatabaseStorage::RemoveDirectoryWithRetry(bank.GetDirectory());
}

void CmBankOperations::ForgetOpenedBanks() {
    const CmScopedCriticalSectionLock lock(mContext.mainLock);
    mOpenedBanks.clear();
    mBanksOnReadOnlyDisks.clear();
    mConfiguredBanks.clear();
}

void CmBankOperations::CheckBankAvailability() {
    const CmBankManager::AvailabilityCheckGuard guard = mContext.banks.BeginAvailabilityCheck();
    if (guard.IsAnotherCheckRunning()) return;
    std::vector<SmLostBank> unavailable;
    Attempt([&] { unavailable = mContext.banks.GetUnavailableBanks(); });
    for (const SmLostBank& lost : unavailable) {
        SmBankInfo info = lost.info;
        {
            // A repaired disk can be written again.
            const CmScopedCriticalSectionLock lock(mContext.mainLock);
            if (mBanksOnReadOnlyDisks.contains(info.path)) info.readOnly = false;
        }
        // A client may have removed the bank since the check.
        if (!mContext.banks.HasBank(info.path)) continue;
        Attempt([&] { RemoveBankInternal(info.path, SmReason::Unavailable); });
        if (!mContext.banks.IsMonitored(info.path)) mContext.banks.AddUnavailableBank(info);
        mContext.events.PostEvent({SmEventId::BankUnavailable, SmSeverity::Info,
                                   "Bank '" + info.path + "' is unavailable!\n\n" + lost.reason, info.path,
                                   info.alternateId});
        mContext.availabilityMonitor.TriggerCheck();
    }
}

}  // namespace NmDatabase
