// ColumnLock names the lock that a column shares with its cursors.
//
// The column and its cursors reach that lock by different paths, which clang's thread safety analysis would take for
// different locks. So the fields that it guards, and the functions that expect it, all name ColumnLock. The analysis
// does not tell one column's lock from another's.
#pragma once

#include "Primitives/Lock/CriticalSection.h"

namespace NmDatabase {

// Exists only for the analysis.
struct NM_LOCK SmColumnLock {};
inline constexpr SmColumnLock ColumnLock;

// Holds a column's lock for a scope.
class NM_SCOPED_LOCK CmColumnLock {
public:
    explicit CmColumnLock(NmThread::CmCriticalSection& lock) NM_ACQUIRE(ColumnLock) : mLock(lock) { mLock.Enter(); }
    ~CmColumnLock() NM_RELEASE() { mLock.Leave(); }
    CmColumnLock(const CmColumnLock&) = delete;
    CmColumnLock& operator=(const CmColumnLock&) = delete;

private:
    NmThread::CmCriticalSection& mLock;
};

}  // namespace NmDatabase
