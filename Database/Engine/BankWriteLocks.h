// A lock for each bank. An operation holds it while it writes to the bank without having reserved any of the bank's
// registered tables, for example while it creates a table. Removing a bank waits for its lock and for those
// reservations.
//
// Thread-safe. The locks live as long as this object, whether the bank exists or not.
#pragma once

#include <map>

#include "Primitives/File/Directory.h"
#include "Primitives/Lock/CriticalSection.h"

namespace NmDatabase {

class CmBankWriteLocks {
public:
    NmThread::CmCriticalSection& Get(const NmFile::CmDirectory& bank) {
        const NmThread::CmScopedCriticalSectionLock lock(mLock);
        return mLocks.try_emplace(bank, "Database::bankWrite").first->second;
    }

private:
    NmThread::CmCriticalSection mLock;
    std::map<NmFile::CmDirectory, NmThread::CmCriticalSection> mLocks NM_GUARDED_BY(mLock);
};

}  // namespace NmDatabase
