#include "Database/ColumnBank/BlockFileHandle.h"

namespace NmDatabase {

CmBlockFileHandle::~CmBlockFileHandle() {
    while (mReaders != 0) CloseReadOnly();
    while (mWriters != 0) Close();
}

void CmBlockFileHandle::Open(std::uint32_t usedBytes) {
    if (mWriters == 0) {
        mFile = !IsOpen() && mStorage.GetBlockFileState(mBlockNumber) == NmFile::SmFileState::Missing
                    ? mStorage.CreateBlockFile(mKind, mBlockNumber, mSettings, mAllocator)
                    : mStorage.OpenBlockFileForWriting(mKind, mBlockNumber, mSettings, mAllocator);
        mUsedBytes = usedBytes;
        mKeepTail = false;
    }
    ++mWriters;
}

void CmBlockFileHandle::OpenReadOnly() {
    if (!IsOpen()) mFile = mStorage.OpenBlockFileForReading(mKind, mBlockNumber, mSettings);
    ++mReaders;
}

void CmBlockFileHandle::Close() {
    if (mWriters == 0 || --mWriters != 0) return;
    if (mReaders != 0) return mStorage.FinishWriting(mFile, mBlockNumber);
    SmBlockFileSettings settings = mSettings;
    if (mKeepTail) settings.truncateBlockFiles = false;
    mStorage.ReturnBlockFile(mFile, mBlockNumber, mUsedBytes, settings, mAllocator);
}

void CmBlockFileHandle::CloseReadOnly() {
    if (mReaders == 0) return;
    --mReaders;
    if (!IsOpen()) mFile = {};
}

}  // namespace NmDatabase
