// Remembers how the most recently used sequence slices of one table were trimmed to the media inside them.
//
// Not thread-safe.
#pragma once

#include <cstddef>
#include <vector>

#include "Primitives/TimeStamp/TimeSlice.h"

namespace NmDatabase {

class CmSliceCache {
public:
    static constexpr std::size_t Capacity = 32;

    // Returns an invalid slice if the key is not cached.
    NmTimeStamp::CmTimeSlice Lookup(const NmTimeStamp::CmTimeSlice& key);
    // Replaces all entries whose keys overlap the new one, because the sequence has grown or shrunk since. An invalid
    // key is ignored.
    void Insert(const NmTimeStamp::CmTimeSlice& key, const NmTimeStamp::CmTimeSlice& value);

private:
    struct SmEntry {
        NmTimeStamp::CmTimeSlice key, value;
    };
    std::vector<SmEntry> mEntries;  // The most recently used entry is the last.
};

}  // namespace NmDatabase
