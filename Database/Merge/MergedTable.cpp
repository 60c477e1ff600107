#include "Database/Merge/MergedTable.h"

#include <algorithm>

#include "Database/Errors/CodedErrors.h"
#include "MediaProcessing/GenericByteData/GenericByteDataHelpers.h"
#include "MediaProcessing/GenericByteData/GenericByteDataSinglePacket.h"

using NmMediaProcessing::SmStreamPacketHeader;
using NmTimeStamp::CmTimeSlice;
using NmTimeStamp::CmTimeSpan;
using NmTimeStamp::CmTimeStamp;

namespace NmDatabase {
namespace {

constexpr auto Millisecond = CmTimeSpan::FromMilliseconds(1);
// Between two pictures of a group there can be sound for so long.
constexpr auto LongestPause = CmTimeSpan::FromSeconds(10);
// A record can hold ten seconds, and is stored when it is complete.
constexpr auto LongestDelay = CmTimeSpan::FromSeconds(20);
// The recorder moves pictures by a few milliseconds if their times don't rise.
constexpr auto LargestCorrection = CmTimeSpan::FromSeconds(1);
// A search for a key frame that no picture names ends after so many bytes. Each record counts as at least some.
constexpr std::uint64_t MostBytesSearched = 64 << 20, LeastBytesCounted = 4 << 10;

std::span<const CmRecord> GetParts(const CmRecord& record) {
    return record.GetSubRecords().empty() ? std::span(&record, 1) : std::span(record.GetSubRecords());
}

SmStreamPacketHeader ReadHeader(const CmRecord& part) { return {part.GetData(), part.GetDataSize()}; }

bool HasKeyFrame(const CmRecord& record) {
    return std::ranges::any_of(GetParts(record), [](const CmRecord& part) { return ReadHeader(part).keyFrame; });
}

}  // namespace

CmTimeSlice CmMergedTable::MoveTo(CmColumnId column, CmTimeStamp time, SmMoveMode mode) {
    return mCursor.MoveTo(column, time, mode) ? mCursor.GetTimeSlice(column) : CmTimeSlice();
}

std::unique_ptr<CmRecord> CmMergedTable::ReadMediaRecord() {
    SmRecordRequest request;
    mCursor.GetRecords({&mMedia, 1}, {&request, 1});
    if (!request.record) NM_THROW(NmError::CmError, "The media record no longer exists!");
    return std::move(request.record);
}

std::unique_ptr<CmRecord> CmMergedTable::ReadUndamagedMediaRecord() {
    try {
        return ReadMediaRecord();
    } catch (const NmError::CmError& error) {
        if (!IsAboutDamagedRecord(error)) throw;
        return nullptr;
    }
}

bool CmMergedTable::TrimSequenceSlice(CmTimeSlice& slice) {
    if (const CmTimeSlice cached = mTrimmedSequences.Lookup(slice); cached.IsValid()) {
        slice = cached;
        return true;
    }
    const CmTimeSlice key = slice;
    if (!MoveMediaTo(slice.GetEnd(), SmMoveMode::AtOrBefore).Overlaps(slice)) return false;
    const CmTimeSlice last = MoveMediaTo(slice.GetEnd() + Millisecond, SmMoveMode::Before);
    if (last.IsValid() && slice.Contains(last.GetEnd())) slice.SetEnd(last.GetEnd());
    const CmTimeSlice first = MoveMediaTo(slice.GetBegin() - Millisecond, SmMoveMode::After);
    if (first.IsValid() && slice.Contains(first.GetBegin())) slice.SetBegin(first.GetBegin());
    mTrimmedSequences.Insert(key, slice);
    return true;
}

CmTimeStamp CmMergedTable::FindEntryBeyond(CmTimeStamp time) {
    const CmTimeSlice key(time, time);
    if (const CmTimeSlice cached = mEntries.Lookup(key); cached.IsValid()) return cached.GetBegin();
    const CmTimeStamp after = time + Millisecond;
    CmTimeStamp entry = after;
    CmTimeSlice media = MoveMediaTo(time, SmMoveMode::AtOrAfter);
    // The event may still be recorded. Players would change between the tables with each of its new records.
    if (time + LongestDelay > CmTimeStamp(NmTimeStamp::SmStampKind::Now))
        return media.Contains(time) && media.GetEnd() > time ? media.GetBegin() : after;
    for (; media.IsValid(); media = MoveMediaTo(media.GetBegin(), SmMoveMode::After)) {
        if (media.GetEnd() <= time) continue;
        if (media.GetBegin() > time + LongestPause) break;
        const std::unique_ptr<CmRecord> record = ReadUndamagedMediaRecord();
        if (!record) continue;
        const SmStreamPacketHeader header = ReadHeader(GetParts(*record).front());
        const bool isVideo = header.IsVideo() || !header.IsValid();  // Only blocks and bare images have no such header.
        const bool isContinued = header.IsVideo() && !header.keyFrame;
        entry =
            std::min(isVideo ? after : entry, isContinued ? FindKeyFrameOf(*record).value_or(after) : media.GetBegin());
        if (isVideo) break;
    }
    // Without a further record, the table may be growing.
    if (media.IsValid()) mEntries.Insert(key, {entry, entry});
    return entry;
}

std::optional<CmTimeStamp> CmMergedTable::FindKeyFrameOf(const CmRecord& record) {
    const CmRecord& picture = GetParts(record).front();
    const NmMediaProcessing::CmGenericVideoStreamDataPacket packet(picture.GetData(), picture.GetDataSize(),
                                                                   NmMediaProcessing::SmAttach::OneThread);
    const CmTimeSpan distance = packet.GetEndTimeStamp() - packet.GetBeginTimeStamp();
    CmTimeStamp earliest(NmTimeStamp::SmStampKind::Minimum);
    // Most pictures name their key frame, which can be hours away. The record can have other times than its packets.
    if (packet.GetBeginTimeStamp() != CmTimeStamp() && distance > CmTimeSpan()) {
        const CmTimeStamp named = picture.GetBeginTime() - distance;
        const CmTimeSlice media = MoveMediaTo(named, SmMoveMode::AtOrBefore);
        if (media.IsValid() && named <= media.GetEnd() + LargestCorrection) {
            const std::unique_ptr<CmRecord> keyRecord = ReadUndamagedMediaRecord();
            if (!keyRecord) return std::nullopt;
            if (HasKeyFrame(*keyRecord)) return media.GetBegin();
        } else {
            earliest = named - LargestCorrection;  // It may have been deleted.
        }
    }
    CmTimeStamp begin = record.GetBeginTime();
    for (std::uint64_t bytes = 0; bytes < MostBytesSearched;) {
        const CmTimeSlice media = MoveMediaTo(begin - Millisecond, SmMoveMode::AtOrBefore);
        if (!media.IsValid() || media.GetBegin() < earliest) break;
        const std::unique_ptr<CmRecord> earlier = ReadUndamagedMediaRecord();
        if (!earlier) break;
        begin = media.GetBegin();
        if (HasKeyFrame(*earlier)) return begin;
        bytes += std::max<std::uint64_t>(earlier->GetDataSize(), LeastBytesCounted);
    }
    return std::nullopt;
}

CmTimeStamp CmMergedTable::FindEndBefore(const CmTimeSlice& media, CmTimeStamp time) {
    MoveMediaTo(media.GetBegin(), SmMoveMode::AtOrBefore);
    const std::unique_ptr<CmRecord> record = ReadUndamagedMediaRecord();
    if (!record) return time - Millisecond;
    const std::vector<CmRecord>& parts = record->GetSubRecords();
    const auto firstCut = std::partition_point(parts.begin(), parts.end(),
                                               [&](const CmRecord& part) { return part.GetEndTime() < time; });
    return firstCut == parts.begin() ? time - Millisecond : std::prev(firstCut)->GetEndTime();
}

}  // namespace NmDatabase
