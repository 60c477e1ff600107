#include "Toolkits/Recorder/ItemTimes.h"

#include <algorithm>
#include <utility>

#include "MediaProcessing/GenericByteData/GenericByteDataSinglePacket.h"
#include "MediaProcessing/GenericByteData/PacketFields.h"
#include "MediaProcessing/GenericByteData/RisingTime.h"
#include "Toolkits/Framework/Data/ToolkitMediaDataFactory.h"

namespace NmToolkit {
namespace {

using namespace NmMediaProcessing;
using NmTimeStamp::CmTimeStamp;

// A clock that is set back by a second leaves the next item almost as much earlier than the one before it.
constexpr auto LargestCorrection = NmTimeStamp::CmTimeSpan::FromMilliseconds(900);
// Only a slow camera has the second interval between two pictures, and the first one must be confirmed.
constexpr auto SmallestJump = NmTimeStamp::CmTimeSpan::FromSeconds(60),
               SlowInterval = NmTimeStamp::CmTimeSpan::FromSeconds(10);
// Longer ones could move a group far beyond the next one: the B pictures of a slow camera look like a clock that was
// set back, and a clock can be set forward again.
constexpr auto LongestKeptInterval = NmTimeStamp::CmTimeSpan::FromMilliseconds(400);

// Changes the times in a copy of the packet, because other consumers may be reading the original.
template <class Packet, class SetTimes>
std::unique_ptr<ImData> CopyWith(std::unique_ptr<ImData> item, const SmStreamPacketHeader& header,
                                 const SetTimes& setTimes) {
    auto bytes = std::make_unique_for_overwrite<std::uint8_t[]>(header.packetLength);
    std::copy_n(header.packet, header.packetLength, bytes.get());
    Packet packet(bytes.get(), header.packetLength, SmAttach::OneThread);
    setTimes(packet);
    return CmMediaDataFactory().CreateSingleMediaData(
        std::move(bytes), header.packetLength, {},
        std::make_unique<CmPropertySetOverData>(std::shared_ptr<const ImData>(std::move(item))));
}

}  // namespace

std::unique_ptr<ImData> CmItemTimes::Apply(std::unique_ptr<ImData> item, const SmStreamPacketHeader& header) {
    const CmTimeStamp time = FindTime(header.timeStamp, !header.IsVideo() || header.keyFrame);
    if (!header.IsVideo()) {
        if (time == header.timeStamp) return item;
        return CopyWith<CmGenericAudioStreamDataPacket>(std::move(item), header,
                                                        [&](auto& packet) { packet.SetTimeStamp(time); });
    }
    if (header.keyFrame) mLastKeyFrame = time;
    const CmTimeStamp keyFrame = ToTimeStamp(ReadNumber<std::uint64_t>(header.packet + SmPacketOffset::StreamTime));
    if (time == header.timeStamp && keyFrame == mLastKeyFrame) return item;
    return CopyWith<CmGenericVideoStreamDataPacket>(std::move(item), header, [&](auto& packet) {
        packet.SetBeginTimeStamp(mLastKeyFrame);
        packet.SetEndTimeStamp(time);
    });
}

CmTimeStamp CmItemTimes::FindTime(const CmTimeStamp& time, bool startsGroup) {
    const bool wasSlow = std::exchange(mIsSlow, !mLast || time > *mLast + SlowInterval);
    if (mLast && !startsGroup && !wasSlow && time > *mLast + SmallestJump)
        return *(mLast = GetRisingTime(*mLast, *mLast));
    const bool isBehind = mLast && *mLast > time + LargestCorrection;
    const CmTimeStamp previous = mLatestStamp;
    mLatestStamp = startsGroup || previous > time + LargestCorrection ? time : std::max(time, previous);
    if (!mLast || (startsGroup && isBehind)) return *(mLast = time);
    if (isBehind && time > previous) return *(mLast = *mLast + std::min(time - previous, LongestKeptInterval));
    return *(mLast = GetRisingTime(time, *mLast));
}

}  // namespace NmToolkit
