// The base class of all overlays. It computes their position and size on an image.
//
// A placement refers to the upright picture as it is displayed. If a frame is stored rotated or mirrored, the overlay
// is converted to that orientation before drawing, so a logo placed at the top left is displayed at the top left.
//
// An overlay prepares its picture once and reuses it until IsOverlayMatching detects that the frames have changed.
//
// Threads: as ImImageTransformation. Failures: NmError::CmIntegrityError (OutOfRange) for a contradictory placement, an
// interlaced frame, or an overlay that would exceed the maximum image size.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>

#include "MediaProcessing/Image/BaseImageTransformation.h"
#include "MediaProcessing/Image/Operations/ImageCrop.h"
#include "MediaProcessing/Image/StaticImageAllocator.h"

namespace NmMediaProcessing {

// The flags of a placement. Without an alignment flag for a direction, the overlay is centred in that direction.
enum SmOverlayFlag : std::uint32_t {
    AlignLeft = 1,
    AlignRight = 2,
    AlignTop = 4,
    AlignBottom = 8,
    ScaleWithImage = 16,         // The overlay's size is the frame's size times the scaling factor.
    IgnorePixelAspectRatio = 32  // A scaled overlay takes the frame's shape; an unscaled one keeps its pixel size.
};

struct SmOverlayPlacement {
    SmOverlayPlacement() = default;
    explicit SmOverlayPlacement(std::uint32_t placementFlags) : flags(placementFlags) {}

    double scalingFactor = 1.0;
    // The exact position of the top left corner, as fractions of the frame from 0 to 1. This requires AlignLeft and
    // AlignTop. -1 means unset; if only one of the two is set, the other counts as 0.
    double x = -1.0, y = -1.0;
    std::uint32_t flags = 0;
};

class CmBaseOverlayTransformation : public CmBaseImageTransformation<ImImageOverlayTransformation> {
public:
    struct SmSize {
        std::uint64_t width, height;

        bool operator==(const SmSize&) const = default;
    };
    using SmRectangle = CmImageCrop::SmRectangle;
    enum class SmQuality { Fast, Standard, High };  // The quality of overlay scaling.
    enum class SmClip { No, ToTarget };

    explicit CmBaseOverlayTransformation(const SmOverlayPlacement& placement);

    std::unique_ptr<ImImageTransformation> Clone() const override { return CloneOverlay(); }

    const SmOverlayPlacement& GetPlacement() const { return mPlacement; }
    // Returns the size of the overlay in the target's stored pixels.
    SmSize GetActualOverlaySize(const CmImage& target, const CmImage& overlay, SmClip clip) const;
    // Returns whether an earlier result of CreateScaledOverlay can be reused for this target.
    bool IsOverlayMatching(const CmImage& target, const CmImage& overlay, const CmImage& prepared) const;
    // Converts the overlay to the target's orientation and size, and clips it to the target. It keeps its colour format
    // unless that would split subsampled chroma.
    CmImage& CreateScaledOverlay(CmImage& result, const CmImage& target, const CmImage& overlay,
                                 SmQuality quality) const;
    // Returns the position of the prepared overlay in the stored pixels of a target of that size.
    SmRectangle GetOverlayRectangle(const SmSize& target, const CmImage& prepared) const;

protected:
    // Returns the part that remains of a picture that is too large for the room, which is the part at the edges that it
    // is aligned to. Both sizes refer to pictures stored in the given orientation.
    SmRectangle GetKeptPart(const SmSize& whole, const SmSize& room, const SmImageOrientation& orientation) const;
    static bool HasSameFormat(const CmImage& a, const CmImage& b) {
        return a.GetColorFormat() == b.GetColorFormat() &&
               a.GetAttributes().subColorFormat == b.GetAttributes().subColorFormat;
    }
    static bool HasSameSize(const CmImage& a, const CmImage& b) {
        return a.GetWidth() == b.GetWidth() && a.GetHeight() == b.GetHeight();
    }

private:
    // Returns the size before clipping. aspectRatio is the shape of the overlay's pixels measured in the target's
    // pixels.
    SmSize GetWantedSize(const SmSize& target, const SmSize& overlay, double aspectRatio) const;
    bool IsPlacedExactly() const { return mPlacement.x != -1.0 || mPlacement.y != -1.0; }

    const SmOverlayPlacement mPlacement;
};

// Provides views of the part of a frame that a prepared overlay covers. A view is valid until it is requested again or
// this object is destroyed.
class CmOverlayRegion {
public:
    CmOverlayRegion(const CmBaseOverlayTransformation& overlay, const CmImage& overlayImage)
        : mOverlay(overlay), mOverlayImage(overlayImage) {}

    // Writing to the view changes the target. This call makes the target's memory private if it was shared.
    ImImageMemoryAllocation& GetWriteableRegion(ImImageMemoryAllocation& target);
    const ImImageMemoryAllocation& GetReadOnlyRegion(const ImImageMemoryAllocation& source);

private:
    void CropToOverlayRegion(CmStaticImageAllocator& region) const;

    const CmBaseOverlayTransformation& mOverlay;
    const CmImage& mOverlayImage;
    std::optional<CmStaticImageAllocator> mWriteable, mReadOnly;
};

}  // namespace NmMediaProcessing
