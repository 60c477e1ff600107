// The table banks of one bank in the order in which they were added. Adding, finding and removing take constant time.
//
// Names are compared ignoring case. They need not be unique; the table bank that was added first is found.
// Not thread-safe.
#pragma once

#include <cstdint>
#include <list>
#include <memory>
#include <string_view>
#include <unordered_map>

#include "Database/Bank/BankFiles.h"
#include "Database/TableBank/TableBank.h"

namespace NmDatabase {

class CmTableBankList {
public:
    using CmList = std::list<std::shared_ptr<CmTableBank>>;

    const CmList& GetAll() const { return mTables; }
    // Also makes the table count as used space of the bank.
    void Add(std::shared_ptr<CmTableBank> table);
    // Returns null if there is none.
    CmTableBank* Find(std::string_view name) const;
    // Also releases the table's space. Throws CmDatabaseError if there is none.
    std::shared_ptr<CmTableBank> Take(std::string_view name);
    // Releases the space of all tables and detaches them.
    void Clear();

private:
    struct SmPlace {
        std::uint64_t order;
        CmList::iterator table;
    };
    // The keys point into the table banks.
    using CmIndex = std::unordered_multimap<std::string_view, SmPlace, SmTableNameHash, SmTableNameEqual>;

    CmIndex::const_iterator FindFirst(std::string_view name) const;

    CmList mTables;
    CmIndex mIndex;
    std::uint64_t mAdded = 0;
};

}  // namespace NmDatabase
