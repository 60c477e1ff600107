// The times of the pictures in a clip with the default rate. Link toolkit::TestClips.
#pragma once

#include <algorithm>
#include <cstdint>

#include "Testing/Clips.h"

namespace NmTesting {

inline constexpr std::int64_t PictureInterval = 40;  // milliseconds

constexpr std::int64_t TimeOf(std::int64_t picture) { return ClipBeginTime + PictureInterval * picture; }

// Gives the packets rising times, as a recording has them.
inline CmClip StampInCodingOrder(const CmClip& clip, std::uint32_t codec = NmMediaProcessing::SmVideoCodec::H264,
                                 std::int64_t time = ClipBeginTime, std::int64_t interval = PictureInterval) {
    CmClip stamped;
    std::int64_t keyFrameTime = 0;
    for (const SmClipPacket& packet : clip) {
        if (packet.keyFrame) keyFrameTime = time;
        stamped.push_back(MakeVideoPacket(codec, packet.GetPayload(), time, keyFrameTime));
        time += interval;
    }
    return stamped;
}

// Gives the packets of a camera that stamps each picture with the time at which it is shown the times with which they
// are stored (see MediaProcessing/GenericByteData/RisingTime.h).
inline CmClip StampAsRecorded(const CmClip& clip, std::uint32_t codec) {
    CmClip stored;
    for (const SmClipPacket& packet : clip) {
        const std::int64_t time = packet.keyFrame ? packet.time : std::max(packet.time, stored.back().time + 1);
        const std::int64_t keyTime = packet.keyFrame ? time : stored.back().time - 1;
        stored.push_back(MakeVideoPacket(codec, packet.GetPayload(), time, keyTime));
    }
    return stored;
}

}  // namespace NmTesting
