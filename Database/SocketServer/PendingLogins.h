// The connections whose clients have not logged in yet. If the server has no room for another client, the one that has
// waited longest has to go, so strangers cannot keep the recorders out.
//
// Thread-safe.
#pragma once

#include <sys/socket.h>

#include <list>

#include "Primitives/Lock/CriticalSection.h"
#include "Primitives/Socket/ThreadSocketConnection.h"

namespace NmDatabase {

class CmPendingLogins {
public:
    using CmConnection = NmSocket::CmThreadSocketConnection;

    // The connection must be removed before it ends.
    void Add(CmConnection& connection) {
        const NmThread::CmScopedCriticalSectionLock lock(mLock);
        mConnections.push_back(&connection);
    }
    // Does nothing if the connection is not in the list.
    void Remove(CmConnection& connection) {
        const NmThread::CmScopedCriticalSectionLock lock(mLock);
        mConnections.remove(&connection);
    }
    // Stops the oldest connection, and returns without waiting for its end. Returns false if there is none.
    bool StopOldest() {
        const NmThread::CmScopedCriticalSectionLock lock(mLock);
        if (mConnections.empty()) return false;
        mConnections.front()->Stop();
        // Stop lets a running request finish, which a client that reads no answers could delay.
        shutdown(mConnections.front()->GetDescriptor(), SHUT_RDWR);
        mConnections.pop_front();
        return true;
    }

private:
    NmThread::CmCriticalSection mLock;
    std::list<CmConnection*> mConnections NM_GUARDED_BY(mLock);
};

}  // namespace NmDatabase
