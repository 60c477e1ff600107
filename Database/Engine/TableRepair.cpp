/*
 * Works through the list of folders waiting for repair and turns a folder that still holds records
 * into an archive of its camera's table, or deletes it if there are none. RepairBank starts a
 * bank's thread, where RepairTables takes one repair after another from the shared waiting list,
 * lets RepairTable do the work and reports the outcome back to the list. RepairTable reserves the
 * table name first. It then either has GiveFreeName move the folder, which queues a new repair, or
 * has AddTableDirectoryOfBank rebuild, save and register the table.
 */
#include "Database/Engine/TableRepair.h"

#include "Database/Recovery/RepairNames.h"
#include "Primitives/Xerces/Xerces.h"

using NmError::CmError;

namespace NmDatabase {

// The flag has to be set first, because RepairBank does nothing while it is false.
void CmTableRepair::Start() {
    mIsRunning = true;
    for (const CmDirectory& bank : mContext.waitingTables.GetBanks()) RepairBank(bank);
}

// Clearing the flag keeps RepairBank from starting more threads. The lists are emptied before the
// wait, so that the running loops find no further repair to begin.
void CmTableRepair::Stop() {
    mIsRunning = false;
    for (const CmDirectory& bank : mContext.waitingTables.GetBanks()) mContext.waitingTables.RemoveBank(bank);
    mThreads.WaitForAll();
}

void CmTableRepair::RepairBank(const CmDirectory& bank) {
    // If the thread of an earlier call is about to end, the next disk check begins the repairs.
    if (mIsRunning) (void)mThreads.Start(bank, [this, bank] { RepairTables(bank); });
}

// Calls RepairTables directly, so it does not depend on mIsRunning and also works before Start.
void CmTableRepair::RepairAll() {
    mContext.waitingTables.EndPauses();
    for (const CmDirectory& bank : mContext.waitingTables.GetBanks()) RepairTables(bank);
}

void CmTableRepair::RepairTables(const CmDirectory& bank) {
    while (const std::optional<SmRepair> repair = mContext.waitingTables.BeginRepair(bank, mContext.repairInfo)) {
        if (repair->beginsBatch)
            mContext.events.PostEvent(
                {SmEventId::RepairingTablesBegun, SmSeverity::Info, "Repairing tables in background begun!"});
        // Stays Failed if RepairTable ends with an error that it does not turn into a result
        // itself, so EndRepair still gets an outcome for the repair that was begun.
        SmRepairEnd end = SmRepairEnd::Failed;
        Attempt([&] { end = RepairTable(*repair); });
        const bool endsBatch = mContext.waitingTables.EndRepair(*repair, end);
        // A stopped repair ends the loop without the event that reports success for the batch.
        if (end == SmRepairEnd::Stopped) return;
        if (endsBatch)
            mContext.events.PostEvent(
                {SmEventId::RepairingTablesSucceeded, SmSeverity::Info, "Repairing tables in background succeeded!"});
    }
}

SmRepairEnd CmTableRepair::RepairTable(const SmRepair& repair) {
    const CmDirectory bank(repair.folder.GetParentPath());
    const std::string name = repair.folder.GetName();
    std::string camera = repair.camera;
    // Takes the camera by reference, so events posted after the repair file has been read carry
    // the name found there.
    const auto post = [&](SmEventId id, SmSeverity severity, const std::string& ending) {
        mContext.events.PostEvent({id, severity, "Repairing table '" + name + "' in background" + ending, bank,
                                   mContext.banks.GetBankName(bank), name, camera});
    };
    TableReservationsScope scope(mContext.reservations);
    try {
        // If a camera's tables in two banks were moved aside in the same second, the other may be under repair.
        scope.ReserveTable(name, SmWait::Yes,
                           [&] { return repair.info->IsStopRequested() || mContext.IsBeingImported(name); });
        // The wait for the name can be long, so a stop is noticed here before the folder is read
        // or changed.
        if (repair.info->IsStopRequested()) return SmRepairEnd::Stopped;
        if (camera.empty()) camera = CmDatabaseStorage::ReadRepairFile(repair.folder);
        const CmTablePtr other = mContext.tables.FindTable(name);
        // Only a table of another bank leads to a new name. If the table is in this bank,
        // AddTableDirectoryOfBank throws and the repair counts as failed.
        if (other && CmDirectory(other->GetParentPath()) != bank) {
            // The repair follows under the new name.
            mContext.waitingTables.Add(bank, GiveFreeName(repair.folder, name, scope),
                                       {.wait = SmTableWait::ForRepair, .camera = camera});
            return SmRepairEnd::Done;
        }
        // Begin and failure are reported at the first attempt only, so that repeated attempts do
        // not flood the events. Success is reported whenever it comes.
        if (repair.failures == 0)
            post(SmEventId::RepairingTableBegun, SmSeverity::Info,
                 ". The table was originally named '" + camera + "' and will be made an archive of this!");
        const bool kept = AddTableDirectoryOfBank(repair.folder, camera, *repair.info);
        post(SmEventId::RepairingTableSucceeded, SmSeverity::Info,
             kept ? " succeeded!" : " succeeded. The repaired table was empty and thus deleted!");
        return SmRepairEnd::Done;
    } catch (const CmError& error) {
        // An error after a stop request is taken for a result of the stop, and is not reported as
        // a failure.
        if (repair.info->IsStopRequested()) return SmRepairEnd::Stopped;
        if (repair.failures == 0)
            post(SmEventId::RepairingTableFailed, SmSeverity::Error,
                 " failed! It is tried again.\n\n" + error.GetDescription());
        return SmRepairEnd::Failed;
    }
}

std::string CmTableRepair::GiveFreeName(const CmDirectory& folder, const std::string& stem,
                                        TableReservationsScope& scope) {
    ImStorageBank& bank = mContext.banks.FindExistingBank(folder.GetParentPath());
    const std::string name = FindFreeName(stem, {}, [&](const std::string& candidate) {
        // The reservation is tried last, so a candidate that a table or folder already has is
        // never reserved. The caller's scope keeps the name that is chosen.
        return mContext.tables.HasTable(candidate) ||
               (bank.GetDirectory() + candidate).GetState() != NmFile::SmDirectoryState::Missing ||
               !scope.TryReserveTable(candidate);
    });
    bank.BeginChange();
    // The new name gets its row before the move, and the old row goes only after it. When "A"
    // becomes "B", an interruption at any point leaves a row for the name that the folder then
    // has.
    mContext.catalogue.Add(bank.GetName(), name, RecoveryAction::RepairInBackground);
    for (const std::string& each : {folder.GetName(), name})
        mContext.waitingTables.Add(bank.GetDirectory(), each, {.wait = SmTableWait::ForDiskCheck});
    MoveDirectoryWithRetry(folder, bank.GetDirectory() + name);
    mContext.waitingTables.Remove(bank.GetDirectory(), folder.GetName());
    Attempt([&] { mContext.catalogue.RemoveFromTableDatabase(bank.GetName(), folder.GetName()); });
    return name;
}

// The caller must have reserved the folder's name. An exception before UnmarkRepair leaves the
// marker in place, so the repair can be repeated.
bool CmTableRepair::AddTableDirectoryOfBank(const CmDirectory& directory, const std::string& camera,
                                            SmRepairInfo& repairInfo) {
    const std::string name = directory.GetName();
    if (mContext.tables.HasTable(name))
        NM_THROW(CmError, "Cannot add table directory of bank since another table with the same name already exists!");
    ImStorageBank& bank = mContext.banks.FindExistingBank(directory.GetParentPath());
    std::unique_ptr<CmTable> table = WrapErrors<CmDatabaseError>(
        NM_LOCATION, "Error adding directory of bank to database!", SmErrorKind::AddTableDirectory, [&] {
            std::unique_ptr<CmTable> repaired = mContext.CreateTable(bank.CreateTableBankFromRepair(name));
            repaired->RefreshColumnBanks(repairInfo);
            return repaired;
        });

    bool empty = false;
    std::string chainLink;
    {
        // Both answers need the open table. The block closes it again before the folder may be
        // deleted.
        const CmScopedTableOpen open(*table);
        empty = table->IsEmptyOfRecords(SmEmptyTest::AskBank);
        chainLink = table->GetOpenChainLink();
    }
    if (empty) {
        // The object is destroyed before the folder that it uses is deleted.
        table.reset();
        bank.BeginChange();
        CmTableBank::DeleteTableFolder(bank.GetDirectory() + name);
        Attempt([&] { mContext.catalogue.RemoveFromTableDatabase(bank.GetName(), name); });
        return false;
    }

    const std::shared_ptr<CmTableBank> tableBank = table->GetTableBank();
    // A power cut can bring back the place of the table before this one. In another bank, that place tells its copy.
    table->SetRecordingPlace(FindFreePlace(table->GetRecordingPlace(), mContext.GetPlacesOfArchives(camera, &bank)));
    tableBank->SetArchiveSource(camera);
    table->SetMetaDataValue(ReopenedKey, "true");
    table->SaveStatus();
    // The marker goes only after the archive's source, place and status have been stored, since
    // without it the folder no longer counts as unrepaired.
    table->GetTableBank()->UnmarkRepair();
    // The next start looks again for what the disk cannot read now.
    mContext.catalogue.UpdateTableDatabase(*table,
                                           tableBank->IsDamaged() ? RecoveryAction::Repair : RecoveryAction::None);

    // Whoever sees the archive may record at once.
    if (const CmTablePtr live = mContext.tables.FindTable(camera)) live->ContinueChain(chainLink);
    bank.AttachTableBank(tableBank);
    {
        // One hold of the main lock covers the check of the bank and both registrations, so no
        // look-up finds the table before the archive map has it. The check comes first because
        // AddTable takes the table over.
        const NmThread::CmScopedCriticalSectionLock lock(mContext.mainLock);
        mContext.CheckBankIsInUse(*table);
        mContext.archiveMap.AddArchiveTableFromColumnBanks(camera, mContext.tables.AddTable(name, std::move(table)));
    }
    return true;
}

std::string CmTableRepair::GetRepairInfo() const {
    const SmRepairProgress progress = mContext.waitingTables.GetProgress();
    const auto document = NmXerces::CmXmlWrapper::CreateDocument("repair_info");
    const auto root = document->GetDocumentElement();
    root->AddChild("is_repairing")->SetValue(std::string(progress.left != 0 ? "1" : "0"));
    if (progress.left != 0) {
        // Whole percent, rounded down: 1 done and 2 left give 100 / 3 = 33. As something is left,
        // the divisor is not zero and the result stays below 100.
        root->AddChild("progress")->SetValue(std::to_string(progress.done * 100 / (progress.done + progress.left)));
        root->AddChild("begin_time")->SetValue(progress.beginTime.GetAsRFC3339String(/*withFraction=*/false));
    }
    return document->ToString("UTF-16");
}

}  // namespace NmDatabase
