/*
 * Builds the operations of the simple picture stages from their settings. Each maker reads what it
 * needs and returns a finished operation, so a value that a constructor refuses fails while the
 * settings are read. The size and the upscaling switch are read by shared helpers, which keeps
 * names and defaults equal among the resizing stages.
 */
#include "Toolkits/Processing/Pictures/Transformations.h"

#include <string>
#include <utility>

#include "MediaProcessing/Image/Operations/ImageColorFormatConvert.h"
#include "MediaProcessing/Image/Operations/ImageFilters.h"
#include "MediaProcessing/Image/Operations/ImageResize.h"
#include "MediaProcessing/Image/Overlays/TextOverlay.h"

namespace NmToolkit {
namespace {

using namespace NmMediaProcessing;

// Names must match exactly. An unknown one such as "NV12" is reported, and the stage then converts
// to Gray.
SmColorFormat ReadColorFormat(CmStageSettings& settings) {
    using enum SmColorFormat;
    const std::string name = settings.GetStringValue("format", "Gray");
    constexpr std::pair<const char*, SmColorFormat> formats[] = {{"RGB24", RGB24},
                                                                 {"BGR24", BGR24},
                                                                 {"RGB32", RGB32},
                                                                 {"BGR32", BGR32},
                                                                 {"YCbCr420_Planar", YCbCr420_Planar},
                                                                 {"YCbCr422_Planar", YCbCr422_Planar},
                                                                 {"YCbCr444_Planar", YCbCr444_Planar},
                                                                 {"RGBA", RGBA},
                                                                 {"BGRA", BGRA}};
    for (const auto& [known, format] : formats)
        if (name == known) return format;
    // Gray is missing from the table because it is also the fallback. This test keeps a wanted
    // Gray from being reported.
    if (name != "Gray") settings.ReportUnknown("format", name);
    return Gray;
}

// A value other than "true" switches upscaling off, so with allow_upscaling='no' a picture of 100
// by 60 is not enlarged to the default 640 by 480.
bool AllowsUpscaling(CmStageSettings& settings) { return settings.IsExactlyTrue("allow_upscaling", true); }

}  // namespace

SmOutputSize ReadOutputSize(CmStageSettings& settings) {
    return {settings.GetCount("width", 640), settings.GetCount("height", 480)};
}

// Without keep_pixel_aspect_ratio the picture is stretched to the exact size: 100 by 60 becomes
// 640 by 480.
CmTransformationPtr MakeResize(CmStageSettings& settings) {
    const auto [width, height] = ReadOutputSize(settings);
    return std::make_unique<CmImageResize>(width, height, settings.IsExactlyTrue("keep_pixel_aspect_ratio", false),
                                           AllowsUpscaling(settings));
}

// Width and height are only limits here. A picture of 100 by 60 in a box of 50 by 50 becomes 50 by
// 30.
CmTransformationPtr MakeBoxedResize(CmStageSettings& settings) {
    using enum CmImageBoundingRectangleResize::SmMode;
    const auto [width, height] = ReadOutputSize(settings);
    return std::make_unique<CmImageBoundingRectangleResize>(width, height, AllowsUpscaling(settings) ? Fit : FitDown,
                                                            /*pixelAspectRatio=*/1.0);
}

// Unlike the boxed resize, the result has the full size asked for.
CmTransformationPtr MakeFilledResize(CmStageSettings& settings) {
    const auto [width, height] = ReadOutputSize(settings);
    return std::make_unique<CmImageFilledRectangleResize>(
        width, height, settings.GetDoubleValue("pixel_aspect_ratio", 1.0), AllowsUpscaling(settings));
}

CmTransformationPtr MakeTextOverlay(CmStageSettings& settings) {
    return std::make_unique<CmTextOverlay>(settings.GetStringValue("overlay", ""), SmOverlayPlacement(), "");
}

CmTransformationPtr MakeColorFormatConvert(CmStageSettings& settings) {
    const SmColorFormat format = ReadColorFormat(settings);
    return std::make_unique<CmImageColorFormatConvert>(format, settings.GetCount("row_alignment", 0));
}

// The unused parameter keeps the signature that all makers share.
CmTransformationPtr MakeMedianFilter(CmStageSettings&) { return std::make_unique<CmMedianFilter>(); }

CmTransformationPtr MakeWienerFilter(CmStageSettings&) { return std::make_unique<CmWienerFilter>(); }

}  // namespace NmToolkit
