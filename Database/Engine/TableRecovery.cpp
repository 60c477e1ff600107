// The operations of CmBankOperations on tables that could not be registered with their bank: the disk has refused
// something, such as room for a repair marker, or a table of another bank has the same name.
#include "Database/Engine/BankOperations.h"

#include <utility>

#include "Database/Recovery/RepairNames.h"

using NmError::CmError;
using NmThread::CmScopedCriticalSectionLock;
using NmTimeStamp::CmTimeSpan;
using NmTimeStamp::CmTimeStamp;

namespace NmDatabase {

void CmBankOperations::RecoverTables(ImStorageBank& bank) {
    const CmDirectory& directory = bank.GetDirectory();
    CmNameMap<CmDirectory> losers;
    bool isAnyRenamed = false;
    {
        CmWaitingTables::CmTables waiting = mContext.waitingTables.GetTables(directory, SmTableWait::ForDiskCheck);
        TableReservationsScope scope(mContext.reservations);
        std::erase_if(waiting, [&](const auto& each) {
            const std::string& name = each.first;
            if (!IsInUse(bank, name)) return mContext.waitingTables.IsArriving(name) || !scope.TryReserveTable(name);
            mContext.waitingTables.Remove(directory, name);  // Recovery has recreated it.
            return true;
        });
        if (waiting.empty()) return;
        const CmScopedCriticalSectionLock bankWriteLock(mContext.bankWriteLocks.Get(directory));
        if (mContext.banks.FindBankByDirectory(directory) != &bank) return;
        CmNameSet names;
        for (const auto& each : waiting) {
            if (each.second.open) each.second.open->ReleaseAndDeactivate();
            Attempt([&] { bank.DetachTableBank(each.first); });
            names.insert(each.first);
        }
        if (bank.IsWritable()) bank.BeginChange();
        std::optional<SmRecoveredBank> recovered =
            TableRecoveryActionHandler(bank, *mContext.catalogue.GetTableDatabase(), mContext, mContext.tables,
                                       mContext.events, mContext.repairInfo)
                .RecoverPostponed(names);
        if (!recovered) return;
        for (const std::string& name : names) {
            mContext.waitingTables.Remove(directory, name);
            // It may have been deleted. Nobody could create a table of its name if it were still played.
            if (!recovered->postponed.contains(name)) StopPlaying(bank, name);
        }
        QueueTables(bank, *recovered);

        CmNewTables tables;
        for (auto& [name, table] : recovered->tables) {
            StopPlaying(bank, name);
            const CmTablePtr other = mContext.tables.FindTable(name);
            if (!other || GivesWay(other, *table, losers))
                tables.emplace(name, std::move(table));
            else
                isAnyRenamed |= GiveUpName(bank, *table, *other, waiting[name].failures, scope);
        }
        for (const CmTablePtr& table : AddTables(bank, std::move(tables)))
            mContext.events.PostEvent(bank.CreateEventWithDetails(
                table->GetName(), {}, {}, SmEventId::BankLoadingProgress, SmSeverity::Info,
                "Table '" + table->GetName() + "' of bank '" + bank.GetPath() + "' can be used again."));
    }
    PlayWaitingTables(bank);
    mRepair.RepairBank(directory);
    for (const auto& each : losers)
        if (ImStorageBank* const loser = mContext.banks.FindBankByDirectory(each.second))
            (void)mRecoveries.Start(each.second, [this, loser] { RecoverTables(*loser); });
    if (isAnyRenamed) RecoverTables(bank);
}

// --- Two tables with one name ---

// Of two live tables with one name, the one that was recorded last keeps it. If that is the successor, this function
// takes the other table out of use and returns true. The caller has reserved the name.
bool CmBankOperations::GivesWay(const CmTablePtr& table, const CmTable& successor, CmNameMap<CmDirectory>& losers) {
    const std::string name = table->GetName();
    const auto rank = [](const CmTable& each) {
        const CmTimeStamp place = each.GetRecordingPlace();
        // A repaired backup can seem some milliseconds younger than its original, which must win.
        const CmTimeStamp time = each.IsFromBackup() ? place - CmTimeSpan::FromSeconds(1) : place;
        // What arrived before the clock was set back comes last.
        return std::pair(each.FindNotedArrival().has_value(), time);
    };
    if (!successor.IsLiveTable() || !successor.GetTableBank()->IsWritable() || !table->IsLiveTable() ||
        table->HasWriteCursor() || rank(successor) <= rank(*table))
        return false;
    const CmDirectory directory(table->GetParentPath());
    const CmScopedCriticalSectionLock lock(mContext.mainLock);
    if (!mContext.banks.HasBank(directory)) return true;
    mContext.tables.RemoveTable(name);
    mContext.waitingTables.Add(directory, name, {.wait = SmTableWait::ForDiskCheck, .open = table});
    losers.emplace(name, directory);
    return true;
}

// An empty table is deleted, and any other one becomes an archive. Returns true if the archive waits to be loaded.
bool CmBankOperations::GiveUpName(ImStorageBank& bank, CmTable& table, const CmTable& other, unsigned failures,
                                  TableReservationsScope& scope) {
    const std::string name = table.GetName();
    const auto post = [&](SmSeverity severity, const std::string& outcome) {
        mContext.events.PostEvent(bank.CreateEventWithDetails(name, {}, {}, SmEventId::BankLoadingProgress, severity,
                                                              "The table '" + name + "' has recordings in the banks '" +
                                                                  other.GetParentPath() + "' and '" + bank.GetPath() +
                                                                  "'. " + outcome));
    };
    bool isDispensable = false;
    Attempt([&] {
        const CmScopedTableOpen open(table);
        isDispensable = table.IsLiveTable() && table.IsEmptyOfRecords(SmEmptyTest::AskBank);
    });
    try {
        if (isDispensable) return DeleteDuplicate(bank, table), false;
        if (!bank.IsWritable()) NM_THROW(CmError, "The bank '" + bank.GetPath() + "' is read-only.");
        const std::string camera = table.IsLiveTable() ? name : table.GetArchiveSource();
        // If the folder does not get its new name, the table names itself, which the next opening corrects.
        table.StoreRecordingPlace();
        table.SetArchiveSource(camera);
        bank.DetachTableBank(name);
        const std::string archive =
            mRepair.GiveFreeName(bank.GetDirectory() + name, CmTableManager::MakeLocalTableName(camera), scope);
        post(SmSeverity::Warning, "Those in '" + bank.GetPath() + "' are now the archive '" + archive + "' of '" +
                                      camera + "', and are played with the others.");
        return true;
    } catch (const CmError& error) {
        Attempt([&] { bank.DetachTableBank(name); });
        // The disk checks repeat the attempt.
        mContext.waitingTables.Add(bank.GetDirectory(), name,
                                   {.wait = SmTableWait::ForDiskCheck, .failures = failures + 1});
        if (failures == 0)
            post(SmSeverity::Error, "Those in '" + bank.GetPath() +
                                        "' cannot become an archive yet, but their files are kept!\n\n" +
                                        error.GetDescription());
        return false;
    }
}

void CmBankOperations::DeleteDuplicate(ImStorageBank& bank, const CmTable& table) {
    const std::string name = table.GetName();
    if (!bank.IsWritable()) return bank.DetachTableBank(name);
    mLifeCycle.UpdateTableDatabaseState(table, RecoveryAction::Delete);
    bank.RemoveTableBank(name);
    mContext.catalogue.RemoveFromTableDatabase(bank.GetName(), name);
    mContext.events.PostEvent(bank.CreateEventWithDetails(name, {}, {}, SmEventId::DuplicateLiveTableDeleted,
                                                          SmSeverity::Warning,
                                                          "Deleting empty, duplicate live table '" + name + "'."));
}

// --- Playing the tables that still wait ---

// Shows what their folders hold, and writes nothing.
void CmBankOperations::PlayWaitingTables(ImStorageBank& bank) {
    const CmScopedCriticalSectionLock bankWriteLock(mContext.bankWriteLocks.Get(bank.GetDirectory()));
    for (const auto& each : mContext.waitingTables.GetTables(bank.GetDirectory(), SmTableWait::ForDiskCheck)) {
        const std::string& folder = each.first;
        // A folder that has been moved aside belongs to its repair.
        if (IsRepairName(folder)) continue;
        const CmTablePtr other = mContext.tables.FindTable(folder);
        if (other && (bank.IsWritable() || !other->IsLiveTable() || bank.IsAtDirectory(other->GetParentPath())))
            continue;
        // If the camera is recorded in another bank by now, this is an archive whose folder cannot be renamed.
        const std::string name = other ? mContext.tables.GetUniqueLocalTableName(folder) : folder;
        Attempt([&] {
            std::unique_ptr<CmTable> table = mContext.CreateTable(bank.OpenTableBankForReading(folder, name));
            if (!table->IsLiveTable()) return;  // Retention would take it for an archive that it can delete.
            if (other)
                table->SetArchiveSource(folder);
            else
                table->PlayOnly();
            SmRepairInfo unwatched;
            table->RefreshColumnBanks(unwatched);
            const CmScopedCriticalSectionLock lock(mContext.mainLock);
            if (mContext.banks.FindBankByDirectory(bank.GetDirectory()) != &bank || mContext.tables.HasTable(name))
                return;
            const CmTablePtr added = mContext.tables.AddTable(name, std::move(table));
            mContext.archiveMap.NotePlace(*added);
            if (!other) return;
            mContext.archiveMap.AddArchiveTableFromColumnBanks(folder, added);
            mContext.waitingTables.Remove(bank.GetDirectory(), folder);
        });
    }
}

void CmBankOperations::StopPlaying(const ImStorageBank& bank, const std::string& name) {
    CmTablePtr played;
    {
        const CmScopedCriticalSectionLock lock(mContext.mainLock);
        const CmTablePtr found = mContext.tables.FindTable(name);
        if (found && found->IsPlayedOnly() && bank.IsAtDirectory(found->GetParentPath()))
            played = mContext.tables.RemoveTable(name);
    }
    if (played) played->ReleaseAndDeactivate();
}

bool CmBankOperations::IsInUse(const ImStorageBank& bank, const std::string& name) const {
    const CmTablePtr table = mContext.tables.FindTable(name);
    return table && !table->IsPlayedOnly() && bank.IsAtDirectory(table->GetParentPath());
}

}  // namespace NmDatabase
