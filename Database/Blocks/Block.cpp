/*
 * Appends, reads, re-times and removes the records of one block file. The handle holds the end of
 * the records, and mFileSize the size of the file including preallocated space. AddRecord puts the
 * bytes at the end of the records, either straight into the file or into mBatch, and batched
 * records can be read only after Flush. FindRecord pairs the shared file with an index entry, and
 * the resulting CmStoredRecord checks the header on disk against that entry. Removal and deletion
 * need a closed block, since they replace, cut or delete the file itself.
 */
#include "Database/Blocks/Block.h"

#include <algorithm>
#include <array>
#include <cstddef>
#include <memory>
#include <utility>

#include "Database/Errors/CodedErrors.h"
#include "Primitives/Error/Attempt.h"

using NmError::CmError;
using NmError::CmIntegrityError;
using NmError::CmIntegrityErrorCode;
using NmFile::CmFileError;
using NmFile::CmRandomAccessFile;
using NmTimeStamp::CmTimeSlice;

namespace NmDatabase {
namespace {

constexpr std::size_t HeaderSize = SmRecordHeader::Size;
// A header begins with its two times.
constexpr std::size_t TimesSize = sizeof(SmIndexTimes);
// AddRecord and WriteTimes write the first TimesSize bytes on their own, so these must end exactly
// where the flags begin.
static_assert(offsetof(SmRecordHeader, flags) == TimesSize);

// Both the largest piece that Compact copies at once and the fill level at which AddRecord flushes
// a batch.
constexpr std::size_t CopyBufferSize = 1 << 20;

// The cause of the error names the place, whose path includes the bank, the table and the column.
[[noreturn]] void ThrowUnreadable(const CmRandomAccessFile& file, std::uint64_t offset, const char* message) {
    const CmError place(NM_LOCATION, file.GetPath() + ": offset " + std::to_string(offset));
    NM_THROW(CmFileError, message, CmFileError::ReadFile, place);
}

// A short read counts as an error too, so the buffer is complete whenever this returns.
void ReadExactly(const CmRandomAccessFile& file, std::uint64_t offset, void* buffer, std::size_t size) {
    if (file.ReadAt(offset, buffer, size) != size) ThrowUnreadable(file, offset, "Error reading block file!");
}

// The end offset is exclusive: a record of 300 bytes at offset 1000 ends at 1300, where the next
// one begins.
SmSecondaryEntry MakeEntry(const SmRecordHeader& header, std::uint32_t block, std::uint32_t offset) {
    return {SmIndexTimes::Of({header.begin, header.end}),
            header.flags,
            block,
            offset,
            static_cast<std::uint32_t>(offset + header.GetTotalSize()),
            header.subRecordCount};
}

// Both times go into one write, so that a crash leaves the old slice or the new one.
void WriteTimes(const CmRandomAccessFile& file, const SmSecondaryEntry& entry, const CmTimeSlice& slice) {
    const SmIndexTimes times = SmIndexTimes::Of(slice);
    try {
        file.WriteAt(entry.beginOffset, &times, TimesSize);
    } catch (const CmError&) {
        // A partial write can leave a start that is after the end, and a repair would then discard the record.
        file.WriteAt(entry.beginOffset, &entry.times, TimesSize);
        // Reached only if the old times could be written back. Otherwise the error of that second
        // write goes out instead.
        throw;
    }
}

}  // namespace

void CmBlock::Open(std::uint32_t validDataSize) try {
    // Old bytes after the last record could otherwise be taken for a header after a crash.
    if (!IsOpenForWriting() && mColumn.BlockFileExists(GetNumber()) &&
        mColumn.GetBlockFileSize(GetNumber()) > validDataSize)
        mColumn.TruncateBlockFile(GetNumber(), validDataSize);
    mHandle.Open(validDataSize);
    try {
        mFileSize = mHandle.GetFile().GetSize();
    } catch (const CmError&) {
        // The open has already been counted, and a caller that gets an exception will not close
        // the block.
        Abandon();
        throw;
    }
} catch (const CmError& cause) {
    NM_THROW(CmBlockError, "Error opening block!", CmBlockError::Open, cause);
}

void CmBlock::OpenReadOnly() try {
    // If the block is already open, mFileSize is up to date and may include batched bytes that the
    // file does not have yet, so asking the file could give too small a size.
    const bool isFirst = !mHandle.IsOpen();
    mHandle.OpenReadOnly();
    try {
        if (isFirst) mFileSize = mHandle.GetFile().GetSize();
    } catch (const CmError&) {
        CloseReadOnly();
        throw;
    }
} catch (const CmError& cause) {
    NM_THROW(CmBlockError, "Error opening block file in read only mode!", CmBlockError::Open, cause);
}

void CmBlock::Abandon() {
    mBatch.clear();
    // A write that failed may have made the file longer, and a batch that is lost has not.
    if (IsOpenForWriting())
        NmError::Attempt([this] {
            // If 5000 bytes were counted and a batch of 1000 is lost, the file may have only 4000,
            // and the column is told of both sizes. If the size cannot be read, mFileSize keeps
            // its old value.
            const std::uint64_t counted = std::exchange(mFileSize, mHandle.GetFile().GetSize());
            mColumn.ReportResize(counted, mFileSize);
        });
    // Must come before Close, which could otherwise cut the file.
    mHandle.KeepTail();
    Close();
}

SmSecondaryEntry CmBlock::AddRecord(const CmRecord& record) try {
    if (!IsOpenForWriting())
        NM_THROW(CmIntegrityError, "Block is not opened in read / write mode!", CmIntegrityErrorCode::InvalidState);
    const std::span<const std::uint8_t> bytes = record.GetSerialized();
    const std::uint64_t offset = GetDataSize(), end = offset + bytes.size();
    // The sum has 64 bits and cannot wrap: 4294967000 used bytes and a record of 500 make
    // 4294967500, which is more than the 32-bit offsets of an entry can hold.
    if (end > MaxDataSize)
        NM_THROW(CmIntegrityError, "The record does not fit into the block file!", CmIntegrityErrorCode::OutOfRange);

    if (mIsBatching) {
        mBatch.insert(mBatch.end(), bytes.begin(), bytes.end());
    } else {
        // The times are written last. Until then they are zero, which ends a scan.
        const CmRandomAccessFile& file = mHandle.GetFile();
        file.WriteAt(offset + TimesSize, bytes.data() + TimesSize, bytes.size() - TimesSize);
        file.WriteAt(offset, bytes.data(), TimesSize);
    }

    // Not reached if a write above fails, so the next record goes to the same offset. Batched
    // bytes count as used at once, which Flush relies on.
    mHandle.SetUsedBytes(static_cast<std::uint32_t>(end));
    if (mBatch.size() >= CopyBufferSize) Flush();
    // In a file of 8192 bytes, a record that ends at 6000 uses preallocated space, while one that
    // ends at 9000 allocates 808 bytes more.
    if (end > mFileSize) {
        mColumn.AllocateSpace(end - mFileSize);
        mFileSize = end;
    }
    return MakeEntry(record.GetHeader(), GetNumber(), static_cast<std::uint32_t>(offset));
} catch (const CmError& cause) {
    NM_THROW(CmBlockError, "Error adding record!", CmBlockError::AddRecord, cause);
}

void CmBlock::Flush() {
    if (mBatch.empty()) return;
    // With 5000 used bytes and a batch of 1200, the batch belongs at 3800. It is cleared only
    // after the write, so a failed flush loses nothing.
    mHandle.GetFile().WriteAt(GetDataSize() - mBatch.size(), mBatch.data(), mBatch.size());
    mBatch.clear();
}

void CmBlock::AdjustTimeSliceOfRecord(const SmSecondaryEntry& entry, const CmTimeSlice& slice) try {
    if (IsOpenForWriting()) return WriteTimes(mHandle.GetFile(), entry, slice);
    // The handle below gets the end of this one record as its used size. With truncation left on,
    // closing it could cut off the records that follow.
    SmBlockFileSettings keepSize = mSettings;
    keepSize.precreateBlockFiles = keepSize.truncateBlockFiles = false;
    CmBlockFileHandle handle(mColumn, GetNumber(), keepSize);
    handle.Open(entry.endOffset);
    WriteTimes(handle.GetFile(), entry, slice);
} catch (const CmError& cause) {
    // Moving 10..20 to 15..20 counts as shrinking; any other change, such as 10..25, is reported
    // as an extension.
    if (slice.GetBegin() > entry.times.GetBegin() && slice.GetEnd() == entry.times.GetEnd())
        NM_THROW(CmBlockError, "Error shrinking record!", CmBlockError::ShrinkFirstRecord, cause);
    NM_THROW(CmBlockError, "Error extending record!", CmBlockError::AdjustTimeSlice, cause);
}

CmStoredRecord CmBlock::FindRecord(const SmSecondaryEntry& entry) const {
    if (!mHandle.IsOpen()) NM_THROW(CmIntegrityError, "Block is not opened!", CmIntegrityErrorCode::InvalidState);
    return {mHandle.ShareFile(), mFileSize, entry};
}

void CmStoredRecord::Get(CmRecord& record) const try {
    const auto fail = [&](const char* message) { ThrowUnreadable(*mFile, mEntry.beginOffset, message); };
    const char* const incomplete = "Error reading entire record from block file!";
    const char* const invalidSize = "Error reading record from block file. Size of record is invalid!";
    if (mEntry.endOffset > mFileSize) fail(incomplete);
    // Also catches an end that lies before the begin, so the subtraction below cannot wrap.
    if (mEntry.beginOffset + HeaderSize > mEntry.endOffset) fail(invalidSize);
    record.ReadSerialized(mEntry.endOffset - mEntry.beginOffset, [&](std::span<std::uint8_t> buffer) {
        if (mFile->ReadAt(mEntry.beginOffset, buffer.data(), buffer.size()) != buffer.size()) fail(incomplete);
        const SmRecordHeader header = SmRecordHeader::Load(buffer.data());
        // Only the begin must equal that of the entry. A different end is accepted here, whereas
        // Check compares the whole slice.
        if (header.begin > header.end || header.begin != mEntry.times.GetBegin())
            fail("Error reading record from block file. The time slice is invalid!");
        if (header.GetTotalSize() != buffer.size()) fail(invalidSize);
    });
} catch (const CmError& cause) {
    NM_THROW(CmBlockError, "Error getting record!", CmBlockError::GetRecord, cause);
}

SmEntryCheck CmBlock::Check(const SmSecondaryEntry& entry) const {
    // An entry of another block is answered without FindRecord, which would throw if this block is
    // not open.
    return entry.blockNumber == GetNumber() ? FindRecord(entry).Check() : SmEntryCheck::Differs;
}

// Reads only the header, so damage in the data behind it goes unnoticed. An entry that reaches
// beyond the file differs; it is not unreadable, since no read is tried.
SmEntryCheck CmStoredRecord::Check() const {
    if (mEntry.endOffset > mFileSize || mEntry.beginOffset + HeaderSize > mEntry.endOffset)
        return SmEntryCheck::Differs;
    std::array<std::uint8_t, HeaderSize> bytes;
    try {
        ReadExactly(*mFile, mEntry.beginOffset, bytes.data(), bytes.size());
    } catch (const CmFileError&) {
        return SmEntryCheck::Unreadable;
    }
    const SmRecordHeader header = SmRecordHeader::Load(bytes.data());
    const bool matches = header.GetTotalSize() == mEntry.endOffset - mEntry.beginOffset &&
                         mEntry.times.GetSlice() == CmTimeSlice(header.begin, header.end);
    return matches ? SmEntryCheck::Matches : SmEntryCheck::Differs;
}

bool CmBlock::CanBeContinued(std::uint32_t validDataSize) const {
    // The last valid byte lies in the page that the next record is written to.
    std::array<std::uint8_t, 1 + TimesSize> bytes{};
    const std::uint32_t begin = validDataSize - 1;
    try {
        // If the file ends 5 bytes after the valid data, 6 bytes are read, and the zeros in the
        // array stand for the rest.
        const auto size = std::min<std::uint64_t>(bytes.size(), mFileSize - begin);
        ReadExactly(mHandle.GetFile(), begin, bytes.data(), size);
    } catch (const CmFileError&) {
        return false;
    }
    // The first byte belongs to the last record and is read only to test the page. Leftover bytes
    // too few for a header cannot hold a record, whatever their values.
    return std::all_of(bytes.begin() + 1, bytes.end(), [](std::uint8_t byte) { return byte == 0; }) ||
           mFileSize - validDataSize < HeaderSize;
}

// Separate from mHandle, so Scan and Compact neither need an open block nor change the count of
// opens.
CmRandomAccessFile CmBlock::OpenPrivately() const { return mColumn.OpenBlockFileForReading(GetNumber(), mSettings); }

SmBlockScan CmBlock::Scan(SmByteRange area) const try {
    const CmRandomAccessFile file = OpenPrivately();
    const std::uint64_t size = file.GetSize();
    // The end is limited first and then the begin, so an area of 6000..9000 in a file of 5000
    // bytes becomes the empty 5000..5000.
    area.end = static_cast<std::uint32_t>(std::min<std::uint64_t>(area.end, size));
    area.begin = std::min(area.begin, area.end);
    return ScanBlockFile(file, GetNumber(), area);
} catch (const CmError& cause) {
    NM_THROW(CmBlockError, "Error scanning block file '" + GetPath() + "'!", CmBlockError::Scan, cause);
}

std::uint32_t CmBlock::RemoveRecords(std::uint32_t validDataSize, std::span<const SmByteRange> ranges) try {
    if (mHandle.IsOpen())
        NM_THROW(CmError, "Block file: '" + GetPath() + "' must be closed before records can be removed from it!");
    if (ranges.empty()) return validDataSize;

    // Turns the ranges into their complement: removing 200..300 and 600..1000 from 1000 valid
    // bytes keeps 0..200 and 300..600.
    std::vector<SmByteRange> kept;
    std::uint32_t position = 0;
    for (const SmByteRange& range : ranges) {
        if (range.begin < position || range.begin > range.end || range.end > validDataSize)
            NM_THROW(CmIntegrityError, "Invalid record offsets specified!", CmIntegrityErrorCode::InvalidState);
        // Adjacent ranges leave no gap, so no empty piece is added.
        if (position < range.begin) kept.push_back({position, range.begin});
        position = range.end;
    }
    if (position < validDataSize) kept.push_back({position, validDataSize});

    if (kept.empty()) {
        mColumn.DeleteBlockFile(GetNumber());
        return 0;
    }
    // Only the tail goes, so the file can be cut in place without copying.
    if (kept.size() == 1 && kept.front().begin == 0) {
        mColumn.TruncateBlockFile(GetNumber(), kept.front().end);
        return kept.front().end;
    }
    return Compact(kept);
} catch (const CmError& cause) {
    NM_THROW(CmBlockError, "Error removing records!", CmBlockError::RemoveRecords, cause);
}

// Copies the kept pieces into a temporary file, so an error while copying leaves the block file as
// it was.
std::uint32_t CmBlock::Compact(std::span<const SmByteRange> kept) {
    const CmRandomAccessFile source = OpenPrivately();
    CmRandomAccessFile target = mColumn.CreateTemporaryBlockFile(GetNumber(), mSettings);
    // No piece is longer than the end of the last one, so a small block gets a small buffer. The
    // pieces are not empty, so neither is the buffer.
    const std::size_t bufferSize = std::min<std::size_t>(CopyBufferSize, kept.back().end);
    const auto buffer = std::make_unique_for_overwrite<std::uint8_t[]>(bufferSize);
    std::uint32_t size = 0;
    for (const SmByteRange& range : kept) {
        for (std::uint32_t offset = range.begin; offset != range.end;) {
            const auto count = static_cast<std::uint32_t>(std::min<std::size_t>(bufferSize, range.end - offset));
            ReadExactly(source, offset, buffer.get(), count);
            target.WriteAt(size, buffer.get(), count);
            offset += count;
            size += count;
        }
    }
    target.StartWriteBack();
    // The copy must be complete and closed before it takes the place of the block file.
    target.Close();
    mColumn.ReplaceBlockFileWithTemporary(GetNumber());
    return size;
}

void CmBlock::Delete() try {
    // Thrown inside the function's try block, so the caller gets it as the cause of a
    // CmBlockError.
    if (mHandle.IsOpen()) NM_THROW(CmError, "Block file: '" + GetPath() + "' must be closed before it can be deleted!");
    mColumn.DeleteBlockFileIfExists(GetNumber());
} catch (const CmError& cause) {
    NM_THROW(CmBlockError, "Error deleting block file!", CmBlockError::Delete, cause);
}

}  // namespace NmDatabase
