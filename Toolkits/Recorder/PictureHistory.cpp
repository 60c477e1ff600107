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

std::size_t Hash(const SmStreamPacketHeader& picture) {
    const std::string_view bytes(reinterpret_cast<const char*>(picture.packet), picture.packetLength);
    const std::hash<std::string_view> hash;
    return hash(bytes.substr(0, SmPacketLength::VideoHeader)) * 31 +
           hash(bytes.substr(bytes.size() - std::min(bytes.size(), HashedBytes)));
}

}  // namespace

SmPictureMatch CmPictureHistory::Find(const SmStreamPacketHeader& picture) {
    if (!mNext && (!picture.keyFrame || picture.timeStamp > mLatestTime)) return SmPictureMatch::New;
    const auto known = FindFrom(picture.keyFrame ? 0 : *mNext, Hash(picture));
    if (known) {
        mNext = *known + 1;
        return SmPictureMatch::Known;
    }
    const bool wasAllRepeated = mNext == mPictures.size();
    if (!picture.keyFrame && !wasAllRepeated) return SmPictureMatch::Skipped;
    mNext.reset();
    return wasAllRepeated ? SmPictureMatch::Resumed : SmPictureMatch::New;
}

std::optional<std::size_t> CmPictureHistory::FindFrom(std::size_t first, std::size_t hash) const {
    const auto found = std::find_if(mPictures.begin() + static_cast<std::ptrdiff_t>(first), mPictures.end(),
                                    [&](const SmPicture& each) { return each.hash == hash && !*each.isLost; });
    if (found == mPictures.end()) return std::nullopt;
    return found - mPictures.begin();
}

void CmPictureHistory::Add(const SmStreamPacketHeader& picture, CmIsLost isLost) {
    while (mPictures.size() >= (picture.keyFrame ? PicturesOfEarlierGroups : MaximumPictures)) mPictures.pop_front();
    mPictures.push_back({Hash(picture), std::move(isLost)});
    mLatestTime = std::max(mLatestTime, picture.timeStamp);
}

}  // namespace NmToolkit
