/*
 * Decodes a chunk as one complete JPEG picture, directly into planes allocated in the caller's
 * image. DecodeImage first consults the load balancer, then DecodeUsingJPEGView reads the header,
 * chooses a scale, decodes into padded planes and crops the padding away. Nothing is decoded when
 * post-processing is off.
 */
#include "MediaProcessing/SoftwareCodec/VideoDecoderJPEG.h"

#include <algorithm>
#include <chrono>

#include "MediaProcessing/Image/Operations/ImageCrop.h"
#include "MediaProcessing/VideoDecoderBase/PicturePlanes.h"

namespace NmMediaProcessing {
namespace {

using NmPlatform::SmJpegScale;

// The value of the enumeration is the divisor itself, which the cropping below relies on. A
// divisor of 3 becomes Eighth.
SmJpegScale ToScale(std::uint32_t divisor) {
    const auto scale = static_cast<SmJpegScale>(divisor);
    const bool exact = scale == SmJpegScale::Full || scale == SmJpegScale::Half || scale == SmJpegScale::Quarter;
    return exact ? scale : SmJpegScale::Eighth;
}

}  // namespace

bool CmVideoDecoderJPEG::DecodeImage(const std::uint8_t* data, std::uint64_t size, const SmFrameInfo& input,
                                     CmImage& image, SmVideoDecodingResult& status) {
    // No picture is ever held back, so a drain request succeeds without one.
    if (data == nullptr) return true;
    if (GetConfiguration().postProcessingFlag) {
        // Each JPEG picture could serve as a key frame, so the clock takes the place of the key
        // frame flag that the H.264 decoder passes here.
        if (!mStream.MayDecodeInSoftware(GetConfiguration(), {data, size}, IsBalancerCheckDue(), status)) return false;
        if (!DecodeUsingJPEGView({data, size}, input, image)) return false;
        status.pictureReady = true;
    }
    status.frameTag = input.frameTag;
    return true;
}

// A true answer also starts the next interval. The first one comes more than a second after
// construction, as the member starts with that time.
bool CmVideoDecoderJPEG::IsBalancerCheckDue() {
    const std::int64_t now = NmThread::CmClock::GetMonotonicTime();
    if (std::chrono::nanoseconds(now - mLastBalancerCheck) <= std::chrono::seconds(1)) return false;
    mLastBalancerCheck = now;
    return true;
}

bool CmVideoDecoderJPEG::DecodeUsingJPEGView(std::span<const std::uint8_t> bytes, const SmFrameInfo& input,
                                             CmImage& image) {
    const SmVideoDecoderConfiguration& configuration = GetConfiguration();
    const std::optional<NmPlatform::SmJpegHeader> header = mKit.ReadHeader(bytes);
    if (!header) return false;

    const SmJpegScale scale = ToScale(configuration.GetScaleDivisor());
    const NmPixels::SmSize padded = NmPlatform::CmJpegDecoder::GetPlaneSize(*header, scale);
    const SmColorFormat format = configuration.luminanceOnly ? SmColorFormat::Gray : ToColorFormat(header->chroma);
    const NmPlatform::SmJpegDecoded result =
        mKit.Decode(bytes, *header, scale, AllocatePlanes(image, padded.width, padded.height, format));
    // The planes of `image` have been allocated by now, so its former content is lost even on
    // failure.
    if (result == NmPlatform::SmJpegDecoded::Failed) return false;
    // Uses the scale that was really applied, not the configured divisor. A width of 322 at a
    // quarter gives 80, and 5 at an eighth gives 1 instead of 0.
    const auto divided = [scale](std::uint32_t side) { return std::max(side / static_cast<std::uint32_t>(scale), 1u); };
    CmImageCrop(0, 0, divided(header->width), divided(header->height)).Execute(image);

    CmStandardImageAttributes& attributes = image.GetAttributes();
    attributes.timeStamp = input.time;
    attributes.isKeyFrame = true;
    attributes.subColorFormat = SmSubColorFormat::JFIF;
    attributes.pixelAspectRatio = header->pixelAspectRatio;
    attributes.skip = result == NmPlatform::SmJpegDecoded::Damaged;
    return true;
}

}  // namespace NmMediaProcessing
