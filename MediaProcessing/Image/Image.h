// A decoded picture: pixels, the attributes that travel with them and an extension that its owner understands.
//
//     CmImage image;
//     image.Allocate(1920, 1080, SmColorFormat::YCbCr420_Planar);
//     image.GetAttributes().timeStamp = time;     // after Allocate, which resets them
//     image.Transform(resize);
//
// Copying an image costs no pixel copy. Threads and failures: as CmBaseImage.
#pragma once

#include <memory>

#include "MediaProcessing/Image/BaseImage.h"
#include "MediaProcessing/Image/ImageAttributes.h"

namespace NmMediaProcessing {

class ImImageTransformation;

// Further data on an image, copied with it and never looked into.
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
    // Takes over all that describes the other image beside its pixels: attributes, extension and display size.
    // Operations call it after allocating their output.
    void CopyDescription(const CmImage& other);

    void Transform(ImImageTransformation& operation);
    void TransformTo(ImImageTransformation& operation, CmImage& output) const;

private:
    CmStandardImageAttributes mAttributes;
    std::unique_ptr<ImImageExtension> mExtension;
};

}  // namespace NmMediaProcessing
