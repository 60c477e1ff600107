// Where an overlay lies on an image and how large it is: the common part of all overlays.
//
// A placement speaks of the upright picture, as it is shown. Frames may be stored turned or mirrored: overlays are
// brought into the frame's orientation and drawn there, so that a logo at the top left is shown at the top left.
//
// An overlay prepares its picture once and draws it on every frame that follows, until the frames change in a way that
// IsOverlayMatching notices.
//
// Threads: as ImImageTransformation. Failures: NmError::CmIntegrityError of code 2 for placements that contradict
// themselves, for interlaced frames, and for overlays that would become larger than an image can be.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>

#include "MediaProcessing/Image/BaseImageTransformation.h"
#include "MediaProcessing/Image/Operations/ImageCrop.h"
#include "MediaProcessing/Image/StaticImageAllocator.h"

namespace NmMediaProcessing {

// Bits of a placement. Without an alignment the overlay is centred in that direction.
enum SmOverlayFlag : std::uint32_t {
    AlignLeft = 1,
    AlignRight = 2,
    AlignTop = 4,
    AlignBottom = 8,
    ScaleWithImage = 16,         // the overlay is as large as the frame times the scaling factor
    IgnorePixelAspectRatio = 32  // scaled, it takes the frame's shape; not scaled, it keeps its size in pixels
};

struct SmOverlayPlacement {
    SmOverlayPlacement() = default;
    explicit SmOverlayPlacement(std::uint32_t placementFlags) : flags(placementFlags) {}

    double scalingFactor = 1.0;
    // The exact place of the top left corner, as shares of the frame from 0 to 1. It needs AlignLeft and AlignTop; -1
    // stands for "not given", and for 0 when only the other one is given.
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
    enum class SmQuality { Fast, Standard, High };  // how overlays are scaled
    enum class SmClip { No, ToTarget };

    explicit CmBaseOverlayTransformation(const SmOverlayPlacement& placement);

    std::unique_ptr<ImImageTransformation> Clone() const override { return CloneOverlay(); }

    const SmOverlayPlacement& GetPlacement() const { return mPlacement; }
    // The size of the overlay in the target's stored pixels.
    SmSize GetActualOverlaySize(const CmImage& target, const CmImage& overlay, SmClip clip) const;
    // Whether the result of an earlier CreateScaledOverlay can be drawn on this target.
    bool IsOverlayMatching(const CmImage& target, const CmImage& overlay, const CmImage& prepared) const;
    // The overlay in the target's orientation and size, without what would lie outside. It keeps its colour format,
    // unless subsampled chroma can't follow.
    CmImage& CreateScaledOverlay(CmImage& result, const CmImage& target, const CmImage& overlay,
                                 SmQuality quality) const;
    // Where the prepared overlay lies in the stored pixels of a target of that size.
    SmRectangle GetOverlayRectangle(const SmSize& target, const CmImage& prepared) const;

protected:
    // What stays of a picture that is larger than the room for it: the part at the edges that it keeps to. Both sizes
    // are those of pictures stored in that orientation.
    SmRectangle GetKeptPart(const SmSize& whole, const SmSize& room, const SmImageOrientation& orientation) const;
    static bool HasSameFormat(const CmImage& a, const CmImage& b) {
        return a.GetColorFormat() == b.GetColorFormat() &&
               a.GetAttributes().subColorFormat == b.GetAttributes().subColorFormat;
    }
    static bool HasSameSize(const CmImage& a, const CmImage& b) {
        return a.GetWidth() == b.GetWidth() && a.GetHeight() == b.GetHeight();
    }

private:
    // Without regard to what would lie outside. The aspect ratio is that of the overlay's pixels in the target's.
    SmSize GetWantedSize(const SmSize& target, const SmSize& overlay, double aspectRatio) const;
    bool IsPlacedExactly() const { return mPlacement.x != -1.0 || mPlacement.y != -1.0; }

    const SmOverlayPlacement mPlacement;
};

// The part of a frame that a prepared overlay covers, as views of the frame's own pixels. A view lives as long as this
// object, or until it is asked for again.
class CmOverlayRegion {
public:
    CmOverlayRegion(const CmBaseOverlayTransformation& overlay, const CmImage& overlayImage)
        : mOverlay(overlay), mOverlayImage(overlayImage) {}

    // Writing to it changes the target, whose memory is un-shared by this call.
    ImImageMemoryAllocation& GetWriteableRegion(ImImageMemoryAllocation& target);
    const ImImageMemoryAllocation& GetReadOnlyRegion(const ImImageMemoryAllocation& source);

private:
    void CropToOverlayRegion(CmStaticImageAllocator& region) const;

    const CmBaseOverlayTransformation& mOverlay;
    const CmImage& mOverlayImage;
    std::optional<CmStaticImageAllocator> mWriteable, mReadOnly;
};

}  // namespace NmMediaProcessing
