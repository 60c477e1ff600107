// The clients that have not logged in. If the server has no room for another one, one of them has to go, so strangers
// cannot keep the recorders out.
//
// Thread-safe, except that only the socket server's thread may call EndOne.
#pragma once

#include <cstddef>
#include <list>
#include <string>

#include "Primitives/Lock/CriticalSection.h"
#include "Primitives/Socket/Crowd.h"
#include "Primitives/Socket/ThreadSocketConnection.h"

namespace NmDatabase {

class CmPendingLogins {
public:
    using CmConnection = NmSocket::CmThreadSocketConnection;

    // The connection must be removed before it is destroyed.
    void Add(CmConnection& connection, const std::string& address) {
        const NmThread::CmScopedCriticalSectionLock lock(mLock);
        mClients.push_back({&connection, address});
    }
    // Does nothing if the connection is not in the list.
    void Remove(CmConnection& connection) {
        const NmThread::CmScopedCriticalSectionLock lock(mLock);
        mClients.remove_if([&](const SmClient& each) { return each.connection == &connection; });
    }
    std::size_t GetCount() {
        const NmThread::CmScopedCriticalSectionLock lock(mLock);
        return mClients.size();
    }
    // Ends the connection that has waited longest, among those from the address that has the most. Its descriptor is
    // free afterwards, and its thread soon. Returns false if there is none.
    bool EndOne() {
        const NmThread::CmScopedCriticalSectionLock lock(mLock);
        const auto found = NmSocket::FindFirstOfLargestCrowd(mClients);
        if (found == mClients.end()) return false;
        found->connection->Abort();
        mClients.erase(found);
        return true;
    }

    // Ends connections until fewer than that many are left, which must be more than 0.
    void EndSurplus(std::size_t most) {
        while (GetCount() >= most) EndOne();
    }

private:
    struct SmClient {
        CmConnection* connection;
        std::string address;
    };

    NmThread::CmCriticalSection mLock;
    std::list<SmClient> mClients NM_GUARDED_BY(mLock);
};

}  // namespace NmDatabase
