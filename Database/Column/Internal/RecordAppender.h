// The files of the write cursor. It appends stored records, keeps the three indexes in step, and starts a new block
// file or secondary table when the current one is full.
//
// Not thread-safe. After a failure, destroy it without Close: the column is then left for a repair.
#pragma once

#include <cstdint>

#include "Database/Column/Internal/ColumnData.h"

namespace NmDatabase {

class CmRecordAppender {
public:
    explicit CmRecordAppender(CmColumnData& data)
        : mData(data), mFiles(data.files), mWritesInBatches(data.writesInBatches), mIndexes(data.files) {}

    void Append(const CmRecord& record) NM_REQUIRES(ColumnLock);
    // Opens the last secondary table and block for writing, unless they are open or the column is empty. If the end of
    // the block is damaged, the next record starts a new one.
    void TakeLastFiles();
    // Saves the indexes and syncs the column, unless another CmIndexWriter is still open.
    void Close();

private:
    bool IsBlockFull(std::uint64_t recordSize) const;
    void CloseBlock();
    void StartBlock(const NmTimeStamp::CmTimeSlice& slice);
    void StartSecondary(const NmTimeStamp::CmTimeSlice& slice);

    CmColumnData& mData;
    CmColumnFiles& mFiles;
    const bool mWritesInBatches;
    CmIndexWriter mIndexes;
    CmWriteOpen<CmSecondaryTable> mSecondary;
    CmWriteOpen<CmBlock> mBlock;
    std::uint64_t mRecordsInBlock = 0;  // Counts only those that this object has appended.
};

}  // namespace NmDatabase
