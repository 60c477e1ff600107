#include "Database/Blocks/BlockScan.h"

#include <algorithm>
#include <cstring>
#include <span>

#include "Database/Record/RecordHeader.h"
#include "Database/Storage/Retry.h"
#include "Primitives/Error/Attempt.h"

using NmError::Attempt;
using NmFile::CmFileError;
using NmFile::CmRandomAccessFile;
using NmTimeStamp::CmTimeStamp;

namespace NmDatabase {
namespace {

constexpr std::uint32_t HeaderSize = SmRecordHeader::Size;
// Among records that are smaller than this, the headers are read ahead.
constexpr std::uint32_t SmallRecord = 2048;
constexpr std::uint32_t ReadAhead = 65536;
constexpr std::uint32_t SearchWindow = 262144;
// So many headers in a row are not a coincidence.
constexpr int ChainLength = 3;
// A search for headers accepts only times from 1970 to 2200, which very few other bytes look like.
constexpr CmTimeStamp EarliestTime = CmTimeStamp::FromTicks(116444736000000000),
                      LatestTime = CmTimeStamp::FromTicks(189025920000000000);

bool IsZero(std::span<const std::uint8_t> bytes) {
    return bytes.empty() || (bytes[0] == 0 && std::memcmp(bytes.data(), bytes.data() + 1, bytes.size() - 1) == 0);
}

// A window over the file. Bytes that cannot be read appear as zeros.
class CmReadableBytes {
public:
    CmReadableBytes(const CmRandomAccessFile& file, std::uint32_t end) : mFile(file), mEnd(end) {}

    // Returns the bytes from the offset on, at least `size` of them. If they have to be read, `ahead` are read at once.
    std::span<const std::uint8_t> Get(std::uint32_t offset, std::uint32_t size, std::uint32_t ahead) {
        if (offset < mOffset || std::uint64_t{offset} + size > mOffset + mBuffer.size())
            Fill(offset, std::min(std::max(size, ahead), mEnd - offset));
        return std::span(mBuffer).subspan(offset - mOffset);
    }
    bool HasFailed() const { return mFailures != 0; }

private:
    static constexpr std::uint32_t PageSize = 4096;
    // A failing disk takes seconds for each attempt, so only the first damages are narrowed down to the page.
    static constexpr int PreciseFailures = 64;

    void Fill(std::uint32_t offset, std::uint32_t size) {
        mOffset = offset;
        mBuffer.resize(size);
        if (Read(offset, size) || mFailures > PreciseFailures) return;
        for (std::uint32_t position = offset; position != offset + size;) {
            const std::uint32_t piece = std::min(PageSize - position % PageSize, offset + size - position);
            Read(position, piece);
            position += piece;
        }
    }
    // A disk that fails for a moment still has the bytes. A bad sector takes seconds for each attempt, so only the
    // first one is tried again.
    bool Read(std::uint32_t offset, std::uint32_t size) {
        std::uint8_t* const target = mBuffer.data() + (offset - mOffset);
        const auto read = [&] {
            if (mFile.ReadAt(offset, target, size) != size)
                NM_THROW(CmFileError, "Error reading block file!", CmFileError::ReadFile);
        };
        if (Attempt(read) || (mFailures == 0 && Attempt([&] { RetryWithDelay(read); }))) return true;
        std::memset(target, 0, size);
        ++mFailures;
        return false;
    }

    const CmRandomAccessFile& mFile;
    const std::uint32_t mEnd;
    std::vector<std::uint8_t> mBuffer;
    std::uint64_t mOffset = 0;
    int mFailures = 0;
};

class CmBlockScanner {
public:
    CmBlockScanner(const CmRandomAccessFile& file, std::uint32_t block, SmByteRange area)
        : mFile(file), mBlock(block), mArea(area), mHeaders(file, area.end), mSearched(file, area.end) {}

