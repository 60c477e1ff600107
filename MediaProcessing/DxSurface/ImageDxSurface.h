// A surface that holds an image and uploads it only when somebody needs the texture.
//
// SetImage shares the image's planes and GetImage hands them out again, so a stream that is read as images never
// creates a texture. The upload leaves the attributes alone; the picture size stays that of the image.
//
// Threads and failures: as CmDxSurface. After a failed upload the surface still holds its image.
#pragma once

#include "MediaProcessing/DxSurface/DxSurface.h"

namespace NmMediaProcessing {

class CmImageDxSurface : public CmDxSurface {
public:
    CmImageDxSurface(std::uint64_t width, std::uint64_t height, SmTextureFormat format, SmSubColorFormat subColorFormat,
                     DX11DeviceInfoPtr device, SmTextureKind kind);

    void SetImage(const CmImage& image) override;
    // Replaces the held image by another form of the same picture, whose attributes stay as they are.
    void ReplaceImage(const CmImage& image) { mImage = image; }
    // Before the upload, this returns the held image in its own size and format, whatever `toPlanar420` is.
    void GetImage(CmImage& image, bool toPlanar420) override;
    NmPlatform::TexturePtr GetTexture() override;
    void ResetPicture() noexcept override;

private:
    CmImage mImage;  // Empty once it has been uploaded.
};

}  // namespace NmMediaProcessing
