// Operations that flip the stored pixels and update the orientation, so the picture is still displayed as before.
//
// The format changes if subsampled chroma cannot be flipped exactly. In a vertical flip, 4:2:0 becomes 4:2:2 if the
// picture or a field has an odd height. In a horizontal flip, 4:2:0 and 4:2:2 become 4:4:4 if the width is odd. NV12
// becomes 4:2:0.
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
