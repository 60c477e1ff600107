// The checks that all motion detectors apply to the two images that they compare. Thread-safe.
#pragma once

#include "MediaProcessing/Image/Image.h"

namespace NmMediaProcessing {

struct CmDetectorHelpers {
    // Throws CmIntegrityError, with InvalidInput if the images do not match and InvalidState if they have no luminance.
    static void ValidateImageCompatibility(const CmImage& a, const CmImage& b);
};

}  // namespace NmMediaProcessing
