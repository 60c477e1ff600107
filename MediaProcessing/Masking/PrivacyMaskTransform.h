// Draws a privacy mask into an image in memory: it first blurs, and then fills the solid cells.
//
// The mask describes the upright picture, so it covers the same part of the scene in every orientation. Images that
// share their planes with the masked one keep their pixels.
//
// Threads: as ImImageTransformation. Failures: NmError::CmError, for an empty image and for a solid mask on NV12. After
// a failure the image may be only partly masked and must not be shown; the transform remains usable.
#pragma once

#include <cstdint>
#include <map>
#include <memory>

#include "MediaProcessing/Image/BaseImageTransformation.h"
#include "MediaProcessing/Masking/PrivacyMaskLayout.h"
#include "Primitives/Pixels/Pixels.h"

namespace NmMediaProcessing {

class CmPrivacyMaskTransform : public CmBaseImageTransformation<ImImageTransformation> {
public:
    CmPrivacyMaskTransform(CmPrivacyMaskLayout mask, bool skipRemovable);

    using CmBaseImageTransformation::Execute;
    void Execute(CmImage& image) override;
    std::unique_ptr<ImImageTransformation> Clone() const override;

    // While this is set, the cells of removable methods stay visible.
    void SetSkipRemovable(bool skipRemovable) { mSkipRemovable = skipRemovable; }

private:
    void Blur(CmImage& image);
    void BlurNV12(CmImage& image);
    void BlurPlane(CmImage& image, std::uint64_t index);
    void FillSolids(CmImage& image);
    void UpdateSolidColors(SmColorFormat format, SmSubColorFormat subFormat);

    const CmPrivacyMaskLayout mMask;
    bool mSkipRemovable;
    // The colour of each solid method by selector, with its components in the order of the format below.
    std::map<std::uint8_t, NmPixels::SmColor> mSolidColors;
    SmColorFormat mColorFormat = SmColorFormat::None;
    SmSubColorFormat mSubColorFormat = SmSubColorFormat::NotApplicable;
};

}  // namespace NmMediaProcessing
