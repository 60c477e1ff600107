#include "Database/ColumnBank/BlockFileHandle.h"

namespace NmDatabase {

CmBlockFileHandle::~CmBlockFileHandle() {
    while (mReaders != 0) CloseReadOnly();
    while (mWriters != 0) Close();
}

void CmBlockFileHandle::Open(std::uint32_t usedBytes) {
    if (mWriters == 0) {
        mFile = !IsOpen() && mColumn.GetBlockFileState(mBlockNumber) == NmFile::SmFileState::Missing
                    ? mColumn.CreateBlockFile(mBlockNumber, mSettings)
                    : mColumn.OpenBlockFileForWriting(mBlockNumber, mSettings);
        mUsedBytes = usedBytes;
        mKeepTail = false;
    }
    ++mWriters;
}

void CmBlockFileHandle::OpenReadOnly() {
    if (!IsOpen()) mFile = mColumn.OpenBlockFileForReading(mBlockNumber, mSettings);
    ++mReaders;
}

void CmBlockFileHandle::Close() {
    if (mWriters == 0 || --mWriters != 0) return;
    if (mReaders != 0) return mColumn.FinishWriting(mFile, mBlockNumber);
    SmBlockFileSettings settings = mSettings;
    if (mKeepTail) settings.truncateBlockFiles = false;
    mColumn.ReturnBlockFile(mFile, mBlockNumber, mUsedBytes, settings);
}

void CmBlockFileHandle::CloseReadOnly() {
    if (mReaders == 0) return;
    --mReaders;
    if (!IsOpen()) mFile = {};
}

}  // namespace NmDatabase
