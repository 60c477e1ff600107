// Keeps a few read cursors open together with their columns and tables, so that an archive cursor can cross between
// tables without opening them again.
//
// A cursor is lent to one user at a time. When the cache is full, the idle cursor that was lent longest ago makes room.
// Deactivated cursors are closed at the next opportunity; they hold no files meanwhile.
//
// Not thread-safe. The errors of opening a table, a column or a cursor pass through. Closing throws nothing.
#pragma once

#include <cstddef>
#include <cstdint>
#include <list>
#include <memory>
#include <string>

#include "Database/TableRegistry/TableManager.h"

namespace NmDatabase {

class CmReadCursor;
class CmTableColumn;

// The cursor sees committed records only.
struct SmOpenTableCursor {
    std::shared_ptr<CmTable> table;
    CmTableColumn* column = nullptr;
    CmReadCursor* cursor = nullptr;
};

class CmOpenTableCache {
public:
    static constexpr std::size_t Capacity = 12;

    explicit CmOpenTableCache(ImTableSource& tables) : mTables(tables) {}
    ~CmOpenTableCache() { CloseAll(); }
    CmOpenTableCache(const CmOpenTableCache&) = delete;
    CmOpenTableCache& operator=(const CmOpenTableCache&) = delete;

    // Throws CmTableError (Open) if a cached cursor's table no longer exists. If all cached cursors are lent, the new
    // one is not cached.
    SmOpenTableCursor GetCursor(const std::string& table, const std::string& column);
    void ReleaseCursor(const SmOpenTableCursor& cursor);
    // Closes the cached cursors, also those that are lent. Do not release those afterwards.
    void CloseAll();

private:
    struct SmOpenTableCacheEntry {
        bool inUse = true;
        std::uint64_t lastUse = 0;
        SmOpenTableCursor open;
        std::string table;
        std::string column;
    };
    using CmEntries = std::list<SmOpenTableCacheEntry>;

    SmOpenTableCursor Open(const std::string& table, const std::string& column);
    void Close(const SmOpenTableCursor& open);
    void Drop(CmEntries::iterator entry);
    void DropDeactivated();
    // Returns false if the cache is full of lent cursors.
    bool MakeRoom();

    ImTableSource& mTables;
    std::uint64_t mUseCounter = 0;
    CmEntries mEntries;
};

}  // namespace NmDatabase
