// Mirror the stored pixels. The orientation changes along, so that the picture is still shown as before.
//
// Where subsampled chroma can't follow, the format changes: 4:2:0 of an odd height, or with a field of one, becomes
// 4:2:2 when flipped vertically, 4:2:0 and 4:2:2 of an odd width become 4:4:4 when flipped horizontally. NV12 becomes
// 4:2:0.
//
// Threads and failures: as ImImageTransformation.
#pragma once

#include <memory>

#include "MediaProcessing/Image/BaseImageTransformation.h"

namespace NmMediaProcessing {

class CmImageFlipVertically : public CmBaseImageTransformation<ImImageTransformation> {
public:
    void Execute(CmImage& image) override;
    void Execute(const CmImage& input, CmImage& output) override;
    std::unique_ptr<ImImageTransformation> Clone() const override;
};

class CmImageFlipHorizontally : public CmBaseImageTransformation<ImImageTransformation> {
public:
    void Execute(CmImage& image) override;
    void Execute(const CmImage& input, CmImage& output) override;
    std::unique_ptr<ImImageTransformation> Clone() const override;
};

}  // namespace NmMediaProcessing
