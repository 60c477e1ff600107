// Chooses a motion sensitivity that is just too low for the noise between two images.
//
// Thread-safe. Failures: as CmDetectorHelpers::ValidateImageCompatibility.
#pragma once

#include "MediaProcessing/Image/Image.h"

namespace NmMediaProcessing {

struct CmMotionSensitivityThreshold {
    static constexpr double LowestSensitivity = 0.6;

    // Returns a value from LowestSensitivity to 1.
    static double GetMotionSensitivityThreshold(const CmImage& reference, const CmImage& current);
};

}  // namespace NmMediaProcessing
