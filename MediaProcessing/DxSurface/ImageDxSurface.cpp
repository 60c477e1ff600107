/*
 * Keeps a set image in mImage until someone asks for the texture, and mImage's validity decides
 * who answers. While it is valid, GetImage hands it out directly. GetTexture writes it into the
 * texture and clears it, after which the base class serves both calls.
 */
#include "MediaProcessing/DxSurface/ImageDxSurface.h"

#include <utility>

namespace NmMediaProcessing {

CmImageDxSurface::CmImageDxSurface(std::uint64_t width, std::uint64_t height, SmTextureFormat format,
                                   SmSubColorFormat subColorFormat, DX11DeviceInfoPtr device, SmTextureKind kind) {
    Initialize(std::move(device), width, height, kind, subColorFormat, format);
}

void CmImageDxSurface::SetImage(const CmImage& image) {
    mImage = image;
    TakeAttributes(image);
}

void CmImageDxSurface::GetImage(CmImage& image, bool toPlanar420) {
    if (!mImage.IsValid()) return CmDxSurface::GetImage(image, toPlanar420);
    image = mImage;
    // No upload has converted the pixels yet, so the held image's own sub colour format is passed
    // on.
    GiveAttributes(image, mImage.GetAttributes().subColorFormat);
}

NmPlatform::TexturePtr CmImageDxSurface::GetTexture() {
    if (!HasTexture()) CreateTexture();
    if (mImage.IsValid()) {
        // The interlacing format decides how the image is scaled and converted, and may have been set since.
        GiveAttributes(mImage, mImage.GetAttributes().subColorFormat);
        WritePixels(mImage);
        mImage.Reset();
    }
    return CmDxSurface::GetTexture();
}

void CmImageDxSurface::ResetPicture() noexcept {
    CmDxSurface::ResetPicture();
    mImage.Reset();
}

}  // namespace NmMediaProcessing
