// The dewarper for surfaces. It draws the input texture through the lens's mesh and reads nothing back.
//
// Threads: one at a time. Failures: as CmImmerVision, and NmError::CmError if the device fails.
#pragma once

#include "MediaProcessing/DxSurface/DxSurface.h"
#include "MediaProcessing/ImmerVision/ImmerVision.h"
#include "MediaProcessing/Transformation/DxTransformation.h"

namespace NmMediaProcessing {

class CmImmerVisionDirectX11 : public CmImmerVision {
public:
    using CmImmerVision::Transform;
    // Replaces the surface by a BGRA surface with the view and the input's attributes. An NV12 surface is left as it
    // is, and so is any surface if this throws.
    void Transform(DxSurfacePtr& surface);

private:
    CmDxTransformationHelper mHelper;
};

}  // namespace NmMediaProcessing
