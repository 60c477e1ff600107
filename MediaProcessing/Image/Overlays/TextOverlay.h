// Writes text on every frame: white letters with a black shadow, which are readable on any picture.
//
// The text is painted once and drawn on the frames that follow, until it changes or the frames do. It wraps at the
// width of the frame; of a text that is higher than the frame, the part at the edge that it keeps to is shown. With
// ScaleWithImage, a line is as high as the frame times the scaling factor, but 12 to 4096 pixels.
//
// Threads: as ImImageTransformation; overlays of different threads paint side by side. Failures: those of the placement
// and of drawing on the frame's format; NmError::CmIntegrityError of code 1 where no font is installed;
// NmError::CmSystemError while the process can open no file.
#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "MediaProcessing/Image/Overlays/BaseOverlayTransformation.h"

namespace NmMediaProcessing {

// Paints the text, which is the part that depends on the system.
class CmTextOverlayOS : public CmBaseOverlayTransformation {
public:
    explicit CmTextOverlayOS(const SmOverlayPlacement& placement) : CmBaseOverlayTransformation(placement) {}

protected:
    // Makes the overlay that draws the text on such a frame, unless the one there is still does.
    void UpdateImageOverlay(const CmImage& target, const std::string& text, const std::string& fontFace,
                            std::unique_ptr<ImImageOverlayTransformation>& overlay);

private:
    static constexpr std::uint8_t Background = 127;  // of red, green and blue: the key colour

    // The text at the top left of a canvas as large as the largest one needed so far.
    CmImage PaintText(const std::string& text, const std::string& fontFace);

    std::uint32_t mFontHeight = 0;
    SmSize mFrameSize{0, 0};      // of the upright picture, in pixels of the text
    std::uint32_t mFontSize = 0;  // that gives lines of the font height; 0 until it is needed
    SmSize mCanvasSize{0, 0};
};

class CmTextOverlay : public CmTextOverlayOS {
public:
    static constexpr std::uint32_t LongestText = 16384;  // bytes; of a longer one only the beginning is painted

    // The text is UTF-8. An empty one leaves frames as they are; an empty face stands for the system's usual one.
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
