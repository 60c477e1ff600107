// Draws text on every frame, in white letters with a black shadow so that it is readable on any picture.
//
// The text is rendered once and reused until it or the frames change. It wraps at the width of the frame. If it is
// taller than the frame, the part at the edge that it is aligned to is shown. With ScaleWithImage, the font height is
// the frame's height times the scaling factor, limited to between 12 and 4096 pixels; otherwise it is 16 pixels.
//
// On frames whose pixels are not square, the rendered text is then enlarged by the pixel aspect ratio so that the
// letters keep their shape: it becomes wider on narrow pixels and taller on wide ones. IgnorePixelAspectRatio turns
// this off.
//
// Threads: as ImImageTransformation; different overlays can render in parallel. Failures: those of the placement and of
// drawing in the frame's format, CmIntegrityError (InvalidState) if no font is installed, and CmSystemError if the
// process has no file descriptor left.
#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "MediaProcessing/Image/Overlays/BaseOverlayTransformation.h"

namespace NmMediaProcessing {

// The platform-specific part, which renders the text.
class CmTextOverlayOS : public CmBaseOverlayTransformation {
public:
    explicit CmTextOverlayOS(const SmOverlayPlacement& placement) : CmBaseOverlayTransformation(placement) {}

protected:
    // Creates the overlay for this frame, unless the existing one still fits.
    void UpdateImageOverlay(const CmImage& target, const std::string& text, const std::string& fontFace,
                            std::unique_ptr<ImImageOverlayTransformation>& overlay);

private:
    static constexpr std::uint8_t Background = 127;  // The red, green and blue value of the key colour.

    // Renders the text at the top left of a canvas that has the largest size needed so far.
    CmImage PaintText(const std::string& text, const std::string& fontFace);

    std::uint32_t mFontHeight = 0;
    SmSize mFrameSize{0, 0};      // The upright picture's, measured in the text's pixels.
    std::uint32_t mFontSize = 0;  // The size that gives lines of mFontHeight; 0 until it is needed.
    SmSize mCanvasSize{0, 0};
};

class CmTextOverlay : public CmTextOverlayOS {
public:
    static constexpr std::uint32_t LongestText = 16384;  // In bytes. A longer text is truncated.

    // The text is UTF-8. An empty text leaves frames unchanged. An empty font face selects the system's default.
    CmTextOverlay(const std::string& text, const SmOverlayPlacement& placement, const std::string& fontFace);

    void SetText(const std::string& text);

    void Execute(CmImage& image) override;
    void Execute(const CmImage& input, CmImage& output) override;
    std::unique_ptr<ImImageOverlayTransformation> CloneOverlay() const override;

private:
    std::string mText;
    const std::string mFontFace;
    std::unique_ptr<ImImageOverlayTransformation> mOverlay;
};

}  // namespace NmMediaProcessing
