/*
 * Answers questions about recorded pictures by time, by moving the playback source and reading the
 * record that it reaches. FindTime turns each kind of match into a search backwards or forwards,
 * which tries the held records first and then goes through FindRecordAtOrBefore or
 * FindRecordAfter. Both end in ReadVideo, which passes over records without video and updates the
 * held records, the mask spans and the last stretch without video. SelectPrivacyMask answers from
 * those spans and reads a record again if they don't cover the time. Most searches may move the
 * source, so no method can rely on the position that another has left.
 */
#include "Toolkits/Framework/Playback/VideoDataAccessAdapter.h"

#include <algorithm>
#include <string>
#include <utility>
#include <vector>

#include "Toolkits/Framework/Data/VideoBlocks.h"
#include "Toolkits/Framework/Errors/ToolkitErrors.h"
#include "Toolkits/Framework/Properties/PrivacyMaskProperty.h"

namespace NmToolkit {
namespace {

using NmMediaProcessing::CmGenericByteData;
using NmMediaProcessing::TimeMatch;

constexpr std::size_t HeldRecords = 3;
// More than any decoder reads ahead, even if every record has a single picture.
constexpr std::size_t RememberedMaskSpans = 128;
// A source that does not move on, or has nothing at all these positions, would otherwise be searched forever.
constexpr int MostStepsWithoutProgress = 1000;

// Two missing masks are the same. A mask whose ID has all bits set differs from any other and even
// from itself, so it starts a new span at each picture.
bool IsSameMask(const ImPrivacyMaskProperty* a, const ImPrivacyMaskProperty* b) {
    constexpr std::uint64_t alwaysDifferent = ~std::uint64_t{0};
    if (a == nullptr || b == nullptr) return a == b;
    return a->GetMaskId() == b->GetMaskId() && a->GetMaskId() != alwaysDifferent;
}

// Returns the pictures of a record, in decoding order.
std::vector<const ImMediaData*> GetPictures(const ImMediaData& record) {
    // The pointers belong to the record and are valid only as long as it is kept.
    const auto* const vector = dynamic_cast<const ImMediaDataVector*>(&record);
    if (vector == nullptr) return {&record};
    const auto items = vector->GetMediaDataVector();
    return {items.begin(), items.end()};
}

// Searches from the back: with pictures at 100, 140 and 180, the time 150 gives 140. Null means
// that all pictures begin later.
const ImMediaData* FindPictureAtOrBefore(const ImMediaData& record, std::int64_t time) {
    const auto pictures = GetPictures(record);
    const auto found = std::find_if(pictures.rbegin(), pictures.rend(),
                                    [&](const ImMediaData* each) { return each->GetBeginTimeStamp() <= time; });
    return found != pictures.rend() ? *found : nullptr;
}

}  // namespace

// Both members point to the same object, which the adapter does not own and which must outlive it.
// A null source fails the cast and throws as well.
CmVideoDataAccessAdapter::CmVideoDataAccessAdapter(ImSourceToolkit* source)
    : mPlayback(dynamic_cast<ImPlaybackSourceToolkit*>(source)), mCache(dynamic_cast<ImPlaybackCache*>(source)) {
    if (mPlayback == nullptr)
        throw CmToolkitIntegrityError<ImToolkitIntegrityError::Unspecified>(
            "Specified toolkit does not support playback interface");
}

// Unlike ForgetRecords, this also drops the parameter sets and empties the cache.
void CmVideoDataAccessAdapter::Reset() {
    if (mCache != nullptr) mCache->Clear();
    ForgetRecords();
    mParameterSets.Reset();
}

void CmVideoDataAccessAdapter::ForgetRecords() {
    mHeld.clear();
    mWithoutVideo.reset();
    mKeyFrames.Reset();
    mMasks.clear();
}

// --- Records ---

CmVideoDataAccessAdapter::CmRecord CmVideoDataAccessAdapter::ReadCurrentRecord() {
    // The pointer gets an owner before the status is checked, so data that comes with another
    // status, or is not media data, is freed.
    ImData* raw = nullptr;
    const std::uint32_t status = mPlayback->GetData(raw);
    const std::shared_ptr<const ImData> data(raw);
    return status == StatusSuccess ? std::dynamic_pointer_cast<const ImMediaData>(data) : nullptr;
}

CmVideoDataAccessAdapter::CmRecord CmVideoDataAccessAdapter::ReadVideo(std::uint32_t moveStatus, CmStep step,
                                                                       std::optional<SmStretch> passed) {
    CmRecord record;
    const bool isForward = step == &ImPlaybackSourceToolkit::MoveNext;
    // The count starts again whenever a record lies outside the stretch passed so far, so only
    // steps without progress use up the limit. With sound at 100 and 200 and video at 300, the
    // stretch grows from 100..100 to 100..200 before the video ends the loop. When the limit is
    // reached, `record` is null.
    for (int steps = 0; moveStatus == StatusSuccess && steps < MostStepsWithoutProgress; ++steps) {
        record = ReadCurrentRecord();
        if (record && IsVideoRecord(*record)) break;
        if (record) {
            const std::int64_t time = record->GetBeginTimeStamp();
            if (!passed) passed = {time, time};
            if (!passed->Contains(time)) steps = 0;
            passed = {std::min(passed->first, time), std::max(passed->last, time)};
            record.reset();
            // A step could lead to another recording of the same time.
            moveStatus = mPlayback->MoveTo(time, isForward ? MoveToMode::TimeAfter : MoveToMode::TimeBefore);
        } else {
            moveStatus = (mPlayback->*step)();
        }
    }
    if (passed) {
        // Stretches that overlap are joined: 100..200 and 150..300 become 100..300. A separate one
        // replaces the old stretch, since only one is remembered.
        if (mWithoutVideo && passed->first <= mWithoutVideo->last && mWithoutVideo->first <= passed->last)
            passed = {std::min(passed->first, mWithoutVideo->first), std::max(passed->last, mWithoutVideo->last)};
        mWithoutVideo = passed;
    }
    if (!record) return nullptr;
    // The masks are taken before the record is moved into the list. The newest copy goes to the
    // front, so a record that was read again hides its older copy from FindHeldRecord.
    RememberMasks(*record);
    if (mHeld.size() == HeldRecords) mHeld.pop_back();
    return mHeld.emplace_front(std::move(record));
}

std::optional<CmVideoDataAccessAdapter::SmStretch> CmVideoDataAccessAdapter::FindStretch(std::int64_t time) const {
    return mWithoutVideo && mWithoutVideo->Contains(time) ? mWithoutVideo : std::nullopt;
}

// Where a time was recorded twice, the neighbour of a record can only be found from there.
void CmVideoDataAccessAdapter::ReturnToHeldRecord(std::int64_t begin) {
    // The begin must match exactly. FindRecordAtOrBefore passes `time + 1` because the search for
    // the predecessor of a record that begins at 300 asks for 299.
    const auto isThere = [&](const CmRecord& record) { return record->GetBeginTimeStamp() == begin; };
    if (std::any_of(mHeld.begin(), mHeld.end(), isThere)) mPlayback->MoveTo(begin, MoveToMode::TimeOrBefore);
}

std::shared_ptr<const ImMediaData> CmVideoDataAccessAdapter::FindRecordAtOrBefore(std::int64_t time) {
    ReturnToHeldRecord(time + 1);
    const std::optional<SmStretch> passed = FindStretch(time);
    // Another recording of the same time can have a record that is nearer, but none that begins at the same time.
    const auto known = std::find_if(mMasks.rbegin(), mMasks.rend(),
                                    [&](const SmMaskSpan& span) { return span.begin <= time && time <= span.end; });
    // Starting at the beginning of a known stretch skips all its records in one move: for 4000 in
    // a stretch 100..5000, the source goes to 100 and continues before it.
    const std::int64_t start = passed ? passed->first : known != mMasks.rend() ? known->begin : time;
    CmRecord record =
        ReadVideo(mPlayback->MoveTo(start, MoveToMode::TimeOrBefore), &ImPlaybackSourceToolkit::MovePrevious, passed);
    return record && record->GetBeginTimeStamp() <= time ? record : nullptr;
}

std::shared_ptr<const ImMediaData> CmVideoDataAccessAdapter::FindRecordAfter(std::int64_t time) {
    ReturnToHeldRecord(time);
    const std::optional<SmStretch> passed = FindStretch(time);
    const std::int64_t start = passed ? passed->last : time;
    // This puts the source at the last record of the stretch first, so that the move after it
    // starts from the same recording.
    if (passed) mPlayback->MoveTo(start, MoveToMode::TimeOrBefore);
    CmRecord record =
        ReadVideo(mPlayback->MoveTo(start, MoveToMode::TimeAfter), &ImPlaybackSourceToolkit::MoveNext, passed);
    return record && record->GetBeginTimeStamp() > time ? record : nullptr;
}

CmVideoDataAccessAdapter::CmRecord CmVideoDataAccessAdapter::FindHeldRecord(std::int64_t time) const {
    const auto held = std::find_if(mHeld.begin(), mHeld.end(), [&](const CmRecord& record) {
        return record->GetBeginTimeStamp() <= time && time <= record->GetEndTimeStamp();
    });
    return held != mHeld.end() ? *held : nullptr;
}

// --- Pictures ---

std::optional<std::int64_t> CmVideoDataAccessAdapter::FindAtOrBefore(std::int64_t time, SmPictures pictures) {
    CmRecord record = FindHeldRecord(time);
    if (!record) record = FindRecordAtOrBefore(time);
    if (!record) return std::nullopt;
    if (pictures == SmPictures::Keys)
        return mKeyFrames.Find(*record, time, [this](std::int64_t earlier) {
            // An earlier record that is still held saves a move.
            const CmRecord held = FindHeldRecord(earlier);
            return held ? held : FindRecordAtOrBefore(earlier);
        });
    const ImMediaData* const picture = FindPictureAtOrBefore(*record, time);
    return picture != nullptr ? std::optional(picture->GetBeginTimeStamp()) : std::nullopt;
}

// The search looks for a picture from the next millisecond on, but must begin at the record of
// `time`, which may have further pictures.
std::optional<std::int64_t> CmVideoDataAccessAdapter::FindAfter(std::int64_t time, SmPictures pictures) {
    return FindFrom(time + 1, time, pictures);
}

// Returns the first picture that begins at or after a time. The search starts at the record of `time`, which is the
// same time or the one before it.
std::optional<std::int64_t> CmVideoDataAccessAdapter::FindFrom(std::int64_t first, std::int64_t time,
                                                               SmPictures pictures) {
    // The last record of a recording may have grown, so it is read again when its pictures have been used up.
    CmRecord record = FindHeldRecord(time);
    if (!record || record->GetEndTimeStamp() == time) record = FindRecordAtOrBefore(time);
    for (std::int64_t recordTime = time;;) {
        if (record) {
            for (const ImMediaData* picture : GetPictures(*record))
                if (picture->GetBeginTimeStamp() >= first && (pictures == SmPictures::All || IsKeyFrame(*picture)))
                    return picture->GetBeginTimeStamp();
            // FindRecordAfter returns only records that begin after this time, so the loop
            // advances with each record and ends when there are none left.
            recordTime = std::max(recordTime, record->GetBeginTimeStamp());
        }
        record = FindRecordAfter(recordTime);
        if (!record) return std::nullopt;
    }
}

std::optional<std::int64_t> CmVideoDataAccessAdapter::FindTime(std::int64_t time, TimeMatch match,
                                                               SmPictures pictures) {
    switch (match) {
        case TimeMatch::After:
            return FindAfter(time, pictures);
        case TimeMatch::AtOrAfter:
            return FindFrom(time, time, pictures);
        case TimeMatch::Before:
            return FindAtOrBefore(time - 1, pictures);
        case TimeMatch::AtOrBefore:
            return FindAtOrBefore(time, pictures);
        case TimeMatch::Exact: {
            const auto found = FindAtOrBefore(time, pictures);
            return found == time ? found : std::nullopt;
        }
        // On a tie the earlier picture wins: between 100 and 140, the time 120 gives 100 and 121
        // gives 140. If one side has no picture, the other is taken.
        case TimeMatch::Nearest: {
            const auto before = FindAtOrBefore(time, pictures);
            if (before == time) return before;
            const auto after = FindAfter(time, pictures);
            return before && (!after || time - *before <= *after - time) ? before : after;
        }
    }
    throw CmToolkitIntegrityError<ImToolkitIntegrityError::Unspecified>(
        "Unknown time match value (" + std::to_string(static_cast<std::uint32_t>(match)) + ")");
}

bool CmVideoDataAccessAdapter::GetVideoData(const CmTimeStamp& time, TimeMatch match, bool sequenceStart,
                                            CmGenericByteData& packet) {
    CmTimeStamp found;
    if (!GetVideoDataTime(time, match, sequenceStart, found)) return false;
    const std::int64_t pictureTime = found.GetAsMilliseconds();
    // The search above has usually left the record among the held ones, so this seldom moves the
    // source.
    CmRecord record = FindHeldRecord(pictureTime);
    if (!record) record = FindRecordAtOrBefore(pictureTime);
    const ImMediaData* const picture = record ? FindPictureAtOrBefore(*record, pictureTime) : nullptr;
    if (picture == nullptr) return false;
    // The plain picture is copied only if Complete has not filled the packet.
    if (!mParameterSets.Complete(*picture, *mPlayback, packet)) CopyPacket(*picture, packet);
    return true;
}

bool CmVideoDataAccessAdapter::HasVideoData(const CmTimeStamp& time, TimeMatch match, bool sequenceStart) {
    CmTimeStamp found;
    return GetVideoDataTime(time, match, sequenceStart, found);
}

bool CmVideoDataAccessAdapter::GetVideoDataTime(const CmTimeStamp& time, TimeMatch match, bool sequenceStart,
                                                CmTimeStamp& found) {
    const auto foundTime =
        FindTime(time.GetAsMilliseconds(), match, sequenceStart ? SmPictures::Keys : SmPictures::All);
    if (!foundTime) return false;
    found = CmTimeStamp(*foundTime);
    return true;
}

// --- Masks ---

void CmVideoDataAccessAdapter::RememberMasks(const ImMediaData& record) {
    const ImPrivacyMaskProperty* const recordMask = GetPrivacyMaskProperty(record);
    const auto* vector = dynamic_cast<const ImMediaDataVector*>(&record);
    std::vector<const ImData*> pictures;
    if (vector != nullptr)
        for (const ImMediaData* item : vector->GetMediaDataVector()) pictures.push_back(item);
    if (pictures.empty()) pictures.push_back(&record);

    std::vector<SmMaskSpan> spans;
    // Neighbouring pictures with the same mask share a span, which ends just before the next mask
    // begins. Pictures at 100 and 140 with one mask and at 180 with another, in a record that ends
    // at 180, give 100..179 and 180..180.
    for (const ImData* picture : pictures) {
        const ImPrivacyMaskProperty* const ownMask = GetPrivacyMaskProperty(*picture);
        const ImPrivacyMaskProperty* const mask = ownMask != nullptr ? ownMask : recordMask;
        if (!spans.empty()) {
            if (IsSameMask(spans.back().mask.get(), mask)) continue;
            spans.back().end = picture->GetBeginTimeStamp() - 1;
        }
        // The mask belongs to the record, which may be freed long before its span, so the span
        // keeps a clone. A null mask is stored too, because it says that the pictures are known to
        // have none.
        const std::shared_ptr<const ImProperty> clone(mask != nullptr ? mask->Clone() : nullptr);
        spans.push_back({picture->GetBeginTimeStamp(), record.GetEndTimeStamp(),
                         std::dynamic_pointer_cast<const ImPrivacyMaskProperty>(clone)});
    }
    while (mMasks.size() > RememberedMaskSpans) mMasks.pop_front();
    // The limit was applied before this, so all spans of the newest record are kept, however many
    // there are.
    mMasks.insert(mMasks.end(), spans.begin(), spans.end());
}

// The outer optional is empty if the time is not remembered, while a null mask inside it means no
// mask. The newest spans come first, so those of a record that was read again take precedence.
std::optional<CmVideoDataAccessAdapter::CmMask> CmVideoDataAccessAdapter::FindRememberedMask(std::int64_t time) const {
    for (auto span = mMasks.rbegin(); span != mMasks.rend(); ++span)
        if (span->begin <= time && time <= span->end) return span->mask;
    return std::nullopt;
}

// FindRecordAtOrBefore is called for its effect on the spans: ReadVideo stores those of the record
// that it returns. If that record ends at 180 and the time is 250, the second look is at 180.
std::shared_ptr<const ImPrivacyMaskProperty> CmVideoDataAccessAdapter::SelectPrivacyMask(const CmTimeStamp& time) {
    const std::int64_t milliseconds = time.GetAsMilliseconds();
    if (const auto mask = FindRememberedMask(milliseconds)) return *mask;
    // In a gap after the record, the mask of its last picture applies.
    if (const CmRecord record = FindRecordAtOrBefore(milliseconds))
        if (const auto mask = FindRememberedMask(std::min(milliseconds, record->GetEndTimeStamp()))) return *mask;
    throw CmStreamError<ImStreamError::Read>("The privacy mask of the picture at " + std::to_string(milliseconds) +
                                             " ms is not available!");
}

}  // namespace NmToolkit
