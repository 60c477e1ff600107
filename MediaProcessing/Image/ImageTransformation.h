// Operations on images: configured once by their constructors, then applied to any number of images.
//
// Threads: one call at a time per operation, since it keeps scratch memory and caches; clones may run at the same time.
// Failures: whatever the operation throws; an image given in place is then unchanged unless its operation says
// otherwise.
#pragma once

#include <cstdint>
#include <list>
#include <memory>

namespace NmMediaProcessing {

class CmImage;

// Bits of AddFlags, which CmImageResize and CmImageBoundingRectangleResize follow. Other bits are kept and mean
// nothing.
enum SmTransformationFlag : std::uint32_t { HighQualityScaling = 2, FastScaling = 4 };

class ImImageTransformation {
public:
    virtual ~ImImageTransformation() = default;
    virtual void Execute(CmImage& image) = 0;
    // Input and output may be the same object.
    virtual void Execute(const CmImage& input, CmImage& output) = 0;
    virtual void AddFlags(std::uint32_t flags) = 0;
    // An independent operation with the same parameters and flags; caches are not copied.
    virtual std::unique_ptr<ImImageTransformation> Clone() const = 0;
};

// An operation that draws something onto images.
class ImImageOverlayTransformation : public ImImageTransformation {
public:
    virtual std::unique_ptr<ImImageOverlayTransformation> CloneOverlay() const = 0;
};

// An operation that shows a part of a panoramic picture. Normalised values go from 0 to 1 and are clamped to that.
class ImPanoramicImageTransformation : public ImImageTransformation {
public:
    // Of the lens: 0 on a wall, 1 on a ceiling, 2 on the ground.
    virtual std::uint32_t GetCameraPosition() const = 0;
    virtual void MoveView(double x, double y) = 0;
    virtual void SetNormalizedPosition(double pan, double tilt, double zoom) = 0;
    virtual void GetNormalizedPosition(double& pan, double& tilt, double& zoom) const = 0;
    // Pan, tilt and zoom in degrees; a list of any other length than three is ignored.
    virtual void GetPositions(std::list<double>& positions) const = 0;
    virtual void SetPositions(const std::list<double>& positions) = 0;
    // Looks straight ahead with this normalised zoom.
    virtual void SetZoom(double zoom) = 0;
    virtual void SetFlipVertical(bool flip) = 0;
    // Each is rounded up to a multiple of 4.
    virtual void SetOutputSize(std::uint64_t width, std::uint64_t height) = 0;
    // Prepares the mapping without making a picture.
    virtual void Initialize(const CmImage& input) = 0;
    virtual void ZoomToRectangle(double x0, double x1, double y0, double y1, bool onInput) = 0;
};

}  // namespace NmMediaProcessing
