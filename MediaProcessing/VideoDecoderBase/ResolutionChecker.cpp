/*
 * Finds the picture size and colours of coded data, and computes output sizes. Size queries go
 * through Analyze, which keeps one analyzer per codec, while colours are read by a picture cutter
 * made anew for each call. Only the check for a changed size remembers an earlier result; the
 * colour and output functions are static and hold no state.
 */
#include "MediaProcessing/VideoDecoderBase/ResolutionChecker.h"

#include <algorithm>
#include <utility>

#include "MediaProcessing/GenericByteData/PacketFormat.h"
#include "MediaProcessing/StreamAnalyzer/CodecTable.h"
#include "Platform/Video/PictureCutter.h"

namespace NmMediaProcessing {
namespace {

// Rounds away from zero, because the remainder has the sign of the value: 533 becomes 534 and -7
// becomes -8, so a negative side stays negative.
template <class Number>
Number RoundToEven(Number value) {
    return value + value % 2;
}

}  // namespace

SmVideoAnalysisResult CmResolutionChecker::Analyze(SmDecodingCodec codec, const std::uint8_t* data,
                                                   std::uint64_t size) {
    // Indexed by the value of SmDecodingCodec, as mAnalyzers is, so the order must match that
    // enumeration.
    constexpr std::uint32_t videoCodecs[] = {SmVideoCodec::H264, SmVideoCodec::H265, SmVideoCodec::JPEG};
    const auto index = static_cast<std::size_t>(codec);
    if (index >= mAnalyzers.size()) return {};
    if (!mAnalyzers[index]) mAnalyzers[index] = CreateVideoAnalyzer(videoCodecs[index]);
    SmVideoAnalysisResult result;
    // A failed analysis may have filled in part of the result, so an empty one is returned
    // instead.
    return mAnalyzers[index]->Analyze(data, size, result) ? result : SmVideoAnalysisResult();
}

void CmResolutionChecker::GetPictureSize(SmDecodingCodec codec, const std::uint8_t* data, std::uint64_t size,
                                         std::uint64_t& width, std::uint64_t& height) {
    const SmVideoAnalysisResult result = Analyze(codec, data, size);
    width = result.width;
    height = result.height;
}

bool CmResolutionChecker::HasPictureSizeChanged(SmDecodingCodec codec, const std::uint8_t* data, std::uint64_t size) {
    const SmVideoAnalysisResult result = Analyze(codec, data, size);
    // Data without a size leaves the last analysis alone. For 1280x720, then no size, then
    // 1920x1080, the answers are false, false and true.
    if (result.height == 0) return false;
    const SmVideoAnalysisResult previous = std::exchange(mLastAnalysis, result);
    return previous.height != 0 && previous != result;
}

SmStreamColours CmResolutionChecker::ReadColours(SmDecodingCodec codec, std::span<const std::uint8_t> data,
                                                 const SmStreamColours& previous) {
    if (codec == SmDecodingCodec::JPEG) return {SmSubColorFormat::JFIF};
    using NmPlatform::SmCodec;
    const auto format =
        NmPlatform::CmPictureCutter(codec == SmDecodingCodec::H265 ? SmCodec::H265 : SmCodec::H264).Cut(data).format;
    if (!format) return previous;
    return {format->fullRange ? SmSubColorFormat::JFIF : SmSubColorFormat::BT601, format->usesBT709};
}

SmSubColorFormat CmResolutionChecker::ReadSubColorFormat(SmDecodingCodec codec, std::span<const std::uint8_t> data,
                                                         SmSubColorFormat previous) {
    return ReadColours(codec, data, {previous}).range;
}

SmResolution CmResolutionChecker::ComputeOutputResolution(const SmVideoDecoderConfiguration& configuration,
                                                          std::int32_t width, std::int32_t height) {
    width = std::max(width, 1);
    height = std::max(height, 1);
    const std::int64_t divisor = configuration.GetScaleDivisor();
    const bool hasTarget = configuration.HasTarget();
    // The box is computed in 64 bits because rounding a target of 2147483647 up to even would
    // overflow 32 bits.
    const std::int64_t boxWidth = hasTarget ? RoundToEven<std::int64_t>(configuration.targetWidth) : width / divisor;
    const std::int64_t boxHeight = hasTarget ? RoundToEven<std::int64_t>(configuration.targetHeight) : height / divisor;

    if (boxWidth > 0 && boxHeight > 0 && (boxWidth < width || boxHeight < height)) {
        const double ratio = static_cast<double>(width) / height;
        const auto boxX = static_cast<double>(boxWidth), boxY = static_cast<double>(boxHeight);
        // The box is relatively wider than the picture, so its height decides. For 1920x1080 in
        // 640x300, 2.13 exceeds 1.78, and the width becomes 300 * 1.78 = 533, then 534 when made
        // even.
        const bool heightLimits = boxX / boxY > ratio;
        width = std::max(static_cast<std::int32_t>((heightLimits ? boxY * ratio : boxX) + 0.5), 1);
        height = std::max(static_cast<std::int32_t>((heightLimits ? boxY : boxX / ratio) + 0.5), 1);
    }
    return {RoundToEven(width), RoundToEven(height)};
}

}  // namespace NmMediaProcessing
