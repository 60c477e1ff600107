// The operations of CmBankOperations that remove banks.
#include "Database/Engine/BankOperations.h"
#include "Database/Workers/Monitors.h"

using NmError::CmError;
using NmThread::CmScopedCriticalSectionLock;

namespace NmDatabase {
namespace {

// The configuration goes last. If the server is killed before that, what is left can be opened and deleted again.
void DeleteBankFolder(const NmFile::CmDirectory& bank) {
    std::map<std::string, std::uint64_t> files;
    std::set<std::string> folders;
    CmDatabaseStorage::IndexDirectory(bank, files, folders);
    for (const std::string& name : folders) CmDatabaseStorage::RemoveDirectoryWithRetry(bank + name);
    for (const auto& [name, size] : files)
        if (name != ConfigFileName) CmDatabaseStorage::DeleteFileIfExists(bank, name);
    CmDatabaseStorage::RemoveDirectoryWithRetry(bank);
}

}  // namespace

void CmBankOperations::RemoveBank(const CmDirectory& directory, SmBankFiles files) {
    if (files == SmBankFiles::Delete) mContext.banks.FindExistingBank(directory);
    WrapErrors<CmDatabaseError>(NM_LOCATION, "Error removing bank from database!", SmErrorKind::RemoveBank,
                                [&] { RemoveBankInternal(directory, SmBankState::Absent, files); });
    // Another disk may take its place, with recordings of its own.
    mContext.stickers.ForgetDeletedCameras(directory);
    mContext.stickerStore.SaveStickers();
}

void CmBankOperations::ReleaseBanks() {
    for (const std::string& path : mContext.banks.ListBankPaths())
        Attempt([&] { RemoveBankInternal(path, SmBankState::Absent, SmBankFiles::Keep); });
}

void CmBankOperations::RemoveBankInternal(const CmDirectory& directory, SmBankState next, SmBankFiles files) {
    ImStorageBank* bank = nullptr;
    if (files == SmBankFiles::Delete && !mContext.banks.FindExistingBank(directory).IsInPlace())
        NM_THROW(CmError, "Bank '" + directory.GetPath() + "' is unavailable!");
    {
        const CmScopedCriticalSectionLock lock(mContext.mainLock);
        if (files == SmBankFiles::Delete) {
            const ImStorageBank& victim = mContext.banks.FindExistingBank(directory);
            EnsureWritable(victim);
            do CheckNothingIsLocked(victim);
            while (!mContext.archiveMap.GiveUpArchivesOfBankUnlessLocked(&victim));
        }
        bank = mContext.banks.BeginRemoval(directory, next);
        mContext.events.GetProblems().ForgetBank(directory);
        if (bank == nullptr) return;
        if (mContext.stickerStore.HasStoredIn(*bank)) mContext.stickers.BeginRun();
        mContext.waitingTables.RemoveBank(directory);
    }
    try {
        RetireBank(*bank, next, files);
    } catch (...) {
        mContext.banks.EndRemoval(*bank);
        throw;
    }
    mContext.banks.EndRemoval(*bank);
}

// The archive map does not know the records that are still in live tables or wait for a repair.
void CmBankOperations::CheckNothingIsLocked(const ImStorageBank& bank) const {
    if (!mContext.stickers.AreStickersInitialized()) NM_THROW(CmDatabaseError, "Stickers has not been initialized");
    std::list<std::string> locked = mContext.archiveMap.GetLockedArchivesOfBank(&bank);
    for (const CmTablePtr& table : mContext.tables.GetTablesInDirectory(bank.GetDirectory(), SmArchives::Exclude))
        if (mContext.archiveMap.IsLocked(*table)) locked.push_back(table->GetName());
    for (const auto& [name, table] : mContext.waitingTables.GetTables(bank.GetDirectory(), SmTableWait::ForRepair))
        if (mContext.MayBeLocked(table.camera)) locked.push_back(name);
    if (locked.empty()) return;
    const std::size_t others = locked.size() - 1;
    NM_THROW(CmDatabaseError, "Stickers lock records in the bank '" + bank.GetPath() + "': table '" + locked.front() +
                                  "'" + (others == 0 ? "" : " and " + std::to_string(others) + " more") + "!");
}

void CmBankOperations::RetireBank(ImStorageBank& bank, SmBankState next, SmBankFiles files) {
    // Tables are only registered under the main lock, and only if their bank is in use. The bank manager no longer has
    // this bank, so no table can be added to the list.
    const CmTableList tables = mContext.tables.GetTablesInDirectory(bank.GetDirectory(), SmArchives::Include);
    // Take the archives out of the map first, so that readers no longer open them when the tables are deactivated.
    mContext.archiveMap.RemoveArchivesOfBank(&bank);
    for (const CmTablePtr& table : tables) mLifeCycle.RetireTable(*table);
    mRepair.WaitForBank(bank.GetDirectory());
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
    for (const CmTablePtr& table : mContext.tables.RemoveTablesOfBank(&bank))
        if (table->IsLiveTable())
            mContext.NoteFormerTable(table->GetName(), files == SmBankFiles::Keep ? table : nullptr);
    // Operations that have failed meanwhile may have left tables to the next disk check.
    mContext.waitingTables.RemoveBank(bank.GetDirectory());
    mContext.archiveMap.FlushArchiveChangeEvents();
    mContext.scheduleMonitor.TriggerCheck();

    const bool isMissing = next == SmBankState::Unavailable;
    bank.Close(isMissing || files == SmBankFiles::Delete ? SmWriteCacheFile::No : SmWriteCacheFile::Yes);
    if (files == SmBankFiles::Keep) return mContext.catalogue.Unregister(bank.GetName());
    mContext.catalogue.Remove(bank.GetName());
    DeleteBankFolder(bank.GetDirectory());
}

}  // namespace NmDatabase
