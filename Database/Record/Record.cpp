/*
 * Builds, edits and parses a record inside a single buffer. The header at its start decides on
 * sizes, times and count, and mSubRecords is a list of views that has to agree with it, so methods
 * load the header, change the copy and store it back. Appending, trimming and SetContent update
 * both together. After a deep copy or a raw read, ParseSubRecords finds the views again from the
 * bytes. BeginReading and EndReading enclose the filling of the buffer in ReadSerialized.
 */
#include "Database/Record/Record.h"

#include <algorithm>
#include <cstring>
#include <functional>
#include <utility>

#include "Primitives/BitStream/ByteReader.h"
#include "Primitives/Error/Error.h"

namespace NmDatabase {

namespace {

using NmError::CmIntegrityError;
using NmError::CmIntegrityErrorCode;
using NmTimeStamp::CmTimeStamp;

constexpr std::uint64_t HeaderSize = SmRecordHeader::Size;
// SetContent allocates in multiples of this size.
constexpr std::uint64_t AllocationStep = 4096;

// The capacity can tighten the limit but not raise it. Passing this check is also what makes the
// later casts to 32 bits lossless.
void CheckDataSize(std::uint64_t size, std::uint64_t capacity = CmRecord::MaxDataSize) {
    if (size > std::min(capacity, CmRecord::MaxDataSize))
        NM_THROW(CmIntegrityError, "The record cannot hold " + std::to_string(size) + " bytes of data!",
                 CmIntegrityErrorCode::OutOfRange);
}

void CheckSubRecordCount(std::size_t count) {
    if (count == 0 || count > CmRecord::MaxSubRecords)
        NM_THROW(CmIntegrityError, "A record cannot consist of " + std::to_string(count) + " sub records!",
                 CmIntegrityErrorCode::OutOfRange);
}

// Writes a record without sub-records. The caller has checked that it fits.
void StorePlainRecord(const SmRecordData& data, std::uint8_t* target) {
    SmRecordHeader{data.begin, data.end, data.flags, static_cast<std::uint32_t>(data.size)}.Store(target);
    if (data.size > 0) std::memcpy(target + HeaderSize, data.data, data.size);
}

bool PointsInto(const void* pointer, const std::uint8_t* buffer, std::uint64_t size) {
    // std::less orders unrelated pointers too, which the built-in comparison does not guarantee.
    // The range is half open, and empty for a null buffer of size 0.
    const std::less<const void*> less;
    return !less(pointer, buffer) && less(pointer, buffer + size);
}

}  // namespace

CmRecord::CmRecord(std::uint64_t capacity, std::uint64_t dataSize) {
    CheckDataSize(capacity);
    CheckDataSize(dataSize, capacity);
    Allocate(HeaderSize + capacity);
    SmRecordHeader{.dataSize = static_cast<std::uint32_t>(dataSize)}.Store(mBuffer);
}

CmRecord::CmRecord(const SmRecordData& data) : CmRecord(data.size, 0) { StorePlainRecord(data, mBuffer); }

CmRecord::CmRecord(std::span<const SmRecordData> subRecords) { SetContent(subRecords); }

// The header must already be stored at `buffer`, since GetTotalSize reads it through mBuffer,
// which is initialized before mAllocatedSize.
CmRecord::CmRecord(SmView, std::uint8_t* buffer) : mBuffer(buffer), mAllocatedSize(GetTotalSize()) {}

CmRecord::CmRecord(const CmRecord& other, SmCopy copy) : mBuffer(other.mBuffer), mAllocatedSize(other.mAllocatedSize) {
    if (copy == SmCopy::Shallow && !other.mOwnedBuffer) {
        mSubRecords = other.mSubRecords;
        return;
    }
    Allocate(other.mAllocatedSize);
    std::memcpy(mBuffer, other.mBuffer, mAllocatedSize);
    // The views of the other record point into its buffer, so they are not copied but found again
    // in ours.
    ParseSubRecords(other.GetNumberOfSubRecords());
}

CmRecord& CmRecord::operator=(const CmRecord& other) {
    if (this == &other) return *this;
    // A view into our own buffer would dangle once that buffer is freed.
    const bool viewsOurBuffer = mOwnedBuffer && PointsInto(other.mBuffer, mBuffer, mAllocatedSize);
    // The copy is complete before the move assignment frees our old buffer, so a record can be
    // replaced by one of its own sub-records.
    return *this = CmRecord(other, viewsOurBuffer ? SmCopy::Deep : SmCopy::Shallow);
}

void CmRecord::Swap(CmRecord& other) noexcept { std::swap(*this, other); }

void CmRecord::Allocate(std::uint64_t size) {
    mOwnedBuffer = std::make_unique_for_overwrite<std::uint8_t[]>(size);
    mBuffer = mOwnedBuffer.get();
    mAllocatedSize = size;
    mSubRecords.clear();
}

void CmRecord::SetTimeSlice(const NmTimeStamp::CmTimeSlice& slice) {
    SmRecordHeader header = GetHeader();
    if (header.subRecordCount != 0) return;
    header.begin = slice.GetBegin();
    header.end = slice.GetEnd();
    header.Store(mBuffer);
}

void CmRecord::SetFlags(std::uint64_t flags) {
    SmRecordHeader header = GetHeader();
    header.flags = flags;
    header.Store(mBuffer);
}

void CmRecord::EnsureCapacity(std::uint64_t capacity) {
    if (capacity <= GetCapacity()) return;
    CheckDataSize(capacity);
    const SmRecordHeader header = GetHeader();
    Allocate(HeaderSize + capacity);
    SmRecordHeader{header.begin, header.end, header.flags}.Store(mBuffer);
}

void CmRecord::SetData(std::uint64_t size, const void* data) {
    CheckDataSize(size, GetCapacity());
    // The data may lie in this record's own payload, for example in a sub-record, so the ranges
    // can overlap.
    if (data != nullptr) std::memmove(GetData(), data, size);
    const SmRecordHeader header = GetHeader();
    SmRecordHeader{header.begin, header.end, header.flags, static_cast<std::uint32_t>(size)}.Store(mBuffer);
    mSubRecords.clear();
}

void CmRecord::AddSubRecord(const CmRecord& subRecord) {
    SmRecordHeader header = GetHeader();
    SmRecordHeader subHeader = subRecord.GetHeader();
    const std::uint64_t newDataSize = header.dataSize + subHeader.GetTotalSize();
    if (newDataSize + header.paddingCount > std::min(GetCapacity(), MaxDataSize))
        NM_THROW(CmIntegrityError, "Error adding sub record. It is too big to be contained in allocated buffer!",
                 CmIntegrityErrorCode::OutOfRange);
    CheckSubRecordCount(mSubRecords.size() + 1);

    std::uint8_t* const target = GetData() + header.dataSize;
    // The copy becomes a plain record even if the source had sub-records, because ParseSubRecords
    // stops at one that states a count of its own.
    subHeader.subRecordCount = 0;
    subHeader.reserved = 0;
    subHeader.Store(target);
    std::memcpy(target + HeaderSize, subRecord.GetData(), subHeader.dataSize);
    // The new sub-record has overwritten the outer padding, which moves behind it. One call clears
    // both paddings: with 2 bytes for the sub-record and 4 for the outer record, it zeroes 6.
    std::memset(target + HeaderSize + subHeader.dataSize, 0, subHeader.paddingCount + header.paddingCount);
    mSubRecords.push_back(CmRecord(SmView(), target));

    if (header.subRecordCount == 0) header.begin = subHeader.begin;
    header.end = subHeader.end;
    header.dataSize = static_cast<std::uint32_t>(newDataSize);
    ++header.subRecordCount;
    header.Store(mBuffer);
}

void CmRecord::SetContent(std::span<const SmRecordData> subRecords) {
    if (mBuffer != nullptr && !mOwnedBuffer)
        NM_THROW(NmError::CmError, "Overwriting buffer data not owned by this instance is not allowed!");
    CheckSubRecordCount(subRecords.size());
    std::uint64_t dataSize = 0;
    bool readsOurBuffer = false;
    for (const SmRecordData& each : subRecords) {
        // Checking each size before adding it keeps the 64-bit sum from overflowing, as at most
        // 65535 sizes below 2^32 are added.
        CheckDataSize(each.size);
        dataSize += HeaderSize + each.size;
        readsOurBuffer = readsOurBuffer || PointsInto(each.data, mBuffer, mAllocatedSize);
    }
    CheckDataSize(dataSize);

    const std::uint64_t total = HeaderSize + dataSize;
    // Memory is given back once less than half is used. With 16384 bytes allocated and a total of
    // 5000, the new buffer has (5000 / 4096 + 1) * 4096 = 8192 bytes.
    const bool wasteful = mAllocatedSize > AllocationStep && total < mAllocatedSize / 2;
    // Reserving before anything is changed means that the loop below does not allocate, so running
    // out of memory leaves the old content in place.
    mSubRecords.reserve(subRecords.size());
    std::unique_ptr<std::uint8_t[]> oldBuffer;  // Lives until the content has been copied.
    if (total > mAllocatedSize || wasteful || readsOurBuffer) {
        const std::uint64_t size = (total / AllocationStep + 1) * AllocationStep;
        oldBuffer = std::exchange(mOwnedBuffer, std::make_unique_for_overwrite<std::uint8_t[]>(size));
        mBuffer = mOwnedBuffer.get();
        mAllocatedSize = size;
    }

    mSubRecords.clear();
    SmRecordHeader{.begin = subRecords.front().begin,
                   .end = subRecords.back().end,
                   .dataSize = static_cast<std::uint32_t>(dataSize),
                   .subRecordCount = static_cast<std::uint16_t>(subRecords.size())}
        .Store(mBuffer);
    std::uint8_t* target = GetData();
    for (const SmRecordData& each : subRecords) {
        StorePlainRecord(each, target);
        mSubRecords.push_back(CmRecord(SmView(), target));
        target += HeaderSize + each.size;
    }
}

std::uint16_t CmRecord::ParseSubRecords(std::size_t limit) {
    mSubRecords.clear();
    SmRecordHeader header = GetHeader();
    NmBitStream::CmLittleEndianReader reader(GetPayload());
    CmTimeStamp earliestBegin = header.begin, earliestEnd = header.begin;
    while (mSubRecords.size() < std::min(limit, MaxSubRecords)) {
        std::uint8_t* const start = GetData() + reader.GetPosition();
        if (!reader.Skip(HeaderSize)) break;
        const SmRecordHeader sub = SmRecordHeader::Load(start);
        // Neither the begins nor the ends may go backwards, but overlaps are allowed. In a record
        // from 10 to 50, the slices 10-20 and 15-30 are accepted, and a following 12-40 ends the
        // search because 12 is before 15.
        const bool inOrder = earliestBegin <= sub.begin && sub.begin <= sub.end && earliestEnd <= sub.end;
        if (!inOrder || sub.end > header.end || sub.subRecordCount != 0) break;
        if (!reader.Skip(sub.GetTotalSize() - HeaderSize)) break;
        mSubRecords.push_back(CmRecord(SmView(), start));
        earliestBegin = sub.begin;
        earliestEnd = sub.end;
    }
    header.subRecordCount = static_cast<std::uint16_t>(mSubRecords.size());
    // The count is corrected but the data size is not, so the bytes behind the last view stay in
    // the payload, where HasDamagedSubRecords can examine them.
    header.Store(mBuffer);
    return header.subRecordCount;
}

bool CmRecord::TrimSubRecords(CmTimeStamp stamp) {
    if (mSubRecords.empty())
        NM_THROW(CmIntegrityError, "Invalid function usage : it can be applied only to records with sub records.",
                 CmIntegrityErrorCode::Unexpected);
    // This check also guarantees that the loop stops before the list is empty. With ends at 10, 20
    // and 30, a stamp of 25 removes the third and sets the end to 20, while a stamp of 5 returns
    // false.
    if (mSubRecords.front().GetEndTime() > stamp) return false;
    SmRecordHeader header = GetHeader();
    while (mSubRecords.back().GetEndTime() > stamp) {
        header.dataSize -= static_cast<std::uint32_t>(mSubRecords.back().GetTotalSize());
        --header.subRecordCount;
        mSubRecords.pop_back();
        header.end = mSubRecords.back().GetEndTime();
    }
    header.Store(mBuffer);
    return true;
}

std::span<std::uint8_t> CmRecord::BeginReading(std::uint64_t size) {
    if (size < HeaderSize)
        NM_THROW(CmIntegrityError, "The stored record is shorter than its header!", CmIntegrityErrorCode::OutOfRange);
    CheckDataSize(size - HeaderSize);
    // A view gets a buffer of its own here, so that reading does not overwrite the outer record it
    // pointed into.
    if (!mOwnedBuffer || size > mAllocatedSize) Allocate(size);
    mSubRecords.clear();
    return {mBuffer, size};
}

void CmRecord::EndReading(std::uint64_t size) {
    // The header has just been read, so its sizes must be checked against the bytes received
    // before parsing relies on them. Stating fewer bytes than were read is accepted.
    if (GetTotalSize() > size)
        NM_THROW(CmIntegrityError, "The stored record is shorter than its header states!",
                 CmIntegrityErrorCode::OutOfRange);
    ParseSubRecords(GetNumberOfSubRecords());
}

}  // namespace NmDatabase
