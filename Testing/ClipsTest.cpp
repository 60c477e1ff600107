/*
 * Checks the generated test clips that other tests can build on: packet counts, times, key frames
 * and payload sizes, with FFmpeg decoding part of each video clip.
 */
#include "Testing/Clips.h"

#include <gtest/gtest.h>

#include <algorithm>

using namespace NmMediaProcessing;
using namespace NmTesting;

TEST(Clips, EachGroupOfAVideoClipDecodesOnItsOwn) {
    for (const std::uint32_t codec : {SmVideoCodec::H264, SmVideoCodec::H265, SmVideoCodec::MPEG4, SmVideoCodec::MPEG2,
                                      SmVideoCodec::H263, SmVideoCodec::JPEG}) {
        SCOPED_TRACE(codec);
        const CmClip clip = MakeVideoClip({.codec = codec, .pictures = 10});
        // A wrong count ends the whole test here, before the loop below indexes past the end.
        ASSERT_EQ(clip.size(), 10u);
        for (int i = 0; i < 10; ++i) {
            EXPECT_EQ(clip[i].time, ClipBeginTime + i * 40);
            EXPECT_EQ(clip[i].keyFrame, i % 5 == 0 || codec == SmVideoCodec::JPEG);
        }
        // Packet 5 is the second key frame, so the decoder never sees the first group.
        const auto pictures = DecodeWithFfmpeg({clip.begin() + 5, clip.end()});
        ASSERT_EQ(pictures.size(), 5u);
        // 4:2:0 pictures take 25344 luma and 12672 chroma bytes, 38016 together.
        EXPECT_EQ(pictures[0].size(), 176u * 144 * 3 / 2);
    }
}

TEST(Clips, BPicturesComeInDecodingOrder) {
    const CmClip clip = MakeVideoClip({.pictures = 5, .bPictures = 2});
    // A B picture follows the later picture it refers to, so times step back.
    EXPECT_FALSE(
        std::is_sorted(clip.begin(), clip.end(), [](const auto& a, const auto& b) { return a.time < b.time; }));
}

TEST(Clips, AudioIsCutIntoEqualPackets) {
    const CmClip g711 = MakeAudioClip(), pcm = MakeAudioClip({.codec = SmAudioCodec::PCM, .channels = 2});
    ASSERT_EQ(g711.size(), 25u);
    // The last of 25 packets starts at 24 * 40.
    EXPECT_EQ(g711.back().time, ClipBeginTime + 960);
    EXPECT_EQ(g711.back().GetPayload().size(), 320u);
    EXPECT_EQ(pcm.at(24).GetPayload().size(), 1280u);
    const CmClip aac = MakeAudioClip({.codec = SmAudioCodec::MPEG4AAC});
    EXPECT_GE(aac.size(), 8u);
    for (const SmClipPacket& packet : aac) EXPECT_EQ(packet.GetPayload()[0], 0xFF) << "the ADTS sync word";
}
