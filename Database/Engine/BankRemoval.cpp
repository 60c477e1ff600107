// The operations of CmBankOperations that remove banks.
#include "Database/Engine/BankOperations.h"

#include "Database/Workers/Monitors.h"

using NmError::CmError;
using NmThread::CmScopedCriticalSectionLock;

namespace NmDatabase {

void CmBankOperations::RemoveBank(const CmDirectory& directory, SmBankFiles files) {
    if (files == SmBankFiles::Delete) {
        if (!mContext.archiveMap.AreStickersInitialized()) return;
        mContext.banks.FindExistingBank(directory);
    }
    WrapErrors<CmDatabaseError>(NM_LOCATION, "Error removing bank from database!", SmErrorKind::RemoveBank, [&] {
        RemoveBankInternal(directory, files == SmBankFiles::Delete ? SmReason::DeleteFiles : SmReason::Requested);
    });
}

void CmBankOperations::RemoveBankInternal(const CmDirectory& directory, SmReason reason) {
    const bool deleteFiles = reason == SmReason::DeleteFiles;
    ImStorageBank* bank = nullptr;
    CmTableList tables;
    {
        // New tables and archives are registered under this lock, and only in a bank that can be found.
        const CmScopedCriticalSectionLock lock(mContext.mainLock);
        CmBankManager::RemoveReservation reservation = mContext.banks.ReserveBankForRemove(
            directory, deleteFiles ? SmUnavailableBank::Refuse : SmUnavailableBank::Remove);
        bank = reservation.GetBank();
        if (deleteFiles && !bank->IsWritable())
            NM_THROW(CmError, "The bank '" + bank->GetPath() + "' is a read only directory!");
        if (deleteFiles && !mContext.archiveMap.RemoveArchivesOfBankUnlessLocked(bank)) return;
        if (reason != SmReason::Unavailable) mOpenedBanks.erase(directory);
        if (bank == nullptr) return;
        reservation.Commit();
        mRetiringBanks.insert(directory);
        tables = mContext.tables.GetTablesInDirectory(bank->GetDirectory(), SmArchives::Include);
    }
    const auto endRetiring = [&] {
        const CmScopedCriticalSectionLock lock(mContext.mainLock);
        mRetiringBanks.erase(directory);
    };
    try {
        RetireBank(*bank, tables, reason);
    } catch (...) {
        endRetiring();
        throw;
    }
    endRetiring();
}

void CmBankOperations::RetireBank(ImStorageBank& bank, const CmTableList& tables, SmReason reason) {
    // Readers stop looking for the archives before these begin to fail.
    mContext.archiveMap.RemoveArchivesOfBank(&bank);
    for (const CmTablePtr& table : tables) table->ReleaseAndDeactivate();
    // The work that holds a name ends soon now. Names are taken one at a time, because that work may wait for another.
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
}

void CmBankOperations::CheckBankAvailability() {
    const CmBankManager::AvailabilityCheckGuard guard = mContext.banks.BeginAvailabilityCheck();
    if (guard.IsAnotherCheckRunning()) return;
    std::vector<SmBankInfo> unavailable;
    Attempt([&] { unavailable = mContext.banks.GetUnavailableBanks(); });
    for (const SmBankInfo& info : unavailable) {
        // A client may have removed it since.
        if (!mContext.banks.HasBank(info.path)) continue;
        Attempt([&] { RemoveBankInternal(info.path, SmReason::Unavailable); });
        if (!mContext.banks.IsMonitored(info.path)) mContext.banks.AddUnavailableBank(info);
        mContext.events.PostEvent({SmEventId::BankUnavailable, SmSeverity::Info,
                                   "Bank '" + info.path + "' is unavailable!", info.path, info.alternateId});
        mContext.availabilityMonitor.TriggerCheck();
    }
}

}  // namespace NmDatabase
