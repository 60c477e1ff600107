// Turns and mirrors the pixels of an image until they are stored in the orientation wanted.
//
// Where subsampled chroma can't follow, the format changes: a turned 4:2:2 image becomes 4:4:4, and so may 4:2:0 of odd
// sizes. NV12 becomes 4:2:0. The result's orientation is the target's normalised form.
//
// Threads: as ImImageTransformation. Failures: NmError::CmIntegrityError of code 1 when an interlaced image would have
// to be turned; mirroring one is possible.
#pragma once

#include <memory>

#include "MediaProcessing/Image/BaseImageTransformation.h"

namespace NmMediaProcessing {

class CmNormalizeImageOrientation : public CmBaseImageTransformation<ImImageTransformation> {
public:
    // Upright unless said otherwise.
    explicit CmNormalizeImageOrientation(const SmImageOrientation& target = {});

    void Execute(CmImage& image) override;
    void Execute(const CmImage& input, CmImage& output) override;
    std::unique_ptr<ImImageTransformation> Clone() const override;

private:
    const SmImageOrientation mTarget;  // normalised
};

}  // namespace NmMediaProcessing
