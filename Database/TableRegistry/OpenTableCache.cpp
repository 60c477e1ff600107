#include "Database/TableRegistry/OpenTableCache.h"

#include <algorithm>

#include "Database/Errors/CodedErrors.h"
#include "Database/Table/Table.h"
#include "Primitives/Common/Strings.h"

using NmCommon::EqualsNoCase;

namespace NmDatabase {

SmOpenTableCursor CmOpenTableCache::GetCursor(const std::string& table, const std::string& column) {
    DropDeactivated();
    const auto idle = std::find_if(mEntries.begin(), mEntries.end(), [&](const SmOpenTableCacheEntry& each) {
        return !each.inUse && EqualsNoCase(each.table, table) && EqualsNoCase(each.column, column);
    });
    if (idle == mEntries.end()) {
        const bool hasRoom = MakeRoom();
        const SmOpenTableCursor open = Open(table, column);
        if (hasRoom) mEntries.push_back({true, mUseCounter++, open, table, column});
        return open;
    }
    if (!mTables.TableExists(table, SmArchives::Include)) {
        Drop(idle);
        NM_THROW(CmTableError, "Error opening '" + table + "'!", CmTableError::Open);
    }
    idle->inUse = true;
    idle->lastUse = mUseCounter++;
    return idle->open;
}

void CmOpenTableCache::ReleaseCursor(const SmOpenTableCursor& cursor) {
    const auto entry = std::find_if(mEntries.begin(), mEntries.end(), [&](const SmOpenTableCacheEntry& each) {
        return each.open.cursor == cursor.cursor;
    });
    if (entry == mEntries.end())
        Close(cursor);
    else if (cursor.cursor->IsActive())
        entry->inUse = false;
    else
        Drop(entry);
}

void CmOpenTableCache::CloseAll() {
    while (!mEntries.empty()) Drop(mEntries.begin());
}

SmOpenTableCursor CmOpenTableCache::Open(const std::string& table, const std::string& column) {
    SmOpenTableCursor open{mTables.OpenTable(table)};
    try {
        open.column = open.table->OpenTableColumn(column);
        open.cursor = open.column->OpenReadCursor(SmVisibility::Committed);
    } catch (...) {
        Close(open);
        throw;
    }
    return open;
}

void CmOpenTableCache::Close(const SmOpenTableCursor& open) {
    try {
        if (open.cursor != nullptr) open.column->CloseReadCursor(open.cursor);
        if (open.column != nullptr) open.table->CloseTableColumn(open.column);
        mTables.CloseTable(open.table);
    } catch (const NmError::CmError&) {
        // Closing a reader saves nothing, so a failure loses nothing.
    }
}

void CmOpenTableCache::Drop(CmEntries::iterator entry) {
    Close(entry->open);
    mEntries.erase(entry);
}

void CmOpenTableCache::DropDeactivated() {
    for (auto next = mEntries.begin(); next != mEntries.end();) {
        const auto entry = next++;
        if (!entry->inUse && !entry->open.cursor->IsActive()) Drop(entry);
    }
}

bool CmOpenTableCache::MakeRoom() {
    if (mEntries.size() < Capacity) return true;
    auto oldest = mEntries.end();
    for (auto each = mEntries.begin(); each != mEntries.end(); ++each)
        if (!each->inUse && (oldest == mEntries.end() || each->lastUse < oldest->lastUse)) oldest = each;
    if (oldest == mEntries.end()) return false;
    Drop(oldest);
    return true;
}

}  // namespace NmDatabase
