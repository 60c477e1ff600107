// The operations of CmBankOperations that add a bank.
#include "Database/Engine/BankOperations.h"

#include <algorithm>
#include <list>
#include <set>
#include <utility>

#include "Database/Bank/BankConfigurationHelper.h"
#include "Database/Bank/BankFiles.h"
#include "Database/Bank/ConfigurationSerializer.h"
#include "Database/Workers/Monitors.h"
#include "Primitives/Common/Strings.h"
#include "Primitives/GUID/GUID.h"
#include "Primitives/Lock/GiveWay.h"

using NmError::CmError;
using NmThread::CmScopedCriticalSectionLock;
using NmTimeStamp::CmTimeStamp;

namespace NmDatabase {
namespace {

// RegisterTables releases the main lock after so many archives, about every millisecond, so that others can take it.
constexpr std::size_t TablesInPortion = 200;
constexpr std::chrono::seconds PatienceWithOthers(10);

std::string MakeGuid() {
    NmGUID::CmGUID guid;
    guid.GenerateNew();
    return guid.GetAsString();
}

// The id becomes the name of the bank's catalogue file.
void EnsureValidAlternateId(SmBankInfo& info) {
    if (info.alternateId.empty()) info.alternateId = MakeGuid();
    const auto isAllowed = [](char c) {
        return c == '-' || (c >= '0' && c <= '9') || (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z');
    };
    if (!std::all_of(info.alternateId.begin(), info.alternateId.end(), isAllowed))
        NM_THROW(CmError, "Invalid alternate id '" + info.alternateId + "'.");
}

}  // namespace

// --- Passwords and ids of the banks of the server's document ---

CmMasterPasswordFile CmBankOperations::GetMasterPasswordFile(const std::string& bankPath,
                                                             const std::string& bankId) const {
    return {mContext.configuration.tableDatabase.path, bankPath, bankId};
}

void CmBankOperations::CompleteConfiguredBank(SmBankInfo& info) {
    const std::string id = ReadIdOfBank(info.path);
    if (id.empty()) return;
    // A copy of a bank has the same id.
    if (info.alternateId.empty() && !mContext.banks.IsAlternateIdInUse(id)) info.alternateId = id;
    if (info.fromDocument) info.password = GetMasterPasswordFile(info.path, id).FindPassword(info.path);
    info.value = SmBankValue::KeepTrying;
}

// The file may be lost, or be protected with another passphrase, and a client may have added the bank with another id,
// which names the file.
void CmBankOperations::KeepPasswordOfConfiguredBank(const SmBankInfo& info) {
    if (info.readOnly || info.password.empty() || !mContext.banks.IsInDocument(info.path)) return;
    try {
        const CmMasterPasswordFile file = GetMasterPasswordFile(info.path, info.alternateId);
        if (!file.Holds(info.password)) file.Save({info.password});
    } catch (const CmError& error) {
        mContext.PostBankEvent(info.path, SmEventId::BankLoadingProgress, SmSeverity::Warning,
                               "The master password of the bank '" + info.path +
                                   "' cannot be stored, so the next start will not know it!\n\n" +
                                   error.GetDescription());
    }
}

void CmBankOperations::SetMasterPassword(const CmDirectory& directory, const std::string& password) {
    const CmScopedCriticalSectionLock bankWriteLock(mContext.bankWriteLocks.Get(directory));
    ImStorageBank& bank = mContext.banks.FindExistingBank(directory);
    EnsureWritable(bank);
    if (!mContext.banks.IsInDocument(directory)) return bank.ChangeMasterPassword(password);
    // The changed configuration will have this id.
    const CmMasterPasswordFile file = GetMasterPasswordFile(bank.GetPath(), bank.GetName());
    file.Save({password, bank.GetMasterPassword()});
    bank.ChangeMasterPassword(password);
    Attempt([&] { file.Save({password}); });
}

// --- Adding a bank ---

bool CmBankOperations::AddBank(const SmRepairInfo& whole, SmBankInfo info) {
    info.path = mContext.banks.LocateNewBank(info.path);
    if (info.fromDocument || mContext.banks.IsInDocument(info.path)) Attempt([&] { CompleteConfiguredBank(info); });
    EnsureValidAlternateId(info);
    const bool isAdded =
        WrapErrors<CmDatabaseError>(NM_LOCATION, "Error adding bank to database!", SmErrorKind::AddBank,
                                    [&] { return AddBankInternal(whole, info); });
    if (!isAdded) return false;
    KeepPasswordOfConfiguredBank(info);
    mContext.stickerStore.SaveStickers();
    mContext.CheckLimits(info.path);
    mContext.scheduleMonitor.TriggerCheck();
    mRepair.RepairBank(info.path);
    return true;
}

void CmBankOperations::AddBankNow(SmBankInfo info) {
    info.path = mContext.banks.LocateNewBank(info.path);
    bool isAdded = AddBank(mContext.repairInfo, info);
    if (!isAdded && !info.password.empty()) {
        mOpenings.WaitFor(info.path);
        isAdded = !mContext.banks.HasBank(info.path) && AddBank(mContext.repairInfo, info);
    }
    if (isAdded && mContext.events.GetProblems().Has(SmEventId::BankUnavailable, info.path))
        PostBankAvailableAgain(info);
}

bool CmBankOperations::AddBankInternal(const SmRepairInfo& whole, const SmBankInfo& info) {
    std::optional<CmBankManager::CmOpening> opening = mContext.banks.BeginOpening(info, whole);
    if (!opening) return false;
    std::unique_ptr<ImStorageBank> opened = PrepareBank(info);
    ImStorageBank& bank = *opened;
    TableDatabaseScope catalogue(mContext.catalogue);
    const std::string previousSyncKey = bank.ReadStorageSyncKey();
    if (!bank.IsWritable() && info.isFollowed) NoteListing(bank);
    std::optional<SmRecoveredBank> tables = LoadTables(bank, info, catalogue, opening->GetRepairInfo());
    if (!tables) return false;
    // The cameras of an expected bank may have been recorded elsewhere while it was away.
    const bool isExpected =
        info.fromDocument || mContext.banks.IsInDocument(info.path) || mContext.banks.WasInUse(info.path);
    if (!isExpected) CheckNamesAreFree(*tables);
    bank.EnableCacheFile(SmWriteCacheFile::No);
    mContext.stickerStore.LoadStickers(bank, previousSyncKey);
    {
        const CmScopedCriticalSectionLock bankWriteLock(mContext.bankWriteLocks.Get(info.path));
        AnnounceTables(bank, *tables);
        try {
            mContext.banks.PutIntoUse(*opening, std::move(opened));
        } catch (const CmError&) {
            mContext.waitingTables.RemoveBank(info.path);
            throw;
        }
        catalogue.KeepRegistration();
        mLifeCycle.ApplyPostponedOfflineConfigurationOfBank(bank);
        RegisterTables(bank, *tables);
    }
    try {
        RecoverTables(bank);
    } catch (const CmError& error) {
        // The bank is in use by now, and the next disk check tries again.
        mContext.PostBankEvent(
            bank.GetDirectory(), SmEventId::BankLoadingProgress, SmSeverity::Warning,
            "Some tables of the bank '" + bank.GetPath() + "' cannot be used yet!\n\n" + error.GetDescription());
    }
    // Some of its live tables may have replaced those of other banks, which become archives.
    mRecoveries.Wait(PatienceWithOthers);
    if (bank.IsWritable()) DeleteCamerasOf(bank);
    if (mContext.banks.IsToBeWritable(bank))
        mContext.events.PostEvent(
            bank.CreateEvent(SmEventId::BankNotWritable, SmSeverity::Error,
                             "The disk of bank '" + info.path +
                                 "' is read-only! Its recordings can be played, but no camera can record to it until "
                                 "the disk can be written again."));
    return true;
}

// Clients have deleted these cameras while the bank was away, or handed them to others. Each table follows the changes
// that came after it was recorded. The next disk check repeats what fails.
void CmBankOperations::DeleteCamerasOf(const ImStorageBank& bank) {
    const CmDirectory& directory = bank.GetDirectory();
    const std::vector<SmDeletedCamera> changes = mContext.stickers.GetDeletedCameras(directory);
    if (changes.empty() || !mContext.stickers.AreStickersInitialized()) return;
    // Only the repair tells when a folder was recorded.
    CmNameSet camerasInRepair;
    for (const auto& each : mContext.waitingTables.GetTables(directory, SmTableWait::ForRepair))
        camerasInRepair.insert(each.second.camera);
    bool isDone = mContext.waitingTables.GetTables(directory, SmTableWait::ForDiskCheck).empty() &&
                  std::ranges::none_of(
                      changes, [&](const SmDeletedCamera& change) { return camerasInRepair.contains(change.camera); });
    CmTableList tables = mContext.tables.GetTablesInDirectory(directory, SmArchives::Include);
    // A live table can only be deleted after its archives.
    tables.sort([](const auto& a, const auto& b) { return a->IsLiveTable() < b->IsLiveTable(); });
    for (const CmTablePtr& table : tables) isDone &= Attempt([&] { FollowCamera(*table, changes); });
    // A recorder that was opened meanwhile has split its table, and the old records follow at the next disk check.
    const std::set<CmTablePtr> seen(tables.begin(), tables.end());
    isDone &= std::ranges::all_of(mContext.tables.GetTablesInDirectory(directory, SmArchives::Include),
                                  [&](const CmTablePtr& table) { return seen.contains(table); });
    if (isDone) mContext.stickers.ForgetDeletedCameras(changes);
}

void CmBankOperations::FollowCamerasOf(const std::string& name) {
    if (std::ranges::none_of(mContext.banks.ListBankPaths(),
                             [&](const auto& bank) { return mContext.FollowsLater(bank); }))
        return;
    // The disk checks hand over the same tables.
    mRecoveries.Wait(PatienceWithOthers);
    std::list<std::string> tables = mContext.archiveMap.GetArchivesOfTable(name);
    tables.splice(tables.end(), mContext.archiveMap.GetBufferedArchives(name));
    tables.push_back(name);
    // What is read-only cannot follow, and is refused only if the request would change it.
    for (const std::string& each : tables)
        if (const CmTablePtr table = mContext.tables.FindTable(each); table && table->GetStorageBank()->IsWritable())
            FollowCamera(*table, mContext.stickers.GetDeletedCameras(table->GetParentPath()));
}

void CmBankOperations::FollowCamera(const CmTable& table, const std::vector<SmDeletedCamera>& changes) {
    const std::optional<SmNewOwner> owner = FindNewOwner(table, changes);
    if (!owner) return;
    if (!mContext.stickers.AreStickersInitialized()) NM_THROW(CmError, "Stickers has not been initialized");
    std::string name = table.GetName();
    // Also before it is deleted, because a sticker of the other camera may lock it.
    if (owner->since) name = mChanges.FollowCamera(table, owner->camera, *owner->since);
    if (name.empty() || !owner->isDeleted) return;
    TableReservationsScope scope(mContext.reservations);
    mContext.WaitAndReserve(scope, name);
    // A recorder was faster, and has split the table, or a bank that has returned at the same time has replaced it. The
    // next disk check finds the old records in an archive.
    if (table.HasWriteCursor() || (name == table.GetName() && mContext.tables.FindTable(name).get() != &table))
        NM_THROW(CmError, "The name '" + name + "' belongs to another table.");
    if (mContext.archiveMap.TableHasArchives(name)) {
        // Another camera may have got the name. Its archives need a live table, so only the records are deleted.
        name = mChanges.SplitToFreeName(name);
        if (name.empty()) return;
        mContext.WaitAndReserve(scope, name);
    }
    (void)mLifeCycle.DeleteTableUnlessLocked(name);
}

std::unique_ptr<ImStorageBank> CmBankOperations::PrepareBank(const SmBankInfo& info) {
    const auto make = [&](SmBankAccess access) {
        return std::make_unique<CmStorageBank>(mContext.storages.CreateStorage(), info.path, info.alternateId,
                                               mContext.configuration.displayNames, access, mContext.events);
    };
    std::unique_ptr<ImStorageBank> bank = make(info.readOnly ? SmBankAccess::ReadOnly : SmBankAccess::ReadWrite);
    if (bank->HasBankContents()) {
        mContext.banks.NoteFiles(info.path);
        // What the disk holds can still be played.
        if (bank->IsWritable() && CmDatabaseStorage::IsOnReadOnlyDisk(info.path)) return make(SmBankAccess::ReadOnly);
    } else {
        const bool isMissing = mContext.banks.HadFiles(info.path);
        if (info.readOnly || isMissing)
            NM_THROW(CmDatabaseError, "The directory '" + info.path +
                                          "' could not be verified as a valid storage directory." +
                                          (isMissing ? " " + DescribeMissingDisk(info.path) : ""));
        bank->EnsureParentDirectory();
    }
    if (bank->IsWritable()) bank->CheckWritable();
    return bank;
}

std::optional<SmRecoveredBank> CmBankOperations::LoadTables(ImStorageBank& bank, const SmBankInfo& info,
                                                            TableDatabaseScope& catalogue, SmRepairInfo& repairInfo) {
    if (mContext.tableDatabase)
        mContext.tableDatabase->SetSyncKeyFile(bank.GetName(), NmFile::CmFile(bank.GetPath(), SyncKeyFileName));
    ITableDatabase& trusted = catalogue.Begin(bank);
    LoadResult loaded = catalogue.OpenStorageBank(bank, info.password, trusted, &repairInfo);
    const SmLoadSource source = loaded.source;
    if (source == SmLoadSource::Stopped) return std::nullopt;

    // A bank that has just been created has no tables, so any rows that the catalogue has for it are out of date.
    const bool populate = catalogue.IsPopulateNeeded() || source == SmLoadSource::NewBank;
    if (populate && !catalogue.IsPopulateNeeded()) mContext.catalogue.Truncate(bank.GetName());
    VoidTableDatabase noCatalogue;
    std::optional<SmRecoveredBank> recovered =
        TableRecoveryActionHandler(bank, populate ? noCatalogue : trusted, mContext, mContext.tables, mContext.events,
                                   repairInfo)
            .RecoverTables(std::move(loaded));
    if (!recovered) return std::nullopt;

    UpdateCatalogue(bank, *recovered, populate);
    if (source == SmLoadSource::Listing || source == SmLoadSource::Catalogue)
        mContext.events.PostEvent(
            bank.CreateEvent(SmEventId::RebuildingCacheFileSucceeded, SmSeverity::Info,
                             "Rebuilding missing bank cache file for '" + bank.GetPath() + "' succeeded!"));
    if (source == SmLoadSource::NewBank)
        mContext.events.PostEvent(bank.CreateEvent(
            SmEventId::BankLoadingProgress, SmSeverity::Warning,
            "Bank '" + info.path +
                "' has been created, because its folder was missing or empty. If the bank is on a disk that has not been "
                "mounted yet, recordings stay in the folder below the mount point until it is."));
    return recovered;
}

void CmBankOperations::UpdateCatalogue(ImStorageBank& bank, const SmRecoveredBank& recovered, bool populate) {
    if (populate && mContext.catalogue.IsConfigured()) {
        std::map<std::string, const ImCatalogueTable*> tables;
        for (const auto& [name, table] : recovered.tables) tables.emplace(name, table.get());
        mContext.catalogue.PopulateTableDatabase(bank.GetName(), tables, recovered.directoriesToRepair);
    }
    if (!bank.IsWritable()) return;
    // The bank and its catalogue store the same key, which changes at every opening. A catalogue that was not in use
    // at the last opening has an older key, and is recognized as out of date.
    const std::string key = MakeGuid();
    if (!Attempt([&] { bank.WriteStorageSyncKey(key); })) {
        // The disk may be full, and only an open bank can make room. Without a key, the next opening trusts no
        // catalogue.
        CmDatabaseStorage::DeleteFileIfExists(bank.GetDirectory(), SyncKeyFileName);
        bank.GetDirectory().Sync();
    }
    mContext.catalogue.SetSyncKey(bank.GetName(), key);
}

void CmBankOperations::CheckNamesAreFree(const SmRecoveredBank& recovered) const {
    for (const auto& [name, table] : recovered.tables) {
        if (!mContext.tables.HasTable(name)) continue;
        const CmScopedTableOpen open(*table);
        if (!table->IsLiveTable() || !table->IsEmptyOfRecords(SmEmptyTest::AskBank))
            NM_THROW(CmTableError, "The table '" + name + "' already exist!", CmTableError::AlreadyExists);
    }
}

// From now on, nobody else creates tables with the names of the bank's live tables.
void CmBankOperations::AnnounceTables(const ImStorageBank& bank, const SmRecoveredBank& recovered) {
    for (const auto& [name, table] : recovered.tables)
        if (table->IsLiveTable()) mContext.waitingTables.Add(bank.GetDirectory(), name, {.wait = SmTableWait::ForBank});
    QueueTables(bank, recovered);
    mContext.events.PostEvent(bank.CreateEvent(SmEventId::TablesQueuedForRepair, SmSeverity::Info,
                                               "Bank '" + bank.GetPath() + "' queued " +
                                                   std::to_string(recovered.directoriesToRepair.size()) +
                                                   " tables for repair"));
}

void CmBankOperations::QueueTables(const ImStorageBank& bank, const SmRecoveredBank& recovered) {
    for (const std::string& name : recovered.postponed) {
        SmWaitingTable table{.wait = bank.IsWritable() ? SmTableWait::ForDiskCheck : SmTableWait::Unreadable};
        Attempt([&] {
            const NmFile::CmFile file = BankConfigurationHelper::FindConfigFile(bank.GetDirectory() + name);
            table.camera = ConfigurationSerializer::ReadTableConfigFile(file, nullptr).configuration.archiveSource;
        });
        mContext.waitingTables.Add(bank.GetDirectory(), name, std::move(table));
    }
    for (const CmDirectory& folder : recovered.directoriesToRepair) {
        SmWaitingTable table{.wait = SmTableWait::ForRepair};
        Attempt([&] { table.camera = CmDatabaseStorage::ReadRepairFile(folder); });
        mContext.waitingTables.Add(bank.GetDirectory(), folder.GetName(), std::move(table));
    }
}

// A bank can have a hundred thousand archives, and all cameras need the main lock, so others get it in between. The
// live tables come last, all at once, so that nobody plays a camera's recordings while some of them are missing.
void CmBankOperations::RegisterTables(ImStorageBank& bank, SmRecoveredBank& recovered) {
    CmNewTables archives;
    for (auto next = recovered.tables.begin(); next != recovered.tables.end();) {
        const auto each = next++;
        if (!each->second->IsLiveTable()) archives.insert(recovered.tables.extract(each));
        if (archives.size() < TablesInPortion && next != recovered.tables.end()) continue;
        NmThread::GiveWay();
        AddTables(bank, std::exchange(archives, {}));
    }
    AddTables(bank, std::move(recovered.tables));
    mContext.banks.CompleteArrival(bank);
}

CmTableList CmBankOperations::AddTables(ImStorageBank& bank, CmNewTables&& tables) {
    CmTableList added, archives;
    {
        const CmScopedCriticalSectionLock lock(mContext.mainLock);
        if (mContext.banks.FindBankByDirectory(bank.GetDirectory()) != &bank) return {};  // It has been removed again.
        for (auto& [name, table] : tables) {
            mContext.waitingTables.Remove(bank.GetDirectory(), name);
            if (mContext.tables.HasTable(name)) {
                // Another bank has a table of this name, so RecoverTables decides what becomes of the two.
                mContext.waitingTables.Add(bank.GetDirectory(), name, {.wait = SmTableWait::ForDiskCheck});
                continue;
            }
            const CmTablePtr& shared = added.emplace_back(mContext.tables.AddTable(name, std::move(table)));
            if (shared->IsLiveTable())
                mContext.archiveMap.NotePlace(*shared);
            else
                archives.push_back(shared);
        }
        mContext.archiveMap.AddArchiveTablesFromColumnBanks(archives);
    }
    // The bank has been added by now. If a row cannot be written, that must not be reported as a failure to add it.
    for (const CmTablePtr& table : added)
        if (mLifeCycle.ApplyPostponedOfflineConfigurationOfTable(*table))
            Attempt([&] { mLifeCycle.UpdateTableDatabaseData(*table); });
    return added;
}

}  // namespace NmDatabase
