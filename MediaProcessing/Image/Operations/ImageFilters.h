// Noise filters. Both work on whole pixels, so subsampled images are converted to a format without subsampling.
//
// Threads and failures: as ImImageTransformation. An empty image is left unchanged.
#pragma once

#include <memory>

#include "MediaProcessing/Image/BaseImageTransformation.h"

namespace NmMediaProcessing {

// Replaces each sample by the median of itself and its four neighbours. 4:2:0 and 4:2:2 become 4:4:4.
class CmMedianFilter : public CmBaseImageTransformation<ImImageTransformation> {
public:
    using CmBaseImageTransformation::Execute;
    void Execute(const CmImage& input, CmImage& output) override;
    std::unique_ptr<ImImageTransformation> Clone() const override;
};

// Smooths flat areas and preserves edges. Gray and YCbCr images become RGB32.
class CmWienerFilter : public CmBaseImageTransformation<ImImageTransformation> {
public:
    using CmBaseImageTransformation::Execute;
    void Execute(const CmImage& input, CmImage& output) override;
    std::unique_ptr<ImImageTransformation> Clone() const override;
};

}  // namespace NmMediaProcessing
