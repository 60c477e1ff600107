#include "Toolkits/Fork/ForkQueue.h"

#include <Ostrakit/PropertyKeys.h>

#include <algorithm>
#include <utility>

#include "MediaProcessing/GenericByteData/GenericByteDataHelpers.h"
#include "Toolkits/Framework/Data/Packets.h"
#include "Toolkits/Framework/Data/SharedData.h"
#include "Toolkits/Framework/Errors/ToolkitErrors.h"
#include "Toolkits/Framework/Properties/Properties.h"

namespace NmToolkit {
namespace {

using CmLock = NmThread::CmScopedPlainLock;

constexpr std::uint64_t MaximumGroupLength = 1000;
// Events and status items may make the queue this much longer than its limit.
constexpr std::uint64_t RoomForOtherItems = 10;

// All media starts a group of pictures, except a video packet without the key flag.
bool StartsGroup(const ImMediaData& media) {
    // Asking a vector for its bytes could copy all its payloads.
    if (const auto* vector = dynamic_cast<const ImMediaDataVector*>(&media)) {
        const auto elements = vector->GetMediaDataVector();
        return elements.empty() || StartsGroup(*elements.front());
    }
    const NmMediaProcessing::SmStreamPacketHeader header(media.GetDataPointer(), media.GetDataSize());
    return !header.IsVideo() || header.keyFrame;
}

std::unique_ptr<ImData> AddProperty(std::unique_ptr<ImData> item, const char* name, ImProperty* property) {
    const std::shared_ptr<ImData> shared = std::move(item);
    auto properties = std::make_shared<CmPropertySetOverData>(shared);
    properties->SetProperty(name, property);
    return AddPropertiesToData(shared, std::move(properties));
}

bool HasDrawnMask(const ImData& item) {
    return item.GetProperty(PropertyKeys::PrivacyMask) == nullptr && IsSinglePicture(item);
}

}  // namespace

const CmForkQueue::SmEntry* CmForkQueue::SmLane::Find(std::uint64_t& next) const {
    next = std::max(next, dropped);
    return next < GetEnd() ? &entries[next - dropped] : nullptr;
}

void CmForkQueue::SmLane::DropOldest(CmDropped& into) {
    into.push_back(std::move(entries.front().item));
    entries.pop_front();
    ++dropped;
}

void CmForkQueue::Push(std::unique_ptr<ImData> item) {
    const auto* const media = dynamic_cast<const ImMediaData*>(item.get());
    const bool startsGroup = !mSettings.bufferCurrentGOP || (media != nullptr && StartsGroup(*media));
    std::shared_ptr<ImData> shared = ShareData(std::move(item));

    CmDropped dropped;
    CmWakeUps wakeUps;
    const CmLock lock(mLock);
    const SmPosition before = GetEnd();
    (media != nullptr ? mMedia : mOther).entries.push_back({before.index + 1, startsGroup, std::move(shared)});
    if (startsGroup) mGroupStart = before;
    const bool continuesGroup = !startsGroup && mGroupStart;
    Trim(std::max(mSettings.maximumLength, continuesGroup ? MaximumGroupLength : 0), dropped);
    WakeAll(wakeUps);
}

void CmForkQueue::ReplaceMasks(const SmHeldMasks& masks) {
    const CmLock lock(mLock);
    const std::uint64_t end = GetEnd().index;
    if (masks.mask != mMasks.mask) mOldMasksEnd = end;
    if (masks.redraws != mMasks.redraws) mOldPicturesEnd = end;
    mMasks = masks;
}

SmHeldMasks CmForkQueue::GetMasks() {
    const CmLock lock(mLock);
    return mMasks;
}

void CmForkQueue::Trim(std::uint64_t limit, CmDropped& dropped) {
    while (mMedia.entries.size() > limit) mMedia.DropOldest(dropped);
    const std::uint64_t unused = limit - mMedia.entries.size();
    while (mOther.entries.size() > unused && mOther.entries.size() - unused > RoomForOtherItems)
        mOther.DropOldest(dropped);
}

CmForkQueue::CmDropped CmForkQueue::Clear() {
    const CmLock lock(mLock);
    return DropAll();
}

CmForkQueue::CmDropped CmForkQueue::Fail(std::exception_ptr error) {
    CmWakeUps wakeUps;
    const CmLock lock(mLock);
    ++mFailures;
    std::swap(mLastFailure, error);
    WakeAll(wakeUps);
    return DropAll();
}

CmForkQueue::CmDropped CmForkQueue::DropAll() {
    CmDropped dropped;
    for (SmLane* const lane : {&mMedia, &mOther})
        while (!lane->entries.empty()) lane->DropOldest(dropped);
    mGroupStart.reset();
    return dropped;
}

void CmForkQueue::WakeAll(CmWakeUps& wakeUps) {
    for (CmReader* const reader : mWaiting) wakeUps.Signal(reader->mWakeUp);
    mWaiting.clear();
}

void CmForkQueue::Wake(CmReader& reader) {
    const CmLock lock(mLock);
    reader.mWakeUp.Signal();
}

void CmForkQueue::Join(CmReader& reader, SmJoin how) {
    const CmLock lock(mLock);
    // The first reader of a pipe gets all that was pushed before it came, and not just the newest group.
    if (how == SmJoin::AsFirstReader && !mSettings.bufferCurrentGOP) mGroupStart.reset();
    if (!reader.includeBufferedGOP)
        reader.mPosition = GetEnd();
    else if (how == SmJoin::BesideOthers && mGroupStart)
        reader.mPosition = *mGroupStart;
    else
        reader.mPosition = FindOldestGroup();
    reader.mPreambleEnd = GetEnd().index;
    reader.mFailures = mFailures;
}

// Skips the pictures whose key frame is gone, unless there is nothing else.
CmForkQueue::SmPosition CmForkQueue::FindOldestGroup() const {
    const auto& entries = mMedia.entries;
    const auto first = std::find_if(entries.begin(), entries.end(), [](const auto& each) { return each.startsGroup; });
    const std::uint64_t media = mMedia.dropped + (first != entries.end() ? first - entries.begin() : 0);
    return {media + mOther.dropped, media, mOther.dropped};
}

std::unique_ptr<ImData> CmForkQueue::Read(CmReader& reader, const NmThread::CmDeadline& deadline,
                                          const std::atomic<bool>& cancel) {
    std::shared_ptr<ImData> item;
    bool isPreamble = false, mayHaveDrawnMask = false;
    std::shared_ptr<const ImProperty> newMask;
    do {
        const CmLock lock(mLock);
        for (;;) {
            if (cancel) throw CmBreakError<ImBreakError::Requested>();
            ThrowIfFailed(reader);
            if (const SmEntry* const entry = Advance(reader)) {
                item = entry->item;
                isPreamble = entry->index <= reader.mPreambleEnd;
                mayHaveDrawnMask = entry->index <= mOldPicturesEnd;
                if (entry->index <= mOldMasksEnd) newMask = mMasks.mask;
                break;
            }
            if (deadline.IsOver()) return nullptr;
            mWaiting.push_back(&reader);
            reader.mWakeUp.WaitUntil(mLock, deadline);
            std::erase(mWaiting, &reader);
        }
    } while (mayHaveDrawnMask && HasDrawnMask(*item));

    std::unique_ptr<ImData> result(item->Clone());
    if (newMask)
        result = AddProperty(HideMasksOfPackets(std::move(result)), PropertyKeys::PrivacyMask, newMask->Clone());
    return isPreamble ? AddProperty(std::move(result), PropertyKeys::LivePreamble, new CmBooleanProperty(true))
                      : std::move(result);
}

void CmForkQueue::ThrowIfFailed(const CmReader& reader) {
    if (reader.mFailures == mFailures) return;
    if (reader.mFailures + 1 == mFailures && mLastFailure) std::rethrow_exception(std::exchange(mLastFailure, nullptr));
    throw CmStreamError<ImStreamError::Read>(NM_LOCATION + ": Connection cycle difference");
}

const CmForkQueue::SmEntry* CmForkQueue::Advance(CmReader& reader) {
    SmPosition& position = reader.mPosition;
    if (mGroupStart && position.index <= mGroupStart->index) {
        const bool isPreambleOutdated =
            position.index < reader.mPreambleEnd && mGroupStart->index >= reader.mPreambleEnd;
        const bool hasFallenBehind = position.media < mMedia.dropped;
        if (isPreambleOutdated || (reader.skipToMostRecentGOP && hasFallenBehind)) position = *mGroupStart;
    }
    const SmEntry* const media = mMedia.Find(position.media);
    const SmEntry* const other = mOther.Find(position.other);
    if (media == nullptr && other == nullptr) return nullptr;
    const bool takesMedia = other == nullptr || (media != nullptr && media->index < other->index);
    const SmEntry* const entry = takesMedia ? media : other;
    ++(takesMedia ? position.media : position.other);
    position.index = entry->index;
    return entry;
}

}  // namespace NmToolkit
