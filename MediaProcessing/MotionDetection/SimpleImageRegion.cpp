/*
 * Turns a region given in fractions of the upright picture into the columns and rows of a stored
 * image. Positions are validated when they are made, and each setter compares the new one with the
 * opposite side, so the conversion can rely on ordered edges. GetPixelRectangle picks the axes
 * from the image's orientation, and ToPixels rounds and mirrors the edges.
 */
#include "MediaProcessing/MotionDetection/SimpleImageRegion.h"

#include <limits>

#include "Primitives/Error/Error.h"

namespace NmMediaProcessing {

using NmError::CmIntegrityError;
using NmError::CmIntegrityErrorCode;

namespace {

// The product of two such numbers fits into 64 bits.
bool IsValidRange(std::uint64_t range) { return range != 0 && range <= std::numeric_limits<std::uint32_t>::max(); }

// Edges are rounded first and mirrored afterwards, so a flip never changes the number of pixels.
// In 35 pixels, 1/5 to 2/5 is 7 to 14, or 21 to 28 when flipped; begin and end swap to stay in
// order.
NmPixels::SmRange ToPixels(const CmSimpleImageRegion::CmPosition& begin, const CmSimpleImageRegion::CmPosition& end,
                           std::uint64_t size, bool isFlipped) {
    const auto edge = [&](const CmSimpleImageRegion::CmPosition& position) {
        return static_cast<std::uint32_t>(isFlipped ? size - position.ToInteger(size) : position.ToInteger(size));
    };
    return {edge(isFlipped ? end : begin), edge(isFlipped ? begin : end)};
}

}  // namespace

CmSimpleImageRegion::CmPosition::CmPosition(std::uint64_t value, std::uint64_t range) : mValue(value), mRange(range) {
    if (!IsValidRange(range))
        NM_THROW(CmIntegrityError, "Invalid range for position", CmIntegrityErrorCode::OutOfRange);
    if (value > range) NM_THROW(CmIntegrityError, "Position cannot exceed range", CmIntegrityErrorCode::InvalidInput);
}

std::uint64_t CmSimpleImageRegion::CmPosition::ToInteger(std::uint64_t size) const {
    if (!IsValidRange(size))
        NM_THROW(CmIntegrityError, "Invalid range for conversion", CmIntegrityErrorCode::OutOfRange);
    // Adding half the range before dividing rounds to the nearest edge. The value is at most the
    // range, so the result is at most `size`.
    return (mValue * size + mRange / 2) / mRange;
}

// To move a region past its old place, set the far side first: going from 0..1/4 to 1/2..3/4 needs
// the bottom before the top.
void CmSimpleImageRegion::SetTop(const CmPosition& position) {
    if (!(position <= mBottom))
        NM_THROW(CmIntegrityError, "The top position must not be below the bottom position",
                 CmIntegrityErrorCode::OutOfRange);
    mTop = position;
}

void CmSimpleImageRegion::SetBottom(const CmPosition& position) {
    if (!(mTop <= position))
        NM_THROW(CmIntegrityError, "The bottom position must not be above the top position",
                 CmIntegrityErrorCode::OutOfRange);
    mBottom = position;
}

void CmSimpleImageRegion::SetLeft(const CmPosition& position) {
    if (!(position <= mRight))
        NM_THROW(CmIntegrityError, "The left position must not be to the right of the right position",
                 CmIntegrityErrorCode::OutOfRange);
    mLeft = position;
}

void CmSimpleImageRegion::SetRight(const CmPosition& position) {
    if (!(mLeft <= position))
        NM_THROW(CmIntegrityError, "The right position must not be to the left of the left position",
                 CmIntegrityErrorCode::OutOfRange);
    mRight = position;
}

double CmSimpleImageRegion::GetArea() const {
    return (mRight.ToDouble() - mLeft.ToDouble()) * (mBottom.ToDouble() - mTop.ToDouble());
}

SmPixelRectangle CmSimpleImageRegion::GetPixelRectangle(const CmImage& image) const {
    SmImageOrientation orientation = image.GetAttributes().orientation;
    orientation.Normalize();
    // The picture's height lies along the stored columns here, counted from the bottom, hence the
    // complements. The top third of a picture stored 27 wide becomes columns 18 to 27, or 0 to 9
    // with verticalFlip.
    if (orientation.IsOnItsSide())
        return {ToPixels(mBottom.GetComplement(), mTop.GetComplement(), image.GetWidth(), orientation.verticalFlip),
                ToPixels(mLeft, mRight, image.GetHeight(), orientation.horizontalMirror)};
    return {ToPixels(mLeft, mRight, image.GetWidth(), orientation.horizontalMirror),
            ToPixels(mTop, mBottom, image.GetHeight(), orientation.verticalFlip)};
}

}  // namespace NmMediaProcessing
