// Video packets with chosen header fields, and a small MxPEG stream, for tests of analyzers and collectors.
#pragma once

#include <algorithm>

#include "MediaProcessing/GenericByteData/PacketsForTests.h"
#include "Testing/Clips.h"

namespace NmMediaProcessing {

// A packet is a key frame if its time is that of its key frame.
inline Bytes Picture(std::uint64_t keyTime, std::uint64_t time, std::uint64_t number, std::uint64_t flags = 0,
                     const Bytes& payload = {7}, std::uint64_t codec = SmVideoCodec::H264) {
    flags |= time == keyTime ? SmPacketFlags::VideoKeyFrame : 0;
    return Join({{2, SmPacketType::VideoStream},
                 {4, 32 + payload.size()},
                 {2, codec},
                 {2, number},
                 {2, flags},
                 {8, keyTime},
                 {8, time},
                 {4, 0}},
                payload);
}

inline std::vector<Bytes> PayloadsOf(const NmTesting::CmClip& clip) {
    std::vector<Bytes> payloads;
    for (const auto& packet : clip) payloads.emplace_back(packet.GetPayload().begin(), packet.GetPayload().end());
    return payloads;
}

inline Bytes Concatenate(const std::vector<Bytes>& pieces) {
    Bytes all;
    for (const Bytes& piece : pieces) all.insert(all.end(), piece.begin(), piece.end());
    return all;
}

// One group of 32 x 16 pictures. The key frame is a JPEG image with a tile mask; each of the two frames after it is
// the scan of a 16 x 16 image, and replaces one tile.
inline std::vector<Bytes> MakeMxPEGFrames() {
    const auto jpeg = [](int width) {
        return PayloadsOf(NmTesting::MakeVideoClip({.codec = SmVideoCodec::JPEG,
                                                    .width = width,
                                                    .height = 16,
                                                    .pictures = 1,
                                                    .source = "color=c=red",
                                                    .arguments = {"-huffman", "default"}}))
            .front();
    };
    const auto start = [](std::uint8_t tiles) {
        return Bytes{0xFF, 0xD8, 0xFF, 0xFE, 0, 15, 'M', 'X', 'M', 0, 2, 0, 1, 0, 0, 0, 0, 0, tiles};
    };
    const Bytes whole = jpeg(32), tile = jpeg(16), scanMarker{0xFF, 0xDA};
    const Bytes scan(std::search(tile.begin(), tile.end(), scanMarker.begin(), scanMarker.end()), tile.end());
    return {start(0xFF) + Bytes(whole.begin() + 2, whole.end()), start(0x80) + scan, start(0x40) + scan};
}

}  // namespace NmMediaProcessing
