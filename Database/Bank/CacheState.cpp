#include "Database/Bank/CacheState.h"

#include "Database/Bank/BankFiles.h"
#include "Database/Storage/DatabaseStorage.h"

using NmError::CmError;
using NmFile::CmFile;
using NmThread::CmScopedCriticalSectionLock;

namespace NmDatabase {

void CmCacheState::Reset(bool writable) {
    const CmScopedCriticalSectionLock lock(mLock);
    mWritable = writable;
    mState = SmState::Unknown;
}

void CmCacheState::MarkRead() {
    const CmScopedCriticalSectionLock lock(mLock);
    // Converting a password of format 1.1 is a change that happens while the file is read.
    if (mState == SmState::Unknown) mState = SmState::Current;
}

void CmCacheState::Refresh(const std::function<void()>& write) {
    const CmScopedCriticalSectionLock lock(mLock);
    if (!mWritable) return;
    if (mState == SmState::Current && CmDatabaseStorage::FileExists(mDirectory, CacheFileName)) return;
    // The state changes first, so that a change during the writing waits for the lock and then deletes the new file.
    mState = SmState::Current;
    write();
}

void CmCacheState::Delete() {
    const CmScopedCriticalSectionLock lock(mLock);
    if (mState == SmState::Deleted) return;
    if (mWritable) {
        const CmFile file(mDirectory.GetPath(), CacheFileName);
        try {
            if (file.GetState() == NmFile::SmFileState::File) CmDatabaseStorage::DeleteFileWithRetry(file);
        } catch (const CmError&) {
            // A write-protected file cannot be deleted, but it can be renamed.
            file.MoveReplacing(CmFile(mDirectory.GetPath(), CorruptCacheFileName));
        }
        // Sync even if there was no file: a process that was killed may have deleted it without syncing.
        mDirectory.Sync();
    }
    mState = SmState::Deleted;
}

void CmCacheState::TryDelete() {
    try {
        Delete();
    } catch (const CmError&) {
        // The state stays as it is, so the next BeginChange tries again and reports the error.
    }
}

}  // namespace NmDatabase
