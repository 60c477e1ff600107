#include "MediaProcessing/Image/Operations/NormalizeImageOrientation.h"

#include "MediaProcessing/Image/ImageBufferHelpers.h"
#include "MediaProcessing/Image/Operations/ImageColorFormatConvert.h"
#include "MediaProcessing/Image/Operations/MirrorImage.h"
#include "Primitives/Error/Error.h"

namespace NmMediaProcessing {

using NmError::CmIntegrityError;
using NmError::CmIntegrityErrorCode;
using NmPixels::SmAxis;

namespace {

// What must be done to the stored pixels. The quarter turn comes before the flips.
struct SmMove {
    bool turns, flipsVertically, flipsHorizontally;

    bool IsNothing() const { return !turns && !flipsVertically && !flipsHorizontally; }
    SmAxis GetAxis() const {
        if (flipsVertically && flipsHorizontally) return SmAxis::Both;
        return flipsVertically ? SmAxis::Horizontal : SmAxis::Vertical;
    }
};

SmImageOrientation Normalized(SmImageOrientation orientation) {
    orientation.Normalize();
    return orientation;
}

// Both orientations must be normalized.
SmMove FindMove(const SmImageOrientation& from, const SmImageOrientation& to) {
    const bool vertical = from.verticalFlip != to.verticalFlip;
    const bool horizontal = from.horizontalMirror != to.horizontalMirror;
    // The flags apply to the upright picture. If the target is on its side, flipping that picture vertically mirrors
    // the stored pixels horizontally.
    if (to.IsOnItsSide()) return {!from.IsOnItsSide(), horizontal, vertical};
    return {from.IsOnItsSide(), vertical, horizontal};
}

// Returns the format itself if its chroma samples can be turned one by one.
SmColorFormat FindTurnableFormat(SmColorFormat format, bool hasOddEdge) {
    if (format == SmColorFormat::NV12) return SmColorFormat::YCbCr420_Planar;
    if (format == SmColorFormat::YCbCr422_Planar || (format == SmColorFormat::YCbCr420_Planar && hasOddEdge))
        return SmColorFormat::YCbCr444_Planar;
    return format;
}

// Swaps the display size. If it was the image's own size, it stays that way.
void TurnDisplaySize(const CmImage& input, CmImage& output) {
    const std::uint64_t width = input.GetDisplayWidth(), height = input.GetDisplayHeight();
    output.SetDisplayWidth(height == input.GetHeight() ? 0 : height);
    output.SetDisplayHeight(width == input.GetWidth() ? 0 : width);
}

void TurnImage(const CmImage& input, CmImage& output, const SmMove& move, const SmImageOrientation& target) {
    // Transposing makes a quarter turn if either the source is read or the target is written bottom-up.
    const bool flipSource = target.IsOnItsSide() != move.flipsHorizontally;
    const bool flipDestination = target.IsOnItsSide() == move.flipsVertically;
    const bool hasOddEdge =
        (flipSource && input.GetHeight() % 2 != 0) || (flipDestination && input.GetWidth() % 2 != 0);
    const SmColorFormat format = FindTurnableFormat(input.GetColorFormat(), hasOddEdge);
    if (format != input.GetColorFormat()) {
        CmImage converted;
        CmImageColorFormatConvert(format, 0).Execute(input, converted);
        return TurnImage(converted, output, move, target);
    }
    output.ResetIfShared();
    output.Allocate(input.GetHeight(), input.GetWidth(), format);
    for (std::uint64_t i = 0; i < output.Allocator().GetPlaneCount(); ++i) {
        const auto& plane = output.Allocator().GetWriteablePlane(i);
        CmImageBufferHelpers::Transpose(input.Allocator().GetPlane(i), plane, flipSource, flipDestination);
    }
    output.CopyDescription(input);
    TurnDisplaySize(input, output);
    CmStandardImageAttributes& attributes = output.GetAttributes();
    // A ratio of 0 means unknown.
    if (attributes.pixelAspectRatio != 0) attributes.pixelAspectRatio = 1.0 / attributes.pixelAspectRatio;
}

}  // namespace

CmNormalizeImageOrientation::CmNormalizeImageOrientation(const SmImageOrientation& target)
    : mTarget(Normalized(target)) {}

void CmNormalizeImageOrientation::Execute(CmImage& image) {
    const SmMove move = FindMove(Normalized(image.GetAttributes().orientation), mTarget);
    if (move.turns) return CmBaseImageTransformation::Execute(image);
    if (!move.IsNothing()) MirrorImage(image, move.GetAxis());
    image.GetAttributes().orientation = mTarget;
}

void CmNormalizeImageOrientation::Execute(const CmImage& input, CmImage& output) {
    if (&input == &output) return Execute(output);
    const SmMove move = FindMove(Normalized(input.GetAttributes().orientation), mTarget);
    if (move.turns && input.GetAttributes().interlacing != SmInterlacing::Progressive)
        NM_THROW(CmIntegrityError, "Cannot rotate interlaced images", CmIntegrityErrorCode::InvalidState);
    if (move.turns)
        TurnImage(input, output, move, mTarget);
    else if (move.IsNothing())
        output = input;
    else
        MirrorImage(input, output, move.GetAxis());
    output.GetAttributes().orientation = mTarget;
}

std::unique_ptr<ImImageTransformation> CmNormalizeImageOrientation::Clone() const {
    return ReleaseClone(std::make_unique<CmNormalizeImageOrientation>(mTarget));
}

}  // namespace NmMediaProcessing
