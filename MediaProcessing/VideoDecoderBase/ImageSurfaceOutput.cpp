/*
 * Wraps a decoded image in a surface from a pool made on the first call, sized for the
 * configuration's target box if there is one.
 */
#include "MediaProcessing/VideoDecoderBase/ImageSurfaceOutput.h"

#include "MediaProcessing/DxSurface/DxSurfacePool.h"
#include "MediaProcessing/VideoDecoderBase/ResolutionChecker.h"

namespace NmMediaProcessing {

DxSurfacePtr CmImageSurfaceOutput::MakeSurface(const CmImage& image, const SmVideoDecoderConfiguration& configuration) {
    // Later calls keep this pool, even if their configuration has another value for surfaceOutput.
    if (!mPool) {
        auto& graphics = NmHardwareInformation::CmDX11Information::GetInstance();
        mPool = CmDxSurfacePool::Create(std::make_shared<CmImageDxSurfaceFactory>(
            configuration.surfaceOutput ? graphics.CreateDeviceWithMostDisplaysAttached()
                                        : graphics.GetSharedDefaultDevice()));
    }
    SmResolution size{static_cast<std::int32_t>(image.GetWidth()), static_cast<std::int32_t>(image.GetHeight())};
    // Without a target the computation would apply the scale divisor a second time: a picture 1920
    // wide with divisor 2 arrives here as 960 and would become 480.
    if (configuration.HasTarget())
        size = CmResolutionChecker::ComputeOutputResolution(configuration, size.width, size.height);

    DxSurfacePtr surface;
    mPool->AcquireSurface(surface, static_cast<std::uint64_t>(size.width), static_cast<std::uint64_t>(size.height),
                          image.GetColorFormat() == SmColorFormat::Gray ? SmTextureFormat::Gray : SmTextureFormat::BGRA,
                          image.GetAttributes().subColorFormat, SmTextureKind::ShaderResource);
    surface->SetImage(image);
    return surface;
}

}  // namespace NmMediaProcessing
