// The makers of the picture stages that differ only in their operation. See CmTransformationMaker.
#pragma once

#include "Toolkits/Processing/Pictures/ImageTransform.h"

namespace NmToolkit {

CmTransformationPtr MakeResize(CmStageSettings& settings);
CmTransformationPtr MakeBoxedResize(CmStageSettings& settings);
CmTransformationPtr MakeFilledResize(CmStageSettings& settings);
CmTransformationPtr MakeTextOverlay(CmStageSettings& settings);
CmTransformationPtr MakeColorFormatConvert(CmStageSettings& settings);
CmTransformationPtr MakeMedianFilter(CmStageSettings& settings);
CmTransformationPtr MakeWienerFilter(CmStageSettings& settings);

struct SmOutputSize {
    bool operator==(const SmOutputSize&) const = default;

    std::uint64_t width, height;
};
// Reads the settings "width" and "height".
SmOutputSize ReadOutputSize(CmStageSettings& settings);

}  // namespace NmToolkit
