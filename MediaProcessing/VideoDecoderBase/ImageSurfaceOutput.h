// Puts the images of a decoder on pooled surfaces. A surface shares the image's pixels and makes its texture only if
// somebody asks for it; that texture is shrunk to the configuration's target size.
//
// Not thread-safe, but the surfaces may outlive this object and be released on any thread. Failures: those of device
// and surface creation.
#pragma once

#include <memory>

#include "MediaProcessing/Image/Image.h"
#include "MediaProcessing/VideoCodecCommon/VideoDecoderConfiguration.h"

namespace NmMediaProcessing {

class CmDxSurface;
class CmDxSurfacePool;

class CmImageSurfaceOutput {
public:
    // The image must already be divided by the scale divisor.
    std::shared_ptr<CmDxSurface> MakeSurface(const CmImage& image, const SmVideoDecoderConfiguration& configuration);

private:
    std::shared_ptr<CmDxSurfacePool>
        mPool;  // Created on first use, on the device that the configuration then calls for.
};

}  // namespace NmMediaProcessing
