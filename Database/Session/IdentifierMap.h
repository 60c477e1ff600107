// Numbers the open objects of one kind in a session. A new entry gets the smallest number that is not in use.
//
// Entries keep their address. Not thread-safe. An unknown identifier throws NmError::CmIntegrityError.
#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <utility>

#include "Primitives/Error/Error.h"

namespace NmDatabase {

template <class Entry>
class CmIdentifierMap {
public:
    // The noun names the kind of object in error messages.
    explicit CmIdentifierMap(const char* noun) : mNoun(noun) {}

    std::int32_t GetNextIdentifier() const {
        std::int32_t id = 0;
        for (auto each = mEntries.begin(); each != mEntries.end() && each->first == id; ++each) ++id;
        return id;
    }
    std::int32_t Add(Entry entry) { return mEntries.emplace(GetNextIdentifier(), std::move(entry)).first->first; }

    Entry& Find(std::int32_t id) {
        const auto found = mEntries.find(id);
        if (found == mEntries.end())
            NM_THROW(NmError::CmIntegrityError, std::string("Request error: unknown ") + mNoun + " specified!",
                     NmError::CmIntegrityErrorCode::InvalidState);
        return found->second;
    }
    Entry Take(std::int32_t id) {
        Entry entry = std::move(Find(id));
        mEntries.erase(id);
        return entry;
    }
    template <class Predicate>
    std::map<std::int32_t, Entry> TakeIf(const Predicate& matches) {
        std::map<std::int32_t, Entry> taken;
        for (auto each = mEntries.begin(); each != mEntries.end();) {
            const auto current = each++;
            if (matches(current->second)) taken.insert(mEntries.extract(current));
        }
        return taken;
    }
    std::map<std::int32_t, Entry> TakeAll() { return std::exchange(mEntries, {}); }

private:
    const char* const mNoun;
    std::map<std::int32_t, Entry> mEntries;
};

}  // namespace NmDatabase
