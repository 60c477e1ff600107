// Filters against noise. Both work on whole pixels: subsampled images come out in a format without subsampling.
//
// Threads and failures: as ImImageTransformation. An image without pixels stays as it is.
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

// Smooths where the picture is flat and keeps its edges. Gray and YCbCr images become RGB32.
class CmWienerFilter : public CmBaseImageTransformation<ImImageTransformation> {
public:
    using CmBaseImageTransformation::Execute;
    void Execute(const CmImage& input, CmImage& output) override;
    std::unique_ptr<ImImageTransformation> Clone() const override;
};

}  // namespace NmMediaProcessing
