// Rotates and mirrors an image's pixels so that they are stored in the target orientation.
//
// The format changes if subsampled chroma cannot be moved exactly: a rotated 4:2:2 image becomes 4:4:4, and 4:2:0 of
// odd size may too. NV12 becomes 4:2:0. The result's orientation is the normalized form of the target.
//
// Threads: as ImImageTransformation. Failures: NmError::CmIntegrityError (InvalidState) if an interlaced image would
// have to be rotated. Mirroring an interlaced image works.
#pragma once

#include <memory>

#include "MediaProcessing/Image/BaseImageTransformation.h"

namespace NmMediaProcessing {

class CmNormalizeImageOrientation : public CmBaseImageTransformation<ImImageTransformation> {
public:
    // The default target is upright.
    explicit CmNormalizeImageOrientation(const SmImageOrientation& target = {});

    void Execute(CmImage& image) override;
    void Execute(const CmImage& input, CmImage& output) override;
    std::unique_ptr<ImImageTransformation> Clone() const override;

private:
    const SmImageOrientation mTarget;  // In normalized form.
};

}  // namespace NmMediaProcessing
