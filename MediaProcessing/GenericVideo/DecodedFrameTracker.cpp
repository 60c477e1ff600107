/*
 * Carries what a packet's header says around the decoder, under a small number. Add turns the
 * header into an entry and AddRepeat copies the latest entry, both by way of Issue, which picks
 * the tag. When the picture comes out, Lookup merges the entry into its attributes and Find gives
 * access to the rest. Key pictures keep the table small, since Lookup then erases old entries.
 */
#include "MediaProcessing/GenericVideo/DecodedFrameTracker.h"

namespace NmMediaProcessing {
namespace {

// The codes 0 to 3 are the four combinations of flips. The others repeat them, each with one to three quarter turns.
SmImageOrientation ToOrientation(std::uint32_t code) {
    constexpr std::uint32_t firstTurned = 4, last = 15;
    if (code > last) return {};
    // Code 9 is 5 past the first turned one: 5 / 3 gives flips 1, and 5 % 3 + 1 gives three
    // quarter turns.
    const std::uint32_t flips = code < firstTurned ? code : (code - firstTurned) / 3;
    return {code < firstTurned ? 0 : (code - firstTurned) % 3 + 1, (flips & 1) != 0, (flips & 2) != 0};
}

SmInterlacing ToInterlacing(const CmRawVideoByteDataAccess& packet) {
    using enum SmInterlacing;
    if (!packet.interlaced) return Progressive;
    switch (packet.fieldMode) {
        case SmFieldMode::InterleavedFrame:
        case SmFieldMode::InterleavedFields:
            return packet.topFieldFirst ? InterleavedTopFirst : InterleavedBottomFirst;
        case SmFieldMode::OneAboveTheOther:
            return packet.topFieldFirst ? SeparateTopFirst : SeparateBottomFirst;
        case SmFieldMode::SingleField:
            return packet.topFieldFirst ? TopField : BottomField;
        default:
            return Progressive;
    }
}

}  // namespace

std::int32_t CmDecodedFrameTracker::Add(const CmRawVideoByteDataAccess& packet, std::uint64_t packetNumber) {
    return Issue({ToOrientation(packet.orientationCode), ToInterlacing(packet), packet.firstTimeStamp, packetNumber});
}

std::int32_t CmDecodedFrameTracker::AddRepeat() {
    const auto last = mEntries.find(mLastTag);
    return last != mEntries.end() ? Issue(last->second) : mLastTag;
}

std::int32_t CmDecodedFrameTracker::Issue(SmDecodedFrameInfo info) {
    // 9999 leads to 10000 and 10000 to 1, so 0 is never issued. A reused tag overwrites its old
    // entry.
    mLastTag = mLastTag % LastTag + 1;
    mEntries[mLastTag] = info;
    return mLastTag;
}

bool CmDecodedFrameTracker::Lookup(std::int32_t tag, CmStandardImageAttributes& attributes) {
    const auto entry = mEntries.find(tag);
    if (entry == mEntries.end()) return false;
    const SmImageOrientation& orientation = entry->second.orientation;
    // The flips must come before the turn, because a flip and a quarter turn give another result
    // in the other order.
    if (orientation.verticalFlip) attributes.orientation.FlipVertically();
    if (orientation.horizontalMirror) attributes.orientation.FlipHorizontally();
    attributes.orientation.Rotate(orientation.quarterTurns);
    if (entry->second.interlacing != SmInterlacing::Progressive) attributes.interlacing = entry->second.interlacing;

    if (attributes.isKeyFrame) {
        // Tag 7000 clears 2000 to 6999, and the second range is empty. Tag 3000 clears 1 to 2999
        // and 8000 to 10000. The tag's own entry stays, so Find still works after Lookup.
        constexpr std::int32_t half = LastTag / 2;
        EraseRange(tag - half, tag - 1);
        EraseRange(tag + half, LastTag);  // The part of that range that lies before the wrap.
    }
    return true;
}

const SmDecodedFrameInfo* CmDecodedFrameTracker::Find(std::int32_t tag) const {
    const auto entry = mEntries.find(tag);
    return entry != mEntries.end() ? &entry->second : nullptr;
}

void CmDecodedFrameTracker::EraseRange(std::int32_t first, std::int32_t last) {
    // With the ends reversed, the two iterators could be out of order, which erase does not allow.
    if (first <= last) mEntries.erase(mEntries.lower_bound(first), mEntries.upper_bound(last));
}

void CmDecodedFrameTracker::Reset() {
    mEntries.clear();
    mLastTag = 0;
}

}  // namespace NmMediaProcessing
