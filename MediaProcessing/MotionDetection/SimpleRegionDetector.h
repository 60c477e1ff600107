// Counts the pixels of a region whose luminance differs between two images, and can paint them into a mask.
//
// A pixel has changed if it differs by more than (1 - sensitivity) of the range from black to white. A detector keeps
// nothing between images.
//
// This is a value type. Failures: as CmDetectorHelpers::ValidateImageCompatibility.
#pragma once

#include <cstdint>
#include <memory>

#include "MediaProcessing/Image/Image.h"
#include "MediaProcessing/MotionDetection/SimpleImageRegion.h"
#include "Primitives/Pixels/Differences.h"

namespace NmMediaProcessing {

// The bits that select the look of a motion mask. Without either, it is a gray image with changed pixels in white.
enum SmMotionMaskFlag : std::uint32_t {
    ColorMotionMask = 1,  // Changed pixels are green.
    AlphaMotionMask = 2,  // The mask has premultiplied alpha, and changed pixels are 75% opaque.
};

struct SmDetectionResult {
    std::uint64_t count = 0;  // The changed pixels.
    std::uint64_t total = 0;  // All pixels of the region.

    double GetLevel() const { return total == 0 ? 0.0 : static_cast<double>(count) / static_cast<double>(total); }
    bool operator==(const SmDetectionResult&) const = default;
};

// Allocates an empty mask for the image.
void AllocateMotionMask(const CmImage& image, CmImage& mask, std::uint32_t maskFlags);

// Paints the changes between two images. It validates them and prepares the mask once for any number of regions, and
// must not outlive any of the three images.
class CmMotionMaskPainter {
public:
    // The mask is kept as it is if it fits the image and the flags. Otherwise it is replaced by an empty one.
    CmMotionMaskPainter(const CmImage& previous, const CmImage& current, CmImage& mask, std::uint32_t maskFlags);
    SmDetectionResult Paint(const SmPixelRectangle& rectangle, std::uint32_t limit) const;

private:
    const NmPixels::SmPicturePair mPair;
    NmPixels::SmTarget mMask;
    NmPixels::SmPixel mMaskPixel;
    NmPixels::SmColor mColor;
};

class CmSimpleRegionDetector final : public CmSimpleImageRegion {
public:
    CmSimpleRegionDetector(const CmSimpleImageRegion& region, double noiseSensitivity);

    SmDetectionResult DetectExt(const CmImage& previous, const CmImage& current) const;
    double Detect(const CmImage& previous, const CmImage& current) const {
        return DetectExt(previous, current).GetLevel();
    }

    // These paint the region and leave the rest of a fitting mask alone. The flags are SmMotionMaskFlag bits.
    SmDetectionResult UpdateMotionMaskExt(const CmImage& previous, const CmImage& current, CmImage& mask,
                                          std::uint32_t maskFlags) const;
    double UpdateMotionMask(const CmImage& previous, const CmImage& current, CmImage& mask,
                            std::uint32_t maskFlags) const {
        return UpdateMotionMaskExt(previous, current, mask, maskFlags).GetLevel();
    }

    // The value is clamped to the range 0 to 1.
    void SetNoiseSensitivity(double sensitivity);
    double GetNoiseSensitivity() const { return mNoiseSensitivity; }
    // Returns the limit for the kernels of Primitives/Pixels/Differences.h.
    std::uint32_t GetDifferenceLimit(const CmImage& image) const;

    std::unique_ptr<CmSimpleRegionDetector> Clone() const { return std::make_unique<CmSimpleRegionDetector>(*this); }

private:
    double mNoiseSensitivity = 0;
};

}  // namespace NmMediaProcessing
