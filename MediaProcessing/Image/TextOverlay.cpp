/*
 * Lays text over images by painting it once into a small picture and drawing that picture through
 * a colour key overlay. Both forms of Execute call UpdateImageOverlay first, which compares the
 * font height and wrap width that the target needs with those of the last painting and calls
 * PaintText only when the picture is stale. PaintText reads mFontHeight and mWrapWidth, so they
 * are set before it runs.
 */
#include "MediaProcessing/Image/TextOverlay.h"

#include <algorithm>

#include "MediaProcessing/Image/ColorKeyOverlay.h"
#include "MediaProcessing/Image/RoundToSize.h"

namespace NmMediaProcessing {

namespace {

constexpr std::uint64_t UsualFontHeight = 16, SmallestScaledFontHeight = 12;

// Of the upright picture, in pixels of the text.
std::uint64_t GetWrapWidth(const CmImage& target, std::uint32_t flags) {
    const CmStandardImageAttributes& attributes = target.GetAttributes();
    const bool isOnItsSide = attributes.orientation.IsOnItsSide();
    const std::uint64_t width = isOnItsSide ? target.GetHeight() : target.GetWidth();
    const double aspectRatio = isOnItsSide ? 1 / attributes.pixelAspectRatio : attributes.pixelAspectRatio;
    // On narrow pixels the text is drawn wider.
    const bool isStretched = !(flags & IgnorePixelAspectRatio) && aspectRatio > 0 && aspectRatio < 1;
    // 720 pixels across at an aspect ratio of 0.5 leave 360 for the text. The lower limit of 1
    // keeps a very narrow image from giving a width of 0.
    return isStretched ? std::max<std::uint64_t>(RoundToSize(static_cast<double>(width) * aspectRatio), 1) : width;
}

}  // namespace

void CmTextOverlayOS::UpdateImageOverlay(const CmImage& target, const std::string& text, const std::string& fontFace,
                                         std::unique_ptr<ImImageOverlayTransformation>& overlay) {
    SmOverlayPlacement placement = GetPlacement();
    std::uint64_t fontHeight = UsualFontHeight;
    if (placement.flags & ScaleWithImage) {
        const bool isOnItsSide = target.GetAttributes().orientation.IsOnItsSide();
        const auto reference = static_cast<double>(isOnItsSide ? target.GetWidth() : target.GetHeight());
        // At a factor of 0.05, a height of 1080 gives 54, while a height of 100 gives 5 and is
        // raised to 12.
        fontHeight = std::max(RoundToSize(reference * placement.scalingFactor), SmallestScaledFontHeight);
    }
    const std::uint64_t wrapWidth = GetWrapWidth(target, placement.flags);
    if (fontHeight != mFontHeight || wrapWidth != mWrapWidth) {
        // PaintText keeps mCanvasSize as long as a text fits into it, so a size left from another
        // font height or wrap width must be cleared along with the picture.
        overlay.reset();
        mCanvasSize = {0, 0};
        mFontHeight = fontHeight;
        mFontSize = 0;
        mWrapWidth = wrapWidth;
    }
    // Neither the text nor the font face is compared here. Whoever changes them must reset the
    // overlay, as SetText does.
    if (overlay != nullptr) return;
    // The size of the font has been scaled already.
    placement.flags &= ~std::uint32_t{ScaleWithImage};
    overlay = std::make_unique<CmColorKeyOverlay>(PaintText(text, fontFace), placement,
                                                  NmPixels::SmColour{Background, Background, Background});
}

CmTextOverlay::CmTextOverlay(const std::string& text, const SmOverlayPlacement& placement, const std::string& fontFace)
    : CmTextOverlayOS(placement), mText(text), mFontFace(fontFace) {}

void CmTextOverlay::SetText(const std::string& text) {
    if (text == mText) return;
    mText = text;
    // The canvas size stays, so a shorter text is painted on a canvas of the same size.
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
        // Without text the output must still become a copy of the input. The form that works in
        // place has nothing to do then.
        output = input;
        return;
    }
    UpdateImageOverlay(input, mText, mFontFace, mOverlay);
    mOverlay->Execute(input, output);
}

std::unique_ptr<ImImageOverlayTransformation> CmTextOverlay::CloneOverlay() const {
    // The clone gets the settings but not the painted picture, which it makes at its own first
    // Execute.
    return ReleaseClone(std::make_unique<CmTextOverlay>(mText, GetPlacement(), mFontFace));
}

}  // namespace NmMediaProcessing
