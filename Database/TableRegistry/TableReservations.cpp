#include "Database/TableRegistry/TableReservations.h"

#include <cstdint>
#include <stdexcept>

#include "Database/Errors/DatabaseError.h"
#include "Database/Table/Table.h"
#include "Primitives/Thread/Thread.h"

using NmThread::CmScopedCriticalSectionLock;

namespace NmDatabase {
namespace {

constexpr std::uint32_t PollMilliseconds = 10;

}  // namespace

void TableReservations::ReserveTable(const std::string& name, SmWait wait, const CmStopTest& stop) {
    while (!TryReserveTable(name)) {
        if (wait == SmWait::No || (stop && stop()))
            NM_THROW(TableReservationError, "Reserving table '" + name + "' failed.");
        NmThread::CmThread::Sleep(PollMilliseconds);
    }
}

bool TableReservations::TryReserveTable(const std::string& name) {
    const CmScopedCriticalSectionLock lock(mLock);
    return mReserved.insert(name).second;
}

bool TableReservations::ReleaseTable(const std::string& name) {
    const CmScopedCriticalSectionLock lock(mLock);
    return mReserved.erase(name) != 0;
}

bool TableReservations::IsTableReserved(const std::string& name) const {
    const CmScopedCriticalSectionLock lock(mLock);
    return mReserved.contains(name);
}

TableReservationsScope::TableReservationsScope(ITableReservations& owner, const std::string& name, SmAcquire acquire)
    : mOwner(owner) {
    if (acquire == SmAcquire::Reserve)
        ReserveTable(name);
    else
        AddTable(name);
}

TableReservationsScope::~TableReservationsScope() {
    if (!mActive) return;
    for (const std::string& name : mNames) mOwner.ReleaseTable(name);
}

void TableReservationsScope::AddTable(const std::string& name) {
    if (!mOwner.IsTableReserved(name))
        throw std::logic_error("TableReservationsScope::AddTable cannot add table that is not reserved.");
    mNames.insert(name);
}

void TableReservationsScope::ReserveTable(const std::string& name, SmWait wait, const CmStopTest& stop) {
    CmNameSet entry{name};  // Nothing may fail between the reservation and its entry, or nobody releases it.
    mOwner.ReserveTable(name, wait, stop);
    mNames.merge(entry);
}

void TableReservationsScope::ReserveTables(const std::list<std::shared_ptr<CmTable>>& tables, SmWait wait,
                                           const CmStopTest& stop) {
    for (const std::shared_ptr<CmTable>& table : tables) ReserveTable(table->GetName(), wait, stop);
}

bool TableReservationsScope::TryReserveTable(const std::string& name) {
    CmNameSet entry{name};
    if (!mOwner.TryReserveTable(name)) return false;
    mNames.merge(entry);
    return true;
}

}  // namespace NmDatabase
