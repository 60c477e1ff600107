#include "Database/ColumnBank/BlockFileHandle.h"

using NmFile::CmRandomAccessFile;

namespace NmDatabase {

CmBlockFileHandle::~CmBlockFileHandle() {
    while (mReaders != 0) CloseReadOnly();
    while (mWriters != 0) Close();
}

void CmBlockFileHandle::Open(std::uint32_t usedBytes) {
    if (mWriters == 0) {
        const bool isNew = !IsOpen() && mColumn.GetBlockFileState(mBlockNumber) == NmFile::SmFileState::Missing;
        mFile = std::make_shared<CmRandomAccessFile>(isNew ? mColumn.CreateBlockFile(mBlockNumber, mSettings)
                                                           : mColumn.OpenBlockFileForWriting(mBlockNumber, mSettings));
        mUsedBytes = usedBytes;
        mKeepTail = false;
    }
    ++mWriters;
}

void CmBlockFileHandle::OpenReadOnly() {
    if (!IsOpen())
        mFile = std::make_shared<CmRandomAccessFile>(mColumn.OpenBlockFileForReading(mBlockNumber, mSettings));
    ++mReaders;
}

void CmBlockFileHandle::Close() {
    if (mWriters == 0 || --mWriters != 0) return;
    if (mReaders != 0) return mColumn.FinishWriting(*mFile, mBlockNumber);
    const std::shared_ptr<CmRandomAccessFile> file = std::move(mFile);
    SmBlockFileSettings settings = mSettings;
    if (mKeepTail) settings.truncateBlockFiles = false;
    // Whoever still reads from the file closes it.
    if (file.use_count() != 1) return mColumn.FinishWriting(*file, mBlockNumber, mUsedBytes, settings);
    mColumn.ReturnBlockFile(*file, mBlockNumber, mUsedBytes, settings);
}

void CmBlockFileHandle::CloseReadOnly() {
    if (mReaders == 0) return;
    --mReaders;
    if (!IsOpen()) mFile.reset();
}

}  // namespace NmDatabase
