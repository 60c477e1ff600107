// Brings any decoded surface into its normal form: progressive, upright, in the output format and at the target size.
//
//     CmDxNormalTransformers transformers;
//     transformers.SetTargetSize({1280, 720});
//     transformers.Normalize(surface);
//
// The steps run in this order: deinterlace, convert and scale, turn. So the target size is that of the picture as it is
// stored, and a quarter turn exchanges its sides. The surface that was passed in is never written to.
//
// Threads: one at a time. Failures: NmError::CmError; the surface is then the result of the last completed step.
#pragma once

#include <cstdint>
#include <memory>

#include "MediaProcessing/Transformation/DxStandardTransformations.h"

namespace NmMediaProcessing {

class CmDxNormalTransformers {
public:
    CmDxNormalTransformers() = default;
    CmDxNormalTransformers(const CmDxNormalTransformers&) = delete;
    CmDxNormalTransformers& operator=(const CmDxNormalTransformers&) = delete;
    virtual ~CmDxNormalTransformers() = default;

    void SetTargetSize(SmSurfaceSize size) { mTargetSize = size; }
    SmSurfaceSize GetTargetSize() const { return mTargetSize; }
    // BGRA, which is the default, or Gray.
    void SetOutputFormat(SmTextureFormat format) { mOutputFormat = format; }
    void SetMethod(SmDeinterlacingMethod method) { mDeinterlacing.SetMethod(method); }

    // Replaces the surface by its normal form and sets a sync point. A null or normal surface is left alone.
    void Normalize(DxSurfacePtr& surface);
    // The steps alone, for a derived class that has given the helper the surface's device. At least one pass runs.
    void Process(DxSurfacePtr& surface);
    // Normalize calls this when the device changes.
    virtual void ReleaseResources();

    bool IsSizeDifferent(const DxSurfacePtr& surface) const { return surface->GetTextureSize() != mTargetSize; }
    // On both sides.
    bool IsTargetLarger(const DxSurfacePtr& surface) const;
    bool IsFormatDifferent(const DxSurfacePtr& surface) const { return surface->GetFormat() != mOutputFormat; }
    static bool IsNV12(const DxSurfacePtr& surface) { return surface->GetFormat() == SmTextureFormat::NV12; }
    static bool NeedsRotation(const DxSurfacePtr& surface) { return surface->GetOrientation() != SmImageOrientation(); }
    static bool IsInterlaced(const DxSurfacePtr& surface) {
        return surface->GetInterlacingFormat() != SmInterlacing::Progressive;
    }
    // The picture size, enlarged by the pixel aspect ratio unless the aspect factor is 1.
    static SmSurfaceSize GetDisplaySize(const DxSurfacePtr& surface);

protected:
    const std::shared_ptr<CmDxTransformationHelper>& GetHelper() const { return mHelper; }

private:
    void Convert(DxSurfacePtr& surface, SmSurfaceSize size);

    const std::shared_ptr<CmDxTransformationHelper> mHelper = std::make_shared<CmDxTransformationHelper>();
    SmSurfaceSize mTargetSize{CmDxTransformationHelper::NotSet, CmDxTransformationHelper::NotSet};
    SmTextureFormat mOutputFormat = SmTextureFormat::BGRA;
    CmDxBasicTransformation mConversion{mHelper};
    CmDxDeinterlacing mDeinterlacing{mHelper};
    CmDxRotationAndFlip mRotation{mHelper};
};

}  // namespace NmMediaProcessing
