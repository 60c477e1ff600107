/*
 * Encodes a copied image as JPEG held in memory. The copy is first brought into a pixel layout
 * that the compressor takes: packed RGB goes in as it is, while the rest is converted to gray or
 * planar 4:2:0. Its planes are then described to the compressor together with the quality, a
 * comment and, on request, the pixel density. The encoded bytes stay in the compressor, and the
 * caller gets a pointer to them.
 */
#include "MediaProcessing/JPEGEncoder/SimpleJPEGEncoder.h"

#include <algorithm>
#include <string_view>

#include "MediaProcessing/Error/MediaProcessingError.h"
#include "MediaProcessing/Image/Operations/ImageColorFormatConvert.h"
#include "MediaProcessing/Image/PlaneRows.h"

namespace NmMediaProcessing {
namespace {

using NmPlatform::SmJpegInput;

constexpr std::string_view ProductMark = "OK";

// Brings gray and YCbCr images into the form of JFIF. The compressor converts RGB pixels itself.
SmJpegInput Prepare(CmImage& image) {
    switch (image.GetColorFormat()) {
        case SmColorFormat::RGB24:
            return SmJpegInput::RGB;
        case SmColorFormat::BGR24:
            return SmJpegInput::BGR;
        case SmColorFormat::RGB32:
        case SmColorFormat::RGBA:
            return SmJpegInput::RGBX;
        case SmColorFormat::BGR32:
        case SmColorFormat::BGRA:
            return SmJpegInput::BGRX;
        case SmColorFormat::NV12:
            CmImageColorFormatConvert(SmColorFormat::YCbCr420_Planar, 0).Execute(image);
            break;
        // Formats not named above, gray among them, go straight to the conversion below.
        default:
            break;
    }
    const bool gray = image.GetColorFormat() == SmColorFormat::Gray;
    CmImage converted;
    // This runs even if the image is gray or planar 4:2:0 already, because its sub-format must be
    // JFIF as well.
    CmImageColorFormatConvert(gray ? SmColorFormat::Gray : SmColorFormat::YCbCr420_Planar, SmSubColorFormat::JFIF, 0)
        .Execute(image, converted);
    image = converted;
    return gray ? SmJpegInput::Gray : SmJpegInput::Planar420;
}

NmPixels::SmSourcePlanes GetPlanes(const CmImage& image) {
    const ImImageMemoryAllocation& memory = image.Allocator();
    NmPixels::SmSourcePlanes planes;
    planes.y = ToPixelRows(memory.GetPlane(0), *GetPixelKind(memory.GetPlane(0)));
    // Gray and packed RGB have a single plane, so only planar 4:2:0 reaches the chroma planes.
    if (memory.GetPlaneCount() == 1) return planes;
    planes.cb = ToByteRows(memory.GetPlane(1));
    planes.cr = ToByteRows(memory.GetPlane(2));
    return planes;
}

void SetDensity(double ratio, NmPlatform::SmJpegParameters& parameters) {
    constexpr double largest = 30000;
    // Written this way round, the test also turns away NaN.
    if (!(ratio > 0)) return;
    // Adds 0.5 to round to nearest, and keeps an extreme ratio from giving a density of 0.
    const auto toDensity = [](double value) { return static_cast<std::uint16_t>(std::max(value + 0.5, 1.0)); };
    parameters.xDensity = toDensity(ratio > 1 ? largest : largest * ratio);
    parameters.yDensity = toDensity(ratio > 1 ? largest / ratio : largest);
}

}  // namespace

void CmSimpleJPEGEncoder::CheckQuality(std::uint64_t quality) {
    if (quality > MaximumQuality)
        NM_THROW(NmError::CmIntegrityError, "Invalid value of encoding quality level (> max.)!",
                 NmError::CmIntegrityErrorCode::OutOfRange);
}

bool CmSimpleJPEGEncoder::Encode(const CmImage& image, std::uint64_t quality, std::uint8_t*& data, std::uint64_t& size,
                                 bool usePixelAspectRatio) {
    // Cleared before the quality check, so that the results are empty after an exception too.
    data = nullptr;
    size = 0;
    CheckQuality(quality);
    if (!image.IsValid()) return false;

    CmImage source = image;
    const SmJpegInput input = Prepare(source);
    // The check above makes the cast to int lossless. A quality of 0 is accepted and encoded as 1.
    NmPlatform::SmJpegParameters parameters{.quality = std::max(static_cast<int>(quality), 1), .comment = ProductMark};
    if (usePixelAspectRatio) SetDensity(image.GetAttributes().pixelAspectRatio, parameters);

    const NmPlatform::SmJpegEncoded result = mCompressor.Encode(input, GetPlanes(source), parameters);
    if (result == NmPlatform::SmJpegEncoded::BadParameters)
        NM_THROW(CmMediaProcessingError, "Setting JPEG encoder parameters failed!");
    if (result != NmPlatform::SmJpegEncoded::Done) return false;
    data = mCompressor.GetOutput().data();
    size = mCompressor.GetOutput().size();
    return true;
}

}  // namespace NmMediaProcessing
