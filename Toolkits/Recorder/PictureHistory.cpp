/*
 * Tells repeated pictures of a source from new ones by following a repetition through a list of
 * hashes. A key frame that is not later than the latest known time can start one. From then on,
 * mNext marks where Find goes on searching, until an unknown key frame or a picture after the end
 * of the list ends the repetition. Add appends to the list and trims its front, where DropFirst
 * condenses old pictures into groups with a hash and a count.
 */
#include "Toolkits/Recorder/PictureHistory.h"

#include <algorithm>
#include <functional>
#include <string_view>
#include <utility>

#include "MediaProcessing/GenericByteData/PacketFormat.h"

namespace NmToolkit {
namespace {

using NmMediaProcessing::SmPacketLength;
using NmMediaProcessing::SmStreamPacketHeader;

constexpr std::size_t HashedBytes = 256;
// Whole groups are kept as long as the pictures after them are no more than this.
constexpr std::size_t PicturesOfEarlierGroups = 1000;
constexpr std::size_t MaximumPictures = 100'000;
// An hour, if the camera sends a key frame each second.
constexpr std::size_t EarlierGroups = 3600;

constexpr std::size_t KeyFrameBit = 1;

// The lowest bit is replaced by the key frame flag, so that DropFirst can find the beginning of a
// group without the packet. The minimum keeps the subtraction from wrapping for packets shorter
// than 256 bytes.
std::size_t Hash(const SmStreamPacketHeader& picture) {
    const std::string_view bytes(reinterpret_cast<const char*>(picture.packet), picture.packetLength);
    const std::hash<std::string_view> hash;
    const std::size_t result = hash(bytes.substr(0, SmPacketLength::VideoHeader)) * 31 +
                               hash(bytes.substr(bytes.size() - std::min(bytes.size(), HashedBytes)));
    return picture.keyFrame ? result | KeyFrameBit : result & ~KeyFrameBit;
}

}  // namespace

SmPictureMatch CmPictureHistory::Find(const SmStreamPacketHeader& picture) {
    if (!mNext && (!picture.keyFrame || picture.timeStamp > mLatestTime)) return SmPictureMatch::New;
    if (IsInEarlierGroup(picture)) {
        // When the counted group runs out, the search goes on at the front of mPictures.
        mNext = 0;
        return SmPictureMatch::Known;
    }
    // Without a repetition, only a key frame gets this far, so mNext has a value whenever it is
    // read here.
    const auto known = FindFrom(picture.keyFrame ? 0 : *mNext, Hash(picture));
    if (known) {
        mNext = *known + 1;
        return SmPictureMatch::Known;
    }
    // With five known pictures, a match at position 4 sets mNext to 5, and an unknown picture
    // after it resumes the recording. An empty mNext equals no size.
    const bool wasAllRepeated = mNext == mPictures.size();
    if (!picture.keyFrame && !wasAllRepeated) return SmPictureMatch::Skipped;
    mNext.reset();
    return wasAllRepeated ? SmPictureMatch::Resumed : SmPictureMatch::New;
}

bool CmPictureHistory::IsInEarlierGroup(const SmStreamPacketHeader& picture) {
    if (picture.keyFrame) {
        const std::size_t hash = Hash(picture);
        const auto group = std::find_if(mEarlierGroups.begin(), mEarlierGroups.end(),
                                        [&](const SmGroup& each) { return each.keyFrameHash == hash; });
        // The count includes the key frame: a group of 10 leaves 9 for the pictures after it.
        mLeftInGroup = group != mEarlierGroups.end() ? group->pictures : 0;
    }
    if (mLeftInGroup == 0) return false;
    --mLeftInGroup;
    return true;
}

// Keeps what is needed to recognize the group.
void CmPictureHistory::DropFirst() {
    const SmPicture picture = std::move(mPictures.front());
    mPictures.pop_front();
    if (*picture.isLost) return;
    if ((picture.hash & KeyFrameBit) != 0) {
        if (mEarlierGroups.size() == EarlierGroups) mEarlierGroups.pop_front();
        mEarlierGroups.push_back({picture.hash, 0});
    }
    if (!mEarlierGroups.empty()) ++mEarlierGroups.back().pictures;
}

std::optional<std::size_t> CmPictureHistory::FindFrom(std::size_t first, std::size_t hash) const {
    const auto found = std::find_if(mPictures.begin() + static_cast<std::ptrdiff_t>(first), mPictures.end(),
                                    [&](const SmPicture& each) { return each.hash == hash && !*each.isLost; });
    if (found == mPictures.end()) return std::nullopt;
    return found - mPictures.begin();
}

void CmPictureHistory::Add(const SmStreamPacketHeader& picture, CmIsLost isLost) {
    while (mPictures.size() >= (picture.keyFrame ? PicturesOfEarlierGroups : MaximumPictures)) DropFirst();
    mPictures.push_back({Hash(picture), std::move(isLost)});
    mLatestTime = std::max(mLatestTime, picture.timeStamp);
}

}  // namespace NmToolkit
