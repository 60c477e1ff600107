/*
 * Turns storage ids into file paths and open SQLite connections, and lets a caller wait until a
 * storage's connections are closed. The registry maps an id to a shared SmRegistration; the Get
 * methods look it up and pass it to Open, which ties a share to the connection it returns. Taking
 * it out of the map drops the map's own share, so its promise is fulfilled once the remaining
 * shares are gone. CreateConnection uses the registry just to find the path.
 */
#include "Database/SQLite/ConnectionManager.h"

#include <chrono>
#include <string_view>
#include <utility>
#include <vector>

#include "Primitives/Clock/Clock.h"
#include "Primitives/File/File.h"

using NmThread::CmScopedCriticalSectionLock;

namespace NmDatabase {
namespace {

// 25 attempts have 24 waits between them, from 30 ms up to 24 * 30 = 720 ms, together 30 * 300 =
// 9000 ms.
constexpr int ReadOnlyAttempts = 25;
// Each wait is longer than the one before by this much.
constexpr std::chrono::milliseconds ReadOnlyWaitStep(30);

}  // namespace

struct ConnectionManager::SmRegistration {
    explicit SmRegistration(SQLite3::SmDatabaseFile databaseFile) : file(std::move(databaseFile)) {}
    // Runs on whichever thread drops the last share, be it the map's or a connection's.
    ~SmRegistration() { unused.set_value(); }

    const SQLite3::SmDatabaseFile file;
    std::promise<void> unused;
};

ConnectionManager::ConnectionManager(std::string directory, PragmaMap pragmas)
    : mDirectory(std::move(directory)), mPragmas(std::move(pragmas)) {}

// The explicit length 3 below keeps the null character in the searched set. An id of ".." passes,
// as the suffix added to it makes the plain file name "...sqlite3".
std::string ConnectionManager::CheckStorageId(const StorageId& storageId) {
    const std::string& id = storageId.GetText();
    if (id.find('\'') != std::string::npos)
        NM_THROW(CmDatabaseError, "Invalid storage id '" + id + "' - it contains single quote.");
    // The id comes from a bank's config.xml and names a file that is created and deleted.
    if (id.find_first_of(std::string_view("/\\\0", 3)) != std::string::npos)
        NM_THROW(CmDatabaseError, "Invalid storage id '" + id + "' - it is not a file name.");
    return id;
}

std::string ConnectionManager::GetDatabasePath(const StorageId& storageId) const {
    const CmScopedCriticalSectionLock lock(mLock);
    // A storage registered as "Bank" is also found as "BANK" and still gives "Bank.sqlite3". On a
    // case-sensitive file system, the caller's spelling would name a different file.
    if (const auto found = mRegistry.find(storageId); found != mRegistry.end()) return found->second->file.path;
    return NmFile::CmFile(mDirectory, CheckStorageId(storageId) + ".sqlite3").GetPath();
}

void ConnectionManager::RegisterStorage(const StorageId& storageId) {
    auto registration =
        std::make_shared<SmRegistration>(SQLite3::SmDatabaseFile{GetDatabasePath(storageId), storageId.GetText()});
    const CmScopedCriticalSectionLock lock(mLock);
    if (!mRegistry.emplace(storageId, std::move(registration)).second)
        NM_THROW(CmDatabaseError, "Storage id already registered: " + storageId.GetText());
}

std::future<void> ConnectionManager::TakeStorage(const StorageId& storageId) {
    const CmScopedCriticalSectionLock lock(mLock);
    const auto entry = mRegistry.extract(storageId);
    if (!entry) NM_THROW(CmDatabaseError, "Can't remove missing storage: " + storageId.GetText());
    // A promise gives out its future just once, which holds because the registration has already
    // left the map. Without connections, the registration dies on return and the future is ready
    // at once.
    return entry.mapped()->unused.get_future();
}

void ConnectionManager::UnregisterAllStorages() {
    std::vector<std::future<void>> unused;
    {
        const CmScopedCriticalSectionLock lock(mLock);
        for (const auto& entry : mRegistry) unused.push_back(entry.second->unused.get_future());
        // This must come before the waits: as long as the map holds its shares, no promise is
        // fulfilled.
        mRegistry.clear();
    }
    for (const std::future<void>& each : unused) each.wait();
}

bool ConnectionManager::IsRegistered(const StorageId& storageId) const {
    const CmScopedCriticalSectionLock lock(mLock);
    return mRegistry.contains(storageId);
}

ConnectionManager::RegistrationPtr ConnectionManager::FindRegistration(const StorageId& storageId) const {
    const CmScopedCriticalSectionLock lock(mLock);
    const auto found = mRegistry.find(storageId);
    if (found == mRegistry.end()) NM_THROW(CmDatabaseError, "Storage id not registered " + storageId.GetText());
    // The returned share counts like a connection, so a storage that is taken before Open has
    // finished is still waited for.
    return found->second;
}

ConnectionManager::ConnectionPtr ConnectionManager::Open(RegistrationPtr main, RegistrationPtr attached,
                                                         SQLite3::SmAccessCheck check) const {
    struct SmCountedConnection {
        // These are declared first so that they are released after the connection has been closed.
        RegistrationPtr main;
        RegistrationPtr attached;
        SQLite3::Connection connection;
    };
    const std::shared_ptr<SmCountedConnection> counted(
        new SmCountedConnection{main, attached, SQLite3::Connection(main->file, check, mPragmas)});
    if (attached) counted->connection.Attach(attached->file);
    // This pointer refers to the connection but owns the whole struct, so the shares last until
    // the caller lets go.
    return ConnectionPtr(counted, &counted->connection);
}

ConnectionManager::ConnectionPtr ConnectionManager::GetConnection(const StorageId& storageId,
                                                                  SQLite3::SmAccessCheck check) {
    return Open(FindRegistration(storageId), nullptr, check);
}

ConnectionManager::ConnectionPtr ConnectionManager::GetConnectionWithAttached(const StorageId& mainId,
                                                                              const StorageId& attachedId,
                                                                              SQLite3::SmAccessCheck check) {
    const RegistrationPtr attached = FindRegistration(attachedId);
    const RegistrationPtr main = FindRegistration(mainId);
    // Whether a file is read-only is settled when it is opened, so each attempt opens both files
    // anew. The shares are held across the waits, and other exceptions leave the loop at once.
    for (int attempt = 1;; ++attempt) {
        try {
            return Open(main, attached, check);
        } catch (const TableDatabaseReadOnlyException&) {
            if (attempt == ReadOnlyAttempts) throw;
        }
        NmThread::CmClock::Sleep(attempt * ReadOnlyWaitStep);
    }
}

ConnectionManager::ConnectionPtr ConnectionManager::CreateConnection(const StorageId& storageId,
                                                                     SQLite3::SmAccessCheck check) const {
    const SQLite3::SmDatabaseFile file{GetDatabasePath(storageId), storageId.GetText()};
    return std::make_shared<SQLite3::Connection>(file, check, mPragmas);
}

}  // namespace NmDatabase
