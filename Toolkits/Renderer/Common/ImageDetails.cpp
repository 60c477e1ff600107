/*
 * Builds the record of an image without a picture and tells how large an image's texture is.
 */
#include "Toolkits/Renderer/Common/ImageDetails.h"

#include "MediaProcessing/DxSurface/DxSurface.h"

namespace NmToolkit {

CmImageDetails CmImageDetails::MakeBlank(std::uint32_t status, std::uint32_t synchronizationTag, std::int64_t time) {
    CmImageDetails blank;
    blank.status = status;
    blank.synchronizationTag = synchronizationTag;
    blank.time = blank.previousFrameTime = blank.nextFrameTime = time;
    return blank;
}

SmPixelSize CmImageDetails::GetTextureSize() const {
    // MakeBlank leaves the surface null, so it has to be tested before it is asked for its size.
    if (!surface) return {1, 1};
    const NmMediaProcessing::SmSurfaceSize size = surface->GetTextureSize();
    return {static_cast<std::int32_t>(size.width), static_cast<std::int32_t>(size.height)};
}

}  // namespace NmToolkit
