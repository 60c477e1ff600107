// What the tests of this module share: decoding a clip into a list of pictures, and rearranging clips.
#pragma once

#include <gmock/gmock.h>

#include <algorithm>
#include <string>
#include <vector>

#include "MediaProcessing/DxSurface/DxSurface.h"
#include "MediaProcessing/GenericByteData/PacketsForTests.h"
#include "MediaProcessing/GenericVideo/SequentialVideoDecoder.h"
#include "Testing/ClipTimes.h"
#include "Testing/Clips.h"

namespace NmMediaProcessing {

using NmTesting::CmClip;
using NmTesting::MakeVideoClip;
using NmTesting::StampInCodingOrder;

// The planes one after another, without padding.
inline Bytes GetPixels(const CmImage& image) {
    Bytes pixels;
    for (std::uint64_t i = 0; i < image.Allocator().GetPlaneCount(); ++i) {
        const auto& plane = image.Allocator().GetPlane(i);
        // Copies only the bytes of the row itself, so images whose rows are spaced differently in
        // memory still compare equal.
        for (std::uint64_t y = 0; y < plane.height; ++y)
            pixels.insert(pixels.end(), plane.GetPixelAddress(0, y),
                          plane.GetPixelAddress(0, y) + plane.GetRowLength());
    }
    return pixels;
}

inline int GetLargestDifference(const Bytes& a, const Bytes& b) {
    // 256 is more than two bytes can differ, so lists of unequal size fail whatever limit a test
    // sets for bytes.
    int largest = a.size() == b.size() ? 0 : 256;
    for (std::size_t i = 0; i < a.size() && i < b.size(); ++i) largest = std::max(largest, std::abs(a[i] - b[i]));
    return largest;
}

inline double GetMeanDifference(const Bytes& a, const Bytes& b) {
    if (a.size() != b.size()) return 256;
    double sum = 0;
    // For 10, 20 against 13, 19 the sum is 3 + 1 and the mean 2.
    for (std::size_t i = 0; i < a.size(); ++i) sum += std::abs(a[i] - b[i]);
    return sum / static_cast<double>(a.size());
}

// Gives the offset of the first match. Without a match it is bytes.size(), not a negative number.
inline std::ptrdiff_t Find(const Bytes& bytes, const Bytes& pattern) {
    return std::search(bytes.begin(), bytes.end(), pattern.begin(), pattern.end()) - bytes.begin();
}

inline std::int64_t GetTime(const CmImage& image) { return image.GetAttributes().timeStamp.GetAsMilliseconds(); }

inline CmGenericByteData Attach(const Bytes& packet) { return {packet.data(), packet.size()}; }

// Keeps every image, so that a decoder which wrote into a delivered one would be noticed.
class CmRecorder : public ImImageConsumer {
public:
    // The decoder gets the address of this recorder and reports to it through OnImage and
    // OnDecodingFailed, so the recorder must stay in place while it decodes.
    explicit CmRecorder(const SmVideoDecoderConfiguration& configuration = {}) : decoder(configuration, this) {}

    // Each packet is freed after its call, so that a pointer kept into it shows under the sanitizer.
    void Feed(const CmClip& clip) {
        for (const NmTesting::SmClipPacket& packet : clip) decoder.Decode(Attach(Bytes(packet.bytes)));
    }
    // Flushes after the last packet, since the decoder may still hold pictures back. Use Feed
    // alone where a test has more to do before the flush.
    CmRecorder& DecodeAll(const CmClip& clip) {
        Feed(clip);
        decoder.Flush();
        return *this;
    }
    void OnImage(const CmImage& image) override {
        images.push_back(image);
        // Read during the callback, because the value changes with the pictures that follow. Entry
        // i belongs to images[i].
        packetTimes.push_back(decoder.GetPacketTime().GetAsMilliseconds());
    }
    void OnDecodingFailed() override { ++failures; }

    CmSequentialVideoDecoder decoder;
    std::vector<CmImage> images;
    std::vector<std::int64_t> packetTimes;
    int failures = 0;
};

inline std::vector<CmImage> DecodeAll(const CmClip& clip, const SmVideoDecoderConfiguration& configuration = {}) {
    CmRecorder recorder(configuration);
    // A failure is reported but does not stop the function, so the caller still gets the pictures
    // that came out.
    EXPECT_EQ(recorder.DecodeAll(clip).failures, 0);
    return recorder.images;
}

inline void ExpectSamePictures(const std::vector<CmImage>& actual, const std::vector<CmImage>& expected) {
    // Leaves this function if the counts differ, so that the loop cannot index past the end of the
    // shorter list. The calling test goes on.
    ASSERT_EQ(actual.size(), expected.size());
    for (std::size_t i = 0; i < actual.size(); ++i) {
        EXPECT_EQ(GetTime(actual[i]), GetTime(expected[i])) << "picture " << i;
        // A limit of 0 demands identical bytes, and pictures of different size fail too.
        EXPECT_EQ(GetLargestDifference(GetPixels(actual[i]), GetPixels(expected[i])), 0) << "picture " << i;
    }
}

constexpr std::int64_t TimeOfPicture(std::size_t index) { return NmTesting::TimeOf(static_cast<std::int64_t>(index)); }

// One block for each group of pictures. The first packet's time is TimeOfPicture(0).
inline CmClip JoinIntoBlocks(const CmClip& clip, std::uint32_t codec, std::uint16_t flags = 0) {
    std::uint32_t type;
    EXPECT_TRUE(ConvertCodecToBlockType(codec, type));
    CmClip blocks;
    for (std::size_t first = 0, end = 0; first < clip.size(); first = end) {
        Bytes payload;
        // The first packet is taken without a look at its keyFrame, as it would otherwise end its
        // own block at once. With key frames at 0 and 3 in a clip of five packets, the blocks hold
        // packets 0 to 2 and 3 to 4.
        do {
            payload.insert(payload.end(), clip[end].GetPayload().begin(), clip[end].GetPayload().end());
        } while (++end < clip.size() && !clip[end].keyFrame);
        // Both times come from positions in the clip and not from the packets' own stamps. The end
        // time is that of the last picture inside the block: in the example, the blocks span
        // pictures 0 to 2 and 3 to 4, with counts of 3 and 2.
        blocks.push_back({Block(type, flags | SmPacketFlags::BlockEndIsLastImage, TimeOfPicture(first),
                                TimeOfPicture(end - 1), end - first, payload)});
    }
    return blocks;
}

// Names the cases of a parameterized test, whose parameter type needs a member called name.
// GoogleTest requires these names to be unique within the suite and free of spaces and
// punctuation.
inline const auto NameOfCase = [](const auto& info) { return std::string(info.param.name); };

}  // namespace NmMediaProcessing
