// Reads the picture size and the range of values from coded units, notices when the size changes, and computes the size
// of the output from the target size or the scale divisor of a configuration.
//
// Not thread-safe. Errors of the analyzers pass through.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <span>

#include "MediaProcessing/HardwareInformation/DecodingCodec.h"
#include "MediaProcessing/Image/ColorFormat.h"
#include "MediaProcessing/VideoCodecCommon/VideoAnalyzer.h"
#include "MediaProcessing/VideoCodecCommon/VideoDecoderConfiguration.h"

namespace NmMediaProcessing {

using NmHardwareInformation::SmDecodingCodec;

struct SmResolution {
    std::int32_t width = 0, height = 0;

    bool operator==(const SmResolution&) const = default;
};

struct SmStreamColours {
    SmSubColorFormat range = SmSubColorFormat::BT601;  // JFIF or BT601.
    bool usesBT709 = false;

    bool operator==(const SmStreamColours&) const = default;
};

class CmResolutionChecker {
public:
    // The size is zero if none was found.
    SmVideoAnalysisResult Analyze(SmDecodingCodec codec, const std::uint8_t* data, std::uint64_t size);
    void GetPictureSize(SmDecodingCodec codec, const std::uint8_t* data, std::uint64_t size, std::uint64_t& width,
                        std::uint64_t& height);
    // Compares with the last size that this function found. The first size is no change.
    bool HasPictureSizeChanged(SmDecodingCodec codec, const std::uint8_t* data, std::uint64_t size);

    // The range is JFIF for JPEG and for video whose sequence header announces the full range, and BT601 for other
    // video. Data without a sequence header has the previous colours.
    static SmStreamColours ReadColours(SmDecodingCodec codec, std::span<const std::uint8_t> data,
                                       const SmStreamColours& previous = {});
    // The range alone.
    static SmSubColorFormat ReadSubColorFormat(SmDecodingCodec codec, std::span<const std::uint8_t> data,
                                               SmSubColorFormat previous = SmSubColorFormat::BT601);

    // Shrinks the size to fit the target box, or without one by the scale divisor, and keeps its aspect ratio. It never
    // enlarges, except that odd sides are rounded up to even.
    static SmResolution ComputeOutputResolution(const SmVideoDecoderConfiguration& configuration, std::int32_t width,
                                                std::int32_t height);

private:
    std::array<std::unique_ptr<ImVideoAnalyzer>, 3> mAnalyzers;  // By SmDecodingCodec, created on first use.
    SmVideoAnalysisResult mLastAnalysis;
};

}  // namespace NmMediaProcessing
