// Mirrors an image's pixels and notes it in the orientation, so that the picture is shown as before.
//
// Where subsampled chroma of an odd size can't follow, the image becomes 4:2:2 or 4:4:4; NV12 becomes 4:2:0. Failures:
// as CmImage and CmImageBufferHelpers.
#pragma once

#include "MediaProcessing/Image/Image.h"
#include "Primitives/Pixels/Pixels.h"

namespace NmMediaProcessing {

void MirrorImage(CmImage& image, NmPixels::SmAxis axis);
// Input and output may be the same object.
void MirrorImage(const CmImage& input, CmImage& output, NmPixels::SmAxis axis);

}  // namespace NmMediaProcessing
