// The operations of CmBankOperations that add banks.
#include "Database/Engine/BankOperations.h"

#include <algorithm>
#include <utility>

#include "Database/Bank/BankFiles.h"
#include "Database/BankLoader/TableDatabaseScope.h"
#include "Database/Recovery/BankRecovery.h"
#include "Database/Recovery/PostponedRepairs.h"
#include "Database/Recovery/RepairNames.h"
#include "Database/Workers/Monitors.h"
#include "Database/Workers/RepairThread.h"
#include "Primitives/GUID/GUID.h"
#include "Primitives/Lock/GiveWay.h"
#include "Primitives/Process/Process.h"

using NmError::CmError;
using NmFile::CmDirectory;
using NmThread::CmScopedCriticalSectionLock;
using NmTimeStamp::CmTimeStamp;

namespace NmDatabase {
namespace {

std::string MakeGuid() {
    NmGUID::CmGUID guid;
    guid.GenerateNew();
    return guid.GetAsString();
}

// So many tables are registered before others get the main lock. That takes about a millisecond.
constexpr std::size_t TablesInPortion = 200;

// The id becomes the name of the bank's catalogue file.
void EnsureValidAlternateId(SmBankInfo& info) {
    if (info.alternateId.empty()) info.alternateId = MakeGuid();
    const auto isAllowed = [](char c) {
        return c == '-' || (c >= '0' && c <= '9') || (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z');
    };
    if (!std::all_of(info.alternateId.begin(), info.alternateId.end(), isAllowed))
        NM_THROW(CmError, "Invalid alternate id '" + info.alternateId + "'.");
}

// Returns when each of the named cameras was last recorded into the bank, whatever their clocks said. After a crash the
// latest records are in folders that wait for their repair.
CmNameMap<CmTimeStamp> FindRecordingTimes(const CmDirectory& bank, const CmNameSet& cameras,
                                          const std::vector<const CmTable*>& tables) {
    CmNameMap<CmTimeStamp> times;
    const auto note = [&](const std::string& camera, const auto& getTime) {
        if (cameras.contains(camera)) times[camera] = std::max(times[camera], getTime());
    };
    const auto noteFolder = [&](const std::string& camera, const CmDirectory& folder) {
        note(camera, [&] { return CmTable::FindStoreTime(folder).value_or(CmTimeStamp()); });
    };
    for (const std::string& camera : cameras) noteFolder(camera, bank + camera);
    for (const CmTable* const table : tables)
        if (!table->IsLiveTable()) note(table->GetArchiveSource(), [&] { return table->GetRecordingTime(); });
    for (const CmDirectory& folder : CmDatabaseStorage::ListDirectories(bank))
        if (IsRepairName(folder.GetName()) && CmDatabaseStorage::RepairFileExists(folder))
            Attempt([&] { noteFolder(CmDatabaseStorage::ReadRepairFile(folder), folder); });
    return times;
}

// The files of a copied bank are newer than the originals, but no recorder is set to the copy.
bool CanGiveWayTo(const CmTable& successor, const CmTable& live) {
    const bool hasRecords = live.GetTableBank()->GetDataDuration() != NmTimeStamp::CmTimeSpan();
    const bool isCopy = hasRecords && live.GetLastTimeStamp() == successor.GetLastTimeStamp();
    return live.IsLiveTable() && !live.IsPlayedOnly() && !live.HasWriteCursor() && !isCopy;
}

}  // namespace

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
}

bool CmBankOperations::IsConfiguredBank(const CmDirectory& directory) const {
    const CmScopedCriticalSectionLock lock(mContext.mainLock);
    return mConfiguredBanks.contains(directory);
}

// A client may have added the bank again with another id, which names the file with its password.
void CmBankOperations::KeepPasswordOfConfiguredBank(const SmBankInfo& info) {
    if (info.fromDocument || info.readOnly || info.password.empty() || !IsConfiguredBank(info.path)) return;
    const CmMasterPasswordFile file = GetMasterPasswordFile(info.path, info.alternateId);
    if (file.FindPassword(info.path) != info.password) file.Save({info.password});
}

void CmBankOperations::SetMasterPassword(const CmDirectory& directory, const std::string& password) {
    const CmScopedCriticalSectionLock bankWriteLock(mContext.bankWriteLocks.Get(directory));
    ImStorageBank& bank = mContext.banks.FindExistingBank(directory);
    if (!IsConfiguredBank(bank.GetDirectory()) || !bank.IsWritable()) return bank.ChangeMasterPassword(password);
    // The changed configuration will have this id.
    const CmMasterPasswordFile file = GetMasterPasswordFile(bank.GetPath(), bank.GetName());
    file.Save({password, bank.GetMasterPassword()});
    bank.ChangeMasterPassword(password);
    Attempt([&] { file.Save({password}); });
}

SmAddBankResult CmBankOperations::AddBank(SmRepairInfo& repairInfo, SmBankInfo info) {
    info.path = mContext.banks.LocateNewBank(info.path);
    if (info.fromDocument || IsConfiguredBank(info.path)) Attempt([&] { CompleteConfiguredBank(info); });
    EnsureValidAlternateId(info);
    SmAddBankResult result =
        WrapErrors<CmDatabaseError>(NM_LOCATION, "Error adding bank to database!", SmErrorKind::AddBank,
                                    [&] { return AddBankInternal(repairInfo, info); });
    if (result.source != SmLoadSource::Stopped) Attempt([&] { KeepPasswordOfConfiguredBank(info); });
    if (repairInfo.IsStopRequested()) return result;
    mContext.stickerStore.SaveStickers();
    mContext.CheckLimits(info.path);
    mContext.scheduleMonitor.TriggerCheck();
    mContext.repairThread.QueueDirectories(result.tablesToRepair);
    mContext.events.PostEvent(
        {SmEventId::TablesQueuedForRepair, SmSeverity::Info,
         "Bank '" + info.path + "' queued " + std::to_string(result.tablesToRepair.size()) + " tables for repair",
         info.path});
    result.repairsQueued = true;
    return result;
}

SmAddBankResult CmBankOperations::AddBankInternal(SmRepairInfo& repairInfo, const SmBankInfo& info) {
    CmBankManager::AddReservation reservation = mContext.banks.ReserveBankForAdd(info.path, info.alternateId);
    if (!reservation.IsReserved()) return {};
    std::unique_ptr<ImStorageBank> bank = PrepareBank(info);
    try {
        return LoadBank(repairInfo, info, std::move(bank), reservation);
    } catch (const CmError& error) {
        mContext.events.PostEvent(
            {SmEventId::RebuildingCacheFileFailed, SmSeverity::Warning,
             "Error rebuilding missing bank cache file for '" + info.path + "!\n" + error.GetDescription()});
        throw;
    }
}

std::unique_ptr<ImStorageBank> CmBankOperations::PrepareBank(const SmBankInfo& info) {
    bool mustExist = info.readOnly;
    {
        const CmScopedCriticalSectionLock lock(mContext.mainLock);
        if (mRetiringBanks.contains(info.path)) NM_THROW(CmError, "Bank '" + info.path + "' has already been added!");
        mustExist = mustExist || mOpenedBanks.contains(info.path);
    }
    const auto make = [&](SmBankAccess access) {
        return CmBankManager::CreateStorageBank(mContext.storages.CreateStorage(), info.path, info.alternateId,
                                                mContext.configuration.displayNames, access, mContext.events);
    };
    std::unique_ptr<ImStorageBank> bank = make(info.readOnly ? SmBankAccess::ReadOnly : SmBankAccess::ReadWrite);
    if (bank->HasBankContents()) {
        // What the disk holds can still be played.
        if (bank->IsWritable() && CmDatabaseStorage::IsOnReadOnlyDisk(info.path)) return make(SmBankAccess::ReadOnly);
    } else {
        if (mustExist)
            NM_THROW(CmDatabaseError,
                     "The directory '" + info.path + "' could not be verified as a valid storage directory.");
        bank->EnsureParentDirectory();
    }
    if (bank->IsWritable()) bank->CheckWritable();
    return bank;
}

SmAddBankResult CmBankOperations::LoadBank(SmRepairInfo& repairInfo, const SmBankInfo& info,
                                           std::unique_ptr<ImStorageBank> bank,
                                           CmBankManager::AddReservation& reservation) {
    if (mContext.tableDatabase)
        mContext.tableDatabase->SetSyncKeyFile(bank->GetName(), NmFile::CmFile(bank->GetPath(), SyncKeyFileName));
    TableDatabaseScope scope(mContext.catalogue);
    ITableDatabase& trusted = scope.Begin(*bank);
    LoadResult loaded = scope.OpenStorageBank(*bank, info.password, trusted, &repairInfo);
    const SmLoadSource source = loaded.source;
    if (source == SmLoadSource::Stopped) return {};

    // A bank that has just been created has no tables, so any rows that the catalogue has for it are out of date.
    const bool populate = scope.IsPopulateNeeded() || source == SmLoadSource::NewBank;
    if (populate && !scope.IsPopulateNeeded()) mContext.catalogue.Truncate(bank->GetName());
    VoidTableDatabase noCatalogue;
    std::optional<SmRecoveredBank> recovered =
        TableRecoveryActionHandler(*bank, populate ? noCatalogue : trusted, mContext, mContext.tables, mContext.events,
                                   repairInfo)
            .RecoverTables(std::move(loaded));
    if (!recovered) return {};

    UpdateCatalogue(*bank, *recovered, populate);
    if (source == SmLoadSource::Listing || source == SmLoadSource::Catalogue)
        mContext.events.PostEvent(
            bank->CreateEvent(SmEventId::RebuildingCacheFileSucceeded, SmSeverity::Info,
                              "Rebuilding missing bank cache file for '" + bank->GetPath() + "' succeeded!"));
    if (bank->IsWritable())
        Attempt([&] { ReadPostponedRepairs(bank->GetDirectory(), recovered->directoriesToRepair); });

    mContext.stickerStore.LoadStickers(*bank);
    const CmScopedCriticalSectionLock bankWriteLock(mContext.bankWriteLocks.Get(info.path));
    const CmScopedCriticalSectionLock newNamesLock(mContext.newNamesLock);
    TableReservationsScope archiveNames(mContext.reservations);
    ImStorageBank& added = *bank;
    const auto tryCommit = [&] {
        CmNameSet liveTables;
        for (const auto& [name, table] : recovered->tables)
            if (table->IsLiveTable()) liveTables.insert(name);
        const CmScopedCriticalSectionLock lock(mContext.mainLock);
        if (std::any_of(liveTables.begin(), liveTables.end(),
                        [&](const std::string& name) { return mContext.tables.HasTable(name); }))
            return false;
        bank->EnableCacheFile(SmWriteCacheFile::No);
        mLifeCycle.ApplyPostponedOfflineConfigurationOfBank(*bank);
        mContext.banks.CommitBankAdd(reservation, std::move(bank), info.value);
        scope.KeepRegistration();
        mOpenedBanks.insert(info.path);
        mBanksOnReadOnlyDisks.erase(info.path);
        if (!added.IsWritable() && !info.readOnly) mBanksOnReadOnlyDisks.emplace(info.path, info);
        if (info.fromDocument) mConfiguredBanks.insert(info.path);
        mContext.arrivingTables = std::move(liveTables);
        return true;
    };
    if (IsExpectedBank(info)) RetireOlderTables(*bank, *recovered);
    // A client may create a table with one of the names meanwhile, but not after the commit.
    do
        MakeTableNamesUnique(*bank, *recovered, IsExpectedBank(info) ? SmDuplicates::Archive : SmDuplicates::Refuse,
                             archiveNames);
    while (!tryCommit());
    RegisterTables(added, *recovered);
    PlayPostponedTables(added, recovered->postponed);
    if (!added.IsWritable() && !info.readOnly)
        mContext.events.PostEvent(
            added.CreateEvent(SmEventId::BankNotWritable, SmSeverity::Error,
                              "The disk of bank '" + info.path +
                                  "' is read-only! Its recordings can be played, but no camera can record to it until "
                                  "the disk can be written again."));
    if (source == SmLoadSource::NewBank)
        mContext.events.PostEvent(
            {SmEventId::BankLoadingProgress, SmSeverity::Warning,
             "Bank '" + info.path +
                 "' has been created, because its folder was missing or empty. If the bank is on a disk that has not been "
                 "mounted yet, recordings stay in the folder below the mount point until it is.",
             info.path, info.alternateId});
    return {source, false, std::move(recovered->directoriesToRepair)};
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

// Its cameras may have been recorded elsewhere while such a bank was away. Refusing it would keep the server from
// starting, or the bank from returning.
bool CmBankOperations::IsExpectedBank(const SmBankInfo& info) const {
    const CmScopedCriticalSectionLock lock(mContext.mainLock);
    return info.fromDocument || mOpenedBanks.contains(info.path);
}

void CmBankOperations::RetireOlderTables(const ImStorageBank& bank, const SmRecoveredBank& recovered) {
    if (!bank.IsWritable()) return;
    std::map<CmDirectory, CmNameSet> duplicates;  // By the other bank.
    std::vector<const CmTable*> tables;
    for (const auto& [name, table] : recovered.tables) {
        tables.push_back(table.get());
        const CmTablePtr other = table->IsLiveTable() ? mContext.tables.FindTable(name) : nullptr;
        if (other && CanGiveWayTo(*table, *other)) duplicates[CmDirectory(other->GetParentPath())].insert(name);
    }
    for (const auto& [directory, names] : duplicates) {
        const CmTableList others = mContext.tables.GetTablesInDirectory(directory, SmArchives::Include);
        std::vector<const CmTable*> otherTables;
        for (const CmTablePtr& table : others) otherTables.push_back(table.get());
        Attempt([&, &directory = directory, &names = names] {
            CmNameMap<CmTimeStamp> here = FindRecordingTimes(bank.GetDirectory(), names, tables);
            CmNameMap<CmTimeStamp> there = FindRecordingTimes(directory, names, otherTables);
            for (const std::string& name : names)
                if (here[name] > there[name]) Attempt([&] { RetireTable(name, bank); });
        });
    }
}

void CmBankOperations::RetireTable(const std::string& name, const ImStorageBank& successor) {
    const TableReservationsScope scope(mContext.reservations, name);
    const CmTablePtr table = mContext.tables.FindExistingTable(name);
    CmTableLifeCycle::CheckDeletable(*table);
    const std::string archive =
        mSplitter.SplitAndChange(name, SmContinuity::EndSequences, [&] { table->ReleaseAndDeactivate(); });
    mContext.tables.RemoveTable(name);
    mContext.events.PostEvent(successor.CreateEventWithDetails(
        name, {}, {}, SmEventId::BankLoadingProgress, SmSeverity::Warning,
        "The table '" + name + "' has recordings in the banks '" + table->GetParentPath() + "' and '" +
            successor.GetPath() + "'. The camera was last recorded into the second, which keeps the live table. " +
            (archive.empty() ? "" : "The live recordings in the first are now the archive '" + archive + "'.")));
    mLifeCycle.DeleteUnregisteredTable(*table);
}

void CmBankOperations::MakeTableNamesUnique(ImStorageBank& bank, SmRecoveredBank& recovered, SmDuplicates duplicates,
                                            TableReservationsScope& archiveNames) {
    CmNameSet renamed;
    for (auto next = recovered.tables.begin(); next != recovered.tables.end();) {
        const auto each = next++;
        const std::string name = each->first;
        const CmTablePtr other = mContext.tables.FindTable(name);
        if (!other) continue;
        CmTable& table = *each->second;
        const auto isEmpty = [&table] {
            const CmScopedTableOpen open(table);
            return table.IsEmptyOfRecords(SmEmptyTest::AskBank);
        };
        bool isDispensable = false;
        const auto examine = [&] { isDispensable = table.IsLiveTable() && isEmpty(); };
        if (duplicates == SmDuplicates::Archive) {
            Attempt(examine);
        } else {
            examine();
            if (!isDispensable)
                NM_THROW(CmTableError, "The table '" + name + "' already exist!", CmTableError::AlreadyExists);
        }

        if (!isDispensable) {
            const std::string archiveName = RenameDuplicate(bank, table, *other, archiveNames);
            if (!archiveName.empty())
                renamed.insert(archiveName);
            else if (bank.IsWritable())
                recovered.postponed.insert(name);
        } else if (bank.IsWritable()) {
            mLifeCycle.UpdateTableDatabaseState(table, RecoveryAction::Delete);
            bank.RemoveTableBank(name);
            mContext.catalogue.RemoveFromTableDatabase(bank.GetName(), name);
            mContext.events.PostEvent(
                bank.CreateEventWithDetails(name, {}, {}, SmEventId::DuplicateLiveTableDeleted, SmSeverity::Warning,
                                            "Deleting empty, duplicate live table '" + name + "'."));
        } else {
            bank.DetachTableBank(name);
        }
        recovered.tables.erase(each);
    }
    if (!renamed.empty()) LoadRenamedTables(bank, recovered, renamed);
}

// Makes the table an archive of the one that has its name, and returns the archive's name. If that fails, the table
// stays in its folder but leaves the bank, and the result is empty.
std::string CmBankOperations::RenameDuplicate(ImStorageBank& bank, CmTable& table, const CmTable& other,
                                              TableReservationsScope& archiveNames) {
    const std::string name = table.GetName();
    const CmDirectory folder = bank.GetDirectory() + name;
    const auto post = [&](SmSeverity severity, const std::string& outcome) {
        mContext.events.PostEvent(bank.CreateEventWithDetails(name, {}, {}, SmEventId::BankLoadingProgress, severity,
                                                              "The table '" + name + "' has recordings in the banks '" +
                                                                  other.GetParentPath() + "' and '" + bank.GetPath() +
                                                                  "'. " + outcome));
    };
    try {
        if (!bank.IsWritable()) NM_THROW(CmError, "The bank '" + bank.GetPath() + "' is read-only.");
        if (table.IsLiveTable() && !other.IsLiveTable()) NM_THROW(CmError, "The other table is an archive.");
        const std::string source = table.IsLiveTable() ? name : table.GetArchiveSource();
        const std::string archiveName =
            FindFreeName(CmTableManager::MakeLocalTableName(source), {}, [&](const std::string& candidate) {
                return mContext.tables.HasTable(candidate) ||
                       (bank.GetDirectory() + candidate).GetState() != NmFile::SmDirectoryState::Missing ||
                       !archiveNames.TryReserveTable(candidate);
            });
        bank.BeginChange();
        // If the folder does not get its new name, the table names itself, which the next opening corrects.
        table.SetRecordingTime(table.GetRecordingTime());
        table.SetArchiveSource(source);
        bank.DetachTableBank(name);
        MoveDirectoryWithRetry(folder, bank.GetDirectory() + archiveName);
        Attempt([&] { mContext.catalogue.RemoveFromTableDatabase(bank.GetName(), name); });
        post(SmSeverity::Warning, "Those in '" + bank.GetPath() + "' are now the archive '" + archiveName + "' of '" +
                                      source + "', and are played with the others.");
        return archiveName;
    } catch (const CmError& error) {
        Attempt([&] { bank.DetachTableBank(name); });
        const CmScopedCriticalSectionLock lock(mContext.mainLock);
        // The disk checks repeat the attempt.
        if (!mContext.postponedTables.contains(name))
            post(SmSeverity::Error, "Those in '" + folder.GetPath() +
                                        "' cannot be played, but their files are kept!\n\n" + error.GetDescription());
        return {};
    }
}

void CmBankOperations::LoadRenamedTables(ImStorageBank& bank, SmRecoveredBank& recovered, const CmNameSet& names) {
    std::optional<SmRecoveredBank> loaded;
    const bool listed = Attempt([&] {
        loaded = TableRecoveryActionHandler(bank, *mContext.catalogue.GetTableDatabase(), mContext, mContext.tables,
                                            mContext.events, mContext.repairInfo)
                     .RecoverPostponed(names);
    });
    if (!listed) recovered.postponed.insert(names.begin(), names.end());
    if (!loaded) return;
    recovered.tables.merge(loaded->tables);
    recovered.directoriesToRepair.splice(recovered.directoriesToRepair.end(), loaded->directoriesToRepair);
    recovered.postponed.merge(loaded->postponed);
}

// A bank can have a hundred thousand archives, and all cameras need the main lock, so others get it in between. The
// live tables come last, all at once, so that nobody plays a camera's recordings while some of them are missing.
void CmBankOperations::RegisterTables(const ImStorageBank& bank, SmRecoveredBank& recovered) {
    CmNewTables archives;
    for (auto next = recovered.tables.begin(); next != recovered.tables.end();) {
        const auto each = next++;
        if (!each->second->IsLiveTable()) archives.insert(recovered.tables.extract(each));
        if (archives.size() < TablesInPortion && next != recovered.tables.end()) continue;
        NmThread::GiveWay();
        const CmScopedCriticalSectionLock lock(mContext.mainLock);
        if (mContext.banks.FindBankByDirectory(bank.GetDirectory()) != &bank) break;  // It has been removed again.
        AddTables(std::exchange(archives, {}));
    }
    const CmScopedCriticalSectionLock lock(mContext.mainLock);
    mContext.arrivingTables.clear();
    if (mContext.banks.FindBankByDirectory(bank.GetDirectory()) != &bank) return;
    AddTables(std::move(recovered.tables));
    PostponeTables(bank, recovered.postponed);
    mContext.banks.CompleteBankAdd(bank);
}

void CmBankOperations::AddTables(CmNewTables&& tables) {
    CmTableList added, archives;
    for (auto& [name, table] : tables) {
        const CmTablePtr& shared = added.emplace_back(mContext.tables.AddTable(name, std::move(table)));
        if (!shared->IsLiveTable()) archives.push_back(shared);
    }
    mContext.archiveMap.AddArchiveTablesFromColumnBanks(archives);
    // The bank has been added by now. If a row cannot be written, that must not be reported as a failure to add it.
    for (const CmTablePtr& table : added)
        if (mLifeCycle.ApplyPostponedOfflineConfigurationOfTable(*table))
            Attempt([&] { mContext.catalogue.UpdateTableDatabaseData(*table); });
}

// --- Tables that wait for their disk ---

void CmBankOperations::PostponeTables(const ImStorageBank& bank, const CmNameSet& names) {
    std::erase_if(mContext.postponedTables, [&](const auto& each) { return bank.IsAtDirectory(each.second); });
    for (const std::string& name : names) mContext.postponedTables.emplace(name, bank.GetDirectory());
}

void CmBankOperations::PlayPostponedTables(ImStorageBank& bank, const CmNameSet& names) {
    for (const std::string& name : names) {
        // A folder that has been moved aside belongs to the repair thread.
        if (IsRepairName(name) || mContext.tables.HasTable(name)) continue;
        Attempt([&] {
            std::unique_ptr<CmTable> table = mContext.CreateTable(bank.OpenTableBankForReading(name));
            if (!table->IsLiveTable()) return;  // Retention would take it for an archive that it can delete.
            table->PlayOnly();
            SmRepairInfo unwatched;
            table->RefreshColumnBanks(unwatched);
            const CmScopedCriticalSectionLock lock(mContext.mainLock);
            if (mContext.banks.FindBankByDirectory(bank.GetDirectory()) == &bank &&
                mContext.postponedTables.contains(name))
                mContext.tables.AddTable(name, std::move(table));
        });
    }
}

void CmBankOperations::StopPlaying(const CmNewTables& recovered) {
    for (const auto& [name, table] : recovered) {
        CmTablePtr played;
        {
            const CmScopedCriticalSectionLock lock(mContext.mainLock);
            const CmTablePtr found = mContext.tables.FindTable(name);
            if (found && found->IsPlayedOnly()) played = mContext.tables.RemoveTable(name);
        }
        if (played) played->ReleaseAndDeactivate();
    }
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

void CmBankOperations::OnDiskCheck(const SmBankDiskSpace& space) {
    // An empty table takes up about this much, so less room is not worth an attempt.
    constexpr std::uint64_t sizeOfTable = 64 << 10;
    if (!space.bank->IsInPlace()) return CheckBankAvailability();
    if (!space.bank->IsWritable()) return ReopenIfWritable(*space.bank);
    if (space.availableSpace >= sizeOfTable) Attempt([&] { RecoverPostponedTables(*space.bank); });
}

void CmBankOperations::ReopenIfWritable(const ImStorageBank& bank) {
    SmBankInfo info;
    {
        const CmScopedCriticalSectionLock lock(mContext.mainLock);
        const auto waiting = mBanksOnReadOnlyDisks.find(bank.GetDirectory());
        if (waiting == mBanksOnReadOnlyDisks.end()) return;
        info = waiting->second;
    }
    if (CmDatabaseStorage::IsOnReadOnlyDisk(info.path)) return;
    RemoveBankInternal(info.path, SmReason::Unavailable);
    mContext.banks.AddUnavailableBank(info);
    OpenMonitoredBank(mContext.repairInfo, info);
}

void CmBankOperations::RecoverPostponedTables(ImStorageBank& bank) {
    CmNameSet names;
    {
        const CmScopedCriticalSectionLock lock(mContext.mainLock);
        for (const auto& [name, directory] : mContext.postponedTables)
            if (bank.IsAtDirectory(directory)) names.insert(name);
    }
    if (names.empty()) return;
    TableReservationsScope scope(mContext.reservations);
    for (const std::string& name : names)
        if (!scope.TryReserveTable(name)) return;
    const CmScopedCriticalSectionLock bankWriteLock(mContext.bankWriteLocks.Get(bank.GetDirectory()));
    if (mContext.banks.FindBankByDirectory(bank.GetDirectory()) != &bank) return;
    bank.BeginChange();
    std::optional<SmRecoveredBank> recovered =
        TableRecoveryActionHandler(bank, *mContext.catalogue.GetTableDatabase(), mContext, mContext.tables,
                                   mContext.events, mContext.repairInfo)
            .RecoverPostponed(names);
    if (!recovered) return;
    StopPlaying(recovered->tables);
    const CmScopedCriticalSectionLock newNamesLock(mContext.newNamesLock);
    MakeTableNamesUnique(bank, *recovered, SmDuplicates::Archive, scope);
    {
        const CmScopedCriticalSectionLock lock(mContext.mainLock);
        for (const auto& each : recovered->tables)
            mContext.events.PostEvent(bank.CreateEventWithDetails(
                each.first, {}, {}, SmEventId::BankLoadingProgress, SmSeverity::Info,
                "Table '" + each.first + "' of bank '" + bank.GetPath() + "' can be used again."));
        AddTables(std::move(recovered->tables));
        PostponeTables(bank, recovered->postponed);
    }
    PlayPostponedTables(bank, recovered->postponed);
    mContext.repairThread.QueueDirectories(recovered->directoriesToRepair);
}

}  // namespace NmDatabase
