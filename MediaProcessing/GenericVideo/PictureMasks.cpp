/*
 * Remembers the latest packets in a deque and picks from them the mask, the damage state and the
 * notes of a decoded picture. Add enters a packet and returns its number, PrepareDecoding then
 * hands the decoder the hidden cells for that newest entry, and Describe finds an entry again by
 * counting back from the newest number. Damage passes from packet to packet up to the next key
 * frame. Once anything has been hidden, mHasHidden stays set, and damaged pictures are covered
 * whole unless the decoder erased the hidden parts.
 */
#include "MediaProcessing/GenericVideo/PictureMasks.h"

#include <algorithm>
#include <utility>

#include "MediaProcessing/Masking/PrivacyMaskGridDefinition.h"
#include "MediaProcessing/Masking/PrivacyMaskLayout.h"
#include "Platform/Video/VideoEngine.h"

namespace NmMediaProcessing {

using NmTimeStamp::CmTimeStamp;

namespace {

// More than any decoder holds back for reordering and for its threads together.
constexpr std::size_t RememberedPackets = 128;
// A packet's notes are kept for as long as its picture can be held back.
constexpr std::ptrdiff_t MostHeldPictures = 17;

// A missing grid hides nothing, while removable masks count as hidden.
bool HidesNothing(const CmSharedMaskGrid& mask) { return !mask || mask->IsEmpty(/*excludeRemovable=*/false); }

// Streams without sequence numbers have 0 in every packet.
bool HasGap(std::int32_t last, std::int32_t next) { return last > 0 && next > 0 && next != last && next != last + 1; }

// Returns the hidden cells of the picture as it is coded.
std::shared_ptr<const NmPlatform::SmHiddenCells> FindHiddenCells(const CmPrivacyMaskGridDefinition& mask,
                                                                 const SmImageOrientation& orientation,
                                                                 bool fieldsAreStacked) {
    const auto [columns, rows] = mask.GetSize();
    auto hidden = std::make_shared<NmPlatform::SmHiddenCells>();
    // The cells are moved to where the coded picture has them. A grid of 4 columns and 3 rows that
    // lies on its side is stored 3 wide, so the stored cell at top 2, left 1 has the index 2 * 3 +
    // 1 = 7.
    const std::uint64_t width = orientation.IsOnItsSide() ? rows : columns;
    hidden->columns = static_cast<int>(width);
    hidden->cells.resize(columns * rows);
    for (std::uint64_t row = 0; row < rows; ++row) {
        for (std::uint64_t column = 0; column < columns; ++column) {
            const SmMaskRectangle cell = ToStored({column, row, column, row}, columns, rows, orientation);
            hidden->cells[cell.top * width + cell.left] = mask.IsCellMasked(row, column);
        }
    }
    // Each field shows the whole scene.
    if (fieldsAreStacked) hidden->cells.insert(hidden->cells.end(), hidden->cells.begin(), hidden->cells.end());
    return hidden;
}

}  // namespace

bool CmPictureMasks::IsGapBefore(const CmRawVideoByteDataAccess& packet) const {
    return HasGap(mLastSequenceNumber, packet.sequenceNumber);
}

std::uint64_t CmPictureMasks::Add(const CmRawVideoByteDataAccess& packet, CmSharedNotes notes) {
    const bool isKeyFrame = packet.IsKeyFrame(), followsDrop = notes && notes->followsLoss;
    const bool hasGap = HasGap(std::exchange(mLastSequenceNumber, packet.sequenceNumber), packet.sequenceNumber);
    // What a key frame may lack are its parameter sets, and no gap tells that.
    const bool followsLoss = followsDrop || (hasGap && !isKeyFrame);
    // A key frame ends inherited damage, but is damaged itself if its notes report a loss.
    const bool isDamaged = followsLoss || (!isKeyFrame && !mPackets.empty() && mPackets.back().isDamaged);
    CmSharedMaskGrid mask = notes ? notes->mask : nullptr;
    // Some sources make a new grid for each packet.
    if (!mPackets.empty() && IsSamePrivacyMaskGrid(mask, mPackets.back().mask)) mask = mPackets.back().mask;
    mHasHidden = mHasHidden || !HidesNothing(mask);
    mPackets.push_back({packet.firstTimeStamp, isKeyFrame, followsLoss, isDamaged, std::move(mask), std::move(notes)});
    if (mPackets.size() > RememberedPackets) mPackets.pop_front();
    return ++mLastNumber;
}

void CmPictureMasks::PrepareDecoding(const SmDecodedFrameInfo& packet, bool isFirstPicture, SmFrameInfo& input) {
    const bool fieldsAreStacked = packet.interlacing == SmInterlacing::SeparateTopFirst ||
                                  packet.interlacing == SmInterlacing::SeparateBottomFirst;
    SmMasksOfPicture masks{mPackets.back().mask, mDrawnLater, packet.orientation, fieldsAreStacked};
    // The cells are built again only if one of these has changed, and mHidden is null while the
    // joined mask hides nothing.
    if (masks != mHiddenMasks) {
        const CmSharedMaskGrid joined = JoinMasks(masks.own, masks.drawnLater);
        mHidden = HidesNothing(joined) ? nullptr : FindHiddenCells(*joined, packet.orientation, fieldsAreStacked);
        mHiddenMasks = std::move(masks);
    }
    input.followsLoss = isFirstPicture && mPackets.back().followsLoss;
    input.hidden = mHidden;
}

void CmPictureMasks::SetMaskDrawnLater(CmSharedMaskGrid mask) {
    mHasHidden = mHasHidden || !HidesNothing(mask);
    mDrawnLater = std::move(mask);
}

void CmPictureMasks::Replace(const CmSharedMaskGrid& mask) {
    mHasHidden = mHasHidden || !HidesNothing(mask);
    for (SmPacket& packet : mPackets) packet.mask = mask;
}

void CmPictureMasks::Describe(std::uint64_t number, CmDxSurface& picture) {
    // The latest packet has age 0. With mLastNumber 130 and number 125, the age is 5 and the entry
    // is the sixth from the end. A number that is too old, or greater than mLastNumber so that the
    // age wraps to a huge value, has no entry, and the picture is covered whole.
    const std::uint64_t age = mLastNumber - number;
    if (age >= mPackets.size()) return picture.SetMask(GetMaskOfWholePicture());
    const auto own = mPackets.end() - 1 - static_cast<std::ptrdiff_t>(age);
    // Decoders also mark pictures that lack a lost one, although their own data is sound.
    if (picture.GetMarkerFlag() && !own->isDamaged) {
        // Add passes damage on only to packets that come later, so those already entered must be
        // marked here.
        own->isDamaged = true;
        for (auto next = own + 1; next != mPackets.end() && !next->isKeyFrame; ++next) next->isDamaged = true;
    }
    const bool isHidden = mHasHidden && own->isDamaged && !picture.ErasesHidden();
    picture.SetMask(isHidden ? GetMaskOfWholePicture() : FindOwnMask(*own, picture.GetTimeStamp()));
    picture.SetNotes(own->notes);
    // A packet can hold several pictures, so its notes are released only when a picture of another
    // packet comes. The initial 0 matches no entry, because Add numbers from 1.
    if (const std::uint64_t last = std::exchange(mDescribed, number);
        last != number && mLastNumber - last < mPackets.size())
        (mPackets.end() - 1 - static_cast<std::ptrdiff_t>(mLastNumber - last))->notes.reset();
    // With own at index 40, entries 0 to 22 lose their notes and 23 keeps them, as 40 - 23 is 17.
    for (auto packet = mPackets.begin(); own - packet > MostHeldPictures; ++packet) packet->notes.reset();
}

CmSharedMaskGrid CmPictureMasks::FindOwnMask(const SmPacket& own, CmTimeStamp pictureTime) const {
    if (!HidesNothing(own.mask) || pictureTime == own.time) return own.mask;
    // The search starts at the newest packet, which therefore wins if a time occurs twice.
    const auto found = std::find_if(mPackets.rbegin(), mPackets.rend(),
                                    [&](const SmPacket& packet) { return packet.time == pictureTime; });
    return found != mPackets.rend() && !HidesNothing(found->mask) ? found->mask : own.mask;
}

}  // namespace NmMediaProcessing
