// The three transformations that make a decoded surface ready to show. Each chooses its program for every input.
//
// Threads and failures: as CmDxTransformation.
#pragma once

#include <cstdint>

#include "MediaProcessing/Transformation/DxTransformation.h"

namespace NmMediaProcessing {

// Converts a surface of any format to the helper's output format, and scales it to the helper's target size.
class CmDxBasicTransformation : public CmDxTransformation {
public:
    using CmDxTransformation::CmDxTransformation;

    void Execute(const DxSurfacePtr& input, DxSurfacePtr& output) override;
};

// Turns a surface upright. It sets the helper's target size, and does not take NV12.
class CmDxRotationAndFlip : public CmDxTransformation {
public:
    using CmDxTransformation::CmDxTransformation;

    void Execute(const DxSurfacePtr& input, DxSurfacePtr& output) override;
};

// Any other value acts as Weave.
enum class SmDeinterlacingMethod : std::uint32_t {
    Weave = 0,
    FirstField = 1,  // Only the earlier field is shown, each of its rows twice.
    SecondField = 2,
    Adaptive = 3,  // Weave, then replace or soften the rows that differ from their neighbours.
};

// Makes a surface progressive; a single field is scaled to twice its height. It sets the helper's target size, and does
// not take NV12.
class CmDxDeinterlacing : public CmDxTransformation {
public:
    using CmDxTransformation::CmDxTransformation;

    void SetMethod(SmDeinterlacingMethod method) { mMethod = method; }
    void Execute(const DxSurfacePtr& input, DxSurfacePtr& output) override;

private:
    SmDeinterlacingMethod mMethod = SmDeinterlacingMethod::Weave;
};

}  // namespace NmMediaProcessing