    SmBlockScan Run();

private:
    bool HasRoomForHeader(std::uint32_t offset) const { return mArea.end - offset >= HeaderSize; }
    SmRecordHeader Load(std::uint32_t offset) {
        return SmRecordHeader::Load(mHeaders.Get(offset, HeaderSize, mHeadersAhead).data());
    }
    bool IsRecord(const SmRecordHeader& header, std::uint32_t offset) const {
        return header.end.GetTicks() != 0 && header.begin <= header.end && header.GetTotalSize() <= mArea.end - offset;
    }
    static bool IsTypical(const SmRecordHeader& header) {
        return header.begin >= EarliestTime && header.end <= LatestTime && header.reserved == 0;
    }
    bool IsUnfinished(const SmRecordHeader& header, std::uint32_t offset, std::uint32_t next);
    bool IsFollowedByRecord(const SmRecordHeader& header, std::uint32_t next);
    bool IsWholeGroup(const SmRecordHeader& header, std::uint32_t offset);
    bool EndsData(std::uint32_t offset);
    bool BeginsChain(std::uint32_t offset);
    std::uint32_t FindRecords(std::uint32_t begin, std::uint32_t end, CmTimeStamp after = EarliestTime);
    bool HasRecordsFrom(std::uint32_t begin);

    const CmRandomAccessFile& mFile;
    const std::uint32_t mBlock;
    const SmByteRange mArea;
    CmReadableBytes mHeaders, mSearched;
    std::uint32_t mHeadersAhead = HeaderSize;
    std::uint32_t mLastFound = 0;         // HasRecordsFrom has found records here,
    std::uint32_t mNoneFrom = mArea.end;  // and none from here on.
    SmBlockScan mResult;
};

SmBlockScan CmBlockScanner::Run() {
    std::uint32_t position = mArea.begin;
    mResult.usedEnd = mArea.begin;
    const auto skipTo = [&](std::uint32_t next) {
        mResult.damages.push_back({position, next});
        position = next;
    };
    while (HasRoomForHeader(position)) {
        const SmRecordHeader header = Load(position);
        if (!IsRecord(header, position)) {
            const std::uint32_t next = FindRecords(position + 1, mArea.end);
            if (IsUnfinished(header, position, next)) break;
            skipTo(next);
            continue;
        }
        const auto size = static_cast<std::uint32_t>(header.GetTotalSize());
        const std::uint32_t next = position + size;
        if (!IsFollowedByRecord(header, next) && !IsWholeGroup(header, position) && !EndsData(next)) {
            // Either the next record is damaged, or this one states a wrong size and hides others. Those are later than
            // this one. The headers of its own sub-records are not, and encryption hides their count.
            const std::uint32_t hidden = FindRecords(position + 1, next, IsTypical(header) ? header.end : EarliestTime);
            if (hidden != next) {
                skipTo(hidden);
                continue;
            }
        }
        mResult.records.push_back({SmIndexTimes::Of({header.begin, header.end}), header.flags, mBlock, position, next,
                                   header.subRecordCount});
        mHeadersAhead = size < SmallRecord ? ReadAhead : HeaderSize;
        position = next;
    }
    mResult.usedEnd = std::max(mResult.usedEnd, position);
    if (!HasRoomForHeader(position)) mResult.usedEnd = mArea.end;
    mResult.hasUnreadableBytes = mHeaders.HasFailed() || mSearched.HasFailed();
    return std::move(mResult);
}

// The times of a record are written last, so without them this is the end of the records and not a damage. `next` is
// the next place that looks like a record. It can be a picture in the unfinished record, and the last of those may be
// cut.
bool CmBlockScanner::IsUnfinished(const SmRecordHeader& header, std::uint32_t offset, std::uint32_t next) {
    if (header.end.GetTicks() != 0) return false;
    if (next == mArea.end) return true;
    if (header.begin.GetTicks() != 0 || header.reserved != 0) return false;
    const auto end = static_cast<std::uint32_t>(std::min<std::uint64_t>(offset + header.GetTotalSize(), mArea.end));
    if (next >= end || HasRecordsFrom(end)) return false;
    mResult.usedEnd = std::max(mResult.usedEnd, end);
    return true;
}

// Searches no byte twice, however often a damaged or crafted file leads here.
bool CmBlockScanner::HasRecordsFrom(std::uint32_t begin) {
    if (begin <= mLastFound) return true;
    if (begin >= mNoneFrom) return false;
    const std::uint32_t found = FindRecords(begin, mNoneFrom);
    (found < mNoneFrom ? mLastFound : mNoneFrom) = found < mNoneFrom ? found : begin;
    return found < mNoneFrom;
}

bool CmBlockScanner::IsFollowedByRecord(const SmRecordHeader& header, std::uint32_t next) {
    if (next == mArea.end) return true;
    if (!HasRoomForHeader(next)) return false;
    const SmRecordHeader following = Load(next);
    return IsRecord(following, next) && IsTypical(following) && header.end <= following.begin;
}

// Returns true if the record's own size and count agree with those of its sub-records. Nothing confirms a padding.
bool CmBlockScanner::IsWholeGroup(const SmRecordHeader& header, std::uint32_t offset) {
    std::uint64_t position = std::uint64_t{offset} + HeaderSize;
    const std::uint64_t end = position + header.dataSize;
    for (int i = 0; i != header.subRecordCount; ++i) {
        if (position + HeaderSize > end) return false;
        position += Load(static_cast<std::uint32_t>(position)).GetTotalSize();
    }
    return header.subRecordCount != 0 && header.paddingCount == 0 && position == end;
}

// Returns true if data ends and zeros begin here. So the size of the last record is right, although nothing follows it.
// The bytes in that record can look like headers: quiet sound does.
bool CmBlockScanner::EndsData(std::uint32_t offset) {
    if (!HasRoomForHeader(offset)) return false;
    const std::span<const std::uint8_t> bytes = mHeaders.Get(offset - HeaderSize, 2 * HeaderSize, 0);
    return !IsZero(bytes.first(HeaderSize)) && IsZero(bytes.subspan(HeaderSize, HeaderSize));
}

bool CmBlockScanner::BeginsChain(std::uint32_t offset) {
    CmTimeStamp previousEnd = EarliestTime;
    for (int length = 0; length != ChainLength; ++length) {
        if (!HasRoomForHeader(offset)) return length != 0;
        const SmRecordHeader header = Load(offset);
        const bool isEndOfRecords = length != 0 && header.begin.GetTicks() == 0 && header.end.GetTicks() == 0;
        if (isEndOfRecords) return true;
        if (!IsRecord(header, offset) || !IsTypical(header) || header.begin < previousEnd) return false;
        previousEnd = header.end;
        offset += static_cast<std::uint32_t>(header.GetTotalSize());
    }
    return true;
}

// Returns the first place in the range at which records begin that end after the given time, or the range's end.
std::uint32_t CmBlockScanner::FindRecords(std::uint32_t begin, std::uint32_t end, CmTimeStamp after) {
    while (begin < end && HasRoomForHeader(begin)) {
        // A header can begin with zeros.
        if (const std::uint64_t data = mFile.FindData(begin); data > std::uint64_t{begin} + HeaderSize) {
            begin = static_cast<std::uint32_t>(std::min<std::uint64_t>(data - HeaderSize, end));
            continue;
        }
        const std::span<const std::uint8_t> bytes = mSearched.Get(begin, HeaderSize, SearchWindow);
        const auto places = std::min(end - begin, static_cast<std::uint32_t>(bytes.size()) - HeaderSize + 1);
        if (!IsZero(bytes)) {
            for (std::uint32_t place = 0; place != places; ++place) {
                const SmRecordHeader header = SmRecordHeader::Load(bytes.data() + place);
                if (IsTypical(header) && header.begin <= header.end && header.end > after && BeginsChain(begin + place))
                    return begin + place;
            }
            const auto used = std::find_if(bytes.rbegin(), bytes.rend(), [](std::uint8_t byte) { return byte != 0; });
            mResult.usedEnd = std::max(mResult.usedEnd, begin + static_cast<std::uint32_t>(bytes.rend() - used));
        }
        begin += places;
    }
    return end;
}

}  // namespace

SmBlockScan ScanBlockFile(const CmRandomAccessFile& file, std::uint32_t block, SmByteRange area) {
    return CmBlockScanner(file, block, area).Run();
}

}  // namespace NmDatabase
