// Mirrors an image's pixels and updates its orientation, so the picture is still displayed as before.
//
// A subsampled image of odd size may become 4:2:2 or 4:4:4, and NV12 becomes 4:2:0.
// Failures: as CmImage and CmImageBufferHelpers.
#pragma once

#include "MediaProcessing/Image/Image.h"
#include "Primitives/Pixels/Pixels.h"

namespace NmMediaProcessing {

void MirrorImage(CmImage& image, NmPixels::SmAxis axis);
// Input and output may be the same object.
void MirrorImage(const CmImage& input, CmImage& output, NmPixels::SmAxis axis);

}  // namespace NmMediaProcessing
