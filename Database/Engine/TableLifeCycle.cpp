/*
 * Opens, deletes, replaces and configures tables through the shared engine context and keeps their
 * catalogue rows in step. DeleteTables plans the work, reserves one name at a time and ends in
 * DeleteTable, which unregisters the table before DeleteUnregisteredTable removes its folder.
 * ReplaceTable and ReloadTable both swap the registered object through ExchangeTable, under the
 * main lock. Settings for tables that are missing or cannot be written are parked in the offline
 * configurations, and ApplyPostponedOfflineConfigurationOfTable picks them up later. Where a
 * folder is changed or deleted, the order of row, registry, archive map and folder decides what a
 * failure leaves behind.
 */
#include "Database/Engine/TableLifeCycle.h"

#include <cstdlib>

#include "Database/Documents/DatabaseDocument.h"
#include "Database/Errors/FatalError.h"
#include "Primitives/Common/Strings.h"

using NmError::CmError;
using NmThread::CmScopedCriticalSectionLock;

namespace NmDatabase {
namespace {

[[noreturn]] void ThrowWouldOrphan(const std::string& name) {
    NM_THROW(CmDatabaseError, "The Delete operation would orphan the live table " + name);
}

[[noreturn]] void ThrowLocked(const std::string& name) {
    NM_THROW(CmDatabaseError, "A sticker locks records of the table '" + name + "'!");
}

}  // namespace

// Walks the changes once, in list order, and follows the chain of names. With a table of camera A
// recorded at place 5 and the changes A to B at 7 and B to C at 9, the owner is C since 9. If the
// second change leads from B back to A instead, the table has nothing to follow.
std::optional<SmNewOwner> FindNewOwner(const CmTable& table, const std::vector<SmDeletedCamera>& changes) {
    // A recorder that waits for an event has stored nothing yet, so its table still has its old arrival.
    if (table.HasWriteCursor()) return std::nullopt;
    // An archive belongs to the camera in its archive source. A table without a source is its own
    // camera.
    const std::string source = table.GetArchiveSource(), camera = source.empty() ? table.GetName() : source;
    SmNewOwner owner{camera};
    for (const SmDeletedCamera& change : changes) {
        // A change concerns the table if it names the current owner, is not older than the
        // recording and lies above the followed place. With a followed place of 900, a change at
        // 900 is skipped and one at 901 counts. A value without digits parses as 0 and so holds
        // back no change with a place above 0.
        if (!NmCommon::EqualsNoCase(change.camera, owner.camera) || table.GetRecordingPlace() > change.place ||
            std::strtoull(table.GetMetaDataValue(FollowedChangeKey).c_str(), nullptr, 10) >= change.place.GetTicks())
            continue;
        owner.isDeleted = change.successor.empty();
        // The chain ends at a deletion, so the owner remains the deleted camera, and later changes
        // under the same name are not looked at.
        if (owner.isDeleted) break;
        owner.camera = change.successor;
        owner.since = change.place;
    }
    // Its camera may have got its name back.
    if (NmCommon::EqualsNoCase(owner.camera, camera)) owner.since.reset();
    // A deletion counts even without a hand-over: for A to B, B to A and then A deleted, `since`
    // is empty but the owner is still returned.
    return owner.since || owner.isDeleted ? std::optional(owner) : std::nullopt;
}

// Looks at the changes noted for the table's own bank. A table with a write cursor passes, because
// FindNewOwner returns nothing for it.
void CmTableLifeCycle::CheckHasFollowed(const CmTable& table) const {
    if (FindNewOwner(table, mContext.stickers.GetDeletedCameras(table.GetParentPath())))
        NM_THROW(CmError, "Table '" + table.GetName() + "' belongs to another camera, which it has not followed yet.");
}

ImStorageBank& CmTableLifeCycle::GetBankOfTable(const CmTable& table) {
    ImStorageBank* const bank = table.GetStorageBank();
    if (bank == nullptr) NM_THROW(CmDatabaseError, "StorageID requested for table with null storage bank");
    return *bank;
}

// --- Opening and closing ---

CmTableLease CmTableLifeCycle::OpenTableAlreadyReserved(const std::string& name) {
    if (!mContext.reservations.IsTableReserved(name))
        RaiseFatalError("Table '" + name + "' was not reserved as expected when calling OpenTableAlreadyReserved.");
    // The lease gets the registry and the name, not the reservation, which stays the caller's to
    // release.
    return {mContext.tables, name};
}

CmTablePtr CmTableLifeCycle::OpenTableAndReserve(const std::string& name) {
    // Gives the name back if the opening throws. After Dismiss the reservation outlives this call,
    // until CloseTable adopts it.
    TableReservationsScope scope(mContext.reservations, name);
    CmTablePtr table = mContext.tables.OpenTable(name);
    scope.Dismiss();
    return table;
}

void CmTableLifeCycle::CloseTable(const CmTablePtr& table) {
    // Takes over the reservation that OpenTableAndReserve left behind. It is declared before the
    // closing, so the name becomes free after the table is closed, and also if the closing throws.
    const TableReservationsScope scope(mContext.reservations, table->GetName(),
                                       TableReservationsScope::SmAcquire::Adopt);
    mContext.tables.CloseTable(table);
}

void CmTableLifeCycle::ReopenTable(CmTable& table) {
    // Held across both steps, so that another holder of this lock does not find the table between
    // closing and opening.
    const CmScopedCriticalSectionLock lock(table.GetLock());
    table.Close();
    table.Open();
}

// --- Deleting ---

bool CmTableLifeCycle::CanBeWritten(const CmTable& table) {
    return !table.IsPlayedOnly() && table.GetTableBank()->IsWritable();
}

// Comes before any change, because a read-only bank would delete a folder if it were asked to.
void CmTableLifeCycle::CheckDeletable(const CmTable& table) {
    // A table without a bank passes here. DeleteUnregisteredTable refuses it later.
    const ImStorageBank* const bank = table.GetStorageBank();
    if (bank != nullptr && !bank->IsWritable())
        NM_THROW(CmTableError, "Error deleting table '" + table.GetName() + "', its bank is read only",
                 CmTableError::Delete);
    if (!CmDatabaseStorage::IsDeletable(table.GetTableBank()->GetDirectory()))
        NM_THROW(CmTableError, "Error deleting table '" + table.GetName() + "', the rights on its folder forbid it",
                 CmTableError::Delete);
}

// The checks come before RemoveTable, so a refused table stays registered and usable. Once it is
// unregistered, a failure does not put it back, and the folder is left to the next disk check.
void CmTableLifeCycle::DeleteTable(const std::string& name) {
    mContext.CheckTableReserved(name);
    WrapErrors<CmTableError>(NM_LOCATION, "Error deleting table '" + name + "'!", CmTableError::Delete, [&] {
        const CmTablePtr table = mContext.tables.FindExistingTable(name);
        CheckDeletable(*table);
        table->ThrowIfNotActive();
        // The local pointer keeps the object alive after the registry has let go of it, because
        // its files are still to be deleted.
        mContext.tables.RemoveTable(name);
        DeleteUnregisteredTable(*table);
    });
}

// The row says Delete first, then the table is deactivated, the bank removes the folder, and the
// row goes last. An interrupted deletion can thus be recognised by its row.
void CmTableLifeCycle::DeleteUnregisteredTable(CmTable& table) {
    const std::string name = table.GetName();
    // This write fails on a full disk, but the deletion must continue, because it frees space. If the old row stays,
    // the next start removes it, since the table's folder is missing.
    Attempt([&] { UpdateTableDatabaseState(table, RecoveryAction::Delete); });
    table.ReleaseAndDeactivate();
    ImStorageBank* const bank = table.GetStorageBank();
    if (bank == nullptr)
        NM_THROW(CmTableError, "Error deleting table '" + name + "', it did not have a storage bank",
                 CmTableError::Delete);
    try {
        // A failed removal can leave the folder under its own name or under the one with the
        // suffix, so both names are queued. The error then leaves before the row is removed.
        bank->RemoveTableBank(name);
    } catch (const CmError&) {
        // The next disk check tries again. If the disk has refused everything, the folder has not got its name back.
        for (const std::string& folder : {name, name + std::string(DeletionSuffix)})
            mContext.waitingTables.Add(bank->GetDirectory(), folder, {.wait = SmTableWait::ForDiskCheck});
        throw;
    }
    // The folder is gone by now, so a row that cannot be removed does not make the deletion fail.
    Attempt([&] { mContext.catalogue.RemoveFromTableDatabase(bank->GetName(), name); });
}

// The bank is checked before the old table is taken out, so a refusal leaves the old one
// registered. The registry's pointer to it ends with this call, and callers go on using `old`, so
// they must keep the object alive themselves.
void CmTableLifeCycle::ExchangeTable(const CmTable& old, std::unique_ptr<CmTable>&& table) {
    const CmScopedCriticalSectionLock lock(mContext.mainLock);
    mContext.CheckBankIsInUse(*table);
    const CmTablePtr removed = mContext.tables.RemoveTable(old.GetName());
    mContext.tables.AddTable(old.GetName(), std::move(table));
}

// The exchange comes first, so clients find a table under the name while the old files are
// deleted. If that deletion fails, the error reaches the caller, but the new table keeps the
// place.
void CmTableLifeCycle::ReplaceTable(CmTable& old, std::unique_ptr<CmTable>&& table) {
    ExchangeTable(old, std::move(table));
    DeleteUnregisteredTable(old);
}

bool CmTableLifeCycle::DeleteTableUnlessLocked(const std::string& name) {
    const CmTablePtr table = mContext.tables.FindExistingTable(name);
    // Must precede the removal from the archive map. Otherwise an archive that cannot be deleted
    // would keep its folder but be missing from the map.
    CheckDeletable(*table);
    {
        // Makes the sticker check and the removal from the map one step for everyone who takes the
        // main lock.
        const CmScopedCriticalSectionLock lock(mContext.mainLock);
        mContext.CheckBankIsInUse(*table);
        if (mContext.archiveMap.IsLocked(*table)) return false;
        if (!mContext.archiveMap.RemoveArchiveTableUnlessLocked(table->GetArchiveSource(), name)) return false;
    }
    // Sent after the block above has released its lock.
    mContext.archiveMap.FlushArchiveChangeEvents();
    DeleteTable(name);
    return true;
}

// Returns the folders that wait for their repair and are to be deleted with the table.
std::vector<NmFile::CmDirectory> CmTableLifeCycle::SelectRepairs(const CmTable& named, std::uint16_t options) const {
    const std::string name = named.GetName();
    const bool deletesNamed = (options & SmSelectTables::Table) != 0;
    const bool isLocked = (options & SmSelectTables::IgnoreStickers) == 0 && mContext.MayBeLocked(name);
    std::vector<NmFile::CmDirectory> repairs = mContext.waitingTables.FindRepairs(name);
    // A folder that would stay behind is an error if the named table goes, and is merely left out
    // if that table stays. For example, with Table and ArchivesInSameBank set, a folder in another
    // bank throws, but without Table it is dropped from the list. Throwing here is harmless to the
    // data, since DeleteTables has deleted nothing yet.
    std::erase_if(repairs, [&](const NmFile::CmDirectory& folder) {
        const bool isSameBank = CmNameSet{named.GetParentPath()}.contains(folder.GetParentPath());
        const auto option = isSameBank ? SmSelectTables::ArchivesInSameBank : SmSelectTables::ArchivesInOtherBanks;
        const bool isSelected = (options & option) != 0;
        if (deletesNamed && !isSelected) ThrowWouldOrphan(name);
        if (deletesNamed && isLocked) ThrowLocked(name);
        // Folders in a bank that follows later are left out without an error, even if the named
        // table is deleted.
        return !isSelected || isLocked || mContext.FollowsLater(folder.GetParentPath());
    });
    return repairs;
}

// Runs the checks on the whole plan first, then deletes the waiting repair folders, then the
// planned tables one by one. A failure in the loop does not bring back what has been deleted
// before it.
void CmTableLifeCycle::DeleteTables(const std::string& name, std::uint16_t options) {
    CmArchiveMap& map = mContext.archiveMap;
    if (!mContext.stickers.AreStickersInitialized()) NM_THROW(CmDatabaseError, "Stickers has not been initialized");
    const CmTablePtr named = mContext.tables.FindExistingTable(name);
    named->EnsureNoDumpWriter();
    SmArchiveTableSelection plan = map.SelectArchiveTables(*named, options);
    if (plan.incomplete) ThrowWouldOrphan(name);
    const bool ignoreStickers = (options & SmSelectTables::IgnoreStickers) != 0;
    const bool deletesNamed = (options & SmSelectTables::Table) != 0;
    // Check this before the first archive is deleted. Locked archives of a live table are left out of the plan.
    if (deletesNamed && !ignoreStickers && map.IsLocked(*named)) ThrowLocked(name);
    const std::vector<NmFile::CmDirectory> repairs = SelectRepairs(*named, options);
    // One table that cannot be deleted stops the operation while everything is still in place. A
    // table that has vanished since the planning is passed over here and handled in the loop.
    for (const SmArchiveTableEntry& entry : plan.entries)
        if (const CmTablePtr table = mContext.tables.FindTable(entry.name)) CheckDeletable(*table);
    for (const NmFile::CmDirectory& folder : repairs) DeleteTableInRepair(folder, name);

    // The plan is remade whenever the world has moved on. Take the plan A1, A: if a split adds A2
    // while A1 is deleted, A is found to have archives, the new plan is A2, A, and A gets a second
    // turn after A2.
    for (CmNameSet tried; !plan.entries.empty();) {
        const SmArchiveTableEntry entry = std::move(plan.entries.front());
        plan.entries.pop_front();
        // A new plan can list names that have been handled before. Skipping them keeps the loop
        // finite.
        if (!tried.insert(entry.name).second) continue;
        // Lives for one round, so each name is free again before the next one is waited for.
        TableReservationsScope scope(mContext.reservations);
        mContext.WaitAndReserve(scope, entry.name);
        // Another camera may have got the name, and its archives would be next.
        if (mContext.tables.FindExistingTable(name) != named)
            NM_THROW(CmDatabaseError, "Table '" + name + "' has been replaced while it was being deleted.");
        // Since the plan was made, retention may have deleted an archive or moved it to another bank, where it has
        // another name, a split may have added one, and one may have been handed to another camera.
        const CmTablePtr table = mContext.tables.FindTable(entry.name);
        // The named table needs no such check, because its object has just been compared with the
        // registered one.
        if (entry.name != named->GetName() &&
            (!table || !NmCommon::EqualsNoCase(table->GetArchiveSource(), entry.archiveSource))) {
            plan = map.SelectArchiveTables(*named, options);
            continue;
        }
        if (table) CheckHasFollowed(*table);
        if (entry.archiveSource.empty() && map.TableHasArchives(entry.name)) {
            plan = map.SelectArchiveTables(*named, options);
            // If the new plan starts with a name already tried, the remaining archives cannot be
            // removed, for example because of a sticker. Throwing ends the loop and keeps the live
            // table.
            if (plan.incomplete || tried.contains(plan.entries.front().name)) ThrowWouldOrphan(name);
            // Without this, the live table's second turn would be skipped as already tried.
            tried.erase(entry.name);
            continue;
        }
        if (table && !ignoreStickers) {
            // A locked archive is passed over silently, but a lock on the named table itself is an
            // error.
            if (!DeleteTableUnlessLocked(entry.name) && table == named) ThrowLocked(name);
            continue;
        }
        if (table) CheckDeletable(*table);
        // DeleteTable expects an archive to be out of the map already. DeleteTableUnlessLocked
        // does this step itself on the other path.
        if (table) map.ForgetArchiveTable({entry.name, table->GetArchiveSource()});
        DeleteTable(entry.name);
    }

    if (deletesNamed) mContext.NoteFormerTable(name, nullptr);
    // Banks that cannot take part now may still hold archives of this camera. The note lets
    // FindNewOwner recognise them later as deleted with it.
    if ((options & SmSelectTables::ArchivesInOtherBanks) != 0 && named->IsLiveTable()) {
        // If the live table stays, it must not follow.
        mContext.stickers.NoteDeletedCamera(
            name, {}, deletesNamed ? mContext.ListLateBanks() : mContext.banks.ListUnavailableBanks());
        mContext.stickerStore.SaveStickers();
    }
}

void CmTableLifeCycle::DeleteTableInRepair(const NmFile::CmDirectory& folder, const std::string& camera) {
    const std::string name = folder.GetName();
    const NmFile::CmDirectory directory(folder.GetParentPath());
    // Taken off the list before the wait for the name, so that the list does not start another
    // repair of the folder.
    mContext.waitingTables.Remove(directory, name);
    TableReservationsScope scope(mContext.reservations);
    mContext.WaitAndReserve(scope, name);  // The repair ends now, if it is under way.
    // A table of another bank can have the same name.
    const CmTablePtr repaired = mContext.tables.FindTable(name);
    // The repair has finished in the meantime, so the folder now belongs to a registered table and
    // is deleted like any other.
    if (repaired && NmFile::CmDirectory(repaired->GetParentPath()) == directory) {
        mContext.archiveMap.ForgetArchiveTable({name, camera});
        return DeleteTable(name);
    }
    try {
        // There is no table object to go through here, so the folder is deleted directly, under
        // the write lock of its bank.
        const CmScopedCriticalSectionLock bankWriteLock(mContext.bankWriteLocks.Get(directory));
        ImStorageBank& bank = mContext.banks.FindExistingBank(directory);
        bank.BeginChange();
        CmTableBank::DeleteTableFolder(folder);
        Attempt([&] { mContext.catalogue.RemoveFromTableDatabase(bank.GetName(), name); });
    } catch (const CmError&) {
        // The folder waits for its repair again, still as one of this camera's, so a later
        // deletion finds it.
        mContext.waitingTables.Add(directory, name, {.wait = SmTableWait::ForRepair, .camera = camera});
        throw;
    }
}

void CmTableLifeCycle::ChangeLiveTableOfRepair(const NmFile::CmDirectory& folder, const std::string& previous,
                                               const std::string& liveName, NmTimeStamp::CmTimeStamp followed) {
    const NmFile::CmDirectory directory(folder.GetParentPath());
    ImStorageBank& bank = mContext.banks.FindExistingBank(directory);
    bank.BeginChange();
    // Serves to edit the configuration in the folder. It is not attached to the bank, because the
    // folder still waits for its repair.
    const std::shared_ptr<CmTableBank> tableBank = bank.CreateTableBankFromRepair(folder.GetName());
    tableBank->SetArchiveSource(liveName);
    // FindNewOwner skips changes up to and including this place, so the hand-over is not followed
    // a second time.
    tableBank->SetMetaDataValue(FollowedChangeKey, std::to_string(followed.GetTicks()));
    tableBank->SaveConfiguration();
    CmDatabaseStorage::WriteRepairFile(folder, liveName);
    mContext.stickers.InheritStickers(liveName, previous, AllTime);
    // A repair that waits for the name would still make the folder an archive of the previous live table.
    mContext.waitingTables.Remove(directory, folder.GetName());
    mContext.waitingTables.Add(directory, folder.GetName(), {.wait = SmTableWait::ForRepair, .camera = liveName});
}

void CmTableLifeCycle::SkipMissedChanges(CmTable& table) {
    if (mContext.stickers.GetDeletedCameras(table.GetParentPath()).empty()) return;
    // Marks the highest place so far as followed. Changes at or below it are then skipped by
    // FindNewOwner, and later ones still count.
    table.SetMetaDataValue(FollowedChangeKey, std::to_string(mContext.archiveMap.GetHighestPlace().GetTicks()));
    table.SaveConfiguration();
}

void CmTableLifeCycle::RetireTable(CmTable& table) {
    Attempt([&] {
        // Asked before the release, which may change the answer. The row needs rewriting if
        // buffered records are lost.
        const bool dropsBufferedRecords = table.IsKeptOpen();
        table.ReleaseAndDeactivate();
        if (dropsBufferedRecords) mContext.catalogue.UpdateTableDatabaseData(table);
    });
}

void CmTableLifeCycle::AbandonTable(CmTable& table) {
    mContext.NoteFormerTable(table.GetName(), mContext.tables.RemoveTable(table.GetName()));
    table.ReleaseAndDeactivate();
    // GetBankOfTable throws if the table has left its bank. The folder must be queued for the disk
    // check even then.
    Attempt([&] { GetBankOfTable(table).DetachTableBank(table.GetName()); });
    mContext.waitingTables.Add(table.GetParentPath(), table.GetName(), {.wait = SmTableWait::ForDiskCheck});
}

void CmTableLifeCycle::ReloadTable(CmTable& table) {
    const std::string name = table.GetName();
    // Copied from the old object before it is released, so that the new one gets the settings in
    // use and not just those found in the folder.
    const SmTableConfiguration configuration = table.GetConfiguration();
    table.ReleaseAndDeactivate();
    try {
        ImStorageBank& bank = GetBankOfTable(table);
        // The old table bank must go before a second one for the same folder is attached under
        // that name.
        bank.DetachTableBank(name);
        const std::shared_ptr<CmTableBank> tableBank = bank.CreateTableBankFromRepair(name);
        tableBank->ApplyConfiguration(configuration);
        std::unique_ptr<CmTable> fresh = mContext.CreateTable(tableBank);
        SmRepairInfo unwatched;
        fresh->RefreshColumnBanks(unwatched);
        bank.AttachTableBank(tableBank);
        // Comes last, so the old object stays registered until the new one is ready. If this
        // throws, AbandonTable unregisters the old table and detaches the table bank just
        // attached.
        ExchangeTable(table, std::move(fresh));
    } catch (const CmError&) {
        AbandonTable(table);
    }
}

// --- Configuration ---

bool ApplyTableConfigurationUpdate(CmTable& table, const SmTableConfigurationUpdate& update, CmArchiveMap& archiveMap,
                                   ImArchiveMapDatabase& database) {
    // Must run before the update is applied, because afterwards the table no longer says that it
    // used the disk. An update without a mode, or one that stays with Disk, drops nothing.
    if (update.preBufferMode.has_value() && update.preBufferMode.value() != pre_buffer_mode_t::Disk &&
        table.GetPrebufferMode() == pre_buffer_mode_t::Disk)
        archiveMap.ClearBufferedArchives(table.GetName(), SmClearBuffer::Everything, database);
    return table.ApplyConfiguration(update);
}

// Reads the document, resolves its paths and checks the archive links before anything is changed.
// Then come the certificate, the banks and the tables, so an error in a table's settings leaves
// the earlier parts applied.
void CmTableLifeCycle::ApplyConfiguration(const std::string& document, SmMissingBank missing) {
    constexpr char SettingsAreKept[] = "Its settings are kept until it is added, or the server stops.";
    SmDatabaseConfigurationUpdate updates =
        CmXmlReaders::XMLReadDatabaseConfiguration(document, mContext.offlineConfigurations);
    for (SmBankConfigurationUpdate& update : updates.banks) {
        update.path = mContext.banks.Locate(update.path).GetPath();
        if (SmArchiveLink link; update.archiveLink.CopyTo(link) && link.HasDestination()) {
            link.destination = mContext.banks.Locate(link.destination);
            update.archiveLink = link;
        }
    }
    mContext.banks.CheckArchiveLinks(updates.banks);
    // The last certificate wins: of three in the document, the third is used.
    if (!updates.certificates.empty()) mContext.configuration.certificate.Replace(updates.certificates.back());
    for (const SmBankConfigurationUpdate& update : updates.banks) mContext.ApplyBankConfiguration(update, missing);
    // A separate loop, because a link may lead to a bank that a later update in the same document
    // concerns.
    for (const SmBankConfigurationUpdate& update : updates.banks) {
        mContext.CheckLimits(update.path);
        mContext.CheckName(CmEngineContext::SmNamed::Bank, update.path, SettingsAreKept);
        if (SmArchiveLink link; update.archiveLink.CopyTo(link) && link.HasDestination())
            mContext.CheckName(CmEngineContext::SmNamed::Bank, link.destination.GetPath(),
                               "'" + update.path + "' archives nothing until it is added.");
    }
    // Settings that cannot be stored now wait until the table can be written.
    const auto findOrPostpone = [&](const SmTableConfigurationUpdate& update) {
        // The lock keeps a table from appearing between the look-up and the storing of its update.
        const CmScopedCriticalSectionLock lock(mContext.mainLock);
        CmTablePtr table = mContext.tables.FindTable(update.name);
        // Refuse concerns tables that do not exist. One that exists but cannot be written gets its
        // settings postponed in either mode.
        if (!table && missing == SmMissingBank::Refuse)
            NM_THROW(CmError, "Specified table '" + update.name + "' does not exist!");
        if (table && !CanBeWritten(*table)) table.reset();
        if (!table) mContext.offlineConfigurations.SetTableConfiguration(update.name, update);
        return table;
    };
    for (const SmTableConfigurationUpdate& update : updates.tables) {
        const CmTablePtr table = findOrPostpone(update);
        if (!table) {
            mContext.CheckName(CmEngineContext::SmNamed::Camera, update.name, SettingsAreKept);
            continue;
        }
        // Older postponed settings would otherwise be applied later, over these newer ones.
        mContext.offlineConfigurations.RemoveTableConfiguration(update.name);
        table->EnsureNotArchivingOrDumping();
        if (ApplyTableConfigurationUpdate(*table, update, mContext.archiveMap, *this)) UpdateTableDatabaseData(*table);
    }
}

bool CmTableLifeCycle::ApplyPostponedOfflineConfigurationOfTable(CmTable& table) {
    try {
        SmTableConfigurationUpdate update;
        if (!mContext.offlineConfigurations.GetTableConfiguration(table.GetName(), update)) return false;
        // Comes before the removal, so a table that is busy keeps its postponed settings for
        // another attempt.
        table.EnsureNotArchivingOrDumping();
        mContext.offlineConfigurations.RemoveTableConfiguration(table.GetName());
        // The row is not written here, unlike in ApplyConfiguration. The result tells the caller
        // whether the settings changed.
        return ApplyTableConfigurationUpdate(table, update, mContext.archiveMap, *this);
    } catch (const CmError& error) {
        PostOfflineConfigurationError(error);
        return false;
    }
}

void CmTableLifeCycle::ApplyPostponedOfflineConfigurationOfBank(ImStorageBank& bank) {
    try {
        mContext.banks.ApplyPendingConfiguration(bank);
    } catch (const CmError& error) {
        PostOfflineConfigurationError(error);
    }
}

void CmTableLifeCycle::PostOfflineConfigurationError(const CmError& error) {
    mContext.events.PostEvent({SmEventId::ApplyOfflineConfigurationFailed, SmSeverity::Warning,
                               "Error applying postponed offline configuration!\n" + error.GetDescription()});
}

// --- Rows ---

void CmTableLifeCycle::UpdateTableDatabaseData(const CmTable& table) {
    // A split of the table writes the same row.
    const CmScopedCriticalSectionLock lock(table.GetLock());
    mContext.catalogue.UpdateTableDatabaseData(table);
}

void CmTableLifeCycle::SettleRow(const CmTable& table) {
    UpdateTableDatabase(table, table.HasWriteCursor() ? RecoveryAction::Repair : RecoveryAction::None);
}

// If the first write fails, the change does not run. If the change throws, the row is not settled
// and keeps the action, which tells the next start what to do with the table.
void CmTableLifeCycle::ChangeTable(CmTable& table, RecoveryAction action, const std::function<void()>& change) {
    UpdateTableDatabase(table, action);
    change();
    SettleRow(table);
}

}  // namespace NmDatabase
