#include "Database/TableRegistry/TableManager.h"

#include <cstdint>
#include <iterator>
#include <optional>
#include <utility>

#include "Database/Errors/CodedErrors.h"
#include "Database/Table/Table.h"
#include "Primitives/Lock/GiveWay.h"

using NmFile::CmDirectory;
using NmThread::CmScopedCriticalSectionLock;

namespace NmDatabase {
namespace {

constexpr std::size_t TablesInPortion = 1000;

bool Matches(const CmTable& table, SmArchives archives) {
    return archives == SmArchives::Include || table.IsLiveTable();
}

}  // namespace

std::shared_ptr<CmTable> CmTableManager::OpenTable(const std::string& name) {
    try {
        std::shared_ptr<CmTable> table = FindExistingTable(name);
        // The table's lock keeps a rewrite from starting between the check and the opening.
        const CmScopedCriticalSectionLock lock(table->GetLock());
        table->EnsureNoDumpWriter();
        table->Open();
        return table;
    } catch (const CmTableError&) {
        throw;
    } catch (const NmError::CmError& error) {
        NM_THROW(CmTableError, "Error opening '" + name + "'!", CmTableError::Open, error);
    }
}

void CmTableManager::CloseTable(const std::shared_ptr<CmTable>& table) { table->Close(); }

bool CmTableManager::TableExists(const std::string& name, SmArchives archives) const {
    const std::shared_ptr<CmTable> table = FindTable(name);
    return table && Matches(*table, archives);
}

std::shared_ptr<CmTable> CmTableManager::FindTable(const std::string& name) const {
    const CmScopedCriticalSectionLock lock(mLock);
    const auto found = mTables.find(name);
    return found == mTables.end() ? nullptr : found->second;
}

std::shared_ptr<CmTable> CmTableManager::FindExistingTable(const std::string& name) const {
    std::shared_ptr<CmTable> table = FindTable(name);
    if (!table) NM_THROW(CmTableError, "Table '" + name + "' does not exist!", CmTableError::DoesNotExist);
    return table;
}

std::shared_ptr<CmTable> CmTableManager::AddTable(const std::string& name, std::unique_ptr<CmTable> table) {
    const CmScopedCriticalSectionLock lock(mLock);
    return mTables.try_emplace(name, std::move(table)).first->second;
}

std::shared_ptr<CmTable> CmTableManager::RemoveTable(const std::string& name) {
    const CmScopedCriticalSectionLock lock(mLock);
    const auto node = mTables.extract(name);
    return node ? node.mapped() : nullptr;
}

std::vector<std::shared_ptr<CmTable>> CmTableManager::RemoveTablesOfBank(const ImStorageBank* bank) {
    std::vector<std::shared_ptr<CmTable>> removed;
    std::string name;
    for (;; NmThread::GiveWay()) {
        const CmScopedCriticalSectionLock lock(mLock);
        auto next = mTables.lower_bound(name);
        for (std::size_t count = 0; next != mTables.end() && count < TablesInPortion; ++count) {
            const auto each = next++;
            if (each->second->GetStorageBank() == bank) removed.push_back(mTables.extract(each).mapped());
        }
        if (next == mTables.end()) return removed;
        name = next->first;
    }
}

void CmTableManager::Clear() {
    const CmScopedCriticalSectionLock lock(mLock);
    mTables.clear();
}

// Gives the lock back after each portion, unless the caller holds it too. A table that is added or removed meanwhile
// may be missing from the result.
template <class Predicate>
CmTableList CmTableManager::FindTables(const Predicate& matches) const {
    CmTableList tables;
    std::optional<std::string> last;
    for (;; NmThread::GiveWay()) {
        const CmScopedCriticalSectionLock lock(mLock);
        auto next = last ? mTables.upper_bound(*last) : mTables.begin();
        for (std::size_t count = 0; next != mTables.end() && count < TablesInPortion; ++count, ++next)
            if (matches(*next->second)) tables.push_back(next->second);
        if (next == mTables.end()) return tables;
        last = std::prev(next)->first;
    }
}

CmTableList CmTableManager::GetAllTables(SmArchives archives) const {
    return FindTables([archives](const CmTable& table) { return Matches(table, archives); });
}

bool CmTableManager::HasTablesInDirectory(const CmDirectory& directory) const {
    return !GetTablesInDirectory(directory, SmArchives::Include).empty();
}

CmTableList CmTableManager::GetTablesInDirectory(const CmDirectory& directory, SmArchives archives) const {
    CmTableList tables = GetAllTables(archives);
    // Comparing paths takes longer, so it is done without the lock. Most are written in the same way.
    tables.remove_if([&](const auto& table) {
        const std::string path = table->GetParentPath();
        return path != directory.GetPath() && CmDirectory(path) != directory;
    });
    return tables;
}

std::list<std::string> CmTableManager::GetTableNamesInDirectory(const CmDirectory& directory,
                                                                SmArchives archives) const {
    std::list<std::string> names;
    for (const auto& table :
         directory.GetPath().empty() ? GetAllTables(archives) : GetTablesInDirectory(directory, archives))
        names.push_back(table->GetName());
    return names;
}

std::string CmTableManager::MakeLocalTableName(const std::string& name) {
    const NmTimeStamp::CmTimeStamp now(NmTimeStamp::SmStampKind::Now);
    return name + "_LOCAL_" + now.GetAsFormattedString("YYYY'-'MM'-'DD'_'HH'-'mm'-'SS", false);
}

std::string CmTableManager::GetUniqueTableName(const std::string& name) const {
    const CmScopedCriticalSectionLock lock(mLock);
    std::string candidate = name;
    for (std::uint64_t counter = 1; mTables.contains(candidate); ++counter)
        candidate = name + "_" + std::to_string(counter);
    return candidate;
}

}  // namespace NmDatabase
