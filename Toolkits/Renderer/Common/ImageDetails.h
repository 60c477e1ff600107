// One finished picture on its way from a source's image queue to the render thread.
//
// Copies share the surface. The surface no longer changes, and everything that describes the picture is in
// this record, so the render thread needs neither a lock nor the decoder.
#pragma once

#include <cstdint>
#include <memory>

#include "Toolkits/Renderer/Common/RenderingParameters.h"

namespace NmMediaProcessing {
class CmDxSurface;
}

namespace NmToolkit {

class CmImageDetails {
public:
    // An image without a picture, which is drawn as one black pixel.
    static CmImageDetails MakeBlank(std::uint32_t status, std::uint32_t synchronizationTag, std::int64_t time);

    // The size in the back buffer.
    SmPixelSize GetTextureSize() const;

    std::shared_ptr<NmMediaProcessing::CmDxSurface> surface;  // Upright BGRA, or null for a blank.
    SmPixelSize imageSize{1, 1};                              // The display size of the upright video.
    std::int64_t time = 0;
    std::int64_t previousFrameTime = 0, nextFrameTime = 0;  // Equal to `time` if there is no such neighbour.
    std::uint32_t synchronizationTag = 0;
    std::uint32_t decodingHardwareKind = ImRendererToolkit::DecodingHardwareKind::Other;
    std::uint32_t status = ImageStatus::Ordinary;
    std::uint32_t codec = 0;  // An SmVideoCodec value.
    // An image is drawn only if this matches the mode that the host asked for last.
    bool isLive = true;
    bool hasLiftedMask = false;  // The picture may show what a removable mask hides.
};

}  // namespace NmToolkit
