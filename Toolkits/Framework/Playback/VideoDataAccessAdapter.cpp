#include "Toolkits/Framework/Playback/VideoDataAccessAdapter.h"

#include <algorithm>
#include <cstdlib>
#include <string>
#include <utility>
#include <vector>

#include "MediaProcessing/GenericByteData/GenericByteDataHelpers.h"
#include "Toolkits/Framework/Errors/ToolkitErrors.h"
#include "Toolkits/Framework/Properties/PrivacyMaskProperty.h"

namespace NmToolkit {
namespace {

using NmMediaProcessing::CmGenericByteData;
using NmMediaProcessing::TimeMatch;

// More than any decoder reads ahead, even if every record has a single picture.
constexpr std::size_t RememberedMaskSpans = 128;

bool IsSameMask(const ImPrivacyMaskProperty* a, const ImPrivacyMaskProperty* b) {
    constexpr std::uint64_t alwaysDifferent = ~std::uint64_t{0};
    if (a == nullptr || b == nullptr) return a == b;
    return a->GetMaskId() == b->GetMaskId() && a->GetMaskId() != alwaysDifferent;
}

bool MatchesTime(const ImData& data, std::int64_t time, TimeMatch match) {
    switch (match) {
        case TimeMatch::After:
            return data.GetBeginTimeStamp() > time;
        case TimeMatch::Before:
            return data.GetEndTimeStamp() < time;
        case TimeMatch::AtOrAfter:
            return data.GetEndTimeStamp() >= time;
        case TimeMatch::AtOrBefore:
            return data.GetBeginTimeStamp() <= time;
        case TimeMatch::Nearest:
            return true;
        case TimeMatch::Exact:
            return data.GetBeginTimeStamp() == time;
    }
    return false;
}

bool IsGroup(const ImData* data) {
    const auto* vector = dynamic_cast<const ImMediaDataVector*>(data);
    return vector != nullptr && vector->GetMediaDataVector().size() >= 2;
}

// Returns true if the result for this time must be one of the pictures in the group.
bool Covers(const ImData& group, std::int64_t time, TimeMatch match) {
    const std::int64_t begin = group.GetBeginTimeStamp(), end = group.GetEndTimeStamp();
    switch (match) {
        case TimeMatch::After:
            return begin <= time && time < end;
        case TimeMatch::Before:
            return begin < time && time <= end;
        case TimeMatch::AtOrAfter:
        case TimeMatch::AtOrBefore:
        case TimeMatch::Nearest:
            return begin <= time && time <= end;
        case TimeMatch::Exact:
            return false;
    }
    return false;
}

// Returns the candidate's picture that matches best, or null if none does.
const ImMediaData* ChoosePicture(const ImMediaData& candidate, std::int64_t time, TimeMatch match, bool sequenceStart) {
    const auto* vector = dynamic_cast<const ImMediaDataVector*>(&candidate);
    // The source has applied the match already, except that it was asked for the nearest record instead of an exact
    // one.
    if (vector == nullptr)
        return match != TimeMatch::Exact || MatchesTime(candidate, time, match) ? &candidate : nullptr;
    const auto items = vector->GetMediaDataVector();
    if (sequenceStart) return !items.empty() && MatchesTime(*items.front(), time, match) ? items.front() : nullptr;
    const ImMediaData* nearest = nullptr;
    for (const ImMediaData* item : items) {
        const auto distance = [&](const ImMediaData& each) { return std::llabs(each.GetBeginTimeStamp() - time); };
        if (MatchesTime(*item, time, match) && (nearest == nullptr || distance(*item) < distance(*nearest)))
            nearest = item;
    }
    return nearest;
}

}  // namespace

MoveToMode ToMoveToMode(TimeMatch match) {
    switch (match) {
        case TimeMatch::After:
            return MoveToMode::TimeAfter;
        case TimeMatch::Before:
            return MoveToMode::TimeBefore;
        case TimeMatch::AtOrAfter:
            return MoveToMode::TimeOrAfter;
        case TimeMatch::AtOrBefore:
            return MoveToMode::TimeOrBefore;
        case TimeMatch::Nearest:
        case TimeMatch::Exact:
            return MoveToMode::Time;
    }
    throw CmToolkitIntegrityError<ImToolkitIntegrityError::Unspecified>(
        "Unknown time match value (" + std::to_string(static_cast<std::uint32_t>(match)) + ")");
}

CmVideoDataAccessAdapter::CmVideoDataAccessAdapter(ImSourceToolkit* source)
    : mPlayback(dynamic_cast<ImPlaybackSourceToolkit*>(source)), mCache(dynamic_cast<ImPlaybackCache*>(source)) {
    if (mPlayback == nullptr)
        throw CmToolkitIntegrityError<ImToolkitIntegrityError::Unspecified>(
            "Specified toolkit does not support playback interface");
}

void CmVideoDataAccessAdapter::Reset() {
    if (mCache != nullptr) mCache->Clear();
    mHeld.reset();
    mMasks.clear();
}

CmVideoDataAccessAdapter::CmMedia CmVideoDataAccessAdapter::FetchMediaData(std::int64_t time, TimeMatch match) {
    ImData* raw = nullptr;
    if (mPlayback->MoveTo(time, ToMoveToMode(match)) != StatusSuccess || mPlayback->GetData(raw) != StatusSuccess)
        return nullptr;
    std::unique_ptr<ImData> data(raw);
    auto* media = dynamic_cast<ImMediaData*>(raw);
    if (media == nullptr) return nullptr;
    RememberMasks(*media);
    data.release();
    return CmMedia(media);
}

CmVideoDataAccessAdapter::CmMedia CmVideoDataAccessAdapter::FindCandidate(std::int64_t time, TimeMatch match,
                                                                          bool sequenceStart) {
    if (sequenceStart) return FetchMediaData(time, match);
    if (mHeld && IsGroup(mHeld.get()) && Covers(*mHeld, time, match)) return CmMedia(std::move(mHeld));
    if (match == TimeMatch::AtOrAfter) {
        // Most sources would move to the next record that begins, and so skip the rest of a group.
        CmMedia spanning = FetchMediaData(time, TimeMatch::AtOrBefore);
        if (spanning && spanning->GetEndTimeStamp() >= time) return spanning;
    }
    CmMedia candidate = FetchMediaData(time, match);
    if (!candidate && (match == TimeMatch::After || match == TimeMatch::Before)) {
        // There is no further record, but the result may be inside the nearest one.
        candidate = FetchMediaData(time, TimeMatch::Nearest);
        if (dynamic_cast<const ImMediaDataVector*>(candidate.get()) == nullptr) return nullptr;
    }
    if (!candidate) return nullptr;
    const std::int64_t begin = candidate->GetBeginTimeStamp(), end = candidate->GetEndTimeStamp();
    if (match == TimeMatch::After && begin > time) {
        CmMedia before = FetchMediaData(begin, TimeMatch::Before);
        if (IsGroup(before.get()) && before->GetEndTimeStamp() > time) return before;
    }
    if (match == TimeMatch::Before && end < time) {
        CmMedia after = FetchMediaData(end, TimeMatch::After);
        if (IsGroup(after.get()) && after->GetBeginTimeStamp() < time) return after;
    }
    return candidate;
}

void CmVideoDataAccessAdapter::RememberMasks(const ImMediaData& record) {
    const ImPrivacyMaskProperty* const recordMask = GetPrivacyMaskProperty(record);
    const auto* vector = dynamic_cast<const ImMediaDataVector*>(&record);
    std::vector<const ImData*> pictures;
    if (vector != nullptr)
        for (const ImMediaData* item : vector->GetMediaDataVector()) pictures.push_back(item);
    if (pictures.empty()) pictures.push_back(&record);

    std::vector<SmMaskSpan> spans;
    for (const ImData* picture : pictures) {
        const ImPrivacyMaskProperty* const ownMask = GetPrivacyMaskProperty(*picture);
        const ImPrivacyMaskProperty* const mask = ownMask != nullptr ? ownMask : recordMask;
        if (!spans.empty()) {
            if (IsSameMask(spans.back().mask.get(), mask)) continue;
            spans.back().end = picture->GetBeginTimeStamp() - 1;
        }
        const std::shared_ptr<const ImProperty> clone(mask != nullptr ? mask->Clone() : nullptr);
        spans.push_back({picture->GetBeginTimeStamp(), record.GetEndTimeStamp(),
                         std::dynamic_pointer_cast<const ImPrivacyMaskProperty>(clone)});
    }
    while (mMasks.size() > RememberedMaskSpans) mMasks.pop_front();
    mMasks.insert(mMasks.end(), spans.begin(), spans.end());
}

std::optional<CmVideoDataAccessAdapter::CmMask> CmVideoDataAccessAdapter::FindRememberedMask(std::int64_t time) const {
    for (auto span = mMasks.rbegin(); span != mMasks.rend(); ++span)
        if (span->begin <= time && time <= span->end) return span->mask;
    return std::nullopt;
}

const ImMediaData* CmVideoDataAccessAdapter::FindPicture(const CmTimeStamp& time, TimeMatch match, bool sequenceStart) {
    const std::int64_t milliseconds = time.GetAsMilliseconds();
    CmMedia candidate = FindCandidate(milliseconds, match, sequenceStart);
    if (!candidate) return nullptr;
    const ImMediaData* picture = ChoosePicture(*candidate, milliseconds, match, sequenceStart);
    if (picture != nullptr) mHeld = std::move(candidate);
    return picture;
}

bool CmVideoDataAccessAdapter::GetVideoData(const CmTimeStamp& time, TimeMatch match, bool sequenceStart,
                                            CmGenericByteData& packet) {
    const ImMediaData* picture = FindPicture(time, match, sequenceStart);
    if (picture == nullptr) return false;
    packet = CmGenericByteData(picture->GetDataPointer(), picture->GetDataSize());
    return true;
}

bool CmVideoDataAccessAdapter::HasVideoData(const CmTimeStamp& time, TimeMatch match, bool sequenceStart) {
    return FindPicture(time, match, sequenceStart) != nullptr;
}

bool CmVideoDataAccessAdapter::GetVideoDataTime(const CmTimeStamp& time, TimeMatch match, bool sequenceStart,
                                                CmTimeStamp& found) {
    if (mCache != nullptr) {
        std::uint32_t status;
        std::int64_t key;
        const std::int64_t milliseconds = time.GetAsMilliseconds();
        const MoveToMode mode = ToMoveToMode(match);
        if (sequenceStart ? mCache->FindCachedTime(milliseconds, mode, status, key)
                          : mCache->FindCachedItemTime(milliseconds, mode, status, key)) {
            found = CmTimeStamp(key);
            return true;
        }
    }
    const ImMediaData* picture = FindPicture(time, match, sequenceStart);
    if (picture == nullptr) return false;
    const CmGenericByteData packet(picture->GetDataPointer(), picture->GetDataSize());
    const NmMediaProcessing::CmRawVideoByteDataAccess video(packet, false, nullptr);
    if (!video.IsValid()) return false;
    found = video.firstTimeStamp;
    return true;
}

std::shared_ptr<const ImPrivacyMaskProperty> CmVideoDataAccessAdapter::SelectPrivacyMask(const CmTimeStamp& time) {
    const std::int64_t milliseconds = time.GetAsMilliseconds();
    if (const auto mask = FindRememberedMask(milliseconds)) return *mask;
    // In a gap after the record, the mask of its last picture applies.
    if (const CmMedia record = FetchMediaData(milliseconds, TimeMatch::AtOrBefore))
        if (const auto mask = FindRememberedMask(std::min(milliseconds, record->GetEndTimeStamp()))) return *mask;
    throw CmStreamError<ImStreamError::Read>("The privacy mask of the picture at " + std::to_string(milliseconds) +
                                             " ms is not available!");
}

}  // namespace NmToolkit
