/*
 * Finds pictures, key frames and parameter sets by time in a map of entries, ordered by begin
 * time, and moves the source only for what the map cannot answer. Read gets a record from the
 * source and Remember enters it, while FindEntry and FindNext look in the map before they read. An
 * entry without a record stands for a stretch without video, and ExtendTo notes how far an entry's
 * surroundings have been searched. If a new record cannot belong with its neighbours, Remember
 * drops the whole map, because the source has gone to another recording. Methods therefore hold
 * entries by shared pointer while they read.
 */
#include "Toolkits/Framework/Playback/VideoReader.h"

#include <algorithm>
#include <cstdlib>
#include <string>
#include <utility>

#include "MediaProcessing/GenericByteData/GenericByteDataSinglePacket.h"
#include "MediaProcessing/StreamAnalyzer/ParameterSets.h"
#include "Primitives/TimeStamp/Recordings.h"
#include "Toolkits/Framework/Data/VideoBlocks.h"
#include "Toolkits/Framework/Errors/ToolkitErrors.h"
#include "Toolkits/Framework/Properties/ItemNotes.h"

namespace NmToolkit {
namespace {

using namespace NmMediaProcessing;

constexpr std::uint64_t MostBytesRemembered = 8 << 20;
constexpr std::int64_t LongestTimeRemembered = 600'000;
// A search for parameter sets ends after this much video.
constexpr std::uint64_t MostBytesSearched = 64 << 20;
// After this time, it tries the start of the sequence, where the camera was connected, before it goes back any further.
constexpr std::int64_t LongestTimeSearched = 600'000;
// Sound can begin within the record of video before it, but by no more than this. A record that begins earlier shows
// that no picture before it lasts until now.
constexpr std::int64_t LongestSoundDelay = 10'000;
// In milliseconds. A longer move reads no further groups on its way.
constexpr std::int64_t LongestWalk = 10'000;
// A source that has nothing at its positions would otherwise be searched forever.
constexpr int MostEmptyPositions = 1000;
// Reading so many records without video takes no longer than decoding a picture.
constexpr int MostPassedAtOnce = 100;

// The packet of a picture carries a begin time that can name an earlier key frame. A picture at
// 180 with 100 in its packet names 100. With 180 or 0 in it, the picture names none.
std::optional<std::int64_t> GetNamedKeyTime(const ImMediaData& picture) {
    const std::int64_t time =
        CmGenericVideoStreamDataPacket(picture.GetDataPointer(), picture.GetDataSize(), SmAttach::OneThread)
            .GetBeginTimeStamp()
            .GetAsMilliseconds();
    return time != 0 && time < picture.GetBeginTimeStamp() ? std::optional(time) : std::nullopt;
}

std::uint32_t GetCodecOf(const ImMediaData& picture) {
    return CmGenericVideoStreamDataPacket(picture.GetDataPointer(), picture.GetDataSize(), SmAttach::OneThread)
        .GetCodec();
}

SmParameterSets ReadSetsOf(const ImMediaData& picture) {
    const CmGenericVideoStreamDataPacket packet(picture.GetDataPointer(), picture.GetDataSize(), SmAttach::OneThread);
    return ReadParameterSets(packet.GetCodec(), {picture.GetMediaBodyPointer(), picture.GetMediaBodySize()});
}

}  // namespace

// The source is not owned and must outlive the reader. The second cast gives null for a source
// that is no cache, and Reset then has nothing to clear there.
CmVideoReader::CmVideoReader(ImSourceToolkit* source)
    : mPlayback(dynamic_cast<ImPlaybackSourceToolkit*>(source)), mCache(dynamic_cast<ImPlaybackCache*>(source)) {
    if (mPlayback == nullptr)
        throw CmToolkitIntegrityError<ImToolkitIntegrityError::Unspecified>(
            "Specified toolkit does not support playback interface");
}

void CmVideoReader::Reset() {
    if (mCache != nullptr) mCache->Clear();
    LeaveRecording();
}

// The size is the sum over the entries, so both must be reset together. The parameter sets go too,
// because they hold for times in this recording only.
void CmVideoReader::LeaveRecording() {
    mEntries.clear();
    mSize = 0;
    mParameterSets.reset();
}

// --- What is remembered ---

void CmVideoReader::SmEntry::SetRecord(CmRecord video) {
    // Must be called once, on a new entry, because it appends the pictures. They point into the
    // record, which the entry keeps alive.
    record = std::move(video);
    end = record->GetEndTimeStamp();
    std::vector<const ImMediaData*> items{record.get()};
    if (const auto* const vector = dynamic_cast<const ImMediaDataVector*>(record.get())) {
        const auto elements = vector->GetMediaDataVector();
        items.assign(elements.begin(), elements.end());
    }
    for (const ImMediaData* item : items) {
        pictures.push_back({item->GetBeginTimeStamp(), IsKeyFrame(*item), item});
        size += item->GetDataSize() + sizeof(SmPicture);
    }
    // The first and last picture are enough for AreSeparated, which compares the end of one record
    // with the start of the next.
    namedKeyTime = GetNamedKeyTime(*items.front());
    lastNamedKeyTime = GetNamedKeyTime(*items.back());
}

// Tells whether both entries can be from one recording, with this one first. An entry without a
// record contradicts nothing.
bool CmVideoReader::SmEntry::MayPrecede(const SmEntry& later) const {
    if (!record || !later.record) return true;
    // Records may overlap a little, but a record must not begin within time that was already
    // searched and found empty.
    if (begin != later.begin)
        return std::max(end - NmTimeStamp::LongestRecordOverlap.GetMilliseconds(), searchedUntil) < later.begin;
    // A record that was read again may have grown at its end, but its first picture must still
    // have the same bytes.
    const ImMediaData &first = *pictures.front().data, &laterFirst = *later.pictures.front().data;
    return std::equal(first.GetMediaBodyPointer(), first.GetMediaBodyPointer() + first.GetMediaBodySize(),
                      laterFirst.GetMediaBodyPointer(),
                      laterFirst.GetMediaBodyPointer() + laterFirst.GetMediaBodySize());
}

const CmVideoReader::SmPicture* CmVideoReader::SmEntry::FindAtOrBefore(std::int64_t time, SmPictures wanted) const {
    const auto found = std::find_if(pictures.rbegin(), pictures.rend(), [&](const SmPicture& each) {
        return each.time <= time && (wanted == SmPictures::All || each.isKey);
    });
    return found != pictures.rend() ? &*found : nullptr;
}

// Both values only grow. `lastSeen` is where the last record of the stretch begins, and until
// `searchedUntil` no record is left to be found.
void CmVideoReader::SmEntry::ExtendTo(std::int64_t lastRecord, std::int64_t time) {
    lastSeen = std::max(lastSeen, lastRecord);
    searchedUntil = std::max(searchedUntil, time);
}

// The candidate is the last entry that begins at or before the time. If it begins at 100, ends at
// 180 and was searched until 299, it answers for 250 but not for 300, where something unread may
// begin.
CmVideoReader::CmEntry CmVideoReader::FindInMemory(std::int64_t time) const {
    const auto next = mEntries.upper_bound(time);
    if (next == mEntries.begin()) return nullptr;
    const CmEntry& entry = std::prev(next)->second;
    return time <= std::max(entry->end, entry->searchedUntil) ? entry : nullptr;
}

CmVideoReader::CmEntry CmVideoReader::Remember(const std::shared_ptr<const ImData>& record) {
    const std::int64_t begin = record->GetBeginTimeStamp();
    const auto entry = std::make_shared<SmEntry>(begin);
    const bool isVideo = IsVideoRecord(*record);
    // Counts the records without video since the last video. From the hundredth on, each one asks
    // whether to stop, and the exception leaves the map as it was.
    mPassed = isVideo ? 0 : mPassed + 1;
    if (mPassed >= MostPassedAtOnce && mIsInterrupted && mIsInterrupted())
        throw CmBreakError<ImBreakError::Requested>();
    if (isVideo) {
        entry->SetRecord(std::dynamic_pointer_cast<const ImMediaData>(record));
    } else if (const CmEntry known = FindInMemory(begin)) {
        // The record lies within a known entry, so it adds nothing but its position. The entry
        // returned may begin earlier than the record, and may be one with video, so callers must
        // compare it with what they had.
        known->ExtendTo(begin, begin);
        return known;
    }
    const auto next = mEntries.upper_bound(begin);
    const CmEntry previous = next != mEntries.begin() ? std::prev(next)->second : nullptr;
    // They are from another recording of the same time.
    if ((previous && !previous->MayPrecede(*entry)) || (next != mEntries.end() && !entry->MayPrecede(*next->second))) {
        // The new entry is still stored below and is then the only one.
        LeaveRecording();
    } else if (previous && previous->begin == begin) {  // It was read again, and may have grown.
        // The new copy takes over what was found out about the old one, and the old size is
        // subtracted because the assignment below replaces it in the map.
        entry->ExtendTo(previous->lastSeen, previous->searchedUntil);
        entry->keyTime = previous->keyTime;
        entry->isKeyTimeKnown = previous->isKeyTimeKnown;
        mSize -= previous->size;
    }
    mEntries[begin] = entry;
    mSize += entry->size;
    ForgetFarEntries(begin);
    return entry;
}

void CmVideoReader::ForgetFarEntries(std::int64_t time) {
    // The way to the neighbours of a record leads from there, so it must outlast a look at the next one after a gap.
    while (mEntries.size() > 2) {
        // Drops entries from the end that is farther from `time` until both limits hold or two are
        // left. If the first was searched until 300000 and the last begins at 1200000, then at
        // 1000000 the distances are 700000 and 200000, and the first one goes.
        const auto first = mEntries.begin(), last = std::prev(mEntries.end());
        const std::int64_t before = time - first->second->searchedUntil, after = last->first - time;
        if (mSize <= MostBytesRemembered && std::max(before, after) <= LongestTimeRemembered) return;
        const auto farthest = after > std::max<std::int64_t>(before, 0) ? last : first;
        mSize -= farthest->second->size;
        mEntries.erase(farthest);
    }
}

// --- Records ---

std::shared_ptr<const ImData> CmVideoReader::Read(std::uint32_t moveStatus, SmSearch direction) {
    // A position without data is stepped over, within the limit. Null means that the move failed,
    // that no record could be delivered in this direction, or that the limit was reached.
    for (int positions = 0; moveStatus == StatusSuccess && positions < MostEmptyPositions; ++positions) {
        std::unique_ptr<ImData> record;
        if (!ReadDeliverableRecord(*mPlayback, direction, record)) break;
        if (record) return record;
        moveStatus = direction == SmSearch::Forward ? mPlayback->MoveNext() : mPlayback->MovePrevious();
    }
    return nullptr;
}

// An entry without video is not enough here, so ReadEntry looks for the video before it.
CmVideoReader::CmEntry CmVideoReader::FindEntry(std::int64_t time) {
    const CmEntry known = FindInMemory(time);
    return known && known->record ? known : ReadEntry(time);
}

// Goes back from `time` to a record of video, or to an entry that begins before `earliest`. The
// result can therefore be an entry without a record, and it is null if nothing was found at all.
CmVideoReader::CmEntry CmVideoReader::ReadEntry(std::int64_t time, std::int64_t earliest) {
    const std::uint64_t interruptions = CountInterruptedSearches();
    // Where a time was recorded twice, the neighbour of a record can only be found from there.
    if (mEntries.contains(time + 1)) mPlayback->MoveTo(time + 1, MoveToMode::TimeOrBefore);
    auto record = Read(mPlayback->MoveTo(time, MoveToMode::TimeOrBefore), SmSearch::Backward);
    CmEntry passed;
    // Each record must begin before the entry that was handled last. This ends the loop if the
    // source does not go back.
    for (std::int64_t latest = time; record && record->GetBeginTimeStamp() <= latest;) {
        const CmEntry entry = Remember(record);
        if (passed) {
            // The entries without video that were passed are merged into the one before them, so
            // the next search for such a time needs no move.
            entry->ExtendTo(passed->lastSeen, passed->searchedUntil);
            mEntries.erase(passed->begin);
        }
        // Nothing is recorded before what exists already.
        if (mEntries.upper_bound(time) != mEntries.end() && CountInterruptedSearches() == interruptions)
            entry->ExtendTo(entry->lastSeen, time);
        if (entry->record || entry->begin < earliest) return entry;
        passed = entry;
        // Remember may have returned a known entry that begins before this record. The source goes
        // to its start first, so that the next move leaves from there.
        if (entry->begin < record->GetBeginTimeStamp()) mPlayback->MoveTo(entry->begin, MoveToMode::TimeOrBefore);
        latest = entry->begin - 1;
        // A step could lead to another recording of the same time.
        record = Read(mPlayback->MoveTo(entry->begin, MoveToMode::TimeBefore), SmSearch::Backward);
    }
    return passed;
}

// The check of the begin time rejects a record that the source delivers without having gone
// forward.
CmVideoReader::CmEntry CmVideoReader::ReadEntryAfter(std::int64_t time) {
    const auto record = Read(mPlayback->MoveTo(time, MoveToMode::TimeAfter), SmSearch::Forward);
    return record && record->GetBeginTimeStamp() > time ? Remember(record) : nullptr;
}

// Returns the next entry with video, or null. Entries without video on the way are merged into
// `entry`, so that a long stretch of sound is read once.
CmVideoReader::CmEntry CmVideoReader::FindNext(const CmEntry& entry, std::int64_t end) {
    const std::uint64_t interruptions = CountInterruptedSearches();
    for (std::int64_t last = entry->lastSeen;;) {
        const auto known = mEntries.upper_bound(entry->begin);
        // An entry in memory counts as the next one only if no unsearched time lies between them.
        // After a search until 299, an entry at 300 qualifies, but one at 301 does not.
        CmEntry next = known != mEntries.end() && known->first <= entry->searchedUntil + 1 ? known->second : nullptr;
        if (next && next->record) return next;
        if (!next) {
            // Gives up once a record without video has been passed and the last one lies beyond
            // the end. The first read happens in any case.
            if (last > entry->begin && last > std::min(end, mEnd)) return nullptr;
            mPlayback->MoveTo(last, MoveToMode::TimeOrBefore);
            next = ReadEntryAfter(last);
        }
        if (!next) return nullptr;
        // Remember can return `entry` itself, extended by the record. If a search was interrupted,
        // records may be missing in between, and then nothing is linked or merged.
        const bool isNeighbour = next != entry && CountInterruptedSearches() == interruptions;
        if (next != entry && next->record) {
            if (isNeighbour) LinkNext(*entry, *next);
            return next;
        }
        // In each of these cases the search continues after the last record seen.
        last = next->lastSeen;
        if (!isNeighbour) continue;
        entry->ExtendTo(next->lastSeen, next->searchedUntil);
        mEntries.erase(next->begin);
    }
}

// Marks the time up to the next entry as searched, so that FindNext finds it without a move: for a
// next entry at 300 this is 299. It also passes on the key frame that the next record depends on,
// which is the last one in this record or else the one that this record depends on itself.
void CmVideoReader::LinkNext(SmEntry& entry, SmEntry& next) {
    entry.ExtendTo(entry.lastSeen, next.begin - 1);
    const SmPicture* const key = entry.FindAtOrBefore(entry.end, SmPictures::Keys);
    if (next.isKeyTimeKnown || !entry.record || (key == nullptr && !entry.isKeyTimeKnown)) return;
    if (!AreSeparated(entry, next)) next.SetKeyTime(key != nullptr ? key->time : entry.keyTime);
}

// Returns the record before this one if both belong to the same group of pictures. Null means that
// the record does not continue a group, or that the one before it is missing or separated from it.
CmVideoReader::CmEntry CmVideoReader::FindContinued(const SmEntry& entry) {
    const CmEntry earlier = entry.ContinuesGroup() ? FindEntry(entry.begin - 1) : nullptr;
    return earlier && earlier->record && !AreSeparated(*earlier, entry) ? earlier : nullptr;
}

// Tells whether the named key frames prove that something is missing between two records. If the
// earlier one ends at 180 and the later one names 200, that key frame is in neither. If they name
// 100 and 150, this counts only if there really is a key frame at 100, because otherwise the names
// in this recording prove nothing. Without a name in the later record there is no proof.
bool CmVideoReader::AreSeparated(const SmEntry& earlier, const SmEntry& later) {
    if (!later.namedKeyTime || later.namedKeyTime == earlier.lastNamedKeyTime) return false;
    return *later.namedKeyTime > earlier.end || (earlier.lastNamedKeyTime && IsKeyFrameAt(*earlier.lastNamedKeyTime));
}

// The time must match exactly. This may read records and so move the source.
bool CmVideoReader::IsKeyFrameAt(std::int64_t time) {
    const CmEntry entry = FindEntry(time);
    const SmPicture* const key = entry ? entry->FindAtOrBefore(time, SmPictures::Keys) : nullptr;
    return key != nullptr && key->time == time;
}

CmVideoReader::CmRecord CmVideoReader::FindRecordAtOrBefore(std::int64_t time) {
    const CmEntry entry = FindEntry(time);
    return entry ? entry->record : nullptr;
}

CmVideoReader::CmRecord CmVideoReader::FindRecordAfter(std::int64_t time) {
    CmEntry entry = FindEntry(time);
    if (!entry) entry = ReadEntryAfter(time);
    // An entry that begins after the time comes from ReadEntryAfter and is the answer already,
    // unless it has no video.
    if (entry && (entry->begin <= time || !entry->record)) entry = FindNext(entry);
    return entry ? entry->record : nullptr;
}

CmVideoReader::CmRecord CmVideoReader::FindContinuedRecord(std::int64_t time) {
    const CmEntry entry = FindEntry(time), continued = entry ? FindContinued(*entry) : nullptr;
    return continued ? continued->record : nullptr;
}

// Walks from the entry at `position` to `time` and looks whether the first entry is still
// remembered at the end. If the position is not in memory, the answer is no.
bool CmVideoReader::IsInSameRecording(std::int64_t position, std::int64_t time) {
    // Beyond this, only the rest of a group of pictures is worth reading.
    const auto isTooFar = [time](const SmEntry& entry) {
        return std::abs(time - entry.begin) > LongestWalk && !entry.ContinuesGroup();
    };
    const CmEntry start = FindInMemory(position);
    CmEntry entry = start;
    while (entry && entry->begin > time) {
        const CmEntry earlier = isTooFar(*entry) ? nullptr : FindEntry(entry->begin - 1);
        // The search did not get any further back, so there is no way to the time.
        if (earlier && earlier->begin >= entry->begin) return false;
        entry = earlier;
    }
    // A player at the end asks for the next millisecond until there is more.
    while (entry && std::max(entry->end, entry->searchedUntil) + 1 < time) {
        const CmEntry next = FindNext(entry, time);
        // The time lies in the gap before the next record, so the current entry is the right one.
        if (next && next->begin > time) break;
        if (next || entry->searchedUntil < time) entry = next && !isTooFar(*next) ? next : nullptr;
    }
    // Between its records, another recording may have pictures, and the source goes there.
    if (entry && entry->end < time) ReadEntry(time, time);
    // Remember forgets everything when the way leads into another recording.
    const CmEntry current = FindInMemory(position);
    return entry && current && current->begin == start->begin;
}

// --- Pictures ---

std::optional<std::int64_t> CmVideoReader::FindAtOrBefore(std::int64_t time, SmPictures wanted) {
    const CmEntry entry = FindEntry(time);
    if (!entry) return std::nullopt;
    if (const SmPicture* const picture = entry->FindAtOrBefore(time, wanted)) return picture->time;
    // No picture begins early enough, or a key frame is wanted and this record has none by then.
    // Only the second case leads back to earlier records.
    if (wanted == SmPictures::All || !entry->record) return std::nullopt;
    return FindKeyTime(entry);
}

// Finds the key frame that the start of a record depends on. A named key frame is tried first, as
// it can save reading all records in between. Otherwise the search goes back through the group
// until a record has a key frame or knows its own.
std::optional<std::int64_t> CmVideoReader::FindKeyTime(const CmEntry& entry) {
    if (entry->isKeyTimeKnown) return entry->keyTime;
    const std::uint64_t interruptions = CountInterruptedSearches();
    std::int64_t first = entry->begin;  // The first record that depends on the same key frame.
    std::optional<std::int64_t> keyTime;
    if (entry->namedKeyTime && IsKeyFrameAt(*entry->namedKeyTime)) {
        keyTime = entry->namedKeyTime;
    } else {
        for (CmEntry earlier = FindContinued(*entry); earlier; earlier = FindContinued(*earlier)) {
            const SmPicture* const key = earlier->FindAtOrBefore(earlier->end, SmPictures::Keys);
            keyTime = key != nullptr ? key->time : earlier->keyTime;
            if (key != nullptr || earlier->isKeyTimeKnown) break;
            first = earlier->begin;
        }
    }
    // Records were undeliverable for now, so the result is used this once but not remembered.
    if (CountInterruptedSearches() != interruptions) return keyTime;
    entry->SetKeyTime(keyTime);
    // The records passed on the way depend on the same key frame. With a key frame in the record
    // at 100 and none in those at 200 and 300, a search from 300 stores 100 for both.
    for (auto each = mEntries.lower_bound(first); each != mEntries.end() && each->first < entry->begin; ++each)
        each->second->SetKeyTime(keyTime);
    return keyTime;
}

// Returns the first picture that begins at or after a time. The search starts at the record of `time`, which is the
// same time or the one before it.
std::optional<std::int64_t> CmVideoReader::FindFrom(std::int64_t first, std::int64_t time, SmPictures wanted,
                                                    std::int64_t end) {
    CmEntry entry = FindInMemory(time);
    // The last record of a recording may have grown, so it is read again when its pictures have been used up.
    const bool mayHaveGrown = entry && entry->end <= time && entry->searchedUntil == entry->begin;
    // Reading back ends at a stretch that began more than the longest sound delay ago, since no
    // picture before it can matter here. Without that limit, hours of sound would be read to find
    // a picture that is not needed.
    if (mayHaveGrown || !entry || !entry->record)
        entry = ReadEntry(mayHaveGrown ? entry->begin : time, time - LongestSoundDelay);
    if (!entry) entry = ReadEntryAfter(time);
    // Entries without video have no pictures, so the loop merely passes through them to FindNext.
    for (; entry && entry->begin <= end; entry = FindNext(entry, end))
        for (const SmPicture& picture : entry->pictures)
            if (picture.time >= first && (wanted == SmPictures::All || picture.isKey)) return picture.time;
    return std::nullopt;
}

std::optional<std::int64_t> CmVideoReader::FindTime(std::int64_t time, TimeMatch match, SmPictures wanted) {
    switch (match) {
        case TimeMatch::After:
            return FindFrom(time + 1, time, wanted);
        case TimeMatch::AtOrAfter:
            return FindFrom(time, time, wanted);
        case TimeMatch::Before:
            return FindAtOrBefore(time - 1, wanted);
        case TimeMatch::AtOrBefore:
            return FindAtOrBefore(time, wanted);
        // A search backwards finds the picture at this time if there is one, and any earlier
        // result is turned into none.
        case TimeMatch::Exact: {
            const auto found = FindAtOrBefore(time, wanted);
            return found == time ? found : std::nullopt;
        }
        case TimeMatch::Nearest: {
            const auto before = FindAtOrBefore(time, wanted);
            if (before == time) return before;
            const auto after = FindFrom(time + 1, time, wanted);
            // With equal distances the earlier picture is taken, so 120 between 100 and 140 gives
            // 100.
            return before && (!after || time - *before <= *after - time) ? before : after;
        }
    }
    throw CmToolkitIntegrityError<ImToolkitIntegrityError::Unspecified>(
        "Unknown time match value (" + std::to_string(static_cast<std::uint32_t>(match)) + ")");
}

bool CmVideoReader::GetVideoData(const CmTimeStamp& time, TimeMatch match, bool sequenceStart,
                                 CmGenericByteData& packet) {
    CmTimeStamp found;
    if (!GetVideoDataTime(time, match, sequenceStart, found)) return false;
    // Holding the entry keeps the picture valid while the search for parameter sets reads other
    // records and may drop this one from the map.
    const CmEntry entry = FindEntry(found.GetAsMilliseconds());
    const SmPicture* const picture =
        entry ? entry->FindAtOrBefore(found.GetAsMilliseconds(), SmPictures::All) : nullptr;
    if (picture == nullptr) return false;
    CmBytes sets;
    // This search can throw, so it comes before the packet is changed.
    if (picture->isKey && ReadSetsOf(*picture->data).AreMissing())
        sets = FindParameterSets(picture->time, GetCodecOf(*picture->data));
    CopyPacket(*picture->data, packet);
    if (!sets.empty()) AddParameterSets(std::move(sets), packet);
    packet.SetNotes(std::make_shared<SmItemNotes>(entry->record, *picture->data));
    return true;
}

bool CmVideoReader::HasVideoData(const CmTimeStamp& time, TimeMatch match, bool sequenceStart) {
    CmTimeStamp found;
    return GetVideoDataTime(time, match, sequenceStart, found);
}

bool CmVideoReader::GetVideoDataTime(const CmTimeStamp& time, TimeMatch match, bool sequenceStart, CmTimeStamp& found) {
    const auto foundTime =
        FindTime(time.GetAsMilliseconds(), match, sequenceStart ? SmPictures::Keys : SmPictures::All);
    if (!foundTime) return false;
    found = CmTimeStamp(*foundTime);
    return true;
}

// --- What belongs to a picture ---

// Some cameras send the parameter sets in a packet of their own.
CmVideoReader::CmBytes CmVideoReader::SmEntry::FindParameterSets(std::int64_t time, std::uint32_t codec) const {
    // Goes backwards from the picture before `time` and takes the first complete sets of the same
    // codec. Sets that are spread over several pictures are not put together.
    for (auto picture = pictures.rbegin(); picture != pictures.rend(); ++picture)
        if (picture->time < time && GetCodecOf(*picture->data) == codec)
            if (SmParameterSets sets = ReadSetsOf(*picture->data); sets.areComplete) return std::move(sets.content);
    return {};
}

// Searches forwards from the start of the sequence that the key frame is in. Going one sequence
// back and one forward again leads to that start, and if there is no earlier sequence, the
// recording's first record is used.
CmVideoReader::CmBytes CmVideoReader::FindFirstParameterSets(std::int64_t keyTime, std::uint32_t codec) {
    mPlayback->MoveTo(keyTime, MoveToMode::TimeOrBefore);
    const bool hasEarlierSequence = mPlayback->MovePreviousSequence() == StatusSuccess;
    const auto record =
        Read(hasEarlierSequence ? mPlayback->MoveNextSequence() : mPlayback->MoveFirst(), SmSearch::Forward);
    CmEntry entry = record ? Remember(record) : nullptr;
    // Stops at the key frame, since later parameter sets do not apply to it, or after the limit of
    // bytes.
    for (std::uint64_t bytes = 0; entry && entry->begin < keyTime && bytes <= MostBytesSearched;) {
        if (CmBytes sets = entry->FindParameterSets(keyTime, codec); !sets.empty()) return sets;
        bytes += entry->size;
        entry = FindNext(entry);
    }
    return {};
}

// Remembers one result with the range of key frame times that it holds for. Empty content is a
// result too, and saves a search that would find nothing again.
CmVideoReader::CmBytes CmVideoReader::FindParameterSets(std::int64_t keyTime, std::uint32_t codec) {
    if (mParameterSets && mParameterSets->codec != codec) mParameterSets.reset();
    const auto isKnown = [&](std::int64_t time) {
        return mParameterSets && mParameterSets->begin <= time && time <= mParameterSets->end;
    };
    if (isKnown(keyTime)) return mParameterSets->content;

    const std::uint64_t interruptions = CountInterruptedSearches();
    CmBytes sets;
    std::int64_t begin = keyTime;
    std::uint64_t bytes = 0;
    bool isStartSearched = false;
    for (CmEntry entry = FindEntry(keyTime); entry && entry->record && bytes <= MostBytesSearched;
         entry = FindEntry(entry->begin - 1)) {
        begin = std::min(begin, entry->begin);
        sets = entry->FindParameterSets(keyTime, codec);
        if (!sets.empty()) {
            // No later sets were found between this record and the key frame, so the result holds
            // for the whole range.
            mParameterSets = {begin, keyTime, codec, sets};
            return sets;
        }
        // The search has reached the known range without finding newer sets. If that range was
        // 100..300 and the key frame is at 500, it becomes 100..500.
        if (isKnown(entry->begin)) {
            mParameterSets->end = keyTime;
            return mParameterSets->content;
        }
        bytes += entry->size;
        if (isStartSearched || keyTime - begin <= LongestTimeSearched) continue;
        // The start of the sequence is tried once. If it has no sets, the way back continues until
        // the limit of bytes.
        isStartSearched = true;
        sets = FindFirstParameterSets(keyTime, codec);
        if (!sets.empty()) break;
    }
    // The way back ended at the limit or at the first record before the start was tried.
    if (!isStartSearched) sets = FindFirstParameterSets(keyTime, codec);
    // Earlier key frames can be near parameter sets that this search did not reach, so they get a search of their own.
    if (!sets.empty() || CountInterruptedSearches() == interruptions)
        mParameterSets = {keyTime - (keyTime - begin) / 2, keyTime, codec, sets};
    return sets;
}

}  // namespace NmToolkit
