#include "Database/Recovery/BankRecovery.h"

#include <algorithm>
#include <chrono>
#include <cstdlib>
#include <iterator>
#include <string_view>
#include <thread>

#include "Database/Bank/BankConfigurationHelper.h"
#include "Database/Bank/BankFiles.h"
#include "Database/Bank/ConfigurationSerializer.h"
#include "Database/BankLoader/TableIntegrityProgress.h"
#include "Database/Formats/XmlCacheConfigHandler.h"
#include "Database/Recovery/RepairNames.h"
#include "Database/Storage/DatabaseStorage.h"
#include "Database/TableBank/TableBank.h"

using NmError::CmError;
using NmFile::CmDirectory;
using NmFile::CmFile;

namespace NmDatabase {
namespace {

SmTableBankCacheInformation ParseRow(const LoadedTableEntry& row) {
    SmTableBankCacheInformation information;
    std::string text = row.data;
    CmXmlCacheConfigHandler::ReadTableCacheInformation(text, information);
    information.name = row.name;
    return information;
}

SmTableConfiguration ReadConfiguration(const CmDirectory& folder, ImStorageBank& bank) {
    return ConfigurationSerializer::ReadTableConfigFile(BankConfigurationHelper::FindConfigFile(folder), &bank)
        .configuration;
}

// An unreadable file is not lost. An interrupted split can leave a folder without any files, which is made again with
// the settings of the former one.
bool HasLostConfiguration(const CmDirectory& folder) {
    std::map<std::string, std::uint64_t> files;
    std::set<std::string> columns;
    CmDatabaseStorage::IndexDirectory(folder, files, columns);
    return !files.contains(ConfigFileName) && !files.contains(ConfigCopyFileName) &&
           columns.contains(MediaColumnName) && CmDatabaseStorage::CountFiles(folder + MediaColumnName) != 0;
}

// Creates a live table whose records are in another folder now. As after a split, its place is later than theirs.
void CreateSuccessor(SmTableBankCacheInformation live, const CmDirectory& bank) {
    auto& metaData = live.configuration.metaData;
    if (const auto place = metaData.find(RecordingPlaceKey); place != metaData.end())
        place->second = std::to_string(std::strtoll(place->second.c_str(), nullptr, 10) + 1);
    CmTableBank::CreateTableFolder(live, bank);
}

void WriteConfiguration(const CmDirectory& folder, const SmTableConfiguration& configuration) {
    BankConfigurationHelper::WriteConfigFile(
        folder, [&](const CmFile& file) { ConfigurationSerializer::WriteTableConfigFile(file, configuration); });
}

}  // namespace

template <class Step>
bool TableRecoveryActionHandler::RunStep(const std::string& name, const Step& step) {
    if (mRepairInfo.IsStopRequested()) return false;
    try {
        step();
        return true;
    } catch (const CmError& error) {
        try {
            if (!mResult.tables.contains(name)) mBank.DetachTableBank(name);
        } catch (const CmError&) {
            // It was not attached.
        }
        if (mRepairInfo.IsStopRequested()) return false;
        mResult.postponed.insert(name);
        if (mIsRetry) return false;
        mEvents.PostEvent(
            mBank.CreateEventWithDetails(name, {}, {}, SmEventId::BankLoadingProgress, SmSeverity::Warning,
                                         "Table folder '" + name + "' of bank '" + mBank.GetPath() +
                                             "' is skipped because it cannot be loaded.\n\n" + error.GetDescription()));
        return false;
    }
}

std::optional<SmRecoveredBank> TableRecoveryActionHandler::RecoverTables(LoadResult loaded) {
    mResult.postponed.insert(loaded.skipped.begin(), loaded.skipped.end());
    const bool listed = loaded.source == SmLoadSource::Listing || loaded.source == SmLoadSource::NewBank;
    if (!listed) ListFolders();
    ReadRows(loaded);
    return HandleTables(std::move(loaded), listed);
}

std::optional<SmRecoveredBank> TableRecoveryActionHandler::RecoverPostponed(const CmNameSet& names) {
    mIsRetry = true;
    ListFolders();
    mTakenNames.insert(mFolders.begin(), mFolders.end());
    mTakenNames.insert(names.begin(), names.end());
    std::erase_if(mFolders, [&](const std::string& name) { return !names.contains(name); });
    LoadResult loaded{SmLoadSource::Catalogue, {}, {}};
    if (mCatalogue.IsConfigured())
        mCatalogue.List(mBank.GetName(), [&](ITableDatabase::TableData& row) {
            mRows.emplace(row.name, row.state);
            if (names.contains(row.name))
                loaded.tables.push_back({std::move(row.name), nullptr, {}, row.state, std::move(row.data)});
            return true;
        });
    return HandleTables(std::move(loaded), /*listed=*/false);
}

std::optional<SmRecoveredBank> TableRecoveryActionHandler::HandleTables(LoadResult loaded, bool listed) {
    mEntries = std::move(loaded.tables);
    const std::vector<std::string> unnamedFolders = FindUnnamedFolders();

    TableIntegrityProgress progress(mBank, mEntries.size(), mEvents, /*minimumTotal=*/0, loaded.source);
    for (LoadedTableEntry& entry : mEntries) {
        RunStep(entry.name, [&] {
            if (!entry.tableBank) return HandleRecoveryActions(entry);
            if (listed) return Examine(entry, SmSuspicion::Examine);
            LoadListedTable(entry);
        });
        if (mRepairInfo.IsStopRequested()) return std::nullopt;
        progress.Step();
    }
    for (const std::string& name : unnamedFolders) LoadFolder(name);
    if (!mBank.IsWritable() && !mIsRetry) LoadRecentFolders();  // Later, the other tables are in use.
    for (const auto& folder : std::exchange(mFormerLiveFolders, {}))
        // Leave the repair to the next start. It would turn the folder into an ordinary archive, from which the live
        // table could no longer be restored.
        if (!RunStep(folder.first, [&] { RestoreLiveTable(folder.first, folder.second); })) {
            mResult.directoriesToRepair.remove(GetFolder(folder.first));
            mResult.postponed.insert(folder.second);
        }
    for (const std::string& name : std::exchange(mSplitFolders, {}))
        RunStep(name, [&] { HandleRecoveryActionResolveTemporary(name); });
    std::erase_if(mResult.postponed, [this](const std::string& name) {
        // Another process may have renamed the folder since, or have begun to delete it.
        const bool isGone = !mBank.IsWritable() && !CmFile(GetFolder(name).GetPath(), ConfigFileName).IsRegular();
        return isGone || mResult.tables.contains(name);
    });

    if (mRepairInfo.IsStopRequested()) return std::nullopt;
    return std::move(mResult);
}

void TableRecoveryActionHandler::ListFolders() {
    std::map<std::string, std::uint64_t> files;
    CmDatabaseStorage::IndexDirectory(mBank.GetDirectory(), files, mFolders);
    std::erase_if(mFolders, [](const std::string& name) { return !IsValidTableName(name); });
}

void TableRecoveryActionHandler::LoadFolder(const std::string& name) {
    RunStep(name, [&] {
        if (mResult.tables.contains(name)) NM_THROW(CmError, "Its name differs from another's only in case.");
        OpenAndExamine(name, SmSuspicion::Examine);
    });
}

// Another process may record into a read-only bank. If it has split a table since the folders were listed, the records
// are in a folder with a new name.
void TableRecoveryActionHandler::LoadRecentFolders() {
    CmNameSet recent;
    std::set<std::pair<std::string, std::uint64_t>> tried;  // With their inodes, because a split uses a name twice.
    // For a moment, the folder has a name that the next split of the table will use again.
    const auto isBeingSplit = [this](const std::string& name) {
        if (!NmCommon::EndsWithNoCase(name, SplitSuffix)) return false;
        const auto loaded = mResult.tables.find(name);
        return loaded == mResult.tables.end() ||
               loaded->second->GetTableBank()->GetFolderInode() != CmFollowedFolder::FindInode(GetFolder(name));
    };
    // A listing can miss a folder that is being renamed, and a split renames it twice.
    constexpr int enoughListings = 3, mostListings = 1000;
    for (int same = 0, all = 0; same < enoughListings && all < mostListings; ++same, ++all) {
        if (mRepairInfo.IsStopRequested()) return;
        ListFolders();
        for (const std::string& name : mFolders) {
            if (name.ends_with(DeletionSuffix)) continue;
            if (!mResult.tables.contains(name) &&
                tried.emplace(name, CmFollowedFolder::FindInode(GetFolder(name))).second) {
                LoadFolder(name);
                recent.insert(name);
            } else if (!isBeingSplit(name)) {
                continue;
            }
            same = -1;
        }
        if (same == -1) std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    // The live table is played last. So what was recorded after it was loaded waits for the next opening of the bank.
    std::erase_if(mResult.tables, [&](const auto& each) {
        const auto live = mResult.tables.find(each.second->GetArchiveSource());
        if (live == mResult.tables.end()) return false;
        const std::uint64_t folder = each.second->GetTableBank()->GetFolderInode();
        const bool isSameFolder = folder != 0 && folder == live->second->GetTableBank()->GetFolderInode();
        const bool isLater = each.second->GetRecordingPlace() > live->second->GetRecordingPlace();
        // The next split may have taken the temporary name of the one that was listed.
        const bool isRecent = recent.contains(each.first) || IsSplitName(each.first, each.second->GetArchiveSource());
        if (!isSameFolder && !(isLater && isRecent)) return false;
        mResult.postponed.erase(each.first);
        mBank.DetachTableBank(each.first);
        return true;
    });
}

// Returns the folders that neither the loader's entries nor the catalogue's rows name.
std::vector<std::string> TableRecoveryActionHandler::FindUnnamedFolders() const {
    std::vector<std::string_view> named;
    named.reserve(mEntries.size());
    for (const LoadedTableEntry& entry : mEntries) named.push_back(entry.name);
    std::sort(named.begin(), named.end());
    std::vector<std::string> unnamed;
    std::set_difference(mFolders.begin(), mFolders.end(), named.begin(), named.end(), std::back_inserter(unnamed));
    return unnamed;
}

// The cache file lists only the tables that were in use, so the rows of all others are added to its entries.
void TableRecoveryActionHandler::ReadRows(LoadResult& loaded) {
    if (loaded.source == SmLoadSource::Catalogue)
        for (const LoadedTableEntry& entry : loaded.tables) mRows.emplace(entry.name, entry.state);
    if (loaded.source != SmLoadSource::CacheFile || !mCatalogue.IsConfigured()) return;

    CmNameSet cached;
    for (const LoadedTableEntry& entry : loaded.tables) cached.insert(entry.name);
    try {
        mCatalogue.List(mBank.GetName(), [&](ITableDatabase::TableData& row) {
            mRows.emplace(row.name, row.state);
            if (IsValidTableName(row.name) && !cached.contains(row.name))
                loaded.tables.push_back({std::move(row.name), nullptr, {}, row.state, std::move(row.data)});
            return true;
        });
    } catch (const CmError&) {
        // Without a readable catalogue, the folders tell enough to load the bank, and each of them gets a new row.
        mCatalogue.Recreate(mBank.GetName(), mBank.GetPath());
        mRows.clear();
    }
}

// According to the cache file or the catalogue, the table was closed properly. So its folder is not opened.
void TableRecoveryActionHandler::LoadListedTable(LoadedTableEntry& entry) {
    if (!mFolders.contains(entry.name)) {
        mBank.DetachTableBank(entry.name);
        return DropRow(entry.name);
    }
    std::unique_ptr<CmTable> table = mFactory.CreateTable(entry.tableBank);
    const bool corrected = CheckArchiveSource(*table);
    if (!table->IsLiveTable() && table->IsEmpty()) return Examine(entry, SmSuspicion::Examine);
    // A row that still says Repair does no harm, and rewriting it would cost every live table a transaction.
    const auto row = mRows.find(entry.name);
    if (corrected || row == mRows.end() ||
        (row->second != RecoveryAction::None && row->second != RecoveryAction::Repair))
        return Keep(std::move(table));
    mResult.tables.emplace(entry.name, std::move(table));
}

void TableRecoveryActionHandler::HandleRecoveryActions(const LoadedTableEntry& row) {
    const bool exists = FolderExists(row.name);
    if (!mBank.IsWritable()) {
        if (exists) OpenAndExamine(row.name, SmSuspicion::Examine);
        return;
    }
    // If a folder has lost its settings, only the row still has them.
    const bool hasSettings =
        (row.state == RecoveryAction::None || row.state == RecoveryAction::Repair) && !row.data.empty();
    if (exists && hasSettings && HasLostConfiguration(GetFolder(row.name)))
        return HandleRecoveryActionRestoreConfiguration(row);
    switch (row.state) {
        case RecoveryAction::Repair:
            return exists ? OpenAndExamine(row.name, SmSuspicion::Interrupted) : DropRow(row.name);
        case RecoveryAction::Recreate:
            return exists ? OpenAndExamine(row.name, SmSuspicion::Examine) : HandleRecoveryActionRecreate(row);
        case RecoveryAction::ResolveTemporary:
            // A split writes a row without data for its temporary folder. Any other row belongs to a live table, whose
            // name may have the same suffix.
            if (!NmCommon::EndsWithNoCase(row.name, SplitSuffix) || !row.data.empty())
                return exists ? OpenAndExamine(row.name, SmSuspicion::Interrupted) : HandleRecoveryActionRecreate(row);
            return exists ? mSplitFolders.push_back(row.name) : DropRow(row.name);
        case RecoveryAction::RestoreConfiguration:
            return exists ? HandleRecoveryActionRestoreConfiguration(row) : DropRow(row.name);
        // The folder itself shows whether it is incomplete. The row does not: if the catalogue's disk has lost its last
        // writes, it can say so of any table.
        case RecoveryAction::Delete:
        case RecoveryAction::None:
        case RecoveryAction::RepairInBackground:
            break;
    }
    exists ? OpenAndExamine(row.name, SmSuspicion::Examine) : DropRow(row.name);
}

void TableRecoveryActionHandler::HandleRecoveryActionRecreate(const LoadedTableEntry& row) {
    SmTableBankCacheInformation information = ParseRow(row);
    mBank.BeginChange();
    CreateSuccessor(std::move(information), mBank.GetDirectory());
    OpenAndExamine(row.name, SmSuspicion::NewAndEmpty);
}

void TableRecoveryActionHandler::HandleRecoveryActionRestoreConfiguration(const LoadedTableEntry& row) {
    mBank.BeginChange();
    // The columns' cached values are left out: records may have been added since the row was written.
    WriteConfiguration(GetFolder(row.name), ParseRow(row).configuration);
    OpenAndExamine(row.name, SmSuspicion::Examine);
}

// The folder holds the records that an interrupted split had taken from a live table. They become a local archive.
void TableRecoveryActionHandler::HandleRecoveryActionResolveTemporary(const std::string& name) {
    std::string liveName = ReadConfiguration(GetFolder(name), mBank).archiveSource;
    if (liveName.empty()) liveName = name.substr(0, name.size() - SplitSuffix.size());
    RestoreLiveTable(name, liveName);

    const std::string archiveName = TakeFreeName(CmTableManager::MakeLocalTableName(liveName));
    PutRow(archiveName, RecoveryAction::Repair, {});
    MoveFolder(name, archiveName);
    DropRow(name);
    RunStep(archiveName, [&] { OpenAndExamine(archiveName, SmSuspicion::Interrupted); });
}

// Creates a missing live table again, with the settings from a folder that was taken from it. Then the folder gets the
// live table as its archive source, so that the live table is not created again after a client has deleted it.
void TableRecoveryActionHandler::RestoreLiveTable(const std::string& folder, const std::string& liveName) {
    CheckTableName(liveName);
    SmTableConfiguration configuration = ReadConfiguration(GetFolder(folder), mBank);
    mBank.BeginChange();
    CmNameSet columns;
    for (const SmStandardColumn& column : StandardColumns)
        if (CmDatabaseStorage::DirectoryExists(GetFolder(folder) + std::string(column.name)))
            columns.emplace(column.name);

    if (const auto loaded = mResult.tables.find(liveName); loaded != mResult.tables.end()) {
        CmTable& table = *loaded->second;
        // A crash can leave a new folder that has its configuration, but not all of its columns.
        if (table.GetTableBank()->GetColumnBanks().size() < columns.size()) {
            const CmScopedTableOpen open(table);
            table.CreateMissingTableColumns(columns);
            PutRow(liveName, RecoveryAction::None, TableDatabaseWrapper::GetTableData(table));
        }
    } else if (!FolderExists(liveName)) {
        SmTableBankCacheInformation live{liveName, 0, {}, configuration};
        live.configuration.archiveSource.clear();
        for (const std::string& column : columns) live.columns.push_back({.name = column});
        CreateSuccessor(std::move(live), mBank.GetDirectory());
        RunStep(liveName, [&] { OpenAndExamine(liveName, SmSuspicion::NewAndEmpty); });
    }
    if (!mResult.tables.contains(liveName) && !IsInUse(liveName))
        NM_THROW(CmError, "Its live table '" + liveName + "' could not be loaded.");
    if (!configuration.archiveSource.empty()) return;
    configuration.archiveSource = liveName;
    WriteConfiguration(GetFolder(folder), configuration);
}

// Returns true if the bank has been opened earlier and has the table. One that is only played stands for a folder that
// is being recovered.
bool TableRecoveryActionHandler::IsInUse(const std::string& name) const {
    const std::shared_ptr<CmTable> table = mOtherTables.FindTable(name);
    return table && !table->IsPlayedOnly() && mBank.IsAtDirectory(table->GetParentPath());
}

bool TableRecoveryActionHandler::FolderExists(const std::string& name) const {
    return CmDatabaseStorage::DirectoryExists(GetFolder(name));
}

std::string TableRecoveryActionHandler::TakeFreeName(const std::string& stem) {
    if (mTakenNames.empty()) {
        mTakenNames.insert(mFolders.begin(), mFolders.end());
        for (const LoadedTableEntry& entry : mEntries) mTakenNames.insert(entry.name);
    }
    const std::string name = FindFreeName(stem, {}, [this](const std::string& candidate) {
        return mTakenNames.contains(candidate) || mOtherTables.HasTable(candidate) ||
               GetFolder(candidate).GetState() != NmFile::SmDirectoryState::Missing;
    });
    mTakenNames.insert(name);
    return name;
}

// If the disk fails, the folder can have either name, so the next attempt looks for both.
void TableRecoveryActionHandler::MoveFolder(const std::string& name, const std::string& newName) {
    mResult.postponed.insert(newName);
    MoveDirectoryWithRetry(GetFolder(name), GetFolder(newName));
    mResult.postponed.erase(newName);
}

void TableRecoveryActionHandler::PutRow(const std::string& name, RecoveryAction action, const std::string& data) {
    if (!mBank.IsWritable() || !mCatalogue.IsConfigured()) return;
    if (mRows.contains(name))
        mCatalogue.Update(mBank.GetName(), name, action, data);
    else
        mCatalogue.Add(mBank.GetName(), name, action, data);
    mRows[name] = action;
}

void TableRecoveryActionHandler::DropRow(const std::string& name) {
    if (!mBank.IsWritable() || !mRows.contains(name)) return;
    mCatalogue.Delete(mBank.GetName(), name);
    mRows.erase(name);
}

}  // namespace NmDatabase
