// The operations of CmTableLifeCycle that create tables and columns.
#include "Database/Engine/TableLifeCycle.h"

#include "Database/Bank/BankFiles.h"
#include "Database/Engine/TableChanges.h"

using NmError::CmError;
using NmFile::CmDirectory;
using NmThread::CmScopedCriticalSectionLock;

namespace NmDatabase {
namespace {

// Wraps every error except a CmTableError, which it lets through.
template <class Work>
CmTablePtr WrapCreation(const std::string& location, const std::string& message, const Work& work) {
    try {
        return work();
    } catch (const CmTableError&) {
        throw;
    } catch (const CmError& cause) {
        throw CmTableError(location, message, CmTableError::Open, cause);
    }
}

bool HasFolderInAnyCase(const CmDirectory& directory, const std::string& name) {
    std::map<std::string, std::uint64_t> files;
    std::set<std::string> folders;
    CmDatabaseStorage::IndexDirectory(directory, files, folders);
    return CmNameSet(folders.begin(), folders.end()).contains(name);
}

// FAT drops the dots and blanks at the end of a new folder's name, so nobody would find the table after a restart.
void CheckFolderName(const CmDirectory& directory, const std::string& name) {
    const std::string kept = name.substr(0, name.find_last_not_of(". ") + 1);
    if (kept != name && HasFolderInAnyCase(directory, kept) && !HasFolderInAnyCase(directory, name))
        NM_THROW(CmError, "The disk shortens the name '" + name + "' to '" + kept + "'. Choose another one.");
}

}  // namespace

CmNameSet CmTableLifeCycle::GetStandardColumnIds(SmColumnSet columns) {
    if (columns == SmColumnSet::None) return {};
    CmNameSet ids{MediaColumnName, CommitSequenceColumnName, MotionColumnName, MotionLevelGridColumnName};
    if (columns == SmColumnSet::StandardWithSignature) ids.insert(SignatureColumnName);
    return ids;
}

CmTablePtr CmTableLifeCycle::CreateOrOpenTable(const SmCreateTable& request, RecoveryAction action) {
    return WrapCreation(NM_LOCATION, "Error creating table '" + request.name + "'!", [&] {
        mContext.CheckTableReserved(request.name);
        const CmTablePtr table = mContext.tables.FindTable(request.name);
        return table && IsNameTaken(request.name, request.bankDirectory) ? OpenExistingTable(table, request)
                                                                         : CreateAndOpenTable(request, action);
    });
}

CmTablePtr CmTableLifeCycle::CreateTableExclusively(const SmCreateTable& request, RecoveryAction action) {
    return WrapCreation(NM_LOCATION, "Error creating table '" + request.name + "' exclusively!", [&] {
        mContext.CheckTableReserved(request.name);
        if (mContext.tables.HasTable(request.name))
            NM_THROW(CmTableError, "Table '" + request.name + "' already exist!", CmTableError::AlreadyExists);
        return CreateAndOpenTable(request, action);
    });
}

CmTablePtr CmTableLifeCycle::OpenExistingTable(const CmTablePtr& table, const SmCreateTable& request) {
    if (CmDirectory(table->GetParentPath()) != request.bankDirectory)
        NM_THROW(CmTableError,
                 "Cannot create table '" + request.name + "'. There is a table with the same name in bank " +
                     table->GetParentPath(),
                 CmTableError::AlreadyExists);
    if (table->IsPlayedOnly()) table->ThrowIfNotActive();
    const CmScopedTableOpen open(*table);
    SmTableConfigurationUpdate update;
    // Most clients that only want to write give no texts.
    if (!request.description.empty()) update.description = request.description;
    if (!request.group.empty()) update.group = request.group;
    const bool changed = table->ApplyConfiguration(update);
    CreateMissingColumns(*table, GetStandardColumnIds(request.columns));
    if (ApplyPostponedOfflineConfigurationOfTable(*table) || changed) UpdateTableDatabaseData(*table);
    table->Open();
    return table;
}

void CmTableLifeCycle::CreateMissingColumns(CmTable& table, const CmNameSet& columns) {
    const CmScopedTableOpen open(table);
    if (table.HasTableColumns(columns)) return;
    const CmScopedCriticalSectionLock lock(table.GetLock());
    ChangeTable(table, RecoveryAction::Repair, [&] { table.CreateMissingTableColumns(columns); });
}

// What was encrypted must not be recorded in the clear because its disk is away or its table was handed over.
void CmTableLifeCycle::CopySettings(const CmTable& former, CmTable& table) {
    const SmTableConfiguration settings = former.GetConfiguration();
    const SmTableEncryption encryption = former.GetEncryption();
    SmTableConfigurationUpdate update;
    update.preBufferMode = settings.preBufferMode;
    update.bufferedTimeToKeep = settings.bufferedTimeToKeep;
    update.pruneDataDuringArchiving = former.GetPruneDataDuringArchiving();
    update.monitorLiveTableForOldData = former.GetMonitorLiveTableForOldData();
    table.ApplyConfiguration(update);
    if (former.GetTableBank()->IsSigned()) table.EnableSigning();
    table.SetEncryption(GetPasswordSelection(GetBankOfTable(table), encryption.password), {}, encryption);
    table.SaveConfiguration();
}

CmTablePtr CmTableLifeCycle::CreateAndOpenTable(const SmCreateTable& request, RecoveryAction action) {
    CheckNewTableName(request.name);
    const CmTablePtr former = mContext.FindFormerTable(request.name);
    const CmTablePtr table = CreateTableInBank(request);
    try {
        table->Open();
        if (former) CopySettings(*former, *table);
        ApplyPostponedOfflineConfigurationOfTable(*table);
        SkipMissedChanges(*table);
        // The table can be found by now, and a client that configures it writes the same row.
        const CmScopedCriticalSectionLock lock(table->GetLock());
        UpdateTableDatabase(*table, action);
    } catch (const CmError&) {
        DiscardNewTable(*table);
        throw;
    }
    return table;
}

CmTablePtr CmTableLifeCycle::CreateTableInBank(const SmCreateTable& request) {
    if (request.bankDirectory.GetPath().empty())
        NM_THROW(CmTableError, "Cannot create table in directory with empty name", CmTableError::EmptyDirectoryName);
    const CmScopedCriticalSectionLock bankWriteLock(mContext.bankWriteLocks.Get(request.bankDirectory));
    ImStorageBank& bank = mContext.banks.FindExistingBank(request.bankDirectory);
    CheckNewTable(bank, request.name);
    AddToTableDatabase(bank, request.name, RecoveryAction::Delete);
    try {
        std::unique_ptr<CmTable> table = mContext.CreateTable(
            bank.CreateTableBank(request.name, request.description, request.group, request.deviceType));
        CheckFolderName(bank.GetDirectory(), request.name);
        {
            const CmScopedTableOpen open(*table);
            table->CreateTableColumns(GetStandardColumnIds(request.columns));
        }
        return RegisterNewTable(std::move(table));
    } catch (const CmError&) {
        DiscardNewFolder(bank, request.name);
        throw;
    }
}

// A live table that can only be played does not keep its camera from being recorded in another bank.
bool CmTableLifeCycle::IsNameTaken(const std::string& name, const CmDirectory& bankDirectory) const {
    if (const CmTablePtr table = mContext.tables.FindTable(name))
        return CanBeWritten(*table) || !table->IsLiveTable() || CmDirectory(table->GetParentPath()) == bankDirectory;
    return mContext.waitingTables.IsArriving(name) ||
           mContext.waitingTables.GetTables(bankDirectory, SmTableWait::ForDiskCheck).contains(name);
}

CmTablePtr CmTableLifeCycle::RegisterNewTable(std::unique_ptr<CmTable>&& table) {
    const std::string name = table->GetName();
    CmTablePtr registered, played;
    {
        const CmScopedCriticalSectionLock lock(mContext.mainLock);
        mContext.CheckBankIsInUse(*table);
        if (IsNameTaken(name, table->GetParentPath()))
            NM_THROW(CmTableError, "Table '" + name + "' already exists!", CmTableError::AlreadyExists);
        played = mContext.tables.RemoveTable(name);
        registered = mContext.tables.AddTable(name, std::move(table));
    }
    if (!played) return registered;
    played->ReleaseAndDeactivate();
    mContext.waitingTables.Add(played->GetParentPath(), name, {.wait = SmTableWait::ForDiskCheck});
    played->PostEvent(SmEventId::BankLoadingProgress, SmSeverity::Warning,
                      "The table '" + name + "' is now recorded in the bank '" + registered->GetParentPath() +
                          "', because the disk of '" + played->GetParentPath() +
                          "' cannot be written. A disk check brings back the last recordings there.");
    return registered;
}

template <class Create>
std::unique_ptr<CmTable> CmTableLifeCycle::CreateUnregisteredTable(ImStorageBank& bank, const std::string& name,
                                                                   const Create& create) {
    CheckNewTable(bank, name);
    AddToTableDatabase(bank, name, RecoveryAction::Delete);
    try {
        bank.BeginChange();
        return mContext.CreateTable(create());
    } catch (const CmError&) {
        DiscardNewFolder(bank, name);
        throw;
    }
}

std::unique_ptr<CmTable> CmTableLifeCycle::CreateTableFromSettings(ImStorageBank& bank,
                                                                   const SmTableBankCacheInformation& settings) {
    return CreateUnregisteredTable(bank, settings.name, [&] {
        CmTableBank::CreateTableFolder(settings, bank.GetDirectory());
        const std::shared_ptr<CmTableBank> tableBank = bank.CreateTableBankFromRepair(settings.name);
        bank.AttachTableBank(tableBank);
        return tableBank;
    });
}

std::unique_ptr<CmTable> CmTableLifeCycle::CreateTableWithoutFiles(ImStorageBank& bank,
                                                                   const SmTableBankCacheInformation& settings) {
    return CreateUnregisteredTable(bank, settings.name, [&] {
        CmTableBank::CreateEmptyFolders(settings, bank.GetDirectory());
        return bank.AddTableBank(settings);
    });
}

// The new table's row will tell recovery to delete the folder until the table is complete. So this makes sure that
// there is no such folder yet, which could hold records.
void CmTableLifeCycle::CheckNewTable(ImStorageBank& bank, const std::string& name) {
    WrapErrors<CmTableError>(NM_LOCATION, "Error creating table '" + name + "'!", CmTableError::Open, [&] {
        CheckTableName(name);
        EnsureWritable(bank);
        bank.BeginChange();
        if (!mContext.tables.HasTable(name) && IsNameTaken(name, bank.GetDirectory()))
            NM_THROW(CmError,
                     "The table exists, but it cannot be opened now. The log says why: its disk may be full, or its "
                     "password missing.");
        const CmDirectory folder = bank.GetDirectory() + name;
        if (folder.GetState() == NmFile::SmDirectoryState::Missing) return;
        // The marker shows that an earlier deletion has failed halfway. Finish it, as the next start would. An import
        // or a copy uses the same marker, but has reserved the name.
        if (!CmDatabaseStorage::FileExists(folder, TemporaryFileName))
            NM_THROW(CmError, "Table directory already exists");
        bank.BeginChange();
        CmTableBank::DeleteTableFolder(folder);
    });
}

void CmTableLifeCycle::AddToTableDatabase(const ImStorageBank& bank, const std::string& name, RecoveryAction action) {
    try {
        mContext.catalogue.Add(bank.GetName(), name, action);
    } catch (const CmError&) {
        // There may be a row of this name already. The catalogue ignores case, but the file system does not, so it can
        // belong to an existing folder whose name differs only in case. Replace the row only if there is none.
        if (HasFolderInAnyCase(bank.GetDirectory(), name) ||
            !Attempt([&] { mContext.catalogue.GetTableDatabase()->Delete(bank.GetName(), name); }))
            throw;
        mContext.catalogue.Add(bank.GetName(), name, action);
    }
}

void CmTableLifeCycle::DiscardNewTable(CmTable& table) {
    const CmTablePtr registered = mContext.tables.FindTable(table.GetName());
    if (registered.get() == &table) mContext.tables.RemoveTable(table.GetName());
    table.ReleaseAndDeactivate();
    if (ImStorageBank* const bank = table.GetStorageBank()) DiscardNewFolder(*bank, table.GetName());
}

void CmTableLifeCycle::DiscardNewFolder(ImStorageBank& bank, const std::string& name) {
    Attempt([&] { bank.DetachTableBank(name); });
    const bool isDeleted = Attempt([&] {
        bank.BeginChange();
        CmTableBank::DeleteTableFolder(bank.GetDirectory() + name);
    });
    // Otherwise the next disk check examines the folder. Until then, nobody can create a table of this name.
    if (isDeleted)
        Attempt([&] { mContext.catalogue.RemoveFromTableDatabase(bank.GetName(), name); });
    else
        mContext.waitingTables.Add(bank.GetDirectory(), name, {.wait = SmTableWait::ForDiskCheck});
}

void CmTableLifeCycle::CreateTableColumn(CmTable& table, const std::string& column, SmCreateColumn mode) {
    // The lock keeps a split from writing the same catalogue row meanwhile.
    const CmScopedCriticalSectionLock lock(table.GetLock());
    table.ThrowIfNotActive();
    const auto create = [&] {
        const CmScopedColumn created(table, mode == SmCreateColumn::Exclusively
                                                ? table.CreateTableColumnExclusively(column)
                                                : table.CreateAndOpenTableColumn(column));
    };
    // When a bank is loaded from the catalogue, a table gets only the columns that its row names.
    if (table.HasTableColumns({column}) || FindStandardColumn(column) == nullptr) return create();
    ChangeTable(table, RecoveryAction::Repair, create);
}

}  // namespace NmDatabase
