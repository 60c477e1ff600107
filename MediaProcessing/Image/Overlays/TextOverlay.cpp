/*
 * Decides when rendered text can be reused, and leaves the drawing to a colour key overlay. Both
 * Execute methods pass the frame to UpdateImageOverlay, which renders again if the font height or
 * frame size has changed or if no overlay exists, and then run that overlay. SetText only drops
 * the overlay, so the font size and canvas size found earlier stay in use.
 */
#include "MediaProcessing/Image/Overlays/TextOverlay.h"

#include <algorithm>
#include <utility>

#include "MediaProcessing/Image/Operations/RoundToSize.h"
#include "MediaProcessing/Image/Overlays/ColorKeyOverlay.h"
#include "Primitives/Error/Error.h"

namespace NmMediaProcessing {

namespace {

constexpr std::uint64_t UsualFontHeight = 16, SmallestScaledFontHeight = 12;
// Letters are painted completely, even if only a part is visible. Much larger ones would take seconds and gigabytes.
constexpr std::uint64_t LargestFontHeight = 4096;

// Returns the size of the upright picture, in the square pixels that the text is drawn with.
CmBaseOverlayTransformation::SmSize GetFrameSize(const CmImage& target, std::uint32_t flags) {
    const CmStandardImageAttributes& attributes = target.GetAttributes();
    CmBaseOverlayTransformation::SmSize size{target.GetWidth(), target.GetHeight()};
    double aspectRatio = attributes.pixelAspectRatio;
    // The pixels turn with the picture: a 300x110 frame on its side with ratio 0.5 counts as
    // 110x300 with ratio 2.
    if (attributes.orientation.IsOnItsSide()) {
        std::swap(size.width, size.height);
        aspectRatio = 1 / aspectRatio;
    }
    if (flags & IgnorePixelAspectRatio) return size;
    // The overlay later stretches the text to match the frame's pixels: wider if they are narrow, and higher if they
    // are wide.
    const auto reduce = [](std::uint64_t& side, double share) {
        if (share > 0 && share < 1) side = std::max<std::uint64_t>(RoundToSize(static_cast<double>(side) * share), 1);
    };
    // At most one of these calls changes a side: a ratio of 0.5 halves the width, and one of 2
    // halves the height. A ratio of 0 changes neither, as its inverse is infinite.
    reduce(size.width, aspectRatio);
    reduce(size.height, 1 / aspectRatio);
    return size;
}

}  // namespace

void CmTextOverlayOS::UpdateImageOverlay(const CmImage& target, const std::string& text, const std::string& fontFace,
                                         std::unique_ptr<ImImageOverlayTransformation>& overlay) {
    if (!target.IsValid())
        NM_THROW(NmError::CmIntegrityError, "No valid image data", NmError::CmIntegrityErrorCode::InvalidState);
    SmOverlayPlacement placement = GetPlacement();
    std::uint64_t fontHeight = UsualFontHeight;
    if (placement.flags & ScaleWithImage) {
        const bool isOnItsSide = target.GetAttributes().orientation.IsOnItsSide();
        const auto reference = static_cast<double>(isOnItsSide ? target.GetWidth() : target.GetHeight());
        fontHeight =
            std::clamp(RoundToSize(reference * placement.scalingFactor), SmallestScaledFontHeight, LargestFontHeight);
    }
    const SmSize frameSize = GetFrameSize(target, placement.flags);
    // The stored height starts at 0 and the new one is at least 12, so the first frame enters too.
    // A font size of 0 makes PaintText look it up again.
    if (fontHeight != mFontHeight || frameSize != mFrameSize) {
        overlay.reset();
        mCanvasSize = {0, 0};
        mFontHeight = fontHeight;
        mFontSize = 0;
        mFrameSize = frameSize;
    }
    // The overlay is also null after SetText or if painting threw, so the next frame tries again.
    if (overlay != nullptr) return;
    // The font size is already scaled.
    placement.flags &= ~std::uint32_t{ScaleWithImage};
    // Letters are 255 and shadows 0, so neither matches the key.
    overlay = std::make_unique<CmColorKeyOverlay>(PaintText(text, fontFace), placement,
                                                  NmPixels::SmColor{Background, Background, Background});
}

CmTextOverlay::CmTextOverlay(const std::string& text, const SmOverlayPlacement& placement, const std::string& fontFace)
    : CmTextOverlayOS(placement), mText(text), mFontFace(fontFace) {}

void CmTextOverlay::SetText(const std::string& text) {
    if (text == mText) return;
    mText = text;
    // UpdateImageOverlay does not compare texts, so without this the old rendering would stay.
    mOverlay.reset();
}

void CmTextOverlay::Execute(CmImage& image) {
    if (mText.empty()) return;
    UpdateImageOverlay(image, mText, mFontFace, mOverlay);
    mOverlay->Execute(image);
}

void CmTextOverlay::Execute(const CmImage& input, CmImage& output) {
    if (&input == &output) return Execute(output);
    if (mText.empty()) {
        output = input;
        return;
    }
    UpdateImageOverlay(input, mText, mFontFace, mOverlay);
    mOverlay->Execute(input, output);
}

std::unique_ptr<ImImageOverlayTransformation> CmTextOverlay::CloneOverlay() const {
    // The clone gets no rendered text and paints its own at its first frame.
    return ReleaseClone(std::make_unique<CmTextOverlay>(mText, GetPlacement(), mFontFace));
}

}  // namespace NmMediaProcessing
