#include "MediaProcessing/GenericVideo/PictureMasks.h"

#include <algorithm>
#include <utility>

#include "MediaProcessing/Masking/PrivacyMaskGridDefinition.h"

namespace NmMediaProcessing {

using NmTimeStamp::CmTimeStamp;

namespace {

// More than any decoder holds back for reordering and for its threads together.
constexpr std::size_t RememberedPackets = 128;
// A codec can fill a picture from one that it still holds, although a sound key frame has come in between.
constexpr std::ptrdiff_t MostHeldPictures = 17;
constexpr std::uint32_t OtherOrientation = ~std::uint32_t{0};

bool HidesNothing(const CmSharedMaskGrid& mask) { return !mask || mask->IsEmpty(/*excludeRemovable=*/false); }

// Returns a mask that hides what both of them hide.
CmSharedMaskGrid Join(const CmSharedMaskGrid& a, const CmSharedMaskGrid& b) {
    if (HidesNothing(a)) return b;
    return HidesNothing(b) || IsSamePrivacyMaskGrid(a, b) ? a : GetMaskOfWholePicture();
}

// Streams without sequence numbers have 0 in every packet.
bool HasGap(std::int32_t last, std::int32_t next) { return last > 0 && next > 0 && next != last && next != last + 1; }

}  // namespace

std::uint64_t CmPictureMasks::Add(const CmRawVideoByteDataAccess& packet, CmSharedNotes notes) {
    SmDamage damage = SmDamage::None;
    const bool isIncomplete =
        HasGap(std::exchange(mLastSequenceNumber, packet.sequenceNumber), packet.sequenceNumber) ||
        (notes && notes->followsLoss);
    if (packet.IsKeyFrame())
        damage = notes && notes->followsLoss ? SmDamage::Corrupt : SmDamage::None;  // It lacks its parameter sets.
    else if (!mPackets.empty())
        damage = std::max(mPackets.back().damage, isIncomplete ? SmDamage::Lost : SmDamage::None);
    CmSharedMaskGrid mask = notes ? notes->mask : nullptr;
    // Some sources make a new grid for each packet.
    if (!mPackets.empty() && IsSamePrivacyMaskGrid(mask, mPackets.back().mask)) mask = mPackets.back().mask;
    mPackets.push_back({packet.firstTimeStamp, packet.IsKeyFrame(), damage, packet.orientationCode, std::move(mask),
                        std::move(notes)});
    if (mPackets.size() > RememberedPackets) {
        const SmPacket& oldest = mPackets.front();
        mOlder = oldest.IsSoundKeyFrame() ? oldest.mask : Join(mOlder, oldest.mask);
        mPackets.pop_front();
    }
    return ++mLastNumber;
}

void CmPictureMasks::Replace(const CmSharedMaskGrid& mask) {
    mOlder.reset();
    for (SmPacket& packet : mPackets) packet.mask = mask;
}

void CmPictureMasks::Describe(std::uint64_t number, CmDxSurface& picture) {
    const std::uint64_t age = mLastNumber - number;
    if (age >= mPackets.size()) return picture.SetMask(GetMaskOfWholePicture());
    const auto own = mPackets.end() - 1 - static_cast<std::ptrdiff_t>(age);
    // Over a picture of another size, the mask of an earlier one would lie elsewhere.
    if (std::exchange(mSize, picture.GetImageSize()) != picture.GetImageSize())
        for (auto packet = mPackets.begin(); packet != own; ++packet) packet->orientation = OtherOrientation;
    // Decoders also mark pictures that lack a lost one, although their own data is sound.
    if (picture.GetMarkerFlag() && own->damage == SmDamage::None) {
        own->damage = SmDamage::Corrupt;
        for (auto next = own + 1; next != mPackets.end() && !next->isKeyFrame; ++next) next->damage = SmDamage::Corrupt;
    }
    CmSharedMaskGrid mask = FindOwnMask(*own, picture.GetTimeStamp());
    if (own->damage != SmDamage::None) mask = Join(mask, FindEarlierMasks(own));
    picture.SetDamaged(own->damage == SmDamage::Corrupt);
    if (picture.IsDamaged() && !HidesNothing(mask)) mask = GetMaskOfWholePicture();
    picture.SetMask(std::move(mask));
    picture.SetNotes(own->notes);
    if (const std::uint64_t last = std::exchange(mDescribed, number);
        last != number && mLastNumber - last < mPackets.size())
        (mPackets.end() - 1 - static_cast<std::ptrdiff_t>(mLastNumber - last))->notes.reset();
    for (auto packet = mPackets.begin(); own - packet > MostHeldPictures; ++packet) packet->notes.reset();
}

CmSharedMaskGrid CmPictureMasks::FindOwnMask(const SmPacket& own, CmTimeStamp pictureTime) const {
    if (!HidesNothing(own.mask) || pictureTime == own.time) return own.mask;
    const auto found = std::find_if(mPackets.rbegin(), mPackets.rend(),
                                    [&](const SmPacket& packet) { return packet.time == pictureTime; });
    return found != mPackets.rend() && !HidesNothing(found->mask) ? found->mask : own.mask;
}

CmSharedMaskGrid CmPictureMasks::FindEarlierMasks(CmPackets::const_iterator own) const {
    auto first = own;
    do {
        if (first == mPackets.begin()) break;
        --first;
    } while (!first->IsSoundKeyFrame());
    CmSharedMaskGrid masks = first == mPackets.begin() ? mOlder : nullptr;
    for (first -= std::min(first - mPackets.begin(), MostHeldPictures); first != own; ++first) {
        const bool isTurned = first->orientation != own->orientation && !HidesNothing(first->mask);
        masks = Join(masks, isTurned ? GetMaskOfWholePicture() : first->mask);
    }
    return masks;
}

}  // namespace NmMediaProcessing
