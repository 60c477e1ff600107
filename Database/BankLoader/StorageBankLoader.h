// Finds the tables of an existing bank. It tries "cache.xml", then the catalogue, and last a listing of the folders,
// which is the only way that looks at the tables on the disk.
//
// A source that fails is reported, and the next one is tried. A CryptographicError ends the load, because every source
// would meet it. One loader serves one load, on the thread that holds the bank's lock.
#pragma once

#include <memory>
#include <optional>
#include <string>

#include "Database/Bank/ImStorageBank.h"
#include "Database/Catalogue/ITableDatabase.h"
#include "Database/Events/EventSink.h"
#include "Database/Storage/Storage.h"

namespace NmDatabase {

// What the loader needs from the bank, beyond its public interface.
class IStorageBankLoaderSink {
public:
    virtual ~IStorageBankLoaderSink() = default;
    // Drops the tables of a source that failed.
    virtual void ClearTableBanks() = 0;
    virtual void CacheFileRead() = 0;
    // The listing has skipped a folder because of a system failure, which may have gone away by the next load.
    virtual void TableSkipped() = 0;
};

class StorageBankLoader {
public:
    StorageBankLoader(ImStorageBank& bank, IStorageBankLoaderSink& sink, ImStorage& storage, ITableDatabase& catalogue,
                      ImEventSink& events)
        : mBank(bank), mSink(sink), mStorage(storage), mCatalogue(catalogue), mEvents(events), mPath(bank.GetPath()) {}

    // The repair information may be null. It is asked before each catalogue row, table folder and column folder.
    LoadResult Load(SmRepairInfo* repairInfo);

private:
    std::optional<LoadResult> TryCacheFile();
    LoadResult ReadCacheFile(const NmFile::CmFile& file);
    void SetCorruptCacheFileAside(const NmError::CmError& error);
    std::optional<LoadResult> TryCatalogue(SmRepairInfo* repairInfo);
    void AddRow(ITableDatabase::TableData& row, LoadResult& result);
    bool IsUpToDate(const SmTableBankCacheInformation& row) const;
    LoadResult ListFolders(SmRepairInfo* repairInfo);
    std::optional<LoadedTableEntry> OpenFolder(const std::string& name, SmRepairInfo* repairInfo);
    void AddTable(SmTableBankCacheInformation& information, LoadResult& result);
    void Post(SmEventId id, SmSeverity severity, const std::string& message);

    ImStorageBank& mBank;
    IStorageBankLoaderSink& mSink;
    ImStorage& mStorage;
    ITableDatabase& mCatalogue;
    ImEventSink& mEvents;
    const std::string mPath;
};

}  // namespace NmDatabase
