// Keeps a bank's "cache.xml" from outliving the data that it describes.
//
// Opening a bank trusts the cache file without looking at any table folder, so the file is deleted, durably, before
// the first change after it was read or written. Every later change costs one atomic load.
//
// Thread-safe. Its lock is held while the file is deleted or written.
#pragma once

#include <atomic>
#include <functional>

#include "Primitives/File/Directory.h"
#include "Primitives/Lock/CriticalSection.h"

namespace NmDatabase {

class CmCacheState {
public:
    // The directory must outlive this object. The file of a bank that is not writable is never touched.
    CmCacheState(const NmFile::CmDirectory& bankDirectory, bool writable)
        : mDirectory(bankDirectory), mWritable(writable) {}

    // Call it before a change. It throws if the file cannot be deleted; the change must then not be made.
    void BeginChange() {
        if (mState != SmState::Deleted) Delete();
    }
    // Call it after a change, which may have begun before the file was last written. It throws no NmError::CmError.
    void NoteChange() {
        if (mState != SmState::Deleted) TryDelete();
    }

    // The bank is being opened, and nothing is known about the file.
    void Reset(bool writable);
    // The bank was loaded from the file.
    void MarkRead();
    // Calls `write` unless the file exists and is current. `write` must leave a complete file or none.
    void Refresh(const std::function<void()>& write);

private:
    enum class SmState { Unknown, Current, Deleted };

    void Delete();
    void TryDelete();

    const NmFile::CmDirectory& mDirectory;
    NmThread::CmCriticalSection mLock{"NmDatabase::CmCacheState"};
    bool mWritable NM_GUARDED_BY(mLock);
    std::atomic<SmState> mState{SmState::Unknown};  // Changed only under mLock.
};

}  // namespace NmDatabase
