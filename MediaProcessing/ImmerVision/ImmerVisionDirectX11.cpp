/*
 * Sets the lens up for the surface's texture size, draws the texture through the lens mesh on the
 * device, and replaces the caller's pointer last, so that a throw on the way leaves it alone.
 */
#include "MediaProcessing/ImmerVision/ImmerVisionDirectX11.h"

#include <utility>

namespace NmMediaProcessing {

void CmImmerVisionDirectX11::Transform(DxSurfacePtr& surface) {
    RequireProgressive(surface->GetInterlacingFormat());
    const NmPixels::SmSize size = SetUp({surface->GetTextureSize().width, surface->GetTextureSize().height});
    const NmPlatform::TexturePtr input = surface->GetTexture();
    // The lens is already set up here, even if the surface is then skipped.
    if (!input || surface->GetFormat() == SmTextureFormat::NV12) return;

    mHelper.SetDeviceFromSurface(surface);
    mHelper.SetTargetSize(size.width, size.height);
    DxSurfacePtr output;
    mHelper.CreateSurface(output);
    throw_if_fail(mHelper.Dx11Device()->Device->DrawMesh(GetMesh(), *input, *output->GetTexture()));
    output->CopyAttributes(*surface);
    if (IsFlippedVertically()) output->SetOrientation({.verticalFlip = true});
    output->SetSyncPoint();
    surface = std::move(output);
}

}  // namespace NmMediaProcessing
