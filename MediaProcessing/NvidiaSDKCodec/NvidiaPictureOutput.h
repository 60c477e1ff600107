// Turns the pictures that NVDEC has decoded into the surfaces that the caller receives.
//
// CreateOutputSurface runs while the picture is mapped: it copies or scales it into card memory of its own and converts
// it to the selected colours. Deliver later moves that memory into a texture, or into an image in host memory. NV12
// always takes the second way.
//
// Not thread-safe, and the card's context must be current. Failures: NmError::CmError.
#pragma once

#include <cstdint>
#include <memory>

#include "MediaProcessing/DxSurface/DxSurfacePool.h"
#include "MediaProcessing/NvidiaSDKCodec/NvidiaDxSurface.h"
#include "MediaProcessing/NvidiaSDKCodec/NvidiaImageTransformer.h"
#include "MediaProcessing/VideoCodecCommon/VideoDecoderConfiguration.h"

namespace NmMediaProcessing {

// The values of SmVideoDecoderConfiguration::outputColor. Others act like NV12.
enum class SmOutputColorSelection : std::uint32_t {
    Automatic = 0,  // BGRA for textures, planar 4:2:0 for images.
    Planar = 1,
    NV12 = 2,
    BGRA = 3,
    Gray = 4
};

using NvidiaSurfacePtr = std::shared_ptr<CmNvidiaDxSurface>;

class CmNvidiaPictureOutput {
public:
    // Every call reads the configuration, so it must outlive this object. The adapter may be NoAdapter.
    CmNvidiaPictureOutput(const SmVideoDecoderConfiguration& configuration, std::int32_t adapterIndex,
                          SmSubColorFormat range);

    // When this returns or throws, the card no longer reads the mapped picture.
    NvidiaSurfacePtr CreateOutputSurface(const SmCardRows& mapped, SmSurfaceSize size);
    // The result has the surface's attributes.
    DxSurfacePtr Deliver(const NvidiaSurfacePtr& surface);

private:
    class CmStreamWork;

    static void DestroyStream(SmCudaStream stream) { Cuda().DestroyStream(stream); }

    SmOutputColorSelection GetSelection() const { return SmOutputColorSelection{mConfiguration.outputColor}; }
    SmTextureFormat GetOutputFormat() const;
    bool IsDownscaling(SmSurfaceSize size, SmSurfaceSize& outputSize) const;
    NvidiaSurfacePtr CopyToStagingSurface(const SmCardRows& mapped, SmSurfaceSize size);
    NvidiaSurfacePtr Convert(const CmNvidiaDxSurface& staging, SmTextureFormat format);
    void ConvertNvidiaSurfaceToCmImage(CmImage& image, const CmNvidiaDxSurface& surface);

    const SmVideoDecoderConfiguration& mConfiguration;
    const SmSubColorFormat mRange;
    const SmSharing mSharing;
    CmOwnedHandle<SmCudaStream, DestroyStream> mStream;
    std::shared_ptr<CmDxSurfacePool> mStagingPool, mOutputPool, mImagePool;
    SmSurfaceSize mSurfaceSize;  // Of the latest picture on the card.
};

}  // namespace NmMediaProcessing
