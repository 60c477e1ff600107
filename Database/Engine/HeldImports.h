// Tells the engine which imports belong to the caller on this thread.
//
// An open dump writer keeps its table reserved, and only its owner can close it. If that owner waited for the
// reservation, it would wait forever, and so would owners that wait for each other's tables. While a scope lives, such
// a wait fails with TableReservationError. The names are kept per thread because the waits are deep inside operations
// that find their tables themselves.
#pragma once

#include <utility>

#include "Database/Table/NameOrder.h"

namespace NmDatabase {

class CmHeldImportsScope {
public:
    // The set is borrowed, and may change while the scope lives.
    explicit CmHeldImportsScope(const CmNameSet& tables) : mOuter(std::exchange(mCurrent, &tables)) {}
    ~CmHeldImportsScope() { mCurrent = mOuter; }
    CmHeldImportsScope(const CmHeldImportsScope&) = delete;
    CmHeldImportsScope& operator=(const CmHeldImportsScope&) = delete;

    // Returns null outside of a scope.
    static const CmNameSet* GetHeldByCaller() { return mCurrent; }

private:
    static constinit inline thread_local const CmNameSet* mCurrent = nullptr;
    const CmNameSet* const mOuter;
};

}  // namespace NmDatabase
