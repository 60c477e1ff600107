/*
 * Creates storages and judges bank directories, going from a check of the path alone to a probe
 * that touches the disk. Failures on the way leave it as one kind of database error.
 */
#include "Database/Storage/StorageManager.h"

#include "Database/Errors/DatabaseError.h"

namespace NmDatabase {

std::shared_ptr<ImStorage> CmStorageManager::CreateStorage() { return std::make_shared<CmStorage>(); }

bool CmStorageManager::VerifyDirectoryAsBank(const NmFile::CmDirectory& directory, SmProbe probe) {
    const NmThread::CmScopedCriticalSectionLock lock(mProbeLock);
    try {
        if (!CmDatabaseStorage::IsAbsolutePath(directory)) return false;
        // Without a probe, an absolute path to a missing directory passes.
        if (probe == SmProbe::No || CmDatabaseStorage::DirectoryExists(directory)) return true;
        return CmDatabaseStorage::CanCreateDirectory(directory);
    } catch (const NmError::CmError& cause) {
        NM_THROW(CmDatabaseError, "Error verifying directory as bank!", SmErrorKind::VerifyDirectoryAsBank, cause);
    }
}

}  // namespace NmDatabase
