// Turns a decoded surface into what a host may see: BGRA, progressive, upright, at the wanted size and masked.
//
// The surface that was passed in is never changed, because a decoder may still have it in its cache.
//
// Threads: one at a time. Failures: NmError::CmError, or std::logic_error for an invalid mask. No surface is returned
// then, so a picture whose mask cannot be drawn cannot be shown by mistake.
#pragma once

#include <memory>
#include <optional>

#include "MediaProcessing/MaskingDx/PrivacyMaskTransformDx.h"
#include "MediaProcessing/Transformation/DxNormalTransformers.h"
#include "Toolkits/Framework/Properties/PrivacyMaskProperty.h"
#include "Toolkits/Renderer/Common/RenderingParameters.h"

namespace NmToolkit {

class CmDxSurfaceTransformer : private NmMediaProcessing::CmDxNormalTransformers {
public:
    using DxSurfacePtr = NmMediaProcessing::DxSurfacePtr;

    // Takes the deinterlacing mode and the mask option.
    explicit CmDxSurfaceTransformer(const SmImageRenderingParameters& parameters) { SetParameters(parameters); }
    void SetParameters(const SmImageRenderingParameters& parameters);

    // The size of the upright picture in square pixels.
    static SmPixelSize GetUprightDisplaySize(const DxSurfacePtr& decoded);

    // The size is that of the upright result. Without one, the picture keeps its pixels. The mask may be null.
    DxSurfacePtr Transform(const DxSurfacePtr& decoded, std::optional<SmPixelSize> size, const CmSharedMaskGrid& mask);

private:
    void ReleaseResources() override;
    DxSurfacePtr Upload(NmMediaProcessing::CmDxSurface& decoded);
    void ApplyMask(DxSurfacePtr& surface, const CmSharedMaskGrid& mask);

    bool mRemovableMasksLifted = false;
    CmSharedMaskGrid mPreparedMask;  // What mMasking was made from.
    std::unique_ptr<NmMediaProcessing::CmPrivacyMaskTransformDx> mMasking;
};

}  // namespace NmToolkit
