/*
 * Prepares two images for comparison and sizes the counters of a grid laid over them. Validation
 * comes first on both paths: GetPicturePair checks the images before it builds views of their
 * planes, and CmUprightPair checks them before it turns them. Crop then narrows both views to the
 * same area. Nothing is stored between calls except the two upright images that a CmUprightPair
 * owns, and its views point into those.
 */
#include "MediaProcessing/MotionDetection/DetectorHelpers.h"

#include <algorithm>
#include <string>

#include "MediaProcessing/Image/Operations/NormalizeImageOrientation.h"
#include "MediaProcessing/Image/PlaneRows.h"
#include "Primitives/Error/Error.h"

namespace NmMediaProcessing {

void CmDetectorHelpers::ValidateImageCompatibility(const CmImage& a, const CmImage& b) {
    const SmColorFormat format = a.GetColorFormat();
    const SmSubColorFormat subFormat = a.GetAttributes().subColorFormat;
    if (format != b.GetColorFormat())
        NM_THROW(NmError::CmIntegrityError, "Image color formats for motion detection must be identical",
                 NmError::CmIntegrityErrorCode::InvalidInput);
    if (subFormat != b.GetAttributes().subColorFormat)
        NM_THROW(NmError::CmIntegrityError, "Image color sub-formats for motion detection must be identical",
                 NmError::CmIntegrityErrorCode::InvalidInput);
    // Both images have the same format and sub-format by now, so testing one is enough.
    // NotApplicable goes only with RGB, and any other sub-format only with YCbCr or gray.
    // GetLuminanceRange relies on this, since it looks at nothing but the sub-format.
    if (subFormat == SmSubColorFormat::NotApplicable) {
        if (!IsRGB(format))
            NM_THROW(NmError::CmIntegrityError, "Color sub-format not specified for greyscale motion detection",
                     NmError::CmIntegrityErrorCode::InvalidState);
    } else if (!IsYCbCrOrGray(format)) {
        NM_THROW(NmError::CmIntegrityError,
                 "Color sub-format " + std::to_string(static_cast<std::uint32_t>(subFormat)) +
                     " not supported for RGB motion detection",
                 NmError::CmIntegrityErrorCode::InvalidState);
    }
    if (a.GetWidth() != b.GetWidth() || a.GetHeight() != b.GetHeight())
        NM_THROW(NmError::CmIntegrityError, "Image dimensions for motion detection must be identical",
                 NmError::CmIntegrityErrorCode::InvalidInput);
    // With different orientations, the same row and column of the two stored planes would show
    // different places.
    if (!(a.GetAttributes().orientation == b.GetAttributes().orientation))
        NM_THROW(NmError::CmIntegrityError, "Image orientation for motion detection must be equivalent",
                 NmError::CmIntegrityErrorCode::InvalidInput);
}

NmPixels::SmPicturePair CmDetectorHelpers::GetPicturePair(const CmImage& before, const CmImage& after) {
    // Must come first: the pixel kind is taken from one image and used for both, which is right
    // only for equal formats.
    ValidateImageCompatibility(before, after);
    // Every format that passes the validation has pixels that the kernels support.
    const NmPixels::SmPixel pixel = GetPixelKind(after.Allocator().GetPlane(0)).value();
    return {ToPixelRows(before.Allocator().GetPlane(0), pixel), ToPixelRows(after.Allocator().GetPlane(0), pixel),
            pixel, IsBlueFirst(after.GetColorFormat())};
}

// The pair is taken by value, so a caller can cut many cells from the same full view.
NmPixels::SmPicturePair CmDetectorHelpers::Crop(NmPixels::SmPicturePair pair, NmPixels::SmRange columns,
                                                NmPixels::SmRange rows) {
    pair.before = NmPixels::Crop(pair.before, pair.pixel, columns, rows);
    pair.after = NmPixels::Crop(pair.after, pair.pixel, columns, rows);
    return pair;
}

std::uint32_t CmDetectorHelpers::ChooseEncoding(const CmImage& image, std::uint64_t gridWidth,
                                                std::uint64_t gridHeight) {
    // Rounds both sides up, because cells differ by a row or column when the division leaves a
    // remainder: 640 pixels in 60 columns give 699 / 60 = 11.
    const auto largestCell = [&](std::uint64_t width, std::uint64_t height) {
        return ((width + gridWidth - 1) / gridWidth) * ((height + gridHeight - 1) / gridHeight);
    };
    std::uint64_t pixels = largestCell(image.GetWidth(), image.GetHeight());
    // The cells lie over the upright picture, where they can be larger than they would be over the stored one.
    if (image.GetAttributes().orientation.IsOnItsSide())
        pixels = std::max(pixels, largestCell(image.GetHeight(), image.GetWidth()));
    // A counter must hold the pixel count itself, so 255 pixels still fit 1 byte and 256 need 2. A
    // 400 x 33 picture on its side under 64 x 1 cells gives 7 * 33 = 231 as stored but 1 * 400 =
    // 400 upright, hence 2 bytes.
    return pixels < 256 ? 1 : pixels < 65536 ? 2 : 4;
}

CmUprightPair::CmUprightPair(const CmImage& before, const CmImage& after) {
    // Has to see the images as stored. Once both are upright, a difference in orientation would no
    // longer show.
    CmDetectorHelpers::ValidateImageCompatibility(before, after);
    CmNormalizeImageOrientation upright;
    upright.Execute(before, mBefore);
    upright.Execute(after, mAfter);
}

}  // namespace NmMediaProcessing
