#include "Database/StorageBank/TableBankList.h"

#include <algorithm>
#include <utility>

#include "Database/Errors/DatabaseError.h"

namespace NmDatabase {

void CmTableBankList::Add(std::shared_ptr<CmTableBank> table) {
    const auto place = mTables.insert(mTables.end(), std::move(table));
    mIndex.emplace((*place)->GetName(), SmPlace{mAdded++, place});
    (*place)->Register();
}

CmTableBankList::CmIndex::const_iterator CmTableBankList::FindFirst(std::string_view name) const {
    const auto [begin, end] = mIndex.equal_range(name);
    if (begin == end) return mIndex.end();
    return std::min_element(begin, end, [](const auto& a, const auto& b) { return a.second.order < b.second.order; });
}

CmTableBank* CmTableBankList::Find(std::string_view name) const {
    const auto found = FindFirst(name);
    return found == mIndex.end() ? nullptr : found->second.table->get();
}

std::shared_ptr<CmTableBank> CmTableBankList::Take(std::string_view name) {
    const auto found = FindFirst(name);
    if (found == mIndex.end()) NM_THROW(CmDatabaseError, "Table bank not found");
    std::shared_ptr<CmTableBank> table = std::move(*found->second.table);
    mTables.erase(found->second.table);
    mIndex.erase(found);
    table->Unregister();
    return table;
}

void CmTableBankList::Clear() {
    mIndex.clear();
    for (; !mTables.empty(); mTables.pop_front()) {
        mTables.front()->Unregister();
        mTables.front()->Detach();
    }
}

}  // namespace NmDatabase
