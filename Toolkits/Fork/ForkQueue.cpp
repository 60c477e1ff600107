/*
 * Stores each pushed item once and gives readers clones of it, at their own pace. Push appends an
 * item to the lane for media or for other items, trims both lanes and wakes the waiting readers.
 * Join sets a reader's starting position, and Read moves it on with Advance. Positions count items
 * since the queue was created, so trimming and clearing do not shift them.
 */
#include "Toolkits/Fork/ForkQueue.h"

#include <Ostrakit/PropertyKeys.h>

#include <algorithm>
#include <functional>
#include <string>
#include <string_view>
#include <utility>

#include "MediaProcessing/GenericByteData/GenericByteDataHelpers.h"
#include "MediaProcessing/GenericByteData/GenericByteDataSinglePacket.h"
#include "MediaProcessing/StreamAnalyzer/ParameterSets.h"
#include "Primitives/Thread/DebugLine.h"
#include "Toolkits/Framework/Data/Packets.h"
#include "Toolkits/Framework/Data/SharedData.h"
#include "Toolkits/Framework/Errors/ToolkitErrors.h"
#include "Toolkits/Framework/Properties/ItemNotes.h"
#include "Toolkits/Framework/Properties/Properties.h"

namespace NmToolkit {
namespace {

using namespace NmMediaProcessing;
using CmLock = NmThread::CmScopedPlainLock;

constexpr std::uint64_t MaximumGroupLength = 1000;
// Events and status items may make the queue this much longer than its limit.
constexpr std::uint64_t RoomForOtherItems = 10;
// Decoded pictures may take this many times as much memory as coded ones, so that as many seconds fit as are
// configured.
constexpr std::uint64_t RoomForDecodedPictures = 4;

// Gathered before the lock is taken. Items that are not media keep the defaults, so they weigh
// nothing and start no group.
struct SmMediaFacts {
    std::uint64_t size = 0;
    bool startsGroup = false;       // All media does, except a video packet without the key flag.
    bool isVideo = false;           // A packet, or a vector that begins with one.
    std::size_t parameterSets = 0;  // A hash, or 0 if there are none.
};

std::size_t HashParameterSets(const SmStreamPacketHeader& header) {
    const std::uint32_t codec = CmGenericVideoStreamDataPacket(header.packet, header.packetLength).GetCodec();
    const SmParameterSets sets = ReadParameterSets(codec, {header.payload, header.payloadLength});
    if (!sets.areComplete || sets.content.empty()) return 0;
    return std::hash<std::string_view>()({reinterpret_cast<const char*>(sets.content.data()), sets.content.size()});
}

// Each plane has its own stride and height, so row padding and smaller colour planes are counted.
// NV12 at 1920x1080 without padding gives 1920 * 1080 + 1920 * 540 = 3110400 bytes, which Examine
// reduces to 777600.
std::uint64_t GetPixelSize(const ImImage& picture) {
    const std::uint32_t format = picture.GetColorFormat();
    const bool isPlanar = format == ColorFormat::YCbCr420_Planar || format == ColorFormat::YCbCr422_Planar ||
                          format == ColorFormat::YCbCr444_Planar;
    const std::uint64_t planes = isPlanar ? 3 : format == ColorFormat::NV12 ? 2 : 1;
    std::uint64_t size = 0;
    for (std::uint64_t plane = 0; plane < planes; ++plane)
        size += picture.GetPlaneRowStride(plane) * picture.GetPlaneHeight(plane);
    return size;
}

SmMediaFacts Examine(const ImMediaData& media) {
    // Asking a vector for its bytes could copy all its payloads.
    if (const auto* vector = dynamic_cast<const ImMediaDataVector*>(&media)) {
        SmMediaFacts facts{.startsGroup = true};
        bool isFirst = true;
        for (const ImMediaData* element : vector->GetMediaDataVector()) {
            if (std::exchange(isFirst, false))
                facts = Examine(*element);
            else
                facts.size += element->GetDataSize();
        }
        return facts;
    }
    const std::uint64_t size = media.GetDataSize();
    if (const auto* const picture = size == 0 ? dynamic_cast<const ImImage*>(&media) : nullptr)
        return {GetPixelSize(*picture) / RoomForDecodedPictures, /*startsGroup=*/true};
    const SmStreamPacketHeader header(media.GetDataPointer(), size);
    return {size, !header.IsVideo() || header.keyFrame, header.IsVideo(),
            header.keyFrame ? HashParameterSets(header) : 0};
}

}  // namespace

const CmForkQueue::SmEntry* CmForkQueue::SmLane::Find(std::uint64_t& next) const {
    // A reader whose next item was dropped goes on with the oldest one left. With 5 dropped and
    // three entries, 2 becomes 5 and yields entries[0], while 8 is the end and yields null.
    next = std::max(next, dropped);
    return next < GetEnd() ? &entries[next - dropped] : nullptr;
}

CmForkQueue::CmEntries CmForkQueue::SmLane::TakeAll() {
    // Keeps GetEnd unchanged: 5 dropped and 3 held become 8 dropped and none held.
    dropped += entries.size();
    return std::move(entries);
}

void CmForkQueue::Push(std::unique_ptr<ImData> item) {
    const auto* const media = dynamic_cast<const ImMediaData*>(item.get());
    // A status throws if it is asked for its size.
    const SmMediaFacts facts = media != nullptr ? Examine(*media) : SmMediaFacts();
    // This empties item, so from here on media only tells which lane to use.
    std::shared_ptr<ImData> shared = ShareData(std::move(item));

    // Locals are destroyed in reverse order, so the lock is released before the trimmed items are
    // deleted.
    CmTrimmed trimmed;
    CmWakeUps wakeUps;
    const CmLock lock(mLock);
    const SmPosition before = GetEnd();
    // Comes before the entry is built, so that a key frame with new sets carries their hash. Later
    // items inherit it.
    if (facts.parameterSets != 0) mParameterSets = facts.parameterSets;
    (media != nullptr ? mMedia : mOther)
        .entries.push_back({before.index + 1, facts.size, facts.startsGroup, facts.isVideo, facts.parameterSets != 0,
                            mParameterSets, std::move(shared), mMasks});
    mSize += facts.size;
    if (facts.startsGroup) mGroupStart = before;
    // While a group grows, the limit is 1000 instead of, by default, 3. The next key frame brings
    // back the 3, which trims the old group. An event starts no group, so it leaves the long limit
    // in force.
    const bool keepsGroup = mSettings.bufferCurrentGOP && !facts.startsGroup && mGroupStart;
    Trim(std::max(mSettings.maximumLength, keepsGroup ? MaximumGroupLength : 0), trimmed);
    WakeAll(wakeUps);
}

void CmForkQueue::ReplaceMasks(const SmHeldMasks& masks) {
    const CmLock lock(mLock);
    mMasks = masks;
}

SmHeldMasks CmForkQueue::GetMasks() {
    const CmLock lock(mLock);
    return mMasks;
}

void CmForkQueue::Trim(std::uint64_t limit, CmTrimmed& trimmed) {
    while (mMedia.entries.size() > limit) DropOldest(mMedia, trimmed);
    // Other items may fill what media leaves free, plus ten: with a limit of 3 and one media item,
    // 12 of them fit. The first condition below keeps the unsigned subtraction from wrapping.
    const std::uint64_t unused = limit - mMedia.entries.size();
    while (mOther.entries.size() > unused && mOther.entries.size() - unused > RoomForOtherItems)
        DropOldest(mOther, trimmed);
    while (mSize > mSettings.maximumSize && mMedia.entries.size() + mOther.entries.size() > 1) {
        const bool isMediaOldest =
            mOther.entries.empty() ||
            (!mMedia.entries.empty() && mMedia.entries.front().index < mOther.entries.front().index);
        DropOldest(isMediaOldest ? mMedia : mOther, trimmed);
    }
}

void CmForkQueue::DropOldest(SmLane& lane, CmTrimmed& trimmed) {
    SmEntry& oldest = lane.entries.front();
    trimmed.push_back(std::move(oldest.item));
    mSize -= oldest.size;
    lane.entries.pop_front();
    ++lane.dropped;
}

CmForkQueue::SmCleared CmForkQueue::Clear() {
    const CmLock lock(mLock);
    return DropAll();
}

CmForkQueue::SmCleared CmForkQueue::Fail(std::exception_ptr error) {
    CmWakeUps wakeUps;
    const CmLock lock(mLock);
    ++mFailures;
    std::swap(mLastFailure, error);
    WakeAll(wakeUps);
    return DropAll();
}

CmForkQueue::SmCleared CmForkQueue::DropAll() {
    // Otherwise Push would keep the long limit for a group that is gone.
    mGroupStart.reset();
    mSize = 0;
    return {mMedia.TakeAll(), mOther.TakeAll()};
}

void CmForkQueue::WakeAll(CmWakeUps& wakeUps) {
    for (CmReader* const reader : mWaiting) wakeUps.Signal(reader->mWakeUp);
    mWaiting.clear();
}

void CmForkQueue::Wake(CmReader& reader) {
    // Read holds the lock from its look at the cancel flag until it waits, so the signal cannot
    // fall in between. The flag must be set before this call.
    const CmLock lock(mLock);
    reader.mWakeUp.Signal();
}

// Without includeBufferedGOP a reader starts with the next item to arrive. With it, one that joins
// beside others starts at the newest group, and a first reader at the oldest item left, as does
// anyone if no group has started.
void CmForkQueue::Join(CmReader& reader, SmJoin how) {
    const CmLock lock(mLock);
    const std::uint64_t other = reader.mPosition.other;
    reader.mAwaitsGroup = reader.includeBufferedGOP;
    if (!reader.includeBufferedGOP)
        reader.mPosition = GetEnd();
    else if (how == SmJoin::BesideOthers && mGroupStart)
        reader.mPosition = *mGroupStart;
    else
        reader.mPosition = {mMedia.dropped + mOther.dropped, mMedia.dropped, mOther.dropped};
    // A decoder needs the pictures of the group again, but an event would look like another one.
    reader.mPosition.other = std::max(reader.mPosition.other, other);
    reader.mPreambleEnd = GetEnd().index;
    reader.mHasMissedMedia = false;
    reader.mParameterSets = 0;
    reader.mFailures = mFailures;
}

std::unique_ptr<ImData> CmForkQueue::Read(CmReader& reader, const NmThread::CmDeadline& deadline,
                                          const std::atomic<bool>& cancel) {
    std::unique_ptr<ImData> result;
    bool isPreamble = false, followsLoss = false;
    std::uint64_t losses = 0;
    do {
        SmEntry entry;
        SmHeldMasks masks;
        {
            const CmLock lock(mLock);
            for (;;) {
                if (cancel) throw CmBreakError<ImBreakError::Requested>();
                ThrowIfFailed(reader);
                // Comes before Advance, which moves the position past the dropped items and so
                // hides the loss.
                if (mSettings.reportsLosses) losses += CountNewLosses(reader);
                if (const SmEntry* const next = Advance(reader)) {
                    // Copied, because another thread may trim the entry once the lock is released.
                    entry = *next;
                    break;
                }
                if (deadline.IsOver()) return nullptr;
                mWaiting.push_back(&reader);
                reader.mWakeUp.WaitUntil(mLock, deadline);
                // After a timeout or a Wake the reader is still listed, and its pointer must not
                // stay behind when Read returns.
                std::erase(mWaiting, &reader);
            }
            isPreamble = entry.index <= reader.mPreambleEnd;
            if (entry.hasParameterSets) reader.mParameterSets = entry.parameterSets;
            // For example, the reader has the sets with hash A and missed the key frame that
            // brought B. The next key frame comes without sets, but Push gave it B, so the two
            // differ. This repeats until the reader gets a key frame with sets.
            const bool lacksSets = reader.mParameterSets != 0 && reader.mParameterSets != entry.parameterSets;
            const bool hasMissedMedia = entry.isVideo && std::exchange(reader.mHasMissedMedia, false);
            followsLoss = entry.startsGroup ? entry.isVideo && lacksSets : hasMissedMedia;
            masks = mMasks;
        }
        // The result is null if the old mask is drawn into the picture. The loop then takes the
        // next item under the same deadline.
        result = UpdateMask(std::unique_ptr<ImData>(entry.item->Clone()), entry.masks, masks);
    } while (!result);
    if (losses != 0)
        NmThread::WriteDebugLine("Media fork: the reader of a pipe has fallen behind, and misses " +
                                 std::to_string(losses) + " or more items. See <max_queue_length>");
    if (followsLoss) result = AddProperty(std::move(result), FollowsLoss, new CmBooleanProperty(true));
    return isPreamble ? AddProperty(std::move(result), PropertyKeys::LivePreamble, new CmBooleanProperty(true))
                      : std::move(result);
}

void CmForkQueue::ThrowIfFailed(const CmReader& reader) {
    if (reader.mFailures == mFailures) return;
    // The stored error belongs to the newest failure. A reader that joined at count 2 may take it
    // at 3, but at 4 its own stream had ended earlier. The reader's count stays as it is, so
    // further reads throw too until it joins again.
    if (reader.mFailures + 1 == mFailures && mLastFailure) std::rethrow_exception(std::exchange(mLastFailure, nullptr));
    throw CmStreamError<ImStreamError::Read>(NM_LOCATION + ": Connection cycle difference");
}

// Counts once per spell: at position 4 with 9 dropped it returns 5, and then 0 until the reader
// has caught up with the newest media and falls behind again.
std::uint64_t CmForkQueue::CountNewLosses(CmReader& reader) {
    const SmPosition& position = reader.mPosition;
    if (position.media >= mMedia.dropped) {
        if (position.media == mMedia.GetEnd()) reader.mIsBehind = false;
        return 0;
    }
    return std::exchange(reader.mIsBehind, true) ? 0 : mMedia.dropped - position.media;
}

const CmForkQueue::SmEntry* CmForkQueue::Advance(CmReader& reader) {
    SmPosition& position = reader.mPosition;
    if (position.media < mMedia.dropped) reader.mHasMissedMedia = true;
    const bool skips = reader.skipToMostRecentGOP && position.media < mMedia.dropped;
    // If the newest group began before the reader's position, there is nothing to jump to. The
    // loop below then passes over media up to the next group start.
    if (skips) reader.mAwaitsGroup = true;
    if (mGroupStart && position.index <= mGroupStart->index) {
        // A reader still in its preamble gives up the rest once a newer group has begun. If it
        // joined at 12, has reached 8, and item 15 is a key frame, it jumps to 14 and reads 15
        // next.
        const bool isPreambleOutdated =
            position.index < reader.mPreambleEnd && mGroupStart->index >= reader.mPreambleEnd;
        if (isPreambleOutdated || skips) {
            position = *mGroupStart;
            reader.mHasMissedMedia = true;
        }
    }
    for (;;) {
        const SmEntry* const media = mMedia.Find(position.media);
        const SmEntry* const other = mOther.Find(position.other);
        if (media == nullptr && other == nullptr) return nullptr;
        const bool takesMedia = other == nullptr || (media != nullptr && media->index < other->index);
        const SmEntry* const entry = takesMedia ? media : other;
        ++(takesMedia ? position.media : position.other);
        position.index = entry->index;
        // The position has already moved, so passed media is not met again. Other items still come
        // through while the reader waits for a group.
        if (takesMedia && reader.mAwaitsGroup && !entry->startsGroup) continue;
        if (takesMedia) reader.mAwaitsGroup = false;
        return entry;
    }
}

}  // namespace NmToolkit
