// What all motion detectors need of the two images that they compare. Threads: any.
#pragma once

#include "MediaProcessing/Image/Image.h"

namespace NmMediaProcessing {

struct CmDetectorHelpers {
    // Throws CmIntegrityError: code 3 for images that do not go together, 1 for a format without luminance.
    static void ValidateImageCompatibility(const CmImage& a, const CmImage& b);
};

}  // namespace NmMediaProcessing
