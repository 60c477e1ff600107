/*
 * Searches a list ordered by use, where a hit moves to the back and a full list loses its front.
 */
#include "Database/Merge/SliceCache.h"

#include <algorithm>

using NmTimeStamp::CmTimeSlice;

namespace NmDatabase {

CmTimeSlice CmSliceCache::Lookup(const CmTimeSlice& key) {
    const auto found = std::find_if(mEntries.begin(), mEntries.end(), [&](const SmEntry& e) { return e.key == key; });
    if (found == mEntries.end()) return {};
    std::rotate(found, found + 1, mEntries.end());
    return mEntries.back().value;
}

void CmSliceCache::Insert(const CmTimeSlice& key, const CmTimeSlice& value) {
    if (!key.IsValid()) return;
    std::erase_if(mEntries, [&](const SmEntry& entry) { return entry.key.Overlaps(key); });
    // Counted after the overlapping entries are gone, so replacing one of them does not cost
    // another entry its place.
    if (mEntries.size() == Capacity) mEntries.erase(mEntries.begin());
    mEntries.push_back({key, value});
}

}  // namespace NmDatabase
