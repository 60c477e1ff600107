// A decoded picture: its pixels, its attributes, and an optional extension that only its creator interprets.
//
//     CmImage image;
//     image.Allocate(1920, 1080, SmColorFormat::YCbCr420_Planar);
//     image.GetAttributes().timeStamp = time;     // After Allocate, which resets the attributes.
//     image.Transform(resize);
//
// Copying an image does not copy its pixels. Threads and failures: as CmBaseImage.
#pragma once

#include <memory>

#include "MediaProcessing/Image/BaseImage.h"
#include "MediaProcessing/Image/ImageAttributes.h"

namespace NmMediaProcessing {

class ImImageTransformation;

// Opaque data that is attached to an image and copied with it.
class ImImageExtension {
public:
    virtual ~ImImageExtension() = default;
    virtual std::unique_ptr<ImImageExtension> Clone() const = 0;
};

class CmImage : public CmBaseImage {
public:
    CmImage() = default;
    CmImage(const CmImage& other);
    explicit CmImage(std::unique_ptr<ImImageMemoryAllocation> allocator) : CmBaseImage(std::move(allocator)) {}
    CmImage& operator=(const CmImage& other);

    void Reset() override;

    CmStandardImageAttributes& GetAttributes() { return mAttributes; }
    const CmStandardImageAttributes& GetAttributes() const { return mAttributes; }
    void SetAttributes(const CmStandardImageAttributes& attributes) { mAttributes = attributes; }
    const ImImageExtension* GetExtension() const { return mExtension.get(); }
    void SetExtension(std::unique_ptr<ImImageExtension> extension) { mExtension = std::move(extension); }
    // Copies the other image's attributes, extension and display size. Operations call this after allocating their
    // output.
    void CopyDescription(const CmImage& other);

    void Transform(ImImageTransformation& operation);
    void TransformTo(ImImageTransformation& operation, CmImage& output) const;

private:
    CmStandardImageAttributes mAttributes;
    std::unique_ptr<ImImageExtension> mExtension;
};

}  // namespace NmMediaProcessing
