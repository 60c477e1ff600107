// Reservations keep two pieces of maintenance, such as a repair and a deletion, from working on one table at once.
//
// A reservation is advisory: it only stops other reservations of the same name (see NameOrder.h). It has no holder, so
// one operation can reserve a name and a later one release it. A thread must not wait for a name that it holds itself.
//
// TableReservations is thread-safe and calls nothing while it holds its lock. A scope belongs to one thread.
#pragma once

#include <functional>
#include <list>
#include <memory>
#include <string>

#include "Database/Table/NameOrder.h"
#include "Primitives/Lock/CriticalSection.h"

namespace NmDatabase {

class CmTable;

enum class SmWait { No, Yes };
// Returns true to give up waiting. It is called without any lock of this module held, and may be empty.
using CmStopTest = std::function<bool()>;

class ITableReservations {
public:
    virtual ~ITableReservations() = default;

    // Throws TableReservationError if the name is taken and the caller does not wait, or if `stop` ends the wait. The
    // wait polls on the settable clock and is not fair.
    virtual void ReserveTable(const std::string& name, SmWait wait, const CmStopTest& stop = {}) = 0;
    void ReserveTableNoWait(const std::string& name) { ReserveTable(name, SmWait::No); }
    [[nodiscard]] virtual bool TryReserveTable(const std::string& name) = 0;
    // Returns false if the name was not reserved.
    virtual bool ReleaseTable(const std::string& name) = 0;
    virtual bool IsTableReserved(const std::string& name) const = 0;
};

class TableReservations final : public ITableReservations {
public:
    void ReserveTable(const std::string& name, SmWait wait, const CmStopTest& stop = {}) override;
    [[nodiscard]] bool TryReserveTable(const std::string& name) override;
    bool ReleaseTable(const std::string& name) override;
    bool IsTableReserved(const std::string& name) const override;

private:
    mutable NmThread::CmCriticalSection mLock;
    CmNameSet mReserved NM_GUARDED_BY(mLock);
};

// Holds the reservations of one operation and releases them when it is destroyed.
class TableReservationsScope {
public:
    enum class SmAcquire { Reserve, Adopt };

    explicit TableReservationsScope(ITableReservations& owner) : mOwner(owner) {}
    // Calls ReserveTable without waiting, or AddTable.
    TableReservationsScope(ITableReservations& owner, const std::string& name, SmAcquire acquire = SmAcquire::Reserve);
    ~TableReservationsScope();
    TableReservationsScope(const TableReservationsScope&) = delete;
    TableReservationsScope& operator=(const TableReservationsScope&) = delete;

    // Adopts an earlier reservation. Throws std::logic_error if the name is not reserved.
    void AddTable(const std::string& name);
    void ReserveTable(const std::string& name, SmWait wait = SmWait::No, const CmStopTest& stop = {});
    void ReserveTables(const std::list<std::shared_ptr<CmTable>>& tables, SmWait wait, const CmStopTest& stop = {});
    [[nodiscard]] bool TryReserveTable(const std::string& name);
    bool Contains(const std::string& name) const { return mNames.contains(name); }
    // The names stay reserved after the scope has ended.
    void Dismiss() { mActive = false; }

private:
    ITableReservations& mOwner;
    CmNameSet mNames;
    bool mActive = true;
};

}  // namespace NmDatabase
