#include "Database/BankLoader/StorageBankLoader.h"

#include <unordered_set>
#include <utility>

#include "Database/Bank/BankFiles.h"
#include "Database/Bank/ConfigurationSerializer.h"
#include "Database/BankLoader/ProgressCounter.h"
#include "Database/Errors/DatabaseError.h"
#include "Database/Formats/CacheFileChecksum.h"
#include "Database/Formats/XmlCacheConfigHandler.h"

using NmError::CmError;
using NmFile::CmFile;
using NmFile::CmFileError;

namespace NmDatabase {

using RecoveryAction = ITableDatabase::RecoveryAction;

LoadResult StorageBankLoader::Load(SmRepairInfo* repairInfo) {
    if (std::optional<LoadResult> result = TryCacheFile()) return std::move(*result);
    if (std::optional<LoadResult> result = TryCatalogue(repairInfo)) return std::move(*result);
    return ListFolders(repairInfo);
}

void StorageBankLoader::Post(SmEventId id, SmSeverity severity, const std::string& message) {
    mEvents.PostEvent(mBank.CreateEvent(id, severity, message));
}

void StorageBankLoader::AddTable(SmTableBankCacheInformation& information, LoadResult& result) {
    LoadedTableEntry& entry = result.tables.emplace_back();
    entry.name = information.name;
    entry.tableBank = mBank.AddTableBank(std::move(information));
}

// --- The cache file ---

std::optional<LoadResult> StorageBankLoader::TryCacheFile() {
    if (!mStorage.FileExists(mBank.GetDirectory(), CacheFileName)) return std::nullopt;
    const CmFile file(mPath, CacheFileName);
    const std::string reading = "Reading existing cache file '" + file.GetPath();
    Post(SmEventId::ReadingCacheFileBegun, SmSeverity::Info, reading + "' begun!");
    LoadResult result;
    try {
        result = ReadCacheFile(file);
    } catch (const CmError& error) {
        if (IsCryptographicFailure(error)) throw;
        mSink.ClearTableBanks();
        SetCorruptCacheFileAside(error);
        return std::nullopt;
    }
    Post(SmEventId::ReadingCacheFileSucceeded, SmSeverity::Info, reading + "' completed successfully!");
    if (!mBank.IsWritable())
        Post(SmEventId::BankIsReadOnly, SmSeverity::Warning, "The bank '" + mPath + "' is a read only directory!");
    mSink.CacheFileRead();
    return result;
}

LoadResult StorageBankLoader::ReadCacheFile(const CmFile& file) {
    LoadResult result{SmLoadSource::CacheFile, {}, {}};
    try {
        VerifyChecksum(file);
        CmXmlCacheConfigHandler::ReadStorageBankCacheFile(
            file, [&](BankConfigurationVersion version, std::string& text) {
                SmTableBankCacheInformation information;
                if (version == BankConfigurationVersion::V12) {
                    CmXmlCacheConfigHandler::ReadTableCacheInformation(text, information);
                } else {
                    SmTableBankCacheInformationV11 old;
                    CmXmlCacheConfigHandler::ReadTableCacheInformationV11(text, old);
                    information = ConfigurationSerializer::ConvertTableCacheInformation(std::move(old), mBank);
                }
                AddTable(information, result);
            });
    } catch (const CmError& cause) {
        if (IsCryptographicFailure(cause)) throw;
        NM_THROW(CmFileError, "Error reading cache file '" + file.GetPath() + "' of bank!", CmFileError::ReadFile,
                 cause);
    }
    return result;
}

void StorageBankLoader::SetCorruptCacheFileAside(const CmError& error) {
    bool renamed = false;
    // Converting a password of format 1.1 may have deleted the file already.
    if (mBank.IsWritable() && mStorage.FileExists(mBank.GetDirectory(), CacheFileName)) {
        try {
            mStorage.ReplaceFile(mBank.GetDirectory(), CacheFileName, CorruptCacheFileName);
            renamed = true;
        } catch (const CmError&) {
            // The bank deletes the file before its first change.
        }
    }
    Post(SmEventId::ReadingCacheFileProblem, SmSeverity::Warning,
         "Reading existing CACHE.XML in " + mPath + "' failed" +
             (renamed ? ". Corrupt cache file has been renamed to 'cache.xml,corrupt'" : "") +
             " due to following error:\n\n" + error.GetDescription());
}

// --- The catalogue ---

std::optional<LoadResult> StorageBankLoader::TryCatalogue(SmRepairInfo* repairInfo) {
    if (!mCatalogue.IsConfigured()) return std::nullopt;
    Post(SmEventId::RebuildingCacheFileBegun, SmSeverity::Warning,
         "Rebuilding missing bank cache file from table database for '" + mPath + "'!");
    const std::string reading = "Reading existing table database for '" + mPath;
    Post(SmEventId::BankLoadingProgress, SmSeverity::Info, reading + "' begun.");
    LoadResult result{SmLoadSource::Catalogue, {}, {}};
    try {
        mCatalogue.List(mBank.GetName(), [&](ITableDatabase::TableData& row) {
            if (IsStopRequested(repairInfo)) {
                result = {SmLoadSource::Stopped, {}, {}};
                return false;
            }
            AddRow(row, result);
            return true;
        });
    } catch (const CmError& error) {
        if (IsCryptographicFailure(error)) throw;
        Post(SmEventId::BankLoadingProgress, SmSeverity::Warning,
             "Reading table database for storage '" + mPath + "' failed.\n\n" + error.GetDescription());
        mSink.ClearTableBanks();
        mCatalogue.Recreate(mBank.GetName(), mPath);
        return std::nullopt;
    }
    Post(SmEventId::BankLoadingProgress, SmSeverity::Info, reading + "' completed.");
    return result;
}

void StorageBankLoader::AddRow(ITableDatabase::TableData& row, LoadResult& result) {
    if (row.state < RecoveryAction::None || row.state > RecoveryAction::RestoreConfiguration)
        NM_THROW(CmDatabaseError, "StorageBankLoader::ReadTableDatabase got unknown recovery action value.");
    if (!IsValidTableName(row.name)) return;
    if (row.state == RecoveryAction::None) {
        SmTableBankCacheInformation information;
        CmXmlCacheConfigHandler::ReadTableCacheInformation(row.data, information);
        if (!IsValidTableName(information.name)) return;
        if (IsUpToDate(information)) return AddTable(information, result);
    }
    result.tables.push_back({std::move(row.name), nullptr, {}, row.state, std::move(row.data)});
}

// If the catalogue's disk has lost its last writes, the row of a live table can be from before its last split. The
// table would get the place of its former records, and one of the two would count as a copy of the other.
bool StorageBankLoader::IsUpToDate(const SmTableBankCacheInformation& row) const {
    if (!row.configuration.archiveSource.empty()) return true;
    try {
        const CmFile file(mPath + "/" + row.name, ConfigFileName);
        return ConfigurationSerializer::ReadTableConfigFile(file, nullptr).configuration == row.configuration;
    } catch (const CmError&) {
        return false;
    }
}

// --- The folders ---

LoadResult StorageBankLoader::ListFolders(SmRepairInfo* repairInfo) {
    Post(SmEventId::RebuildingCacheFileBegun, SmSeverity::Warning,
         "Rebuilding missing bank cache file for '" + mPath + "'. This can be a very time consuming operation!");
    const std::string listing = "Listing all files and folders of bank '" + mPath;
    Post(SmEventId::BankLoadingProgress, SmSeverity::Info, listing + "' begun!");
    std::map<std::string, std::uint64_t> files;
    std::set<std::string> folders;
    mStorage.IndexDirectory(mBank.GetDirectory(), files, folders);
    Post(SmEventId::BankLoadingProgress, SmSeverity::Info,
         listing + "' completed. It contained " + std::to_string(files.size()) + " files and " +
             std::to_string(folders.size()) + " folders.");

    LoadResult result{SmLoadSource::Listing, {}, {}};
    CmProgressCounter progress(folders.size());
    std::unordered_set<std::string_view, SmTableNameHash, SmTableNameEqual> seen;
    for (const std::string& name : folders) {
        if (IsStopRequested(repairInfo)) return {SmLoadSource::Stopped, {}, {}};
        if (!IsValidTableName(name)) {
            // For example "lost+found".
        } else if (const auto [first, isNew] = seen.insert(name); !isNew) {
            Post(SmEventId::BankLoadingProgress, SmSeverity::Warning,
                 "Table folder '" + name + "' of bank '" + mPath + "' is skipped because its name differs from '" +
                     std::string(*first) + "' only in case.");
        } else if (std::optional<LoadedTableEntry> entry = OpenFolder(name, repairInfo)) {
            if (entry->openResult.status == SmOpenStatus::Stopped) return {SmLoadSource::Stopped, {}, {}};
            result.tables.push_back(std::move(*entry));
        } else {
            result.skipped.push_back(name);
        }
        if (const std::optional<std::string> text = progress.Step())
            Post(SmEventId::BankLoadingProgress, SmSeverity::Info, "Table folder enumeration " + *text);
    }
    return result;
}

std::optional<LoadedTableEntry> StorageBankLoader::OpenFolder(const std::string& name, SmRepairInfo* repairInfo) {
    try {
        return mBank.OpenTableBankForRepair(name, repairInfo, SmRegisterTable::Yes);
    } catch (const CmError& error) {
        if (IsCryptographicFailure(error)) throw;
        mSink.TableSkipped();
        Post(SmEventId::BankLoadingProgress, SmSeverity::Warning,
             "Table folder '" + name + "' of bank '" + mPath + "' is skipped because it cannot be opened.\n\n" +
                 error.GetDescription());
        return std::nullopt;
    }
}

}  // namespace NmDatabase
