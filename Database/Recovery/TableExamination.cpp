// The part of TableRecoveryActionHandler that decides from a folder's own state what becomes of it.
#include "Database/Recovery/BankRecovery.h"

#include "Database/Bank/BankFiles.h"
#include "Database/Catalogue/TableDatabaseWrapper.h"
#include "Database/Recovery/RepairNames.h"
#include "Database/Storage/DatabaseStorage.h"
#include "Database/TableBank/TableBank.h"

using NmError::CmError;
using NmFile::CmDirectory;
using NmTimeStamp::CmTimeStamp;
using NmTimeStamp::SmStampKind;

namespace NmDatabase {
namespace {

enum class SmCondition { Usable, NeedsRepair, Unrepairable };

// Also reads the columns' time ranges from their files, unless the configuration file has them. In a read-only bank, a
// column that needs repair builds its indexes in memory each time it is opened.
SmCondition CheckColumns(CmTable& table, const OpenResult& opened, bool isNew) {
    const bool writable = table.GetTableBank()->IsWritable();
    try {
        const bool needsRepair = !isNew && table.NeedsRepair();
        if (needsRepair && writable) return SmCondition::NeedsRepair;
        // The configuration file of an archive still has the ranges of buffered records that were dropped later.
        const bool hasBuffered =
            !table.IsLiveTable() && table.GetConfiguration().preBufferMode == pre_buffer_mode_t::Disk;
        if (hasBuffered)
            for (CmColumnBank* const column : table.GetTableBank()->GetColumnBanks()) column->ClearTimeSlice();
        SmRepairInfo unwatched;
        if (isNew || needsRepair || !opened.cacheConsistent || hasBuffered) table.RefreshColumnBanks(unwatched);
        return SmCondition::Usable;
    } catch (const CmError& error) {
        if (IsSystemFailure(error) || IsCryptographicFailure(error)) throw;
        return writable ? SmCondition::Unrepairable : SmCondition::NeedsRepair;
    }
}

}  // namespace

void TableRecoveryActionHandler::OpenAndExamine(const std::string& name, SmSuspicion suspicion) {
    const LoadedTableEntry entry = mBank.OpenTableBankForRepair(name, &mRepairInfo, SmRegisterTable::Yes);
    if (entry.openResult.status == SmOpenStatus::Opened) Examine(entry, suspicion);
}

void TableRecoveryActionHandler::Examine(const LoadedTableEntry& entry, SmSuspicion suspicion) {
    const std::string& name = entry.name;
    const OpenResult& opened = entry.openResult;
    if (opened.temporaryMarkerFound) return DeleteIncompleteTable(name);
    if (opened.configurationUnreadable) return MoveUnrepairableTableAway(name);

    std::unique_ptr<CmTable> table = mFactory.CreateTable(entry.tableBank);
    // Another process makes it an archive when it has repaired it.
    if (!mBank.IsWritable() && opened.repairMarkerFound && table->IsLiveTable() && IsRepairName(name))
        table->SetArchiveSource(CmDatabaseStorage::ReadRepairFile(GetFolder(name)));
    CheckArchiveSource(*table);
    if (mBank.IsWritable() && IsSplitName(name, table->GetArchiveSource())) {
        mSplitFolders.push_back(name);
        return mBank.DetachTableBank(name);
    }
    if (opened.repairMarkerFound && mBank.IsWritable() && QueueIfMovedAside(*table)) return;

    const bool wasInterrupted = opened.repairMarkerFound || suspicion == SmSuspicion::Interrupted;
    SmCondition condition = wasInterrupted && mBank.IsWritable()
                                ? SmCondition::NeedsRepair
                                : CheckColumns(*table, opened, suspicion == SmSuspicion::NewAndEmpty);
    const bool isEmpty = condition == SmCondition::Usable && table->IsEmpty();
    // The process died before the copy got its marker.
    if (isEmpty && table->IsLiveTable() && IsNameOfCopy(name)) return DeleteIncompleteTable(name);
    if (isEmpty && !table->IsLiveTable()) {
        mEvents.PostEvent(mBank.CreateEvent(SmEventId::EmptyArchiveTableLoaded, SmSeverity::Warning,
                                            "Loaded empty archive table '" + name + "'"));
        condition = SmCondition::NeedsRepair;
    }

    if (condition == SmCondition::Usable) return Keep(std::move(table));
    if (condition == SmCondition::Unrepairable) return MoveUnrepairableTableAway(name);
    if (mBank.IsWritable()) return MoveTableAsideForRepair(std::move(table));
    mEvents.PostEvent(mBank.CreateEvent(SmEventId::RepairingTableSkipped, SmSeverity::Info,
                                        "Background repair of table '" + GetFolder(name).GetPath() +
                                            "' skipped since bank is not writable. The table will not be accessible!"));
    mBank.DetachTableBank(name);
}

void TableRecoveryActionHandler::DeleteIncompleteTable(const std::string& name) {
    if (!mBank.IsWritable()) return mBank.DetachTableBank(name);
    mBank.RemoveTableBank(name);
    DropRow(name);
}

// An interrupted split can leave a live table that names itself as its archive source. Returns true if it did.
bool TableRecoveryActionHandler::CheckArchiveSource(CmTable& table) {
    if (!NmCommon::EqualsNoCase(table.GetArchiveSource(), table.GetName())) return false;
    table.SetArchiveSource({});
    mEvents.PostEvent(table.MakeEvent(SmEventId::ArchiveSourceCorrected, SmSeverity::Warning,
                                      "The table " + table.GetName() + " in bank " + mBank.GetPath() +
                                          " was its own archive source. This has been corrected."));
    return true;
}

// Queues the folder for repair if it was moved aside for that, and returns whether it was. The repair marker alone does
// not prove it, because it is written before the move. A crash in between leaves a live table in its place with a
// marker that may be incomplete, and a repair would turn that table into an archive.
bool TableRecoveryActionHandler::QueueIfMovedAside(const CmTable& table) {
    const std::string name = table.GetName();
    const CmDirectory folder = GetFolder(name);
    if (!CmDatabaseStorage::RepairFileExists(folder)) return false;
    const std::string formerName = CmDatabaseStorage::ReadRepairFile(folder);
    if (table.IsLiveTable()) {
        if (!IsRepairName(name) || !IsValidTableName(formerName) || NmCommon::EqualsNoCase(formerName, name))
            return false;
        mFormerLiveFolders.emplace_back(name, formerName);
    } else if (!NmCommon::EqualsNoCase(formerName, table.GetArchiveSource())) {
        return false;
    }
    const auto row = mRows.find(name);
    if (row == mRows.end() || row->second != RecoveryAction::RepairInBackground)
        PutRow(name, RecoveryAction::RepairInBackground, {});
    mBank.DetachTableBank(name);
    mResult.directoriesToRepair.push_back(folder);
    return true;
}

// An archive is missing from the bank until it is repaired. A live table is made again from its former folder.
void TableRecoveryActionHandler::MoveTableAsideForRepair(std::unique_ptr<CmTable> table) {
    const std::string name = table->GetName();
    const std::string repairName = TakeFreeName(MakeRepairName(name, CmTimeStamp(SmStampKind::Now)));
    table->GetTableBank()->MarkForRepair();
    PutRow(repairName, RecoveryAction::RepairInBackground, {});
    if (table->IsLiveTable()) PutRow(name, RecoveryAction::Recreate, TableDatabaseWrapper::GetTableData(*table));
    MoveFolder(name, repairName);
    mResult.directoriesToRepair.push_back(GetFolder(repairName));

    mBank.DetachTableBank(name);
    if (table->IsLiveTable())
        mFormerLiveFolders.emplace_back(repairName, name);
    else
        DropRow(name);
}

void TableRecoveryActionHandler::MoveUnrepairableTableAway(const std::string& name) {
    if (!mBank.IsWritable()) NM_THROW(CmError, "Configuration file is unreadable in table: " + name);
    const CmDirectory target(mBank.GetPath() + UnrepairableFolderSuffix,
                             FormatRepairTimeStamp(CmTimeStamp(SmStampKind::Now)));
    mBank.BeginChange();
    CmDatabaseStorage::CreateDirectoryIfMissing(target, SmRecursion::Recursive);
    MoveDirectoryWithRetry(GetFolder(name), target + name);
    mBank.DetachTableBank(name);
    mEvents.PostEvent(
        mBank.CreateEventWithDetails(name, {}, {}, SmEventId::UnrepairableTableMoved, SmSeverity::Warning,
                                     "Moved unrepairable table '" + GetFolder(name).GetPath() + "' away."));
    DropRow(name);
}

void TableRecoveryActionHandler::Keep(std::unique_ptr<CmTable> table) {
    const std::string name = table->GetName();
    if (mCatalogue.IsConfigured()) PutRow(name, RecoveryAction::None, TableDatabaseWrapper::GetTableData(*table));
    mResult.tables.emplace(name, std::move(table));
}

}  // namespace NmDatabase
