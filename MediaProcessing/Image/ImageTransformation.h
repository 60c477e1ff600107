// The interfaces of image operations. An operation is configured by its constructor and can then be applied to any
// number of images.
//
// Threads: an operation is not thread-safe, because it keeps scratch memory and caches. Its clones are independent.
// Failures: these depend on the operation. An image that is processed in place is unchanged after a failure, unless the
// operation says otherwise.
#pragma once

#include <cstdint>
#include <list>
#include <memory>

namespace NmMediaProcessing {

class CmImage;

// The bits for AddFlags, which CmImageResize and CmImageBoundingRectangleResize use. Other bits are stored but ignored.
enum SmTransformationFlag : std::uint32_t { HighQualityScaling = 2, FastScaling = 4 };

class ImImageTransformation {
public:
    virtual ~ImImageTransformation() = default;
    virtual void Execute(CmImage& image) = 0;
    // Input and output may be the same object.
    virtual void Execute(const CmImage& input, CmImage& output) = 0;
    virtual void AddFlags(std::uint32_t flags) = 0;
    // Returns an independent operation with the same parameters and flags. Caches are not copied.
    virtual std::unique_ptr<ImImageTransformation> Clone() const = 0;
};

// An operation that draws something onto images.
class ImImageOverlayTransformation : public ImImageTransformation {
public:
    virtual std::unique_ptr<ImImageOverlayTransformation> CloneOverlay() const = 0;
};

// An operation that shows part of a panoramic picture. Normalized values are clamped to the range 0 to 1.
class ImPanoramicImageTransformation : public ImImageTransformation {
public:
    // Returns how the camera is mounted: 0 on a wall, 1 on a ceiling, 2 on the ground.
    virtual std::uint32_t GetCameraPosition() const = 0;
    virtual void MoveView(double x, double y) = 0;
    virtual void SetNormalizedPosition(double pan, double tilt, double zoom) = 0;
    virtual void GetNormalizedPosition(double& pan, double& tilt, double& zoom) const = 0;
    // The positions are pan, tilt and zoom in degrees. A list that does not have three elements is ignored.
    virtual void GetPositions(std::list<double>& positions) const = 0;
    virtual void SetPositions(const std::list<double>& positions) = 0;
    // Points the view straight ahead with this normalized zoom.
    virtual void SetZoom(double zoom) = 0;
    virtual void SetFlipVertical(bool flip) = 0;
    // The width and height are rounded up to multiples of 4.
    virtual void SetOutputSize(std::uint64_t width, std::uint64_t height) = 0;
    // Prepares the mapping without producing a picture.
    virtual void Initialize(const CmImage& input) = 0;
    virtual void ZoomToRectangle(double x0, double x1, double y0, double y1, bool onInput) = 0;
};

}  // namespace NmMediaProcessing
