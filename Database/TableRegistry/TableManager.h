// The registry of the database's tables: exactly one shared CmTable for each name (see NameOrder.h).
//
// The manager never touches a folder and counts no opens. Removing a table does not close it, and its holders keep a
// working object. Listings are snapshots in the order of the names.
//
// Thread-safe under the database's main lock, which comes before any table's lock. OpenTable holds it only for the
// look-up. Failures throw CmTableError.
#pragma once

#include <list>
#include <memory>
#include <string>
#include <vector>

#include "Database/Table/NameOrder.h"
#include "Primitives/Error/Attempt.h"
#include "Primitives/File/Directory.h"
#include "Primitives/Lock/CriticalSection.h"
#include "Primitives/TimeStamp/TimeSpan.h"

namespace NmDatabase {

class CmTable;
class ImStorageBank;

using CmTableList = std::list<std::shared_ptr<CmTable>>;
enum class SmArchives { Exclude, Include };

class ImTableLifeCycleManager {
public:
    virtual ~ImTableLifeCycleManager() = default;
    // Every call that returns must be paired with CloseTable.
    virtual std::shared_ptr<CmTable> OpenTable(const std::string& name) = 0;
    virtual void CloseTable(const std::shared_ptr<CmTable>& table) = 0;
};

// What an archive cursor needs from the database to reach a table by its name.
class ImTableSource : public ImTableLifeCycleManager {
public:
    virtual bool TableExists(const std::string& name, SmArchives archives) const = 0;
};

class ImTableManager {
public:
    virtual ~ImTableManager() = default;
    virtual bool HasTable(const std::string& name) const = 0;
    // If there is no such table, the first returns null and the second throws.
    virtual std::shared_ptr<CmTable> FindTable(const std::string& name) const = 0;
    virtual std::shared_ptr<CmTable> FindExistingTable(const std::string& name) const = 0;
};

class CmTableManager final : public ImTableSource, public ImTableManager {
public:
    explicit CmTableManager(NmThread::CmCriticalSection& mainLock) : mLock(mainLock) {}

    // Refuses a table that is being imported or archived into.
    std::shared_ptr<CmTable> OpenTable(const std::string& name) override;
    void CloseTable(const std::shared_ptr<CmTable>& table) override;
    bool TableExists(const std::string& name, SmArchives archives) const override;
    bool HasTable(const std::string& name) const override { return FindTable(name) != nullptr; }
    std::shared_ptr<CmTable> FindTable(const std::string& name) const override;
    std::shared_ptr<CmTable> FindExistingTable(const std::string& name) const override;

    // Returns the registered table. If the name is taken, that is the earlier one and the new one is destroyed.
    std::shared_ptr<CmTable> AddTable(const std::string& name, std::unique_ptr<CmTable> table);
    // Returns null if there is no such table.
    std::shared_ptr<CmTable> RemoveTable(const std::string& name);
    std::vector<std::shared_ptr<CmTable>> RemoveTablesOfBank(const ImStorageBank* bank);
    void Clear();

    CmTableList GetAllTables(SmArchives archives) const;
    // The directory is that of a storage bank. Only GetTableNamesInDirectory takes an empty path for "everywhere".
    bool HasTablesInDirectory(const NmFile::CmDirectory& directory) const;
    CmTableList GetTablesInDirectory(const NmFile::CmDirectory& directory, SmArchives archives) const;
    std::list<std::string> GetTableNamesInDirectory(const NmFile::CmDirectory& directory, SmArchives archives) const;

    // Appends the current local time: "Entrance_LOCAL_2024-03-07_09-05-02".
    static std::string MakeLocalTableName(const std::string& name);
    // These append "_1", "_2" and so on until the name is free. They do not take the name.
    std::string GetUniqueTableName(const std::string& name) const;
    std::string GetUniqueLocalTableName(const std::string& name) const {
        return GetUniqueTableName(MakeLocalTableName(name));
    }

private:
    template <class Predicate>
    CmTableList FindTables(const Predicate& matches) const;

    NmThread::CmCriticalSection& mLock;
    CmNameMap<std::shared_ptr<CmTable>> mTables NM_GUARDED_BY(mLock);
};

// Keeps a table open for its own lifetime.
class CmTableLease {
public:
    CmTableLease(ImTableLifeCycleManager& manager, const std::string& name)
        : mManager(&manager), mTable(manager.OpenTable(name)) {}
    CmTableLease(CmTableLease&&) = default;
    ~CmTableLease() {
        if (mTable) NmError::Attempt([this] { mManager->CloseTable(mTable); });
    }

    const std::shared_ptr<CmTable>& Get() const { return mTable; }
    CmTable* operator->() const { return mTable.get(); }
    CmTable& operator*() const { return *mTable; }

private:
    ImTableLifeCycleManager* mManager;
    std::shared_ptr<CmTable> mTable;
};

}  // namespace NmDatabase
