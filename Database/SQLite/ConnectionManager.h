// Opens connections to the catalogue files of one directory, and keeps track of the storages that are in use.
//
// Every request opens a new connection, so threads never share one. A connection to a registered storage holds a share
// of that storage's registration. Unregistering removes the registration from the map, which stops new connections,
// and then waits until the last share is gone; after that the file can be deleted safely. The lock guards only the map:
// it is never held while a file is opened or waited for.
//
// Thread-safe. Storage ids are compared without regard to case. Failures throw CmDatabaseError.
#pragma once

#include <future>
#include <map>
#include <memory>
#include <string>

#include "Database/SQLite/SQLite3Wrapper.h"
#include "Primitives/Lock/CriticalSection.h"

namespace NmDatabase {

class ConnectionManager {
public:
    using StorageId = NmCommon::cistring_t;
    using ConnectionPtr = std::shared_ptr<SQLite3::Connection>;

    ConnectionManager(std::string directory, PragmaMap pragmas);

    void RegisterStorage(const StorageId& storageId);
    // Removes the registration. The result becomes ready when the storage's last connection has been closed.
    std::future<void> TakeStorage(const StorageId& storageId);
    // These two wait for the connections, so the calling thread must not hold one.
    void UnregisterStorage(const StorageId& storageId) { TakeStorage(storageId).wait(); }
    void UnregisterAllStorages();
    bool IsRegistered(const StorageId& storageId) const;

    // Opens a connection to a registered storage.
    ConnectionPtr GetConnection(const StorageId& storageId, SQLite3::SmAccessCheck check);
    // Opens a connection to two different registered storages. While a file is read-only it tries again, for nine
    // seconds in all. Two threads that name the same storages in opposite order can block each other's transactions.
    ConnectionPtr GetConnectionWithAttached(const StorageId& mainId, const StorageId& attachedId,
                                            SQLite3::SmAccessCheck check);
    // Opens a connection to any storage. Unregistering does not wait for it.
    ConnectionPtr CreateConnection(const StorageId& storageId, SQLite3::SmAccessCheck check) const;

    // Throws if the id contains a single quote, or anything that could lead out of the directory.
    static std::string CheckStorageId(const StorageId& storageId);
    // For a registered storage the file name has the letter case of the registration.
    std::string GetDatabasePath(const StorageId& storageId) const;

private:
    struct SmRegistration;
    using RegistrationPtr = std::shared_ptr<SmRegistration>;

    RegistrationPtr FindRegistration(const StorageId& storageId) const;
    ConnectionPtr Open(RegistrationPtr main, RegistrationPtr attached, SQLite3::SmAccessCheck check) const;

    const std::string mDirectory;
    const PragmaMap mPragmas;
    mutable NmThread::CmCriticalSection mLock;
    std::map<StorageId, RegistrationPtr> mRegistry NM_GUARDED_BY(mLock);
};

}  // namespace NmDatabase
